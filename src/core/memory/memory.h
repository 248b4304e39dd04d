// Memory of a call: scratch that the call gives back, and the pieces of a decoded value.
//
// Work memory is cut from chunks and given back all at once, by mark. Walkers keep their scratch here and own
// nothing: a memory fault jumps past destructors. Decoded pieces are one allocation each, since the
// application releases them piece by piece; each is recorded until the value is complete.
#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <type_traits>

#include "core/restore.h"
#include "core/start_up.h"
#include "core/world.h"

namespace qorvun {

constexpr size_t align8(size_t size) {
    return (size + 7) & ~size_t{7};
}

// Memory from the hooks in force, not cleared; NULL: there is none.
inline void* ask_for_memory(World& world, uint64_t size) {
    ZeqGlobal* const record = world.record;
    return record->getMemory == zeqUserMalloc ? record->mallocFn(size) : zeqMalloc(record, size);
}
// The same; out of memory ends the call.
inline void* mallocCall(World& world, uint64_t size) {
    void* const memory = ask_for_memory(world, size);
    if (!memory) fail(world, Row::OutOfMemory, size);
    return memory;
}
inline void free_call(World& world, void* address) {
    ZeqGlobal* const record = world.record;
    if (record->freeMemory == zeqUserFree)
        record->freeFn(address);
    else
        zeqFree(record, address);
}

// What `take` gives; NULL when there is no memory for it, and the call goes on. A fault in the application's
// memory function ends the call all the same, so it is told.
template <class Take>
auto if_memory_allows(World& world, Take take) -> decltype(take()) {
    const Restore routine(world.mode.errorRoutine);
    if (world.mode.errorRoutine != raise_quietly)
        world.mode.errorRoutine = [](World& w, Row row, const void* argument) {
            return row == Row::MemoryViolation ? zeqDenError(w, row, argument) : Verdict::End;
        };
    try {
        return take();
    } catch (const Raised&) {
        return nullptr;
    }
}

// Whether a call asks at once for as much as the last long one has taken: when it has come to a 64th of that.
// It does without where memory is short.
constexpr bool expects_as_much(uint64_t before, uint64_t needed) {
    return before > needed && before / 64 <= needed;
}

// NULL without a hook.
void* ask_memory_hook(ZeqGlobal* record, GetMemoryHook hook, uint64_t size);

// Ends the use of a memory pool: the hooks that it replaced are in force again.
void restore_memory_hooks(World& world);

// Memory that lives as long as the world keeps its control table, whatever pool is active; out of memory ends
// the call. Not cleared.
void* lasting_room(World& world, size_t size);
void release_lasting_pieces(World& world);

// ---- work memory

void* take_work_chunk(World& world, size_t size);

inline void* work_room(World& world, size_t size) {
    WorkMemory& work = world.work;
    const size_t rounded = align8(size);
    if (rounded <= static_cast<size_t>(work.end - work.mark.next) && rounded >= size) [[likely]] {
        void* piece = work.mark.next;
        work.mark.next += rounded;
        return piece;
    }
    return take_work_chunk(world, size);
}

// Cleared.
inline void* allcWork(World& world, size_t size) {
    return memset(work_room(world, size), 0, size);
}

// A piece that is needed no longer; its room is used again when it is the newest one.
inline void give_back_work(World& world, void* piece, size_t size) {
    auto* const start = static_cast<uint8_t*>(piece);
    if (start + align8(size) == world.work.mark.next) world.work.mark.next = start;
}

void openWork(World& world);
void release_work_chunks(World& world, WorkMark mark);
// Gives back all work memory taken since the mark.
inline void release_work(World& world, const WorkMark& mark) {
    if (world.work.mark.chunk != mark.chunk) return release_work_chunks(world, mark);
    world.work.mark.next = mark.next;
}

// A piece that can leave its list alone. Not cleared. One that avoids pools comes from the hooks that an
// active pool has replaced.
void* take_listed_piece(World& world, LoosePiece*& newest, size_t size, bool avoidsPools);
void release_listed_piece(World& world, LoosePiece*& newest, void* piece);

// Work memory that outlives marks: it is given back alone, or at the end of the call. Not cleared.
inline void* take_loose_piece(World& world, size_t size) {
    return take_listed_piece(world, world.loosePieces, size, world.mode.avoidsPools);
}
inline void release_loose_piece(World& world, void* piece) {
    release_listed_piece(world, world.loosePieces, piece);
}
// Makes of a piece a block of the application's that begins with these of its octets. NULL when the
// application would give it back to others than those that it came from.
void* hand_over_loose_piece(World& world, void* piece, std::span<const uint8_t> octets);
inline void release_loose_pieces(World& world) {
    while (world.loosePieces) release_loose_piece(world, world.loosePieces + 1);
}

template <class T, class... Arguments>
T* new_work(World& world, Arguments&&... arguments) {
    static_assert(std::is_trivially_destructible_v<T>);
    return new (work_room(world, sizeof(T))) T{std::forward<Arguments>(arguments)...};
}

// A growing array in work memory.
template <class T>
class WorkVec {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    explicit WorkVec(World& world, size_t capacity = 0) : world_(world) {
        if (capacity) reserve(capacity);
    }

