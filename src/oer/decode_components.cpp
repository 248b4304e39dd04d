// SEQUENCE, SET, CHOICE, SET OF and SEQUENCE OF.
#include "codec/components.h"
#include "codec/element_sink.h"
#include "codec/handlers.h"
#include "codec/limits.h"
#include "codec/relations.h"
#include "core/call.h"
#include "oer/decoder.h"
#include "values/copy.h"

namespace qorvun::oer {

const uint8_t* Decoder::decode_inner(Part& part, uint8_t* place, const uint8_t* at) {
    const uint8_t* const behind = decode_leaf(part, place, at);
    return behind ? behind : decode_other(part, place, at);
}

const uint8_t* Decoder::decode_first(Part& part, uint8_t* place, const uint8_t* at) {
    const bool isNewType = plans_[part.type].form == Form::Unknown;
    static_cast<Shape&>(part) = plan_of(part.type);
    return isNewType ? decode_unusual(part.type, place, at) : decode_inner(part, place, at);
}

// ---- components (X.696 16) --------------------------------------------------------------------------------

// The root, or what an addition brings. Answers whether a component is absent that has a DEFAULT.
[[gnu::always_inline]] inline bool Decoder::decode_parts(Frame& frame, const Plan& plan,
                                                         std::span<Part> parts, uint8_t* record,
                                                         const uint8_t* preamble, const uint8_t*& at) {
    bool lacksDefault = false;
    for (Part& part : parts) {
        if (part.canBeAbsent) {
            if (part.preambleMask && !(preamble[part.preambleOctet] & part.preambleMask)) {
                lacksDefault |= part.hasDefault;
                continue;
            }
            if (part.presenceMask) record[part.presenceOctet] |= part.presenceMask;
        }
        uint8_t* const place = record + part.offset;
        if (const uint8_t* const behind = decode_leaf(part, place, at)) {
            at = behind;
        } else {
            frame.enter(plan.fields[part.index], part.index);  // messages count from 0, as the encoder's do
            if (part.form == Form::Other && removed(plan.fields[part.index])) fail(world_, Row::RemovedField);
            at = decode_other(part, place, at);
        }
        if (part.isReferenced) zeqNewReferenced(world_, plan.fields[part.index], place);
    }
    return lacksDefault;
}

const uint8_t* Decoder::decode_components(const Plan& plan, uint8_t* place, const uint8_t* at) {
    const ValueRef record{{schema_, plan.type}, place};
    Frame frame(world_, plan.type);
    const NestingLevel nesting(world_, record.type.kind());
    const RelationScope scope(world_, record.type);
    trace_.before_parts(Trace::Category::FieldCount, plan.type->count);

    const uint8_t* const preamble = read_bytes(at, plan.preambleOctets).data();
    if (has_fixed_identification(*plan.type)) copy_identification(record);
    std::span<Part> root = plan.parts;
    if (plan.headFields && !plan.isFlat) {
        if (const uint8_t* const behind = decode_head(plan, place, at)) {
            at = behind;
            root = root.subspan(plan.headFields);
        }
    }
    const bool lacksDefault = decode_parts(frame, plan, root, place, preamble, at);
    if (plan.isExtensible && bit_at(preamble, 0)) at = decode_additions(frame, plan, place, at);
    if (lacksDefault || plan.hasDefaults) zeq_setDEFAULT(world_, record);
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
void Decoder::copy_identification(const ValueRef& record) {
    const FieldRecord& field = record.type.fields()[0];
    mark_present(field, record.place, record.type->fieldWidth);
    exer_copy_it(world_, default_of(schema_, field), record.place + field.offset);
}

// An older sender's bitmap is shorter than the additions known here, a newer one's longer.
const uint8_t* Decoder::decode_additions(Frame& frame, const Plan& plan, uint8_t* place, const uint8_t* at) {
    const StringView bitmap = read_bitmap(at);
    uint64_t bit = 0;
    const FieldRecord* missing = nullptr;  // the last mandatory addition that did not come
    const auto check_missing = [&] {
        if (!missing) return;
        frame.enter(*missing, plan.index_of(*missing));
        fail(world_, Row::MandatoryExtensionAbsent, plan.index_of(*missing) + 1);
    };
    for (const Addition& addition : plan.additions) {
        if (bit == bitmap.count) break;
        if (!bit_at(bitmap.octets(), bit++)) {
            if (addition.mandatory) missing = addition.mandatory;
            continue;
        }
        check_missing();
        frame.enter(plan.fields[addition.parts[0].index], addition.parts[0].index);
        within(read_counted(at), Row::ValueMisencoded, [&](const uint8_t* contents) {
            const uint8_t* const preamble = read_bytes(contents, addition.preambleOctets).data();
            decode_parts(frame, plan, addition.parts, place, preamble, contents);
            return contents;
        });
    }
    if (bit == bitmap.count) return at;
    for (uint64_t i = bit; i < bitmap.count; ++i)
        if (bit_at(bitmap.octets(), i)) check_missing();
    return pass_unknown_additions({{schema_, plan.type}, place}, bitmap, bit, at);
}

// A relay-safe value keeps them, with all their bits: the length of the bitmap is signed, too.
const uint8_t* Decoder::pass_unknown_additions(const ValueRef& record, const StringView& bitmap,
                                               uint64_t first, const uint8_t* at) {
    const FieldRecord* const holder = relay_holder(record.type);
    const uint64_t count = bitmap.count - first;
    auto* const keptBits = holder ? static_cast<uint8_t*>(allcWork(world_, octets_for(count))) : nullptr;
    RelayedExtensions kept(world_, record);
    for (uint64_t i = 0; i < count; ++i) {
        if (!bit_at(bitmap.octets(), first + i)) continue;
        const Octets encoding = read_counted(at);
        if (!holder) continue;
        keptBits[i / 8] |= static_cast<uint8_t>(0x80 >> i % 8);
        std::ranges::copy(encoding, kept.add(encoding.size()));
    }
    if (holder) kept.finish(keptBits, count);
    return at;
}

// ---- alternatives (X.696 20) ------------------------------------------------------------------------------

// None: a later version has it. `at` is behind the tag, which an untagged CHOICE inside repeats.
const FieldRecord* Decoder::find_alternative(const TypeRef& type, uint16_t tag, const uint8_t* at) const {
    const FieldRecord* const known = alternative_with(type, tag);
    if (known || extensible(type.record())) return known;
    if (const FieldRecord* const grown = alternative_that_grows(type); grown && read_tag(at) == tag)
        return grown;
    fail(world_, Row::TagNotRecognized, TagPair{tag, 0});
}

const uint8_t* Decoder::decode_choice(const Plan& plan, uint8_t* place, const uint8_t* at) {
    const ValueRef choice{{schema_, plan.type}, place};
    Frame frame(world_, plan.type);
    const NestingLevel nesting(world_, Kind::Choice);
    const RelationScope scope(world_, choice.type);
    Part* const part = left(at) ? plan.usual_alternative(*at) : nullptr;
    return part ? decode_alternative(frame, choice, *part, at + 1)
                : decode_rare_alternative(frame, choice, at);
}

const uint8_t* Decoder::decode_rare_alternative(Frame& frame, const ValueRef& choice, const uint8_t* at) {
    const uint8_t* const start = at;
    const uint16_t tag = read_tag(at);
    const FieldRecord* const field = find_alternative(choice.type, tag, at);
    if (!field) return pass_unknown_alternative(frame, choice, {start, at}, tag);
    Part part = alternative_of(choice.type, *field);
    if (!removed(*field)) return decode_alternative(frame, choice, part, at);
    frame.enter(*field, part.index + 1u);
    fail(world_, Row::RemovedField);
}

[[gnu::always_inline]] inline const uint8_t* Decoder::decode_alternative(Frame& frame, const ValueRef& choice,
                                                                         Part& part, const uint8_t* at) {
    const FieldRecord& field = choice.type.fields()[part.index];
    frame.enter(field, part.index + 1u);
    zeq_set_uint(world_, choice.place, choice.type->fieldWidth, part.index + 1u);
    trace_.before_parts(Trace::Category::Index, part.index);
    uint8_t* const place = choice.place + part.offset;
    if (part.isWrapped) {
        within(read_counted(at), Row::ValueMisencoded, [&](const uint8_t* contents) {
            return plan_of(part.type).is_leaf() ? decode_unusual(part.type, place, contents)
                                                : decode_inner(part, place, contents);
        });
    } else {
        at = decode_inner(part, place, at);
    }
    if (part.isReferenced) zeqNewReferenced(world_, field, place);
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
    Part element{plan_of(type.first), type.first};
    for (uint64_t i = 0; i < kept; ++i) {
        ++frame.number;
        at = decode_inner(element, elements.add().place, at);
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
