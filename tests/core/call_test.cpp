// Whatever ends a call, the world is as it was before.
#include "core/call.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <xmmintrin.h>

#include <cfenv>
#include <csignal>
#include <thread>

#include "core/frame.h"
#include "core/trap.h"
#include "model/value.h"
#include "qorvun/link.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// Stands for a decoder's call that asks for memory faults to be trapped and names no clean-up of
// its own.
constexpr CallPlan kTrapped{.operation = ZEQ_DECODING, .trap = true};

// An address that faults in sanitized builds too.
volatile char* forbidden() {
    // Mapped on the first call and kept until the process ends; if the page were unmapped, a later
    // mapping could take its address and the read would succeed.
    static void* const page = mmap(nullptr, 4096, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return static_cast<char*>(page);
}

// The pointee is volatile, so the compiler has to make the read although nothing needs its value.
constexpr auto fault = [](World&) -> int { return *forbidden(); };

// Looks at what walk leaves open: its frame, its nesting level, the memory it took and the
// checking mode. It is called between runs on the same world, so a leftover shows right after the
// ending that caused it.
void expect_at_rest(World& world) {
    EXPECT_FALSE(world.in_call());
    EXPECT_EQ(world.call.errorContext, nullptr);
    EXPECT_EQ(world.call.seqSetDepth, 0u);
    EXPECT_EQ(world.work.mark.next, world.work.own);
    EXPECT_EQ(world.decoded.count, 0u);
    EXPECT_FALSE(world.mode.checking);
}

// Takes memory of each sort and nests, as a decoder does, before `end` ends the walk.
template <class End>
auto walk(End end) {
    // Copies `end`, since the closure is used after walk has returned and its parameter is gone.
    return [=](World& w) {
        // The frame and the level stay open until `end` is through, so each ending meets a call
        // with an error context and a nesting depth of its own.
        const Frame frame(w, nullptr, FrameKind::Root);
        const NestingLevel level(w, Kind::Sequence);
        // Nothing in the walk takes back this setting or the memory below, so expect_at_rest holds
        // only if run_call does it.
        w.mode.checking = true;
        dopenOut(w, nullptr, 0, 0);
        dallcOut(w, 10);
        allcWork(w, 100'000);
        return end(w);
    };
}

TEST(Calls, LeaveNothingBehindWhenTheyFail) {
    TestWorld world({integer()});
    const auto run = [&](auto end) { return run_call(world.core(), kTrapped, walk(end)); };

    // The return type is spelled out because a body that only fails or throws would be deduced as
    // void, and the walk has to hand on an int.
    EXPECT_EQ(run([](World& w) -> int { fail(w, Row::NotImplemented); }), 25);
    expect_at_rest(world.core());
    // Becomes code 8, whereas the std::string thrown further down passes through run_call to the
    // caller; the clean-up is due either way.
    EXPECT_EQ(run([](World&) -> int { throw std::bad_alloc(); }), 8);
    expect_at_rest(world.core());
    // A nonzero code that is simply returned is a failure too: it comes back unchanged and the
    // decoded memory is still given up.
    EXPECT_EQ(run([](World&) { return 17; }), 17);
    expect_at_rest(world.core());
    EXPECT_EQ(run(fault), 14);
    expect_at_rest(world.core());
    // An application's own hook throws.
    EXPECT_THROW(run([](World&) -> int { throw std::string("mine"); }), std::string);
    expect_at_rest(world.core());
    // A fault passes over the calls inside the one that traps it.
    EXPECT_EQ(run([](World& w) { return run_call(w, {.operation = ZEQ_CHECKING}, walk(fault)); }), 14);
    expect_at_rest(world.core());
    // The inner call ran as ZEQ_CHECKING and was cut off, yet the world must name the outer call's
    // operation again.
    EXPECT_EQ(zeqCallerIsDecoder(world), ZEQ_DECODING);
}

// Numbers mean the same whatever a program has set for its own, which it finds as it was.
TEST(Calls, ComputeWithTheUsualSettings) {
    TestWorld world({integer()});
    const unsigned usual = _mm_getcsr();
    const auto expect_usual = [](auto end) {
        return [=](World& w) {
            // Volatile, so that the sums are done at run time under the settings in force and not
            // folded by the compiler.
            volatile double large = 1e300, tenth = 0.1, small = 1e-310;
            // With the program's own exceptions still enabled, this overflow would raise SIGFPE
            // instead of giving infinity.
            EXPECT_GT(large * large, large);
            // Three times the double nearest 0.1 lies halfway between two doubles. To nearest it
            // goes to 0.30000000000000004, rounded down it would be 0.3; the negative product on
            // the next line tells rounding up apart in the same way.
            EXPECT_EQ(tenth * 3, 0.30000000000000004);
            EXPECT_EQ(-tenth * 3, -0.30000000000000004);
            EXPECT_EQ(strtod("1E-320", nullptr), 1e-320);  // goes by another unit's rounding
            // 5e-311 is subnormal, so it would read as 0 if the program's flushing to zero were
            // still on.
            EXPECT_GT(small / 2, 0);
            return end(w);
        };
    };
    constexpr unsigned kFlushesToZero = 0x8040;
    for (const int rounding : {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD}) {
        fesetround(rounding);
        feraiseexcept(FE_OVERFLOW);  // stays pending in the x87 unit, for whoever waits for that
        // Enabled after the flag has been raised; the other way round feraiseexcept would itself
        // bring the signal.
        feenableexcept(FE_OVERFLOW | FE_INVALID);
        _mm_setcsr(_mm_getcsr() | kFlushesToZero);
        // Read last, so that it holds the rounding, the enabled exceptions and the flushing
        // together.
        const unsigned own = _mm_getcsr();
        const auto run = [&](auto end) {
            const int code = run_call(world.core(), kTrapped, expect_usual(end));
            EXPECT_EQ(_mm_getcsr(), own);
            EXPECT_EQ(fegetround(), rounding);
            return code;
        };
        EXPECT_EQ(run([](World&) { return 0; }), 0);
        EXPECT_EQ(run([](World& w) -> int { fail(w, Row::NotImplemented); }), 25);
        EXPECT_EQ(run(fault), 14);
        EXPECT_THROW(run([](World&) -> int { throw std::string("mine"); }), std::string);
        // The exception left `run` before its own checks, so the register is compared here once
        // more.
        EXPECT_EQ(_mm_getcsr(), own);
        // Without this the enabled exceptions and the flushing would reach the next round and the
        // tests after it.
        fesetenv(FE_DFL_ENV);
        _mm_setcsr(usual);
    }
}

TEST(Calls, FailingCleanUpEndsThemWith18) {
    TestWorld world({integer()});
    // The walk returns 5, a failure, and so the clean-up is called. One that does nothing leaves
    // the 5; one that fails or faults replaces it with 18, even where a fault elsewhere would give
    // 14.
    const auto run = [&](void (*failed)(World&, void*, int)) {
        const CallPlan plan{.operation = ZEQ_DECODING, .trap = true, .failed = failed};
        const int code = run_call(world.core(), plan, walk([](World&) { return 5; }));
        expect_at_rest(world.core());
        return code;
    };
    EXPECT_EQ(run([](World&, void*, int) {}), 5);
    EXPECT_EQ(run([](World& w, void*, int) { fail(w, Row::NotImplemented); }), 18);
    EXPECT_EQ(run([](World& w, void*, int) { fault(w); }), 18);
}

TEST(Calls, CountNestedValues) {
    TestWorld world({integer()});
    zeqSetSeqSetNestingLimit(world, 2);
    const auto nest = [&](unsigned levels, Kind kind) {
        return run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World& w) {
            // A lambda cannot name itself, so it is handed itself as its first argument. The
            // levels stay alive until the innermost step returns, so nest(3, ...) has three open
            // at once.
            const auto inner = [&](auto& self, unsigned left) -> void {
                if (!left) return;
                const NestingLevel level(w, kind);
                self(self, left - 1);
            };
            inner(inner, levels);
            return 0;
        });
    };
    EXPECT_EQ(nest(2, Kind::Sequence), 0);
    // With a limit of 2 the third level fails with 109, but three of Kind::EmbeddedPdv pass, as
    // that kind does not count against the limit.
    EXPECT_EQ(nest(3, Kind::SetOfLinked), 109);
    EXPECT_EQ(nest(3, Kind::EmbeddedPdv), 0);

    // A limit of 0 means none: nine levels pass. The greatest depth stays 0 until
    // zeqSetCheckForMaxNesting asks for it.
    zeqSetSeqSetNestingLimit(world, 0);
    EXPECT_EQ(nest(9, Kind::Choice), 0);
    EXPECT_EQ(zeqGetMaxNesting(world), 0u);
    zeqSetCheckForMaxNesting(world, 1);
    EXPECT_EQ(nest(9, Kind::Choice), 0);
    EXPECT_EQ(zeqGetMaxNesting(world), 9u);
}

