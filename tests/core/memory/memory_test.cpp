#include "core/memory/memory.h"

#include <gtest/gtest.h>

#include "core/application_call.h"
#include "core/call.h"
#include "qorvun/sax.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

TEST(DecoderOutput, KeepsToTheRoomItIsGiven) {
    alignas(8) uint8_t buffer[32];
    const struct {
        const char* name;
        DataBuffer buffer;
        uint64_t limit;
        std::vector<uint64_t> pieces;
        int code;
        uint64_t used;
    } cases[] = {
        {"buffer", {16, buffer}, 0, {5, 8}, 0, 16},
        {"rounded up behind the buffer's end", {13, buffer}, 0, {8, 5}, 0, 13},
        {"buffer too small", {16, buffer}, 0, {5, 12}, 1, 16},
        {"limit", {}, 20, {8, 8}, 0, 16},
        {"limit exceeded", {}, 20, {8, 8, 5}, 1, 20},
        {"limit of a buffer", {32, buffer}, 20, {8, 13}, 1, 20},
        {"a sum that would wrap", {}, 20, {8, UINT64_MAX - 9}, 1, 20},
        {"nothing asked for", {}, 0, {0}, 18, 0},
    };
    TestWorld world({integer()});
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const uint64_t live = CountingMemory::live();
        EXPECT_EQ(run_call(world.core(), {.operation = ZEQ_DECODING},
                           [&](World& w) {
                               dopenOut(w, c.buffer.value, c.buffer.length, c.limit);
                               std::vector<void*> pieces;
                               for (const uint64_t size : c.pieces) pieces.push_back(dallcOut(w, size));
                               if (c.buffer.value) {
                                   EXPECT_EQ(pieces[1], buffer + 8);
                               }
                               EXPECT_EQ(dclosOut(w), c.used);
                               if (!c.buffer.value)
                                   for (void* piece : pieces) zeqFreeMemory(world, piece);
                               return 0;
                           }),
                  c.code);
        if (c.code == 1) {
            EXPECT_EQ(world.message(),
                      "E0001S: Output buffer too small; total buffer size: " + std::to_string(c.used) + ".");
        }
        EXPECT_EQ(CountingMemory::live(), live);
    }
}

// What a decoder does when it tries one reading of its input, and then another.
TEST(Savepoint, TakesBackWhatCameAfterIt) {
    TestWorld world({integer()});
    run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World& w) {
        dopenOut(w, nullptr, 0, 1000);
        void* kept = decoded_room(w, 100);
        auto* scratch = static_cast<uint8_t*>(allcWork(w, 100));
        const Savepoint start(w);
        for (int i = 0; i < 100; ++i) {
            decoded_room(w, 8);
            memset(work_room(w, 1000), i, 1000);
            ++w.call.seqSetDepth;
        }
        start.rollback();
        EXPECT_EQ(w.decoded.count, 1u);
        EXPECT_EQ(w.call.seqSetDepth, 0u);
        EXPECT_EQ(work_room(w, 8), scratch + 104);
        EXPECT_EQ(dclosOut(w), 104u);
        zeqFreeMemory(world, kept);
        return 0;
    });
}

TEST(StackMemory, GrowsAndGoesBackToAMark) {
    TestWorld world({integer()});
    alignas(8) uint8_t first[103];
    StackMemory stack;
    EXPECT_EQ(zeqInitStackMem(&stack, first, sizeof first), first + 96);
    void* const mark = stack.current;
    EXPECT_EQ(mark, first + 24);

    const uint64_t live = CountingMemory::live();
    const auto usable = [&] {
        return static_cast<uint8_t*>(stack.end) - static_cast<uint8_t*>(stack.current);
    };
    EXPECT_EQ(zeqAddNewStackBlockN(world, &stack, 10), stack.top);
    EXPECT_EQ(usable(), 4096);
    void* const inSecond = static_cast<uint8_t*>(stack.current) + 5;
    zeqAddNewStackBlockN(world, &stack, 5001);
    EXPECT_EQ(usable(), 5008);
    zeqAddNewStackBlockN(world, &stack, 1);

    zeqFreeStackBlocks(world, &stack, inSecond);
    EXPECT_EQ(stack.current, inSecond);
    EXPECT_EQ(usable(), 4091);
    EXPECT_EQ(CountingMemory::live(), live + 1);
    zeqFreeStack(world, &stack);
    EXPECT_EQ(stack.current, mark);
    EXPECT_EQ(CountingMemory::live(), live);

    EXPECT_EQ(zeqAddNewStackBlockN(world, &stack, 1ull << 63), nullptr);
    EXPECT_EQ(world.message(), "E0026S: Length too long: 9223372036854775808.");
    zeqFreeStackBlocks(world, &stack, &world);
    EXPECT_EQ(world.message(), "E0276S: Internal error in the SAX runtime; inform ZEQ support.");
}

