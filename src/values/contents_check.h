// Values come from the application. Counts and addresses in them are looked at before their contents are.
#pragma once

#include "core/errors/errors.h"
#include "model/value.h"

namespace qorvun {

inline void check_contents(World& world, const ValueRef& value, uint64_t count, const void* contents) {
    const bool inPlace = value.inParent && value.type.traits().storage != Storage::Pointer;
    if (inPlace && count > size_limit(value, false)) fail(world, Row::SizeExceeded, count);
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

}  // namespace qorvun
