// What surrounds the walk of every decoder, whatever its rule: flags, input and output of the call, the open
// types that waited for the message's end, the constraint check, and what the application learns at the end.
#pragma once

#include "core/frame.h"

namespace qorvun {

struct DecodeCall {
    std::span<const uint8_t> input;
    int& pdunum;  // 0: the walk finds out which it is
    void** value;
    uint64_t& consumed;  // octets; of a failed walk, up to the value at fault
    Frame& root;

    // For messages.
    void note_pdu(World& world, int number) {
        pdunum = number;
        root.number = number;
        world.record->pduNumber = static_cast<uint32_t>(number);
    }
};

using DecodeWalk = void (*)(World&, DecodeCall&);

// The whole entry of a decoder. Its walk decodes one value; inside of another decoding that is all there is.
int run_decoder(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value, uint32_t flags,
                DecodeWalk walk);

}  // namespace qorvun
