#include "codec/value_slot.h"

namespace qorvun {

ValueRef new_memory_for(World& world, const ValueSlot& slot, uint64_t size) {
    auto* const memory = static_cast<uint8_t*>(dallcOut(world, size));
    store(slot.place, memory);
    return {slot.type, memory, false};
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
