// Bits as ASN.1 counts them: the first one is the highest of the first octet.
#pragma once

#include <bit>
#include <cstdint>

namespace qorvun {

constexpr uint64_t octets_for(uint64_t bits) {
    return bits / 8 + (bits % 8 != 0);
}

constexpr bool bit_at(const uint8_t* octets, uint64_t i) {
    return octets[i / 8] >> (7 - i % 8) & 1;
}

// How many of the bits are left when zeros at the end are dropped. In a BIT STRING with named bits those mean
// nothing (X.680 22.7).
inline uint64_t without_trailing_zeros(const uint8_t* octets, uint64_t bits) {
    while (bits > 0) {
        const uint8_t last = static_cast<uint8_t>(octets[(bits - 1) / 8] >> (7 - (bits - 1) % 8));
        if (last) return bits - static_cast<uint64_t>(std::countr_zero(last));
        bits = (bits - 1) / 8 * 8;
    }
    return 0;
}

}  // namespace qorvun
