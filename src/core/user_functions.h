// The application's table of functions, which name records address by their flags.
#pragma once

#include "core/world.h"
#include "model/names.h"

namespace qorvun {

// The entry for a flag of the record: a function, a number or a text, as the flag says. NULL or 0 when the
// flag isn't set, or the application has handed over no table.
template <class Entry>
Entry zeqGetUserFunction(const World& world, const NameRecord* record, unsigned flag) {
    if (!world.userFunctions || !zeqIsSetFlag(record, flag)) return {};
    return __builtin_bit_cast(Entry, world.userFunctions[user_function_index(record, flag)]);
}

// Whether a flag has an entry to itself, as a number or a text needs.
inline bool has_own_entry(const World& world, const NameRecord* record, unsigned flag) {
    return world.userFunctions && zeqIsSetFlag(record, flag) && !is_short_form(record);
}

}  // namespace qorvun
