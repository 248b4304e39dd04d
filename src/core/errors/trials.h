// Errors of a decoder that only tries whether its input fits a type. Nothing of them reaches the application,
// not from a nested decoding either.
#pragma once

#include "core/world.h"

namespace qorvun {

// The error routine of a trial. A memory fault jumps past whoever would take the guess back, so it is told.
inline Verdict zeqEXRetryError(World& world, Row row, const void* argument) {
    world.lastErrorRow = row;
    return row == Row::MemoryViolation ? zeqDenError(world, row, argument) : Verdict::End;
}

inline bool in_trial(const World& world) {
    return world.mode.errorRoutine == zeqEXRetryError;
}

}  // namespace qorvun
