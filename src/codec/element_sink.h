// Decoded elements into the stored form of a SET OF or SEQUENCE OF.
//
// An array whose count is known gets its memory at once, as far as the input that is left gives it credit;
// all lists that are open share that. Any other one grows in scratch and moves to its final place when it is
// complete, so memory is taken only for elements that have come.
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

// add() gives the place for the next element, cleared; it is valid until the next add() or finish(). More
// elements than element_limit() allows are the caller's to refuse or to drop, before: one that exceeds the
// place or the count ends the call.
class ElementSink {
public:
    ElementSink(World& world, const ValueSlot& list) : ElementSink(world, list, kNone, 0) {}
    // The input announces `count` elements (kNone: it doesn't), and has `octetsLeft` for them at most.
    ElementSink(World& world, const ValueSlot& list, uint64_t count, uint64_t octetsLeft);
    // A decoder that takes a guess back goes on with the call, which would hold the scratch until it ends.
    ~ElementSink() {
        if (!final_ && first_) release_run();
    }
    ElementSink(const ElementSink&) = delete;
    ElementSink& operator=(const ElementSink&) = delete;

    ValueSlot add() {
        if (!stride_) return add_node();
        if (size_ == capacity_) [[unlikely]]
            grow();
        return element(first_ + size_++ * stride_);
    }

    // In a list that comes in parts: `count` elements are next, perhaps the last ones. Where nothing limits
    // the value's memory they go to an array with room for others, which is at least half full in the end.
    void expect(uint64_t count, bool areLast, uint64_t octetsLeft);

    void finish();

private:
    ValueSlot element(uint8_t* place) const { return ValueSlot::in_parent(element_, place); }
    ValueSlot add_node();
    void grow();
    void settle(uint64_t count);
    void release_run();
    void move_elements(uint8_t* target);
    void move_to(uint8_t* target, uint64_t capacity) {
        if (first_) move_elements(target);
        first_ = target;
        capacity_ = capacity;
    }

    World& world_;
    ValueSlot list_;
    TypeRef element_;
    Storage storage_;
    bool final_ = false;        // elements lie where they stay
    uint8_t* value_ = nullptr;  // the list's own place
    uint8_t* first_ = nullptr;  // of an array
    uint64_t stride_ = 0;       // 0: a linked list
    uint64_t size_ = 0;
    uint64_t capacity_ = 0;
    uint64_t announced_;
    uint64_t room_ = 0;            // of that array, in elements; 0: they lie in scratch
    uint32_t piece_ = 0;           // its number among the decoded pieces
    uint8_t* nextLink_ = nullptr;  // of a linked list
    uint8_t* previous_ = nullptr;
    Follow* followsBefore_;
    uint64_t creditBefore_;
};

}  // namespace qorvun
