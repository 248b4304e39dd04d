// The JSON decoder (X.697): one walk over the text. Each value gets a frame and goes to the handler that was
// linked for its kind, which finds the value's first token read, reads up to its end, and stores it through
// the sinks.
#pragma once

#include "codec/handlers.h"
#include "codec/relations.h"
#include "codec/string_sink.h"
#include "core/frame.h"
#include "json/reader.h"
#include "json/trace.h"

namespace qorvun::json {
struct JsonDecoderState;
}

// What a handler gets: where the value goes.
struct JsonDecodeFrame : qorvun::Frame {
    JsonDecodeFrame(qorvun::json::JsonDecoderState& decoderState, const qorvun::ValueSlot& target);

    qorvun::json::JsonDecoderState& state;
    qorvun::ValueSlot slot;
};

namespace qorvun::json {

struct JsonDecoderState {
    JsonDecoderState(World& theWorld, std::span<const uint8_t> input)
        : world(theWorld),
          in(theWorld, input),
          description(theWorld, kDirection),
          octets(theWorld),
          numbers(theWorld),
          checking(!(theWorld.mode.callFlags & NOCONSTRAIN)) {}

    // Most values are short plain texts, whose handler's work is done here.
    [[gnu::always_inline]] void _zeq_dj_Type(const JsonWay& way, const ValueSlot& slot) {
        JsonDecodeFrame frame(*this, slot);
        if (way.usualText && in.token() == JsonToken::String)
            if (const auto text = in.take_plain(way.usualText))
                return copy_short(new_string(world, slot, text->size()), text->data(), text->size());
        reinterpret_cast<JsonDecodeHandler*>(way.handler)(&frame);
    }
    void _zeq_dj_Type(const ValueSlot& slot);

    // A component or an alternative, which relations may refer to.
    [[gnu::always_inline]] void decode_field(const FieldRecord& field, const JsonWay& way, uint8_t* place) {
        _zeq_dj_Type(way, ValueSlot::in_parent({world.schema, way.type}, place));
        note_decoded(world, field, place);
    }

    // A value of another PDU, in memory of its own and in place of the frame's.
    void* _zeq_dj_decode_PDU(Frame& frame, int pdunum);

    uint64_t limit_of(const ValueSlot& slot) const { return slot.limit(checking); }
    bool is_strict() const { return world.mode.callFlags & OLD_STRICT_ENCODING_DECODING_RULES; }

    World& world;
    JsonReader in;
    Description description;
    // Scratch that each value takes over from the one before it.
    WorkVec<uint8_t> octets;
    WorkVec<uint64_t> numbers;
    bool checking;

private:
    static const JsonDirection kDirection;
};

// The value of a BIT STRING or OCTET STRING, which lies in the state's scratch.
StringView read_bits(JsonDecoderState& state, const ValueSlot& slot);
StringView read_octets(JsonDecoderState& state, const ValueSlot& slot);

// A value that this version of its type doesn't know. `name` is that of its member as it stands in the input,
// with its quotes; empty when it is no member.
class UnknownValue {
public:
    UnknownValue(JsonDecoderState& state, std::string_view name)
        : state_(state), name_(name), value_(state.in.zeqJSkipEncoding()) {}

    // What is kept is a text that can be written again: the name, a colon, the value.
    size_t size() const { return name_.size() + !name_.empty() + value_.size(); }
    void zeqJStoreEncoding(uint8_t* room, const FieldRecord& holder) const;
    void drop() const;

private:
    JsonDecoderState& state_;
    std::string_view name_;
    std::string_view value_;
};

}  // namespace qorvun::json

inline JsonDecodeFrame::JsonDecodeFrame(qorvun::json::JsonDecoderState& decoderState,
                                        const qorvun::ValueSlot& target)
    : Frame(decoderState.world, &target.type.record()), state(decoderState), slot(target) {}
