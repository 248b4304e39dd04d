// What ties a value to a PDU or to the objects of a set: type constraints on open types (X.680 51.6), table
// constraints and component relations (X.682 10).
//
// A value that no object holds may belong to a later version of an extensible set. Decoders take it; an
// encoder must be told to.
#include "constraints/checker.h"
#include "core/call.h"
#include "core/rules.h"
#include "values/object_sets.h"

namespace qorvun {

namespace {

bool is_decoding(const World& world) {
    return world.record->runningOperation == ZEQ_DECODING;
}

// Under the octet encoding rules that of a NULL is empty (X.696 15).
bool has_encoding(const World& world, const OpenTypeRef& open) {
    if (open.length()) return open.encoding();
    const Rules* const rules = open.decoded() ? nullptr : find_rules(world.record->encodingRules);
    return rules && rules->coder == Coder::Oer;
}

// The tables hold PDU numbers; values hold type indexes when the application counts so.
int64_t number_in_values(const World& world, int64_t pdunum) {
    const ControlTable& table = *world.schema.table;
    const bool byIndex = world.record->presetDecodingFlags & PRESET_TYPES_BY_INDEX;
    return byIndex && pdunum > 0 && pdunum <= table.pduCount ? table.pduMap[pdunum - 1] : pdunum;
}

int64_t number_in_tables(const World& world, int64_t number) {
    const ControlTable& table = *world.schema.table;
    if (!(world.record->presetDecodingFlags & PRESET_TYPES_BY_INDEX)) return number;
    return std::find(table.pduMap, table.pduMap + table.pduCount, number) - table.pduMap + 1;
}

// Such a type doesn't tell what the contents are.
bool names_open_type(const World& world, int64_t number) {
    const TypeRef type = find_pdu(world, number, true);
    return type && type.kind() == Kind::OpenType;
}

bool takes_unknown_values(const Check& check) {
    const World& world = check.world;
    if (is_decoding(world)) return true;
    if (world.record->runningOperation == ZEQ_ENCODING)
        return world.mode.callFlags & ZEQ_AUTO_ENCODE_WITHOUT_CHECKING_CONSTRAINT;
    return !check.strict() && !is_set(world, kExactObjectSets);
}

// One field of the objects of a set.
class Column {
public:
    Column(const Check& check, unsigned set, const FieldRecord& field)
        : world_(check.world),
          set_(*object_set(world_, set)),
          field_(field),
          type_(world_.type(field.type)) {}

    // It belongs to an object inside of the objects. Of those only type fields are read; any other value
    // fits.
    bool is_inner() const { return !is_field_of(world_.type(set_.classType), field_); }
    bool is_unique() const { return field_.flags & ZEQ_FIELD_UNIQUE && !is_inner(); }
    bool takes_any_value() const { return qorvun::takes_any_value(field_); }
    Kind kind() const { return type_.kind(); }

    // The type that an object names; among several, the wanted one.
    int64_t number_in(void* object, int64_t wanted) const {
        const TypeRef objectClass = world_.type(set_.classType);
        const int64_t first = number_in_values(world_, getPduNumber(objectClass, object, field_));
        if (first == wanted || !wanted) return first;
        return number_in_values(world_,
                                getPduNumber(objectClass, object, field_, number_in_tables(world_, wanted)));
    }

    // The value has been followed.
    bool holds(void* object, const ValueRef& value) const {
        if (!object || !value.place) return false;
        if (kind() == Kind::TypeField) {
            if (value.type.kind() != Kind::OpenType) return true;
            const int64_t number = OpenTypeRef(value).pdu_number();
            return number_in(object, number) == number;
        }
        if (is_inner()) return true;
        const ValueRef own = object_field(world_.type(set_.classType), object, field_);
        if (!own.place) return false;
        if (kind() == Kind::OpenType && value.type.kind() == Kind::OpenType)
            return same_contents(OpenTypeRef(own), OpenTypeRef(value));
        return stores_alike(type_, value.type) ? same_key(world_, own, value)
                                               : same_in_any_form(world_, value, own);
    }

    // The first object that holds the value.
    void* find(const ValueRef& value) const {
        if (kind() == Kind::TypeField || kind() == Kind::OpenType || is_inner())
            return first_that([&](void* object) { return holds(object, value); });
        return find_object_in_any_form(world_, set_, field_, value);
    }

    template <class Wanted>
    void* first_that(Wanted wanted) const {
        for (const InfoObjectNode* node = set_.first; node; node = node->next)
            if (node->value && wanted(node->value)) return node->value;
        return nullptr;
    }

private:
    // What is still encoded can't be compared.
    bool same_contents(const OpenTypeRef& own, const OpenTypeRef& open) const {
        if (!open.decoded()) return has_encoding(world_, open);
        const TypeRef type = find_pdu(world_, open.pdu_number(), true);
        if (!type || !own.decoded() || number_in_values(world_, own.pdu_number()) != open.pdu_number())
            return false;
        return same_key(world_, ValueRef{type, own.decoded()}.follow(),
                        ValueRef{type, open.decoded()}.follow());
    }

