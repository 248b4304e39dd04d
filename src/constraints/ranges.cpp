// Value ranges (X.680 51.4). Generated code closes the open ends of integer ranges itself, so only REAL and
// TIME tell the four kinds of records apart.
#include "constraints/check.h"
#include "constraints/real_check.h"
#include "values/huge_integer.h"
#include "values/number_order.h"
#include "values/real/real_text_order.h"

namespace qorvun {

namespace {

// Decides whether a value lies between the two bounds of a record. check_value_range() picks the
// comparison by family: integers as 128-bit numbers, huge ones through zeqCmpHugeInt, REAL as text
// or through a hook of the world, and TIME through check_time_range(). What a message would need
// is left in check.pending.
bool integer_in_range(const Check& check, const ConstraintRecord& record) {
    const ValueRef value = check.value();
    // 128 bits hold signed and unsigned 64-bit numbers alike, so -1 stays below an unsigned bound
    // of 0.
    const __int128 number = number_at(value.place, value.type);
    check.pending.note(is_signed(value.type) ? Row::ValueRangeSigned : Row::ValueRangeUnsigned,
                       static_cast<uint64_t>(number));
    const StoredBounds bounds = bounds_of(record, check.operandType.record());
    return number_at(bounds.lower, check.operandType) <= number &&
           number <= number_at(bounds.upper, check.operandType);
}

bool huge_in_range(const Check& check, const ConstraintRecord& record) {
    const ValueRef value = check.value();
    // A null bound is an open end: the value is compared with itself, which gives 0 and passes on
    // both sides. A bound is read by the operand's type, which may be stored otherwise than the
    // value's.
    const auto order_to = [&](const uint8_t* bound) {
        return zeqCmpHugeInt(check.world, value,
                             bound ? ValueRef{check.operandType, const_cast<uint8_t*>(bound)} : value);
    };
    const StoredBounds bounds = bounds_of(record, check.operandType.record());
    const bool member = order_to(bounds.lower) >= 0 && order_to(bounds.upper) <= 0;
    if (check.offends(member)) check.pending.note(Row::ValueRangeRealText, value);
    return member;
}

// Two texts are compared by their digits, however many they have.
RealVerdict real_text_in_range(const char* text, const ConstraintRecord& record) {
    // The operand is an array of two pointers to text, the lower bound first.
    const auto* const bounds = static_cast<const char* const*>(record.operand.address);
    const std::partial_ordering toLower = compare_char_real(text, bounds[0]),
                                toUpper = compare_char_real(text, bounds[1]);
    // This must come before lies_between(): an unordered result is neither inside nor outside.
    if (toLower == std::partial_ordering::unordered || toUpper == std::partial_ordering::unordered)
        return kRealUnreadable;
    return lies_between(toLower, toUpper, record) ? kRealInside : kRealOutside;
}

bool real_in_range(const Check& check, const ConstraintRecord& record) {
    World& world = check.world;
    const ValueRef value = check.value();
    // One text isn't enough: a text against binary bounds, or the reverse, goes to the hook, which
    // gets both types.
    const bool bothTexts = value.type.kind() == Kind::RealText && check.operandType.kind() == Kind::RealText;
    if (!bothTexts && !world.checkFloatValueFn) return false;
    note_real(check, value, Row::ValueRangeReal, Row::ValueRangeRealText);

    // Only the hook needs these flags; the comparison of texts reads the record itself. With an
    // open lower end of 1.0, the value 1.0 is outside.
    const int flags = kRealRange | (leaves_out_lower(record) ? kRealLowerOpen : 0) |
                      (leaves_out_upper(record) ? kRealUpperOpen : 0);
    const int verdict =
        bothTexts ? real_text_in_range(check.text(), record)
                  : world.checkFloatValueFn(world.record, value.place, record.operand.address,
                                            &value.type.record(), &check.operandType.record(), flags);
    if (verdict == kRealUnreadable) check.pending.raise(*check.frame);
    return verdict == kRealInside;
}

}  // namespace

// The text comes from `check` and not from `value`, so both must mean the same value.
void note_real(const Check& check, const ValueRef& value, Row ofNumber, Row ofText) {
    if (value.type.kind() == Kind::RealText)
        check.pending.note(ofText, check.text());
    else
        check.pending.note(ofNumber, true_value_of(value.place, value.type.record()));
}

bool check_value_range(const Check& check, const ConstraintRecord& record) {
    const TypeRef& type = check.held.type;
    const Family family = type.family(), operandFamily = check.operandType.family();
    // If just one side is a HugeInteger, the answer is check.neutral(); any other mismatch, such
    // as integer bounds for a REAL, passes. Below this, value and bounds have the same family.
    if (family != operandFamily)
        return family == Family::HugeInteger || operandFamily == Family::HugeInteger ? check.neutral() : true;
    switch (family) {
        case Family::Integer:
            return integer_in_range(check, record);
        case Family::HugeInteger:
            return huge_in_range(check, record);
        case Family::Real:
            // RealMixed on either side passes without a comparison, and then real_in_range() notes
            // nothing either.
            return type.kind() == Kind::RealMixed || check.operandType.kind() == Kind::RealMixed ||
                   real_in_range(check, record);
        case Family::IsoTime:
            return check_time_range(check, record);
        default:
            return true;
    }
}

}  // namespace qorvun
