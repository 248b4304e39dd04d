// Values without components. Their texts are those of xml/; here they are checked, and the rules choose among
// the forms.
#include "codec/text_checks.h"
#include "model/bits.h"
#include "model/enumerators.h"
#include "values/time/time_checks.h"
#include "xer/encoder.h"
#include "xml/write_real.h"
#include "xml/write_text.h"

namespace qorvun::xer {

// ---- numbers

void Encoder::encode_integer(XerValueFrame& frame) {
    const ValueRef& value = frame.value;
    // The kind alone decides whether the stored field is read as signed or unsigned; the width
    // comes from the type in both cases.
    if (value.type.kind() == Kind::Integer)
        write_integer(out_, zeq_get_int(value.place, value.type->fieldWidth), frame.surroundings());
    else
        write_integer(out_, zeq_get_uint(value.place, value.type->fieldWidth), frame.surroundings());
}

void Encoder::encode_enumerated(XerValueFrame& frame) {
    const Enumerators enumerators(frame.value.type);
    const int64_t number = enumerated_value(frame.value);
    std::optional<Enumerator> found = enumerators.find(number);
    // A number that isn't listed, or is listed without a name, goes out under the name of the
    // catch-all enumerator, and the number itself is then lost from the output. When there is no
    // such name either, the call fails and reports the number.
    if (!found || !found->name) found = enumerators.catch_all();
    if (!found || !found->name) fail(world_, Row::NotEnumerated, number);
    write_identifier(out_, found->name, frame.surroundings());
}

void Encoder::encode_real(XerValueFrame& frame) {
    write_real(out_, frame.value, canonical_ ? RealForm::Canonical : RealForm::Normal);
}

// ---- bits and octets

void Encoder::check_size(const ValueRef& value, uint64_t count) const {
    // A count equal to the limit still passes. The limit itself depends on whether checking is on.
    if (count > size_limit(value, checking_)) fail(world_, Row::SizeExceeded, count);
}

StringView Encoder::checked_string(const ValueRef& value) const {
    const StringView string = string_of(value);
    check_size(value, string.count);
    return string;
}

void Encoder::encode_bits(XerValueFrame& frame) {
    // The size is checked with the stored count, before trailing zero bits are dropped. With named
    // bits, 10100000 is checked as 8 bits and written as 101. The shortening changes this local
    // view, not the value.
    StringView bits = checked_string(frame.value);
    if (has_named_bits(frame.value.type.record()))
        bits.count = without_trailing_zeros(bits.octets(), bits.count);
    write_bits(out_, bits.octets(), bits.count, frame.surroundings());
}

void Encoder::encode_octets(XerValueFrame& frame) {
    const StringView octets = checked_string(frame.value);
    write_hexadecimal(out_, {octets.octets(), octets.count}, frame.surroundings());
}

// ---- characters

namespace {

// A TIME text without a duration, a comma or a difference is canonical as it is.
bool may_be_uncanonical(std::string_view time) {
    // The search for a sign begins at index 1, so a leading one, as in "-0044", doesn't count.
    // "2024-05-01" is a hit because of the hyphen at index 4. A hit just means that
    // canonical_iso_time() is asked for the text.
    return time.find_first_of("P,") != time.npos || time.find_first_of("+-", 1) != time.npos;
}

}  // namespace

void Encoder::encode_characters(XerValueFrame& frame) {
    const TypeRef& type = frame.value.type;
    // CXER has no character references (X.693 9.1.3).
    const TextPolicy policy{
        .returnAsReference = !canonical_, .octetsAsUtf8 = canonical_, .wideAsUtf8 = out_.compact()};
    // This check covers wide strings too, and it counts the padding that is cut off further down.
    const StringView characters = checked_string(frame.value);
    if (characters.unit > 1) return write_wide_text(out_, characters, policy);

    std::string_view text = as_text({characters.octets(), characters.count});
    if (is_terminated_time(type)) {
        // time_text() may build its result in work memory. The mark is therefore taken before that
        // call and released after the text has been written; an earlier release would leave the
        // writer with a view of room already given back.
        const WorkMark mark = world_.work.mark;
        write_8bit_text(out_, time_text(frame.value, text), policy);
        return release_work(world_, mark);
    }
    // Padding is blanks and zero octets at the end. In "ab" with three blanks behind it the last
    // other character has index 1, so two are kept. For padding alone, npos + 1 wraps to 0 and the
    // text becomes empty. The explicit length 2 keeps the zero octet in the set.
    if (type.kind() == Kind::CharsPadded) text = text.substr(0, text.find_last_not_of({" \0", 2}) + 1);
    if (!holds_utf8(type.record())) return write_8bit_text(out_, text, policy);

    // Of a malformed UTF8String the writer tells more than the check does.
    const bool isIri = type->universalTag != kUtf8String;
    if (checking_ && isIri) check_text_to_encode(world_, type, as_octets(text));
    write_utf8_text(out_, text, policy);
    if (checking_ && !isIri) check_text_to_encode(world_, type, as_octets(text));
}

// The stored text, or another one in work memory.
std::string_view Encoder::time_text(const ValueRef& value, std::string_view text) {
    if (value.type.kind() == Kind::Time)
        return canonical_ && may_be_uncanonical(text) ? canonical_iso_time(world_, text) : text;
    const auto type = static_cast<TimeType>(value.type->universalTag);
    // The setting has no effect in CXER. The text is taken apart and formatted anew, so one that
    // can't be scanned completely ends the call even when checking is off.
    if (!canonical_ && is_set(world_, kRewritesTimes)) {
        const ScannedTime scanned = scan_time(text, type);
        if (!scanned.complete) fail(world_, Row::TimeOutOfRange);
        const std::span<char, kLongestTime> room(static_cast<char*>(work_room(world_, kLongestTime)),
                                                 kLongestTime);
        return _zeq_ex_format_time(world_, time_value(scanned), type, room);
    }
    return canonical_ || checking_ ? time_text_to_encode(world_, text, type) : text;
}

}  // namespace qorvun::xer

