// Room is reserved for a piece at a time, so a length query needs no memory however long a value is.
#include "json/writer.h"

#include "model/utf8.h"
#include "values/octet_texts.h"

namespace qorvun::json {

namespace {

// The most octets of output reserved at once for repeated characters and digits. It is a multiple
// of 2 and of 4, so whole groups of hex or base64 digits fill it.
constexpr size_t kPiece = 512;

uint8_t* enc_int_as_unicode(uint8_t* at, uint32_t code) {
    *at++ = '\\';
    *at++ = 'u';
    for (int shift = 12; shift >= 0; shift -= 4) *at++ = kHexDigits[code >> shift & 0xF];
    return at;
}

// The letter behind the backslash; 0: the character has none.
char escape_letter(uint32_t code) {
    constexpr std::string_view kEscaped = "\"\\\b\f\n\r\t", kLetters = "\"\\bfnrt";
    // The two strings run in parallel. Without the bound, the cast would cut U+0122 down to 0x22
    // and take it for a quote.
    const size_t index = code < 0x80 ? kEscaped.find(static_cast<char>(code)) : kEscaped.npos;
    return index == kEscaped.npos ? 0 : kLetters[index];
}

bool is_unicode(uint32_t code) {
    return code < 0xD800 || (code > 0xDFFF && code < 0xFFFE) || (code > 0xFFFF && code <= 0x10FFFF);
}

}  // namespace

void JsonWriter::append_repeated(uint64_t count, char character) {
    for (size_t size; count > 0; count -= size) {
        // 1200 characters go out as 512, 512 and 176; a count of 0 writes nothing.
        size = std::min<uint64_t>(count, kPiece);
        at_ = std::fill_n(out_.room_behind(at_, size), size, character);
    }
}

void JsonWriter::_zeq_ej_print_indent() {
    _zeq_ej_append_char('\n');
    append_repeated(level_, ' ');
}

void JsonWriter::begin_escaped_member(std::string_view name) {
    // Only a null pointer is refused; an empty name that has an address is a valid member name.
    if (!name.data()) fail(world_, Row::JsonInvalidEncoding, "member name");
    begin_item();
    _zeq_ej_string(name);
    _zeq_ej_append_char(':');
}

// ---- characters

void JsonWriter::append_character(uint32_t code) {
    constexpr size_t kLongest = 12;  // a surrogate pair
    if (!is_unicode(code)) fail(world_, Row::JsonBadUnicode, code);
    uint8_t* at = out_.room_behind(at_, kLongest);
    if (const char letter = escape_letter(code)) {
        *at++ = '\\';
        *at++ = static_cast<uint8_t>(letter);
    } else if (code >= 0x20 && (code < 0x7F || !(world_.jsonFlags & JSON_USE_UNICODE_ESCAPE_SEQUENCE))) {
        at += intToUTF8Char(at, code);
    } else if (code <= 0xFFFF) {
        at = enc_int_as_unicode(at, code);
    } else {
        // U+1F600 becomes D83D and DE00: 0xF600 >> 10 is 0x3D, and the low ten bits are 0x200.
        // Subtracting 0x10000 leaves those ten bits as they are, so the second half does without
        // it.
        at = enc_int_as_unicode(at, 0xD800 + ((code - 0x10000) >> 10));
        at = enc_int_as_unicode(at, 0xDC00 + (code & 0x3FF));
    }
    at_ = at;
}

void JsonWriter::_zeq_ej_string(std::span<const uint8_t> text, bool isUtf8) {
    // When write_plain() meets a character that isn't plain, it leaves the position in front of
    // its opening quote, so the loop below writes over the attempt.
    if (text.size() <= kLongestName && write_plain(text.data(), text.size())) return;
    _zeq_ej_append_char('"');
    for (const uint8_t *at = text.data(), *const end = at + text.size(); at != end;) {
        if (kIsPlain[*at]) {
            const uint8_t* const run = std::exchange(at, end_of_plain(at, end));
            _zeq_ej_append(as_text({run, at}));
        } else if (*at < 0x80 || !isUtf8) {
            // In a text that isn't UTF-8 the octet is the code itself: 0xE9 is written as U+00E9,
            // which takes two octets in the output.
            append_character(*at++);
        } else {
            const auto [code, length] = getUTF8CharAsUINT32({at, end});
            // The UTF-8 check is asked only about codes that may be written. A surrogate or U+FFFE
            // goes on to append_character(), which reports it with its code.
            const bool isOverlong = is_unicode(code) && is_wrongUTF8char(static_cast<int>(length), at);
            if (length == 0 || isOverlong) fail(world_, Row::BadUtf8);
            append_character(code);
            at += length;
        }
    }
    _zeq_ej_append_char('"');
}

void JsonWriter::write_wide_string(const StringView& characters) {
    _zeq_ej_append_char('"');
    const uint8_t* at = characters.octets();
    for (uint64_t i = 0; i < characters.count; ++i, at += characters.unit) {
        // Each unit is a whole character. Surrogates in two-octet units are not joined to a pair,
        // but refused one by one.
        const auto code = static_cast<uint32_t>(zeq_get_uint(at, characters.unit));
        // The bound comes first because the table is indexed by an octet, while a code may be far
        // larger.
        if (code < 0x7F && kIsPlain[code])
            _zeq_ej_append_char(static_cast<char>(code));
        else
            append_character(code);
    }
    _zeq_ej_append_char('"');
}

// ---- octets

// Each `group` of octets becomes so many `digits`.
template <class Write>
void JsonWriter::append_digits(std::span<const uint8_t> octets, size_t group, size_t digits, Write write) {
    while (!octets.empty()) {
        // 1000 octets in base64 make pieces of 384, 384 and 232 octets, or 512, 512 and 312
        // digits. Only the last piece can end within a group, so no group is split between two
        // pieces.
        const size_t groups = std::min((octets.size() + group - 1) / group, kPiece / digits);
        const std::span<const uint8_t> piece = octets.first(std::min(octets.size(), groups * group));
        uint8_t* const at = out_.room_behind(at_, groups * digits);
        at_ = reinterpret_cast<uint8_t*>(write(piece, reinterpret_cast<char*>(at)));
        octets = octets.subspan(piece.size());
    }
}

void JsonWriter::_zeq_ej_append_hexs(std::span<const uint8_t> octets) {
    append_digits(octets, 1, 2, write_hex);
}

void JsonWriter::_zeq_ej_append_base64_string(std::span<const uint8_t> octets) {
    append_digits(octets, 3, 4, write_base64);
}

}  // namespace qorvun::json
