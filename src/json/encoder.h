// The JSON encoder (X.697): one walk over the value, forwards. Each value gets a frame and goes to the
// handler that was linked for its kind; a handler reads through the views, so one serves all forms of a
// family.
#pragma once

#include "codec/handlers.h"
#include "codec/user_encoding.h"
#include "core/frame.h"
#include "json/trace.h"
#include "json/well_formed.h"
#include "json/writer.h"

namespace qorvun {
struct JsonEncoderState;
}

// What a handler gets: the value, behind its pointer if it has one.
struct JsonValueFrame : qorvun::Frame {
    JsonValueFrame(qorvun::JsonEncoderState& encoderState, const qorvun::ValueRef& stored);

    qorvun::JsonEncoderState& state;
    qorvun::ValueRef value;
};

namespace qorvun {

struct JsonEncoderState {
    JsonEncoderState(World& theWorld, Output& output)
        : world(theWorld),
          out(theWorld, output),
          description(theWorld),
          user(theWorld, UserEncoding::kJson),
          checking(!(theWorld.mode.callFlags & NOCONSTRAIN)) {}

    void _zeq_ej_Type(const ValueRef& stored) {
        JsonValueFrame frame(*this, stored);
        if (world.mode.tracing || UserEncoding::may_concern(*frame.type)) [[unlikely]]
            return encode_observed(frame);
        call_handler(world, world.handlers.jsonEncodeHandlers, frame.type->kind, &frame);
    }

    // A string has `count` units: no more than it may have, and somewhere to read them from.
    void check_size(const ValueRef& value, uint64_t count, const void* contents) const {
        if (count > size_limit(value, checking)) fail(world, Row::SizeExceeded, count);
        if (count && !contents) fail(world, Row::NullPointerInValue);
    }

    // A text that the value holds ready-made.
    void write_stored(std::string_view text, JsonPiece piece);

    World& world;
    JsonWriter out;
    JsonDescription description;
    UserEncoding user;
    bool checking;

private:
    void encode_observed(JsonValueFrame& frame);
};

}  // namespace qorvun

inline JsonValueFrame::JsonValueFrame(qorvun::JsonEncoderState& encoderState, const qorvun::ValueRef& stored)
    : Frame(encoderState.world, &stored.type.record()), state(encoderState), value(stored.follow()) {
    if (!value.place) fail(state.world, qorvun::Row::NullPointerInValue);
}
