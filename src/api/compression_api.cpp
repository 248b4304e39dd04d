// Compressing finished encodings, and reading what precedes one in a stream of octets.
#include "codec/compression.h"
#include "codec/output.h"
#include "core/call.h"
#include "core/trap.h"
#include "qorvun/variables.h"

using namespace qorvun;

namespace {

std::span<const uint8_t> octets_of(const DataBuffer& buffer) {
    return {static_cast<const uint8_t*>(buffer.value), buffer.length};
}

// Both directions share this path. Bad arguments are answered before run_call, so they leave the
// world untouched; past it, the operation alone decides whether the input is expanded or
// compressed.
int convert(ZeqGlobal* record, const DataBuffer* input, DataBuffer* output, int mode,
            RunningOperation operation) {
    World* world = world_of(record);
    if (!world || !input || !output || mode < 0) return ZEQ_BAD_ARGUMENT;
    // Only mode 0 is served, and only while zeqMemManagerID is 0.
    if (mode > 0 || zeqMemManagerID) return ZEQ_NOT_SUPPORTED;
    const CallPlan plan{.operation = operation, .trap = services_trap(*world), .isService = true};
    return run_call(*world, plan, [&](World& w) -> int {
        const bool expands = operation == ZEQ_DECODING;
        w.mode.isDecoder = expands;
        // No PDU takes part, so the number and message that an earlier call left are cleared
        // before the work starts.
        record->pduNumber = 0;
        record->messageBuffer[0] = 0;
        const auto result = expands ? expand_encoding(w, octets_of(*input)).octets
                                    : compress_encoding(w, octets_of(*input), *output);
        *output = hand_over(w, result, *output, true);
        return ZEQ_SUCCESS;
    });
}

}  // namespace

int zeqCompress(ZeqGlobal* record, DataBuffer* input, DataBuffer* output, int mode) {
    return convert(record, input, output, mode, ZEQ_ENCODING);
}

int zeqUnCompress(ZeqGlobal* record, DataBuffer* input, DataBuffer* output, int mode) {
    return convert(record, input, output, mode, ZEQ_DECODING);
}

// Two prefixes stand one behind the other, first the plain length, then the compressed one. The
// buffer moves only after both were read: with prefixes of 2 and 3 octets, a buffer of 100 ends as
// 95 octets that begin 5 further on. If the second can't be read, the buffer stays but plainLength
// is already written.
int zeqSkipCompressionPrefix(ZeqGlobal* record, DataBuffer* buffer, uint64_t* plainLength,
                             uint64_t* compressedLength) {
    if (!record || !buffer || !buffer->value || !buffer->length) return ZEQ_BAD_ARGUMENT;
    std::span<const uint8_t> rest = octets_of(*buffer);
    for (uint64_t* length : {plainLength, compressedLength}) {
        const auto prefix = zeqGetCompressedEncPfx(rest);
        if (!prefix) return ZEQ_BAD_INPUT;
        // A caller may pass null for a length it doesn't need; the prefix is skipped all the same.
        if (length) *length = prefix->value;
        rest = rest.subspan(prefix->size);
    }
    *buffer = {rest.size(), const_cast<uint8_t*>(rest.data())};
    return ZEQ_SUCCESS;
}

int zeqSkipPadBytes(ZeqGlobal* record, DataBuffer* buffer, int pad) {
    if (!record) return ZEQ_BAD_ARGUMENT;
    if (!buffer || !buffer->value) return ZEQ_NULL_POINTER;
    struct Skip {
        DataBuffer& buffer;
        // Only the low octet of the argument counts, so -1 skips 0xFF.
        uint8_t pad;
    } skip{*buffer, static_cast<uint8_t>(pad)};
    // The lambda captures nothing, because it has to convert to a plain function pointer; what it
    // works on comes through the state pointer.
    const TrappedBody body = [](void* state) -> int {
        auto& [from, octet] = *static_cast<Skip*>(state);
        const auto octets = octets_of(from);
        size_t count = 0;
        while (count < octets.size() && octets[count] == octet) ++count;
        // With pad 0, the octets 00 00 30 03 become 30 03. Input that is all padding leaves length
        // 0 and a pointer behind the last octet, and the result is ZEQ_END_OF_INPUT.
        from = {octets.size() - count, static_cast<uint8_t*>(from.value) + count};
        return from.length ? ZEQ_SUCCESS : ZEQ_END_OF_INPUT;
    };
    const World* world = world_of(record);
    return world && services_trap(*world) ? run_trapped(nullptr, body, &skip) : body(&skip);
}
