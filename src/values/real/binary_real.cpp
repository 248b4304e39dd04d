#include "values/real/binary_real.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace qorvun {

namespace {

constexpr size_t kLongestExponent = 4;

BinaryReal refuse(Row fault, uint64_t argument = 0) {
    BinaryReal refused;
    refused.fault = fault;
    refused.argument = argument;
    return refused;
}

}  // namespace

BinaryReal read_binary_real(std::span<const uint8_t> contents, bool relaxed) {
    const unsigned first = contents[0];
    contents = contents.subspan(1);
    size_t size = (first & 3) + 1u;
    if (size > 3) {  // the next octet tells
        if (contents.empty()) return refuse(Row::ValueMisencoded);
        size = contents[0];
        contents = contents.subspan(1);
    }
    if (size == 0 || size > contents.size()) return refuse(Row::ValueMisencoded);
    std::span<const uint8_t> octets = contents.first(size);
    contents = contents.subspan(size);
    if (octets.size() > 1) {
        const unsigned start = octets[0] << 1 | octets[1] >> 7;
        if ((start == 0 || start == 0x1FF) && !relaxed) return refuse(Row::ExponentNeedlesslyLong);
    }
    while (octets.size() > kLongestExponent && octets[0] == (octets[1] & 0x80 ? 0xFF : 0))
        octets = octets.subspan(1);
    if (octets.size() > kLongestExponent) return refuse(Row::ExponentTooLong, octets.size());

    BinaryReal real;
    real.negative = first & 0x40;
    real.exponent = static_cast<int8_t>(octets[0]);
    for (const uint8_t octet : octets.subspan(1)) real.exponent = real.exponent * 256 + octet;
    constexpr int kBitsOfBase[] = {1, 3, 4};
    const unsigned base = first >> 4 & 3;
    if (base == 3) return refuse(Row::ReservedReal, first);
    real.exponent = real.exponent * kBitsOfBase[base] + (first >> 2 & 3);
    real.mantissa = {std::ranges::find_if(contents, [](uint8_t octet) { return octet != 0; }),
                     contents.end()};
    return real;
}

// Eight octets have more bits than a double; all that follow them matter only for rounding, as one bit.
double BinaryReal::value() const {
    const size_t significant = std::min<size_t>(mantissa.size(), 8);
    uint64_t bits = 0;
    for (const uint8_t octet : mantissa.first(significant)) bits = bits << 8 | octet;
    const auto rest = mantissa.subspan(significant);
    bits |= std::ranges::any_of(rest, [](uint8_t octet) { return octet != 0; });
    const int64_t scale = exponent + 8 * static_cast<int64_t>(rest.size());
    const double magnitude =
        std::ldexp(static_cast<double>(bits), static_cast<int>(std::clamp<int64_t>(scale, -10000, 10000)));
    return negative ? -magnitude : magnitude;
}

BinaryReal read_canonical_binary_real(std::span<const uint8_t> contents, bool relaxed) {
    constexpr unsigned kBaseAndScale = 0x3C;
    constexpr int64_t kLargestExponent = 1024;
    if (contents[0] & kBaseAndScale || contents.size() < 2) return refuse(Row::ValueMisencoded);
    const bool isCounted = (contents[0] & 3) == 3;
    const size_t exponentSize = isCounted ? contents[1] : (contents[0] & 3) + 1u;
    if (exponentSize > kLongestExponent) return refuse(Row::ExponentTooLong, exponentSize);
    if (exponentSize + 1 >= contents.size()) return refuse(Row::ValueMisencoded);

    const BinaryReal real = read_binary_real(contents, relaxed);
    if (real.fault != Row::NoMessage) return real;
    const auto mantissa = contents.subspan(1 + isCounted + exponentSize);
    if (!relaxed && !mantissa.empty() && (mantissa.front() == 0 || mantissa.back() % 2 == 0))
        return refuse(Row::ValueMisencoded);
    if (real.exponent > kLargestExponent) return refuse(Row::RealTooLarge);
    return real.value() == 0 ? refuse(Row::RealZeroWithContents) : real;
}

uint8_t* write_binary_real(double value, uint8_t* out) {
    const auto bits = std::bit_cast<uint64_t>(value);
    const auto biased = static_cast<int>(bits >> 52 & 0x7FF);
    uint64_t mantissa = bits & ((uint64_t{1} << 52) - 1);
    if (biased) mantissa |= uint64_t{1} << 52;
    const int zeros = std::countr_zero(mantissa);
    mantissa >>= zeros;
    const int exponent = std::max(biased, 1) - 1075 + zeros;

    const bool isLong = exponent < -128 || exponent >= 128;  // a double never needs more than two octets
    *out++ = static_cast<uint8_t>(0x80 | (value < 0 ? 0x40 : 0) | isLong);
    if (isLong) *out++ = static_cast<uint8_t>(exponent >> 8);
    *out++ = static_cast<uint8_t>(exponent);
    for (auto left = (std::bit_width(mantissa) + 7) / 8; left-- > 0;)
        *out++ = static_cast<uint8_t>(mantissa >> (8 * left));
    return out;
}

}  // namespace qorvun
