// Values whose text is one word, or one empty element. White space or a comment ends the word; what follows
// it is left to the closing of the element.
#include "codec/number_texts.h"
#include "codec/real_sink.h"
#include "codec/trace.h"
#include "model/enumerators.h"
#include "values/decimal_fields.h"
#include "values/real/decimal_real.h"
#include "values/time/time_checks.h"
#include "xer/decoder.h"
#include "xml/octet_classes.h"
#include "xml/store_text.h"

namespace qorvun::xer {

// ---- INTEGER ----------------------------------------------------------------------------------------------

void Decoder::decode_integer(XerDecodeFrame& frame) {
    // The word must begin here with a digit or with one minus sign and a digit. A plus sign is
    // refused, as are leading letters, by the same test for a digit.
    begin_content(frame);
    const char* const start = at_;
    const bool isNegative = take('-');
    if (!is_digit(peek())) refuse_value(frame);
    const uint64_t magnitude = take_decimal(world_, at_, end_);
    // Digits that run up to the end of the input may be only the first part of a number, so
    // nothing is stored until some octet has been seen behind them.
    if (at_ == end_) ran_out();
    // The length counts the minus sign with the digits: "-12" gives 3.
    frame.length = static_cast<uint64_t>(at_ - start);
    store_integer(world_, frame.slot, magnitude, isNegative);
}

void Decoder::decode_huge_integer(XerDecodeFrame& frame) {
    const TypeRecord& type = frame.plan.type.record();
    // An empty element has no digits to offer, so it is refused before anything is read.
    if (frame.is_empty()) fail_value_expected(world_, type);
    skip_filler();
    const bool isNegative = take('-');
    const std::string_view digits = take_while(is_digit);
    if (digits.empty()) refuse_value(frame);
    // The sign adds one to the count, as a bool that is true adds 1.
    frame.length = digits.size() + isNegative;

    const bool isUnsigned = is_unsigned_huge(type);
    // Tested on the sign alone, before the number is worked out, so an unsigned type refuses "-0"
    // as well.
    if (isNegative && isUnsigned) fail(world_, Row::NegativeUnsignedInteger);
    HugeRoom room;
    const HugeInteger number = read_huge_decimal(digits, isNegative, isUnsigned, room);
    // An empty result means that the number did not fit. The size reported is the first one beyond
    // the limit, not the real size of the number.
    if (number.empty()) fail(world_, Row::SizeTooLong, kLongestHuge + 1);
    store_huge(world_, frame.slot, number);
}

// ---- ENUMERATED, BOOLEAN, NULL ----------------------------------------------------------------------------

std::string_view Decoder::read_identifier(XerDecodeFrame& frame) {
    // Shared by the values written as an empty element, such as <true/>. It reads one tag, sets
    // the length of the frame and returns the name for the caller to judge.
    begin_content(frame);
    const XerTag tag = zeqXGetLex();
    if (tag.kind != XerTag::Empty) fail_value_expected(world_, frame.plan.type.record());
    // The three characters around the name are counted too: "true" has 4, so the length is 7.
    frame.length = tag.name.size() + sizeof "</>" - 1;
    return tag.name;
}

void Decoder::decode_enumerated(XerDecodeFrame& frame) {
    const TypeRef& type = frame.plan.type;
    const std::string_view name = read_identifier(frame);
    const Enumerators enumerators(type);
    // A name that the type does not list falls back to its catch-all enumerator, if it has one.
    // Without one the name is an error, and nothing is stored.
    std::optional<Enumerator> found = enumerators.find(name);
    if (!found) found = enumerators.catch_all();
    if (!found) fail_with_name(Row::XmlUnknownNamedValue, name);
    store_number(world_, frame.slot, found->value);
}

void Decoder::decode_boolean(XerDecodeFrame& frame) {
    const std::string_view name = read_identifier(frame);
    // The comparison is exact, so "True" or "1" is refused.
    if (name != "true" && name != "false") fail(world_, Row::XmlBooleanExpected);
    *new_value(world_, frame.slot).place = name == "true";
}

void Decoder::decode_null(XerDecodeFrame& frame) {
    // Canonical text has one form for NULL, the empty-element tag. Other texts may have a start
    // tag and an end tag, and whatever stands between them is left to the closing.
    if (canonical_ && !frame.is_empty()) fail(world_, Uncanonical::EmptyContent);
    new_value(world_, frame.slot);  // which is clear
    frame.length = 0;
}

// ---- REAL -------------------------------------------------------------------------------------------------

namespace {

// What X.693 9.2 asks of the whole of a text. Zero, a single digit and negative numbers are not held to it.
void check_canonical_form(World& world, std::string_view whole, std::string_view fraction, bool hasExponent) {
    // No digits at all count as zero too, which makes a missing fraction the same as one of zeros.
    const auto is_zero = [](std::string_view digits) { return digits.find_first_not_of('0') == digits.npos; };
    // Zero is tested first, so "0.0E0" is reported as a badly written zero and not for its integer
    // part.
    if (is_zero(whole) && is_zero(fraction)) fail(world, Uncanonical::RealZero);
    // One digit other than 0 must stand before the point: "1.25E1" passes, while "12.5E0" and
    // "0.125E2" do not.
    if (whole.size() != 1 || is_zero(whole)) fail(world, Uncanonical::RealIntegerPart);
    if (!hasExponent) fail(world, Uncanonical::RealExponent);
}

}  // namespace

// X.680 12.9, with a sign.
std::string_view Decoder::read_real_text(const XerDecodeFrame& frame) {
    constexpr size_t kLongest = 255;
    // The word is only looked at here. The steps below move through it, so that a refusal finds
    // the position at the part that is wrong.
    const std::string_view text = peek_word();
    const char* const end = text.end();
    const auto forbid = [this](bool holds, Uncanonical rule) {
        if (canonical_ && holds) fail(world_, rule);
    };
    // The position is moved to the first character beyond the limit before the refusal.
    if (text.size() > kLongest) {
        at_ += kLongest;
        refuse_value(frame);
    }
    // The plus sign is taken only in canonical decoding, to name the rule it breaks. Otherwise it
    // stays where it is, and the test for an empty whole part refuses it.
    forbid(canonical_ && take('+'), Uncanonical::RealPlus);
    const bool isNegative = take('-');
    const std::string_view whole = take_while(is_digit);
    if (whole.empty()) refuse_value(frame);
    // A point without digits behind it is accepted here, as in "5."; the canonical checks deal
    // with it separately.
    const std::string_view fraction = take('.') ? take_while(is_digit) : "";

    // Whatever is left of the word has to be an exponent; a wrong mark is found once its first
    // character is taken.
    const bool hasExponent = at_ != end;
    if (hasExponent) {
        const char mark = next();
        // A fraction of a single 0 is allowed, so "1.0E3" passes and "1.50E3" does not.
        forbid(fraction.size() > 1 && fraction.back() == '0', Uncanonical::RealTrailingZero);
        forbid(fraction.empty(), Uncanonical::RealFraction);
        forbid(mark == 'e', Uncanonical::RealExponent);
        if (mark != 'E' && mark != 'e') fail_value_expected(world_, frame.plan.type.record());
        // A plus sign is consumed in either mode, since the argument is evaluated before the call,
        // but only canonical decoding refuses it.
        if (!take('-')) forbid(take('+'), Uncanonical::RealPlus);
        // The exponent needs at least one digit, and the digits must reach the end of the word:
        // "1E" and "1E5x" both fail.
        if (take_while(is_digit).empty() || at_ != end) refuse_value(frame);
    }
    if (canonical_) skip_filler();  // for what it refuses
    if (canonical_ && text.size() > 1 && !isNegative)
        check_canonical_form(world_, whole, fraction, hasExponent);
    return text;
}

void Decoder::decode_real(XerDecodeFrame& frame) {
    begin_content(frame);
    // A special value is written as an empty element, so the first character tells it from a
    // number.
    if (peek() == '<') {
        const std::string_view name = read_identifier(frame);
        for (const RealSpecial special :
             {RealSpecial::PlusInfinity, RealSpecial::MinusInfinity, RealSpecial::NotANumber})
            if (name == zeq_get_float_special_kind_string(static_cast<uint32_t>(special), 0))
                return store_special(world_, frame.slot, special);
        // Reached when the element is none of the three special values.
        fail_value_expected(world_, frame.plan.type.record());
    }
    const std::string_view text = read_real_text(frame);
    frame.length = text.size();
    // The kind decides the form of storage. A mixed real becomes a double only for the exact text
    // "0"; "0.0" or "-0" is stored as decimal text.
    const Kind kind = frame.plan.type.kind();
    // For a number, an exponent of any length only makes it too large or 0.
    if (kind == Kind::Real || (kind == Kind::RealMixed && text == "0"))
        store_real(world_, frame.slot, to_double(parse_decimal_real(text)));
    else
        store_decimal_real(world_, frame.slot, text);
}

// ---- OBJECT IDENTIFIER, RELATIVE-OID ----------------------------------------------------------------------

void Decoder::decode_arcs(XerDecodeFrame& frame) {
    if (frame.is_empty()) fail_value_expected(world_, frame.plan.type.record());
    skip_filler();
    const std::string_view text = peek_word();
    frame.length = text.size();
    ArcReader arcs(world_, frame.plan.type, arcs_);
    // Each pass takes one arc and a point calls for another, so "1.2.840" takes three passes.
    // Testing for the end at the top refuses both an empty word and a point with nothing behind
    // it.
    do {
        if (at_ == text.end()) refuse_value(frame);
        // An arc that begins with a letter is refused by name in canonical decoding, after one
        // step into it. In other decoding it is passed on to the reader of arcs.
        if (canonical_ && is_of(kLetterOctet, *at_)) {
            ++at_;
            fail(world_, Uncanonical::NamedArc);
        }
        arcs.take(at_, text.end());
    } while (take('.'));
    // Stored only after the last arc has been read, so a refusal halfway stores no arcs.
    arcs.store(frame.slot, checking_);
}

// ---- UTCTime and GeneralizedTime as a TimeStruct ----------------------------------------------------------

void Decoder::decode_time(XerDecodeFrame& frame) {
    constexpr size_t kLongest = 63;
    // The value is made before the test for an empty element, which then leaves it as it was made.
    uint8_t* const place = new_value(world_, frame.slot).place;
    if (frame.is_empty()) return;
    skip_filler();
    const std::string_view text = peek_word();
    frame.length = text.size();
    // Traced before the checks, so a text that is refused below still appears in the trace.
    if (world_.mode.tracing) frame.text = trace_characters(world_, text.data(), text.size());
    // For a text that fits, this passes the whole word. For a longer one it stops at the 64th
    // character, where the refusal then points.
    at_ += std::min(text.size(), kLongest);
    if (text.empty() || text.size() > kLongest) refuse_value(frame);

    const TimeType type = time_type_of(frame.plan.type);
    const ScannedTime scanned = scan_time(text, type);
    if (!scanned.complete) fail_value_expected(world_, frame.plan.type.record());
    // The canonical rules differ between the two types and are asked only of a text that has
    // already been scanned as complete.
    if (canonical_)
        if (const auto broken = type == TimeType::Utc ? _zeq_cxerCheckUtime(text) : _zeq_cxerCheckGtime(text))
            fail(world_, *broken);
    store(place, decoded_time(world_, scanned, type, checking_));
}

}  // namespace qorvun::xer

