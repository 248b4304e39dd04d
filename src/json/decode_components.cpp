// SEQUENCE and SET, as objects or as arrays; SEQUENCE OF and SET OF, as arrays or as objects.
#include "codec/components.h"
#include "codec/element_sink.h"
#include "codec/limits.h"
#include "json/decoder.h"

using namespace qorvun;
using namespace qorvun::json;
using enum JsonToken;

namespace {

using Category = TraceRecord::Category;

// The components of one SEQUENCE or SET, however they come.
class ComponentDecoder {
public:
    // The members are set in the order of their declaration, and later ones use earlier ones:
    // `fields_` needs `value_`, which needs `world_`. Building a ComponentDecoder already makes
    // the value, since new_value runs here.
    explicit ComponentDecoder(JsonDecodeFrame& frame)
        : frame_(frame),
          state_(frame.state),
          world_(state_.world),
          in_(state_.in),
          plan_(state_.description.plan_of(*frame.type)),
          value_(new_value(world_, frame.slot)),
          fields_(value_.type.fields()) {}

    void decode_members();
    void decode_positions();
    void decode_pair();

private:
    // The reader must stand on the first token of the component's value. Presence is marked here
    // for both objects and arrays, and check_before_unknown reads it back.
    [[gnu::always_inline]] void decode_component(size_t index) {
        const FieldRecord& field = fields_[index];
        mark_present(field, value_.place, value_.type->fieldWidth);
        enter(index);
        state_.decode_field(field, plan_.members[index].way, value_.place + field.offset);
    }
    // The frame counts components from 1; pass_unknown uses 0 for what has no component.
    void enter(size_t index) { frame_.enter(fields_[index], static_cast<unsigned>(index + 1)); }
    const TypeRecord& type_of(size_t index) const { return world_.type(fields_[index].type).record(); }

    size_t find_member(size_t next);
    bool is_absent_member(size_t index);
    void check_before_unknown();
    bool decode_position(size_t index);
    void decode_left_out(size_t index);
    void pass_unknown(std::string_view name);

