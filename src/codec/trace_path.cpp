/*
 * Builds trace lines from the chain of context frames, so that walkers needn't carry names or
 * levels along. traced_value() picks the innermost frame, level_under() counts the frames up to
 * the root, and line_under() adds the field's name and number. own_line() joins these;
 * trace_before_parts() and trace_user_text() fill in the rest and hand the line to output_line().
 */
#include "codec/trace_path.h"

#include "model/names.h"

namespace qorvun {

namespace {

using Category = TraceRecord::Category;

// An open type that is opened has no line: its value stands in its place.
bool is_open_type(const ContextFrame& frame) {
    return frame.type && traits_of(static_cast<Kind>(frame.type->kind)).family == Family::OpenType;
}

// A parent that is the root gives 0. Two records with an opened open type between them give 2, not
// 3.
unsigned level_under(const ContextFrame* parent) {
    unsigned level = 0;
    for (; parent->kind != FrameKind::Root; parent = parent->parent) level += !is_open_type(*parent);
    return level;
}

}  // namespace

ContextFrame traced_value(const World& world) {
    const ContextFrame* const innermost = world.call.errorContext;
    return innermost->kind == FrameKind::Root ? ContextFrame{innermost, nullptr} : *innermost;
}

TraceRecord line_under(const World& world, const ContextFrame* parent, const TypeRecord* type) {
    TraceRecord line{.type = type, .nestedLevel = level_under(parent), .category = Category::Length};
    while (is_open_type(*parent)) parent = parent->parent;
    const FieldRecord* field = parent->child;
    if (parent->kind == FrameKind::Elements) {
        line.fieldKind = TraceFieldKind::Element;
        // Here universalTag is the index of the elements' field plus one, and 0 means that there
        // is none: 3 leads to field(2).
        const auto named = static_cast<unsigned>(parent->type->universalTag);
        field = named ? &world.schema.field(named - 1) : nullptr;
    } else if (parent->kind != FrameKind::Components) {
        line.fieldKind = TraceFieldKind::Pdu;
    }
    line.fieldName = field ? component_name(world.schema, *field) : nullptr;
    line.fieldNumber = static_cast<uint32_t>(parent->number);
    return line;
}

TraceRecord own_line(const World& world) {
    const ContextFrame frame = traced_value(world);
    return line_under(world, frame.parent, frame.type);
}

unsigned trace_level_of_parts(const World& world) {
    // The value's own frame counts too, unless it is an open type, so parts stand one deeper than
    // own_line().
    return world.mode.tracing ? level_under(world.call.errorContext) : 0;
}

void trace_before_parts(World& world, Category category, int64_t length) {
    TraceRecord line = own_line(world);
    line.category = category;
    line.length = length;
    output_line(world, line);
}

void trace_user_text(World& world, std::string_view text) {
    TraceRecord line = own_line(world);
    line.category = Category::UserFormatted;
    line.text = trace_characters(world, text.data(), text.size());
    // The length of the whole text, even where the line shows it cut.
    line.length = static_cast<int64_t>(text.size());
    output_line(world, line);
}

void trace_total(World& world, uint64_t length) {
    if (!world.mode.nestedCall)
        output_line(world, {.category = Category::Total, .length = static_cast<int64_t>(length)});
}

}  // namespace qorvun
