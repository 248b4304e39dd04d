// SEQUENCE, SET, CHOICE, SET OF and SEQUENCE OF. Each ends its content with a line break, so that its end tag
// stands under its start tag.
#include "codec/components.h"
#include "core/restore.h"
#include "values/contents_check.h"
#include "xer/encoder.h"
#include "xer/lexer.h"
#include "xer/trace.h"
#include "xml/stored_xml.h"

namespace qorvun::xer {

// ---- components

void Encoder::encode_components(XerValueFrame& frame) {
    const Plan& plan = frame.plan;
    const std::span<const FieldRecord> fields = plan.type.fields();
    uint8_t* const place = frame.value.place;
    const unsigned defaultsEnd = canonical_ ? end_of_written_defaults(plan, frame.value) : 0;
    const auto is_sent_as_usual = [&](const FieldRecord& field) {
        return !removed(field) && &field != plan.holder &&
               is_sent(world_.schema, field, place, plan.type->fieldWidth);
    };
    for (unsigned i = 0; i < fields.size(); ++i) {
        const FieldRecord& field = fields[i];
        frame.enter(field, i + 1);
        if (!mandatory_in_root(field) && !is_sent_as_usual(field)) {
            if (!removed(field)) encode_unusual(frame, i, defaultsEnd);
            continue;
        }
        encode_on_own_line(plans_[field.type], {place + field.offset, true}, &plan.fieldNames[i],
                           frame.level);
    }
    out_.new_line(frame.level);
}

// CXER writes the DEFAULT of an absent component (X.693 9.6.3), but not that of an addition from this index
// on: a value that lacks a mandatory addition is one of an earlier version, which has no later ones either.
unsigned Encoder::end_of_written_defaults(const Plan& plan, const ValueRef& value) const {
    if (!canonical_ || !plan.hasDefaults) return 0;
    const std::span<const FieldRecord> fields = plan.type.fields();
    const auto is_missing = [&](const FieldRecord& field) {
        return extension_addition(field) && mandatory(field) && &field != plan.holder &&
               !is_present(field, value.place, plan.type->fieldWidth);
    };
    unsigned begin = 0;
    for (unsigned end; begin < fields.size(); begin = end) {
        end = end_of_addition(fields, begin);
        if (std::ranges::any_of(fields.subspan(begin, end - begin), is_missing)) break;
    }
    return begin;
}

// The holder of unknown extensions, or an absent component.
void Encoder::encode_unusual(XerValueFrame& frame, unsigned index, unsigned defaultsEnd) {
    const FieldRecord& field = frame.plan.type.fields()[index];
    const TypeRef type = world_.type(field.type);
    if (&field == frame.plan.holder) {
        if (is_present(field, frame.value.place, frame.plan.type->fieldWidth))
            write_relayed(frame.plan, {type, frame.value.place + field.offset, true}, frame.level + kXmlStep);
    } else if (canonical_ && has_default(field) && (!extension_addition(field) || index < defaultsEnd)) {
        Held value{default_of(world_.schema, field).place};
        // A DEFAULT without an address is a value of all zeros.
        if (!value.place) value.place = static_cast<uint8_t*>(allcWork(world_, type->valueSize + 1));
        encode_on_own_line(plans_[field.type], value, &frame.plan.fieldNames[index], frame.level);
    } else if (UserEncoding::may_concern(type.record())) {
        user_.remember(has_default(field) ? default_of(world_.schema, field).follow() : ValueRef{type});
    }
}

namespace {

// Reads what is to be relayed as a decoder will that knows it no better.
class RelayReader : XerLexer {
public:
    RelayReader(World& world, const StoredXml& xml) : XerLexer(world, as_octets(xml.unqualified())) {}

