// What stands in a document beside tags and text: comments, processing instructions, bracketed sections and
// declarations. XER has no use for any of them, and only needs to know where each ends.
#pragma once

#include <string_view>

namespace qorvun {

struct Markup {
    enum Kind : uint8_t { Comment, Instruction, Section, Declaration };
    enum Fault : uint8_t { None, Unfinished, BadComment };

    Kind kind;
    Fault fault;
    size_t size;  // with a fault: up to the character at fault
};

constexpr bool begins_with_markup(std::string_view text) {
    return text.size() > 1 && text[0] == '<' && (text[1] == '!' || text[1] == '?');
}

// Of a text that begins with it.
Markup scan_markup(std::string_view text);

// Whether a whole bracketed section, such as <![CDATA[...]]>, holds more than white space.
bool section_has_content(std::string_view section);

}  // namespace qorvun
