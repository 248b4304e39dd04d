// The entry of the decoder, the root element, and the element around each value.
#include "core/call.h"
#include "exer/decode_lists.h"
#include "exer/decoder.h"
#include "model/utf8.h"
#include "values/copy.h"
#include "xml/empty_values.h"
#include "xml/store_text.h"
#include "xml/type_names.h"
#include "xml/white_space.h"

namespace qorvun::exer {

namespace {

// The reader takes a plain function and an untyped pointer for this lookup. The cast holds because
// the Decoder's constructor pairs it with the address of its plans' Description; a pointer to
// another type there would compile just as well.
const char* find_known_uri(const void* description, std::string_view uri) {
    return static_cast<const Description*>(description)->known_uri(uri);
}

TextPosition first_position(const World& world) {
    const XmlReader* const outer = world.mode.nestedCall ? world.call.exerReader : nullptr;
    return outer ? outer->innerFirst : TextPosition{1, 1};
}

// The value is the text of a whole element.
bool keeps_element(const ExdFrame& frame) {
    const TypeRef& type = frame.slot.type;
    return (has(*frame.info, ZEQ_EXER_ANY_ELEMENT) && type.family() == Family::CharString) ||
           is_fixed_open_type(type.kind());
}

// These have more to do than to copy the value, or no value of their own type.
bool sees_to_empty_value(const TypeRef& type) {
    // For these families _zeq_dex_Type calls the handler even when the content is empty, and the
    // handler deals with that itself, as AlternativeReader::begin_value() does for a CHOICE.
    return type.family() == Family::Components || type.family() == Family::Choice ||
           type.family() == Family::Contained;
}

}  // namespace

// Tells whether a value just decoded may still be missing its content. Families outside the cases,
// such as numbers, count as holding something, and a CHOICE holds nothing while its selector is 0.
bool holds_nothing(const ValueRef& value) {
    switch (value.type.family()) {
        case Family::CharString:
        case Family::OctetString:
        case Family::BitString:
            return !value.place || string_of(value).count == 0;
        case Family::SetOf:
        case Family::SequenceOf:
            return are_none(Elements(value));
        case Family::Choice:
            return selected(value).number == 0;
        default:
            return false;
    }
}

// ---- the document

Decoder::Decoder(World& itsWorld, DecodeCall& call)
    : world(itsWorld),
      plans(world),
      xsiNamespace(plans.description().schema_instance_uri()),
      reader(world, as_text(call.input),
             {.knownUris = {find_known_uri, &plans.description()},
              .xsiNamespace = xsiNamespace,
              .first = first_position(world)}),
      scratch(world),
      converted(world),
      call_(call) {}

void Decoder::decode_document() {
    reader.zeqEXDReadProlog();
    if (!world.schema.has_names()) fail(world, Row::XmlTableNotUsable);
    // A number of 0 leaves the choice to the root element's name. This must come after the prolog,
    // which brings the reader to that element, and before the steps below, which need the number.
    if (!call_.pdunum) call_.note_pdu(world, find_pdu_by_name());
    if (world.mode.nestedCall) skip_to_pdu(call_.pdunum, {});
    _zeq_ex_decode_PDU(call_.pdunum, call_.value);
    call_.checked = has(plans.description().pdu_info(call_.pdunum, find_pdu(world, call_.pdunum, true)),
                        ZEQ_EXER_CHECKED);
    if (world.mode.nestedCall && world.mode.callFlags & OLD_STRICT_ENCODING_DECODING_RULES)
        pass_end_of_document();
}

int Decoder::find_pdu_by_name() {
    const ExdQName& root = reader.tag().qname;
    const int pdunum = plans.description().find_PDU_by_exer_tag_name({root.namespaceUri}, root.local);
    if (pdunum < 1) reader.zeqEXDenError(Row::XmlUnknownPduName, root.name);
    return pdunum;
}

// A contained document fills its string, though it may end with white space.
void Decoder::pass_end_of_document() {
    if (!without_leading_space(reader.rest()).empty()) fail(world, Row::ContainedLengthMismatch);
    // The rest is known to be white space by now, and its full length is noted, not the length
    // after trimming, which is 0.
    trailing_ = reader.rest().size();
}

bool Decoder::at_element_of(const TypeRef& pdu, const ExerTypeInfo& info) {
    const ExdQName& name = reader.tag().qname;
    // A PDU that stands for any element has no name to compare, so the namespace alone decides.
    return has(info, ZEQ_EXER_ANY_ELEMENT) ? zeqEXDecCheckAnyUri(info, name.namespaceUri)
                                           : CMPTagName(name, plans.root_name(pdu, info));
}

bool Decoder::at_pdu(int pdunum) {
    const TypeRef type = require_pdu(world, pdunum, Row::PduNumberOutOfRange, true);
    return at_element_of(type, plans.description().pdu_info(pdunum, type));
}

// Stopping at an element that belongs to something around is no error here; _zeq_ex_decode_PDU
// then reports the mismatch. Running out of elements is one.
void Decoder::skip_to_pdu(int pdunum, const ExdStand& stand) {
    skip_unwanted_elements([&] { return at_pdu(pdunum) || is_taken_around(stand); });
    if (!reader.at_element()) fail(world, Row::XmlStartTagExpected);
}

void Decoder::_zeq_ex_decode_PDU(int pdunum, void** value) {
    const TypeRef type = require_pdu(world, pdunum, Row::PduNumberOutOfRange, true);
    const ExerTypeInfo& info = plans.description().pdu_info(pdunum, type);
    ExdFrame frame(*this);
    frame.type = &type.record();
    if (!at_element_of(type, info)) reader.zeqEXDenError(Row::XmlPduTagMismatch, reader.tag().qname.name);
    frame.aim(info, ValueSlot::outermost(world, type, value));
    decode_element(frame);
}

// ---- values

inline void Decoder::_zeq_dex_Type(ExdFrame& frame) {
    const Handler<ExdFrame> handler =
        handler_in<ExdFrame>(world.handlers.exerDecodeHandlers, frame.type->kind);
    if (!handler) fail(world, Row::NotImplemented);
    // The handler is looked up first, so a kind without one fails as not implemented even when its
    // content is empty and no handler would run.
    if (stands_for_empty_value(*frame.info) && !sees_to_empty_value(frame.slot.type)) [[unlikely]]
        take_empty_value(*frame.info, frame.slot);
    else
        handler(&frame);
}

// Expects the reader at the start tag. The reference to the tag is taken before the handler runs,
// because the handler may read inner elements and close_element() later recognises the end tag by
// this tag's address.
void Decoder::decode_element(ExdFrame& frame) {
    ExdTag& tag = reader.tag();
    ExdStand& stand = frame.stand = {};
    stand.element = &tag;
    stand.ownsElement = stand.seesTypeAttribute = true;
    // An alternative that nobody knows may be relayed with its tags.
    stand.atTag = keeps_element(frame) ||
                  (has(*frame.info, ZEQ_EXER_USE_TYPE) && frame.slot.type.kind() == Kind::Choice);
    if (!stand.atTag) reader.enter_content();
    _zeq_dex_Type(frame);
    close_element(tag, &frame);
}

// No text is skipped with them, since it may be the rest of a string. And where a text could be, but isn't,
// an element may have taken its place.
void Decoder::skip_elements_behind(const ExdFrame& frame) {
    // For a string in <a><b/></a> nothing has been read, so b stays and check_end_tag() fails. In
    // <a>x<b/></a> the string holds x, and b is passed over.
    if (holds_nothing(frame.slot.value())) return;
    for (reader.skip_white_space(); reader.at_element(); reader.zeqEXDGetLexCollapse()) pass_element();
}

void Decoder::decode_content(ExdFrame& frame, const ExdStand& stand) {
    // Where no element can stand, an encoding is written in digits.
    if (!keeps_element(frame) || (reader.skip_white_space() == XmlItem::Text &&
                                  is_fixed_open_type(frame.slot.type.kind()))) [[likely]] {
        frame.stand = stand;
        return _zeq_dex_Type(frame);
    }
    // What remains are types that take a whole element, so one has to begin here. The handler gets
    // the stand of that element, and the caller's stand serves to read on behind it.
    if (!reader.at_element()) fail(world, Row::XmlStartTagExpected);
    decode_element(frame);
    read_on(stand);
}

void Decoder::zeqDecode_Empty(ExdFrame& frame, const ExdStand& stand) {
    const ExdLexeme item = reader.zeqEXDStoreCurLex();
    decode_content(frame, stand);
    reader.zeqEXDRestoreCurLex(item);
}

// A slot counts as missing when it is null and also when it holds the stub _zeq_dex_not_supported.
// Callers ask before they take any text, so that the failure comes before the work.
void Decoder::need_variant(Variant variant) {
    const auto handler =
        handler_in<ExdFrame>(world.handlers.exerDecodeVariants, static_cast<unsigned>(variant));
    if (!handler || handler == _zeq_dex_not_supported) fail(world, Row::NotImplemented);
}

void Decoder::take_empty_value(const ExerTypeInfo& info, const ValueSlot& slot) {
    const ValueRef source = empty_value(info, slot.type);
    // With memory of its own and no pointer in between, the value is copied as an outermost one
    // and its address is stored in the slot. Otherwise the copy is written into the place that the
    // slot already has.
    if (slot.ownMemory && !behind_pointer(slot.type.record()))
        store(slot.place, exer_copy_outermost(world, slot.type, source.place));
    else
        exer_copy_it(world, source, slot.place);
}

// Where a frame may decline, as a member of a union may, the refusal is no error and the caller
// can try the next alternative.
void refuse_value(ExdFrame& frame) {
    if (!frame.declines()) fail_value_expected(frame.decoder.world, *frame.type);
}

void refuse_rest(World& world, std::string_view rest) {
    if (!rest.empty()) fail(world, Row::XmlBadEncodingCharacter, getUTF8CharAsUINT32(as_octets(rest)).code);
}

// ---- elements

inline void Decoder::check_end_tag(const ExdTag& tag, const ExdFrame* value) {
    // An empty-element tag has no end tag to look for, and an end tag that the reader has already
    // matched to this tag needs no comparison of names.
    if (tag.isEmpty || (reader.item() == XmlItem::EndTag && reader.end_tag().closes == &tag)) return;
    // Without a value, as for a skipped element or an identifier, nothing is passed over here, and
    // a leftover element or text fails below.
    if (value && skips_unknown()) skip_elements_behind(*value);
    if (reader.skip_white_space() != XmlItem::EndTag) fail(world, Row::XmlEndTagExpected);
    if (reader.end_tag().name != tag.qname.name)
        reader.zeqEXDenError(Row::XmlEndTagMismatch, reader.end_tag().name);
}

// The tag must not be used once zeqEXDDeleteTag() has run, hence the check comes first. The count
// lets a CHOICE tell whether a trial has read or skipped elements.
void Decoder::close_element(const ExdTag& tag, const ExdFrame* value) {
    check_end_tag(tag, value);
    reader.zeqEXDDeleteTag();
    ++elementsRead;
}

void Decoder::read_embedded_text(GatheredList& texts) {
    texts.add(*this, [&](ExdFrame& item) {
        item.stand.isEmbeddedText = item.stand.refusesControls = true;
        _zeq_dex_Type(item);
    });
}

void Decoder::read_embedded_text_behind(GatheredList& texts) {
    reader.zeqEXDGetLex();
    read_embedded_text(texts);
}

// The element's name is the value, so it must have no content but white space: <red/> and <red>
// </red> give red, while <red>x</red> fails for want of an end tag. The name is copied out before
// the tag goes.
std::string_view Decoder::take_identifier(const ExdStand& stand) {
    const ExdTag& tag = reader.tag();
    const std::string_view name = tag.qname.name;
    reader.enter_content();
    close_element(tag);
    read_on(stand);
    return name;
}

void Decoder::pass_element() {
    const ExdTag& tag = reader.tag();
    pass_unknown_in(tag.parent);
    if (!tag.isEmpty) reader.zeqEXDSkipType();
    check_end_tag(tag);
    reader.zeqEXDCloseNamespaces();
    ++elementsRead;
}

// Unlike pass_element(), this also drops the text behind the element: in <b/>xyz<c/> it leaves the
// reader at c.
void Decoder::skip_element() {
    pass_element();
    while (reader.zeqEXDGetLex() == XmlItem::Text) continue;
}

// Both branches move the reader forward, so the loop ends at the first item that is neither text
// nor an element, which is left for the caller to check.
void Decoder::zeqEDXSkipContent() {
    while (reader.skip_white_space() == XmlItem::Text || reader.at_element()) {
        if (reader.at_element()) {
            skip_element();
        } else {
            pass_unknown_in(&reader.tag());
            reader.zeqEXDGetLex();
        }
    }
}

// It is also called where an element is missing, as for a CHOICE without content; the message then
// names the end tag found instead.
void Decoder::refuse_element() {
    reader.zeqEXDenError(Row::XmlUnknownComponent,
                         reader.at_element() ? reader.tag().qname.name : reader.end_tag().name);
}

}  // namespace qorvun::exer

using namespace qorvun;
using namespace qorvun::exer;

int zeqEXERDecode(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value, uint32_t flags) {
    constexpr auto walk = [](World& world, DecodeCall& call) {
        // The number is checked before it is noted, and 0 passes, since decode_document() then
        // finds the PDU by name.
        if (call.pdunum && !find_pdu(world, call.pdunum, true))
            fail(world, Row::PduNumberOutOfRange, call.pdunum);
        if (!world.exerRootInfo) fail(world, Row::XmlTableNotUsable);
        call.note_pdu(world, call.pdunum);
        Decoder(world, call).decode_document();
    };
    static constexpr DecodeRule kRule{.walk = walk, .typeName = name_in_message};
    return run_decoder(record, pdunum, input, value, flags, kRule);
}

void _zeq_dex_not_supported(ExdFrame* frame) {
    fail(frame->decoder.world, Row::NotImplemented);
}
