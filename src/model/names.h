// Names of types and components, and the user functions that name records carry.
#pragma once

#include "model/type.h"

namespace qorvun {

// The text of a name record; "<anonymous>" for none.
const char* name_of(const NameRecord* record);

// A record in the short form sets every user-function flag, and has one entry for all of them: a function.
inline bool is_short_form(const NameRecord* record) {
    return record && *record & 0x80;
}

// Whether one of the record's user-function flags is set.
bool zeqIsSetFlag(const NameRecord* record, unsigned flag);

// Where the application's function table holds the function of a flag that is set.
unsigned user_function_index(const NameRecord* record, unsigned flag);

// The ASN.1 name of a type that has none of its own: "INTEGER", "IA5String".
const char* zeq_typename(const TypeRecord& type);

// The type's own name, or its ASN.1 name.
inline const char* display_name(const TypeRecord& type) {
    return has_own_name(type) ? name_of(type.name) : zeq_typename(type);
}

// NULL for a component without a name.
inline const char* component_name(const Schema& schema, const FieldRecord& field) {
    return field.flags & ZEQ_FIELD_NAMED
               ? name_of(static_cast<const NameRecord*>(schema.slot(field.name).address))
               : nullptr;
}

}  // namespace qorvun
