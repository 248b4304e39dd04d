// Whether a REAL equals a value or lies in a range, whichever of them are floats, doubles or decimal texts.
// The checker and the comparer reach it through the world, where the REAL link functions have put it.
#pragma once

#include "values/likeness.h"

namespace qorvun {

// No flag: the operand is a single value.
enum RealTest : int { kRealRange = 0x1, kRealLowerOpen = 0x4, kRealUpperOpen = 0x8 };

// A float or double; an infinity, which is stored as the largest number, is a true one here.
double true_value_of(const void* place, const TypeRecord& type);

int checkFloatValue(ZeqGlobal*, const void* value, const void* operand, const TypeRecord* valueType,
                    const TypeRecord* operandType, int flags);

}  // namespace qorvun
