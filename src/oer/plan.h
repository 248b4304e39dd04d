// What a walker must know of a type to code its usual values without a second look. It is worked out when the
// first value of the type comes, and the world keeps it.
//
// Whatever is unusual or may be wrong, and everything in a traced call, goes to the linked handler instead.
#pragma once

#include "core/plans.h"
#include "oer/layout.h"

namespace qorvun::oer {

enum class Form : uint8_t {
    Unknown,  // not worked out yet
    Other,    // each value goes to the handler
    Components,
    Choice,
    Elements,
    Null,  // the first of the leaves, which have no parts
    Boolean,
    Enumerated,
    Signed,
    Unsigned,
    OctetsFixed,  // the first of the strings
    OctetsInPlace,
    Octets,      // a count and an address
    Terminated,  // a text that ends with NUL
};

// How a value is stored and sent; of a leaf, all there is to know.
struct Shape {
    Form form = Form::Unknown;
    bool behindPointer = false;
    bool checksUtf8 = false;
    bool hasLength = false;
    uint8_t least = 0, most = 0;  // octets that are usual
    uint8_t fieldWidth = 0;       // of the number, or of the count
    uint16_t dataOffset = 0;

    bool is_leaf() const { return form >= Form::Null; }
};

struct Leaf : Shape {
    uint64_t offset = 0;  // in the record whose head it belongs to
};

// A component, an alternative or an element, as a decoder meets it. Its shape isn't known before its first
// value. Plans compete for the processor's cache, so this is small.
struct Part : Shape {
    uint16_t type = 0;
    uint16_t index = 0;         // among the fields of its parent
    bool isReferenced = false;  // by a component relation

    // Of a component that can be absent: the bit of the preamble that tells (no mask: it is there), and the
    // one by which the value tells it (no mask: it doesn't need any).
    bool canBeAbsent : 1 = false;
    bool hasDefault : 1 = false;
    uint8_t preambleMask = 0, presenceMask = 0;
    uint16_t preambleOctet = 0, presenceOctet = 0;

    // Of an alternative.
    bool isWrapped = false;  // in a length, as additions are
    uint8_t tag = kLongTag;

    uint64_t offset = 0;
};
static_assert(sizeof(Part) == 32);

// A component that extends the type, or a group of them.
struct Addition {
    std::span<Part> parts = {};
    const FieldRecord* mandatory = nullptr;  // keeps it from being left out while a later one is sent
    uint16_t preambleOctets = 0;             // of a group
};

struct Plan : Shape {
    // SET and SEQUENCE
    uint16_t preambleOctets = 0;
    bool isExtensible = false;
    bool hasDefaults = false;  // among its additions
    bool isFlat = false;       // it has a head, and nothing else
    uint8_t headFields = 0;

    const TypeRecord* type = nullptr;
    const FieldRecord* fields = nullptr;
    std::span<Part> parts = {};  // for a decoder: the components of the root, or see below

    // The head of a record are its first components, as long as they are mandatory, and are leaves or flat
    // records in place. Its encoding is that of its leaves, one behind the other.
    std::span<const Leaf> head = {};
    unsigned headLevels = 0;  // of nesting, the record's own included

    bool takesNoInput = false;  // all its encodings are empty
    bool hasAdditions = false;
    std::span<const FieldRecord> sentFields = {};
    std::span<const Addition> additions = {};  // for a decoder

    unsigned index_of(const FieldRecord& field) const { return static_cast<unsigned>(&field - fields); }

    // The parts of a CHOICE are its usual alternatives, by the numbers of their tags, which fit an octet.
    Part* usual_alternative(uint8_t tag) const {
        const size_t number = tag & kLongTag;
        return number < parts.size() && parts[number].tag == tag ? &parts[number] : nullptr;
    }
};

enum class Direction : bool { Decoding, Encoding };

// The plans of the running call, by type index.
inline Plan* plans_for(World& world, Direction direction) {
    const bool checking = !(world.mode.callFlags & NOCONSTRAIN);
    return plans_of<Plan>(world, static_cast<unsigned>(direction) | checking << 1 | world.mode.tracing << 2);
}

void work_out(Plan* plans, World& world, unsigned type, Direction direction);

// For one that is not among the usual.
Part alternative_of(const TypeRef& choice, const FieldRecord& field);

inline const Plan& plan_in(Plan* plans, World& world, unsigned type, Direction direction) {
    if (plans[type].form == Form::Unknown) work_out(plans, world, type, direction);
    return plans[type];
}

}  // namespace qorvun::oer
