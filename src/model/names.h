// Names of types and components, and the user functions that name records carry.
#pragma once

#include <optional>

#include "model/type.h"

namespace qorvun {

// The text of a name record; "<anonymous>" for none.
const char* name_of(const NameRecord* record);

// Whether one of the record's user-function flags is set.
bool zeqIsSetFlag(const NameRecord* record, unsigned flag);

// Where the application's function table holds the function of a flag that is set.
unsigned user_function_index(const NameRecord* record, unsigned flag);

// The number of elements behind which decoders drop the rest of a SET OF or SEQUENCE OF; none for most types.
inline std::optional<uint64_t> truncated_size(const TypeRecord& type) {
    const bool isTruncated = type.name && (*type.name & 0xE1) == 0x01;
    return isTruncated ? std::optional<uint64_t>(user_function_index(type.name, 3)) : std::nullopt;
}

// The ASN.1 name of a type that has none of its own: "INTEGER", "IA5String".
const char* zeq_typename(const TypeRecord& type);

// The type's own name, or its ASN.1 name.
inline const char* display_name(const TypeRecord& type) {
    return has_own_name(type) ? name_of(type.name) : zeq_typename(type);
}

// NULL for a component without a name.
inline const char* component_name(const Schema& schema, const FieldRecord& field) {
    return field.flags & 0x02 ? name_of(static_cast<const NameRecord*>(schema.slot(field.name).address))
                              : nullptr;
}

}  // namespace qorvun
