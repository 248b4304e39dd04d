// Trace lines of walkers that keep nothing for them: name, number and level of a value stand in the path that
// messages have. A line is about the value of the innermost frame, unless it is told another parent.
#pragma once

#include <string_view>

#include "codec/trace.h"
#include "core/frame.h"

namespace qorvun {

// The frame of the value that a line is about. It always has a parent, and the way up ends at the call's own
// frame: where a walker has opened none, it is that of a value without a type.
ContextFrame traced_value(const World& world);

// Of the category Length; that and the text are the caller's to fill in.
TraceRecord own_line(const World& world);
TraceRecord line_under(const World& world, const ContextFrame* parent, const TypeRecord* type);

// The line in front of what the value is made of, and the level of the lines of those parts.
void trace_before_parts(World& world, TraceRecord::Category category, int64_t length);
unsigned trace_level_of_parts(const World& world);

// Of a value whose text a function of the application has written.
void trace_user_text(World& world, std::string_view text);

// Nothing inside of another call.
void trace_total(World& world, uint64_t length);

}  // namespace qorvun
