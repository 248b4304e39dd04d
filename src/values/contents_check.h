// Values come from the application. Counts and addresses in them are looked at before their contents are.
#pragma once

#include "core/world.h"
#include "model/value.h"

namespace qorvun {

// How many units can be read of a value. Contents that lie inline behind a pointer have the room that their
// bound asks for wherever an encoder would hold them to it.
inline uint64_t capacity_of(const World& world, const ValueRef& value) {
    const uint64_t flags = world.record->encodingFlags | world.record->decodingFlags;
    return size_limit(value, value.type.traits().storage == Storage::Inline && !(flags & NOCONSTRAIN));
}

inline void check_contents(World& world, const ValueRef& value, uint64_t count, const void* contents) {
    if (count > capacity_of(world, value)) fail(world, Row::SizeExceeded, count);
    if (count && !contents) fail(world, Row::NullPointerInValue);
}

inline StringView checked_string(World& world, const ValueRef& value) {
    const StringView string = string_of(value);
    check_contents(world, value, string.count, string.octets());
    return string;
}

inline Arcs checked_arcs(World& world, const ValueRef& value) {
    const Arcs arcs(value);
    const Storage storage = value.type.traits().storage;
    if (storage != Storage::Linked)
        check_contents(world, value, arcs.count(),
                       storage == Storage::Inline ? value.data() : value.data_pointer());
    return arcs;
}

inline Elements checked_elements(World& world, const ValueRef& list) {
    const Elements elements(list);
    if (elements.in_array()) check_contents(world, list, elements.count(), elements.array());
    return elements;
}

// The message of a selector that chooses nothing shows it with a sign under some rules, and without under
// others.
enum class ShownAs : bool { Unsigned, Signed };
inline Alternative checked_alternative(World& world, const ValueRef& choice, ShownAs shown) {
    const Alternative alternative = selected(choice);
    if (!alternative.number || removed(*alternative.field)) [[unlikely]] {
        if (shown == ShownAs::Unsigned) fail(world, Row::SelectorOutOfRange, choice.count_field());
        fail(world, Row::SelectorOutOfRange, zeq_get_int(choice.place, choice.type->fieldWidth));
    }
    return alternative;
}

}  // namespace qorvun
