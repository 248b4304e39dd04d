// Arithmetic on HUGE INTEGERs: big-endian octets, two's complement or unsigned as the caller says.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <span>
#include <string_view>

#include "values/text_room.h"

namespace qorvun {

using HugeInteger = std::span<const uint8_t>;

// The shortest octets with the same value, at least one.
HugeInteger trim_huge(HugeInteger value, bool isUnsigned);

std::strong_ordering order_huge(HugeInteger a, HugeInteger b, bool isUnsigned);

// The result stands at the end of the room, which takes one octet more than the longer operand.
HugeInteger add_huge(HugeInteger a, HugeInteger b, bool isUnsigned, std::span<uint8_t> room);

// How far a lies above b: an unsigned number, whatever the operands are.
HugeInteger subtract_huge(HugeInteger a, HugeInteger b, bool isUnsigned, std::span<uint8_t> room);

// "0x", then two digits for each octet; an unsigned value that looks negative gets another 0 in front.
void write_huge_hex(HugeInteger value, bool isUnsigned, TextRoom& text);

// The decimal text stands at the end of its room, which also serves as scratch.
constexpr size_t decimal_room(size_t octets) {
    return octets * 5 / 2 + 40;
}
std::string_view write_huge_decimal(HugeInteger value, bool isUnsigned, std::span<char> room);

// The octets of the longest number that rules write or read in decimal: the time grows with their square.
constexpr size_t kLongestHuge = 4096;
using HugeRoom = std::array<uint8_t, kLongestHuge + 8>;

// The number that the decimal digits, at least one, and the sign stand for; only a signed one may be
// negative. It has as many octets as its magnitude has as a positive number, so -128 is FF 80. Empty when
// they would be more than kLongestHuge.
HugeInteger read_huge_decimal(std::string_view digits, bool isNegative, bool isUnsigned, HugeRoom& room);

}  // namespace qorvun
