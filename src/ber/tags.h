// Tag words and identifier octets (X.690 8.1.2).
//
// The control table holds a tag in 16 bits: the class in the two highest, the number below them.
#pragma once

#include <cstdint>

#include "core/world.h"
#include "model/type.h"

namespace qorvun::ber {

constexpr uint16_t universal(unsigned number) {
    return static_cast<uint16_t>(number);
}
constexpr uint16_t tag_number(uint16_t tag) {
    return tag & 0x3FFF;
}

constexpr uint16_t kBitStringTag = universal(3);
constexpr uint16_t kOctetStringTag = universal(4);

constexpr uint8_t kConstructed = 0x20;
constexpr uint8_t kLongForm = 0x1F;
constexpr uint8_t kIndefinite = 0x80;

// Of a number that fits into the first octet.
constexpr uint8_t short_identifier(uint16_t tag, bool constructed) {
    return static_cast<uint8_t>((tag >> 8 & 0xC0) | (constructed ? kConstructed : 0) | tag_number(tag));
}

// Writes the identifier in front of `at`, which has room for three octets.
inline uint8_t* encode_tag(uint8_t* at, uint16_t tag, bool constructed) {
    const unsigned number = tag_number(tag);
    unsigned first = (tag >> 8 & 0xC0) | (constructed ? kConstructed : 0);
    if (number < kLongForm) [[likely]] {
        first |= number;
    } else {
        first |= kLongForm;
        *--at = number & 0x7F;
        if (number > 0x7F) *--at = static_cast<uint8_t>(0x80 | number >> 7);
    }
    *--at = static_cast<uint8_t>(first);
    return at;
}

// Writes length octets in front of `at`, which has room for nine octets.
inline uint8_t* zeq_encode_length(uint8_t* at, uint64_t length) {
    if (length < 0x80) {
        *--at = static_cast<uint8_t>(length);
        return at;
    }
    const uint8_t* const end = at;
    for (; length; length >>= 8) *--at = static_cast<uint8_t>(length);
    const auto octets = static_cast<uint8_t>(end - at);
    *--at = static_cast<uint8_t>(0x80 | octets);
    return at;
}

// What a fixed open type holds; none when the table lacks it.
TypeRef deferred_type(const World& world, const TypeRef& type);

// Whether deferred types name what they hold by type index, and not by PDU number. An application can change
// that between two calls, so whatever is kept of them is kept for both.
inline bool counts_types(const World& world) {
    return world.record->presetDecodingFlags & PRESET_TYPES_BY_INDEX;
}

// The tags that a value itself has. The tag list of a fixed open type goes on with those of what it holds,
// which the stored encoding brings along.
std::span<const uint16_t> own_tags(const World& world, const TypeRef& type);

// Strings may come in segments; identifiers, whatever their form, and the ISO 8601 times may not (X.690 8.19
// to 8.22, 8.26).
inline bool can_be_segmented(const TypeRef& type) {
    switch (type.family()) {
        case Family::BitString:
        case Family::OctetString:
        case Family::UsefulTime:
        case Family::Contained:
            return true;
        case Family::CharString:
            return !is_iri(type.record());
        default:
            return false;
    }
}

// Whether the contents of a kind are other values.
inline bool constructed_kind(Kind kind) {
    switch (traits_of(kind).family) {
        case Family::Components:
        case Family::Choice:
        case Family::SetOf:
        case Family::SequenceOf:
        case Family::Any:
        case Family::OpenType:
            return true;
        default:
            return false;
    }
}

}  // namespace qorvun::ber
