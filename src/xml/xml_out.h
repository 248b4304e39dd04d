// An XML document, written forwards: runs of text, tags, and the line breaks of the indented layout.
//
// The writer knows one thing about layout, the column: how far it is from the last line break that it made
// itself. Levels, in blanks, are the caller's, and so is every decision to break a line.
#pragma once

#include <string_view>

#include "codec/output.h"
#include "model/fields.h"

namespace qorvun {

// By how many blanks the content of an element is deeper than its tags.
inline constexpr unsigned kXmlStep = 2;

// The name in a tag; an empty prefix is none.
struct XmlName {
    std::string_view local = {};
    std::string_view prefix = {};

    explicit operator bool() const { return local.data(); }
    size_t size() const { return local.size() + (prefix.empty() ? 0 : prefix.size() + 1); }
    // 0 without a name.
    size_t end_tag_size() const { return *this ? size() + sizeof "</>" - 1 : 0; }
};

class XmlOut {
public:
    // A compact document has no line breaks and no blanks but those of its values.
    XmlOut(World& world, Output& output, bool compact);

    World& world() const { return world_; }
    bool compact() const { return compact_; }

    // Declaration, document type and stylesheet, as the world's flags and settings ask for them.
    void prolog();
    // Ends the document; the result is what an encoder's walk returns.
    uint8_t* finish();

    // ---- text, as it is

    void write(std::string_view text) { at_ = output_.write_behind(at_, text.data(), text.size()); }
    void write(char character) {
        char* const at = room(1);
        *at = character;
        wrote(at + 1);
    }

    // For those who write unchecked: room for a few octets, and then where they have ended.
    char* room(size_t size) { return reinterpret_cast<char*>(at_ = output_.room_behind(at_, size)); }
    void wrote(char* end) { at_ = reinterpret_cast<uint8_t*>(end); }

    // Octets so far, also when the output only counts.
    uint64_t written() const { return output_.written(at_); }
    Output& output() const { return output_; }

    // ---- tags

    // "<name", which attributes may follow; close_tag() or close_empty_tag() ends it.
    void open_tag(const XmlName& name) { tag("<", name, ""); }
    void close_tag() { write('>'); }
    void close_empty_tag() { write("/>"); }

    // ' name="', and the same for a value that brings its own quotation marks.
    void open_attribute(const XmlName& name) { tag(" ", name, "=\""); }
    void attribute_name(const XmlName& name) { tag(" ", name, "="); }

    void start_tag(const XmlName& name) { tag("<", name, ">"); }
    void end_tag(const XmlName& name) { tag("</", name, ">"); }
    void empty_tag(const XmlName& name) { tag("<", name, "/>"); }

    // ---- lines

    // Nothing in a compact document.
    void new_line(unsigned level) {
        if (!compact_) break_line(level);
    }

    uint64_t column() const { return written() - lineStart_; }
    // How long a line may be: a deep one still has room for some text.
    uint64_t line_limit(unsigned level) const { return std::max<uint64_t>(level + kLeastRoom, lineWidth_); }
    // Whether so many more characters would pass the limit; never in a compact document.
    bool outbound(unsigned level, uint64_t more) const {
        return !compact_ && column() + more > line_limit(level);
    }

    static constexpr unsigned kLeastRoom = 40;

private:
    [[gnu::always_inline]] static char* put(char* at, std::string_view text) {
        copy_short(reinterpret_cast<uint8_t*>(at), reinterpret_cast<const uint8_t*>(text.data()),
                   text.size());
        return at + text.size();
    }

    [[gnu::always_inline]] void tag(std::string_view before, const XmlName& name, std::string_view behind) {
        char* at = put(room(before.size() + name.size() + behind.size()), before);
        if (!name.prefix.empty()) at = put(put(at, name.prefix), ":");
        wrote(put(put(at, name.local), behind));
    }

    void break_line(unsigned level);

    World& world_;
    Output& output_;
    uint8_t* at_;
    uint64_t lineStart_ = 0;  // a mark of the output
    uint64_t lineWidth_;
    bool compact_;
};

}  // namespace qorvun
