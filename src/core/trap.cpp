#include "core/trap.h"

#include <csetjmp>
#include <csignal>
#include <mutex>

namespace qorvun {

namespace {

struct Trap {
    sigjmp_buf target;
    World* world = nullptr;
    bool reporting = false;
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
        ::signal(signal,
                 SIG_DFL);  // the faulting instruction runs again and ends the process as it would have
    }
}

void on_fault(int signal, siginfo_t* info, void* context) {
    Trap* trap = innermost;
    if (!trap) return pass_on(signal, info, context);
    if (trap->reporting) siglongjmp(trap->target, signal);
    trap->reporting = true;
    if (trap->world) {
        const int64_t number = signal;
        trap->world->mode.errorRoutine(*trap->world, Row::MemoryViolation, &number);
    }
    siglongjmp(trap->target, static_cast<int>(message(Row::MemoryViolation).returnCode));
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
    Trap trap;
    trap.world = world;
    Trap* const outer = innermost;
    innermost = &trap;
    struct Restore {
        Trap* outer;
        ~Restore() { innermost = outer; }
    } const restore{outer};
    return run_to_target(trap, body, state);
}

}  // namespace qorvun
