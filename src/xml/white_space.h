// White space, as XML 1.0, 2.3 has it.
#pragma once

#include <string_view>

namespace qorvun {

constexpr bool is_white_space(char character) {
    return character == ' ' || character == '\n' || character == '\t' || character == '\r';
}

constexpr std::string_view without_leading_space(std::string_view text) {
    while (!text.empty() && is_white_space(text.front())) text.remove_prefix(1);
    return text;
}

// The white space behind its name tells the declaration from an instruction such as <?xml-stylesheet.
constexpr bool begins_with_declaration(std::string_view text) {
    constexpr std::string_view kStart = "<?xml";
    return text.size() > kStart.size() && text.starts_with(kStart) && is_white_space(text[kStart.size()]);
}

}  // namespace qorvun
