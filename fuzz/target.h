// What the fuzz targets have in common. An input is a header, which makes the target's choices, and the
// octets to be read. Whatever happens to it, nothing stays allocated.
#pragma once

#include <cstdarg>
#include <cstring>
#include <filesystem>
#include <optional>
#include <span>

#include "qorvun/records.h"

namespace qorvun::fuzz {

using Input = std::span<const uint8_t>;

// Each target defines these two.
void try_input(Input input);
void write_seeds(const std::filesystem::path& folder);

// None when no octets would be left.
template <class Header>
std::optional<Header> take_header(Input& input) {
    Header header;
    if (input.size() <= sizeof header) return {};
    memcpy(&header, input.data(), sizeof header);
    input = input.subspan(sizeof header);
    return header;
}

// A print hook: lines are made, so that a bad argument shows, and forgotten.
int print_nowhere(ZeqGlobal*, const char* format, va_list arguments);

}  // namespace qorvun::fuzz
