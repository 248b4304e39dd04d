// From a tag to the PDU or the alternative that begins with it.
#pragma once

#include <algorithm>

#include "model/type.h"

namespace qorvun {

// A look-up in the tag table is a count, then pairs of a tag and a number, sorted by tag; the number of tag 0
// is that of all other tags. Returns 0 when there is none.
inline unsigned find_tag(const uint16_t* lookup, uint16_t tag) {
    struct Pair {
        uint16_t tag, number;
    };
    const std::span pairs(reinterpret_cast<const Pair*>(lookup + 1), lookup[0]);
    const size_t automatic = tag & 0x3FFF;  // where it stands among the tags 0, 1, 2, ...
    const auto found = automatic < pairs.size() && pairs[automatic].tag == tag
                           ? pairs.begin() + static_cast<ptrdiff_t>(automatic)
                           : std::ranges::lower_bound(pairs, tag, {}, &Pair::tag);
    if (found != pairs.end() && found->tag == tag && found->number) return found->number;
    return !pairs.empty() && pairs[0].tag == 0 ? pairs[0].number : 0;
}

}  // namespace qorvun
