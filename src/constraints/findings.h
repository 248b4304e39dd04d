// What the checker has found out about the parts of a value, so that no part is gone through again for each
// way that leads to it; in a recursive type that would double with every level.
#pragma once

#include "core/memory/memory.h"

namespace qorvun {

// A hash table by a value's address and a question. It outlives marks of work memory, so it begins in room of
// its own and goes on in a loose piece. One that is never used costs nothing.
class Findings {
public:
    explicit Findings(World& world) : world_(world) {}
    ~Findings() {
        if (places_ > std::size(own_)) release_loose_piece(world_, entries_);
    }
    Findings(const Findings&) = delete;
    Findings& operator=(const Findings&) = delete;

    const void* find(const void* value, uintptr_t question = 0) const {
        return count_ ? place_of(value, question).answer : nullptr;
    }
    // Of a question that has no answer yet.
    void add(const void* answer, const void* value, uintptr_t question = 0);

private:
    struct Entry {
        const void* value;
        uintptr_t question;
        const void* answer;  // none: the place is free
    };

    Entry& place_of(const void* value, uintptr_t question) const;
    void grow();

    World& world_;
    size_t count_ = 0;
    size_t places_ = 0;  // at most half of them are taken
    Entry* entries_ = own_;
    Entry own_[16];
};

}  // namespace qorvun
