// The general way: one function for each kind of record, which tells whether a value is a member of the
// record's set. None raises a violation; each notes what would be said, and checkType decides. What can't be
// read at all, such as a NULL pointer, is raised where it is met.
#pragma once

#include "constraints/violation.h"
#include "model/constraints.h"
#include "values/contents_check.h"

namespace qorvun {

class Checker;
struct Inclusions;

// A value before a list.
struct Check {
    Checker& checker;
    World& world;
    Violation& pending;
    ContextFrame* frame;    // the value's own, and the innermost
    ValueRef held;          // as its parent holds it
    TypeRef operandType;    // stores the operands: the value's own type, or an included one
    bool excluded = false;  // the record stands behind EXCEPT
    bool included = false;  // the list is that of a contained subtype, whose extensions don't count
    Inclusions* inclusions = nullptr;  // of the outermost contained subtype around the list

    ValueRef value() const {
        const ValueRef followed = held.follow();
        if (!followed.place) fail(world, Row::NullPointerInValue);
        return followed;
    }

    // Of a value that is a text with NUL at its end; that it has one is checked.
    const char* text() const {
        const ValueRef followed = value();
        checked_string(world, followed);
        return reinterpret_cast<const char*>(followed.place);
    }

    bool strict() const { return world.mode.callFlags & STRICT_CONSTRAINT_CHECKING; }
    // The answer that offends no list, for what is not compared.
    bool neutral() const { return !excluded; }
    // Whether an answer is the one that a message would be about.
    bool offends(bool member) const { return member == excluded; }
};

// ---- evaluate.cpp

// Whether the value satisfies a list.
bool checkType(const Check& check, ConstraintList list);
// The same from a component relation on, whose referenced component is known now; it has no place when it is
// absent.
bool check_from_relation(const Check& check, ConstraintList list, const ValueRef& referenced);
// The same of the user-defined constraints that lead a list.
bool check_user_constraints(const Check& check, ConstraintList list);

// ---- single_values.cpp, ranges.cpp

bool checkSingleValue(const Check& check, const ConstraintRecord& record);

bool check_value_range(const Check& check, const ConstraintRecord& record);
// Notes a REAL under the row for its stored form.
void note_real(const Check& check, const ValueRef& value, Row ofNumber, Row ofText);

inline bool leaves_out_lower(const ConstraintRecord& range) {
    return range.kind == ZEQ_CK_VALUE_RANGE_LOWER_OPEN || range.kind == ZEQ_CK_VALUE_RANGE_OPEN;
}
inline bool leaves_out_upper(const ConstraintRecord& range) {
    return range.kind == ZEQ_CK_VALUE_RANGE_UPPER_OPEN || range.kind == ZEQ_CK_VALUE_RANGE_OPEN;
}
inline bool lies_between(std::partial_ordering toLower, std::partial_ordering toUpper,
                         const ConstraintRecord& range) {
    return (leaves_out_lower(range) ? toLower > 0 : toLower >= 0) &&
           (leaves_out_upper(range) ? toUpper < 0 : toUpper <= 0);
}

// ---- sizes.cpp, alphabets.cpp, pattern.cpp

bool checkSizeConstraint(const Check& check, const ConstraintRecord& record);
// FROM with a list of characters, and the alphabet that the type has by itself; without a record only that.
bool checkOptPmtAlpbt(const Check& check, const ConstraintRecord* record);
// FROM with a search tree.
bool checkMpPmtAlpbt(const Check& check, const ConstraintRecord& record);
bool checkPatternConstraint(const Check& check, const ConstraintRecord& record);

// ---- inner_subtypes.cpp

// WITH COMPONENT.
bool checkSingleTypeConstraint(const Check& check, const ConstraintRecord& record);
// WITH COMPONENTS, the partial specification too.
bool checkFullMultTypeConstraint(const Check& check, const ConstraintRecord& record);

// ---- open_types.cpp; the decoded value of an open type that they accept is checked, and never quietly

bool check_open_type_pdu(const Check& check, const ConstraintRecord& record);
bool checkTableConstraint(const Check& check, const ConstraintRecord& record);
bool checkComponentRelation(const Check& check, const ConstraintRecord& record, const ValueRef& referenced);

// ---- time_constraints.cpp

bool check_time_settings(const Check& check, const ConstraintRecord& record);
bool check_time_range(const Check& check, const ConstraintRecord& record);
bool check_recurrence_range(const Check& check, const ConstraintRecord& record);
bool check_duration_components(const Check& check, const ConstraintRecord& record);

}  // namespace qorvun
