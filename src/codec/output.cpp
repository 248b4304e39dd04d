#include "codec/output.h"

#include <algorithm>

#include "codec/compression.h"

namespace qorvun {

uint8_t* Output::grow(uint8_t* at, size_t size) {
    const auto used = static_cast<size_t>(written(at) - earlier_);
    const auto capacity = static_cast<size_t>(end_ - begin_);
    if (counting_) {
        earlier_ += used;
        if (size <= capacity) return start();
        begin_ = static_cast<uint8_t*>(work_room(world_, size));
        end_ = begin_ + size;
        return start();
    }
    // Room is asked for the longest form of a value, so a caller's buffer that seems full may still be large
    // enough: writing goes on elsewhere, and the end decides.
    if (target_.value && !compresses() && used > target_.length)
        fail(world_, Row::OutputBufferTooSmall, target_.length);
    size_t needed;
    if (__builtin_add_overflow(used, size, &needed)) fail(world_, Row::OutOfMemory, size);
    size_t room = std::max(needed, 2 * capacity);
    void* run = nullptr;
    const auto ask_for = [&](size_t more) {
        return if_memory_allows(world_, [&] { return take_loose_piece(world_, more); });
    };
    // A run that may become the application's block has room for what comes around a long string, too, or for
    // as much as the last long encoding.
    if (becomesBlock()) {
        room = std::max(room, needed + kFirstRun);
        const size_t expected = world_.longEncoding + kFirstRun;
        if (!world_.activeMemoryHandle && expects_as_much(expected, room) && (run = ask_for(expected))) {
            room = expected;
            world_.longEncoding = 0;  // until the call succeeds: this may leave too little for the rest of it
        }
    }
    // Where memory is short, less will do.
    while (!run && room > needed) {
        run = ask_for(room);
        if (!run) room = needed + (room - needed) / 2;
    }
    if (!run) run = take_loose_piece(world_, needed);

    const std::span<const uint8_t> done = octets(at);
    begin_ = static_cast<uint8_t*>(run);
    end_ = begin_ + room;
    uint8_t* moved = direction_ == Backwards ? end_ - used : begin_;
    if (used) memcpy(moved, done.data(), used);
    if (grown_) release_loose_piece(world_, grown_);  // all runs together are twice as long
    grown_ = begin_;
    return direction_ == Backwards ? moved : moved + used;
}

uint8_t* Output::insert(uint8_t* at, uint64_t mark, size_t size) {
    if (counting_) return count(at, size);
    at = room_behind(at, size);
    uint8_t* gap = this->at(mark);
    memmove(gap + size, gap, static_cast<size_t>(at - gap));
    return at + size;
}

// To fetch memory from the system costs more than to write it. So a run that is nearly full becomes the
// application's block, and the next call soon has one of that size. So does any run that leaves no room for a
// copy.
void Output::close_long(std::span<const uint8_t> encoding, DataBuffer& result) {
    const size_t size = encoding.size();
    world_.longEncoding = size;
    const bool isNearlyFull = size >= static_cast<size_t>(end_ - begin_) / 4 * 3;
    void* const copy = isNearlyFull ? nullptr : ask_for_memory(world_, size);
    void* const block = copy ? nullptr : hand_over_loose_piece(world_, grown_, encoding);
    result = {size, block ? block : memcpy(copy ? copy : mallocCall(world_, size), encoding.data(), size)};
}

void Output::close_in_any_way(uint8_t* at, DataBuffer& result, bool atStart) {
    if (counting_) {
        result.length = written(at);
        return;
    }
    std::span<const uint8_t> encoding = octets(at);
    if (compresses()) encoding = compress_encoding(world_, encoding, target_);
    result = hand_over(world_, encoding, target_, atStart);
}

std::span<uint8_t> Output::close_nested(uint8_t* at) {
    const std::span<const uint8_t> encoding = octets(at);
    DataBuffer& room = world_.call.nestedEncoding;
    if (encoding.size() > room.length) {
        const size_t larger = std::max({encoding.size(), 2 * room.length, kFirstRun});
        room = {larger, take_loose_piece(world_, larger)};
    }
    auto* const kept = static_cast<uint8_t*>(room.value);
    std::ranges::copy(encoding, kept);
    if (grown_) release_loose_piece(world_, grown_);
    return {kept, encoding.size()};
}

DataBuffer hand_over(World& world, std::span<const uint8_t> encoding, const DataBuffer& target,
                     bool atStart) {
    const size_t size = encoding.size();
    if (size == 0) return {0, target.value};
    if (!target.value) return {size, memcpy(mallocCall(world, size), encoding.data(), size)};
    if (size > target.length) fail(world, Row::OutputBufferTooSmall, target.length);
    void* place = static_cast<uint8_t*>(target.value) + (atStart ? 0 : target.length - size);
    return {size, memmove(place, encoding.data(), size)};
}

// ---- canonical order

namespace {

struct Part {
    const uint8_t* octets;
    uint64_t size;
};

bool octets_before(const Part& a, const Part& b) {
    const int order = memcmp(a.octets, b.octets, std::min(a.size, b.size));
    return order ? order < 0 : a.size < b.size;
}

// X.680 8.6: components of a SET are ordered by tag; class and number stand in the identifier octets.
bool identifier_before(const Part& a, const Part& b) {
    if (a.size == 0 || b.size == 0) return a.size < b.size;
    const uint8_t firstA = a.octets[0] | 0x20;
    const uint8_t firstB = b.octets[0] | 0x20;
    if (firstA != firstB) return firstA < firstB;
    return memcmp(a.octets + 1, b.octets + 1, std::min(a.size, b.size) - 1) < 0;
}

}  // namespace

void zeqSetSort(World& world, uint8_t* run, std::span<const uint64_t> sizes, Order order) {
    const WorkMark mark = world.work.mark;
    auto* parts = static_cast<Part*>(work_room(world, sizes.size() * sizeof(Part)));
    const uint8_t* next = run;
    for (size_t i = 0; i < sizes.size(); ++i) {
        parts[i] = {next, sizes[i]};
        next += sizes[i];
    }
    const std::span<Part> all(parts, sizes.size());
    const auto before = order == Order::Octets ? octets_before : identifier_before;
    if (!std::ranges::is_sorted(all, before)) {
        std::ranges::sort(all, [before](const Part& a, const Part& b) {
            if (before(a, b)) return true;
            return !before(b, a) && a.octets < b.octets;  // equal ones keep their order
        });
        const auto total = static_cast<size_t>(next - run);
        auto* sorted = static_cast<uint8_t*>(work_room(world, total));
        uint8_t* end = sorted;
        for (const Part& part : all) end = std::copy_n(part.octets, part.size, end);
        memcpy(run, sorted, total);
    }
    release_work(world, mark);
}

}  // namespace qorvun
