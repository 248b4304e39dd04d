// What the XML rules do otherwise while they serve a conversion from or to a binary rule.
//
// Octets that stay encoded in a value are then of the binary rule. So an encoder writes them as digits
// whatever they look like, and a decoder may keep what came as digits, but no markup.
#pragma once

#include "core/frame.h"
#include "model/value.h"

namespace qorvun {

// A conversion imposes it on the XML side's flags. Nested calls inherit it, those of the application don't.
inline constexpr uint64_t kConvertsXml = uint64_t{1} << 63;

// Whether that holds for the value being coded. Contents with rules of their own are under those on both
// sides.
inline bool stores_binary(const World& world) {
    const ZeqGlobal& record = *world.record;
    if (!((world.mode.isDecoder ? record.decodingFlags : record.encodingFlags) & kConvertsXml)) return false;
    for (const ContextFrame* frame = world.call.errorContext; frame; frame = frame->parent) {
        const TypeRef type(world.schema, frame->type);
        if (frame->type && type.family() == Family::Contained && ContainedRef({type}).rules() != kNone)
            return false;
    }
    return true;
}

}  // namespace qorvun
