// Each construct ends with a text of its own (XML 1.0, 2.5 to 2.8); only a declaration nests.
#include "xer/markup.h"

#include "xml/white_space.h"

namespace qorvun {

namespace {

Markup up_to(std::string_view text, size_t from, std::string_view closing, Markup::Kind kind) {
    // The search starts behind the opening, so that no part of it can be taken for the closing.
    // The size is still counted from the start of the text.
    const size_t found = text.find(closing, from);
    if (found == text.npos) return {kind, Markup::Unfinished, text.size()};
    return {kind, Markup::None, found + closing.size()};
}

Markup scan_comment(std::string_view text) {
    constexpr std::string_view kOpening = "<!--";
    // A text cut off within the opening isn't called bad here; up_to() finds it unfinished.
    if (text.size() >= kOpening.size() && !text.starts_with(kOpening))
        return {Markup::Comment, Markup::BadComment, kOpening.size()};
    Markup comment = up_to(text, kOpening.size(), "-->", Markup::Comment);
    // The opening is removed before the comparison. Otherwise the empty comment "<!---->" would
    // appear to end in "--->" and be refused.
    if (!comment.fault && text.substr(0, comment.size).substr(kOpening.size()).ends_with("--->"))
        comment.fault = Markup::BadComment;
    return comment;
}

Markup scan_declaration(std::string_view text) {
    size_t depth = 1;
    // In <!DOCTYPE a [<!ENTITY b "x>y">]> the inner '<' raises depth to 2, the quoted '>' is
    // passed with its string, and the last two bring depth to 0.
    for (size_t i = 2; (i = text.find_first_of("<>\"'", i)) != text.npos;) {
        const std::string_view rest = text.substr(i);
        Markup inner{Markup::Declaration, Markup::None, 1};
        if (rest[0] == '>') {
            if (--depth == 0) return {Markup::Declaration, Markup::None, i + 1};
        } else if (rest[0] != '<') {
            inner = up_to(rest, 1, rest.substr(0, 1), Markup::Declaration);
        } else if (rest.starts_with("<!-") || rest.starts_with("<?")) {
            inner = scan_markup(rest);
        } else {
            ++depth;
        }
        i += inner.size;
        // The size reaches to the end of the faulty part, so a caller can pass it.
        if (inner.fault) return {Markup::Declaration, inner.fault, i};
    }
    return {Markup::Declaration, Markup::Unfinished, text.size()};
}

}  // namespace

Markup scan_markup(std::string_view text) {
    if (text.starts_with("<?")) return up_to(text, 2, "?>", Markup::Instruction);
    // Testing for one hyphen sends a damaged opening such as "<!-a" to scan_comment(), which
    // reports it, rather than to scan_declaration().
    if (text.starts_with("<!-")) return scan_comment(text);
    if (text.starts_with("<![")) return up_to(text, 3, "]]>", Markup::Section);
    return scan_declaration(text);
}

bool section_has_content(std::string_view section) {
    constexpr std::string_view kCdata = "<![CDATA[";
    section.remove_prefix(section.starts_with(kCdata) ? kCdata.size() : 3);
    return without_leading_space(section) != "]]>";
}

}  // namespace qorvun
