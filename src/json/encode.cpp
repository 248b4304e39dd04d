// The entry of the JSON encoder, and the values that a trace or a function of the application has a part in.
#include "codec/encode_call.h"
#include "json/encoder.h"

namespace qorvun {

void JsonEncoderState::encode_observed(JsonValueFrame& frame) {
    user.remember(frame.value);
    if (user.encodes(*frame.type)) {
        const UserEncodingResult result = user.encode(frame.value);
        const std::string_view text(result.text,
                                    result.text && !result.length ? strlen(result.text) : result.length);
        out._zeq_ej_append(text);
        if (world.mode.tracing) trace_user_text(world, text);
        return user.release();
    }
    const uint64_t start = out.written();
    call_handler(world, world.handlers.jsonEncodeHandlers, frame.type->kind, &frame);
    if (world.mode.tracing) trace_complete(world, frame.value, out.text_since(start));
}

void JsonEncoderState::write_stored(std::string_view text, JsonPiece piece) {
    if (!text.empty() && !text.data()) fail(world, Row::NullPointerInValue);
    if (!is_well_formed(world, text, piece)) fail(world, Row::JsonInvalidEncoding, "stored JSON text");
    out._zeq_ej_append(text);
}

namespace {

uint8_t* encode_PDU(World& world, EncodeCall& call, Output& out) {
    JsonEncoderState state(world, out);
    state._zeq_ej_Type(call.value);
    if (world.mode.tracing) trace_total(world, state.out.written());
    return state.out.position();
}

}  // namespace
}  // namespace qorvun

using namespace qorvun;

int zeqJsonEncode(ZeqGlobal* record, int pdunum, void* value, DataBuffer* output, uint32_t flags) {
    return run_encoder(record, pdunum, value, output, flags, {.walk = encode_PDU});
}

void _zeq_ej_not_supported(JsonValueFrame* frame) {
    fail(frame->state.world, Row::NotImplemented);
}
