#include "values/object_sets.h"

#include <functional>
#include <new>
#include <string_view>
#include <unordered_map>

#include "core/errors/return_codes.h"
#include "qorvun/link.h"
#include "qorvun/values.h"

namespace qorvun {

namespace {

constexpr int kNotEnabled = 7, kBadSelector = 9, kNoKey = 25, kListNotCopied = 49, kDuplicate = 50,
              kNotInSet = 52, kNotExtensible = 53;

// ---- keys

const FieldRecord* unique_field(const TypeRef& objectClass) {
    for (const FieldRecord& field : objectClass.fields())
        if (unique(field)) return &field;
    return nullptr;
}

ValueRef key_of(const TypeRef& objectClass, void* object, const FieldRecord& field) {
    const TypeRef type = objectClass.schema().type(field.type);
    return ValueRef{type, static_cast<uint8_t*>(object) + field.offset, true}.follow();
}

bool same_value(World& world, const ValueRef& a, const ValueRef& b) {
    return zeqCmpObjects(a.place, b.place, const_cast<TypeRecord*>(&a.type.record()), world.record, 0) == 1;
}

// Equal values have equal hashes. Kinds that are rare as keys share one.
uint64_t hash_of(const ValueRef& key) {
    if (!key.place) return 0;
    switch (key.type.family()) {
        case Family::Integer:
            return key.count_field();
        case Family::EncodedOid: {
            const StringView octets = string_of(key);
            return std::hash<std::string_view>{}(
                {reinterpret_cast<const char*>(octets.octets()), octets.count});
        }
        case Family::Choice: {
            const Alternative alternative = selected(key);
            return alternative.number ? alternative.number + hash_of(alternative.value.follow()) : 0;
        }
        default:
            return 0;
    }
}

// Why an object can't be told from others by this key.
int key_fault(const ValueRef& key) {
    if (!key.place) return kNoKey;
    if (key.type.family() == Family::EncodedOid) return string_of(key).count ? kSuccess : kNoKey;
    if (key.type.family() != Family::Choice) return kSuccess;
    const Alternative alternative = selected(key);
    return alternative.number ? key_fault(alternative.value.follow()) : kBadSelector;
}

// ---- the world's own copy

// Memory that lives as long as the world.
template <class T>
struct WorldAllocator {
    using value_type = T;

    explicit WorldAllocator(const World& world) : take(world.internalMalloc), give(world.internalFree) {}
    template <class U>
    WorldAllocator(const WorldAllocator<U>& other) : take(other.take), give(other.give) {}

    T* allocate(size_t count) {
        void* const memory = take(count * sizeof(T));
        return memory ? static_cast<T*>(memory) : throw std::bad_alloc();
    }
    void deallocate(T* memory, size_t) { give(memory); }
    bool operator==(const WorldAllocator&) const = default;

