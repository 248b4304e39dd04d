// What a walker must know of a type to code its usual values without a second look. It is worked out when the
// first value of the type comes, and the world keeps it.
//
// Whatever is unusual or may be wrong, and everything in a traced call, goes to the linked handler instead.
#pragma once

#include "core/plans.h"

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

struct Plan : Shape {
    const TypeRecord* type = nullptr;
    bool takesNoInput = false;  // all its encodings are empty

    // SET and SEQUENCE
    uint16_t preambleOctets = 0;
    bool isExtensible = false;
    bool hasAdditions = false;
    bool hasDefaults = false;
    const FieldRecord* fields = nullptr;
    std::span<const FieldRecord> sentFields = {};

    // The head of a record are its first components, as long as they are mandatory, and are leaves or flat
    // records in place. Its encoding is that of its leaves, one behind the other.
    std::span<const Leaf> head = {};
    unsigned headFields = 0;
    unsigned headLevels = 0;  // of nesting, the record's own included
    bool isFlat = false;      // it has a head, and nothing else

    unsigned index_of(const FieldRecord& field) const { return static_cast<unsigned>(&field - fields); }
};

enum class Direction : bool { Decoding, Encoding };

// The plans of the running call, by type index.
inline Plan* plans_for(World& world, Direction direction) {
    const bool checking = !(world.mode.callFlags & NOCONSTRAIN);
    return plans_of<Plan>(world, static_cast<unsigned>(direction) | checking << 1 | world.mode.tracing << 2);
}

void work_out(Plan* plans, World& world, unsigned type, Direction direction);

inline const Plan& plan_in(Plan* plans, World& world, unsigned type, Direction direction) {
    if (plans[type].form == Form::Unknown) work_out(plans, world, type, direction);
    return plans[type];
}

}  // namespace qorvun::oer
