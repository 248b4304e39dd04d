/*
 * Holds the slower paths of a stack of records and of an index by text. A full stack goes on in a
 * further block, which it keeps for later use. The index starts as a short list searched in order
 * and turns for good into an open-addressed hash table once the list is full. Its changes all
 * start from one search, whose answer for a missing key depends on the form in use.
 */
#include "xml/reader_memory.h"

#include <sys/random.h>

#include <new>

namespace qorvun {

// Heights run on from block to block: the new one begins at the old one's top, and the room left
// there is skipped. At height 2000 of the first 2048, a take of 104 bytes gets a block for heights
// 2048 to 18432. A kept block that is too small goes together with those above it, as their
// heights build on its top.
void RecordStack::move_up(size_t size) {
    constexpr size_t kUsualBlock = 16 * 1024;
    Block* next = block_->above;
    if (!next || next->top - next->bottom < size) {
        release_blocks_above(*block_);
        size = std::max(size, kUsualBlock);
        auto* const piece = static_cast<char*>(take_loose_piece(world_, sizeof(Block) + size));
        next = new (piece) Block{block_, nullptr, block_->top, block_->top + size, piece + sizeof(Block)};
        block_->above = next;
    }
    block_ = next;
    height_ = next->bottom;
}

void RecordStack::release_blocks_above(Block& block) {
    while (Block* const above = block.above) {
        block.above = above->above;
        release_loose_piece(world_, above);
    }
}

namespace {

uint64_t secret_of_process() {
    static const uint64_t secret = [] {
        // Where the stack lies is not known outside either.
        uint64_t random = reinterpret_cast<uintptr_t>(&random) * 0x9E3779B97F4A7C15;
        // This doesn't wait for the system to gather randomness; if nothing comes, the value made
        // from the address stays.
        [[maybe_unused]] const auto got = getrandom(&random, sizeof random, GRND_NONBLOCK);
        return random;
    }();
    return secret;
}

uint64_t folded_product(uint64_t a, uint64_t b) {
    const auto product = static_cast<unsigned __int128>(a) * b;
    return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
}

}  // namespace

TextIndex::~TextIndex() {
    if (is_hashed()) release_loose_piece(world_, entries_);
}

uint64_t TextIndex::secret_hash(std::string_view key) {
    const uint64_t secret = secret_of_process();
    uint64_t hash = folded_product(secret ^ key.size(), 0x9E3779B97F4A7C15);
    // The last word is filled up with zeros. The length in the first product still tells a key
    // from the same key with a zero byte behind it.
    for (size_t at = 0; at < key.size(); at += sizeof hash) {
        uint64_t word = 0;
        memcpy(&word, key.data() + at, std::min(sizeof word, key.size() - at));
        hash = folded_product(hash ^ word, secret | 1);
    }
    return folded_product(hash, 0x9E3779B97F4A7C15);
}

TextIndex::Entry* TextIndex::place_of(std::string_view key, uint64_t hash) const {
    if (!is_hashed()) {
        Entry* const found = std::ranges::find(entries_, entries_ + count_, key, &Entry::key);
        return found == entries_ + count_ ? nullptr : found;
    }
    // Ends at a free place at the latest, since put() lets the table get no more than half full.
    for (size_t at = hash;; ++at) {
        Entry& entry = entries_[at & (places_ - 1)];
        if (!entry.record || (entry.hash == hash && entry.key() == key)) return &entry;
    }
}

void TextIndex::grow() {
    const bool wasHashed = is_hashed();
    auto* const grown = static_cast<Entry*>(take_loose_piece(world_, 2 * places_ * sizeof(Entry)));
    const std::span old(std::exchange(entries_, grown), wasHashed ? places_ : count_);
    places_ *= 2;
    std::fill_n(entries_, places_, Entry{});
    for (Entry& entry : old) {
        // In the list, entries carry hash 0; their real one is needed from here on.
        if (!wasHashed) entry.hash = secret_hash(entry.key());
        if (entry.record) *place_of(entry.key(), entry.hash) = entry;
    }
    if (wasHashed) release_loose_piece(world_, old.data());
}

void TextIndex::put(std::string_view key, const void* record) {
    uint64_t hash = hash_of(key);
    Entry* place = place_of(key, hash);
    if (!place || !place->record) {
        // With 16 entries and places_ at 32, the 17th key makes a table of 64 places. Hash and
        // place from before belong to the old form and are found anew.
        if (2 * count_ == places_) {
            grow();
            hash = hash_of(key);
            place = place_of(key, hash);
        }
        if (!place) place = &entries_[count_];
        ++count_;
    }
    *place = {key.data(), key.size(), record, hash};
}

void TextIndex::erase(std::string_view key) {
    size_t hole = place_of(key, hash_of(key)) - entries_;
    --count_;
    if (!is_hashed()) {
        entries_[hole] = entries_[count_];
        return;
    }
    // An entry moves into the hole when its search leads across it.
    const size_t mask = places_ - 1;
    for (size_t at = (hole + 1) & mask; entries_[at].record; at = (at + 1) & mask) {
        // With the hole at 5, an entry at 6 whose search starts at 5 moves (1 >= 1), while one
        // that starts at 6 stays (0 < 1). Its old place is the next hole.
        if (((at - entries_[at].hash) & mask) >= ((at - hole) & mask))
            entries_[std::exchange(hole, at)] = entries_[at];
    }
    entries_[hole] = {};
}

}  // namespace qorvun
