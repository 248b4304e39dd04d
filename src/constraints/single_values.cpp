// Single values (X.680 51.2). The operand of an included type is stored as that type stores its values, so
// value and operand are compared by their likeness.
#include "constraints/check.h"
#include "constraints/plan.h"
#include "values/characters.h"
#include "values/likeness.h"
#include "values/number_order.h"

namespace qorvun {

namespace {

// Chooses the row by how the value can be shown. Kinds that break out of the switch get the plain
// row without a value.
void note_value(const Check& check, const ValueRef& value) {
    const TypeRef& type = value.type;
    Violation& pending = check.pending;
    switch (type.family()) {
        case Family::Integer:
        case Family::Enumerated:
            // The number is passed as 64 unsigned bits, and the row tells how to read them: a
            // signed -1 arrives as 2^64 - 1.
            return pending.note(is_signed(type) ? Row::SingleValueSigned : Row::SingleValueUnsigned,
                                static_cast<uint64_t>(number_at(value.place, type)));
        case Family::Boolean:
            return pending.note(Row::SingleValueSigned, uint64_t{*value.place});
        case Family::Real:
            if (type.kind() == Kind::RealMixed) break;
            // A float or double needs the REAL functions to be shown. Without them nothing is
            // noted here, not even the plain row, while a text needs no conversion.
            if (check.world.checkFloatValueFn || type.kind() == Kind::RealText)
                note_real(check, value, Row::SingleValueReal, Row::SingleValueRealText);
            return;
        case Family::HugeInteger:
        case Family::Arcs:
        case Family::EncodedOid:
            return pending.note(Row::SingleValueIri, value);
        case Family::IsoTime:
            return pending.note(Row::SingleValueIri, check.text());
        case Family::CharString: {
            // Characters wider than one octet are not shown.
            if (!has_characters(type) || type.traits().unit > 1) break;
            const Row row = is_iri_in_one_piece(type) && type.kind() != Kind::CharsPadded
                                ? Row::SingleValueIri
                                : Row::SingleValueString;
            return type.kind() == Kind::CharsTerminated ? pending.note(row, check.text())
                                                        : pending.note(row, value);
        }
        default:
            break;
    }
    pending.note(Row::SingleValueViolated);
}

}  // namespace

bool checkSingleValue(const Check& check, const ConstraintRecord& record) {
    const TypeRef& type = check.held.type;
    // Neutral is the answer wherever the comparison cannot be made, here and for Untold below. A
    // fixed true or false would not do, since the record may stand in an exclusion.
    if (check.operandType.traits().segment != Kind::Skipped || type.family() == Family::SetOf)
        return check.neutral();
    const ValueRef value = check.value();
    const ValueRef operand{check.operandType,
                           static_cast<uint8_t*>(const_cast<void*>(record.operand.address))};

    // An open type is compared as a component only.
    const Likeness likeness =
        type.kind() == Kind::OpenType ? Likeness::Same : likeness_of(check.world, value, operand);
    if (likeness == Likeness::Untold) return check.neutral();
    const bool member = likeness == Likeness::Same;
    // A likeness other than Same does not tell a different real from an unreadable one, so the
    // reals are compared once more.
    const bool unreadable = !member && type.family() == Family::Real &&
                            likeness_of_reals(check.world, value, operand) == kRealUnreadable;
    // An unreadable real is noted and raised even where not being a member would be no offence.
    if (unreadable || check.offends(member)) note_value(check, value);
    if (unreadable) check.pending.raise(*check.frame);
    return member;
}

}  // namespace qorvun
