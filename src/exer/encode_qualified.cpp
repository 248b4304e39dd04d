// Values that bring names of their own into the document: QNames, ANY-ATTRIBUTES and ANY-ELEMENT (X.693 36,
// 18 and 19). They may come from anywhere, so nothing of them is written that could break the document.
#include <charconv>

#include "codec/components.h"
#include "exer/rivals.h"
#include "qorvun/xml.h"
#include "xml/name_checks.h"
#include "xml/stored_xml.h"
#include "xml/white_space.h"

namespace qorvun::exer {

namespace {

// A nonzero result from the name check means refusal. A colon is refused too, because the callers
// pass the part without a prefix, so a second colon in "a:b:c" ends here.
void check_local_name(World& world, std::string_view name) {
    if (zeqEXDCheckName(name, NameForm::NoColon)) fail_quoting(world, Row::XmlWrongUnprefixedName, name);
}

}  // namespace

// ---- QNames

// While the start tag is open: the namespaces of the QNames that will stand in this value's own text.
void Encoder::declare_qnames(const ValueRef& value, const ExerTypeInfo& description) {
    // A part whose description has an empty value, and which equals the default, is written as
    // nothing and needs no prefix. The items of a LIST are visited even then.
    const auto visit = [&](const ValueRef& held, const ExerTypeInfo& inner) {
        const ValueRef part = followed(held);
        if (!has_empty_value(inner) || has(description, ZEQ_EXER_LIST) ||
            !_zeq_eex_cmp_default_value(part, inner))
            declare_qnames(part, inner);
    };
    // With the flag, the first component that stands in the content and may hold QNames is
    // visited. Without it, only the content component is looked at.
    const bool isFlagged = has(description, ZEQ_EXER_HOLDS_QNAMES);
    const Family family = value.type.family();
    // The first field is the URI. When it is absent the name is in no namespace and no prefix is
    // needed. Otherwise of_uri settles the prefix and declare_new puts out what is still
    // undeclared, which is possible only before the tag is closed.
    if (has(description, ZEQ_EXER_USE_QNAME)) {
        const FieldRecord& uri = value.type.fields().front();
        if (!is_present(uri, value.place, value.type->fieldWidth)) return;
        prefixes_.of_uri(utf8_of(component(value, uri)));
        prefixes_.declare_new();
    } else if (family == Family::Components) {
        const std::span<const FieldRecord> fields = value.type.fields();
        for (unsigned i = 0; i < fields.size(); ++i)
            if ((isFlagged || i == content_component(description)) && may_hold_qnames(info(fields[i])) &&
                stands_in_content(value, description, i))
                return visit(component(value, fields[i]), info(fields[i]));
    } else if (family == Family::Choice) {
        const Alternative alternative = chosen(value);
        if (may_hold_qnames(info(*alternative.field))) visit(alternative.value, info(*alternative.field));
    } else if (family == Family::SetOf || family == Family::SequenceOf) {
        // The items share one description, so a single test settles whether the list has to be
        // walked at all.
        const ExerTypeInfo& inner = description_.info(value.type.element().index());
        if (may_hold_qnames(inner))
            for (const ValueRef item : checked_items(value)) visit(item, inner);
    }
}

// Writes prefix, colon and local name. The prefix is only looked up here, not made, because this
// text may stand behind a closed start tag where a declaration has no place; declare_qnames must
// have run before. With the prefix p declared for the URI, the name "size" becomes "p:size";
// without a URI it is just "size".
void Encoder::encode_qname(ExerValueFrame& frame) {
    const WorkMark mark = world_.work.mark;
    const std::span<const FieldRecord> fields = frame.value.type.fields();
    if (is_present(fields[0], frame.value.place, frame.type->fieldWidth)) {
        // The description has not said that the element around it holds QNames.
        const std::optional<std::string_view> prefix =
            prefixes_.find(utf8_of(component(frame.value, fields[0])));
        if (!prefix) fail(world_, Row::XmlTableNotUsable);
        out_.write(*prefix);
        out_.write(':');
    }
    frame.enter(fields[1], 2);
    const Frame inName(world_, &world_.type(fields[1].type).record());
    const std::string_view name = utf8_of(component(frame.value, fields[1]));
    check_local_name(world_, name);
    out_.write(name);
    // The URI and the name may be converted copies in work memory, so the release has to wait
    // until the last of them is written.
    release_work(world_, mark);
}

// ---- ANY-ATTRIBUTES

namespace {

// [uri] name = "value"
struct AnyAttribute {
    // Empty when the attribute is in no namespace. All three members are views into the scanned
    // text and live no longer than it does.
    std::string_view uri;
    std::string_view name;
    // With both quotation marks, so that it can be written as it stands.
    std::string_view quoted;
};

constexpr std::string_view kWhiteSpace = " \t\n\r";

// For a text of nothing but white space the search gives npos, and npos + 1 wraps to 0, so the
// result is empty.
std::string_view without_trailing_space(std::string_view text) {
    return text.substr(0, text.find_last_not_of(kWhiteSpace) + 1);
}

// Such a word is more likely an attribute in front of another one than a relative URI.
bool looks_like_attribute(std::string_view word) {
    // The first of these characters decides. In a="1" it is the '=' with a quotation mark behind
    // it, so the word is an attribute; in urn:x="1" the colon comes first, so it passes as a URI.
    const size_t end = word.find_first_of("=:/?#");
    return end != word.npos && (word.substr(end).starts_with("='") || word.substr(end).starts_with("=\""));
}

// From the end, since the URI may hold '=' and apostrophes.
std::optional<AnyAttribute> _zeq_eex_scan_anyattr(std::string_view text) {
    // For urn:a size = "10" the last mark is matched with the nearest one of its kind before it,
    // which makes quoted "10" with its marks. Cutting the '=' and the blanks leaves urn:a size,
    // and the last blank parts the name size from the URI urn:a.
    AnyAttribute item;
    text = without_trailing_space(without_leading_space(text));
    if (text.size() < 2 || (!text.ends_with('"') && !text.ends_with('\''))) return std::nullopt;
    // The search starts one before the closing mark, so it cannot find that mark itself. Since the
    // nearest match is taken, the value cannot contain its own quotation mark.
    const size_t open = text.rfind(text.back(), text.size() - 2);
    if (open == text.npos) return std::nullopt;
    item.quoted = text.substr(open);

    text = without_trailing_space(text.substr(0, open));
    if (!text.ends_with('=')) return std::nullopt;
    text = without_trailing_space(text.substr(0, text.size() - 1));
    // Without a URI no white space is left, and npos + 1 gives 0: the whole rest is the name.
    item.name = text.substr(text.find_last_of(kWhiteSpace) + 1);
    item.uri = without_trailing_space(text.substr(0, text.size() - item.name.size()));
    // Refuses what the backward scan splits wrongly. In a="1" b="2" the rest before b would pass
    // for a URI, but it looks like an attribute.
    const bool isRight = !item.name.empty() && item.name.find('=') == text.npos &&
                         item.uri.find_first_of(kWhiteSpace) == text.npos && !looks_like_attribute(item.uri);
    return isRight ? std::optional(item) : std::nullopt;
}

// What stands between '&' and ';' (XML 1.0, 4.1). Only a document type can declare entities of its own.
bool is_reference(const World& world, std::string_view name) {
    // Without a document type only the five predefined entities are known. With one, a name of the
    // right form is enough; whether it is declared is not looked up.
    if (!name.starts_with('#'))
        return name == "lt" || name == "gt" || name == "amp" || name == "quot" || name == "apos" ||
               (world.xmlDoctypeKind && !zeqEXDCheckName(name, NameForm::NoColon));
    // For "#x41" two characters are skipped and "41" is read as hexadecimal; for "#65" one is
    // skipped and the rest is decimal. Missing digits, an overflow or anything behind the digits
    // leaves an error or an early end, and the reference is refused.
    const bool isHex = name.starts_with("#x");
    uint32_t code = 0;
    const auto [end, error] = std::from_chars(name.begin() + 1 + isHex, name.end(), code, isHex ? 16 : 10);
    return error == std::errc() && end == name.end() && is_xml_character(code) &&
           (code >= ' ' || is_white_space(static_cast<char>(code)));
}

// XML 1.0, 2.3
bool is_attribute_value(World& world, std::string_view text) {
    // The text comes with its quotation marks, which pass as ordinary characters; the scan has
    // already made sure that none of the same kind stands between them.
    while (!text.empty()) {
        const auto [code, length] = first_character(world, text);
        if (code == '<' || !is_xml_character(code) || (code < ' ' && !is_white_space(text.front())))
            return false;
        text.remove_prefix(length);
        if (code != '&') continue;
        // The '&' is already removed, so what stands before the ';' is the name of the reference.
        // It is not skipped: the loop goes on through its characters, which do no harm.
        const size_t end = text.find(';');
        if (end == text.npos || !is_reference(world, text.substr(0, end))) return false;
    }
    return true;
}

}  // namespace

// An attribute that a value brings must not speak for its type, or stand in for a component. One that the tag
// has anyway is refused as a repetition.
void Encoder::check_attribute_name(const ExerValueFrame& frame, std::string_view uri, std::string_view name) {
    // An item of ANY-ATTRIBUTES has its list as the outer frame and the SEQUENCE beyond that; a
    // relayed attribute has the SEQUENCE directly outside. Both outer frames must exist for an
    // item.
    const bool isItem = frame.modes & kAnyAttribute;
    const ExerValueFrame& sequence = isItem ? *frame.outer->outer : *frame.outer;
    if (sequence.value.type.family() != Family::Components) return;
    const ExdQName attribute = as_decoded_name(description_, uri, name);
    const WorkMark mark = world_.work.mark;
    bool isMistaken = is_control_attribute(sequence, attribute);
    release_work(world_, mark);

    const unsigned i = component_of_attribute(sequence, attribute);
    // The attribute falls to the wildcard or to no component. That is right for an item, but a
    // relayed attribute that the wildcard would take could not be told from one of its items.
    if (i == any_attributes_component(sequence.info)) {
        isMistaken |= !isItem && i != kNotListed;
    } else if (i != kNotListed) {
        // A decoder would give the attribute to this component. If the component is not sent,
        // nothing else would show the mix-up; if it is sent, the record of names finds the
        // repetition.
        const FieldRecord& field = sequence.value.type.fields()[i];
        isMistaken |= !is_sent(world_.schema, field, sequence.value.place, sequence.type->fieldWidth);
    }
    if (isMistaken && isItem) fail_quoting(world_, Row::XmlBadAnyAttribute, as_text(frame.contents));
    if (isMistaken) fail(world_, Row::ValueMisencoded);
}

// The whole item is checked before its first octet goes out, since the quoted value is copied as
// it stands. frame.contents must be UTF-8 by now; encode_characters converts wide text before it
// calls the variant.
void Encoder::write_any_attribute(ExerValueFrame& frame) {
    const std::string_view text = as_text(frame.contents);
    const std::optional<AnyAttribute> item = _zeq_eex_scan_anyattr(text);
    // A default namespace declaration would change the namespace of the tag rather than add an
    // attribute. The form xmlns:a needs no test here, as its colon fails in check_local_name.
    const bool isDeclaration = item && item->uri.empty() && item->name == "xmlns";
    if (!item || isDeclaration || !is_attribute_value(world_, item->quoted))
        fail_quoting(world_, Row::XmlBadAnyAttribute, text);

    const ExerTypeInfo& list = frame.outer->info;
    const auto* const restriction =
        has(list, ZEQ_EXER_ANY_ATTRIBUTES) ? details_of<NamespaceRestriction>(list) : nullptr;
    if (!zeqEXCheckAnyUri(restriction, item->uri)) fail_quoting(world_, Row::XmlInvalidUri, item->uri);
    check_local_name(world_, item->name);
    check_attribute_name(frame, item->uri, item->name);
    attributes_.watch();
    attributes_.add(item->uri, item->name);
    if (restriction && restriction->flags & NAMESPACES_EXCEPT && !zeqEXValidateAnyUri(item->uri))
        fail_quoting(world_, Row::XmlWrongUri, item->uri);

    // An attribute without a prefix is in no namespace, so an empty URI needs none. Otherwise the
    // prefix may be new, and its declaration has to be out before the attribute's name begins.
    const std::string_view prefix =
        item->uri.empty() ? "" : prefixes_.of_uri(item->uri, !has(frame.info, ZEQ_EXER_FOREIGN_URIS));
    prefixes_.declare_new();
    out_.attribute_name({item->name, prefix});
    out_.write(item->quoted);
}

// ---- ANY-ELEMENT

namespace {

constexpr size_t kQuoted = 128;  // octets of a value, in a message

void check_element_name(World& world, std::string_view name) {
    const size_t colon = name.find(':');
    if (colon != name.npos) {
        const std::string_view prefix = name.substr(0, colon);
        // Prefixes that begin with "xml" in any letter case are reserved. Setting the bit 0x20
        // folds the case, so "XmlA" is refused, while "xml" itself, with just three characters,
        // goes on to the name check.
        const bool isReserved = prefix.size() > 3 && (prefix[0] | 0x20) == 'x' && (prefix[1] | 0x20) == 'm' &&
                                (prefix[2] | 0x20) == 'l';
        if (isReserved || zeqEXDCheckName(prefix, NameForm::NoColon))
            fail_quoting(world, Row::XmlWrongPrefix, prefix);
        name.remove_prefix(colon + 1);
    }
    check_local_name(world, name);
}

}  // namespace

// It is in a namespace that the wildcard allows (X.693 19.2), and no component's by its name. An element
// without a namespace keeps to none where the default one would not be allowed.
void Encoder::write_wildcard_element(ExerValueFrame& frame, const StoredXml& xml) {
    const std::string_view text = xml.text();
    const WorkMark mark = world_.work.mark;
    const auto* const restriction = details_of<NamespaceRestriction>(frame.info);
    KeptTag tag(world_, description_, prefixes_, text);
    // Only an element that takes over the surrounding default namespace can be moved out of it.
    // The URI is tested again below, because leaving the default changes it.
    const bool leavesDefault = tag.inherits_namespace() && !zeqEXCheckAnyUri(restriction, tag.uri());
    if (leavesDefault) tag.leave_default_namespace();
    if (!zeqEXCheckAnyUri(restriction, tag.uri()) || Rivals(frame, Rivals::Wildcard).take(tag.name()))
        fail_quoting(world_, Row::XmlBadAnyElement, text.substr(0, kQuoted));
    release_work(world_, mark);
    if (!leavesDefault) return xml.write(out_);

    // One octet for '<' and the name as written. From <a b="1"/> the first 2 octets are copied,
    // then the declaration, then the rest, which gives <a xmlns="" b="1"/>.
    const size_t behindName = 1 + tag.written_name().size();
    out_.write(text.substr(0, behindName));
    out_.write(" xmlns=\"\"");
    out_.write(text.substr(behindName));
}

// The order matters: the name can be cut out only of a text that is known to be one well-formed
// element. Messages quote just the start of the text, since an element may be long.
void Encoder::write_any_element(ExerValueFrame& frame) {
    const std::string_view text = as_text(frame.contents);
    const auto require = [&](bool holds) {
        if (!holds) fail_quoting(world_, Row::XmlBadAnyElement, text.substr(0, kQuoted));
    };
    require(!text.empty() &&
            zeqIsWellFormedXml(text.data(), text.size(), ZEQ_XML_MARKUP | ZEQ_XML_SINGLE_ELEMENT));
    // In <p:a x="1"/> the first delimiter is at 4, so the 3 characters from 1 on are the name,
    // "p:a".
    check_element_name(world_, text.substr(1, text.find_first_of(">/ \t\n\r") - 1));
    const StoredXml xml(world_, frame.contents);
    require(xml.is_balanced());
    // Only a character string is held against the namespace restriction and the rival components;
    // other families are written directly.
    const bool isWildcard = frame.value.type.family() == Family::CharString;
    if (isWildcard)
        write_wildcard_element(frame, xml);
    else
        xml.write(out_);
    frame.wroteElement = true;
}

}  // namespace qorvun::exer

void _zeq_eex_qname_seq(ExerValueFrame* frame) {
    frame->encoder.encode_qname(*frame);
}

void _zeq_eex_anyattr_nlltrm_char(ExerValueFrame* frame) {
    frame->encoder.write_any_attribute(*frame);
}

void _zeq_eex_anyel_nlltrm_char(ExerValueFrame* frame) {
    frame->encoder.write_any_element(*frame);
}
