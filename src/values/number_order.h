// The order of numbers whose types may store them differently.
#pragma once

#include <compare>

#include "core/world.h"
#include "model/value.h"

namespace qorvun {

inline bool is_signed(const TypeRef& type) {
    return type.kind() == Kind::Integer || type.kind() == Kind::Enumerated;
}

// Of INTEGER and ENUMERATED, with or without a sign.
inline __int128 number_at(const uint8_t* place, const TypeRef& type) {
    if (is_signed(type)) return zeq_get_int(place, type->fieldWidth);
    return zeq_get_uint(place, type->fieldWidth);
}

// One without octets ends the call.
std::strong_ordering zeqCmpHugeInt(World& world, const ValueRef& a, const ValueRef& b);

}  // namespace qorvun
