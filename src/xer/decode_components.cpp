// SEQUENCE, SET, CHOICE, SET OF and SEQUENCE OF.
#include "codec/components.h"
#include "codec/element_sink.h"
#include "codec/limits.h"
#include "codec/relations.h"
#include "xer/decoder.h"
#include "xer/trace.h"
#include "xml/type_names.h"

namespace qorvun::xer {

namespace {

using enum TraceRecord::Category;

// An element is kept as it came, but for white space in its first tag.
struct KeptElement {
    XerTag tag;
    std::string_view rest;

    // The 1 is for the '<'. The sum must match the pieces that copy_to writes, since callers
    // reserve exactly this many octets.
    size_t size() const { return 1 + tag.name.size() + tag.ending().size() + rest.size(); }

    void copy_to(World& world, uint8_t* room) const {
        uint8_t* end = room;
        for (const std::string_view piece : {std::string_view("<"), tag.name, tag.ending(), rest})
            end = std::ranges::copy(piece, end).out;
        // Traces the copy and not the input, as the two can differ in white space.
        if (world.mode.tracing) trace_kept(world, {reinterpret_cast<const char*>(room), size()});
    }
};

}  // namespace

// ---- components -------------------------------------------------------------------------------------------

inline void Decoder::decode_component(XerDecodeFrame& frame, uint8_t* place, unsigned index, XerTag tag) {
    const TypeRef& type = frame.plan.type;
    const FieldRecord& field = type.fields()[index];
    // Entered before anything can fail, so that a message names this component. Numbers in the
    // frame start at 1.
    frame.enter(field, index + 1);
    if (removed(field)) refuse_component(frame, index, Row::RemovedField);
    mark_present(field, place, type->fieldWidth);
    decode_in_parent(plans_[field.type], place + field.offset, tag);
    // Comes after decoding, since it is given the place of the finished value.
    note_decoded(world_, field, place + field.offset);
}

// Most values have all components in the order of their type. Where one is different, the rest is left to the
// functions below.
void Decoder::decode_components(XerDecodeFrame& frame) {
    const Plan& plan = frame.plan;
    // This guard and the next last until the function returns, so they also cover the two
    // functions that handle the rest.
    const NestingLevel nesting(world_, plan.type.kind());
    const RelationScope scope(world_, plan.type);
    const ValueRef value = new_value(world_, frame.slot);
    const auto count = static_cast<unsigned>(plan.type->count);
    bool isAtEnd = has_no_content(frame);
    if (world_.mode.tracing) trace_before_parts(world_, FieldCount, count);

    unsigned next = 0;
    // Each step takes only the tag of the component that is due. Any other tag stays unread, and
    // the functions below read it again from the same place, with `next` as the first component
    // not yet decoded.
    for (; !isAtEnd && next < count && take_start_tag(plan.fieldNames[next]); ++next) {
        decode_component(frame, value.place, next, {XerTag::Start, plan.fieldNames[next].text()});
        isAtEnd = at_end_tag();
    }
    // Every component has come, so no default has to be set and nothing is kept for relaying.
    if (isAtEnd && next == count) return;
    // Canonical XER gives the components of a SET a fixed order too, so there it is decoded like a
    // SEQUENCE.
    if (plan.type.kind() == Kind::Set && !canonical_)
        decode_rest_in_any_order(frame, value, next);
    else
        decode_rest_in_order(frame, value, next);
}

// Never returns. It enters the component anew, because the one at fault is often not the one
// decoded last.
void Decoder::refuse_component(XerDecodeFrame& frame, unsigned index, Row row) {
    const FieldRecord& field = frame.plan.type.fields()[index];
    frame.enter(field, index + 1);
    Frame component(world_, &world_.type(field.type).record());
    component.child = &field;  // the message names it twice: as its argument, and in the path
    // This row needs the words of a broken rule as its argument, and the other rows take the
    // number of the component.
    if (row == Row::XmlNotCanonical)
        fail(world_, Uncanonical::AbsentDefault);
    else
        fail(world_, row, index + 1);
}

// The element belongs to no component, so the frame must forget the last one, or the message would
// place the error inside it.
void Decoder::refuse_name(XerDecodeFrame& frame, std::string_view name) {
    frame.child = nullptr;
    frame.number = 0;
    fail_with_name(Row::XmlUnknownComponent, name);
}

// When a component is missing at the end, the end tag is at fault. Returns where that begins.
const char* Decoder::pass_end_tag(const XerDecodeFrame& frame) {
    // The caller sets at_ back to this place once its checks are done, because the end tag is
    // still to be read and compared by _zeq_dx_Type.
    const char* const start = at_;
    if (frame.is_empty()) return start;
    take_while([](char c) { return c != '>'; });
    ++at_;
    return start;
}

void Decoder::pass_unknown(const Plan& plan, RelayedExtensions& relayed, const XerTag& tag) {
    if (!plan.holder) return zeqXSkipType(tag);
    // The size is known only after the element has been read to its end, and the room is reserved
    // from it.
    const KeptElement element{tag, pass_kept_element(tag)};
    element.copy_to(world_, relayed.add(element.size()));
}

// ---- components in the order of their type

// The components from `from` up to `to` have not come. Where that is wrong in any case the call ends. Returns
// the first addition that only a value of an earlier version may lack, and then it has no later one either. A
// mandatory one goes before those with a DEFAULT, which only CXER wants.
std::optional<unsigned> Decoder::pass_over(XerDecodeFrame& frame, unsigned from, unsigned to) {
    const std::span<const FieldRecord> fields = frame.plan.type.fields();
    // The holder keeps elements that the type doesn't know. It has no element of its own, so it
    // can't be missing.
    const auto is_mandatory = [&](const FieldRecord& field) {
        return mandatory(field) && &field != frame.plan.holder;
    };
    std::optional<unsigned> lacking;
    // Each round handles one addition, which is a whole group or a single component, and jumps to
    // its end.
    for (unsigned begin = from, end; begin < to; begin = end) {
        end = end_of_addition(fields, begin);
        const bool isGroup = in_addition_group(fields[begin]);
        // A group has come when the component at `to` lies inside it, or when the one before
        // `from` does. For a group at 3 to 5 with 3 decoded, `from` is 4, and both ends are 6, so
        // a missing mandatory 4 or 5 is an error.
        const bool hasCome =
            isGroup && (to < end || (begin == from && from > 0 && end_of_addition(fields, from - 1) == end));
        // Cut off at `to`, since that component has come.
        const std::span<const FieldRecord> run = fields.subspan(begin, std::min(end, to) - begin);
        if (isGroup && !hasCome && std::ranges::any_of(run, is_mandatory)) continue;  // absent as a whole

        for (unsigned i = begin; i < begin + run.size(); ++i) {
            // A component that may be left out is of no interest, except that canonical XER wants
            // those with a DEFAULT written.
            if (!is_mandatory(fields[i]) && !(canonical_ && has_default(fields[i]))) continue;
            const Row row = hasCome ? Row::GroupFieldAbsent : Row::FieldOmitted;
            // A root component, or a member of a group that has come, can't be excused by an
            // earlier version, so the call ends here.
            if (hasCome || !extension_addition(fields[i]))
                refuse_component(frame, i, has_default(fields[i]) ? Row::XmlNotCanonical : row);
            // Keeps the first one, but a mandatory one replaces one with a DEFAULT. If 3 has a
            // DEFAULT and 5 and 7 are mandatory, the result is 5.
            if (!lacking || (has_default(fields[*lacking]) && is_mandatory(fields[i]))) lacking = i;
        }
    }
    return lacking;
}

// A later version has its additions behind those of this one and in front of the second root.
void Decoder::admit_unknown(XerDecodeFrame& frame, unsigned next, std::string_view name) {
    const Plan& plan = frame.plan;
    // Once a component of the second root has come, the place for additions has passed.
    if (next > plan.secondRoot) refuse_name(frame, name);
    const std::span<const FieldRecord> fields = plan.type.fields().first(plan.secondRoot);
    // A root component that is still due must come before any addition, so an unknown element in
    // front of it is refused. The check of those before it runs first, and its failure takes
    // precedence.
    const auto due = std::find_if(fields.begin() + next, fields.end(), mandatory_in_root);
    const std::optional<unsigned> lacking =
        pass_over(frame, next, static_cast<unsigned>(due - fields.begin()));
    // A value that lacks a mandatory addition comes from an earlier version, and such a value
    // can't have additions unknown to this one. A missing DEFAULT proves nothing of the kind.
    if (due != fields.end() || !extensible(plan.type.record()) || (lacking && !has_default(fields[*lacking])))
        refuse_name(frame, name);
}

void Decoder::decode_rest_in_order(XerDecodeFrame& frame, const ValueRef& value, unsigned next) {
    const Plan& plan = frame.plan;
    const std::span<const FieldRecord> fields = plan.type.fields();
    const auto count = static_cast<unsigned>(fields.size());
    RelayedExtensions relayed(world_, value);
    std::string_view early;  // an unknown element that has ended the root, if it is one at all
    while (!frame.is_empty() && !at_end_tag()) {
        const XerTag tag = read_start_tag();
        const unsigned index = plan.find_field(tag.name, next);
        // A component before `next` has been decoded or passed over. Without extensibility it goes
        // to admit_unknown instead, which then always ends the call.
        if (index < next && extensible(plan.type.record()))
            refuse_component(frame, index, Row::FieldRepeated);
        if (index < next || index == count) {
            admit_unknown(frame, next, tag.name);
            // With a root component next in line, this element can only stand behind the first
            // root. Its name is kept in case more of that root follows.
            if (early.empty() && next < count && !extension_addition(fields[next])) early = tag.name;
            pass_unknown(plan, relayed, tag);
            continue;
        }
        const std::optional<unsigned> lacking = pass_over(frame, next, index);
        // In a type with root components a and b, both optional, an unknown x after a is let
        // through at first. If b follows, x stood inside the root, and x is the one to blame.
        if (!early.empty() && index < plan.secondRoot) refuse_name(frame, early);
        // An addition that has come shows that the sender knows all earlier ones, so one that is
        // lacking is now an error.
        if (lacking && extension_addition(fields[index]))
            refuse_component(
                frame, *lacking,
                has_default(fields[*lacking]) ? Row::XmlNotCanonical : Row::MandatoryExtensionAbsent);
        decode_component(frame, value.place, index, tag);
        next = index + 1;
    }
    // The checks run with the position behind the end tag, and then it is set back for the tag to
    // be read.
    const char* const endTag = pass_end_tag(frame);
    // The result is dropped on purpose: additions lacking at the very end just mean an earlier
    // version.
    pass_over(frame, next, count);
    at_ = endTag;
    if (plan.hasDefaults) zeq_setDEFAULT(world_, value);
    relayed.finish();
}

// ---- components of a SET in any order

void Decoder::decode_rest_in_any_order(XerDecodeFrame& frame, const ValueRef& value, unsigned next) {
    const Plan& plan = frame.plan;
    const std::span<const FieldRecord> fields = plan.type.fields();
    ComponentSet came(world_, fields.size());
    // The components decoded before the order broke must count, or a repeated one would pass.
    came.add_all_before(next);

    RelayedExtensions relayed(world_, value);
    while (!frame.is_empty() && !at_end_tag()) {
        const XerTag tag = read_start_tag();
        const unsigned index = plan.find_field(tag.name, next);
        // Order means nothing here, so an unknown element needs only an extensible type, wherever
        // it stands.
        if (index == fields.size()) {
            if (!extensible(plan.type.record())) refuse_name(frame, tag.name);
            pass_unknown(plan, relayed, tag);
            continue;
        }
        if (came.has(index)) refuse_component(frame, index, Row::FieldRepeated);
        came.add(index);
        decode_component(frame, value.place, index, tag);
        // Only tells the search where to begin. Whether a component has come is known from the set
        // alone.
        next = index + 1;
    }
    const char* const endTag = pass_end_tag(frame);
    for (unsigned i = 0; i < fields.size(); ++i)
        if (mandatory_in_root(fields[i]) && !came.has(i)) refuse_component(frame, i, Row::FieldOmitted);
    relayed.finish();  // what is kept counts as a later addition
    // Needs the presence marks in the value, so it runs after all components and kept elements are
    // in place, but before defaults are set.
    if (const auto missing = first_missing_addition(value))
        refuse_component(frame, missing->index, missing->row);
    if (plan.hasDefaults) zeq_setDEFAULT(world_, value);
    at_ = endTag;
}

// ---- alternatives -----------------------------------------------------------------------------------------

void Decoder::decode_choice(XerDecodeFrame& frame) {
    const Plan& plan = frame.plan;
    const NestingLevel nesting(world_, Kind::Choice);
    const RelationScope scope(world_, plan.type);
    const ValueRef value = new_value(world_, frame.slot);
    begin_content(frame);
    const XerTag tag = read_start_tag();
    const std::span<const FieldRecord> fields = plan.type.fields();
    const unsigned index = plan.find_field(tag.name);

    if (index == fields.size()) {
        // The selector stays 0, unless the type can keep the element for relaying.
        if (!extensible(plan.type.record())) refuse_name(frame, tag.name);
        // Without a holder the element is read and dropped, and the value stays without an
        // alternative.
        if (!plan.holder) return zeqXSkipType(tag);
        if (world_.mode.tracing)
            trace_before_parts(world_, Index, static_cast<uint64_t>(plan.holder - fields.data()));
        const KeptElement element{tag, pass_kept_element(tag)};
        // The room is reserved from the finished size, and the copy goes straight into the value.
        return element.copy_to(world_, relay_alternative(world_, value, 0, element.size()));
    }

    const FieldRecord& field = fields[index];
    if (removed(field)) refuse_component(frame, index, Row::RemovedField);
    // Counts from 1, since 0 stands for no known alternative: the third one has index 2 and
    // selector 3.
    zeq_set_uint(world_, value.place, plan.type->fieldWidth, index + 1);
    if (world_.mode.tracing) trace_before_parts(world_, Index, index);
    frame.enter(field, index + 1);
    decode_in_parent(plans_[field.type], value.data(), tag);
    note_decoded(world_, field, value.data());
}

// ---- items ------------------------------------------------------------------------------------------------

inline XerTag Decoder::read_item_tag(const Plan& list) {
    // Items without an element of their own get an empty tag, so no end tag is looked for either.
    if (list.itemForm == ItemForm::Bare) return {};
    // The usual case, where the tag stands exactly as expected. Otherwise the tag is read in full,
    // and the same name is still accepted below.
    if (take_start_tag(list.itemName)) return {XerTag::Start, list.itemName.text()};
    const XerTag tag = read_start_tag();
    if (tag.name == list.itemName.text()) return tag;
    const TypeRef item = list.type.element();
    // The name of the item type counts only when the list gives its items no identifier.
    if (!list.itemIdentifier && names_type(world_, tag.name, item_name(world_, item.record()), item))
        return tag;
    const Frame frame(world_, &item.record());
    fail_with_name(list.itemForm == ItemForm::Null ? Row::XmlUnknownComponent : Row::XmlElementTagMismatch,
                   tag.name);
}

void Decoder::decode_elements(XerDecodeFrame& frame) {
    const TypeRef& type = frame.plan.type;
    const NestingLevel nesting(world_, type.kind());
    if (world_.mode.tracing) trace_before_parts(world_, Count, 0);
    const Plan& item = plans_[type->first];
    // Up to the limit items are stored. What lies beyond is an error, unless the list may be cut
    // short or its size is extensible.
    const auto [limit, isTruncated] = element_limit(world_, frame.slot, checking_);
    ElementSink items(world_, frame.slot);
    frame.kind = FrameKind::Elements;
    for (bool isAtEnd = has_no_content(frame); !isAtEnd; isAtEnd = at_end_tag()) {
        // The number goes up before the item is read, so messages count from 1. With a limit of 2,
        // the third item is no longer stored.
        if (static_cast<uint64_t>(frame.number++) < limit) {
            // Read before room is added, so a wrong tag fails without a new element in the list.
            const XerTag tag = read_item_tag(frame.plan);
            decode_in_parent(item, items.add().place, tag);
            continue;
        }
        const XerTag tag = read_start_tag();
        if (!isTruncated && !extensible(type.record())) {
            // Makes the message point to the item that is too many and not to the list alone.
            const Frame excess(world_, &item.type.record());
            fail(world_, Row::SizeViolated, limit);
        }
        // Excess items are still read to their end tags, so that decoding goes on behind the list.
        zeqXSkipType(tag);
    }
    // Needed for an empty list too, as the loop may not have run at all.
    items.finish();
}

}  // namespace qorvun::xer

void _zeq_dx_seq(XerDecodeFrame* frame) {
    frame->decoder.decode_components(*frame);
}

void _zeq_dx_choice(XerDecodeFrame* frame) {
    frame->decoder.decode_choice(*frame);
}

void _zeq_dx_unbnd_seqof(XerDecodeFrame* frame) {
    frame->decoder.decode_elements(*frame);
}
// All three names lead to one function, because ElementSink takes care of how the items are
// stored.
QORVUN_ALSO_NAMED(_zeq_dx_unbnd_seqof, _zeq_dx_link_seqof, _zeq_dx_dlink_seqof);
