/*
 * Builds the trace lines for values in JSON and prints such lines as text. For a complete value,
 * the family of its type decides what is shown: the JSON text itself, or a rendering of the stored
 * value, which often differs between encoding and decoding. The text and a length are put into a
 * record made from the current frame and handed on by one small function. Absent, kept and skipped
 * items have entries of their own, because they don't go through the choice by family. The
 * printing function at the end needs only the finished record.
 */
#include "json/trace.h"

#include <cinttypes>

#include "codec/contents_octets.h"
#include "core/memory/work_text.h"
#include "json/description.h"
#include "model/names.h"
#include "values/real/binary_real.h"
#include "values/real/nr_text.h"
#include "values/real/real_in_call.h"
#include "values/real/real_special.h"

namespace qorvun::json {

namespace {

using Category = TraceRecord::Category;

// A null `text` means that no line is due. `length` is the figure to report and need not be the
// length of `text`.
struct Shown {
    const char* text;
    uint64_t length;
};

// A view into JSON text has no terminating zero, but the record's text is printed with `%s`.
const char* copy_of(World& world, std::string_view text) {
    WorkText copy(world);
    copy.add(text);
    return copy.c_str();
}

Shown shown_characters(World& world, std::string_view text) {
    return {trace_characters(world, text.data(), text.size()), text.size()};
}

Shown shown_string(World& world, const ValueRef& value) {
    const StringView string = string_of(value);
    const std::span<const uint8_t> octets(string.octets(), string.octet_count());
    // Units wider than one octet need their own rendering. The length is then the number of units,
    // not of octets.
    if (string.unit > 1)
        return {trace_wide_characters(world, octets.data(), string.count, string.unit), string.count};
    const Family family = value.type.family();
    // A UTF-8 string isn't treated as text here and is shown by its octets, as are the remaining
    // families.
    const bool isText = family == Family::IsoTime ||
                        (family == Family::CharString && value.type->universalTag != kUtf8String);
    return isText ? shown_characters(world, as_text(octets))
                  : Shown{trace_octets(world, octets), string.count};
}

Shown shown_real(World& world, const ValueRef& value, std::string_view json) {
    const bool decodes = world.mode.isDecoder;
    // A quoted real may be a special value. Once matched, it is shown by name; decoding reports
    // the length of the JSON text without quotes, encoding that of the name.
    if (json.starts_with('"')) {
        json = json.substr(1, json.size() - 2);
        for (const RealSpecial special : kSpecialReals) {
            const char* const name = zeq_get_float_special_kind_string(static_cast<uint32_t>(special), 0);
            if (json == text_of_special(special)) return {name, decodes ? json.size() : strlen(name)};
        }
    } else if (json.starts_with('{')) {
        // The search starts at the colon because the member's name may hold digits itself:
        // `{"k10": 1.5}` must give 1.5, not 10. The text must have a number behind that colon.
        json.remove_prefix(json.find_first_of("-0123456789", json.find(':')));
        json = json.substr(0, json.find_first_of(" \t\r\n}"));
    }
    // Decoding shows the number as it was read. Encoding goes on to show the stored value instead,
    // except for a zero, while the length remains that of the JSON number.
    if (decodes || json == "0") return {copy_of(world, json), json.size()};

    const StoredReal real = stored_real(world, value);
    if (real.isText) {
        char room[kNrTextRoom];
        return {copy_of(world, nr3_text(real.text, NrStyle::Power, room)), json.size()};
    }
    // The call among the arguments fills `contents` and returns how many octets it wrote, so the
    // buffer is ready before it is traced.
    uint8_t contents[kLongestBinaryReal];
    return {trace_real_contents(world, {contents, write_binary_real(real.number, contents)}), json.size()};
}

const char* text_of_oid(World& world, const ValueRef& value) {
    // Encoded identifiers are read from their octets. The flag matters because an OBJECT
    // IDENTIFIER packs its first two arcs together: 0x2A is 1.2 there, but 42 in a relative one.
    if (value.type.family() == Family::EncodedOid) {
        const StringView contents = string_of(value);
        return trace_encoded_oid(world, {contents.octets(), contents.count},
                                 value.type.kind() == Kind::RelativeOidEncoded);
    }
    return trace_arcs(world, Arcs(value));
}

// No text: the value has shown before its parts.
Shown shown_value(World& world, const ValueRef& value, std::string_view json) {
    const unsigned width = value.type->fieldWidth;
    // Drops the first and last octet without looking at them, so only families written in quotes
    // may use it. A text under two octets stays whole, as `size() - 2` would wrap round.
    const std::string_view quoted = json.size() < 2 ? json : json.substr(1, json.size() - 2);
    switch (value.type.family()) {
        case Family::Integer:
            // Minus zero is shown as `0`, yet its length remains 2, as in the JSON text.
            return {json == "-0" ? "0" : copy_of(world, json), json.size()};
        case Family::Enumerated:
            // The number comes from the stored field, read as signed or unsigned according to the
            // kind, while the length is that of the JSON text between its quotes.
            return {value.type.kind() == Kind::Enumerated
                        ? trace_number(world, zeq_get_int(value.place, width))
                        : trace_number(world, zeq_get_uint(value.place, width)),
                    quoted.size()};
        case Family::HugeInteger:
            // The text shows the stored value, but the length is taken from the JSON text.
            return {shown_string(world, value).text, json.size()};
        case Family::Boolean:
            // Any octet other than zero shows as TRUE.
            return {*value.place ? "TRUE" : "FALSE", json.size()};
        case Family::Null:
            return {"NULL", 4};
        case Family::Real:
            return shown_real(world, value, json);
        case Family::Arcs:
        case Family::EncodedOid:
            return {text_of_oid(world, value), quoted.size()};
        case Family::UsefulTime:
            return shown_characters(world, quoted);
        case Family::Any:
            // Decoding shows the JSON text as it came; encoding falls through and shows the stored
            // string.
            if (world.mode.isDecoder) return shown_characters(world, json);
            [[fallthrough]];
        case Family::BitString:
        case Family::OctetString:
        case Family::CharString:
        case Family::IsoTime:
            return shown_string(world, value);
        case Family::OpenType:
            // Directly under a Pdu frame the result has no text, so trace_complete prints no line.
            return world.call.errorContext->kind == FrameKind::Pdu ? Shown{} : shown_characters(world, json);
        default:
            return {};
    }
}

// The record is a copy, so filling it in changes nothing for the caller. Its length is signed
// because -1 stands for an unknown one when printed.
void output(World& world, TraceRecord line, Shown shown) {
    line.text = shown.text;
    line.length = static_cast<int64_t>(shown.length);
    output_line(world, line);
}

}  // namespace

// `json` must be the complete JSON text of `value`, quotes or braces included, since the lengths
// and the stripping of quotes rest on it.
void trace_complete(World& world, const ValueRef& value, std::string_view json) {
    if (const Shown shown = shown_value(world, value, json); shown.text)
        output(world, own_line(world), shown);
}

void trace_absent(World& world, const TypeRecord& type) {
    // An absent value's line is made from the current frame and the given type, and it reports the
    // four octets of `null`.
    output(world, line_under(world, world.call.errorContext, &type), {"null", 4});
}

void trace_contents(World& world, const TypeRecord& type, const StringView& contents) {
    // The text covers all octets, but the length is given in the string's own units.
    output(world, line_under(world, world.call.errorContext, &type),
           {trace_octets(world, {contents.octets(), contents.octet_count()}), contents.count});
}

void trace_kept(World& world, const FieldRecord& holder, std::string_view text) {
    TraceRecord line = line_under(world, world.call.errorContext, &world.type(holder.type).record());
    line.fieldName = component_name(world.schema, holder);
    // With the number at 0, zeqPrintJsonValue can't fall back to printing `#` and a number when
    // there is no name.
    line.fieldNumber = 0;
    output(world, line, shown_characters(world, text));
}

void trace_skipped(World& world, std::string_view name) {
    // The record is static because the trace line refers to it by address, and the printing
    // function reads the type through that pointer.
    static constexpr TypeRecord kSkipped = [] {
        TypeRecord type{};
        type.kind = static_cast<uint32_t>(Kind::Skipped);
        return type;
    }();
    TraceRecord line = line_under(world, world.call.errorContext, &kSkipped);
    // This kind keeps the length from being printed, so the 0 passed below never shows.
    line.kind = TraceRecord::Kind::Skipped;
    // The name is a view without a terminating zero, so it is copied. An empty one leaves the
    // field name as line_under set it.
    if (!name.empty()) line.fieldName = copy_of(world, name);
    output(world, line, {"<skipped>", 0});
}

}  // namespace qorvun::json

