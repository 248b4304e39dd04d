// How the values of a type travel, worked out when the first one comes. Encoder and decoder read the same
// plan, so they cannot disagree. The world keeps one set of plans for each variant, and for each choice of
// the compatibility flags that shape an encoding.
#pragma once

#include <span>

#include "model/enumerators.h"
#include "per/alphabet.h"
#include "per/extension_root.h"
#include "per/fields.h"

namespace qorvun::per {

enum class Form : uint8_t {
    Unknown,  // not worked out yet, or a kind that PER has no encoding for
    Boolean,
    Null,
    Integer,
    Enumerated,
    Huge,
    Real,
    Bits,
    Octets,
    Characters,
    WideCharacters,
    WideUtf8,  // a UTF8String that is held as wide characters
    EncodedOid,
    Arcs,
    UsefulTime,
    IsoTime,
    Any,
    OpenType,
    Contained,
    Components,
    Choice,
    Elements,

    // The way of a SmallField that no parent codes in passing: it lies behind a pointer, or alone.
    Small,

    // The ways of strings that are usually short.
    ShortBits,
    ShortOctets,   // also characters without an alphabet
    ShortText,     // one run of characters in octets of the encoding...
    ShortSeptets,  // ... or in 7 bits
    ShortListed,   // any other alphabet
};

constexpr uint64_t kMostFlags = 800;  // of a preamble or a map of additions

struct Plan;

// An extension bit, padding and a number, taken as one field. In the root all but the number is zeros, so one
// comparison tells that the field is the usual one.
struct ShortField {
    uint8_t bits;  // without padding
    uint8_t alignMask;

    static ShortField of(bool hasExtensionBit, const Range& range) {
        return {static_cast<uint8_t>(hasExtensionBit + range.bits), range.alignMask};
    }
    // A number that begins with an octet ends with one.
    unsigned size_at(Bit at) const { return bits + (-(at + bits) & alignMask); }
};

// A BOOLEAN, INTEGER or ENUMERATED that travels as such a field. A parent that it lies in codes it in
// passing, and leaves any other value or bits to its plan.
struct SmallField : ShortField {
    uint8_t width;  // of the stored number; 0: the value is no such field
    uint32_t span;
    int64_t lower;

    // The range fits the width, so the difference in that width serves numbers with and without a sign.
    uint64_t offset_of(const uint8_t* place) const {
        const auto least = static_cast<uint64_t>(lower);
        if (width == 4) return static_cast<uint32_t>(load<uint32_t>(place) - least);
        if (width == 1) return static_cast<uint8_t>(*place - least);
        return width == 2 ? static_cast<uint16_t>(load<uint16_t>(place) - least)
                          : load<uint64_t>(place) - least;
    }
};

// A component, an alternative or the elements of a list.
struct Part {
    const Plan* plan;
    const FieldRecord* field;  // none for elements without a name
    SmallField small;
    uint64_t offset;
    uint16_t number;         // from 1
    uint16_t presenceOctet;  // of the parent's value
    uint8_t presenceMask;    // 0: no bit tells
    bool inPreamble;
    bool behindPointer;
    bool needsLook;  // it has a DEFAULT, or is removed: to be there is not to be sent
    bool isReferenced;
};

// The components of the root, of an addition group, or one addition.
struct Run {
    const Part* first;
    const Part* last;
    const Part* firstMandatory;  // of an addition; none: it may be missing before a later one
    uint32_t preambleBits;
    bool isGroup;

    const Part* begin() const { return first; }
    const Part* end() const { return last; }
    uint64_t size() const { return static_cast<uint64_t>(last - first); }
};

// SET, SEQUENCE and CHOICE. The additions of a CHOICE are the parts behind its root.
struct Structure {
    Run root;
    const Run* additions;
    const FieldRecord* holder;  // of unknown extensions
    uint32_t additionCount;
    bool hasDefaults;
    bool hasDefaultAdditions;
    bool hasFixedIdentification;  // the first component of EMBEDDED PDV or CHARACTER STRING doesn't travel
};

// The sizes of a string that travel as such a field and need no check. All others take the long way.
struct ShortSize : ShortField {
    uint8_t contentsMask;  // 7: contents begin with an octet
    uint32_t lower;        // the size that the number 0 stands for
    uint32_t least;
    uint32_t count;

