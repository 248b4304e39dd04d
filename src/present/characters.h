// Characters of texts that people type and read. The process's locale has no say in them.
#pragma once

#include <cstdint>
#include <string_view>

namespace qorvun {

constexpr std::string_view kHexDigits = "0123456789ABCDEF";

// -1: none.
constexpr int hex_value(uint8_t character) {
    if (character >= '0' && character <= '9') return character - '0';
    const int letter = character | 0x20;
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

constexpr bool is_printable(uint32_t character) {
    return character >= 0x20 && character <= 0x7E;
}
constexpr char printable_or(uint8_t character, char other) {
    return is_printable(character) ? static_cast<char>(character) : other;
}

}  // namespace qorvun