// The functions from here on are plain entries that take a frame and pass it to the decoder it
// refers to. They keep no state of their own.
void _zeq_dx_int(XerDecodeFrame* frame) {
    frame->decoder.decode_integer(*frame);
}

void _zeq_dx_huge_int(XerDecodeFrame* frame) {
    frame->decoder.decode_huge_integer(*frame);
}

void _zeq_dx_enum(XerDecodeFrame* frame) {
    frame->decoder.decode_enumerated(*frame);
}

void _zeq_dx_bool(XerDecodeFrame* frame) {
    frame->decoder.decode_boolean(*frame);
}

void _zeq_dx_null(XerDecodeFrame* frame) {
    frame->decoder.decode_null(*frame);
}

void _zeq_dx_real(XerDecodeFrame* frame) {
    frame->decoder.decode_real(*frame);
}
// The three names share one function because decode_real looks at the kind of the type to choose
// how the number is stored.
QORVUN_ALSO_NAMED(_zeq_dx_real, _zeq_dx_char_real, _zeq_dx_mixed_real);

void _zeq_dx_encoded_objid(XerDecodeFrame* frame) {
    frame->decoder.decode_arcs(*frame);
}
// One function serves the four names, as the reader of arcs is given the type and does the
// storing.
QORVUN_ALSO_NAMED(_zeq_dx_encoded_objid, _zeq_dx_array_objid, _zeq_dx_link_objid, _zeq_dx_unbnd_objid);

void _zeq_dx_utc_time(XerDecodeFrame* frame) {
    frame->decoder.decode_time(*frame);
}
