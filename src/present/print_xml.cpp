// Printing XML texts, as they are or with their nesting made visible. The text is taken markup by markup,
// each with the run of characters before it, so a text that is not well formed prints as well as it can.
#include <algorithm>

#include "present/print_out.h"
#include "qorvun/present.h"

using namespace qorvun;

namespace {

constexpr std::string_view kWhiteSpace = " \t\r\n";

// CDATA sections stand apart from comments, processing instructions and declarations because
// print_content treats them as character data, around which no line breaks may be added.
enum class Kind { StartTag, EmptyTag, EndTag, Cdata, Other };

struct Markup {
    Kind kind;
    std::string_view text;
};

// Goes from one quoted value to the next, so that in <a b="x>y"> the first > is passed over and
// the last one is found. Returns npos when the tag or one of its quotes is not closed.
size_t end_of_tag(std::string_view text) {
    size_t i = text.find_first_of("\"'>");
    while (i < text.size() && text[i] != '>') {
        const size_t closingQuote = std::min(text.find(text[i], i + 1), text.size());
        i = text.find_first_of("\"'>", closingQuote + 1);
    }
    return i;
}

// The markup that the text begins with.
Markup take_markup(std::string_view& text) {
    // `last` is the index of the markup's last character. A value past the end, npos included, is
    // cut to the end of the text, so unclosed markup takes all that is left. The text must not be
    // empty, or size() - 1 would wrap; the callers come here with a '<' in front.
    const auto take = [&](Kind kind, size_t last) {
        const Markup markup{kind, text.substr(0, std::min(last, text.size() - 1) + 1)};
        text.remove_prefix(markup.text.size());
        return markup;
    };
    if (text.starts_with("</")) return take(Kind::EndTag, text.find('>'));

    constexpr struct {
        std::string_view start, end;
        Kind kind;
    } sections[] = {
        {"<!--", "-->", Kind::Other},
        {"<![", "]]>", Kind::Cdata},
        {"<?", "?>", Kind::Other},
    };
    for (const auto& [start, end, kind] : sections) {
        if (!text.starts_with(start)) continue;
        const size_t at = text.find(end, start.size());
        // In <!--a--> the end is found at 5, which makes 7 the last index. npos is passed on as it
        // is, since adding to it would wrap to a small index.
        return take(kind, at == text.npos ? at : at + end.size() - 1);
    }
    if (text.starts_with("<!")) {
        size_t last = text.find_first_of("[>");
        // A declaration with a bracketed part ends at the first > behind the ], so that the
        // declarations between the brackets do not end it.
        if (last < text.size() && text[last] == '[') last = text.find('>', text.find(']', last));
        return take(Kind::Other, last);
    }
    const Markup tag = take(Kind::StartTag, end_of_tag(text));
    return tag.text.ends_with("/>") ? Markup{Kind::EmptyTag, tag.text} : tag;
}

// White space that is more than one blank is brought down to what the tag needs.
void print_tag(PrintOut& out, std::string_view tag) {
    while (!tag.empty()) {
        const size_t run = std::min(tag.find_first_not_of(kWhiteSpace), tag.size());
        if (run > 0) {
            const bool oneBlank = tag.substr(0, run) == " ";
            tag.remove_prefix(run);
            // A single blank stays wherever it is. A longer run, or a line break or tab, becomes
            // one blank, or nothing in front of / > = or a quote: two blanks before /> vanish,
            // while a line break before an attribute name becomes a blank.
            if (oneBlank || tag.find_first_of("/>='\"") != 0) out.add(' ');
            continue;
        }
        const bool quoted = tag[0] == '"' || tag[0] == '\'';
        // A quoted value is copied in one piece, which keeps the white space in it. If its quote
        // is not closed, it reaches to the end of the tag.
        const size_t size = quoted ? std::min(tag.find(tag[0], 1), tag.size() - 1) + 1 : 1;
        out.add(tag.substr(0, size));
        tag.remove_prefix(size);
    }
}

void print_markup(PrintOut& out, const Markup& markup) {
    switch (markup.kind) {
        case Kind::StartTag:
        case Kind::EmptyTag:
            return print_tag(out, markup.text);
        case Kind::EndTag:
            // The name ends at white space or >, so </a  > prints as </a>, and an end tag that was
            // cut off still gets its >.
            out.add(markup.text.substr(0, markup.text.find_first_of(" \t\r\n>")));
            return out.add('>');
        default:
            return out.add(markup.text);
    }
}

std::string_view take_run(std::string_view& text) {
    const std::string_view run = text.substr(0, text.find('<'));
    text.remove_prefix(run.size());
    return run;
}

// What follows the tag of the root element, up to its end tag and the comments behind that.
void print_content(PrintOut& out, std::string_view text) {
    // The end tag of the root brings this to 0. From there on a tag or CDATA section ends the
    // printing before the count could fall below 0.
    size_t depth = 1;
    for (;;) {
        const std::string_view run = take_run(text);
        if (text.empty()) return;
        const Markup markup = take_markup(text);
        if (depth == 0 && markup.kind != Kind::Other) return;

        const bool isCdata = markup.kind == Kind::Cdata;
        // An empty run counts as blank too, which is what puts neighbouring tags on lines of their
        // own.
        const bool isBlank = run.find_first_not_of(kWhiteSpace) == run.npos;
        const bool endsLine = run.ends_with('\n') || run.ends_with('\r');
        if (!isBlank)
            out.add(run);
        else if (endsLine || !isCdata)
            out.add('\n');

        // An end tag lowers the depth before the indent and a start tag raises it after, so both
        // stand at the same level. In <a><b>x</b></a>, b is indented at depth 1, </b> follows x
        // directly, and </a> gets a new line at depth 0.
        if (markup.kind == Kind::EndTag) --depth;
        if (endsLine || (isBlank && !isCdata)) out.add_indent(depth, 2);
        print_markup(out, markup);
        if (markup.kind == Kind::StartTag) ++depth;
    }
}

void print_indented(PrintOut& out, std::string_view text) {
    take_run(text);
    while (!text.empty()) {
        const Markup markup = take_markup(text);
        print_markup(out, markup);
        // The first tag ends the prolog, whose markups are each put on a line of their own.
        if (markup.kind != Kind::Other) return print_content(out, text);
        if (text.empty()) return;
        out.add('\n');
        print_lines(out, take_run(text));
    }
}

}  // namespace

void zeqPrintXML(ZeqGlobal* world, const char* text, long length, char pretty) {
    if (!world || !text || length <= 0) return;
    PrintOut out(world);
    (pretty ? print_indented : print_lines)(out, {text, static_cast<size_t>(length)});
    out.finish();
}
