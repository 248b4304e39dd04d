// Octets as hexadecimal digits and as base64 (RFC 4648), both ways. Writers return the position after the
// last character and add no NUL; they may write over their own input when it ends where the text will end.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

namespace qorvun {

// ---- hexadecimal

constexpr std::string_view kHexDigits = "0123456789ABCDEF";

// Of a digit in either case; -1: none.
constexpr int hex_value(uint8_t character) {
    if (character >= '0' && character <= '9') return character - '0';
    const int letter = character | 0x20;
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

// Two upper-case digits for each octet.
char* write_hex(std::span<const uint8_t> octets, char* out);

// Stores an octet for each pair of digits and returns how many digits the text begins with. An odd last one
// becomes the high half of one more octet.
size_t read_hex(std::string_view text, uint8_t* out);

// ---- base64

constexpr size_t base64_size(size_t octets) {
    return (octets + 2) / 3 * 4;
}
char* write_base64(std::span<const uint8_t> octets, char* out);

// 0 to 63; -1: none, as for the padding "=".
int base64_value(uint8_t character);

// Which characters beside the alphabet and the padding are passed over. Any other is a fault.
enum class Base64Skips : bool {
    OutOfRange,  // those below "+" and above "z", so all white space
    All,
};

struct Base64Read {
    size_t octets;  // of the complete groups
    size_t taken;   // characters, the one at fault included; a padded group ends the reading
    bool good;      // no fault, and no group is left open
};

// `out` has room for three quarters of the text; without one the octets are only counted.
Base64Read read_base64(std::string_view text, uint8_t* out, Base64Skips skips);

}  // namespace qorvun
