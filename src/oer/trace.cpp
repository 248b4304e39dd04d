/*
 * Collects the trace line of a value and formats it as text. begin() fills the one waiting line,
 * note() or end_as() adds its length, and end() prints it. begin() and end() use the line without
 * a test, so they may run in a traced call only. add_line() lays a record out as indentation,
 * name, type and bracket, with the text on a line of its own below.
 */
#include "oer/trace.h"

#include <cmath>
#include <utility>

#include "core/memory/work_text.h"
#include "model/names.h"
#include "oer/layout.h"
#include "qorvun/oer.h"
#include "values/real/decimal_real.h"

namespace qorvun::oer {

void Trace::begin(const TypeRecord& type) {
    *line_ = line_under(world_, world_.call.errorContext, &type);
}

void Trace::end() {
    // Emptied before printing: once before_parts() has put out the line of a value with parts, the
    // end() that closes this value finds no type and prints nothing.
    const TraceRecord line = std::exchange(*line_, {});
    if (line.type) output_line(world_, line);
}

void Trace::end_as(Category category, uint64_t length) {
    line_->category = category;
    line_->length = static_cast<int64_t>(length);
    end();
}

void Trace::skipped() {
    static constexpr TypeRecord skip_type = [] {
        TypeRecord type{};
        type.kind = static_cast<uint32_t>(Kind::Skipped);
        return type;
    }();
    begin(skip_type);
    line_->kind = TraceRecord::Kind::Skipped;
    line_->text = "<skipped>";
    end();
}

void Trace::relayed(const FieldRecord& holder, std::span<const uint8_t> encoding) {
    begin(world_.type(holder.type).record());
    note(encoding.size(), [&] { return trace_octets(world_, encoding); });
    end();
}

const char* trace_string(World& world, const TypeRef& type, std::span<const uint8_t> octets) {
    // UTF-8 strings and empty ones are shown as octets, like strings that aren't text.
    const bool isText = type.family() == Family::CharString && !is_utf8_string(type) && !octets.empty();
    return isText ? trace_characters(world, as_text(octets).data(), octets.size())
                  : trace_octets(world, octets);
}

const char* trace_ieee(World& world, double number) {
    WorkText text(world);
    char room[kRealTextRoom];
    // Infinities and NaN have no digits for real_text() to write.
    if (std::isfinite(number))
        text.add(real_text(number, room));
    else
        text.print("%g", number);  // a word in every locale
    return text.c_str();
}

namespace {

void add_bracket(WorkText& out, const TraceRecord& line) {
    using enum TraceRecord::Category;
    const auto length = static_cast<long>(line.length);
    // Must come before the general test for -1: a value that is not encoded shows nothing at that
    // length, where other categories show an error.
    if (line.category == NotEncoded) return out.add(length == -1 ? "" : " [not encoded]");
    if (length == -1) return out.add(" [encode/decode error]");
    if (line.category == Length) out.print(" [length = %ld]", length);
    if (line.category == UserFormatted) out.print(" [user formatted, length = %ld]", length);
    // No blank in front, because add_line() leaves out the type name for this category.
    if (line.category == EncodedLength) out.print("encoded [length = %ld]", length);
    if (line.category == Index) out.print(" [index = %d]", static_cast<int>(length));
}

void add_line(WorkText& out, const TraceRecord& line) {
    out.add(2 * line.nestedLevel, ' ');
    if (line.fieldName)
        out.print("%s ", line.fieldName);
    else if (line.fieldNumber && line.fieldKind == TraceFieldKind::Component)
        out.print("#%u ", line.fieldNumber);
    if (line.type && line.category != TraceRecord::Category::EncodedLength) {
        if (has_own_name(*line.type)) out.print("%s ", name_of(line.type->name));
        out.add(zeq_typename(*line.type));
    }
    if (line.kind != TraceRecord::Kind::Skipped) add_bracket(out, line);
    if (!line.text) return;
    out.add("\n");
    // The text is indented one step deeper than its line: at level 3 by eight blanks.
    out.add(2 * line.nestedLevel + 2, ' ');
    out.add(line.text);
}

}  // namespace

}  // namespace qorvun::oer

using namespace qorvun;

int zeqPrintOerValue(ZeqGlobal* record, TraceRecord* line) {
    // The total belongs to no value, so it is printed without indentation or type.
    if (line->category == TraceRecord::Category::Total)
        return zeqPrint(record, "Total encoded length = %ld\n", static_cast<long>(line->length));
    return print_line(record, oer::add_line, *line);
}
