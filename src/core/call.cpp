#include "core/call.h"

#include <xmmintrin.h>

#include <cfenv>
#include <new>

#include "core/application_call.h"
#include "core/inner_call.h"
#include "core/process_wide.h"
#include "core/restore.h"
#include "core/trap.h"
#include "qorvun/variables.h"

namespace qorvun {

namespace {

// What _mm_getcsr gives when numbers are rounded to the nearest, none is a fault and denormal ones count.
constexpr unsigned kUsualArithmetic = _MM_MASK_MASK;

// In force while it lives, whatever the program has set for its own numbers.
class UsualArithmetic {
public:
    explicit UsualArithmetic(unsigned found) : found_(found), rounds_(found & _MM_ROUND_MASK) {
        // The C library reads numbers by the rounding of the x87 unit. Setting that takes longer, and only
        // the whole environment can be changed without a fault for what the program has left pending there.
        if (rounds_) {
            std::fegetenv(&environment_);
            std::fesetenv(FE_DFL_ENV);
        }
        _mm_setcsr(kUsualArithmetic);
    }
    ~UsualArithmetic() {
        if (rounds_) std::fesetenv(&environment_);
        _mm_setcsr(found_);
    }
    UsualArithmetic(const UsualArithmetic&) = delete;
    UsualArithmetic& operator=(const UsualArithmetic&) = delete;

private:
    const unsigned found_;
    const bool rounds_;
    std::fenv_t environment_;
};

// A fault jumps past whoever would put the record's settings back.
[[gnu::noinline]] int run_trapped_step(World& world, World* reported, TrappedBody body, void* state) {
    struct Step {
        TrappedBody body;
        void* state;
        bool hasEnded = false;

        int run() {
            const int code = body(state);
            hasEnded = true;
            return code;
        }
    } step{body, state};
    const SettingsMark settings(world);
    const int code = run_trapped(
        reported, [](void* address) { return static_cast<Step*>(address)->run(); }, &step);
    if (!step.hasEnded) settings.put_back();
    return code;
}

// Where a call begins that isn't nested. It finds nothing that it would have to keep.
class FreshStart {
public:
    explicit FreshStart(World& world)
        : world_(world), work_(world.work.mark), depth_(world.call.seqSetDepth) {}

    const CallMode& mode() const {
        static constexpr CallMode kBetweenCalls;
        return kBetweenCalls;
    }
    void cut_path() const { world_.call.errorContext = nullptr; }
    void rollback() const {
        drcovObj(world_, 0);
        release_loose_pieces(world_);
        release_work(world_, work_);
    }

    void end(int code) const {
        release_loose_pieces(world_);
        if (!code) release_work(world_, work_);  // else the rollback has, where a fault is trapped
        world_.call = {.seqSetDepth = depth_};
        world_.xmlWork = {};
        if (world_.messageOf == MessageOf::InnerCall && !code) world_.record->messageBuffer[0] = 0;
        world_.messageOf = MessageOf::EarlierCall;
    }

private:
    World& world_;
    const WorkMark work_;
    const uint32_t depth_;
};

// Where a nested call begins. What it has gathered stays, unless it fails.
class NestedStart : public Savepoint {
public:
    explicit NestedStart(World& world) : Savepoint(world), mode_(world.mode) {}

    const CallMode& mode() const { return mode_; }
    void end(int) const {}

private:
    const CallMode mode_;
};

template <class Start>
class OpenCall {
public:
    OpenCall(World& world, const CallPlan& plan, void* state)
        : world_(world),
          plan_(plan),
          state_(state),
          start_(world),
          found_{world.openCalls, world.record->runningOperation, &start_.mode(), world.record->pduNumber} {
        world.openCalls = &found_;
        world.mode = {.errorRoutine = plan.errorRoutine, .nestedCall = plan.isNested};
        world.record->runningOperation = plan.operation;
    }

    // The body may also end by an exception of the application's own.
    ~OpenCall() {
        if (!closed_) close(ZEQ_INTERNAL_ERROR);
    }

    int close(int code) {
        closed_ = true;
        if (code) {
            code_ = code;
            start_.cut_path();
            world_.mode.inApplication = false;  // a fault in a function of the application has ended that
            world_.mode.application = nullptr;
            // One after the other, so that a failing report leaks nothing.
            const bool reported =
                !plan_.failed || guarded([](OpenCall& c) { c.plan_.failed(c.world_, c.state_, c.code_); });
            const bool undone = guarded([](OpenCall& c) { c.start_.rollback(); });
            if (!reported || !undone) code = ZEQ_INTERNAL_ERROR;
        }
        start_.end(code);
        if (!plan_.isNested && !plan_.isService) {
            found_.operation = world_.record->runningOperation;
            found_.pduNumber = world_.record->pduNumber;
        }
        leave_call(world_);
        return code;
    }

private:
    template <class Step>
    bool guarded(Step) {
        const auto step = [](void* call) -> int {
            try {
                Step{}(*static_cast<OpenCall*>(call));
                return 0;
            } catch (...) {
                return ZEQ_INTERNAL_ERROR;
            }
        };
        return (plan_.trap ? run_trapped_step(world_, nullptr, step, this) : step(this)) == 0;
    }

