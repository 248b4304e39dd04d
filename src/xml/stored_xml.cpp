// One pass over the markup, with a stack of the names that are open. A tag must have the form that XML gives
// it: where a malformed one ends is anybody's guess.
#include "xml/stored_xml.h"

#include "codec/text_checks.h"
#include "core/errors/errors.h"
#include "values/decimal_fields.h"
#include "xml/markup.h"
#include "xml/octet_classes.h"
#include "xml/white_space.h"

namespace qorvun {

namespace {

// ---- the prolog

bool begins_with_word(std::string_view text, std::string_view word) {
    // The size must be greater, not equal, as the octet behind the word is read too. White space
    // there keeps "<!DOCTYPEx" from matching.
    return text.size() > word.size() && text.starts_with(word) && is_white_space(text[word.size()]);
}

// Quoted literals are skipped whole, so a '[' inside a system identifier doesn't count. A literal
// that never closes is taken for a subset, which leaves the document type in the text.
bool has_internal_subset(std::string_view doctype) {
    for (size_t at = 0; (at = doctype.find_first_of("[\"'", at)) != doctype.npos; ++at) {
        if (doctype[at] == '[') return true;
        at = doctype.find(doctype[at], at + 1);
        if (at == doctype.npos) return true;
    }
    return false;
}

std::string_view without_prolog(std::string_view text) {
    constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
    // Without a '<' right behind them, these three octets may be a character of the content, so
    // they stay.
    if (text.starts_with(kByteOrderMark) && text.substr(kByteOrderMark.size()).starts_with('<'))
        text.remove_prefix(kByteOrderMark.size());
    // `rest` looks ahead, while `text` follows only when something goes. A comment between the
    // declaration and a stylesheet is dropped with them; one after the last dropped piece stays.
    for (std::string_view rest = without_leading_space(text); begins_with_remark(rest);) {
        const bool isDoctype = begins_with_word(rest, "<!DOCTYPE");
        const Markup markup = scan_markup(rest, isDoctype ? MarkupSyntax::Lenient : MarkupSyntax::Content);
        if (markup.fault || markup.kind == Markup::Section) break;
        // Only the document type and what follows stay; a declaration before it is already gone.
        if (isDoctype && has_internal_subset(rest.substr(0, markup.size))) break;
        const bool goes =
            isDoctype || begins_with_declaration(rest) || begins_with_word(rest, "<?xml-stylesheet");
        rest = without_leading_space(rest.substr(markup.size));
        if (goes) text = rest;
    }
    return text;
}

// ---- tags and instructions; what takes something moves the text past it

std::string_view take_octets(std::string_view& text, unsigned classes) {
    // If the first octet is of another class, the result is empty and the text doesn't move.
    // Callers use this both to skip optional white space and to test for a name.
    const std::string_view taken(text.data(), pass_octets(classes, text.begin(), text.end()));
    text.remove_prefix(taken.size());
    return taken;
}

// Returns its name; empty: there is none.
std::string_view take_attribute(std::string_view& text) {
    const std::string_view name = take_octets(text, kNameOctet);
    take_octets(text, kWhiteOctet);
    if (!take(text, '=')) return {};
    take_octets(text, kWhiteOctet);
    if (!text.starts_with('"') && !text.starts_with('\'')) return {};
    text.remove_prefix(text.find(text.front(), 1) + 1);  // the scanner has found it
    // For ="x" the name is empty even here, which callers treat like a missing attribute.
    return name;
}

// Empty unless the tag has the form of XML 1.0, 3.1.
std::string_view name_in(std::string_view tag, Markup::Kind kind) {
    tag.remove_prefix(kind == Markup::EndTag ? 2 : 1);
    tag.remove_suffix(kind == Markup::EmptyTag ? 2 : 1);
    const std::string_view name = take_octets(tag, kNameOctet);
    // Each attribute needs white space before it. In <a b="1"c="2"> the loop stops at c and the
    // rest makes the tag malformed. White space alone may end a tag, so </a > is accepted.
    while (!take_octets(tag, kWhiteOctet).empty() && !tag.empty())
        if (kind == Markup::EndTag || take_attribute(tag).empty()) return {};
    return tag.empty() ? name : std::string_view();
}

// Looks only at names right behind a '<'. One in a comment or section counts too, which at worst
// keeps a root tag that could have gone.
bool has_prefixed_tags(std::string_view text) {
    for (size_t at; (at = text.find('<')) != text.npos;) {
        text.remove_prefix(at + 1);
        if (take_octets(text, kNameOctet).find(':') != text.npos) return true;
    }
    return false;
}

// XML 1.0, 2.6: a declaration is no instruction, whatever is wrong with it. So its name is reserved.
bool has_target(std::string_view instruction) {
    instruction.remove_prefix(2);
    const std::string_view name = take_octets(instruction, kNameOctet);
    // Setting bit 0x20 makes ASCII letters small, so "XML" and "Xml" are reserved too. The
    // comparison covers the whole name, so "xml-stylesheet" remains a valid target.
    const auto is_letter = [](char octet, char small) { return (octet | 0x20) == small; };
    return !name.empty() && !std::ranges::equal(name, std::string_view("xml"), is_letter);
}

}  // namespace

// Members are initialized in the order of their declaration. follow_markup() reads text_ and fills
// names_, last_ and hasTextBeside_, so isBalanced_ must stay declared after them. The views point
// into the stored octets, which must outlive this object.
StoredXml::StoredXml(World& world, std::span<const uint8_t> stored)
    : world_(world), text_(without_prolog(as_text(stored))), names_(world), isBalanced_(follow_markup()) {}

// For <a/><b>x</b> it leaves the names a and b, and last_ is b with the content "x". An empty text
// is balanced and has no names. After a false result these members may be half filled, so they
// count only together with isBalanced_.
bool StoredXml::follow_markup() {
    LooseVec<std::string_view, 16> open(world_);
    for (size_t at = 0;;) {
        // Without another '<', find() gives npos, and substr() cuts the huge count down to the
        // rest of the text.
        const std::string_view text = text_.substr(at, text_.find('<', at) - at);
        if (open.empty() && !without_leading_space(text).empty()) hasTextBeside_ = true;
        at += text.size();
        if (at == text_.size()) return open.empty();

        const Markup markup = scan_markup(text_.substr(at));
        const std::string_view piece = text_.substr(at, markup.size);
        at += markup.size;
        if (markup.fault || (markup.kind == Markup::Instruction && !has_target(piece))) return false;
        // A section is character data, so outside all elements it counts as text even if it is
        // empty.
        if (markup.kind == Markup::Section && open.empty()) hasTextBeside_ = true;
        if (!markup.is_tag()) continue;

        const std::string_view name = name_in(piece, markup.kind);
        if (name.empty()) return false;
        if (markup.kind == Markup::EndTag) {
            if (open.empty() || open[open.size() - 1] != name) return false;
            open.resize(open.size() - 1);
            // The start was set at the opening tag. The end is known only now that the outermost
            // element closes.
            if (open.empty()) last_.content = {last_.content.begin(), piece.begin()};
            continue;
        }
        if (open.empty()) {
            names_.push_back(name);
            // The empty view marks where the content begins. For an empty tag it is already final.
            last_ = {.content = text_.substr(at, 0), .isEmptyTag = markup.kind == Markup::EmptyTag};
        }
        if (markup.kind == Markup::StartTag) open.push_back(name);
    }
}

// Each name is a view into text_, so its end is also the place where the declaration would stand.
// Only this exact spelling right behind the name is removed: <a xmlns="" b="1"> becomes <a b="1">.
// If there is none, the text is returned without a copy.
std::string_view StoredXml::unqualified() const {
    constexpr std::string_view kDeclaration = " xmlns=\"\"";
    const auto says_so = [&](std::string_view name) {
        return std::string_view(name.end(), text_.end()).starts_with(kDeclaration);
    };
    if (std::ranges::none_of(element_names(), says_so)) return text_;
    // Pieces are only left out, so the size of the original is always enough.
    auto* const start = static_cast<char*>(work_room(world_, text_.size()));
    char* out = start;
    const char* copied = text_.begin();
    for (const std::string_view name : element_names()) {
        if (!says_so(name)) continue;
        out = std::copy(copied, name.end(), out);
        copied = name.end() + kDeclaration.size();
    }
    return {start, std::copy(copied, text_.end(), out)};
}

const StoredXml::Element& StoredXml::root() const {
    if (!isBalanced_ || names_.size() != 1) fail(world_, Row::ValueMisencoded);
    return last_;
}

bool StoredXml::needs_root_tag() const {
    // root() has to come first: it ends the call unless there is exactly one name, which the next
    // line relies on.
    const std::string_view content = root().content;
    std::string_view tag(names_[0].end(), content.begin());
    bool declaresPrefix = false;
    // The view ends with the tag's own '>' or '/>', which is no name octet. That stops the loop
    // before the view is empty.
    while (take_octets(tag, kWhiteOctet), is_of(kNameOctet, tag.front())) {
        const std::string_view name = take_attribute(tag);
        if (name != "xmlns" && !name.starts_with("xmlns:")) return true;
        // A plain xmlns doesn't count as a loss. A prefix does, but only if a tag in the content
        // uses one.
        declaresPrefix |= name != "xmlns";
    }
    return declaresPrefix && has_prefixed_tags(content);
}

void StoredXml::copy(XmlOut& out, std::string_view part) const {
    // The test comes before the write, so nothing of an unbalanced text reaches the output.
    if (!isBalanced_) fail(world_, Row::ValueMisencoded);
    out.write(part);
}

}  // namespace qorvun
