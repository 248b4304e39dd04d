#include "codec/value_slot.h"

namespace qorvun {

ValueRef new_memory_for(World& world, const ValueSlot& slot, uint64_t size) {
    auto* const memory = static_cast<uint8_t*>(dallcOut(world, size));
    store(slot.place, memory);
    return {slot.type, memory, false};
}

uint64_t room_to_allocate(World& world, const TypeRecord& type, uint64_t units, uint64_t unit) {
    constexpr uint64_t kExactAllocation = 0x100000;  // compatibility flag
    const bool isExact = world.record->compatibilityFlags & kExactAllocation;
    if (bounded(type) && type.bound != kNone && !isExact) units = std::max(units, type.bound);
    if (unit == 0) return units / 8 + (units % 8 != 0);
    if (units > INT64_MAX / unit) fail(world, Row::BlockTooLarge, units);
    return units * unit;
}

void set_uint_of_any_width(World& world, uint8_t* place, unsigned width, uint64_t value, Row row) {
    if (!is_field_width(width)) return report(world, Row::UnknownSize, width);
    if (!fits_unsigned(value, width)) report(world, row, value);
    put_uint(place, width, value);
}

void set_int_of_any_width(World& world, uint8_t* place, unsigned width, int64_t value, Row row) {
    if (!is_field_width(width)) return report(world, Row::UnknownSize, width);
    if (!fits_signed(value, width)) report(world, row, value);
    put_uint(place, width, static_cast<uint64_t>(value));
}

}  // namespace qorvun
