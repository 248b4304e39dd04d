/*
 * Carries a decoder's walk from the entry to the results in the record. Inside run_call() it sets
 * the mode, opens output and input, lets the rule's walk decode, and then finishes the open types
 * that waited, the trace, the constraint check and the output, in that order. A nested decoding
 * uses the output of the outer one and leaves waiting types, checks and closing to it. What the
 * application learns is stored behind run_call(), because that has to happen after a failure as
 * well.
 */
#include "codec/decode_call.h"

#include "codec/compression.h"
#include "codec/contained.h"
#include "codec/relations.h"
#include "codec/trace.h"
#include "core/application_call.h"
#include "core/call.h"
#include "core/errors/trials.h"
#include "core/memory/memory.h"

namespace qorvun {

namespace {

void set_mode(World& world, uint32_t flags) {
    // Leaves exactly one of the two flags set; TRAPPING wins when both or neither of them would
    // otherwise speak for NOTRAPPING.
    flags = flags & TRAPPING ? flags & ~NOTRAPPING : flags | NOTRAPPING;
    flags &= ~STRICT_CONSTRAINT_CHECKING;
    if (!world.schema.has_open_types()) flags &= ~AUTOMATIC_ENCDEC;
    world.mode.callFlags = flags;
    world.mode.isDecoder = true;
    world.mode.printErrors = flags & (DEBUGPDU | PRINT_ERRORS);
    world.mode.relaxed = flags & ZEQ_RELAXED && !world.canonical_ber();
    world.mode.tracing = flags & DEBUGPDU;
}

// Where the decoded value goes.
void open_output(World& world, void** value) {
    constexpr uint64_t kLeastBlock = 56;
    const ZeqGlobal& record = *world.record;
    const uint32_t flags = world.mode.callFlags;
    if (record.blockSize && record.blockSize < kLeastBlock) fail(world, Row::BlockTooLarge, kLeastBlock);
    const bool isProvided = flags & BUFFER_PROVIDED;
    // The length is the size of the caller's buffer and matters only when there is one. A value
    // above INT64_MAX would be negative as a signed number.
    if (isProvided && record.decodingLength > INT64_MAX)
        fail(world, Row::NegativeInputLength, record.decodingLength);
    dopenOut(world, isProvided ? *value : nullptr, record.decodingLength,
             flags & RESTRAIN ? world.decodingLimit : 0);
    // Nested calls don't come here, so their units add to the count of the outermost call.
    world.inputlessUnits = 0;
}

// A table with one PDU needs no number.
bool has_one_pdu(const World& world) {
    const ControlTable& table = *world.schema.table;
    return world.record->presetDecodingFlags & PRESET_TYPES_BY_INDEX ? table.typeCount == 2
                                                                     : table.pduCount == 1;
}

}  // namespace

int run_decoder(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value, uint32_t flags,
                const DecodeRule& rule) {
    World& world = *world_of(record);
    const bool nested = world.awaits(value);
    const bool isTried = nested && in_trial(world);
    // A decoding inside a trial may fail as part of a guess, so it neither traces nor prints
    // errors.
    if (isTried) flags &= ~(DEBUGPDU | PRINT_ERRORS);
    const CallPlan plan{.operation = ZEQ_DECODING,
                        .trap = (flags & TRAPPING) != 0,
                        .errorRoutine = isTried ? zeqEXRetryError : zeqDenError,
                        .isNested = nested,
                        .failed = [](World& w, void*, int) { close_trace(w); }};
    // Kept before the call can change *value, and put back when it fails. Without a provided
    // buffer, or when nested, a failure leaves a null pointer.
    void* const callersBuffer = value && !nested && flags & BUFFER_PROVIDED ? *value : nullptr;
    DecoderInput opened;
    uint64_t consumed = 0, decodedLength = 0;
    uint8_t padBits = 0;  // what is called after the walk, a memory hook too, may make calls of its own
    const int code = run_call(world, plan, [&](World&) {
        set_mode(world, flags);
        world.mode.typeName = rule.typeName;
        if (has_one_pdu(world)) *pdunum = 1;
        record->pduNumber = 0;
        Frame root(world, nullptr, FrameKind::Root);
        if (!nested) {
            if (!value || (!input->value && input->length)) fail(world, Row::NullArgument);
            if (input->length > INT64_MAX) fail(world, Row::NegativeInputLength, input->length);
            open_output(world, value);
        }
        if (world.mode.tracing) open_trace(world, TraceOrder::AtOnce);
        if (nested || !(flags & BUFFER_PROVIDED)) *value = nullptr;
        opened = dopenIn(world, *input);
        if (!nested) world.xmlWork.documentOctets = opened.octets.size();  // any rule may contain XML
        // The call refers to `consumed` outside of the lambda, so the position survives a walk
        // that is left by an error.
        DecodeCall call{opened.octets, *pdunum, value, consumed, root};
        rule.walk(world, call);
        padBits = world.padBits;
        if (!nested && world.call.referencings) zeqDecodeRestOfOpenType(world);
        if (world.mode.tracing && rule.traceTotal) rule.traceTotal(world, call);
        if (world.trace) close_trace(world);
        // Once an error has been noted the value is neither checked nor closed, and decodedLength
        // stays 0.
        if (nested || world.mode.firstError) return 0;
        if (call.checked) check_constraints(world, *pdunum, *value);
        if (world.call.containedStrings) zeqCloseDecodeContaining(world);
        decodedLength = dclosOut(world);
        return 0;
    });
    record->bytesConsumed = opened.taken(consumed);
    world.padBits = padBits;
    // The same field brought the buffer's size in, so a caller that uses the record again with its
    // own buffer must set it anew. After a failure it is 0.
    if (!nested) record->decodingLength = decodedLength;
    if (code) {
        if (value) *value = callersBuffer;
    } else if (record->presetDecodingFlags & PRESET_ADVANCE_INPUT) {
        // Steps over the value just decoded, so that the next call finds the following one: with
        // 10 octets given and 4 consumed, 6 are left. A failure leaves the input as it was.
        input->value = static_cast<uint8_t*>(input->value) + record->bytesConsumed;
        input->length -= record->bytesConsumed;
    }
    return code;
}

int decode_open_type(DecodeEntry entry, ZeqGlobal* record, int* pdunum, DataBuffer input, void** value,
                     uint32_t flags) {
    World& world = *world_of(record);
    const ImposedSettings imposed(world);
    record->decodingFlags &= ~uint64_t{COMPRESS};
    // `input` is this function's copy, so advancing it doesn't reach the caller. Without
    // BUFFER_PROVIDED the old *value is not taken for a buffer.
    if (has_one_pdu(world) || find_pdu(world, *pdunum, true))
        return entry(record, pdunum, &input, value, flags & ~BUFFER_PROVIDED);
    record->bytesConsumed = 0;
    // The rule's entry isn't reached with an unknown PDU, so this call exists to raise the error,
    // with the mode set from the caller's flags first.
    return run_call(world, {.operation = ZEQ_DECODING}, [&](World&) -> int {
        set_mode(world, flags);
        fail(world, Row::OpenTypePduOutOfRange, *pdunum);
    });
}

}  // namespace qorvun
