// The generated description of the encoding instructions, as encoder and decoder read it.
#pragma once

#include <optional>
#include <string_view>

#include "core/world.h"
#include "model/name_index.h"
#include "model/value.h"
#include "qorvun/exer.h"

namespace qorvun::exer {

// The slots of the variant tables. Generated code fills only those that its instructions need.
enum class Variant : uint8_t {
    Number = ZEQ_EXER_SLOT_NUMBER,
    Identifier = ZEQ_EXER_SLOT_IDENTIFIER,
    Base64CountedText = ZEQ_EXER_SLOT_BASE64_CHARS_POINTER,
    CountedText = ZEQ_EXER_SLOT_CHARS_POINTER,
    Base64Octets = ZEQ_EXER_SLOT_BASE64_OCTETS,
    HexadecimalOctets = ZEQ_EXER_SLOT_OCTETS,
    Base64PaddedText = ZEQ_EXER_SLOT_BASE64_CHARS_PADDED,
    PaddedText = ZEQ_EXER_SLOT_CHARS_PADDED,
    Base64TextInPlace = ZEQ_EXER_SLOT_BASE64_CHARS,
    TextInPlace = ZEQ_EXER_SLOT_CHARS,
    AnyElement = ZEQ_EXER_SLOT_ANY_ELEMENT,
    Base64WideText = ZEQ_EXER_SLOT_BASE64_WIDE_CHARS,
    WideText = ZEQ_EXER_SLOT_WIDE_CHARS,
    InAnyOrder = ZEQ_EXER_SLOT_SEQUENCE_IN_ANY_ORDER,
    QName = ZEQ_EXER_SLOT_QNAME,
    InOrder = ZEQ_EXER_SLOT_SEQUENCE,
    AnyAttribute = ZEQ_EXER_SLOT_ANY_ATTRIBUTE,
    Base64OpenType = ZEQ_EXER_SLOT_BASE64_OPEN_TYPE,
    HexadecimalOpenType = ZEQ_EXER_SLOT_OPEN_TYPE,
    Real = ZEQ_EXER_SLOT_REAL,
    ModifiedReal = ZEQ_EXER_SLOT_MODIFIED_REAL,
    RealText = ZEQ_EXER_SLOT_REAL_TEXT,
    ModifiedRealText = ZEQ_EXER_SLOT_MODIFIED_REAL_TEXT,
    DecimalRealText = ZEQ_EXER_SLOT_DECIMAL_REAL_TEXT,
};

// ---- flags; the same number means something else in each word, so the name of a flag chooses its word

inline bool has(const ExerTypeInfo& info, ExerInstruction flag) {
    return info.flags & flag;
}
inline bool has(const ExerTypeInfo& info, ExerProperty flag) {
    return info.flags2 & flag;
}
template <class... Flags>
bool has_any(const ExerTypeInfo& info, Flags... flags) {
    return (has(info, flags) || ...);
}

// ---- what a type's extras say; ZEQ_EXER_NONE or NULL when they don't

// The component that is the content of the SEQUENCE's own element, under USE-NIL or as simple content.
inline unsigned content_component(const ExerTypeInfo& info) {
    const bool hasOne = info.extra && has_any(info, ZEQ_EXER_USE_NIL, ZEQ_EXER_SIMPLE_CONTENT);
    return hasOne ? info.extra->contentComponent : ZEQ_EXER_NONE;
}
inline unsigned nil_component(const ExerTypeInfo& info) {
    return has(info, ZEQ_EXER_USE_NIL) ? content_component(info) : ZEQ_EXER_NONE;
}
inline unsigned any_attributes_component(const ExerTypeInfo& info) {
    const bool hasOne = info.extra && has(info, ZEQ_EXER_HAS_ANY_ATTRIBUTES);
    return hasOne ? info.extra->anyAttributesComponent : ZEQ_EXER_NONE;
}

// The lists of EMBED-VALUES and of USE-ORDER are the first components, in this order.
inline unsigned special_components(const ExerTypeInfo& info) {
    return unsigned{has(info, ZEQ_EXER_EMBED_VALUES)} + has(info, ZEQ_EXER_USE_ORDER);
}
inline const ExerOrderTable* order_table(const ExerTypeInfo& info) {
    const bool hasOne = info.extra && has(info, ZEQ_EXER_USE_ORDER) && !has(info, ZEQ_EXER_NO_ORDER_TABLE);
    return hasOne ? static_cast<const ExerOrderTable*>(info.extra->table) : nullptr;
}
inline unsigned order_component(const ExerTypeInfo& info) {
    if (!has(info, ZEQ_EXER_USE_ORDER)) return ZEQ_EXER_NONE;
    const ExerOrderTable* const table = order_table(info);
    return table ? table->orderComponent : special_components(info) - 1;
}

// Whether the component is one of these lists, or that of ANY-ATTRIBUTES: no element stands for it.
inline bool is_gathered(const ExerTypeInfo& info, unsigned component) {
    return component < special_components(info) || component == order_component(info) ||
           component == any_attributes_component(info);
}

// The alternative that is considered in the given place; the first needs no type attribute.
inline unsigned alternative_at(const ExerTypeInfo& info, unsigned place) {
    const bool hasOrder = has(info, ZEQ_EXER_ALTERNATIVE_ORDER) && info.extra && info.extra->alternativeOrder;
    return hasOrder ? info.extra->alternativeOrder[place] : place;
}

inline bool has_empty_value(const ExerTypeInfo& info) {
    return info.extra && info.extra->emptyValue;
}
// The DEFAULT-FOR-EMPTY value, as a value of `type` lies in its parent.
inline ValueRef empty_value(const ExerTypeInfo& info, const TypeRef& type) {
    return value_in_slot(type, info.extra->emptyValue);
}

// What the type's `details` are, which its kind tells; may be NULL.
template <class Details>
const Details* details_of(const ExerTypeInfo& info) {
    return static_cast<const Details*>(info.details);
}

// ---- names of values

inline bool is_identifier(const TypeRef& type) {
    return type.family() == Family::Boolean || type.family() == Family::Enumerated;
}
// Of such a type: whether a value is written as text. Else it is an empty element.
inline bool has_text_form(const ExerTypeInfo& info) {
    return has_any(info, ZEQ_EXER_TEXT, ZEQ_EXER_USE_NUMBER, ZEQ_EXER_MODIFIED_ENCODINGS,
                   ZEQ_EXER_BOOLEAN_AS_DIGIT);
}
// Of a BIT STRING: whether the names of bits are words. Else they are empty elements.
inline bool names_bits_in_text(const ExerTypeInfo& info) {
    return info.details && has_any(info, ZEQ_EXER_MODIFIED_ENCODINGS, ZEQ_EXER_TEXT);
}
// Of an item that has no element of its own, and is none either: such items are words, as in a LIST.
inline bool is_bare_text(const TypeRef& type, const ExerTypeInfo& info) {
    return has(info, ZEQ_EXER_BARE_ITEM) &&
           (is_identifier(type) ? has_text_form(info) : has_any(info, ZEQ_EXER_TEXT, ZEQ_EXER_USE_NUMBER));
}
// Whether the items of a list are separated by blanks. Unless an instruction makes a text of it, an encoder
// writes the name of a value as an empty element.
inline bool has_spaced_items(const ExerTypeInfo& list, const TypeRef& item, const ExerTypeInfo& ofItem) {
    return has(list, ZEQ_EXER_LIST) || is_bare_text(item, ofItem);
}
inline bool has_element_form(const TypeRef& type, const ExerTypeInfo& info) {
    return is_identifier(type) && !has_text_form(info);
}

// NULL when the value has no name. `width` is that of the stored number; a negative one is sign-extended.
const char* _zeq_get_named_val(const ExerTypeInfo& info, uint64_t value, unsigned width = 8);

std::optional<uint64_t> zeqEXDGetNamedValue(const ExerNamedValues* names, std::string_view name);

// ---- names of elements and attributes

// A namespace that is sought: the pointer that the table holds for it, or a text that no table holds. Only
// with a `length` are texts compared.
struct SoughtNamespace {
    const char* uri = nullptr;  // none: no namespace
    size_t length = 0;
};

// The index of a name, or kNotListed.
uint16_t find_field_index(const QNameIndex& index, SoughtNamespace space, std::string_view localName);

inline bool is_chosen_default(const ExerNamespace& row) {
    return row.flags & ZEQ_NAMESPACE_CHOSEN && !row.prefix;
}

// The whole description, with the prefixes that the world's application has chosen.
class Description {
public:
    // E-XER is linked.
    explicit Description(const World& world)
        : root_(*world.exerRootInfo),
          table_(*world.schema.table),
          namespaces_(world.namespaceTable ? world.namespaceTable : root_.namespaces,
                      static_cast<size_t>(std::max(root_.namespaceCount, 0))) {}

