// Making and ending worlds.
#pragma once

#include "core/world.h"

namespace qorvun {

// Copies the process-wide defaults into a record; memory hooks included.
void zeqMinit(ZeqGlobal* record);

// As world_of(), for a function that links something or hands a table over. Plans hold handlers, names and
// user functions, so those that were worked out before are dropped.
World* world_to_link(ZeqGlobal* record);

// The default memory hooks.
void* zeqUserMalloc(ZeqGlobal* record, uint64_t size);
void zeqUserFree(ZeqGlobal* record, void* address);
void* zeqUserRealloc(ZeqGlobal* record, void* address, uint64_t size);

}  // namespace qorvun
