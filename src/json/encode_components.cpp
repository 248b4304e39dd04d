// SEQUENCE, SET, CHOICE, SEQUENCE OF and SET OF: objects and arrays, as the encoding instructions have it.
#include "codec/components.h"
#include "json/encoder.h"
#include "json/unwrapped.h"
#include "values/contents_check.h"

using namespace qorvun;
using namespace qorvun::json;

namespace {

using Category = TraceRecord::Category;

// Enters the component in the frame as well, so that traces and failures name it; numbers start at
// 1 there, so index 0 becomes 1. The place is worked out even for an absent component, and is_sent
// must be asked before it is read.
ValueRef component_of(JsonValueFrame& frame, const FieldRecord& field, size_t index) {
    frame.enter(field, static_cast<unsigned>(index + 1));
    return {frame.state.world.type(field.type), frame.value.place + field.offset, true};
}

bool is_sent(const JsonValueFrame& frame, const FieldRecord& field) {
    return is_sent(frame.state.world.schema, field, frame.value.place, frame.type->fieldWidth);
}

// ---- relayed extensions

std::span<const DataBuffer> kept_texts(World& world, const ValueRef& holder) {
    // Tested before kept() reads the holder.
    if (!holder.follow().place) fail(world, Row::NullPointerInValue);
    return RelayedExtensions::kept(world, holder);
}

// Of a well-formed text: whether the decoder would find a known member or alternative in it. In an array the
// position says what a value is.
bool passes_for_known(JsonValueFrame& frame, std::string_view text, JsonPiece piece) {
    World& world = frame.state.world;
    const Description& description = frame.state.description;
    const TypeRef type = frame.value.type;
    // Without a name, only an UNWRAPPED CHOICE could recognize the value. The optional itself is
    // tested, so alternative 0 counts as found like any other.
    if (piece == JsonPiece::Value)
        return type.family() == Family::Choice && find_unwrapped(world, description, text, type);
    // The decoded name may lie in work memory, so the release waits until find_member has compared
    // it.
    const WorkMark mark = world.work.mark;
    JsonReader in(world, as_octets(text));
    // The caller has had the text checked as a member, so its first token is the name.
    in.zeqJGetToken();
    const std::string_view name = in.zeqJDecodeString(Characters::Utf8).text;
    // find_member gives the count when nothing fits: of 3 components, 0 to 2 are known names and 3
    // is an unknown one.
    const bool isKnown = description.find_member(type.record(), name) < type->count;
    release_work(world, mark);
    return isKnown;
}

// It may have come under other rules, and hold anything.
void write_kept(JsonValueFrame& frame, const DataBuffer& kept, JsonPiece piece) {
    const std::string_view text(static_cast<const char*>(kept.value), kept.length);
    // Must come before passes_for_known, which reads the text on the understanding that it is
    // well-formed. The text is then in the output already when a known name is found, but the call
    // fails as a whole.
    frame.state.write_stored(text, piece);
    if (passes_for_known(frame, text, piece))
        fail(frame.state.world, Row::JsonInvalidEncoding, "stored JSON text");
    // Uses the child of the frame, so the holder must have been entered before this function is
    // called.
    if (frame.state.world.mode.tracing) trace_kept(frame.state.world, *frame.child, text);
}

// Gives each kept text a place of its own beside the known members, with its own separator.
// Without texts nothing is written, not even a null.
void _zeq_ej_setseq_rsf(JsonValueFrame& frame, std::span<const DataBuffer> texts, JsonPiece piece) {
    for (const DataBuffer& text : texts) {
        frame.state.out.begin_item();
        write_kept(frame, text, piece);
    }
}

// ---- absent components

// Generated code may keep no record for a DEFAULT that is all zero.
ValueRef default_value(World& world, const FieldRecord& field) {
    ValueRef value = default_of(world.schema, field);
    // A block from work memory stands for the missing record. It isn't given back here, since the
    // caller goes on to read it.
    if (!value.place) value.place = static_cast<uint8_t*>(allcWork(world, value.type->valueSize + 1));
    return value;
}

// Functions of the application that refer to an absent component get its DEFAULT.
void remember_default(JsonEncoderState& state, const FieldRecord& field) {
    // The DEFAULT is looked up only for types that such functions may concern, which spares the
    // others the work.
    if (has_default(field) && UserEncoding::may_concern(state.world.type(field.type).record()))
        state.user.remember(default_value(state.world, field).follow());
}

// Decides between the DEFAULT, a null and nothing. With DEFAULT 5, JSON_ENC_DEFAULT_VALUES gives
// "name":5; without that flag JSON_ENC_ABSENT_COMPONENTS gives "name":null; with neither the
// member is left out. A type that has null among its values never gets the null, which would be
// read as a value.
void write_absent_member(JsonValueFrame& frame, const FieldRecord& field, size_t index,
                         const JsonMember& member) {
    JsonEncoderState& state = frame.state;
    World& world = state.world;
    remember_default(state, field);
    // An absent addition is left out whatever the flags say, but its DEFAULT has been remembered
    // by now.
    if (extension_addition(field)) return;
    const TypeRecord& type = component_of(frame, field, index).type.record();
    if (has_default(field) && world.jsonFlags & JSON_ENC_DEFAULT_VALUES) {
        state.out.begin_member(member);
        state._zeq_ej_Type(default_value(world, field));
    } else if (world.jsonFlags & JSON_ENC_ABSENT_COMPONENTS && !state.description._is_null_possible(type)) {
        state.out.begin_member(member);
        state.out._zeq_ej_append("null");
        if (world.mode.tracing) trace_absent(world, type);
    }
}

// ---- SEQUENCE and SET

// Of a component that may be absent: whether it is there, and an ordinary member. Any other is written here.
[[gnu::noinline]] bool is_ordinary_member(JsonValueFrame& frame, const Plan& plan, size_t index) {
    const FieldRecord& field = frame.value.type.fields()[index];
    // A removed component gets neither a DEFAULT nor a null.
    if (removed(field)) return false;
    // Absence is asked before the holder, so kept_texts sees only a holder that is there. The
    // holder is known by its address, so the field must be a reference into the type's own table
    // and not a copy.
    if (!is_sent(frame, field))
        write_absent_member(frame, field, index, plan.members[index]);
    else if (&field == plan.holder)
        _zeq_ej_setseq_rsf(frame, kept_texts(frame.state.world, component_of(frame, field, index)),
                           JsonPiece::Member);
    else
        return true;
    return false;
}

// Components that are mandatory in the root skip the presence test and take the short way through
// the loop. The others go through is_ordinary_member, which writes the special cases itself.
void write_members(JsonValueFrame& frame, const Plan& plan) {
    JsonEncoderState& state = frame.state;
    const JsonMember* next = plan.members;
    state.out.open('{');
    unsigned number = 0;
    for (const FieldRecord& field : frame.value.type.fields()) {
        // Steps on for every field, before any `continue`: the plan has one entry for each field,
        // and a missed step would give later components the wrong names.
        const JsonMember& member = *next++;
        ++number;
        if (!mandatory_in_root(field) && !is_ordinary_member(frame, plan, number - 1)) continue;
        frame.enter(field, number);
        state.out.begin_member(member);
        // The way was worked out with the plan, so no plan is looked up for each member.
        state._zeq_ej_Type(member.way, frame.value.place + field.offset);
    }
    state.out.close('}');
}

// The root comes first, then the additions. A null holds the place of an absent component, and is written
// only when something follows it; so is a NULL of the root.
[[gnu::noinline]] void write_positions(JsonValueFrame& frame, const Plan& plan) {
    JsonEncoderState& state = frame.state;
    const std::span<const FieldRecord> fields = frame.value.type.fields();
    // Places that are owed a null. With 1, absent, absent, 4 it reaches 2 and gives
    // [1,null,null,4]; if the last is absent too it ends at 3 and the array is [1].
    size_t pending = 0;
    const auto write_pending = [&] {
        for (; pending > 0; --pending) {
            state.out.begin_item();
            state.out._zeq_ej_append("null");
        }
    };
    state.out.open('[');
    // Two passes, since additions can stand between two parts of the root: fields a, addition b, c
    // are written as a, c, b.
    for (const bool additions : {false, true}) {
        for (size_t i = 0; i < fields.size(); ++i) {
            const FieldRecord& field = fields[i];
            // A removed component holds no place, so it adds nothing to `pending`.
            if (removed(field) || extension_addition(field) != additions) continue;
            const ValueRef component = component_of(frame, field, i);
            if (!is_sent(frame, field)) {
                // The flags for DEFAULT values and absent components have no part here; an array
                // shows absence by a null or by its end.
                remember_default(state, field);
                ++pending;
            } else if (&field == plan.holder) {
                const std::span<const DataBuffer> texts = kept_texts(state.world, component);
                // Without texts the nulls stay pending, or the array would end with nulls that
                // nothing follows.
                if (!texts.empty()) write_pending();
                _zeq_ej_setseq_rsf(frame, texts, JsonPiece::Value);
            } else if (component.type.kind() == Kind::Null && !additions) {
                // Its value would be written as null anyway. A NULL among the additions is written
                // at once instead, even at the end, since its presence would otherwise be lost.
                ++pending;
            } else {
                write_pending();
                state.out.begin_item();
                state._zeq_ej_Type(component);
            }
        }
    }
    state.out.close(']');
}

// ---- a pair as the member of an object

bool is_always_string(const TypeRef& type) {
    // Families whose values are written as strings, as a member name must be. REAL is missing
    // because it is usually a number, and BIT STRING because it may be an object.
    constexpr Family kStrings[] = {Family::CharString, Family::Enumerated, Family::OctetString, Family::Arcs,
                                   Family::EncodedOid, Family::UsefulTime, Family::IsoTime};
    return std::ranges::find(kStrings, type.family()) != std::end(kStrings);
}

// Writes one element as name, colon and value. The braces around all pairs and the commas between
// them come from _zeq_ej_unbnd_seqof.
void _zeq_ej_seq2(JsonEncoderState& state, const ValueRef& element) {
    World& world = state.world;
    // The element's own handler is passed by, so its frame is set up here for the two components
    // to hang on.
    JsonValueFrame frame(state, element);
    const bool isPair = element.type.family() == Family::Components && frame.type->count >= 2;
    // isPair is asked first, as fields()[0] need not exist otherwise.
    if (!isPair || !is_always_string(world.type(element.type.fields()[0].type)))
        fail(world, Row::JsonInvalidEncoding, "member name");
    if (world.mode.tracing) trace_before_parts(world, Category::FieldCount, 2);
    for (size_t i = 0; i < 2; ++i) {
        const FieldRecord& field = element.type.fields()[i];
        const ValueRef component = component_of(frame, field, i);
        if (i == 1) state.out._zeq_ej_append_char(':');
        // Neither half can be left out of a member, so an absent one is replaced by its DEFAULT
        // regardless of the flags, and without a DEFAULT the call fails.
        if (!is_sent(frame, field) && !has_default(field)) fail(world, Row::FieldOmitted, i + 1);
        state._zeq_ej_Type(is_sent(frame, field) ? component : default_value(world, field));
    }
}

}  // namespace

