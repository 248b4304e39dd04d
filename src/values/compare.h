// Equality of stored values.
#pragma once

#include "core/world.h"
#include "model/value.h"

// What passes through zeq_compare_themFp.
struct ValueCursor {
    qorvun::ValueRef value;
};

namespace qorvun {

// Whether two values of a type are equal, inside a call: a component and its DEFAULT, for example. Both lie
// as a parent holds them, behind a pointer when their type says so. Lists, segmented strings, open types and
// contained values can be compared only when the application has linked the value comparer.
bool equal_values(World& world, const ValueRef& a, const ValueRef& b);

// The linked comparer: 0 when the values are equal.
int zeq_compare_them(ZeqGlobal* record, const ValueCursor* a, const ValueCursor* b);

}  // namespace qorvun
