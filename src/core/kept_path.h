// The path to a value that is dealt with when its frames have gone.
#pragma once

#include "core/frame.h"

namespace qorvun {

// A copy in work memory of the frames from `path` up to `end`, which outlives it and is not copied. It shares
// the outer part that it has in common with an earlier copy that leads there, or `end` itself; so the copies
// don't outgrow the message, however deep that is.
const ContextFrame* keep_path(World& world, const ContextFrame* path, const ContextFrame* earlier,
                              const ContextFrame* end = nullptr);

}  // namespace qorvun
