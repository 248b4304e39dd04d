/*
 * Keeps a stack in a chain of blocks, the newest on top, each with a header that points to the
 * next older one. Adding puts a new block on top. Freeing to a mark finds the older block that
 * holds the mark, resets the stack to it and then releases the blocks above. Consolidating copies
 * an object that runs over several blocks into one block of its own, which is linked in below the
 * block where the object began. The user's block has no handle, by which every release knows to
 * skip it.
 */
#include "core/memory/stack_memory.h"

#include <algorithm>
#include <utility>

#include "core/call.h"
#include "core/memory/memory.h"
#include "qorvun/sax.h"

namespace qorvun {

namespace {

// Where a parse stands says nothing about these.
[[noreturn]] void fail_without_block(World& world) {
    world.mode.positions = {};
    fail(world, Row::SaxInternalError);
}

// The handle is the block itself; release_blocks gives back just the blocks that have one.
StackBlock* new_block(World& world, StackBlock* older, uint64_t size) {
    constexpr bool kAvoidsPools = true;  // the world and the stack name the block when a pool has long ended
    auto* block = static_cast<StackBlock*>(
        take_listed_piece(world, world.stackBlocks, sizeof(StackBlock) + size, kAvoidsPools));
    *block = {older, block->space() + size, block};
    return block;
}

// From `block` down to `kept`, which stays.
void release_blocks(World& world, StackBlock* block, const StackBlock* kept) {
    while (block != kept) {
        // The link is read before the release, as it lies in the block that goes.
        void* const handle = std::exchange(block, block->next)->handle;
        if (handle) release_listed_piece(world, world.stackBlocks, handle);
    }
}

void pop_to(World& world, StackMemory& stack, StackBlock* block, void* mark) {
    // The old top is noted first, so that the stack already names the kept block when the others
    // go.
    StackBlock* const top = top_block(stack);
    stack = {block, mark, block->end, stack.first};
    release_blocks(world, top, block);
}

// The object has `length` octets and ends at the stack's current place. Blocks between its first
// and its last count as full up to their end.
void* consolidate(World& world, StackMemory& stack, uint8_t* start, uint64_t length) {
    StackBlock* const top = top_block(stack);
    const uint64_t used = static_cast<uint8_t*>(stack.current) - top->space();
    // `start` may still be the end of an older block that was full when the object began, though
    // all octets came to lie in the top block.
    if (used == length) return top->space();
    if (used > length) return start;

    // What is missing lies in the blocks between, and in that of `start`.
    uint64_t missing = length - used;
    StackBlock* holder = top->next;
    for (; holder && !holder->holds(start); holder = holder->next) {
        const uint64_t size = holder->end - holder->space();
        if (size > missing) fail_without_block(world);
        missing -= size;
    }
    // Of 10000 octets with 3000 in the top block and 4096 in one between, 2904 must lie from
    // `start` on.
    if (!holder || missing > static_cast<uint64_t>(holder->end - start)) fail_without_block(world);

    // Below the holder it survives the pop, which also makes the room from `start` on free for use
    // again.
    StackBlock* const whole = holder->next = new_block(world, holder->next, align8(length));
    // Filled from the end backwards, as the walk goes from the newest octets to the oldest.
    uint8_t* rest = std::copy_backward(top->space(), top->space() + used, whole->space() + length);
    for (StackBlock* block = top->next; block != holder; block = block->next)
        rest = std::copy_backward(block->space(), block->end, rest);
    std::copy_n(start, missing, whole->space());
    pop_to(world, stack, holder, start);
    return whole->space();
}

}  // namespace

StackBlock* add_stack_block(World& world, StackMemory& stack, uint64_t size) {
    constexpr uint64_t kSmallestBlock = 4096;
    // Rounding up a size near the top of the range could wrap around to a tiny block.
    if (size > INT64_MAX) {
        world.mode.positions = {};
        fail(world, Row::LengthTooLong, size);
    }
    StackBlock* const block = new_block(world, top_block(stack), std::max(kSmallestBlock, align8(size)));
    stack = {block, block->space(), block->end, stack.first};
    return block;
}

void free_stack_to(World& world, StackMemory& stack, void* mark) {
    // A mark may equal the end of its block, if that was full when the mark was set.
    StackBlock* target = top_block(stack)->next;
    while (target && (mark < target || mark > target->end)) target = target->next;
    if (!target) fail_without_block(world);
    pop_to(world, stack, target, mark);
}

}  // namespace qorvun

using namespace qorvun;

void* zeqInitStackMem(StackMemory* stack, void* memory, uint64_t size) {
    // The header takes the front of `memory`, which must have room for it. A size of 1003 counts
    // as 1000.
    auto* block = static_cast<StackBlock*>(memory);
    *block = {nullptr, static_cast<uint8_t*>(memory) + size / 8 * 8, nullptr};
    *stack = {block, block->space(), block->end, block};
    return block->end;
}

void* zeqAddNewStackBlockN(ZeqGlobal* record, StackMemory* stack, uint64_t size) {
    World* world = world_of(record);
    if (!world) return nullptr;
    return run_service(*world, [&](World& w) { return add_stack_block(w, *stack, size); });
}

void zeqFreeStackBlocks(ZeqGlobal* record, StackMemory* stack, void* mark) {
    World* world = world_of(record);
    if (!world) return;
    run_service(*world, [&](World& w) {
        free_stack_to(w, *stack, mark);
        return true;
    });
}

void zeqFreeStack(ZeqGlobal* record, StackMemory* stack) {
    World* world = world_of(record);
    if (!world) return;
    // The stack stays usable, from the start of the user's block.
    auto* first = static_cast<StackBlock*>(stack->first);
    pop_to(*world, *stack, first, first->space());
    release_blocks(*world, std::exchange(first->next, nullptr), nullptr);  // objects that were consolidated
}

void* zeqConsolidate(ZeqGlobal* record, StackMemory* stack, void* start, uint64_t length) {
    World* world = world_of(record);
    if (!world || !stack) return nullptr;
    return run_service(
        *world, [&](World& w) { return consolidate(w, *stack, static_cast<uint8_t*>(start), length); });
}
