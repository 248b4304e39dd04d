// UTF-8 texts are checked sequence by sequence; runs of ASCII pass eight octets at a time.
#include "model/utf8.h"

#include <bit>
#include <cstring>

namespace qorvun {

bool is_wrongUTF8char(int length, const uint8_t* s) {
    switch (length) {
        case 2:
            // C0 and C1 could only carry codes below 0x80: C1 BF would be 0x7F, which fits one
            // octet.
            return s[0] < 0xC2;
        case 3:
            // The second octet settles the range: E0 9F ends at 0x7FF, which two octets hold, and
            // ED A0 begins at 0xD800, the first surrogate.
            return (s[0] == 0xE0 && s[1] < 0xA0) || (s[0] == 0xED && s[1] > 0x9F) ||
                   (s[0] == 0xEF && s[1] == 0xBF && s[2] >= 0xBE);
        case 4:
            return (s[0] == 0xF0 && s[1] < 0x90) || (s[0] == 0xF4 && s[1] > 0x8F) || s[0] > 0xF4;
        default:
            return true;
    }
}

Utf8Character getUTF8CharAsUINT32(std::span<const uint8_t> octets) {
    constexpr Utf8Character kNone = {0, 0};
    if (octets.empty()) return kNone;
    if (octets[0] < 0x80) return {octets[0], 1};
    const unsigned length = std::countl_one(octets[0]);
    if (length == 1 || length > 6 || length > octets.size()) return kNone;
    uint32_t code = octets[0] & (0x7F >> length);
    for (const uint8_t octet : octets.subspan(1, length - 1)) {
        if ((octet & 0xC0) != 0x80) return kNone;
        code = code << 6 | (octet & 0x3F);
    }
    return {code, length};
}

unsigned intToUTF8Char(uint8_t* out, uint32_t code) {
    if (code < 0x80) {
        *out = static_cast<uint8_t>(code);
        return 1;
    }
    // Two octets hold 11 bits, each further one 5 more.
    const unsigned length = (std::bit_width(code) + 3) / 5;
    // 31 bits give 34 / 5 = 6 octets, 32 give 35 / 5 = 7; nothing has been written by then.
    if (length > 6) return 0;
    for (unsigned i = length - 1; i > 0; --i, code >>= 6) out[i] = 0x80 | (code & 0x3F);
    // The cast keeps the low octet of the shifted mask. 0x20AC takes three octets: the loop writes
    // AC, then 82, and leaves 2, which 0xE0 turns into E2.
    out[0] = static_cast<uint8_t>(0xFF00 >> length | code);
    return length;
}

namespace {

bool eight_ascii(const uint8_t* octets) {
    uint64_t word;
    std::memcpy(&word, octets, sizeof word);
    return (word & 0x8080808080808080) == 0;
}

}  // namespace
}  // namespace qorvun

// Returns 0 for a malformed text and for an empty one alike, so a caller that accepts empty text
// has to look at the length as well.
uint64_t zeqCheckUTF8String(const uint8_t* octets, uint64_t length, int strict) {
    const uint8_t* const end = octets + length;
    const int longest = strict ? 4 : 6;  // the first edition of UTF-8 went up to six octets
    uint64_t characters = 0;
    while (octets != end) {
        if (end - octets >= 8 && qorvun::eight_ascii(octets)) {
            do {
                octets += 8;
                characters += 8;
            } while (end - octets >= 8 && qorvun::eight_ascii(octets));
            continue;
        }
        const int size = std::countl_one(*octets);
        if (size == 0) {
            ++octets;
        } else {
            if (size == 1 || size > longest || size > end - octets) return 0;
            // This runs ahead of the test for continuation octets; the size test before it
            // guarantees that the octets it reads exist.
            if (strict && qorvun::is_wrongUTF8char(size, octets)) return 0;
            for (int i = 1; i < size; ++i) {
                if ((octets[i] & 0xC0) != 0x80) return 0;
            }
            octets += size;
        }
        ++characters;
    }
    return characters;
}
