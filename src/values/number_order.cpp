#include "values/number_order.h"

#include "values/huge_integer.h"

namespace qorvun {

std::strong_ordering zeqCmpHugeInt(World& world, const ValueRef& a, const ValueRef& b) {
    const auto octets_of = [&](const ValueRef& value) {
        const StringView stored = string_of(value);
        if (!stored.count || !stored.octets()) fail(world, Row::ValueMisencoded);
        return HugeInteger(stored.octets(), stored.count);
    };
    const HugeInteger first = octets_of(a), second = octets_of(b);
    const bool firstNegative = a.type->bound != 0 && first[0] >= 0x80;
    const bool secondNegative = b.type->bound != 0 && second[0] >= 0x80;
    if (firstNegative != secondNegative) return secondNegative <=> firstNegative;
    return order_huge(first, second, !firstNegative);
}

}  // namespace qorvun
