// Whether two values are equal whose types may store them differently: a value and the operand of a
// constraint, or a component and the key of an object.
#pragma once

#include "core/world.h"
#include "model/value.h"

namespace qorvun {

// Whether a value of one type can be read as one of the other.
bool have_same_layout(const TypeRef& a, const TypeRef& b);
inline bool stores_alike(const TypeRef& a, const TypeRef& b) {
    return a->kind == b->kind && a->fieldWidth == b->fieldWidth &&
           (a.kind() == Kind::Integer || a.kind() == Kind::UnsignedInteger || have_same_layout(a, b));
}

// Whether the full checker looks at a type at all. It leaves segmented strings, mixed REALs and strings of
// unknown character sets alone.
bool checkEligibility(const TypeRef& type);

// A SET, SEQUENCE, CHOICE, list or string with contents: a value that must be there, constrained or not.
bool is_constructed(const TypeRef& type);

// Whether likeness_of() tells values of these types apart. Times, SET OF and some more are all alike to it.
bool are_told_apart(const TypeRef& a, const TypeRef& b);

// In ascending order of weight: of several parts the last one counts.
enum class Likeness : uint8_t { Same, Untold, Different };

// Inside a call; both have been followed.
Likeness likeness_of(World& world, const ValueRef& value, const ValueRef& operand);
inline bool same_in_any_form(World& world, const ValueRef& a, const ValueRef& b) {
    return likeness_of(world, a, b) != Likeness::Different;
}

enum RealVerdict : int { kRealInside = 0, kRealOutside = 1, kRealUnreadable = 4 };
int likeness_of_reals(World& world, const ValueRef& value, const ValueRef& operand);

}  // namespace qorvun