void _zeq_ej_seq(JsonValueFrame* frame) {
    JsonEncoderState& state = frame->state;
    const TypeRecord& type = *frame->type;
    // Done before the brace or bracket is opened, and only for types that can have additions.
    if (extensible(type) && has_additions(type)) check_additions(state.world, *frame, frame->value);
    if (state.world.mode.tracing)
        trace_before_parts(state.world, Category::FieldCount, static_cast<int64_t>(type.count));
    const Plan& plan = state.description.plan_of(type);
    if (state.description.has(type, ZEQ_JSON_ARRAY))
        write_positions(*frame, plan);
    else
        write_members(*frame, plan);
}

void _zeq_ej_choice(JsonValueFrame* frame) {
    JsonEncoderState& state = frame->state;
    World& world = state.world;
    const Alternative alternative = checked_alternative(world, frame->value, ShownAs::Signed);
    // Alternatives are numbered from 1, so number 1 is traced as index 0 and takes its label from
    // members[0].
    if (world.mode.tracing) trace_before_parts(world, Category::Index, alternative.number - 1);
    frame->enter(*alternative.field, alternative.number);

    const Plan& plan = state.description.plan_of(*frame->type);
    // Decides the whole form: with value 5 of alternative a, {"a":5} when wrapped and a bare 5
    // when not.
    const bool isWrapped = !state.description.has(*frame->type, ZEQ_JSON_UNWRAPPED);
    if (isWrapped) state.out.open('{');
    if (alternative.field == plan.holder) {
        const std::span<const DataBuffer> texts = kept_texts(world, alternative.value);
        // A kept member brings its own name, so only the separator is set here and no label.
        if (isWrapped) state.out.begin_item();
        // A CHOICE holds a single value. With any other number of kept texts an empty one is
        // handed on, for write_stored to judge.
        write_kept(*frame, texts.size() == 1 ? texts[0] : DataBuffer{},
                   isWrapped ? JsonPiece::Member : JsonPiece::Value);
    } else {
        if (isWrapped) state.out.begin_member(plan.members[alternative.number - 1]);
        state._zeq_ej_Type(alternative.value);
    }
    if (isWrapped) state.out.close('}');
}

