// The encoder for XER and CXER (X.693 8 and 9).
//
// Three things are decided for each value before anything of it is written. Its parent says what its element
// is called, or that it has none, and whether it begins a line; the value itself says whether it is empty.
// What is left for the handler of its kind is the content between two tags. CXER is the compact layout with a
// few more rules about that content.
#pragma once

#include <optional>

#include "codec/encode_call.h"
#include "codec/handlers.h"
#include "codec/user_encoding.h"
#include "core/frame.h"
#include "qorvun/xer.h"
#include "xer/plan.h"
#include "xml/plain_text.h"
#include "xml/write_scalars.h"

namespace qorvun::xer {
class Encoder;
}

// A value that is being written.
struct XerValueFrame : qorvun::Frame {
    qorvun::xer::Encoder& encoder;
    const qorvun::xer::Plan& plan;
    qorvun::ValueRef value;                // followed
    const qorvun::xer::ElementName* name;  // none: it has no element of its own
    unsigned level;                        // of its tags

    qorvun::Surroundings surroundings() const { return {level, name ? name->end_tag().size() : 0}; }
};

namespace qorvun::xer {

class Encoder {
public:
    Encoder(World& world, Output& output, uint32_t flags);

    uint8_t* encode_document(const ValueRef& value);

    // ---- the handlers' work
    void encode_components(XerValueFrame& frame);
    void encode_choice(XerValueFrame& frame);
    void encode_elements(XerValueFrame& frame);

    void encode_integer(XerValueFrame& frame);
    void encode_enumerated(XerValueFrame& frame);
    void encode_real(XerValueFrame& frame);
    void encode_bits(XerValueFrame& frame);
    void encode_octets(XerValueFrame& frame);
    void encode_characters(XerValueFrame& frame);

    void encode_open_type(XerValueFrame& frame);
    void encode_any(XerValueFrame& frame);
    // These two write their own tags: only they find out whether there is any content.
    void encode_deferred(XerValueFrame& frame);
    void encode_contained(XerValueFrame& frame);

    World& world() const { return world_; }
    XmlOut& out() { return out_; }

private:
    // A value as its parent holds it. Unlike a ValueRef it travels in registers.
    struct Held {
        uint8_t* place;
        bool inParent = false;
    };

    // ---- elements
    void _zeq_ex_Type(const Plan& plan, Held value, const ElementName* name, unsigned level);
    void encode_on_own_line(const Plan& plan, Held value, const ElementName* name, unsigned parentLevel);
    unsigned begin_line(const Plan& plan, unsigned parentLevel);  // returns the value's level
    void encode_any_value(const Plan& plan, Held value, const ElementName* name, unsigned level);
    bool write_plain_text(const Plan& plan, Held value, const ElementName& name);
    void write_element(XerValueFrame& frame);
    void write_unusual_element(XerValueFrame& frame);
    void write_traced_element(XerValueFrame& frame);
    void write_user_text(XerValueFrame& frame);

    bool is_watched(const Plan& plan) const { return world_.mode.tracing || plan.hasUserFlags; }
    XerEncodeHandler* handler_of(const Plan& plan) const {
        return handler_in<XerValueFrame>(world_.handlers.xerEncodeHandlers, plan.type->kind);
    }

    void write_tag(std::string_view tag);
    const ElementName& required(const ElementName& name) const;
    void start_tag(const ElementName* name);
    void end_tag(const ElementName* name);
    void empty_tag(const ElementName* name);

    // ---- empty values; those that may not be empty end the call
    bool _isEmptyVal(Frame& frame, const Plan& plan, const ValueRef& value);
    bool has_no_components(Frame& frame, const Plan& plan, const ValueRef& value);
    bool has_no_characters(const ValueRef& value);
    bool has_no_contents(const ValueRef& value);
    bool has_empty_contents(const ValueRef& value);

    // ---- parts of the handlers
    unsigned end_of_written_defaults(const Plan& plan, const ValueRef& value) const;
    void encode_unusual(XerValueFrame& frame, unsigned index, unsigned defaultsEnd);
    void write_relayed(const Plan& parent, const ValueRef& holder, std::optional<unsigned> level);
    void encode_item(const XerValueFrame& list, const Plan& plan, Held item);
    void check_size(const ValueRef& value, uint64_t count) const;
    StringView checked_string(const ValueRef& value) const;
    std::string_view time_text(const ValueRef& value, std::string_view text);
    void write_stored(XerValueFrame& frame, std::span<const uint8_t> stored);
    void write_deferred_text(XerValueFrame& frame, std::span<const uint8_t> stored);
    void encode_contained_value(XerValueFrame& frame);
    void encode_contained_string(XerValueFrame& frame);

    World& world_;
    const uint32_t flags_;
    const bool canonical_;
    const bool checking_;
    XmlOut out_;
    Plans plans_;
    UserEncoding user_;
    uint32_t plainKinds_ = 0;  // a bit for each kind whose handler's work may be done by write_plain_text()
};

// Most tags fit a block, which is copied whole.
inline void Encoder::write_tag(std::string_view tag) {
    if (tag.size() > ElementName::kBlock) [[unlikely]]
        return out_.write(tag);
    char* const at = out_.room(ElementName::kBlock);
    memcpy(at, tag.data(), ElementName::kBlock);
    out_.wrote(at + tag.size());
}

inline const ElementName& Encoder::required(const ElementName& name) const {
    if (!name) fail(world_, Row::XmlTableNotUsable);
    return name;
}

inline void Encoder::start_tag(const ElementName* name) {
    if (name) write_tag(required(*name).start_tag());
}

inline void Encoder::end_tag(const ElementName* name) {
    if (name) write_tag(name->end_tag());
}

inline void Encoder::empty_tag(const ElementName* name) {
    if (name) out_.empty_tag({required(*name).text()});
}

// False when the text turns out not to be plain, and nothing has been written then.
[[gnu::always_inline]] inline bool Encoder::write_plain_text(const Plan& plan, Held value,
                                                             const ElementName& name) {
    constexpr size_t kBlock = ElementName::kBlock;
    if (!name || name.end_tag().size() > kBlock) return false;
    const size_t most = std::min(plan.plainLimit, kLongestPlainText);
    char* at = out_.room(kBlock + most + kBlock);
    memcpy(at, name.start_tag().data(), kBlock);
    at = copy_plain_text(plan.type.record(), value.place, most, at + name.start_tag().size());
    if (!at) return false;
    memcpy(at, name.end_tag().data(), kBlock);
    out_.wrote(at + name.end_tag().size());
    return true;
}

[[gnu::always_inline]] inline void Encoder::_zeq_ex_Type(const Plan& plan, Held value,
                                                         const ElementName* name, unsigned level) {
    const bool mayBePlain = plan.plainKind & plainKinds_ && name;
    if (!mayBePlain || !write_plain_text(plan, value, *name)) encode_any_value(plan, value, name, level);
}

// What an open type with fixed contents holds comes with its own layout, so its line has no blanks.
inline unsigned Encoder::begin_line(const Plan& plan, unsigned parentLevel) {
    const bool isIndented = !is_fixed_open_type(plan.type.kind());
    out_.new_line(isIndented ? parentLevel + kXmlStep : 0);
    return isIndented ? parentLevel + kXmlStep : parentLevel;
}

[[gnu::always_inline]] inline void Encoder::encode_on_own_line(const Plan& plan, Held value,
                                                               const ElementName* name,
                                                               unsigned parentLevel) {
    _zeq_ex_Type(plan, value, name, begin_line(plan, parentLevel));
}

}  // namespace qorvun::xer
