/*
 * Checks that Output yields the same octets whether a codec writes forwards or backwards, into its
 * own memory or a caller's buffer, and that it can count without storing. The helper write() plays
 * the codec, expected() puts the same octets together without an Output, and run_call() supplies
 * the World that an Output needs. Further tests encode values while the memory functions refuse,
 * run short or fault, with several calls in one world, since a long encoding may affect the call
 * after it. The last test sorts encodings that lie side by side.
 */
#include "codec/output.h"

#include <gtest/gtest.h>

#include <csignal>

#include "core/call.h"
#include "qorvun/link.h"
#include "support/per_link.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

constexpr size_t kSegment = 300;
constexpr size_t kSegments = 20;

std::vector<uint8_t> segment(size_t i) {
    return std::vector<uint8_t>(kSegment, static_cast<uint8_t>(i));
}

// What a codec does: contents of any size with a length octet in front, nested once.
uint8_t* write(Output& out, Output::Direction direction) {
    uint8_t* at = out.start();
    if (direction == Output::Backwards) {
        for (size_t i = kSegments; i-- > 0;) {
            // Positions are kept as counts from written(), not as pointers, because each request
            // for room may move the memory. For the same reason `at` is taken anew from what each
            // call returns.
            const uint64_t mark = out.written(at);
            at = out.write_before(at, segment(i).data(), kSegment - 200);
            at = static_cast<uint8_t*>(memcpy(out.room_before(at, 200) - 200, segment(i).data(), 200));
            const auto length = static_cast<uint8_t>(out.written(at) - mark);
            // Room for ten octets is asked for and one is used: a request is an upper bound, not a
            // promise to fill it. The length can be stored at once, since going backwards the
            // contents are already there.
            at = out.room_before(at, 10);
            *--at = length;
        }
        return at;
    }
    for (size_t i = 0; i < kSegments; ++i) {
        const uint64_t mark = out.written(at);
        at = out.write_behind(at, segment(i).data(), kSegment - 200);
        at = static_cast<uint8_t*>(memcpy(out.room_behind(at, 200), segment(i).data(), 200)) + 200;
        const auto length = static_cast<uint8_t>(out.written(at) - mark);
        // Going forwards the length is known too late, so one octet is inserted at the mark and
        // the contents move up by one. The pointer from before the insertion is no longer the end,
        // hence the new `at`.
        at = out.insert(at, mark, 1);
        // While counting, nothing is stored at the mark. The memcpy above still runs then, so
        // room_behind() must give 200 octets that can be written even in that mode.
        if (!out.counting()) *out.at(mark) = length;
    }
    return at;
}

std::vector<uint8_t> expected() {
    std::vector<uint8_t> all;
    for (size_t i = 0; i < kSegments; ++i) {
        // The length octet holds the low eight bits of 300, which is 44, just as the casts in
        // write() leave it.
        all.push_back(kSegment & 0xFF);
        const auto octets = segment(i);
        all.insert(all.end(), octets.begin(), octets.end());
    }
    return all;
}

TEST(Output, HoldsTheSameOctetsHoweverItIsWritten) {
    const std::vector<uint8_t> encoding = expected();
    const size_t size = encoding.size();
    TestWorld world({integer()});
    std::vector<uint8_t> buffer(size + 7);
    // The encoding takes 20 times 301, or 6020 octets, and the buffer has 6027. Placed at the end
    // it starts at offset 7; with exactly 6020 it starts at 0 in either placement; with 6019 the
    // call must fail with code 1.
    const struct {
        const char* name;
        DataBuffer target;
        bool atStart;
        size_t offset;
        int code;
    } cases[] = {
        {"own memory", {}, true, 0, 0},
        {"caller's buffer, start", {size + 7, buffer.data()}, true, 0, 0},
        {"caller's buffer, end", {size + 7, buffer.data()}, false, 7, 0},
        {"caller's buffer, exact", {size, buffer.data()}, false, 0, 0},
        {"caller's buffer, too small", {size - 1, buffer.data()}, false, 0, 1},
    };
    for (const Output::Direction direction : {Output::Forwards, Output::Backwards})
        for (const auto& c : cases) {
            SCOPED_TRACE(std::string(c.name) +
                         (direction == Output::Forwards ? ", forwards" : ", backwards"));
            DataBuffer result{};
            EXPECT_EQ(run_call(world.core(), {.operation = ZEQ_ENCODING},
                               [&](World& w) {
                                   Output out(w, c.target, direction, 0);
                                   out.close(write(out, direction), result, c.atStart);
                                   return 0;
                               }),
                      c.code);
            if (c.code) {
                EXPECT_EQ(world.message(), "E0001S: Output buffer too small; total buffer size: " +
                                               std::to_string(size - 1) + ".");
                continue;
            }
            const auto* octets = static_cast<const uint8_t*>(result.value);
            EXPECT_EQ(std::vector<uint8_t>(octets, octets + result.length), encoding);
            if (c.target.value)
                EXPECT_EQ(octets, buffer.data() + c.offset);
            else
                zeqFreeBuf(world, result.value);
        }
}

