// What has stayed encoded in a value (an ANY, an open type that found no PDU, a relayed extension) is written
// as it stands. JSON or XML text means nothing inside any other encoding, nor the other way round, so a
// conversion between them must not copy it. Only XML has digits for an ANY and an open type
// (codec/xml_conversion.h).
#pragma once

#include "core/world.h"

namespace qorvun {

enum class Border : bool { Json, Xml };

// zeqEncode for a value that was decoded on the other side of a border. One with a part that can't cross it
// is refused.
int encode_without_stored(World& world, Border border, int pdunum, void* value, DataBuffer* output);

}  // namespace qorvun