    JsonDecodeFrame& frame_;
    JsonDecoderState& state_;
    World& world_;
    JsonReader& in_;
    const Plan& plan_;
    ValueRef value_;
    std::span<const FieldRecord> fields_;
    // Stays null until the first unknown extension has to be kept. It needs finish() after the
    // last one.
    RelayedExtensions* kept_ = nullptr;
    // Set even when the unknown value is dropped, because its mere presence shows that the sender
    // knows a later version.
    bool hasUnknown_ = false;
};

// An extension that this version doesn't know. A relay-safe value keeps it.
void ComponentDecoder::pass_unknown(std::string_view name) {
    hasUnknown_ = true;
    // The frame still names the component before this one, which has nothing to do with the
    // unknown value.
    frame_.child = nullptr;
    frame_.number = 0;
    const UnknownValue unknown(state_, name);
    if (!plan_.holder) return unknown.drop();
    if (!kept_) kept_ = new_work<RelayedExtensions>(world_, world_, value_);
    unknown.zeqJStoreEncoding(kept_->add(unknown.size()), *plan_.holder);
}

// ---- as an object

// Reads a member that isn't the expected one up to the first token of its value, and gives its index. One
// that is unknown is passed, and gives the count of the components.
size_t ComponentDecoder::find_member(size_t next) {
    const uint8_t* const start = in_.cursor().tokenStart;
    const std::string_view name = in_.zeqJGetString("field name");
    const std::string_view quoted = in_.text_since(start);
    const size_t index = state_.description.find_member(*frame_.type, name, next);
    in_.require_next(Colon);
    in_.zeqJGetToken();
    if (index < fields_.size()) return index;
    // Cleared here as well, since a type that isn't extensible fails before pass_unknown can do
    // it.
    frame_.child = nullptr;
    frame_.number = 0;
    if (!extensible(*frame_.type)) fail_with_name(world_, Row::JsonUnknownMember, name);
    pass_unknown(quoted);
    return index;
}

bool ComponentDecoder::is_absent_member(size_t index) {
    const FieldRecord& field = fields_[index];
    enter(index);
    if (removed(field)) fail(world_, Row::RemovedField);
    // A null means absence only if the component is optional and its type can't be null itself.
    // For an optional INTEGER it leaves the component out; for an optional NULL it is the value,
    // and false sends it on to decode_component.
    if (in_.token() != Null || mandatory(field) || state_.description._is_null_possible(type_of(index)))
        return false;
    if (world_.mode.tracing) trace_absent(world_, type_of(index));
    return true;
}

// X.680 25.15: whoever sends a later addition knows the mandatory ones before it.
void ComponentDecoder::check_before_unknown() {
    for (size_t i = 0; i < fields_.size(); ++i) {
        const FieldRecord& field = fields_[i];
        // The holder is passed over because it is the place for the unknown extensions themselves,
        // so its absence says nothing about the sender.
        if (!extension_addition(field) || !mandatory(field) || &field == plan_.holder ||
            is_present(field, value_.place, value_.type->fieldWidth))
            continue;
        enter(i);
        fail(world_, Row::MandatoryExtensionAbsent, i + 1);
    }
}

// Members are expected in the order of the type, so the label of the next one is tried before any
// search. With components a, b, c and the text {"c":1,"a":2}, "c" isn't the label of a, so
// find_member gives 2 and `next` becomes 3. No label is left to try for "a", which is searched for
// too and gives 0, and `next` goes back to 1.
void ComponentDecoder::decode_members() {
    const JsonMember* const members = plan_.members;
    const size_t count = fields_.size();
    ComponentSet came(world_, count);

    in_.require(ObjectStart);
    size_t next = 0, decoded = 0;
    // A comma may follow a last member that is unknown or absent, but not one that has a value.
    enum class Member { None, PassedOver, Decoded } last = Member::None;
    do {
        size_t index = next;
        // If the label doesn't match, the reader must not have moved, as the same member is then
        // read as an ordinary token.
        if (next < count && in_.take_label(members[next].label)) {
            in_.zeqJGetToken();
        } else if (in_.zeqJGetToken() == String) {
            index = find_member(next);
        } else if (in_.token() == ObjectEnd && last != Member::Decoded) {
            break;
        } else {
            in_.zeqJTokenError(last == Member::PassedOver || count == 0 ? ObjectEnd : String);
        }

        last = Member::PassedOver;
        // find_member has already passed the unknown value. `next` stays, so the expected member
        // is tried again behind it. In this loop `continue` goes to the condition, which still
        // reads the comma or the brace.
        if (index == count) continue;
        next = index + 1;
        if (came.has(index)) {
            enter(index);
            fail(world_, Row::FieldRepeated, index + 1);
        }
        // Added before the test for null, so a member that is given as null and then again with a
        // value counts as repeated.
        came.add(index);
        if (!mandatory(fields_[index]) && is_absent_member(index)) continue;
        decode_component(index);
        last = Member::Decoded;
        ++decoded;
    } while (in_.zeqJGetToken() == Comma);
    in_.require(ObjectEnd);

    // Nothing is left to close if each component got a value. One given as null isn't counted in
    // `decoded`, so it leads here too.
    if (decoded < count) close_components(world_, frame_, value_, {.came = &came});
    if (hasUnknown_) check_before_unknown();
    if (kept_) kept_->finish();
}

// ---- as an array

// Takes the element that the token begins, and tells whether a comma follows it.
bool ComponentDecoder::decode_position(size_t index) {
    // In an array, null is how an optional component is passed over, so the type isn't asked
    // whether null could be its value. A mandatory one is decoded, and its handler judges the
    // null.
    if (in_.token() != Null || mandatory(fields_[index])) {
        decode_component(index);
    } else if (world_.mode.tracing) {
        enter(index);
        trace_absent(world_, type_of(index));
    }
    return in_.zeqJGetToken() == Comma;
}

// Nulls at the end of an array need not be written.
void ComponentDecoder::decode_left_out(size_t index) {
    enter(index);
    // Only a component whose type can be null may be missing; any other mandatory one is an
    // omission.
    if (!state_.description._is_null_possible(type_of(index))) fail(world_, Row::FieldOmitted, index + 1);
    const JsonReader::Cursor behind = in_.cursor();
    // Puts an empty Null token at the reader's place, so the handler decodes a null that isn't in
    // the text. The cursor is restored afterwards, because the caller still has to find the
    // closing bracket.
    in_.move_to({behind.at, behind.at, Null});
    decode_component(index);
    in_.move_to(behind);
}

// The root comes first, then the additions, then what this version doesn't know.
void ComponentDecoder::decode_positions() {
    in_.require(ArrayStart);
    bool mayFollow = true;  // the last token was the bracket or a comma
    // Once false it stays false and reads no more tokens, so the loops below can run on to the
    // last component while the reader stays on the token that ended the elements.
    const auto has_element = [&] { return mayFollow = mayFollow && in_.zeqJGetToken() != ArrayEnd; };

    for (size_t i = 0; i < fields_.size(); ++i) {
        // Additions may be declared between root components, but their elements come behind the
        // whole root, so they wait for the second loop.
        if (removed(fields_[i]) || extension_addition(fields_[i])) continue;
        if (has_element())
            mayFollow = decode_position(i);
        else if (mandatory_in_root(fields_[i]))
            decode_left_out(i);
    }
    if (extensible(*frame_.type)) {
        size_t groupEnd = 0;  // of the last addition that came
        for (size_t i = 0; i < fields_.size(); ++i) {
            if (removed(fields_[i]) || !extension_addition(fields_[i]) || &fields_[i] == plan_.holder)
                continue;
            if (has_element()) {
                // Within a group that has begun, the mandatory components must follow. If fields 3
                // and 4 form a group and only 3 came, groupEnd is 5: a mandatory field 4 fails,
                // while field 5 lies outside and may be missing.
                if (i >= groupEnd) groupEnd = end_of_addition(fields_, static_cast<unsigned>(i));
                mayFollow = decode_position(i);
            } else if (i < groupEnd && mandatory(fields_[i])) {
                enter(i);
                fail(world_, Row::FieldOmitted, i + 1);
            }
        }
        // Elements have no names, so each is kept or dropped with an empty one.
        for (; has_element(); mayFollow = in_.zeqJGetToken() == Comma) pass_unknown({});
    } else if (in_.token() == ArrayStart && mayFollow) {
        in_.zeqJGetToken();  // the type has no components
    }
    in_.require(ArrayEnd);
    // The loop over the additions has already decided which of them had to come.
    close_components(world_, frame_, value_, {.additions = Closing::Unchecked});
    if (kept_) kept_->finish();
}

// ---- as one member of an object, which the first component names

void ComponentDecoder::decode_pair() {
    // The first component is decoded from the member's name, so it has to be one that is written
    // as a string. The caller has made sure that there are two components.
    in_.require(String);
    decode_component(0);
    in_.require_next(Colon);
    in_.zeqJGetToken();
    decode_component(1);
}

// Some peers put braces around each pair.
void _zeq_dj_seq2(JsonDecoderState& state, const ValueSlot& element, bool hasBraces) {
    World& world = state.world;
    JsonDecodeFrame frame(state, element);
    if (element.type.family() != Family::Components || frame.type->count < 2)
        fail(world, Row::JsonInvalidEncoding, "member name");
    const RelationScope scope(world, element.type);
    if (world.mode.tracing) trace_before_parts(world, Category::FieldCount, 2);
    if (hasBraces) {
        // With braces the pair is a value of its own, and the reader ends on its closing brace.
        // Without them it ends on the last token of the member's value. Either way the comma is
        // left to the loop in _zeq_dj_unbnd_seqof.
        state.in.require(ObjectStart);
        state.in.zeqJGetToken();
    }
    ComponentDecoder(frame).decode_pair();
    if (hasBraces) state.in.require_next(ObjectEnd);
}

void skip_element(JsonDecoderState& state, bool isMember) {
    // UnknownValue passes a single value, so a name and colon in front of it have to be read
    // first. An array element or a pair in braces is a single value already.
    if (isMember) {
        state.in.require(String);
        state.in.zeqJSkipEncoding();
        state.in.require_next(Colon);
        state.in.zeqJGetToken();
    }
    UnknownValue(state, {}).drop();
}

}  // namespace

