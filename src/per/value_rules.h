// What encoder and decoder both ask of a value, beyond its plan.
#pragma once

#include "core/frame.h"
#include "per/plan.h"

namespace qorvun::per {

// Whether a value or a size is in the root. No answer: it lies between the bounds, and nothing else is known.
std::optional<bool> in_root(const World& world, const Plan& plan, uint64_t number);

// An addition to an ENUMERATED type that this version doesn't know is held as a value that tells its index:
// that far below the catch-all, or above the root of a type without one.
Number value_of_addition(const Enumerators& enumerators, uint64_t index);
std::optional<uint64_t> index_of_addition(const Enumerators& enumerators, Number value);

// X.690 8.19.2: none begins with 80, and the last one ends.
void check_subidentifiers(World& world, std::span<const uint8_t> contents);

[[noreturn]] void fail_missing(World& world, Frame& frame, Row row, const Part& part);

}  // namespace qorvun::per
