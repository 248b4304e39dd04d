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

// What a rule brings to the entry.
struct EncodeRule {
    // Writes one value and returns the position behind or in front of which the encoding ends. A trace is
    // still open at its end, for a total line.
    uint8_t* (*walk)(World&, EncodeCall&, Output&);
    Output::Direction direction = Output::Forwards;
    // Whether a value of this PDU goes through the constraint check; none: every one does.
    bool (*isChecked)(World&, int pdunum, const TypeRef&) = nullptr;
    TypeNamer typeName = nullptr;
    bool tracesLengthQuery = false;  // its lines need no octets of the output, which has none then
};

// The whole entry of an encoder. Inside of another encoding the result goes to work memory.
int run_encoder(ZeqGlobal* record, int pdunum, void* value, DataBuffer* output, uint32_t flags,
                const EncodeRule& rule);

}  // namespace qorvun
