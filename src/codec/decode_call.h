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
    bool checked = true;  // the walk may exempt its value from the constraint check

    // For messages.
    void note_pdu(World& world, int number) {
        pdunum = number;
        root.number = number;
        world.record->pduNumber = static_cast<uint32_t>(number);
    }
};

// What a rule brings to the entry.
struct DecodeRule {
    void (*walk)(World&, DecodeCall&);
    // The last line of a trace, behind those of the open types that waited.
    void (*traceTotal)(World&, const DecodeCall&) = nullptr;
    TypeNamer typeName = nullptr;
};

// The whole entry of a decoder. Its walk decodes one value; inside of another decoding that is all there is.
int run_decoder(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value, uint32_t flags,
                const DecodeRule& rule);

// For the open-type decoders that applications reach through qorvun/variables.h: one encoding, which is never
// compressed, and a value that the library allocates.
int decode_open_type(DecodeEntry entry, ZeqGlobal* record, int* pdunum, DataBuffer input, void** value,
                     uint32_t flags);

}  // namespace qorvun
