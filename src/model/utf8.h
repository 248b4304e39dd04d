// Checking UTF-8 text (RFC 3629); zeqCheckUTF8String counts the characters of a whole text.
#pragma once

#include "qorvun/api.h"

namespace qorvun {

// Whether a well-formed sequence of `length` octets is an overlong form, a surrogate, U+FFFE, U+FFFF or
// beyond U+10FFFF. One octet, or more than four, are always wrong.
bool is_wrongUTF8char(int length, const uint8_t* sequence);

}  // namespace qorvun
