// Decimal REAL texts as traces and printed values show them: an integer and a power of ten, like the NR3 form
// of ISO 6093, cut to the length of a line.
#pragma once

#include <span>
#include <string_view>

namespace qorvun {

enum class NrStyle : bool {
    Exponent,  // 12345E-2
    Power,     // 12345*10^-2, and names of special values as they are
};

constexpr size_t kNrTextRoom = 80;

// Ends with a NUL, which the result leaves out.
std::string_view nr3_text(std::string_view real, NrStyle style, std::span<char, kNrTextRoom> room);

}  // namespace qorvun
