// BOOLEAN, NULL, INTEGER, ENUMERATED, REAL, and the object identifiers and times that are held as numbers.
#include "codec/number_texts.h"
#include "codec/real_sink.h"
#include "json/decoder.h"
#include "json/well_formed.h"
#include "model/enumerators.h"
#include "values/decimal_fields.h"
#include "values/oid/object_identifier.h"
#include "values/real/decimal_real.h"
#include "values/time/time_checks.h"
#include "values/time/useful_time.h"

using namespace qorvun;
using namespace qorvun::json;

// Decodes the JSON scalars whose values are held as numbers. Each handler finds the reader on the
// token of its value, takes the text from it, checks the text by the rules of the type and then
// stores the result through the frame's slot. REAL first sorts the text by the form in which it
// was written, because both the restriction and the choice between decimal and binary storage
// depend on it. Object identifiers gather their arcs in the state's `numbers`, which is shared and
// must be cleared before use.
void _zeq_dj_bool(JsonDecodeFrame* frame) {
    JsonReader& in = frame->state.in;
    if (in.token() != JsonToken::True && in.token() != JsonToken::False)
        in.zeqJTokenError(JsonToken::Boolean);
    *new_value(frame->state.world, frame->slot).place = in.token() == JsonToken::True;
}

// Its place may have no size, so nothing is written there.
void _zeq_dj_null(JsonDecodeFrame* frame) {
    frame->state.in.require(JsonToken::Null);
    new_value(frame->state.world, frame->slot);
}

// ---- INTEGER and ENUMERATED

void _zeq_dj_int(JsonDecodeFrame* frame) {
    const auto [magnitude, isNegative] = frame->state.in.read_integer();
    store_integer(frame->state.world, frame->slot, magnitude, isNegative);
}

void _zeq_dj_huge_int(JsonDecodeFrame* frame) {
    World& world = frame->state.world;
    bool isNegative;
    const std::string_view digits = frame->state.in.read_digits(isNegative);
    const bool isUnsigned = is_unsigned_huge(*frame->type);
    HugeRoom room;
    // For an unsigned type the digits are read without their sign, so that the length is judged
    // first and the sign is refused separately below.
    const HugeInteger number = read_huge_decimal(digits, isNegative && !isUnsigned, isUnsigned, room);
    // An empty number means that the digits need more room than the longest one that is supported.
    if (number.empty()) fail(world, Row::SizeTooLong, kLongestHuge + 1);
    if (isNegative && isUnsigned) fail(world, Row::NegativeUnsignedInteger);
    store_huge(world, frame->slot, number);
}

namespace {

// Texts stand in place of the identifiers of the root, but not of those of the additions.
std::optional<int64_t> get_enum_named_value(const Description& description, const TypeRef& type,
                                            std::string_view text) {
    const Enumerators enumerators(type);
    if (const JsonEnumeration* const texts = description.enumeration_of(type.record())) {
        // The table holds 32 bits, and the kind of the type decides how they are widened:
        // 0xFFFFFFFF is -1 for a signed type and 4294967295 for an unsigned one.
        if (const std::optional<uint32_t> value = description.value_of(*texts, text))
            return widened(*value, !is_unsigned(type.kind()));
        if (const std::optional<unsigned> index = enumerators.additions().index_of(text))
            return enumerators.additions().value(*index);
    } else if (!type.schema().has_names()) {
        // Without names there is nothing to compare with. The catch-all isn't tried either, and
        // the caller reports the text as unknown.
        return {};
    } else if (const std::optional<Enumerator> known = enumerators.find(text)) {
        return known->value;
    }
    // A text that neither search has found is taken as this enumerator, if the type has one;
    // without it, decoding fails.
    if (const std::optional<Enumerator> unknown = enumerators.catch_all()) return unknown->value;
    return {};
}

}  // namespace

void _zeq_dj_enum(JsonDecodeFrame* frame) {
    World& world = frame->state.world;
    const TypeRef type = frame->slot.type;
    const std::string_view text = frame->state.in.zeqJGetString("ENUMERATED name");
    const std::optional<int64_t> number = get_enum_named_value(frame->state.description, type, text);
    if (!number) fail_with_name(world, Row::JsonUnknownEnumerated, text);
    store_number(world, frame->slot, *number);
}

// ---- REAL

