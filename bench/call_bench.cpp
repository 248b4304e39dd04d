// What every call costs before its walk begins.
#include <benchmark/benchmark.h>

#include "core/call.h"
#include "qorvun/link.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// Enters the scaffold, finds the PDU, leaves.
int encode_nothing(ZeqGlobal* record, int pdunum, void*, DataBuffer*, uint32_t) {
    // Has the parameters of an encoder, so it can also stand in the coder's table below. The
    // lambda returns success without touching the value or the output.
    return run_call(*world_of(record), {.operation = ZEQ_ENCODING}, [pdunum](World& world) {
        const TypeRef type = find_pdu(world, pdunum);
        benchmark::DoNotOptimize(type);
        return 0;
    });
}

void count_allocations(benchmark::State& state, uint64_t before) {
    // The total over all rounds, not an average. `before` is read after the world is built, so its
    // setup isn't counted.
    state.counters["allocations"] = static_cast<double>(CountingMemory::allocations() - before);
}

void empty_call(benchmark::State& state) {
    TestWorld world({integer()});
    const uint64_t before = CountingMemory::allocations();
    for (auto _ : state) encode_nothing(world, 1, nullptr, nullptr, 0);
    count_allocations(state, before);
}
BENCHMARK(empty_call);

void empty_call_through_zeqEncode(benchmark::State& state) {
    TestWorld world({integer()});
    // Puts encode_nothing in the place of the BER encoder, so the time is that of zeqEncode()
    // around it and `output` stays empty.
    world.core().linked(Coder::Ber).encode = encode_nothing;
    int32_t value = 5;
    DataBuffer output{};
    const uint64_t before = CountingMemory::allocations();
    for (auto _ : state) benchmark::DoNotOptimize(zeqEncode(world, 1, &value, &output));
    count_allocations(state, before);
}
BENCHMARK(empty_call_through_zeqEncode);

}  // namespace
}  // namespace qorvun::test
