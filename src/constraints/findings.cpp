/*
 * Stores answers by open addressing: a search starts at a hashed place and moves on to the
 * matching entry or the first free one. It ends because add() keeps at least half of the places
 * free.
 */
#include "constraints/findings.h"

#include <bit>

namespace qorvun {

Findings::Entry& Findings::place_of(const void* value, uintptr_t question) const {
    constexpr uint64_t kOdd = 0x9E3779B97F4A7C15;
    const uint64_t mixed = (reinterpret_cast<uintptr_t>(value) + question * kOdd) * kOdd;
    // Once is not enough for addresses that follow each other at a fixed distance.
    for (size_t at = (mixed ^ mixed >> 32) * kOdd >> std::countl_zero(places_ - 1);; ++at) {
        Entry& entry = entries_[at & (places_ - 1)];
        if (!entry.answer || (entry.value == value && entry.question == question)) return entry;
    }
}

void Findings::grow() {
    const std::span<Entry> old(entries_, places_);
    if (places_) entries_ = static_cast<Entry*>(take_loose_piece(world_, 2 * old.size_bytes()));
    places_ = std::max(2 * places_, std::size(own_));
    std::fill_n(entries_, places_, Entry{});
    for (const Entry& entry : old)
        if (entry.answer) place_of(entry.value, entry.question) = entry;
    if (old.data() != own_) release_loose_piece(world_, old.data());
}

void Findings::add(const void* answer, const void* value, uintptr_t question) {
    // The first call finds 0 equal to 0, which makes grow() clear own_ for use; with 8 of 16
    // taken, the next makes it 32.
    if (2 * count_ == places_) grow();
    place_of(value, question) = {value, question, answer};
    ++count_;
}

}  // namespace qorvun
