// Values whose text is one word, or one empty element. What follows the word is left to whoever has the
// content.
#include <charconv>

#include "codec/number_texts.h"
#include "codec/real_sink.h"
#include "exer/decoder.h"
#include "model/enumerators.h"
#include "values/decimal_fields.h"
#include "values/real/decimal_real.h"
#include "values/time/time_checks.h"
#include "values/time/useful_time.h"
#include "xml/store_text.h"
#include "xml/type_names.h"
#include "xml/white_space.h"

namespace qorvun::exer {

namespace {

// Decodes values written as one word or one empty element: numbers, names of values, NULL, object
// identifiers and times. The entry functions at the end pick a decoder and, for REAL, a syntax. A
// decoder takes the word or tag from the reader, splits it into views of that text, checks its
// form against the instructions of the type and stores the result in the frame's slot. The basic
// form is strict about signs and leading zeros, and modified encodings lift this. A frame that
// declines can get a return instead of an error, and the decoder must then stop.
bool is_modified(const ExdFrame& frame) {
    return has(*frame.info, ZEQ_EXER_MODIFIED_ENCODINGS);
}

std::string_view take_digits(std::string_view& text) {
    const std::string_view digits(text.begin(), std::ranges::find_if_not(text, is_digit));
    text.remove_prefix(digits.size());
    return digits;
}

// No digits count as zeros too, which lets ".0" be zero. Callers make sure that there is at least
// one digit in the number.
bool are_zeros(std::string_view digits) {
    return digits.find_first_not_of('0') == digits.npos;
}

// ---- names of values

// A BOOLEAN or ENUMERATED has no other form where no element can stand.
bool has_names_as_text(const ExdFrame& frame) {
    // An INTEGER is left out of the second case because its digits are text as well, so its place
    // alone does not tell a name from a number.
    return has_any(*frame.info, ZEQ_EXER_MODIFIED_ENCODINGS, ZEQ_EXER_TEXT) ||
           ((frame.stand.inAttribute || frame.stand.isToken) && frame.slot.type.family() != Family::Integer);
}

// The instruction TEXT may give a value any text, with white space in it.
std::string_view take_name_text(ExdFrame& frame) {
    return has(*frame.info, ZEQ_EXER_TEXT) ? take_value_text(frame) : take_word(frame.decoder.reader);
}

std::optional<uint64_t> named_value(const ExdFrame& frame, std::string_view name) {
    return zeqEXDGetNamedValue(details_of<ExerNamedValues>(*frame.info), name);
}

// Returns without an error when the frame declines, so callers leave at once and store nothing.
void refuse_name(ExdFrame& frame, Row row, std::string_view name) {
    if (!frame.declines()) frame.decoder.reader.fail_quoting(row, name);
}

// ---- INTEGER and ENUMERATED

// A sign and digits, and what follows them.
struct Numeral {
    // "-12ab" gives isNegative, the digits "12" and the rest "ab". A plus is looked for only
    // without a minus, so "-+5" has no digits and keeps "+5" as the rest. digits and rest point
    // into the text given.
    explicit Numeral(std::string_view text) : rest(text) {
        isNegative = take(rest, '-');
        hasPlus = !isNegative && take(rest, '+');
        digits = take_digits(rest);
    }

