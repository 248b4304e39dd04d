#include "core/start_up.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <utility>

#include "core/alphabet_index.h"
#include "core/memory/memory.h"
#include "core/namespace_table.h"
#include "core/process_wide.h"
#include "core/rules.h"

namespace qorvun {

void* zeqUserMalloc(ZeqGlobal* record, uint64_t size) {
    return record->mallocFn(size);
}
void zeqUserFree(ZeqGlobal* record, void* address) {
    record->freeFn(address);
}
void* zeqUserRealloc(ZeqGlobal* record, void* address, uint64_t size) {
    return record->reallocFn ? record->reallocFn(address, size) : nullptr;
}

void zeqMinit(ZeqGlobal* record) {
    const ProcessWideLock lock;
    if (zeqMemManagerID) zeqMemManagerID = 0;
    if (!asn1chop) asn1chop = 35;
    if (!mallocp) mallocp = malloc;
    if (!freep) freep = free;
    if (!asn1prnt) asn1prnt = fprintf;
    record->lineWidth = asn1chop;
    record->blockSize = zeqblock;
    record->outputPrefix = zeqprefx;
    record->mallocFn = mallocp;
    record->freeFn = freep;
    record->reallocFn = nullptr;
    record->traceStream = asn1out ? asn1out : stdout;
    record->printFunction = asn1prnt;
    record->getMemory = zeqUserMalloc;
    record->freeMemory = zeqUserFree;
    record->reallocMemory = zeqUserRealloc;
}

void change_table(World& world) {
    world.schema.table = world.record->controlTable;
    world.keyIndexes = nullptr;
    world.plans = nullptr;
    // A walk that waits for a function of the application goes on with the plans that it has.
    world.forgetsAfterCall = world.in_call() || world.callsSetAside;
    if (!world.forgetsAfterCall) release_lasting_pieces(world);
}

World* world_to_link(ZeqGlobal* record) {
    World* const world = world_of(record);
    if (!world) return nullptr;
    world->plans = nullptr;
    if (world->lasting.chunks) change_table(*world);  // or linking again and again would pile them up
    return world;
}

namespace {

// Memory that lives as long as the world comes straight from the allocation functions, whatever pool is
// active. A world begins with a cache line, or each call would pay for where the memory happens to lie.
// Behind it lies room for its first plans, so that with a small table no call leaves an allocation behind.
World* allocate_world(ZeqGlobal* record, const ControlTable& table, void* (*take)(uint64_t),
                      void (*give)(void*)) {
    constexpr size_t kCacheLine = 64, kWorld = (sizeof(World) + kCacheLine - 1) / kCacheLine * kCacheLine;
    const size_t reserve = std::min<size_t>(4096 + 512 * table.typeCount, 64 * 1024);
    size_t room = kWorld + reserve + kCacheLine;
    void* const memory = take(room);
    if (!memory) return nullptr;
    void* start = memory;
    auto* world = new (std::align(kCacheLine, kWorld + reserve, start, room)) World();
    world->lasting = {.next = static_cast<uint8_t*>(start) + kWorld, .left = reserve};
    world->memory = memory;
    world->record = record;
    world->internalMalloc = take;
    world->internalFree = give;
    openWork(*world);
    record->runtimeContext = world;
    return world;
}

void free_world(World& world) {
    world.record->runtimeContext = nullptr;  // first, so that the free function can't call into half a world
    free_ext_errMsg(world);
    release_namespace_table(world);
    release_lasting_pieces(world);
    world.internalFree(world.memory);
}

// The rules that a control table was made for, until generated code names them itself.
void set_built_in_rules(World& world) {
    constexpr uint32_t ber = ZEQ_BUILT_FOR_BER, der = ZEQ_BUILT_FOR_DER, per = ZEQ_BUILT_FOR_PER_ALIGNED,
                       unalignedPer = ZEQ_BUILT_FOR_PER_UNALIGNED;
    const uint16_t flags = world.schema.table->flags;
    uint32_t rules = ber | per | unalignedPer | der;
    if (flags & ZEQ_TABLE_NO_BER_DER) rules &= ~(ber | der);
    if (flags & ZEQ_TABLE_NO_PER) rules &= ~(per | unalignedPer);
    if (flags & ZEQ_TABLE_NO_BER_ALIGNED) rules &= ~(ber | per);
    if (flags & ZEQ_TABLE_NO_BER_DER_ALIGNED) rules &= ~(ber | per | der);
    world.linkedRules = rules;
    world.linkedRulesMap = reinterpret_cast<const uint8_t*>(&world.linkedRules);
    world.linkedRulesCount = 4;
}

}  // namespace

}  // namespace qorvun

using namespace qorvun;

int zeqinit(ZeqGlobal* record, ControlTable* table) {
    if (!record) return ZEQ_BAD_ARGUMENT;
    void* const userPointer = _zeqSetGlobalUserVar ? nullptr : record->userPointer;
    *record = {};
    record->userPointer = userPointer;
    record->encodingFlags = record->decodingFlags = NOTRAPPING;
    zeqMinit(record);

    if (!table) return ZEQ_NO_CONTROL_TABLE;
    if (table->layoutVersion != ZEQ_LAYOUT_VERSION) return ZEQ_INCOMPATIBLE_TABLE;
    if (!table->initRoutine) return ZEQ_NULL_FUNCTION;
    World* world = allocate_world(record, *table, record->mallocFn, record->freeFn);
    if (!world) return ZEQ_OUT_OF_MEMORY;
    world->savedPrintFunction = record->printFunction;
    world->schema.table = record->controlTable = table;
    set_built_in_rules(*world);
    record->internalFlags = kStarted;

    table->initRoutine(record);
    if (const int code = static_cast<int>(world->mode.firstError)) {
        zeqterm(record);
        return code;
    }
    choose_rules(*world);
    if (!(table->flags & ZEQ_TABLE_NO_ALPHABET_INDEXES) &&
        linked_rules(*world) & find_rules(ZEQ_PER_ALIGNED)->builtFor)
        build_alphabet_indexes(*table);
    return ZEQ_SUCCESS;
}

