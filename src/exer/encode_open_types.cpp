// Values that hold another PDU or its encoding: open types, ANY, and strings with a contents constraint. A
// value is written in place, under the prefixes that are in scope; an encoding is taken for XML unless it
// can't be.
#include "codec/contained.h"
#include "codec/xml_conversion.h"
#include "exer/rivals.h"
#include "qorvun/xml.h"
#include "xml/stored_xml.h"

namespace qorvun::exer {

// The value inside an open type with fixed contents stands for that type, and takes its name.
void Encoder::_zeq_ex_encode_PDU(ExerValueFrame& frame, int64_t pdunum, uint8_t* value, bool ownLine) {
    const TypeRef type = require_pdu(world_, pdunum, Row::PduNumberOutOfRange, true);
    ExerValueFrame inner(frame, {type, value}, description_.pdu_info(pdunum, type));
    inner.kind = FrameKind::Pdu;
    frame.number = has(frame.info, ZEQ_EXER_UNTAGGED);
    const bool isFixed = is_fixed_open_type(frame.value.type.kind());
    Standing standing{pdu_name(inner.info), ownLine, !isFixed || frame.name};
    if (isFixed && frame.name) {
        standing.name = frame.name.local;
        inner.namespaceRow = frame.namespaceRow;
    }
    _zeq_eex_Type(inner, standing);
}

// ---- open types and ANY

static bool stands_among_elements(const ExerValueFrame& frame) {
    return !frame.name && has(frame.info, ZEQ_EXER_UNTAGGED) &&
           !(frame.modes & (kInAttribute | kInList | kOnlyText));
}

KeptTag Encoder::first_tag(const StoredXml& xml) const {
    return {world_, description_, prefixes_, xml.from_first_tag()};
}

// Where no tags are written around the text, a second element would be the value's sibling, and so may one
// with a sibling's name. An UNTAGGED open type takes any other.
void Encoder::check_bare_element(const ExerValueFrame& frame, const StoredXml& xml) {
    // Text may be all that the element around it has.
    if (xml.element_names().empty() && !stands_among_elements(frame)) return;
    if (!xml.may_stand_bare()) fail(world_, Row::ValueMisencoded);
    const WorkMark mark = world_.work.mark;
    if (Rivals(frame, Rivals::Wildcard).take(first_tag(xml).name())) fail(world_, Row::ValueMisencoded);
    release_work(world_, mark);
}

// An open type with fixed contents shares its element with them, and what it keeps is that element. What has
// come under XER is called like their type, and may look otherwise under the encoding instructions.
void Encoder::check_deferred_element(const ExerValueFrame& frame, const StoredXml& xml) {
    if (!xml.may_stand_bare()) fail(world_, Row::ValueMisencoded);
    const WorkMark mark = world_.work.mark;
    const ExdName own{frame.name.local, description_.uri(frame.namespaceRow)};
    if (!CMPTagName(first_tag(xml).name(), own)) fail(world_, Row::ValueMisencoded);
    release_work(world_, mark);
}

// False when the octets are to be written as digits.
bool Encoder::write_stored_xml(ExerValueFrame& frame, std::span<const uint8_t> stored) {
    if (stores_binary(world_)) return false;
    const StoredXml xml(world_, stored);
    if (flags_ & ZEQ_CHECK_STORED_XML &&
        !(xml.has_element() && zeqIsWellFormedXml(xml.text().data(), xml.text().size(), ZEQ_XML_MARKUP)))
        return false;
    const bool isDeferred = is_fixed_open_type(frame.value.type.kind());
    // In the element around it, a decoder takes such a text for digits.
    if (isDeferred && !frame.name && xml.element_names().empty()) return false;
    if (!frame.name)
        check_bare_element(frame, xml);
    else if (isDeferred)
        check_deferred_element(frame, xml);
    xml.write(out_);
    write_text_behind(frame);
    return true;
}

void Encoder::encode_stored(ExerValueFrame& frame, std::span<const uint8_t> stored) {
    const bool isBase64 = has(frame.info, ZEQ_EXER_BASE64);
    const bool mayBeXml = !(isBase64 && frame.value.type.family() == Family::OpenType) &&
                          !(frame.modes & (kInAttribute | kInList));
    if (mayBeXml && write_stored_xml(frame, stored)) return;

    // Octets bring no tags, as the XML in an open type with fixed contents does.
    const bool lacksTags = frame.name && is_fixed_open_type(frame.value.type.kind());
    // No decoder looks for them between the elements of other values, and in such a type only with BASE64:
    // digits would pass for the contents.
    if (stands_among_elements(frame) || (lacksTags && !isBase64)) fail(world_, Row::ValueMisencoded);
    const size_t scope = prefixes_.height();
    if (lacksTags) {
        open_start_tag(frame, frame.name.local);
        out_.close_tag();
    }
    frame.contents = stored;
    call(isBase64 ? Variant::Base64OpenType : Variant::HexadecimalOpenType, frame);
    if (lacksTags) out_.end_tag(frame.name);
    prefixes_.leave(scope);
}

void Encoder::encode_open_type(ExerValueFrame& frame) {
    const OpenTypeRef open(frame.value);
    if (open.encoding() && open.length()) return encode_stored(frame, {open.encoding(), open.length()});

    const bool isFixed = is_fixed_open_type(frame.value.type.kind()), isAutomatic = flags_ & AUTOMATIC_ENCDEC;
    const int64_t pdunum = isFixed && !open.pdu_number() ? frame.type->first : open.pdu_number();
    if (!open.decoded() || (!pdunum && !isAutomatic)) fail(world_, Row::OpenTypeEmpty);
    if (!isAutomatic) fail(world_, Row::DecodedWithoutFlag);
    if (!pdunum) fail(world_, Row::DecodedWithoutPduNumber);

    const bool ownLine = !isFixed && has_own_line_in(frame);
    _zeq_ex_encode_PDU(frame, pdunum, open.decoded(), ownLine);
    if (ownLine && !has(frame.info, ZEQ_EXER_UNTAGGED)) out_.new_line(frame.level);
}

// ---- contents constraints

// The size of the string is that of the value's element, without the line breaks around it.
void Encoder::encode_contained_value(ExerValueFrame& frame) {
    const ContainedRef contained(frame.value);
    const bool ownLine = frame.breaks_lines();
    const unsigned level = frame.level;
    if (ownLine) out_.new_line(frame.level += kXmlStep);

    const uint64_t start = out_.written();
    _zeq_ex_encode_PDU(frame, contained.pdu_number(), *contained.decoded_slot(), false);
    const ValueRef string = contained.string();
    check_size(string, (out_.written() - start) * (string.type.family() == Family::BitString ? 8 : 1));

    frame.level = level;
    if (ownLine && !has(frame.info, ZEQ_EXER_UNTAGGED)) out_.new_line(level);
}

void Encoder::encode_contained(ExerValueFrame& frame) {
    const ContainedRef contained(frame.value);
    const ExerTypeInfo& ofString = info(frame.value.type.fields().front());
    if (!encodes_contained(contained)) {
        ExerValueFrame string(frame, contained.string(), ofString);
        return _zeq_eex_Type(string, {});
    }
    if (contained.rules() == kNone && !(frame.modes & (kInAttribute | kInList)))
        return encode_contained_value(frame);

    // The string that the value lacks is made here, with room for any count.
    const StringView contents = zeqEncodeContainedType(world_, frame.value);
    TypeRecord type = contained.string().type.record();
    DataBuffer made{contents.count, const_cast<uint8_t*>(contents.octets())};
    type.fieldWidth = sizeof made.length;
    type.dataOffset = offsetof(DataBuffer, value);

    if (has_empty_value(frame.info)) {
        const ContainedRef empty(followed(empty_value(frame.info, frame.value.type)));
        const StringView encoding = string_of(empty.string());
        if (!*empty.decoded_slot() && encoding.count == made.length &&
            std::ranges::equal(std::span(encoding.octets(), encoding.octet_count()),
                               std::span(contents.octets(), contents.octet_count())))
            return;
    }
    ExerValueFrame string(frame, {{world_.schema, &type}, reinterpret_cast<uint8_t*>(&made), true}, ofString);
    _zeq_eex_Type(string, {});
}

}  // namespace qorvun::exer

using namespace qorvun;
using namespace qorvun::exer;

void _zeq_eex_opentype(ExerValueFrame* frame) {
    frame->encoder.encode_open_type(*frame);
}

void _zeq_eex_unbnd_any(ExerValueFrame* frame) {
    const StringView stored = string_of(frame->value);
    frame->encoder.encode_stored(*frame, {stored.octets(), stored.count});
}

void _zeq_eex_containing(ExerValueFrame* frame) {
    frame->encoder.encode_contained(*frame);
}
