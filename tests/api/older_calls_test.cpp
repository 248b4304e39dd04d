/*
 * Checks encode and decode calls that take the control table as an argument and can do without a
 * world. One value goes through both calls, into memory from the library and into buffers of the
 * caller, and the codes are compared with the text left in the message array. Two tables that
 * differ only in their tags then take turns in one world while live memory must stay level. Last
 * come tables that the calls refuse.
 */
#include "qorvun/older_calls.h"

#include <gtest/gtest.h>

#include "support/test_world.h"

namespace qorvun::test {
namespace {

// The calls need no world; with one, its settings stay.
TEST(OlderCalls, EncodeAndDecodeBer) {
    const Type number = integer();
    Table table({number});
    TestWorld world({number});
    zeqSetFlags(world, ZEQ_RELAXED);
    for (ZeqGlobal* record : {static_cast<ZeqGlobal*>(nullptr), static_cast<ZeqGlobal*>(world)}) {
        SCOPED_TRACE(record ? "with a world" : "without a world");
        // The array starts out non-empty, so the empty string after encode proves that the call
        // wrote to it.
        char message[512] = "before";
        int32_t value = 5;
        uint64_t length = 0;
        void* encoding = nullptr;
        ASSERT_EQ(encode(record, 1, &value, &length, &encoding, table, 0, message), 0) << message;
        EXPECT_STREQ(message, "");
        EXPECT_EQ(to_hex(DataBuffer{length, encoding}), "02 01 05");

        int pdu = 1;
        void* decoded = nullptr;
        ASSERT_EQ(decode(record, &pdu, &encoding, &length, &decoded, nullptr, table, 0, message), 0)
            << message;
        EXPECT_EQ(*static_cast<int32_t*>(decoded), 5);
        freep(decoded);

        alignas(8) int32_t room[4] = {};
        uint64_t size = sizeof room;
        decoded = room;
        // This second decode and the freep below use the same encoding and length, so the first
        // decode may not have moved them.
        EXPECT_EQ(decode(record, &pdu, &encoding, &length, &decoded, &size, table, BUFFER_PROVIDED, message),
                  0);
        EXPECT_EQ(room[0], 5);
        freep(encoding);

        // Two octets are one too few for 02 01 05. The allocated encoding is freed before encoding
        // is pointed at the stack.
        uint8_t octets[2];
        length = sizeof octets;
        encoding = octets;
        EXPECT_EQ(encode(record, 1, &value, &length, &encoding, table, BUFFER_PROVIDED, message), 1);
        EXPECT_STREQ(message, "E0001S: Output buffer too small; total buffer size: 2; check PDU #1.\n");
        EXPECT_EQ(encode(record, 1, &value, nullptr, &encoding, table, 0, message), 6);
        EXPECT_EQ(decode(record, &pdu, nullptr, &length, &decoded, &size, table, 0, message), 6);
        EXPECT_STREQ(message, "D0006S: Unexpected NULL pointer as argument to encoder/decoder.\n");
    }
    EXPECT_EQ(zeqGetFlags(world), ZEQ_RELAXED | NOTRAPPING);
}

// What the library remembers of a large type belongs to its table.
TEST(OlderCalls, TakeAnotherTableEachTime) {
    constexpr unsigned kCount = 30;
    // With firstTag 1, c0 has tag 1 and c29 has tag 30 % 30 = 0; everything else is the same as
    // with 0.
    const auto large = [](unsigned firstTag) {
        std::vector<Member> components;
        for (unsigned i = 0; i < kCount; ++i)
            components.push_back({"c" + std::to_string(i), integer().implicit((firstTag + i) % kCount)});
        return set("Large", components).in_stated_order();
    };
    Table tables[] = {Table({large(0)}), Table({large(1)})};
    std::vector<uint8_t> encoding = {0x31, 3 * kCount};
    // Tags run from 29 down to 0 and each value equals its tag, so a component found with the
    // other table's tags shows a wrong number.
    for (uint8_t tag = kCount; tag-- > 0;) encoding.insert(encoding.end(), {uint8_t(0x80 | tag), 1, tag});

    TestWorld world({integer()});
    uint64_t live = 0;
    for (unsigned round = 0; round < 4; ++round) {
        const unsigned firstTag = round % 2;
        int pdu = 1;
        uint64_t length = encoding.size();
        void* input = encoding.data();
        void* decoded = nullptr;
        ASSERT_EQ(decode(world, &pdu, &input, &length, &decoded, nullptr, tables[firstTag], 0, nullptr), 0);
        for (unsigned i = 0; i < kCount; ++i)
            EXPECT_EQ(static_cast<int32_t*>(decoded)[i], static_cast<int32_t>((firstTag + i) % kCount));
        void* again = nullptr;
        ASSERT_EQ(encode(world, 1, decoded, &length, &again, tables[firstTag], 0, nullptr), 0);
        // Octets 0 and 1 are the header of the SET; the next is the tag of c0, 0x80 or 0x81.
        EXPECT_EQ(static_cast<uint8_t*>(again)[2], 0x80 | firstTag);
        freep(again);
        freep(decoded);
        // The baseline is taken after the first round, so what the world acquired by then is
        // allowed. The first use of the second table, in round 1, may add nothing lasting.
        if (round == 0) live = CountingMemory::live();
        EXPECT_EQ(CountingMemory::live(), live);
    }
}

TEST(OlderCalls, NeedAControlTable) {
    Table old({integer()});
    static_cast<ControlTable*>(old)->layoutVersion = 14;
    TestWorld world({integer()});
    char message[512] = "before";
    int32_t value = 5;
    uint64_t length = 0;
    void* encoding = nullptr;
    EXPECT_EQ(encode(nullptr, 1, &value, &length, &encoding, old, 0, message), 7);
    EXPECT_EQ(encode(nullptr, 1, &value, &length, &encoding, nullptr, 0, message), 20);
    // Without a world, codes 7 and 20 leave the text alone; with one, 20 also writes a message.
    EXPECT_STREQ(message, "before");
    EXPECT_EQ(encode(world, 1, &value, &length, &encoding, nullptr, 0, message), 20);
    EXPECT_STREQ(message, "E0073S: Attempt made to pass a NULL control table pointer.\n");
}

}  // namespace
}  // namespace qorvun::test
