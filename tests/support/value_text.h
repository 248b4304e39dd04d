// Values as text, both ways: a small ASN.1 value notation (X.680).
//
//   {a 5, b '4142'H, list {1, 2}}   components that are absent don't appear
//   alternative : value             a CHOICE; NONE when it holds nothing
//   '0101'B  '4142'H  "abc"         two literals side by side are two segments, where a form has segments
//   {2 100 3}                       OBJECT IDENTIFIER, RELATIVE-OID
//   1.5  PLUS-INFINITY  "1.50E1"    REAL; in quotes it is kept as text, where a form has both
//   "20200101103015Z"               times
//   Rec : {a 5}  '3003020105'H      an open type, decoded or encoded; a type field holds Rec alone
//   CONTAINING {a 5}                a string with a contents constraint, or the string itself
#pragma once

#include <string>
#include <string_view>

#include "codec/value_slot.h"

namespace qorvun::test {

// Stores a value the way a decoder does, in a running call. A text that doesn't suit the type throws.
void write_value(World& world, const ValueSlot& slot, std::string_view text);

// Reads a value in any stored form.
std::string text_of(const ValueRef& value);

// Where a component of a SET or SEQUENCE lies, present or not.
ValueRef component_of(const ValueRef& value, std::string_view name);

}  // namespace qorvun::test
