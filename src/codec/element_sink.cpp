/*
 * Collects decoded elements either as linked nodes or in an array, told apart by a stride of 0.
 * The constructor picks the place, add() hands out slots, and an array without final memory moves
 * through scratch by grow() until settle() gives it its last place. finish() then writes the count
 * and the links or pointer that the list's storage needs, so the value is complete only after it.
 * Lists that are open at the same time draw on one credit in world.call, and addresses registered
 * there by follow() are corrected at each move.
 */
#include "codec/element_sink.h"

namespace qorvun {

namespace {

constexpr uint64_t kFirstRun = 256;        // octets of scratch that a growing array begins with
constexpr uint64_t kLargestInWork = 2048;  // a longer run is a loose piece, which goes back when it is left

// Whether that much memory is in proportion to the input that is to fill it. The lists inside of a list are
// filled by the same octets, so they get the credit that it leaves.
bool take_credit(uint64_t& credit, uint64_t count, uint64_t stride, uint64_t octetsLeft) {
    constexpr uint64_t kAlways = 4096, kForEachOctet = 64;
    uint64_t octets;
    if (__builtin_mul_overflow(count, stride, &octets)) return false;
    if (octets <= kAlways) return true;
    // One octet of input vouches for 64 of memory. An array of 1000 elements of 80 octets needs
    // 80000 / 64 = 1250: with 1000 octets left it is refused, with 2000 and enough credit 750
    // remain for the lists inside.
    const uint64_t needed = octets / kForEachOctet, there = std::min(credit, octetsLeft);
    if (needed > there) return false;
    credit = there - needed;
    return true;
}

}  // namespace

ElementSink::ElementSink(World& world, const ValueSlot& list, uint64_t count, uint64_t octetsLeft)
    : world_(world),
      list_(list),
      element_(list.type.element()),
      storage_(list.type.traits().storage),
      announced_(count),
      followsBefore_(world.call.follows),
      creditBefore_(world.call.listCredit) {
    // An inline list has its elements behind its own head, so its place can't be taken before
    // their number is settled.
    if (storage_ != Storage::Inline) value_ = new_value(world, list).place;
    if (storage_ != Storage::Inline && storage_ != Storage::Pointer) {
        nextLink_ = value_;
        // The head is null from the start, so a list without elements is complete as it is.
        store<uint8_t*>(nextLink_, nullptr);
        return;
    }
    stride_ = list.type->count;
    // Inside a parent the room is fixed by the type: the array is final at once, and grow()
    // refuses an element beyond it.
    if (storage_ == Storage::Inline && !list.ownMemory) {
        const ValueRef value = list.value();
        value_ = value.place;
        first_ = value.data();
        capacity_ = size_limit(value, false);
        final_ = true;
    } else if (count != kNone && take_credit(world.call.listCredit, count, stride_, octetsLeft)) {
        settle(count);
    }
}

ValueSlot ElementSink::add_node() {
    const TypeRecord& type = list_.type.record();
    auto* node = static_cast<uint8_t*>(dallcOut(world_, type.dataOffset + type.count));
    // nextLink_ is the head at first and then the start of the last node, where its forward link
    // lies. In a doubly linked list the second half of the links holds the previous node, null in
    // the first one.
    store(nextLink_, node);
    if (storage_ != Storage::Linked) store(node + link_size(list_.type) / 2, previous_);
    nextLink_ = previous_ = node;
    ++size_;
    return element(node + type.dataOffset);
}

void ElementSink::expect(uint64_t count, bool areLast, uint64_t octetsLeft) {
    const DecodedRoom& limits = world_.decoded.room;
    // Returning without an array is no error: add() then grows in scratch as usual.
    if (!count || final_ || storage_ != Storage::Pointer || limits.userNext || limits.limit) return;
    const uint64_t needed = size_ + count;
    if (needed > room_) {
        // With 100 elements first and more to come there is room for 200; a following part of 50
        // needs 150 and stays in place.
        const uint64_t room = areLast ? needed : 2 * needed;
        if (!take_credit(world_.call.listCredit, room, stride_, octetsLeft)) return;
        // Read before the allocation, which makes the new piece the one with this number.
        const uint32_t piece = world_.decoded.count;
        auto* const array = static_cast<uint8_t*>(decoded_room_quietly(world_, room * stride_));
        if (!array) return;
        // Must come before piece_ and room_ change, since releasing the old array still needs
        // their old values.
        move_to(array, size_);
        piece_ = piece;
        room_ = room;
    }
    memset(first_ + size_ * stride_, 0, count * stride_);
    capacity_ = needed;
}

void ElementSink::grow() {
    if (final_) fail(world_, Row::SizeViolated, size_ + 1);
    const uint64_t doubled = capacity_ ? 2 * capacity_ : std::max<uint64_t>(kFirstRun / stride_, 1);
    // With a stride of 24 the scratch holds 10 elements, then 20. If 15 were announced, the second
    // step goes straight to final memory for 15. The maximum covers an announced 0 when an element
    // comes after all.
    if (doubled >= announced_) return settle(std::max(announced_, size_ + 1));

    // Scratch stands for memory of the value, so the limits of that hold for it.
    const uint64_t capacity = std::min(doubled, decoded_room_left(world_, (size_ + 1) * stride_) / stride_);
    const uint64_t octets = capacity * stride_;
    auto* const run = static_cast<uint8_t*>(octets > kLargestInWork ? take_loose_piece(world_, octets)
                                                                    : work_room(world_, octets));
    memset(run + size_ * stride_, 0, octets - size_ * stride_);
    move_to(run, capacity);
}

// The array's final memory, with room for `count` elements.
void ElementSink::settle(uint64_t count) {
    const TypeRecord& type = list_.type.record();
    const uint64_t octets = count * stride_;
    if (storage_ == Storage::Inline) {
        const uint64_t room = room_to_allocate(world_, type, count, stride_);
        const ValueRef value = new_value(world_, list_, type.dataOffset + room);
        value_ = value.place;
        move_to(value.data(), count);
    } else if (count) {
        // An empty list behind a pointer takes no array.
        auto* const array = static_cast<uint8_t*>(decoded_room(world_, octets));
        memset(array + size_ * stride_, 0, octets - size_ * stride_);
        move_to(array, count);
    }
    final_ = true;
}

void ElementSink::move_elements(uint8_t* target) {
    const uint64_t octets = size_ * stride_;
    memcpy(target, first_, octets);
    // New entries stand in front, so those made since this list began come before followsBefore_.
    // The ones that point into the old array keep their offset in the new one; this has to be done
    // before the old array is released.
    for (Follow* f = world_.call.follows; f != followsBefore_; f = f->next)
        if (f->address >= first_ && f->address < first_ + octets) f->address = target + (f->address - first_);
    release_run();
}

void ElementSink::release_run() {
    const uint64_t run = capacity_ * stride_;
    if (room_) {
        if (release_decoded_piece(world_, piece_, first_))
            world_.decoded.room.used -= align8(room_ * stride_);
        room_ = 0;
    } else if (run > kLargestInWork) {
        // The size alone tells a loose piece from work memory, so the threshold must be the one
        // that grow() used, and capacity_ must still be that of the old run.
        release_loose_piece(world_, first_);
    } else {
        give_back_work(world_, first_, run);
    }
}

void ElementSink::finish() {
    const TypeRecord& type = list_.type.record();
    // The credit that this list and those inside it used up is given back for the lists that
    // follow.
    world_.call.listCredit = creditBefore_;
    if (room_) {
        final_ = true;
        // The array stays where it is, but just its filled part counts as used: with room for 200
        // elements of 8 octets and 150 present, 400 octets are given back.
        world_.decoded.room.used -= align8(room_ * stride_) - align8(size_ * stride_);
    }
    // Before the stores below, because settling may change both value_ and first_.
    if (stride_ && !final_) settle(size_);
    if (storage_ == Storage::Pointer) store(value_ + type.dataOffset, first_);
    if (stride_) zeq_set_uint(world_, value_, type.fieldWidth, size_);
    if (storage_ == Storage::Listed) {
        store(value_ + list_.type.schema().list_link_width(), previous_);
        store(value_ + list_.type.schema().list_count_offset(), static_cast<uint32_t>(size_));
    }
}

}  // namespace qorvun
