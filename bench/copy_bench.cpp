// Copying and comparing a value of 10,000 small elements, beside a loop that allocates and copies the same
// pieces by hand. The release of the copies isn't measured.
#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdlib>

#include "qorvun/link.h"
#include "qorvun/values.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

constexpr uint64_t kElements = 10'000;

// Must match the library's layout of "Rec": copy_by_hand() reads the library's list through it,
// and zeqFreePDU() releases the copy that it makes.
struct Element {
    int32_t id;
    DataBuffer name;
};

void* copy_by_hand(const DataBuffer& list) {
    // Here DataBuffer serves as the head of the list, so `length` counts elements, not octets.
    auto* const copy = static_cast<DataBuffer*>(malloc(sizeof(DataBuffer)));
    auto* const elements = static_cast<Element*>(malloc(list.length * sizeof(Element)));
    // Copies the elements whole, so at first the new names still point to the old octets. The loop
    // then gives each its own memory, reading the old pointer before it is replaced.
    memcpy(elements, list.value, list.length * sizeof(Element));
    for (uint64_t i = 0; i < list.length; ++i) {
        DataBuffer& name = elements[i].name;
        name.value = memcpy(malloc(name.length), name.value, name.length);
    }
    *copy = {list.length, elements};
    return copy;
}

// `run` gives a copy to release, or nothing.
template <class Run>
void measure(benchmark::State& state, Run run) {
    const Type type = sequence_of(sequence("Rec", {{"id", integer()}, {"name", octets()}}));
    TestWorld world({type}, {.links = {zeqLinkCmpValue}});
    std::string text = "{{id 1, name '4142434445'H}";
    for (uint64_t i = 1; i < kElements; ++i) text += ", {id 1, name '4142434445'H}";
    void* const list = world.make(type, text + "}");
    void* const same = world.make(type, text + "}");

    const auto counting = std::pair(world->mallocFn, world->freeFn);
    // Both kinds of copy then come from malloc(), so zeqFreePDU() can release one made by hand
    // just like one made by the library.
    world->mallocFn = malloc;
    world->freeFn = free;
    for (auto _ : state) {
        const auto start = std::chrono::steady_clock::now();
        void* const copy = run(world, list, same);
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
        // Only the time around `run` is reported, which is why the benchmarks are registered with
        // UseManualTime().
        state.SetIterationTime(time.count());
        if (copy) zeqFreePDU(world, 1, copy);
    }
    // `list` and `same` were made with the first pair of functions, so that pair is put back
    // before the world ends.
    std::tie(world->mallocFn, world->freeFn) = counting;
    state.SetItemsProcessed(state.iterations() * static_cast<int64_t>(kElements));
}

void copy_elements_by_hand(benchmark::State& state) {
    measure(state,
            [](ZeqGlobal*, void* list, void*) { return copy_by_hand(*static_cast<DataBuffer*>(list)); });
}
BENCHMARK(copy_elements_by_hand)->Name("by_hand/copy_elements")->UseManualTime();

void copy_elements(benchmark::State& state) {
    measure(state, [](ZeqGlobal* world, void* list, void*) {
        void* copy = nullptr;
        if (zeqCpyValue(world, 1, list, &copy)) abort();
        return copy;
    });
}
BENCHMARK(copy_elements)->Name("values/copy_elements")->UseManualTime();

void compare_elements(benchmark::State& state) {
    measure(state, [](ZeqGlobal* world, void* list, void* same) -> void* {
        // The two lists are equal, so the comparison can't stop early at a difference. NULL tells
        // measure() that there is nothing to release.
        if (zeqCmpValue(world, 1, list, same)) abort();
        return nullptr;
    });
}
BENCHMARK(compare_elements)->UseManualTime();

}  // namespace
}  // namespace qorvun::test
