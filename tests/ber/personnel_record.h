// The record of X.690 Annex A: its type, a value and the encoding that the standard gives.
#pragma once

#include "support/types.h"

namespace qorvun::test {

// Builds the record's type from smaller constants and pairs it with one value in text notation and
// the octets of that value. The three describe the same record, so a change to one of them has to
// be matched in the others.
inline const Type kName =
    sequence("Name", {{"givenName", visible()}, {"initial", visible()}, {"familyName", visible()}})
        .implicit(1, TagClass::Application);
// The implicit tag replaces that of the string, and the tagged calls below add a wrapper around
// it: dateOfBirth starts with A0 0A 43 08.
inline const Type kDate = visible().implicit(3, TagClass::Application);
inline const Type kNumber = integer().implicit(2, TagClass::Application);
inline const Type kChild = set("ChildInformation", {{"name", kName}, {"dateOfBirth", kDate.tagged(0)}});
inline const Type kRecord =
    set("PersonnelRecord", {{"name", kName},
                            {"title", visible().tagged(0)},
                            {"number", kNumber},
                            {"dateOfHire", kDate.tagged(1)},
                            {"nameOfSpouse", kName.tagged(2)},
                            {"children", sequence_of(kChild).implicit(3), default_("{}")}})
        .implicit(0, TagClass::Application);
// The number stands before the title, unlike in kRecord, because the decoder's output is compared
// with this very text.
inline constexpr char kRecordValue[] =
    "{name {givenName \"John\", initial \"P\", familyName \"Smith\"}, number 51, title \"Director\", "
    "dateOfHire \"19710917\", nameOfSpouse {givenName \"Mary\", initial \"T\", familyName \"Smith\"}, "
    "children {{name {givenName \"Ralph\", initial \"T\", familyName \"Smith\"}, dateOfBirth \"19571111\"}, "
    "{name {givenName \"Susan\", initial \"B\", familyName \"Jones\"}, dateOfBirth \"19590717\"}}}";
// Here the title (A0) precedes the number (42). AnnexA finds this stretch by its exact text,
// blanks included, to swap the two.
inline constexpr char kRecordOctets[] =
    "60 81 85 61 10 1A 04 4A 6F 68 6E 1A 01 50 1A 05 53 6D 69 74 68 A0 0A 1A 08 44 69 72 65 63 74 6F 72 42 "
    "01 33 A1 0A 43 08 31 39 37 31 30 39 31 37 A2 12 61 10 1A 04 4D 61 72 79 1A 01 54 1A 05 53 6D 69 74 68 "
    "A3 42 31 1F 61 11 1A 05 52 61 6C 70 68 1A 01 54 1A 05 53 6D 69 74 68 A0 0A 43 08 31 39 35 37 31 31 31 "
    "31 31 1F 61 11 1A 05 53 75 73 61 6E 1A 01 42 1A 05 4A 6F 6E 65 73 A0 0A 43 08 31 39 35 39 30 37 31 37";

}  // namespace qorvun::test
