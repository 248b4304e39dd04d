// Strings that hold the encoding of another value, which may be under rules of its own.
//
// Contained values are coded by the ordinary dispatch, on the same world, in a nested call whose memory
// belongs to the outer one. A codec's entry knows such a call by the address of its result (World::awaits),
// and its walk by `world.mode.nestedCall`. A decoder then leaves its pieces recorded, checks no constraints
// and decodes no waiting open types; an encoder hands over its output in scratch (Output::close_nested).
// Trace lines of a contained value stand `traceLevel` deeper than the outermost ones.
#pragma once

#include <span>

#include "core/call.h"
#include "model/value.h"

namespace qorvun {

// ---- decoding

// True when the contents of the string are to be decoded, and not to be kept as a string.
inline bool decodes_contained(const World& world, const ContainedRef& contained) {
    return contained.has_decoded() && !is_set(world, kKeepContained);
}

// Decodes the contents of a string and stores the value beside it. `contents` are the string's bits or
// octets, in the input or in work memory; the string itself is stored for the constraint check only. The
// contained value counts as a level of nesting.
void zeqDecodeContainedType(World& world, const ValueRef& contained, const StringView& contents,
                            unsigned traceLevel = 0);

// After the constraint check, outside of nested calls: clears the strings whose contents were decoded.
void zeqCloseDecodeContaining(World& world);

// Whether the application's hook table, when it has one, takes part in a nested decoding.
enum class Hooks : bool { PassedOver, Asked };

// Decodes one encoding as a part of the running call. Rules kNone: those in force. Returns the bits it
// took; a failure ends the call, or leaves `value` NULL when the call prints its messages and goes on.
uint64_t zeqDecodeInternalType(World& world, uint64_t rules, int pdunum, std::span<const uint8_t> encoding,
                               void** value, unsigned traceLevel = 0, Hooks hooks = Hooks::Asked);

// ---- encoding

// Of the value in an open type that holds no encoding. Ends the call when there is none, or the call's flags
// don't let it be encoded.
TypeRef decoded_type(World& world, const OpenTypeRef& open);

// True when the string is to be made from the contained value: that is there, and the string is not.
inline bool encodes_contained(const ContainedRef& contained) {
    const ValueRef string = contained.string();
    return contained.has_decoded() && *contained.decoded_slot() &&
           !(string.data_pointer() && string.count_field());
}

// The encoding of the contained value, counted in the bits or octets of its string; it stays until the next
// contained value is encoded. The value itself is not touched.
StringView zeqEncodeContainedType(World& world, const ValueRef& contained, unsigned traceLevel = 0);

// For one that has neither a value nor contents. Where it could hold a value, that ends the call: no encoding
// is empty but one of no bits, and not under PER (X.691 11.1.3).
void check_empty_contents(World& world, const ContainedRef& contained);

}  // namespace qorvun
