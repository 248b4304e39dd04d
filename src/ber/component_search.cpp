#include "ber/component_search.h"

#include <algorithm>

#include "ber/component_index.h"
#include "ber/tags.h"
#include "core/call.h"
#include "core/memory/memory.h"

namespace qorvun::ber {

namespace {

// Without a tag of its own.
bool is_deferred(const TypeRef& type) {
    return type.tags().empty() && is_fixed_open_type(type.kind());
}

// A deferred value begins as that which it holds. None: the table doesn't tell.
TypeRef seen_through(const World& world, TypeRef type) {
    while (type && is_deferred(type)) type = deferred_type(world, type);
    return type;
}

// ANY and open types without a tag of their own: their values begin in any way.
bool begins_anyhow(const World& world, const TypeRef& component) {
    if (!component.tags().empty()) return false;
    const TypeRef type = seen_through(world, component);
    if (!type) return true;
    const Family family = type.family();
    return type.tags().empty() && (family == Family::Any || family == Family::OpenType);
}

// An unknown tag may be an alternative that a later version has, also of an untagged CHOICE inside.
bool may_have_unknown_alternatives(const World& world, const TypeRef& component) {
    if (!component.tags().empty()) return false;
    const TypeRef type = seen_through(world, component);
    if (!type || !type.tags().empty() || type.family() != Family::Choice) return false;
    return extensible(type.record()) || std::ranges::any_of(type.fields(), [&](const FieldRecord& field) {
               return may_have_unknown_alternatives(world, type.schema().type(field.type));
           });
}

// Whether the type knows a value that begins with the tag. An untagged CHOICE begins as its alternatives do.
bool accepts(World& world, const TypeRef& component, uint16_t tag) {
    if (!component.tags().empty()) return component.begins_with(tag);
    const TypeRef type = seen_through(world, component);
    if (!type) return true;
    if (!type.tags().empty()) return type.begins_with(tag);
    if (type.family() != Family::Choice) return begins_anyhow(world, type);
    if (type->count > kFewComponents && find_indexed(world, type, tag) != kNone) return true;
    const FieldRecord* const holder = relay_holder(type);
    return std::ranges::any_of(type.fields(), [&](const FieldRecord& alternative) {
        return &alternative != holder && accepts(world, type.schema().type(alternative.type), tag);
    });
}

// The index behind which unknown extensions may stand; kNone when the type doesn't tell.
size_t extension_start(const TypeRef& type) {
    const auto fields = type.fields();
    if (const FieldRecord* const holder = relay_holder(type))
        return static_cast<size_t>(holder - fields.data()) + 1;
    constexpr unsigned kListedInExtParms = 0xF800;
    if (type->dataOffset & kListedInExtParms && type.schema().extParms) {
        const auto* lists = reinterpret_cast<const uint16_t*>(type.schema().extParms[7]);
        return lists[type->universalTag + fields.size()] - 1u;
    }
    const auto first = std::ranges::find_if(fields, extension_addition);
    return first == fields.end() ? kNone : static_cast<size_t>(first - fields.begin());
}

// Whether an addition of a later version may stand at this index. A CHOICE that can't keep it would lose it,
// and leaves it to a deferred alternative, unless that is decoded at once.
bool may_be_addition(const World& world, const TypeRef& parent, size_t index) {
    if (!extensible(parent.record())) return false;
    if (parent.family() == Family::Choice)
        return relay_holder(parent) || (world.mode.isDecoder && world.mode.callFlags & IGNORE_DEFER_DECODING);
    const size_t start = parent.kind() == Kind::Set ? 0 : extension_start(parent);
    return start == kNone || index >= start;
}

// Nobody looks into a deferred component that must come, so it may hold anything but such an addition.
bool holds_anything(const World& world, const TypeRef& parent, const FieldRecord& field) {
    return is_deferred(parent.schema().type(field.type)) && !can_be_absent(field) && !removed(field) &&
           !may_be_addition(world, parent, static_cast<size_t>(&field - parent.fields().data()));
}

}  // namespace

ComponentSearch find_next_component(World& world, const TypeRef& type, size_t next, uint16_t tag) {
    const auto fields = type.fields();
    const FieldRecord* const holder = relay_holder(type);
    const FieldRecord* unknown = nullptr;
    size_t i = next;
    for (; i < fields.size(); ++i) {
        if (&fields[i] == holder) continue;
        const TypeRef component = type.schema().type(fields[i].type);
        if (accepts(world, component, tag)) return {Found::Component, i};
        if (!unknown &&
            (may_have_unknown_alternatives(world, component) || holds_anything(world, type, fields[i])))
            unknown = &fields[i];
        if (mandatory_in_root(fields[i])) break;
    }
    if (unknown) return {Found::Component, static_cast<size_t>(unknown - fields.data())};
    if (!extensible(type.record())) return {Found::Nothing, next};

    const size_t start = extension_start(type);
    if (holder && next == fields.size() && next > start && !is_set(world, kExtensionsAnywhere))
        return {Found::Nothing, next};  // the root goes on behind the extensions, and is complete
    if (start == kNone) {
        // Behind the root an addition may begin as what had to come before: it can't be that once more.
        size_t first = i == fields.size() ? next : 0;
        while (first > 0 && !mandatory_in_root(fields[first - 1])) --first;
        const bool isKnown = std::ranges::any_of(fields.subspan(first), [&](const FieldRecord& field) {
            const TypeRef component = type.schema().type(field.type);
            return !is_deferred(component) && !begins_anyhow(world, component) &&
                   accepts(world, component, tag);
        });
        return {isKnown ? Found::Nothing : Found::Extension, next};
    }
    return start > i ? ComponentSearch{Found::Nothing, next}
                     : ComponentSearch{Found::Extension, std::max(next, start)};
}

ComponentSearch find_any_component(World& world, const TypeRef& type, uint16_t tag) {
    if (type->count > kFewComponents)
        if (const size_t index = find_indexed(world, type, tag); index != kNone)
            return {Found::Component, index};
    const auto fields = type.fields();
    const FieldRecord* const holder = relay_holder(type);
    const FieldRecord* anyhow = nullptr;
    const FieldRecord* unknown = nullptr;
    const FieldRecord* deferred = nullptr;
    for (const FieldRecord& field : fields) {
        if (&field == holder) continue;
        const TypeRef component = type.schema().type(field.type);
        if (!component.tags().empty() && !component.begins_with(tag)) continue;  // most are told by this
        if (begins_anyhow(world, component)) {
            if (!anyhow) anyhow = &field;
        } else if (accepts(world, component, tag)) {
            return {Found::Component, static_cast<size_t>(&field - fields.data())};
        } else if (!unknown && may_have_unknown_alternatives(world, component)) {
            unknown = &field;
        } else if (!deferred && holds_anything(world, type, field)) {
            deferred = &field;
        }
    }
    if (const FieldRecord* const last = anyhow ? anyhow : unknown ? unknown : deferred)
        return {Found::Component, static_cast<size_t>(last - fields.data())};
    return {extensible(type.record()) ? Found::Extension : Found::Nothing, 0};
}

const uint8_t* alternatives_by_octet(World& world, const TypeRef& choice) {
    constexpr size_t kOctets = 256;
    auto* const alternatives = static_cast<uint8_t*>(memset(lasting_room(world, kOctets), 0, kOctets));
    for (const TagOwner& owner : tag_owners(world, choice)) {
        if (tag_number(owner.tag) >= kLongForm) continue;
        const size_t index = find_any_component(world, choice, owner.tag).index;
        if (index >= UINT8_MAX || removed(choice.fields()[index])) continue;
        for (const bool isConstructed : {false, true})
            alternatives[short_identifier(owner.tag, isConstructed)] = static_cast<uint8_t>(index + 1);
    }
    return alternatives;
}

}  // namespace qorvun::ber
