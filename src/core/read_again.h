// Where a memory fault was.
//
// The short ways of the codecs and of the checker keep no frames for most values, so they can't name the part
// that had the bad address. This way can: it reads the value once more, and ends with the same fault inside
// of the frames that lead there.
#pragma once

#include "core/world.h"
#include "model/value.h"

namespace qorvun {

// Reads what an encoder would, and does nothing else.
void read_again(World& world, const ValueRef& value);

}  // namespace qorvun
