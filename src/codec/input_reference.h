// Values that point into the input instead of holding a copy, where the application has asked for that.
#pragma once

#include "codec/value_slot.h"
#include "core/memory/release.h"

namespace qorvun {

// Whether the octets of a value in that PDU stay where they are. Notes that the input must stay then, too.
inline bool stays_in_input(World& world, const TypeRef& type, const TypeRecord* pdu) {
    if (!octets_in_input(world, type, {world.call.inputIsTemporary, pdu})) return false;
    world.call.inputReferenced = true;
    return true;
}

// The string or ANY in the slot has `units` bits, octets or characters at that place of the input.
inline void store_reference(World& world, const ValueSlot& slot, uint64_t units, const uint8_t* octets) {
    const ValueRef value = new_value(world, slot);
    zeq_set_uint(world, value.place, slot.type->fieldWidth, units);
    store(value.data(), octets);
}

}  // namespace qorvun
