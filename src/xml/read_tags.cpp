// What follows a '<' in content: tags with their attributes, comments, instructions, CDATA sections.
//
// While a construct is read its parts are offsets, since the next piece of the document may move it. They
// become views when its '>' has been read.
#include <new>

#include "qorvun/sax.h"
#include "xml/reader.h"

namespace qorvun {

// Behind its '>'.
inline void XmlReader::open_tag(const ExdQName& qname, std::span<ExdAttribute> attributes, bool isEmpty,
                                bool hasSimpleName) {
    // The height is read after the tag has been taken, so the tag, its attributes and its bindings
    // lie below it, and records made later lie above.
    ExdTag* const tag = records_.take<ExdTag>();
    open_ = new (tag) ExdTag{.qname = qname,
                             .text = {in_.start, in_.at},
                             .attributes = attributes,
                             .bindings = scope_.innermost(),
                             .parent = open_,
                             .isEmpty = isEmpty,
                             .hasSimpleName = hasSimpleName,
                             .stackHeight = records_.height()};
    depth_ += !isEmpty;
    lexeme_.kind = isEmpty ? XmlItem::EmptyTag : XmlItem::StartTag;
}

// At a '<' with more than a block behind it: <name>, or the end tag that is due.
XmlItem XmlReader::read_usual_tag() {
    // in_.at stays at the '<' until the tag is settled, so read_any_item can start afresh after
    // each way out.
    const char* const start = in_.at;
    if (start[1] != '/') {
        const std::string_view name(start + 1, simple_name_octets(start + 1));
        if (!is_of(kLetterOctet, start[1])) return read_any_item();
        // At most 16 octets are counted. Of a name with 20 the next octet is a name octet still,
        // which makes read_longer_tag give up.
        if (*name.end() != '>') return read_longer_tag(name.size());
        in_.at = name.end() + 1;
        open_tag({name, name, scope_.default_uri()}, {}, false, true);
        return XmlItem::StartTag;
    }
    // In pieces the start tag may be gone.
    if (!open_ || !depth_ || suspendedCount_ || window_.may_go_on()) return read_any_item();
    const size_t size = open_->qname.name.size();
    // With an open element named item, start[6] must be '>' and reading goes on at start + 7.
    // Testing that place first also rules out a longer name such as items.
    if (size + 2 >= rest().size() || start[size + 2] != '>' ||
        !same_name({start + 2, size}, open_->qname.name))
        return read_any_item();
    in_.at = start + size + 3;
    --depth_;
    lexeme_.endTag = {{start + 2, size}, {start, in_.at}, open_};
    return lexeme_.kind = XmlItem::EndTag;
}

// The same for a start tag that begins with so many simple octets, and has a prefix or more than its name.
XmlItem XmlReader::read_longer_tag(size_t simple) {
    // Offsets count from in_.start, here the '<', so the name begins at 1. For soap:Body simple is
    // 4 and the colon is at 5; the local part then runs from 6 to 10.
    Name name = {{1, 1 + simple}, 1, true};
    // One more than a block must lie behind the colon: up to 16 octets of the local part and the
    // octet that ends it.
    if (in_.start[name.to] == ':' && in_.end - (in_.start + name.to) > kOctetBlock + 1) {
        name.local = name.to + 1;
        name.to = name.local + simple_name_octets(in_.start + name.local);
        name.isSimple = false;
    }
    if (is_of(kNameOctet, in_.start[name.to])) return read_any_item();
    in_.at = in_.start + name.to;
    read_start_tag(name);
    return item();
}

// Behind '<'. Whether it was a tag, which is the item then.
bool XmlReader::process_tag() {
    if (accept('/')) {
        read_end_tag();
        return true;
    }
    if (accept('?')) {
        read_pi(read_name());
        return false;
    }
    if (!accept('!')) {
        read_start_tag(read_name());
        return true;
    }
    const char kind = get_byte();
    if (kind == '-') {
        expect("-", Row::XmlCommentExpected);
        read_comment();
    } else if (kind == '[') {
        expect("CDATA[", Row::XmlCdataExpected);
        lexeme_.inCdata = true;
        if (setup_.events) setup_.events->startCDATA();
    } else {
        fail(world_, Row::XmlBadTagSyntax);
    }
    return false;
}

XmlReader::Name XmlReader::read_name() {
    const size_t from = offset();
    size_t local = from;
    // isSimple asks for a letter in front and simple octets behind it, so _a is not simple though
    // simple_name_octets counts both octets.
    bool isSimple = is_of(kLetterOctet, peek());
    const auto pass_simple = [this] {
        if (in_.end - in_.at > kOctetBlock) in_.at += simple_name_octets(in_.at);
        return pass(kSimpleNameOctet);
    };
    for (char octet; is_of(kNameOctet, octet = pass_simple());) {
        ++in_.at;
        isSimple = false;
        // Only the first colon divides the name: in a:b:c the local part is b:c.
        if (octet == ':' && local == from) local = offset();
    }
    if (offset() == from) fail(world_, Row::XmlNameExpected);
    return {{from, offset()}, local, isSimple};
}

ExdQName XmlReader::qname_of(const Name& name) const {
    return {view(name), view({name.local, name.to}), nullptr};
}

// Behind "<!--".
void XmlReader::read_comment() {
    const size_t from = offset();
    // Two hyphens end the text wherever they stand, so a '>' must come next and a--b is refused.
    // The handler gets its view before that octet is read, since reading may move the text.
    do skip_until('-');
    while (!accept('-'));
    if (setup_.events) setup_.events->comment(view({from, offset() - 2}));
    expect(">", Row::XmlCommentExpected);
}

void XmlReader::read_pi(Stretch target) {
    if (setup_.readerOptions & SAX_NO_INSTRUCTIONS) fail(world_, Row::XmlInstructionNotAllowed);
    const bool isWanted = setup_.events && setup_.events->wants_remarks();
    if (skip_ws() != '?' && offset() == target.to && isWanted) {
        ++in_.at;
        fail(world_, Row::XmlBadInstruction);
    }
    const size_t from = offset();
    do skip_until('?');
    while (!accept('>'));
    if (isWanted) setup_.events->processingInstruction(view(target), view({from, offset() - 2}));
}

// Behind "</".
void XmlReader::read_end_tag() {
    // An entity's text may close only elements that it opened itself; at in_.depth the end tag
    // would belong to an element outside it.
    if (in_.entity && depth_ == in_.depth) fail(world_, Row::XmlEntityNotWellFormed);
    const Name name = read_name();
    skip_ws();
    if (*in_.at++ != '>') fail(world_, Row::XmlBadTagSyntax);
    // Stays at 0 for an end tag with no element open, where subtracting would wrap around.
    depth_ -= depth_ != 0;
    lexeme_.kind = XmlItem::EndTag;
    lexeme_.endTag = {view(name), {in_.start, in_.at}};
}

// name="value", with nothing in either that needs attention; what begins with an x may be a declaration.
inline bool XmlReader::read_usual_attribute() {
    const char* const name = in_.at;
    if (in_.end - name <= kOctetBlock + 1 || *name == 'x') return false;
    const size_t size = simple_name_octets(name);
    if (size == 0 || name[size] != '=' || name[size + 1] != '"') return false;
    const char* const end = pass_octets(kQuotedOctet, name + size + 2, in_.end);
    if (end == in_.end || *end != '"') return false;
    const size_t from = offset();
    in_.at = end + 1;
    attributeTexts_.push_back(
        {{{from, from + size}, from, is_of(kLetterOctet, *name)}, {from + size + 2, offset() - 1}, {}});
    return true;
}

// Behind its name.
void XmlReader::read_start_tag(const Name& name) {
    attributeTexts_.clear();
    for (size_t end = name.to; skip_ws() != '>' && *in_.at != '/'; end = offset()) {
        // An offset that has not moved means no white space in between, as in a="1"b="2".
        if (offset() == end) {
            ++in_.at;
            fail(world_, Row::XmlBadAttribute);
        }
        if (!read_usual_attribute()) read_attribute();
    }
    const bool isEmpty = *in_.at++ == '/';
    if (isEmpty && get_byte() != '>') fail(world_, Row::XmlBadTagSyntax);

    // Resolved only now, because a declaration among the attributes applies to the tag's own name
    // too. No view of the name is taken before the '>', as the parts might still move.
    ExdQName qname = qname_of(name);
    qname.namespaceUri =
        qname.has_prefix() ? process_name(qname, scope_.find(qname.prefix())) : scope_.default_uri();
    const std::span<ExdAttribute> attributes =
        attributeTexts_.empty() ? std::span<ExdAttribute>{} : finish_attributes();
    open_tag(qname, attributes, isEmpty, name.isSimple);
}

// ---- attributes

void XmlReader::read_attribute() {
    AttributeText attribute = {read_name(), {}, {}};
    skip_ws();
    if (get_byte() != '=') fail(world_, Row::XmlEqualSignExpected);
    const char quote = skip_ws();
    ++in_.at;
    if (quote != '"' && quote != '\'') fail(world_, Row::XmlBadAttribute);
    read_value(attribute, quote);

    const ExdQName qname = qname_of(attribute.name);
    // Both xmlns and xmlns:p are meant; in the second it is the prefix. The binding is made at
    // once, so finish_attributes finds the whole scope.
    if ((qname.has_prefix() ? qname.prefix() : qname.name) == "xmlns") {
        declare_namespace(attribute_of(attribute));
        if (!(setup_.readerOptions & SAX_KEEP_DECLARATIONS)) return;
    }
    attributeTexts_.push_back(attribute);
}

// Behind the quote. Only a value that refers to declared entities is put together.
void XmlReader::read_value(AttributeText& attribute, char quote) {
    const size_t level = suspendedCount_;
    size_t from = attribute.written.from = offset();
    bool isComposed = false;
    composed_.clear();
    // A CR that ends no line of the document must not join a LF behind it when the value is read.
    const auto compose = [&](size_t to) {
        const size_t added = to - from;
        composed_.append(view({from, to}));
        if (setup_.events || !added) return;
        // In the document only the octet next to the reference can lose its LF neighbour: a CR
        // before &e;, with e starting with LF, becomes a space. In an entity's text
        // read_entity_text has already made line ends LF, so each CR left came from a reference.
        std::replace(composed_.end() - (in_.entity ? added : 1), composed_.end(), '\r', ' ');
    };
    for (;;) {
        const bool isInEntity = suspendedCount_ != level;
        in_.at = pass_octets(kQuotedOctet, in_.at, in_.end);
        if (isInEntity && in_.at == in_.end) {
            compose(offset());
            resume();
            from = offset();
            continue;
        }
        const char octet = get_byte();
        if (octet == quote && !isInEntity) break;
        if (octet == '<') fail(world_, Row::XmlBadAttribute);
        if (is_of(kControlOctet, octet)) refuse_octet(octet);
        if (octet != '&') continue;
        const size_t reference = offset() - 1;
        // Quotes have no meaning in an entity's text, so '<' stands in for the quote; it is
        // refused there anyway.
        if (const ExdEntity* const entity = read_value_reference(isInEntity ? '<' : quote)) {
            // The text so far is copied before enter changes the source that offsets refer to.
            // With e as 12, a&e;b is put together from a, 12 and b.
            compose(reference);
            isComposed = true;
            enter(*entity);
            from = offset();
        }
    }
    attribute.written.to = offset() - 1;
    if (!isComposed) return;
    compose(attribute.written.to);
    attribute.composed = records_.copy(composed_.text());
}

// Behind '&' in a value. Returns the entity, if it is a declared one.
const XmlReader::ExdEntity* XmlReader::read_value_reference(char quote) {
    const size_t from = offset();
    for (char octet; (octet = get_byte()) != ';';) {
        if (octet == '<') fail(world_, Row::XmlBadAttribute);
        if (octet == quote) fail(world_, Row::XmlBadEntityReference);
    }
    const std::string_view name = view({from, offset() - 1});
    if (name.empty()) fail(world_, Row::XmlBadEntityReference);
    if (name[0] == '#') {
        // Back to behind the '#'. The ';' has been found already, so the whole reference is at
        // hand.
        in_.at = name.data() + 1;
        const uint32_t code = read_character_reference();
        if (code < ' ' && is_of(kControlOctet, static_cast<char>(code)))
            refuse_octet(static_cast<char>(code));
        // Null keeps the reference in the value as it was written, to be resolved by whoever reads
        // the value.
        return nullptr;
    }
    if (predefined_entity(name)) return nullptr;
    const ExdEntity& entity = declared_entity(name);
    if (entity.is_external()) fail(world_, Row::XmlBadEntityReference);
    return &entity;
}

ExdAttribute XmlReader::attribute_of(const AttributeText& text) const {
    return {qname_of(text.name), text.composed.value_or(view(text.written)), false, false, attributesRead_};
}

namespace {

// Without a namespace the prefix tells a declaration that was kept from an attribute of that local name.
std::pair<uintptr_t, std::string_view> identity_of(const ExdAttribute& attribute) {
    // URIs are compared by address, which relies on find_new_uri yielding one copy of each; so a:x
    // and b:x are the same attribute if both prefixes are bound to one URI.
    const ExdQName& qname = attribute.qname;
    return {reinterpret_cast<uintptr_t>(qname.namespaceUri), qname.namespaceUri ? qname.local : qname.name};
}

void find_repeats(std::span<ExdAttribute> attributes) {
    constexpr size_t kInOrder = 16;
    if (attributes.size() <= kInOrder) {
        for (size_t i = 1; i < attributes.size(); ++i) {
            for (const ExdAttribute& earlier : attributes.first(i))
                attributes[i].isRepeated |= identity_of(earlier) == identity_of(attributes[i]);
        }
        return;
    }
    // The serial breaks ties, so of equal attributes the first in the tag comes first and stays
    // unmarked. The second sort restores the order of the tag.
    std::ranges::sort(attributes, {},
                      [](const ExdAttribute& a) { return std::pair(identity_of(a), a.serial); });
    for (size_t i = 1; i < attributes.size(); ++i)
        attributes[i].isRepeated = identity_of(attributes[i - 1]) == identity_of(attributes[i]);
    std::ranges::sort(attributes, {}, &ExdAttribute::serial);
}

}  // namespace

// Only now, since a declaration may stand behind the attribute that uses its prefix.
std::span<ExdAttribute> XmlReader::finish_attributes() {
    const std::span attributes(records_.take<ExdAttribute>(attributeTexts_.size()), attributeTexts_.size());
    for (size_t i = 0; i < attributes.size(); ++i, ++attributesRead_) {
        ExdQName& qname = (new (&attributes[i]) ExdAttribute(attribute_of(attributeTexts_[i])))->qname;
        // The default namespace does not apply to attributes, so one without a prefix keeps null.
        if (qname.has_prefix()) qname.namespaceUri = process_name(qname, scope_.find(qname.prefix()));
    }
    find_repeats(attributes);
    return attributes;
}

void XmlReader::check_attributes(Leftovers leftovers) {
    const std::span<ExdAttribute> attributes = open_->attributes;
    // There must be an attribute at least. The first has the lowest serial, as finish_attributes
    // keeps the order of the tag.
    if (attributes[0].serial < attributesMarked_) charge(attributes.size());
    for (const ExdAttribute& attribute : attributes) {
        const ExdQName& qname = attribute.qname;
        const bool isLeft = !attribute.isConsumed && leftovers == Leftovers::Refused;
        // Without the test for null, an attribute in no namespace would match an unset
        // xsiNamespace.
        if (qname.namespaceUri && qname.namespaceUri == setup_.xsiNamespace) {
            if (attribute.isRepeated) zeqEXDenError(Row::XmlAttributeRepeated, qname.name);
            if (isLeft && qname.local == "nil") zeqEXDenError(Row::XmlNilNotAllowed, open_->qname.name);
        } else if (isLeft) {
            if (!skips_unknown()) zeqEXDenError(Row::XmlUnknownAttribute, qname.name);
            pass_unknown();
        }
    }
}

}  // namespace qorvun
