/*
 * Fills, once per table, the bytes that turn a character into its number in a string type's
 * permitted alphabet. The loop over the types picks those with an alphabet, takes the count, the
 * characters and the table's address from three slots in a row, and has the table written in
 * place. A mark behind the last entry tells later calls that the table is done; it is read and set
 * under one lock.
 */
#include "core/alphabet_index.h"

#include <algorithm>
#include <bit>
#include <mutex>

#include "model/fields.h"
#include "model/kinds.h"

namespace qorvun {

namespace {

constexpr uint8_t kBuilt = 0xFF;

// `index` needs room for entries + 1 bytes, as the mark follows the entries. It is set last.
// Characters that are not below `entries` are skipped, since they would be written past the end.
void build(uint8_t* index, unsigned entries, const uint8_t* characters, unsigned count, uint8_t absent,
           bool byCode) {
    if (index[entries] == kBuilt) return;
    std::fill_n(index, entries, absent);
    for (unsigned i = 0; i < count; ++i)
        if (characters[i] < entries) index[characters[i]] = byCode ? characters[i] : static_cast<uint8_t>(i);
    index[entries] = kBuilt;
}

unsigned bits_for(unsigned value) {
    // An alphabet of one character gives 0 here, which still counts as one bit.
    return value ? static_cast<unsigned>(std::bit_width(value)) : 1;
}

bool has_index(const TypeRecord& type) {
    constexpr uint64_t withoutAlphabet[] = {7, 20, 21, 23, 24, 25, 27};
    const auto kind = static_cast<Kind>(type.kind);
    const bool isString = kind == Kind::CharsPadded || kind == Kind::CharsInline ||
                          kind == Kind::CharsTerminated || kind == Kind::CharsPointer ||
                          traits_of(kind).unit > 1;
    return isString && type.first != 0 &&
           std::ranges::find(withoutAlphabet, type.universalTag) == std::end(withoutAlphabet);
}

}  // namespace

void build_alphabet_indexes(const ControlTable& table) {
    // Two worlds may start on one table at the same time, and neither may code with a half-built index.
    static std::mutex building;
    const std::lock_guard lock(building);
    // A table with more than INT16_MAX types gets no index at all.
    for (unsigned i = 0; i < table.typeCount && table.typeCount <= INT16_MAX; ++i) {
        const TypeRecord& type = table.types[i];
        if (!has_index(type)) continue;
        const Slot* alphabet = table.slots + type.first;
        const auto count = static_cast<uint16_t>(alphabet[0].number);
        const auto* characters = static_cast<const uint8_t*>(alphabet[1].address);
        auto* index = static_cast<uint8_t*>(const_cast<void*>(alphabet[2].address));
        if (count == 0 || count & ZEQ_ALPHABET_TREE || !characters || !index) continue;
        if (traits_of(static_cast<Kind>(type.kind)).unit > 1) {
            build(index + 8, 256, characters, count, static_cast<uint8_t>(count), false);
        } else {
            // Codes stand for themselves if they need no more bits than positions do. For "ACGT"
            // the last code, 84, takes 7 bits and the last position, 3, takes 2, so G is entered
            // as 2. This relies on the last character being the greatest.
            const bool byCode = bits_for(characters[count - 1]) == bits_for(count - 1u);
            build(index, 128, characters, count, 0xFF, byCode);
        }
    }
}

}  // namespace qorvun
