// Constraints as the control table holds them: lists of records, each a kind, an operand, and the operator
// that joins it to the record behind it. What they mean for a value is the checker's business; here they are
// only read. The kinds and their operands are those of qorvun/table.h, ZEQ_CK_...
#pragma once

#include "model/fields.h"
#include "model/type.h"

namespace qorvun {

enum class Operator : uint8_t {
    Last = ZEQ_OP_LAST,                  // ends the list
    Intersection = ZEQ_OP_INTERSECTION,  // this record and what follows
    Union = ZEQ_OP_UNION,
    Except = ZEQ_OP_EXCEPT,           // the next record is an excluded set
    Complement = ZEQ_OP_COMPLEMENT,   // so is this one; of ZEQ_CK_NONE, that is ALL EXCEPT
    PassedOver = ZEQ_OP_PASSED_OVER,  // at the head of a list: for the encoding rules only
};

inline Operator operator_of(const ConstraintRecord& record) {
    return static_cast<Operator>(record.op);
}
inline bool ends_list(const ConstraintRecord& record) {
    return operator_of(record) == Operator::Last;
}

// An operand may hold two numbers.
inline unsigned low_half(const ConstraintRecord& record) {
    return record.operand.number & 0xFFFF;
}
inline unsigned high_half(const ConstraintRecord& record) {
    return static_cast<uint32_t>(record.operand.number) >> 16;
}

// ---- lists

// The records from one to the end of its list: for (const ConstraintRecord& record : list).
class ConstraintList {
public:
    ConstraintList() = default;
    explicit ConstraintList(const ConstraintRecord* first) : first_(first) {}

    explicit operator bool() const { return first_; }
    const ConstraintRecord& front() const { return *first_; }
    ConstraintList rest() const { return ConstraintList(ends_list(*first_) ? nullptr : first_ + 1); }

    // Without the records at its head that only the encoding rules read.
    ConstraintList passed_over() const {
        const ConstraintRecord* record = first_;
        while (record && operator_of(*record) == Operator::PassedOver) ++record;
        return ConstraintList(record);
    }

