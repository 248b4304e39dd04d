// The content of SEQUENCE, SET and CHOICE. Each ends it with a line break when it has written
// elements, so that its end tag stands under its start tag.
#include "codec/components.h"
#include "core/restore.h"
#include "exer/encode_usual.h"
#include "exer/rivals.h"
#include "model/enumerators.h"
#include "model/names.h"

namespace qorvun::exer {

// ---- components

// Whether a component is there, and is neither written in the start tag nor one of the special lists.
bool Encoder::stands_in_content(const ValueRef& sequence, const ExerTypeInfo& description,
                                unsigned index) const {
    const FieldRecord& field = sequence.type.fields()[index];
    // These are left out even when present, because the start tag or the special lists account for
    // them.
    if (removed(field) || has(info(field), ZEQ_EXER_ATTRIBUTE) || is_gathered(description, index))
        return false;
    return is_sent(world_.schema, field, sequence.place, sequence.type->fieldWidth);
}

[[gnu::always_inline]] inline void Encoder::encode_component(ExerValueFrame& frame, const EncodePlan& plan,
                                                             unsigned index, SpecialList* order) {
    const FieldRecord& field = frame.value.type.fields()[index];
    const PartPlan& part = plan.parts[index];
    frame.enter(field, index + 1);
    ExerValueFrame inner(frame, {{world_.schema, part.type}, frame.value.place + field.offset, true},
                         *part.info);
    const bool isSimple = has(frame.info, ZEQ_EXER_SIMPLE_CONTENT), isNil = has(frame.info, ZEQ_EXER_USE_NIL);
    // Relayed texts bring their own tags, so the holder never gets an element under its own name.
    if (&field == plan.holder) return write_relayed_elements(inner, frame.breaks_lines() && !isSimple);

    if (isSimple || isNil) inner.modes |= kOnlyText;
    inner.order = order;
    // Under USE-NIL the component is the content of the element around it. Without a name
    // _zeq_eex_Type writes no tags for it, and the order set above reaches the SEQUENCE inside.
    _zeq_eex_Type(inner, {isNil ? std::string_view() : part.name, frame.breaks_lines() && !isSimple});
}

[[gnu::always_inline]] inline void Encoder::encode_in_sequence(ExerValueFrame& frame,
                                                               const EncodePlan& plan) {
    const FieldRecord* const fields = frame.value.type.fields().data();
    const bool takesUsual = frame.takes_usual_elements() && !has(frame.info, ZEQ_EXER_SIMPLE_CONTENT);
    for (unsigned i = 0; i < plan.parts.size(); ++i) {
        const PartPlan& part = plan.parts[i];
        // A mandatory element skips the presence test. For the others the cheap flag is asked
        // before stands_in_content looks into the value.
        if (!part.isMandatoryElement && (part.isAttribute || !stands_in_content(frame.value, frame.info, i)))
            continue;
        if (takesUsual && part.usual != UsualElement::No) {
            frame.enter(fields[i], i + 1);
            encode_usual_element(frame, part, frame.value.place + fields[i].offset);
        } else {
            encode_component(frame, plan, i, nullptr);
        }
    }
}

void Encoder::encode_components(ExerValueFrame& frame) {
    const ExerTypeInfo& sequence = frame.info;
    if (has(sequence, ZEQ_EXER_USE_QNAME)) return call(Variant::QName, frame);
    const TypeRef& type = frame.value.type;
    const EncodePlan& plan = plans_.of(type);
    if (!frame.name && extensible(type.record()) && has_additions(type.record()))
        check_additions(world_, frame, frame.value);

    // Compared with the count after the components, this shows whether they wrote anything at all.
    const uint64_t start = out_.written();
    if (has_any(sequence, ZEQ_EXER_EMBED_VALUES, ZEQ_EXER_USE_ORDER, ZEQ_EXER_USE_NIL) || frame.order) {
        encode_special_components(frame, plan);
    } else {
        encode_in_sequence(frame, plan);
    }
    // No content would be read as the DEFAULT-FOR-EMPTY value, so a blank has to stand here.
    // blank_if is called for its failure alone: it ends the call where a decoder would not pass
    // over the blank, and with EMBED-VALUES in every case.
    if (has_empty_value(sequence) && out_.written() == start) {
        blank_if(!has(sequence, ZEQ_EXER_EMBED_VALUES) && _zeq_eex_allow_ws_for_empty(frame.value, sequence));
        out_.write(' ');
    }
    // A value without a name has no end tag here. write_without_element hands its mark to the
    // outer frame, which breaks the line instead.
    if (frame.name && frame.wroteElement && frame.breaks_lines()) out_.new_line(frame.level);
}

// ---- EMBED-VALUES, USE-ORDER and USE-NIL

SpecialList::SpecialList(ExerValueFrame& owner, unsigned index)
    : sequence(owner),
      component(index),
      items_([&] {
          const FieldRecord& field = owner.value.type.fields()[index];
          const ValueRef list{owner.value.type.schema().type(field.type), owner.value.place + field.offset,
                              true};
          return owner.encoder.checked_items(owner.encoder.followed(list));
      }()),
      next_(items_.begin()) {}

ValueRef SpecialList::take() {
    // There is no test for the end here, so callers ask has_more first.
    const ValueRef item = *next_;
    ++next_;
    ++taken_;
    return item;
}

uint64_t SpecialList::size() const {
    // Counting the list is needed only while items are left. With three items, count() gives 3
    // after two were taken, and after the third taken_ is 3 itself.
    return has_more() ? items_.count() : taken_;
}

// One text stands before the first element, and one behind each (X.693 25.3.1). The elements may lie deep in
// components that have none of their own, so the path for messages is made anew.
void Encoder::_zeq_eex_enc_embed_value(SpecialList& texts) {
    const FieldRecord& field = texts.sequence.value.type.fields()[texts.component];
    // Puts the context back when the function is left, since the text is written in the middle of
    // some deeper component's work.
    const Restore context(world_.call.errorContext);
    world_.call.errorContext = texts.sequence.parent;
    Frame sequence(world_, texts.sequence.type);
    sequence.enter(field, texts.component + 1);
    Frame list(world_, &world_.type(field.type).record(), FrameKind::Elements);
    // With two texts and two elements, the first call comes before the first element and the
    // second behind it. The third, behind the second element, ends here with taken() at 2.
    if (!texts.has_more()) fail(world_, Row::XmlEmbeddedValueCount, texts.taken());

    const ValueRef text = texts.take();
    list.number = static_cast<int64_t>(texts.taken());
    ExerValueFrame frame(texts.sequence, text, description_.info(text.type.index()));
    frame.modes |= kKeepsSpace;
    // Called directly and not through _zeq_eex_Type, so the text gets no tags, no line and no text
    // behind it.
    _zeq_eex_enc_content(frame);
}

// Under USE-NIL the components of the content take the texts and the order of this SEQUENCE.
void Encoder::encode_special_components(ExerValueFrame& frame, const EncodePlan& plan) {
    // frame.embedded will point to the local list below, so the former pointer has to be back
    // before the frame is used again by the caller.
    const Restore outerTexts(frame.embedded);
    std::optional<SpecialList> texts, ownOrder;
    if (has(frame.info, ZEQ_EXER_EMBED_VALUES)) {
        frame.modes |= kInMixed;
        frame.embedded = &texts.emplace(frame, 0);
        // Writes the text in front of the first element. The later ones are taken by _zeq_eex_Type
        // and write_relayed_elements, behind each element they write.
        _zeq_eex_enc_embed_value(*texts);
    }
    // An order list of this type goes before one handed in by a USE-NIL parent.
    SpecialList* const order = has(frame.info, ZEQ_EXER_USE_ORDER)
                                   ? &ownOrder.emplace(frame, order_component(frame.info))
                                   : frame.order;

    const bool usesNil = has(frame.info, ZEQ_EXER_USE_NIL);
    // Under USE-NIL the order is not used up here but passed to the nil component, whose own pass
    // through this function follows it.
    const bool isOrdered = order && !usesNil;
    if (isOrdered) encode_in_order(frame, plan, *order);
    const std::span<const FieldRecord> fields = frame.value.type.fields();
    for (unsigned i = 0; i < fields.size(); ++i) {
        // The holder is due in each case, as no order names it. Otherwise USE-NIL leaves only the
        // nil component, and without it the components are due unless encode_in_order has written
        // them.
        const bool isDue =
            &fields[i] == plan.holder || (usesNil ? i == nil_component(frame.info) : !isOrdered);
        if (isDue && stands_in_content(frame.value, frame.info, i)) encode_component(frame, plan, i, order);
    }

    // Takes the frame off its last component, so that the failures below are reported for the
    // SEQUENCE as a whole.
    frame.child = nullptr;
    frame.number = 0;
    // Only an order that this SEQUENCE owns is tested. One that was handed in is tested by its
    // owner, once the nil component has returned.
    if (ownOrder && ownOrder->has_more()) fail(world_, Row::XmlOrderCount, ownOrder->size());
    if (texts && texts->has_more()) fail(world_, Row::XmlEmbeddedValueCount, texts->size());
}

// The component that the next item of the order names.
unsigned Encoder::ordered_component(const ExerValueFrame& frame, SpecialList& order) const {
    const int64_t enumerator = enumerated_value(followed(order.take()));
    const uint64_t count = frame.type->count;
    // Without a table, enumerators count from the first component behind the special lists: with
    // one such list, enumerator 0 means index 1.
    uint64_t index = static_cast<uint64_t>(enumerator) + special_components(frame.info);
    if (const ExerOrderTable* const table = order_table(order.sequence.info)) {
        const std::span values(table->values, table->count);
        // With a table, the place of the enumerator is the index: values 0, 5, 9 and enumerator 9
        // give index 2. One that isn't found gives count, which is refused below.
        const auto found = std::ranges::find(values, static_cast<uint32_t>(enumerator));
        index = found == values.end() ? count : static_cast<uint64_t>(found - values.begin());
    }
    // The sum is unsigned, so negative enumerators are caught as well: with two special lists, -1
    // gives 1, which is below them, and -5 wraps to a huge number.
    if (index >= count || index < special_components(frame.info) || index == order_component(frame.info))
        fail(world_, Row::XmlOrderUnknownField);
    return static_cast<unsigned>(index);
}

// The order names each component that is there, once (X.693 35.3). Relayed extensions have no name in it.
void Encoder::encode_in_order(ExerValueFrame& frame, const EncodePlan& plan, SpecialList& order) {
    const std::span<const FieldRecord> fields = frame.value.type.fields();
    auto* const written = static_cast<bool*>(allcWork(world_, fields.size()));
    const auto isDue = [&](unsigned i) {
        return &fields[i] != plan.holder && stands_in_content(frame.value, frame.info, i);
    };
    // The steps are limited to the components behind the special lists: five fields with one list
    // allow four. Items beyond that are left for the owner's count check.
    for (size_t steps = fields.size() - special_components(frame.info); steps > 0 && order.has_more();
         --steps) {
        const unsigned i = ordered_component(frame, order);
        const char* const identifier = written[i] ? component_name(world_.schema, fields[i]) : nullptr;
        if (written[i]) fail(world_, Row::XmlOrderDuplicate, identifier ? identifier : "");
        // Naming an absent component counts as an unknown field while steps are left. On the last
        // step it is reported as a wrong count.
        if (!isDue(i) && steps > 1) fail(world_, Row::XmlOrderUnknownField);
        if (!isDue(i)) fail(world_, Row::XmlOrderCount, order.size());
        encode_component(frame, plan, i, nullptr);
        written[i] = true;
    }
    // The opposite case: a component that is there but not named would be lost without notice.
    for (unsigned i = 0; i < fields.size(); ++i)
        if (!written[i] && isDue(i)) fail(world_, Row::XmlOrderCount, order.size());
}

// ---- relayed extensions; among those of a SEQUENCE or SET are attributes, too

static std::string_view text_of(const DataBuffer& kept) {
    return {static_cast<const char*>(kept.value), kept.length};
}

static bool is_relayed_element(const DataBuffer& kept) {
    // Length and pointer are tested before the first byte is read. A text that does not begin with
    // "<" is treated as an attribute.
    return kept.length && kept.value && *static_cast<const char*>(kept.value) == '<';
}

bool Encoder::relays_elements(const ValueRef& sequence, const EncodePlan& plan) const {
    return plan.holder && is_present(*plan.holder, sequence.place, sequence.type->fieldWidth) &&
           std::ranges::any_of(RelayedExtensions::kept(world_, component(sequence, *plan.holder)),
                               is_relayed_element);
}

// Whether there was one for its attributes: its own, or that of the USE-TYPE CHOICE of which it is a member.
static bool has_start_tag(const ExerValueFrame& sequence) {
    const ExerValueFrame* const outer = sequence.outer;
    return sequence.name || (outer && outer->name && has(outer->info, ZEQ_EXER_USE_TYPE));
}

void Encoder::write_relayed_elements(ExerValueFrame& holder, bool ownLines) {
    const bool inChoice = holder.outer->value.type.kind() == Kind::Choice;
    for (const DataBuffer& kept : kept_texts(holder)) {
        // An attribute is passed over here, because write_relayed_attributes deals with it.
        // Without a start tag it would have no place and be lost, so the call ends. In a CHOICE
        // each text is handled as an element.
        if (!inChoice && !is_relayed_element(kept)) {
            if (!has_start_tag(*holder.outer)) fail(world_, Row::ValueMisencoded);
            continue;
        }
        if (ownLines) out_.new_line(holder.level + kXmlStep);
        holder.contents = {static_cast<const uint8_t*>(kept.value), kept.length};
        call(Variant::AnyElement, holder);
        // Text beside it gets no line break, not in front of the end tag either.
        holder.outer->wroteElement = !has(holder.outer->info, ZEQ_EXER_SIMPLE_CONTENT);
        if (holder.embedded) _zeq_eex_enc_embed_value(*holder.embedded);
    }
    // Under USE-TYPE the kept element stands for the whole CHOICE, and _zeq_eex_Type has
    // check_kept_alternative test it instead.
    if (!has(holder.outer->info, ZEQ_EXER_USE_TYPE)) check_relayed_elements(holder);
}

// They have been written, so each is one element.
void Encoder::check_relayed_elements(const ExerValueFrame& holder) {
    // What the checks take from work memory is given back at the end, so nothing made after this
    // mark may be kept longer.
    const WorkMark mark = world_.work.mark;
    std::optional<Rivals> rivals;
    size_t count = 0;
    bool isKeptBefore = false;
    for (const DataBuffer& kept : kept_texts(holder)) {
        if (!is_relayed_element(kept)) continue;
        // A decoder stands behind all of them at the same place, unless another value has kept the first.
        if (++count == 1 || (count == 2 && !isKeptBefore))
            rivals.emplace(holder, Rivals::Relayed, count == 1);
        const ExdQName name = KeptTag(world_, description_, prefixes_, text_of(kept)).name();
        if (rivals->take(name)) fail(world_, Row::ValueMisencoded);
        if (count == 1) isKeptBefore = rivals->relay(name);
    }
    release_work(world_, mark);
}

void Encoder::check_kept_alternative(const ExerValueFrame& choice, std::string_view name) {
    const WorkMark mark = world_.work.mark;
    for (const DataBuffer& kept : RelayedExtensions::kept(world_, selected(choice.value).value))
        if (!is_unknown_alternative(choice, name, KeptTag(world_, description_, prefixes_, text_of(kept))))
            fail(world_, Row::ValueMisencoded);
    release_work(world_, mark);
}

void Encoder::write_relayed_attributes(ExerValueFrame& holder) {
    for (const DataBuffer& kept : kept_texts(holder)) {
        holder.contents = {static_cast<const uint8_t*>(kept.value), kept.length};
        // Takes just the texts that write_relayed_elements passes over. Attributes belong in the
        // start tag, so this has to run before that is closed.
        if (!is_relayed_element(kept)) call(Variant::AnyAttribute, holder);
    }
}

std::span<const DataBuffer> Encoder::kept_texts(const ExerValueFrame& holder) const {
    const std::span<const DataBuffer> all = RelayedExtensions::kept(world_, as_held(holder.value));
    // The whole list is tested before one text is handed on. A null pointer with length 0 passes,
    // as nothing is read from it.
    for (const DataBuffer& kept : all)
        if (kept.length && !kept.value) fail(world_, Row::NullPointerInValue);
    return all;
}

// ---- alternatives

// Of the one value inside a CHOICE or an open type. An item that has no element has begun the line already.
bool Encoder::has_own_line_in(const ExerValueFrame& frame) const {
    const bool isBareItem = !frame.name && frame.outer && has(frame.outer->info, ZEQ_EXER_NAMES_ITEMS);
    return frame.breaks_lines() && (!isBareItem || has(frame.info, ZEQ_EXER_UNTAGGED));
}

void Encoder::encode_choice(ExerValueFrame& frame) {
    const ExerTypeInfo& choice = frame.info;
    const EncodePlan& plan = plans_.of(frame.value.type);
    const Alternative alternative = chosen(frame.value);
    const bool isHolder = alternative.field == plan.holder, usesType = has(choice, ZEQ_EXER_USE_TYPE);
    const bool sharesElement = usesType || has(choice, ZEQ_EXER_USE_UNION);
    // A kept element under USE-TYPE replaces the element of the CHOICE, whose line _zeq_eex_Type
    // has already begun, so it must not begin another.
    const bool ownLine = has_own_line_in(frame) && !(isHolder && usesType);
    const uint64_t start = out_.written();
    // Alternatives are numbered from 1, the parts from 0.
    const PartPlan& part = plan.parts[alternative.number - 1];
    frame.enter(*alternative.field, alternative.number);
    if (part.usual != UsualElement::No && ownLine && !sharesElement && frame.takes_usual_elements()) {
        encode_usual_element(frame, part, alternative.value.place);
    } else {
        ExerValueFrame inner(frame, alternative.value, *part.info);
        if (has(choice, ZEQ_EXER_USE_UNION)) inner.modes |= kOnlyText;
        // Without a name the alternative writes its content into the element that the CHOICE
        // already has.
        if (isHolder)
            write_relayed_elements(inner, ownLine);
        else
            _zeq_eex_Type(inner, {sharesElement ? std::string_view() : part.name, ownLine});
    }
    // Under USE-TYPE the alternative's content decides, as both share one element. Otherwise the
    // line ends only if the CHOICE has tags of its own around the alternative's: not under
    // USE-UNION or UNTAGGED, nor as the unnamed content of a USE-NIL SEQUENCE, which breaks the
    // line itself.
    const bool endsLine = usesType
                              ? frame.wroteElement
                              : !sharesElement && !has(choice, ZEQ_EXER_UNTAGGED) &&
                                    !(frame.outer && !frame.name && has(frame.outer->info, ZEQ_EXER_USE_NIL));
    // The blank takes the place of the line break, so that it is all the content there is.
    if (has_empty_value(choice) && out_.written() == start) {
        blank_if(_zeq_eex_allow_ws_for_empty(frame.value, choice));
        out_.write(' ');
    } else if (ownLine && endsLine) {
        out_.new_line(frame.level);
    }
}

}  // namespace qorvun::exer

using namespace qorvun;
using namespace qorvun::exer;

void _zeq_eex_seq(ExerValueFrame* frame) {
    frame->encoder.encode_components(*frame);
}

void _zeq_eex_choice(ExerValueFrame* frame) {
    frame->encoder.encode_choice(*frame);
}
