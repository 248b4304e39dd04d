// Whatever is remembered is a record in work memory that isn't changed any more, in lists that begin in
// CallState; so a trial that fails forgets it all by putting that back. A scope's own list is in CallState
// while it is the current scope, and in its record at any other time.
#include "codec/relations.h"

#include <utility>

#include "codec/contained.h"
#include "codec/element_sink.h"
#include "codec/xml_conversion.h"
#include "core/kept_path.h"
#include "core/memory/release.h"
#include "core/restore.h"
#include "core/rules.h"
#include "model/constraints.h"
#include "values/likeness.h"
#include "values/object_sets.h"

namespace qorvun {

struct ScopeInfo {
    ScopeInfo* outer;
    ScopeRole role;
    ReferencedField* fields;
};

namespace {

// What selects the contents of an open type: the object of a set whose key field equals a component.
struct Selector {
    const ObjectSetRecord* set = nullptr;
    bool extensible = false;
    const FieldRecord* typeField = nullptr;
    const FieldRecord* keyField = nullptr;
    const FieldRecord* component = nullptr;
    const ScopeInfo* scope = nullptr;
};

// Empty for a relation that can't be resolved: without object sets, outside of scopes, or with several keys.
Selector read_selector(World& world, const ConstraintRecord& record) {
    const ComponentRelation relation = relation_of(world.schema, record);
    const ObjectSetRecord* const set = object_set(world, relation.set);
    if (!set || !world.call.currentScope || !relation.component) return {};
    return {set,
            extensible_set(world, relation.set),
            relation.field,
            relation.keyField,
            relation.component,
            relation.scope_among(world.call.currentScope)};
}

const Follow* find_in(const ReferencedField* referenced, const FieldRecord* component) {
    while (referenced && referenced->field != component) referenced = referenced->next;
    return referenced ? referenced->place : nullptr;
}

constexpr size_t kLeastRoom = 8;

// A copy, so the list itself stays as it is. It has room for as many entries as it cost.
[[gnu::noinline]] ReferencedField* newest_of_each(World& world, const ReferencedField* list) {
    ReferencedField* copy = nullptr;
    for (size_t room = kLeastRoom; list; list = list->next)
        if (!find_in(copy, list->field))
            copy = new_work<ReferencedField>(world, copy, list->field, list->place, ++room);
    return copy;
}

// However many items a scope has, its list stays short for a search, and each item takes little memory.
inline void add_referenced(World& world, const FieldRecord& field, const Follow* place) {
    ReferencedField*& list = world.call.referencedFields;
    if (list && !list->room) list = newest_of_each(world, list);
    list = new_work<ReferencedField>(world, list, &field, place, list ? list->room - 1 : kLeastRoom);
}

// None has come yet: NULL.
const Follow* find_referenced(const World& world, const Selector& selector) {
    const bool isCurrent = selector.scope == world.call.currentScope;
    return find_in(isCurrent ? world.call.referencedFields : selector.scope->fields, selector.component);
}

// The tables hold PDU numbers; decoders count types when the application does. A type that is an open type
// itself doesn't tell what the contents are.
inline int checked_pdu(World& world, int64_t number) {
    const ControlTable& table = *world.schema.table;
    const bool byIndex = world.record->presetDecodingFlags & PRESET_TYPES_BY_INDEX;
    if (byIndex && number > 0 && number <= table.pduCount) number = table.pduMap[number - 1];
    const TypeRef type = require_pdu(world, number, Row::OpenTypePduOutOfRange, true);
    return type.kind() == Kind::OpenType ? 0 : static_cast<int>(number);
}

int selected_pdu(World& world, const Selector& selector, uint8_t* value) {
    const FieldRecord& key = *selector.keyField;
    const TypeRef objectClass = world.type(selector.set->classType), keyType = world.type(key.type);
    const ValueRef component{world.type(selector.component->type), value};
    if (keyType.kind() != Kind::OpenType && !takes_any_value(key)) {
        // A key that would fit any object selects none.
        const bool isAlike = stores_alike(keyType, component.type);
        if (!is_field_of(objectClass, key) || !(isAlike || are_told_apart(component.type, keyType))) return 0;
        void* const object = isAlike ? find_object(world, *selector.set, key, component)
                                     : find_object_in_any_form(world, *selector.set, key, component);
        if (object) return checked_pdu(world, getPduNumber(objectClass, object, *selector.typeField));
    }
    if (!selector.extensible) fail(world, Row::OpenTypePduOutOfRange, 0);
    return 0;
}

}  // namespace

// ---- scopes

void RelationScope::zeqNewScopeInfo(World& world, const TypeRecord& type) {
    CallState& call = world.call;
    if (call.currentScope) call.currentScope->fields = call.referencedFields;
    call.currentScope = new_work<ScopeInfo>(world, call.currentScope, scope_role(type), nullptr);
    call.referencedFields = nullptr;
}

void RelationScope::zeqEndScopeInfo(World& world) {
    CallState& call = world.call;
    call.currentScope->fields = call.referencedFields;
    call.currentScope = call.currentScope->outer;
    call.referencedFields = call.currentScope ? call.currentScope->fields : nullptr;
}

void zeqNewReferenced(World& world, const FieldRecord& field, uint8_t* place) {
    if (!world.call.currentScope) return;
    const ValueRef value = ValueRef{world.type(field.type), place, true}.follow();
    add_referenced(world, field, follow(world, value.place));
}

void note_absent_referenced(World& world, const FieldRecord& field) {
    const CallState& call = world.call;
    // One that came keeps its say.
    if (!call.currentScope || find_in(call.referencedFields, &field)) return;
    add_referenced(world, field,
                   new_work<Follow>(world, nullptr, default_of(world.schema, field).follow().place));
}

// ---- open types

// An open type that stays encoded until the message is complete.
struct ReferencingRecord {
    ReferencingRecord* next;
    TypeRef type;
    const Follow* place;
    const ConstraintRecord* relation;  // none: it must have been decoded by then, for it holds markup
    Selector selector;                 // empty: the PDU is fixed
    const Follow* selecting;           // the component, when it had come before the open type
    const uint8_t* input;              // the encoding where it came in; none: only the open type has it
    const ContextFrame* errorPath;
    uint32_t depth;
    uint32_t piece;  // the number that a copy of its encoding gets among the decoded pieces
    uint32_t encodingRules;
    bool inputIsTemporary;
    bool hadHooks;
};

namespace {

// A copy of the path to the value being decoded.
const ContextFrame* zeqStoreErrorInfo(World& world) {
    const CallState& call = world.call;
    return keep_path(world, call.errorContext, call.referencings ? call.referencings->errorPath : nullptr);
}

void wait_for_end(World& world, const ValueRef& openType, const ConstraintRecord* relation,
                  const Selector& selector, const Follow* selecting, const uint8_t* input = nullptr) {
    CallState& call = world.call;
    if (call.inputIsTemporary) input = nullptr;
    call.referencings = new_work<ReferencingRecord>(
        world, call.referencings, openType.type, follow(world, openType.place), relation, selector, selecting,
        input, zeqStoreErrorInfo(world), call.seqSetDepth, world.decoded.count, world.record->encodingRules,
        call.inputIsTemporary, world.record->userHookTable != nullptr);
}

}  // namespace

int open_type_pdu(World& world, const ValueRef& openType, const uint8_t* input) {
    const uint32_t flags = world.mode.callFlags;
    const ConstraintList list = constraints_of(openType.type).passed_over();
    if (!(flags & AUTOMATIC_ENCDEC) || !list) return 0;
    const ConstraintRecord* relation = &list.front();
    while (!ends_list(*relation) && relation->kind != ZEQ_CK_OPEN_TYPE_PDU &&
           relation->kind != ZEQ_CK_COMPONENT_RELATION)
        ++relation;

    // Who wants encodings kept gets every open type decoded from its encoding.
    const bool atOnce = !(flags & DONT_FREE_ENCODED);
    Selector selector;
    const Follow* selecting = nullptr;
    if (relation->kind == ZEQ_CK_OPEN_TYPE_PDU) {
        if (atOnce) return checked_pdu(world, static_cast<int64_t>(relation->operand.number));
    } else {
        if (relation->kind == ZEQ_CK_COMPONENT_RELATION) selector = read_selector(world, *relation);
        if (!selector.set) return 0;
        selecting = find_referenced(world, selector);
        if (selecting && atOnce) return selected_pdu(world, selector, selecting->address);
    }
    wait_for_end(world, openType, relation, selector, selecting, input);
    return 0;
}

void note_kept_markup(World& world, const ValueRef& openType) {
    if (stores_binary(world)) wait_for_end(world, openType, nullptr, {}, nullptr);
}

void store_decoded(World& world, const ValueRef& openType, int pdunum, void* decoded) {
    OpenTypeRef open(openType);
    zeq_set_uint(world, openType.place, open.pdu_width(), static_cast<uint64_t>(pdunum),
                 Row::UnsignedIntegerTooLong);
    open.set_decoded(decoded);
    const bool hasUserField = openType.type->count == 0 && openType.type->valueSize > sizeof(OpenTypeValue);
    if (hasUserField && world.record->presetDecodingFlags & PRESET_OPEN_TYPE_FIELD)
        store(openType.place + sizeof(OpenTypeValue), world.openTypeUserField);
}

namespace {

int waiting_pdu(World& world, const ReferencingRecord& record) {
    const Selector& selector = record.selector;
    if (!selector.set) return checked_pdu(world, static_cast<int64_t>(record.relation->operand.number));
    const Follow* const selecting = record.selecting ? record.selecting : find_referenced(world, selector);
    uint8_t* value = selecting ? selecting->address : nullptr;
    if (!value && has_default(*selector.component))
        value = default_of(world.schema, *selector.component).follow().place;
    return selected_pdu(world, selector, value);
}

// BER and PER decode what waited as a part of their own walk.
Hooks hooks_for(const World& world, const ReferencingRecord& record) {
    const Coder coder = find_rules(record.encodingRules)->coder;
    const bool isOwn = record.hadHooks && record.encodingRules == world.record->encodingRules &&
                       (coder == Coder::Ber || coder == Coder::Per);
    return isOwn ? Hooks::PassedOver : Hooks::Asked;
}

// PER and OER say how long the contents are, and those of no bits may take an octet. Under the other rules
// the decoder sees to what follows its value, and an application's hook answers for itself.
bool leaves_octets(const ReferencingRecord& record, uint64_t bits, uint64_t octets) {
    const Coder coder = find_rules(record.encodingRules)->coder;
    return (coder == Coder::Per || coder == Coder::Oer) && !record.hadHooks &&
           octets > std::max<uint64_t>((bits + 7) / 8, 1);
}

void decode_waiting(World& world, const ReferencingRecord& record) {
    CallState& call = world.call;
    const Restore path(call.errorContext);
    const Restore depth(call.seqSetDepth);
    const Restore temporary(call.inputIsTemporary);
    call.errorContext = record.errorPath;
    call.seqSetDepth = record.depth;
    call.inputIsTemporary = record.inputIsTemporary;

    const ValueRef openType{record.type, record.place->address};
    if (!record.relation) {
        if (!openType.place || !OpenTypeRef(openType).decoded()) fail(world, Row::ValueMisencoded);
        return;
    }
    OpenTypeRef open(openType);
    // A value that refers to the input needs no encoding beside it, which an encoder would send in its place.
    // But a decode hook may change what it is given.
    const Hooks hooks = hooks_for(world, record);
    const UserHookTable* const table = hooks == Hooks::Asked ? world.record->userHookTable : nullptr;
    const uint8_t* const input = table && table->decode && !table->nested ? nullptr : record.input;
    const std::span<const uint8_t> encoding(input ? input : open.encoding(),
                                            open.encoding() ? open.length() : 0);
    const int pdunum = waiting_pdu(world, record);
    if (!pdunum || encoding.empty()) return;

    void* decoded = nullptr;
    const ContainedString* const strings = call.containedStrings;
    call.inputReferenced = false;
    const uint64_t bits =
        zeqDecodeInternalType(world, record.encodingRules, pdunum, encoding, &decoded, 0, hooks);
    if (!decoded) return;
    if (world.mode.callFlags & OLD_STRICT_ENCODING_DECODING_RULES &&
        leaves_octets(record, bits, encoding.size()))
        fail(world, Row::ValueMisencoded);
    store_decoded(world, openType, pdunum, decoded);
    if ((call.inputReferenced && !input) || world.mode.callFlags & DONT_FREE_ENCODED) return;
    if (!octets_in_input(world, record.type, {record.inputIsTemporary})) {
        // At once, or each level of open types that wait would hold a copy of all that lies inside it. But
        // the checker is still to read the strings of contained values, which may lie there.
        const bool isReleased =
            call.containedStrings == strings && release_decoded_piece(world, record.piece, open.encoding());
        if (!isReleased) release_when_complete(world, open.encoding());
    }
    open.set_encoding(nullptr, 0);
}

}  // namespace

void zeqDecodeRestOfOpenType(World& world) {
    // What is decoded here may hold open types that wait in their turn.
    while (ReferencingRecord* newest = std::exchange(world.call.referencings, nullptr)) {
        ReferencingRecord* first = nullptr;
        while (newest) {
            ReferencingRecord* const next = std::exchange(newest->next, first);
            first = std::exchange(newest, next);
        }
        for (; first; first = first->next) decode_waiting(world, *first);
    }
}

}  // namespace qorvun
