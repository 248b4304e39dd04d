// The REAL values that are no ordinary numbers: how a float or double holds them, and their names.
// An infinity is held as the largest finite number of its width, so any number that reaches it is infinite.
#pragma once

#include <cmath>
#include <compare>
#include <concepts>
#include <limits>
#include <string_view>

#include "qorvun/values.h"

namespace qorvun {

// The codes are the first contents octets that X.690 8.5.9 gives these values.
enum class RealSpecial : int {
    None = ZEQ_REAL_ORDINARY,
    PlusZero = ZEQ_REAL_PLUS_ZERO,
    PlusInfinity = ZEQ_REAL_PLUS_INFINITY,
    MinusInfinity = ZEQ_REAL_MINUS_INFINITY,
    NotANumber = ZEQ_REAL_NOT_A_NUMBER,
    MinusZero = ZEQ_REAL_MINUS_ZERO,
};

template <std::floating_point Float>
RealSpecial classify(Float value) {
    constexpr Float largest = std::numeric_limits<Float>::max();
    if (std::isnan(value)) return RealSpecial::NotANumber;
    if (value == 0) return std::signbit(value) ? RealSpecial::MinusZero : RealSpecial::PlusZero;
    if (value >= largest) return RealSpecial::PlusInfinity;
    if (value <= -largest) return RealSpecial::MinusInfinity;
    return RealSpecial::None;
}

// How a float or double holds a special value.
template <std::floating_point Float>
Float special_value(RealSpecial special) {
    using Limits = std::numeric_limits<Float>;
    switch (special) {
        case RealSpecial::PlusInfinity:
            return Limits::max();
        case RealSpecial::MinusInfinity:
            return -Limits::max();
        case RealSpecial::MinusZero:
            return -Float{0};
        case RealSpecial::PlusZero:
            return 0;
        default:
            return std::copysign(Limits::quiet_NaN(), Float{-1});
    }
}

// Minus zero is below zero, NOT-A-NUMBER above every number and equal to itself.
inline std::strong_ordering order_reals(double a, double b) {
    if (std::isnan(a) || std::isnan(b)) return std::isnan(a) <=> std::isnan(b);
    if (a != b) return a < b ? std::strong_ordering::less : std::strong_ordering::greater;
    return std::signbit(b) <=> std::signbit(a);
}

// The special value that a stored decimal text names: "PLUS_INFINITY", "MINUS_INFINITY", "NOT_A_NUMBER",
// "0" or "-0".
RealSpecial special_of_text(std::string_view text);

}  // namespace qorvun
