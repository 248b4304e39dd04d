// Characters as XML text. What has a meaning in markup, or can't stand in a document, is replaced; all
// between is copied in whole runs.
#pragma once

#include <array>

#include "codec/text_checks.h"
#include "model/utf8.h"
#include "model/value.h"
#include "xml/xml_out.h"

namespace qorvun {

// What the rules, and the place of a text, make of the characters that have more than one form.
struct TextPolicy {
    bool escapesQuote = false;  // &quot;
    // Parsers turn these into blanks in attributes, and CR into LF everywhere (XML 1.0, 3.3.3 and 2.11).
    bool tabAsReference = false;
    bool lineFeedAsReference = false;
    bool returnAsReference = false;

    // Other control characters are empty elements, <soh/>, where elements may stand.
    bool refusesControls = false;
    std::string_view controlPrefix = {};      // of their name, without the colon
    std::string_view controlAttributes = {};  // behind their name, with the blank

    // Characters beyond ASCII are references otherwise. Text that is UTF-8 already stays so.
    bool octetsAsUtf8 = false;
    bool wideAsUtf8 = false;
};

// Characters of one octet each, as ISO 8859-1 numbers them.
void write_8bit_text(XmlOut& out, std::string_view text, const TextPolicy& policy);
// Refuses what isn't the shortest form of a character that XML allows.
void write_utf8_text(XmlOut& out, std::string_view text, const TextPolicy& policy);
// Native characters of two or four octets.
void write_wide_text(XmlOut& out, const StringView& characters, const TextPolicy& policy);

// The characters of a string of this type, in whichever of the three ways it holds them.
void write_text(XmlOut& out, const TypeRecord& type, const StringView& characters, const TextPolicy& policy);

// Of a UTF-8 text that isn't empty. A sequence that is cut, misencoded or overlong ends the call.
Utf8Character first_character(World& world, std::string_view text);

// Whether a character beyond ASCII may stand in a document (XML 1.0, 2.2).
constexpr bool is_xml_character(uint64_t code) {
    return code < 0xD800 || (code >= 0xE000 && code < 0xFFFE) || (code >= 0x10000 && code <= 0x10FFFF);
}

// Why an octet may need a closer look; 0: it stands for itself under every policy.
enum TextClass : uint8_t {
    kAlwaysSpecial = 1,  // markup, control characters, all beyond ASCII
    kQuote = 2,
    kTab = 4,
    kLineFeed = 8,
    kReturn = 16,
};
inline constexpr std::array<uint8_t, 256> kTextClasses = [] {
    std::array<uint8_t, 256> classes{};
    for (unsigned c = 0; c < 256; ++c)
        if (c < 0x20 || c >= 0x80 || c == '<' || c == '>' || c == '&') classes[c] = kAlwaysSpecial;
    classes['"'] = kQuote;
    classes['\t'] = kTab;
    classes['\n'] = kLineFeed;
    classes['\r'] = kReturn;
    return classes;
}();

}  // namespace qorvun