    void* (*take)(uint64_t);
    void (*give)(void*);
};

using Index = std::unordered_multimap<uint64_t, InfoObjectNode*, std::hash<uint64_t>, std::equal_to<>,
                                      WorldAllocator<std::pair<const uint64_t, InfoObjectNode*>>>;

Index* index_of(const ObjectSetRecord& set) {
    return static_cast<Index*>(set.index);
}

bool has_own_copy(const World& world) {
    return world.objectSetTable && world.objectSetTable != world.schema.table->objectSets;
}

void release_sets(const World& world, ObjectSetRecord* sets) {
    for (unsigned i = 0; i < world.schema.table->objectSetCount; ++i) {
        for (InfoObjectNode* node = sets[i].first; node;) {
            InfoObjectNode* const next = node->next;
            world.internalFree(node);
            node = next;
        }
        if (Index* index = index_of(sets[i])) {
            index->~Index();
            world.internalFree(index);
        }
    }
    world.internalFree(sets);
}

void zeqFreeInfoObjectSetMemory(ZeqGlobal* record) {
    World& world = *world_of(record);
    if (has_own_copy(world)) release_sets(world, const_cast<ObjectSetRecord*>(world.objectSetTable));
    world.objectSetTable = nullptr;
}

bool copy_list(const World& world, ObjectSetRecord& set, const InfoObjectNode* original) {
    InfoObjectNode** link = &set.first;
    InfoObjectNode* previous = nullptr;
    for (; original; original = original->next) {
        auto* node = static_cast<InfoObjectNode*>(world.internalMalloc(sizeof(InfoObjectNode)));
        if (!node) return false;
        *node = {nullptr, original->value, previous, original->mark};
        *link = previous = node;
        link = &node->next;
    }
    return true;
}

void build_index(const World& world, ObjectSetRecord& set) {
    const TypeRef objectClass = world.type(set.classType);
    const FieldRecord* const field = unique_field(objectClass);
    if (!field) return;
    const WorldAllocator<Index> allocator(world);
    auto* const index = new (WorldAllocator(allocator).allocate(1)) Index(allocator);
    set.index = index;
    for (InfoObjectNode* node = set.first; node; node = node->next)
        if (node->value) index->emplace(hash_of(key_of(objectClass, node->value, *field)), node);
}

int loadInfoObjectSetTable(World& world) {
    const ControlTable& table = *world.schema.table;
    auto* const sets =
        static_cast<ObjectSetRecord*>(world.internalMalloc(table.objectSetCount * sizeof(ObjectSetRecord)));
    if (!sets) return kOutOfMemory;
    for (unsigned i = 0; i < table.objectSetCount; ++i) {
        sets[i] = {};
        sets[i].classType = table.objectSets[i].classType;
    }
    int code = kSuccess;
    try {
        for (unsigned i = 0; i < table.objectSetCount && !code; ++i) {
            if (!copy_list(world, sets[i], table.objectSets[i].first)) code = kListNotCopied;
            build_index(world, sets[i]);
        }
    } catch (const std::bad_alloc&) {
        code = kOutOfMemory;
    }
    if (code) {
        release_sets(world, sets);
        return code;
    }
    world.objectSetTable = sets;
    world.terminationHook = zeqFreeInfoObjectSetMemory;
    return kSuccess;
}

// ---- looking up

InfoObjectNode* find_node(World& world, const ObjectSetRecord& set, const FieldRecord& field,
                          const ValueRef& value) {
    const TypeRef objectClass = world.type(set.classType);
    if (const Index* index = index_of(set); index && &field == unique_field(objectClass)) {
        for (auto [entry, end] = index->equal_range(hash_of(value)); entry != end; ++entry)
            if (same_value(world, key_of(objectClass, entry->second->value, field), value))
                return entry->second;
        return nullptr;
    }
    for (InfoObjectNode* node = set.first; node; node = node->next) {
        if (!node->value) continue;
        const ValueRef key = object_field(objectClass, node->value, field);
        if (key.place && same_value(world, key, value)) return node;
    }
    return nullptr;
}

ObjectSetRecord* set_to_change(World* world, int number, const void* object, int& code) {
    code = kBadArgument;
    if (!world || !object || number < 1 || number > world->schema.table->objectSetCount) return nullptr;
    const auto i = static_cast<unsigned>(number - 1);
    code = !world->objectSets           ? kNotEnabled
           : !extensible_set(*world, i) ? kNotExtensible
           : has_own_copy(*world)       ? kSuccess
                                        : loadInfoObjectSetTable(*world);
    return code ? nullptr : const_cast<ObjectSetRecord*>(&world->objectSetTable[i]);
}

}  // namespace

const ObjectSetRecord* object_set(const World& world, unsigned number) {
    return world.objectSetTable && number < world.schema.table->objectSetCount ? &world.objectSetTable[number]
                                                                               : nullptr;
}

bool extensible_set(const World& world, unsigned number) {
    return world.objectSetFlags && world.objectSetFlags[2 * number] & 0x4;
}

ValueRef object_field(const TypeRef& objectClass, void* object, const FieldRecord& field) {
    if (is_present(field, static_cast<const uint8_t*>(object), objectClass->fieldWidth))
        return key_of(objectClass, object, field);
    return has_default(field) ? default_of(objectClass.schema(), field).follow() : ValueRef{};
}

void* find_object(World& world, const ObjectSetRecord& set, const FieldRecord& field, const ValueRef& value) {
    const InfoObjectNode* const node = find_node(world, set, field, value);
    return node ? node->value : nullptr;
}

namespace {

// Several objects in one field: nodes of the next node's and an object's address.
int64_t number_in_list(const TypeRef& objectClass, const InfoObjectNode* node, const FieldRecord& typeField,
                       int64_t wanted) {
    int64_t first = 0;
    for (; node; node = node->next) {
        const int64_t number = getPduNumber(objectClass, node->value, typeField, wanted);
        if (number == wanted && wanted) return wanted;
        if (!first) first = number;
    }
    return first;
}

}  // namespace

int64_t getPduNumber(const TypeRef& objectClass, void* object, const FieldRecord& typeField, int64_t wanted) {
    if (!object) return 0;
    const std::span<const FieldRecord> fields = objectClass.fields();
    if (&typeField >= fields.data() && &typeField < fields.data() + fields.size()) {
        const ValueRef value = object_field(objectClass, object, typeField);
        if (!value.place) return 0;
        return value.type.kind() == Kind::OpenType ? load<int32_t>(value.place) : load<uint16_t>(value.place);
    }
    for (const FieldRecord& field : fields) {
        if (objectClass.schema().type(field.type).kind() != Kind::InfoObject) continue;
        const ValueRef inner = object_field(objectClass, object, field);
        if (!inner.place) continue;
        const int64_t number =
            in_addition_group(field)
                ? number_in_list(inner.type, load<const InfoObjectNode*>(inner.place), typeField, wanted)
                : getPduNumber(inner.type, inner.place, typeField, wanted);
        if (number) return number;
    }
    return 0;
}

}  // namespace qorvun

