// What the REAL link function of every rule brings along: the texts of REAL values.
#pragma once

#include "core/world.h"
#include "qorvun/present.h"
#include "qorvun/variables.h"

namespace qorvun {

inline void link_real_texts(World& world) {
    zeqPrintRealFp = zeqPrintReal;
    world.floatDisplayFn = GetDisplayValueOfFloatType;
}

}  // namespace qorvun
