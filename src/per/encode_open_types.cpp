// Values that travel as a length and a complete encoding (X.691 11.2): open types, ANY, and the strings that
// contain another value.
#include "codec/contained.h"
#include "per/encoder.h"

namespace qorvun::per {

// One that is kept, whichever variant it came in.
Bit Encoder::put_encoding(Octets encoding, Bit at) {
    // An empty encoding may have a null pointer, as encode_any makes use of.
    if (!encoding.empty() && !encoding.data()) fail(world_, Row::NullPointerInValue);
    // Only traces, in the pieces that put_contents will write below; without a trace the body
    // never runs. An empty encoding still gets one entry, and the break then ends the loop, which
    // could not advance.
    for (uint64_t done = 0; trace_ && (done == 0 || done < encoding.size());) {
        const Octets piece = encoding.subspan(done, next_piece(encoding.size() - done));
        trace_.value(TracedSize::in_octets(piece.size()), trace_octets(world_, piece),
                     trace_.next_fragment(encoding.size() >= kFragment, done));
        if (piece.empty()) break;
        done += piece.size();
    }
    return put_contents(encoding, at);
}

Bit Encoder::encode_any(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    // No value at all is sent as an encoding of length 0, whereas a value that is there but empty
    // is refused.
    if (!place) return put_encoding({}, at);
    const StringView encoding = contents_of(plan, place);
    if (encoding.count == 0) fail(world_, Row::AnyEmpty);
    check_room(plan, place, encoding.count, Row::SizeTooLong);
    return put_encoding({encoding.octets(), encoding.count}, at);
}

// In messages and traces, a decoded value stands in place of its open type.
Bit Encoder::encode_open_type(const Plan& plan, uint8_t* place, Bit at) {
    const OpenTypeRef open(value_of(plan, place));
    TypeRef type;
    {
        // This frame ends with the block, before the decoded value is encoded outside it.
        const Frame frame(world_, plan.type);
        // A stored encoding takes precedence; the decoded value is looked at only when its length
        // is 0.
        if (open.length()) return put_encoding({open.encoding(), open.length()}, at);
        type = decoded_type(world_, open);
    }
    const Plan& held = plans_.alone(type);
    const Bit start = begin_open_type(at);
    return close_open_type(&held, start,
                           encode_held(held, behind_pointer(type.record()), open.decoded(), start));
}

Bit Encoder::encode_contained(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const ValueRef value = value_of(plan, place);
    const ContainedRef contained(value);
    const Plan& stringPlan = plans_.known(contained.string().type);
    // The size rules and the unit come from the string around the value, so that string must be
    // one of bits or octets.
    if (stringPlan.form != Form::Bits && stringPlan.form != Form::Octets) fail(world_, Row::NotImplemented);
    uint8_t* const string = contained.string().place;

    // Either the contained value is encoded now or the string already holds its encoding; both end
    // up as the contents of the string.
    const bool isEncoded = encodes_contained(contained);
    const StringView contents = isEncoded
                                    ? zeqEncodeContainedType(world_, value, trace_level_of_parts(world_))
                                    : contents_of(stringPlan, string);
    if (!isEncoded && contents.count == 0) check_empty_contents(world_, contained);
    // The size constraint applies to the encoded contents, so it can be checked only after they
    // exist.
    return put_string(stringPlan, check_size(stringPlan, string, contents.count), contents.octets(),
                      contents.count, at);
}

}  // namespace qorvun::per