    void push_back(const T& item) {
        if (size_ == capacity_) reserve(capacity_ ? 2 * capacity_ : 16);
        items_[size_++] = item;
    }
    void append(const T* items, size_t count) {
        reserve_more(count);
        if (count) memcpy(items_ + size_, items, count * sizeof(T));
        size_ += count;
    }
    // Room behind the last item, growing by doubling.
    void reserve_more(size_t count) {
        if (count > capacity_ - size_) reserve(std::max(size_ + count, 2 * capacity_));
    }
    void resize(size_t size) {
        if (size > capacity_) reserve_more(size - size_);
        size_ = size;
    }
    void reserve(size_t capacity) {
        size_t octets;
        if (__builtin_mul_overflow(capacity, sizeof(T), &octets)) fail(world_, Row::OutOfMemory, capacity);
        auto* grown = static_cast<T*>(work_room(world_, octets));
        if (size_) memcpy(grown, items_, size_ * sizeof(T));
        items_ = grown;
        capacity_ = capacity;
    }

    T* data() { return items_; }
    const T* data() const { return items_; }
    size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }
    T* begin() { return items_; }
    T* end() { return items_ + size_; }
    T& operator[](size_t i) { return items_[i]; }
    T& back() { return items_[size_ - 1]; }
    void pop_back() { --size_; }
    void clear() { size_ = 0; }
    operator std::span<T>() { return {items_, size_}; }

private:
    World& world_;
    T* items_ = nullptr;
    size_t size_ = 0;
    size_t capacity_ = 0;
};

using WorkString = WorkVec<char>;

// ---- decoder output

// Where the pieces of a decoded value come from: the caller's buffer when there is one, else the memory
// hooks.
void dopenOut(World& world, void* buffer, uint64_t size, uint64_t limit);

// The largest piece that the limits of the decoding still allow; less than `needed` ends the call.
uint64_t decoded_room_left(World& world, uint64_t needed);

// Any piece of the decoded value, after a look at all limits.
[[gnu::returns_nonnull]] void* take_decoded_piece(World& world, uint64_t size);

inline void* record_piece(DecodedPieces& decoded, void* piece, uint64_t size) {
    decoded.pieces[decoded.count++] = piece;
    decoded.room.used += align8(size);
    return piece;
}
// Whether a piece needs no look at the limits, and has room in the records.
inline bool is_usual_piece(const DecodedPieces& decoded, uint64_t size) {
    return size - 1 < decoded.room.unchecked && decoded.count != decoded.capacity;
}

// A piece of the decoded value, not cleared.
inline void* decoded_room(World& world, uint64_t size) {
    if (!is_usual_piece(world.decoded, size)) [[unlikely]]
        return take_decoded_piece(world, size);
    return record_piece(world.decoded, mallocCall(world, size), size);
}

// The same for a short way, which has no frame that would tell a message the path: NULL when there is no
// room. The long way asks again, and says so.
void* take_decoded_piece_quietly(World& world, uint64_t size);
inline void* decoded_room_quietly(World& world, uint64_t size) {
    if (!is_usual_piece(world.decoded, size)) [[unlikely]]
        return take_decoded_piece_quietly(world, size);
    void* const piece = ask_for_memory(world, size);
    return piece ? record_piece(world.decoded, piece, size) : nullptr;
}
// Cleared.
inline void* dallcOut(World& world, uint64_t size) {
    return memset(decoded_room(world, size), 0, size);
}

// Releases a piece that the value needs no longer, if it is the one recorded under that number.
bool release_decoded_piece(World& world, uint32_t number, void* piece);

// A piece that the complete value won't need, to be released then.
struct SpentPiece {
    SpentPiece* next;
    void* piece;
};
void release_when_complete(World& world, void* piece);

// The value is complete, and all pieces belong to the application. Returns the octets they take.
uint64_t dclosOut(World& world);
// Releases the pieces recorded since there were `count`.
void drcovObj(World& world, uint32_t count);

}  // namespace qorvun
