// The entry of the encoder, and the element around each value.
#include "codec/encode_call.h"
#include "exer/encode_usual.h"
#include "xml/type_names.h"

namespace qorvun::exer {

// Turns one value into an XER document by walking it recursively. encode_document settles the
// namespace prefixes before any output, writes the prolog and starts the walk in _zeq_eex_Type.
// That decides whether a value gets tags, and write_element or write_without_element then passes
// its content to the handler linked for its kind. Handlers of structured kinds come back to
// _zeq_eex_Type for their parts. The frames, linked through outer, carry the level, the modes and
// the note that an element was written, from which the line breaks follow.
Encoder::Encoder(World& world, Output& output)
    : world_(world),
      flags_(world.mode.callFlags),
      checking_(!(flags_ & NOCONSTRAIN)),
      description_(world),
      out_(world, output, flags_ & COMPACT_XER_ENCODING),
      plans_(world),
      prefixes_(world, out_, description_),
      attributes_(world) {
    // The bit of a kind is set only if both its kind handler and its variant handler are the plain
    // ones named here. Another function linked in either place leaves the bit clear.
    const auto allow = [&](unsigned kind, Variant slot) {
        const LinkedHandlers& linked = world.handlers;
        if (handler_in<ExerValueFrame>(linked.exerEncodeHandlers, kind) == _zeq_eex_unbnd_char &&
            handler_in<ExerValueFrame>(linked.exerEncodeVariants, static_cast<unsigned>(slot)) ==
                _zeq_eex_normal_unbnd_char)
            plainKinds_ |= 1u << kind;
    };
    allow(ZEQ_KIND_CHARS_INLINE, Variant::TextInPlace);
    allow(ZEQ_KIND_CHARS_TERMINATED, Variant::TextInPlace);
    allow(ZEQ_KIND_CHARS_POINTER, Variant::CountedText);
}

uint8_t* Encoder::encode_document(int pdunum, const ValueRef& value) {
    const ExerTypeInfo& pdu = description_.pdu_info(pdunum, value.type);
    prefixes_.choose_default(pdu);
    if (flags_ & ZEQ_DECLARE_ALL_NAMESPACES)
        prefixes_.mark_all();
    else
        _zeq_eex_coll_ns_decl(value, pdu);
    prefixes_.settle();

    if (!world_.mode.nestedCall) out_.prolog();
    ExerValueFrame frame(*this, value, pdu);
    // The root has no parent whose tags could hold it, so it gets an element even if its type is
    // UNTAGGED.
    _zeq_eex_Type(frame, {.name = pdu_name(pdu), .despiteUntagged = true});
    return out_.finish();
}

namespace {

// What USE-TYPE keeps of an unknown alternative is the whole element, with its type attribute.
bool is_kept_element(const ValueRef& choice) {
    // Any other kind, or a CHOICE without a holder, gives null, so selected is asked only of a
    // CHOICE that has one.
    const FieldRecord* const holder =
        choice.type.kind() == Kind::Choice ? relay_holder(choice.type) : nullptr;
    return holder && selected(choice).field == holder;
}

}  // namespace

inline void Encoder::write_remark(const ExerValueFrame& frame, const char* ExerTypeExtra::*which) {
    const ExerTypeExtra* const extra = frame.info.extra;
    if (extra && extra->*which && !(frame.modes & kInAttribute)) out_.write(extra->*which);
}

inline void Encoder::write_content(ExerValueFrame& frame, Content content) {
    write_remark(frame, &ExerTypeExtra::afterStartTag);
    if (content == Content::Some)
        call_handler(world_, world_.handlers.exerEncodeHandlers, frame.value.type->kind, &frame);
    else if (content == Content::Blank)
        out_.write(' ');
    write_remark(frame, &ExerTypeExtra::beforeEndTag);
}

void Encoder::_zeq_eex_Type(ExerValueFrame& frame, Standing standing) {
    const ExerTypeInfo& info = frame.info;
    const bool isKept = has(info, ZEQ_EXER_USE_TYPE) && is_kept_element(frame.value);
    const bool bringsTags = isKept || has(info, ZEQ_EXER_ANY_ELEMENT);
    // The test is for a null pointer, not for length: a default string_view, as encode_choice
    // passes under USE-TYPE, means that no element is wanted.
    const bool getsTags =
        standing.name.data() && !bringsTags && (!has(info, ZEQ_EXER_UNTAGGED) || standing.despiteUntagged);

    SpecialList* textBehind = nullptr;
    if (getsTags || bringsTags) {
        // The frame gives up the list so that nothing inside this element takes the text that
        // belongs behind it. An untagged value keeps the list, and the elements within it take the
        // texts.
        textBehind = std::exchange(frame.embedded, nullptr);
        // What an open type with fixed contents holds comes with its own layout, so its line has no blanks.
        if (standing.ownLine)
            out_.new_line(is_fixed_open_type(frame.value.type.kind()) ? 0 : frame.level += kXmlStep);
    }
    write_remark(frame, &ExerTypeExtra::beforeStartTag);
    if (getsTags)
        write_element(frame, standing.name);
    else
        write_without_element(frame);
    if (isKept) check_kept_alternative(frame, standing.name);
    if (textBehind) _zeq_eex_enc_embed_value(*textBehind);
    write_remark(frame, &ExerTypeExtra::afterEndTag);
}

// A usual element that is no plain text; its line has begun.
void Encoder::encode_with_handler(ExerValueFrame& outer, const PartPlan& part, uint8_t* held,
                                  const Prefixes::Qualifier* qualifier) {
    ExerValueFrame frame(outer, {{world_.schema, part.type}, held, true}, *part.info);
    frame.level += kXmlStep;
    // Past this line no content check is made: UsualElement::Attributes gives an empty-element
    // tag, the others both tags with the handler's output between.
    if (!qualifier || part.usual == UsualElement::Text) return write_element(frame, part.name);

    frame.name = {part.name, qualifier->prefix()};
    // The tag goes straight into reserved room, so kLongestUsualTag has to cover "<" or "</",
    // prefix, name and ">" together.
    out_.wrote(put_usual_tag(out_.room(kLongestUsualTag), "<", *qualifier, part.name, ""));
    const size_t scope = prefixes_.height();
    if (part.usual != UsualElement::Content) write_attributes(frame, plans_.of(frame.value.type));
    if (part.usual == UsualElement::Attributes) {
        out_.close_empty_tag();
    } else {
        out_.close_tag();
        call_handler(world_, world_.handlers.exerEncodeHandlers, part.type->kind, &frame);
        out_.wrote(put_usual_tag(out_.room(kLongestUsualTag), "</", *qualifier, part.name, ">"));
    }
    prefixes_.leave(scope);
}

void Encoder::open_start_tag(ExerValueFrame& frame, std::string_view name) {
    if (frame.modes & kInAttribute) fail(world_, Row::NotImplemented);
    frame.name = {required(name), prefixes_.of_element(frame.namespaceRow)};
    out_.open_tag(frame.name);
    prefixes_.declare_new();
}

void Encoder::write_element(ExerValueFrame& frame, std::string_view name) {
    // encode_components reads this in the outer frame to decide whether the end tag gets a line of
    // its own.
    if (frame.outer) frame.outer->wroteElement = true;
    // What it holds has the tags already, or gets them.
    if (is_fixed_open_type(frame.value.type.kind())) {
        frame.name = {name};
        return write_content(frame, Content::Some);
    }

    // Noted before open_start_tag declares new prefixes, so that leave can take them back: a
    // declaration holds only up to the end tag of its element.
    const size_t scope = prefixes_.height();
    open_start_tag(frame, name);
    const Content content = fill_start_tag(frame);
    attributes_.end_tag();
    const ExerTypeExtra* const extra = frame.info.extra;
    // A remark inside the element needs both tags even without content: Content::None with
    // afterStartTag set gives start tag, remark, end tag.
    if (content == Content::None && !(extra && (extra->afterStartTag || extra->beforeEndTag))) {
        out_.close_empty_tag();
    } else {
        out_.close_tag();
        write_content(frame, content);
        out_.end_tag(frame.name);
    }
    prefixes_.leave(scope);
}

// Its elements are those of the value around it, whose end tag gets a line of its own, unless text follows.
// An item of a list that wrote nothing would be none, even where no content stands for its value.
void Encoder::write_without_element(ExerValueFrame& frame) {
    const bool isItem =
        has(frame.info, ZEQ_EXER_BARE_ITEM) && frame.outer && is_list(frame.outer->value.type);
    write_content(frame, isItem ? Content::Some : content_of(frame.value, frame.info));
    // Under kInMixed the mark is cleared, not just left alone: a text follows the element, and a
    // line break would become part of it.
    if (frame.wroteElement && frame.outer) frame.outer->wroteElement = !(frame.modes & kInMixed);
}

void Encoder::_zeq_eex_enc_content(ExerValueFrame& frame) {
    if (has(frame.info, ZEQ_EXER_USE_QNAME)) return call(Variant::QName, frame);
    if (!_zeq_eex_is_empty_val(frame.value, frame.info))
        return call_handler(world_, world_.handlers.exerEncodeHandlers, frame.value.type->kind, &frame);
    // Only empty values get here. If their kind has an empty value, nothing is written and the
    // call goes on.
    if (frame.modes & kAnyAttribute) fail(world_, Row::XmlBadAnyAttribute, "");
    _isEmptyAllowed(frame.value);
}

}  // namespace qorvun::exer

