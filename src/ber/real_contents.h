// The binary contents octets of a REAL (X.690 8.5.7): sign x mantissa x 2^exponent.
#pragma once

#include <cstdint>
#include <span>

#include "core/errors/messages.h"

namespace qorvun {

struct RealContents {
    bool negative = false;
    int64_t exponent = 0;
    std::span<const uint8_t> mantissa;  // without leading zeros
    Row fault = Row::NoMessage;
    uint64_t argument = 0;  // of the message

    // The nearest double; infinite when the value is too large.
    double value() const;
};

// `contents` begin with an octet whose bit 8 is set.
RealContents read_binary_real(std::span<const uint8_t> contents, bool relaxed);

}  // namespace qorvun
