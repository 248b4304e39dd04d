// Memory pools: what is allocated while one is active can be dropped all at once.
//
// A block is a row of fragments, each with its length in front of its data, and ends with a free one. An
// allocation cuts from one large free fragment, so that decoding takes octets one behind the other. All other
// free ones lie in a search tree by their room, which is asked when that one is too small. A released
// fragment merges with its free neighbours.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "core/memory/memory.h"

namespace {

// Kept in two bits of the fragment's header. Last marks the free fragment that ends a block:
// behind a Used or Free one there is another header, behind a Last one there is nothing. The
// values also index the names that the statistics print.
enum class State : uint64_t { Invalid, Used, Free, Last };

// The greatest length that fits the 62 bits left beside the state.
constexpr uint64_t kLongest = UINT64_MAX >> 2;

// The tree links mean something only while the fragment is in the tree. Every fragment but a Last
// one has a length that is a multiple of 8, which keeps the header behind it aligned.
struct Fragment {
    State state : 2;
    uint64_t length : 62;  // of the data
    Fragment* before;      // in the same block; none: the first
    Fragment* smaller;     // in the tree of free ones
    Fragment* larger;

    Fragment(State state, uint64_t length, Fragment* before)
        : state(state), length(length & kLongest), before(before) {}

    uint8_t* data() { return reinterpret_cast<uint8_t*>(this + 1); }
    Fragment* behind() { return reinterpret_cast<Fragment*>(data() + length); }
    bool is_free() const { return state == State::Free || state == State::Last; }
    // For an allocation and its header; the last one of a block must stay.
    uint64_t room() const { return length + (state == State::Last ? 0 : sizeof(Fragment)); }
};

// A treap: ordered by room and address, and balanced by a rank that is as good as random.
class FreeTree {
public:
    // Goes down past the nodes of higher rank and takes the link found there. The subtree that
    // hung on it is split in two, with what precedes the fragment on its smaller side and the rest
    // on its larger side.
    void add(Fragment* fragment) {
        Fragment** link = &root_;
        while (*link && rank(*link) > rank(fragment)) link = &side(*link, fragment);
        Fragment* rest = std::exchange(*link, fragment);
        Fragment** smaller = &fragment->smaller;
        Fragment** larger = &fragment->larger;
        while (rest) {
            // Each side has one open link, where its next part is hung. It moves to the inner link
            // of the node just placed, since only what lies there can still belong to the other
            // side.
            Fragment**& end = precedes(rest, fragment) ? smaller : larger;
            *end = rest;
            end = &side(rest, fragment);
            rest = *end;
        }
        *smaller = *larger = nullptr;
    }

    // Finds the fragment by its order, then merges its two subtrees into its place. The fragment
    // must be in the tree and have the same room as when it was added, or the way down misses it;
    // so remove first, then change length or state.
    void remove(const Fragment* fragment) {
        Fragment** link = &root_;
        while (*link != fragment) link = &side(*link, fragment);
        Fragment* smaller = fragment->smaller;
        Fragment* larger = fragment->larger;
        while (smaller && larger) {
            // The root of higher rank goes up, and the merge continues on its side that faces the
            // removed fragment.
            Fragment*& higher = rank(smaller) > rank(larger) ? smaller : larger;
            *link = higher;
            link = &side(higher, fragment);
            higher = *link;
        }
        *link = smaller ? smaller : larger;
    }

    // Best fit: each node that is large enough is noted, and the search goes on among the smaller
    // ones. Of equal rooms the lowest address wins. NULL when none has the room.
    Fragment* smallest_with(uint64_t room) const {
        Fragment* found = nullptr;
        for (Fragment* next = root_; next; next = next->room() < room ? next->larger : next->smaller)
            if (next->room() >= room) found = next;
        return found;
    }

private:
    // Computed from the address alone, so it takes no space in the header and doesn't change when
    // a neighbour is merged in. Both factors are odd, so two addresses never share a rank.
    static uint64_t rank(const Fragment* fragment) {
        const uint64_t mixed = reinterpret_cast<uintptr_t>(fragment) * 0x9E3779B97F4A7C15;
        return (mixed ^ mixed >> 32) * 0xD6E8FEB86659FD93;
    }
    // The address decides between equal rooms, so that no two fragments are equal and a removal
    // finds exactly the one meant.
    static bool precedes(const Fragment* a, const Fragment* b) {
        return a->room() != b->room() ? a->room() < b->room() : a < b;
    }
    // Where the way from a node to a fragment goes on.
    static Fragment*& side(Fragment* node, const Fragment* fragment) {
        return precedes(fragment, node) ? node->smaller : node->larger;
    }

