// Permitted alphabets that generated code holds as search trees of 32-bit words.
#pragma once

#include <cstdint>

namespace qorvun {

bool zeqCharIsPermitted(const uint32_t* alphabet, uint32_t character);

}  // namespace qorvun
