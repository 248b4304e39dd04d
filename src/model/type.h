// Types as the control table describes them. Flags are read here, through functions named after what they
// say; the same bit means different things for different kinds.
#pragma once

#include <cstdint>
#include <span>

#include "model/kinds.h"
#include "qorvun/records.h"

namespace qorvun {

inline constexpr uint64_t kNone = ~uint64_t{0};
inline constexpr uint16_t kNoType = 0xFFFF;

// Universal tags of strings and times, as the control table tells them.
inline constexpr uint64_t kUtf8String = 12, kUtcTime = 23, kGeneralizedTime = 24, kOidIri = 35,
                          kRelativeOidIri = 36;

class TypeRef;

// A control table and its extension parameters: all that is needed to understand a type.
struct Schema {
    const ControlTable* table = nullptr;
    const uint64_t* extParms = nullptr;
    const TimePropertyTable* timeProperties = nullptr;

    TypeRef type(unsigned index) const;
    const FieldRecord& field(unsigned index) const { return table->fields[index]; }
    const Slot& slot(unsigned index) const { return table->slots[index]; }

    bool has_names() const { return table->flags & ZEQ_TABLE_NAMES; }
    bool has_display_functions() const { return !(table->flags & ZEQ_TABLE_NO_DISPLAY_FUNCTIONS); }
    bool relay_safe() const { return table->flags & ZEQ_TABLE_RELAY_SAFE; }
    bool has_constraints() const { return table->flags & ZEQ_TABLE_CONSTRAINTS; }
    bool has_open_types() const { return table->flags & (ZEQ_TABLE_OPEN_TYPES | ZEQ_TABLE_CONSTRAINTS); }

    // Words of the extension parameters that lay out lists with a header.
    uint64_t list_count_offset() const { return extParms[5]; }
    uint64_t list_link_width() const { return extParms[6]; }
};

class TypeRef {
public:
    TypeRef() = default;
    TypeRef(const Schema& schema, const TypeRecord* record) : schema_(&schema), record_(record) {}

    explicit operator bool() const { return record_; }
    const TypeRecord* operator->() const { return record_; }
    const TypeRecord& record() const { return *record_; }
    const Schema& schema() const { return *schema_; }

    // Of a record that lies in the table, not of a copy.
    unsigned index() const { return static_cast<unsigned>(record_ - schema_->table->types); }
    Kind kind() const { return static_cast<Kind>(record_->kind); }
    const KindTraits& traits() const { return traits_of(kind()); }
    Family family() const { return traits().family; }

    // Tag words, outermost first; none for an untagged type.
    std::span<const uint16_t> tags() const {
        const uint16_t* list = schema_->table->tagTable + record_->tags;
        return {list + 1, list[0]};
    }

    // Whether values of the type have this tag first; never true of an untagged type.
    bool begins_with(uint16_t tag) const {
        const uint16_t* list = schema_->table->tagTable + record_->tags;
        return list[0] != 0 && list[1] == tag;
    }

    // Components of SET and SEQUENCE, alternatives of CHOICE, fields of a string with a contents constraint.
    std::span<const FieldRecord> fields() const {
        return {schema_->table->fields + record_->first, record_->count};
    }

