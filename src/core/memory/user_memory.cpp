// Memory for the application and its generated code, from the world's memory hooks.
#include <cstdlib>
#include <cstring>
#include <tuple>

#include "core/application_call.h"
#include "core/memory/memory.h"
#include "core/trap.h"

namespace {

// The world of the running call, if any, learns nothing of a fault in a hook.
template <class Body>
void trapped(Body body) {
    // The lambda captures nothing, so it converts to the plain function pointer that run_trapped
    // takes, and the body reaches it by address.
    qorvun::run_trapped(
        nullptr, [](void* state) -> int { return (*static_cast<Body*>(state))(), 0; }, &body);
}

// The application's own. A pool that is active has taken their place until it ends.
auto hooks_of(ZeqGlobal& record) {
    // The result is a tuple of references, so that an assignment to it writes to whichever three
    // fields apply.
    qorvun::World* const world = qorvun::world_of(&record);
    const bool wait = world && world->activeMemoryHandle;
    return wait ? std::tie(world->savedGetMemory, world->savedFreeMemory, world->savedReallocMemory)
                : std::tie(record.getMemory, record.freeMemory, record.reallocMemory);
}

}  // namespace

void zeqSetUserMallocFreeRealloc(ZeqGlobal* record, GetMemoryHook allocate, FreeMemoryHook release,
                                 ReallocMemoryHook resize) {
    // While a pool is active this changes the saved hooks, and those of the pool stay in force.
    if (record) hooks_of(*record) = std::tuple(allocate, release, resize);
}

void zeqGetUserMallocFreeRealloc(ZeqGlobal* record, GetMemoryHook* allocate, FreeMemoryHook* release,
                                 ReallocMemoryHook* resize) {
    if (!record) return;
    const auto [allocates, releases, resizes] = hooks_of(*record);
    // Each of the three places may be null when the caller doesn't want that hook.
    if (allocate) *allocate = allocates;
    if (release) *release = releases;
    if (resize) *resize = resizes;
}

// The record must not be null here, nor in zeqFree and zeqRealloc: its hooks are read at once.
void* zeqMalloc(ZeqGlobal* record, uint64_t size) {
    return qorvun::ask_memory_hook(record, record->getMemory, size);
}

void zeqFree(ZeqGlobal* record, void* address) {
    // Without a hook nothing is freed. A null address is handed to the hook like any other.
    if (record->freeMemory) qorvun::call_memory_hook(record, [=] { record->freeMemory(record, address); });
}

void* zeqRealloc(ZeqGlobal* record, void* address, uint64_t size) {
    // Null without a hook, and the old piece then stays as it was.
    return record->reallocMemory ? record->reallocMemory(record, address, size) : nullptr;
}

void* zeqGetMemory(ZeqGlobal* record, uint64_t size) {
    return zeqMalloc(record, size);
}

void zeqFreeMemory(ZeqGlobal* record, void* address) {
    zeqFree(record, address);
}

void* zeqGetInitializedMemory(ZeqGlobal* record, uint64_t size) {
    void* memory = zeqMalloc(record, size);
    return memory ? memset(memory, 0, size) : nullptr;
}

// Without a release hook zeqFree would do nothing, so the buffer goes to the C library and must
// have come from malloc.
void zeqFreeBuf(ZeqGlobal* record, void* buffer) {
    if (!record || !buffer) return;
    if (record->freeMemory)
        zeqFree(record, buffer);
    else
        free(buffer);
}

void* _zeqGetMemory(ZeqGlobal* record, uint64_t size) {
    // Null remains the answer if the body ends before its assignment.
    void* memory = nullptr;
    trapped([&] { memory = zeqMalloc(record, size); });
    return memory;
}

void _zeqFreeMemory(ZeqGlobal* record, void* address) {
    trapped([&] { zeqFree(record, address); });
}

void* _zeqGetInitializedMemory(ZeqGlobal* record, uint64_t size) {
    void* memory = nullptr;
    // Clearing runs inside as well, so a bad address that the hook returned is trapped too.
    trapped([&] { memory = zeqGetInitializedMemory(record, size); });
    return memory;
}
