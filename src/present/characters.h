// Characters of texts that people type and read. The process's locale has no say in them.
#pragma once

#include <cstdint>

#include "values/octet_texts.h"

namespace qorvun {

constexpr bool is_printable(uint32_t character) {
    return character >= 0x20 && character <= 0x7E;
}
constexpr char printable_or(uint8_t character, char other) {
    return is_printable(character) ? static_cast<char>(character) : other;
}

}  // namespace qorvun
