// BOOLEAN, INTEGER, ENUMERATED, REAL, object identifiers and times. The handler of a kind only chooses the
// slot of the form that its instructions ask for.
#include "exer/encoder.h"
#include "model/enumerators.h"
#include "values/number_order.h"
#include "xml/write_real.h"

namespace qorvun::exer {

namespace {

// With its sign extended, where it has one.
uint64_t number_of(const ValueRef& value) {
    return static_cast<uint64_t>(number_at(value.place, value.type));
}

// The same 64 bits are read in two ways: all ones is -1 for a signed type and 18446744073709551615
// for an unsigned one.
void write_digits(XmlOut& out, const ValueRef& value, const Surroundings& around) {
    const uint64_t number = number_of(value);
    if (is_signed(value.type))
        write_integer(out, static_cast<int64_t>(number), around);
    else
        write_integer(out, number, around);
}

// The digit form comes first, then a name given by the instructions, then the plain true or false,
// so the result is never null.
const char* boolean_name(const ExerTypeInfo& info, bool value) {
    if (has(info, ZEQ_EXER_BOOLEAN_AS_DIGIT)) return value ? "1" : "0";
    const char* const name = _zeq_get_named_val(info, value);
    return name ? name : value ? "true" : "false";
}

// A number without a listed name takes the name of the catch-all enumerator. Without a catch-all
// the value is refused; a catch-all without a name means that the tables can't serve XML.
const char* enumerator_name(World& world, const ValueRef& value, const char* listed) {
    if (listed) return listed;
    const std::optional<Enumerator> other = Enumerators(value.type).catch_all();
    if (!other) fail(world, Row::NotEnumerated, number_of(value));
    if (!other->name) fail(world, Row::XmlTableNotUsable);
    return other->name;
}

void write_real_in(ExerValueFrame& frame, RealForm form) {
    if (form == RealForm::Normal && frame.modes & (kInAttribute | kInList)) form = RealForm::TextOnly;
    // Comes last so that DECIMAL overrides the other forms, the modified one and the one for
    // attributes and lists included.
    if (has(frame.info, ZEQ_EXER_DECIMAL)) form = RealForm::Decimal;
    if (write_real(frame.encoder.out(), frame.value, form)) frame.encoder.write_text_behind(frame);
}

}  // namespace

void Encoder::write_number(ExerValueFrame& frame) {
    const ValueRef& value = frame.value;
    // Kind::Enumerated is always looked up. The unsigned kind is looked up only while checking is
    // on and the type isn't extensible, so an unlisted number of an extensible one is written as
    // it is.
    const bool mustBeListed =
        value.type.kind() == Kind::Enumerated ||
        (value.type.kind() == Kind::UnsignedEnumerated && checking_ && !extensible(*frame.type));
    if (mustBeListed) {
        const Enumerators enumerators(value.type);
        const int64_t number = enumerated_value(value);
        // The number may stand in the root or in the second list; only one found in neither is
        // refused.
        if (!enumerators.root().index_of(number) && !enumerators.second_list().index_of(number))
            fail(world_, Row::NotEnumerated, number);
    }
    write_digits(out_, value, frame.surroundings());
}

void Encoder::write_named_value(ExerValueFrame& frame) {
    const ValueRef& value = frame.value;
    const Family family = value.type.family();
    // A BOOLEAN is read from a single octet, and any value but 0 counts as true.
    const char* name = family == Family::Boolean
                           ? boolean_name(frame.info, *value.place)
                           : _zeq_get_named_val(frame.info, number_of(value), value.type->fieldWidth);
    if (family == Family::Enumerated) name = enumerator_name(world_, value, name);
    // Only kinds such as INTEGER get here without a name: boolean_name always gives one, and
    // enumerator_name gives one or fails. The number is then written as digits.
    if (!name) return write_digits(out_, value, {.maySpace = false});

    // No element can stand in an attribute, and none can be called by a digit.
    const bool asText =
        has_any(frame.info, ZEQ_EXER_MODIFIED_ENCODINGS, ZEQ_EXER_TEXT, ZEQ_EXER_BOOLEAN_AS_DIGIT) ||
        frame.modes & kInAttribute;
    // Returns before write_text_behind, which follows only the element form below.
    if (asText) return write_utf8_text(out_, name, text_policy(frame));
    write_identifier(out_, required(name), frame.surroundings());
    write_text_behind(frame);
}

void Encoder::write_text_behind(ExerValueFrame& frame) {
    // Embedded text goes between elements, so it is left out inside a list, where blanks separate
    // the items.
    if (frame.embedded && !(frame.modes & kInList)) _zeq_eex_enc_embed_value(*frame.embedded);
}

}  // namespace qorvun::exer

