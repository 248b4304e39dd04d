// Passing over a value. Most have no length around them, so it takes their type to find their end.
#include <bit>

#include "core/call.h"
#include "oer/decoder.h"

namespace qorvun::oer {

// read_counted() moves this function's own copy of `at`, so callers must go on from the returned
// position.
const uint8_t* Decoder::skip_length(const uint8_t* at) const {
    read_counted(at);
    return at;
}

// Returns the position behind the value. Types with parts come back here for each part, so the
// position is handed from one part to the next.
const uint8_t* Decoder::skip_type(const TypeRef& type, const uint8_t* at) {
    if (type.traits().segment != Kind::Skipped) fail(world_, Row::NotImplemented);
    switch (type.family()) {
        case Family::Null:
            return at;
        case Family::Boolean:
            read_char(at);
            return at;
        case Family::Enumerated:
            // Below 0x80 the first octet is the whole value. Otherwise its low seven bits count
            // the octets that follow: 82 01 00 takes three in all.
            if (const uint8_t first = read_char(at); first & 0x80) read_bytes(at, first & 0x7F);
            return at;
        case Family::Integer:
        case Family::HugeInteger:
        case Family::Real:
            // Zero fixed octets means that the size is not set by the type, so a length stands in
            // front.
            if (!fixed_octets(type.record())) return skip_length(at);
            read_bytes(at, fixed_octets(type.record()));
            return at;
        case Family::BitString:
        case Family::OctetString:
        case Family::CharString:
        case Family::Any: {
            const uint64_t length = read_length_of(type, at);
            // With a length in front, even an empty BIT STRING has the octet that counts its
            // unused bits, so the length is at least 1. A size implied by the type may be 0.
            if (length == 0 && type.family() == Family::BitString && implied_length(type) == kNone)
                fail(world_, Row::ValueMisencoded);
            read_bytes(at, length);
            return at;
        }
        case Family::Contained:
            return skip_type(containing_string(type), at);
        case Family::Arcs:
        case Family::EncodedOid:
        case Family::UsefulTime:
        case Family::OpenType:
            return skip_length(at);
        case Family::IsoTime:
            return skip_time(type, at);
        case Family::Components:
            return skip_components(type, at);
        case Family::Choice:
            return skip_choice(type, at);
        case Family::SetOf:
        case Family::SequenceOf: {
            const NestingLevel nesting(world_, type.kind());
            uint64_t count = read_quantity(at);
            // Checked before the loop, since elements such as NULL take no octets and would not be
            // stopped by the end of the input.
            check_quantity(type->first, count, at);
            for (; count > 0; --count) at = skip_type(type.element(), at);
            return at;
        }
        case Family::Unused:
            break;
    }
    fail(world_, Row::NotImplemented);
}

const uint8_t* Decoder::skip_components(const TypeRef& type, const uint8_t* at) {
    const NestingLevel nesting(world_, type.kind());
    const uint8_t* const preamble = read_bytes(at, preamble_octets(type.record())).data();
    // Bit 0 tells whether additions follow, if the type is extensible; the bits of optional
    // components start behind it. With optional b and c, a preamble of A0 (101 in front) means
    // additions, no b, and c.
    unsigned bit = extensible(type.record());
    for (const FieldRecord& field : sent_fields(type)) {
        // The order of the tests matters: `bit` may advance only for root components that aren't
        // mandatory, as the others have no bit in the preamble.
        if (extension_addition(field) || (!mandatory(field) && !bit_at(preamble, bit++))) continue;
        if (removed(field)) fail(world_, Row::RemovedField);
        at = skip_type(schema_.type(field.type), at);
    }
    if (!extensible(type.record()) || !bit_at(preamble, 0)) return at;
    const StringView bitmap = read_bitmap(at);
    // Each addition that is present has a length around it, so even unknown ones can be passed
    // without their type.
    for (uint64_t i = 0; i < bitmap.count; ++i)
        if (bit_at(bitmap.octets(), i)) at = skip_length(at);
    return at;
}

const uint8_t* Decoder::skip_choice(const TypeRef& type, const uint8_t* at) {
    const NestingLevel nesting(world_, Kind::Choice);
    const uint16_t tag = read_tag(at);
    const FieldRecord* const field = find_alternative(type, tag, at);
    if (field && removed(*field)) fail(world_, Row::RemovedField);
    // Additions and unknown alternatives are wrapped in a length. A root alternative is not, so
    // its type must find the end.
    return !field || extension_addition(*field) ? skip_length(at) : skip_type(schema_.type(field->type), at);
}

const uint8_t* Decoder::skip_time(const TypeRef& type, const uint8_t* at) const {
    const TimeShape shape = time_shape(type.record());
    if (shape.handler == TimeKind::Duration) {
        const uint8_t presence = read_char(at);
        // Bit 0 stands for the fraction: a presence of 05 has two bits set and is followed by
        // three numbers, each with its length.
        const int numbers = std::popcount(presence) + (presence & 1);  // a fraction is two
        for (int i = 0; i < numbers; ++i) at = skip_length(at);
        return at;
    }
    // A shape without separate fields is sent as one counted run of octets.
    if (!shape.fields) return skip_length(at);
    if (shape.has(kYearField)) at = skip_length(at);
    // The year in front and the fraction behind have lengths of their own; each field in between
    // takes a single octet.
    for (const OctetField& field : kOctetFields)
        if (shape.has(field.field)) read_char(at);
    if (shape.has(kFractionField)) at = skip_length(at);
    if (shape.has(kDifferenceField)) read_bytes(at, 2);
    return at;
}

}  // namespace qorvun::oer