    World& world_;
    const CallPlan& plan_;
    void* state_;
    Start start_;
    OpenCallState found_;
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
        code = walk.body(walk.world, walk.state);
    } catch (const Raised& raised) {
        code = raised.code;
    } catch (const std::bad_alloc&) {
        code = static_cast<int>(message(Row::OutOfMemory).returnCode);
    }
    // A decoder that prints its messages went on after the first one.
    const uint32_t first = walk.world.mode.firstError;
    return first ? static_cast<int>(first) : code;
}

template <class Start>
[[gnu::always_inline]] inline int run_from(World& world, const CallPlan& plan, CallBody body, void* state) {
    OpenCall<Start> call(world, plan, state);
    Walk walk{world, body, state};
    return call.close(plan.trap ? run_trapped_step(world, &world, run_walk, &walk) : run_walk(&walk));
}

[[gnu::noinline]] int run_in_call(World& world, const CallPlan& plan, CallBody body, void* state) {
    if (plan.isNested) return run_from<NestedStart>(world, plan, body, state);
    return run_inner_call(world, [&] { return run_call(world, plan, body, state); });
}

[[gnu::always_inline]] inline int run_outermost(World& world, const CallPlan& plan, CallBody body,
                                                void* state) {
    const int code = run_from<FreshStart>(world, plan, body, state);
    if (world.forgetsAfterCall && !world.callsSetAside) [[unlikely]]
        change_table(world);
    return code;
}

[[gnu::cold, gnu::noinline]] int run_with_usual_arithmetic(unsigned found, World& world, const CallPlan& plan,
                                                           CallBody body, void* state) {
    const UsualArithmetic arithmetic(found);
    return run_outermost(world, plan, body, state);
}

}  // namespace

void leave_call(World& world) {
    const OpenCallState& found = *world.openCalls;
    world.mode = *found.mode;
    world.record->runningOperation = found.operation;
    world.record->pduNumber = found.pduNumber;
    world.openCalls = found.outer;
}

int run_call(World& world, const CallPlan& plan, CallBody body, void* state) {
    if (world.in_call()) return run_in_call(world, plan, body, state);
    // A call on another world traps faults around this one, and would jump past its end.
    if (!plan.trap && traps_faults()) [[unlikely]] {
        CallPlan trapped = plan;
        trapped.trap = true;
        return run_call(world, trapped, body, state);
    }
    const unsigned arithmetic = _mm_getcsr();
    if ((arithmetic & ~unsigned{_MM_EXCEPT_MASK}) != kUsualArithmetic) [[unlikely]]
        return run_with_usual_arithmetic(arithmetic, world, plan, body, state);
    return run_outermost(world, plan, body, state);
}

TypeRef find_pdu(const World& world, int64_t pdunum, bool decoding) {
    const ControlTable& table = *world.schema.table;
    if (is_set(world, kByTypeIndex) && !decoding)
        return pdunum >= 0 && pdunum < table.typeCount ? world.type(static_cast<unsigned>(pdunum))
                                                       : TypeRef{};
    if (pdunum < 1) return {};
    if (world.record->presetDecodingFlags & PRESET_TYPES_BY_INDEX)
        return pdunum < table.typeCount ? world.type(static_cast<unsigned>(pdunum)) : TypeRef{};
    if (pdunum > table.pduCount || table.pduMap[pdunum - 1] == kNoType) return {};
    return world.type(table.pduMap[pdunum - 1]);
}

void run_checker(World& world, int pdunum, void* value) {
    const Restore checking(world.mode.checking);
    world.mode.checking = true;
    const int code = process_wide(zeqConstrainFp)(world.record, pdunum, value, world.record->controlTable);
    if (code) throw Raised{world.lastErrorRow, code};
}

void check_value(World& world, const ValueRef& value) {
    if (world.mode.callFlags & NOCONSTRAIN || !world.constrainFunction) return;
    const Restore checking(world.mode.checking);
    world.mode.checking = true;
    world.constrainFunction(world, value);
}

void NestingLevel::note_depth(World& world, uint32_t depth) {
    if (world.seqSetLimit && depth > world.seqSetLimit) fail(world, Row::NestingExceeded);
    if (depth > world.maxNestingReached) world.maxNestingReached = depth;
}

}  // namespace qorvun