// The application's record still names them when the call has ended.
TEST(StackMemory, BlocksOutliveTheCallAndEndWithTheWorld) {
    TestWorld world({integer()});
    alignas(8) uint8_t first[64];
    StackMemory stack;
    zeqInitStackMem(&stack, first, sizeof first);
    const uint64_t live = CountingMemory::live();
    for (const int code : {0, 5}) {
        run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World&) {
            zeqAddNewStackBlockN(world, &stack, 10);
            return code;
        });
    }
    EXPECT_EQ(CountingMemory::live(), live + 2);
}

// Blocks are taken before the pool, in its time and after the change. The counted memory objects to a wrong
// release.
TEST(StackMemory, BlocksGoBackToWhereTheyCameFromWhateverBecomesOfPoolsAndHooks) {
    using Change = void (*)(ZeqGlobal*, MemoryHandle*&);
    const Change changes[] = {
        [](ZeqGlobal* world, MemoryHandle*& pool) { zeqCleanMemoryHandle(world, pool); },
        [](ZeqGlobal* world, MemoryHandle*& pool) {
            zeqDeleteMemoryHandle(world, std::exchange(pool, nullptr));
        },
        [](ZeqGlobal* world, MemoryHandle*&) { zeqSetActiveMemoryHandle(world, nullptr); },
        [](ZeqGlobal* world, MemoryHandle*& pool) {
            zeqDeleteMemoryHandle(world, std::exchange(pool, zeqCreateMemoryHandle(world, 100)));
        },
        [](ZeqGlobal* world, MemoryHandle*&) {
            zeqSetActiveMemoryHandle(world, nullptr);
            zeqSetUserMallocFreeRealloc(
                world, [](ZeqGlobal*, uint64_t size) { return malloc(size); },
                [](ZeqGlobal*, void* address) { free(address); }, nullptr);
        }};
    for (const Change change : changes)
        for (const bool isGivenBack : {false, true}) {
            TestWorld world({integer()});
            alignas(8) uint8_t first[64];
            StackMemory stack;
            zeqInitStackMem(&stack, first, sizeof first);
            zeqAddNewStackBlockN(world, &stack, 10);
            MemoryHandle* pool = zeqCreateMemoryHandle(world, 20000);
            zeqAddNewStackBlockN(world, &stack, 10);
            change(world, pool);
            zeqAddNewStackBlockN(world, &stack, 10);
            if (isGivenBack) zeqFreeStack(world, &stack);
            zeqterm(world);
            zeqDeleteMemoryHandle(world, pool);
        }
}

TEST(StackMemory, ConsolidatesAnObjectThatRunsThroughBlocks) {
    TestWorld world({integer()});
    alignas(8) char first[64];
    StackMemory stack;
    zeqInitStackMem(&stack, first, sizeof first);
    const uint64_t live = CountingMemory::live();
    std::string object;
    const auto push = [&](size_t count) {
        for (; count; --count) {
            if (stack.current == stack.end) zeqAddNewStackBlockN(world, &stack, 1);
            char* const place = static_cast<char*>(stack.current);
            object += * place = static_cast<char>(object.size() % 251);
            stack.current = place + 1;
        }
    };
    push(40 + 4096 + 10);
    char* const top = static_cast<char*>(stack.current) - 10;
    EXPECT_EQ(zeqConsolidate(world, &stack, first + 64, 10), top);
    EXPECT_EQ(zeqConsolidate(world, &stack, top + 7, 3), top + 7);
    EXPECT_EQ(zeqConsolidate(world, &stack, first + 27, object.size()), nullptr);
    EXPECT_EQ(world.message(), "E0276S: Internal error in the SAX runtime; inform ZEQ support.");

    const void* const whole = zeqConsolidate(world, &stack, first + 27, object.size() - 3);
    EXPECT_EQ(std::string(static_cast<const char*>(whole), object.size() - 3), object.substr(3));
    EXPECT_EQ(stack.top, first);
    EXPECT_EQ(stack.current, first + 27);
    EXPECT_EQ(stack.end, first + 64);
    EXPECT_EQ(CountingMemory::live(), live + 1);
    for (int twice = 0; twice < 2; ++twice) zeqFreeStack(world, &stack);
    EXPECT_EQ(CountingMemory::live(), live);
}

struct Request {
    uint64_t size;
    void* handle;
};

