// How the characters of a known-multiplier string travel (X.691 30.5): each in the same number of bits, as
// its own code when the largest one fits them, else as its index in the permitted alphabet.
#pragma once

#include <optional>
#include <span>

#include "core/world.h"

namespace qorvun::per {

unsigned bits_per_char(const TypeRecord& type, bool aligned);

// Of characters that are held in one octet; all of them are below 128.
struct Alphabet {
    static constexpr uint8_t kAbsent = 0xFF;

    uint8_t bits;
    bool byIndex;
    bool inWords;  // one run of characters that travel as 7 or 8 bits: eight of them are coded at once
    uint64_t belowFirst, aboveLast;  // in each octet, what carries it to 128 from there
    uint8_t codes[256];              // by character
    uint8_t characters[256];         // by code

    // The lowest octets of the word, of an alphabet that is `inWords`.
    bool permits(uint64_t word, uint64_t count) const {
        static constexpr uint64_t kHighBits[] = {0,
                                                 0x80,
                                                 0x8080,
                                                 0x808080,
                                                 0x80808080,
                                                 0x8080808080,
                                                 0x808080808080,
                                                 0x80808080808080,
                                                 0x8080808080808080};
        return !((word | (word + aboveLast) | ~(word + belowFirst)) & kHighBits[count]);
    }
};

// Eight characters in an octet each, and in 7 bits each. Neighbours close up in pairs, fours and eights: the
// higher of two loses a half, or three quarters, of its weight.
constexpr uint64_t gather_septets(uint64_t word) {
    word -= (word & 0x7F007F007F007F00) >> 1;
    word -= 3 * ((word & 0x3FFF00003FFF0000) >> 2);
    return word >> 32 << 28 | (word & 0xFFFFFFFF);
}
constexpr uint64_t spread_septets(uint64_t word) {
    word = word >> 28 << 32 | (word & 0x0FFFFFFF);
    word += 3 * (word & 0x0FFFC0000FFFC000);
    return word + (word & 0x3F803F803F803F80);
}

// It lasts as long as the plans. `characters` ascend.
const Alphabet* new_alphabet(World& world, std::span<const uint8_t> characters, unsigned bits, bool aligned);

// All of ISO 646 in 7 bits, for the texts of times under UNALIGNED.
const Alphabet& seven_bit_alphabet();

// The characters that the control table lists for a type.
std::span<const uint8_t> listed_characters(const TypeRef& type);

// Of BMPString and UniversalString: none, up to 256 characters from a base on, or a search tree.
class WideAlphabet {
public:
    // `isPlain`: whatever the type permits, characters take all their bits.
    WideAlphabet(const World& world, const TypeRef& type, bool isPlain);

    unsigned bits() const { return bits_; }
    std::optional<uint32_t> code_of(uint32_t character) const;
    std::optional<uint32_t> character_of(uint32_t code) const;

private:
    unsigned bits_;
    bool byIndex_ = false;
    const uint32_t* tree_ = nullptr;
    std::span<const uint8_t> listed_;
    const uint8_t* indexes_ = nullptr;  // by character less the base
    uint32_t base_ = 0;
    uint32_t codeBase_ = 0;  // what a code lacks of its character
};

}  // namespace qorvun::per
