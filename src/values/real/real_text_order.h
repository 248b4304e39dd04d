// The order of stored decimal REAL texts: "MINUS_INFINITY", the numbers, "PLUS_INFINITY", "NOT_A_NUMBER".
#pragma once

#include <compare>

#include "qorvun/values.h"

namespace qorvun {

// Unordered when a text is NULL or neither a number nor one of the words, unless the texts are the same.
std::partial_ordering compare_char_real(const char* a, const char* b);

}  // namespace qorvun
