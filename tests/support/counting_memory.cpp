/*
 * Hands out heap blocks and keeps the live ones in a map by address, so that a test can count
 * them, cap them or make them fail. Each block starts with a few octets of its own before the
 * address that the caller gets, and release steps back over them to free it. All counters share
 * one state and one mutex, which isn't recursive, so a method that holds the lock must not call
 * another.
 */
#include "support/counting_memory.h"

#include <gtest/gtest.h>
#include <sanitizer/asan_interface.h>

#include <cstdlib>
#include <cstring>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "support/hex.h"

namespace qorvun::test {

namespace {

struct Piece {
    uint64_t number;
    uint64_t size;
};

// Applications' own functions may align to 8 octets only, so these never do more.
constexpr size_t kFront = 8;

// Never destroyed: a world may outlive the static objects of a test program.
struct State {
    std::mutex mutex;
    std::unordered_map<void*, Piece> live;
    uint64_t allocations = 0;
    uint64_t failAt = 0;
    uint64_t octets = 0;
    uint64_t peak = 0;
    uint64_t limit = UINT64_MAX;
};

State& state() {
    static State* const s = new State;
    return *s;
}

}  // namespace

void* CountingMemory::allocate(uint64_t size) {
    State& s = state();
    const std::lock_guard lock(s.mutex);
    ++s.allocations;
    // A refused call has already been counted. Comparing size with what is left avoids the sum
    // octets + size, which could wrap.
    if ((s.failAt && s.allocations >= s.failAt) || size > s.limit - s.octets) return nullptr;
    auto* const block = static_cast<char*>(malloc(kFront + size));
    if (!block) return nullptr;
    // With AddressSanitizer, an access just before the caller's memory is reported.
    ASAN_POISON_MEMORY_REGION(block, kFront);
    void* const address = block + kFront;
    memset(address, 0xA5, size);
    s.live[address] = {s.allocations, size};
    s.peak = std::max(s.peak, s.octets += size);
    return address;
}

void CountingMemory::release(void* address) {
    if (!address) return;
    State& s = state();
    const std::lock_guard lock(s.mutex);
    // Taking the entry out keeps its size at hand; a second release finds none and fails the test
    // without calling free.
    if (const auto piece = s.live.extract(address)) {
        s.octets -= piece.mapped().size;
        free(static_cast<char*>(address) - kFront);
    } else {
        ADD_FAILURE() << "released, but not allocated: " << address;
    }
}

void CountingMemory::fail_at(uint64_t k) {
    State& s = state();
    const std::lock_guard lock(s.mutex);
    // After 10 calls, k = 3 stores 13: two more may succeed, the 13th and later ones fail.
    s.failAt = k ? s.allocations + k : 0;
}

void CountingMemory::leave(uint64_t octets) {
    const std::lock_guard lock(state().mutex);
    // UINT64_MAX lifts the limit; adding the live octets to it would wrap.
    state().limit = octets == UINT64_MAX ? octets : state().octets + octets;
}

uint64_t CountingMemory::allocations() {
    const std::lock_guard lock(state().mutex);
    return state().allocations;
}

uint64_t CountingMemory::live() {
    const std::lock_guard lock(state().mutex);
    return state().live.size();
}

uint64_t CountingMemory::take_peak() {
    const std::lock_guard lock(state().mutex);
    // The next peak starts from what is live now, not from 0.
    return std::exchange(state().peak, state().octets);
}

uint64_t CountingMemory::number_of(void* address) {
    const std::lock_guard lock(state().mutex);
    const auto found = state().live.find(address);
    return found == state().live.end() ? 0 : found->second.number;
}

std::string CountingMemory::describe_live() {
    const std::lock_guard lock(state().mutex);
    std::string text;
    for (const auto& [address, piece] : state().live)
        text +=
            "\n  allocation " + std::to_string(piece.number) + " of " + std::to_string(piece.size) +
            " octets: " + to_hex({static_cast<const uint8_t*>(address), std::min<size_t>(piece.size, 32)});
    return text;
}

}  // namespace qorvun::test