// ---- memory faults

void ours(int) {}

TEST(Traps, TurnFaultsIntoErrorsAgainAndAgain) {
    struct sigaction before {
    }, mine{}, after{};
    mine.sa_handler = ours;
    sigaction(SIGSEGV, &mine, &before);

    const auto fail_twice = [] {
        TestWorld world({integer()});
        // Repeated because a signal left blocked after the first fault would kill the process at
        // the second.
        for (int i = 0; i < 100; ++i) {
            EXPECT_EQ(run_call(world.core(), kTrapped, fault), 14);
            EXPECT_EQ(world.message(), "E0014S: A memory-violation error occurred, signal 11.");
        }
    };
    // Signal handlers belong to the whole process, so two threads that trap at the same time share
    // them.
    std::thread other(fail_twice);
    fail_twice();
    other.join();

    // Reads back the handler in force while it puts the first one back; both threads have ended,
    // so it has to be `ours` again.
    sigaction(SIGSEGV, &before, &after);
    EXPECT_EQ(after.sa_handler, ours);
}

TEST(Traps, NameTheComponentWhoseAddressIsWrong) {
    const Type rec = sequence("Rec", {{"a", ia5(Store::Terminated).pointer()}});
    const Type list = sequence_of(rec).named("List");
    TestWorld world({list, rec}, {.links = {zeqLinkBer}});
    void* value = world.make(list, "{{a \"x\"}, {a \"y\"}}");
    const ValueRef component = (*Components(Elements(world.ref(list, value))[1]).begin()).value;
    const auto good = load<void*>(component.place);
    // The encoder follows this pointer to reach the string. Index 1 above is the second element,
    // which the message counts as #2.
    store(component.place, forbidden());
    zeqSetEncodingFlags(world, TRAPPING);
    DataBuffer output{};
    EXPECT_EQ(zeqEncode(world, world.pdu(list), value, &output), 14);
    EXPECT_EQ(world.message(),
              "E0014S: A memory-violation error occurred, signal 11; "
              "check field 'a' (type: IA5String) of element #2 (type: Rec) PDU #1 'List'.");
    store(component.place, good);
}

