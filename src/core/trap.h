// Memory faults become return codes.
//
// Fault handlers belong to the process: the first trapped call installs them, the last one puts the earlier
// ones back. Each thread keeps its own place to jump to, so trapped calls may run side by side and inside
// each other.
#pragma once

#include "core/world.h"

namespace qorvun {

using TrappedBody = int (*)(void* state);

// Runs the body. A fault in it is reported on the world, when there is one, and ends the body with the code
// of that report; a fault while it is being reported ends it with the signal's number. No destructor of the
// body runs then.
int run_trapped(World* world, TrappedBody body, void* state);

struct Trap;
// A handler must not allocate, so the variable has its place from the start.
[[gnu::tls_model("initial-exec")]] extern constinit thread_local Trap* innermostTrap;

// Whether this thread runs inside a trapped body.
inline bool traps_faults() {
    return innermostTrap;
}

}  // namespace qorvun
