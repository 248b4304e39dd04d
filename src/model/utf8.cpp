// UTF-8 texts are checked sequence by sequence; runs of ASCII pass eight octets at a time.
#include "model/utf8.h"

#include <bit>
#include <cstring>

namespace qorvun {

bool is_wrongUTF8char(int length, const uint8_t* s) {
    switch (length) {
        case 2:
            return s[0] < 0xC2;
        case 3:
            return (s[0] == 0xE0 && s[1] < 0xA0) || (s[0] == 0xED && s[1] > 0x9F) ||
                   (s[0] == 0xEF && s[1] == 0xBF && s[2] >= 0xBE);
        case 4:
            return (s[0] == 0xF0 && s[1] < 0x90) || (s[0] == 0xF4 && s[1] > 0x8F) || s[0] > 0xF4;
        default:
            return true;
    }
}

namespace {

bool eight_ascii(const uint8_t* octets) {
    uint64_t word;
    std::memcpy(&word, octets, sizeof word);
    return (word & 0x8080808080808080) == 0;
}

}  // namespace
}  // namespace qorvun

uint64_t zeqCheckUTF8String(const uint8_t* octets, uint64_t length, int strict) {
    const uint8_t* const end = octets + length;
    const int longest = strict ? 4 : 6;  // the first edition of UTF-8 went up to six octets
    uint64_t characters = 0;
    while (octets != end) {
        if (end - octets >= 8 && qorvun::eight_ascii(octets)) {
            octets += 8;
            characters += 8;
            continue;
        }
        const int size = std::countl_one(*octets);
        if (size == 0) {
            ++octets;
        } else {
            if (size == 1 || size > longest || size > end - octets) return 0;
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
