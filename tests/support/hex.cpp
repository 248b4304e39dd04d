/*
 * Converts between octets and hexadecimal text, and throws on text that is not whole octets.
 */
#include "support/hex.h"

#include <cctype>
#include <stdexcept>

namespace qorvun::test {

std::vector<uint8_t> hex(std::string_view text) {
    std::vector<uint8_t> octets;
    bool half = false;
    for (const char c : text) {
        // Does not reset half, so "3 0" is the single octet 30.
        if (c == ' ' || c == '\n') continue;
        // The cast matters: a negative char would be undefined behaviour in isxdigit.
        if (!isxdigit(static_cast<unsigned char>(c))) throw std::invalid_argument("no hexadecimal text");
        // Setting bit 0x20 makes a letter lower case: 'B' becomes 'b', hence 11.
        const int digit = c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10;
        if (half)
            octets.back() = static_cast<uint8_t>(octets.back() << 4 | digit);
        else
            octets.push_back(static_cast<uint8_t>(digit));
        half = !half;
    }
    if (half) throw std::invalid_argument("an odd number of hexadecimal digits");
    return octets;
}

std::string to_hex(std::span<const uint8_t> octets) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string text;
    for (const uint8_t octet : octets) {
        if (!text.empty()) text += ' ';
        text += digits[octet >> 4];
        text += digits[octet & 15];
    }
    return text;
}

}  // namespace qorvun::test
