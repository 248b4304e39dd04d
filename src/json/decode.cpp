// The entry of the JSON decoder, and the values that have no parent or no type.
#include "codec/decode_call.h"
#include "core/call.h"
#include "core/errors/positions.h"
#include "json/decoder.h"

namespace qorvun::json {

namespace {

// Takes a JSON text from the C entry down to the handler for the kind of its type, and deals with
// the values that no type describes. zeqJsonDecode gives decode_PDU to run_decoder; decode_PDU
// finds the type, reads the first token and has the state decode the outermost value. Under
// tracing, handlers are reached through decode_traced, which notes where the token starts before
// the handler moves the reader, because the traced text is cut from there. An UnknownValue is
// either stored, with its name, for relaying, or dropped.
void decode_traced(JsonDecodeFrame* frame) {
    World& world = frame->state.world;
    const JsonReader& in = frame->state.in;
    const uint8_t* const start = in.cursor().tokenStart;
    const bool isNull = in.token() == JsonToken::Null;  // may be one that an array has left out
    call_handler(world, world.handlers.jsonDecodeHandlers, frame->type->kind, frame);
    trace_complete(world, frame->slot.value(), isNull ? "null" : in.text_since(start));
}

AnyHandler handler_for(const World& world, const TypeRecord& type) {
    // Null where no handler is linked for the kind. _zeq_dj_not_supported then takes its place, so
    // the failure comes when such a value is reached and not when the handler is chosen.
    JsonDecodeHandler* const linked =
        handler_in<JsonDecodeFrame>(world.handlers.jsonDecodeHandlers, type.kind);
    return reinterpret_cast<AnyHandler>(world.mode.tracing ? decode_traced
                                        : linked           ? linked
                                                           : _zeq_dj_not_supported);
}

}  // namespace

const JsonDirection JsonDecoderState::kDirection{handler_for,
                                                 reinterpret_cast<AnyHandler>(_zeq_dj_unbnd_char)};

void JsonDecoderState::_zeq_dj_Type(const ValueSlot& slot) {
    // An outermost text may need more room than the short way gives.
    _zeq_dj_Type({&slot.type.record(), description.plan_of(slot.type.record()).way.handler}, slot);
}

void* JsonDecoderState::_zeq_dj_decode_PDU(Frame& frame, int pdunum) {
    const TypeRef type = require_pdu(world, pdunum, Row::OpenTypePduOutOfRange, true);
    frame.enter_pdu(pdunum);
    void* value = nullptr;
    _zeq_dj_Type(ValueSlot::outermost(world, type, &value));
    return value;
}

void UnknownValue::zeqJStoreEncoding(uint8_t* room, const FieldRecord& holder) const {
    // `room` must have size() bytes. The name still has its quotes: "x" and 12 become "x":12, six
    // bytes. An element of an array has no name, and is stored without a colon.
    uint8_t* at = std::ranges::copy(name_, room).out;
    if (!name_.empty()) *at++ = ':';
    std::ranges::copy(value_, at);
    if (state_.world.mode.tracing) trace_kept(state_.world, holder, as_text({room, size()}));
}

void UnknownValue::drop() const {
    // The quotes are cut off for the trace. An empty name is passed as it is, because substr(1)
    // would throw on it.
    if (state_.world.mode.tracing)
        trace_skipped(state_.world, name_.empty() ? name_ : name_.substr(1, name_.size() - 2));
}

namespace {

void decode_PDU(World& world, DecodeCall& call) {
    const TypeRef type = require_pdu(world, call.pdunum, Row::PduNumberOutOfRange, true);
    call.note_pdu(world, call.pdunum);

    JsonDecoderState state(world, call.input);
    const PositionsFrom positions(world, state.in);
    // Handlers expect the reader to stand on the first token of their value already.
    state.in.zeqJGetToken();
    state._zeq_dj_Type(ValueSlot::outermost(world, type, call.value));
    if (world.mode.nestedCall) {
        // White space behind a contained value belongs to it: it may have to fill its string.
        state.in.skip_spaces();
        // With the spaces skipped, anything left is foreign: "12  " is used up, but "12 x" stops
        // at 3 of 4 bytes and fails.
        if (state.is_strict() && state.in.consumed() < call.input.size())
            fail(world, Row::ContainedLengthMismatch);
    }
    call.consumed = state.in.consumed();
}

void trace_consumed(World& world, const DecodeCall& call) {
    trace_total(world, call.consumed);
}

}  // namespace
}  // namespace qorvun::json

using namespace qorvun;
using namespace qorvun::json;

int zeqJsonDecode(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value, uint32_t flags) {
    const int code =
        run_decoder(record, pdunum, input, value, flags, {.walk = decode_PDU, .traceTotal = trace_consumed});
    // After a failure the caller sees no bytes as consumed, however far the reader got.
    if (code) record->bytesConsumed = 0;
    return code;
}

void _zeq_dj_not_supported(JsonDecodeFrame* frame) {
    fail(frame->state.world, Row::NotImplemented);
}
