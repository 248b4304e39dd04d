// What has stayed encoded in a value (an ANY, an open type that found no PDU, a relayed extension) is written
// as it stands. JSON text means nothing inside any other encoding, nor the other way round, so a conversion
// between them must not copy it.
#pragma once

#include "core/world.h"

namespace qorvun {

// zeqEncode for a value that was decoded on the other side of that border. One with such a part is refused.
int encode_without_stored(World& world, int pdunum, void* value, DataBuffer* output);

}  // namespace qorvun
