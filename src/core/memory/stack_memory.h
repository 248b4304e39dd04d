// A stack of octets that runs through blocks: the first one is its user's. The others belong to the
// application too, until it gives them back or ends the world.
#pragma once

#include "core/world.h"

namespace qorvun {

struct StackBlock {
    StackBlock* next;  // older
    uint8_t* end;
    void* handle;  // none: the user's block

    uint8_t* space() { return reinterpret_cast<uint8_t*>(this + 1); }
    bool holds(const void* place) { return place >= space() && place <= end; }
};

inline StackBlock* top_block(const StackMemory& stack) {
    return static_cast<StackBlock*>(stack.top);
}

// A new top block with room for `size` octets.
StackBlock* add_stack_block(World& world, StackMemory& stack, uint64_t size);

// Gives back what was taken since `mark`, which lies below the top block.
void free_stack_to(World& world, StackMemory& stack, void* mark);

}  // namespace qorvun
