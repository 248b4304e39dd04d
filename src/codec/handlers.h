// Type handlers: generated code names, for each kind that its types use, the function that codes it.
//
// It only stores their addresses, so their argument is the rule's own affair. A slot that was not assigned is
// empty here, and does what a rule's not-supported handler does.
#pragma once

#include <algorithm>

#include "core/world.h"

// Exports a handler, which this file defines, under further names: the views and sinks hide the stored form,
// so one function serves many kinds.
#define QORVUN_ALSO_NAMED(handler, ...) \
    extern "C" __attribute__((alias(#handler))) ZEQ_API decltype(handler) __VA_ARGS__

namespace qorvun {

template <class Argument>
using Handler = void (*)(Argument*);

// Begins a table anew. Of two assignments to a slot the later one wins; one to no slot is passed over.
template <class Argument, size_t kSlots>
void assign_handlers(HandlerTable<kSlots>& table, uint16_t count, const uint32_t* slots,
                     const Handler<Argument>* handlers) {
    table = {};
    for (unsigned i = 0; i < count; ++i)
        if (slots[i] < kSlots) table[slots[i]] = reinterpret_cast<AnyHandler>(handlers[i]);
}

// None when the slot is empty. Kinds beyond the last one share its slot.
template <class Argument, size_t kSlots>
Handler<Argument> handler_in(const HandlerTable<kSlots>& table, unsigned slot) {
    if constexpr (kSlots == kKindCount) slot = std::min(slot, kKindCount - 1);
    return slot < kSlots ? reinterpret_cast<Handler<Argument>>(table[slot]) : nullptr;
}

template <class Argument, size_t kSlots>
void call_handler(World& world, const HandlerTable<kSlots>& table, unsigned slot, Argument* argument) {
    const Handler<Argument> handler = handler_in<Argument>(table, slot);
    if (!handler) fail(world, Row::NotImplemented);
    handler(argument);
}

}  // namespace qorvun
