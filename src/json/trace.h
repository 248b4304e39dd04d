// The lines of a JSON trace, alike in both directions. A line is made from the frames of the walk, the stored
// value and its JSON text, so no handler of a simple value knows of tracing.
#pragma once

#include <string_view>

#include "codec/trace_path.h"
#include "model/value.h"

namespace qorvun::json {

// Of the value that the innermost frame stands for; nothing for one that has shown before its parts.
void trace_complete(World& world, const ValueRef& value, std::string_view json);

// Of a part of that value which has no frame of its own.
void trace_absent(World& world, const TypeRecord& type);
void trace_contents(World& world, const TypeRecord& type, const StringView& contents);
void trace_kept(World& world, const FieldRecord& holder, std::string_view text);
void trace_skipped(World& world, std::string_view name);

}  // namespace qorvun::json
