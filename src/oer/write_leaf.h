// Usual values without parts, into the room that the output has.
//
// A writer gives up, with NULL, on a value that is unusual or may be wrong, and when the room is short: the
// handler then sees to it. So the output never moves here, and a record's head can be begun again.
#pragma once

#include "oer/layout.h"
#include "oer/plan.h"
#include "qorvun/api.h"

namespace qorvun::oer {

constexpr size_t kIntRoom = 1 + sizeof(uint64_t);

// The low `size` octets of a number, one to eight, with their count in front or without.
inline uint8_t* put_int(uint8_t* at, uint64_t number, unsigned size, bool hasLength) {
    *at = static_cast<uint8_t>(size);
    store(at + hasLength, __builtin_bswap64(number << (64 - 8 * size)));
    return at + hasLength + size;
}

[[gnu::always_inline]] inline uint8_t* write_usual_string(const Shape& leaf, const uint8_t* place,
                                                          uint8_t* at, const uint8_t* end) {
    const uint8_t* octets = place;
    uint64_t size = leaf.most;
    if (leaf.form == Form::Octets) [[likely]] {
        size = zeq_get_uint(place, leaf.fieldWidth);
        octets = load<const uint8_t*>(place + leaf.dataOffset);
    } else if (leaf.form == Form::Terminated) {
        size = strnlen(reinterpret_cast<const char*>(place), size + 1);
    } else if (leaf.form == Form::OctetsInPlace) {
        size = zeq_get_uint(place, leaf.fieldWidth);
        octets += leaf.dataOffset;
    }
    const bool fits = size >= leaf.least && size <= leaf.most && size < static_cast<size_t>(end - at);
    if (!fits || !octets) [[unlikely]]
        return nullptr;
    if (leaf.checksUtf8) [[unlikely]]
        if (size && !zeqCheckUTF8String(octets, size, 1)) return nullptr;
    uint8_t* const contents = at + leaf.hasLength;
    *at = static_cast<uint8_t>(size);
    copy_short(contents, octets, size);
    return contents + size;
}

[[gnu::always_inline]] inline uint8_t* write_usual_number(const Shape& leaf, const uint8_t* place,
                                                          uint8_t* at, const uint8_t* end) {
    if (static_cast<size_t>(end - at) < kIntRoom) return nullptr;
    if (leaf.form == Form::Boolean) return put_int(at, *place ? 0xFF : 0, 1, false);
    const bool isSigned = leaf.form == Form::Signed;
    const uint64_t number = isSigned ? static_cast<uint64_t>(zeq_get_int(place, leaf.fieldWidth))
                                     : zeq_get_uint(place, leaf.fieldWidth);
    if (leaf.form == Form::Enumerated) return number < 0x80 ? put_int(at, number, 1, false) : nullptr;
    const unsigned size = isSigned ? int_length(static_cast<int64_t>(number)) : uint_length(number);
    return size <= leaf.most ? put_int(at, number, leaf.hasLength ? size : leaf.most, leaf.hasLength)
                             : nullptr;
}

[[gnu::always_inline]] inline uint8_t* write_leaf(const Shape& leaf, const uint8_t* place, uint8_t* at,
                                                  const uint8_t* end) {
    if (leaf.behindPointer && !(place = load<uint8_t*>(place))) return nullptr;
    if (leaf.form >= Form::OctetsFixed) return write_usual_string(leaf, place, at, end);
    if (leaf.form > Form::Null) return write_usual_number(leaf, place, at, end);
    return leaf.form == Form::Null ? at : nullptr;
}

}  // namespace qorvun::oer
