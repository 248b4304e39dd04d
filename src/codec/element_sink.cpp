#include "codec/element_sink.h"

namespace qorvun {

ElementSink::ElementSink(World& world, const ValueSlot& list, uint64_t count)
    : world_(world),
      list_(list),
      element_(list.type.element()),
      storage_(list.type.traits().storage),
      followsBefore_(world.call.follows) {
    const TypeRecord& type = list.type.record();
    const bool known = count != kNone;
    uint64_t octets = 0;
    if (known && __builtin_mul_overflow(count, type.count, &octets)) fail(world, Row::BlockTooLarge, count);

    switch (storage_) {
        case Storage::Inline:
            stride_ = type.count;
            if (!list.ownMemory || known) {
                // An application may add elements up to the bound later on.
                const uint64_t room = bounded(type) ? std::max(octets, type.bound * type.count) : octets;
                const ValueRef value = new_value(world, list, type.dataOffset + room);
                value_ = value.place;
                first_ = value.data();
                capacity_ = known ? count : size_limit(value, false);
                final_ = true;
            }
            break;
        case Storage::Pointer:
            stride_ = type.count;
            value_ = new_value(world, list).place;
            if (known) {
                first_ = count ? static_cast<uint8_t*>(dallcOut(world, octets)) : nullptr;
                capacity_ = count;
                final_ = true;
            }
            break;
        default:
            value_ = new_value(world, list).place;
            nextLink_ = value_;
            store<uint8_t*>(nextLink_, nullptr);
            break;
    }
}

ValueSlot ElementSink::add_node() {
    const TypeRecord& type = list_.type.record();
    auto* node = static_cast<uint8_t*>(dallcOut(world_, type.dataOffset + type.count));
    store(nextLink_, node);
    if (storage_ != Storage::Linked) store(node + link_size(list_.type) / 2, previous_);
    nextLink_ = previous_ = node;
    ++size_;
    return element(node + type.dataOffset);
}

bool ElementSink::grow() {
    const uint64_t capacity = capacity_ ? 2 * capacity_ : 16;
    auto* larger = static_cast<uint8_t*>(allcWork(world_, capacity * stride_));
    move_to(larger);
    capacity_ = capacity;
    return true;
}

void ElementSink::move_to(uint8_t* target) {
    const uint64_t octets = size_ * stride_;
    if (octets) memcpy(target, first_, octets);
    for (Follow* f = world_.call.follows; f != followsBefore_; f = f->next)
        if (f->address >= first_ && f->address < first_ + octets) f->address = target + (f->address - first_);
    first_ = target;
}

void ElementSink::finish() {
    const TypeRecord& type = list_.type.record();
    if (stride_ && !final_) {
        const uint64_t octets = size_ * stride_;
        if (storage_ == Storage::Inline) {
            const ValueRef value = new_value(world_, list_, type.dataOffset + octets);
            value_ = value.place;
            move_to(value.data());
        } else if (size_) {
            move_to(static_cast<uint8_t*>(decoded_room(world_, octets)));
        }
    }
    if (storage_ == Storage::Pointer) store(value_ + type.dataOffset, first_);
    if (stride_) zeq_set_uint(world_, value_, type.fieldWidth, size_);
    if (storage_ == Storage::Listed) {
        store(value_ + list_.type.schema().list_link_width(), previous_);
        store(value_ + list_.type.schema().list_count_offset(), static_cast<uint32_t>(size_));
    }
}

}  // namespace qorvun