// The application's function comes back only when it got its memory; what ends the call doesn't pass it.
TEST(ApplicationCall, ServesWorkMemoryOrEndsTheCall) {
    const struct {
        uint64_t size;
        uint64_t blockSize;
        int code;
    } cases[] = {{100, 0, 0}, {100'000, 0, 0}, {0, 0, 18}, {101, 100, 18}, {UINT64_MAX, 0, 18}};
    TestWorld world({integer()});
    EXPECT_EQ(ZeqSafeWorkMalloc(world, nullptr), nullptr);
    for (const auto& [size, blockSize, code] : cases) {
        SCOPED_TRACE(size);
        world->blockSize = blockSize;
        bool cameBack = false;
        const auto function = [&, size = size]() noexcept {
            Request request{size, nullptr};
            auto* memory = static_cast<uint8_t*>(ZeqSafeWorkMalloc(world, &request));
            cameBack = true;
            EXPECT_EQ(memory, request.handle);
            return std::all_of(memory, memory + size, [](uint8_t octet) { return octet == 0; });
        };
        EXPECT_EQ(run_call(world.core(), {.operation = ZEQ_ENCODING},
                           [&](World& w) {
                               EXPECT_TRUE(call_application(w, function));
                               return 0;
                           }),
                  code);
        EXPECT_EQ(cameBack, code == 0);
    }
}

TEST(TrappedMemory, TurnsAFaultInAHookIntoNothing) {
    TestWorld world({integer()});
    GetMemoryHook allocate;
    FreeMemoryHook release;
    zeqGetUserMallocFreeRealloc(world, &allocate, &release, nullptr);
    static int* const volatile nowhere = reinterpret_cast<int*>(8);
    zeqSetUserMallocFreeRealloc(
        world, [](ZeqGlobal*, uint64_t) -> void* { return nowhere + *nowhere; },
        [](ZeqGlobal*, void*) { *nowhere = 1; }, nullptr);
    EXPECT_EQ(zeqRealloc(world, nullptr, 8), nullptr);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(_zeqGetMemory(world, 8), nullptr);
        EXPECT_EQ(_zeqGetInitializedMemory(world, 8), nullptr);
        _zeqFreeMemory(world, &world);
    }
    zeqSetUserMallocFreeRealloc(world, allocate, release, nullptr);
}

TEST(MemoryFunctions, ServeARecordThatHasMoved) {
    Table table({integer()});
    ZeqGlobal first{};
    ASSERT_EQ(zeqinit(&first, table), 0);
    ZeqGlobal moved = first;
    memset(&first, 0x55, sizeof first);
    void* const piece = zeqGetMemory(&moved, 8);
    EXPECT_NE(piece, nullptr);
    zeqFreeMemory(&moved, piece);
    EXPECT_EQ(static_cast<World*>(moved.runtimeContext)->schema.table, static_cast<ControlTable*>(table));
    zeqterm(&moved);
}

// Applications that were written for files, sockets and marked objects go by these numbers.
TEST(OtherMemoryManagers, HaveTheirCallsAnswered) {
    TestWorld world({integer()});
    int object = 0;
    void* buffer = nullptr;
    EXPECT_EQ(zeqSetBuffer(world, &object), 47);
    EXPECT_EQ(zeqGetBuffer(world, &buffer), 48);
    EXPECT_EQ(zeqSetTemporaryBuffer(world, &object), 25);
    EXPECT_EQ(zeqSetUserStack(&object), 25);
    EXPECT_EQ(zeqSetUserStack(nullptr), 6);
    EXPECT_EQ(zeqOpenDecoderInputFile(world, "in"), 57);
    EXPECT_EQ(zeqCloseDecoderInputFile(world), 56);
    EXPECT_EQ(zeqOpenEncoderOutputFile(world, "out"), 60);
    EXPECT_EQ(zeqCloseEncoderOutputFile(world), 59);
    EXPECT_EQ(zeqSetMinFileSize(world, 100), 0);
    EXPECT_EQ(zeqGetMinFileSize(world), 0u);
    EXPECT_EQ(zeqMarkObj(world, 5, &object), nullptr);
    EXPECT_EQ(zeqTestObj(world, &object), 0);
    EXPECT_EQ(zeqGetObj(world, &object), nullptr);
    EXPECT_EQ(zeqUnmarkObj(world, &object), 0);
    DataBuffer output{};
    EXPECT_EQ(zeqGetExtensionAddition(world, &object, 1, &output), 25);
    EXPECT_EQ(zeqGetExtensionAddition(world, &object, 1, nullptr), 6);
    world->byteOffset = 12;
    EXPECT_EQ(zeqGetByteOffset(world), 12u);
    EXPECT_EQ(zeqInitSync(), 0);
    zeqTermSync();
    zeqSetTimeout(world, 1);
    zeqFreeObjectStack();
}

}  // namespace
}  // namespace qorvun::test
