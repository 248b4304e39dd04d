// SIZE (X.680 51.5). A size is judged from the count alone wherever that suffices, so a count that claims too
// much is refused before anything is read by it.
#include <bit>

#include "constraints/check.h"
#include "constraints/combination.h"
#include "constraints/plan.h"
#include "model/bits.h"
#include "values/contents_check.h"

namespace qorvun {

namespace {

// By the first octets of its characters alone.
uint64_t getUtf8StringSize(World& world, const StringView& text) {
    // Steps from one first octet to the next: for C3 A9 41 it reads C3, which begins with two
    // ones, skips A9 and reads 41, so three octets give 2 characters.
    uint64_t characters = 0;
    for (uint64_t i = 0; i < text.count; ++characters) {
        const int ones = std::countl_one(text.octets()[i]);
        // A single leading one marks an octet from the middle of a character, which cannot begin
        // one. More than six ones begin none either.
        if (ones == 1 || ones > 6) fail(world, Row::BadUtf8);
        i += static_cast<unsigned>(std::max(ones, 1));
    }
    return characters;
}

// Only UTF-8 needs its octets read, so only there is the string checked first. Elsewhere the count
// is the size.
uint64_t size_of(World& world, const ValueRef& value) {
    if (is_list(value.type)) return Elements(value).count();
    const bool isUtf8 = value.type.family() == Family::CharString && value.type.traits().unit == 1 &&
                        value.type->universalTag == kUtf8String;
    return isUtf8 ? getUtf8StringSize(world, checked_string(world, value)) : string_of(value).count;
}

class SizeCheck {
public:
    explicit SizeCheck(const Check& check)
        : check_(check), value_(check.value()), size_(size_of(check.world, value_)) {}

    uint64_t size() const { return size_; }

    // Ends with false as soon as the combination is decided against the size. A list that runs to
    // its end is satisfied.
    bool satisfies(ConstraintList list) const {
        Combination combination(false, Combination::Sizes);
        for (const ConstraintRecord& record : list.passed_over())
            if (!combination.take(operator_of(record), is_member(record))) return false;
        return true;
    }

private:
    bool is_member(const ConstraintRecord& record) const {
        const Schema& schema = check_.world.schema;
        if (record.kind == ZEQ_CK_NESTED) return satisfies(inner_list(schema, record));
        if (record.kind == ZEQ_CK_CONTAINED_SUBTYPE) return is_value_of(included_type(schema, record));
        const bool hasBounds = record.kind == ZEQ_CK_SINGLE_VALUE || record.kind == ZEQ_CK_VALUE_RANGE;
        // Records without bounds, and complements, count as satisfied here and do not restrict the
        // size.
        if (!hasBounds || operator_of(record) == Operator::Complement) return true;

        const TypeRecord& operandType = check_.operandType.record();
        const StoredBounds bounds = bounds_of(record, operandType);
        const uint64_t upper = zeq_get_uint(bounds.upper, operandType.fieldWidth);
        if (size_ >= zeq_get_uint(bounds.lower, operandType.fieldWidth) && size_ <= upper) return true;
        // Zeros may be added to named bits, or taken from their end (X.680 22.7).
        if (value_.type.family() != Family::BitString || !has_named_bits(value_.type.record())) return false;
        // A size within upper was too small, and zeros may fill it up. For SIZE (1..6), ten bits
        // whose last one is the fourth shrink to 4 and pass. The lower bound needs no test after
        // that, since fewer zeros can be taken away.
        return size_ <= upper ||
               without_trailing_zeros(checked_string(check_.world, value_).octets(), size_) <= upper;
    }

    // Judges the size as if it were a value of the included integer type, by laying it out in
    // memory as that type stores its values.
    bool is_value_of(const TypeRef& integer) const {
        if (integer.family() != Family::Integer) return check_.neutral();
        const unsigned width = integer->fieldWidth;
        const bool fits = integer.kind() == Kind::Integer
                              ? size_ <= INT64_MAX && fits_signed(static_cast<int64_t>(size_), width)
                              : fits_unsigned(size_, width);
        // Such a size is no value of the type. Stored regardless, 300 would become 44 in one octet
        // and might pass.
        if (!fits) return false;
        alignas(8) uint8_t number[8];
        put_uint(number, width, size_);
        uint8_t* address = number;
        // A type behind a pointer is read through one, so place then leads to address. Both locals
        // must live until checkType returns.
        uint8_t* const place =
            behind_pointer(integer.record()) ? reinterpret_cast<uint8_t*>(&address) : number;
        // Notes from the inner check end here and are not raised, since the caller notes the size
        // itself.
        Violation unsaid(check_.world);
        const Check length{check_.checker,   check_.world, unsaid,          check_.frame,
                           {integer, place}, integer,      check_.excluded, check_.included};
        return checkType(length, constraints_of(integer));
    }

    const Check& check_;
    // Must be declared before size_, which is counted from it during construction.
    ValueRef value_;
    uint64_t size_;
};

}  // namespace

bool checkSizeConstraint(const Check& check, const ConstraintRecord& record) {
    const Schema& schema = check.world.schema;
    const ConstraintList sizes = inner_list(schema, record);
    const bool isExtensible = sizes.front().kind == ZEQ_CK_EXTENSIBLE;
    // Decided before SizeCheck is built, because building it counts the size and can fail on bad
    // UTF-8.
    if (!has_size(check.held.type) || (isExtensible && !check.strict())) return true;
    if (check.operandType.traits().segment != Kind::Skipped) return check.neutral();

    const SizeCheck size(check);
    bool member = size.satisfies(isExtensible ? inner_list(schema, sizes.front()) : sizes);
    // The additions are consulted only when the root has refused. With a root of 1..4 and an
    // addition of 5..8, a size of 6 fails first and then passes. Without additions the list is
    // empty and the refusal stands.
    if (const ConstraintList all =
            isExtensible && !member ? with_additions(schema, sizes.front()) : ConstraintList())
        member = size.satisfies(all);
    if (check.offends(member))
        check.pending.note(is_list(check.held.type) ? Row::ElementCountViolated : Row::SizeViolated,
                           size.size());
    return member;
}

}  // namespace qorvun
