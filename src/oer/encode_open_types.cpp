// Values that hold another one behind a length: open types, and strings with a contents constraint.
#include "codec/contained.h"
#include "core/call.h"
#include "oer/encoder.h"

namespace qorvun::oer {

// X.696 30
uint8_t* Encoder::encode_open_type(const ValueRef& value, uint8_t* at) {
    Frame frame(world_, &value.type.record());
    const OpenTypeRef open(value);
    // A stored encoding that isn't empty wins over a decoded value. With neither, the contents are
    // empty and a zero length is written.
    if (!open.decoded() || (open.encoding() && open.length())) {
        // Reached only without a decoded value; if there is one, it is encoded and the length
        // beside a null encoding is ignored.
        if (open.length() && !open.encoding()) fail(world_, Row::NullPointerInValue);
        const Octets encoding(open.encoding(), open.length());
        trace_.note(encoding.size(), [&] { return trace_octets(world_, encoding); });
        return write_counted(at, encoding);
    }

    const TypeRef held = decoded_type(world_, open);
    frame.enter_pdu(open.pdu_number());
    // The length of the value isn't known beforehand, so wrapped puts it around whatever this
    // function writes.
    return wrapped(at, [&](uint8_t* contents) {
        contents = encode_value({held, open.decoded()}, contents);
        // X.696 has no octet for a NULL, but the peers of this library expect one where it stands alone.
        return held.kind() == Kind::Null ? write_char(contents, 0) : contents;
    });
}

// Under the rules in force, in this walk.
uint8_t* Encoder::encode_contained_value(Frame& frame, const ContainedRef& contained, uint8_t* at) {
    const ValueRef string = contained.string();
    const bool isBits = contained.holds_bits();
    // The number must be checked before the frame is given it.
    const TypeRef held = require_pdu(world_, contained.pdu_number(), Row::PduNumberOutOfRange);
    frame.enter_pdu(contained.pdu_number());
    const auto contents = [&](uint8_t* start) {
        // The size constraint belongs to the string, and can be checked only once the value is
        // written. It counts bits for a bit string: three octets are 24.
        const uint64_t mark = out_.written(start);
        uint8_t* const end = encode_value({held, *contained.decoded_slot()}, start);
        const uint64_t size = (out_.written(end) - mark) * (isBits ? 8 : 1);
        check_fixed_size(string.type, size, Row::SizeViolated);
        check_size(string, size, Row::SizeExceeded);
        return end;
    };
    // A fixed size leaves out the length, and for bits also the octet of unused bits.
    if (fixed_size(string.type) != kNone) return contents(at);
    // The zero tells that no bits are unused. It counts in the length but stands before the mark,
    // so three octets of contents give length 4 and size 24.
    return wrapped(at, [&](uint8_t* start) { return contents(isBits ? write_char(start, 0) : start); });
}

uint8_t* Encoder::encode_contained(const ValueRef& value, uint8_t* at) {
    Frame frame(world_, &value.type.record());
    const ContainedRef contained(value);
    const ValueRef string = contained.string();
    const bool isBits = contained.holds_bits();
    const bool hasOwnRules = contained.rules() != kNone;
    // For contents that already exist as octets: they are written, and traced, as the plain string
    // would be.
    const auto write = [&](const StringView& contents) {
        if (trace_) trace_.begin(string.type.record());
        uint8_t* const end = isBits ? write_bits(string, contents, at) : write_octets(string, contents, at);
        if (trace_) trace_.end();
        return end;
    };

    trace_.before_parts(Trace::Category::FieldCount, 0);
    // Three ways: stored contents go out as they are, a value with rules of its own is encoded
    // apart and then written as a string, and one without is encoded right in place.
    if (!encodes_contained(contained)) {
        const StringView contents = contents_of(string);
        if (contents.count == 0 && hasOwnRules) check_empty_contents(world_, contained);
        at = write(contents);
    } else if (hasOwnRules) {
        at = write(zeqEncodeContainedType(world_, value, trace_level_of_parts(world_)));
    } else {
        at = encode_contained_value(frame, contained, at);
    }
    return at;
}

}  // namespace qorvun::oer
