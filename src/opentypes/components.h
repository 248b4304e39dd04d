// What decoders and encoders of every rule must see to when they are through with the components of a SET or
// SEQUENCE.
#pragma once

#include "core/frame.h"
#include "core/value_slot.h"
#include "model/value.h"

namespace qorvun {

// Puts DEFAULT values into absent components. Canonical PER refuses a component that was sent with its
// DEFAULT.
void zeq_setDEFAULT(World& world, const ValueRef& value);

// Whether a component holds its DEFAULT value.
bool equals_default(World& world, const Component& component);

// Reports each mandatory extension addition, or member of an addition group, that is missing although a later
// addition is there. `unknownAdditions`: additions beyond the known ones were met.
void check_additions(World& world, Frame& frame, const ValueRef& value, bool unknownAdditions = false);

// Reports each mandatory component of the root that is missing from index `first` on.
void check_root(World& world, Frame& frame, const ValueRef& value, unsigned first = 0);

// Extensions that this version doesn't know, kept as they came so that they can be relayed. Every rule family
// keeps encodings of its own, in the component that relay_holder() finds.
class RelayedExtensions {
public:
    // For decoding: collects complete encodings, and stores them in the holder at the end.
    RelayedExtensions(World& world, const ValueSlot& holder);
    uint8_t* add(uint64_t octets);  // room for one encoding
    void finish();
    // For encoding: the encodings in the order in which they came.
    static std::span<const DataBuffer> kept(World& world, const ValueRef& holder);

private:
    World& world_;
    ValueSlot holder_;
    WorkVec<DataBuffer> encodings_;
};

}  // namespace qorvun
