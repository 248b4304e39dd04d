// Values that may be held as encodings already: ANY, open types, and strings that contain another value.
#include "codec/contained.h"
#include "codec/value_slot.h"
#include "core/call.h"
#include "json/encoder.h"
#include "json/unwrapped.h"

using namespace qorvun;
using namespace qorvun::json;

namespace {

std::string_view stored_text(const ValueRef& value) {
    if (value.type.family() == Family::OpenType) {
        const OpenTypeRef open(value);
        return as_text({open.encoding(), open.encoding() ? open.length() : 0});
    }
    const StringView text = string_of(value);
    return as_text({text.octets(), text.octets() ? text.count : 0});
}

}  // namespace

void _zeq_ej_unbnd_any(JsonValueFrame* frame) {
    const std::string_view text = stored_text(frame->value);
    if (text.empty()) fail(frame->state.world, Row::AnyEmpty);
    if (text.size() > size_limit(frame->value, false))
        fail(frame->state.world, Row::SizeExceeded, text.size());
    frame->state.write_stored(text, JsonPiece::Value);
}

void _zeq_ej_opentype(JsonValueFrame* frame) {
    World& world = frame->state.world;
    if (frame->value.type.family() != Family::OpenType || !stored_text(frame->value).empty())
        return _zeq_ej_unbnd_any(frame);
    const OpenTypeRef open(frame->value);
    const TypeRef type = decoded_type(world, open);
    frame->enter_pdu(open.pdu_number());
    frame->state._zeq_ej_Type({type, open.decoded()});
}

// ---- contents constraints

namespace {

// Digits of a text that holds digits would double with each level, so only the outermost contained value is
// written as a string. A decoder takes either form, but for one place: an UNWRAPPED CHOICE may know that an
// object is another of its alternatives.
bool is_written_as_object(const JsonValueFrame& frame, const ContainedRef& contained) {
    World& world = frame.state.world;
    if (contained.rules() != kNone) return false;
    if (world.jsonFlags & JSON_ENC_CONTAINING_OBJECT) return true;
    if (!world.mode.nestedCall) return false;
    const Description& description = frame.state.description;
    for (const ContextFrame* choice = frame.parent;
         choice->type && description.has(*choice->type, ZEQ_JSON_UNWRAPPED); choice = choice->parent) {
        const std::optional<size_t> found =
            find_unwrapped(world, description, R"({"containing":0})", {world.schema, choice->type});
        if (!found || static_cast<int64_t>(*found) + 1 != choice->number) return false;
    }
    return true;
}

// The value itself stays untouched: its encoding is written from a string of the same type that lies here.
void write_contained_encoding(JsonValueFrame& frame, const ContainedRef& contained) {
    JsonEncoderState& state = frame.state;
    World& world = state.world;
    const StringView encoding = zeqEncodeContainedType(world, frame.value, trace_level_of_parts(world));
    state.user.remember({contained.decoded_type(), *contained.decoded_slot()});

    const TypeRef type = contained.string().type;
    const ValueRef string{type, static_cast<uint8_t*>(allcWork(world, type->valueSize))};
    zeq_set_uint(world, string.place, type->fieldWidth, encoding.count);
    store(string.data(), encoding.octets());
    state._zeq_ej_Type(string);
    give_back_work(world, string.place, type->valueSize);
}

}  // namespace

void _zeq_ej_containing(JsonValueFrame* frame) {
    JsonEncoderState& state = frame->state;
    World& world = state.world;
    const ContainedRef contained(frame->value);
    if (world.mode.tracing)
        trace_before_parts(world, TraceRecord::Category::FieldCount,
                           static_cast<int64_t>(frame->type->count));

    if (encodes_contained(contained)) {
        if (!is_written_as_object(*frame, contained)) return write_contained_encoding(*frame, contained);
        state.out.open('{');
        state.out.begin_member("\"containing\":");
        const TypeRef type = require_pdu(world, contained.pdu_number(), Row::OpenTypePduOutOfRange);
        frame->enter_pdu(contained.pdu_number());
        state._zeq_ej_Type({type, *contained.decoded_slot()});
        return state.out.close('}');
    }
    const ValueRef string = contained.string();
    if (string.count_field() == 0) {
        if (!contained.has_decoded() && has_fixed_size(string.type.record()))
            return state.out._zeq_ej_string("");
        check_empty_contents(world, contained);
    }
    state._zeq_ej_Type(string);
}
