// Functions of the application that may ask for work memory while a walk runs.
//
// They may be C without unwind tables, which no exception can cross. So a request that fails jumps over the
// function, back to the walk that called it, and is raised again there.
#pragma once

#include <csetjmp>
#include <type_traits>

#include "core/world.h"

namespace qorvun {

struct ApplicationCall {
    jmp_buf walk;
    Raised raised;
};

void call_application(World& world, void (*call)(void* state), void* state);

// Gives what the call returns: call_application(world, [&] { return function(record, value, &result); }).
template <class Call>
auto call_application(World& world, Call call) {
    struct {
        Call& call;
        std::invoke_result_t<Call> result;
    } state{call, {}};
    using State = decltype(state);
    call_application(
        world,
        [](void* address) {
            auto& s = *static_cast<State*>(address);
            s.result = s.call();
        },
        &state);
    return state.result;
}

}  // namespace qorvun