    // Ends the call at anything else than elements, and at one that the type knows.
    void pass_unknown(const Plan& parent, size_t elements) {
        for (; elements > 0; --elements) {
            const XerTag tag = read_start_tag();
            if (parent.find_field(tag.name) < parent.type->count) fail(world_, Row::ValueMisencoded);
            pass_kept_element(tag);
        }
        if (canonical_ && left() > 0) fail(world_, Row::ValueMisencoded);
    }
};

bool is_relayed_again(World& world, const Plan& parent, const StoredXml& xml) {
    if (!xml.may_stand_bare(parent.family == Family::Choice ? 1 : kNone)) return false;
    const Restore routine(world.mode.errorRoutine);
    world.mode.errorRoutine = raise_quietly;
    try {
        RelayReader(world, xml).pass_unknown(parent, xml.element_names().size());
        return true;
    } catch (const Raised&) {
        return false;
    }
}

}  // namespace

// The elements that an earlier decoding has kept, each on a line at this level when there is one. They may
// have come under other rules, and hold anything.
void Encoder::write_relayed(const Plan& parent, const ValueRef& holder, std::optional<unsigned> level) {
    if (!holder.follow().place) fail(world_, Row::NullPointerInValue);
    for (const DataBuffer& element : RelayedExtensions::kept(world_, holder)) {
        if (element.length && !element.value) fail(world_, Row::NullPointerInValue);
        const std::span stored(static_cast<const uint8_t*>(element.value), element.length);
        const StoredXml xml(world_, stored);
        if (!is_relayed_again(world_, parent, xml)) fail(world_, Row::ValueMisencoded);
        if (level) out_.new_line(*level);
        xml.write_unqualified(out_);
        if (world_.mode.tracing) trace_kept(world_, xml.unqualified());
    }
}

// ---- alternatives

// A CHOICE without an element of its own leaves its place on the line to the alternative.
void Encoder::encode_choice(XerValueFrame& frame) {
    const Alternative chosen = checked_alternative(world_, frame.value, ShownAs::Unsigned);
    frame.enter(*chosen.field, chosen.number);
    const Plan& inner = plans_[chosen.field->type];
    const ElementName* const name = &frame.plan.fieldNames[chosen.number - 1];
    if (chosen.field == frame.plan.holder)
        write_relayed(frame.plan, chosen.value,
                      frame.name ? std::optional(frame.level + kXmlStep) : std::nullopt);
    else if (frame.name)
        encode_on_own_line(inner, {chosen.value.place, true}, name, frame.level);
    else
        _zeq_ex_Type(inner, {chosen.value.place, true}, name, frame.level);
    if (frame.name) out_.new_line(frame.level);
}

// ---- items

namespace {

// BOOLEAN, ENUMERATED and NULL items fill their lines; all others get one each.
bool shares_lines(const Plan& item) {
    return item.family == Family::Boolean || item.family == Family::Enumerated || item.family == Family::Null;
}

}  // namespace

void Encoder::encode_elements(XerValueFrame& frame) {
    const Elements items(frame.value);
    const uint64_t limit = size_limit(frame.value, checking_);
    if (items.in_array() && items.count() > limit) fail(world_, Row::SizeExceeded, items.count());
    const Plan& plan = plans_[frame.plan.type->first];
    const bool sorts = canonical_ && frame.plan.family == Family::SetOf && !out_.output().counting();
    const WorkMark mark = world_.work.mark;
    WorkVec<uint64_t> sizes(world_);
    const uint64_t start = out_.written();
    uint64_t done = start;

    frame.kind = FrameKind::Elements;
    frame.child = frame.plan.itemIdentifier;
    if (shares_lines(plan)) out_.new_line(frame.level + kXmlStep);
    for (const ValueRef item : items) {
        if (static_cast<uint64_t>(frame.number++) == limit) fail(world_, Row::SizeExceeded, frame.number);
        encode_item(frame, plan, {item.place, true});
        if (sorts) {
            sizes.push_back(out_.written() - done);
            done = out_.written();
        }
    }
    // X.693 9.7.2
    if (sizes.size() > 1)
        zeqSetSort(world_, out_.output().at(start), {sizes.data(), sizes.size()}, Order::Octets);
    if (sorts && !world_.mode.tracing) release_work(world_, mark);  // trace lines may wait there
    out_.new_line(frame.level);
}

inline void Encoder::encode_item(const XerValueFrame& list, const Plan& plan, Held item) {
    const ElementName* const name = list.plan.itemForm == ItemForm::Bare ? nullptr : &list.plan.itemName;
    if (!shares_lines(plan)) return encode_on_own_line(plan, item, name, list.level);
    // An identifier looks for itself whether it has room; no item begins at the limit.
    const unsigned level = list.level + kXmlStep;
    if (out_.outbound(level, name ? name->end_tag().size() : 1)) out_.new_line(level);
    _zeq_ex_Type(plan, item, name, level);
}

}  // namespace qorvun::xer

void _zeq_ex_seq(XerValueFrame* frame) {
    frame->encoder.encode_components(*frame);
}

void _zeq_ex_choice(XerValueFrame* frame) {
    frame->encoder.encode_choice(*frame);
}

void _zeq_ex_unbnd_seqof(XerValueFrame* frame) {
    frame->encoder.encode_elements(*frame);
}
QORVUN_ALSO_NAMED(_zeq_ex_unbnd_seqof, _zeq_ex_link_seqof, _zeq_ex_dlink_seqof);
