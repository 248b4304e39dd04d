// Decimal REAL texts inside a call: a refused one raises its message, a composed one stands in work memory.
#pragma once

#include "core/world.h"
#include "model/value.h"
#include "values/real/decimal_real.h"

namespace qorvun {

// A REAL of any stored form: a number or a text. A mixed one that is neither ends the call.
struct StoredReal {
    double number = 0;
    std::string_view text = {};
    bool isText = false;
    bool isFloat = false;  // the largest float is its infinity
};
StoredReal stored_real(World& world, const ValueRef& value);

DecimalReal checked_real(World& world, std::string_view text);

// NUL-terminated. A positional text of more than a million characters is refused.
std::string_view composed_real(World& world, const DecimalReal& real, RealStyle style);

}  // namespace qorvun
