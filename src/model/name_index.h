// Searching the generated tables of names, in place.
#pragma once

#include <string_view>

#include "qorvun/name_index.h"

namespace qorvun {

constexpr uint16_t kNotListed = 0xFFFF;

// Like strcmp, for a generated name (none: the empty one) and a text that may hold any octet.
inline int compare_listed_name(const char* listed, std::string_view name) {
    if (!listed) listed = "";
    for (const char octet : name) {
        if (!*listed) return -1;
        if (*listed != octet) return static_cast<uint8_t>(*listed) - static_cast<uint8_t>(octet);
        ++listed;
    }
    return *listed != 0;
}

// Before it is taken modulo the bucket count.
inline uint32_t name_hash(uint32_t seed, std::string_view name) {
    auto hash = static_cast<uint32_t>(seed + name.size());
    for (const char octet : name) hash = 2 * hash ^ static_cast<uint8_t>(octet);
    return hash;
}

// The index of a name, or kNotListed.
uint16_t zeqEXDFindResult(const NameIndex& index, std::string_view name);

// Whether a namespace is admitted, not whether its URI is well formed; the empty URI is the absent namespace.
// No restriction admits all.
bool zeqEXCheckAnyUri(const NamespaceRestriction* restriction, std::string_view uri);

}  // namespace qorvun
