// What the XML reader keeps things in.
//
// A decoder's trial rolls work memory back while the reader lives on, so these containers take loose pieces.
// Each begins in room of its own: a small document allocates nothing.
#pragma once

#include <string_view>
#include <utility>

#include "core/memory/memory.h"

namespace qorvun {

template <class T, size_t kOwn>
class LooseVec {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    explicit LooseVec(World& world) : world_(world) {}
    ~LooseVec() { release(); }
    LooseVec(const LooseVec&) = delete;
    LooseVec& operator=(const LooseVec&) = delete;

    // New items are not cleared.
    void resize(size_t size) {
        if (size > capacity_) grow(size);
        size_ = size;
    }
    void push_back(const T& item) {
        resize(size_ + 1);
        items_[size_ - 1] = item;
    }
    void append(std::span<const T> items) {
        resize(size_ + items.size());
        std::copy(items.begin(), items.end(), end() - items.size());
    }
    void clear() { size_ = 0; }

    size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }
    T* begin() const { return items_; }
    T* end() const { return items_ + size_; }
    T& operator[](size_t i) const { return items_[i]; }
    std::string_view text() const { return {items_, size_}; }

private:
    [[gnu::noinline]] void grow(size_t least) {
        const size_t capacity = std::max(least, 2 * capacity_);
        if (capacity > SIZE_MAX / sizeof(T)) fail(world_, Row::OutOfMemory, capacity);
        auto* const grown = static_cast<T*>(take_loose_piece(world_, capacity * sizeof(T)));
        std::copy_n(items_, size_, grown);
        release();
        items_ = grown;
        capacity_ = capacity;
    }
    void release() {
        if (capacity_ != kOwn) release_loose_piece(world_, items_);
    }

    World& world_;
    T* items_ = reinterpret_cast<T*>(own_);
    size_t size_ = 0;
    size_t capacity_ = kOwn;
    alignas(T) char own_[kOwn * sizeof(T)];
};

// A stack of records that never move. Its height is one number, to which it can be cut back.
class RecordStack {
public:
    explicit RecordStack(World& world) : world_(world) {}
    ~RecordStack() { release_blocks_above(first_); }
    RecordStack(const RecordStack&) = delete;
    RecordStack& operator=(const RecordStack&) = delete;

    // Not cleared.
    template <class T>
    T* take(size_t count = 1) {
        const size_t size = align8(count * sizeof(T));
        if (size > block_->top - height_) [[unlikely]]
            move_up(size);
        char* const room = block_->room + (height_ - block_->bottom);
        height_ += size;
        return reinterpret_cast<T*>(room);
    }
    // A NUL follows the copy.
    std::string_view copy(std::string_view text) {
        char* const room = take<char>(text.size() + 1);
        *std::copy(text.begin(), text.end(), room) = 0;
        return {room, text.size()};
    }

    size_t height() const { return height_; }
    void cut_to(size_t height) {
        while (height < block_->bottom) block_ = block_->below;
        height_ = height;
    }

private:
    struct Block {
        Block* below;
        Block* above;  // stays for the next time
        size_t bottom;
        size_t top;
        char* room;
    };

    void move_up(size_t size);
    void release_blocks_above(Block& block);

    World& world_;
    alignas(8) char own_[2048];
    Block first_ = {nullptr, nullptr, 0, sizeof own_, own_};
    Block* block_ = &first_;
    size_t height_ = 0;
};

// Records by a text that lives as long as they do. A few are searched in order; more by a hash that no
// document can foresee.
class TextIndex {
public:
    explicit TextIndex(World& world) : world_(world) {}
    ~TextIndex();
    TextIndex(const TextIndex&) = delete;
    TextIndex& operator=(const TextIndex&) = delete;

    template <class Record>
    const Record* find(std::string_view key) const {
        const Entry* const entry = place_of(key, hash_of(key));
        return entry ? static_cast<const Record*>(entry->record) : nullptr;
    }
    // Replaces what the key stood for.
    void put(std::string_view key, const void* record);
    // The key is there.
    void erase(std::string_view key);

private:
    struct Entry {
        const char* text;
        size_t length;
        const void* record;  // none: a free place of the hash table
        uint64_t hash;       // so that a long key costs nothing when others come and go

        std::string_view key() const { return {text, length}; }
    };
    static constexpr size_t kInOrder = 16;

    bool is_hashed() const { return entries_ != own_; }
    uint64_t hash_of(std::string_view key) const { return is_hashed() ? secret_hash(key) : 0; }
    static uint64_t secret_hash(std::string_view key);
    // When the key is missing: its free place in a hash table, else none.
    Entry* place_of(std::string_view key, uint64_t hash) const;
    void grow();

    World& world_;
    Entry* entries_ = own_;
    size_t count_ = 0;
    size_t places_ = 2 * kInOrder;  // of a hash table, which is at most half full
    Entry own_[kInOrder];
};

}  // namespace qorvun