using namespace qorvun;
using namespace qorvun::xer;

void _zeq_ex_int(XerValueFrame* frame) {
    frame->encoder.encode_integer(*frame);
}

void _zeq_ex_huge_int(XerValueFrame* frame) {
    write_huge_integer(frame->encoder.out(), frame->value);
}

void _zeq_ex_enum(XerValueFrame* frame) {
    frame->encoder.encode_enumerated(*frame);
}

void _zeq_ex_bool(XerValueFrame* frame) {
    // An octet other than zero counts as true, not just 1.
    write_identifier(frame->encoder.out(), *frame->value.place ? "true" : "false", frame->surroundings());
}

void _zeq_ex_real(XerValueFrame* frame) {
    frame->encoder.encode_real(*frame);
}
QORVUN_ALSO_NAMED(_zeq_ex_real, _zeq_ex_char_real, _zeq_ex_mixed_real);

void _zeq_ex_unbnd_bit(XerValueFrame* frame) {
    frame->encoder.encode_bits(*frame);
}
QORVUN_ALSO_NAMED(_zeq_ex_unbnd_bit, _zeq_ex_pad_bit);

void _zeq_ex_unbnd_octet(XerValueFrame* frame) {
    frame->encoder.encode_octets(*frame);
}
QORVUN_ALSO_NAMED(_zeq_ex_unbnd_octet, _zeq_ex_fixed_octet);

void _zeq_ex_unbnd_char(XerValueFrame* frame) {
    frame->encoder.encode_characters(*frame);
}
// One handler can serve these names because encode_characters() tells the forms apart by itself,
// from the type and the size of a unit.
QORVUN_ALSO_NAMED(_zeq_ex_unbnd_char, _zeq_ex_nlltrm_char, _zeq_ex_pad_char, _zeq_ex_4byte_char);

void _zeq_ex_utc_time(XerValueFrame* frame) {
    // This goes straight to the writer; time_text() is for times that are stored as characters.
    write_time(frame->encoder.out(), frame->value);
}

void _zeq_ex_unbnd_objid(XerValueFrame* frame) {
    write_object_identifier(frame->encoder.out(), frame->value);
}
QORVUN_ALSO_NAMED(_zeq_ex_unbnd_objid, _zeq_ex_link_objid, _zeq_ex_encoded_objid);
