// Strings of characters, bits and octets. The whole text is fetched first, as a view into the document where
// it is one run; then its size is known, and it is stored at once.
#include "codec/string_sink.h"
#include "codec/text_checks.h"
#include "exer/decoder.h"
#include "model/utf8.h"
#include "values/octet_texts.h"
#include "xml/name_checks.h"
#include "xml/store_text.h"
#include "xml/type_names.h"
#include "xml/white_space.h"

namespace qorvun::exer {

namespace {

// ---- text

WsMode white_space_rule(const ExdFrame& frame) {
    // Embedded text keeps its white space whatever the flags of the type say. Of the two flags,
    // collapsing goes before replacing.
    if (frame.stand.isEmbeddedText) return WsMode::Preserve;
    return has(*frame.info, ZEQ_EXER_WHITESPACE_COLLAPSE)  ? WsMode::Collapse
           : has(*frame.info, ZEQ_EXER_WHITESPACE_REPLACE) ? WsMode::Replace
                                                           : WsMode::Preserve;
}

// Removes at most one space at each end, which suffices because collapsed text has no runs of
// them. A text of a single space becomes empty, and the second test then finds nothing to remove.
std::string_view without_outer_spaces(std::string_view collapsed) {
    collapsed.remove_prefix(collapsed.starts_with(' '));
    collapsed.remove_suffix(collapsed.ends_with(' '));
    return collapsed;
}

// The character that the reader's item stands for, if it is the element of one (X.680 12.15.5).
std::optional<uint8_t> zeqEXDTagToChar(const ExdFrame& frame) {
    const Decoder& decoder = frame.decoder;
    // No answer means that the element, if there is one, is left for the caller to deal with;
    // nothing has been read.
    if (!decoder.reader.at_element() || frame.stand.refusesControls) return std::nullopt;
    const Description& description = decoder.plans.description();
    // Without the prefix flag the URI is null, so only an element in no namespace can match. URIs
    // are compared by address, as in CMPTagName.
    const char* const uri = has(*frame.info, ZEQ_EXER_CONTROL_PREFIX)
                                ? description.uri(description.root().controlNamespaceIndex)
                                : nullptr;
    const ExdQName& name = decoder.reader.tag().qname;
    return name.namespaceUri == uri ? control_character(name.local) : std::nullopt;
}

// Terminated storage marks its end with a NUL, so one inside the text would cut the value short.
// Other storage can hold it, and nothing happens.
void refuse_nul(const ExdFrame& frame) {
    if (frame.slot.type.traits().storage == Storage::Terminated)
        fail(frame.decoder.world, Row::XmlBadStringCharacter, 0);
}

// `first` is the text in front of the first control character.
std::string_view gather_with_controls(ExdFrame& frame, std::string_view first, WsMode rule) {
    Decoder& decoder = frame.decoder;
    // The text is no longer one run of the document, so it is put together in scratch. Each round
    // adds one control character and the text behind it: ab<bel/>cd becomes ab, the octet 7, cd.
    decoder.scratch.clear();
    decoder.scratch.append(first);
    while (const std::optional<uint8_t> code = zeqEXDTagToChar(frame)) {
        if (*code == 0) refuse_nul(frame);
        const ExdTag& tag = decoder.reader.tag();
        // The element has to be entered and closed before the text behind it can be read; its
        // content must be empty for that text to be the next thing.
        decoder.reader.enter_content();
        decoder.close_element(tag);
        decoder.reader.zeqEXDGetLex();
        decoder.scratch.push_back(static_cast<char>(*code));
        decoder.scratch.append(decoder.reader.take_text(rule));
    }
    // This view lasts until scratch is used again, so the value has to be stored before that.
    return decoder.scratch.text();
}

// Without `withControls` the text ends at any tag.
inline std::string_view zeqDexCharString(ExdFrame& frame, bool withControls) {
    XmlReader& reader = frame.decoder.reader;
    // A token is a single word of a list, so neither the white space rules nor control characters
    // apply to it.
    if (frame.stand.isToken) return take_word(reader);
    const WsMode rule = white_space_rule(frame);
    std::string_view text = reader.take_text(rule);
    if (withControls && reader.at_element() && zeqEXDTagToChar(frame)) [[unlikely]]
        text = gather_with_controls(frame, text, rule);
    // Trimming waits until the pieces are joined. Spaces beside a control character in the middle
    // of the text therefore stay.
    return rule == WsMode::Collapse ? without_outer_spaces(text) : text;
}

// ---- characters

bool is_ascii(std::string_view text) {
    // An octet with its top bit set belongs to a character beyond ASCII.
    return std::ranges::none_of(text, [](char octet) { return octet & 0x80; });
}

// Each character in `unit` octets; `beyond` is the message for one that has no room in them.
StringView to_units(Decoder& decoder, std::string_view text, uint8_t unit, Row beyond) {
    // A character takes at least one octet of UTF-8, so this is room enough: ten octets are at
    // most ten characters, or 40 octets in units of four.
    decoder.converted.resize(text.size() * unit);
    auto* const start = reinterpret_cast<uint8_t*>(decoder.converted.begin());
    uint64_t count = 0;
    for (std::span<const uint8_t> rest = as_octets(text); !rest.empty(); ++count) {
        const auto [code, length] = getUTF8CharAsUINT32(rest);
        // Besides unreadable sequences this refuses ASCII characters written in more octets than
        // they need, such as C1 81 for the letter A.
        if (length == 0 || (length > 1 && code < 0x80)) fail(decoder.world, Row::BadUtf8);
        // The euro sign, 20AC, fits units of two octets but not of one. The caller chooses the
        // message, since it knows what the limit means for its type.
        if (!fits_unsigned(code, unit)) fail(decoder.world, beyond, code);
        put_uint(start + count * unit, unit, code);
        rest = rest.subspan(length);
    }
    // The count is of characters: an é of two octets counts once.
    return {start, count, unit};
}

void store_utf8(ExdFrame& frame, std::string_view text, bool staysUtf8, Row beyond) {
    Decoder& decoder = frame.decoder;
    const uint8_t unit = frame.slot.type.traits().unit;
    const bool checking = decoder.checking();
    if (unit > 1 && checking && frame.type->universalTag == kUtf8String)
        count_utf8(decoder.world, as_octets(text));
    // ASCII is the same in UTF-8 and in units of one octet, so such text is stored from where it
    // lies, without conversion. An é in a type that doesn't hold UTF-8 must go from C3 A9 to the
    // single octet E9.
    const bool isAsStored = unit == 1 && (staysUtf8 || is_ascii(text));
    store_characters(decoder.world, frame.slot,
                     isAsStored ? StringView(as_octets(text).data(), text.size(), 1)
                                : to_units(decoder, text, unit, beyond),
                     checking);
}

// A short ASCII text that fits is right for every string of one-octet characters, but for an IRI.
bool needs_no_look(const ExdFrame& frame, std::string_view text) {
    // The bound comes before the ASCII test, so that no more than 256 octets are scanned in vain.
    constexpr size_t kShort = 256;
    const ValueSlot& slot = frame.slot;
    // UTF8String with a size bound, and the other types that hold UTF-8, always take the long way
    // through store_text.
    const bool hasOwnCheck =
        holds_utf8(*frame.type) && (frame.type->universalTag != kUtf8String || bounded(*frame.type));
    return slot.type.traits().unit == 1 && !hasOwnCheck && text.size() <= kShort && is_ascii(text) &&
           text.size() <= slot.limit(frame.decoder.checking());
}

void decode_characters(ExdFrame& frame) {
    // Times in terminated storage are one word without white space rules or control characters,
    // and an empty one is refused.
    if (is_terminated_time(frame.slot.type)) [[unlikely]] {
        const std::string_view word = take_word(frame.decoder.reader);
        return word.empty() ? refuse_value(frame) : store_text(frame, word);
    }
    const std::string_view text = zeqDexCharString(frame, true);
    if (!needs_no_look(frame, text)) return store_text(frame, text);
    // The number of octets is that of the characters here, because needs_no_look admits only
    // ASCII.
    copy_short(new_string(frame.decoder.world, frame.slot, text.size()), as_octets(text).data(), text.size());
}

// The octets are the text in UTF-8 (X.693 21).
void zeqDex64CharString(ExdFrame& frame) {
    // The octets lie in scratch, and text is a view of them, so scratch must not be touched before
    // the value is stored.
    const std::span<const uint8_t> octets = getBase64Array(frame);
    const std::string_view text = as_text(octets);
    const bool isUtf8 = frame.type->universalTag == kUtf8String;
    if (isUtf8 && !octets.empty() && !zeqCheckUTF8String(octets.data(), octets.size(), false))
        fail(frame.decoder.world, Row::BadUtf8);
    // In Base64 a NUL arrives as an ordinary octet and not as an element, so gather_with_controls
    // can't catch it.
    if (text.find('\0') != text.npos) refuse_nul(frame);
    store_utf8(frame, text, isUtf8,
               frame.slot.type.traits().unit == 1 ? Row::BadUtf8 : Row::XmlBadStringCharacter);
}

void dispatch_characters(ExdFrame& frame, Variant plain, Variant base64) {
    // Content that starts at a tag is settled first; the Base64 flag matters only for the rest.
    // Each of the four entry points below supplies the variants for its own storage.
    frame.decoder.call_variant(frame, frame.stand.atTag                   ? Variant::AnyElement
                                      : has(*frame.info, ZEQ_EXER_BASE64) ? base64
                                                                          : plain);
}

// ---- octets

void store_octets(ExdFrame& frame, std::span<const uint8_t> octets) {
    World& world = frame.decoder.world;
    const ValueSlot& slot = frame.slot;
    const uint64_t limit = slot.limit(frame.decoder.checking());
    // A fixed size must be met exactly, while for other storage the limit is only the most it may
    // hold.
    const bool fits = slot.type.kind() == Kind::OctetsFixed ? octets.size() == limit : octets.size() <= limit;
    if (!fits && !extensible(*frame.type)) fail(world, Row::SizeViolated, octets.size());
    // The copy is bounded by the limit as well as by the input, because an extensible type gets
    // this far with any size.
    const size_t kept = std::min(octets.size(), limit);
    std::copy_n(octets.data(), kept, new_string(world, slot, kept));
}

// Whether the text is right as far as it goes: one more character that is passed over is read, too.
bool ends_inside_group(Decoder& decoder, std::string_view text) {
    // Reads the text again with a space added and no output. If the reader gets past the old end,
    // nothing before it was wrong, and the text merely stopped too early; if it stops sooner,
    // there is a bad character.
    decoder.converted.clear();
    decoder.converted.append(text);
    decoder.converted.push_back(' ');
    return read_base64(decoder.converted.text(), nullptr, Base64Skips::OutOfRange).taken > text.size();
}

// ---- bits

void set_named_bit(ExdFrame& frame, std::string_view name) {
    Decoder& decoder = frame.decoder;
    const auto* const names = details_of<ExerNamedValues>(*frame.info);
    if (!names) fail(decoder.world, Row::XmlNamedValueForbidden, name_in_message(decoder.world, *frame.type));
    const std::optional<uint64_t> bit = zeqEXDGetNamedValue(names, name);
    // A word that isn't even a proper name gets the message for that, and a proper name that the
    // type doesn't have gets the other.
    if (!bit)
        decoder.reader.fail_quoting(
            zeqEXDCheckName(name, NameForm::NoColon).value_or(Row::XmlNamedValueNotRecognized), name);
    while (decoder.converted.size() <= *bit) decoder.converted.push_back('0');
    // The digits have been filled up with zeros as far as this bit: bit 5 on an empty buffer gives
    // 000001. Names may therefore come in any order, and a repeated one changes nothing.
    decoder.converted[*bit] = '1';
}

std::string_view take_binary_digits(ExdFrame& frame) {
    XmlReader& reader = frame.decoder.reader;
    // White space may stand between the digits of a whole text, but in a list it ends the item.
    const std::string_view text =
        frame.stand.isToken ? reader.take_token() : reader.take_text(WsMode::Remove);
    // The characters 0 and 1 differ in the lowest bit alone, so setting it makes both into 1.
    // Everything from the first other character on is refused.
    refuse_rest(frame.decoder.world,
                {std::ranges::find_if(text, [](char c) { return (c | 1) != '1'; }), text.end()});
    return text;
}

}  // namespace

std::string_view take_value_text(ExdFrame& frame) {
    // The white space rules are those for strings, but an element of a control character stays
    // unread.
    return zeqDexCharString(frame, false);
}

void store_text(ExdFrame& frame, std::string_view text) {
    // Whether the octets may stay as UTF-8 is a matter of the type. Characters too big for its
    // units are reported as bad characters, not as bad UTF-8.
    store_utf8(frame, text, holds_utf8(*frame.type), Row::XmlBadStringCharacter);
}

// xsd:hexBinary has no white space between its digits.
std::span<const uint8_t> read_hexadecimal(ExdFrame& frame) {
    Decoder& decoder = frame.decoder;
    const bool isWord = frame.stand.isToken || has(*frame.info, ZEQ_EXER_MODIFIED_ENCODINGS);
    const std::string_view text =
        isWord ? take_word(decoder.reader) : decoder.reader.take_text(WsMode::Remove);
    // The extra octet leaves room for a last digit without a partner: three digits need two octets
    // until the test below refuses them.
    decoder.scratch.resize(text.size() / 2 + 1);
    auto* const octets = reinterpret_cast<uint8_t*>(decoder.scratch.begin());
    const size_t digits = read_hex(text, octets);
    // Two digits make an octet, so an odd number can't be a whole value.
    if (digits % 2) fail(decoder.world, Row::ValueMisencoded);
    refuse_rest(decoder.world, text.substr(digits));
    return {octets, digits / 2};
}

std::span<const uint8_t> getBase64Array(ExdFrame& frame) {
    Decoder& decoder = frame.decoder;
    XmlReader& reader = decoder.reader;
    const std::string_view text = frame.stand.isToken ? take_word(reader) : reader.take_text();
    // Four characters give at most three octets. White space in the text only makes the estimate
    // larger.
    decoder.scratch.resize(text.size() / 4 * 3);
    auto* const octets = reinterpret_cast<uint8_t*>(decoder.scratch.begin());
    const Base64Read read = read_base64(text, octets, Base64Skips::OutOfRange);
    if (!read.good) {
        // If the text stops inside a group and the reader has more text waiting, the value was cut
        // at white space, which gets a message of its own.
        const bool isBroken = reader.item() == XmlItem::Text && ends_inside_group(decoder, text);
        fail(decoder.world, isBroken ? Row::XmlBase64ListWhitespace : Row::XmlBadBase64);
    }
    // White space after the last group is allowed, anything else is not.
    refuse_rest(decoder.world, without_leading_space(text.substr(read.taken)));
    return {octets, read.octets};
}

// Named bits, as words or as elements, become digits too.
std::string_view read_bit_digits(ExdFrame& frame) {
    Decoder& decoder = frame.decoder;
    XmlReader& reader = decoder.reader;
    const bool mayBeWords = names_bits_in_text(*frame.info);
    // An identifier can't begin with a digit, so the first character tells digits from names.
    // Where names can't be written as words, any text has to be digits.
    if (reader.skip_white_space() == XmlItem::Text && (!mayBeWords || (reader.run()[0] | 1) == '1'))
        return take_binary_digits(frame);

    // set_named_bit only lengthens and sets, so digits of an earlier value must go first.
    decoder.converted.clear();
    if (mayBeWords) {
        while (reader.skip_white_space() == XmlItem::Text) {
            set_named_bit(frame, reader.take_token());
            // In a list, the next word belongs to the next item.
            if (frame.stand.isToken) break;
        }
    } else {
        while (reader.at_element()) set_named_bit(frame, decoder.take_identifier({}));
    }
    // Without any content the result is empty, a string of no bits. After named bits it ends with
    // the highest one set.
    return decoder.converted.text();
}

}  // namespace qorvun::exer

