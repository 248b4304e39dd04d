// Where a decoded value goes: into its parent's record, or into memory of its own whose address is kept
// there.
#pragma once

#include "core/memory/memory.h"
#include "model/value.h"

namespace qorvun {

struct ValueSlot {
    TypeRef type;
    uint8_t* place = nullptr;
    bool ownMemory = false;  // `place` receives the address of the value

    // A component, an alternative or an element.
    static ValueSlot in_parent(const TypeRef& type, uint8_t* place) {
        return {type, place, behind_pointer(type.record())};
    }

    // The value of a whole message, whose address the application gets.
    static ValueSlot outermost(World& world, const TypeRef& type, void** value) {
        if (!behind_pointer(type.record())) return {type, reinterpret_cast<uint8_t*>(value), true};
        *value = dallcOut(world, sizeof(void*));
        return {type, static_cast<uint8_t*>(*value), true};
    }

    // The value as it lies there, once something has been stored.
    ValueRef value() const { return {type, ownMemory ? load<uint8_t*>(place) : place, !ownMemory}; }

    // The size_limit() of the value that is going to be stored.
    uint64_t limit(bool checking) const { return size_limit({type, place, !ownMemory}, checking); }
};

// The value's own place. Memory of its own is cleared and has `size` octets.
ValueRef new_memory_for(World& world, const ValueSlot& slot, uint64_t size);
inline ValueRef new_value(World& world, const ValueSlot& slot, uint64_t size) {
    return slot.ownMemory ? new_memory_for(world, slot, size) : ValueRef{slot.type, slot.place, true};
}

inline ValueRef new_value(World& world, const ValueSlot& slot) {
    return new_value(world, slot, slot.type->valueSize ? slot.type->valueSize : 1);
}

// Octets for `units` of `unit` octets (0: bits) that lie inline in memory of their own. An application may
// add to them up to the type's bound later on, unless it or the rule asks for no more than what was read.
uint64_t room_to_allocate(World& world, const TypeRecord& type, uint64_t units, uint64_t unit);

// Stores a count, length or selector; one that its field can't hold is reported.
[[gnu::cold]] void report_misfit(World& world, uint8_t* place, unsigned width, uint64_t value, Row row);

template <class Field, class Number>
inline bool store_if_fits(uint8_t* place, unsigned width, Number value) {
    if (width != sizeof(Field) || static_cast<Field>(value) != value) return false;
    store(place, static_cast<Field>(value));
    return true;
}

inline void zeq_set_uint(World& world, uint8_t* place, unsigned width, uint64_t value,
                         Row row = Row::SizeTooLong) {
    if (!store_if_fits<uint32_t>(place, width, value) && !store_if_fits<uint64_t>(place, width, value) &&
        !store_if_fits<uint16_t>(place, width, value) && !store_if_fits<uint8_t>(place, width, value))
        report_misfit(world, place, width, value, row);
}

inline void zeq_set_int(World& world, uint8_t* place, unsigned width, int64_t value, Row row) {
    if (!store_if_fits<int32_t>(place, width, value) && !store_if_fits<int64_t>(place, width, value) &&
        !store_if_fits<int16_t>(place, width, value) && !store_if_fits<int8_t>(place, width, value))
        report_misfit(world, place, width, static_cast<uint64_t>(value), row);
}

// An INTEGER or ENUMERATED, as its type has it: with a sign or without.
inline void store_number(World& world, const ValueSlot& slot, int64_t number) {
    uint8_t* const place = new_value(world, slot).place;
    const unsigned width = slot.type->fieldWidth;
    if (is_unsigned(slot.type.kind()))
        zeq_set_uint(world, place, width, static_cast<uint64_t>(number), Row::UnsignedIntegerTooLong);
    else
        zeq_set_int(world, place, width, number, Row::IntegerTooLong);
}

// One that a text has given as a sign and digits.
inline void store_integer(World& world, const ValueSlot& slot, uint64_t magnitude, bool isNegative) {
    const bool isUnsigned = is_unsigned(slot.type.kind());
    if (isUnsigned && isNegative) fail(world, Row::NegativeUnsignedInteger);
    if (!isUnsigned && magnitude > uint64_t{INT64_MAX} + isNegative)
        fail(world, Row::UnsignedIntegerTooLong, magnitude);
    store_number(world, slot, static_cast<int64_t>(isNegative ? -magnitude : magnitude));
}

}  // namespace qorvun
