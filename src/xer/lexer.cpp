// Everything that the reader does octet by octet.
#include "xer/lexer.h"

#include "qorvun/xml.h"
#include "values/decimal_fields.h"
#include "values/octet_texts.h"
#include "xml/octet_classes.h"
#include "xml/store_text.h"
#include "xml/write_text.h"

namespace qorvun::xer {

namespace {

constexpr size_t kLongestName = 255;

// Whether a whole bracketed section, such as <![CDATA[...]]>, holds more than white space.
bool section_has_content(std::string_view section) {
    constexpr std::string_view kCdata = "<![CDATA[";
    // What is left must be white space and the closing for the section to be empty: "<![CDATA[
    // ]]>" leaves "]]>" and is. Another section loses just its "<![", so its keyword counts as
    // content.
    section.remove_prefix(section.starts_with(kCdata) ? kCdata.size() : 3);
    return without_leading_space(section) != "]]>";
}

}  // namespace

XerLexer::XerLexer(World& world, std::span<const uint8_t> input)
    : world_(world),
      begin_(reinterpret_cast<const char*>(input.data())),
      at_(begin_),
      end_(begin_ + input.size()),
      canonical_(world.record->encodingRules == ZEQ_CXER) {}

// A canonical document is one line, whatever its strings hold.
TextPosition XerLexer::error_position() const {
    const std::string_view read(begin_, at_);
    if (canonical_) return {1, static_cast<uint32_t>(read.size())};
    const size_t lineStart = read.rfind('\n') + 1;
    return {static_cast<uint32_t>(1 + std::ranges::count(read, '\n')),
            static_cast<uint32_t>(read.size() - lineStart)};
}

void XerLexer::ran_out() {
    // The cursor goes to the end first, so that the message gives the end of the input as its
    // position.
    at_ = end_;
    fail(world_, Row::EndOfInput);
}

void XerLexer::fail_with_name(Row row, std::string_view name) const {
    // The array is one octet longer than what is copied and filled with zeros, so the text is
    // terminated even when the name is cut.
    char text[kLongestName + 1] = {};
    name.copy(text, kLongestName);
    fail(world_, row, text);
}

// ---- between tags -----------------------------------------------------------------------------------------

void XerLexer::skip_any_filler() {
    for (;;) {
        if (canonical_ && is_white_space(peek())) {
            ++at_;
            fail(world_, Uncanonical::WhiteSpace);
        }
        take_while(is_white_space);
        // take_while() has made sure that an octet stands here. A '<' that is the last one can
        // begin nothing complete, so the input counts as ended.
        if (*at_ == '<' && left() == 1) ran_out();
        if (!begins_with_remark(rest())) return;
        zeqXSkipComment(!inRoot_);
    }
}

// The text of a CDATA section would be lost, so a value has none.
void XerLexer::zeqXSkipComment(bool mayHoldText) {
    if (canonical_) {
        // Two octets are passed so that at_[-1] is the one behind the '<', which tells comments
        // and declarations from instructions.
        at_ += 2;
        if (at_[-1] == '!')
            fail(world_, Uncanonical::Prolog);
        else
            fail(world_, Row::XmlTagNameExpected);
    }
    const Markup markup = scan_markup(rest(), MarkupSyntax::Lenient);
    if (markup.fault == Markup::Unfinished) ran_out();
    const std::string_view text = rest().substr(0, markup.size);
    at_ += markup.size;
    if (markup.fault) fail(world_, Row::XmlCommentExpected);
    if (markup.kind == Markup::Section && !mayHoldText && section_has_content(text))
        fail(world_, Row::XmlUnexpectedComment);
}

XerTag XerLexer::zeqXGetLex() {
    skip_filler();
    // A character other than '<' is consumed as well, and the caller gets a tag of kind None for
    // it.
    return next() == '<' ? read_tag() : XerTag{};
}

XerTag XerLexer::read_start_tag() {
    const XerTag tag = zeqXGetLex();
    if (!tag.begins_element()) fail(world_, Row::XmlStartTagExpected);
    return tag;
}

// Behind its '<'.
XerTag XerLexer::read_tag() {
    XerTag tag{take('/') ? XerTag::End : XerTag::Start, read_name()};
    // In CXER the blank of "<a >" stays and then fails the test for '>'.
    if (!canonical_) take_while(is_white_space);
    char last = next();
    // The slash is accepted for a start tag alone, so "</a/>" is bad syntax.
    if (last == '/' && tag.kind == XerTag::Start) {
        tag.kind = XerTag::Empty;
        last = next();
    }
    if (last != '>') fail(world_, Row::XmlBadTagSyntax);
    return tag;
}

std::string_view XerLexer::read_name() {
    const char* const start = at_;
    if (!is_of(kLetterOctet, next())) fail(world_, Row::XmlTagNameExpected);
    size_t size = 1;
    // The size is raised before it is compared. A name of 255 octets passes; at the 256th the
    // predicate turns false with size at 256, and that octet is still unread, which is why the
    // cursor moves on by one before failing.
    take_while([&size](char c) { return is_of(kSimpleNameOctet, c) && c != '.' && ++size <= kLongestName; });
    if (size > kLongestName) {
        ++at_;
        fail(world_, Row::XmlTagNameTooLong, size);
    }
    const std::string_view name(start, size);
    if (name.back() == '-') fail_with_name(Row::XmlBadTagName, name);
    return name;
}

void XerLexer::close_any(std::string_view name) {
    // close() comes here when its quick comparison fails. That may be harmless, as with a comment
    // before the tag or a blank in "</a >", so the tag is read in full before a fault is reported.
    const XerTag tag = zeqXGetLex();
    if (tag.kind != XerTag::End) fail(world_, Row::XmlEndTagExpected);
    if (tag.name != name) fail_with_name(Row::XmlEndTagMismatch, tag.name);
}

// A declaration, if there is one, is the encoder's but for its white space.
void XerLexer::read_declaration() {
    take_while(is_white_space);
    if (!begins_with_declaration(rest())) return;
    const auto expect = [this](char expected) {
        if (next() != expected) fail(world_, Row::XmlStartTagExpected);
    };
    const std::string_view model = _xml_decl_buf;
    // The model is followed up to its last quote. A blank in it stands for one or more white space
    // characters; when there is none, expect() is called with the blank and fails. White space
    // before the closing "?>" is optional.
    for (const char expected : model.substr(0, model.find_last_of("\"'") + 1))
        if (expected != ' ' || take_while(is_white_space).empty()) expect(expected);
    take_while(is_white_space);
    expect('?');
    expect('>');
}

// ---- text -------------------------------------------------------------------------------------------------

std::string_view XerLexer::peek_word() {
    const std::string_view word = take_while([](char c) { return c != '<' && !is_white_space(c); });
    // The word was merely looked at, so the cursor returns to its start.
    at_ = word.data();
    return word;
}

XerTag XerLexer::read_tag_in_text() {
    if (begins_with_remark(rest())) {
        // The comment is passed before it is refused, so a fault inside it, or the end of the
        // input, is reported first.
        zeqXSkipComment(true);
        fail(world_, Row::XmlUnexpectedComment);
    }
    ++at_;
    return read_tag();
}

uint32_t XerLexer::zeqXmlEscSequence() {
    constexpr std::pair<std::string_view, char> kEntities[] = {{"amp;", '&'}, {"lt;", '<'}, {"gt;", '>'}};
    const char first = next();
    if (first == '#') return read_character_reference();
    for (const auto& [name, character] : kEntities) {
        // The entities differ in their first letter, so one letter settles which one is meant and
        // a later mismatch is final: "&apos;" fails at its 'p'.
        if (name[0] != first) continue;
        for (const char expected : name.substr(1))
            if (next() != expected) fail(world_, Row::XmlBadEscape);
        return static_cast<uint32_t>(character);
    }
    fail(world_, Row::XmlBadEscape);
}

// Behind "&#".
uint32_t XerLexer::read_character_reference() {
    if (canonical_) fail(world_, Uncanonical::Reference);
    const int base = take('x') ? 16 : 10;
    uint64_t code = 0;
    bool hasDigits = false;
    // A ';' ends the loop once there has been a digit. In "&#;" it is taken as a digit instead and
    // fails. "&#x41;" gives 4 * 16 + 1 = 65. The code stays within 32 bits after each step, so the
    // next product can't overflow 64.
    for (char character; (character = next()) != ';' || !hasDigits; hasDigits = true) {
        const int digit = hex_value(static_cast<uint8_t>(character));
        if (digit < 0 || digit >= base) fail(world_, Row::XmlBadEscape);
        const uint64_t longer = code * static_cast<unsigned>(base) + static_cast<unsigned>(digit);
        if (longer > UINT32_MAX) fail(world_, Row::UnsignedIntegerTooLong, code);
        code = longer;
    }
    // Below the blank, white space is accepted and other control characters are not. The
    // comparison comes first, so the cast to char can't cut off part of a large code.
    const bool isAllowed = code < ' ' ? is_white_space(static_cast<char>(code)) : is_xml_character(code);
    if (!isAllowed) fail(world_, Row::XmlBadStringCharacter, code);
    return static_cast<uint32_t>(code);
}

// ---- elements whose type is not known ---------------------------------------------------------------------

// At its '<'. Names and attributes are for whoever decodes it later.
XerTag::Kind XerLexer::pass_kept_tag() {
    const Markup tag = scan_markup(rest());
    if (tag.fault == Markup::Unfinished) ran_out();
    at_ += tag.size;
    if (tag.fault) fail(world_, Row::XmlBadTagSyntax);
    if (tag.size == sizeof "<>" - 1) fail(world_, Row::XmlTagNameExpected);
    return tag.kind == Markup::StartTag ? XerTag::Start
           : tag.kind == Markup::EndTag ? XerTag::End
                                        : XerTag::Empty;
}

// Up to the end tag of the element that is open. Levels are only counted. No XER value has text beside
// elements, other than the empty ones that stand for characters.
void XerLexer::pass_content(Unknown how) {
    bool hasElements = false;  // the innermost open element
    bool hasText = false;
    for (size_t depth = 0;;) {
        const std::string_view text = take_while([](char c) { return c != '<'; });
        // In CXER even white space counts as text here; otherwise it is ignored between elements.
        hasText = hasText || !(canonical_ ? text : without_leading_space(text)).empty();
        if (begins_with_remark(rest())) {
            if (how == Unknown::Kept && at_[1] == '?') {
                at_ += 2;
                fail(world_, Row::XmlTagNameExpected);
            }
            zeqXSkipComment(true);
            continue;
        }
        const char* const start = at_;
        const XerTag::Kind kind = how == Unknown::Kept ? pass_kept_tag() : read_tag_in_text().kind;
        // Text fails before a start tag, or once the open element has had a child. An empty tag
        // sets neither flag, so "x<b/>y" passes as one text.
        if (hasText && (hasElements || kind == XerTag::Start))
            fail(world_, how == Unknown::Kept ? Row::XmlBadTagSyntax : Row::XmlEndTagExpected);
        if (kind == XerTag::Empty) continue;
        // After an end tag the parent is the innermost element again, and it has had a child.
        // After a start tag the new element has had none.
        hasElements = kind == XerTag::End;
        hasText = false;
        if (kind == XerTag::Start) {
            // depth counts the elements opened in here. In "<b>x</b></a>" it goes to 1 and back to
            // 0, and the next end tag belongs to the caller's element: the cursor is set back in
            // front of it.
            ++depth;
        } else if (depth-- == 0) {
            at_ = start;
            return;
        }
    }
}

void XerLexer::zeqXSkipType(const XerTag& tag) {
    if (tag.kind != XerTag::Start) return;
    pass_content(Unknown::Skipped);
    // pass_content() stops before the end tag, so one more tag is read to get behind the element.
    zeqXGetLex();
}

std::string_view XerLexer::pass_kept_content() {
    const char* const start = at_;
    pass_content(Unknown::Kept);
    return {start, at_};
}

std::string_view XerLexer::pass_kept_element(const XerTag& tag) {
    const char* const start = at_;
    // An empty tag has nothing behind it that belongs to it, and the view is then empty. Otherwise
    // the view includes the end tag.
    if (tag.kind == XerTag::Start) {
        pass_content(Unknown::Kept);
        pass_kept_tag();
    }
    return {start, at_};
}

std::string_view XerLexer::pass_kept_value(const TypeRecord& type) {
    const char* const start = at_;
    // The start was noted before this loop, so these comments are part of the result when an
    // element follows.
    while (rest().starts_with("<!")) {
        zeqXSkipComment(true);
        take_while(is_white_space);
    }
    if (next() != '<') fail_value_expected(world_, type);
    // The cursor goes back to the '<', so the caller can still read the end tag.
    if (peek() == '/') return {--at_, 0};
    if (take('?')) fail(world_, Row::XmlTagNameExpected);
    // pass_kept_tag() must begin at the '<' that next() has passed.
    --at_;
    pass_kept_element({pass_kept_tag()});
    return {start, at_};
}

}  // namespace qorvun::xer
