// A quick look whether a text is one element: one pass that counts what is open.
#include <algorithm>
#include <bit>

#include "qorvun/xml.h"
#include "xml/markup.h"
#include "xml/octet_classes.h"
#include "xml/white_space.h"

using namespace qorvun;

namespace {

// Judges a text in two passes: the octets first, then the markup. The first pass settles that
// sequences are whole before the second looks for tags. From one tag to the next, the second
// carries just the depth and whether the outermost element has ended; the two flags decide what
// else may stand around and between the tags.
bool is_ascii(char octet) {
    return static_cast<uint8_t>(octet) < 0x80;
}

// No control characters, and whole sequences of UTF-8.
bool has_only_characters(std::string_view text) {
    for (size_t at = 0; at < text.size();) {
        const char lead = text[at++];
        if (is_of(kControlOctet, lead)) return false;
        if (is_ascii(lead)) continue;
        const auto length = static_cast<size_t>(std::countl_one(static_cast<uint8_t>(lead)));
        // The leading one bits give the length: E2 begins three octets. A stray 80 has one and is
        // refused, as are FE and FF with seven and eight.
        if (length < 2 || length > 6 || length - 1 > text.size() - at) return false;
        for (size_t i = 1; i < length; ++i)
            if ((text[at++] & 0xC0) != 0x80) return false;
    }
    return true;
}

bool is_one_element(std::string_view text, bool knowsMarkup, bool standsAlone) {
    size_t depth = 0;
    bool isComplete = false;
    for (;;) {
        const std::string_view run = text.substr(0, text.find('<'));
        if (depth == 0 && !(standsAlone ? run : without_leading_space(run)).empty()) return false;
        if (!knowsMarkup && run.find('>') != run.npos) return false;
        text.remove_prefix(run.size());
        if (text.empty()) return depth == 0;

        const Markup markup = scan_markup(text);
        if (markup.fault) return false;
        if (!markup.is_tag()) {
            if (!knowsMarkup || (standsAlone && depth == 0)) return false;
        } else {
            // The depth is compared before it falls, so an end tag with nothing open returns
            // before the wrapped count is used. A start tag, an empty one and an end tag take the
            // depth through 1, 1 and 0; after that a further tag is refused.
            if (isComplete || (markup.kind == Markup::EndTag && depth-- == 0)) return false;
            if (!knowsMarkup && !std::ranges::all_of(text.substr(0, markup.size), is_ascii)) return false;
            depth += markup.kind == Markup::StartTag;
            isComplete = depth == 0;
        }
        text.remove_prefix(markup.size);
    }
}

}  // namespace

int zeqIsWellFormedXml(const char* text, uint64_t length, uint32_t flags) {
    if (!text) return length == 0;
    return has_only_characters({text, length}) &&
           is_one_element({text, length}, flags & ZEQ_XML_MARKUP, flags & ZEQ_XML_SINGLE_ELEMENT);
}
