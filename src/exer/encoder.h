// The encoder for extended XER (X.693 with encoding instructions).
//
// Everything about a value's tags is decided before anything of it is written. Its parent says what its
// element is called and whether it begins a line; its own instructions may take the element away; the value
// says whether there is any content. What is left for the handler of its kind is that content. Attributes and
// the items of a LIST are content without tags, written by the same handlers in another mode.
#pragma once

#include "codec/handlers.h"
#include "core/frame.h"
#include "exer/description.h"
#include "exer/encode_plan.h"
#include "exer/prefixes.h"
#include "values/contents_check.h"
#include "xml/stored_xml.h"
#include "xml/write_scalars.h"
#include "xml/write_text.h"

namespace qorvun::exer {

class Encoder;
class KeptTag;
class SpecialList;

// What the place of a value demands of its text.
enum ExerMode : uint8_t {
    kInAttribute = 0x01,
    kInList = 0x02,   // white space ends it
    kInMixed = 0x04,  // below EMBED-VALUES, where all white space is somebody's text
    kInheritedModes = kInAttribute | kInList | kInMixed,

    kOnlyText = 0x08,      // no elements for control characters
    kKeepsSpace = 0x10,    // whatever WHITESPACE says
    kAnyAttribute = 0x20,  // it is a whole attribute, with its name
};

}  // namespace qorvun::exer

// A value that is being written.
struct ExerValueFrame : qorvun::Frame {
    // `held` lies as a parent holds it, behind a pointer when its type says so.
    ExerValueFrame(qorvun::exer::Encoder& encoder, const qorvun::ValueRef& held, const ExerTypeInfo& info);
    ExerValueFrame(ExerValueFrame& outer, const qorvun::ValueRef& held, const ExerTypeInfo& info);

    // Whether line breaks may be added in and around it.
    bool breaks_lines() const { return !(modes & (qorvun::exer::kInAttribute | qorvun::exer::kInMixed)); }
    // Whether nothing is special about the texts of the elements inside it, and none stands between them.
    bool takes_usual_elements() const { return !(modes & qorvun::exer::kInheritedModes) && !embedded; }
    qorvun::Surroundings surroundings() const {
        return {level, name.end_tag_size(), !(modes & qorvun::exer::kInheritedModes)};
    }

    qorvun::exer::Encoder& encoder;
    ExerValueFrame* const outer = nullptr;
    const ExerTypeInfo& info;
    const qorvun::ValueRef value;  // followed

    qorvun::XmlName name = {};  // none: it has no element of its own
    unsigned namespaceRow;      // of that element
    unsigned level = 0;         // of its tags
    uint8_t modes = 0;
    bool wroteElement = false;  // in its content

    qorvun::exer::SpecialList* embedded = nullptr;  // the texts that follow the elements of its content
    union {
        qorvun::exer::SpecialList* order = nullptr;  // of its components, when it is the content of USE-NIL
        uint8_t* lastItem;                           // of a list: the last one that has written anything
    };

    // For the writers of the variant table, which also get what is no value of this type: relayed extensions
    // and the encodings of open types.
    std::span<const uint8_t> contents = {};
};

namespace qorvun::exer {

// What stands between the tags of an element.
enum class Content : uint8_t {
    Some,
    None,
    Blank,  // one blank, since no content at all would mean the DEFAULT-FOR-EMPTY value
};

// What a parent has decided about a value.
struct Standing {
    std::string_view name =
        {};  // of its element; no text at all: it has none; an empty one: the table lacks it
    bool ownLine = false;
    bool despiteUntagged = false;
};

// The list of EMBED-VALUES or of USE-ORDER, whose items are taken one by one while the components are
// written.
class SpecialList {
public:
    SpecialList(ExerValueFrame& sequence, unsigned component);
    SpecialList(const SpecialList&) = delete;
    SpecialList& operator=(const SpecialList&) = delete;

    bool has_more() const { return next_ != items_.end(); }
    ValueRef take();
    uint64_t taken() const { return taken_; }
    uint64_t size() const;

    ExerValueFrame& sequence;
    const unsigned component;

private:
    Elements items_;
    Elements::Iterator next_;
    uint64_t taken_ = 0;
};

class Encoder {
public:
    Encoder(World& world, Output& output);

    uint8_t* encode_document(int pdunum, const ValueRef& value);

    World& world() const { return world_; }
    XmlOut& out() { return out_; }
    void call(Variant slot, ExerValueFrame& frame) {
        call_handler(world_, world_.handlers.exerEncodeVariants, static_cast<unsigned>(slot), &frame);
    }

    ValueRef followed(const ValueRef& held) const {
        const bool isBehind = behind_pointer(held.type.record());
        uint8_t* const place = isBehind ? load<uint8_t*>(held.place) : held.place;
        if (!place) fail(world_, Row::NullPointerInValue);
        return {held.type, place, held.inParent && !isBehind};
    }
    Elements checked_items(const ValueRef& list) const;

    // ---- the handlers' work; none gets an empty value

