// Value notation that printed values and display texts have in common. `Text` is a PrintOut or a TextRoom.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <span>

#include "model/bits.h"
#include "model/value.h"
#include "present/characters.h"
#include "values/contents_check.h"

namespace qorvun {

// What can be read of a string: nothing behind a NULL pointer, no more than its place holds.
inline StringView readable(StringView string, uint64_t limit = kNone) {
    string.count = string.octets() ? std::min(string.count, limit) : 0;
    return string;
}
inline StringView readable_string(const World& world, const ValueRef& value) {
    return readable(string_of(value), capacity_of(world, value));
}

inline std::span<const uint8_t> octets_of(const StringView& string) {
    return {string.octets(), string.octet_count()};
}

// INTEGER and ENUMERATED.
inline uint64_t number_of(const ValueRef& value) {
    const unsigned width = value.type->fieldWidth;
    return is_unsigned(value.type.kind()) ? zeq_get_uint(value.place, width)
                                          : static_cast<uint64_t>(zeq_get_int(value.place, width));
}
template <class Text>
void add_number(Text& text, const ValueRef& value) {
    if (is_unsigned(value.type.kind()))
        text.add_number(number_of(value));
    else
        text.add_number(static_cast<int64_t>(number_of(value)));
}

template <class Text>
void add_octet(Text& text, uint8_t octet) {
    text.add(kHexDigits[octet >> 4]);
    text.add(kHexDigits[octet & 15]);
}

// '0102'H, cut to whole octets: '0102 ...'H
template <class Text>
void add_octets(Text& text, std::span<const uint8_t> octets, uint64_t width = kNone) {
    const uint64_t shown = std::min<uint64_t>(octets.size(), width / 2);
    text.add('\'');
    for (const uint8_t octet : octets.first(shown)) add_octet(text, octet);
    text.add(shown < octets.size() ? " ...'H" : "'H");
}

// '01010101 11'B; the blanks between the groups don't count.
template <class Text>
void add_bits(Text& text, const StringView& bits, uint64_t width = kNone) {
    const uint64_t shown = std::min(bits.count, width);
    text.add('\'');
    for (uint64_t i = 0; i < shown; ++i) {
        if (i % 8 == 0 && i != 0) text.add(' ');
        text.add(bit_at(bits.octets(), i) ? '1' : '0');
    }
    text.add(shown < bits.count ? " ...'B" : "'B");
}

template <class Text>
void add_arcs(Text& text, const World& world, const ValueRef& value) {
    text.add('{');
    const Arcs arcs(value);
    uint64_t left = capacity_of(world, value);
    for (auto next = arcs.begin(); next != arcs.end() && left > 0; ++next, --left) {
        text.add(' ');
        text.add_number(*next);
    }
    text.add(" }");
}

// At least `width` characters, a sign included.
template <class Text>
void add_padded(Text& text, int number, int width) {
    char digits[16];
    const int size = snprintf(digits, sizeof digits, "%0*d", width, number);
    text.add(std::string_view(digits, static_cast<size_t>(size)));
}

// The fields as they are stored, in range or not. Without `zulu`, the difference from UTC follows if there is
// one.
template <class Text>
void add_time(Text& text, const TimeStruct& time, bool isUtcTime, bool zulu) {
    text.add('"');
    add_padded(text, time.year, isUtcTime ? 2 : 4);
    for (const int field : {time.month, time.day, time.hour, time.minute, time.second})
        add_padded(text, field, 2);
    if (!isUtcTime) {
        text.add('.');
        add_padded(text, time.millisecond, 3);
    }
    if (zulu) {
        text.add('Z');
    } else if (time.difference) {
        const int difference = std::abs(time.difference);
        text.add(time.difference < 0 ? '-' : '+');
        add_padded(text, difference / 60, 2);
        add_padded(text, difference % 60, 2);
    }
    text.add('"');
}

}  // namespace qorvun
