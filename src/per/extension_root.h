// What PER reads from the constraints of a type beside its bounds: whether a number or a size belongs to the
// extension root, and the sizes that named bits are filled up to.
#pragma once

#include <optional>
#include <span>

#include "core/memory/memory.h"
#include "values/huge_integer.h"

namespace qorvun::per {

using Number = __int128;  // holds the values of signed and unsigned types alike

inline Number widened(const TypeRecord& type, uint64_t number) {
    return static_cast<Kind>(type.kind) == Kind::Integer ? Number{static_cast<int64_t>(number)}
                                                         : Number{number};
}

// Of an INTEGER its value, of other types the size. No answer: no constraint speaks of it.
std::optional<bool> inExtensionRoot(const World& world, const TypeRef& type, Number number);
std::optional<bool> zeqHugeInExtensionRoot(const World& world, const TypeRef& type, HugeInteger number);

// True when nothing between two numbers is outside of the root.
bool root_covers(const World& world, const TypeRef& type, Number lower, Number upper);

struct SizeRange {
    uint64_t lower, upper;
};

// The sizes of the root in ascending ranges that don't touch, in work memory; none when no constraint has
// any.
std::span<SizeRange> zeq_get_bounds_array(World& world, const TypeRef& type);

// ---- HUGE INTEGER

// Empty for an open end.
struct HugeBounds {
    HugeInteger lower, upper;
    bool isUnsigned;

    bool contain(HugeInteger number) const {
        return (lower.empty() || order_huge(number, lower, isUnsigned) >= 0) &&
               (upper.empty() || order_huge(number, upper, isUnsigned) <= 0);
    }
};
HugeBounds huge_bounds(const TypeRef& type);

[[noreturn]] void fail_out_of_range(World& world, HugeInteger number, bool isUnsigned);

}  // namespace qorvun::per
