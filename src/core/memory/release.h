// Giving back decoded values.
#pragma once

#include "core/world.h"

namespace qorvun {

// Whether the type asks for values that point into the input, and has a form that can.
bool may_stay_in_input(const TypeRef& type);

// Whether decoders under the rules in force leave the octets of such a value in the input and let the value
// point there. They are the application's: a release leaves them alone, so a copy must point there, too.
bool octets_in_input(const World& world, const TypeRef& type);

}  // namespace qorvun
