#include "core/trap.h"

#include <csetjmp>
#include <csignal>
#include <mutex>

#include "core/call.h"
#include "core/frame.h"
#include "core/restore.h"

namespace qorvun {

namespace {

struct Trap {
    Trap(World* trapped, Trap* around)
        : world(trapped), call(trapped ? trapped->openCalls : nullptr), outer(around) {}

    World* world;
    const OpenCallState* call;  // the innermost one that survives a jump to the target
    Trap* outer;
    bool reporting = false;
    sigjmp_buf target;
};

// A handler must not allocate, so the variable has its place from the start.
[[gnu::tls_model("initial-exec")]] thread_local Trap* innermost = nullptr;

constexpr int kFaults[] = {SIGSEGV, SIGBUS};

std::mutex installing;
int trappedCalls = 0;
struct sigaction earlier[std::size(kFaults)];

// A fault that isn't ours goes to whoever handled it before.
void pass_on(int signal, siginfo_t* info, void* context) {
    const struct sigaction& action = earlier[signal == SIGBUS];
    if (action.sa_flags & SA_SIGINFO) {
        action.sa_sigaction(signal, info, context);
    } else if (action.sa_handler != SIG_DFL && action.sa_handler != SIG_IGN) {
        action.sa_handler(signal);
    } else {
        ::signal(signal, SIG_DFL);  // the faulting instruction runs again and ends the process
    }
}

// The frames of the fault are still alive here, so the message can name the path to the value. Codecs give
// simple values no frame of their own, so the innermost one tells which component or element it was.
void report_fault(World& world, int signal) {
    const int64_t number = signal;
    const Restore restore(world.call.errorContext);
    const ContextFrame* const around = world.call.errorContext;
    ContextFrame value{around, nullptr};
    if (around && around->kind != FrameKind::Root && around->number) {
        if (around->child) value.type = &world.type(around->child->type).record();
        world.call.errorContext = &value;
    }
    try {
        world.mode.errorRoutine(world, Row::MemoryViolation, &number);
    } catch (...) {
        // An application's hook has thrown. No exception can pass the faulting instruction.
    }
}

void on_fault(int signal, siginfo_t* info, void* context) {
    Trap* trap = innermost;
    if (!trap) return pass_on(signal, info, context);
    int code = signal;
    if (!trap->reporting) {
        trap->reporting = true;
        if (trap->world) report_fault(*trap->world, signal);
        code = static_cast<int>(message(Row::MemoryViolation).returnCode);
    }
    // The jump passes over calls that run inside the trapped one.
    if (trap->world)
        while (trap->world->openCalls != trap->call) leave_call(*trap->world);
    siglongjmp(trap->target, code);
}

class Handlers {
public:
    Handlers() {
        const std::lock_guard lock(installing);
        if (trappedCalls++ > 0) return;
        struct sigaction ours {};
        ours.sa_sigaction = on_fault;
        ours.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;  // nothing stays blocked after a jump
        for (size_t i = 0; i < std::size(kFaults); ++i) sigaction(kFaults[i], &ours, &earlier[i]);
    }
    ~Handlers() {
        const std::lock_guard lock(installing);
        if (--trappedCalls > 0) return;
        for (size_t i = 0; i < std::size(kFaults); ++i) {
            struct sigaction current;
            sigaction(kFaults[i], nullptr, &current);
            const bool stillOurs = (current.sa_flags & SA_SIGINFO) && current.sa_sigaction == on_fault;
            if (stillOurs) sigaction(kFaults[i], &earlier[i], nullptr);
        }
    }
};

// Stands alone, since a jump back leaves the variables of the function that called sigsetjmp uncertain.
[[gnu::noinline]] int run_to_target(Trap& trap, TrappedBody body, void* state) {
    const int code = sigsetjmp(trap.target, 0);
    return code ? code : body(state);
}

}  // namespace

int run_trapped(World* world, TrappedBody body, void* state) {
    const Handlers handlers;
    Trap trap(world, innermost);
    innermost = &trap;
    struct Leave {
        ~Leave() { innermost = innermost->outer; }
    } const leave;
    return run_to_target(trap, body, state);
}

bool traps_faults() {
    return innermost;
}

}  // namespace qorvun
