// What XML calls a type (X.680 14.2, table 4), and how its values stand in a list.
#pragma once

#include "core/world.h"
#include "model/names.h"

namespace qorvun {

// The name of the built-in type: "SEQUENCE_OF", "IA5String". An open type whose contents are fixed bears
// their name. NULL for kinds that XML has no form for.
const char* _zeq_xerTypeName(const World& world, const TypeRecord& type);

// The type's own name, or the built-in one.
inline const char* xml_type_name(const World& world, const TypeRecord& type) {
    return has_own_name(type) ? name_of(type.name) : _zeq_xerTypeName(world, type);
}

// What a list item and a contained value are called: the application may have chosen another name than the
// type's. NULL when there is none.
const char* item_name(const World& world, const TypeRecord& type);

// What a message calls a type: its XML name, or failing that the one of ASN.1.
const char* name_in_message(const World& world, const TypeRecord& type);

// X.680 26.5, table 5.
enum class XmlCategory : uint8_t {
    None = 0,
    ValueList = 1,  // each value is an element already: BOOLEAN, ENUMERATED, NULL, CHOICE
    Delimited = 3,  // each value gets an element around it
};
XmlCategory _zeq_xmlCategoryOf(Kind kind);

}  // namespace qorvun
