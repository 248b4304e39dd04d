#include "core/memory/stack_memory.h"

#include <algorithm>

#include "core/call.h"
#include "core/memory/memory.h"

namespace qorvun {

StackBlock* add_stack_block(World& world, StackMemory& stack, uint64_t size) {
    constexpr uint64_t kSmallestBlock = 4096;
    if (size > INT64_MAX) {
        world.mode.positions = {};
        fail(world, Row::LengthTooLong, size);
    }
    const uint64_t usable = std::max(kSmallestBlock, align8(size));
    auto* block = static_cast<StackBlock*>(take_loose_piece(world, sizeof(StackBlock) + usable));
    *block = {top_block(stack), block->space() + usable, block};
    stack = {block, block->space(), block->end, stack.first};
    return block;
}

void drop_stack_blocks(World& world, StackMemory& stack, StackBlock* target) {
    while (stack.top != target) {
        StackBlock* const dropped = top_block(stack);
        stack.top = dropped->next;
        if (dropped->handle) release_loose_piece(world, dropped->handle);
    }
    stack.end = target->end;
}

void free_stack_to(World& world, StackMemory& stack, void* mark) {
    StackBlock* target = top_block(stack)->next;
    while (target && (mark < target || mark > target->end)) target = target->next;
    if (!target) {
        world.mode.positions = {};
        fail(world, Row::SaxInternalError);
    }
    drop_stack_blocks(world, stack, target);
    stack.current = mark;
}

}  // namespace qorvun

using namespace qorvun;

void* zeqInitStackMem(StackMemory* stack, void* memory, uint64_t size) {
    auto* block = static_cast<StackBlock*>(memory);
    *block = {nullptr, static_cast<uint8_t*>(memory) + size / 8 * 8, nullptr};
    *stack = {block, block->space(), block->end, block};
    return block->end;
}

void* zeqAddNewStackBlockN(ZeqGlobal* record, StackMemory* stack, uint64_t size) {
    World* world = world_of(record);
    if (!world) return nullptr;
    return pass_in_call(*world, static_cast<StackBlock*>(nullptr),
                        [&] { return add_stack_block(*world, *stack, size); });
}

void zeqFreeStackBlocks(ZeqGlobal* record, StackMemory* stack, void* mark) {
    World* world = world_of(record);
    if (!world) return;
    pass_in_call(*world, 0, [&] {
        free_stack_to(*world, *stack, mark);
        return 0;
    });
}

void zeqFreeStack(ZeqGlobal* record, StackMemory* stack) {
    World* world = world_of(record);
    if (!world) return;
    auto* first = static_cast<StackBlock*>(stack->first);
    drop_stack_blocks(*world, *stack, first);
    stack->current = first->space();
}