    Fragment* root_ = nullptr;
};

struct Block {
    Block* next;
    uint64_t length;  // of what follows this header
    uint64_t unused[2];

    Fragment* first() { return reinterpret_cast<Fragment*>(this + 1); }
};

constexpr uint64_t kHeader = sizeof(Fragment);
// One fragment header is for the allocation, the other for the Last fragment that must remain
// behind it.
constexpr uint64_t kBlockOverhead = sizeof(Block) + 2 * kHeader;  // of an allocation that fills its block
// A Free fragment is cut only when the rest can hold a header and 8 octets of data; a smaller rest
// stays with the allocation.
constexpr uint64_t kSmallestRest = kHeader + 8;

}  // namespace

// Every free fragment is either the hint or in the tree, never both. The hint is the latest rest
// of a cut, or a longer fragment that has replaced it, so it need not be the longest.
struct MemoryHandle {
    uint32_t minBlockSize;
    uint32_t blockCount = 0;
    uint64_t totalSize = sizeof(MemoryHandle);
    Block* blocks = nullptr;   // newest first
    Fragment* hint = nullptr;  // the free fragment that is tried first
    FreeTree others = {};

    // The longer of the fragment and the hint becomes the hint, and the other one goes to the
    // tree.
    void add_free(Fragment* fragment) {
        if (!hint || fragment->length > hint->length) std::swap(hint, fragment);
        if (fragment) others.add(fragment);
    }

    void remove_free(Fragment* fragment) {
        if (fragment == hint)
            hint = nullptr;
        else
            others.remove(fragment);
    }

    void make_empty(Block* block) {
        add_free(new (block->first()) Fragment(State::Last, block->length - kHeader, nullptr));
    }

    // Comparing rooms suits both kinds: a Free fragment passes when its length is at least the
    // size, a Last one only when a further header fits too.
    Fragment* find(uint64_t size) const {
        return hint && hint->room() >= size + kHeader ? hint : others.smallest_with(size + kHeader);
    }

    // For size 104 and a smaller minimum, 104 + 96 = 200 octets are requested with 64-bit
    // pointers. The block's length is 168, and its one fragment has 136: the 104 and the header of
    // the next Last fragment.
    bool add_block(const ZeqGlobal& record, uint64_t size) {
        const uint64_t usable = std::max<uint64_t>(size, minBlockSize);
        auto* block = static_cast<Block*>(record.mallocFn(usable + kBlockOverhead));
        if (!block) return false;
        *block = {blocks, usable + 2 * kHeader, {}};
        blocks = block;
        ++blockCount;
        totalSize += usable + kBlockOverhead;
        make_empty(block);
        return true;
    }

    // Gives a piece whose length is rounded up to 8; NULL when the application has no memory for a
    // new block. Size 0 gives a piece of its own without data.
    void* allocate(const ZeqGlobal& record, uint64_t size) {
        // Keeps the rounding and the added headers below from overflowing.
        if (size > kLongest / 2) return nullptr;
        size = qorvun::align8(size);
        Fragment* fragment = find(size);
        if (!fragment) {
            if (!add_block(record, size)) return nullptr;
            fragment = blocks->first();
        }
        // Must come before the cut, since the tree finds the fragment by its present length.
        remove_free(fragment);
        // A Last fragment is cut even when nothing is left, as the block must end with one. A Free
        // one of 72 octets gives 32 and leaves 72 - 32 - 32 = 8; one of 64 is given whole.
        if (fragment->state == State::Last || fragment->length - size >= kSmallestRest) {
            const uint64_t rest = fragment->length - size - kHeader;
            const State state = fragment->state;
            fragment->length = size;
            Fragment* const cut = fragment->behind();
            new (cut) Fragment(state, rest, fragment);
            // The fragment behind now has the rest in front of it. A Last one has none behind.
            if (state == State::Free) cut->behind()->before = cut;
            // The rest becomes the hint even if the earlier one is longer, so the next allocation
            // is tried directly behind this one.
            if (Fragment* const earlier = std::exchange(hint, cut)) others.add(earlier);
        }
        fragment->state = State::Used;
        return fragment->data();
    }

