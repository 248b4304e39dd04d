// The entry of the encoder for BER, DER and CER.
#include "ber/encoder.h"
#include "codec/encode_call.h"
#include "qorvun/link.h"

using namespace qorvun;
using namespace qorvun::ber;

namespace {

// X.690 10.1 and 9.1 fix the form of lengths for DER and CER; under BER the flags decide, then the type.
bool uses_indefinite_lengths(const World& world, uint32_t flags, const TypeRecord& type) {
    switch (world.record->encodingRules) {
        case ZEQ_DER:
            return false;
        case ZEQ_CER:
            return true;
        default:
            return flags & INDEFINITE ? true : flags & DEFINITE ? false : !has_definite_lengths(type);
    }
}

uint8_t* encode_PDU(World& world, EncodeCall& call, Output& out) {
    const bool indefinite = uses_indefinite_lengths(world, call.flags, call.value.type.record());
    if (indefinite) call.placement = Output::Forwards;
    return Encoder(world, out, indefinite).encode_whole(call.value, out.start());
}

}  // namespace

int zeqBerEncode(ZeqGlobal* record, int pdunum, void* value, DataBuffer* output, uint32_t flags) {
    return run_encoder(record, pdunum, value, output, flags,
                       {.walk = encode_PDU, .direction = Output::Backwards, .tracesLengthQuery = true});
}
