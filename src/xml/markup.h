// Where a piece of markup ends: a tag, a comment, a processing instruction, a section or a declaration.
//
// Whoever passes over XML without decoding it asks here, so no two of them can find different elements in one
// text. Inside each piece only its own end is looked for; in a tag, that is not one between quotes.
#pragma once

#include <cstdint>
#include <string_view>

namespace qorvun {

struct Markup {
    enum Kind : uint8_t { StartTag, EmptyTag, EndTag, Comment, Instruction, Section, Declaration };
    enum Fault : uint8_t { None, Unfinished, BadTag, BadValue, BadComment, BadSection };

    Kind kind;
    Fault fault;
    size_t size;  // with a fault: up to and with the character at fault

    bool is_tag() const { return kind <= EndTag; }
};

// A piece that is good in content ends at the same place under both.
enum class MarkupSyntax : bool {
    Content,  // as XML 1.0, 3.1 has it inside an element
    Lenient,  // also declarations, other sections than CDATA, and "--" inside a comment
};

// Of a text that begins with '<'. Names, attributes and references are not examined.
Markup scan_markup(std::string_view text, MarkupSyntax syntax = MarkupSyntax::Content);

// Whether a text begins with markup other than a tag.
constexpr bool begins_with_remark(std::string_view text) {
    return text.size() > 1 && text[0] == '<' && (text[1] == '!' || text[1] == '?');
}

}  // namespace qorvun
