// Numbers and presence bits inside stored values, whose widths are properties of the type.
#pragma once

#include <cstdint>
#include <cstring>

namespace qorvun {

template <class T>
inline T load(const void* address) {
    T value;
    std::memcpy(&value, address, sizeof value);
    return value;
}

template <class T>
inline void store(void* address, T value) {
    std::memcpy(address, &value, sizeof value);
}

// Copies up to some hundred octets; compilers make string instructions of such a memcpy, which start slowly.
inline void copy_short(uint8_t* to, const uint8_t* from, size_t size) {
    struct Block {
        uint64_t words[2];
    };
    if (size >= sizeof(Block)) {
        // The last block overlaps the one before it.
        const Block last = load<Block>(from + size - sizeof(Block));
        for (size_t i = 0; i + sizeof(Block) < size; i += sizeof(Block)) store(to + i, load<Block>(from + i));
        store(to + size - sizeof(Block), last);
    } else if (size >= 8) {
        const auto last = load<uint64_t>(from + size - 8);
        store(to, load<uint64_t>(from));
        store(to + size - 8, last);
    } else if (size >= 4) {
        const auto last = load<uint32_t>(from + size - 4);
        store(to, load<uint32_t>(from));
        store(to + size - 4, last);
    } else if (size) {  // a loop would become a call
        to[0] = from[0];
        to[size / 2] = from[size / 2];
        to[size - 1] = from[size - 1];
    }
}

// Any width is read as the largest of 1, 2, 4 and 8 octets that it covers.
inline uint64_t zeq_get_uint(const void* address, unsigned width) {
    if (width >= 8) return load<uint64_t>(address);
    if (width >= 4) return load<uint32_t>(address);
    if (width >= 2) return load<uint16_t>(address);
    return load<uint8_t>(address);
}

inline int64_t zeq_get_int(const void* address, unsigned width) {
    if (width >= 8) return load<int64_t>(address);
    if (width >= 4) return load<int32_t>(address);
    if (width >= 2) return load<int16_t>(address);
    return load<int8_t>(address);
}

// Stores the low octets; whoever needs to know asks first whether the value fits.
inline void put_uint(void* address, unsigned width, uint64_t value) {
    switch (width) {
        case 8:
            return store<uint64_t>(address, value);
        case 4:
            return store<uint32_t>(address, static_cast<uint32_t>(value));
        case 2:
            return store<uint16_t>(address, static_cast<uint16_t>(value));
        default:
            return store<uint8_t>(address, static_cast<uint8_t>(value));
    }
}

constexpr bool is_field_width(unsigned width) {
    return width == 1 || width == 2 || width == 4 || width == 8;
}

constexpr bool fits_unsigned(uint64_t value, unsigned width) {
    return width >= 8 || value >> (8 * width) == 0;
}

constexpr bool fits_signed(int64_t value, unsigned width) {
    return width >= 8 || (value >= -(int64_t{1} << (8 * width - 1)) && value < int64_t{1} << (8 * width - 1));
}

// Presence maps count bits from the most significant end. Maps of 1, 2 and 4 octets are native integers, so
// their octets lie in reverse order in memory; all others are octet arrays.
constexpr unsigned presence_octet(unsigned bit, unsigned width) {
    const bool native = width == 2 || width == 4;
    return native ? width - 1 - bit / 8 : bit / 8;
}

inline bool zeq_check_bit(const void* map, unsigned bit, unsigned width) {
    return static_cast<const uint8_t*>(map)[presence_octet(bit, width)] >> (7 - bit % 8) & 1;
}

inline void zeq_set_bit(void* map, unsigned bit, unsigned width) {
    static_cast<uint8_t*>(map)[presence_octet(bit, width)] |= static_cast<uint8_t>(0x80 >> bit % 8);
}

}  // namespace qorvun
