// The first token tells which alternative it is; of objects, a look-ahead at the names of the members does,
// which passes over their values and never decodes.
#include "json/unwrapped.h"

namespace qorvun::json {

using enum JsonToken;

namespace {

// What the members seen so far leave of the known alternatives. Indexes count from 0; their count is none.
class Candidates {
public:
    Candidates(const UnwrappedSearch& state, const TypeRef& choice, const JsonUnwrapped& unwrapped,
               size_t count)
        : state_(state),
          count_(count),
          counts_(unwrapped.byMembers & ZEQ_JSON_COUNT_MEMBERS),
          narrows_(!extensible(choice.record())) {
        state_.numbers.resize(count);
        const std::span<const FieldRecord> alternatives = choice.fields();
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

    const UnwrappedSearch& state_;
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

size_t find_by_members(const UnwrappedSearch& state, const TypeRef& choice, const JsonUnwrapped& unwrapped,
                       size_t count) {
    JsonReader& in = state.in;
    Candidates candidates(state, choice, unwrapped, count);
    in.zeqJGetToken();
    while (in.token() == String) {
        const std::string_view name = in.zeqJGetString("alternative name");
        const unsigned listed = state.description.get_idx_using_search_decoder(unwrapped.search, name);
        if (!listed) break;
        if (const size_t index = candidates.take(listed); index < count) return index;
        in.require_next(Colon);
        in.zeqJGetToken();
        in.zeqJSkipEncoding();
        if (in.zeqJGetToken() == Comma)
            in.require_next(String);
        else
            in.require(ObjectEnd);
    }
    return candidates.verdict();
}

}  // namespace

std::optional<size_t> find_unwrapped(const UnwrappedSearch& state, const TypeRef& choice) {
    JsonReader& in = state.in;
    if (in.token() > Null) fail(state.world, Row::JsonInvalidEncoding, "[UNWRAPPED] CHOICE");
    const JsonUnwrapped* const unwrapped = state.description.unwrapped_of(choice.record());
    if (!unwrapped) return {};
    const FieldRecord* const holder = state.description.plan_of(choice.record()).holder;
    const size_t known = holder ? static_cast<size_t>(holder - choice.fields().data()) : choice->count;
    size_t index = known;
    if (const unsigned number = unwrapped->alternatives[static_cast<size_t>(in.token())]) {
        index = number - 1;
    } else if (in.token() == ObjectStart && unwrapped->byMembers) {
        const JsonReader::Cursor start = in.cursor();
        index = find_by_members(state, choice, *unwrapped, known);
        in.move_to(start);
    }
    return index < known ? std::optional(index) : std::nullopt;
}

std::optional<size_t> find_unwrapped(World& world, const Description& description, std::string_view text,
                                     const TypeRef& choice) {
    const WorkMark mark = world.work.mark;
    JsonReader in(world, as_octets(text));
    WorkVec<uint64_t> numbers(world);
    in.zeqJGetToken();
    const std::optional<size_t> found = find_unwrapped({world, description, in, numbers}, choice);
    release_work(world, mark);
    return found;
}

}  // namespace qorvun::json
