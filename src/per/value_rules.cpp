#include "per/value_rules.h"

namespace qorvun::per {

std::optional<bool> in_root(const World& world, const Plan& plan, uint64_t number) {
    if (number - plan.lower > plan.range.span) return false;
    return inExtensionRoot(world, {world.schema, plan.type}, widened(*plan.type, number));
}

namespace {

Number first_above_root(const Enumerators& enumerators) {
    Number largest = INT64_MIN;
    for (unsigned i = 0; i < enumerators.root().size(); ++i)
        largest = std::max<Number>(largest, enumerators.root().value(i));
    return largest + 1;
}

}  // namespace

Number value_of_addition(const Enumerators& enumerators, uint64_t index) {
    const EnumeratorList& listed = enumerators.second_list();
    if (index < listed.size()) return listed.value(static_cast<unsigned>(index));
    return listed.size() ? Number{enumerators.catch_all()->value} - index
                         : first_above_root(enumerators) + index;
}

std::optional<uint64_t> index_of_addition(const Enumerators& enumerators, Number value) {
    const EnumeratorList& listed = enumerators.second_list();
    if (value <= INT64_MAX)
        if (const std::optional<unsigned> index = listed.index_of(static_cast<int64_t>(value))) return index;
    const Number index =
        listed.size() ? enumerators.catch_all()->value - value : value - first_above_root(enumerators);
    if (index < listed.size() || index > UINT64_MAX) return std::nullopt;
    return static_cast<uint64_t>(index);
}

void check_subidentifiers(World& world, std::span<const uint8_t> contents) {
    bool isFirst = true;
    for (const uint8_t octet : contents) {
        if (isFirst && octet == 0x80) fail(world, Row::ArcNeedlesslyLong);
        isFirst = octet < 0x80;
    }
    if (!isFirst) fail(world, Row::ArcNeedlesslyLong);
}

void fail_missing(World& world, Frame& frame, Row row, const Part& part) {
    frame.enter(*part.field, part.number);
    fail(world, row, part.number);
}

}  // namespace qorvun::per
