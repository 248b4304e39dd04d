#include "core/trap.h"

#include <ucontext.h>

#include <csetjmp>
#include <csignal>
#include <cstdlib>
#include <mutex>
#include <utility>

#include "core/call.h"
#include "core/frame.h"
#include "core/read_again.h"
#include "core/restore.h"
#include "qorvun/return_codes.h"

namespace qorvun {

struct Trap {
    enum Report : uint8_t { None, AtFault, BehindJump };

    Trap(World* trapped, Trap* around)
        : world(trapped),
          call(trapped ? trapped->openCalls : nullptr),
          path(trapped ? trapped->call.errorContext : nullptr),
          outer(around) {}

    World* world;
    const OpenCallState* call;  // the innermost one that survives a jump to the target
    const ContextFrame* path;   // and its path
    Trap* outer;
    Report report = None;
    sigjmp_buf target;
};

constinit thread_local Trap* innermostTrap = nullptr;

namespace {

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

// The same fault once more, where every part of the value has a frame. None when the value can be read, or
// has been tried already.
int repeat_fault(World& world) {
    struct Reading {
        World& world;
        const ValueRef* value;
    } reading{world, std::exchange(world.mode.value, nullptr)};
    if (!reading.value) return 0;
    const Restore path(world.call.errorContext);
    while (world.call.errorContext && world.call.errorContext->kind != FrameKind::Root)
        world.call.errorContext = world.call.errorContext->parent;
    return run_trapped(
        &world,
        [](void* state) {
            const auto& [where, value] = *static_cast<const Reading*>(state);
            read_again(where, *value);
            return 0;
        },
        &reading);
}

// A position is found by reading the text again, and that may be what can't be read.
void forget_unreadable_text(World& world) {
    PositionSource& positions = world.mode.positions;
    const auto find = [](void* source) {
        const auto& [position_in, reader] = *static_cast<const PositionSource*>(source);
        position_in(reader);
        return 0;
    };
    if (positions.find && run_trapped(nullptr, find, &positions)) positions = {};
}

// Codecs give simple values no frame of their own, so the innermost one tells which component or element it
// was.
int report_fault(World& world, int signal) {
    if (const int code = repeat_fault(world)) return code;
    forget_unreadable_text(world);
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
    return ZEQ_MEMORY_FAULT;
}

// The jump passes over calls that run inside the trapped one.
[[noreturn]] void leave(Trap& trap, int code) {
    if (trap.world)
        while (trap.world->openCalls != trap.call) leave_call(*trap.world);
    siglongjmp(trap.target, code);
}

[[noreturn]] void report_and_leave(int signal) {
    Trap& trap = *innermostTrap;
    leave(trap, report_fault(*trap.world, signal));
}

// When the handler returns, the thread goes on as if the faulting instruction had called `next`.
void call_from_fault(ucontext_t& context, void (*next)(int), int argument) {
    constexpr greg_t kRedZone = 128, kDirectionFlag = 0x400;
    auto& registers = context.uc_mcontext.gregs;
    registers[REG_RSP] = ((registers[REG_RSP] - kRedZone) & -16) - 8;  // where a return address would lie
    registers[REG_RIP] = reinterpret_cast<greg_t>(next);
    registers[REG_RDI] = argument;
    registers[REG_EFL] &= ~kDirectionFlag;
    if (const fpregset_t x87 = context.uc_mcontext.fpregs) x87->ftw = 0;  // its stack is empty
}

// Whether the thread has used up its stack. Memory that isn't there begins near the stack pointer then.
bool lacks_stack(const siginfo_t& info, const ucontext_t& context) {
    constexpr greg_t kLargestFrame = 64 * 1024;
    return std::abs(reinterpret_cast<greg_t>(info.si_addr) - context.uc_mcontext.gregs[REG_RSP]) <
           kLargestFrame;
}

// A report reads the path to the value from the frames of the fault, calls hooks and prints, for which a
// signal stack may be too small. So it is made when the handler has returned, below those frames; or behind
// the jump, without the path, if the thread has no stack left.
void on_fault(int signal, siginfo_t* info, void* address) {
    Trap* const trap = innermostTrap;
    if (!trap) return pass_on(signal, info, address);
    if (!trap->world) leave(*trap, ZEQ_MEMORY_FAULT);
    auto& context = *static_cast<ucontext_t*>(address);
    if (trap->report != Trap::BehindJump && lacks_stack(*info, context)) {
        trap->report = Trap::BehindJump;
        leave(*trap, -signal);
    }
    if (trap->report != Trap::None) leave(*trap, signal);
    trap->report = Trap::AtFault;
    call_from_fault(context, report_and_leave, signal);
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
    if (code == 0) return body(state);
    if (code > 0) return code;
    trap.world->call.errorContext = trap.path;
    trap.world->mode.positions = {};  // their reader has gone, too
    trap.world->mode.value = nullptr;
    return report_fault(*trap.world, -code);
}

}  // namespace

int run_trapped(World* world, TrappedBody body, void* state) {
    const Handlers handlers;
    Trap trap(world, innermostTrap);
    innermostTrap = &trap;
    struct Leave {
        ~Leave() { innermostTrap = innermostTrap->outer; }
    } const leave;
    return run_to_target(trap, body, state);
}

}  // namespace qorvun
