// XML text that a value holds, in an open type, an ANY or a string with a contents constraint.
#pragma once

#include <span>

#include "xml/xml_out.h"

namespace qorvun {

// Such a text may be a whole document, whose declaration can't stand inside another one (XML 1.0, 2.8): that
// and the white space around it are left out.
std::string_view without_declaration(std::span<const uint8_t> stored);

inline void write_stored_xml(XmlOut& out, std::span<const uint8_t> stored) {
    out.write(without_declaration(stored));
}

}  // namespace qorvun