    World& world_;
    const ObjectSetRecord& set_;
    const FieldRecord& field_;
    TypeRef type_;
};

// Whether an open type may be what an object's type field says. If so, its contents are checked.
bool accept_contents(const Check& check, const Column& column, void* object, const ValueRef& value) {
    const World& world = check.world;
    OpenTypeRef open(value);
    if (!is_decoding(world) && open.decoded() && !has_encoding(world, open)) {
        const int64_t number = column.number_in(object, open.pdu_number());
        if (number != open.pdu_number() && !names_open_type(world, number)) return false;
    }
    // The one thing that the checker writes: applications that decode open types themselves go by it.
    if (is_decoding(world) && !open.pdu_number() && !check.checker.partial()) {
        const int64_t number = column.number_in(object, 0);
        if (fits_unsigned(static_cast<uint64_t>(number), open.pdu_width())) open.set_pdu_number(number);
    }
    if (!has_encoding(world, open)) check.checker.check_decoded(*check.frame, open);
    return true;
}

}  // namespace

void* Checker::object_with(unsigned set, const FieldRecord& field, const ValueRef& key) {
    if (found_.key == key.place && found_.field == &field && found_.set == set) return found_.object;
    const ObjectSetRecord* const objects = object_set(world_, set);
    found_ = {set, &field, key.place, objects ? find_object(world_, *objects, field, key) : nullptr};
    return found_.object;
}

bool Checker::look_up(const Plan& plan, uint8_t* place, bool inParent) {
    const auto& [others, relation] = *plan.lookup;
    const ValueRef value = ValueRef{plan.type, place, inParent}.follow();
    if (!value.place || (others.form != Test::Always && !others.passes(place))) return false;
    if (!relation.component) return object_with(relation.set, *relation.keyField, value);

    const ValueRef* const key =
        scope_ ? find_referenced(*relation.scope_among(scope_), *relation.component) : nullptr;
    const auto* const object = static_cast<uint8_t*>(
        key && key->place ? object_with(relation.set, *relation.keyField, *key) : nullptr);
    if (!object) return false;
    const uint8_t* const field = object + relation.field->offset;
    if (value.type.kind() != Kind::OpenType)
        return value.count_field() == zeq_get_uint(field, value.type->fieldWidth);

    const OpenTypeRef open(value);
    if (open.pdu_number() != number_in_values(world_, load<uint16_t>(field)) || open.encoding()) return false;
    Frame frame(world_, &plan.type.record());
    visit_decoded(frame, open);
    return true;
}

bool check_open_type_pdu(const Check& check, const ConstraintRecord& record) {
    if (check.held.type.kind() != Kind::OpenType) return true;
    const OpenTypeRef open(check.value());
    const int64_t expected = number_in_values(check.world, low_half(record));
    check.pending.note(Row::TypeConstraintViolated, static_cast<uint64_t>(open.pdu_number()));
    if (has_encoding(check.world, open) || names_open_type(check.world, expected)) return true;
    if (open.pdu_number() != expected) return is_decoding(check.world) && !open.decoded();
    check.checker.check_decoded(*check.frame, open);
    return true;
}

bool checkTableConstraint(const Check& check, const ConstraintRecord& record) {
    const ValueRef value = check.value();
    const bool isOpenType = value.type.kind() == Kind::OpenType;
    const ObjectSetRecord* const set = object_set(check.world, high_half(record));
    if (!set || (isOpenType && has_encoding(check.world, OpenTypeRef(value)))) return true;

    const Column column(check, high_half(record), check.world.schema.field(low_half(record)));
    const bool member = (column.takes_any_value() ? set->first != nullptr : column.find(value) != nullptr) ||
                        (takes_unknown_values(check) && extensible_set(check.world, high_half(record)));
    if (member && isOpenType) check.checker.check_decoded(*check.frame, OpenTypeRef(value));
    check.pending.note(Row::TableConstraintViolated);
    return member;
}

bool checkComponentRelation(const Check& check, const ConstraintRecord& record, const ValueRef& referenced) {
    const ComponentRelation relation = relation_of(check.world.schema, record);
    const ObjectSetRecord* const set = object_set(check.world, relation.set);
    if (!set) return true;
    const Column keys(check, relation.set, *relation.keyField), column(check, relation.set, *relation.field);
    if (column.takes_any_value() && set->first) return true;

    const ValueRef value = check.value();
    const bool selectsType = column.kind() == Kind::TypeField && value.type.kind() == Kind::OpenType;
    const auto accepts = [&](void* object) {
        return selectsType ? accept_contents(check, column, object, value) : column.holds(object, value);
    };
    const bool anyKeyFits = keys.takes_any_value() || keys.kind() == Kind::OpenType;
    void* const first = anyKeyFits         ? keys.first_that([](void*) { return true; })
                        : referenced.place ? keys.find(referenced)
                                           : nullptr;
    if (first && accepts(first)) return true;
    const auto also_fits = [&](void* object) {
        return object != first && (anyKeyFits || keys.holds(object, referenced)) && accepts(object);
    };
    if (first && !keys.is_unique() && keys.first_that(also_fits)) return true;

    // No later version of the set can bring a second object with a UNIQUE value that it has already.
    const bool isExtensible = extensible_set(check.world, relation.set);
    const bool isTaken = !is_set(check.world, kExactObjectSets) && isExtensible &&
                         ((first && keys.is_unique()) || (column.is_unique() && column.find(value)));
    check.pending.note(isTaken ? Row::ExtensibleRelationViolated : Row::ComponentRelationViolated);
    return isExtensible && !isTaken && takes_unknown_values(check);
}

}  // namespace qorvun
