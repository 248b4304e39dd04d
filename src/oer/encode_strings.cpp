// Strings of bits, octets and characters.
#include "codec/text_checks.h"
#include "oer/encoder.h"
#include "values/oid/oid_iri.h"
#include "values/time/time_checks.h"

namespace qorvun::oer {

StringView Encoder::contents_of(const ValueRef& value) {
    const StringView string = string_of(value);
    // Null is let through with a count of 0, so callers must look at the count before they read an
    // octet.
    if (string.count && !string.octets()) fail(world_, Row::NullPointerInValue);
    return string;
}

uint8_t* Encoder::write_string(const TypeRef& type, Octets octets, uint8_t* at) {
    trace_.note(octets.size(), [&] { return trace_string(world_, type, octets); });
    // Where the type implies the length, none is written, so the caller must have checked the size
    // before.
    return implied_length(type) == kNone ? write_counted(at, octets) : append(at, octets);
}

// ---- bits (X.696 13) --------------------------------------------------------------------------------------

uint8_t* Encoder::encode_bits(const ValueRef& value, uint8_t* at) {
    // The contents are handed over apart from the value, because encode_contained calls write_bits
    // with contents that may come from elsewhere.
    return write_bits(value, contents_of(value), at);
}

// Zeros at the end of named bits mean nothing (X.680 22.7): they are dropped, and added as the size demands.
uint8_t* Encoder::write_bits(const ValueRef& value, const StringView& bits, uint8_t* at) {
    const TypeRef& type = value.type;
    const uint64_t fixed = fixed_size(type);
    const bool hasCount = type.traits().storage > Storage::Fixed;
    // Stored counts the bits taken from memory, sent those in the encoding; they differ when zeros
    // are dropped or added.
    uint64_t stored = fixed == 0 ? 0 : bits.count, sent = stored;
    if (has_named_bits(type.record()) && (hasCount || canonical_)) {
        const Row tooLong = fixed == kNone ? Row::SizeExceeded : Row::SizeViolated;
        // Has to come before the zeros are looked for, as that reads the bits up to the stored
        // count.
        if (stored > size_limit(value, false)) fail(world_, tooLong, stored);  // more than its place has
        stored = without_trailing_zeros(bits.octets(), stored);
        // Checked again without the zeros, so a value that is too long only by trailing zeros
        // passes. For min, kNone must be larger than a real size.
        if (stored > std::min(fixed, size_limit(value, checking_))) fail(world_, tooLong, stored);
        // With a fixed size of 8, the bits 10100000 are cut to 3 stored ones, and 8 are sent.
        // Without one, only canonical_ fills up to the least size.
        sent = fixed != kNone ? fixed : std::max(stored, canonical_ ? least_named_bits(type) : 0);
    } else {
        check_size(value, stored, Row::SizeExceeded);
        check_fixed_size(type, stored, Row::SizeViolated);
    }

    trace_.note(sent, [&] { return trace_octets(world_, {bits.octets(), octets_for(stored)}); });
    // Ten bits give length 3, for two octets and the octet in front of them, which is 6 for the
    // unused bits.
    if (fixed == kNone) at = write_char(write_length(at, octets_for(sent) + 1), -sent % 8);
    at = append(at, {bits.octets(), stored / 8});
    // Keeps the upper bits of the last octet and clears what memory holds behind them: for 3 bits,
    // 0xFF00 >> 3 ends in E0.
    if (stored % 8) at = write_char(at, bits.octets()[stored / 8] & 0xFF00 >> stored % 8);
    // With 3 bits stored and 20 sent, one octet is written by now and two zero octets follow.
    return fill(at, octets_for(sent) - octets_for(stored), 0);
}

// ---- octets and characters (X.696 14, 27) -----------------------------------------------------------------

uint8_t* Encoder::encode_octets(const ValueRef& value, uint8_t* at) {
    return write_octets(value, contents_of(value), at);
}

uint8_t* Encoder::write_octets(const ValueRef& value, const StringView& string, uint8_t* at) {
    // These checks come before the write, because with an implied length nothing in the encoding
    // would show a wrong count.
    check_fixed_size(value.type, string.count, Row::SizeViolated);
    check_size(value, string.count, Row::SizeExceeded);
    return write_string(value.type, {string.octets(), string.count}, at);
}

// The result may point into the value or, for a useful time, to text that packed_time_text has
// made; so callers must use it and not the stored string.
Encoder::Octets Encoder::checked_characters(const ValueRef& value) {
    const TypeRef& type = value.type;
    const StringView string = contents_of(value);
    check_size(value, string.count, Row::SizeViolated);
    const Octets text(string.octets(), string.count);
    if (is_utf8_string(type)) {
        if (checking_) check_text_to_encode(world_, type, text, Row::SizeViolated);
    } else if (type.kind() == Kind::CharsPadded) {
        return text;
    } else if (is_iri(type.record()) && checking_) {
        const bool isEmpty = text.empty() && type.kind() != Kind::CharsTerminated;
        _zeq_check_oid_iri(world_, as_text(text), type->universalTag == kOidIri && !isEmpty);
    } else if (is_useful_time(type.record()) && (checking_ || canonical_)) {
        return as_octets(packed_time_text(world_, type.record(), as_text(text)));
    }
    return text;
}

uint8_t* Encoder::encode_characters(const ValueRef& value, uint8_t* at) {
    const Octets text = checked_characters(value);
    if (fixed_size(value.type) != kNone) {
        // A fixed size counts characters, and one in UTF-8 can take several octets: é is one
        // character in two.
        const uint64_t size = is_utf8_string(value.type) ? count_characters(text) : text.size();
        check_fixed_size(value.type, size, Row::SizeViolated);
    }
    return write_string(value.type, text, at);
}

// BMPString and UniversalString, and UTF8String held in such characters.
uint8_t* Encoder::encode_wide_characters(const ValueRef& value, uint8_t* at) {
    const StringView characters = contents_of(value);
    const unsigned width = characters.unit;
    check_fixed_size(value.type, characters.count, Row::SizeExceeded);
    check_size(value, characters.count, Row::SizeViolated);
    if (is_utf8_string(value.type)) {
        // The length is that of the converted text, as it doesn't follow from the number of
        // characters.
        at = write_counted(at, wide_to_utf8(world_, characters));
    } else {
        // The length is in octets: three characters of two octets give 6.
        if (implied_length(value.type) == kNone) at = write_length(at, characters.octet_count());
        for (uint64_t i = 0; i < characters.count; ++i)
            at = write_int(at, zeq_get_uint(characters.octets() + i * width, width), width, false);
    }
    trace_.note(characters.count,
                [&] { return trace_wide_characters(world_, characters.octets(), characters.count, width); });
    return at;
}

}  // namespace qorvun::oer
