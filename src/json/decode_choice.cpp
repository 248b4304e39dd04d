// CHOICE: an object whose one member names the alternative, or under UNWRAPPED the alternative alone.
#include "codec/components.h"
#include "json/decoder.h"
#include "json/unwrapped.h"

using namespace qorvun;
using namespace qorvun::json;
using enum JsonToken;

namespace {

// Decodes a CHOICE by finding its alternative, setting the selector and decoding the value in
// place. In the object form the name gives the index, the reader is moved onto the first token of
// the value, and the closing brace is required afterwards. Under UNWRAPPED the index comes from
// the value itself, and there is no brace to read, so that branch returns early. Both forms end in
// decode_alternative for a known alternative and in pass_alternative for an unknown one, which is
// reached only if the type is extensible.
void decode_alternative(JsonDecodeFrame& frame, const ValueRef& choice, size_t index) {
    World& world = frame.state.world;
    const FieldRecord& field = choice.type.fields()[index];
    frame.enter(field, static_cast<unsigned>(index + 1));
    if (removed(field)) fail(world, Row::RemovedField);
    // Selectors count from 1, since 0 stands for no known alternative: index 2 is written as 3.
    zeq_set_uint(world, choice.place, choice.type->fieldWidth, index + 1);
    if (world.mode.tracing)
        trace_before_parts(world, TraceRecord::Category::Index, static_cast<int64_t>(index));
    frame.state.decode_field(field, frame.state.description.plan_of(*frame.type).members[index].way,
                             choice.data());
}

// The selector stays 0, unless the type can keep the value for relaying.
void pass_alternative(JsonDecodeFrame& frame, const ValueRef& choice, const FieldRecord* holder,
                      std::string_view name) {
    World& world = frame.state.world;
    const UnknownValue unknown(frame.state, name);
    if (world.mode.tracing)
        trace_before_parts(world, TraceRecord::Category::Index,
                           holder ? holder - choice.type.fields().data() : -1);
    // Without a holder the type has no room for a foreign value, so it is read past and lost.
    if (!holder) return unknown.drop();
    unknown.zeqJStoreEncoding(relay_alternative(world, choice, 0, unknown.size()), *holder);
}

}  // namespace

void _zeq_dj_choice(JsonDecodeFrame* frame) {
    JsonDecoderState& state = frame->state;
    World& world = state.world;
    JsonReader& in = state.in;
    const TypeRecord& type = *frame->type;
    const NestingLevel nesting(world, Kind::Choice);
    const RelationScope scope(world, frame->slot.type);
    const ValueRef choice = new_value(world, frame->slot);
    const FieldRecord* const holder = state.description.plan_of(type).holder;

    if (state.description.has(type, ZEQ_JSON_UNWRAPPED)) {
        if (const auto index = find_unwrapped({world, state.description, in, state.numbers}, choice.type))
            return decode_alternative(*frame, choice, *index);
        if (!extensible(type)) fail(world, Row::JsonError, "Unrecognized alternative of [UNWRAPPED] CHOICE");
        return pass_alternative(*frame, choice, holder, {});
    }

    in.require(ObjectStart);
    in.zeqJGetToken();
    // Noted before the name is read, so that `quoted` can be cut from the input with its quotes,
    // as relaying needs it. The search and the error message use the bare `name`.
    const uint8_t* const start = in.cursor().tokenStart;
    const std::string_view name = in.zeqJGetString("alternative name");
    const std::string_view quoted = in.text_since(start);
    const size_t index = state.description.find_member(type, name);
    in.require_next(Colon);
    in.zeqJGetToken();
    // A name that isn't found gives an index that is not below the count.
    if (index < type.count)
        decode_alternative(*frame, choice, index);
    else if (extensible(type))
        pass_alternative(*frame, choice, holder, quoted);
    else
        fail_with_name(world, Row::JsonUnknownMember, name);
    in.require_next(ObjectEnd);
}
