// The one program behind every call that walks a value.
//
// Encoding, decoding, comparing, copying, checking and printing differ in their walk only. What surrounds it
// is here: take over the caller's state, trap memory faults when asked, run the walk, and on any failure
// release exactly what was opened since, whatever the error was.
#pragma once

#include <type_traits>
#include <utility>

#include "core/savepoint.h"

namespace qorvun {

struct CallPlan {
    uint32_t operation;  // RunningOperation
    bool trap = false;
    ErrorRoutine errorRoutine = zeqDenError;
    // A nested decoding leaves records in work memory that the outer call still needs.
    bool leavesRecords = false;
    // A service gives the running operation back; after encoding and decoding it tells what the last call
    // was.
    bool isService = false;
    // Runs on failure, while the memory of the call is still there.
    void (*failed)(World&, void* state, int code) = nullptr;
};

using CallBody = int (*)(World&, void* state);

// The body's result, or the code of the row that ended it. A failure during the clean-up gives 18.
int run_call(World& world, const CallPlan& plan, CallBody body, void* state);

template <class Body>
int run_call(World& world, const CallPlan& plan, Body&& body) {
    using Plain = std::remove_reference_t<Body>;
    return run_call(
        world, plan, [](World& w, void* state) -> int { return (*static_cast<Plain*>(state))(w); },
        const_cast<void*>(static_cast<const void*>(&body)));
}

// For exported functions that walks call too: what the body raises passes on to the walk. Outside of calls,
// and in a function of the application, it becomes the failure value.
template <class Result, class Body>
Result pass_in_call(World& world, Result failure, Body&& body) {
    try {
        return body();
    } catch (const Raised&) {
        if (world.in_call() && !world.mode.application) throw;
        return failure;
    }
}

// Puts back what the innermost call found.
void leave_call(World& world);

// Whether a service without call flags of its own traps faults.
inline bool services_trap(const World& world) {
    return !((world.record->encodingFlags | world.record->decodingFlags) & NOTRAPPING);
}

// The type that a PDU number names, or none. Decoders pass over the internal flag that makes it a type index.
TypeRef find_pdu(const World& world, int64_t pdunum, bool decoding = false);

// Counts levels of nested values; too many end the call.
class NestingLevel {
public:
    NestingLevel(World& world, Kind kind) : world_(world), counted_(counts(world, kind)) {
        if (counted_) enter();
    }
    ~NestingLevel() {
        if (counted_) --world_.call.seqSetDepth;
    }
    NestingLevel(const NestingLevel&) = delete;
    NestingLevel& operator=(const NestingLevel&) = delete;

private:
    static bool counts(const World& world, Kind kind) {
        const Family family = traits_of(kind).family;
        return (world.seqSetLimit || world.checkMaxNesting) &&
               (kind == Kind::Set || kind == Kind::Sequence || family == Family::Choice ||
                family == Family::SetOf || family == Family::SequenceOf);
    }
    void enter();

    World& world_;
    bool counted_;
};

// The same for strings that are encoded in nested segments.
class SegmentLevel {
public:
    explicit SegmentLevel(World& world) : world_(world) {
        if (world.constructedLimit && ++world.call.constructedDepth > world.constructedLimit)
            fail(world, Row::StringNestingExceeded);
    }
    ~SegmentLevel() {
        if (world_.constructedLimit) --world_.call.constructedDepth;
    }
    SegmentLevel(const SegmentLevel&) = delete;
    SegmentLevel& operator=(const SegmentLevel&) = delete;

private:
    World& world_;
};

}  // namespace qorvun