TEST(Traps, AFaultInTheReportEndsTheCallToo) {
    TestWorld world({integer()});
    world->runtimeContext->errorHook = [](ZeqGlobal*) -> int { return *forbidden(); };
    // The hook faults while the first fault is being reported, and the call then gives the
    // signal's number instead of 14. A hook that throws, as below, leaves the 14.
    EXPECT_EQ(run_call(world.core(), kTrapped, walk(fault)), SIGSEGV);
    expect_at_rest(world.core());

    world->runtimeContext->errorHook = [](ZeqGlobal*) -> int { throw 1; };
    EXPECT_EQ(run_call(world.core(), kTrapped, walk(fault)), 14);
    expect_at_rest(world.core());
}

// Calls a function on a thread with a signal stack of 8 KB, which was usual for long, above a page that
// nobody may touch.
template <class Function>
void with_small_signal_stack(Function function) {
    constexpr size_t kPage = 4096, kStack = 8192;
    void* const room =
        mmap(nullptr, kPage + kStack, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    // Stacks grow downwards, so a handler that needs more than its 8 KB runs into this page
    // instead of overwriting other memory unnoticed.
    mprotect(room, kPage, PROT_NONE);
    // A signal stack belongs to one thread, hence a thread of its own, which is joined before the
    // memory is unmapped.
    std::thread([&] {
        const stack_t own{static_cast<char*>(room) + kPage, 0, kStack};
        sigaltstack(&own, nullptr);
        function();
    }).join();
    munmap(room, kPage + kStack);
}

TEST(Traps, ReportOnTheStackOfTheCall) {
    with_small_signal_stack([] {
        TestWorld world({integer()});
        world->runtimeContext->errorHook = [](ZeqGlobal*) -> int {
            // Twice the size of the signal stack: the hook can finish only if it runs on the
            // call's own stack, after the handler has been left.
            volatile char large[16 * 1024];
            large[0] = 0;
            return large[0];
        };
        EXPECT_EQ(run_call(world.core(), kTrapped, fault), 14);
    });
}

int recurse(volatile const char* outer) {
    volatile char room[500];
    room[0] = outer[0];
    // room[0] is 0 when the text is empty, so this goes on until the stack ends. The addition
    // after the call keeps the compiler from turning the recursion into a loop.
    return room[0] ? 0 : recurse(room) + room[0];
}

TEST(Traps, ReportTheEndOfTheStackToo) {
    // With the thread's own stack used up, the handler has nowhere to run but the signal stack.
    with_small_signal_stack([] {
        TestWorld world({integer()});
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(run_call(world.core(), kTrapped, walk([](World&) { return recurse(""); })), 14);
            EXPECT_EQ(world.message(), "E0014S: A memory-violation error occurred, signal 11.");
            expect_at_rest(world.core());
        }
    });
}

