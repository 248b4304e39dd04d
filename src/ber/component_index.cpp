#include "ber/component_index.h"

#include <algorithm>

#include "ber/tags.h"
#include "core/plans.h"

namespace qorvun::ber {

namespace {

struct ComponentIndex {
    uint32_t first;              // of the type's components
    const ComponentIndex* next;  // in the same bucket
    std::span<const TagOwner> owners;
};

// An untagged CHOICE begins as its alternatives do, and a deferred value as that which it holds.
void collect(const World& world, const TypeRef& type, uint16_t component, WorkVec<TagOwner>& owners) {
    if (const auto tags = type.tags(); !tags.empty()) return owners.push_back({tags[0], component});
    if (is_fixed_open_type(type.kind()))
        if (const TypeRef held = deferred_type(world, type)) return collect(world, held, component, owners);
    if (type.family() != Family::Choice) return;
    const FieldRecord* const holder = relay_holder(type);
    for (const FieldRecord& alternative : type.fields())
        if (&alternative != holder) collect(world, type.schema().type(alternative.type), component, owners);
}

const ComponentIndex* build(World& world, const TypeRef& type, const ComponentIndex* next) {
    const WorkMark mark = world.work.mark;
    WorkVec<TagOwner> owners(world, type->count);
    const FieldRecord* const holder = relay_holder(type);
    for (const FieldRecord& field : type.fields())
        if (&field != holder)
            collect(world, type.schema().type(field.type),
                    static_cast<uint16_t>(&field - type.fields().data()), owners);
    std::ranges::sort(owners);

    const auto* const index = new (lasting_room(world, sizeof(ComponentIndex)))
        ComponentIndex{type->first, next, lasting_copy(world, owners.data(), owners.size())};
    release_work(world, mark);
    return index;
}

}  // namespace

std::span<const TagOwner> tag_owners(World& world, const TypeRef& type) {
    // Types that differ in their tags or in how they are held have the same components, and one index.
    const ComponentIndex** const buckets = plans_of<const ComponentIndex*>(world, counts_types(world));
    const ComponentIndex*& bucket = buckets[type->first % world.schema.table->typeCount];
    const ComponentIndex* index = bucket;
    while (index && index->first != type->first) index = index->next;
    if (!index) index = bucket = build(world, type, bucket);
    return index->owners;
}

size_t find_indexed(World& world, const TypeRef& type, uint16_t tag) {
    const std::span<const TagOwner> owners = tag_owners(world, type);
    const auto owner = std::ranges::lower_bound(owners, tag, {}, &TagOwner::tag);
    return owner != owners.end() && owner->tag == tag ? owner->component : kNone;
}

}  // namespace qorvun::ber
