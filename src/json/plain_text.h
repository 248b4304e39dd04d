// Most texts need no attention between their quotes: ASCII without control characters, quotes and backslashes
// is the same in a value and in JSON (RFC 8259 7). Reader and writer find its end many octets at a time.
#pragma once

#include <emmintrin.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

#include "model/fields.h"

namespace qorvun::json {

inline constexpr auto kIsPlain = [] {
    std::array<bool, 256> plain{};
    for (unsigned octet = 0x20; octet < 0x80; ++octet) plain[octet] = octet != '"' && octet != '\\';
    return plain;
}();

constexpr size_t kBlock = sizeof(__m128i);

inline __m128i block_at(const void* octets) {
    return _mm_loadu_si128(static_cast<const __m128i*>(octets));
}

// A bit for each octet that isn't plain. With their sign, those from 0x80 on are below the space too.
inline unsigned not_plain_in(__m128i block) {
    const __m128i others = _mm_cmplt_epi8(block, _mm_set1_epi8(' ')) |
                           _mm_cmpeq_epi8(block, _mm_set1_epi8('"')) |
                           _mm_cmpeq_epi8(block, _mm_set1_epi8('\\'));
    return static_cast<unsigned>(_mm_movemask_epi8(others));
}

// The first octet that isn't plain, or the end.
inline const uint8_t* end_of_plain(const uint8_t* at, const uint8_t* end) {
    for (; static_cast<size_t>(end - at) >= kBlock; at += kBlock)
        if (const unsigned found = not_plain_in(block_at(at))) return at + std::countr_zero(found);
    while (at != end && kIsPlain[*at]) ++at;
    return at;
}

// Copies a text and tells whether it is plain. Its first and its last word overlap, so nothing beyond it is
// touched.
[[gnu::always_inline]] inline bool copy_plain(uint8_t* to, const uint8_t* from, size_t size) {
    if (size < 4) {
        if (size == 0) return true;
        const uint8_t first = from[0], middle = from[size / 2], last = from[size - 1];
        to[0] = first, to[size / 2] = middle, to[size - 1] = last;
        return kIsPlain[first] && kIsPlain[middle] && kIsPlain[last];
    }
    if (size <= 8) {
        const auto first = load<int32_t>(from), last = load<int32_t>(from + size - 4);
        store(to, first), store(to + size - 4, last);
        return !not_plain_in(_mm_set_epi32(first, last, first, last));
    }
    if (size <= kBlock) {
        const auto first = load<int64_t>(from), last = load<int64_t>(from + size - 8);
        store(to, first), store(to + size - 8, last);
        return !not_plain_in(_mm_set_epi64x(first, last));
    }
    unsigned others = 0;
    for (size_t i = 0; i < size; i += kBlock) {
        const size_t start = std::min(i, size - kBlock);
        const __m128i block = block_at(from + start);
        store(to + start, block);
        others |= not_plain_in(block);
    }
    return !others;
}

constexpr bool is_json_space(uint8_t octet) {
    return octet == ' ' || octet == '\n' || octet == '\t' || octet == '\r';
}

}  // namespace qorvun::json
