// Strings of bits, octets and characters. Their size is compared with what the value may hold first, then
// with the input.
#include "codec/text_checks.h"
#include "oer/decoder.h"
#include "values/oid/oid_iri.h"
#include "values/time/time_checks.h"

namespace qorvun::oer {

// `at` moves only when a length is in the input; where the type implies it, the contents begin
// right at `at`.
uint64_t Decoder::read_length_of(const TypeRef& type, const uint8_t*& at) const {
    const uint64_t implied = implied_length(type);
    return implied == kNone ? read_length(at) : implied;
}

// Of bits, or of octets; more than `limit` of them raise `tooLong`.
StringView Decoder::read_string(const TypeRef& type, uint64_t limit, Row tooLong, const uint8_t*& at) const {
    const uint64_t length = read_length_of(type, at);
    if (type.family() != Family::BitString) {
        if (length > limit) fail(world_, tooLong, length);
        return {read_bytes(at, length).data(), length, 1};
    }
    const uint64_t fixed = fixed_size(type);
    // bits_of looks at the contents before read_bytes has checked them, so their first octet must
    // be there; it gives the number of unused bits. A string of fixed size has no such octet, as
    // its count comes from the type.
    if (fixed == kNone) need(at, length > 0);
    const StringView bits = fixed == kNone ? bits_of({at, length}) : StringView(at, fixed, 0);
    if (bits.count > limit) fail(world_, tooLong, bits.count);
    read_bytes(at, length);
    // read_bytes has moved `at` behind the contents, so at[-1] is their last octet, and a count
    // not divisible by 8 proves there is one. With 13 bits the mask is 0xFF >> 5 = 0x07: the three
    // lowest bits must be 0.
    if (is_strict() && bits.count % 8 && at[-1] & 0xFF >> bits.count % 8) fail(world_, Row::PaddingNotZero);
    return bits;
}

// ---- bits (X.696 13) --------------------------------------------------------------------------------------

// Zeros at the end of named bits mean nothing (X.680 22.7): they are dropped or added as the size demands.
uint64_t Decoder::bits_to_keep(const ValueSlot& slot, const StringView& bits) const {
    const TypeRef& type = slot.type;
    const bool isNamed = has_named_bits(type.record());
    const bool hasCount = type.traits().storage > Storage::Fixed;
    const uint64_t least = isNamed && hasCount ? least_named_bits(type) : 0;
    const uint64_t significant = without_trailing_zeros(bits.octets(), bits.count);
    // The canonical form has zeros at the end only up to the least size: with a least of 4 and the
    // last 1 in the second place, 4 bits pass and 6 fail. The limit is asked with true here,
    // whatever NOCONSTRAIN says.
    if (canonical_ && isNamed && hasCount && fixed_size(type) == kNone) {
        if (bits.count < least || bits.count > slot.limit(true)) fail(world_, Row::SizeViolated, bits.count);
        if (bits.count > std::max(least, significant)) fail(world_, Row::ValueMisencoded);
    }
    const uint64_t limit = limit_of(slot);
    // Only the significant bits have to fit. With a limit of 8, 12 bits whose last 1 is the sixth
    // are cut to 8; a 1 in the ninth place or later fails.
    if (significant > limit) fail(world_, Row::SizeViolated, bits.count);
    return std::min(std::max(bits.count, least), limit);
}

const uint8_t* Decoder::decode_bits(const ValueSlot& slot, const uint8_t* at) {
    const TypeRecord& type = slot.type.record();
    // For these strings read_string gets no limit, as zeros beyond it may still be dropped;
    // bits_to_keep applies the limit instead.
    const bool dropsZeros =
        has_named_bits(type) || (extensible(type) && slot.type.traits().storage <= Storage::Fixed);
    const StringView bits =
        read_string(slot.type, dropsZeros ? kNone : limit_of(slot), Row::SizeViolated, at);
    const uint64_t count = dropsZeros ? bits_to_keep(slot, bits) : bits.count;

    StringSink sink(world_, slot);
    uint8_t* const place = sink.add(count);
    const uint64_t copied = std::min(count, bits.count);
    // Octets without a counterpart in the input are filled with zeros: 10 bits stored as 20 copy
    // two octets and clear the third.
    std::fill(std::copy_n(bits.octets(), octets_for(copied), place), place + octets_for(count), 0);
    // Padding in the last copied octet may hold ones when the decoder is not strict. With 10 bits
    // copied, 0xFF00 >> 2 leaves 0xC0, which keeps two bits of the second octet.
    if (copied % 8) place[copied / 8] &= static_cast<uint8_t>(0xFF00 >> copied % 8);
    sink.finish();
    trace_.note(bits.count, [&] { return trace_octets(world_, {bits.octets(), bits.octet_count()}); });
    return at;
}

// ---- octets and characters (X.696 14, 27) -----------------------------------------------------------------

const uint8_t* Decoder::decode_octets(const ValueSlot& slot, const uint8_t* at) {
    const StringView string = read_string(slot.type, limit_of(slot), Row::SizeViolated, at);
    const Octets octets(string.octets(), string.count);
    store_octets(slot, octets);
    trace_.note(octets.size(), [&] { return trace_octets(world_, octets); });
    return at;
}

void Decoder::check_characters(const TypeRef& type, Octets text) {
    const Kind kind = type.kind();
    if (is_utf8_string(type)) {
        const uint64_t count = check_decoded_text(world_, type, text);
        // A fixed size counts characters, the length counts octets: a character of two octets
        // counts once.
        if (fixed_size(type) != kNone && count != fixed_size(type)) fail(world_, Row::SizeViolated, count);
    } else if (kind == Kind::CharsPadded) {
        return;
    } else if (is_iri(type.record())) {
        const bool isEmpty = text.empty() && kind == Kind::CharsPointer;
        _zeq_check_oid_iri(world_, as_text(text), type->universalTag == kOidIri && !isEmpty);
    } else if (is_useful_time(type.record()) && kind != Kind::CharsPointer) {
        check_time(world_, as_text(text), static_cast<TimeType>(type->universalTag));
    }
}

const uint8_t* Decoder::decode_characters(const ValueSlot& slot, const uint8_t* at) {
    const Kind kind = slot.type.kind();
    const Row tooLong = kind == Kind::CharsPadded ? Row::SizeExceeded : Row::SizeViolated;
    const StringView string = read_string(slot.type, limit_of(slot), tooLong, at);
    const Octets text(string.octets(), string.count);
    // Tested even when constraints are not: a NUL inside would end the stored text too early.
    if (kind == Kind::CharsTerminated && holds_nul(text, inputEnd_)) fail(world_, Row::EmbeddedNull);
    if (checking_) check_characters(slot.type, text);
    store_octets(slot, text);
    trace_.note(text.size(), [&] { return trace_string(world_, slot.type, text); });
    return at;
}

// BMPString and UniversalString, and UTF8String held in such characters. Messages give sizes in octets.
const uint8_t* Decoder::decode_wide_characters(const ValueSlot& slot, const uint8_t* at) {
    const unsigned width = slot.type.traits().unit;
    const uint64_t length = read_length_of(slot.type, at), limit = limit_of(slot);
    uint64_t count = length / width;
    uint8_t* place;
    if (is_utf8_string(slot.type)) {
        const Octets text = read_bytes(at, length);
        count = count_utf8(world_, text);
        const uint64_t fixed = fixed_size(slot.type);
        if (count > limit || (checking_ && fixed != kNone && count != fixed))
            fail(world_, Row::SizeViolated, count * width);
        place = new_string(world_, slot, count);
        utf8_to_wide(world_, text, count, place, width);
    } else {
        if (count > limit) fail(world_, Row::SizeViolated, length);
        // The division that gave `count` drops a remainder: 7 octets of width 4 give a count of 1
        // and are refused here.
        if (length % width) fail(world_, Row::LengthNotWholeCharacters, length);
        const Octets text = read_bytes(at, length);
        place = new_string(world_, slot, count);
        // Characters come with the highest octet first and are stored as integers of the machine.
        for (uint64_t i = 0; i < length; i += width)
            put_uint(place + i, width, unsigned_of(text.subspan(i, width)));
    }
    trace_.note(count, [&] { return trace_wide_characters(world_, place, count, width); });
    return at;
}

}  // namespace qorvun::oer