    // Of SET OF and SEQUENCE OF.
    TypeRef element() const { return schema_->type(record_->first); }

private:
    const Schema* schema_ = nullptr;
    const TypeRecord* record_ = nullptr;
};

inline TypeRef Schema::type(unsigned index) const {
    return {*this, table->types + index};
}

// ---- type flags

inline bool behind_pointer(const TypeRecord& type) {
    return type.flags & ZEQ_TYPE_BEHIND_POINTER;
}
inline bool refers_to_input(const TypeRecord& type) {
    return type.flags & ZEQ_TYPE_REFERS_TO_INPUT;
}
inline bool extensible(const TypeRecord& type) {
    return type.flags & ZEQ_TYPE_EXTENSIBLE;
}
inline bool has_definite_lengths(const TypeRecord& type) {
    return type.flags & ZEQ_TYPE_DEFINITE_LENGTHS;
}
inline bool bounded(const TypeRecord& type) {
    return type.flags & ZEQ_TYPE_BOUNDED;
}
inline bool has_own_name(const TypeRecord& type) {
    return type.name && !(type.flags & ZEQ_TYPE_NO_OWN_NAME);
}
// A type of the application's specification keeps this apart from one that stands for itself, even when the
// table was made without names.
inline bool named_by_kind(const TypeRecord& type) {
    return type.flags & ZEQ_TYPE_NO_OWN_NAME;
}
inline bool constrained(const TypeRecord& type) {
    return type.flags & ZEQ_TYPE_CONSTRAINED;
}
inline bool has_per_bounds(const TypeRecord& type) {
    return type.flags & ZEQ_TYPE_PER_BOUNDS;
}
// Components inside such a type are told apart, by component relation constraints, from those of its other
// values.
inline bool numbers_scope(const TypeRecord& type) {
    return type.flags & (ZEQ_TYPE_SCOPE | ZEQ_TYPE_SUBSCOPE);
}
inline bool has_additions(const TypeRecord& type) {
    return type.flags & ZEQ_TYPE_HAS_ADDITIONS;
}
inline bool keeps_set_order(const TypeRecord& type) {
    return type.flags & ZEQ_TYPE_SET_IN_ORDER;
}

// OBJECT IDENTIFIER and RELATIVE-OID contents lie in place, or behind a pointer when there is no bound.
inline bool oid_in_place(const TypeRecord& type) {
    return type.bound != kNone;
}

// A fixed open type whose own innermost tag stands in place of the contained value's outermost one.
inline bool replaces_tag(const TypeRecord& type) {
    return type.dataOffset & 1;
}

// Named numbers of INTEGER and ENUMERATED, named bits of BIT STRING.
inline bool has_named_bits(const TypeRecord& type) {
    return type.first != 0;
}

// Kinds whose value is the address of a first node.
inline bool linked(const TypeRecord& type) {
    const Storage storage = traits_of(static_cast<Kind>(type.kind)).storage;
    return storage == Storage::Linked || storage == Storage::DoublyLinked;
}

// ---- what a character string is

// UTCTime or GeneralizedTime (X.680 46, 47), however it is stored.
inline bool is_useful_time(const TypeRecord& string) {
    return string.universalTag == kUtcTime || string.universalTag == kGeneralizedTime;
}

// One of those whose text ends with NUL. But for the decoders of PER and OER only that is checked as a time:
// with a count it passes as it is, which is how an application carries a time that the checks refuse, such as
// a leap second.
inline bool is_checked_time(const TypeRef& type) {
    return type.kind() == Kind::CharsTerminated && is_useful_time(type.record());
}

// The same, or a TIME type, whose text always ends with NUL.
inline bool is_terminated_time(const TypeRef& type) {
    return type.kind() == Kind::Time || is_checked_time(type);
}

// OID-IRI or RELATIVE-OID-IRI.
inline bool is_iri(const TypeRecord& string) {
    return string.universalTag == kOidIri || string.universalTag == kRelativeOidIri;
}

// Of a string of one-octet units: whether they are UTF-8, and not one character each.
inline bool holds_utf8(const TypeRecord& type) {
    return type.universalTag == kUtf8String || is_iri(type);
}

// ---- field flags

inline bool removed(const FieldRecord& field) {
    return (field.flags & ZEQ_FIELD_DEFAULT) == ZEQ_FIELD_REMOVED;
}
inline bool can_be_absent(const FieldRecord& field) {
    return field.flags & (ZEQ_FIELD_OPTIONAL | ZEQ_FIELD_ADDITION | ZEQ_FIELD_IN_GROUP);
}
inline bool has_default(const FieldRecord& field) {
    return (field.flags & ZEQ_FIELD_DEFAULT) == ZEQ_FIELD_DEFAULT;
}
// Neither OPTIONAL nor removed, and without a DEFAULT. An addition can be mandatory, too.
inline bool mandatory(const FieldRecord& field) {
    return !(field.flags & ZEQ_FIELD_DEFAULT);
}
inline bool referenced(const FieldRecord& field) {
    return field.flags & ZEQ_FIELD_REFERENCED;
}
inline bool unique(const FieldRecord& field) {
    return (field.flags & (ZEQ_FIELD_UNIQUE | ZEQ_FIELD_OPTIONAL)) == ZEQ_FIELD_UNIQUE;
}
inline bool extension_addition(const FieldRecord& field) {
    return field.flags & (ZEQ_FIELD_ADDITION | ZEQ_FIELD_IN_GROUP);
}
inline bool in_addition_group(const FieldRecord& field) {
    return field.flags & ZEQ_FIELD_IN_GROUP;
}
inline bool mandatory_in_root(const FieldRecord& field) {
    return !(field.flags & (ZEQ_FIELD_DEFAULT | ZEQ_FIELD_ADDITION | ZEQ_FIELD_IN_GROUP));
}

inline bool is_list(const TypeRef& type) {
    return type.family() == Family::SetOf || type.family() == Family::SequenceOf;
}

}  // namespace qorvun