using namespace qorvun;

void zeqInitObjectSetInfo(ZeqGlobal* record, uint8_t* flags) {
    World& world = *world_of(record);
    world.objectSets = true;
    world.objectSetFlags = flags;
    world.objectSetTable = world.schema.table->objectSets;
}

InfoObjectNode* zeqGetInfoObjectSet(ZeqGlobal* record, int set) {
    const World* const world = world_of(record);
    if (!world || set < 1 || set > world->schema.table->objectSetCount) return nullptr;
    const ObjectSetRecord* const sets =
        world->objectSetTable ? world->objectSetTable : world->schema.table->objectSets;
    return sets[set - 1].first;
}

void* zeqGetInfoObject(ZeqGlobal* record, int set, void* key) {
    World* const world = world_of(record);
    const ObjectSetRecord* const found =
        world && key && set > 0 ? object_set(*world, static_cast<unsigned>(set - 1)) : nullptr;
    const FieldRecord* const field = found ? unique_field(world->type(found->classType)) : nullptr;
    if (!field) return nullptr;
    return find_object(*world, *found, *field, {world->type(field->type), static_cast<uint8_t*>(key)});
}

int zeqAddInfoObject(ZeqGlobal* record, int number, void* object) {
    World* const world = world_of(record);
    int code;
    ObjectSetRecord* const set = set_to_change(world, number, object, code);
    if (!set) return code;

    const TypeRef objectClass = world->type(set->classType);
    const FieldRecord* const first = unique_field(objectClass);
    const bool relaxed = (record->encodingFlags | record->decodingFlags) & ZEQ_RELAXED;
    for (const FieldRecord& field : objectClass.fields()) {
        if (!unique(field) || (&field != first && relaxed)) continue;
        const ValueRef key = key_of(objectClass, object, field);
        if (&field == first && (code = key_fault(key))) return code;
        if (find_node(*world, *set, field, key)) return kDuplicate;
    }

    auto* const node = static_cast<InfoObjectNode*>(world->internalMalloc(sizeof(InfoObjectNode)));
    if (!node) return kOutOfMemory;
    *node = {set->first, object, nullptr, 0};
    try {
        if (first) index_of(*set)->emplace(hash_of(key_of(objectClass, object, *first)), node);
    } catch (const std::bad_alloc&) {
        world->internalFree(node);
        return kOutOfMemory;
    }
    if (set->first) set->first->prev = node;
    set->first = node;
    return kSuccess;
}

int zeqRemoveInfoObject(ZeqGlobal* record, int number, void* object) {
    World* const world = world_of(record);
    int code;
    ObjectSetRecord* const set = set_to_change(world, number, object, code);
    if (!set) return code;

    InfoObjectNode* node = nullptr;
    if (Index* const index = index_of(*set)) {
        const TypeRef objectClass = world->type(set->classType);
        const ValueRef key = key_of(objectClass, object, *unique_field(objectClass));
        if ((code = key_fault(key))) return code;
        auto [entry, end] = index->equal_range(hash_of(key));
        while (entry != end && entry->second->value != object) ++entry;
        if (entry == end) return kNotInSet;
        node = entry->second;
        index->erase(entry);
    } else {
        for (node = set->first; node && node->value != object;) node = node->next;
        if (!node) return kNotInSet;
    }
    (node->prev ? node->prev->next : set->first) = node->next;
    if (node->next) node->next->prev = node->prev;
    world->internalFree(node);
    return kSuccess;
}
