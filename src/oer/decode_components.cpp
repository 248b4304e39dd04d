// SEQUENCE, SET, CHOICE, SET OF and SEQUENCE OF.
#include "codec/components.h"
#include "codec/element_sink.h"
#include "codec/handlers.h"
#include "codec/limits.h"
#include "codec/relations.h"
#include "core/call.h"
#include "model/tag_lookup.h"
#include "oer/decoder.h"
#include "values/copy.h"

namespace qorvun::oer {

// ---- components (X.696 16) --------------------------------------------------------------------------------

// A SET or SEQUENCE while it is decoded.
struct Decoder::Record {
    Frame frame;
    const Plan& plan;
    uint8_t* place;
    const FieldRecord* missing = nullptr;  // the last mandatory addition that did not come
    bool isWhole = true;                   // it has no additions, and all of the root came

    const TypeRecord& type() const { return *plan.type; }
    ValueRef value(const Schema& schema) const { return {{schema, plan.type}, place}; }
    unsigned index_of(const FieldRecord& field) const { return plan.index_of(field); }
    void enter(const FieldRecord& field) { frame.enter(field, index_of(field)); }

    // A component that could have been absent has come.
    void admit(World& world, const FieldRecord& field) {
        if (!removed(field)) return mark_present(field, place, type().fieldWidth);
        enter(field);
        fail(world, Row::RemovedField);
    }

