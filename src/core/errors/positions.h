// Where in its input a decoder has found an error. Nobody counts lines while reading: the reader is asked
// when a message is composed, so rows that a sink raises get their position too.
#pragma once

#include "core/restore.h"
#include "core/world.h"

namespace qorvun {

// While it lives, the messages of the running call name the reader's `TextPosition error_position()`, which
// raises nothing.
class PositionsFrom {
public:
    template <class Reader>
    PositionsFrom(World& world, Reader& reader) : outer_(world.mode.positions) {
        world.mode.positions = {[](void* r) { return static_cast<Reader*>(r)->error_position(); }, &reader};
    }

private:
    Restore<PositionSource> outer_;
};

}  // namespace qorvun
