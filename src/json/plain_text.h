// Most texts need no attention between their quotes: ASCII without control characters, quotes and backslashes
// is the same in a value and in JSON (RFC 8259 7). Reader and writer find its end many octets at a time.
#pragma once

#include <emmintrin.h>

#include <array>
#include <bit>
#include <cstdint>

namespace qorvun {

inline constexpr auto kIsPlain = [] {
    std::array<bool, 256> plain{};
    for (unsigned octet = 0x20; octet < 0x80; ++octet) plain[octet] = octet != '"' && octet != '\\';
    return plain;
}();

constexpr size_t kBlock = sizeof(__m128i);

inline __m128i block_at(const void* octets) {
    return _mm_loadu_si128(static_cast<const __m128i*>(octets));
}

// The first octet that isn't plain, or the end.
inline const uint8_t* end_of_plain(const uint8_t* at, const uint8_t* end) {
    for (; static_cast<size_t>(end - at) >= kBlock; at += kBlock) {
        const __m128i block = block_at(at);
        // With their sign, the octets from 0x80 on are below the space too.
        const __m128i others = _mm_cmplt_epi8(block, _mm_set1_epi8(' ')) |
                               _mm_cmpeq_epi8(block, _mm_set1_epi8('"')) |
                               _mm_cmpeq_epi8(block, _mm_set1_epi8('\\'));
        if (const auto found = static_cast<unsigned>(_mm_movemask_epi8(others)))
            return at + std::countr_zero(found);
    }
    while (at != end && kIsPlain[*at]) ++at;
    return at;
}

constexpr bool is_json_space(uint8_t octet) {
    return octet == ' ' || octet == '\n' || octet == '\t' || octet == '\r';
}

}  // namespace qorvun
