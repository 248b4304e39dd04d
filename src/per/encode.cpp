// The entry of the PER encoder, the outermost value, and the way from a plan to its encoder.
#include "per/encoder.h"
#include "qorvun/per.h"

namespace qorvun::per {

// Writes a value in memory as PER bits. zeqPerEncode hands run_encoder a rule that builds an
// Encoder for the call and starts encode_PDU, which finds the plan of the type and sends the value
// through encode_held or encode_with_care. encode_form then jumps to the encoder for the plan's
// form; each takes a bit position and returns the one behind what it wrote. The settings read
// here, alignment and whether defaults are left out, hold for the whole encoding.
Encoder::Encoder(World& world, Output& out)
    : BitWriter(out, is_aligned(world)),
      world_(world),
      plans_(world),
      trace_(world),
      aligned_(is_aligned(world)),
      omitsDefaults_(is_canonical(world) || world.mode.callFlags & STRICT_PER_ENCODING_OF_DEFAULT_VALUES) {}

uint8_t* Encoder::encode_PDU(const ValueRef& value) {
    const Plan& plan = plans_.alone(value.type);
    // Without a value the careful way is taken, which reports the null pointer unless the form is
    // Null or Any.
    const Bit bits = value.place ? encode_held(plan, behind_pointer(*plan.type), value.place, 0)
                                 : encode_with_care(plan, nullptr, 0);
    // X.691 11.1.3: an encoding of no bits is one octet. What contains a value sees to that itself.
    const Bit end = bits == 0 && !world_.mode.nestedCall ? put(0, 0, 8) : bits;
    // Counted from `bits`, not `end`: 13 bits leave 3 for padding, and an empty outermost encoding
    // counts its whole octet as 8.
    world_.padBits = static_cast<uint8_t>(8 * octets_for(end) - bits);
    if (trace_) trace_total(world_, bits);
    return end_of(end);
}

// Every case is a jump: this function needs no registers of its own.
inline Bit Encoder::encode_form(Form form, const Plan& plan, uint8_t* place, Bit at) {
    switch (form) {
        case Form::Unknown:
            // Unknown as a plan's `way` is no error but the detour through the checks, which come
            // back with `form`.
            return encode_with_care(plan, place, at);
        case Form::Small:
            return encode_small_value(plan, place, at);
        case Form::Boolean:
            return encode_boolean(plan, place, at);
        case Form::Null:
            return encode_null(plan, at);
        case Form::Integer:
            return encode_integer(plan, place, at);
        case Form::Enumerated:
            return encode_enumerated(plan, place, at);
        case Form::Huge:
            return encode_huge(plan, place, at);
        case Form::Real:
            return encode_real(plan, place, at);
        case Form::ShortBits:
            return encode_short<Form::ShortBits>(plan, place, at);
        case Form::ShortOctets:
            return encode_short<Form::ShortOctets>(plan, place, at);
        case Form::ShortText:
            return encode_short<Form::ShortText>(plan, place, at);
        case Form::ShortSeptets:
            return encode_short<Form::ShortSeptets>(plan, place, at);
        case Form::ShortListed:
            return encode_short<Form::ShortListed>(plan, place, at);
        case Form::Bits:
        case Form::Octets:
            return encode_string(plan, place, at);
        case Form::Characters:
            return encode_characters(plan, place, at);
        case Form::WideCharacters:
            return encode_wide_characters(plan, place, at);
        case Form::WideUtf8:
            return encode_wide_utf8(plan, place, at);
        case Form::EncodedOid:
            return encode_encoded_oid(plan, place, at);
        case Form::Arcs:
            return encode_arcs(plan, place, at);
        case Form::UsefulTime:
            return encode_useful_time(plan, place, at);
        case Form::IsoTime:
            return encode_iso_time(plan, place, at);
        case Form::Any:
            return encode_any(plan, place, at);
        case Form::OpenType:
            return encode_open_type(plan, place, at);
        case Form::Contained:
            return encode_contained(plan, place, at);
        case Form::Components:
            return encode_components(plan, place, at);
        case Form::Choice:
            return encode_choice(plan, place, at);
        case Form::Elements:
            return encode_elements(plan, place, at);
    }
    // Reached only with a number that is no Form. Without a default case, compilers can warn when
    // a new enumerator is not handled above.
    __builtin_trap();
}

Bit Encoder::encode_value(const Plan& plan, uint8_t* place, Bit at) {
    // Goes by `way`, which can differ from `form` and so lead to encode_with_care first.
    return encode_form(plan.way, plan, place, at);
}

// A value that is the first of its type, isn't there, is no usual one, or is traced.
Bit Encoder::encode_with_care(const Plan& plan, uint8_t* place, Bit at) {
    if (trace_) trace_.begin(plans_.type_of(plan));
    // Has to settle `form`, since the dispatch at the end would otherwise lead straight back here
    // without end.
    if (plan.form == Form::Unknown) plans_.complete(plan);
    // Null has no contents to point to, and encode_any gets the null pointer to deal with itself.
    if (!place && plan.form != Form::Null && plan.form != Form::Any) {
        // Opened before fail(), so that the frame of this type is in force when the error is
        // raised.
        const Frame frame(world_, plan.type);
        fail(world_,
             type_of(plan).kind() == Kind::RealText ? Row::InvalidDecimalReal : Row::NullPointerInValue);
    }
    // `form` rather than `way`, because an Unknown `way` would return to this function.
    return encode_form(plan.form, plan, place, at);
}

}  // namespace qorvun::per

using namespace qorvun;

int zeqPerEncode(ZeqGlobal* record, int pdunum, void* value, DataBuffer* output, uint32_t flags) {
    // The lambda captures nothing, so one constant rule serves every call, while each walk gets an
    // Encoder of its own.
    static constexpr EncodeRule kRule{
        .walk = [](World& world, EncodeCall& call,
                   Output& out) { return per::Encoder(world, out).encode_PDU(call.value); },
        .tracesLengthQuery = true};
    return run_encoder(record, pdunum, value, output, flags, kRule);
}
