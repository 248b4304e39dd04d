// PATTERN (X.680 51.9), as generated code has compiled it.
#pragma once

#include "core/world.h"
#include "model/value.h"

namespace qorvun {

// Whether the whole of a character string matches. The checker reaches it through the world.
bool zeq_re_match_rt(World& world, const uint32_t* program, const ValueRef& string);

}  // namespace qorvun