    bool isNegative;
    bool hasPlus;
    std::string_view digits;
    std::string_view rest;
};

// X.680 12.8 and 19.13; XML Schema is more lenient (X.693 26).
void check_basic_form(const ExdFrame& frame, const Numeral& numeral) {
    // Needs at least one digit, which the callers have checked. "0" and "10" pass; "007" fails for
    // its zeros and "-0" for its sign, unless the encoding is modified.
    if (numeral.digits[0] != '0' || is_modified(frame)) return;
    World& world = frame.decoder.world;
    if (numeral.digits.size() > 1) fail(world, Row::XmlLeadingZerosForbidden);
    if (numeral.isNegative) fail(world, Row::XmlNegativeZeroForbidden);
}

void store_numeral(ExdFrame& frame, const Numeral& numeral) {
    constexpr uint64_t kLastWithRoom = UINT64_MAX / 10;
    World& world = frame.decoder.world;
    const TypeRef& type = frame.slot.type;
    uint64_t magnitude = 0;
    // Numbers up to 18446744073709551615 fit. from_chars reports a larger one instead of cutting
    // it off.
    if (std::from_chars(numeral.digits.begin(), numeral.digits.end(), magnitude).ec != std::errc{})
        fail(world, Row::UnsignedIntegerTooLong, kLastWithRoom);
    check_basic_form(frame, numeral);
    // A zero is never negative from here on, which a modified "-0" needs.
    const bool isNegative = numeral.isNegative && magnitude;
    // Negation wraps in 64 bits and the cast gives the signed number: 5 becomes -5. Since
    // 18446744073709551615 would come out as -1 this way, store_integer gets the magnitude and the
    // sign instead.
    const auto number = static_cast<int64_t>(isNegative ? -magnitude : magnitude);
    if (type.family() == Family::Enumerated && !extensible(type.record()) && !Enumerators(type).find(number))
        fail(world, Row::NotEnumerated, number);
    store_integer(world, frame.slot, magnitude, isNegative);
}

// False when the word is refused.
bool accept_numeral(ExdFrame& frame, const Numeral& numeral) {
    if (numeral.hasPlus && !is_modified(frame)) fail(frame.decoder.world, Row::XmlPlusSignForbidden);
    if (numeral.digits.empty()) refuse_value(frame);
    // "12ab" is given up without an error when the frame declines. Otherwise the caller stores 12
    // first and then hands "ab" to refuse_rest.
    return !numeral.digits.empty() && (numeral.rest.empty() || !frame.declines());
}

void decode_digits(ExdFrame& frame) {
    const Numeral numeral(frame.decoder.reader.take_token());
    if (!accept_numeral(frame, numeral)) return;
    store_numeral(frame, numeral);
    refuse_rest(frame.decoder.world, numeral.rest);
}

// The tables have a value without its sign: in 32 bits unless its field is longer.
void store_named(const ExdFrame& frame, uint64_t value) {
    // In a table of 32-bit values, 0xFFFFFFFF stands for -1 if the field is signed and has 4
    // octets, so it is widened with its sign; in an unsigned field it stands for 4294967295. A
    // longer field takes the value unchanged.
    const bool isNarrow = details_of<ExerNamedValues>(*frame.info)->method == ZEQ_EXER_NAMES_32 &&
                          frame.type->fieldWidth <= sizeof(uint32_t);
    store_number(frame.decoder.world, frame.slot,
                 isNarrow ? widened(static_cast<uint32_t>(value), !is_unsigned(frame.slot.type.kind()))
                          : static_cast<int64_t>(value));
}

// An extensible ENUMERATED has one value for all that it doesn't know. Returns whether that was stored.
bool decode_unknown_name(ExdFrame& frame, std::string_view name) {
    const bool takesAny = frame.slot.type.family() == Family::Enumerated && extensible(*frame.type);
    const std::optional<Enumerator> other =
        takesAny ? Enumerators(frame.slot.type).catch_all() : std::nullopt;
    if (other)
        store_number(frame.decoder.world, frame.slot, other->value);
    else
        refuse_name(frame, Row::XmlNamedValueNotRecognized, name);
    return other.has_value();
}

void decode_name_or_number(ExdFrame& frame) {
    const std::string_view text = take_name_text(frame);
    // Names go before numbers, so a name that looks like a number wins.
    if (const auto value = named_value(frame, text)) return store_named(frame, *value);
    if (frame.slot.type.family() == Family::Enumerated) {
        if (text.empty()) return refuse_value(frame);
        // The stored value stands for the whole text, so the words behind the name are taken too.
        // In a list of words they must stay, because they are the next items.
        if (decode_unknown_name(frame, text) && !frame.stand.isToken) frame.decoder.reader.take_text();
        return;
    }
    const Numeral numeral(without_leading_space(text));
    // White space around the number is let pass, as in " 12 ", but "12 a" is refused as an unknown
    // name.
    if (!without_leading_space(numeral.rest).empty())
        return refuse_name(frame, Row::XmlNamedValueNotRecognized, text);
    if (numeral.digits.empty())
        refuse_value(frame);
    else
        store_numeral(frame, numeral);
}

void decode_integer(ExdFrame& frame) {
    Decoder& decoder = frame.decoder;
    const bool isEnumerated = frame.slot.type.family() == Family::Enumerated;
    const bool isNumbered = isEnumerated && has(*frame.info, ZEQ_EXER_USE_NUMBER);
    // An ENUMERATED with ZEQ_EXER_USE_NUMBER goes on to the digits instead. Without details there
    // are no names to look up as text.
    if (frame.info->details && has_names_as_text(frame) && !isNumbered) return decode_name_or_number(frame);
    if (decoder.reader.skip_white_space() == XmlItem::Text && (!isEnumerated || isNumbered))
        return decode_digits(frame);
    if (!decoder.reader.at_element()) return refuse_value(frame);

    const std::string_view name = decoder.take_identifier(frame.stand);
    if (const auto value = named_value(frame, name)) return store_named(frame, *value);
    if (isNumbered)
        refuse_value(frame);
    else
        decode_unknown_name(frame, name);
}

void decode_huge_integer(ExdFrame& frame) {
    World& world = frame.decoder.world;
    const Numeral numeral(take_word(frame.decoder.reader));
    if (!accept_numeral(frame, numeral)) return;
    const bool isZero = are_zeros(numeral.digits);
    // Gives "-00" its own error: check_basic_form would see the two digits first and report
    // leading zeros.
    if (numeral.isNegative && isZero && !is_modified(frame)) fail(world, Row::XmlNegativeZeroForbidden);
    check_basic_form(frame, numeral);
    // With the sign of a zero dropped, a modified "-0" fits an unsigned type as well.
    const bool isNegative = numeral.isNegative && !isZero, isUnsigned = is_unsigned_huge(*frame.type);
    if (isNegative && isUnsigned) fail(world, Row::NegativeUnsignedInteger);
    HugeRoom room;
    const HugeInteger number = read_huge_decimal(numeral.digits, isNegative, isUnsigned, room);
    if (number.empty() || number.size() >= kLongestHuge) fail(world, Row::IntegerLengthTooLong, kLongestHuge);
    store_huge(world, frame.slot, number);
    refuse_rest(world, numeral.rest);
}

// ---- BOOLEAN and NULL

void decode_boolean(ExdFrame& frame) {
    Decoder& decoder = frame.decoder;
    const bool isText = has_names_as_text(frame) || (decoder.reader.skip_white_space() == XmlItem::Text &&
                                                     has(*frame.info, ZEQ_EXER_BOOLEAN_AS_DIGIT));
    if (!isText && !decoder.reader.at_element()) return refuse_value(frame);
    const std::string_view name = isText ? take_name_text(frame) : decoder.take_identifier(frame.stand);

    std::optional<uint64_t> value = named_value(frame, name);
    // Names from the instructions come first, so they can give "true" another value. "1" and "0"
    // count only in text, as no element can have such a name.
    if (!value && (name == "true" || (isText && name == "1"))) value = 1;
    if (!value && (name == "false" || (isText && name == "0"))) value = 0;
    if (!value) return refuse_name(frame, Row::XmlBooleanNotRecognized, name);
    *new_value(decoder.world, frame.slot).place = *value != 0;
}

void decode_null(ExdFrame& frame) {
    if (frame.decoder.reader.skip_white_space() == XmlItem::Text) return refuse_value(frame);
    new_value(frame.decoder.world, frame.slot);  // which is clear
}

// ---- REAL

enum class RealSyntax : uint8_t { Basic, Modified, Decimal };

// The views point into the token. For a special value they stay empty, so special must be looked
// at before text.
struct ExdRealValue {
    RealSpecial special = RealSpecial::None;
    bool isElement = false;
    std::string_view text = {};
    std::string_view whole = {};     // the digits in front of the point
    std::string_view exponent = {};  // its digits
    bool isZero = false;
};

std::optional<ExdRealValue> read_special_element(ExdFrame& frame) {
    const std::string_view name = frame.decoder.reader.tag().qname.name;
    for (const RealSpecial special :
         {RealSpecial::PlusInfinity, RealSpecial::MinusInfinity, RealSpecial::NotANumber}) {
        // Names are compared before anything is taken, so an element that is no special value is
        // still there for the caller.
        if (name != zeq_get_float_special_kind_string(static_cast<uint32_t>(special), 0)) continue;
        frame.decoder.take_identifier(frame.stand);
        return ExdRealValue{special, true};
    }
    return std::nullopt;
}

// All that any syntax admits; none for what is no REAL at all. Only DECIMAL needs hundreds of digits.
std::optional<ExdRealValue> zeqEXDReadRealValue(ExdFrame& frame) {
    constexpr size_t kLongest = 255;
    XmlReader& reader = frame.decoder.reader;
    reader.skip_white_space();
    if (reader.at_element()) return read_special_element(frame);
    std::string_view rest = reader.take_token();
    if (rest == "INF") return ExdRealValue{RealSpecial::PlusInfinity};
    if (rest == "-INF") return ExdRealValue{RealSpecial::MinusInfinity};
    if (rest == "NaN") return ExdRealValue{RealSpecial::NotANumber};
    if (rest.size() > kLongest && !has(*frame.info, ZEQ_EXER_DECIMAL)) return std::nullopt;

    ExdRealValue real{.text = rest};
    if (!take(rest, '-')) take(rest, '+');
    real.whole = take_digits(rest);
    // Digits may be missing on one side of the point but not on both: "5." and ".5" go on, "."
    // does not.
    const std::string_view fraction = take(rest, '.') ? take_digits(rest) : "";
    if (real.whole.empty() && fraction.empty()) return std::nullopt;
    real.isZero = are_zeros(real.whole) && are_zeros(fraction);
    if (take(rest, 'E') || take(rest, 'e')) {
        if (!take(rest, '-')) take(rest, '+');
        real.exponent = take_digits(rest);
        if (real.exponent.empty()) return std::nullopt;
    }
    // Anything left over spoils the number, so "1.5x" gives none. "-12.50e+03" passes, with "12"
    // in whole and "03" in exponent.
    return rest.empty() ? std::optional(real) : std::nullopt;
}

void check_syntax(const ExdFrame& frame, const ExdRealValue& real, RealSyntax syntax) {
    World& world = frame.decoder.world;
    const bool isSpecial = real.special != RealSpecial::None;
    if (syntax == RealSyntax::Decimal) {
        if (!real.exponent.empty()) fail(world, Row::XmlDecimalExponent);
        if (isSpecial) fail(world, Row::XmlDecimalSpecialReal);
    } else if (syntax == RealSyntax::Modified) {
        if (real.isElement) fail(world, Row::XmlEmptyElementReal);
    } else if (!real.isElement) {
        // Comes first because a special value has no text, and real.text[0] below needs at least
        // one character.
        if (isSpecial) fail(world, Row::XmlSpecialRealForbidden);
        if (real.whole.empty()) fail_value_expected(world, *frame.type);
        if (real.text[0] == '+') fail(world, Row::XmlPlusSignForbidden);
        // "1E0" passes for its single digit; "1E05" does not.
        if (real.exponent.size() > 1 && real.exponent[0] == '0') fail(world, Row::XmlExponentLeadingZeros);
    }
}

void decode_real(ExdFrame& frame, RealSyntax syntax) {
    World& world = frame.decoder.world;
    const std::optional<ExdRealValue> real = zeqEXDReadRealValue(frame);
    if (!real) return refuse_value(frame);
    check_syntax(frame, *real, syntax);
    if (real->special != RealSpecial::None) return store_special(world, frame.slot, real->special);

    std::string_view text = real->text;
    // Only a zero loses its minus, so "-0.0" is kept as "0.0" and "-1.5" as it is.
    if (real->isZero && has(*frame.info, ZEQ_EXER_DECIMAL)) take(text, '-');  // xsd:decimal has one zero
    const Kind kind = frame.slot.type.kind();
    // A RealMixed value becomes a double only for the exact text "0"; "0.0" or "12" is stored as
    // text.
    if (kind == Kind::Real || (kind == Kind::RealMixed && text == "0"))
        store_real(world, frame.slot, to_double(parse_decimal_real(text)));
    else
        store_real_text(world, frame.slot, text);
}

// ---- OBJECT IDENTIFIER and RELATIVE-OID

void decode_arcs(ExdFrame& frame) {
    World& world = frame.decoder.world;
    const std::string_view text = take_word(frame.decoder.reader);
    // The mark is set before the vector takes work memory, and released after arcs.store() has
    // used the numbers.
    const WorkMark mark = world.work.mark;
    WorkVec<uint64_t> numbers(world);
    ArcReader arcs(world, frame.slot.type, numbers);
    const char* at = text.begin();
    for (;; ++at) {
        // An arc is wanted at the start and behind each dot, so an empty word, "1..3" and "1.3."
        // are refused. In "1.3.6" take() moves to the dot behind an arc, and ++at steps over it.
        if (at == text.end() || !(is_digit(*at) || (*at >= 'a' && *at <= 'z'))) return refuse_value(frame);
        arcs.take(at, text.end());
        if (at == text.end() || *at != '.') break;
    }
    refuse_rest(world, {at, text.end()});
    arcs.store(frame.slot, frame.decoder.checking());
    release_work(world, mark);
}

// ---- UTCTime and GeneralizedTime as a TimeStruct

void decode_time(ExdFrame& frame) {
    constexpr size_t kLongest = 64;
    World& world = frame.decoder.world;
    const std::string_view text = take_word(frame.decoder.reader);
    if (text.size() > kLongest) fail(world, Row::TimeTooLong, kLongest);
    const TimeType type = time_type_of(frame.slot.type);
    const ScannedTime scanned = scan_time(text, type);
    if (!scanned.complete) return refuse_value(frame);
    const TimeStruct time = decoded_time(world, scanned, type, frame.decoder.checking());
    store(new_value(world, frame.slot).place, time);
}

}  // namespace

}  // namespace qorvun::exer

