// Calls that the application makes from one of its functions, while another call waits for that function.
//
// Such an inner call is a call of its own: the RunningCall is set aside, a new one begins, and only the depth
// of nesting goes on counting. run_call sees to that. An entry that touches the call's state or the message
// outside of run_call begins with `if (world.in_call()) return run_inner_call(world, [&] { itself });`.
//
// The calls that the library makes for contained values and open types are no inner calls but nested ones,
// and parts of the call around them (codec/contained.h).
#pragma once

#include "core/world.h"

namespace qorvun {

// What a decoder awaits (CallMode::awaitedResult). A decode hook that has delivered the value may go on with
// calls of its own; the first of them notes here what the decoding has left in the record.
struct Delivery {
    void* value = nullptr;
    std::optional<uint64_t> bits;
};

inline uint64_t bits_consumed(const World& world) {
    return 8 * world.record->bytesConsumed - world.padBits;
}

// The body's result. Under a call that traps memory faults it traps them too.
[[gnu::cold]] int run_inner_call(World& world, int (*body)(void* state), void* state);

template <class Body>
[[gnu::cold, gnu::noinline]] int run_inner_call(World& world, Body body) {
    return run_inner_call(
        world, [](void* state) -> int { return (*static_cast<Body*>(state))(); }, &body);
}

}  // namespace qorvun
