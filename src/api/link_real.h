// What the REAL link function of every rule brings along: the texts of REAL values, and their checks.
#pragma once

#include "core/process_wide.h"
#include "core/world.h"
#include "qorvun/constraints.h"
#include "qorvun/present.h"
#include "qorvun/variables.h"

namespace qorvun {

inline void link_real_texts(World& world) {
    set_process_wide(zeqPrintRealFp, zeqPrintReal);
    world.floatDisplayFn = GetDisplayValueOfFloatType;
    zeqLinkConstraintReal(world.record);
}

}  // namespace qorvun
