// A stack of octets that runs through blocks: the first one is its user's, the others are work memory.
#pragma once

#include "core/world.h"

namespace qorvun {

struct StackBlock {
    StackBlock* next;  // older
    uint8_t* end;
    void* handle;  // none: the user's block

    uint8_t* space() { return reinterpret_cast<uint8_t*>(this + 1); }
};

inline StackBlock* top_block(const StackMemory& stack) {
    return static_cast<StackBlock*>(stack.top);
}

// A new top block with room for `size` octets.
StackBlock* add_stack_block(World& world, StackMemory& stack, uint64_t size);

// Makes `target` the top block; where its free room begins is the caller's to say.
void drop_stack_blocks(World& world, StackMemory& stack, StackBlock* target);

// Gives back what was taken since `mark`, which lies below the top block.
void free_stack_to(World& world, StackMemory& stack, void* mark);

}  // namespace qorvun
