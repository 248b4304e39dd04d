// The lines of a JSON trace, alike in both directions. A line is made from the frames of the walk, the stored
// value and its JSON text, so no handler of a simple value knows of tracing.
#pragma once

#include <string_view>

#include "codec/trace.h"
#include "core/frame.h"
#include "model/value.h"

namespace qorvun {

// Of the value that the innermost frame stands for. One that has parts shows before them, any other when it
// is complete; the other call adds nothing.
void trace_before_parts(World& world, TraceRecord::Category category, int64_t length);
void trace_complete(World& world, const ValueRef& value, std::string_view json);
void trace_user_text(World& world, std::string_view text);

// Of a part of that value which has no frame of its own.
void trace_absent(World& world, const TypeRecord& type);
void trace_contents(World& world, const TypeRecord& type, const StringView& contents);
void trace_kept(World& world, const FieldRecord& holder, std::string_view text);
void trace_skipped(World& world, std::string_view name);

void trace_total(World& world, uint64_t length);

// For a call that codes a value inside of the innermost one.
unsigned trace_level_of_parts(const World& world);

}  // namespace qorvun
