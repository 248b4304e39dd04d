// Strings that hold the encoding of another value, which may be under rules of its own.
//
// Contained values are coded by the ordinary dispatch, on the same world: the outer call's state is set aside
// and comes back afterwards. Their memory belongs to the outer call.
#pragma once

#include <span>

#include "core/call.h"
#include "model/value.h"

namespace qorvun {

// Decodes one encoding as a part of the running call. Returns the octets it took; a failure ends the call.
uint64_t zeqDecodeInternalType(World& world, uint64_t rules, int pdunum, std::span<const uint8_t> encoding,
                               void** value);

// Decodes the contents of the string just decoded, of `count` bits or octets, and stores the value beside it.
// The string stays for the constraint check, or is cleared.
void zeqDecodeContainedType(World& world, const ValueRef& contained);
// After the constraint check: clears the strings whose contained values were decoded.
void zeqCloseDecodeContaining(World& world);

// The encoding of the contained value, in work memory, and its unused bits. The value itself is not touched.
struct ContainedEncoding {
    std::span<const uint8_t> octets;
    unsigned unusedBits = 0;
};
ContainedEncoding zeqEncodeContainedType(World& world, const ValueRef& contained);

// True when the string is to be made from the contained value: that is there, and the string is not.
inline bool encodes_contained(const ContainedRef& contained) {
    return contained.has_decoded() && *contained.decoded_slot() && !contained.string().data_pointer();
}

}  // namespace qorvun
