// What a call's rules and flags change about the way that types travel.
#pragma once

#include "core/rules.h"

namespace qorvun::per {

// Compatibility flags: what earlier versions of the library did, and their peers still expect.
enum Compatibility : uint64_t {
    kOctetTimesAndIndexes = 0x1,  // times as 11 to 22 octets; characters of small wide alphabets as indexes
    kNoZeroSecondsGeneralized = 0x2,
    kNoZeroSecondsUtc = 0x4,
    kEverySizeVisible = 0x8,  // also of strings whose characters have no known multiplier
    kEmptyOpenTypes = 0x10,   // an open type of no bits has no octet
    kAlphabetWithoutBase = 0x40,
    kStoredDecimalText = 0x400,
    kExclusionsVisible = 0x800,
    kPlainOutsideRoot = 0x1000,  // a string outside its extension root has no permitted alphabet
    kTimeTextsAsOctets = 0x2000,
    kTrailingZeroBits = 0x20000,  // named bits keep them
    kExactSizes = 0x100000,       // no room beyond a value's size, no size beyond a type's bound
    kFractionFromOne = 0x800000,  // of a duration
    kLenientUtf8 = 0x4000000,
};

// The half of STRICT_ENCODING_DECODING_RULES that asks for canonical forms.
constexpr uint32_t kCanonicalChecks = STRICT_ENCODING_DECODING_RULES & ~OLD_STRICT_ENCODING_DECODING_RULES;

inline bool is_aligned(const World& world) {
    return !is_unaligned(world.record->encodingRules);
}
inline bool is_canonical(const World& world) {
    return qorvun::is_canonical(world.record->encodingRules);
}
inline bool is_set(const World& world, Compatibility flag) {
    return world.record->compatibilityFlags & flag;
}
// For the flags that the canonical variants pass over.
inline bool is_set_in_basic(const World& world, Compatibility flag) {
    return is_set(world, flag) && !is_canonical(world);
}

}  // namespace qorvun::per
