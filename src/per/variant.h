// What a call's rules and flags change about the way that types travel.
#pragma once

#include "core/rules.h"

namespace qorvun::per {

// The half of STRICT_ENCODING_DECODING_RULES that asks for canonical forms.
constexpr uint32_t kCanonicalChecks = STRICT_ENCODING_DECODING_RULES & ~OLD_STRICT_ENCODING_DECODING_RULES;

inline bool is_aligned(const World& world) {
    return !is_unaligned(world.record->encodingRules);
}
inline bool is_canonical(const World& world) {
    return qorvun::is_canonical(world.record->encodingRules);
}
// For the flags that the canonical variants pass over.
inline bool is_set_in_basic(const World& world, Compatibility flag) {
    return is_set(world, flag) && !is_canonical(world);
}

}  // namespace qorvun::per
