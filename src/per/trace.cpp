#include "per/trace.h"

#include <cinttypes>

#include "codec/contents_octets.h"
#include "core/memory/work_text.h"
#include "model/names.h"
#include "per/variant.h"
#include "qorvun/per.h"
#include "values/real/nr_text.h"

namespace qorvun::per {

namespace {

using Category = TraceRecord::Category;

}  // namespace

void Trace::print(Category category, int64_t length, bool hasLength, const char* text, uint32_t fragment) {
    TraceRecord line = own_line(world_);
    if (line.type && line.type->kind == static_cast<uint32_t>(Kind::Skipped))
        line.kind = TraceRecord::Kind::Skipped;
    line.category = category;
    line.length = length;
    line.lengthEncoded = hasLength;
    line.text = text;
    line.fragment = fragment;
    note_unfinished_line(world_, {});
    output_line(world_, line);
}

void Trace::value(TracedSize size, const char* text, uint32_t fragment) {
    print(Category::Length, static_cast<int64_t>(size.bits), size.hasLength, text, fragment);
}

void Trace::integer(const Plan& plan, Bounds bounds, uint64_t number) {
    const bool isSigned = static_cast<Kind>(plan.type->kind) == Kind::Integer;
    const uint64_t offset = number - plan.lower;
    const unsigned octets =
        bounds == Bounds::Lower ? unsigned_octets(offset) : unconstrained_octets(number, isSigned);
    value(bounds == Bounds::Both ? TracedSize::of(plan.range, offset) : TracedSize::in_octets(octets),
          isSigned ? trace_number(world_, static_cast<int64_t>(number)) : trace_number(world_, number));
}

// A decimal text that came is shown as an integer and a power of ten.
void Trace::real(std::span<const uint8_t> contents, bool isDecoded) {
    const TracedSize size = TracedSize::in_octets(contents.size());
    if (!isDecoded || contents.size() < 2 || contents[0] > 3)
        return value(size, trace_real_contents(world_, contents));
    char room[kNrTextRoom];
    const std::string_view text = nr3_text(as_text(contents.subspan(1)), NrStyle::Exponent, room);
    value(size, trace_characters(world_, text.data(), text.size()));
}

void Trace::oid(const TypeRecord& type, std::span<const uint8_t> contents) {
    const bool isRelative = static_cast<Kind>(type.kind) == Kind::RelativeOidEncoded;
    value(TracedSize::in_octets(contents.size()), trace_encoded_oid(world_, contents, isRelative));
}

void Trace::arcs(const ValueRef& stored, uint64_t octets) {
    value(TracedSize::in_octets(octets), trace_arcs(world_, Arcs(stored)));
}

void Trace::piece(const Plan& plan, bool isExtension, const uint8_t* units, uint64_t count, unsigned unitBits,
                  uint32_t fragment) {
    const char* text;
    if (plan.form == Form::Bits)
        text = trace_octets(world_, {units, octets_for(count)});
    else if (plan.form == Form::WideCharacters)
        text =
            trace_wide_characters(world_, units, count, traits_of(static_cast<Kind>(plan.type->kind)).unit);
    else if (plan.form == Form::Characters && plan.type->universalTag != kUtf8String)
        text = trace_characters(world_, reinterpret_cast<const char*>(units), count);
    else
        text = trace_octets(world_, {units, count});
    const bool isFixed = plan.sizes.isConstrained && plan.range.span == 0 && !isExtension;
    value({count * unitBits, !isFixed}, text, fragment);
}

void Trace::octets(std::span<const uint8_t> octets) {
    value(TracedSize::in_octets(octets.size()), trace_octets(world_, octets));
}

void Trace::field_count(uint64_t count) {
    print(Category::FieldCount, static_cast<int64_t>(count));
}

void Trace::index(uint64_t index) {
    print(Category::Index, static_cast<int64_t>(index));
}

void Trace::count(uint64_t count, bool hasLength, uint32_t fragment) {
    print(Category::Count, static_cast<int64_t>(count), hasLength, nullptr, fragment);
}

void Trace::skipped_element() {
    static constexpr TypeRecord kSkipped = [] {
        TypeRecord type{};
        type.kind = static_cast<uint32_t>(Kind::Skipped);
        return type;
    }();
    const Frame frame(world_, &kSkipped);
    print(Category::Length, 0, false, "<skipped>");
}

void Trace::begin(const TypeRecord& type) {
    TraceRecord line = line_under(world_, world_.call.errorContext, &type);
    line.length = -1;
    note_unfinished_line(world_, line);
}

TracedHolder::TracedHolder(World& world, Trace& trace, Frame& parent, const FieldRecord& holder,
                           uint64_t count)
    : world_(world), trace_(trace), list_(kept_type(world, holder)) {
    const FieldRecord* const first = &world.schema.field(parent.type->first);
    parent.enter(holder, static_cast<unsigned>(&holder - first) + 1);
    if (!trace) return;
    const Frame frame(world, &list_.record());
    trace.count(count, false);
}

void TracedHolder::add(std::span<const uint8_t> encoding) {
    if (!trace_) return;
    Frame list(world_, &list_.record(), FrameKind::Elements);
    list.number = ++added_;
    const Frame element(world_, &list_.element().record());
    trace_.octets(encoding);
}

// ---- the printer ------------------------------------------------------------------------------------------

namespace {

void add_size(WorkText& text, const TraceRecord& line) {
    const char* const notEncoded = line.lengthEncoded ? "" : "(not encoded) ";
    if (line.category == Category::NotEncoded) {
        if (line.length != -1) text.add(" [not encoded]");
        return;
    }
    if (line.length == -1) return text.add(" [encode/decode error]");
    switch (line.category) {
        case Category::FieldCount:
            return text.print(" [%sfieldcount (not encoded) = %" PRId64 "]",
                              line.type && !has_additions(*line.type) ? "" : "root ", line.length);
        case Category::Index:
            return text.print(" [index = %" PRId64 "]", line.length);
        case Category::Count:
            text.print(" [count %s= %" PRId64, notEncoded, line.length);
            break;
        case Category::Length:
            text.print(" [length %s= %" PRId64 ".%" PRId64, notEncoded, line.length / 8, line.length % 8);
            break;
        default:
            return;
    }
    if (line.fragment != Trace::kWhole) text.print(" fragment = %" PRIu32, line.fragment);
    text.add("]");
}

void add_line(WorkText& text, const TraceRecord& line) {
    text.add(2 * line.nestedLevel, ' ');
    if (line.fieldName)
        text.print("%s ", line.fieldName);
    else if (line.fieldKind == TraceFieldKind::Component && line.fieldNumber)
        text.print("#%" PRIu32 " ", line.fieldNumber);
    if (line.type && has_own_name(*line.type)) text.print("%s ", name_of(line.type->name));
    if (line.type) text.add(zeq_typename(*line.type));
    if (line.kind != TraceRecord::Kind::Skipped) add_size(text, line);
    if (line.text && *line.text)
        text.print("\n%*s%s", static_cast<int>(2 * line.nestedLevel + 2), "", line.text);
}

}  // namespace

}  // namespace qorvun::per

using namespace qorvun;

int zeqPrintPerValue(ZeqGlobal* record, TraceRecord* line) {
    World* const world = world_of(record);
    if (!world || !line) return 0;
    if (line->category == TraceRecord::Category::Total) {
        const int64_t bits = per::is_aligned(*world) ? (line->length + 7) / 8 * 8 : line->length;
        return zeqPrint(record, "Total encoded length = %" PRId64 ".%" PRId64 "\n", bits / 8, bits % 8);
    }
    return print_line(record, per::add_line, *line);
}
