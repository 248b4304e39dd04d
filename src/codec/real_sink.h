// A decoded REAL into its stored form: a float or double, a decimal text, or the mixed form that holds
// either.
#pragma once

#include <string_view>

#include "codec/value_slot.h"
#include "values/real/real_special.h"

namespace qorvun {

// A number; the mixed form holds it as a double. The largest finite number of a width means infinity, so
// one that reaches it is reported as too large.
void store_real(World& world, const ValueSlot& slot, double number);

// The text form and the mixed form hold its name; only plus zero is a number like any other.
void store_special(World& world, const ValueSlot& slot, RealSpecial special);

// A text as it is, for the text form and the mixed form. One that exceeds its place is reported.
void store_real_text(World& world, const ValueSlot& slot, std::string_view text);

// A decimal text that nobody has checked yet: a float or double gets the nearest number, the other forms the
// text as it is.
void store_decimal_real(World& world, const ValueSlot& slot, std::string_view text);

}  // namespace qorvun
