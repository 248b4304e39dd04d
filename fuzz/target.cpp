#include "target.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "core/world.h"
#include "damage.h"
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

namespace {

void write(const std::filesystem::path& file, std::string_view octets) {
    std::ofstream(file, std::ios::binary) << octets;
}

// Whatever ends the program, even from outside, leaves the input in the file.
void try_damaged(uint64_t count, const char* program, const char* file) {
    fprintf(stderr, "Should an input fail, see it again: %s %s\n", program, file);
    const std::vector<std::string> all = seeds();
    std::ofstream last(file, std::ios::binary);
    for (uint64_t number = 0; number < count; ++number) {
        const std::string input = damaged_input(all, number);
        // A file that is made anew goes to the disk at once, which takes longer than the trial.
        (last.seekp(0) << input).flush();
        std::filesystem::resize_file(file, input.size());
        // In a piece of its own size, so that a step beyond its end shows.
        const std::vector<uint8_t> octets(input.begin(), input.end());
        LLVMFuzzerTestOneInput(octets.data(), octets.size());
    }
}

void write_seeds(const std::filesystem::path& folder) {
    int number = 0;
    for (const std::string& seed : seeds()) write(folder / std::to_string(number++), seed);
}

}  // namespace

// With `--write-seeds FOLDER` or `--try-damaged COUNT FILE` a target does only that.
extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
    testing::FLAGS_gtest_break_on_failure = true;  // of what the test support checks
    const std::span given(*arguments, *count);
    const std::string_view task = given.size() > 1 ? given[1] : "";
    if (task == "--write-seeds" && given.size() == 3)
        write_seeds(given[2]);
    else if (task == "--try-damaged" && given.size() == 4)
        try_damaged(std::stoull(given[2]), given[0], given[3]);
    else
        return 0;
    exit(0);
}
