// Values that may be kept as encodings: ANY, open types whose contents nobody knows yet, and strings that
// contain another value.
#include "codec/contained.h"
#include "codec/string_sink.h"
#include "json/decoder.h"

using namespace qorvun;
using namespace qorvun::json;

namespace {

std::string_view read_kept_text(JsonDecodeFrame& frame) {
    const std::string_view text = frame.state.in.zeqJSkipEncoding();
    if (text.empty() && frame.state.is_strict())
        fail(frame.state.world,
             frame.slot.type.kind() == Kind::OpenType ? Row::OpenTypeEmpty : Row::AnyEmpty);
    return text;
}

void decode_any(JsonDecodeFrame& frame) {
    World& world = frame.state.world;
    const std::string_view text = read_kept_text(frame);
    if (text.size() > frame.state.limit_of(frame.slot)) fail(world, Row::SizeViolated, text.size());
    std::ranges::copy(text, new_string(world, frame.slot, text.size()));
}

// ---- contents constraints

// Whether the value stands there itself, as {"containing":value}; its name is then read. A BIT STRING is an
// object too, with other members.
bool is_containing_object(JsonDecoderState& state, const ContainedRef& contained, bool isBits) {
    JsonReader& in = state.in;
    if (in.token() != JsonToken::ObjectStart || contained.rules() != kNone) return false;
    const JsonReader::Cursor start = in.cursor();
    in.zeqJGetToken();
    const std::string_view name = in.zeqJGetString(nullptr, Row::JsonUnknownMember);
    if (name == "containing") return true;
    if (!isBits) fail_with_name(state.world, Row::JsonUnknownMember, name);
    in.move_to(start);
    return false;
}

}  // namespace

void _zeq_dj_opentype(JsonDecodeFrame* frame) {
    World& world = frame->state.world;
    const TypeRef type = frame->slot.type;
    if (type.family() != Family::OpenType) return decode_any(*frame);

    const ValueRef value = new_value(world, frame->slot);
    const bool isFixed = is_fixed_open_type(type.kind());
    if (const int pdunum = isFixed ? 0 : open_type_pdu(world, value))
        return store_decoded(world, value, pdunum, frame->state._zeq_dj_decode_PDU(*frame, pdunum));

    store_undecoded(world, value);
    const std::string_view text = read_kept_text(*frame);
    if (text.empty()) return;
    void* const copy = memcpy(decoded_room(world, text.size()), text.data(), text.size());
    OpenTypeRef(value).set_encoding(static_cast<uint8_t*>(copy), text.size());
}

void _zeq_dj_containing(JsonDecodeFrame* frame) {
    JsonDecoderState& state = frame->state;
    World& world = state.world;
    if (world.mode.tracing)
        trace_before_parts(world, TraceRecord::Category::FieldCount,
                           static_cast<int64_t>(frame->type->count));
    const ValueRef value = new_value(world, frame->slot);
    const ContainedRef contained(value);
    const ValueSlot string = ValueSlot::in_parent(contained.string().type, contained.string().place);
    if (!decodes_contained(world, contained)) return state._zeq_dj_Type(string);

    const bool isBits = string.type.family() == Family::BitString;
    if (is_containing_object(state, contained, isBits)) {
        const NestingLevel nesting(world, Kind::Contained);
        state.in.require_next(JsonToken::Colon);
        state.in.zeqJGetToken();
        *contained.decoded_slot() =
            static_cast<uint8_t*>(state._zeq_dj_decode_PDU(*frame, contained.pdu_number()));
        return state.in.require_next(JsonToken::ObjectEnd);
    }

    // The constraint check may still want the contents when the next string has taken over the scratch.
    const StringView read = isBits ? read_bits(state, string) : read_octets(state, string);
    auto* const octets = static_cast<uint8_t*>(work_room(world, read.octet_count()));
    std::copy_n(read.octets(), read.octet_count(), octets);
    const StringView contents(octets, read.count, read.unit);
    if (world.mode.tracing) trace_contents(world, string.type.record(), contents);
    zeqDecodeContainedType(world, value, contents, trace_level_of_parts(world));
}
