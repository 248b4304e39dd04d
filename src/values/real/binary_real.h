// The binary contents octets of a REAL (X.690 8.5.7): sign x mantissa x 2^exponent.
#pragma once

#include <cstdint>
#include <span>

#include "core/errors/messages.h"

namespace qorvun {

struct BinaryReal {
    bool negative = false;
    int64_t exponent = 0;
    std::span<const uint8_t> mantissa;  // without leading zeros
    Row fault = Row::NoMessage;
    uint64_t argument = 0;  // of the message

    // The nearest double; infinite when the value is too large.
    double value() const;
};

// `contents` begin with an octet whose bit 8 is set.
BinaryReal read_binary_real(std::span<const uint8_t> contents, bool relaxed);

// The same for the rules that take the canonical contents of X.690 11.3.1: base 2, no scale factor, an
// exponent of up to four octets, a value that isn't 0 and, unless `relaxed`, an odd mantissa in its shortest
// form.
BinaryReal read_canonical_binary_real(std::span<const uint8_t> contents, bool relaxed);

// The canonical contents of a finite number that isn't 0. Returns the position behind them.
constexpr size_t kLongestBinaryReal = 10;
uint8_t* write_binary_real(double value, uint8_t* out);

}  // namespace qorvun