using namespace qorvun;
using namespace qorvun::exer;

int zeqEXEREncode(ZeqGlobal* record, int pdunum, void* value, DataBuffer* output, uint32_t flags) {
    static constexpr EncodeRule kRule{.walk =
                                          [](World& world, EncodeCall& call, Output& out) {
                                              // The lambda captures nothing, so the number comes
                                              // from the record and not from the pdunum argument.
                                              const auto number = static_cast<int>(world.record->pduNumber);
                                              return Encoder(world, out).encode_document(number, call.value);
                                          },
                                      .isChecked =
                                          [](World& world, int number, const TypeRef& type) {
                                              return has(Description(world).pdu_info(number, type),
                                                         ZEQ_EXER_CHECKED);
                                          },
                                      .typeName = name_in_message};
    constexpr uint32_t kAlsoOfWorld = COMPACT_XER_ENCODING | ZEQ_CHECK_STORED_XML |
                                      ZEQ_DECLARE_ALL_NAMESPACES | AUTOMATIC_ENCDEC | NOCONSTRAIN |
                                      DETERMINE_ENC_LENGTH;
    // The record can only add options, and only those in the mask: with NOCONSTRAIN set there, a
    // call with flags 0 still runs with NOCONSTRAIN.
    flags |= static_cast<uint32_t>(record->encodingFlags) & kAlsoOfWorld;
    return run_encoder(record, pdunum, value, output, flags, kRule);
}

void _zeq_eex_not_supported(ExerValueFrame* frame) {
    fail(frame->encoder.world(), Row::NotImplemented);
}

// A NULL has no content, and its tags are written around the handler call, so there is nothing to
// do.
void _zeq_eex_null(ExerValueFrame*) {}
