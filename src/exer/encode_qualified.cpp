// Values that bring names of their own into the document: QNames, ANY-ATTRIBUTES and ANY-ELEMENT (X.693 36,
// 18 and 19). They may come from anywhere, so nothing of them is written that could break the document.
#include <charconv>

#include "codec/components.h"
#include "codec/text_checks.h"
#include "exer/encoder.h"
#include "qorvun/xml.h"
#include "xml/name_checks.h"
#include "xml/stored_xml.h"
#include "xml/white_space.h"

namespace qorvun {

namespace {

void check_local_name(World& world, std::string_view name) {
    if (zeqEXDCheckName(name, NameForm::NoColon)) fail_quoting(world, Row::XmlWrongUnprefixedName, name);
}

}  // namespace

// ---- QNames

// While the start tag is open: the namespaces of the QNames that will stand in this value's own text.
void ExerEncoder::declare_qnames(const ValueRef& value, const ExerTypeInfo& description) {
    const auto visit = [&](const ValueRef& held, const ExerTypeInfo& inner) {
        const ValueRef part = followed(held);
        if (!has_empty_value(inner) || has(description, ZEQ_EXER_LIST) ||
            !_zeq_eex_cmp_default_value(part, inner))
            declare_qnames(part, inner);
    };
    const bool isFlagged = has(description, ZEQ_EXER_HOLDS_QNAMES);
    const Family family = value.type.family();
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
        const Alternative alternative = checked_alternative(value);
        if (may_hold_qnames(info(*alternative.field))) visit(alternative.value, info(*alternative.field));
    } else if (family == Family::SetOf || family == Family::SequenceOf) {
        const ExerTypeInfo& inner = description_.info(value.type.element().index());
        if (may_hold_qnames(inner))
            for (const ValueRef item : checked_items(value)) visit(item, inner);
    }
}

void ExerEncoder::encode_qname(ExerValueFrame& frame) {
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
    release_work(world_, mark);
}

// ---- ANY-ATTRIBUTES

namespace {

// [uri] name = "value"
struct AnyAttribute {
    std::string_view uri;
    std::string_view name;
    std::string_view quoted;
};

std::string_view take_token(std::string_view& text) {
    const std::string_view token = text.substr(0, text.find_first_of("= \t\n\r"));
    text = without_leading_space(text.substr(token.size()));
    return token;
}

std::optional<AnyAttribute> _zeq_eex_scan_anyattr(std::string_view text) {
    AnyAttribute item;
    text = without_leading_space(text);
    item.name = take_token(text);
    if (!text.starts_with('=')) item.uri = std::exchange(item.name, take_token(text));
    if (item.name.empty() || !text.starts_with('=')) return std::nullopt;

    text = without_leading_space(text.substr(1));
    if (!text.starts_with('"') && !text.starts_with('\'')) return std::nullopt;
    const size_t end = text.find(text.front(), 1);
    if (end == text.npos || !without_leading_space(text.substr(end + 1)).empty()) return std::nullopt;
    item.quoted = text.substr(0, end + 1);
    return item;
}

// What stands between '&' and ';' (XML 1.0, 4.1). Only a document type can declare entities of its own.
bool is_reference(const World& world, std::string_view name) {
    if (!name.starts_with('#'))
        return name == "lt" || name == "gt" || name == "amp" || name == "quot" || name == "apos" ||
               (world.xmlDoctypeKind && !zeqEXDCheckName(name, NameForm::NoColon));
    const bool isHex = name.starts_with("#x");
    uint32_t code = 0;
    const auto [end, error] = std::from_chars(name.begin() + 1 + isHex, name.end(), code, isHex ? 16 : 10);
    return error == std::errc() && end == name.end() && is_xml_character(code) &&
           (code >= ' ' || is_white_space(static_cast<char>(code)));
}

// XML 1.0, 2.3
bool is_attribute_value(World& world, std::string_view text) {
    while (!text.empty()) {
        const auto [code, length] = first_character(world, text);
        if (code == '<' || !is_xml_character(code) || (code < ' ' && !is_white_space(text.front())))
            return false;
        text.remove_prefix(length);
        if (code != '&') continue;
        const size_t end = text.find(';');
        if (end == text.npos || !is_reference(world, text.substr(0, end))) return false;
    }
    return true;
}

}  // namespace

void ExerEncoder::write_any_attribute(ExerValueFrame& frame) {
    const std::string_view text = as_text(frame.contents);
    const std::optional<AnyAttribute> item = _zeq_eex_scan_anyattr(text);
    const bool isDeclaration = item && item->uri.empty() && item->name == "xmlns";
    if (!item || isDeclaration || !is_attribute_value(world_, item->quoted))
        fail_quoting(world_, Row::XmlBadAnyAttribute, text);

    const ExerTypeInfo& list = frame.outer->info;
    const auto* const restriction =
        has(list, ZEQ_EXER_ANY_ATTRIBUTES) ? details_of<NamespaceRestriction>(list) : nullptr;
    if (!zeqEXCheckAnyUri(restriction, item->uri)) fail_quoting(world_, Row::XmlInvalidUri, item->uri);
    check_local_name(world_, item->name);
    attributes_.watch();
    attributes_.add(item->uri, item->name);
    if (restriction && restriction->flags & NAMESPACES_EXCEPT && !zeqEXValidateAnyUri(item->uri))
        fail_quoting(world_, Row::XmlWrongUri, item->uri);

    const std::string_view prefix =
        item->uri.empty() ? "" : prefixes_.of_uri(item->uri, !has(frame.info, ZEQ_EXER_FOREIGN_URIS));
    prefixes_.declare_new();
    out_.attribute_name({item->name, prefix});
    out_.write(item->quoted);
}

// ---- ANY-ELEMENT

namespace {

void check_element_name(World& world, std::string_view name) {
    const size_t colon = name.find(':');
    if (colon != name.npos) {
        const std::string_view prefix = name.substr(0, colon);
        const bool isReserved = prefix.size() > 3 && (prefix[0] | 0x20) == 'x' && (prefix[1] | 0x20) == 'm' &&
                                (prefix[2] | 0x20) == 'l';
        if (isReserved || zeqEXDCheckName(prefix, NameForm::NoColon))
            fail_quoting(world, Row::XmlWrongPrefix, prefix);
        name.remove_prefix(colon + 1);
    }
    check_local_name(world, name);
}

}  // namespace

void ExerEncoder::write_any_element(ExerValueFrame& frame) {
    constexpr size_t kQuoted = 128;
    const std::string_view text = as_text(frame.contents);
    const auto require = [&](bool holds) {
        if (!holds) fail_quoting(world_, Row::XmlBadAnyElement, text.substr(0, kQuoted));
    };
    require(!text.empty() &&
            zeqIsWellFormedXml(text.data(), text.size(), ZEQ_XML_MARKUP | ZEQ_XML_SINGLE_ELEMENT));
    check_element_name(world_, text.substr(1, text.find_first_of(">/ \t\n\r") - 1));
    const StoredXml xml(world_, frame.contents);
    require(xml.is_balanced());
    xml.write(out_);
    frame.wroteElement = true;
}

}  // namespace qorvun

void _zeq_eex_qname_seq(ExerValueFrame* frame) {
    frame->encoder.encode_qname(*frame);
}

void _zeq_eex_anyattr_nlltrm_char(ExerValueFrame* frame) {
    frame->encoder.write_any_attribute(*frame);
}

void _zeq_eex_anyel_nlltrm_char(ExerValueFrame* frame) {
    frame->encoder.write_any_element(*frame);
}
