#include "xml/stored_xml.h"

#include "xml/white_space.h"

namespace qorvun {

std::string_view without_declaration(std::span<const uint8_t> stored) {
    const std::string_view whole(reinterpret_cast<const char*>(stored.data()), stored.size());
    const std::string_view text = without_leading_space(whole);
    const size_t end = begins_with_declaration(text) ? text.find("?>") : text.npos;
    return end == text.npos ? whole : without_leading_space(text.substr(end + 2));
}

}  // namespace qorvun
