/*
 * Provides the library's memory in several lifetimes. Lasting and work memory are cut from chunks,
 * the first released all at once and the second back to a mark; loose pieces stand in a list and
 * can go singly. Decoder output comes from the caller's buffer or from single allocations, which
 * are recorded until dclosOut hands them over or drcovObj frees them. dopenOut must set the limits
 * before the first piece is taken.
 */
#include "core/memory/memory.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "core/application_call.h"
#include "core/start_up.h"

namespace qorvun {

void* ask_memory_hook(ZeqGlobal* record, GetMemoryHook hook, uint64_t size) {
    // Hooks of older applications take two arguments; the third is the zero flag.
    using Hook = void* (*)(ZeqGlobal*, uint64_t, int);
    if (!hook) return nullptr;
    return call_memory_hook(
        record, [=] { return reinterpret_cast<Hook>(reinterpret_cast<void*>(hook))(record, size, 0); });
}

// Clearing the handle makes a second call do nothing, so the saved hooks can't overwrite ones set
// later.
void restore_memory_hooks(World& world) {
    if (!world.activeMemoryHandle) return;
    world.activeMemoryHandle = nullptr;
    world.record->getMemory = world.savedGetMemory;
    world.record->freeMemory = world.savedFreeMemory;
    world.record->reallocMemory = world.savedReallocMemory;
}

// ---- work memory

void* lasting_room(World& world, size_t size) {
    constexpr size_t kAlignment = 16, kChunk = 4096;
    LastingMemory& lasting = world.lasting;
    // Rounds up to a multiple of 16, so 20 becomes 32 and the next address stays aligned.
    size = (size + kAlignment - 1) & ~(kAlignment - 1);
    if (size > lasting.left) {
        // The application's memory may be aligned to 8 octets only.
        size_t room = std::max(size, kChunk) + kAlignment;
        // The extra pointer in front links the chunk to the one before it, for
        // release_lasting_pieces.
        auto* const chunk = static_cast<void**>(world.internalMalloc(sizeof(void*) + room));
        if (!chunk) fail(world, Row::OutOfMemory, size);
        *chunk = std::exchange(lasting.chunks, chunk);
        void* start = chunk + 1;
        std::align(kAlignment, size, start, room);
        // Keeps whichever chunk has more left. If 8192 octets are wanted while 1000 are left, the
        // new chunk serves this request alone and the old one stays in use.
        if (room - size < lasting.left) return start;
        lasting.next = static_cast<uint8_t*>(start);
        lasting.left = room;
    }
    lasting.left -= size;
    return std::exchange(lasting.next, lasting.next + size);
}

void release_lasting_pieces(World& world) {
    void* chunk = std::exchange(world.lasting, {}).chunks;
    world.plans = nullptr;
    while (chunk) world.internalFree(std::exchange(chunk, *static_cast<void**>(chunk)));
}

void openWork(World& world) {
    WorkMemory& work = world.work;
    work.mark = {nullptr, work.own};
    work.end = work.own + sizeof work.own;
}

namespace {

// Memory that begins with a header, which keeps the hook that will take it back.
template <class Header>
Header* take_with_header(World& world, size_t size, bool avoidsPools) {
    ZeqGlobal* const record = world.record;
    // While a memory handle is active the record's hooks are not the saved ones, so a piece that
    // avoids pools must take both its get and its free hook from the saved set.
    const bool passesPool = avoidsPools && world.activeMemoryHandle;
    auto* const header = static_cast<Header*>(
        ask_memory_hook(record, passesPool ? world.savedGetMemory : record->getMemory, size));
    if (!header) fail(world, Row::OutOfMemory, size);
    header->release = passesPool ? world.savedFreeMemory : record->freeMemory;
    return header;
}

template <class Header>
void release_with_header(World& world, Header* header) {
    if (const FreeMemoryHook release = header->release)
        call_memory_hook(world.record, [&] { release(world.record, header); });
}

}  // namespace

void* take_work_chunk(World& world, size_t size) {
    constexpr size_t kChunk = 16 * 1024;
    // Keeps the header and the rounding from overflowing the sum below.
    if (size > SIZE_MAX / 2) fail(world, Row::BlockTooLarge, size);
    const size_t octets = std::max(kChunk, sizeof(WorkChunk) + align8(size));
    auto* chunk = take_with_header<WorkChunk>(world, octets, world.mode.avoidsPools);
    WorkMemory& work = world.work;
    chunk->older = work.mark.chunk;
    chunk->end = reinterpret_cast<uint8_t*>(chunk) + octets;
    work.mark = {chunk, reinterpret_cast<uint8_t*>(chunk + 1)};
    work.end = chunk->end;
    return work_room(world, size);
}

void release_work_chunks(World& world, WorkMark mark) {
    WorkMemory& work = world.work;
    while (work.mark.chunk != mark.chunk) {
        WorkChunk* const chunk = work.mark.chunk;
        WorkChunk* const older = chunk->older;
        // First, since the free hook may make calls, which take their scratch behind the mark.
        work.end = older ? older->end : work.own + sizeof work.own;
        // Short of the marked chunk, the older one is shown as full, so that calls from the free
        // hook put nothing into memory that goes next.
        work.mark = {older, older == mark.chunk ? mark.next : work.end};
        release_with_header(world, chunk);
    }
}

void* take_listed_piece(World& world, LoosePiece*& newest, size_t size, bool avoidsPools) {
    if (size > SIZE_MAX / 2) fail(world, Row::BlockTooLarge, size);
    auto* piece = take_with_header<LoosePiece>(world, sizeof(LoosePiece) + size, avoidsPools);
    piece->older = newest;
    piece->newer = nullptr;
    if (piece->older) piece->older->newer = piece;
    newest = piece;
    return piece + 1;
}

namespace {

// The newest piece has no newer neighbour, so the head of the list moves instead.
void unlist(LoosePiece*& newest, LoosePiece* piece) {
    (piece->newer ? piece->newer->older : newest) = piece->older;
    if (piece->older) piece->older->newer = piece->newer;
}

}  // namespace

void release_listed_piece(World& world, LoosePiece*& newest, void* address) {
    LoosePiece* const piece = static_cast<LoosePiece*>(address) - 1;
    unlist(newest, piece);
    release_with_header(world, piece);
}

// Turns a loose piece into a plain block that the application can free: the octets move to its
// very start, over the header. That works only if the current free hook is the one the piece was
// taken for; otherwise the result is null and the piece stays listed. Unlisting comes first
// because the move destroys the links, and the octets may overlap the target.
void* hand_over_loose_piece(World& world, void* address, std::span<const uint8_t> octets) {
    LoosePiece* const piece = static_cast<LoosePiece*>(address) - 1;
    if (piece->release != world.record->freeMemory) return nullptr;
    unlist(world.loosePieces, piece);
    return memmove(piece, octets.data(), octets.size());
}

// ---- decoder output

void dopenOut(World& world, void* buffer, uint64_t size, uint64_t limit) {
    const uint64_t blockSize = world.record->blockSize;
    world.decoded.room = {.unchecked = buffer || limit ? 0
                                       : blockSize     ? blockSize
                                                       : INT64_MAX,
                          .limit = limit,
                          .used = 0,
                          .userNext = static_cast<uint8_t*>(buffer),
                          .userSize = size};
}

namespace {

void grow_records(World& world) {
    DecodedPieces& decoded = world.decoded;
    uint32_t capacity = 2 * decoded.capacity;
    void* room = nullptr;
    // If the previous decoding recorded many pieces, tries to get that many records at once; when
    // this fails, doubling still serves.
    if (expects_as_much(decoded.manyBefore, capacity))
        if ((room = ask_for_memory(world, decoded.manyBefore * sizeof(void*)))) capacity = decoded.manyBefore;
    auto** const grown = static_cast<void**>(room ? room : mallocCall(world, capacity * sizeof(void*)));
    std::copy_n(decoded.pieces, decoded.count, grown);
    void** const full = std::exchange(decoded.pieces, grown);
    decoded.capacity = capacity;
    if (full != decoded.own) free_call(world, full);
}

// The pieces recorded since there were `count` are no longer the call's.
void hand_over(World& world, uint32_t count) {
    DecodedPieces& decoded = world.decoded;
    const uint32_t all = std::exchange(decoded.count, count);
    // The array of records goes only when none is left in it; manyBefore then tells the next
    // decoding what to expect.
    if (count || decoded.pieces == decoded.own) return;
    decoded.manyBefore = all;
    void** const records = std::exchange(decoded.pieces, decoded.own);
    decoded.capacity = DecodedPieces::kOwn;
    free_call(world, records);
}

}  // namespace

uint64_t decoded_room_left(World& world, uint64_t needed) {
    const uint64_t blockSize = world.record->blockSize;
    // The 7 leave room for rounding up to a multiple of 8.
    const uint64_t largest = blockSize ? blockSize : kNone - 7;
    if (needed > largest) fail(world, Row::BlockTooLarge, needed);

    const DecodedRoom& room = world.decoded.room;
    const uint64_t limit = std::min(room.userNext ? room.userSize : kNone, room.limit ? room.limit : kNone);
    // Rounding can carry used past the limit: in a buffer of 10 octets, a piece of 9 counts as 16.
    // Testing that first keeps the subtraction from wrapping.
    if (room.used > limit || needed > limit - room.used) fail(world, Row::OutputBufferTooSmall, limit);
    return std::min(largest, limit - room.used);
}

void* take_decoded_piece(World& world, uint64_t size) {
    if (size == 0) fail(world, Row::ZeroBytesRequested);
    // Called for its checks alone, which fail the call before anything is taken.
    decoded_room_left(world, size);

    DecodedPieces& decoded = world.decoded;
    DecodedRoom& room = decoded.room;
    const uint64_t rounded = align8(size);
    void* piece;
    // Pieces in the caller's buffer are not recorded, since they must not be freed singly.
    if (room.userNext) {
        piece = room.userNext;
        room.userNext += rounded;
    } else {
        if (decoded.count == decoded.capacity)
            grow_records(world);  // first, so that no piece is ever unrecorded
        piece = mallocCall(world, size);
        decoded.pieces[decoded.count++] = piece;
    }
    room.used += rounded;
    return piece;
}

void* take_decoded_piece_quietly(World& world, uint64_t size) {
    return if_memory_allows(world, [&] { return take_decoded_piece(world, size); });
}

bool release_decoded_piece(World& world, uint32_t number, void* piece) {
    DecodedPieces& decoded = world.decoded;
    if (number >= decoded.count || decoded.pieces[number] != piece) return false;
    // The slot is emptied, not removed, so later pieces keep their numbers; drcovObj skips it.
    decoded.pieces[number] = nullptr;
    free_call(world, piece);
    return true;
}

void release_when_complete(World& world, void* piece) {
    if (!world.decoded.room.userNext)
        world.call.spentPieces = new_work<SpentPiece>(world, world.call.spentPieces, piece);
}

uint64_t dclosOut(World& world) {
    const DecodedRoom& room = world.decoded.room;
    // Caps the rounding of the last piece: 9 octets in a buffer of 10 are reported as 10, not 16.
    const uint64_t used = room.userNext ? std::min(room.used, room.userSize) : room.used;
    hand_over(world, 0);
    for (const SpentPiece* spent = world.call.spentPieces; spent; spent = spent->next)
        free_call(world, spent->piece);
    world.call.spentPieces = nullptr;
    return used;
}

void drcovObj(World& world, uint32_t count) {
    DecodedPieces& decoded = world.decoded;
    // Newest first, and each record is dropped before its piece is freed, so none is freed twice
    // if the free hook doesn't return.
    while (decoded.count > count)
        if (void* const piece = decoded.pieces[--decoded.count]) free_call(world, piece);
    hand_over(world, count);
}

}  // namespace qorvun