    bool holds(uint64_t size) const { return size - least < count; }
    // Only UNALIGNED has characters of 7 bits.
    template <Form kWay>
    static constexpr bool kMayAlign = kWay != Form::ShortSeptets;
};

// Strings and lists.
struct Sizes {
    ShortSize brief;
    uint64_t usualLeast, usualMost;  // sizes in between are in the root, and pass every check
    uint64_t capacity;               // the type's bound; kNone: it has none
    Storage storage;
    bool isConstrained;   // a size of the root is an offset in the range, and has no fragments
    bool alignsContents;  // behind such a size
    bool encodesBeyond;   // an extension may exceed the capacity
    bool decodesBeyond;
    bool exceedsUnchecked;  // so may any size that is decoded into memory of its own without constraints
    bool hasNamedBits;
    bool plainOutsideRoot;  // the characters of an extension take all their bits
    bool hasRules;          // the string needs a look as a whole
    union {
        const Alphabet* alphabet;  // none: characters are plain octets
        const Part* element;
        const SizeRange* ranges;  // of named bits; the last one is empty
    };

    bool is_usual(uint64_t size) const { return size >= usualLeast && size <= usualMost; }
    const Alphabet* alphabet_for(bool isExtension) const {
        return isExtension && plainOutsideRoot ? nullptr : alphabet;
    }
};

enum class Bounds : uint8_t { None, Lower, Both };

struct Plan {
    Form form;
    Form way;           // of its usual values; Unknown: each needs care
    bool hasOwnMemory;  // a value doesn't lie in its parent
    bool hasExtensionBit;
    Bounds bounds;
    bool rootIsRange;   // all between the bounds is in the root
    uint32_t hugeBits;  // of the offset of a HUGE INTEGER; above 16, `range` is that of its count of octets
    const TypeRecord* type;
    const Plan* alone;  // for a value without a parent, once there was one
    uint64_t lower;     // of values or sizes, in the type's signedness
    Range range;        // of those, or of the indexes of the root; its span reaches as far as any number
    union {
        Sizes sizes;
        Structure structure;
        SmallField small;
    };
};

// Of a component or an alternative that this version of its type has no more.
inline constexpr Plan kRemoved{};

template <Form kWay>
unsigned unit_bits(const Plan& plan) {
    if constexpr (kWay == Form::ShortListed) return plan.sizes.alphabet->bits;
    return kWay == Form::ShortBits ? 1 : kWay == Form::ShortSeptets ? 7 : 8;
}

// So many characters are coded at once.
template <Form kWay>
constexpr uint64_t kInWord = kWay == Form::ShortListed ? kWordBits / 8 : 8;

// For characters that begin at this position.
inline Form way_of(const Alphabet& alphabet, Bit at) {
    if (!alphabet.inWords || (alphabet.bits == 8 && at % 8)) return Form::ShortListed;
    return alphabet.bits == 8 ? Form::ShortText : Form::ShortSeptets;
}

// The plans for the running call.
class Plans {
public:
    explicit Plans(World& world);

    // It may be Unknown.
    const Plan& of(const TypeRef& type) const { return plans_[type.index()]; }
    const Plan& known(const TypeRef& type) const {
        if (of(type).form == Form::Unknown) complete(of(type));
        return of(type);
    }
    // Of a PDU, and of what an open type holds.
    const Plan& alone(const TypeRef& type) const {
        return of(type).alone ? *of(type).alone : make_alone(type);
    }
    // Works out one that is Unknown, or ends the call.
    void complete(const Plan& plan) const;

    const TypeRecord& type_of(const Plan& plan) const {
        return plan.type ? *plan.type : world_.schema.table->types[&plan - plans_];
    }
    bool are_traced() const { return traced_; }

private:
    const Plan& make_alone(const TypeRef& type) const;

    World& world_;
    Plan* plans_;
    bool traced_;
};

}  // namespace qorvun::per
