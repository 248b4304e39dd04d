// SEQUENCE, SET, CHOICE, SET OF and SEQUENCE OF.
#include <algorithm>

#include "ber/component_search.h"
#include "ber/decoder.h"
#include "codec/components.h"
#include "codec/element_sink.h"
#include "codec/limits.h"
#include "codec/relations.h"
#include "core/call.h"

namespace qorvun::ber {

// ---- components -------------------------------------------------------------------------------------------

const uint8_t* Decoder::decode_component(const ValueRef& parent, Frame& frame, const FieldRecord& field,
                                         const uint8_t* at, Header header) {
    frame.enter(field, static_cast<unsigned>(&field - parent.type.fields().data()) + 1);
    if (removed(field)) {
        report(world_, Row::RemovedField);
        return skip_unknown(at, header);
    }
    mark_present(field, parent.place, parent.type->fieldWidth);
    uint8_t* const place = parent.place + field.offset;
    at = decode_inner(target_of(field.type, place), at, header);
    note_decoded(world_, field, place);
    return at;
}

// What no component accepts. The message names the one that is due.
const uint8_t* Decoder::pass_unexpected(const TypeRef& type, Frame& frame, size_t next, const uint8_t* start,
                                        Header header) {
    const auto fields = type.fields();
    const uint16_t tag = header.extent.tag();
    frame.child = nullptr;
    frame.number = 0;
    if (tag == 0) {
        // end-of-contents octets, which have been reported
    } else if (next < fields.size() && mandatory_in_root(fields[next])) {
        const TypeRef due = type.schema().type(fields[next].type);
        frame.enter(fields[next], static_cast<unsigned>(next + 1));
        const Frame named(world_, &due.record());
        if (due.tags().empty())
            report(world_, Row::TagNotRecognized, TagPair{tag, 0});
        else
            report(world_, Row::TagMismatch, TagPair{tag, due.tags()[0]});
    } else {
        report(world_, Row::TagNotRecognized, TagPair{tag, 0});
    }
    return skip_unknown(start, header);
}

// An extension that this version doesn't know. A relay-safe value keeps it; strict decoding refuses it only
// where a SEQUENCE would lose it.
const uint8_t* Decoder::pass_extension(const ValueRef& value, RelayedExtensions*& kept, const uint8_t* start,
                                       Header header) {
    const bool keeps = relay_holder(value.type);
    if (!keeps && value.type.kind() != Kind::Set &&
        world_.mode.callFlags & OLD_STRICT_ENCODING_DECODING_RULES)
        report(world_, Row::TagNotRecognized, TagPair{header.extent.tag(), 0});
    const uint8_t* const behind = skip_unknown(start, header, keeps);
    if (!keeps) return behind;
    if (!kept) kept = new_work<RelayedExtensions>(world_, world_, value);
    const auto size = static_cast<size_t>(behind - start);
    memcpy(kept->add(size), start, size);
    return behind;
}

// Most values have their components in the order of the type, though not all that it knows. Where anything is
// different, the rest is left to the functions below.
const uint8_t* Decoder::decode_components(Target target, const uint8_t* at, Extent extent) {
    const TypeRecord& type = target.type();
    Frame frame(world_, &type);
    require_constructed(extent);
    trace(type_of(target), at, extent);
    const NestingLevel nesting(world_, type_of(target).kind());
    const RelationScope scope(world_, type_of(target));
    uint8_t* const place = new_place(target);

    const FieldRecord* const first = schema_.table->fields + type.first;
    const FieldRecord* const end = first + target.plan->plainComponents;
    const FieldRecord* next = first;
    unsigned absent = 0;  // the flags of all components that are
    for (; next != end && at != extent.end; ++next) {
        frame.child = next;
        ++frame.number;
        const uint8_t* behind = decode_usual(target_of(next->type, place + next->offset), at, extent.end);
        if (!behind) {
            const FieldRecord* const found = find_due(type, next, end, *at, absent);
            if (!found) break;
            frame.enter(*found, static_cast<unsigned>(found - first) + 1);
            behind = decode_due(target_of(found->type, place + found->offset), at, extent.end);
            if (!behind) break;
            next = found;
        }
        at = behind;
        mark_present(*next, place, type.fieldWidth);
    }

    if (at == extent.end && !extent.is(Encoding::Indefinite) && at != cutEnd_) {
        constexpr unsigned kLookedAt = ZEQ_FIELD_ADDITION | ZEQ_FIELD_IN_GROUP | ZEQ_FIELD_REFERENCED;
        const FieldRecord* const last = first + type.count;
        const FieldRecord* rest = next;
        for (; rest != last && !mandatory_in_root(*rest); ++rest) absent |= rest->flags;
        if (rest == last && !(absent & kLookedAt)) {
            if (absent & ZEQ_FIELD_REMOVED) zeq_setDEFAULT(world_, value_of(target, place));
            return at;
        }
    }
    const ValueRef value = value_of(target, place);
    const Reached reached{next, at, !absent};
    return value.type.kind() == Kind::Set ? decode_rest_of_set(value, frame, extent, reached)
                                          : decode_rest_of_seq(value, frame, extent, reached);
}

// The component from `next` on that a value with this identifier is; those before it are absent. NULL when
// that needs a closer look, such as in a SET, where all may still come.
const FieldRecord* Decoder::find_due(const TypeRecord& type, const FieldRecord* next, const FieldRecord* end,
                                     uint8_t identifier, unsigned& absent) {
    const bool isSet = type.kind == ZEQ_KIND_SET;
    for (; next != end; ++next) {
        const DecodePlan& plan = plans_.known(next->type);
        if (!plan.firstIdentifier) {
            const bool begins =
                plan.form == Form::Any || (plan.form == Form::Choice && plan.alternatives[identifier]);
            return begins && !isSet ? next : nullptr;
        }
        if (((plan.firstIdentifier ^ identifier) & ~kConstructed) == 0) return next;
        if (isSet || mandatory_in_root(*next)) return nullptr;
        absent |= next->flags;
    }
    return nullptr;
}

// That component, unless its header is such that it may be a fault of the whole level.
const uint8_t* Decoder::decode_due(Target component, const uint8_t* at, const uint8_t* limit) {
    if (const uint8_t* const behind = decode_usual(component, at, limit)) return behind;
    Header header;
    if (!read_usual_header(at, limit, header)) return nullptr;
    if (component.plan->form == Form::Any) {
        position_ = at;
        if (const uint8_t* const behind = decode_usual_string(component, at, header.extent.end))
            return behind;
    }
    return decode_value(component, at, header.contents, header.extent);
}

const uint8_t* Decoder::decode_rest_of_seq(const ValueRef& value, Frame& frame, const Extent& extent,
                                           const Reached& reached) {
    auto [next, at, isComplete] = reached;
    const TypeRef& type = value.type;
    const std::span fields = type.fields();
    const FieldRecord* const end = fields.data() + fields.size();
    const FieldRecord* const holder = relay_holder(type);
    RelayedExtensions* kept = nullptr;
    for (Header header; (header = read_next(at, extent)).contents;) {
        const uint16_t tag = header.extent.tag();
        if (next == end || next == holder || !schema_.type(next->type).begins_with(tag)) {
            isComplete = false;
            const auto first = static_cast<size_t>(next - fields.data());
            const auto [found, index] = find_next_component(world_, type, first, tag);
            next = fields.data() + index;
            if (found != Found::Component) {
                at = found == Found::Extension ? pass_extension(value, kept, at, header)
                                               : pass_unexpected(type, frame, first, at, header);
                continue;
            }
        }
        at = decode_component(value, frame, *next++, at, header);
    }
    if (!isComplete || next != end)
        close_components(world_, frame, value,
                         {.next = static_cast<unsigned>(next - fields.data()), .additions = Closing::Groups});
    if (kept) kept->finish();
    return close_level(at, extent);
}

// Components of a SET may come in any order, so those that came are noted.
const uint8_t* Decoder::decode_rest_of_set(const ValueRef& value, Frame& frame, const Extent& extent,
                                           const Reached& reached) {
    const FieldRecord* next = reached.next;
    const uint8_t* at = reached.at;
    const TypeRef& type = value.type;
    const std::span fields = type.fields();
    const FieldRecord* const end = fields.data() + fields.size();
    const FieldRecord* const holder = relay_holder(type);
    RelayedExtensions* kept = nullptr;
    bool unknownAdditions = false;

    ComponentSet came(world_, fields.size());
    came.add_all_before(static_cast<size_t>(next - fields.data()));

    for (Header header; (header = read_next(at, extent)).contents;) {
        const uint16_t tag = header.extent.tag();
        if (next == end || next == holder || !schema_.type(next->type).begins_with(tag)) {
            const auto [found, index] = find_any_component(world_, type, tag);
            if (found != Found::Component) {
                at = found == Found::Extension ? pass_extension(value, kept, at, header)
                                               : pass_unexpected(type, frame, fields.size(), at, header);
                unknownAdditions = true;
                continue;
            }
            next = fields.data() + index;
        }
        const FieldRecord& field = *next++;
        const auto index = static_cast<size_t>(&field - fields.data());
        if (!came.has(index)) {
            came.add(index);
            at = decode_component(value, frame, field, at, header);
        } else {
            frame.enter(field, static_cast<unsigned>(index + 1));
            report(world_, Row::FieldRepeated, index + 1);
            at = skip_unknown(at, header);
        }
    }
    close_components(world_, frame, value, {.came = &came, .unknownAdditions = unknownAdditions});
    if (kept) kept->finish();
    return close_level(at, extent);
}

// ---- alternatives -----------------------------------------------------------------------------------------

inline Decoder::Target Decoder::select(Target choice, uint8_t* place, Frame& frame, unsigned number) {
    const TypeRecord& type = choice.type();
    const FieldRecord& field = schema_.table->fields[type.first + number - 1];
    frame.enter(field, number);
    zeq_set_uint(world_, place, type.fieldWidth, number);
    return target_of(field.type, place + type.dataOffset);
}

const uint8_t* Decoder::decode_alternative(Target choice, unsigned number, const uint8_t* at,
                                           const uint8_t* end) {
    position_ = at;
    Frame frame(world_, choice.plan->type);
    const NestingLevel nesting(world_, Kind::Choice);
    const RelationScope scope(world_, type_of(choice));
    const Target alternative = select(choice, new_place(choice), frame, number);
    const uint8_t* behind = decode_usual(alternative, at, end);
    if (!behind) behind = decode_unusual(alternative, at, end);
    note_decoded(world_, *frame.child, alternative.place);
    return behind;
}

// An untagged CHOICE has the identifier of its alternative.
const uint8_t* Decoder::decode_choice(Target target, const uint8_t* at, Extent extent) {
    const TypeRef type = type_of(target);
    Frame frame(world_, &type.record());
    const bool isTagged = !type.tags().empty();
    if (isTagged) require_constructed(extent);
    trace(type, at, extent);
    const NestingLevel nesting(world_, Kind::Choice);
    const RelationScope scope(world_, type);
    uint8_t* const place = new_place(target);

    const uint8_t* const start = isTagged ? at : position_;
    const Header header = isTagged ? read_header(at, extent.end) : Header{at, extent};
    if (const unsigned number = find_alternative(target, *start, header.extent.tag())) {
        const Target alternative = select(target, place, frame, number);
        at = decode_inner(alternative, start, header);
        note_decoded(world_, *frame.child, alternative.place);
    } else {
        at = pass_alternative(value_of(target, place), frame, start, header);
    }
    return isTagged ? close_wrapper(start, at, extent) : at;
}

// From 1; 0: this version of the type has none with that tag.
unsigned Decoder::find_alternative(Target choice, uint8_t identifier, uint16_t tag) {
    if (const unsigned number = choice.plan->alternatives[identifier]) return number;
    const TypeRef type = type_of(choice);
    const auto [found, index] = find_any_component(world_, type, tag);
    const bool isHere = found == Found::Component && !removed(type.fields()[index]);
    return isHere ? static_cast<unsigned>(index + 1) : 0;
}

const uint8_t* Decoder::pass_alternative(const ValueRef& choice, Frame& frame, const uint8_t* start,
                                         const Header& header) {
    const TypeRef& type = choice.type;
    const auto [found, index] = find_any_component(world_, type, header.extent.tag());
    if (found == Found::Nothing) return pass_unexpected(type, frame, type->count, start, header);
    if (found == Found::Extension) return pass_unknown_alternative(choice, start, header);
    frame.enter(type.fields()[index], static_cast<unsigned>(index + 1));
    report(world_, Row::RemovedField);
    return skip_unknown(start, header);
}

// The selector stays 0, unless the type can keep the value for relaying.
const uint8_t* Decoder::pass_unknown_alternative(const ValueRef& choice, const uint8_t* start,
                                                 Header header) {
    const TypeRef& type = choice.type;
    const auto alternatives = type.fields();
    const uint16_t tag = header.extent.tag();
    const bool relays = relay_holder(type);
    if (!relays && world_.mode.callFlags & OLD_STRICT_ENCODING_DECODING_RULES && !alternatives.empty() &&
        extension_addition(alternatives.back())) {
        // Extensions have ascending tags, so this one isn't new.
        const auto lastTags = type.schema().type(alternatives.back().type).tags();
        if (!lastTags.empty() && tag_number(tag) < tag_number(lastTags[0]))
            report(world_, Row::TagNotRecognized, TagPair{tag, 0});
    }
    const uint8_t* const behind = skip_unknown(start, header, relays);
    if (relays) {
        const auto size = static_cast<size_t>(behind - start);
        memcpy(relay_alternative(world_, choice, tag, size), start, size);
    }
    return behind;
}

// ---- elements ---------------------------------------------------------------------------------------------

namespace {

// Hops from one short identifier to the next. kNone when there is anything else, which decoding will see to.
uint64_t count_elements(const uint8_t* at, const Extent& extent) {
    uint64_t count = 0;
    for (; at != extent.end; ++count) {
        if (extent.end - at < 2 || (at[0] & kLongForm) == kLongForm) return kNone;
        if (at[0] == 0) return at[1] == 0 && extent.is(Encoding::Indefinite) ? count : kNone;
        uint64_t length = at[1];
        at += 2;
        if (length >= kIndefinite) {
            unsigned octets = length & 0x7F;
            if (octets == 0 || octets > 4 || octets > extent.end - at) return kNone;
            for (length = 0; octets > 0; --octets) length = length << 8 | *at++;
        }
        if (length > static_cast<uint64_t>(extent.end - at)) return kNone;
        at += length;
    }
    return extent.is(Encoding::Indefinite) ? kNone : count;
}

}  // namespace

const uint8_t* Decoder::decode_elements(Target target, const uint8_t* at, Extent extent) {
    const ValueSlot slot = slot_of(target);
    Frame frame(world_, &target.type(), FrameKind::Elements);
    require_constructed(extent);
    trace(slot.type, at, extent);
    const NestingLevel nesting(world_, Kind::SequenceOfPointer);
    const bool isArray = slot.type.traits().storage <= Storage::Pointer;
    const auto [limit, isTruncated] = element_limit(world_, slot, checking_);

    const uint64_t count = isArray ? count_elements(at, extent) : kNone;
    ElementSink elements(world_, slot, count == kNone ? kNone : std::min(count, limit), extent.end - at);
    const DecodePlan& element = plans_.known(target.type().first);
    uint64_t kept = 0;
    for (const uint64_t counted = count == kNone ? 0 : std::min(count, limit); kept != counted; ++kept) {
        if (*at != element.firstIdentifier && element.form != Form::Choice) break;
        ++frame.number;
        const Target place{&element, elements.add().place};
        const uint8_t* const behind = decode_usual(place, at, extent.end);
        at = behind ? behind : decode_unusual(place, at, extent.end);
    }
    if (has_more(at, extent))
        at = decode_rest_of_elements(frame, elements, {kept, limit}, element, at, extent);
    elements.finish();
    if (static_cast<uint64_t>(frame.number) > limit && !isTruncated && !extensible(target.type()))
        report(world_, Row::SizeViolated, frame.number);
    return close_level(at, extent);
}

// Elements that weren't counted, have another tag or exceed the limit.
const uint8_t* Decoder::decode_rest_of_elements(Frame& frame, ElementSink& elements, Kept kept,
                                                const DecodePlan& element, const uint8_t* at,
                                                const Extent& extent) {
    const std::span<const uint16_t> tags = TypeRef(schema_, element.type).tags();
    for (Header header; (header = read_next(at, extent)).contents;) {
        ++frame.number;
        if (!tags.empty() && tags[0] != header.extent.tag()) {
            if (header.extent.tag()) report(world_, Row::TagMismatch, TagPair{header.extent.tag(), tags[0]});
            at = skip_unknown(at, header);
        } else if (kept.count == kept.limit) {
            at = skip_unknown(at, header);
        } else {
            at = decode_inner({&element, elements.add().place}, at, header);
            ++kept.count;
        }
    }
    return at;
}

}  // namespace qorvun::ber
