// What the trace lines of the encoder and the decoder have in common.
#pragma once

#include "codec/trace.h"

namespace qorvun::ber {

// The text of the contents octets of one segment of a string.
const char* segment_text(World& world, const TypeRef& type, std::span<const uint8_t> contents);

}  // namespace qorvun::ber