    void encode_components(ExerValueFrame& frame);
    void encode_choice(ExerValueFrame& frame);
    void encode_elements(ExerValueFrame& frame);
    void encode_qname(ExerValueFrame& frame);

    void write_number(ExerValueFrame& frame);
    void write_named_value(ExerValueFrame& frame);
    // In mixed content, behind a value that is an element itself, such as <true/>.
    void write_text_behind(ExerValueFrame& frame);
    void encode_bits(ExerValueFrame& frame);
    void encode_octets(ExerValueFrame& frame);
    void write_base64_octets(ExerValueFrame& frame);

    void encode_characters(ExerValueFrame& frame);
    void write_characters(ExerValueFrame& frame);
    void write_base64_characters(ExerValueFrame& frame);
    void write_any_element(ExerValueFrame& frame);
    void write_any_attribute(ExerValueFrame& frame);

    void encode_open_type(ExerValueFrame& frame);
    void encode_stored(ExerValueFrame& frame, std::span<const uint8_t> stored);
    void encode_contained(ExerValueFrame& frame);

private:
    friend class Rivals;

    const ExerTypeInfo& info(const FieldRecord& field) const { return description_.info(field); }
    ValueRef component(const ValueRef& parent, const FieldRecord& field) const {
        return {world_.type(field.type), parent.place + field.offset, true};
    }
    void check_size(const ValueRef& value, uint64_t count) const {
        if (count > size_limit(value, checking_)) fail(world_, Row::SizeExceeded, count);
    }
    std::string_view required(std::string_view name) const {
        if (name.empty()) fail(world_, Row::XmlTableNotUsable);
        return name;
    }
    Alternative chosen(const ValueRef& choice) const {
        return checked_alternative(world_, choice, ShownAs::Unsigned);
    }

    // ---- elements (encode.cpp, encode_usual.h)

    void _zeq_eex_Type(ExerValueFrame& frame, Standing standing);
    void write_element(ExerValueFrame& frame, std::string_view name);
    void write_without_element(ExerValueFrame& frame);
    void open_start_tag(ExerValueFrame& frame, std::string_view name);
    void write_content(ExerValueFrame& frame, Content content);
    void write_remark(const ExerValueFrame& frame, const char* ExerTypeExtra::*which);
    // The content alone, of an attribute, an item or an embedded text.
    void _zeq_eex_enc_content(ExerValueFrame& frame);

    // The short way for an element about whose tags the plan has left nothing to decide, on a line of its
    // own.
    void encode_usual_element(ExerValueFrame& outer, const PartPlan& part, uint8_t* held);
    void encode_with_handler(ExerValueFrame& outer, const PartPlan& part, uint8_t* held,
                             const Prefixes::Qualifier* qualifier);
    bool may_copy_text(const PartPlan& part) const {
        return part.usual == UsualElement::Text && plainKinds_ >> part.type->kind & 1;
    }
    // False when it turns out to be another, and nothing has been written then.
    bool write_plain_attribute(const PartPlan& part, const uint8_t* held);

    // ---- what a start tag holds behind the name (encode_start_tags.cpp); each tells what content will
    // follow

    Content fill_start_tag(ExerValueFrame& frame);
    Content _zeq_eex_enc_seq_attrs(ExerValueFrame& frame);
    Content fill_choice_tag(ExerValueFrame& frame);
    void write_attributes(ExerValueFrame& frame, const EncodePlan& plan);
    void write_attributes_of(ExerValueFrame& frame, const EncodePlan& plan, unsigned index);
    void write_attribute(ExerValueFrame& frame, std::string_view name);
    void begin_attribute(unsigned row, std::string_view name);
    void write_type_attribute(const FieldRecord& alternative);
    void write_type_attribute_of_content(const ExerValueFrame& frame);
    const FieldRecord* typed_inner_alternative(const ExerValueFrame& choice, const Alternative& outer);
    bool needs_type_attribute(const ExerTypeInfo& choice, unsigned alternative) const;
    bool _zeq_eex_conflict_names(const TypeRef& choice, const ExerTypeInfo& info, std::string_view name,
                                 unsigned selected) const;

    // ---- empty values (encode_empty.cpp); values are followed

    Content content_of(const ValueRef& value, const ExerTypeInfo& info);
    Content content_of_sequence(ExerValueFrame& frame, const EncodePlan& plan);
    Content content_of_components(ExerValueFrame& frame, const EncodePlan& plan, bool isDefault);
    Content blank_if(bool allowed) const;
    bool _zeq_eex_is_empty_val(const ValueRef& value, const ExerTypeInfo& info) const;
    bool _zeq_eex_is_empty_enc(const ValueRef& value, const ExerTypeInfo& info, const ExerTypeInfo& outer,
                               bool inChoice);
    bool _zeq_eex_allow_ws_for_empty(const ValueRef& value, const ExerTypeInfo& info) const;
    bool _zeq_eex_cmp_default_value(const ValueRef& value, const ExerTypeInfo& info);
    void _isEmptyAllowed(const ValueRef& value) const;

