// Information object sets: what open types and constraints are resolved against.
//
// Generated code describes a set as a list of objects, which are values of the set's class. Its tables are
// used as they are until the application adds or removes an object: then the world gets a copy of its own,
// with an index on the UNIQUE field of each class. A generated set gets an index on whichever field is asked
// for, when it first is.
#pragma once

#include "core/world.h"
#include "model/value.h"

namespace qorvun {

// Sets are numbered from 0 here, and from 1 in the API. None when generated code enabled no object sets.
const ObjectSetRecord* object_set(const World& world, unsigned number);
bool extensible_set(const World& world, unsigned number);

inline bool is_field_of(const TypeRef& type, const FieldRecord& field) {
    const std::span<const FieldRecord> fields = type.fields();
    return &field >= fields.data() && &field < fields.data() + fields.size();
}

// A field of a class that fits every value; in a class, that is what the flag of an addition says.
inline bool takes_any_value(const FieldRecord& field) {
    return field.flags & ZEQ_FIELD_ADDITION;
}

// A field of an object, or its DEFAULT when the object has none; without a place when there is neither.
ValueRef object_field(const TypeRef& objectClass, void* object, const FieldRecord& field);

// Whether two values of a field are equal, inside a call; both have been followed. It needs no linked
// comparer.
bool same_key(World& world, const ValueRef& a, const ValueRef& b);

// The first object that has this value in this field; inside a call. The value has been followed, and its
// type stores it as the field's does, though perhaps with other room.
void* find_object(World& world, const ObjectSetRecord& set, const FieldRecord& field, const ValueRef& value);
// The same for a value that its type may store otherwise.
void* find_object_in_any_form(World& world, const ObjectSetRecord& set, const FieldRecord& field,
                              const ValueRef& value);

// The PDU that an object names in a type field of its class, or of a class nested in that; 0 when none. Among
// several, the wanted one.
int64_t getPduNumber(const TypeRef& objectClass, void* object, const FieldRecord& typeField,
                     int64_t wanted = 0);

}  // namespace qorvun
