// Giving back decoded values, and the one answer to whose the octets of a string are.
#pragma once

#include "core/world.h"

namespace qorvun {

// Whether the type asks for values that point into the input, and has a form that can.
bool may_stay_in_input(const TypeRef& type);

// Where a value stands, as far as that bears on who owns its octets.
struct Whereabouts {
    bool inContained = false;         // in another value's string, which doesn't outlive the decoding
    const TypeRecord* pdu = nullptr;  // the outermost value, or that of the innermost open type around it
};

// Whether the octets of a string, an ANY or an open type are not the value's own, but lie in the encoding
// that it came from: the application's input, or the encoding that an open type around it keeps. Decoders
// leave them there, a copy points there too, and a release leaves them alone. Nothing of a running call
// counts, since values are copied and released long after it, or in the middle of another one.
bool octets_in_input(const World& world, const TypeRef& type, Whereabouts whereabouts);

}  // namespace qorvun
