// What surrounds the walk of every encoder, whatever its rule: flags, the constraint check, output of the
// call.
#pragma once

#include "codec/output.h"
#include "model/value.h"

namespace qorvun {

struct EncodeCall {
    ValueRef value;
    uint32_t flags;
    // In a caller's buffer an encoding lies at the start when it was written forwards, else at the end,
    // unless the flags want it otherwise. A rule that writes backwards may still count as one that writes
    // forwards.
    Output::Direction placement;
};

using EncodeWalk = uint8_t* (*)(World&, EncodeCall&, Output&);

// The whole entry of an encoder. Its walk writes one value and returns the position behind or in front of
// which the encoding ends. Inside of another encoding that goes to work memory.
int run_encoder(ZeqGlobal* record, int pdunum, void* value, DataBuffer* output, uint32_t flags,
                Output::Direction direction, EncodeWalk walk);

}  // namespace qorvun
