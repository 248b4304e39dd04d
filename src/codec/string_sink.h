// Decoded contents into the stored form of a string.
#pragma once

#include "codec/value_slot.h"

namespace qorvun {

// The forms that most messages consist of: text that ends with NUL, behind a pointer... What comes back is
// never NULL, but for a short way that finds no memory (decoded_room_quietly). Nothing is stored then.
template <auto kTakeRoom = decoded_room>
inline uint8_t* new_text(World& world, uint8_t* place, uint64_t octets) {
    auto* const text = static_cast<uint8_t*>(kTakeRoom(world, octets + 1));
    if (!text) return nullptr;
    store(place, text);
    text[octets] = 0;
    return text;
}
// ... and octets, characters or bits behind their count and a pointer.
template <auto kTakeRoom = decoded_room>
inline uint8_t* new_counted(World& world, const TypeRecord& type, uint8_t* place, uint64_t count,
                            uint64_t octets) {
    uint8_t* contents = nullptr;
    if (octets) {
        contents = static_cast<uint8_t*>(kTakeRoom(world, octets));
        if (!contents) return nullptr;
    }
    zeq_set_uint(world, place, type.fieldWidth, count);
    store(place + type.dataOffset, contents);
    return octets ? contents : place;  // where no octet goes
}

// The room for the octets of a string that is held in one piece; length field, padding, terminator and memory
// are taken care of. What exceeds size_limit() is the caller's to refuse or to cut, before.
uint8_t* new_string_in_any_form(World& world, const ValueSlot& slot, uint64_t units);
inline uint8_t* new_string(World& world, const ValueSlot& slot, uint64_t units) {
    const TypeRecord& type = slot.type.record();
    const KindTraits& traits = slot.type.traits();
    if (slot.ownMemory) {
        if (traits.storage == Storage::Terminated) return new_text(world, slot.place, units);
    } else if (traits.storage == Storage::Pointer) {
        return new_counted(world, type, slot.place, units, octet_count_of(units, traits.unit));
    } else if (traits.storage == Storage::Inline && traits.family != Family::EncodedOid) {
        zeq_set_uint(world, slot.place, type.fieldWidth, units);
        return slot.place + type.dataOffset;
    }
    return new_string_in_any_form(world, slot, units);
}

// The same for strings of any form. add() says how many bits, octets or characters come, and returns where
// their octets go. Strings in one piece get one add(), with the whole length; segmented ones get one for each
// segment. Wide characters are stored natively. finish() comes after the octets are there.
class StringSink {
public:
    StringSink(World& world, const ValueSlot& slot) : world_(world), slot_(slot) {
        if (linked(slot.type.record())) begin_list();
    }

    uint8_t* add(uint64_t units) { return nextLink_ ? add_segment(units) : new_string(world_, slot_, units); }
    void finish() {
        if (slot_.type.kind() == Kind::BitsInInteger) to_native_integer();
    }

private:
    void begin_list();
    uint8_t* add_segment(uint64_t units);
    void to_native_integer();

    World& world_;
    ValueSlot slot_;
    uint8_t* nextLink_ = nullptr;  // where the address of the next segment goes
    uint8_t* previous_ = nullptr;
};

}  // namespace qorvun
