// A program is a graph of nodes, each a list of transitions. All its paths are followed side by side, one
// character at a time, so the time is the text's length times the number of paths that differ. Whatever the
// text is, the pattern bounds that number: its nodes, times the least count of each repetition around them
// and, where repetitions lie inside each other, the greatest count of all but one of them.
#include "constraints/pattern.h"

#include <utility>

#include "constraints/check.h"
#include "values/characters.h"

namespace qorvun {

namespace {

// The first word of a transition; the second is its target.
enum Transition : uint32_t {
    kNoMore,
    kCharacter,  // the character
    kRange,      // lowest, highest
    kAnyCharacter,
    kWordBoundary,
    kRepetitionStart,  // the target is its body; exit, least and most rounds
    kRepetitionEnd,    // the target begins with its start
    kEmpty,
};

constexpr uint32_t kAccepted = ~uint32_t{0};  // as a target
constexpr uint32_t kDropped = kAccepted - 1;  // as the node of a state
constexpr uint32_t kUnlimited = ~uint32_t{0};
constexpr uint64_t kNoCharacter = kNone;

const uint32_t* behind(const uint32_t* transition) {
    constexpr uint8_t kWords[] = {1, 3, 4, 2, 2, 5, 2, 2};
    return transition + (*transition < std::size(kWords) ? kWords[*transition] : 1);
}

bool check_is_alnum(uint64_t c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

// Where a path stands: a node, then the rounds that each repetition has made.
using State = std::span<uint32_t>;

// States in the order in which they came, without those that another one covers.
class StateSet {
public:
    // `least` has the least count for each word of a state.
    StateSet(World& world, std::span<const uint32_t> least)
        : least_(least), words_(least.size()), states_(world), places_(world) {
        make_places(16);
    }

    size_t size() const { return size_; }
    State operator[](size_t i) { return {states_.data() + i * words_, words_}; }

    void add(State state) {
        size_t at = home_of(state);
        for (; place(at) > cleared_; ++at) {
            const State other = (*this)[place(at) - cleared_ - 1];
            if (covers(other, state)) return;
            if (covers(state, other)) other[0] = kDropped;
        }
        states_.append(state.data(), words_);
        place(at) = cleared_ + ++size_;
        if (2 * size_ > places_.size()) make_places(2 * places_.size());
    }

    void clear() {
        cleared_ += std::exchange(size_, 0);
        states_.clear();
    }

private:
    // Once it has made the least count of rounds, a path can do all that one with more rounds can.
    bool covers(State a, State b) const {
        for (size_t i = 0; i < words_; ++i)
            if (a[i] != b[i] && (a[i] < least_[i] || a[i] > b[i])) return false;
        return true;
    }

    // The same for states of which one covers the other.
    size_t home_of(State state) const {
        uint64_t hash = 0;
        for (size_t i = 0; i < words_; ++i)
            hash = (hash + std::min(state[i], least_[i])) * 0x9E3779B97F4A7C15;
        return hash >> 32;
    }

    uint64_t& place(size_t at) { return places_[at & (places_.size() - 1)]; }

    void make_places(size_t count) {
        places_.resize(count);
        std::fill(places_.begin(), places_.end(), 0);
        for (size_t i = 0; i < size_; ++i) {
            if ((*this)[i][0] == kDropped) continue;
            size_t at = home_of((*this)[i]);
            while (place(at)) ++at;
            place(at) = cleared_ + i + 1;
        }
    }

    std::span<const uint32_t> least_;
    size_t words_;
    size_t size_ = 0;
    WorkVec<uint32_t> states_;
    // A hash table of serial numbers. Those up to `cleared_` count as free, so clearing takes no time.
    WorkVec<uint64_t> places_;
    uint64_t cleared_ = 0;
};

struct Node {
    const uint32_t* transitions;
    uint32_t counter;  // where a state has the rounds of the repetition that starts here; 0: none does
};

// Returns the least count for each word of a state; the node has one that is never passed.
std::span<const uint32_t> read_program(World& world, const uint32_t* program, WorkVec<Node>& nodes) {
    WorkVec<uint32_t> least(world);
    least.push_back(kUnlimited);
    const uint32_t* word = program + 1;
    for (uint32_t i = 0; i < program[0]; ++i, ++word) {
        const bool repeats = *word == kRepetitionStart;
        nodes.push_back({word, repeats ? static_cast<uint32_t>(least.size()) : 0});
        if (repeats) least.push_back(word[3]);
        while (*word != kNoMore) word = behind(word);
    }
    return {least.data(), least.size()};
}

class Matcher {
public:
    Matcher(World& world, const uint32_t* program)
        : nodes_(world, program[0]),
          least_(read_program(world, program, nodes_)),
          sets_{{world, least_}, {world, least_}},
          state_(static_cast<uint32_t*>(allcWork(world, least_.size_bytes())), least_.size()) {}

    bool matches(Characters characters) {
        go(*here_, nodes_.empty() ? kAccepted : 0);
        while (here_->size()) {
            const bool atEnd = characters.at_end();
            previous_ = std::exchange(character_, atEnd ? kNoCharacter : characters.next());
            // Transitions that take no character add to this set while it is gone through.
            for (size_t i = 0; i < here_->size(); ++i) {
                std::ranges::copy((*here_)[i], state_.begin());
                if (state_[0] == kAccepted && atEnd) return true;
                if (state_[0] < kDropped) leave(nodes_[state_[0]]);
            }
            here_->clear();
            std::swap(here_, next_);
        }
        return false;
    }

private:
    void go(StateSet& set, uint32_t target) {
        state_[0] = target;
        set.add(state_);
    }

    void leave(const Node& node) {
        for (const uint32_t* t = node.transitions; *t != kNoMore; t = behind(t)) {
            switch (*t) {
                case kCharacter:
                    if (character_ == t[2]) go(*next_, t[1]);
                    break;
                case kRange:
                    if (character_ >= t[2] && character_ <= t[3]) go(*next_, t[1]);
                    break;
                case kAnyCharacter:
                    if (character_ != kNoCharacter) go(*next_, t[1]);
                    break;
                case kWordBoundary:
                    if (check_is_alnum(previous_) != check_is_alnum(character_)) go(*here_, t[1]);
                    break;
                case kRepetitionStart:
                    repeat({t, t == node.transitions ? node.counter : 0}, 0);
                    break;
                case kRepetitionEnd:
                    if (const Node& start = nodes_[t[1]]; start.counter)
                        repeat(start, state_[start.counter] + 1);
                    break;
                case kEmpty:
                    go(*here_, t[1]);
                    break;
                default:
                    break;
            }
        }
    }

    void repeat(const Node& start, uint32_t rounds) {
        const uint32_t* const t = start.transitions;
        const uint32_t body = t[1], exit = t[2], least = t[3], most = t[4];
        uint32_t& counter = state_[start.counter];
        const uint32_t before = counter;
        counter = most == kUnlimited ? std::min(rounds, least) : rounds;  // more make no difference
        if (rounds < most) go(*here_, body);
        counter = 0;
        if (rounds >= least) go(*here_, exit);
        counter = before;
    }

    WorkVec<Node> nodes_;
    std::span<const uint32_t> least_;
    StateSet sets_[2];
    StateSet* here_ = &sets_[0];
    StateSet* next_ = &sets_[1];
    State state_;  // the one that is being left
    uint64_t previous_ = kNoCharacter;
    uint64_t character_ = kNoCharacter;
};

Characters characters_of(World& world, const ValueRef& string) {
    return {getStringData(world, string), string.type->universalTag == kUtf8String};
}

}  // namespace

bool zeq_re_match_rt(World& world, const uint32_t* program, const ValueRef& string) {
    const WorkMark mark = world.work.mark;
    const bool matches = Matcher(world, program).matches(characters_of(world, string));
    release_work(world, mark);
    return matches;
}

bool checkPatternConstraint(const Check& check, const ConstraintRecord& record) {
    if (!has_characters(check.held.type)) return true;
    World& world = check.world;
    const ValueRef value = check.value();
    for (Characters characters = characters_of(world, value); !characters.at_end();)
        if (characters.next() == Characters::kMalformed) {
            check.pending.note(Row::BadUtf8);
            return false;
        }
    if (!world.patternMatcher) fail(world, Row::PatternCheckerNotLinked);

    const bool member =
        world.patternMatcher(world, static_cast<const uint32_t*>(record.operand.address), value);
    if (check.offends(member)) {
        if (value.type.traits().unit == 1)
            check.pending.note(Row::PatternViolatedValue, value);
        else
            check.pending.note(Row::PatternViolated);
    }
    return member;
}

}  // namespace qorvun
