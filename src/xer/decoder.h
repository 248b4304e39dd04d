// The decoder for XER and CXER (X.693 8 and 9).
//
// A parent reads the tag that begins a value, since that tells it which value comes. One function then lets
// the handler of the value's kind read the content and closes the element. So a handler begins behind a start
// tag and stops in front of whatever is no longer its own; a list item without an element of its own is
// nothing but such content.
#pragma once

#include "codec/components.h"
#include "codec/decode_call.h"
#include "codec/handlers.h"
#include "codec/value_slot.h"
#include "qorvun/xer.h"
#include "xer/lexer.h"

namespace qorvun::xer {
class Decoder;
}  // namespace qorvun::xer

// A value that is being read.
struct XerDecodeFrame : qorvun::Frame {
    qorvun::xer::Decoder& decoder;
    const qorvun::xer::Plan& plan;
    qorvun::ValueSlot slot;
    qorvun::xer::XerTag::Kind tag;  // none: it has no element of its own

    // For the trace, where it doesn't show the length of the content and the stored value.
    uint64_t length = qorvun::kNone;
    const char* text = nullptr;

    bool is_empty() const { return tag == qorvun::xer::XerTag::Empty; }
};

namespace qorvun::xer {

class Decoder : public XerLexer {
public:
    Decoder(World& world, DecodeCall& call);
    ~Decoder() { call_.consumed = static_cast<uint64_t>(at_ - begin_); }
    Decoder(const Decoder&) = delete;
    Decoder& operator=(const Decoder&) = delete;

    void decode_document();

    // ---- the handlers' work
    void decode_components(XerDecodeFrame& frame);
    void decode_choice(XerDecodeFrame& frame);
    void decode_elements(XerDecodeFrame& frame);

    void decode_integer(XerDecodeFrame& frame);
    void decode_huge_integer(XerDecodeFrame& frame);
    void decode_enumerated(XerDecodeFrame& frame);
    void decode_boolean(XerDecodeFrame& frame);
    void decode_null(XerDecodeFrame& frame);
    void decode_real(XerDecodeFrame& frame);
    void decode_arcs(XerDecodeFrame& frame);
    void decode_time(XerDecodeFrame& frame);

    void decode_characters(XerDecodeFrame& frame);
    void decode_digits(XerDecodeFrame& frame);

    void decode_open_type(XerDecodeFrame& frame);
    void decode_contained(XerDecodeFrame& frame);

    World& world() const { return world_; }

private:
    // ---- elements
    void _zeq_dx_Type(const Plan& plan, uint8_t* place, bool ownMemory, XerTag tag);
    void decode_in_parent(const Plan& plan, uint8_t* place, XerTag tag) {
        _zeq_dx_Type(plan, place, behind_pointer(plan.type.record()), tag);
    }
    void decode_outermost(const Plan& plan, void** value, XerTag tag);
    void _zeq_dx_decode_PDU(const TypeRef& type, void** value, XerTag tag);
    int find_pdu_by_name(std::string_view name) const;
    void pass_end_of_document();

    // Whether there is nothing between the value's tags, or no tags for it to be between.
    bool has_no_content(const XerDecodeFrame& frame);
    // Of a value that can't be empty; the cursor is at the beginning of its text then.
    void begin_content(const XerDecodeFrame& frame);
    // What stands at the cursor is no value of the type.
    [[noreturn]] void refuse_value(const XerDecodeFrame& frame);

    // ---- components
    void decode_component(XerDecodeFrame& frame, uint8_t* place, unsigned index, XerTag tag);
    void decode_rest_in_order(XerDecodeFrame& frame, const ValueRef& value, unsigned next);
    void decode_rest_in_any_order(XerDecodeFrame& frame, const ValueRef& value, unsigned next);
    std::optional<unsigned> pass_over(XerDecodeFrame& frame, unsigned from, unsigned to);
    void admit_unknown(XerDecodeFrame& frame, unsigned next, std::string_view name);
    const char* pass_end_tag(const XerDecodeFrame& frame);
    void pass_unknown(const Plan& plan, RelayedExtensions& relayed, const XerTag& tag);
    [[noreturn]] void refuse_component(XerDecodeFrame& frame, unsigned index, Row row);
    [[noreturn]] void refuse_name(XerDecodeFrame& frame, std::string_view name);
    XerTag read_item_tag(const Plan& list);

    // ---- texts
    std::string_view read_identifier(XerDecodeFrame& frame);
    std::string_view read_real_text(const XerDecodeFrame& frame);
    std::string_view read_digits(const XerDecodeFrame& frame, const TypeRef& type);
    void store_digits(const ValueSlot& slot, std::string_view digits);
    StringView gather_characters(const TypeRef& type, std::string_view plain);
    uint32_t read_utf8_sequence(const TypeRef& type, bool isStored);

    // ---- values that hold another one
    bool decode_selected(XerDecodeFrame& frame, const ValueRef& value);
    void decode_deferred(XerDecodeFrame& frame);
    std::string_view read_hexadecimal_encoding();
    std::string_view wrapped_content(const XerDecodeFrame& frame, const Plan& contents);
    void store_any(const ValueSlot& slot, std::string_view encoding);
    void store_encoding(const ValueRef& openType, std::string_view encoding);
    void decode_contained_element(XerDecodeFrame& frame, const ValueRef& value);
    void decode_contained_digits(XerDecodeFrame& frame, const ValueRef& value);
    void append(std::string_view text) { scratch_.append(text.data(), text.size()); }
    std::string_view gathered() const { return {scratch_.data(), scratch_.size()}; }

    DecodeCall& call_;
    const uint32_t flags_;
    const bool checking_;
    Plans plans_;
    WorkString scratch_;  // of the text that is being read
    WorkVec<uint64_t> arcs_;
    const TypeRecord* pdu_ = nullptr;  // the innermost one
};

inline bool Decoder::has_no_content(const XerDecodeFrame& frame) {
    if (frame.is_empty()) return true;
    if (!at_end_tag()) return false;
    if (!canonical_) return true;
    zeqXGetLex();
    fail(world_, Uncanonical::EmptyContent);
}

inline void Decoder::begin_content(const XerDecodeFrame& frame) {
    if (frame.is_empty()) fail(world_, Row::XmlStartTagExpected);
    skip_filler();
}

}  // namespace qorvun::xer