namespace {

// How the value was written: as {"base10Value":1.5}, as a plain number, or as a string for a
// special value.
enum class RealForm { Object, Number, Special };

// `text` is only a view. For a special value it is the string's content, otherwise the text of a
// number that has passed the syntax check.
struct JsonReal {
    std::string_view text;
    RealForm form;
};

[[noreturn]] void refuse_real(World& world) {
    fail(world, Row::JsonInvalidEncoding, "REAL");
}

std::string_view zeqJGetRealNumber(JsonDecoderState& state) {
    state.in.require(JsonToken::Number);
    const std::string_view text = state.in.read_number_text();
    if (text.size() > kLongestName) fail(state.world, Row::JsonItemTooLong, "REAL value");
    std::string_view rest = text;
    // The number must use up the whole text; a rest such as the "x" of "1.5x" is refused.
    if (!take_json_number(rest, FractionDigits::Optional) || !rest.empty()) refuse_real(state.world);
    return text;
}

JsonReal zeqJGetReal(JsonDecoderState& state) {
    JsonReader& in = state.in;
    if (in.token() == JsonToken::String) return {in.zeqJGetString("special REAL value"), RealForm::Special};
    if (in.token() == JsonToken::Number) {
        // Minus zero is a string.
        const std::string_view text = zeqJGetRealNumber(state);
        // Only zeros and points may follow the "-0": "-0.00" is minus zero, but "-0.5" is not. A
        // strict decoder refuses it, and any other goes on with "0", so the sign is lost.
        const bool isMinusZero = text.starts_with("-0") && text.find_first_not_of(".0", 2) == text.npos;
        if (isMinusZero && state.is_strict()) refuse_real(state.world);
        return {isMinusZero ? "0" : text, RealForm::Number};
    }
    if (in.token() != JsonToken::ObjectStart) refuse_real(state.world);
    in.zeqJGetToken();
    const std::string_view name = in.zeqJGetString(nullptr, Row::JsonUnknownMember);
    // The object may have this one member only, as its closing brace is required right behind the
    // number.
    if (name != "base10Value") fail_with_name(state.world, Row::JsonUnknownMember, name);
    in.require_next(JsonToken::Colon);
    in.zeqJGetToken();
    const std::string_view text = zeqJGetRealNumber(state);
    in.require_next(JsonToken::ObjectEnd);
    return {text, RealForm::Object};
}

RealSpecial special_of(World& world, std::string_view text) {
    for (const RealSpecial special : kSpecialReals)
        if (text == text_of_special(special)) return special;
    refuse_real(world);
}

void zeqJDecodeDecimal(World& world, const ValueSlot& slot, const JsonReal& real) {
    if (real.form == RealForm::Special) return store_special(world, slot, special_of(world, real.text));
    store_decimal_real(world, slot, real.text);
}

void zeqJDecodeBinary(World& world, const ValueSlot& slot, const JsonReal& real) {
    // This value is for the numbers: they get to the end of the function only if they turn out to
    // be minus zero. That can still happen for {"base10Value":-0}, which zeqJGetReal doesn't
    // filter, or for a negative number that is too small for a double.
    RealSpecial special = RealSpecial::MinusZero;
    if (real.form == RealForm::Special) {
        special = special_of(world, real.text);
    } else {
        double number = 0;
        // from_chars leaves `number` unchanged when the result is out of range, as for 1e999, so
        // the text is then converted by way of the decimal parser.
        if (std::from_chars(real.text.begin(), real.text.end(), number).ec != std::errc{})
            number = to_double(parse_decimal_real(real.text));  // infinite, or zero
        if (classify(number) != RealSpecial::MinusZero) return store_real(world, slot, number);
    }
    // The mixed form holds these as a double too.
    if (slot.type.kind() == Kind::Real) return store_special(world, slot, special);
    store(new_value(world, slot).data(), special_value<double>(special));
}

}  // namespace

void _zeq_dj_real(JsonDecodeFrame* frame) {
    JsonDecoderState& state = frame->state;
    const RealRestriction restriction(*frame->type);
    const JsonReal real = zeqJGetReal(state);
    // The restriction is asked about the form as written, before any conversion. The answer counts
    // only while constraints are being checked.
    const bool isAccepted = real.form == RealForm::Number    ? restriction.accepts_number()
                            : real.form == RealForm::Special ? restriction.accepts_special()
                                                             : restriction.accepts_object();
    if (state.checking && !isAccepted) fail(state.world, Row::SubtypeViolated);

    const Kind kind = frame->slot.type.kind();
    // A mixed REAL chooses for each value: 1.5 is stored as binary unless the restriction asks for
    // decimal, while {"base10Value":1.5} is always decimal. The textual kind is always decimal,
    // and the others are always binary.
    const bool isDecimal = kind == Kind::RealMixed ? restriction.is_decimal() || real.form == RealForm::Object
                                                   : kind == Kind::RealText;
    if (isDecimal)
        zeqJDecodeDecimal(state.world, frame->slot, real);
    else
        zeqJDecodeBinary(state.world, frame->slot, real);
}
QORVUN_ALSO_NAMED(_zeq_dj_real, _zeq_dj_char_real, _zeq_dj_mixed_real);

// ---- OBJECT IDENTIFIER and RELATIVE-OID

