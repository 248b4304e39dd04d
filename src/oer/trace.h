// The trace of an OER call, in either direction. A value's line waits while the value is coded, and comes out
// when that is done; the line of one that has parts comes before theirs.
#pragma once

#include "codec/trace_path.h"
#include "model/value.h"

namespace qorvun::oer {

class Trace {
public:
    using Category = TraceRecord::Category;

    explicit Trace(World& world)
        : world_(world), line_(world.mode.tracing ? &unfinished_line(world) : nullptr) {}

    explicit operator bool() const { return line_; }

    // Around every value of a traced call. It is the child that the innermost frame works on.
    void begin(const TypeRecord& type);
    void end();

    // What the waiting line says of a value without parts; `text` is called in a traced call only.
    template <class Text>
    void note(uint64_t length, Text&& text) {
        if (!line_) [[likely]]
            return;
        line_->length = static_cast<int64_t>(length);
        line_->text = text();
    }

    // The line of a value with parts doesn't wait for them.
    void before_parts(Category category, uint64_t length) {
        if (line_) [[unlikely]]
            end_as(category, length);
    }

    // The whole line of an element that is dropped, and of an extension that is relayed.
    void skipped();
    void relayed(const FieldRecord& holder, std::span<const uint8_t> encoding);

private:
    void end_as(Category category, uint64_t length);

    World& world_;
    TraceRecord* const line_;  // waits while it has a type
};

// Texts of values that both directions show alike.
const char* trace_string(World& world, const TypeRef& type, std::span<const uint8_t> octets);
const char* trace_ieee(World& world, double number);

}  // namespace qorvun::oer
