/*
 * Hashes key values and keeps object nodes in a table by those hashes. hash_of reduces a key so
 * that equal values agree, and falls back to 0 where that would be hard; such keys collide and are
 * left to the comparison in find. The table lies right behind the KeyIndex and does not grow, so
 * is_full has to be asked before add, and remove needs the hash that add was given.
 */
#include "values/key_index.h"

#include <bit>

#include "values/huge_integer.h"

namespace qorvun {

namespace {

// The product carries bits upwards only; the rotation brings the high ones down again.
uint64_t mixed(uint64_t hash, uint64_t more) {
    return (std::rotl(hash, 23) ^ more) * 0x100000001B3;
}

uint64_t hash_of_string(const ValueRef& key) {
    const StringView string = string_of(key);
    // Comparing will refuse such a key.
    if (!string.octets() || string.count > size_limit(key, false)) return 0;
    std::span<const uint8_t> octets(string.octets(), string.octet_count());
    // 00 05 and 05 are one number, so redundant octets must not reach the hash.
    if (key.type.family() == Family::HugeInteger && !octets.empty())
        octets = trim_huge(octets, key.type->bound == 0);
    uint64_t hash = 0;
    for (const uint8_t octet : octets) hash = mixed(hash, octet);
    return hash;
}

}  // namespace

uint64_t hash_of(const ValueRef& key) {
    if (!key.place) return 0;
    if (is_its_own_hash(key.type)) return key.count_field();
    const TypeRecord& type = key.type.record();
    uint64_t hash = 0;
    switch (key.type.family()) {
        case Family::CharString:
            // Different texts may be one time.
            if (is_useful_time(type)) return 0;
            [[fallthrough]];
        case Family::OctetString:
        case Family::EncodedOid:
        case Family::HugeInteger:
            return linked(type) ? 0 : hash_of_string(key);
        case Family::Arcs:
            if (!linked(type) && Arcs(key).count() > size_limit(key, false)) return 0;
            for (const uint64_t arc : Arcs(key)) hash = mixed(hash, arc);
            return hash;
        case Family::Choice: {
            const Alternative alternative = selected(key);
            if (!alternative.number || removed(*alternative.field)) return 0;
            return mixed(alternative.number, hash_of(alternative.value.follow()));
        }
        case Family::Components:
            // Components that can be absent are left out, so values that differ just there
            // collide.
            for (const Component& component : Components(key))
                if (!can_be_absent(*component.field)) hash = mixed(hash, hash_of(component.value.follow()));
            return hash;
        default:
            return 0;
    }
}

size_t KeyIndex::places_for(size_t objects) {
    // A power of two lets the mask wrap positions: 5 objects need 12 places and get 16.
    return std::bit_ceil(2 * objects + 2);
}

KeyIndex::KeyIndex(const FieldRecord& keyField, size_t objects)
    : field(&keyField), mask_(places_for(objects) - 1) {
    std::fill_n(entries(), mask_ + 1, Entry{});
}

void KeyIndex::add(uint64_t hash, InfoObjectNode* node) {
    size_t i = home(hash);
    while (entries()[i].node) i = behind(i);
    entries()[i] = {hash, node};
    ++count_;
}

// The node must be in the table under this hash, since nothing else ends the first loop.
void KeyIndex::remove(uint64_t hash, const InfoObjectNode* node) {
    Entry* const all = entries();
    size_t gap = home(hash);
    while (all[gap].node != node) gap = behind(gap);
    // What had to pass this place moves up, so that no search ends early.
    for (size_t i = behind(gap); all[i].node; i = behind(i)) {
        // An entry whose home lies behind the gap stays. With mask 7, gap 6 and an entry at 0,
        // home 7 gives 1 < 2 and it stays; home 6 gives 2 and it moves.
        if (((i - home(all[i].hash)) & mask_) < ((i - gap) & mask_)) continue;
        all[gap] = all[i];
        gap = i;
    }
    all[gap] = {};
    --count_;
}

}  // namespace qorvun