    // ---- components (encode_components.cpp)

    bool stands_in_content(const ValueRef& sequence, const ExerTypeInfo& info, unsigned index) const;
    void encode_component(ExerValueFrame& frame, const EncodePlan& plan, unsigned index, SpecialList* order);
    void encode_in_sequence(ExerValueFrame& frame, const EncodePlan& plan);
    void encode_special_components(ExerValueFrame& frame, const EncodePlan& plan);
    void encode_in_order(ExerValueFrame& frame, const EncodePlan& plan, SpecialList& order);
    unsigned ordered_component(const ExerValueFrame& frame, SpecialList& order) const;
    void _zeq_eex_enc_embed_value(SpecialList& texts);
    void write_relayed_elements(ExerValueFrame& holder, bool ownLines);
    std::span<const DataBuffer> kept_texts(const ExerValueFrame& holder) const;
    bool relays_elements(const ValueRef& sequence, const EncodePlan& plan) const;

    // ---- texts (encode_strings.cpp, encode_qualified.cpp)

    TextPolicy text_policy(const ExerValueFrame& frame) const;
    void write_named_bits(ExerValueFrame& frame, const StringView& bits, uint64_t textSize);
    std::string_view utf8_of(const ValueRef& held) const;
    void declare_qnames(const ValueRef& value, const ExerTypeInfo& info);
    void write_relayed_attributes(ExerValueFrame& holder);
    void check_attribute_name(const ExerValueFrame& frame, std::string_view uri, std::string_view name);
    void write_wildcard_element(ExerValueFrame& frame, const StoredXml& xml);
    void check_relayed_elements(const ExerValueFrame& holder);
    void check_kept_alternative(const ExerValueFrame& choice, std::string_view name);

    // ---- values of other PDUs (encode_open_types.cpp)

    void _zeq_ex_encode_PDU(ExerValueFrame& frame, int64_t pdunum, uint8_t* value, bool ownLine);
    KeptTag first_tag(const StoredXml& xml) const;
    void check_bare_element(const ExerValueFrame& frame, const StoredXml& xml);
    void check_deferred_element(const ExerValueFrame& frame, const StoredXml& xml);
    bool write_stored_xml(ExerValueFrame& frame, std::span<const uint8_t> stored);
    void encode_contained_value(ExerValueFrame& frame);
    bool has_own_line_in(const ExerValueFrame& frame) const;

    // ---- the namespaces that the outermost element declares (encode_namespaces.cpp)

    bool _zeq_eex_coll_ns_decl(const ValueRef& held, const ExerTypeInfo& info, bool isAttribute = false);
    bool collect_from_components(const ValueRef& value, const ExerTypeInfo& info);
    void collect_from_pdu(int64_t pdunum, uint8_t* value);

    World& world_;
    const uint32_t flags_;
    const bool checking_;
    const Description description_;
    XmlOut out_;
    EncodePlans plans_;
    Prefixes prefixes_;
    AttributeNames attributes_;
    uint32_t plainKinds_ = 0;  // a bit for each kind whose handlers' work copy_plain_text() may do
};

// Whether QNames may stand in the text of such a value; it takes a look at the value to be sure.
inline bool may_hold_qnames(const ExerTypeInfo& info) {
    return has_any(info, ZEQ_EXER_USE_QNAME, ZEQ_EXER_USE_TYPE, ZEQ_EXER_USE_UNION, ZEQ_EXER_USE_NIL,
                   ZEQ_EXER_LIST, ZEQ_EXER_HOLDS_QNAMES, ZEQ_EXER_SIMPLE_CONTENT);
}

// A value that has been followed, as its parent would hold it: the pointer is then that of `value` itself.
inline ValueRef as_held(const ValueRef& value) {
    if (!behind_pointer(value.type.record())) return value;
    return {value.type, reinterpret_cast<uint8_t*>(const_cast<uint8_t**>(&value.place))};
}

// The name of a PDU's element, as a Standing wants it.
inline std::string_view pdu_name(const ExerTypeInfo& info) {
    return info.name ? info.name : "";
}

}  // namespace qorvun::exer

inline ExerValueFrame::ExerValueFrame(qorvun::exer::Encoder& encoder, const qorvun::ValueRef& held,
                                      const ExerTypeInfo& info)
    : Frame(encoder.world(), &held.type.record()),
      encoder(encoder),
      info(info),
      value(encoder.followed(held)),
      namespaceRow(info.namespaceIndex) {}

inline ExerValueFrame::ExerValueFrame(ExerValueFrame& outer, const qorvun::ValueRef& held,
                                      const ExerTypeInfo& info)
    : Frame(outer.encoder.world(), &held.type.record()),
      encoder(outer.encoder),
      outer(&outer),
      info(info),
      value(encoder.followed(held)),
      namespaceRow(info.namespaceIndex),
      level(outer.level),
      modes(outer.modes & qorvun::exer::kInheritedModes),
      embedded(outer.embedded) {}
