/*
 * Gives decoded string contents a place in the storage form of their type and returns where the
 * octets go; the caller copies them in afterwards. Strings in one piece have their length field,
 * padding or terminator settled before that. A segmented string is a linked list: begin_list()
 * stores an empty head, and each add_segment() puts its node where nextLink_ points, then moves
 * nextLink_ on to that node. to_native_integer() has to come last, as it rearranges octets that
 * are already stored.
 */
#include "codec/string_sink.h"

namespace qorvun {

uint8_t* new_string_in_any_form(World& world, const ValueSlot& slot, uint64_t units) {
    const TypeRecord& type = slot.type.record();
    const KindTraits& traits = slot.type.traits();
    const uint64_t octets = octet_count_of(units, traits.unit);
    switch (traits.storage) {
        case Storage::Native:
        case Storage::Fixed: {
            uint8_t* place = new_value(world, slot).place;
            const uint64_t size =
                traits.storage == Storage::Native ? type.valueSize : octet_count_of(type.bound, traits.unit);
            // A shorter value leaves part of the fixed place over: with room for 10 octets and 4
            // to come, octets 4 to 9 become blanks for characters and zeros for other families.
            if (size > octets)
                memset(place + octets, traits.family == Family::CharString ? ' ' : 0, size - octets);
            return place;
        }
        case Storage::Terminated: {
            uint8_t* text = new_value(world, slot, octets + 1).place;
            text[octets] = 0;
            return text;
        }
        case Storage::Inline:
            // An encoded OID that isn't held in place falls through to the form with a count and a
            // pointer.
            if (traits.family != Family::EncodedOid || oid_in_place(type)) {
                const bool isExact = !slot.ownMemory || traits.family == Family::EncodedOid;
                const uint64_t room = isExact ? octets : room_to_allocate(world, type, units, traits.unit);
                const ValueRef value = new_value(world, slot, type.dataOffset + room);
                // The count is in units, not octets: 12 bits are noted as 12, though they take 2
                // octets.
                zeq_set_uint(world, value.place, type.fieldWidth, units);
                return value.data();
            }
            [[fallthrough]];
        default:
            return new_counted(world, type, new_value(world, slot).place, units, octets);
    }
}

void StringSink::begin_list() {
    nextLink_ = new_value(world_, slot_, sizeof(void*)).place;
    store<uint8_t*>(nextLink_, nullptr);
}

uint8_t* StringSink::add_segment(uint64_t units) {
    const TypeRef& type = slot_.type;
    const uint64_t octets = octet_count_of(units, type.traits().unit);
    const Storage storage = traits_of(type.traits().segment).storage;
    const unsigned links = link_size(type);
    const uint64_t inNode = storage == Storage::Inline       ? octets
                            : storage == Storage::Terminated ? octets + 1
                                                             : 8;
    auto* node = static_cast<uint8_t*>(dallcOut(world_, type->dataOffset + inNode));
    store(nextLink_, node);
    // Where the type has two links, the second leads back to the node before, and is null in the
    // first.
    if (links > type->valueSize) store(node + links / 2, previous_);
    nextLink_ = previous_ = node;

    uint8_t* data = node + type->dataOffset;
    if (storage == Storage::Terminated) return data;
    zeq_set_uint(world_, node + links, type->fieldWidth, units);
    if (storage == Storage::Inline) return data;
    // An empty segment takes no memory for contents: its pointer is null, and so is what the
    // caller gets.
    auto* contents = octets ? static_cast<uint8_t*>(decoded_room(world_, octets)) : nullptr;
    store(data, contents);
    return contents;
}

void StringSink::to_native_integer() {
    const unsigned width = static_cast<unsigned>(slot_.type->valueSize);
    uint8_t* place = slot_.value().place;
    // The contents arrive with the most significant octet first. For a width of 2, the octets 12
    // 34 are read as 0x3412, swapped to 0x1234000000000000 and shifted right by 48, which leaves
    // 0x1234.
    put_uint(place, width, __builtin_bswap64(zeq_get_uint(place, width)) >> (64 - 8 * width));
}

}  // namespace qorvun
