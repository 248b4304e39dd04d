// Characters of UTF-8 text (RFC 3629); zeqCheckUTF8String counts those of a whole text.
#pragma once

#include <span>

#include "qorvun/api.h"

namespace qorvun {

// Whether a well-formed sequence of `length` octets is an overlong form, a surrogate, U+FFFE, U+FFFF or
// beyond U+10FFFF. One octet, or more than four, are always wrong.
bool is_wrongUTF8char(int length, const uint8_t* sequence);

// The character that the octets begin with, in up to six of them; overlong forms and surrogates are taken as
// they are. A cut or misencoded one has the length 0.
struct Utf8Character {
    uint32_t code;
    unsigned length;
};
Utf8Character getUTF8CharAsUINT32(std::span<const uint8_t> octets);

// Writes up to six octets and returns their number: 0 for a code of 32 bits.
unsigned intToUTF8Char(uint8_t* out, uint32_t code);

}  // namespace qorvun
