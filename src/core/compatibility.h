// Compatibility flags: what earlier versions of the library did, and their peers or callers still expect.
#pragma once

#include <cstdint>

namespace qorvun {

enum Compatibility : uint64_t {
    kOctetTimesAndIndexes =
        0x1,  // PER: times as 11 to 22 octets; characters of small wide alphabets as indexes
    kNoZeroSecondsGeneralized = 0x2,  // DER, PER: seconds that are 0 are left out
    kNoZeroSecondsUtc = 0x4,
    kEverySizeVisible = 0x8,       // PER: also of strings whose characters have no known multiplier
    kEmptyOpenTypes = 0x10,        // PER: an open type of no bits has no octet
    kLocalTime = 0x20,             // BER: a UTCTime without a zone is read
    kAlphabetWithoutBase = 0x40,   // PER
    kRealInWords = 0x100,          // printed REALs
    kStoredDecimalText = 0x400,    // a decimal REAL is sent as it is stored
    kExclusionsVisible = 0x800,    // PER
    kPlainOutsideRoot = 0x1000,    // PER: a string outside its extension root has no permitted alphabet
    kTimeTextsAsOctets = 0x2000,   // PER
    kExtensionsAnywhere = 0x4000,  // BER: also behind the second part of a root
    kUncanonicalTimes = 0x8000,    // the canonical rules accept some
    kTrailingZeroBits = 0x20000,   // PER: named bits keep them
    kExactObjectSets = 0x80000,    // the checker takes no unknown value of an extensible set
    kExactSizes = 0x100000,        // no room beyond a value's size; PER: no size beyond a type's bound
    kTypeAttributeWithoutElement = 0x200000,  // E-XER: of a union that is an attribute or untagged
    kFractionFromOne = 0x800000,              // PER: of a duration
    kTagDecides = 0x1000000,                  // BER: on the PDU, whatever its number says
    kRewritesTimes = 0x2000000,               // XER: times that are held as text
    kLenientUtf8 = 0x4000000,
};

}  // namespace qorvun