    // Merges with the free neighbour behind, then with the one in front, so that two free
    // fragments never lie side by side. Each neighbour leaves the hint or tree before its length
    // changes.
    void release(Fragment* fragment) {
        // A fragment that is already free must not be added a second time.
        if (fragment->state != State::Used) return;
        fragment->state = State::Free;
        Fragment* const behind = fragment->behind();
        if (behind->is_free()) {
            remove_free(behind);
            join(fragment, behind);
        }
        // The fragment may have become Last by the first merge, and passes that on. With Free 64
        // in front and Last 0 behind, a piece of 104 becomes Last 136, and then the front one
        // becomes Last 232.
        if (fragment->before && fragment->before->is_free()) {
            remove_free(fragment->before);
            join(fragment->before, fragment);
            fragment = fragment->before;
        }
        if (fragment->state == State::Free) fragment->behind()->before = fragment;
        add_free(fragment);
    }

    // The second header turns into data of the first fragment. Neither may be in the tree at this
    // point.
    static void join(Fragment* first, const Fragment* second) {
        first->state = second->state;
        first->length += kHeader + second->length;
    }
};

namespace {

using namespace qorvun;

Fragment* fragment_of(void* address) {
    return static_cast<Fragment*>(address) - 1;
}

void* pool_allocate(ZeqGlobal* record, uint64_t size) {
    return world_of(record)->activeMemoryHandle->allocate(*record, size);
}

// The address must come from the pool that is active now, because its fragment joins that pool's
// free ones. NULL is ignored.
void pool_release(ZeqGlobal* record, void* address) {
    if (address) world_of(record)->activeMemoryHandle->release(fragment_of(address));
}

// Moves the piece even when it shrinks. When there is no memory, the old piece stays valid;
// without an address this is a plain allocation.
void* pool_resize(ZeqGlobal* record, void* address, uint64_t size) {
    void* larger = pool_allocate(record, size);
    if (!larger || !address) return larger;
    memcpy(larger, address, std::min<uint64_t>(fragment_of(address)->length, size));
    pool_release(record, address);
    return larger;
}

}  // namespace

// The handle itself comes from mallocFn and not from the hooks, which may belong to another pool.
// The new pool is active at once.
MemoryHandle* zeqCreateMemoryHandle(ZeqGlobal* record, uint32_t minBlockSize) {
    if (!world_of(record)) return nullptr;
    auto* handle = static_cast<MemoryHandle*>(record->mallocFn(sizeof(MemoryHandle)));
    if (!handle) return nullptr;
    *handle = {minBlockSize};
    zeqSetActiveMemoryHandle(record, handle);
    return handle;
}

int zeqSetActiveMemoryHandle(ZeqGlobal* record, MemoryHandle* handle) {
    World* world = world_of(record);
    if (!world) return ZEQ_BAD_ARGUMENT;
    if (!handle) {
        restore_memory_hooks(*world);
        return 0;
    }
    // Only the first pool saves the hooks. On a change from one pool to another they are already
    // the pool's own, and saving them would lose the application's.
    if (!world->activeMemoryHandle) {
        world->savedGetMemory = record->getMemory;
        world->savedFreeMemory = record->freeMemory;
        world->savedReallocMemory = record->reallocMemory;
        record->getMemory = pool_allocate;
        record->freeMemory = pool_release;
        record->reallocMemory = pool_resize;
    }
    world->activeMemoryHandle = handle;
    return 0;
}

MemoryHandle* zeqGetActiveMemoryHandle(ZeqGlobal* record) {
    const World* world = world_of(record);
    return world ? world->activeMemoryHandle : nullptr;
}

// Keeps the blocks and makes each one a single free fragment, so every piece from this pool
// becomes invalid. Hint and tree are emptied first, since their nodes lie in the memory that is
// laid out anew.
int zeqCleanMemoryHandle(ZeqGlobal* record, MemoryHandle* handle) {
    if (!record || !handle) return ZEQ_BAD_ARGUMENT;
    handle->hint = nullptr;
    handle->others = {};
    for (Block* block = handle->blocks; block; block = block->next) handle->make_empty(block);
    return 0;
}

