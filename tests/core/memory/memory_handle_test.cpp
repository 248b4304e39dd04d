#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "support/test_world.h"

namespace qorvun::test {
namespace {

class MemoryHandleTest : public testing::Test {
protected:
    ~MemoryHandleTest() override { EXPECT_EQ(zeqDeleteMemoryHandle(world, handle), 0); }

    MemoryHandleStats stats() {
        MemoryHandleStats stats;
        EXPECT_EQ(zeqGetMemoryHandleStat(world, handle, &stats, 1), 0);
        EXPECT_EQ(stats.allocatedBytes + stats.freeBytes + stats.internalBytes, stats.totalSize);
        return stats;
    }

    TestWorld world{{integer()}};
    MemoryHandle* handle = zeqCreateMemoryHandle(world, 1000);
};

TEST_F(MemoryHandleTest, PrintsItsBlocksAndFragments) {
    zeqMalloc(world, 10);
    void* hole = zeqMalloc(world, 24);
    zeqMalloc(world, 1);
    zeqFree(world, hole);
    zeqFree(world, hole);
    zeqMalloc(world, 2000);
    EXPECT_EQ(stats().totalSize, 40u + 1096 + 2096);

    char* printed;
    size_t length;
    world->traceStream = open_memstream(&printed, &length);
    MemoryHandleStats all;
    EXPECT_EQ(zeqGetMemoryHandleStat(world, handle, &all, 0x24), 0);
    fclose(world->traceStream);
    EXPECT_STREQ(printed,
                 "Handle:\n"
                 "  Block #1: length = 2064 bytes\n"
                 "    Fragment #1: status = 'used', length = 2000\n"
                 "    Fragment #2: status = 'last/free', length = 0\n"
                 "  Block summary (bytes): 2000 allocated, 0 free, 64 used internally\n"
                 "  Block #2: length = 1064 bytes\n"
                 "    Fragment #1: status = 'used', length = 16\n"
                 "    Fragment #2: status = 'free', length = 24\n"
                 "    Fragment #3: status = 'used', length = 8\n"
                 "    Fragment #4: status = 'last/free', length = 888\n"
                 "  Block summary (bytes): 24 allocated, 912 free, 128 used internally\n"
                 "Handle summary (bytes): 2024 allocated, 912 free, 296 used internally\n");
    free(printed);
}

TEST_F(MemoryHandleTest, AddsNoBlockWhileAFreePieceIsLargeEnough) {
    std::vector<void*> pieces;
    for (uint64_t i = 0; i < 4000; ++i) pieces.push_back(zeqMalloc(world, i % 200 == 100 ? 900 : 8));
    const uint32_t blocks = stats().blockCount;
    for (size_t round = 0; round < 20; ++round) {
        for (size_t i = 0; i < pieces.size(); i += 2) zeqFree(world, pieces[i]);
        for (size_t i = 100; i < pieces.size(); i += 200) pieces[i] = zeqMalloc(world, 900);
        for (size_t i = 0; i < pieces.size(); i += 2)
            if (i % 200 != 100) pieces[i] = zeqMalloc(world, 8);
    }
    EXPECT_EQ(stats().blockCount, blocks);
}

// Every piece keeps its octets whatever happens around it, and all free room comes together again.
TEST_F(MemoryHandleTest, KeepsPiecesApartInAnyOrderOfUse) {
    std::mt19937 random(1);
    struct Piece {
        unsigned char* octets;
        size_t size;
        int mark;
    };
    std::vector<Piece> pieces;
    const auto intact = [](const Piece& piece) {
        return std::all_of(piece.octets, piece.octets + piece.size, [&](int c) { return c == piece.mark; });
    };
    for (int step = 0; step < 20000; ++step) {
        const size_t size = random() % (step % 100 ? 200 : 3000);
        const int action = random() % 8;
        if (pieces.empty() || action < 4) {
            pieces.push_back({static_cast<unsigned char*>(zeqMalloc(world, size)), size, step % 256});
            memset(pieces.back().octets, step % 256, size);
            continue;
        }
        std::swap(pieces[random() % pieces.size()], pieces.back());
        Piece& piece = pieces.back();
        ASSERT_TRUE(intact(piece)) << "step " << step;
        if (action == 4) {
            piece.octets = static_cast<unsigned char*>(zeqRealloc(world, piece.octets, size));
            piece.size = std::min(piece.size, size);
            ASSERT_TRUE(intact(piece)) << "step " << step;
        } else {
            zeqFree(world, piece.octets);
            pieces.pop_back();
        }
    }
    EXPECT_GT(stats().allocatedBytes, 0u);
    for (const Piece& piece : pieces) zeqFree(world, piece.octets);
    const MemoryHandleStats empty = stats();
    EXPECT_EQ(empty.allocatedBytes, 0u);
    EXPECT_EQ(empty.internalBytes, 40 + 64u * empty.blockCount);
}

TEST_F(MemoryHandleTest, DropsEverythingAtOnceAndUsesItsBlocksAgain) {
    const auto fill = [&] {
        for (int i = 0; i < 100'000; ++i) zeqMalloc(world, 100);
    };
    fill();
    const MemoryHandleStats full = stats();
    EXPECT_EQ(zeqCleanMemoryHandle(world, handle), 0);
    EXPECT_EQ(stats().allocatedBytes, 0u);
    fill();
    EXPECT_EQ(stats().totalSize, full.totalSize);
}

TEST_F(MemoryHandleTest, GivesTheHooksBack) {
    const auto poolHook = world->getMemory;
    MemoryHandle* second = zeqCreateMemoryHandle(world, 0);
    EXPECT_EQ(zeqGetActiveMemoryHandle(world), second);
    EXPECT_EQ(zeqDeleteMemoryHandle(world, handle), 0);
    EXPECT_EQ(world->getMemory, poolHook);

    // Those that are set meanwhile wait for the end of the pool.
    GetMemoryHook usual, set;
    FreeMemoryHook release;
    const GetMemoryHook own = [](ZeqGlobal*, uint64_t) -> void* { return nullptr; };
    zeqGetUserMallocFreeRealloc(world, &usual, &release, nullptr);
    zeqSetUserMallocFreeRealloc(world, own, release, nullptr);
    zeqGetUserMallocFreeRealloc(world, &set, nullptr, nullptr);
    EXPECT_EQ(set, own);
    EXPECT_NE(zeqMalloc(world, 8), nullptr);
    EXPECT_EQ(zeqSetActiveMemoryHandle(world, nullptr), 0);
    EXPECT_EQ(world->getMemory, own);
    zeqSetUserMallocFreeRealloc(world, usual, release, nullptr);
    handle = second;
}

TEST_F(MemoryHandleTest, RefusesWhatItCannotServe) {
    EXPECT_EQ(zeqMalloc(world, UINT64_MAX - 8), nullptr);
    void* piece = zeqMalloc(world, 8);
    memset(static_cast<char*>(piece) - 32, 0xFF, 32);
    MemoryHandleStats all;
    EXPECT_EQ(zeqGetMemoryHandleStat(world, handle, &all, 1), 18);
}

}  // namespace
}  // namespace qorvun::test
