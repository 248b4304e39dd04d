// Values that hold another one: as XML text, which goes through the gate, or decoded, and then it is written
// in place.
#include "codec/contained.h"
#include "codec/xml_conversion.h"
#include "core/call.h"
#include "qorvun/xml.h"
#include "xer/encoder.h"
#include "xer/trace.h"
#include "xml/stored_xml.h"

namespace qorvun::xer {

// ---- ANY and open types

void Encoder::write_stored(XerValueFrame& frame, std::span<const uint8_t> stored) {
    if (stores_binary(world_)) {
        if (canonical_) fail(world_, Row::ValueMisencoded);  // which has no digits for them
        return write_hexadecimal(out_, stored, frame.surroundings());
    }
    const bool isTested =
        !canonical_ && flags_ & ZEQ_CHECK_STORED_XML && !refers_to_input(frame.plan.type.record());
    const StoredXml xml(world_, stored);
    if (isTested && !(xml.has_element() && zeqIsWellFormedXml(as_text(stored).data(), stored.size(), 0)))
        write_hexadecimal(out_, stored, frame.surroundings());
    else
        xml.write_unqualified(out_);
}

void Encoder::encode_any(XerValueFrame& frame) {
    const StringView stored = checked_string(frame.value);
    write_stored(frame, {stored.octets(), stored.count});
}

void Encoder::encode_open_type(XerValueFrame& frame) {
    const OpenTypeRef open(frame.value);
    if (open.encoding() && open.length()) return write_stored(frame, {open.encoding(), open.length()});
    const TypeRef type = decoded_type(world_, open);
    frame.enter_pdu(open.pdu_number());
    const Plan& plan = plans_.of(type);
    encode_on_own_line(plan, {open.decoded()}, &plan.name, frame.level);
    out_.new_line(frame.level);
}

// ---- open types with fixed contents

// The contents bring no element of their own: their content stands in that of the open type. Under E-XER a
// SEQUENCE may have had attributes, which have no place here.
void Encoder::write_deferred_text(XerValueFrame& frame, std::span<const uint8_t> stored) {
    const StoredXml document(world_, stored);
    const bool isItem = frame.parent->kind == FrameKind::Elements;
    const TypeRef type = find_pdu(world_, frame.plan.type->first, true);
    const bool mayHaveAttributes =
        type && (type.family() == Family::Components || type.family() == Family::Choice);
    if (mayHaveAttributes && document.needs_root_tag()) fail(world_, Row::ValueMisencoded);
    // The item of a list may have no element of its own, but it is one.
    const StoredXml::Element& root = document.root();
    if (isItem && !frame.name && !StoredXml(world_, as_octets(root.content)).may_stand_bare())
        fail(world_, Row::ValueMisencoded);
    if (root.isEmptyTag || (isItem && type && type.kind() == Kind::Null)) return empty_tag(frame.name);
    start_tag(frame.name);
    document.write_root_content(out_);
    end_tag(frame.name);
}

void Encoder::encode_deferred(XerValueFrame& frame) {
    const OpenTypeRef open(frame.value);
    if (open.encoding() && open.length()) return write_deferred_text(frame, {open.encoding(), open.length()});

    const TypeRef type = find_pdu(world_, frame.plan.type->first, true);
    if (!(flags_ & IGNORE_DEFER_DECODING)) fail(world_, Row::DeferredWithoutLength);
    if (!open.decoded()) fail(world_, Row::NullPointerInValue);
    if (!type) fail(world_, Row::OpenTypePduOutOfRange, frame.plan.type->first);
    frame.enter_pdu(frame.plan.type->first);
    start_tag(frame.name);
    _zeq_ex_Type(plans_.of(type), {open.decoded()}, nullptr, frame.level);
    end_tag(frame.name);
}

// ---- strings with a contents constraint

void Encoder::encode_contained(XerValueFrame& frame) {
    const ContainedRef contained(frame.value);
    const bool isXml = contained.rules() == kNone;
    if (isXml && encodes_contained(contained)) return encode_contained_value(frame);
    if (!isXml || !canonical_ || !contained.has_decoded()) return encode_contained_string(frame);

    // CXER wants the contained value as XML, which is what the string holds.
    if (stores_binary(world_)) fail(world_, Row::ValueMisencoded);
    const StringView stored = checked_string(contained.string());
    start_tag(frame.name);
    StoredXml(world_, {stored.octets(), stored.octet_count()}).write_unqualified(out_);
    end_tag(frame.name);
}

void Encoder::encode_contained_value(XerValueFrame& frame) {
    const ContainedRef contained(frame.value);
    const Plan& plan = plans_.of(contained.decoded_type());
    frame.enter_pdu(contained.pdu_number());
    start_tag(frame.name);
    const unsigned level = begin_line(plan, frame.level);
    const uint64_t start = out_.written();
    _zeq_ex_Type(plan, {*contained.decoded_slot()}, &plan.listedName, level);
    const uint64_t octets = out_.written() - start;
    const ValueRef string = contained.string();
    check_size(string, string.type.family() == Family::BitString ? 8 * octets : octets);
    out_.new_line(frame.level);
    end_tag(frame.name);
}

// As bits or hexadecimal digits.
void Encoder::encode_contained_string(XerValueFrame& frame) {
    const ContainedRef contained(frame.value);
    const ValueRef string = contained.string();
    StringView contents = string_of(string);
    const bool isBits = contents.unit == 0;
    if (encodes_contained(contained)) {
        contents = zeqEncodeContainedType(world_, frame.value, trace_level_of_parts(world_));
        if (contents.count == 0) return empty_tag(frame.name);
    }
    check_size(string, contents.count);
    start_tag(frame.name);
    // The end tag is not the string's own, and doesn't count for the length of its line.
    if (isBits)
        write_bits(out_, contents.octets(), contents.count, {frame.level});
    else
        write_hexadecimal(out_, {contents.octets(), contents.count}, {frame.level});
    end_tag(frame.name);
    if (world_.mode.tracing) trace_contents(world_, string.type, contents);
}

}  // namespace qorvun::xer

void _zeq_ex_unbnd_any(XerValueFrame* frame) {
    frame->encoder.encode_any(*frame);
}

void _zeq_ex_opentype(XerValueFrame* frame) {
    frame->encoder.encode_open_type(*frame);
}

void _zeq_ex_defer(XerValueFrame* frame) {
    frame->encoder.encode_deferred(*frame);
}

void _zeq_ex_containing(XerValueFrame* frame) {
    frame->encoder.encode_contained(*frame);
}
