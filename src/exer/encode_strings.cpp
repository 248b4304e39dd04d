// Strings of bits, octets and characters. The handler of a kind finds and checks the contents; a writer of
// the variant table gives them their form.
#include "codec/text_checks.h"
#include "exer/encoder.h"
#include "model/bits.h"
#include "values/octet_texts.h"
#include "values/time/time_checks.h"
#include "xml/white_space.h"

namespace qorvun::exer {

// ---- bits

namespace {

// Bit 0 is the highest of the first octet. For bit 10, octet 1 is shifted left by 2 and its top
// bit tested. The walk ends with false as soon as visit returns false.
template <class Visit>
bool every_set_bit(const StringView& bits, Visit visit) {
    for (uint64_t bit = 0; bit < bits.count; ++bit)
        if (bits.octets()[bit / 8] << bit % 8 & 0x80 && !visit(bit)) return false;
    return true;
}

// The size of the names with blanks between them; none when a bit that is set has no name, or none is set.
std::optional<uint64_t> _zeq_eex_only_named_bits(const StringView& bits, const ExerTypeInfo& info) {
    // Each name counts with one blank behind it, and the last blank is taken off at the end:
    // "read" and "write" give 5 + 6 - 1 = 10.
    uint64_t size = 0;
    const bool allNamed = every_set_bit(bits, [&](uint64_t bit) {
        const char* const name = _zeq_get_named_val(info, bit);
        if (name) size += strlen(name) + 1;
        return name != nullptr;
    });
    return allNamed && size ? std::optional(size - 1) : std::nullopt;
}

}  // namespace

// Each set bit must have a name, which _zeq_eex_only_named_bits has established, since a null name
// cannot become a string_view. textSize is the length on one line and decides, together with the
// end tag, whether lines are broken.
void Encoder::write_named_bits(ExerValueFrame& frame, const StringView& bits, uint64_t textSize) {
    const bool ownLines = frame.breaks_lines() && !has(frame.info, ZEQ_EXER_TEXT) &&
                          out_.outbound(frame.level, textSize + frame.name.end_tag_size());
    bool isFirst = true;
    every_set_bit(bits, [&](uint64_t bit) {
        const std::string_view name = _zeq_get_named_val(frame.info, bit);
        // On lines of their own the first name starts a new line, and a later one does so only if
        // it and its blank no longer fit. Otherwise a blank parts the names.
        if (ownLines && (isFirst || out_.outbound(frame.level, 1 + name.size())))
            out_.new_line(frame.level + kXmlStep);
        else if (!isFirst)
            out_.write(' ');
        write_utf8_text(out_, name, text_policy(frame));
        isFirst = false;
        return true;
    });
    // Brings the end tag back to the level of its start tag.
    if (ownLines) out_.new_line(frame.level);
}

void Encoder::encode_bits(ExerValueFrame& frame) {
    StringView bits = string_of(frame.value);
    // The size is checked on the value as given, before trailing zeros are cut off.
    check_size(frame.value, bits.count);
    const bool isModified = has(frame.info, ZEQ_EXER_MODIFIED_ENCODINGS);
    // Trailing zero bits have no meaning in a type with named bits, so 10100000 goes out as 101
    // when names are not used or do not cover it.
    if (has_named_bits(*frame.type)) {
        // Names are parted by blanks, and in a list these would split the value into several
        // items.
        const bool mayUseNames = (isModified || has(frame.info, ZEQ_EXER_TEXT)) && !(frame.modes & kInList);
        if (const auto size = mayUseNames ? _zeq_eex_only_named_bits(bits, frame.info) : std::nullopt)
            return write_named_bits(frame, bits, *size);
        // With no bit set, it is here only because it must not be empty.
        bits.count = without_trailing_zeros(bits.octets(), bits.count);
        if (bits.count == 0) return out_.write('0');
    }
    Surroundings around = frame.surroundings();
    around.maySpace &= !isModified;
    write_bits(out_, bits.octets(), bits.count, around);
}

// ---- octets

namespace {

void _zeq_eex_enc_base64_string(XmlOut& out, std::span<const uint8_t> octets) {
    // A multiple of three, so that padding can arise only in the last run: 192 octets give exactly
    // 256 characters. Working in runs also bounds the room asked of the output at once.
    constexpr size_t kRun = 192;
    while (!octets.empty()) {
        const std::span<const uint8_t> run = octets.first(std::min(octets.size(), kRun));
        out.wrote(write_base64(run, out.room(base64_size(run.size()))));
        octets = octets.subspan(run.size());
    }
}

// In attributes, lists and modified encodings the digits stand without any white space. Elsewhere
// the layout is left to write_hexadecimal, or groups are formed here if only blanks may be used.
void write_hexadecimal_octets(ExerValueFrame& frame) {
    constexpr size_t kGroup = 4;
    XmlOut& out = frame.encoder.out();
    std::span<const uint8_t> octets = frame.contents;
    const bool isGrouped =
        !(frame.modes & (kInAttribute | kInList)) && !has(frame.info, ZEQ_EXER_MODIFIED_ENCODINGS);
    Surroundings around = frame.surroundings();
    around.maySpace &= isGrouped;
    // Mixed content has the groups, but no lines.
    if (isGrouped && !around.maySpace && !out.compact())
        for (; octets.size() > kGroup; octets = octets.subspan(kGroup)) {
            write_hexadecimal(out, octets.first(kGroup), around);
            out.write(' ');
        }
    write_hexadecimal(out, octets, around);
}

}  // namespace

// Only finds and checks the octets. The writer that is called reads them from frame.contents, so
// that has to be set first.
void Encoder::encode_octets(ExerValueFrame& frame) {
    const StringView octets = string_of(frame.value);
    check_size(frame.value, octets.count);
    frame.contents = {octets.octets(), octets.count};
    call(has(frame.info, ZEQ_EXER_BASE64) ? Variant::Base64Octets : Variant::HexadecimalOctets, frame);
}

// A long text stands on lines of its own, which hold whole groups of four characters.
void Encoder::write_base64_octets(ExerValueFrame& frame) {
    std::span<const uint8_t> octets = frame.contents;
    const Surroundings around = frame.surroundings();
    // Rounded up to whole groups of four characters: a limit of 70 gives 72. A line may thus pass
    // the limit by up to three characters.
    const uint64_t room = (out_.line_limit(frame.level) + 3) / 4 * 4;
    if (!around.maySpace || out_.compact() ||
        out_.column() + base64_size(octets.size()) + around.endTagSize <= room)
        return _zeq_eex_enc_base64_string(out_, octets);

    const unsigned level = frame.level + kXmlStep;
    // The indentation is taken off before the octets are counted. With room 72 and level 4, 68
    // characters are left, which hold 51 octets. As a multiple of three, this keeps padding out of
    // the middle of the text.
    const uint64_t inLine = (room - level) / 4 * 3;
    for (out_.new_line(level); octets.size() >= inLine; out_.new_line(level)) {
        _zeq_eex_enc_base64_string(out_, octets.first(inLine));
        octets = octets.subspan(inLine);
    }
    _zeq_eex_enc_base64_string(out_, octets);
    out_.new_line(frame.level);
}

// ---- characters

namespace {

// What LIST and WHITESPACE forbid, since a decoder would not give it back (X.693 27.3, 39.3).
void _zeq_eex_check_normal_string(World& world, const ExerValueFrame& frame, const StringView& text) {
    const bool inList = frame.modes & kInList, collapses = has(frame.info, ZEQ_EXER_WHITESPACE_COLLAPSE);
    // Starts as true so that a blank at the very beginning is treated like a second one in a row;
    // its value after the loop shows a blank at the end.
    bool behindBlank = true;
    for (uint64_t i = 0; i < text.count; ++i) {
        const uint64_t code = zeq_get_uint(text.octets() + i * text.unit, text.unit);
        if (code < ' ' && has(frame.info, ZEQ_EXER_TEXT)) fail(world, Row::XmlBadStringCharacter, code);
        if (code <= ' ' && is_white_space(static_cast<char>(code))) {
            // White space parts the items of a list, so an item that contains some would come back
            // as several.
            if (inList) fail(world, Row::XmlListWhitespace);
            // A tab, line feed or carriage return would be replaced by a space in decoding.
            if (code != ' ') fail(world, Row::XmlBadStringCharacter, code);
            if (collapses && behindBlank) fail(world, Row::XmlNotCollapsed);
        }
        behindBlank = code == ' ';
    }
    if (collapses && behindBlank) fail(world, Row::XmlNotCollapsed);
}

// Padded strings are stored at full length, so blanks and zero octets are taken off the end, down
// to an empty text if there is nothing else. Other kinds keep their trailing blanks, which belong
// to the value.
StringView characters_of(const ValueRef& value) {
    StringView text = string_of(value);
    if (value.type.kind() == Kind::CharsPadded)
        while (text.count && (text.octets()[text.count - 1] == ' ' || !text.octets()[text.count - 1]))
            --text.count;
    return text;
}

// The width goes before the storage: wide text has a single writer however it is stored, because
// contents_of gives that writer the finished view.
Variant text_slot(const KindTraits& traits, bool isBase64) {
    using enum Variant;
    if (traits.unit > 1) return isBase64 ? Base64WideText : WideText;
    if (traits.storage == Storage::Pointer) return isBase64 ? Base64CountedText : CountedText;
    if (traits.storage == Storage::Fixed) return isBase64 ? Base64PaddedText : PaddedText;
    return isBase64 ? Base64TextInPlace : TextInPlace;
}

// Recovers the count of characters from the count of octets. The shift is 0, 1 or 2 for units of
// 1, 2 or 4 octets, so 12 octets of unit 4 are 3 characters.
StringView contents_of(const ExerValueFrame& frame) {
    const uint8_t unit = frame.value.type.traits().unit;
    return {frame.contents.data(), frame.contents.size() >> (unit / 2), unit};
}

// The caller has already made sure that the text has one octet per unit, so it can be read here as
// it is.
void check_time_or_iri(World& world, const TypeRef& type, std::span<const uint8_t> text) {
    const uint64_t tag = type->universalTag;
    if (is_iri(type.record())) check_text_to_encode(world, type, text);
    if (is_checked_time(type)) check_time(world, as_text(text), static_cast<TimeType>(tag));
}

}  // namespace

// The text of a name, a URI or a piece of markup, from any stored form.
std::string_view Encoder::utf8_of(const ValueRef& held) const {
    const ValueRef value = followed(held);
    if (value.type.traits().segment != Kind::Skipped) fail(world_, Row::NotImplemented);
    const StringView text = characters_of(value);
    // Tested before the size check: a value without octets counts as an empty name or URI.
    if (!text.octets()) return "";
    check_size(value, text.count);
    // Text of single octets is viewed in place, so the result depends on the value. Wide text
    // becomes a converted copy, which callers such as encode_qname give back once they are done
    // with the view.
    return as_text(text.unit > 1 ? wide_to_utf8(world_, text) : std::span(text.octets(), text.count));
}

void Encoder::encode_characters(ExerValueFrame& frame) {
    const ExerTypeInfo& info = frame.info;
    const TypeRef& type = frame.value.type;
    const StringView text = characters_of(frame.value);
    check_size(frame.value, text.count);
    // Kept in octets, not characters, so that every writer can start from the same span;
    // contents_of turns it back.
    frame.contents = {text.octets(), text.octet_count()};
    // The tag is compared first as a cheap way past the common string types, before the closer
    // tests of the type.
    if (checking_ && type->universalTag >= kUtcTime && text.unit == 1)
        check_time_or_iri(world_, type, frame.contents);

    const bool isMarkup = frame.modes & kAnyAttribute || has(info, ZEQ_EXER_ANY_ELEMENT);
    const bool isBase64 = has(info, ZEQ_EXER_BASE64);
    if (isMarkup) {
        // Markup is scanned and copied as UTF-8, so wide text is converted first. From here on
        // frame.contents no longer has the unit of the type.
        if (text.unit > 1) frame.contents = wide_to_utf8(world_, text);
        call(frame.modes & kAnyAttribute ? Variant::AnyAttribute : Variant::AnyElement, frame);
    } else {
        const bool normalizes = has_any(info, ZEQ_EXER_WHITESPACE_REPLACE, ZEQ_EXER_WHITESPACE_COLLAPSE) &&
                                !(frame.modes & kKeepsSpace);
        // Base64 hides the white space of the text from the decoder's normalisation, so only text
        // written as characters has to be checked.
        if (!isBase64 && (normalizes || frame.modes & kInList))
            _zeq_eex_check_normal_string(world_, frame, text);
        call(text_slot(type.traits(), isBase64), frame);
    }
    // Of a plain text, all but its size has been looked at while it was written.
    if (checking_ && type->universalTag == kUtf8String && text.unit == 1 &&
        (isMarkup || isBase64 || bounded(*frame.type)))
        check_text_to_encode(world_, type, frame.contents);
}

// An XML parser turns tabs and line feeds in attribute values into spaces, and carriage returns
// into line feeds everywhere. References keep them, which is why the first two depend on
// inAttribute and the last does not.
TextPolicy Encoder::text_policy(const ExerValueFrame& frame) const {
    const bool inAttribute = frame.modes & kInAttribute;
    TextPolicy policy{.escapesQuote = true,
                      .tabAsReference = inAttribute,
                      .lineFeedAsReference = inAttribute,
                      .returnAsReference = true,
                      .refusesControls = (frame.modes & (kInheritedModes | kOnlyText)) != 0,
                      .octetsAsUtf8 = out_.compact(),
                      .wideAsUtf8 = out_.compact()};
    // Elements that stand for control characters take the control prefix if there is one. Without
    // it they would fall into a default namespace in force, so each of them carries xmlns="" to
    // leave it.
    if (has(frame.info, ZEQ_EXER_CONTROL_PREFIX) && prefixes_.of_controls())
        policy.controlPrefix = *prefixes_.of_controls();
    else if (prefixes_.has_default())
        policy.controlAttributes = " xmlns=\"\"";
    return policy;
}

void Encoder::write_characters(ExerValueFrame& frame) {
    write_text(out_, *frame.type, contents_of(frame), text_policy(frame));
}

// What is encoded is the UTF-8 form of the characters (X.693 21.3.3), which may be any that UTF-8 ever had.
void Encoder::write_base64_characters(ExerValueFrame& frame) {
    // Up to 0xFFFF a code must be a character that XML allows. Above that, anything up to
    // 0x7FFFFFFF passes, the largest code of the old six-octet form of UTF-8.
    const auto check = [&](uint64_t code) {
        if ((code <= 0xFFFF && !is_xml_character(code)) || code > INT32_MAX)
            fail(world_, Row::XmlBadStringCharacter, code);
    };
    const StringView text = contents_of(frame);
    if (text.unit == 1 && frame.type->universalTag == kUtf8String) {
        // A UTF8String already has the form to be encoded. It is decoded only to check its
        // characters, and the original octets are written, with no copy made.
        for (std::string_view rest = as_text(frame.contents); !rest.empty();) {
            const Utf8Character character = first_character(world_, rest);
            check(character.code);
            rest.remove_prefix(character.length);
        }
        return _zeq_eex_enc_base64_string(out_, frame.contents);
    }
    // The check is finished for the whole text before the conversion, so nothing has been written
    // when a character is refused.
    for (uint64_t i = 0; i < text.count; ++i) check(zeq_get_uint(text.octets() + i * text.unit, text.unit));
    const WorkMark mark = world_.work.mark;
    _zeq_eex_enc_base64_string(out_, wide_to_utf8(world_, text));
    release_work(world_, mark);
}

}  // namespace qorvun::exer