int zeqDeleteMemoryHandle(ZeqGlobal* record, MemoryHandle* handle) {
    if (!record || !handle) return ZEQ_BAD_ARGUMENT;
    // The hooks must not lead to a handle that is about to be released.
    if (zeqGetActiveMemoryHandle(record) == handle) zeqSetActiveMemoryHandle(record, nullptr);
    for (Block* block = handle->blocks; block;) {
        Block* const next = block->next;
        record->freeFn(block);
        block = next;
    }
    record->freeFn(handle);
    return 0;
}

// ---- statistics

namespace {

// " [0x12345678]", or nothing when addresses are left out.
class AddressText {
public:
    AddressText(const void* address, bool shown) {
        const auto low = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(address));
        if (shown) snprintf(text_, sizeof text_, " [0x%.8x]", low);
    }
    const char* text() const { return text_; }

private:
    char text_[16] = "";
};

struct Usage {
    uint64_t allocated = 0;
    uint64_t free = 0;
    uint64_t internal = 0;

    void print(ZeqGlobal* record, const char* what) const {
        zeqPrint(record, "%s summary (bytes): %d allocated, %d free, %d used internally\n", what,
                 static_cast<int>(allocated), static_cast<int>(free), static_cast<int>(internal));
    }
};

// Counts the fragments of a block; false when they don't fill it exactly.
template <class Visit>
bool count_fragments(Block* block, Usage& usage, Visit visit) {
    uint64_t left = block->length;
    const Fragment* before = nullptr;
    for (Fragment* fragment = block->first();; fragment = fragment->behind()) {
        // The order matters: a header is read only once it is known to fit, and its length is
        // checked before the walk steps over it.
        if (left < kHeader || fragment->length > left - kHeader || fragment->before != before ||
            fragment->state == State::Invalid)
            return false;
        left -= kHeader + fragment->length;
        usage.internal += kHeader;
        (fragment->is_free() ? usage.free : usage.allocated) += fragment->length;
        visit(fragment);
        if (fragment->state == State::Last) return left == 0;
        before = fragment;
    }
}

}  // namespace

// Level 0 gives only block count and total size, 1 adds the sums of octets, 2 prints the handle, 3
// each block and 4 each fragment. In a sound pool the three sums add up to the total size.
int zeqGetMemoryHandleStat(ZeqGlobal* record, MemoryHandle* handle, MemoryHandleStats* stats, int flags) {
    if (!record || !handle || !stats) return ZEQ_BAD_ARGUMENT;
    const int level = flags & 15;
    const bool addresses = !(flags & ZEQ_POOL_NO_ADDRESSES);
    *stats = {handle->blockCount, handle->totalSize, 0, 0, 0};
    if (level == 0) return 0;

    if (level >= 2) zeqPrint(record, "Handle:%s\n", AddressText(handle, addresses).text());
    Usage all;
    all.internal = sizeof(MemoryHandle);
    int blockNumber = 0;
    for (Block* block = handle->blocks; block; block = block->next) {
        if (level >= 3)
            zeqPrint(record, "  Block #%d%s: length = %d bytes\n", ++blockNumber,
                     AddressText(block, addresses).text(), static_cast<int>(block->length));
        Usage usage;
        int number = 0;
        const bool consistent = count_fragments(block, usage, [&](Fragment* fragment) {
            constexpr const char* names[] = {"", "used", "free", "last/free"};
            if (level >= 4)
                zeqPrint(record, "    Fragment #%d%s: status = '%s', length = %d\n", ++number,
                         AddressText(fragment->data(), addresses).text(),
                         names[static_cast<size_t>(fragment->state)], static_cast<int>(fragment->length));
        });
        // The sums in the statistics are still 0 here.
        if (!consistent) return ZEQ_INTERNAL_ERROR;
        if (level >= 3) usage.print(record, "  Block");
        all.allocated += usage.allocated;
        all.free += usage.free;
        all.internal += usage.internal + sizeof(Block);
    }
    if (level >= 2) all.print(record, "Handle");
    stats->allocatedBytes = all.allocated;
    stats->freeBytes = all.free;
    stats->internalBytes = all.internal;
    return 0;
}
