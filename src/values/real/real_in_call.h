// Decimal REAL texts inside a call: a refused one raises its message, a composed one stands in work memory.
#pragma once

#include "core/world.h"
#include "values/real/decimal_real.h"

namespace qorvun {

DecimalReal checked_real(World& world, std::string_view text);

// NUL-terminated. A positional text of more than a million characters is refused.
std::string_view composed_real(World& world, const DecimalReal& real, RealStyle style);

}  // namespace qorvun
