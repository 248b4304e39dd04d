// A look at the short texts that most messages consist of, without a call.
#pragma once

#include <emmintrin.h>

#include <cstdint>
#include <cstring>
#include <span>

namespace qorvun {

// The text lies in the input, which may be read up to its end.
inline bool holds_nul(std::span<const uint8_t> text, const uint8_t* inputEnd) {
    if (text.size() > 16 || inputEnd - text.data() < 16) return memchr(text.data(), 0, text.size());
    const __m128i octets = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text.data()));
    const auto nuls = static_cast<unsigned>(_mm_movemask_epi8(_mm_cmpeq_epi8(octets, _mm_setzero_si128())));
    return nuls & ((1u << text.size()) - 1);
}

}  // namespace qorvun
