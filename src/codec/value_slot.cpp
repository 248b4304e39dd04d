/*
 * Gets memory for decoded values and keeps its address in the parent, works out how much is
 * needed, and deals with numbers that don't fit their field.
 */
#include "codec/value_slot.h"

namespace qorvun {

ValueRef new_memory_for(World& world, const ValueSlot& slot, uint64_t size) {
    auto* const memory = static_cast<uint8_t*>(dallcOut(world, size));
    store(slot.place, memory);
    return {slot.type, memory, false};
}

uint64_t room_to_allocate(World& world, const TypeRecord& type, uint64_t units, uint64_t unit) {
    const bool isExact = world.mode.exactSizes || is_set(world, kExactSizes);
    // 3 units of 2 octets with a bound of 10 get 20 octets, or 6 when sizes are exact.
    if (bounded(type) && type.bound != kNone && !isExact) units = std::max(units, type.bound);
    // Divides, since the product itself could overflow.
    if (unit && units > INT64_MAX / unit) fail(world, Row::BlockTooLarge, units);
    return unit ? units * unit : octet_count_of(units, 0);
}

void report_misfit(World& world, uint8_t* place, unsigned width, uint64_t value, Row row) {
    if (!is_field_width(width)) return report(world, Row::UnknownSize, width);
    report(world, row, value);
    put_uint(place, width, value);
}

}  // namespace qorvun
