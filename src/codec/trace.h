// Traces: one line for each value that a codec reads or writes, the same for every rule.
//
// A codec that traces describes a value in one record and hands it over. Decoders print lines at once.
// Encoders that write from the back meet the values last to first; their lines wait until the call ends and
// come out in the order of the encoding. Codecs test `world.mode.tracing` and call in here only then, so
// nothing below needs to be fast.
#pragma once

#include <span>

#include "core/world.h"
#include "model/value.h"

enum class TraceFieldKind : uint32_t { Component = 0, Pdu = 1, Element = 2, Segment = 3 };

// One identifier and length of a BER value.
struct TraceLevel {
    int64_t length;  // -1: indefinite
    uint16_t tag;
    bool constructed;
};

struct TraceRecord {
    enum class Kind : uint32_t { EndOfContents = 0, Value = 1, Skipped = 2, Text = 3 };
    enum class Category : uint32_t {
        FieldCount,
        Count,
        Index,
        NotEncoded,
        Length,
        Total,
        EncodedLength,
        UserFormatted
    };

    Kind kind = Kind::Value;
    TraceRecord* next = nullptr;  // of lines that wait
    uint32_t encodingRules = 0;
    const char* fieldName = nullptr;
    uint32_t fieldNumber = 0;
    TraceFieldKind fieldKind = TraceFieldKind::Component;
    const TypeRecord* type = nullptr;  // none: the line has a tag and a text only
    uint32_t nestedLevel = 0;
    std::span<const TraceLevel> levels = {};  // outermost first
    const char* text = nullptr;               // the value

    // PER, OER, JSON, XML
    Category category = Category::FieldCount;
    int64_t length = -1;  // in the rule's unit; -1: unknown
    uint32_t fragment = ~0u;
    bool lengthEncoded = false;
};

namespace qorvun {

class WorkText;

enum class TraceOrder : bool { AtOnce, LastFirst };

// While it lives, calls on the world trace parts of the outer call's value: their lines stand `level` deeper,
// and wait with its lines.
class NestedTrace {
public:
    NestedTrace(World& world, unsigned level);
    ~NestedTrace();
    NestedTrace(const NestedTrace&) = delete;
    NestedTrace& operator=(const NestedTrace&) = delete;

private:
    friend void open_trace(World&, TraceOrder);
    World& world_;
    TraceState* outerTrace_;
    const NestedTrace* outer_;
    unsigned level_;
};

void open_trace(World& world, TraceOrder order);
// The line is printed, or copied and kept.
void output_line(World& world, const TraceRecord& line);
// Prints the lines that waited, or lets them wait with those of the outer call.
void close_trace(World& world);

// The line of the value that an encoder is working on; one without a type is none. Returns the line that was
// noted before. It is kept in the trace, since a memory fault leaves nothing of the walk.
TraceRecord note_unfinished_line(World& world, const TraceRecord& line);
// The same, for a rule that fills the line in as it goes.
TraceRecord& unfinished_line(World& world);
// Ends the trace of a call that has failed with this code: the unfinished line is its last.
void close_failed_trace(World& world, int code);

// Prints one line through the printer of the rules in force.
void zeqtrace(World& world, const TraceRecord& line);

// For those printers, which applications can call, too. Returns the count of characters.
using LineComposer = void (*)(WorkText& text, const TraceRecord& line);
int print_line(ZeqGlobal* record, LineComposer compose, const TraceRecord& line);

// ---- texts of values, in work memory, cut at the world's line width

const char* trace_number(World& world, int64_t value);
const char* trace_number(World& world, uint64_t value);
const char* trace_octets(World& world, std::span<const uint8_t> octets);
const char* trace_bits(World& world, std::span<const uint8_t> octets, unsigned unusedBits);
const char* trace_wide_characters(World& world, const void* characters, uint64_t count, unsigned width);
const char* trace_characters(World& world, const char* text, uint64_t length);
const char* trace_arcs(World& world, const Arcs& arcs);
// Arcs that are held as numbers, from their contents octets; of more than 20, the first 19.
const char* trace_encoded_arcs(World& world, std::span<const uint8_t> contents);
const char* trace_encoded_oid(World& world, std::span<const uint8_t> contents, bool relative);
const char* trace_real(World& world, bool negative, std::span<const uint8_t> mantissa, int64_t exponent);

}  // namespace qorvun
