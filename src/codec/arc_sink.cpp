/*
 * Stores arcs one by one in an array inside the value, in an array of its own, or in a linked
 * list. The constructor picks the form and leaves either next_ or nextLink_ set, and add() goes by
 * which one it is.
 */
#include "codec/arc_sink.h"

namespace qorvun {

ArcSink::ArcSink(World& world, const ValueSlot& slot, uint64_t count)
    : world_(world), type_(slot.type.record()) {
    const uint64_t octets = count * type_.fieldWidth;
    switch (slot.type.traits().storage) {
        case Storage::Inline: {
            const uint64_t room = room_to_allocate(world, type_, count, type_.fieldWidth);
            const ValueRef value = new_value(world, slot, type_.dataOffset + room);
            zeq_set_uint(world, value.place, sizeof(uint16_t), count);
            next_ = value.data();
            break;
        }
        case Storage::Pointer: {
            const ValueRef value = new_value(world, slot);
            zeq_set_uint(world, value.place, sizeof(uint16_t), count);
            next_ = static_cast<uint8_t*>(decoded_room(world, octets));
            store(value.data(), next_);
            break;
        }
        default:
            nextLink_ = new_value(world, slot, sizeof(void*)).place;
            break;
    }
}

// For arrays the room was measured by the constructor's count and isn't checked again, so no more
// than that many arcs may be added.
void ArcSink::add(uint64_t arc) {
    uint8_t* place = next_;
    if (nextLink_) {
        auto* node = static_cast<uint8_t*>(dallcOut(world_, type_.dataOffset + type_.fieldWidth));
        store(nextLink_, node);
        // A node begins with its link, so its own address is where the next node's address goes.
        nextLink_ = node;
        place = node + type_.dataOffset;
    } else {
        next_ += type_.fieldWidth;
    }
    zeq_set_uint(world_, place, type_.fieldWidth, arc, Row::ArcTooLong);
}

}  // namespace qorvun
