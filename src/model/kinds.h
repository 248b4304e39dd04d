// How each kind of type keeps its values: what the value is, and where its contents lie.
//
// Generated code numbers the stored forms of ASN.1 types; one ASN.1 type has up to a dozen of them. The table
// below is the only place that takes the numbers apart: everything else asks for a family or a storage form.
#pragma once

#include <array>
#include <cstdint>

#include "qorvun/table.h"

namespace qorvun {

enum class Kind : uint32_t {
    Integer = ZEQ_KIND_INTEGER,
    BitsInInteger = ZEQ_KIND_BITS_IN_INTEGER,
    BitsFixed = ZEQ_KIND_BITS_FIXED,
    BitsPointer = ZEQ_KIND_BITS_POINTER,
    BitsInline = ZEQ_KIND_BITS_INLINE,
    Null = ZEQ_KIND_NULL,
    Enumerated = ZEQ_KIND_ENUMERATED,
    Real = ZEQ_KIND_REAL,
    Boolean = ZEQ_KIND_BOOLEAN,
    AnyInline = ZEQ_KIND_ANY_INLINE,
    Any = ZEQ_KIND_ANY,
    Set = ZEQ_KIND_SET,
    Sequence = ZEQ_KIND_SEQUENCE,
    Choice = ZEQ_KIND_CHOICE,
    SetOfInline = ZEQ_KIND_SET_OF_INLINE,
    SetOfLinked = ZEQ_KIND_SET_OF_LINKED,
    SetOfPointer = ZEQ_KIND_SET_OF_POINTER,
    SequenceOfInline = ZEQ_KIND_SEQUENCE_OF_INLINE,
    SequenceOfLinked = ZEQ_KIND_SEQUENCE_OF_LINKED,
    SequenceOfPointer = ZEQ_KIND_SEQUENCE_OF_POINTER,
    OctetsPointer = ZEQ_KIND_OCTETS_POINTER,
    OctetsInline = ZEQ_KIND_OCTETS_INLINE,
    CharsPadded = ZEQ_KIND_CHARS_PADDED,
    CharsInline = ZEQ_KIND_CHARS_INLINE,
    CharsTerminated = ZEQ_KIND_CHARS_TERMINATED,
    CharsPointer = ZEQ_KIND_CHARS_POINTER,
    ArcsInline = ZEQ_KIND_ARCS_INLINE,
    ArcsLinked = ZEQ_KIND_ARCS_LINKED,
    ArcsPointer = ZEQ_KIND_ARCS_POINTER,
    UtcTime = ZEQ_KIND_UTC_TIME,
    GeneralizedTime = ZEQ_KIND_GENERALIZED_TIME,
    OctetsPointerLinked = ZEQ_KIND_OCTETS_POINTER_LINKED,
    CharsPointerLinked = ZEQ_KIND_CHARS_POINTER_LINKED,
    OctetsPointerDoublyLinked = ZEQ_KIND_OCTETS_POINTER_DOUBLY_LINKED,
    CharsPointerDoublyLinked = ZEQ_KIND_CHARS_POINTER_DOUBLY_LINKED,
    AnyLinked = ZEQ_KIND_ANY_LINKED,
    AnyDoublyLinked = ZEQ_KIND_ANY_DOUBLY_LINKED,
    SetOfDoublyLinked = ZEQ_KIND_SET_OF_DOUBLY_LINKED,
    SequenceOfDoublyLinked = ZEQ_KIND_SEQUENCE_OF_DOUBLY_LINKED,
    InfoObject = ZEQ_KIND_INFO_OBJECT,
    TypeField = ZEQ_KIND_TYPE_FIELD,
    OpenType = ZEQ_KIND_OPEN_TYPE,
    BmpString = ZEQ_KIND_BMP_STRING,
    UniversalString = ZEQ_KIND_UNIVERSAL_STRING,
    UnsignedInteger = ZEQ_KIND_UNSIGNED_INTEGER,
    EmbeddedPdv = ZEQ_KIND_EMBEDDED_PDV,
    CharacterString = ZEQ_KIND_CHARACTER_STRING,
    UnsignedEnumerated = ZEQ_KIND_UNSIGNED_ENUMERATED,
    RealText = ZEQ_KIND_REAL_TEXT,
    RealMixed = ZEQ_KIND_REAL_MIXED,
    HugeInteger = ZEQ_KIND_HUGE_INTEGER,
    OidEncoded = ZEQ_KIND_OID_ENCODED,
    OpenTypeFixed = ZEQ_KIND_OPEN_TYPE_FIXED,
    OpenTypeFixedExtra = ZEQ_KIND_OPEN_TYPE_FIXED_EXTRA,
    OctetsFixed = ZEQ_KIND_OCTETS_FIXED,
    RelativeOidEncoded = ZEQ_KIND_RELATIVE_OID_ENCODED,
    Contained = ZEQ_KIND_CONTAINED,
    SetOfListed = ZEQ_KIND_SET_OF_LISTED,
    SequenceOfListed = ZEQ_KIND_SEQUENCE_OF_LISTED,
    Time = ZEQ_KIND_TIME,
    Skipped = ZEQ_KIND_SKIPPED,
};

enum class Family : uint8_t {
    Unused,
    Integer,
    Enumerated,
    Boolean,
    Null,
    Real,
    BitString,
    OctetString,
    CharString,
    HugeInteger,
    Arcs,        // OBJECT IDENTIFIER held as numbers
    EncodedOid,  // OBJECT IDENTIFIER and RELATIVE-OID held as contents octets
    UsefulTime,
    IsoTime,
    Any,
    OpenType,
    Contained,
    Components,  // SET, SEQUENCE, EMBEDDED PDV, CHARACTER STRING
    Choice,
    SetOf,
    SequenceOf,
};

enum class Storage : uint8_t {
    Native,        // a number or record of the value size
    Fixed,         // contents from the start; their count is the type's bound
    Inline,        // count field, contents from the data offset
    Pointer,       // count field, the contents' address at the data offset
    Terminated,    // text that ends with NUL
    Linked,        // the first node's address; a node is the next one's address and an element or segment
    DoublyLinked,  // as Linked, with the previous node's address behind the next one's
    Listed,        // a header that begins with the first node's address; nodes as DoublyLinked
};

struct KindTraits {
    Family family = Family::Unused;
    Storage storage = Storage::Native;
    uint8_t unit = 0;              // octets of one character; 0: bits, or not a string
    Kind segment = Kind::Skipped;  // of segmented strings: the kind of one segment
    const char* name = "not in use";
};

inline constexpr unsigned kKindCount = 85;

inline constexpr std::array<KindTraits, kKindCount> kKinds = [] {
    std::array<KindTraits, kKindCount> t{};
    const auto set = [&t](Kind kind, KindTraits traits) { t[static_cast<unsigned>(kind)] = traits; };
    using F = Family;
    using S = Storage;
    constexpr Kind none = Kind::Skipped;

    set(Kind::Integer, {F::Integer, S::Native, 0, none, "INTEGER"});
    set(Kind::UnsignedInteger, {F::Integer, S::Native, 0, none, "INTEGER"});
    set(Kind::Enumerated, {F::Enumerated, S::Native, 0, none, "ENUMERATED"});
    set(Kind::UnsignedEnumerated, {F::Enumerated, S::Native, 0, none, "ENUMERATED"});
    set(Kind::HugeInteger, {F::HugeInteger, S::Pointer, 1, none, "INTEGER"});
    set(Kind::Null, {F::Null, S::Native, 0, none, "NULL"});
    set(Kind::Boolean, {F::Boolean, S::Native, 0, none, "BOOLEAN"});
    set(Kind::Real, {F::Real, S::Native, 0, none, "REAL"});
    set(Kind::RealText, {F::Real, S::Terminated, 1, none, "REAL"});
    set(Kind::RealMixed, {F::Real, S::Native, 0, none, "REAL"});

    set(Kind::BitsInInteger, {F::BitString, S::Native, 0, none, "BIT STRING"});
    set(Kind::BitsFixed, {F::BitString, S::Fixed, 0, none, "BIT STRING"});
    set(Kind::BitsPointer, {F::BitString, S::Pointer, 0, none, "BIT STRING"});
    set(Kind::BitsInline, {F::BitString, S::Inline, 0, none, "BIT STRING"});
    set(Kind::OctetsPointer, {F::OctetString, S::Pointer, 1, none, "OCTET STRING"});
    set(Kind::OctetsInline, {F::OctetString, S::Inline, 1, none, "OCTET STRING"});
    set(Kind::OctetsFixed, {F::OctetString, S::Fixed, 1, none, "OCTET STRING"});
    set(Kind::CharsPadded, {F::CharString, S::Fixed, 1, none, "Character String"});
    set(Kind::CharsInline, {F::CharString, S::Inline, 1, none, "Character String"});
    set(Kind::CharsTerminated, {F::CharString, S::Terminated, 1, none, "Character String"});
    set(Kind::CharsPointer, {F::CharString, S::Pointer, 1, none, "Character String"});
    set(Kind::BmpString, {F::CharString, S::Pointer, 2, none, "BMPString"});
    set(Kind::UniversalString, {F::CharString, S::Pointer, 4, none, "UniversalString"});

    constexpr Kind segments[] = {Kind::OctetsPointer, Kind::OctetsInline, Kind::BitsPointer,
                                 Kind::BitsInline,    Kind::CharsInline,  Kind::CharsTerminated,
                                 Kind::CharsPointer};
    for (unsigned i = 0; i < 7; ++i) {
        KindTraits traits = t[static_cast<unsigned>(segments[i])];
        traits.segment = segments[i];
        traits.storage = S::Linked;
        t[static_cast<unsigned>(Kind::OctetsPointerLinked) + i] = traits;
        traits.storage = S::DoublyLinked;
        t[static_cast<unsigned>(Kind::OctetsPointerDoublyLinked) + i] = traits;
    }

    set(Kind::ArcsInline, {F::Arcs, S::Inline, 0, none, "OBJECT IDENTIFIER"});
    set(Kind::ArcsLinked, {F::Arcs, S::Linked, 0, none, "OBJECT IDENTIFIER"});
    set(Kind::ArcsPointer, {F::Arcs, S::Pointer, 0, none, "OBJECT IDENTIFIER"});
    set(Kind::OidEncoded,
        {F::EncodedOid, S::Inline, 1, none, "OBJECT IDENTIFIER"});  // or Pointer, by the bound
    set(Kind::RelativeOidEncoded, {F::EncodedOid, S::Inline, 1, none, "RELATIVE-OID"});
    set(Kind::UtcTime, {F::UsefulTime, S::Native, 0, none, "UTCTime"});
    set(Kind::GeneralizedTime, {F::UsefulTime, S::Native, 0, none, "GeneralizedTime"});
    set(Kind::Time, {F::IsoTime, S::Terminated, 1, none, "TIME"});

    set(Kind::AnyInline, {F::Any, S::Inline, 1, none, "ANY"});
    set(Kind::Any, {F::Any, S::Pointer, 1, none, "ANY"});
    set(Kind::AnyLinked, {F::Any, S::Linked, 1, Kind::Any, "ANY"});
    set(Kind::AnyDoublyLinked, {F::Any, S::DoublyLinked, 1, Kind::Any, "ANY"});
    set(Kind::OpenType, {F::OpenType, S::Native, 0, none, "OpenType"});
    set(Kind::OpenTypeFixed, {F::OpenType, S::Native, 0, none, "OpenType"});
    set(Kind::OpenTypeFixedExtra, {F::OpenType, S::Native, 0, none, "OpenType"});
    set(Kind::Contained, {F::Contained, S::Native, 0, none, "Contents Constraint"});

    set(Kind::Set, {F::Components, S::Native, 0, none, "SET"});
    set(Kind::Sequence, {F::Components, S::Native, 0, none, "SEQUENCE"});
    set(Kind::EmbeddedPdv, {F::Components, S::Native, 0, none, "EMBEDDED PDV"});
    set(Kind::CharacterString, {F::Components, S::Native, 0, none, "CHARACTER STRING"});
    set(Kind::Choice, {F::Choice, S::Native, 0, none, "CHOICE"});
    set(Kind::SetOfInline, {F::SetOf, S::Inline, 0, none, "SET OF"});
    set(Kind::SetOfLinked, {F::SetOf, S::Linked, 0, none, "SET OF"});
    set(Kind::SetOfPointer, {F::SetOf, S::Pointer, 0, none, "SET OF"});
    set(Kind::SetOfDoublyLinked, {F::SetOf, S::DoublyLinked, 0, none, "SET OF"});
    set(Kind::SetOfListed, {F::SetOf, S::Listed, 0, none, "SET OF"});
    set(Kind::SequenceOfInline, {F::SequenceOf, S::Inline, 0, none, "SEQUENCE OF"});
    set(Kind::SequenceOfLinked, {F::SequenceOf, S::Linked, 0, none, "SEQUENCE OF"});
    set(Kind::SequenceOfPointer, {F::SequenceOf, S::Pointer, 0, none, "SEQUENCE OF"});
    set(Kind::SequenceOfDoublyLinked, {F::SequenceOf, S::DoublyLinked, 0, none, "SEQUENCE OF"});
    set(Kind::SequenceOfListed, {F::SequenceOf, S::Listed, 0, none, "SEQUENCE OF"});
    set(Kind::Skipped, {F::Unused, S::Native, 0, none, "*SKIPPED*"});
    return t;
}();

// INTEGER and ENUMERATED whose numbers have no sign.
constexpr bool is_unsigned(Kind kind) {
    return kind == Kind::UnsignedInteger || kind == Kind::UnsignedEnumerated;
}

constexpr bool is_fixed_open_type(Kind kind) {
    return kind == Kind::OpenTypeFixed || kind == Kind::OpenTypeFixedExtra;
}

constexpr const KindTraits& traits_of(Kind kind) {
    const auto i = static_cast<unsigned>(kind);
    return kKinds[i < kKindCount ? i : kKindCount - 1];
}

}  // namespace qorvun
