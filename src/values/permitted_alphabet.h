// Permitted alphabets that generated code holds as search trees of 32-bit words.
#pragma once

#include <cstdint>
#include <optional>

namespace qorvun {

bool zeqCharIsPermitted(const uint32_t* alphabet, uint32_t character);

// The trees that PER reads also tell where in the sorted alphabet a character stands.
std::optional<uint32_t> zeqIndexByChar(const uint32_t* alphabet, uint32_t character);
std::optional<uint32_t> zeqCharByIndex(const uint32_t* alphabet, uint32_t index);
uint32_t zeqMaxChar(const uint32_t* alphabet);

}  // namespace qorvun
