// Memory for the application and its generated code, from the world's memory hooks.
#include <cstdlib>
#include <cstring>

#include "core/world.h"

void* zeqMalloc(ZeqGlobal* record, uint64_t size) {
    // Hooks of older applications take two arguments; the third is the zero flag.
    using Hook = void* (*)(ZeqGlobal*, uint64_t, int);
    const auto hook = reinterpret_cast<Hook>(reinterpret_cast<void*>(record->getMemory));
    return hook ? hook(record, size, 0) : nullptr;
}

void zeqFree(ZeqGlobal* record, void* address) {
    if (record->freeMemory) record->freeMemory(record, address);
}

void* zeqRealloc(ZeqGlobal* record, void* address, uint64_t size) {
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

void zeqFreeBuf(ZeqGlobal* record, void* buffer) {
    if (!record || !buffer) return;
    if (record->freeMemory)
        zeqFree(record, buffer);
    else
        free(buffer);
}