using namespace qorvun;
using namespace qorvun::exer;

void _zeq_eex_int(ExerValueFrame* frame) {
    const ExerTypeInfo& info = frame->info;
    // Modified encodings alone aren't enough: without details the INTEGER is written as a number.
    const bool byName = has(info, ZEQ_EXER_TEXT) || (has(info, ZEQ_EXER_MODIFIED_ENCODINGS) && info.details);
    frame->encoder.call(byName ? Variant::Identifier : Variant::Number, *frame);
}

void _zeq_eex_enum(ExerValueFrame* frame) {
    frame->encoder.call(has(frame->info, ZEQ_EXER_USE_NUMBER) ? Variant::Number : Variant::Identifier,
                        *frame);
}

void _zeq_eex_normal_int(ExerValueFrame* frame) {
    frame->encoder.write_number(*frame);
}

void _zeq_eex_normal_enum(ExerValueFrame* frame) {
    frame->encoder.write_named_value(*frame);
}
QORVUN_ALSO_NAMED(_zeq_eex_normal_enum, _zeq_eex_bool);

void _zeq_eex_huge_int(ExerValueFrame* frame) {
    write_huge_integer(frame->encoder.out(), frame->value);
}

void _zeq_eex_real(ExerValueFrame* frame) {
    using enum Variant;
    constexpr uint64_t kBinary = 0, kText = 1;  // what a mixed REAL holds
    const ValueRef& value = frame->value;
    // A mixed REAL says in its count field what it holds; for the other kinds the type alone
    // decides.
    const uint64_t holds = value.type.kind() == Kind::RealMixed ? value.count_field()
                           : value.type.kind() == Kind::Real    ? kBinary
                                                                : kText;
    // Must come before the slot is chosen, as anything but kBinary would be taken for text there.
    if (holds > kText) fail(frame->encoder.world(), Row::InvalidMixedReal, holds);
    const bool isModified = has(frame->info, ZEQ_EXER_MODIFIED_ENCODINGS);
    // DECIMAL picks a slot of its own only for text. For a binary value it is left to
    // write_real_in, which changes the form by the same instruction.
    const Variant slot = holds == kBinary                     ? (isModified ? ModifiedReal : Real)
                         : has(frame->info, ZEQ_EXER_DECIMAL) ? DecimalRealText
                                                              : (isModified ? ModifiedRealText : RealText);
    frame->encoder.call(slot, *frame);
}
QORVUN_ALSO_NAMED(_zeq_eex_real, _zeq_eex_char_real, _zeq_eex_mixed_real);

void _zeq_eex_normal_real(ExerValueFrame* frame) {
    write_real_in(*frame, RealForm::Normal);
}
// The decimal handler can share this body because write_real_in replaces Normal with Decimal when
// the instruction is present.
QORVUN_ALSO_NAMED(_zeq_eex_normal_real, _zeq_eex_normal_char_real, _zeq_eex_decimal_char_real);

void _zeq_eex_modified_real(ExerValueFrame* frame) {
    write_real_in(*frame, RealForm::Modified);
}
QORVUN_ALSO_NAMED(_zeq_eex_modified_real, _zeq_eex_modified_char_real);

void _zeq_eex_unbnd_objid(ExerValueFrame* frame) {
    write_object_identifier(frame->encoder.out(), frame->value);
}
QORVUN_ALSO_NAMED(_zeq_eex_unbnd_objid, _zeq_eex_link_objid, _zeq_eex_encoded_objid);

void _zeq_eex_utc_time(ExerValueFrame* frame) {
    write_time(frame->encoder.out(), frame->value);
}
