// The XML that XER is written in, and little more (X.693 8.1): tags without attributes, text, three entities.
//
// The reader is a cursor over the input, and the name of a tag is a view into that. Whoever knows which tag
// should come next compares it with the input in one piece, and has it read octet by octet only when that
// fails. Nobody counts lines: what is at fault is passed before the call is ended, and a message finds line
// and column from the cursor.
#pragma once

#include <emmintrin.h>

#include <bit>

#include "xer/canonical.h"
#include "xer/plan.h"
#include "xml/markup.h"
#include "xml/white_space.h"

namespace qorvun::xer {

struct XerTag {
    enum Kind : uint8_t { None, Start, Empty, End };  // none: a character of text stands there

    Kind kind = None;
    std::string_view name = {};

    bool begins_element() const { return kind == Start || kind == Empty; }
    std::string_view ending() const { return kind == Empty ? "/>" : ">"; }  // behind its name
};

class XerLexer {
public:
    XerLexer(World& world, std::span<const uint8_t> input);

    TextPosition error_position() const;

protected:
    // ---- between tags

    // Passes white space, comments, instructions and declarations; something else stands at the cursor then.
    void skip_filler() {
        if (end_ - at_ < 2 || at_[0] != '<' || at_[1] == '!' || at_[1] == '?') skip_any_filler();
    }
    // The next tag, or one character of text.
    XerTag zeqXGetLex();
    // The same, where an element must begin.
    XerTag read_start_tag();

    // Whether an end tag is next. It stays where it is.
    bool at_end_tag() {
        skip_filler();
        return end_tag_follows();
    }
    bool end_tag_follows() const { return end_ - at_ >= 2 && at_[0] == '<' && at_[1] == '/'; }

    // Passes exactly "<name>", if that stands at the cursor.
    bool take_start_tag(const ElementName& name) {
        if (!name || !stands_at(at_, name.start_tag())) return false;
        at_ += name.start_tag().size();
        return true;
    }

    // Reads the end tag of an element. Its name lies in a plan, or earlier in the input.
    void close(std::string_view name) {
        const size_t size = name.size() + sizeof "</>" - 1;
        if (left() < size || !end_tag_follows() || at_[size - 1] != '>' || !stands_at(at_ + 2, name))
            return close_any(name);
        at_ += size;
    }

    void read_declaration();

    // ---- text

    size_t left() const { return static_cast<size_t>(end_ - at_); }
    std::string_view rest() const { return {at_, left()}; }
    char peek() {
        if (at_ == end_) ran_out();
        return *at_;
    }
    char next() {
        const char character = peek();
        ++at_;
        return character;
    }
    bool take(char expected) { return peek() == expected && ++at_; }

    // Passes the characters of which `holds` is true; the input doesn't end behind them.
    template <class Holds>
    std::string_view take_while(Holds holds) {
        const char* const start = at_;
        const char* at = start;
        while (at != end_ && holds(*at)) ++at;
        at_ = at;
        if (at == end_) ran_out();
        return {start, at};
    }
    // The same for ASCII that stands for itself, but for line ends and tabs.
    std::string_view take_plain_text();

    // The text of a number or time, up to white space or a tag. It stays where it is.
    std::string_view peek_word();

    // At a '<' inside a text, where no comment may stand.
    XerTag read_tag_in_text();

    // Behind a '&'.
    uint32_t zeqXmlEscSequence();

    // ---- elements whose type is not known

    // Passes the rest of the element that this tag begins.
    void zeqXSkipType(const XerTag& tag);
    // The same for one that is kept, in which tags may have attributes. Gives what follows the tag.
    std::string_view pass_kept_element(const XerTag& tag);
    // Passes the content of an open element, up to its end tag.
    std::string_view pass_kept_content();
    // Passes comments and one whole element; nothing when an end tag comes first.
    std::string_view pass_kept_value(const TypeRecord& type);

    // ---- failing

    [[noreturn]] void ran_out();
    [[noreturn]] void fail_with_name(Row row, std::string_view name) const;

    World& world_;
    const char* const begin_;
    const char* at_;
    const char* const end_;
    const bool canonical_;
    bool inRoot_ = false;

private:
    enum class Unknown : bool { Skipped, Kept };

    // A block can be read at `text` whenever one can at `at`.
    bool stands_at(const char* at, std::string_view text) const {
        constexpr size_t kBlock = ElementName::kBlock;
        const auto room = static_cast<size_t>(end_ - at);
        if (room < kBlock || text.size() >= kBlock) [[unlikely]]
            return std::string_view(at, room).starts_with(text);
        const uint32_t same = same_octets(at, text.data()) | same_octets(at + 16, text.data() + 16) << 16;
        return static_cast<size_t>(std::countr_one(same)) >= text.size();
    }
    static __m128i block_at(const char* at) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(at)); }
    static uint32_t same_octets(const char* a, const char* b) {
        return static_cast<uint32_t>(_mm_movemask_epi8(_mm_cmpeq_epi8(block_at(a), block_at(b))));
    }

    void skip_any_filler();
    void zeqXSkipComment(bool mayHoldText);
    void close_any(std::string_view name);
    XerTag read_tag();
    std::string_view read_name();
    uint32_t read_character_reference();
    XerTag::Kind pass_kept_tag();
    void pass_content(Unknown how);
};

inline std::string_view XerLexer::take_plain_text() {
    const char* const start = at_;
    for (const char* at = start; end_ - at >= 16; at_ = at += 16) {
        const __m128i block = block_at(at);
        // Octets beyond ASCII compare as negative ones.
        const __m128i special = _mm_or_si128(_mm_cmplt_epi8(block, _mm_set1_epi8(' ')),
                                             _mm_or_si128(_mm_cmpeq_epi8(block, _mm_set1_epi8('<')),
                                                          _mm_cmpeq_epi8(block, _mm_set1_epi8('&'))));
        if (const auto found = static_cast<unsigned>(_mm_movemask_epi8(special))) {
            at_ = at + std::countr_zero(found);
            return {start, at_};
        }
    }
    take_while([](char c) { return static_cast<signed char>(c) >= ' ' && c != '<' && c != '&'; });
    return {start, at_};
}

}  // namespace qorvun::xer
