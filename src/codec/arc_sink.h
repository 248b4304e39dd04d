// Decoded arcs into the stored form of an OBJECT IDENTIFIER that is held as numbers.
#pragma once

#include "codec/value_slot.h"

namespace qorvun {

// The number of arcs is known from the start, so each lies at its final place at once. More than size_limit()
// allows are the caller's to refuse, before.
class ArcSink {
public:
    ArcSink(World& world, const ValueSlot& slot, uint64_t count);

    void add(uint64_t arc);

private:
    World& world_;
    const TypeRecord& type_;
    uint8_t* next_ = nullptr;      // of an array
    uint8_t* nextLink_ = nullptr;  // of a linked list
};

}  // namespace qorvun
