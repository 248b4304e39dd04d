// A quick look whether a text can be copied into a document: one pass that counts what is open.
#include <bit>
#include <string_view>

#include "qorvun/xml.h"
#include "xml/white_space.h"

namespace {

class WellFormedness {
public:
    WellFormedness(std::string_view text, uint32_t flags)
        : text_(text), knowsMarkup_(flags & ZEQ_XML_MARKUP), single_(flags & ZEQ_XML_SINGLE_ELEMENT) {}

    bool holds() {
        while (next_ < text_.size())
            if (!step(static_cast<uint8_t>(text_[next_++]))) return false;
        return tag_ == Tag::None && depth_ == 0;
    }

private:
    enum class Tag : uint8_t { None, Start, End };

    bool take(std::string_view expected) {
        if (!text_.substr(next_).starts_with(expected)) return false;
        next_ += expected.size();
        return true;
    }

    bool in_section() const { return inComment_ || inInstruction_ || inCdata_; }

    bool step(uint8_t octet) {
        if (qorvun::is_white_space(static_cast<char>(octet))) return true;
        if (octet < 0x20) return false;
        if (octet >= 0x80) return sequence(octet);
        if (tag_ != Tag::None) return in_tag(static_cast<char>(octet));
        if (octet == '<') return opening();
        if (octet == '>') {
            if (inInstruction_ && text_[next_ - 2] == '?') return close(inInstruction_);
            return knowsMarkup_ && depth_ > 0;
        }
        if (octet == '-' && inComment_ && take("-")) return take(">") && close(inComment_);
        if (octet == ']' && inCdata_ && take("]>")) return close(inCdata_);
        return depth_ > 0;
    }

    // Of UTF-8, whose first octet has been taken.
    bool sequence(uint8_t lead) {
        const auto length = static_cast<size_t>(std::countl_one(lead));
        const bool mayStand = tag_ != Tag::None ? knowsMarkup_ : depth_ > 0;
        if (!mayStand || length < 2 || length > 6 || length - 1 > text_.size() - next_) return false;
        for (size_t i = 1; i < length; ++i)
            if ((text_[next_++] & 0xC0) != 0x80) return false;
        return true;
    }

    bool in_tag(char character) {
        if (character == '<') return false;
        if (quote_) {
            if (character == quote_) quote_ = 0;
        } else if (character == '"' || character == '\'') {
            quote_ = character;
        } else if (character == '/' && take(">")) {
            if (tag_ == Tag::End) return false;
            --depth_;
            return close_tag();
        } else if (character == '>') {
            return close_tag();
        }
        return true;
    }

    bool close_tag() {
        tag_ = Tag::None;
        if (depth_ > 0) return true;
        rootComplete_ = true;
        return !single_ || next_ == text_.size();
    }

    // Behind a '<' outside of tags.
    bool opening() {
        if (next_ == text_.size()) return false;
        if (knowsMarkup_) {
            if (!inCdata_ && !inInstruction_ && take("!--")) return open(inComment_);
            if (!inCdata_ && !inComment_ && take("?")) return open(inInstruction_);
            if (take("![CDATA[")) return open(inCdata_);
        }
        if (in_section()) return true;
        if (rootComplete_ || (single_ && depth_ == 0 && next_ != 1)) return false;
        tag_ = take("/") ? Tag::End : Tag::Start;
        if (tag_ == Tag::End) return depth_-- > 0;
        ++depth_;
        return true;
    }

    bool open(bool& section) {
        if (section) return false;
        ++depth_;
        return section = true;
    }
    bool close(bool& section) {
        --depth_;
        section = false;
        return true;
    }

    const std::string_view text_;
    const bool knowsMarkup_;
    const bool single_;
    size_t next_ = 0;
    size_t depth_ = 0;  // open elements, comments, instructions and CDATA sections
    Tag tag_ = Tag::None;
    char quote_ = 0;  // that began the value of an attribute
    bool inComment_ = false;
    bool inInstruction_ = false;
    bool inCdata_ = false;
    bool rootComplete_ = false;
};

}  // namespace

int zeqIsWellFormedXml(const char* text, uint64_t length, uint32_t flags) {
    if (!text) return length == 0;
    return WellFormedness({text, length}, flags).holds();
}
