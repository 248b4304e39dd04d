// Which component or alternative a tag belongs to, as the types tell it. Decoders compare a tag with the next
// component's own first, and look here only when that fails.
#pragma once

#include "core/world.h"
#include "model/value.h"

namespace qorvun::ber {

enum class Found : uint8_t { Component, Extension, Nothing };

struct ComponentSearch {
    Found found;
    size_t index;  // of the component; behind an unknown extension, of the first one that can still come
};

// In a SEQUENCE whose components before `next` have come or been passed over.
ComponentSearch find_next_component(World& world, const TypeRef& type, size_t next, uint16_t tag);

// Among all components of a SET, or all alternatives of a CHOICE.
ComponentSearch find_any_component(World& world, const TypeRef& type, uint16_t tag);

// Either of them, as the type has it.
inline ComponentSearch find_component(World& world, const TypeRef& type, size_t next, uint16_t tag) {
    const bool isOrdered = type.family() == Family::Components && type.kind() != Kind::Set;
    return isOrdered ? find_next_component(world, type, next, tag) : find_any_component(world, type, tag);
}

// The alternative of a CHOICE that each of the 256 identifiers begins, from 1. 0: a search tells.
const uint8_t* alternatives_by_octet(World& world, const TypeRef& choice);

}  // namespace qorvun::ber