    // Before an addition that has come.
    void check_missing(World& world) {
        if (!missing) return;
        enter(*missing);
        fail(world, Row::MandatoryExtensionAbsent, index_of(*missing) + 1);
    }
};

[[gnu::always_inline]] inline const uint8_t* Decoder::decode_component(Record& record,
                                                                       const FieldRecord& field,
                                                                       const uint8_t* at) {
    uint8_t* const place = record.place + field.offset;
    if (const uint8_t* const behind = decode_leaf(plans_[field.type], place, at)) {
        at = behind;
    } else {
        record.enter(field);
        at = decode_other(field.type, place, at);
    }
    note_decoded(world_, field, place);
    return at;
}

// The root, or the members of a group.
template <bool kIsGroup>
[[gnu::always_inline]] inline const uint8_t* Decoder::decode_fields(Record& record,
                                                                    std::span<const FieldRecord> fields,
                                                                    const uint8_t* preamble,
                                                                    const uint8_t* at) {
    unsigned bit = !kIsGroup && record.plan.isExtensible;
    for (const FieldRecord& field : fields) {
        if (!mandatory_in_root(field)) [[unlikely]] {
            const bool comesLater = !kIsGroup && extension_addition(field);
            if (comesLater || (optional_or_default(field) && !bit_at(preamble, bit++))) {
                record.isWhole = false;
                continue;
            }
            record.admit(world_, field);
        }
        at = decode_component(record, field, at);
    }
    return at;
}

const uint8_t* Decoder::decode_components(const Plan& plan, uint8_t* place, const uint8_t* at) {
    const TypeRef type(schema_, plan.type);
    Record record{{world_, plan.type}, plan, place};
    const NestingLevel nesting(world_, type.kind());
    const RelationScope scope(world_, type);
    trace_.before_parts(Trace::Category::FieldCount, type->count);

    const uint8_t* const preamble = read_bytes(at, plan.preambleOctets).data();
    if (has_fixed_identification(type.record())) copy_identification(record);
    const uint8_t* const behindHead =
        plan.headFields && !plan.isFlat ? decode_head(plan, place, at) : nullptr;
    at = decode_fields<false>(record, plan.sentFields.subspan(behindHead ? plan.headFields : 0), preamble,
                              behindHead ? behindHead : at);
    if (plan.isExtensible && bit_at(preamble, 0)) at = decode_additions(record, at);
    if (plan.hasDefaults && !record.isWhole) zeq_setDEFAULT(world_, record.value(schema_));
    return at;
}

const uint8_t* Decoder::decode_head(const Plan& plan, uint8_t* place, const uint8_t* at) {
    const uint32_t depth = world_.call.seqSetDepth + plan.headLevels;
    if ((world_.seqSetLimit && depth > world_.seqSetLimit) || world_.checkMaxNesting) return nullptr;
    const uint32_t pieces = world_.decoded.count;
    const DecodedRoom room = world_.decoded.room;
    for (const Leaf& leaf : plan.head) {
        if ((at = decode_leaf(leaf, place + leaf.offset, at))) continue;
        drcovObj(world_, pieces);
        world_.decoded.room = room;
        break;
    }
    return at;
}

// With all that it points to, since it is released with the value.
void Decoder::copy_identification(Record& record) {
    const FieldRecord& field = record.plan.fields[0];
    mark_present(field, record.place, record.type().fieldWidth);
    exer_copy_it(world_, default_of(schema_, field), record.place + field.offset);
}

// An older sender's bitmap is shorter than the additions known here, a newer one's longer.
const uint8_t* Decoder::decode_additions(Record& record, const uint8_t* at) {
    const StringView bitmap = read_bitmap(at);
    uint64_t bit = 0;
    for (const std::span<const FieldRecord> addition : Additions({schema_, &record.type()})) {
        if (bit == bitmap.count) break;
        if (bit_at(bitmap.octets(), bit++)) {
            record.check_missing(world_);
            record.enter(addition[0]);
            within(read_counted(at), Row::ValueMisencoded,
                   [&](const uint8_t* contents) { return decode_addition(record, addition, contents); });
        } else if (const FieldRecord* const mandatory = mandatory_member(addition)) {
            record.missing = mandatory;
        }
    }
    return bit == bitmap.count ? at : pass_unknown_additions(record, bitmap, bit, at);
}

const uint8_t* Decoder::decode_addition(Record& record, std::span<const FieldRecord> addition,
                                        const uint8_t* at) {
    if (!in_addition_group(addition[0])) {
        record.admit(world_, addition[0]);
        return decode_component(record, addition[0], at);
    }
    const uint8_t* const preamble = read_bytes(at, preamble_octets(addition)).data();
    return decode_fields<true>(record, addition, preamble, at);
}

// A relay-safe value keeps them, with all their bits: the length of the bitmap is signed, too.
const uint8_t* Decoder::pass_unknown_additions(Record& record, const StringView& bitmap, uint64_t first,
                                               const uint8_t* at) {
    const ValueRef value = record.value(schema_);
    const FieldRecord* const holder = relay_holder(value.type);
    const uint64_t count = bitmap.count - first;
    auto* const keptBits = holder ? static_cast<uint8_t*>(allcWork(world_, octets_for(count))) : nullptr;
    RelayedExtensions kept(world_, value);
    for (uint64_t i = 0; i < count; ++i) {
        if (!bit_at(bitmap.octets(), first + i)) continue;
        record.check_missing(world_);
        const Octets encoding = read_counted(at);
        if (!holder) continue;
        keptBits[i / 8] |= static_cast<uint8_t>(0x80 >> i % 8);
        std::ranges::copy(encoding, kept.add(encoding.size()));
    }
    if (holder) kept.finish(keptBits, count);
    return at;
}

// ---- alternatives (X.696 20) ------------------------------------------------------------------------------

// None when this version of the type doesn't know the tag.
const FieldRecord* Decoder::find_alternative(const TypeRef& type, uint16_t tag) const {
    const auto lookup = static_cast<int64_t>(type->universalTag);
    const unsigned number = lookup > 0 ? find_tag(schema_.table->tagTable + lookup, tag) : 0;
    const FieldRecord* const field = number ? &type.fields()[number - 1] : nullptr;
    if (!field && !extensible(type.record())) fail(world_, Row::TagNotRecognized, TagPair{tag, 0});
    return field == relay_holder(type) ? nullptr : field;
}

const uint8_t* Decoder::decode_choice(const Plan& plan, uint8_t* place, const uint8_t* at) {
    Frame frame(world_, plan.type);
    const ValueRef choice{{schema_, plan.type}, place};
    const NestingLevel nesting(world_, Kind::Choice);
    const RelationScope scope(world_, choice.type);

    const uint8_t* const start = at;
    const uint16_t tag = read_tag(at);
    const FieldRecord* const field = find_alternative(choice.type, tag);
    if (!field) return pass_unknown_alternative(frame, choice, {start, at}, tag);
    const auto index = static_cast<unsigned>(field - choice.type.fields().data());
    frame.enter(*field, index + 1);
    if (removed(*field)) fail(world_, Row::RemovedField);
    zeq_set_uint(world_, place, plan.fieldWidth, index + 1);

    trace_.before_parts(Trace::Category::Index, index);
    if (extension_addition(*field)) {
        within(read_counted(at), Row::ValueMisencoded,
               [&](const uint8_t* contents) { return decode_unusual(field->type, choice.data(), contents); });
    } else {
        at = decode_inner(field->type, choice.data(), at);
    }
    note_decoded(world_, *field, choice.data());
    return at;
}

// The selector stays 0, unless the type can keep the value for relaying.
const uint8_t* Decoder::pass_unknown_alternative(Frame& frame, const ValueRef& choice, Octets tagOctets,
                                                 uint16_t tag) {
    const auto alternatives = choice.type.fields();
    const FieldRecord* const holder = relay_holder(choice.type);
    if (!holder && is_strict() && !alternatives.empty() && extension_addition(alternatives.back())) {
        // Extensions have ascending tags, so this one isn't new.
        const auto lastTags = schema_.type(alternatives.back().type).tags();
        if (!lastTags.empty() && (tag & 0x3FFF) < (lastTags[0] & 0x3FFF))
            fail(world_, Row::TagNotRecognized, TagPair{tag, 0});
    }
    const uint8_t* at = tagOctets.data() + tagOctets.size();
    const Octets encoding = read_counted(at);
    const auto index = holder ? static_cast<unsigned>(holder - alternatives.data()) : 0;
    trace_.before_parts(Trace::Category::Index, index);
    if (holder) {
        frame.enter(*holder, index + 1);
        std::ranges::copy(encoding,
                          relay_alternative(world_, choice, unsigned_of(tagOctets), encoding.size()));
        if (trace_) trace_.relayed(*holder, encoding);
    }
    return at;
}

// ---- elements (X.696 17, 19) ------------------------------------------------------------------------------

// An element takes an octet at least, or never any.
void Decoder::check_quantity(unsigned element, uint64_t count, const uint8_t* at) {
    if (plan_of(element).takesNoInput)
        count_inputless(world_, count);
    else
        need(at, count);
}

const uint8_t* Decoder::decode_elements(const ValueSlot& slot, const uint8_t* at) {
    const TypeRecord& type = slot.type.record();
    Frame frame(world_, &type);
    const NestingLevel nesting(world_, Kind::SequenceOfPointer);
    trace_.before_parts(Trace::Category::Count, 0);

    OerDecodeHandler* const skipper =
        handler_in<OerDecodeFrame>(world_.handlers.oerDecodeHandlers, static_cast<unsigned>(Kind::Skipped));
    const ElementLimit limit = skipper && skipper != _zeq_do_not_supported
                                   ? element_limit(world_, slot, checking_)
                                   : ElementLimit{limit_of(slot), false};
    const uint64_t count = read_quantity(at);
    if (count > limit.kept && !limit.isTruncated && !extensible(type)) fail(world_, Row::SizeViolated, count);
    check_quantity(type.first, count, at);

    const uint64_t kept = std::min(count, limit.kept);
    ElementSink elements(world_, slot, kept, left(at));
    frame.kind = FrameKind::Elements;
    for (uint64_t i = 0; i < kept; ++i) {
        ++frame.number;
        at = decode_inner(type.first, elements.add().place, at);
    }
    elements.finish();
    if (count > kept) at = skip_elements(frame, slot.type.element(), count - kept, at);
    return at;
}

const uint8_t* Decoder::skip_elements(Frame& frame, const TypeRef& element, uint64_t count,
                                      const uint8_t* at) {
    const ValueSlot slot{element};
    OerDecodeFrame skipped{*this, slot, at};
    for (; count > 0; --count) {
        ++frame.number;
        call_handler(world_, world_.handlers.oerDecodeHandlers, static_cast<unsigned>(Kind::Skipped),
                     &skipped);
        if (trace_) trace_.skipped();
    }
    return skipped.at;
}

}  // namespace qorvun::oer
