// Decimal REAL texts of any precision: taken apart, put together again, ordered, and turned into the nearest
// double and back. Digits stay where the text has them, so nothing is copied and nothing is rounded.
#pragma once

#include <array>
#include <charconv>
#include <compare>
#include <cstdint>
#include <span>
#include <string_view>

#include "core/errors/messages.h"
#include "values/text_room.h"

namespace qorvun {

enum class RealFault : uint8_t { None, Empty, NoMantissa, NoExponent, Invalid, ExponentTooLong };

// The message that a refused text raises.
Row row_of(RealFault fault);

// The value is d.ddd... x 10^exponent, its digits being those of `head`, then those of `tail`: the
// significant ones before and after the decimal mark. Zero has none.
struct DecimalReal {
    RealFault fault = RealFault::None;
    bool negative = false;
    int64_t exponent = 0;
    std::string_view head;
    std::string_view tail;

    size_t digits() const { return head.size() + tail.size(); }
    bool zero() const { return digits() == 0; }
};

// Blanks may stand around the sign, the mantissa and the exponent, and the decimal mark may be a comma.
// The result points into the text.
DecimalReal parse_decimal_real(std::string_view text);

enum class RealStyle : uint8_t {
    Scientific,  // 1.2345E2, 5.0E-3
    Canonical,   // 12345.E-2, 12.E+0: the NR3 form of X.690 11.3.2
    Positional,  // 123.45, 0.005
};

void write_decimal_real(const DecimalReal& real, RealStyle style, TextRoom& text);

// Minus zero is below zero.
std::strong_ordering order_reals(const DecimalReal& a, const DecimalReal& b);

// The nearest double: infinite when the value is too large, zero when it is too small.
double to_double(const DecimalReal& real);

// Whether a text that std::to_chars has written reads back as the same number.
bool reads_back(std::string_view text, std::floating_point auto value) {
    decltype(value) same = 0;
    if (std::from_chars(text.begin(), text.end(), same).ec != std::errc{}) [[unlikely]]
        same = static_cast<decltype(value)>(to_double(parse_decimal_real(text)));  // a denormal one
    return same == value;
}

// The text of a finite number: its first six significant digits when they say it all, else as many as it
// takes to read the same number back.
constexpr size_t kRealTextRoom = 32;
std::string_view real_text(double value, std::span<char, kRealTextRoom> room);

// The digits with which XML and JSON write a finite number: 16 of a double and 8 of a float when these read
// back as the same number, else the fewest that do. The result points into the room.
DecimalReal decimal_of(double value, std::span<char, kRealTextRoom> room);
DecimalReal decimal_of(float value, std::span<char, kRealTextRoom> room);

// Those digits in the scientific style: 1.0E-1, 3.0000000000000004E-1, 0.
std::string_view scientific_text(std::floating_point auto value, std::span<char, kRealTextRoom> room) {
    char digits[kRealTextRoom];
    TextRoom text(room);
    write_decimal_real(decimal_of(value, digits), RealStyle::Scientific, text);
    return {room.data(), text.size()};
}

// ---- contents octets ----------------------------------------------------------------------------

// The faults found in the contents octets of one REAL, to be raised once the value is stored.
class RealProblems {
public:
    struct Problem {
        Row row;
        int64_t argument;
    };

    void add(Row row, int64_t argument = 0) {
        if (count_ < problems_.size()) problems_[count_++] = {row, argument};
    }
    std::span<const Problem> found() const { return {problems_.data(), count_}; }

private:
    std::array<Problem, 2> problems_;
    size_t count_ = 0;
};

// The forms of ISO 6093, by their numbers in X.690 8.5.8.
enum class NrForm : uint8_t { None, Nr1, Nr2, Nr3 };

// Checks the decimal text of contents octets and tells its form. With `expected` it must have that one; with
// `value` it is converted, an infinite one being stored as infinities are.
NrForm zeq_decimalReal(std::string_view text, NrForm expected, double* value, RealProblems& problems);

}  // namespace qorvun
