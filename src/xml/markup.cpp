// Each construct ends with a text of its own (XML 1.0, 2.5 to 2.8 and 3.1); only a declaration nests.
#include "xml/markup.h"

#include "xml/octet_classes.h"

namespace qorvun {

namespace {

constexpr std::string_view kCommentOpening = "<!--", kCdataOpening = "<![CDATA[";

// The search starts behind the opening, so that no octet serves twice: the question mark of "<?>"
// doesn't also begin the end.
Markup up_to(std::string_view text, size_t from, std::string_view closing, Markup::Kind kind) {
    const size_t found = text.find(closing, from);
    if (found == text.npos) return {kind, Markup::Unfinished, text.size()};
    return {kind, Markup::None, found + closing.size()};
}

// These octets must stand at `from`.
Markup through(std::string_view text, size_t from, std::string_view expected, Markup::Kind kind,
               Markup::Fault fault) {
    // A text that stops too early is unfinished, not wrong, and may still become right with more
    // octets. Against "<!--", "<!-" is unfinished with size 3, and "<!-x" is at fault with size 4.
    for (const char octet : expected) {
        if (from == text.size()) return {kind, Markup::Unfinished, from};
        if (text[from++] != octet) return {kind, fault, from};
    }
    return {kind, Markup::None, from};
}

Markup scan_tag(std::string_view text) {
    // Only a first guess while the tag is unfinished: "<" alone counts as a start tag, and a slash
    // before the end makes it an empty one.
    const Markup::Kind kind = text.starts_with("</") ? Markup::EndTag : Markup::StartTag;
    char quote = 0;
    for (size_t at = kind == Markup::EndTag ? 2 : 1; at < text.size();) {
        const char octet = text[at++];
        if (!is_of(kMarkupOctet, octet)) continue;
        if (octet == '<') return {kind, quote ? Markup::BadValue : Markup::BadTag, at};
        if (quote) {
            if (octet == quote) quote = 0;
        } else if (octet == '>') {
            return {kind, Markup::None, at};
        } else if (kind == Markup::EndTag) {
            // Quotes mean nothing in an end tag, so the first '>' closes it.
            if (octet == '/') return {kind, Markup::BadTag, at};
        } else if (octet == '/') {
            return through(text, at, ">", Markup::EmptyTag, Markup::BadTag);
        } else {
            // Whatever gets here is taken for an opening quote, so kMarkupOctet may hold nothing
            // besides '<', '>', '/' and the two quotes.
            quote = octet;
        }
    }
    return {kind, Markup::Unfinished, text.size()};
}

Markup scan_comment(std::string_view text, MarkupSyntax syntax) {
    Markup comment = through(text, 0, kCommentOpening, Markup::Comment, Markup::BadComment);
    if (comment.fault) return comment;
    if (syntax == MarkupSyntax::Content) {
        comment = up_to(text, comment.size, "--", Markup::Comment);
        // The first "--" must be the end. If there was none, the size is already that of the whole
        // text, and this reports it as unfinished again.
        return through(text, comment.size, ">", Markup::Comment, Markup::BadComment);
    }
    comment = up_to(text, comment.size, "-->", Markup::Comment);
    // The opening is cut off first, since its hyphens would otherwise make the empty comment
    // "<!---->" look like one that ends in "--->".
    if (!comment.fault && text.substr(0, comment.size).substr(kCommentOpening.size()).ends_with("--->"))
        comment.fault = Markup::BadComment;
    return comment;
}

Markup scan_section(std::string_view text, MarkupSyntax syntax) {
    const std::string_view expected = syntax == MarkupSyntax::Content ? kCdataOpening : "<![";
    const Markup opening = through(text, 0, expected, Markup::Section, Markup::BadSection);
    return opening.fault ? opening : up_to(text, opening.size, "]]>", Markup::Section);
}

Markup scan_declaration(std::string_view text) {
    // Counts the open angle brackets, the declaration's own included. In <!DOCTYPE a [<!ENTITY b
    // ">">]> it goes to 2, passes over the quoted bracket, and comes back to 0 at size 30.
    size_t depth = 1;
    for (size_t i = 2; (i = text.find_first_of("<>\"'", i)) != text.npos;) {
        const std::string_view rest = text.substr(i);
        Markup inner{Markup::Declaration, Markup::None, 1};
        if (rest[0] == '>') {
            if (--depth == 0) return {Markup::Declaration, Markup::None, i + 1};
        } else if (rest[0] != '<') {
            inner = up_to(rest, 1, rest.substr(0, 1), Markup::Declaration);
        } else if (rest.starts_with("<!-") || rest.starts_with("<?")) {
            inner = scan_markup(rest, MarkupSyntax::Lenient);
        } else {
            ++depth;
        }
        // The inner size counts from `rest`; adding it before the fault is returned turns it into
        // a place in the whole text.
        i += inner.size;
        if (inner.fault) return {Markup::Declaration, inner.fault, i};
    }
    return {Markup::Declaration, Markup::Unfinished, text.size()};
}

}  // namespace

Markup scan_markup(std::string_view text, MarkupSyntax syntax) {
    if (!begins_with_remark(text)) return scan_tag(text);
    if (text[1] == '?') return up_to(text, 2, "?>", Markup::Instruction);
    // The third octet decides what it is, so nothing more can be said yet.
    if (text.size() == 2) return {Markup::Declaration, Markup::Unfinished, 2};
    if (text[2] == '-') return scan_comment(text, syntax);
    if (text[2] == '[') return scan_section(text, syntax);
    if (syntax == MarkupSyntax::Content) return {Markup::Declaration, Markup::BadTag, 3};
    return scan_declaration(text);
}

}  // namespace qorvun