using namespace qorvun;
using namespace qorvun::exer;

void _zeq_dex_int(ExdFrame* frame) {
    decode_integer(*frame);
}

void _zeq_dex_huge_int(ExdFrame* frame) {
    decode_huge_integer(*frame);
}

void _zeq_dex_bool(ExdFrame* frame) {
    decode_boolean(*frame);
}

void _zeq_dex_null(ExdFrame* frame) {
    decode_null(*frame);
}

void _zeq_dex_real(ExdFrame* frame) {
    frame->decoder.call_variant(*frame, is_modified(*frame) ? Variant::ModifiedReal : Variant::Real);
}

void _zeq_dex_char_real(ExdFrame* frame) {
    // DECIMAL is tested first and so decides when both instructions are given.
    frame->decoder.call_variant(*frame, has(*frame->info, ZEQ_EXER_DECIMAL) ? Variant::DecimalRealText
                                        : is_modified(*frame)               ? Variant::ModifiedRealText
                                                                            : Variant::RealText);
}

void _zeq_dex_mixed_real(ExdFrame* frame) {
    decode_real(*frame, is_modified(*frame) ? RealSyntax::Modified : RealSyntax::Basic);
}

void _zeq_dex_normal_real(ExdFrame* frame) {
    decode_real(*frame, RealSyntax::Basic);
}
// The same code serves REAL as text, because decode_real chooses the storage by the kind of the
// slot.
QORVUN_ALSO_NAMED(_zeq_dex_normal_real, _zeq_dex_normal_char_real);

void _zeq_dex_modified_real(ExdFrame* frame) {
    decode_real(*frame, RealSyntax::Modified);
}
QORVUN_ALSO_NAMED(_zeq_dex_modified_real, _zeq_dex_modified_char_real);

void _zeq_dex_decimal_char_real(ExdFrame* frame) {
    decode_real(*frame, RealSyntax::Decimal);
}

void _zeq_dex_encoded_objid(ExdFrame* frame) {
    decode_arcs(*frame);
}
QORVUN_ALSO_NAMED(_zeq_dex_encoded_objid, _zeq_dex_array_objid, _zeq_dex_link_objid, _zeq_dex_unbnd_objid);

void _zeq_dex_utc_time(ExdFrame* frame) {
    decode_time(*frame);
}
