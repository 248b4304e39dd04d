// Strings of characters, bits and octets. A text that lies in the input as it is needed is stored from there;
// any other is gathered in scratch first, so its size is known either way.
#include "codec/string_sink.h"
#include "codec/text_checks.h"
#include "model/utf8.h"
#include "values/decimal_fields.h"
#include "values/octet_texts.h"
#include "xer/decoder.h"
#include "xml/store_text.h"
#include "xml/write_text.h"

namespace qorvun::xer {

// ---- characters -------------------------------------------------------------------------------------------

void Decoder::decode_characters(XerDecodeFrame& frame) {
    const TypeRef& type = frame.plan.type;
    const uint8_t unit = type.traits().unit;
    // An empty string still goes through store_characters with the checking flag, like any other
    // length.
    if (frame.is_empty()) return store_characters(world_, frame.slot, {nullptr, 0, unit}, checking_);
    if (canonical_ && end_tag_follows()) has_no_content(frame);  // which it refuses
    const std::string_view plain = take_plain_text();
    // The run can be used as it lies only if a character is one octet and nothing but the end tag
    // follows.
    const bool isAll = unit == 1 && end_tag_follows();
    // For an empty run the subtraction wraps round to the largest size_t, so it takes the general
    // way. With a limit of 10, lengths 1 to 10 are copied directly.
    if (isAll && plain.size() - 1 < frame.plan.plainLimit) [[likely]]
        return copy_short(new_string(world_, frame.slot, plain.size()), as_octets(plain).data(),
                          plain.size());
    store_characters(
        world_, frame.slot,
        isAll ? StringView(as_octets(plain).data(), plain.size(), 1) : gather_characters(type, plain),
        checking_);
}

// The characters as the type stores them. `plain` are the first, which have been read.
StringView Decoder::gather_characters(const TypeRef& type, std::string_view plain) {
    const uint8_t unit = type.traits().unit;
    const bool isUtf8 = unit == 1 && holds_utf8(type.record());
    // Brings one code to the form of the type: UTF-8 if the string holds that, else a number of
    // `unit` octets. A code that doesn't fit, such as 300 in one octet, is refused and not cut
    // short.
    const auto add = [&](uint32_t code) {
        uint8_t octets[8];
        if (!isUtf8 && !fits_unsigned(code, unit)) fail(world_, Row::XmlBadStringCharacter, code);
        if (!isUtf8) put_uint(octets, unit, code);
        append(as_text({octets, isUtf8 ? intToUTF8Char(octets, code) : unit}));
    };
    scratch_.clear();
    // Each pass appends a plain run and then exactly one item that needs translation: a tag, an
    // escape, a UTF-8 sequence or a control character. The end tag is looked for between the two.
    for (;; plain = take_plain_text()) {
        if (unit == 1)
            append(plain);
        else
            for (const char character : plain) add(static_cast<uint8_t>(character));
        // The size is turned from octets into units: 12 octets with a unit of 4 are 3 characters.
        // For UTF-8 it stays a count of octets.
        if (end_tag_follows()) return {as_octets(gathered()).data(), scratch_.size() / unit, unit};

        const char* const start = at_;
        if (*at_ == '<') {
            // A control character is written as an empty element with its name. Any other tag has
            // no place in a string.
            const XerTag tag = read_tag_in_text();
            const std::optional<uint8_t> code =
                tag.kind == XerTag::Empty ? control_character(tag.name) : std::nullopt;
            if (!code) fail(world_, Row::XmlEndTagExpected);
            add(*code);
        } else if (take('&')) {
            add(zeqXmlEscSequence());
        } else if (*at_ & 0x80) {
            // UTF-8 that is stored as UTF-8 is copied from the input, from `start` on; for other
            // types the code is added instead.
            const uint32_t code = read_utf8_sequence(type, isUtf8);
            if (isUtf8)
                append({start, at_});
            else
                add(code);
        } else {
            const char control = next();
            // Line ends and tabs are let through as characters; other controls must be written as
            // elements.
            if (!is_white_space(control)) fail(world_, Row::XmlBadStringCharacter, control);
            add(static_cast<uint8_t>(control));
        }
    }
}

// One that is stored as it is gets its closer look with the whole text.
uint32_t Decoder::read_utf8_sequence(const TypeRef& type, bool isStored) {
    const char* const start = at_;
    const auto lead = static_cast<uint8_t>(next());
    // The ones at the top of the first octet give the length: 0xE2 is 11100010, so 3 octets. A
    // count of 1 is a continuation octet out of place.
    const int length = std::countl_one(lead);
    // In a string of one-octet characters the highest code is 0xFF, written C3 BF, so a larger
    // first octet can't fit.
    const bool mustBeOctet = !isStored && type.traits().unit == 1;
    if (length < 2 || length > 6 || (mustBeOctet && lead > 0xC3)) fail(world_, Row::BadUtf8);
    for (int i = 1; i < length; ++i)
        if ((next() & 0xC0) != 0x80) fail(world_, Row::BadUtf8);
    // No code is worked out here; the caller copies the octets and ignores the 0.
    if (isStored) return 0;

    const std::span<const uint8_t> sequence = as_octets({start, at_});
    const uint32_t code = getUTF8CharAsUINT32(sequence).code;
    uint8_t shortest[6];
    // Refuses a code written longer than it needs: C1 81 yields 0x41, which takes one octet and
    // not two.
    if (intToUTF8Char(shortest, code) != sequence.size()) fail(world_, Row::BadUtf8);
    if (checking_ && type->universalTag == kUtf8String && fits_unsigned(code, type.traits().unit))
        count_utf8(world_, sequence);
    return code;
}

// ---- bits and octets --------------------------------------------------------------------------------------

// Up to the end tag, without the white space and comments between them.
std::string_view Decoder::read_digits(const XerDecodeFrame& frame, const TypeRef& type) {
    const bool areBits = type.family() == Family::BitString;
    const auto is_small_letter = [](char c) { return c >= 'a' && c <= 'f'; };
    const auto take_run = [&] {
        if (areBits) return take_while([](char c) { return c == '0' || c == '1'; });
        return take_while([&](char c) {
            return is_digit(c) || (c >= 'A' && c <= 'F') || (!canonical_ && is_small_letter(c));
        });
    };
    if (has_no_content(frame)) return {};
    std::string_view run = take_run();
    // One unbroken run up to the end tag is returned as it lies in the input, without a copy.
    if (end_tag_follows()) return run;
    scratch_.clear();
    // Each run is gathered until the end tag comes. A pass without digits ends the loop and means
    // that something else stands there.
    for (; !run.empty(); run = take_run()) {
        append(run);
        if (at_end_tag()) return gathered();
    }
    // Noted before the next item is read, which moves the position. Small letters are left over
    // only in canonical decoding, as take_run accepts them otherwise.
    const bool isSmall = !areBits && is_small_letter(*at_);
    zeqXGetLex();
    if (isSmall)
        fail(world_, Uncanonical::LowerCaseHex);
    else
        fail_value_expected(world_, frame.plan.type.record());
}

void Decoder::store_digits(const ValueSlot& slot, std::string_view digits) {
    if (slot.type.family() != Family::BitString) return store_hexadecimal(world_, slot, digits, checking_);
    store_bits(world_, slot, digits, checking_);
    // With named bits, zeros at the end carry no meaning, so the canonical form drops them: "101"
    // passes and "1010" is refused.
    if (canonical_ && has_named_bits(slot.type.record()) && digits.ends_with('0'))
        fail(world_, Uncanonical::TrailingZeroBit);
}

void Decoder::decode_digits(XerDecodeFrame& frame) {
    const std::string_view digits = read_digits(frame, frame.plan.type);
    // The length is in digits, not in octets: "0A1B" gives 4.
    frame.length = digits.size();
    store_digits(frame.slot, digits);
}

}  // namespace qorvun::xer

void _zeq_dx_unbnd_char(XerDecodeFrame* frame) {
    frame->decoder.decode_characters(*frame);
}
// The names share one function, since the size of a unit and the way of storing follow from the
// type.
QORVUN_ALSO_NAMED(_zeq_dx_unbnd_char, _zeq_dx_nlltrm_char, _zeq_dx_pad_char, _zeq_dx_4byte_char);

void _zeq_dx_unbnd_bit(XerDecodeFrame* frame) {
    frame->decoder.decode_digits(*frame);
}
// Bits and octets share one function too; the family of the type decides which digits are read and
// how they are stored.
QORVUN_ALSO_NAMED(_zeq_dx_unbnd_bit, _zeq_dx_fixed_octet);