    const ExerRootInfo& root() const { return root_; }

    const ExerTypeInfo& info(unsigned typeIndex) const { return root_.typeInfos[typeIndex]; }
    const ExerTypeInfo& info(const FieldRecord& field) const { return info(field.type); }
    // `type` is what the number names.
    const ExerTypeInfo& pdu_info(int64_t pdunum, const TypeRef& type) const {
        return info(pdunum < table_.typeCount ? static_cast<unsigned>(pdunum) : type.index());
    }

    std::span<const ExerNamespace> namespaces() const { return namespaces_; }
    // Whether the application, or the encoder, may choose one as the default namespace.
    bool allows_default_namespace() const {
        constexpr uint32_t kMask = ZEQ_EXER_ALLOWS_DEFAULT_NAMESPACE | ZEQ_EXER_FORBIDS_DEFAULT_NAMESPACE;
        return (root_.flags & kMask) == ZEQ_EXER_ALLOWS_DEFAULT_NAMESPACE;
    }
    // Whether any document may have one. A row without a prefix is the default namespace where it is used.
    // That of the schema instance has only attributes, which are in no default namespace.
    bool may_have_default_namespace() const {
        const bool mayBeChosen = allows_default_namespace();
        return std::ranges::any_of(namespaces_, [&](const ExerNamespace& row) {
            constexpr unsigned kNeverOnRoot = ZEQ_NAMESPACE_PREDECLARED | ZEQ_NAMESPACE_UNUSED;
            return row.uri && *row.uri && !(row.flags & kNeverOnRoot) &&
                   (!row.prefix || (mayBeChosen && row.uri != schema_instance_uri()));
        });
    }
    // NULL when the row is none.
    const char* uri(unsigned row) const { return row < namespaces_.size() ? namespaces_[row].uri : nullptr; }
    // The row of a namespace that is in use, or ZEQ_EXER_NONE.
    unsigned search_URI(std::string_view uri) const;
    // Documents may have its attributes, whether the specification mentions it or not.
    const char* schema_instance_uri() const {
        const char* const listed = uri(root_.xsiNamespaceIndex);
        return listed ? listed : kSchemaInstanceUri;
    }
    // The address by which names in this namespace are compared; NULL when no name of the table is in it.
    const char* known_uri(std::string_view uri) const;

    // The number of the PDU whose outermost element has this name, or -1.
    int find_PDU_by_exer_tag_name(SoughtNamespace space, std::string_view localName) const;

private:
    static constexpr char kSchemaInstanceUri[] = "http://www.w3.org/2001/XMLSchema-instance";

    const ExerRootInfo& root_;
    const ControlTable& table_;
    std::span<const ExerNamespace> namespaces_;
};

// The name of a component's or an alternative's element or attribute; NULL when the table has none.
const char* xml_component_name(const Schema& schema, const FieldRecord& field, const ExerTypeInfo& info);

}  // namespace qorvun::exer
