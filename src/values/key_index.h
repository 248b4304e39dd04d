// Finds the objects of a set by the value of one field.
//
// An open table with linear probing, at most half full. Objects of equal hashes lie in the order in which
// they were added, so that among equal keys the first of a set's list is met first.
#pragma once

#include "model/value.h"

namespace qorvun {

// Equal values have equal hashes. Forms that are rare as keys share one.
uint64_t hash_of(const ValueRef& key);

// The hash of a number is its field, so a hash that matches needs no comparing.
inline bool is_its_own_hash(const TypeRef& type) {
    return type.family() == Family::Integer || type.family() == Family::Enumerated;
}

class KeyIndex {
public:
    // Lies in memory of this size, which its maker owns.
    static size_t size_for(size_t objects) { return sizeof(KeyIndex) + places_for(objects) * sizeof(Entry); }
    KeyIndex(const FieldRecord& keyField, size_t objects);

    bool is_full() const { return 2 * count_ > mask_; }
    void add(uint64_t hash, InfoObjectNode* node);
    void remove(uint64_t hash, const InfoObjectNode* node);

    // The first node of this hash that is wanted.
    template <class Wanted>
    InfoObjectNode* find(uint64_t hash, Wanted wanted) const {
        for (size_t i = home(hash); entries()[i].node; i = behind(i))
            if (entries()[i].hash == hash && wanted(*entries()[i].node)) return entries()[i].node;
        return nullptr;
    }

    const FieldRecord* const field;
    const KeyIndex* next = nullptr;  // on another field of the same set

private:
    struct Entry {
        uint64_t hash;
        InfoObjectNode* node;  // none: the place is free
    };

    static size_t places_for(size_t objects);
    Entry* entries() const { return reinterpret_cast<Entry*>(const_cast<KeyIndex*>(this) + 1); }
    size_t home(uint64_t hash) const { return hash * 0x9E3779B97F4A7C15 >> 32 & mask_; }
    size_t behind(size_t i) const { return (i + 1) & mask_; }

    size_t mask_;
    size_t count_ = 0;
};

}  // namespace qorvun
