/*
 * Counts and checks the characters of strings, and converts between UTF-8 and characters of fixed
 * width. Encoder and decoder share check_characters() and compare its count with the limit of the
 * type; the one fails where the other reports. The conversions check each character as they go, so
 * they don't need a check beforehand.
 */
#include "codec/text_checks.h"

#include "core/rules.h"
#include "model/utf8.h"
#include "values/oid/oid_iri.h"

namespace qorvun {

namespace {

// Returns the number of characters.
uint64_t check_characters(World& world, const TypeRef& type, std::span<const uint8_t> text) {
    // The count is in characters only for a UTF8String. For other types each octet counts as one.
    const uint64_t tag = type->universalTag;
    if (is_iri(type.record())) _zeq_check_oid_iri(world, as_text(text), tag == kOidIri);
    return tag == kUtf8String ? count_utf8(world, text) : text.size();
}

}  // namespace

uint64_t count_utf8(World& world, std::span<const uint8_t> text) {
    // An empty text has to be answered here, because a count of 0 from the check below means
    // malformed.
    if (text.empty()) return 0;
    const ZeqGlobal& record = *world.record;
    const bool strict = is_canonical(record.encodingRules) || !(record.compatibilityFlags & kLenientUtf8);
    const uint64_t count = zeqCheckUTF8String(text.data(), text.size(), strict);
    if (count == 0) fail(world, Row::BadUtf8);
    return count;
}

uint64_t count_characters(std::span<const uint8_t> utf8) {
    // Octets of the form 10xxxxxx continue a character and aren't counted: C3 A9 41 gives 2.
    return static_cast<uint64_t>(
        std::ranges::count_if(utf8, [](uint8_t octet) { return (octet & 0xC0) != 0x80; }));
}

void check_text_to_encode(World& world, const TypeRef& type, std::span<const uint8_t> text, Row tooLong) {
    if (type.family() != Family::CharString) return;
    const uint64_t count = check_characters(world, type, text);
    if (count > utf8_limit(type.record())) fail(world, tooLong, count);
}

uint64_t check_decoded_text(World& world, const TypeRef& type, std::span<const uint8_t> text, Row tooLong) {
    const uint64_t count = check_characters(world, type, text);
    if (count > utf8_limit(type.record())) report(world, tooLong, count);
    return count;
}

std::span<const uint8_t> cut_text(const TypeRecord& type, std::span<const uint8_t> text, uint64_t limit) {
    if (text.size() <= limit) return text;
    // text[limit] is the first octet to go. While it continues a character, the cut would split
    // that character, so it moves back. With a limit of 4, "abc" followed by C3 A9 is cut to 3
    // octets, as C3 alone would be malformed.
    if (holds_utf8(type))
        while (limit > 0 && (text[limit] & 0xC0) == 0x80) --limit;
    return text.first(limit);
}

std::span<const uint8_t> wide_to_utf8(World& world, const StringView& characters) {
    constexpr unsigned kLongestUtf8 = 6;
    size_t room;
    // Room for the worst case is taken at once, so the loop needs no check of its own: up to 3
    // octets for a character of one or two octets, up to 6 for one of four.
    if (__builtin_mul_overflow(characters.count, characters.unit == 4 ? kLongestUtf8 : 3, &room))
        fail(world, Row::OutOfMemory, characters.count);
    auto* const octets = static_cast<uint8_t*>(work_room(world, room));
    uint8_t* end = octets;
    const uint8_t* from = characters.octets();
    for (uint64_t i = 0; i < characters.count; ++i, from += characters.unit) {
        const auto code = static_cast<uint32_t>(zeq_get_uint(from, characters.unit));
        const bool forbidden = (code >= 0xD800 && code <= 0xDFFF) || code == 0xFFFE || code == 0xFFFF;
        const unsigned size = forbidden ? 0 : intToUTF8Char(end, code);
        // The row gets the index of the character at fault, counted from 0.
        if (size == 0) fail(world, Row::Utf8ConversionFailed, i);
        end += size;
    }
    return {octets, end};
}

void utf8_to_wide(World& world, std::span<const uint8_t> text, uint64_t count, uint8_t* place,
                  unsigned width) {
    for (; count > 0; --count, place += width) {
        const auto [code, size] = getUTF8CharAsUINT32(text);
        // A code below 0x80 must stand in a single octet; a longer form such as C1 81 for 0x41 is
        // malformed.
        if (size == 0 || (size > 1 && code < 0x80)) fail(world, Row::BadUtf8);
        if (!fits_unsigned(code, width)) report(world, Row::CharacterCodeTooLong, code);
        put_uint(place, width, code);
        text = text.subspan(size);
    }
}

}  // namespace qorvun
