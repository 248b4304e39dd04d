// The next item, and text in runs.
//
// A run is the longest stretch of the source that stands for itself. A reference or a line end is a run of
// its own. A run ends in front of what is wrong, so the error comes when reading gets there.
#include <bit>

#include "model/utf8.h"
#include "xml/reader.h"

namespace qorvun {

namespace {

constexpr int kLongestSequence = 4;

Utf8Character first_character(std::string_view text) {
    return getUTF8CharAsUINT32({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

// Of the character beyond ASCII that the text begins with; 0: there is none, or not all of it.
unsigned sequence_length(std::string_view text) {
    const Utf8Character character = first_character(text);
    return character.code >= 0x80 && character.length <= kLongestSequence ? character.length : 0;
}

}  // namespace

// Most items are tags without attributes, and short texts between them.
XmlItem XmlReader::zeqEXDGetLex() {
    const char* const at = in_.start = in_.at;
    lexeme_.run = {};
    if (at == in_.end && in_.isValue) return lexeme_.kind = XmlItem::End;
    if (in_.end - at <= kOctetBlock + 1 || lexeme_.inCdata) return read_any_item();
    if (*at == '<') return read_usual_tag();
    const unsigned size = printable_octets(at);
    if (at[size] != '<') return read_any_item();
    in_.at = at + size;
    lexeme_.run = {at, size};
    return lexeme_.kind = XmlItem::Text;
}

XmlItem XmlReader::read_any_item() {
    for (;;) {
        in_.start = in_.at;
        if (!has_octet()) [[unlikely]] {
            if (!leave_source()) return lexeme_.kind = XmlItem::End;
        } else if (*in_.at == '<' && !lexeme_.inCdata) {
            ++in_.at;
            if (process_tag()) return lexeme_.kind;
        } else if (read_text()) {
            return lexeme_.kind = XmlItem::Text;
        }
    }
}

// Whether another source goes on behind this one.
bool XmlReader::leave_source() {
    if (in_.isValue) return false;
    if (lexeme_.inCdata || depth_ != in_.depth) fail_at_end();
    if (!in_.entity) return false;
    if (setup_.events) setup_.events->endEntity(in_.entity->name);
    resume();
    return true;
}

// Whether there is a run, and not just the border of an entity or a CDATA section.
inline bool XmlReader::read_text() {
    const unsigned plain = lexeme_.inCdata ? kPlainInCdata : in_.isValue ? kPlainInValue : kPlainInContent;
    const char first = *in_.at++;
    if (!is_of(plain, first)) [[unlikely]] {
        if (first == '&') return process_entityref();
        if (is_of(kWhiteOctet, first)) {
            // The line ends of an entity were made line feeds when it was declared (XML 1.0 2.11).
            if (first == '\r' && !in_.entity && has_octet()) accept('\n');
            give_character(in_.isValue ? ' ' : in_.entity ? first : '\n');
            return true;
        }
        if (first != ']')
            read_multibyte();
        else if (read_cdata_end())
            return false;
    }
    const char* at = in_.at;
    while ((at = pass_octets(plain, at, in_.end)) != in_.end && static_cast<uint8_t>(*at) >= 0x80) {
        const unsigned length = sequence_length({at, in_.end});
        if (!length) break;
        at += length;
    }
    in_.at = at;
    lexeme_.run = {in_.start, at};
    return true;
}

// Behind an octet that begins a run and is not ASCII text.
void XmlReader::read_multibyte() {
    const int length = std::countl_one(static_cast<uint8_t>(*in_.start));
    if (length == 0 || length > kLongestSequence) refuse_octet(*in_.start);
    for (int i = 1; i < length; ++i) {
        if (!has_octet()) fail(world_, suspendedCount_ || depth_ == 0 ? Row::BadUtf8 : Row::EndOfInput);
        if ((*in_.at++ & 0xC0) != 0x80) break;
    }
    if (!sequence_length({in_.start, in_.at})) fail(world_, Row::BadUtf8);
}

// Behind a ']' that begins a run.
bool XmlReader::read_cdata_end() {
    for (const char octet : {']', '>'}) {
        if (!has_octet() && setup_.events && !in_.entity) fail(world_, Row::XmlCdataNotFinished);
        if (!accept(octet)) {
            in_.at = in_.start + 1;
            return false;
        }
    }
    lexeme_.inCdata = false;
    if (setup_.events) setup_.events->endCDATA();
    return true;
}

// Behind '&'. Whether the reference stands for a character.
bool XmlReader::process_entityref() {
    if (accept('#')) {
        const uint32_t code = read_character_reference();
        if (code < ' ' && is_of(kControlOctet, static_cast<char>(code)))
            refuse_octet(static_cast<char>(code));
        give_character(code);
        return true;
    }
    const std::string_view name = read_entity_name();
    if (const char character = predefined_entity(name)) {
        give_character(character);
        return true;
    }
    const ExdEntity& entity = declared_entity(name);
    if (setup_.events && entity.is_external()) {
        setup_.events->unexpEntityRef(entity.name, entity.id);
        return false;
    }
    if (setup_.events) setup_.events->startEntity(entity.name);
    enter(entity);
    return false;
}

void XmlReader::give_character(uint32_t code) {
    lexeme_.run = {lexeme_.character, intToUTF8Char(reinterpret_cast<uint8_t*>(lexeme_.character), code)};
}

// ---- taking text

XmlItem XmlReader::zeqEXDGetLexCollapse() {
    // Between tags, white space need not become a run. In pieces, a CR LF could be cut.
    if (!window_.may_go_on()) in_.at = pass_octets(kWhiteOctet, in_.at, in_.end);
    return zeqEXDGetLex() == XmlItem::Text ? skip_white_space() : item();
}

XmlItem XmlReader::skip_white_text() {
    while (item() == XmlItem::Text && is_of(kWhiteOctet, run()[0]))
        take(pass_octets(kWhiteOctet, run().data(), run().data() + run().size()) - run().data());
    return item();
}

// The first `least` octets, and those of the classes that follow.
std::string_view XmlReader::take_while(unsigned classes, size_t least) {
    constexpr unsigned kAll = kWhiteOctet | kTokenOctet;
    std::string_view text = "";
    gathered_.clear();
    for (; item() == XmlItem::Text; least = 0) {
        const char* const end = run().data() + run().size();
        const std::string_view part(run().data(),
                                    classes == kAll ? end : pass_octets(classes, run().data() + least, end));
        if (part.empty()) break;
        if (text.empty() && run_is_written()) {
            text = part;
        } else {
            if (gathered_.empty()) gathered_.append(text);
            gathered_.append(part);
            text = gathered_.text();
        }
        take(part.size());
    }
    return text;
}

std::string_view XmlReader::take_token() {
    return take_while(kTokenOctet);
}

std::string_view XmlReader::gather_text(WsMode mode) {
    const std::string_view text = take_while(kWhiteOctet | kTokenOctet);
    if (mode == WsMode::Preserve || std::ranges::none_of(text, [](char c) { return is_of(kWhiteOctet, c); }))
        return text;
    gathered_.resize(text.size());  // where the text lies there, it only shrinks
    size_t length = 0;
    bool followsWhite = false;
    for (const char octet : text) {
        const bool isWhite = is_of(kWhiteOctet, octet);
        if (!isWhite || mode == WsMode::Replace || (mode == WsMode::Collapse && !followsWhite))
            gathered_[length++] = isWhite ? ' ' : octet;
        followsWhite = isWhite;
    }
    return {gathered_.begin(), length};
}

ExdQName XmlReader::zeqEXDReadName(const ExdNamespace* scope) {
    const std::string_view name = take_while(kNameOctet, 1);
    ExdQName qname = {name, name.substr(name.find(':') + 1), nullptr};
    const ExdNamespace* binding = scope_.find(qname.prefix());
    // The item behind the name may be a tag with bindings of its own.
    if (count_of(binding) > count_of(scope)) binding = binding->shadowed;
    qname.namespaceUri = process_name(qname, binding);
    return qname;
}

}  // namespace qorvun