namespace {

constexpr const char* kNode = "OBJECT IDENTIFIER node";

// Takes the digits from the front of `text` and leaves the rest: "840.1" gives 840 and leaves
// ".1". No digits at all is a malformed node, and a number beyond 64 bits is reported as too long.
uint64_t zeqJGetUInt(World& world, std::string_view& text) {
    if (digit_run(text) == 0) fail(world, Row::JsonInvalidEncoding, kNode);
    uint64_t number;
    if (!take_number(text, number)) fail(world, Row::UnsignedIntegerTooLong, UINT64_MAX / 10);
    return number;
}

// A number, a name with the number in parentheses, or the name of one of the first arcs.
uint64_t zeqJGetSubId(World& world, std::string_view& text, ArcPlace place) {
    const auto is_small = [](char c) { return c >= 'a' && c <= 'z'; };
    // The first character decides: a small letter begins a name, and anything else has to be a
    // number.
    if (text.empty() || !is_small(text[0])) return zeqJGetUInt(world, text);

    const auto belongs = [&](char c) {
        // Digits and capitals belong to a name only behind the first arcs. There "md5(5)" is read
        // as the name md5 with the number 5; at an earlier place the name would end before the
        // digit.
        return is_small(c) || c == '-' || (place == ArcPlace::Any && (is_digit(c) || (c >= 'A' && c <= 'Z')));
    };
    const std::string_view name(text.begin(), std::ranges::find_if_not(text, belongs));
    text.remove_prefix(name.size());
    if (take(text, '(')) {
        // With a number in parentheses, the name isn't compared with anything; the number alone
        // counts.
        const uint64_t number = zeqJGetUInt(world, text);
        if (!take(text, ')')) fail(world, Row::JsonInvalidEncoding, kNode);
        return number;
    }
    const std::optional<uint64_t> arc = standard_arc(name, place);
    // A bare name must be a standard arc. At the root an unknown one is reported as a bad
    // identifier, and further on as a malformed node.
    if (!arc && place == ArcPlace::Root) fail(world, Row::BadOidValue, 0);
    if (!arc) fail(world, Row::JsonInvalidEncoding, kNode);
    return *arc;
}

}  // namespace

void _zeq_dj_unbnd_objid(JsonDecodeFrame* frame) {
    JsonDecoderState& state = frame->state;
    World& world = state.world;
    const TypeRef type = frame->slot.type;
    const OidKind kind = type.kind() == Kind::RelativeOidEncoded ? OidKind::Relative : OidKind::Absolute;
    std::string_view text = state.in.zeqJDecodeString(Characters::Utf8).text;
    ArcRules rules(kind);
    // The list is shared by the whole decoding and may still hold the arcs of an earlier value.
    state.numbers.clear();
    do {
        // Limits a single node, not the whole text: it fails if the text is longer than the limit
        // and has no point within it.
        if (text.size() > kLongestName && text.substr(0, kLongestName).find('.') == text.npos)
            fail(world, Row::JsonItemTooLong, kNode);
        const ArcPlace place = rules.place();
        const uint64_t arc = zeqJGetSubId(world, text, place);
        if (!text.empty() && text[0] != '.') fail(world, Row::BadOidValue, static_cast<int>(place));
        if (!rules.accept(arc)) fail(world, Row::BadOidValue, rules.arcs() - 1);
        // The loop runs at least once and again after each point, so an empty text and a trailing
        // point, as in "1.2.", both reach zeqJGetSubId with nothing left and fail there.
        state.numbers.push_back(arc);
    } while (take(text, '.'));
    // An absolute identifier needs two arcs, while a relative one may have a single arc.
    if (kind == OidKind::Absolute && rules.arcs() < 2)
        fail(world, Row::BadOidValue, type.family() == Family::EncodedOid ? 1 : 0);
    store_arcs(world, frame->slot, {state.numbers.data(), state.numbers.size()}, state.checking);
}
QORVUN_ALSO_NAMED(_zeq_dj_unbnd_objid, _zeq_dj_array_objid, _zeq_dj_link_objid, _zeq_dj_encoded_objid);

// ---- UTCTime and GeneralizedTime

void _zeq_dj_utc_time(JsonDecodeFrame* frame) {
    World& world = frame->state.world;
    const TimeType type = time_type_of(frame->slot.type);
    const char* const name = frame->slot.type.traits().name;
    const ScannedTime scanned =
        scan_time(frame->state.in.zeqJGetString(name, Row::JsonInvalidEncoding), type);
    // The text must be a whole time. This is checked even if constraints aren't, and before
    // decoded_time uses the parts; the value is made last, when both steps have passed.
    if (!scanned.complete) fail(world, Row::JsonInvalidEncoding, name);
    const TimeStruct time = decoded_time(world, scanned, type, frame->state.checking);
    store(new_value(world, frame->slot).place, time);
}
