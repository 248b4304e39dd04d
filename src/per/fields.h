// The fields that PER encodings are made of (X.691 11), as both directions lay them out.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "model/bits.h"
#include "model/fields.h"

namespace qorvun::per {

// A position: the bits from the start of the encoding. It is passed in and returned, so it stays in a
// register.
using Bit = uint64_t;

// So many bits fit one word beside those of an octet that is partly used.
constexpr unsigned kWordBits = 56;

// X.691 11.9.3.8: a fragment has one to four times this many units.
constexpr uint64_t kFragment = 16384;
constexpr uint64_t kLargestFragment = 4 * kFragment;

// How many of the units that are left follow the next length determinant.
constexpr uint64_t next_piece(uint64_t left) {
    return left < kFragment ? left : std::min(left, kLargestFragment) / kFragment * kFragment;
}

constexpr unsigned unsigned_octets(uint64_t number) {
    return static_cast<unsigned>(std::bit_width(number | 1) + 7) / 8;
}

constexpr unsigned signed_octets(int64_t number) {
    return static_cast<unsigned>(std::bit_width(static_cast<uint64_t>(number < 0 ? ~number : number))) / 8 +
           1;
}

// Of a number without bounds; one of an unsigned type may need a ninth octet for its sign.
constexpr unsigned unconstrained_octets(uint64_t number, bool isSigned) {
    return isSigned ? signed_octets(static_cast<int64_t>(number))
                    : static_cast<unsigned>(std::bit_width(number)) / 8 + 1;
}

// One to eight octets as a word whose lowest octet is the first one, and back; no other octet is touched.
inline uint64_t load_short(const uint8_t* from, uint64_t size) {
    if (size >= 4) return load<uint32_t>(from) | uint64_t{load<uint32_t>(from + size - 4)} << 8 * (size - 4);
    return size == 1 ? *from : load<uint16_t>(from) | uint64_t{from[size - 1]} << 8 * (size - 1);
}
inline void store_short(uint8_t* to, uint64_t word, uint64_t size) {
    if (size >= 4) {
        store(to, static_cast<uint32_t>(word));
        store(to + size - 4, static_cast<uint32_t>(word >> 8 * (size - 4)));
    } else {
        if (size > 1) store(to, static_cast<uint16_t>(word));
        to[size - 1] = static_cast<uint8_t>(word >> 8 * (size - 1));
    }
}

// How the offset of a constrained whole number from its lower bound travels (X.691 11.5.6 and 11.5.7).
struct Range {
    uint64_t span;      // the largest offset
    uint8_t bits;       // of the offset; when that is counted, of its count
    uint8_t alignMask;  // 7: the offset begins with an octet
    bool isCounted;     // as many octets as the offset needs, behind their count

    static constexpr Range of(uint64_t span, bool aligned) {
        const auto width = [](uint64_t largest) { return static_cast<uint8_t>(std::bit_width(largest)); };
        if (!aligned || span < 255) return {span, width(span), 0, false};
        if (span <= 65535) return {span, static_cast<uint8_t>(8 * unsigned_octets(span)), 7, false};
        return {span, width(unsigned_octets(span) - 1), 7, true};
    }
};

}  // namespace qorvun::per