void zeqterm(ZeqGlobal* record) {
    if (!record || !record->controlTable) return;
    if (World* world = world_of(record)) {
        // The free hook first: it may make calls, which need a whole world.
        release_loose_pieces(*world);
        while (world->stackBlocks) release_listed_piece(*world, world->stackBlocks, world->stackBlocks + 1);
        restore_memory_hooks(*world);
        zeqCloseTraceFile(record);
        record->printFunction = world->savedPrintFunction;
        if (world->terminationHook) world->terminationHook(record);
        free_world(*world);
    }
    record->controlTable = nullptr;
}

int zeqDupWorld(ZeqGlobal* source, ZeqGlobal* destination) {
    if (!source || !destination) return ZEQ_BAD_ARGUMENT;
    *destination = {};
    destination->userPointer = source->userPointer;
    zeqMinit(destination);
    destination->mallocFn = source->mallocFn;
    destination->reallocFn = source->reallocFn;
    destination->freeFn = source->freeFn;
    destination->lineWidth = source->lineWidth;
    destination->printFunction = source->printFunction;
    World* const original = world_of(source);
    if (!original || !source->controlTable) return ZEQ_NO_CONTROL_TABLE;

    // The two may share object sets, whose nodes one allocates and the other releases.
    World* world =
        allocate_world(destination, *source->controlTable, original->internalMalloc, original->internalFree);
    if (!world) return ZEQ_OUT_OF_MEMORY;
    static_cast<RuntimeContext&>(*world) = *original;
    static_cast<Links&>(*world) = *original;
    static_cast<Settings&>(*world) = *original;
    world->handlers = original->handlers;
    world->saxPositionFunction = nullptr;
    world->duplicate = true;
    if (original->namespaceTable && !copy_namespace_table(*world, *original)) {
        free_world(*world);
        return ZEQ_OUT_OF_MEMORY;
    }
    if (original->linkedRulesMap == reinterpret_cast<const uint8_t*>(&original->linkedRules))
        world->linkedRulesMap = reinterpret_cast<const uint8_t*>(&world->linkedRules);

    destination->controlTable = source->controlTable;
    destination->encodingRules = source->encodingRules;
    zeqSetEncodingFlags(destination, source->encodingFlags);
    zeqSetDecodingFlags(destination, source->decodingFlags);
    destination->compatibilityFlags = source->compatibilityFlags;
    destination->internalFlags = source->internalFlags;
    destination->presetDecodingFlags = source->presetDecodingFlags;
    const bool isTraceFile = original->traceFile && source->traceStream == original->traceFile;
    destination->traceStream = isTraceFile ? original->savedTraceStream : source->traceStream;
    destination->blockSize = source->blockSize;
    destination->outputPrefix = source->outputPrefix;
    // A memory pool stays with the world that activated it.
    const bool pooled = original->activeMemoryHandle;
    destination->getMemory = pooled ? original->savedGetMemory : source->getMemory;
    destination->freeMemory = pooled ? original->savedFreeMemory : source->freeMemory;
    destination->reallocMemory = pooled ? original->savedReallocMemory : source->reallocMemory;
    return ZEQ_SUCCESS;
}

// ---- control tables in shared libraries

void* zeqUOpenDynlib(const char* library) {
    return dlopen(library, RTLD_LAZY | RTLD_GLOBAL);
}

int zeqUCloseDynlib(void* handle) {
    return handle && dlclose(handle) != 0 ? ZEQ_LIBRARY_NOT_UNLOADED : ZEQ_SUCCESS;
}

int zeqUinit(ZeqGlobal* record, ControlTable* table, const char* library) {
    if (!record) return ZEQ_BAD_ARGUMENT;
    void* handle = nullptr;
    if (!table) {
        if (!library) return ZEQ_BAD_ARGUMENT;
        handle = zeqUOpenDynlib(library);
        if (!handle) return ZEQ_LIBRARY_NOT_LOADED;
        if (auto* getHeader = reinterpret_cast<ControlTable* (*)()>(dlsym(handle, "zeqGetHeader")))
            table = getHeader();
    }
    const int code = zeqinit(record, table);
    if (code == ZEQ_SUCCESS)
        world_of(record)->dynlibHandle = handle;
    else
        zeqUCloseDynlib(handle);
    return code;
}

void zeqUterm(ZeqGlobal* record) {
    const World* world = world_of(record);
    void* const handle = world ? world->dynlibHandle : nullptr;
    zeqterm(record);
    zeqUCloseDynlib(handle);
}

int zeqInitSync(void) {
    return 0;
}
void zeqTermSync(void) {}
uint64_t zeqGetZeqGlobalSize(void) {
    return sizeof(ZeqGlobal);
}
