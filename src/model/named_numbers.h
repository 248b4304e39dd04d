// Names of numbers: named numbers of INTEGER, enumerators, named bits of BIT STRING.
#pragma once

#include "model/type.h"

namespace qorvun {

// The name of a number, or of the bit at that position; NULL when it has none. Negative numbers are
// sign-extended.
const char* name_of_number(const TypeRef& type, uint64_t number);

}  // namespace qorvun