void _zeq_dj_seq(JsonDecodeFrame* frame) {
    World& world = frame->state.world;
    const TypeRef type = frame->slot.type;
    const NestingLevel nesting(world, type.kind());
    const RelationScope scope(world, type);
    if (world.mode.tracing)
        trace_before_parts(world, Category::FieldCount, static_cast<int64_t>(type->count));
    ComponentDecoder components(*frame);
    if (frame->state.description.has(type.record(), ZEQ_JSON_ARRAY))
        components.decode_positions();
    else
        components.decode_members();
}

void _zeq_dj_unbnd_seqof(JsonDecodeFrame* frame) {
    JsonDecoderState& state = frame->state;
    World& world = state.world;
    JsonReader& in = state.in;
    const NestingLevel nesting(world, frame->slot.type.kind());
    if (world.mode.tracing) trace_before_parts(world, Category::Count, 0);
    const bool isObject = state.description.has(*frame->type, ZEQ_JSON_OBJECT);
    const JsonToken closing = isObject ? ObjectEnd : ArrayEnd;
    in.require(isObject ? ObjectStart : ArrayStart);

    const ElementLimit limit = element_limit(world, frame->slot, state.checking);
    ElementSink elements(world, frame->slot);
    const JsonWay& way = state.description.plan_of(frame->slot.type.element().record()).way;
    frame->kind = FrameKind::Elements;
    // The first token settles the form for all elements: a string means {"a":1,"b":2}, anything
    // else means {{"a":1},{"b":2}}. The token has to be read for arrays too, so zeqJGetToken must
    // stay on the left of the &&.
    const bool hasMembers = in.zeqJGetToken() == String && isObject;
    while (in.token() != closing) {
        // The number is compared before it is raised, so with a limit of 3 the fourth element is
        // the first one over it. Elements over the limit are read past if the limit truncates or
        // the type is extensible; otherwise the first of them fails.
        if (static_cast<uint64_t>(frame->number++) >= limit.kept) {
            if (!limit.isTruncated && !extensible(*frame->type)) fail(world, Row::SizeViolated, limit.kept);
            skip_element(state, hasMembers);
        } else if (isObject) {
            _zeq_dj_seq2(state, elements.add(), !hasMembers);
        } else {
            state._zeq_dj_Type(way, elements.add());
        }
        if (in.zeqJGetToken() != Comma) break;
        in.zeqJGetToken();
    }
    in.require(closing);
    elements.finish();
}
QORVUN_ALSO_NAMED(_zeq_dj_unbnd_seqof, _zeq_dj_link_seqof);
