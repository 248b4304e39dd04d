// Making and ending worlds.
#pragma once

#include "core/world.h"

namespace qorvun {

// Copies the process-wide defaults into a record; memory hooks included.
void zeqMinit(ZeqGlobal* record);

// The default memory hooks.
void* zeqUserMalloc(ZeqGlobal* record, uint64_t size);
void zeqUserFree(ZeqGlobal* record, void* address);
void* zeqUserRealloc(ZeqGlobal* record, void* address, uint64_t size);

}  // namespace qorvun
