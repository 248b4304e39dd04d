// OID-IRI and RELATIVE-OID-IRI texts: arcs between slashes, by number or Unicode label (X.660).
#pragma once

#include <span>
#include <string_view>

#include "core/errors/errors.h"

namespace qorvun {

struct IriFault {
    Row row = Row::NoMessage;  // none: the text is valid
    std::string_view quoted;   // the arc at fault, or the whole text
    size_t position = 0;       // of the fault in it
};

// An absolute text begins with a slash, and its first arcs follow the standard names and numbers.
IriFault find_iri_fault(std::string_view text, bool absolute);

// What a message quotes of the text at fault, NUL-terminated: the neighbourhood of the fault when it is long.
constexpr size_t kIriExcerptRoom = 128;
void write_iri_excerpt(const IriFault& fault, std::span<char, kIriExcerptRoom> room);

// Raises the fault, if there is one.
void _zeq_check_oid_iri(World& world, std::string_view text, bool absolute);

}  // namespace qorvun
