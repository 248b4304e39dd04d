// BIT STRINGs, and what prints as hexadecimal digits. A string in one piece is cut to whole octets or bits.
// In segments also half an octet is shown, and the blanks between groups of bits count.
#include "model/named_numbers.h"
#include "present/notation.h"
#include "present/value_out.h"

namespace qorvun {

namespace {

// Prints bit and octet strings, choosing between named bits, binary digits and hexadecimal digits.
// print_bits and print_octets first ask whether the value is in segments: if so, a printer here
// walks them and keeps its own count against out.width, and if not, the shared add_bits or
// add_octets does the work. Only a one-piece bit string can come out as names.
bool has_segments(const ValueRef& value) {
    return value.type.traits().segment != Kind::Skipped;
}

void print_octet_segments(ValueOut& out, const ValueRef& value) {
    uint64_t digits = 0;
    out.add('\'');
    for (const StringView segment : Segments(value)) {
        const StringView octets = readable(segment);
        for (const uint8_t octet : octets_of(octets)) {
            // With width 5, the octets 01 02 34 give '01023 ...'H: after four digits a whole octet
            // no longer fits, but its first digit does.
            if (digits + 2 > out.width) {
                if (digits + 1 == out.width) out.add(kHexDigits[octet >> 4]);
                return out.add(" ...'H");
            }
            add_octet(out, octet);
            digits += 2;
        }
    }
    out.add("'H");
}

void print_bit_segments(ValueOut& out, const ValueRef& value) {
    uint64_t printed = 0;
    out.add('\'');
    for (const StringView segment : Segments(value)) {
        const StringView bits = readable(segment);
        // The count runs on across segments, so a group of eight may span two of them.
        for (uint64_t i = 0; i < bits.count; ++i, ++printed) {
            const uint64_t size = printed + 1;
            if (printed % 8 == 0 && printed != 0) {
                if (size > out.width) return out.add(" ...'B");
                out.add(' ');
            }
            // printed / 8 is the number of blanks so far. With width 10, the ninth bit makes 9 + 1
            // and fits; the tenth makes 11 and is cut.
            if (size + printed / 8 > out.width) return out.add(" ...'B");
            out.add(bit_at(bits.octets(), i) ? '1' : '0');
        }
    }
    out.add("'B");
}

// ---- named bits

template <class Visit>
bool all_set_bits(const StringView& bits, Visit visit) {
    for (uint64_t i = 0; i < bits.count; ++i)
        if (bit_at(bits.octets(), i) && !visit(i)) return false;
    return true;
}

bool has_names_only(const TypeRef& type, const StringView& bits) {
    const Schema& schema = type.schema();
    if (!schema.has_names() || !has_named_bits(type.record()) || schema.slot(type->first).number == 0)
        return false;
    // One set bit without a name sends the whole string to binary digits, as a list of names could
    // not show it.
    return all_set_bits(bits, [&](uint64_t i) { return name_of_number(type, i) != nullptr; });
}

void print_named_bits(ValueOut& out, const TypeRef& type, const StringView& bits) {
    uint64_t size = 0;
    out.add("{ ");
    const bool complete = all_set_bits(bits, [&](uint64_t i) {
        const std::string_view name = name_of_number(type, i);
        if (size > 0) {
            out.add(", ");
            size += 2;
        }
        size += name.size();
        // The comma is already out when a name doesn't fit: "read" and "write" with width 10 make
        // 4 + 2 + 5 = 11 and print as { read, ... }.
        if (size > out.width) return false;
        out.add(name);
        return true;
    });
    out.add(complete ? " }" : "... }");
}

}  // namespace

void print_bits(ValueOut& out, const ValueRef& value) {
    if (has_segments(value)) {
        if (load<void*>(value.place)) print_bit_segments(out, value);
        return;
    }
    const StringView bits = readable_string(out.world, value);
    if (has_names_only(value.type, bits))
        print_named_bits(out, value.type, bits);
    else
        add_bits(out, bits, out.width);
}

void print_octets(ValueOut& out, const ValueRef& value) {
    // A one-piece string with a NULL pointer prints as ''H, a segmented one prints nothing.
    if (!has_segments(value)) return add_octets(out, octets_of(readable_string(out.world, value)), out.width);
    if (load<void*>(value.place)) print_octet_segments(out, value);
}

}  // namespace qorvun
