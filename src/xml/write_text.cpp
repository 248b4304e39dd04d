// One scan finds the next octet that the policy cares about; the three kinds of text differ only in what they
// make of those beyond ASCII.
#include "xml/write_text.h"

#include <bit>

#include "model/utf8.h"
#include "qorvun/xml.h"
#include "values/octet_texts.h"

// Copies characters to the output and replaces those that can't stand as they are. The policy
// becomes a mask of classes, and the scan stops where an octet's class meets that mask; what lies
// before is copied as one run. Markup turns into references and controls into empty elements named
// from this table. Its gaps at 9, 10 and 13 are tab, line feed and carriage return, which are
// written as references or copied. Wide characters have no runs and are handled one by one.
const char* const _zeq_xmlcstr_ctrl[32] = {"nul", "soh",   "stx",   "etx", "eot", "enq",   "ack", "bel",
                                           "bs",  nullptr, nullptr, "vt",  "ff",  nullptr, "so",  "si",
                                           "dle", "dc1",   "dc2",   "dc3", "dc4", "nak",   "syn", "etb",
                                           "can", "em",    "sub",   "esc", "is4", "is3",   "is2", "is1"};

namespace qorvun {

namespace {

// Each flag multiplies its class by 0 or 1. A tab whose flag is off thus has no bit in the mask
// and is copied like a letter.
uint8_t special_classes(const TextPolicy& policy) {
    return static_cast<uint8_t>(kAlwaysSpecial | policy.escapesQuote * kQuote | policy.tabAsReference * kTab |
                                policy.lineFeedAsReference * kLineFeed | policy.returnAsReference * kReturn);
}

uint8_t class_of(char octet) {
    return kTextClasses[static_cast<uint8_t>(octet)];
}

// Where the first octet of one of these classes stands, from `i` on.
size_t find_special(std::string_view text, size_t i, uint8_t classes) {
    // Four octets are tested at once by joining their classes. A hit says just that one of them
    // matters, so the loop below finds which; it also handles the last three or fewer. The start
    // may not lie behind the end, or the subtraction wraps.
    for (; text.size() - i >= 4; i += 4)
        if ((class_of(text[i]) | class_of(text[i + 1]) | class_of(text[i + 2]) | class_of(text[i + 3])) &
            classes)
            break;
    while (i < text.size() && !(class_of(text[i]) & classes)) ++i;
    return i;
}

void write_control(XmlOut& out, uint8_t code, const TextPolicy& policy) {
    // Where elements can't stand, such as in an attribute, a control character has no form left
    // and the call fails.
    if (policy.refusesControls) fail(out.world(), Row::XmlBadStringCharacter, code);
    out.open_tag({_zeq_xmlcstr_ctrl[code], policy.controlPrefix});
    out.write(policy.controlAttributes);
    out.close_empty_tag();
}

void write_special_ascii(XmlOut& out, uint8_t code, const TextPolicy& policy) {
    switch (code) {
        case '&':
            return out.write("&amp;");
        case '<':
            return out.write("&lt;");
        case '>':
            return out.write("&gt;");
        case '"':
            return out.write("&quot;");
        case '\t':
            return out.write("&#x9;");
        case '\n':
            return out.write("&#xA;");
        case '\r':
            return out.write("&#xD;");
        // The three controls without a name in the table are caught above, so the lookup gets no
        // null. What remains is below 20.
        default:
            return write_control(out, code, policy);
    }
}

// A reference has two digits for each significant octet.
void write_character(XmlOut& out, uint32_t code, bool asUtf8) {
    // The longest reference has ten characters; sizeof counts the terminating zero as well.
    char* at = out.room(sizeof "&#x10FFFF;");
    if (asUtf8) return out.wrote(at + intToUTF8Char(reinterpret_cast<uint8_t*>(at), code));
    at = std::copy_n("&#x", 3, at);
    // The width is rounded up to whole octets: E9 has 8 bits and two digits, 20AC has 14 bits and
    // four, 1F600 has 17 bits and six, beginning with 0. A code of 0 would get no digits, but the
    // callers pass 7F or more.
    for (int shift = (static_cast<int>(std::bit_width(code)) + 7) / 8 * 8; (shift -= 4) >= 0;)
        *at++ = kHexDigits[code >> shift & 0xF];
    *at++ = ';';
    out.wrote(at);
}

// The length of the sequence that the text begins with.
size_t checked_sequence(World& world, std::string_view text) {
    const Utf8Character character = first_character(world, text);
    // A sequence can be well encoded and still be refused, such as one for D800 or FFFE.
    if (!is_xml_character(character.code)) fail(world, Row::XmlBadStringCharacter, character.code);
    return character.length;
}

template <bool isUtf8>
void write_octets(XmlOut& out, std::string_view text, const TextPolicy& policy) {
    const uint8_t classes = special_classes(policy);
    size_t run = 0;  // where the octets begin that are yet to be copied
    for (size_t i = 0; (i = find_special(text, i, classes)) < text.size();) {
        const auto octet = static_cast<uint8_t>(text[i]);
        // A good sequence doesn't end the run: it is checked, stepped over whole and later copied
        // with its neighbours. In 8-bit text the same octets are single characters and go on
        // below.
        if (isUtf8 && octet >= 0x80) {
            i += checked_sequence(out.world(), text.substr(i));
            continue;
        }
        // For a text of a, less-than and b, the scan stops at 1: the a is copied, the reference
        // follows, and the run begins again at 2. The b is copied behind the loop.
        out.write(text.substr(run, i - run));
        if (octet < 0x80)
            write_special_ascii(out, octet, policy);
        else
            write_character(out, octet, policy.octetsAsUtf8);
        run = ++i;
    }
    out.write(text.substr(run));
}

}  // namespace

Utf8Character first_character(World& world, std::string_view text) {
    // C0 BC has two octets but gives 3C, the less-than sign; that is below 80, the least code for
    // this length, and so it is refused.
    constexpr uint32_t kLeastCode[] = {0, 0, 0x80, 0x800, 0x10000, 0x200000, 0x4000000};  // by length
    const auto lead = static_cast<uint8_t>(text[0]);
    const auto length = static_cast<size_t>(std::countl_one(lead));
    if (length == 0) return {lead, 1};
    // One leading one bit marks an octet from the middle of a sequence, which can't begin a
    // character.
    if (length == 1) fail(world, Row::XmlBadStringCharacter, 0);
    // FE and FF, with seven and eight leading ones, would index past the table. A sequence longer
    // than the text is refused before its octets are read.
    if (length >= std::size(kLeastCode) || length > text.size())
        fail(world, Row::XmlBadStringCharacter, lead);
    const Utf8Character character =
        getUTF8CharAsUINT32({reinterpret_cast<const uint8_t*>(text.data()), length});
    // An overlong form would carry markup past whoever looks for it.
    if (!character.length || character.code < kLeastCode[length]) fail(world, Row::BadUtf8);
    return character;
}

void write_8bit_text(XmlOut& out, std::string_view text, const TextPolicy& policy) {
    write_octets<false>(out, text, policy);
}

void write_utf8_text(XmlOut& out, std::string_view text, const TextPolicy& policy) {
    write_octets<true>(out, text, policy);
}

void write_wide_text(XmlOut& out, const StringView& characters, const TextPolicy& policy) {
    constexpr uint32_t kDelete = 0x7F;
    const uint8_t classes = special_classes(policy);
    const uint8_t* from = characters.octets();
    for (uint64_t left = characters.count; left > 0; --left, from += characters.unit) {
        const auto code = static_cast<uint32_t>(zeq_get_uint(from, characters.unit));
        // This comes before any choice of form, so surrogates and codes above 10FFFF are refused
        // whether they would be UTF-8 or references.
        if (!is_xml_character(code)) fail(out.world(), Row::XmlBadStringCharacter, code);
        // Codes from 7F on leave here, which keeps the index into the class table within its 256
        // entries.
        if (code >= kDelete)
            write_character(out, code, policy.wideAsUtf8);
        else if (kTextClasses[code] & classes)
            write_special_ascii(out, static_cast<uint8_t>(code), policy);
        else
            out.write(static_cast<char>(code));
    }
}

void write_text(XmlOut& out, const TypeRecord& type, const StringView& characters, const TextPolicy& policy) {
    // The view below takes the count as a number of octets, which holds just for units of one.
    if (characters.unit > 1) return write_wide_text(out, characters, policy);
    const std::string_view text(reinterpret_cast<const char*>(characters.octets()), characters.count);
    if (holds_utf8(type))
        write_utf8_text(out, text, policy);
    else
        write_8bit_text(out, text, policy);
}

}  // namespace qorvun
