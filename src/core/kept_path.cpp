/*
 * Copies a path of frames into work memory, so that it can still be followed when the frames
 * themselves have gone. It first looks for the outer part shared with an earlier copy, then copies
 * only the frames inside that.
 */
#include "core/kept_path.h"

#include "core/memory/memory.h"

namespace qorvun {

namespace {

bool same_step(const ContextFrame& a, const ContextFrame& b) {
    return a.type == b.type && a.child == b.child && a.number == b.number && a.kind == b.kind;
}

size_t length_of(const ContextFrame* path, const ContextFrame* end) {
    size_t frames = 0;
    for (; path != end; path = path->parent) ++frames;
    return frames;
}

}  // namespace

const ContextFrame* keep_path(World& world, const ContextFrame* path, const ContextFrame* earlier,
                              const ContextFrame* end) {
    size_t length = length_of(path, end), earlierLength = length_of(earlier, end);
    for (; earlierLength > length; --earlierLength) earlier = earlier->parent;
    const ContextFrame* common = path;
    for (; length > earlierLength; --length) common = common->parent;
    // Goes on to the end even after a match, because a difference further out unshares everything
    // inside it. With path R-A-B and earlier R-X, A differs from X, so only R is shared and A and
    // B are copied.
    for (const ContextFrame *a = common, *b = earlier; a != end; a = a->parent, b = b->parent)
        if (!same_step(*a, *b)) {
            common = a->parent;
            earlier = b->parent;
        }

    const ContextFrame* copy = earlier;
    const ContextFrame** link = &copy;
    for (const ContextFrame* frame = path; frame != common; frame = frame->parent) {
        auto* const kept = new_work<ContextFrame>(world, *frame);
        kept->parent = earlier;
        *link = kept;
        link = &kept->parent;
    }
    return copy;
}

}  // namespace qorvun
