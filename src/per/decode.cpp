// The entry of the PER decoder, the outermost value, and the way from a plan to its decoder.
#include "core/call.h"
#include "per/decoder.h"
#include "qorvun/per.h"

namespace qorvun::per {

Decoder::Decoder(World& world, DecodeCall& call)
    : BitReader(world, call.input, is_aligned(world)), call_(call), plans_(world), trace_(world) {}

void Decoder::decode_PDU() {
    const TypeRef type = require_pdu(world_, call_.pdunum, Row::PduNumberOutOfRange, true);
    call_.note_pdu(world_, call_.pdunum);
    // Under the strict rules even a value that takes no bits needs its one octet. Otherwise an
    // empty input goes on to the decoder, and fails only if the type asks for a bit.
    if (call_.input.empty() && strict_) overrun();

    const Bit end = position_ = decode_outermost(type, call_.value, 0);
    // X.691 11.1.3: an encoding of no bits is one octet.
    const unsigned padding = end == 0 && !call_.input.empty() ? 8 : -end % 8;
    // An end at bit 13 leaves 3 bits to check. At an octet boundary `padding` is 0 and
    // first_bits() gives 0, so nothing fails.
    if (strict_ && alignMask_ && end && first_bits(peek(end), padding)) fail(world_, Row::PduPaddingNotZero);
    // Kept for the trace, which takes these bits off the octets consumed: two octets less 3 bits
    // are 13.
    world_.padBits = static_cast<uint8_t>(padding);
    position_ = end + padding;
}

Bit Decoder::decode_outermost(const TypeRef& type, void** value, Bit at) {
    // Plan and place are both settled before the first bit of the value is read.
    return decode_value(plans_.alone(type), ValueSlot::outermost(world_, type, value).place, at);
}

uint8_t* Decoder::new_memory(const Plan& plan, uint8_t* place) {
    return new_value(world_, slot_of(plan, place)).place;
}

// Every case is a jump: this function needs no registers of its own.
inline Bit Decoder::decode_form(Form form, const Plan& plan, uint8_t* place, Bit at) {
    // The form comes as an argument of its own because callers differ: decode_value() passes the
    // plan's `way`, decode_with_care() its `form`.
    switch (form) {
        case Form::Unknown:
            return decode_with_care(plan, place, at);
        case Form::Small:
            return decode_small_value(plan, place, at);
        case Form::Boolean:
            return decode_boolean(plan, place, at);
        case Form::Null:
            return decode_null(plan, place, at);
        case Form::Integer:
            return decode_integer(plan, place, at);
        case Form::Enumerated:
            return decode_enumerated(plan, place, at);
        case Form::Huge:
            return decode_huge(plan, place, at);
        case Form::Real:
            return decode_real(plan, place, at);
        case Form::ShortBits:
            // The form is a template argument here, so each of the short forms gets a body in
            // which it is a constant.
            return decode_short<Form::ShortBits>(plan, place, at);
        case Form::ShortOctets:
            return decode_short<Form::ShortOctets>(plan, place, at);
        case Form::ShortText:
            return decode_short<Form::ShortText>(plan, place, at);
        case Form::ShortSeptets:
            return decode_short<Form::ShortSeptets>(plan, place, at);
        case Form::ShortListed:
            return decode_short<Form::ShortListed>(plan, place, at);
        case Form::Bits:
        case Form::Octets:
            return decode_string(plan, place, at);
        case Form::Characters:
            return decode_characters(plan, place, at);
        case Form::WideCharacters:
            return decode_wide_characters(plan, place, at);
        case Form::WideUtf8:
            return decode_wide_utf8(plan, place, at);
        case Form::EncodedOid:
            return decode_encoded_oid(plan, place, at);
        case Form::Arcs:
            return decode_arcs(plan, place, at);
        case Form::UsefulTime:
            return decode_useful_time(plan, place, at);
        case Form::IsoTime:
            return decode_iso_time(plan, place, at);
        case Form::Any:
            return decode_any(plan, place, at);
        case Form::OpenType:
            return decode_open_type(plan, place, at);
        case Form::Contained:
            return decode_contained(plan, place, at);
        case Form::Components:
            return decode_components(plan, place, at);
        case Form::Choice:
            return decode_choice(plan, place, at);
        case Form::Elements:
            return decode_elements(plan, place, at);
    }
    // Without a default case, a compiler can warn of a form that is left out above. A number that
    // is no form stops here instead of running off the end of the function, which would be
    // undefined.
    __builtin_trap();
}

Bit Decoder::decode_value(const Plan& plan, uint8_t* place, Bit at) {
    // Set before anything is read, so that a failure inside the value is placed at its start;
    // overrun() moves it to the limit when the bits run out.
    position_ = at;
    return decode_form(plan.way, plan, place, at);
}

Bit Decoder::decode_with_care(const Plan& plan, uint8_t* place, Bit at) {
    // The plan is known by its address, so a copy of `kRemoved` would not be recognised. This test
    // has to precede any use of the plan's form.
    if (&plan == &kRemoved) fail(world_, Row::RemovedFieldNamed, world_.call.errorContext->number);
    // A plan is completed when a value first needs it. Later values may still come this way with
    // the form known, and then skip this step.
    if (plan.form == Form::Unknown) plans_.complete(plan);
    // It must be `form`, not `way`: an Unknown one would lead straight back here. For the same
    // reason complete() has to leave a known form behind.
    return decode_form(plan.form, plan, place, at);
}

}  // namespace qorvun::per

using namespace qorvun;

int zeqPerDecode(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value, uint32_t flags) {
    static constexpr DecodeRule kRule{
        .walk = [](World& world, DecodeCall& call) { per::Decoder(world, call).decode_PDU(); },
        .traceTotal = [](World& world,
                         const DecodeCall& call) { trace_total(world, 8 * call.consumed - world.padBits); }};
    record->userHookTable = nullptr;  // an application has no hand in a PER decoding
    return run_decoder(record, pdunum, input, value, flags, kRule);
}
