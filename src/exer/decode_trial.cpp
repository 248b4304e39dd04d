#include "exer/decode_trial.h"

#include "core/call.h"

namespace qorvun::exer {

void raise_if_final(World& world, const Raised& raised) {
    if (raised.row == Row::MemoryViolation) throw raised;  // of a nested decoding, which has told it
    world.record->messageBuffer[0] = 0;                    // one whose rules are not linked has, too
    if (raised.row == Row::XmlTooComplex) fail(world, raised.row);
    if (raised.code == ZEQ_VALUES_TOO_DEEP) fail(world, Row::NestingExceeded);
    if (raised.code == ZEQ_OUT_OF_MEMORY) fail(world, Row::AllocationFailed, 0);
    if (raised.code == ZEQ_BUFFER_TOO_SMALL)
        fail(world, Row::OutputBufferTooSmall, world.record->decodingLength);
}

void judge_candidate(World& world, const ValueSlot& slot) {
    world.mode.callFlags &= ~NOCONSTRAIN;
    check_value(world,
                behind_pointer(slot.type.record()) ? ValueRef{slot.type, slot.place, true} : slot.value());
}

}  // namespace qorvun::exer