TEST(Traps, CloseACallOfAnotherWorldThatTrapsNothing) {
    TestWorld outer({integer()}), inner({integer()});
    int code = 0;
    EXPECT_EQ(run_call(outer.core(), kTrapped,
                       [&](World&) {
                           // Asks for no trap itself, but runs inside a call that does. As its
                           // world is another one, the fault ends this call alone and the outer
                           // one goes on to return 0.
                           code = run_call(inner.core(), {.operation = ZEQ_ENCODING}, walk(fault));
                           return 0;
                       }),
              0);
    EXPECT_EQ(code, 14);
    expect_at_rest(inner.core());
}

// A fault on a thread that traps nothing goes to whoever handled it before.
TEST(Traps, LeaveOtherFaultsToOthers) {
    static thread_local int heard = 0;
    struct sigaction before {
    }, mine{};
    mine.sa_handler = [](int) { ++heard; };
    // Installed before the call, so that it is the handler which trapping finds and has to pass
    // the signal on to.
    sigaction(SIGBUS, &mine, &before);

    TestWorld world({integer()});
    const int code = run_call(world.core(), kTrapped, [](World&) {
        int heardThere = 0;
        std::thread([&] {
            raise(SIGBUS);
            // `heard` is kept per thread and raise signals the calling thread, so the count has to
            // be read here; it then leaves as the call's code, 1 for one signal.
            heardThere = heard;
        }).join();
        return heardThere;
    });
    EXPECT_EQ(code, 1);
    sigaction(SIGBUS, &before, nullptr);
}

}  // namespace
}  // namespace qorvun::test
