// How much of what a message brings a decoder takes.
#pragma once

#include <optional>

#include "codec/value_slot.h"
#include "core/user_functions.h"

namespace qorvun {

// The application's own limit on the elements of a SET OF or SEQUENCE OF; most types have none. The name
// record tells which entry of the function table holds the number.
inline std::optional<uint64_t> truncated_size(const World& world, const TypeRecord& type) {
    constexpr unsigned kTruncate = 3;
    if (!has_own_entry(world, type.name, kTruncate)) [[likely]]
        return std::nullopt;
    return zeqGetUserFunction<uint64_t>(world, type.name, kTruncate);
}

struct ElementLimit {
    uint64_t kept;     // kNone: all
    bool isTruncated;  // the application wants the rest dropped, without an error
};

// The application's limit stands in place of the type's bound, but never gives an array more than its place.
// A rule that cannot drop elements asks size_limit().
inline ElementLimit element_limit(const World& world, const ValueSlot& list, bool checking) {
    const ValueRef value{list.type, list.place, !list.ownMemory};
    if (const std::optional<uint64_t> truncated = truncated_size(world, list.type.record()))
        return {std::min(*truncated, size_limit(value, false)), true};
    return {size_limit(value, checking), false};
}

// Elements and characters that take no input, such as NULLs under the packed rules, let a few octets ask for
// any time and memory. So all of them in one call, nested calls and dropped elements included, are counted
// before they are decoded.
inline void count_inputless(World& world, uint64_t units) {
    constexpr uint64_t kMost = 1 << 20;
    if (units > kMost - world.inputlessUnits) fail(world, Row::SizeViolated, units);
    world.inputlessUnits += units;
}

}  // namespace qorvun