using namespace qorvun;
using namespace qorvun::json;

int zeqPrintJsonValue(ZeqGlobal* record, const TraceRecord* line) {
    const Category category = line->category;
    const int indent = static_cast<int>(2 * line->nestedLevel);
    // The total belongs to no single value, so it returns before indentation, name and type.
    if (category == Category::Total)
        return zeqPrint(record, "Total encoded length = %" PRId64 "\n", line->length);

    // Padding an empty string to the width gives two spaces for each level. The width must be an
    // `int` for `%*s`.
    zeqPrint(record, "%*s", indent, "");
    if (line->fieldName)
        zeqPrint(record, "%s ", line->fieldName);
    else if (line->fieldKind == TraceFieldKind::Component && line->fieldNumber)
        zeqPrint(record, "#%u ", line->fieldNumber);
    // A line for an encoded length names no type. For others, the type's own name, if it has one,
    // comes before the general name.
    if (line->type && category != Category::EncodedLength) {
        if (has_own_name(*line->type)) zeqPrint(record, "%s ", name_of(line->type->name));
        zeqPrint(record, "%s", zeq_typename(*line->type));
    }
    if (line->kind != TraceRecord::Kind::Skipped) {
        const char* const measure = category == Category::Index ? "index" : "length";
        // Tested first, so an unknown length shows as question marks in every category; a known
        // one is printed only for the three categories below.
        if (line->length == -1)
            zeqPrint(record, " [%s = ?\?\?]", measure);
        else if (category == Category::Length || category == Category::Index)
            zeqPrint(record, " [%s = %" PRId64 "]", measure, line->length);
        else if (category == Category::EncodedLength)
            zeqPrint(record, "encoded [length = %" PRId64 "]", line->length);
    }
    // The value goes on a line of its own, two columns further in: at level 2 the heading starts
    // after 4 spaces and the text after 6. An empty text adds no line.
    if (line->text && *line->text) zeqPrint(record, "\n%*s%s", indent + 2, "", line->text);
    return zeqPrint(record, "\n");
}
