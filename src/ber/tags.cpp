/*
 * Separates the tags of a fixed open type from those of the type it holds.
 */
#include "ber/tags.h"

#include <algorithm>

#include "core/call.h"

namespace qorvun::ber {

TypeRef deferred_type(const World& world, const TypeRef& type) {
    return find_pdu(world, type->first, true);
}

std::span<const uint16_t> own_tags(const World& world, const TypeRef& type) {
    const std::span<const uint16_t> tags = type.tags();
    if (type.kind() != Kind::OpenTypeFixed && type.kind() != Kind::OpenTypeFixedExtra) return tags;
    const TypeRef contained = deferred_type(world, type);
    size_t held = contained ? contained.tags().size() : 0;
    if (held && replaces_tag(type.record())) --held;
    // Of three tags with two held, the first remains, or the first two if one is replaced. The
    // minimum keeps the difference from wrapping.
    return tags.first(tags.size() - std::min(held, tags.size()));
}

}  // namespace qorvun::ber
