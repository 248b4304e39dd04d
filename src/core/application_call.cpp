/*
 * Runs a function of the application inside a walk and brings a failed request for work memory
 * back out of it. with_jump_target sets the jump target and makes the call; ZeqSafeWorkMalloc,
 * called from within, stores the failure there and jumps; with_jump_target then throws it again.
 * ApplicationTurn keeps the walk's state aside meanwhile.
 */
#include "core/application_call.h"

#include "core/memory/memory.h"

namespace qorvun {

namespace {

// Stands alone, since a jump back leaves the variables of the function that called setjmp uncertain.
[[gnu::noinline]] bool completes(ApplicationCall& application, void (*call)(void*), void* state) {
    // setjmp gives 0 at first, and 1 when ZeqSafeWorkMalloc jumps back here.
    if (setjmp(application.walk)) return false;
    call(state);
    return true;
}

// `size` is asked for; `piece` is the answer, which is returned, too.
struct WorkRequest {
    uint64_t size;
    void* piece;
};

void* serve(World& world, WorkRequest& request) {
    const uint64_t blockSize = world.record->blockSize;
    if (request.size == 0) fail(world, Row::ZeroBytesRequested);
    // A block size of 0 sets no limit here.
    if (blockSize && request.size > blockSize) fail(world, Row::BlockTooLarge, request.size);
    return request.piece = allcWork(world, request.size);
}

}  // namespace

ApplicationTurn::ApplicationTurn(World& world)
    : SettingsMark(world),
      inApplication_(world.mode.inApplication),
      hooks_(world.record->userHookTable),
      operation_(world.record->runningOperation),
      decodingLength_(world.record->decodingLength),
      decodingLimit_(world.decodingLimit),
      bytesConsumed_(world.record->bytesConsumed),
      padBits_(world.padBits) {
    // The members have copied the walk's state by now, so the record may change. With the
    // application's settings back in the record, the world's copy is emptied, which means that the
    // record has them.
    world.mode.inApplication = true;
    if (ofApplication_) set(*ofApplication_);
    world.applicationSettings.reset();
}

void with_jump_target(World& world, void (*call)(void*), void* state) {
    ApplicationCall application;
    // Calls may nest: the outer target comes back on return and also when the failure is thrown
    // below.
    const Restore target(world.mode.application);
    const Restore inApplication(world.mode.inApplication);
    world.mode.application = &application;
    world.mode.inApplication = true;
    if (!completes(application, call, state)) throw application.raised;
}

}  // namespace qorvun

using namespace qorvun;

void* ZeqSafeWorkMalloc(ZeqGlobal* record, void* request) {
    World* world = world_of(record);
    // Without a target there is nowhere to jump to, so the caller gets null.
    if (!world || !world->mode.application) return nullptr;
    ApplicationCall& application = *world->mode.application;
    try {
        return serve(*world, *static_cast<WorkRequest*>(request));
    } catch (const Raised& raised) {
        application.raised = raised;
    }
    longjmp(application.walk, 1);  // the exception has ended
}
