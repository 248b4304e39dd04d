#include "values/object_sets.h"

#include <new>
#include <utility>

#include "core/call.h"
#include "core/memory/memory.h"
#include "core/start_up.h"
#include "qorvun/link.h"
#include "qorvun/values.h"
#include "values/compare.h"
#include "values/key_index.h"
#include "values/likeness.h"

namespace qorvun {

namespace {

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

// Comparing raises when a key is malformed. The API has no call around it that would catch that.
template <class Body>
int run_quietly(World& world, Body body) {
    return run_call(world, {.operation = ZEQ_CHECKING, .errorRoutine = raise_quietly, .isService = true},
                    body);
}

// Why an object can't be told from others by this key.
int key_fault(const ValueRef& key) {
    if (!key.place) return ZEQ_NOT_SUPPORTED;
    if (key.type.family() == Family::EncodedOid)
        return string_of(key).count ? ZEQ_SUCCESS : ZEQ_NOT_SUPPORTED;
    if (key.type.family() != Family::Choice) return ZEQ_SUCCESS;
    const Alternative alternative = selected(key);
    return alternative.number ? key_fault(alternative.value.follow()) : ZEQ_BAD_SELECTOR;
}

size_t count_objects(const ObjectSetRecord& set) {
    size_t count = 0;
    for (const InfoObjectNode* node = set.first; node; node = node->next) ++count;
    return count;
}

KeyIndex* make_index(const World& world, const ObjectSetRecord& set, const FieldRecord& field, void* memory,
                     size_t capacity) {
    auto* const index = new (memory) KeyIndex(field, capacity);
    const TypeRef objectClass = world.type(set.classType);
    for (InfoObjectNode* node = set.first; node; node = node->next) {
        const ValueRef key = node->value ? object_field(objectClass, node->value, field) : ValueRef{};
        if (key.place) index->add(hash_of(key), node);
    }
    return index;
}

// ---- the world's own copy

KeyIndex* own_index(const ObjectSetRecord& set) {
    return static_cast<KeyIndex*>(set.index);
}

bool has_first_table(const World& world) {
    return world.objectSetsOf == world.schema.table;
}

bool has_own_copy(const World& world) {
    return has_first_table(world) && world.objectSetTable &&
           world.objectSetTable != world.schema.table->objectSets;
}

const ObjectSetRecord* sets_in_use(const World& world) {
    return has_own_copy(world) ? world.objectSetTable : world.schema.table->objectSets;
}

void release_sets(const World& world, ObjectSetRecord* sets) {
    for (unsigned i = 0; i < world.objectSetCount; ++i) {
        for (InfoObjectNode* node = sets[i].first; node;) {
            InfoObjectNode* const next = node->next;
            world.internalFree(node);
            node = next;
        }
        if (sets[i].index) world.internalFree(sets[i].index);
    }
    world.internalFree(sets);
}

void zeqFreeInfoObjectSetMemory(ZeqGlobal* record) {
    World& world = *world_of(record);
    release_sets(world, const_cast<ObjectSetRecord*>(std::exchange(world.objectSetTable, nullptr)));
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

// Gives a set whose class has a UNIQUE field an index with room for one more object.
bool make_room_in_index(const World& world, ObjectSetRecord& set) {
    const FieldRecord* const field = unique_field(world.type(set.classType));
    if (!field || (set.index && !own_index(set)->is_full())) return true;
    const size_t capacity = count_objects(set) + 1;
    void* const memory = world.internalMalloc(KeyIndex::size_for(capacity));
    if (!memory) return false;
    void* const full = std::exchange(set.index, make_index(world, set, *field, memory, capacity));
    if (full) world.internalFree(full);
    return true;
}

int loadInfoObjectSetTable(World& world) {
    const ControlTable& table = *world.schema.table;
    auto* const sets =
        static_cast<ObjectSetRecord*>(world.internalMalloc(table.objectSetCount * sizeof(ObjectSetRecord)));
    if (!sets) return ZEQ_OUT_OF_MEMORY;
    for (unsigned i = 0; i < table.objectSetCount; ++i) {
        sets[i] = {};
        sets[i].classType = table.objectSets[i].classType;
    }
    int code = ZEQ_SUCCESS;
    for (unsigned i = 0; i < table.objectSetCount && !code; ++i)
        code = !copy_list(world, sets[i], table.objectSets[i].first) ? ZEQ_OBJECTS_NOT_COPIED
               : !make_room_in_index(world, sets[i])                 ? ZEQ_OUT_OF_MEMORY
                                                                     : ZEQ_SUCCESS;
    if (code) {
        release_sets(world, sets);
        return code;
    }
    world.objectSetTable = sets;
    world.terminationHook = zeqFreeInfoObjectSetMemory;
    return ZEQ_SUCCESS;
}

// ---- looking up

[[gnu::noinline]] const KeyIndex* new_generated_index(World& world, const ObjectSetRecord& set,
                                                      const FieldRecord& field) {
    const ControlTable& table = *world.schema.table;
    if (!world.keyIndexes) {
        world.keyIndexes =
            static_cast<const KeyIndex**>(lasting_room(world, table.objectSetCount * sizeof(void*)));
        std::fill_n(world.keyIndexes, table.objectSetCount, nullptr);
    }
    const size_t count = count_objects(set);
    KeyIndex* const index =
        make_index(world, set, field, lasting_room(world, KeyIndex::size_for(count)), count);
    index->next = std::exchange(world.keyIndexes[&set - table.objectSets], index);
    return index;
}

inline const KeyIndex* index_on(World& world, const ObjectSetRecord& set, const FieldRecord& field) {
    const bool isOwn = has_own_copy(world);
    const KeyIndex* index = isOwn              ? own_index(set)
                            : world.keyIndexes ? world.keyIndexes[&set - world.schema.table->objectSets]
                                               : nullptr;
    while (index && index->field != &field) index = index->next;
    return index || isOwn ? index : new_generated_index(world, set, field);
}

// Without an index, one object after the other.
[[gnu::noinline]] void* search(World& world, const ObjectSetRecord& set, const KeyIndex* index,
                               const FieldRecord& field, const ValueRef& value) {
    if (!value.place) return nullptr;
    const auto hasKey = [&](const InfoObjectNode& node) {
        return node.value &&
               same_key(world, object_field(world.type(set.classType), node.value, field), value);
    };
    const InfoObjectNode* node = index ? index->find(hash_of(value), hasKey) : set.first;
    while (!index && node && !hasKey(*node)) node = node->next;
    return node ? node->value : nullptr;
}

ObjectSetRecord* set_to_change(World* world, int number, const void* object, int& code) {
    code = ZEQ_BAD_ARGUMENT;
    if (!world || !object || number < 1 || number > world->schema.table->objectSetCount) return nullptr;
    const auto i = static_cast<unsigned>(number - 1);
    code = !world->objectSets           ? ZEQ_INCOMPATIBLE_TABLE
           : !extensible_set(*world, i) ? ZEQ_SET_NOT_EXTENSIBLE
           : has_own_copy(*world)       ? ZEQ_SUCCESS
                                        : loadInfoObjectSetTable(*world);
    return code ? nullptr : const_cast<ObjectSetRecord*>(&world->objectSetTable[i]);
}

}  // namespace

const ObjectSetRecord* object_set(const World& world, unsigned number) {
    return world.objectSets && number < world.schema.table->objectSetCount ? &sets_in_use(world)[number]
                                                                           : nullptr;
}

bool extensible_set(const World& world, unsigned number) {
    return has_first_table(world) && world.objectSetFlags &&
           world.objectSetFlags[2 * number] & ZEQ_OBJECT_SET_EXTENSIBLE;
}

ValueRef object_field(const TypeRef& objectClass, void* object, const FieldRecord& field) {
    if (is_present(field, static_cast<const uint8_t*>(object), objectClass->fieldWidth))
        return key_of(objectClass, object, field);
    return has_default(field) ? default_of(objectClass.schema(), field).follow() : ValueRef{};
}

bool same_key(World& world, const ValueRef& a, const ValueRef& b) {
    const ValueCursor first{a}, second{b};
    return a.place && zeq_compare_them(world.record, &first, &second) == 0;
}

void* find_object(World& world, const ObjectSetRecord& set, const FieldRecord& field, const ValueRef& value) {
    const KeyIndex* const index = index_on(world, set, field);
    if (!index || !value.place || !is_its_own_hash(value.type))
        return search(world, set, index, field, value);
    const InfoObjectNode* const node =
        index->find(value.count_field(), [](const InfoObjectNode&) { return true; });
    return node ? node->value : nullptr;
}

void* find_object_in_any_form(World& world, const ObjectSetRecord& set, const FieldRecord& field,
                              const ValueRef& value) {
    if (!value.place) return nullptr;
    if (stores_alike(world.type(field.type), value.type)) return find_object(world, set, field, value);
    for (const InfoObjectNode* node = set.first; node; node = node->next) {
        const ValueRef key =
            node->value ? object_field(world.type(set.classType), node->value, field) : ValueRef{};
        if (key.place && same_in_any_form(world, value, key)) return node->value;
    }
    return nullptr;
}

namespace {

// No relation names a field that lies deeper.
constexpr unsigned kMostClasses = 8;

// Whether the field belongs to a class that is nested so many levels inside of this one.
bool leads_to(const TypeRef& objectClass, const FieldRecord& typeField, unsigned levels) {
    if (!levels) return is_field_of(objectClass, typeField);
    return std::ranges::any_of(objectClass.fields(), [&](const FieldRecord& field) {
        const TypeRef type = objectClass.schema().type(field.type);
        return type.kind() == Kind::InfoObject && leads_to(type, typeField, levels - 1);
    });
}

int64_t number_in_field(const TypeRef& objectClass, void* object, const FieldRecord& typeField) {
    const ValueRef value = object_field(objectClass, object, typeField);
    if (!value.place) return 0;
    return value.type.kind() == Kind::OpenType ? OpenTypeRef(value).pdu_number()
                                               : load<uint16_t>(value.place);
}

// What a field of an object holds, as nodes. For one object there is none; `single` becomes its node.
const InfoObjectNode* nodes_in(const ValueRef& inner, const FieldRecord& field, InfoObjectNode& single) {
    single = {nullptr, inner.place, nullptr, 0};
    if (!inner.place || !in_addition_group(field)) return &single;
    return behind_pointer(inner.type.record()) ? reinterpret_cast<const InfoObjectNode*>(inner.place)
                                               : load<const InfoObjectNode*>(inner.place);
}

int64_t number_inside(const TypeRef& objectClass, void* object, const FieldRecord& typeField, int64_t wanted,
                      unsigned levels) {
    if (!object) return 0;
    if (!levels) return number_in_field(objectClass, object, typeField);
    int64_t first = 0;
    for (const FieldRecord& field : objectClass.fields()) {
        const TypeRef type = objectClass.schema().type(field.type);
        if (type.kind() != Kind::InfoObject || !leads_to(type, typeField, levels - 1)) continue;
        InfoObjectNode single;
        const InfoObjectNode* node = nodes_in(object_field(objectClass, object, field), field, single);
        for (; node; node = node->next) {
            const int64_t number = number_inside(type, node->value, typeField, wanted, levels - 1);
            if (number && (!wanted || number == wanted)) return number;
            if (!first) first = number;
        }
    }
    return first;
}

}  // namespace

// The nearest class with the field counts: the objects of a class may refer to each other in a circle.
int64_t getPduNumber(const TypeRef& objectClass, void* object, const FieldRecord& typeField, int64_t wanted) {
    unsigned levels = 0;
    while (levels < kMostClasses && !leads_to(objectClass, typeField, levels)) ++levels;
    return levels < kMostClasses ? number_inside(objectClass, object, typeField, wanted, levels) : 0;
}

}  // namespace qorvun

using namespace qorvun;

void zeqInitObjectSetInfo(ZeqGlobal* record, uint8_t* flags) {
    World& world = *world_to_link(record);
    if (const auto releaseCopy = std::exchange(world.terminationHook, nullptr)) releaseCopy(record);
    world.objectSets = true;
    world.objectSetsOf = world.schema.table;
    world.objectSetCount = world.schema.table->objectSetCount;
    world.objectSetFlags = flags;
    world.objectSetTable = world.schema.table->objectSets;
}

InfoObjectNode* zeqGetInfoObjectSet(ZeqGlobal* record, int set) {
    const World* const world = world_of(record);
    if (!world || set < 1 || set > world->schema.table->objectSetCount) return nullptr;
    return sets_in_use(*world)[set - 1].first;
}

void* zeqGetInfoObject(ZeqGlobal* record, int set, void* key) {
    World* const world = world_of(record);
    const ObjectSetRecord* const found =
        world && key && set > 0 ? object_set(*world, static_cast<unsigned>(set - 1)) : nullptr;
    const FieldRecord* const field = found ? unique_field(world->type(found->classType)) : nullptr;
    if (!field) return nullptr;

    const KeyIndex* index = nullptr;  // when there is no memory for one, the search does without
    run_quietly(*world, [&](World& w) {
        index = index_on(w, *found, *field);
        return 0;
    });
    void* object = nullptr;
    run_quietly(*world, [&](World& w) {
        object = search(w, *found, index, *field, {w.type(field->type), static_cast<uint8_t*>(key)});
        return 0;
    });
    return object;
}

int zeqAddInfoObject(ZeqGlobal* record, int number, void* object) {
    World* const world = world_of(record);
    int code;
    ObjectSetRecord* const set = set_to_change(world, number, object, code);
    if (!set) return code;

    const TypeRef objectClass = world->type(set->classType);
    const FieldRecord* const first = unique_field(objectClass);
    const bool relaxed = (record->encodingFlags | record->decodingFlags) & ZEQ_RELAXED;
    if (first && (code = key_fault(key_of(objectClass, object, *first)))) return code;
    code = run_quietly(*world, [&](World& w) -> int {
        for (const FieldRecord& field : objectClass.fields()) {
            const bool counts = unique(field) && (&field == first || !relaxed);
            if (counts && find_object(w, *set, field, key_of(objectClass, object, field)))
                return ZEQ_OBJECT_EXISTS;
        }
        return ZEQ_SUCCESS;
    });
    if (code) return code == ZEQ_OBJECT_EXISTS || code == ZEQ_OUT_OF_MEMORY ? code : ZEQ_NOT_SUPPORTED;

    if (!make_room_in_index(*world, *set)) return ZEQ_OUT_OF_MEMORY;
    auto* const node = static_cast<InfoObjectNode*>(world->internalMalloc(sizeof(InfoObjectNode)));
    if (!node) return ZEQ_OUT_OF_MEMORY;
    *node = {set->first, object, nullptr, 0};
    if (first) own_index(*set)->add(hash_of(key_of(objectClass, object, *first)), node);
    if (set->first) set->first->prev = node;
    set->first = node;
    return ZEQ_SUCCESS;
}

int zeqRemoveInfoObject(ZeqGlobal* record, int number, void* object) {
    World* const world = world_of(record);
    int code;
    ObjectSetRecord* const set = set_to_change(world, number, object, code);
    if (!set) return code;

    InfoObjectNode* node = nullptr;
    if (KeyIndex* const index = own_index(*set)) {
        const TypeRef objectClass = world->type(set->classType);
        const ValueRef key = key_of(objectClass, object, *index->field);
        if ((code = key_fault(key))) return code;
        node = index->find(hash_of(key), [&](const InfoObjectNode& n) { return n.value == object; });
        if (!node) return ZEQ_OBJECT_NOT_FOUND;
        index->remove(hash_of(key), node);
    } else {
        for (node = set->first; node && node->value != object;) node = node->next;
        if (!node) return ZEQ_OBJECT_NOT_FOUND;
    }
    (node->prev ? node->prev->next : set->first) = node->next;
    if (node->next) node->next->prev = node->prev;
    world->internalFree(node);
    return ZEQ_SUCCESS;
}
