// The entry of the PER decoder, the outermost value, and the way from a plan to its decoder.
#include "core/call.h"
#include "per/decoder.h"
#include "qorvun/per.h"

namespace qorvun::per {

Decoder::Decoder(World& world, DecodeCall& call)
    : BitReader(world, call.input, is_aligned(world)), call_(call), plans_(world), trace_(world) {}

void Decoder::decode_PDU() {
    const TypeRef type = find_pdu(world_, call_.pdunum, true);
    if (!type) fail(world_, Row::PduNumberOutOfRange, call_.pdunum);
    call_.note_pdu(world_, call_.pdunum);
    if (call_.input.empty() && strict_) overrun();

    const Bit end = position_ = decode_outermost(type, call_.value, 0);
    // X.691 11.1.3: an encoding of no bits is one octet.
    const unsigned padding = end == 0 && !call_.input.empty() ? 8 : -end % 8;
    if (strict_ && alignMask_ && end && first_bits(peek(end), padding)) fail(world_, Row::PduPaddingNotZero);
    world_.padBits = static_cast<uint8_t>(padding);
    position_ = end + padding;
}

Bit Decoder::decode_outermost(const TypeRef& type, void** value, Bit at) {
    const ValueSlot slot = ValueSlot::outermost(world_, type, value);
    return decode_value(plans_.of(type), {slot.place, slot.ownMemory}, at);
}

// Every case is a jump: this function needs no registers of its own.
Bit Decoder::decode_value(const Plan& plan, Target target, Bit at) {
    position_ = at;
    switch (plan.form) {
        case Form::Unknown:
            return decode_unplanned(plan, target, at);
        case Form::Boolean:
            return decode_boolean(plan, target, at);
        case Form::Null:
            return decode_null(plan, target, at);
        case Form::Integer:
            return decode_integer(plan, target, at);
        case Form::Enumerated:
            return decode_enumerated(plan, target, at);
        case Form::Huge:
            return decode_huge(plan, target, at);
        case Form::Real:
            return decode_real(plan, target, at);
        case Form::Bits:
            return decode_bits(plan, target, at);
        case Form::Octets:
            return decode_octets(plan, target, at);
        case Form::Characters:
            return decode_characters(plan, target, at);
        case Form::WideCharacters:
            return decode_wide_characters(plan, target, at);
        case Form::WideUtf8:
            return decode_wide_utf8(plan, target, at);
        case Form::EncodedOid:
            return decode_encoded_oid(plan, target, at);
        case Form::Arcs:
            return decode_arcs(plan, target, at);
        case Form::UsefulTime:
            return decode_useful_time(plan, target, at);
        case Form::IsoTime:
            return decode_iso_time(plan, target, at);
        case Form::Any:
            return decode_any(plan, target, at);
        case Form::OpenType:
            return decode_open_type(plan, target, at);
        case Form::Contained:
            return decode_contained(plan, target, at);
        case Form::Components:
            return decode_components(plan, target, at);
        case Form::Choice:
            return decode_choice(plan, target, at);
        case Form::Elements:
            return decode_elements(plan, target, at);
    }
    __builtin_unreachable();
}

Bit Decoder::decode_unplanned(const Plan& plan, Target target, Bit at) {
    plans_.complete(plan);
    return decode_value(plan, target, at);
}

}  // namespace qorvun::per

using namespace qorvun;

int zeqPerDecode(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value, uint32_t flags) {
    static constexpr DecodeRule kRule{
        .walk = [](World& world, DecodeCall& call) { per::Decoder(world, call).decode_PDU(); },
        .traceTotal =
            [](World& world, const DecodeCall& call) {
                per::trace_total(world, 8 * call.consumed - world.padBits);
            }};
    return run_decoder(record, pdunum, input, value, flags, kRule);
}
