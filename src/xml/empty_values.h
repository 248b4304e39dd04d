// Values that have nothing to put between their tags, under either XML rule (X.693 9.1.4). All are followed.
#pragma once

#include <algorithm>

#include "model/bits.h"
#include "model/value.h"

namespace qorvun {

// A count without an address is no contents.
inline bool is_absent(const StringView& string) {
    return string.count == 0 || !string.octets();
}

// Padding is no text.
inline bool is_empty_text(const ValueRef& value) {
    if (value.type.traits().storage == Storage::Terminated) return !*value.place;
    const StringView text = string_of(value);
    if (value.type.kind() != Kind::CharsPadded) return is_absent(text);
    return std::all_of(text.octets(), text.octets() + text.count, [](uint8_t c) { return !c || c == ' '; });
}

// Named bits that are all zero are empty however many they are (X.680 22.7), if they lie within their place.
inline bool are_unset_named_bits(const ValueRef& value, const StringView& bits) {
    return has_named_bits(value.type.record()) && bits.count <= size_limit(value, false) &&
           without_trailing_zeros(bits.octets(), bits.count) == 0;
}

// Of Elements or Arcs.
template <class Items>
bool are_none(const Items& items) {
    return !(items.begin() != items.end());
}

}  // namespace qorvun
