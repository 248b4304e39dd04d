// The gate through which a text that a value holds ready-made gets into an XML document: the encoding in an
// open type, an ANY or a string with a contents constraint, a relayed extension, an ANY-ELEMENT.
//
// Such a text may be anything, since octets can come as digits or under another rule. It is copied only when
// it is balanced: it closes no element that it didn't open, and leaves no element, tag, comment, instruction
// or section open. So the tags around it stay a pair. What its outermost elements would mean at their place
// is for the encoder to judge, which gets their names.
#pragma once

#include <span>

#include "xml/reader_memory.h"
#include "xml/xml_out.h"

namespace qorvun {

class StoredXml {
public:
    StoredXml(World& world, std::span<const uint8_t> stored);

    bool is_balanced() const { return isBalanced_; }
    // A decoder finds nothing in white space and comments.
    bool has_element() const { return isBalanced_ && !names_.empty(); }

    // A whole document loses what can't stand inside another one (XML 1.0, 2.8): its byte order mark,
    // declaration, document type and stylesheet, with all between them and the white space behind them. A
    // document type with an internal subset gives the text its meaning; it stays, and nothing is balanced.
    std::string_view text() const { return text_; }

    // ---- of a balanced text

    // Of its outermost elements, as they are written.
    std::span<const std::string_view> element_names() const { return {names_.begin(), names_.size()}; }
    // The text for a rule without namespaces: E-XER lets an element that it keeps say that it is in none.
    std::string_view unqualified() const;
    // From the first of them on.
    std::string_view from_first_tag() const { return {names_[0].data() - 1, text_.end()}; }

    struct Element {
        std::string_view content;
        bool isEmptyTag = false;
    };
    // Unless the text has exactly one outermost element, this ends the call.
    const Element& root() const;
    // Whether the root's content would lose something without the root's tag: an attribute, or what a prefix
    // stands for.
    bool needs_root_tag() const;

    // ---- also of any other text

    // Whether it may stand without tags of its own around it, among the elements of another value: it is an
    // element, or no more than `most`, with nothing but white space, comments and instructions beside them.
    // Other text would be that value's, or an error to a decoder.
    bool may_stand_bare(size_t most = 1) const {
        return isBalanced_ && !names_.empty() && names_.size() <= most && !hasTextBeside_;
    }

    // ---- these end the call unless the text is balanced

    void write(XmlOut& out) const { copy(out, text_); }
    void write_unqualified(XmlOut& out) const { copy(out, unqualified()); }
    void write_root_content(XmlOut& out) const { copy(out, root().content); }

private:
    bool follow_markup();
    void copy(XmlOut& out, std::string_view part) const;

    World& world_;
    const std::string_view text_;
    LooseVec<std::string_view, 1> names_;
    Element last_;  // of the outermost elements
    bool hasTextBeside_ = false;
    const bool isBalanced_;
};

}  // namespace qorvun
