// What the trace lines of both directions show of a value: the one of the innermost frame.
#pragma once

#include <string_view>

#include "codec/trace_path.h"
#include "model/value.h"

namespace qorvun::xer {

// The line of a value that is complete and has no lines inside; nothing for any other.
// `text`: what it shows in place of the stored value.
void trace_leaf(World& world, const ValueRef& value, uint64_t length, const char* text = nullptr);

// The bits or octets of a string with a contents constraint, as a line inside the value.
void trace_contents(World& world, const TypeRef& string, const StringView& contents);

// An element that this version doesn't know, kept for relaying, among the lines inside the value.
void trace_kept(World& world, std::string_view element);

}  // namespace qorvun::xer
