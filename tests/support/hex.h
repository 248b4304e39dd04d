// Octets as "30 03 02 01 05", both ways. Tests compare the texts, so that a failure shows the octets.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qorvun/records.h"

namespace qorvun::test {

std::vector<uint8_t> hex(std::string_view text);
std::string to_hex(std::span<const uint8_t> octets);
inline std::string to_hex(const DataBuffer& buffer) {
    return to_hex({static_cast<const uint8_t*>(buffer.value), buffer.length});
}

}  // namespace qorvun::test
