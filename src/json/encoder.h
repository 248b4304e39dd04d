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

namespace qorvun::json {
struct JsonEncoderState;
}

// What a handler gets: the value, behind its pointer if it has one.
struct JsonValueFrame : qorvun::Frame {
    JsonValueFrame(qorvun::json::JsonEncoderState& encoderState, const qorvun::ValueRef& stored);

    qorvun::json::JsonEncoderState& state;
    qorvun::ValueRef value;
};

namespace qorvun::json {

struct JsonEncoderState {
    JsonEncoderState(World& theWorld, Output& output)
        : world(theWorld),
          out(theWorld, output),
          description(theWorld, kDirection),
          user(theWorld, UserEncoding::kJson),
          checking(!(theWorld.mode.callFlags & NOCONSTRAIN)) {}

    // Most values are short plain texts, whose handler's work is done here.
    [[gnu::always_inline]] void _zeq_ej_Type(const JsonWay& way, uint8_t* place, bool inParent = true) {
        const ValueRef stored{{world.schema, way.type}, place, inParent};
        if (way.usualText && write_usual_text(stored, way)) return;
        JsonValueFrame frame(*this, stored);
        reinterpret_cast<JsonEncodeHandler*>(way.handler)(&frame);
    }
    void _zeq_ej_Type(const ValueRef& stored);

    // A string has `count` units: no more than it may have, and somewhere to read them from.
    void check_size(const ValueRef& value, uint64_t count, const void* contents) const {
        if (count > size_limit(value, checking)) fail(world, Row::SizeExceeded, count);
        if (count && !contents) fail(world, Row::NullPointerInValue);
    }

    // The pointer to the value of the innermost frame is NULL.
    [[noreturn]] void fail_without_value() const;

    // A text that the value holds ready-made.
    void write_stored(std::string_view text, JsonPiece piece);

    World& world;
    JsonWriter out;
    Description description;
    UserEncoding user;
    bool checking;

private:
    [[gnu::always_inline]] bool write_usual_text(const ValueRef& stored, const JsonWay& way) {
        const std::span<const uint8_t> text =
            way.isCounted ? std::span<const uint8_t>(stored.data_pointer(), stored.count_field())
                          : text_of(stored.follow());
        return text.size() < way.usualText && text.data() && out.write_plain(text.data(), text.size());
    }
    [[gnu::always_inline]] static std::span<const uint8_t> text_of(const ValueRef& value) {
        if (!value.place) return {};
        const StringView text = string_of(value);
        return {text.octets(), text.count};
    }

    static const JsonDirection kDirection;
};

}  // namespace qorvun::json

inline JsonValueFrame::JsonValueFrame(qorvun::json::JsonEncoderState& encoderState,
                                      const qorvun::ValueRef& stored)
    : Frame(encoderState.world, &stored.type.record()), state(encoderState), value(stored.follow()) {
    if (!value.place) state.fail_without_value();
}
