// The characters of a string, whatever their width; and the alphabets that string types have by themselves.
#pragma once

#include <span>

#include "core/world.h"
#include "model/value.h"

namespace qorvun {

// A character string that lies in one piece.
inline bool has_characters(const TypeRef& type) {
    return type.family() == Family::CharString && !linked(type.record());
}

inline bool is_iri_in_one_piece(const TypeRef& type) {
    return has_characters(type) && is_iri(type.record());
}

// Without the blanks that fill a padded string.
StringView getStringData(World& world, const ValueRef& string);

class Characters {
public:
    static constexpr uint64_t kMalformed = kNone;

    // `utf8`: how one-octet strings are read.
    Characters(const StringView& string, bool utf8)
        : rest_(string.octets(), string.octet_count()), unit_(string.unit), utf8_(utf8 && string.unit == 1) {}

    bool at_end() const { return rest_.empty(); }
    // Nothing follows a malformed one.
    uint64_t next();

private:
    std::span<const uint8_t> rest_;
    unsigned unit_;
    bool utf8_;
};

// Ascending; empty unless the type is a NumericString, PrintableString, IA5String or VisibleString (X.680
// 41).
std::span<const uint8_t> built_in_alphabet(const TypeRecord& type);

inline bool is_held_to_built_in_alphabet(const TypeRef& type) {
    return has_characters(type) && !built_in_alphabet(type.record()).empty() &&
           !(type->flags & ZEQ_TYPE_ALPHABET_UNCHECKED);
}

}  // namespace qorvun
