// The texts of values are taken from where they are stored, so both directions show the same.
#include "xer/trace.h"

#include "codec/contents_octets.h"
#include "model/enumerators.h"
#include "values/real/nr_text.h"
#include "values/real/real_in_call.h"
#include "values/real/real_special.h"
#include "values/time/time_checks.h"

namespace qorvun::xer {

namespace {

// Without an address the text is empty, whatever the count says.
const char* trace_text(World& world, const uint8_t* characters, uint64_t count) {
    return trace_characters(world, reinterpret_cast<const char*>(characters), characters ? count : 0);
}

// A binary value is shown by its contents octets, a special one by a fixed name, and any other
// decimal text in NR3 form.
const char* text_of_real(World& world, const ValueRef& value) {
    const StoredReal real = stored_real(world, value);
    if (!real.isText) {
        uint8_t room[kLongestBinaryReal];
        const std::span<const uint8_t> contents = real_contents(world, value, DecimalText::Stored, room);
        return trace_real_contents(world, contents);
    }
    if (const RealSpecial special = special_of_text(real.text); special != RealSpecial::None)
        return zeq_get_float_special_kind_string(static_cast<uint32_t>(special), 0);
    // The text is used after this function returns, so it can't be built in a local array.
    auto* const room = static_cast<char*>(work_room(world, kNrTextRoom));
    return nr3_text(real.text, NrStyle::Exponent, std::span<char, kNrTextRoom>(room, kNrTextRoom)).data();
}

// Null when put_time() gives no end; the line then has no text.
const char* text_of_time(World& world, const ValueRef& value) {
    char room[kLongestTime];
    const char* const end = put_time(room, load<TimeStruct>(value.place), time_type_of(value.type));
    return end ? trace_characters(world, room, static_cast<uint64_t>(end - room)) : nullptr;
}

const char* text_of_string(World& world, const ValueRef& value) {
    const StringView string = string_of(value);
    // A count without an address becomes zero, so the span below is empty too.
    const uint64_t count = string.octets() ? string.count : 0;
    const std::span octets(string.octets(), count ? string.octet_count() : 0);
    switch (value.type.family()) {
        case Family::BitString:
            // The last argument is the number of unused bits in the last octet: 13 bits take 2
            // octets and leave 3, 16 bits leave 0. The count is unsigned, so its negative wraps
            // and the remainder stays within 0 to 7.
            return world.mode.isDecoder ? trace_octets(world, octets) : trace_bits(world, octets, -count % 8);
        case Family::EncodedOid:
            return trace_encoded_oid(world, octets, value.type.kind() == Kind::RelativeOidEncoded);
        case Family::Any:
            return world.mode.isDecoder ? trace_octets(world, octets)
                                        : trace_text(world, octets.data(), count);
        case Family::CharString:
        case Family::IsoTime:
            // The count is in characters here, each of string.unit octets, while the span is
            // measured in octets.
            if (string.unit > 1) return trace_wide_characters(world, octets.data(), count, string.unit);
            return trace_text(world, octets.data(), count);
        default:
            return trace_octets(world, octets);
    }
}

const char* text_of_value(World& world, const ValueRef& value) {
    const unsigned width = value.type->fieldWidth;
    switch (value.type.family()) {
        case Family::Integer:
            // Only this kind is read as signed. The sign matters for a field with all bits set: it
            // is -1 here, but the largest number of its width below.
            if (value.type.kind() == Kind::Integer)
                return trace_number(world, zeq_get_int(value.place, width));
            return trace_number(world, zeq_get_uint(value.place, width));
        case Family::Enumerated:
            return trace_number(world, enumerated_value(value));
        case Family::Boolean:
            // Any octet other than zero counts as true.
            return *value.place ? "TRUE" : "FALSE";
        case Family::Null:
            return "NULL";
        case Family::Real:
            return text_of_real(world, value);
        case Family::UsefulTime:
            return text_of_time(world, value);
        case Family::Arcs:
            return trace_arcs(world, Arcs(value));
        case Family::OpenType:
            return trace_text(world, OpenTypeRef(value).encoding(), OpenTypeRef(value).length());
        default:
            return text_of_string(world, value);
    }
}

// An open type has lines inside only while the current frame is that of a PDU. Otherwise it is a
// leaf, and text_of_value() shows its encoding as text.
bool has_lines_inside(const World& world, Family family) {
    if (family == Family::OpenType) return world.call.errorContext->kind == FrameKind::Pdu;
    return family == Family::Components || family == Family::Choice || family == Family::SetOf ||
           family == Family::SequenceOf || family == Family::Contained;
}

}  // namespace

void trace_leaf(World& world, const ValueRef& value, uint64_t length, const char* text) {
    // This must come first: text_of_value() has no case for families with lines inside and would
    // take them for strings.
    if (has_lines_inside(world, value.type.family())) return;
    TraceRecord line = own_line(world);
    line.text = text ? text : text_of_value(world, value);
    line.length = static_cast<int64_t>(length);
    output_line(world, line);
}

// The length is in characters of the document, not in octets: 5 octets count as 10 hexadecimal
// digits, while 12 bits, whose unit is 0, count as 12.
void trace_contents(World& world, const TypeRef& string, const StringView& contents) {
    output_line(world, {.type = &string.record(),
                        .nestedLevel = trace_level_of_parts(world),
                        .text = trace_octets(world, {contents.octets(), contents.octet_count()}),
                        .category = TraceRecord::Category::Length,
                        .length = static_cast<int64_t>(contents.unit ? 2 * contents.count : contents.count)});
}

// The line carries no type, as there is none for an unknown element. Its length is that of the
// element as it stands in the document.
void trace_kept(World& world, std::string_view element) {
    output_line(world, {.nestedLevel = trace_level_of_parts(world),
                        .text = trace_characters(world, element.data(), element.size()),
                        .category = TraceRecord::Category::Length,
                        .length = static_cast<int64_t>(element.size())});
}

}  // namespace qorvun::xer