TEST(Output, CountsWithoutStoring) {
    TestWorld world({integer()});
    for (const Output::Direction direction : {Output::Forwards, Output::Backwards})
        run_call(world.core(), {.operation = ZEQ_ENCODING}, [&](World& w) {
            Output out(w, {}, direction, DETERMINE_ENC_LENGTH);
            DataBuffer result{};
            out.close(write(out, direction), result, true);
            EXPECT_EQ(result.length, expected().size());
            EXPECT_EQ(result.value, nullptr);
            return 0;
        });
}

// The second one is written into the block that the application gets.
TEST(Output, LongEncodingsAreReleasedByTheFunctionsInForce) {
    TestWorld world({integer()});
    MemoryHandle* const pool = zeqCreateMemoryHandle(world, 20'000);
    // The pool gets its block before the live allocations are counted, so that the block isn't
    // mistaken for a leak. With no active handle each round starts from the ordinary functions.
    zeqGetMemory(world, 1);  // it has its block now
    zeqSetActiveMemoryHandle(world, nullptr);
    for (const Output::Direction direction : {Output::Forwards, Output::Backwards}) {
        const uint64_t live = CountingMemory::live();
        for (MemoryHandle* const newPool : {static_cast<MemoryHandle*>(nullptr), {}, pool}) {
            DataBuffer result{};
            run_call(world.core(), {.operation = ZEQ_ENCODING}, [&](World& w) {
                Output out(w, {}, direction, 0);
                uint8_t* const end = write(out, direction);
                zeqSetActiveMemoryHandle(world, newPool);  // as a function of the application may do
                out.close(end, result, true);
                return 0;
            });
            const auto* const octets = static_cast<uint8_t*>(result.value);
            EXPECT_EQ(std::vector(octets, octets + result.length), expected());
            // This must come before the handle is reset: the result belongs to the functions that
            // were in force when close() handed it over, which in the last round are those of the
            // pool.
            zeqFreeBuf(world, result.value);
            zeqSetActiveMemoryHandle(world, nullptr);
            zeqCleanMemoryHandle(world, pool);
            EXPECT_EQ(CountingMemory::live(), live);
        }
    }
    zeqDeleteMemoryHandle(world, pool);
}

// Where there is no memory for a run as long as the last one, for a copy beside it, or for more than the
// encoding needs, a call does without.
TEST(Output, AnEncodingFitsAlsoAfterALongerOne) {
    // A lambda without captures is needed as a memory function, so the bounds are static. Requests
    // from refusedFrom up to but not including refusedTo get nothing.
    static size_t refusedFrom, refusedTo;
    const Type type = sequence("Rec", {{"a", octets()}, {"b", octets()}});
    const struct {
        uint32_t rules;
        size_t a, b;
        size_t from, to;
    } cases[] = {
        {ZEQ_BER, 3000, 0, 10'000, ~0u},
        {ZEQ_BER, 30'000, 0, 30'000, 60'000},
        {ZEQ_PER_ALIGNED, 4000, 0, 4097, ~0u},
        {ZEQ_PER_ALIGNED, 1500, 1100, 4201, ~0u},
    };
    for (const auto& [rules, a, b, from, to] : cases) {
        TestWorld world({type}, {.links = {zeqLinkBer, link_per}});
        world.use(rules);
        const auto made = [&](size_t first, size_t second) {
            return world.make(type, "{a '" + std::string(2 * first, '5') + "'H, b '" +
                                        std::string(2 * second, '5') + "'H}");
        };
        // The first value has 100'000 octets and is encoded with an empty range of refusals, 0 to
        // 0. The bounds take effect after it, so the second value meets them with the long
        // encoding just behind it.
        void* const values[] = {made(100'000, 0), made(a, b)};
        GetMemoryHook allocate;
        FreeMemoryHook release;
        zeqGetUserMallocFreeRealloc(world, &allocate, &release, nullptr);
        const auto limited = [](ZeqGlobal*, uint64_t wanted) {
            return wanted >= refusedFrom && wanted < refusedTo ? nullptr : malloc(wanted);
        };
        zeqSetUserMallocFreeRealloc(
            world, limited, [](ZeqGlobal*, void* address) { free(address); }, nullptr);
        refusedFrom = refusedTo = 0;
        for (void* const value : values) {
            DataBuffer encoding{};
            EXPECT_EQ(zeqEncode(world, 1, value, &encoding), 0)
                << a << " and " << b << ": " << world.message();
            zeqFreeBuf(world, encoding.value);
            refusedFrom = from, refusedTo = to;
        }
        zeqSetUserMallocFreeRealloc(world, allocate, release, nullptr);
    }
}

// A run that left too little memory for the rest of its call isn't asked for again.
TEST(Output, OnlyOneCallCanSufferFromALongerEncoding) {
    const Type type = sequence("Rec", {{"a", containing(octets())}, {"b", octets()}});
    TestWorld world({type}, {.links = {zeqLinkBer}});
    const auto made = [&](size_t size) {
        return world.make(type, "{a CONTAINING '" + std::string(2000, '5') + "'H, b '" +
                                    std::string(2 * size, '5') + "'H}");
    };
    void *const usual = made(1500), *const longer = made(10'000);
    const auto encode = [&](void* value, uint64_t memory) {
        const uint64_t live = CountingMemory::live();
        CountingMemory::leave(memory);
        DataBuffer encoding{};
        const int code = zeqEncode(world, 1, value, &encoding);
        // The limit is lifted before anything is released or compared. `encoding` starts out
        // empty, so there is a defined pointer to release after a failure, too.
        CountingMemory::leave(UINT64_MAX);
        zeqFreeBuf(world, encoding.value);
        EXPECT_EQ(CountingMemory::live(), live);
        return code;
    };
    // The first call shows that 12'500 octets are enough for the usual value. After the longer one
    // the next call may fail, so its code is ignored, but the one after that must succeed again
    // with the same 12'500.
    EXPECT_EQ(encode(usual, 12'500), 0);
    EXPECT_EQ(encode(longer, 1'000'000), 0);
    encode(usual, 12'500);
    EXPECT_EQ(encode(usual, 12'500), 0);
}

// Also where the call would go on without the memory that it asks for.
TEST(Output, AFaultInAMemoryFunctionIsTold) {
    const Type type = octets();
    TestWorld world({type}, {.links = {zeqLinkBer}});
    void* const value = world.make(type, "'" + std::string(8000, '5') + "'H");
    world->encodingFlags |= TRAPPING;
    const GetMemoryHook allocate = world->getMemory;
    for (const int code : {0, 14}) {
        DataBuffer encoding{};
        EXPECT_EQ(zeqEncode(world, 1, value, &encoding), code);
        EXPECT_EQ(world.message().substr(0, 6), code ? "E0014S" : "");
        zeqFreeBuf(world, encoding.value);
        // The second round runs with this function and must end with code 14 instead of the
        // signal. The function is still installed after the loop, so the usual one is put back
        // there.
        const auto fault = [](ZeqGlobal*, uint64_t) -> void* { return raise(SIGSEGV), nullptr; };
        zeqSetUserMallocFreeRealloc(world, fault, world->freeMemory, nullptr);
    }
    zeqSetUserMallocFreeRealloc(world, allocate, world->freeMemory, nullptr);
}

TEST(Output, SortsEncodings) {
    // A shorter encoding goes before a longer one that begins with it, and an empty one before
    // all. Octets compare as unsigned: 7F comes before 80. By identifiers 81 and A1 are both
    // context tag 1 and keep their order, 30 is universal and comes first, and BF 1F is tag 31 and
    // comes last.
    const struct {
        Order order;
        std::vector<std::string> parts;
        std::string sorted;
    } cases[] = {
        {Order::Octets, {"02 01 05", "02 01 04 00", "", "02 01 04"}, "02 01 04 02 01 04 00 02 01 05"},
        {Order::Octets, {"FF", "7F", "80", "7F 00"}, "7F 7F 00 80 FF"},
        // Tags without regard to the constructed bit; of equal ones the first comes first.
        {Order::Identifiers,
         {"BF 1F 00", "A2 01", "81 02", "30 03", "A1 02 05"},
         "30 03 81 02 A1 02 05 A2 01 BF 1F 00"},
    };
    TestWorld world({integer()});
    for (const auto& [order, parts, sorted] : cases) {
        std::vector<uint8_t> run;
        std::vector<uint64_t> sizes;
        for (const std::string& part : parts) {
            const auto octets = hex(part);
            run.insert(run.end(), octets.begin(), octets.end());
            sizes.push_back(octets.size());
        }
        zeqSetSort(world.core(), run.data(), sizes, order);
        EXPECT_EQ(to_hex(run), sorted);
    }
}

}  // namespace
}  // namespace qorvun::test
