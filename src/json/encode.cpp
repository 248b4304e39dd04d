// The entry of the JSON encoder, and the values that a trace or a function of the application has a part in.
#include "codec/encode_call.h"
#include "json/encoder.h"

namespace qorvun::json {

namespace {

// Should the call fail, its trace ends with the value at fault. Gives the line that was noted before.
TraceRecord note_unfinished(World& world) {
    // The length isn't known until the value has been written, so -1 stands in its place.
    TraceRecord line = own_line(world);
    line.length = -1;
    return note_unfinished_line(world, line);
}

// Remembers the value first, so that functions of the application can refer to it while its parts
// are coded. Then either such a function writes the whole text in place of the handler, or the
// handler is called.
void encode_observed(JsonValueFrame* frame) {
    JsonEncoderState& state = frame->state;
    World& world = state.world;
    state.user.remember(frame->value);
    if (state.user.encodes(*frame->type)) {
        const UserEncodingResult result = state.user.encode(frame->value);
        // With length 0 a text is measured by strlen and must end with a zero octet; with length 5
        // just five octets are taken, whatever they hold.
        const bool endsWithNul = result.text && !result.length;
        const std::string_view text(result.text, endsWithNul ? strlen(result.text) : result.length);
        state.out._zeq_ej_append(text);
        if (world.mode.tracing) trace_user_text(world, text);
        return state.user.release();
    }
    // The position before the handler runs, from which the trace takes the text of this value
    // alone.
    const uint64_t start = state.out.written();
    // Goes to the linked handlers by kind, not through the plan: for this type the plan holds
    // encode_observed or encode_traced, which would call itself without end.
    call_handler(world, world.handlers.jsonEncodeHandlers, frame->type->kind, frame);
    if (world.mode.tracing) trace_complete(world, frame->value, state.out.text_since(start));
}

// Puts the outer line back once the value is done, so that a later failure in the parent ends the
// trace with the parent. A failure inside leaves the inner line in force.
void encode_traced(JsonValueFrame* frame) {
    World& world = frame->state.world;
    const TraceRecord outer = note_unfinished(world);
    encode_observed(frame);
    note_unfinished_line(world, outer);
}

AnyHandler handler_for(const World& world, const TypeRecord& type) {
    JsonEncodeHandler* const linked =
        handler_in<JsonValueFrame>(world.handlers.jsonEncodeHandlers, type.kind);
    // Tracing is asked first because encode_traced goes through encode_observed and so serves the
    // application's functions too.
    return reinterpret_cast<AnyHandler>(world.mode.tracing                ? encode_traced
                                        : UserEncoding::may_concern(type) ? encode_observed
                                        : linked                          ? linked
                                                                          : _zeq_ej_not_supported);
}

}  // namespace

const JsonDirection JsonEncoderState::kDirection{handler_for,
                                                 reinterpret_cast<AnyHandler>(_zeq_ej_unbnd_char)};

// For callers that hold no JsonWay. Members and elements pass the way from their plan and spare
// this lookup.
void JsonEncoderState::_zeq_ej_Type(const ValueRef& stored) {
    _zeq_ej_Type(description.plan_of(stored.type.record()).way, stored.place, stored.inParent);
}

// Without a value no handler runs that would note the line, so it is noted here before the
// failure.
void JsonEncoderState::fail_without_value() const {
    if (world.mode.tracing) note_unfinished(world);
    fail(world, Row::NullPointerInValue);
}

// Everything is checked before the text is appended. An empty text may lack an address and is left
// to is_well_formed.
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
}  // namespace qorvun::json

using namespace qorvun;
using namespace qorvun::json;

int zeqJsonEncode(ZeqGlobal* record, int pdunum, void* value, DataBuffer* output, uint32_t flags) {
    return run_encoder(record, pdunum, value, output, flags, {.walk = encode_PDU});
}

// Stands in the plan of a type without a linked handler, so the call fails when a value of that
// type is reached, not when the plan is made.
void _zeq_ej_not_supported(JsonValueFrame* frame) {
    fail(frame->state.world, Row::NotImplemented);
}
