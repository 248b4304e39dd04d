#include "target.h"

#include <gtest/gtest.h>

#include "core/world.h"
#include "support/counting_memory.h"

using namespace qorvun::fuzz;
using qorvun::test::CountingMemory;

namespace qorvun::fuzz {

uint32_t flags_of(unsigned bits, std::span<const uint32_t> known) {
    uint32_t flags = 0;
    for (size_t i = 0; i < known.size(); ++i)
        if (bits >> i & 1) flags |= known[i];
    return flags;
}

unsigned bits_of(uint32_t flags, std::span<const uint32_t> known) {
    unsigned bits = 0;
    for (size_t i = 0; i < known.size(); ++i)
        if (flags & known[i]) bits |= 1u << i;
    return bits;
}

MemoryWatch::MemoryWatch(ZeqGlobal* world, std::string_view input) : world_(world), input_(input) {
    CountingMemory::take_peak();
    before_ = CountingMemory::take_peak();
}

MemoryWatch::~MemoryWatch() {
    // A level of lists may take 4 KB on trust; one bit of PER may be an element of an array that grows.
    constexpr uint64_t kFixed = 512 << 10, kForEachOctet = 256;
    // Entities may stand for 16 MB of empty elements before the XML work limit ends them.
    constexpr uint64_t kForEntities = 24 * (16 << 20);
    const uint64_t taken = CountingMemory::take_peak() - before_;
    // Elements that take no input have a cap of their own; each counts as an octet.
    const uint64_t allowed = kFixed + kForEachOctet * (input_.size() + world_of(world_)->inputlessUnits) +
                             (input_.find("<!ENTITY") != input_.npos ? kForEntities : 0);
    if (taken <= allowed) return;
    fprintf(stderr, "%zu octets of input took %lu of memory; %lu are allowed.\n", input_.size(), taken,
            allowed);
    abort();
}

int decode_watched(ZeqGlobal* world, int& pdunum, DataBuffer input, void*& value) {
    const MemoryWatch watch(world, {static_cast<const char*>(input.value), input.length});
    return zeqDecode(world, &pdunum, &input, &value);
}

int print_nowhere(ZeqGlobal*, const char* format, va_list arguments) {
    char line[1000];
    return vsnprintf(line, sizeof line, format, arguments);
}

}  // namespace qorvun::fuzz

// With `--write-seeds FOLDER` a target does only that.
extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
    testing::FLAGS_gtest_break_on_failure = true;  // of what the test support checks
    if (*count == 3 && std::string_view((*arguments)[1]) == "--write-seeds") {
        write_seeds((*arguments)[2]);
        exit(0);
    }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    const auto leaves_memory = [&] {
        const uint64_t live = CountingMemory::live();
        try_input({octets, size});
        return CountingMemory::live() != live;
    };
    // A world keeps what it has found out about a type, but only once.
    if (leaves_memory() && leaves_memory()) {
        fprintf(stderr, "Not released:%s\n", CountingMemory::describe_live().c_str());
        abort();
    }
    return 0;
}
