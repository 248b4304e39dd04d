// Calls from the application to a codec and back, with the simplest codec there is: its encoding of a value
// is the value's text.
#include "core/call.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "codec/output.h"
#include "support/codec_trials.h"

namespace qorvun::test {
namespace {

TypeRef pdu_type(World& world, int pdunum) {
    const TypeRef type = find_pdu(world, pdunum);
    if (!type) fail(world, Row::PduNumberOutOfRange, pdunum);
    world.record->pduNumber = static_cast<uint32_t>(pdunum);
    return type;
}

int encode_notation(ZeqGlobal* record, int pdunum, void* value, DataBuffer* output, uint32_t flags) {
    return run_call(*world_of(record), {.operation = ZEQ_ENCODING}, [&](World& world) {
        const TypeRef type = pdu_type(world, pdunum);
        const std::string text = text_of(ValueRef{type, static_cast<uint8_t*>(value)});
        Output out(world, *output, Output::Forwards, flags);
        out.close(out.write_behind(out.start(), text.data(), text.size()), *output, true);
        return 0;
    });
}

int decode_notation(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value, uint32_t) {
    return run_call(*world_of(record), {.operation = ZEQ_DECODING}, [&](World& world) {
        world.mode.isDecoder = true;
        const TypeRef type = pdu_type(world, *pdunum);
        dopenOut(world, nullptr, 0, 0);
        try {
            write_value(world, ValueSlot::outermost(world, type, value),
                        {static_cast<char*>(input->value), input->length});
        } catch (const std::invalid_argument&) {
            fail(world, Row::EndOfInput);
        }
        dclosOut(world);
        return 0;
    });
}

void link_notation(ZeqGlobal* record) {
    world_of(record)->linked(Coder::Ber) = {encode_notation, decode_notation};
}

const Type kRecord = sequence("Rec", {{"list", sequence_of(octets())}, {"b", ia5(), optional}});

TEST(SimplestCodec, CodesValuesInEveryForm) {
    expect_same_in_every_form({{link_notation}}, octets(), "'41'H", "27 34 31 27 48");
    expect_same_in_every_form({{link_notation}}, integer(0, 9), "{a 5}", "7B 61 20 35 7D",
                              [](const Type& form) {
                                  return sequence("Rec", {{"a", form}});
                              });
}

TEST(SimplestCodec, ReleasesWhatItOpenedWhenItFails) {
    TestWorld world({kRecord}, {.links = {link_notation}});
    const std::string text = "{list {'01'H, '0203'H}, b \"text\"}";
    const std::string encoding = to_hex({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    EXPECT_EQ(world.decode(kRecord, encoding), text);
    expect_prefixes_refused(world, kRecord, encoding);
    expect_lack_of_memory_survived(world, kRecord, text);
}

TEST(SimplestCodec, FindsThePdu) {
    const Type other = integer();
    TestWorld world({kRecord, other});
    World& core = world.core();
    const auto found = [&](int64_t number, bool decoding = false) {
        const TypeRef type = find_pdu(core, number, decoding);
        return type ? &type.record() - world.table()->types : -1;
    };
    const auto recordIndex = static_cast<ptrdiff_t>(world.table().index(kRecord));
    EXPECT_EQ(found(1), recordIndex);
    EXPECT_EQ(found(2), static_cast<ptrdiff_t>(world.table().index(other)));
    for (const int64_t number : {int64_t{-1}, int64_t{0}, int64_t{3}, int64_t{1} << 32})
        EXPECT_EQ(found(number), -1);

    world->presetDecodingFlags = PRESET_TYPES_BY_INDEX;
    EXPECT_EQ(found(recordIndex), recordIndex);
    EXPECT_EQ(found(0), -1);
    EXPECT_EQ(found(world.table()->typeCount), -1);
    world->presetDecodingFlags = 0;

    world->internalFlags |= 0x2;  // type indexes, for services that the library calls itself
    EXPECT_EQ(found(0), 0);
    EXPECT_EQ(found(world.table()->typeCount), -1);
    EXPECT_EQ(found(1, true), recordIndex);
}

}  // namespace
}  // namespace qorvun::test
