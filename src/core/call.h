// The one program behind every call that walks a value.
//
// Encoding, decoding, comparing, copying, checking and printing differ in their walk only. What surrounds it
// is here: take over the caller's state, trap memory faults when asked, run the walk, and on any failure
// release exactly what was opened since, whatever the error was.
#pragma once

#include <type_traits>
#include <utility>

#include "core/process_wide.h"
#include "core/savepoint.h"
#include "qorvun/variables.h"

namespace qorvun {

struct CallPlan {
    uint32_t operation;  // RunningOperation
    bool trap = false;
    ErrorRoutine errorRoutine = zeqDenError;
    // It codes a part of the running call's value, and leaves its memory and its records to that call.
    bool isNested = false;
    // A service gives the running operation back; after encoding and decoding it tells what the last call
    // was.
    bool isService = false;
    // Runs on failure, while the memory of the call is still there.
    void (*failed)(World&, void* state, int code) = nullptr;
};

using CallBody = int (*)(World&, void* state);

// The body's result, or the code of the row that ended it. A failure during the clean-up gives 18. Inside of
// another call it is an inner call (core/inner_call.h), unless it is nested.
int run_call(World& world, const CallPlan& plan, CallBody body, void* state);

template <class Body>
int run_call(World& world, const CallPlan& plan, Body&& body) {
    using Plain = std::remove_reference_t<Body>;
    return run_call(
        world, plan, [](World& w, void* state) -> int { return (*static_cast<Plain*>(state))(w); },
        const_cast<void*>(static_cast<const void*>(&body)));
}

// A service that gives something else than a code. When it fails, that is nothing: 0 or NULL.
template <class Body>
auto run_service(World& world, Body body) {
    std::invoke_result_t<Body, World&> result{};
    run_call(world, {.operation = world.record->runningOperation, .isService = true}, [&](World& w) {
        w.record->pduNumber = 0;
        result = body(w);
        return 0;
    });
    return result;
}

// Puts back what the innermost call found.
void leave_call(World& world);

// Whether a service without call flags of its own traps faults.
inline bool services_trap(const World& world) {
    return !((world.record->encodingFlags | world.record->decodingFlags) & NOTRAPPING);
}

// The type that a PDU number names, or none. Decoders pass over the internal flag that makes it a type index.
TypeRef find_pdu(const World& world, int64_t pdunum, bool decoding = false);
// The same, where a number that names none ends the call with this row.
inline TypeRef require_pdu(World& world, int64_t pdunum, Row unknown, bool decoding = false) {
    const TypeRef type = find_pdu(world, pdunum, decoding);
    if (!type) fail(world, unknown, pdunum);
    return type;
}

void run_checker(World& world, int pdunum, void* value);

// Has the value of a running call checked by the linked constraint checker, when the call's flags let it. A
// violation ends the call.
inline void check_constraints(World& world, int pdunum, void* value) {
    if (process_wide(zeqConstrainFp) && !(world.mode.callFlags & NOCONSTRAIN) &&
        world.schema.has_constraints())
        run_checker(world, pdunum, value);
}

// The same for a part of a value, in the middle of a decoding; it lies as its parent holds it. A violation is
// raised through the error routine in force. The decoder's scopes and waiting open types stay as they are.
void check_value(World& world, const ValueRef& value);

// Counts levels of nested values, for SET, SEQUENCE, CHOICE, SET OF, SEQUENCE OF and contained values; too
// many end the call.
class NestingLevel {
public:
    NestingLevel(World& world, Kind kind)
        : world_(world), counted_(kind != Kind::EmbeddedPdv && kind != Kind::CharacterString) {
        const uint32_t depth = world.call.seqSetDepth += counted_;
        const bool isTooDeep = world.seqSetLimit && depth > world.seqSetLimit;
        if (isTooDeep || world.checkMaxNesting) [[unlikely]]
            note_depth(world, depth);
    }
    ~NestingLevel() { world_.call.seqSetDepth -= counted_; }
    NestingLevel(const NestingLevel&) = delete;
    NestingLevel& operator=(const NestingLevel&) = delete;

private:
    static void note_depth(World& world, uint32_t depth);

    World& world_;
    bool counted_;
};

}  // namespace qorvun
