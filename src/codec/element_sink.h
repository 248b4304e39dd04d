// Decoded elements into the stored form of a SET OF or SEQUENCE OF.
#pragma once

#include "codec/value_slot.h"

namespace qorvun {

// An address inside a value that is still being built. An array whose final size isn't known yet moves while
// it grows; whoever must find a part of it later asks for it to be followed.
struct Follow {
    Follow* next;
    uint8_t* address;
};

inline Follow* follow(World& world, uint8_t* address) {
    return world.call.follows = new_work<Follow>(world, world.call.follows, address);
}

// add() gives the place for the next element, cleared. With a known count every element is at its final place
// at once. More elements than size_limit() allows are the caller's to refuse, before.
class ElementSink {
public:
    ElementSink(World& world, const ValueSlot& list, uint64_t count = kNone);

    ValueSlot add() {
        if (stride_ && (size_ < capacity_ || grow())) return element(first_ + size_++ * stride_);
        return add_node();
    }

    // The elements added last, taken back.
    void drop() { --size_; }

    void finish();

private:
    ValueSlot element(uint8_t* place) const { return ValueSlot::in_parent(element_, place); }
    ValueSlot add_node();
    bool grow();
    void move_to(uint8_t* target);

    World& world_;
    ValueSlot list_;
    TypeRef element_;
    Storage storage_;
    uint8_t* value_ = nullptr;  // the list's own place
    uint8_t* first_ = nullptr;  // of an array
    uint64_t stride_ = 0;       // 0: a linked list
    uint64_t size_ = 0;
    uint64_t capacity_ = 0;
    bool final_ = false;           // elements lie where they stay
    uint8_t* nextLink_ = nullptr;  // of a linked list
    uint8_t* previous_ = nullptr;
    Follow* followsBefore_;
};

}  // namespace qorvun
