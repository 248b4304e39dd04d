// Stored HUGE INTEGERs and object identifiers as the decimal texts that the rules for XML and JSON share.
#pragma once

#include <string_view>

#include "codec/value_slot.h"
#include "values/huge_integer.h"

namespace qorvun {

// The texts lie in work memory; give it back once they are written. A value that cannot be written raises
// its message.
std::string_view huge_text(World& world, const ValueRef& value);
// "1.2.840", of an OBJECT IDENTIFIER or RELATIVE-OID in any stored form.
std::string_view dotted_text(World& world, const ValueRef& value, bool checking);

inline bool is_unsigned_huge(const TypeRecord& type) {
    return type.bound == 0;
}
// The octets are those of read_huge_decimal().
void store_huge(World& world, const ValueSlot& slot, HugeInteger octets);

// Into any stored form. The caller has held the arcs of an OBJECT IDENTIFIER to the ArcRules, and has seen to
// it that they are two at least.
void store_arcs(World& world, const ValueSlot& slot, std::span<const uint64_t> arcs, bool checking);

}  // namespace qorvun