void _zeq_ej_unbnd_seqof(JsonValueFrame* frame) {
    JsonEncoderState& state = frame->state;
    const Elements elements(frame->value);
    const uint64_t count = elements.count();
    // Of a linked list the message tells the first element that is too many.
    if (const uint64_t limit = size_limit(frame->value, state.checking); count > limit)
        fail(state.world, Row::SizeExceeded, elements.in_array() ? count : limit + 1);
    // A missing address is accepted for zero elements only.
    if (count && !elements.array()) fail(state.world, Row::NullPointerInValue);
    if (state.world.mode.tracing)
        trace_before_parts(state.world, Category::Count, static_cast<int64_t>(count));

    const bool isObject = state.description.has(*frame->type, ZEQ_JSON_OBJECT);
    // Looked up once before the loop, as all elements have the same type.
    const JsonWay& way = state.description.plan_of(elements.type().record()).way;
    frame->kind = FrameKind::Elements;
    state.out.open(isObject ? '{' : '[');
    for (const ValueRef element : elements) {
        // Raised before the element is written, so that a failure within it is reported with its
        // own number.
        ++frame->number;
        state.out.begin_item();
        if (isObject)
            _zeq_ej_seq2(state, element);
        else
            state._zeq_ej_Type(way, element.place);
    }
    state.out.close(isObject ? '}' : ']');
}
// Elements walks arrays and linked lists alike, so both forms share this handler.
QORVUN_ALSO_NAMED(_zeq_ej_unbnd_seqof, _zeq_ej_link_seqof);