    // A list is its own iterator.
    ConstraintList begin() const { return *this; }
    ConstraintList end() const { return {}; }
    const ConstraintRecord& operator*() const { return front(); }
    ConstraintList& operator++() { return *this = rest(); }
    bool operator==(const ConstraintList&) const = default;

private:
    const ConstraintRecord* first_ = nullptr;
};

inline ConstraintList constraint_list(const Schema& schema, unsigned index) {
    return ConstraintList(schema.table->constraints + index);
}

// A type's own list, with PER's bounds at its head; empty when the type has none.
inline ConstraintList constraints_of(const TypeRef& type) {
    const bool hasList = constrained(type.record()) && type.schema().table->constraints;
    return hasList ? constraint_list(type.schema(), type->constraints) : ConstraintList();
}

inline ConstraintList inner_list(const Schema& schema, const ConstraintRecord& record) {
    return constraint_list(schema, low_half(record));
}

// Of ZEQ_CK_EXTENSIBLE: the root together with the additions; empty when there are none.
inline ConstraintList with_additions(const Schema& schema, const ConstraintRecord& record) {
    return high_half(record) ? constraint_list(schema, high_half(record)) : ConstraintList();
}

inline TypeRef included_type(const Schema& schema, const ConstraintRecord& record) {
    return schema.type(low_half(record));
}

// ---- bounds

// Where two bounds lie; NULL for an open end. They are numbers of the type's field width, or values of the
// type when that is a HUGE INTEGER.
struct StoredBounds {
    const uint8_t* lower = nullptr;
    const uint8_t* upper = nullptr;
};

// Of a record that holds a range, a single value or a lower bound, of integers or of sizes.
inline StoredBounds bounds_of(const ConstraintRecord& record, const TypeRecord& type) {
    const auto* const operand = static_cast<const uint8_t*>(record.operand.address);
    if (record.kind == ZEQ_CK_SINGLE_VALUE) return {operand, operand};
    if (record.kind == ZEQ_CK_PER_LOWER_BOUND) return {operand, nullptr};
    if (static_cast<Kind>(type.kind) != Kind::HugeInteger) return {operand, operand + type.fieldWidth};
    return {load<const uint8_t*>(operand), load<const uint8_t*>(operand + sizeof(void*))};
}

// The PER-visible bounds of a type's values or sizes (X.691 10.3); both ends are open when it has none.
inline StoredBounds per_bounds(const TypeRef& type) {
    if (!has_per_bounds(type.record())) return {};
    const ConstraintRecord& first = type.schema().table->constraints[type->constraints];
    const bool hasBounds = first.kind == ZEQ_CK_PER_RANGE || first.kind == ZEQ_CK_PER_LOWER_BOUND;
    return hasBounds ? bounds_of(first, type.record()) : StoredBounds{};
}

// The lower one of those, of a string or list. A BIT STRING with named bits is filled up to it.
inline uint64_t least_size(const TypeRef& type) {
    const uint8_t* const lower = per_bounds(type).lower;
    return lower ? zeq_get_uint(lower, type->fieldWidth) : 0;
}

// ---- alphabets; their codes ascend

inline std::span<const uint8_t> octet_alphabet(const ConstraintRecord& record) {
    const auto* const operand = static_cast<const uint8_t*>(record.operand.address);
    return {operand + sizeof(uint16_t), load<uint16_t>(operand)};
}

// ---- WITH COMPONENTS

enum class Presence : uint8_t {
    Any = ZEQ_PRESENCE_ANY,
    Absent = ZEQ_PRESENCE_ABSENT,
    Present = ZEQ_PRESENCE_PRESENT,
    Optional = ZEQ_PRESENCE_OPTIONAL,
};

inline Presence presence_of(const ComponentsEntry& entry) {
    return static_cast<Presence>(entry.presence);
}

inline ConstraintList inner_list(const Schema& schema, const ComponentsEntry& entry) {
    return entry.flags & ZEQ_ENTRY_HAS_LIST ? constraint_list(schema, entry.list) : ConstraintList();
}

// In the order of the components.
inline std::span<const ComponentsEntry> components_entries(const Schema& schema,
                                                           const ConstraintRecord& record) {
    const ComponentsEntry* const first = schema.table->withComponents + low_half(record);
    const ComponentsEntry* last = first;
    while (!(last->flags & ZEQ_ENTRY_LAST)) ++last;
    return {first, last + 1};
}

// ---- component relations (X.682 10)

// What a type is for the at-notations of its components: they begin here, or here when they begin with a dot;
// further dots count levels.
enum class ScopeRole : uint16_t {
    None = 0,
    Scope = ZEQ_TYPE_SCOPE,
    SubScope = ZEQ_TYPE_SUBSCOPE,
    Level = Scope | SubScope
};

inline ScopeRole scope_role(const TypeRecord& type) {
    return static_cast<ScopeRole>(type.flags & (ZEQ_TYPE_SCOPE | ZEQ_TYPE_SUBSCOPE));
}

// Some object of a set has the constrained value in one field, and a referenced component's in another.
struct ComponentRelation {
    unsigned set = 0;
    const FieldRecord* field = nullptr;      // of the class, for the constrained value
    const FieldRecord* keyField = nullptr;   // of the class, for the component
    const FieldRecord* component = nullptr;  // none when the relation refers to several
    uint8_t from = ZEQ_CK_RELATION_FIELD;    // where its at-notation begins
    unsigned level = 0;

    // Among the open scopes, each with its `role` and the `outer` one: that which holds the component.
    template <class Scope>
    Scope* scope_among(Scope* innermost) const {
        Scope* scope = innermost;
        if (from == ZEQ_CK_RELATION_SUBSCOPE_FIELD) return scope;
        for (unsigned left = level; scope && scope->role != ScopeRole::Scope && scope->outer;
             scope = scope->outer)
            if (from == ZEQ_CK_RELATION_OUTER_FIELD && scope->role == ScopeRole::Level && left-- == 0) break;
        return scope;
    }
};

inline ComponentRelation relation_of(const Schema& schema, const ConstraintRecord& record) {
    const ConstraintRecord& row = inner_list(schema, record).front();
    const ConstraintRecord& target = constraint_list(schema, high_half(record)).passed_over().front();
    ComponentRelation relation{
        .set = high_half(target), .field = &schema.field(low_half(target)), .from = row.kind};
    if (!ends_list(row)) return relation;

    const bool hasLevel = row.kind == ZEQ_CK_RELATION_OUTER_FIELD;
    const auto* const words = static_cast<const uint16_t*>(row.operand.address);
    relation.component = &schema.field(hasLevel ? words[0] : low_half(row));
    relation.keyField = &schema.field(hasLevel ? words[1] : high_half(row));
    relation.level = hasLevel ? words[2] : 0;
    return relation;
}

// ---- CONSTRAINED BY (X.682 9)

// 0 when the value satisfies the constraint.
using UserConstraint = int (*)(ZeqGlobal* world, void* value, void** handle);

}  // namespace qorvun
