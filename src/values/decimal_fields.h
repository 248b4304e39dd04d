// Decimal numbers of fixed and open width inside texts.
//
// A reader moves the text past what it read, or leaves text and value alone and answers false; a number that
// its type cannot hold is refused. A writer returns the position after the last digit and adds no NUL.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace qorvun {

constexpr bool is_digit(char character) {
    return character >= '0' && character <= '9';
}

// How many digits the text begins with.
constexpr size_t digit_run(std::string_view text) {
    size_t count = 0;
    while (count < text.size() && is_digit(text[count])) ++count;
    return count;
}

constexpr bool take(std::string_view& text, char expected) {
    if (text.empty() || text[0] != expected) return false;
    text.remove_prefix(1);
    return true;
}

// Exactly `width` digits; what follows them may be a digit too.
template <std::unsigned_integral Number>
constexpr bool take_digits(std::string_view& text, size_t width, Number& value) {
    if (text.size() < width) return false;
    Number sum = 0;
    for (const char character : text.substr(0, width)) {
        if (!is_digit(character)) return false;
        const Number digit = static_cast<Number>(character - '0');
        if (__builtin_mul_overflow(sum, 10, &sum) || __builtin_add_overflow(sum, digit, &sum)) return false;
    }
    text.remove_prefix(width);
    value = sum;
    return true;
}

// All digits up to the next other character, at least one.
template <std::unsigned_integral Number>
constexpr bool take_number(std::string_view& text, Number& value) {
    const size_t width = digit_run(text);
    return width > 0 && take_digits(text, width, value);
}

// 1 for 0.
constexpr size_t digit_count(uint64_t value) {
    size_t count = 1;
    while (value >= 10) value /= 10, ++count;
    return count;
}

// Exactly `width` digits, with leading zeros; digits that have no room are dropped.
constexpr char* put_digits(char* out, size_t width, uint64_t value) {
    for (size_t place = width; place-- > 0; value /= 10) out[place] = static_cast<char>('0' + value % 10);
    return out + width;
}

// All digits, with leading zeros up to `width`.
constexpr char* put_number(char* out, uint64_t value, size_t width = 1) {
    return put_digits(out, std::max(width, digit_count(value)), value);
}

inline void skip_blanks(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
}

}  // namespace qorvun