using namespace qorvun;
using namespace qorvun::exer;

void _zeq_eex_unbnd_bit(ExerValueFrame* frame) {
    frame->encoder.encode_bits(*frame);
}
// Both stored forms share one handler, since string_of gives encode_bits the same kind of view for
// either.
QORVUN_ALSO_NAMED(_zeq_eex_unbnd_bit, _zeq_eex_pad_bit);

void _zeq_eex_unbnd_octet(ExerValueFrame* frame) {
    frame->encoder.encode_octets(*frame);
}

void _zeq_eex_normal_unbnd_octet(ExerValueFrame* frame) {
    write_hexadecimal_octets(*frame);
}

void _zeq_eex_base64_unbnd_octet(ExerValueFrame* frame) {
    frame->encoder.write_base64_octets(*frame);
}

void _zeq_eex_unbnd_char(ExerValueFrame* frame) {
    frame->encoder.encode_characters(*frame);
}
// characters_of and text_slot tell the stored forms apart by the type, so one handler serves the
// padded and the four-octet kinds as well.
QORVUN_ALSO_NAMED(_zeq_eex_unbnd_char, _zeq_eex_pad_char, _zeq_eex_4byte_char);

void _zeq_eex_normal_unbnd_char(ExerValueFrame* frame) {
    frame->encoder.write_characters(*frame);
}
QORVUN_ALSO_NAMED(_zeq_eex_normal_unbnd_char, _zeq_eex_normal_4byte_char);

void _zeq_eex_base64_unbnd_char(ExerValueFrame* frame) {
    frame->encoder.write_base64_characters(*frame);
}
// The unit is taken from the type in contents_of, which lets wide text use the same writer.
QORVUN_ALSO_NAMED(_zeq_eex_base64_unbnd_char, _zeq_eex_base64_4byte_char);
