// Evaluating a list: each record's check, and the operators between them.
#include "constraints/checker.h"
#include "constraints/combination.h"
#include "core/application_call.h"

namespace qorvun {

// The contained subtypes that are evaluated inside of one. A subtype may include itself for its components,
// and may do so in each member of a union.
struct Inclusions {
    // What an inclusion came to, with the violation it left pending: when the answer is reused,
    // that must be noted again, or a refusal would carry whatever was noted in between.
    struct Verdict {
        bool member;
        Violation noted;
    };

    Findings verdicts;
    size_t count = 0;
};

namespace {

// Besides yes and no, an answer can steer combine(): repeat the verdict before it, pass by the
// record, or stop reading the list.
enum class Answer : uint8_t {
    Outsider,
    Member,
    AsBefore,  // the answer of the record before it
    Silent,    // it only joins others
    Enough,    // the list ends here, satisfied
};

Answer answer_of(bool member) {
    return member ? Answer::Member : Answer::Outsider;
}

// Only zero from the function means yes. It gets the address of a local copy of the pointer, so
// overwriting that changes nothing in the value's parent.
bool check_user_function(const Check& check, const ConstraintRecord& record) {
    const auto function = reinterpret_cast<UserConstraint>(record.operand.number);
    void* handle = check.held.place;
    const int result = call_application(
        check.world, [&] { return function(check.world.record, check.held.place, &handle); });
    check.checker.forget_objects();  // it may have changed an object set
    check.pending.note(Row::UserConstraintFailed, static_cast<uint64_t>(int64_t{result}));
    return result == 0;
}

// Out of line, or its table would lie on the stack for every list.
[[gnu::noinline]] bool check_outermost_included(Check check, ConstraintList list) {
    // The table lives as long as the outermost inclusion. check is a copy, so the caller's
    // inclusions stays null and its next subtype starts afresh.
    Inclusions inclusions{Findings(check.world)};
    check.inclusions = &inclusions;
    return checkType(check, list);
}

// Only a verdict that rests on further inclusions is worth keeping.
bool check_included_once(const Check& check, const ConstraintRecord& record, ConstraintList list) {
    using Verdict = Inclusions::Verdict;
    Inclusions& inclusions = *check.inclusions;
    const size_t count = ++inclusions.count;
    const void* const value = check.held.follow().place;
    // The same record can be evaluated as an excluded set or not. Adding 1 or 0 to its address
    // keeps the two verdicts apart without reaching the next record.
    const uintptr_t question = reinterpret_cast<uintptr_t>(&record) + check.excluded;
    if (const auto* const verdict = static_cast<const Verdict*>(inclusions.verdicts.find(value, question))) {
        check.pending.note_as(verdict->noted);
        return verdict->member;
    }
    const bool member = checkType(check, list);
    // With count at 5 after the increment, a 5 here means that no inclusion lay inside; a 7 means
    // two did, and the verdict is kept. Null can't identify a value, so nothing is kept for it.
    if (inclusions.count == count || !value) return member;
    auto* const verdict = new_work<Verdict>(check.world, member, Violation(check.world));
    verdict->noted.note_as(check.pending);
    inclusions.verdicts.add(verdict, value, question);
    return member;
}

bool check_contained_subtype(Check check, const ConstraintRecord& record) {
    check.operandType = included_type(check.world.schema, record);
    check.included = true;
    const ConstraintList list = constraints_of(check.operandType);
    // An empty list accepts every value and notes nothing itself. The row is needed where the
    // subtype is an excluded set, since then the yes is the violation.
    if (!list) check.pending.note(Row::SubtypeViolated);
    // Only a constructed value has components through which a type can include itself again, so
    // others need no table.
    if (!is_constructed(check.held.type)) return checkType(check, list);
    return check.inclusions ? check_included_once(check, record, list)
                            : check_outermost_included(check, list);
}

// A later version of an extensible type may allow any value (X.680 52). Only the strict check holds it to
// those that this version knows.
Answer check_extensible(const Check& check, const ConstraintRecord& record) {
    const Schema& schema = check.world.schema;
    const bool mayGrow = !check.included && extensible(check.held.type.record());
    if (mayGrow && !check.strict()) return Answer::Enough;
    if (checkType(check, inner_list(schema, record))) return Answer::Member;
    const ConstraintList all = with_additions(schema, record);
    // A value that only the additions allow passes here under the strict check, but not inside an
    // included subtype, where mayGrow is false.
    return answer_of(mayGrow && all && checkType(check, all));
}

Answer evaluate(const Check& check, ConstraintList list) {
    const ConstraintRecord& record = list.front();
    switch (record.kind) {
        case ZEQ_CK_NONE:
            return Answer::Silent;
        case ZEQ_CK_SINGLE_VALUE:
            return answer_of(checkSingleValue(check, record));
        case ZEQ_CK_CONTAINED_SUBTYPE:
            return answer_of(check_contained_subtype(check, record));
        case ZEQ_CK_VALUE_RANGE:
        case ZEQ_CK_VALUE_RANGE_LOWER_OPEN:
        case ZEQ_CK_VALUE_RANGE_UPPER_OPEN:
        case ZEQ_CK_VALUE_RANGE_OPEN:
            return answer_of(check_value_range(check, record));
        case ZEQ_CK_PERMITTED_ALPHABET:
        case ZEQ_CK_PLANE_ALPHABET:
            return answer_of(checkOptPmtAlpbt(check, &record));
        case ZEQ_CK_MULTI_PLANE_ALPHABET:
            return answer_of(checkMpPmtAlpbt(check, record));
        case ZEQ_CK_SIZE:
            return answer_of(checkSizeConstraint(check, record));
        case ZEQ_CK_SINGLE_TYPE:
            return answer_of(checkSingleTypeConstraint(check, record));
        case ZEQ_CK_FULL_COMPONENTS:
        case ZEQ_CK_PARTIAL_COMPONENTS:
            return answer_of(checkFullMultTypeConstraint(check, record));
        case ZEQ_CK_NESTED:
            return answer_of(checkType(check, inner_list(check.world.schema, record)));
        case ZEQ_CK_USER_FUNCTION:
            return answer_of(check_user_function(check, record));
        case ZEQ_CK_TABLE:
            return answer_of(checkTableConstraint(check, record));
        case ZEQ_CK_COMPONENT_RELATION:
            // relate() takes over the records behind the relation too, so reading on would judge
            // them twice. Outside of scopes the relation decides nothing and the previous answer
            // stands in.
            return check.checker.relate(check, list) ? Answer::Enough : Answer::AsBefore;
        case ZEQ_CK_EXTENSIBLE:
            return check_extensible(check, record);
        case ZEQ_CK_OPEN_TYPE_PDU:
            return answer_of(check_open_type_pdu(check, record));
        case ZEQ_CK_PATTERN:
            return answer_of(checkPatternConstraint(check, record));
        case ZEQ_CK_PROPERTY_SETTINGS:
            return answer_of(check_time_settings(check, record));
        case ZEQ_CK_RECURRENCE_RANGE:
            return answer_of(check_recurrence_range(check, record));
        case ZEQ_CK_DURATION_COMPONENTS:
            return answer_of(check_duration_components(check, record));
        default:
            return Answer::Enough;
    }
}

// The operator read with a record is the one behind it. Under (1..5 | 10..12), 3 settles the list
// at the first range, so failing the second does no harm; 11 fails the first and is accepted by
// the second; 7 settles nothing and the last record refuses it.
template <class Evaluate>
bool combine(Check check, ConstraintList list, Evaluate evaluate) {
    Combination combination(check.excluded);
    bool member = true;
    for (; list; ++list) {
        const Operator op = operator_of(list.front());
        // begin() must come before evaluate(), which hands excluded on to nested lists, and before
        // take(), which may change it for the next record.
        check.excluded = combination.begin(op);
        const Answer answer = evaluate(check, list);
        if (answer == Answer::Enough) break;
        if (answer == Answer::Silent) {
            combination.skip(op);
            continue;
        }
        if (answer != Answer::AsBefore) member = answer == Answer::Member;
        if (!combination.take(op, member)) return false;
    }
    // A record may have refused and left steps although the list as a whole accepts; they belong
    // to no violation.
    check.pending.forget_steps();
    return true;
}

}  // namespace

bool checkType(const Check& check, ConstraintList list) {
    return combine(check, list.passed_over(), evaluate);
}

// The relation must be the head: it is judged against the referenced value, the records behind it
// in the usual way. combine() advances its own copy of the list, so comparing with this one finds
// the head.
bool check_from_relation(const Check& check, ConstraintList list, const ValueRef& referenced) {
    if (ends_list(list.front())) return checkComponentRelation(check, list.front(), referenced);
    return combine(check, list, [&](const Check& c, ConstraintList rest) {
        return rest == list ? answer_of(checkComponentRelation(c, rest.front(), referenced))
                            : evaluate(c, rest);
    });
}

// The first record that is no user function ends the reading in the value's favour, and functions
// behind it aren't called.
bool check_user_constraints(const Check& check, ConstraintList list) {
    return combine(check, list.passed_over(), [](const Check& c, ConstraintList rest) {
        return rest.front().kind == ZEQ_CK_USER_FUNCTION ? answer_of(check_user_function(c, rest.front()))
                                                         : Answer::Enough;
    });
}

}  // namespace qorvun
