// CHOICE: an object whose one member names the alternative, or under UNWRAPPED the alternative alone. Its
// first token then tells which it is; of objects, a look-ahead at the names of the members does, which passes
// over their values and never decodes.
#include "codec/components.h"
#include "json/decoder.h"

using namespace qorvun;
using enum JsonToken;

namespace {

// What the members seen so far leave of the known alternatives. Indexes count from 0; their count is none.
class Candidates {
public:
    Candidates(JsonDecodeFrame& frame, const JsonUnwrapped& unwrapped, size_t count)
        : state_(frame.state),
          count_(count),
          counts_(unwrapped.byMembers & ZEQ_JSON_COUNT_MEMBERS),
          narrows_(!extensible(*frame.type)) {
        state_.numbers.resize(count);
        const std::span<const FieldRecord> alternatives = frame.slot.type.fields();
        for (size_t i = 0; i < count; ++i) state_.numbers[i] = mandatory_members(alternatives[i]);
    }

    // A member has come, for which the search has listed this. Gives the alternative when that is certain.
    size_t take(unsigned listed);
    // No more is to be learnt.
    size_t verdict();

private:
    // The state's numbers tell for each alternative how many of its mandatory members have not come yet, with
    // these two marks.
    static constexpr uint64_t kLacksMember = uint64_t{1} << 63, kNotCounted = uint64_t{1} << 62;

    uint64_t mandatory_members(const FieldRecord& alternative) const {
        constexpr unsigned kPresenceBits = 0x7FF;
        const TypeRef type = state_.world.type(alternative.type);
        const bool isObject = (type.kind() == Kind::Sequence || type.kind() == Kind::Set) &&
                              !state_.description.has(type.record(), ZEQ_JSON_ARRAY);
        if (!counts_ || !isObject) return kNotCounted;
        return type->count - std::min<uint64_t>(type->dataOffset & kPresenceBits, type->count);
    }

    JsonDecoderState& state_;
    size_t count_;
    bool counts_;
    bool narrows_;  // a member that only one alternative has decides; not when there may be unknown ones
};

size_t Candidates::take(unsigned listed) {
    constexpr size_t kListedInPlace = 16;
    const uint32_t own = listed;
    const uint32_t* const sets =
        counts_ || count_ > kListedInPlace ? state_.description.alternative_sets(listed) : &own;
    const auto in_set = [&](size_t i, size_t word) {
        return sets[i / 32 * (1 + counts_) + word] >> i % 32 & 1;
    };

    size_t left = 0, last = count_;
    for (size_t i = 0; i < count_; ++i) {
        if (!in_set(i, 0)) state_.numbers[i] |= kLacksMember;
        if (!(state_.numbers[i] & kLacksMember)) ++left, last = i;
    }
    if (narrows_ && left == 1) return last;
    for (size_t i = 0; counts_ && i < count_; ++i) {
        uint64_t& missing = state_.numbers[i];
        if (missing & (kLacksMember | kNotCounted) || !in_set(i, 1)) continue;
        if (missing-- == 0)
            fail(state_.world, Row::JsonError, "Duplicated member name in [UNWRAPPED] CHOICE encoding");
    }
    return count_;
}

// Of those that are counted, the only one that misses nothing.
size_t Candidates::verdict() {
    WorkVec<uint64_t>& missing = state_.numbers;
    if (std::count(missing.begin(), missing.end(), 0) != 1) return count_;
    return static_cast<size_t>(std::find(missing.begin(), missing.end(), 0) - missing.begin());
}

size_t find_by_members(JsonDecodeFrame& frame, const JsonUnwrapped& unwrapped, size_t count) {
    JsonReader& in = frame.state.in;
    Candidates candidates(frame, unwrapped, count);
    in.zeqJGetToken();
    while (in.token() == String) {
        const std::string_view name = in.zeqJGetString("alternative name");
        const unsigned listed = frame.state.description.get_idx_using_search_decoder(unwrapped.search, name);
        if (!listed) break;
        if (const size_t index = candidates.take(listed); index < count) return index;
        in.require_next(Colon);
        in.zeqJGetToken();
        in.zeqJSkipEncoding();
        in.zeqJGetToken() == Comma ? in.require_next(String) : in.require(ObjectEnd);
    }
    return candidates.verdict();
}

// The index among the `count` known alternatives; none is that count or more.
size_t find_unwrapped(JsonDecodeFrame& frame, size_t count) {
    JsonReader& in = frame.state.in;
    if (in.token() > Null) fail(frame.state.world, Row::JsonInvalidEncoding, "[UNWRAPPED] CHOICE");
    const JsonUnwrapped* const unwrapped = frame.state.description.unwrapped_of(*frame.type);
    if (!unwrapped) return count;
    if (const unsigned number = unwrapped->alternatives[static_cast<size_t>(in.token())]) return number - 1;
    if (in.token() != ObjectStart || !unwrapped->byMembers) return count;
    const JsonReader::Cursor start = in.cursor();
    const size_t index = find_by_members(frame, *unwrapped, count);
    in.move_to(start);
    return index;
}

void decode_alternative(JsonDecodeFrame& frame, const ValueRef& choice, size_t index) {
    World& world = frame.state.world;
    const FieldRecord& field = choice.type.fields()[index];
    frame.enter(field, static_cast<unsigned>(index + 1));
    if (removed(field)) fail(world, Row::RemovedField);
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
        const size_t known = holder ? static_cast<size_t>(holder - choice.type.fields().data()) : type.count;
        const size_t index = find_unwrapped(*frame, known);
        if (index < known) return decode_alternative(*frame, choice, index);
        if (!extensible(type)) fail(world, Row::JsonError, "Unrecognized alternative of [UNWRAPPED] CHOICE");
        return pass_alternative(*frame, choice, holder, {});
    }

    in.require(ObjectStart);
    in.zeqJGetToken();
    const uint8_t* const start = in.cursor().tokenStart;
    const std::string_view name = in.zeqJGetString("alternative name");
    const std::string_view quoted = in.text_since(start);
    const size_t index = state.description.find_member(type, name);
    in.require_next(Colon);
    in.zeqJGetToken();
    if (index < type.count)
        decode_alternative(*frame, choice, index);
    else if (extensible(type))
        pass_alternative(*frame, choice, holder, quoted);
    else
        fail_with_name(world, Row::JsonUnknownMember, name);
    in.require_next(ObjectEnd);
}
