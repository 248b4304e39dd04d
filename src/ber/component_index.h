// The tags that the components of a large SET or CHOICE begin with, in ascending order. An index is built for
// the first value of its type, and the world keeps it.
#pragma once

#include "core/world.h"
#include "model/value.h"

namespace qorvun::ber {

constexpr unsigned kFewComponents = 16;  // a look at each one is quicker

struct TagOwner {
    uint16_t tag;
    uint16_t component;  // the first that accepts the tag for certain
    auto operator<=>(const TagOwner&) const = default;
};
std::span<const TagOwner> tag_owners(World& world, const TypeRef& type);

// The same component; kNone when there is none.
size_t find_indexed(World& world, const TypeRef& type, uint16_t tag);

}  // namespace qorvun::ber
