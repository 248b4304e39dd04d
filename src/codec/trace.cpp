/*
 * Collects or prints the lines of a trace and composes the texts of values for them. open_trace()
 * starts a trace, output_line() prints each line at once or keeps a copy in work memory, and
 * close_trace() prints what was kept or hands it to the trace of the outer call. A call that fails
 * ends with close_failed_trace() instead, which adds the line that was in progress. zeqtrace()
 * picks the printer by the encoding rules in force, so kept lines carry their rules with them. The
 * trace_ functions return texts that are fixed or lie in work memory, cut to the line width or to
 * a number of arcs.
 */
#include "codec/trace.h"

#include <algorithm>
#include <cinttypes>
#include <utility>

#include "core/application_call.h"
#include "core/call.h"
#include "core/memory/work_text.h"
#include "core/process_wide.h"
#include "core/restore.h"
#include "qorvun/return_codes.h"
#include "values/huge_integer.h"
#include "values/oid/object_identifier.h"

namespace qorvun {

// State of the trace of one call, in work memory. Waiting lines form a list from first to last;
// both are null while nothing waits.
struct TraceState {
    TraceOrder order;
    TraceState* outer = nullptr;  // keeps the lines of this one, too
    unsigned level = 0;
    TraceRecord* first = nullptr;  // lines that wait
    TraceRecord* last = nullptr;
    // The line that is in progress. It is printed only when the call fails, as the last one.
    TraceRecord unfinished = {};
};

// Sets the outer trace aside, so that the nested call has none until it opens its own. The
// destructor puts back both pointers, hence nested scopes must end in reverse order.
NestedTrace::NestedTrace(World& world, unsigned level)
    : world_(world), outerTrace_(world.trace), outer_(world.nestedTrace), level_(level) {
    world.nestedTrace = this;
    world.trace = nullptr;
}

NestedTrace::~NestedTrace() {
    world_.trace = outerTrace_;
    world_.nestedTrace = outer_;
}

void open_trace(World& world, TraceOrder order) {
    world.trace = new_work<TraceState>(world, order);
    if (!world.nestedTrace || !world.nestedTrace->outerTrace_) return;
    // Levels add up over nested calls: inside an outer trace at level 3, a call nested at level 2
    // starts at 5.
    TraceState* const outer = world.nestedTrace->outerTrace_;
    world.trace->level = outer->level + world.nestedTrace->level_;
    // The lines must wait with the outer trace if that one prints last first, or if it passes its
    // own lines further out. Printed at once, they would come before outer lines that belong in
    // front of them. An outer trace that prints at once needs no such link.
    if (outer->order == TraceOrder::LastFirst || outer->outer) world.trace->outer = outer;
}

namespace {

// Puts lines that stand together before or behind those that wait already.
void keep_lines(TraceState& trace, TraceRecord* first, TraceRecord* last) {
    if (!trace.first) {
        trace.first = first;
        trace.last = last;
    } else if (trace.order == TraceOrder::LastFirst) {
        // The group goes in front as a whole and keeps its inner order. If C, B wait and the
        // nested lines Y, X come, the list becomes Y, X, C, B.
        last->next = trace.first;
        trace.first = first;
    } else {
        trace.last->next = first;
        trace.last = last;
    }
}

}  // namespace

// Needs an open trace. The line may be a temporary of the caller, since it is printed before the
// return or copied.
void output_line(World& world, const TraceRecord& line) {
    TraceState& trace = *world.trace;
    if (trace.order == TraceOrder::AtOnce && !trace.outer) {
        TraceRecord deeper = line;
        deeper.nestedLevel += trace.level;
        return zeqtrace(world, deeper);
    }
    auto* kept = new_work<TraceRecord>(world, line);
    // The copied record would still point to the levels of the caller, so these are copied, too. A
    // text is kept as a pointer only and has to last until the trace is closed.
    if (!line.levels.empty()) {
        auto* levels = static_cast<TraceLevel*>(work_room(world, line.levels.size_bytes()));
        std::ranges::copy(line.levels, levels);
        kept->levels = {levels, line.levels.size()};
    }
    kept->nestedLevel += trace.level;
    // The rules may have changed by the time the line is printed, for instance when a nested call
    // of other rules hands its lines outwards.
    kept->encodingRules = world.record->encodingRules;
    keep_lines(trace, kept, kept);
}

void close_trace(World& world) {
    if (!world.trace) return;
    const TraceState trace = *world.trace;
    world.trace = nullptr;  // a printer that fails isn't called again
    if (!trace.first) return;
    // Nothing is added to the levels here: the level of this trace, which is in each line already,
    // includes that of the outer one.
    if (trace.outer) return keep_lines(*trace.outer, trace.first, trace.last);
    const ImposedSettings settings(world);
    for (const TraceRecord* line = trace.first; line; line = line->next) {
        // zeqtrace() looks up the printer by this field, so it is set anew for each line.
        world.record->encodingRules = line->encodingRules;
        zeqtrace(world, *line);
    }
}

// Returns the line noted before, so that a caller can put it back when the inner part is done. A
// trace must be open.
TraceRecord note_unfinished_line(World& world, const TraceRecord& line) {
    return std::exchange(unfinished_line(world), line);
}

TraceRecord& unfinished_line(World& world) {
    return world.trace->unfinished;
}

void close_failed_trace(World& world, int code) {
    if (!world.trace) return;
    // Copied before close_trace() clears world.trace. The level is added here because this line
    // doesn't pass through output_line().
    TraceRecord last = world.trace->unfinished;
    last.nestedLevel += world.trace->level;
    world.trace->outer = nullptr;  // the lines of a failed call go with its memory, so they can't wait
    // Printing takes a printer and memory. Without them the trace breaks off: the call keeps its first error.
    const Restore routine(world.mode.errorRoutine);
    world.mode.errorRoutine = raise_quietly;
    // These three codes don't concern a value, so no line is shown as the one at fault.
    const bool isValueAtFault =
        code != ZEQ_INTERNAL_ERROR && code != ZEQ_CODEC_NOT_LINKED && code != ZEQ_OUT_OF_MEMORY;
    try {
        close_trace(world);
        // Comes after the waiting lines. Without a type no line was in progress.
        if (last.type && isValueAtFault) zeqtrace(world, last);
    } catch (const Raised&) {
    }
}

void zeqtrace(World& world, const TraceRecord& line) {
    if (line.kind == TraceRecord::Kind::EndOfContents) {
        // The width includes the three letters, which leaves two blanks for each level: at level 2
        // it is 7, so 4 blanks come before EOC.
        zeqPrint(world.record, "%*s\n", static_cast<int>(2 * line.nestedLevel + 3), "EOC");
        return;
    }
    if (line.kind == TraceRecord::Kind::Text) {
        zeqPrint(world.record, "%s", line.text);
        return;
    }
    using Printer = int (*)(ZeqGlobal*, TraceRecord*);
    // Indexed by the number of the encoding rules, so the order must match those numbers. An entry
    // is the address of a printer pointer, not the printer itself; what is set there when the line
    // is printed counts. A number beyond the table, a null entry and a printer that isn't set all
    // end in the same failure.
    static constexpr const Printer* kPrinters[] = {&zeqPrintBerValueFp,
                                                   &zeqPrintPerValueFp,
                                                   &zeqPrintPerValueFp,
                                                   &zeqPrintBerValueFp,
                                                   nullptr,
                                                   &zeqPrintXerValueFp,
                                                   &zeqPrintXerValueFp,
                                                   &zeqPrintBerValueFp,
                                                   &zeqPrintEXERValueFp,
                                                   &zeqPrintOerValueFp,
                                                   &zeqPrintOerValueFp,
                                                   &zeqPrintJsonValueFp,
                                                   &zeqPrintPerValueFp,
                                                   &zeqPrintPerValueFp};
    const uint32_t rules = world.record->encodingRules;
    const Printer print =
        rules < std::size(kPrinters) && kPrinters[rules] ? process_wide(*kPrinters[rules]) : nullptr;
    if (!print) fail(world, Row::TracingNotLinked);
    print(world.record, const_cast<TraceRecord*>(&line));
}

int print_line(ZeqGlobal* record, LineComposer compose, const TraceRecord& line) {
    World* const world = world_of(record);
    if (!world) return 0;
    const auto print = [&](World& w) {
        // The text is needed only until it is printed. Going back to this mark keeps a long trace
        // from piling up work memory.
        const WorkMark scratch = w.work.mark;
        WorkText text(w);
        compose(text, line);
        const int count = zeqPrint(record, "%s\n", text.c_str());
        release_work(w, scratch);
        return count;
    };
    // What a trace lacks ends its call. An application gets 0.
    const bool isTrace = world->mode.tracing && !world->mode.inApplication;
    return isTrace ? print(*world) : run_service(*world, print);
}

// ---- texts of values

namespace {

constexpr std::string_view kCut = " ...";

// Units that a line shows of `count`; an application that sets no width gets them all.
uint64_t shown(const World& world, uint64_t count, uint64_t digitsEach) {
    // A negative width counts as none. With a width of 80 and two digits for each octet, 40 octets
    // are shown; the mark for the cut comes on top of that.
    const auto width = static_cast<uint64_t>(std::max<int64_t>(world.record->lineWidth, 0));
    return width ? std::min(count, width / digitsEach) : count;
}

void add_hex(WorkText& text, std::span<const uint8_t> octets) {
    constexpr char digits[] = "0123456789abcdef";
    for (const uint8_t octet : octets) {
        const char pair[] = {digits[octet >> 4], digits[octet & 0xF]};
        text.add({pair, 2});
    }
}

void add_octets(const World& world, WorkText& text, std::span<const uint8_t> octets) {
    const uint64_t count = shown(world, octets.size(), 2);
    add_hex(text, octets.first(count));
    if (count < octets.size()) text.add(kCut);
}

}  // namespace

const char* trace_number(World& world, int64_t value) {
    WorkText text(world);
    text.print("%" PRId64, value);
    return text.c_str();
}

const char* trace_number(World& world, uint64_t value) {
    WorkText text(world);
    text.print("%" PRIu64, value);
    return text.c_str();
}

const char* trace_octets(World& world, std::span<const uint8_t> octets) {
    if (octets.empty()) return "<no content>";
    WorkText text(world);
    text.add("0x");
    add_octets(world, text, octets);
    return text.c_str();
}

const char* trace_bits(World& world, std::span<const uint8_t> octets, unsigned unusedBits) {
    if (octets.empty()) return "<no content>";
    WorkText text(world);
    // The number of unused bits stands in front like an octet of its own: the octet f0 with 4
    // unused bits gives 0x04f0.
    text.print("0x%02x", unusedBits);
    add_octets(world, text, octets);
    return text.c_str();
}

const char* trace_wide_characters(World& world, const void* characters, uint64_t count, unsigned width) {
    if (count == 0) return "<no content>";
    WorkText text(world);
    text.add("0x");
    // Each character takes two digits for each of its octets, leading zeros included. With a line
    // width of 80, 10 characters of four octets fit.
    const uint64_t fitting = shown(world, count, 2 * width);
    const auto* at = static_cast<const uint8_t*>(characters);
    for (uint64_t i = 0; i < fitting; ++i, at += width)
        text.print("%0*" PRIx64, static_cast<int>(2 * width), zeq_get_uint(at, width));
    if (fitting < count) text.add(kCut);
    return text.c_str();
}

const char* trace_characters(World& world, const char* characters, uint64_t length) {
    const uint64_t fitting = shown(world, length, 1);
    WorkText text(world);
    text.add("\"");
    for (uint64_t i = 0; i < fitting; ++i) {
        const char c = characters[i];
        // One character for each octet, whatever it holds, so control characters can't disturb the
        // line and its length stays known.
        text.add(1, c >= 0x20 && c < 0x7F ? c : '?');
    }
    if (fitting < length) text.add(kCut);
    text.add("\"");
    return text.c_str();
}

namespace {

constexpr size_t kMostArcs = 20;

// "{ 1 2 3 }", or nothing for octets that are no such value.
std::string_view oid_text(World& world, std::span<const uint8_t> contents, OidKind kind) {
    // The first pass writes into an empty room just to learn the size and whether the octets are
    // valid. The second has exactly that much room. One octet more is allocated, because callers
    // return the text as a C string.
    TextRoom measured({});
    if (write_oid_text(contents, kind, OidNotation::Braces, measured) != OidResult::Success) return {};
    auto* const text = static_cast<char*>(allcWork(world, measured.size() + 1));
    TextRoom room({text, measured.size()});
    write_oid_text(contents, kind, OidNotation::Braces, room);
    return {text, measured.size()};
}

// Without the arcs from the blank at `end` on.
const char* cut_oid_text(World& world, std::string_view whole, size_t end) {
    WorkText text(world);
    text.add(whole.substr(0, end));
    text.add(kCut);
    text.add(" }");
    return text.c_str();
}

}  // namespace

const char* trace_arcs(World& world, const Arcs& arcs) {
    WorkText text(world);
    text.add("{");
    size_t count = 0;
    for (const uint64_t arc : arcs)
        if (++count <= kMostArcs) text.print(" %" PRIu64, arc);
    if (count > kMostArcs) text.add(kCut);
    text.add(" }");
    return text.c_str();
}

const char* trace_encoded_arcs(World& world, std::span<const uint8_t> contents) {
    const std::string_view text = oid_text(world, contents, OidKind::Absolute);
    if (text.empty()) return trace_octets(world, contents);
    // A blank stands before each arc and before the closing brace, so there is one more than there
    // are arcs: "{ 1 2 3 }" has 4 for 3 arcs.
    if (static_cast<size_t>(std::ranges::count(text, ' ')) - 1 <= kMostArcs) return text.data();
    size_t end = 0;
    for (size_t i = 0; i < kMostArcs; ++i) end = text.find(' ', end + 1);
    return cut_oid_text(world, text, end);
}

const char* trace_encoded_oid(World& world, std::span<const uint8_t> contents, bool relative) {
    constexpr size_t kLeastRoom = 40, kEnd = sizeof " ... }" - 1;
    const std::string_view text = oid_text(world, contents, relative ? OidKind::Relative : OidKind::Absolute);
    if (text.empty()) return trace_octets(world, contents);
    // A text that fits the line width is never cut, since the room is then 5 more than its size. A
    // narrow line still gets 40 characters.
    const size_t room = std::max<size_t>(shown(world, text.size(), 1) + 5, kLeastRoom);
    // The cut is made at a blank, so no arc is shown in part, and early enough for the 6
    // characters of the ending. With a room of 40 the last blank up to position 34 is taken: at
    // most 34 characters stay, and the result has no more than 40.
    return text.size() <= room ? text.data() : cut_oid_text(world, text, text.rfind(' ', room - kEnd));
}

const char* trace_real(World& world, bool negative, std::span<const uint8_t> mantissa, int64_t exponent) {
    constexpr size_t kLongestInDecimal = 128;
    // Zero has an empty mantissa; its sign and exponent aren't shown.
    if (mantissa.empty()) return "0";
    WorkText text(world);
    if (negative) text.add("-");
    // The decimal digits go to an array on the stack, whose size is fixed for 128 octets. A longer
    // mantissa is shown in hexadecimal, and only that form is cut to the line width. A negative
    // value with the mantissa 05 and the exponent 3 becomes "-5 * 2^3".
    if (mantissa.size() > kLongestInDecimal) {
        text.add("0x");
        add_octets(world, text, mantissa);
    } else {
        char room[decimal_room(kLongestInDecimal)];
        text.add(write_huge_decimal(mantissa, true, room));
    }
    text.print(" * 2^%" PRId64, exponent);
    return text.c_str();
}

}  // namespace qorvun
