#include "core/call.h"

#include <new>

#include "core/trap.h"

namespace qorvun {

namespace {

constexpr int kCleanUpFailed = 18;

// Puts back what the caller had, on every way out: the body may also end by an exception of the application's
// own.
class OpenCall {
public:
    OpenCall(World& world, const CallPlan& plan, void* state)
        : world_(world),
          plan_(plan),
          state_(state),
          outermost_(world.callDepth++ == 0),
          start_(world),
          mode_(world.mode),
          operation_(world.record->runningOperation),
          pduNumber_(world.record->pduNumber) {
        world.mode = {.errorRoutine = plan.errorRoutine, .nestedCall = mode_.nestedCall};
        world.record->runningOperation = plan.operation;
    }

    ~OpenCall() {
        if (!closed_) close(kCleanUpFailed);
    }

    int close(int code) {
        closed_ = true;
        if (code) {
            code_ = code;
            // One after the other, so that a failing report leaks nothing.
            const bool reported =
                !plan_.failed || guarded([](OpenCall& c) { c.plan_.failed(c.world_, c.state_, c.code_); });
            const bool undone = guarded([](OpenCall& c) { c.start_.rollback(); });
            if (!reported || !undone) code = kCleanUpFailed;
        } else if (outermost_ || !plan_.leavesRecords) {
            release_work(world_, start_.work());
        }
        if (outermost_) world_.call = {};
        --world_.callDepth;
        world_.mode = mode_;
        if (!outermost_ || plan_.isService) {
            world_.record->runningOperation = operation_;
            world_.record->pduNumber = pduNumber_;
        }
        return code;
    }

private:
    template <class Step>
    bool guarded(Step) {
        const auto step = [](void* call) -> int {
            try {
                Step{}(*static_cast<OpenCall*>(call));
                return 0;
            } catch (const Raised&) {
                return kCleanUpFailed;
            }
        };
        return (plan_.trap ? run_trapped(nullptr, step, this) : step(this)) == 0;
    }

    World& world_;
    const CallPlan& plan_;
    void* state_;
    bool outermost_;
    Savepoint start_;
    CallMode mode_;
    uint32_t operation_;
    uint32_t pduNumber_;
    int code_ = 0;
    bool closed_ = false;
};

struct Walk {
    World& world;
    CallBody body;
    void* state;
};

int run_walk(void* state) {
    const Walk& walk = *static_cast<Walk*>(state);
    int code;
    try {
        return walk.body(walk.world, walk.state);
    } catch (const Raised& raised) {
        code = raised.code;
    } catch (const std::bad_alloc&) {
        code = static_cast<int>(message(Row::OutOfMemory).returnCode);
    }
    const uint32_t first = walk.world.mode.firstError;
    return first ? static_cast<int>(first) : code;
}

}  // namespace

int run_call(World& world, const CallPlan& plan, CallBody body, void* state) {
    OpenCall call(world, plan, state);
    Walk walk{world, body, state};
    return call.close(plan.trap ? run_trapped(&world, run_walk, &walk) : run_walk(&walk));
}

TypeRef find_pdu(const World& world, int64_t pdunum, bool decoding) {
    const ControlTable& table = *world.schema.table;
    if (world.record->internalFlags & 0x2 && !decoding)
        return pdunum >= 0 && pdunum < table.typeCount ? world.type(static_cast<unsigned>(pdunum))
                                                       : TypeRef{};
    if (pdunum < 1) return {};
    if (world.record->presetDecodingFlags & PRESET_TYPES_BY_INDEX)
        return pdunum < table.typeCount ? world.type(static_cast<unsigned>(pdunum)) : TypeRef{};
    if (pdunum > table.pduCount || table.pduMap[pdunum - 1] == kNoType) return {};
    return world.type(table.pduMap[pdunum - 1]);
}

void NestingLevel::enter() {
    const uint32_t depth = ++world_.call.seqSetDepth;
    if (world_.seqSetLimit && depth > world_.seqSetLimit) fail(world_, Row::NestingExceeded);
    if (world_.checkMaxNesting && depth > world_.maxNestingReached) world_.maxNestingReached = depth;
}

}  // namespace qorvun
