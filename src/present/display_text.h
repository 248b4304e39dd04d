// Texts in memory that the application releases.
#pragma once

#include "core/world.h"
#include "model/value.h"
#include "values/text_room.h"

namespace qorvun {

// `write` runs twice, first to measure, and may refuse. NULL then, and without memory.
template <class Write>
char* new_text(ZeqGlobal* record, Write write) {
    TextRoom measured({});
    if (!write(measured)) return nullptr;
    const size_t size = measured.size();
    auto* const text = static_cast<char*>(zeqMalloc(record, size + 1));
    if (!text) return nullptr;
    TextRoom room({text, size});
    write(room);
    text[size] = '\0';
    return text;
}

// What GetDisplayValueOfSimpleType gives, of a value whose place is known.
char* new_display_text(const World& world, const ValueRef& value);

}  // namespace qorvun