using namespace qorvun;
using namespace qorvun::exer;

// The entry points for characters read nothing themselves; they pick a variant, and call_variant
// carries on with it.
void _zeq_dex_unbnd_char(ExdFrame* frame) {
    dispatch_characters(*frame, Variant::CountedText, Variant::Base64CountedText);
}

void _zeq_dex_pad_char(ExdFrame* frame) {
    dispatch_characters(*frame, Variant::PaddedText, Variant::Base64PaddedText);
}

void _zeq_dex_nlltrm_char(ExdFrame* frame) {
    dispatch_characters(*frame, Variant::TextInPlace, Variant::Base64TextInPlace);
}

void _zeq_dex_4byte_char(ExdFrame* frame) {
    dispatch_characters(*frame, Variant::WideText, Variant::Base64WideText);
}

// One body serves four names, because unit and storage are taken from the type of the slot and not
// from the function.
void _zeq_dex_normal_unbnd_char(ExdFrame* frame) {
    decode_characters(*frame);
}
QORVUN_ALSO_NAMED(_zeq_dex_normal_unbnd_char, _zeq_dex_normal_pad_char, _zeq_dex_normal_nlltrm_char,
                  _zeq_dex_normal_4byte_char);

// Here too the slot tells how to store the characters, so the variants for the other storages
// share this body.
void _zeq_dex_base64_unbnd_char(ExdFrame* frame) {
    zeqDex64CharString(*frame);
}
QORVUN_ALSO_NAMED(_zeq_dex_base64_unbnd_char, _zeq_dex_base64_pad_char, _zeq_dex_base64_nlltrm_char,
                  _zeq_dex_base64_4byte_char);

// Here only the encoding is chosen; unlike strings of characters, there is no branch for content
// at a tag.
void _zeq_dex_unbnd_octet(ExdFrame* frame) {
    const bool isBase64 = has(*frame->info, ZEQ_EXER_BASE64);
    frame->decoder.call_variant(*frame, isBase64 ? Variant::Base64Octets : Variant::HexadecimalOctets);
}

// The octets are a view of scratch, which store_octets copies into the value before anything else
// can overwrite it.
void _zeq_dex_normal_unbnd_octet(ExdFrame* frame) {
    store_octets(*frame, read_hexadecimal(*frame));
}

void _zeq_dex_base64_unbnd_octet(ExdFrame* frame) {
    store_octets(*frame, getBase64Array(*frame));
}

// Digits and named bits arrive in the same form, a text of 0 and 1, so a single way of storing is
// enough for both.
void _zeq_dex_unbnd_bit(ExdFrame* frame) {
    store_bits(frame->decoder.world, frame->slot, read_bit_digits(*frame), frame->decoder.checking());
}
