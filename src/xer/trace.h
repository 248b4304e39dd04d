// Trace lines of both directions. The walkers keep nothing for them: a line is about the value of the
// innermost frame, and its name, number and level stand in the path that messages have.
#pragma once

#include <string_view>

#include "codec/trace.h"
#include "model/value.h"

namespace qorvun {

// The line in front of what a value is made of.
void trace_opening(World& world, TraceRecord::Category category, uint64_t number);

// The line of a value that is complete and has no lines inside; nothing for any other.
void trace_leaf(World& world, const ValueRef& value, uint64_t length);

// Of a value whose text a function of the application has written.
void trace_user_text(World& world, std::string_view text);

// The bits or octets of a string with a contents constraint, as a line inside the value.
void trace_contents(World& world, const TypeRef& string, const StringView& contents);

// An element that this version doesn't know, kept for relaying, among the lines inside the value.
void trace_kept(World& world, std::string_view element);

void trace_total(World& world, uint64_t length);

// Of the lines inside the value.
unsigned inner_trace_level(const World& world);

}  // namespace qorvun
