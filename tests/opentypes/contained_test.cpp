// Strings that contain other values, with a coder whose encodings are as long as the test wants.
#include "opentypes/contained.h"

#include <gtest/gtest.h>

#include "core/frame.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// An INTEGER in as many bits as its value says.
int decode_bits(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value, uint32_t) {
    World& world = *world_of(record);
    return run_call(world, {.operation = ZEQ_DECODING, .leavesRecords = true}, [&](World&) {
        EXPECT_TRUE(world.mode.nestedCall && world.call.inputIsTemporary);
        const unsigned bits = *static_cast<uint8_t*>(input->value);
        if (bits == 0xFF) fail(world, Row::ValueMisencoded);
        const ValueSlot slot = ValueSlot::outermost(world, find_pdu(world, *pdunum, true), value);
        store<int32_t>(new_value(world, slot).place, static_cast<int32_t>(bits));
        record->bytesConsumed = std::max(1u, (bits + 7) / 8);
        world.padBits = static_cast<uint8_t>(8 * record->bytesConsumed - bits);
        return 0;
    });
}

struct ContainedTest : testing::Test {
    const Type number = integer().named("Number");
};

TEST_F(ContainedTest, StrictlyTheEncodingFillsTheString) {
    constexpr bool isBits = true;
    struct {
        uint32_t rules;
        bool inBits;
        uint64_t count;  // of the string
        uint8_t bits;    // of the encoding
        int code;
    } const cases[] = {
        {ZEQ_CUPER, isBits, 7, 7, 0},          {ZEQ_CUPER, isBits, 7, 5, 5},
        {ZEQ_CUPER, isBits, 1, 0, 0},          {ZEQ_CUPER, isBits, 8, 0, 5},
        {ZEQ_PER_ALIGNED, isBits, 8, 5, 0},    {ZEQ_PER_ALIGNED, isBits, 5, 5, 5},
        {ZEQ_PER_ALIGNED, !isBits, 1, 0, 0},   {ZEQ_PER_ALIGNED, !isBits, 2, 9, 0},
        {ZEQ_PER_UNALIGNED, !isBits, 2, 7, 5},
    };
    for (const auto& c : cases) {
        const Type type = containing(number, c.rules, c.inBits ? bits() : octets());
        TestWorld world({type, number});
        world.core().linked(Coder::Per).decode = decode_bits;
        const ValueRef value = world.ref(type, world.make(type, c.inBits ? "''B" : "''H"));
        const uint8_t contents[] = {c.bits, 0};
        for (const bool strict : {true, false}) {
            const int code = run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World& w) {
                w.mode.callFlags = strict ? OLD_STRICT_ENCODING_DECODING_RULES : 0;
                const Frame frame(w, &value.type.record());
                zeqDecodeContainedType(w, value, {contents, c.count, static_cast<uint8_t>(c.inBits ? 0 : 1)});
                EXPECT_EQ(load<int32_t>(*ContainedRef(value).decoded_slot()), c.bits);
                // The string is there for the constraint check.
                EXPECT_EQ(ContainedRef(value).string().count_field(), c.count);
                zeqCloseDecodeContaining(w);
                EXPECT_EQ(ContainedRef(value).string().data_pointer(), nullptr);
                *ContainedRef(value).decoded_slot() = nullptr;
                drcovObj(w, 0);
                return 0;
            });
            EXPECT_EQ(code, strict ? c.code : 0) << c.rules << " " << c.count << " " << +c.bits;
        }
    }
}

}  // namespace
}  // namespace qorvun::test
