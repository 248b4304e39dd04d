/*
 * Builds constraints as trees of shared, unchanging records and derives from them what the packed
 * rules need. The operators and the functions in `is` only create records; nothing is evaluated
 * there. note_per_visible() later walks such a tree and narrows the bounds, extensibility and
 * alphabet held in a TypeSpec, adding to what earlier constraints left. compiled_alphabet() is
 * separate from that walk and lays out character ranges as a search tree in 32-bit words.
 */
#include "support/constraint.h"

#include <algorithm>
#include <charconv>

namespace qorvun::test {

namespace {

constexpr auto kIntersection = static_cast<uint8_t>(Operator::Intersection);
constexpr auto kUnion = static_cast<uint8_t>(Operator::Union);
constexpr auto kExcept = static_cast<uint8_t>(Operator::Except);

// The operator at index i stands between parts i and i + 1, so the last one joins nothing and is
// left out of the comparison. A list of one part doesn't count as a list of any operator.
bool is_list_of(const Constraint& constraint, uint8_t op) {
    const std::vector<uint8_t>& operators = constraint->operators;
    return operators.size() > 1 &&
           std::all_of(operators.begin(), operators.end() - 1, [op](uint8_t o) { return o == op; });
}

// Extends the left operand's list when it already uses the same operator: a | b | c becomes parts
// {a, b, c} with operators {union, union, 0}. A right operand stays nested, and so does the left
// one of EXCEPT, because a - b - c must keep its grouping.
Constraint joined(const Constraint& a, uint8_t op, const Constraint& b) {
    ConstraintSpec list{.parts = op != kExcept && is_list_of(a, op) ? a->parts : std::vector{a}};
    list.parts.push_back(b);
    list.operators.assign(list.parts.size(), op);
    list.operators.back() = 0;
    return Constraint(std::move(list));
}

// Works on a copy, since other constraints may share the record.
Constraint of_kind(const Constraint& constraint, uint8_t kind) {
    ConstraintSpec changed = *constraint.operator->();
    changed.kind = kind;
    return Constraint(std::move(changed));
}

// Compares as unsigned bytes; where char is signed, codes from 0x80 up would otherwise come before
// the ASCII ones.
std::string sorted(std::string codes) {
    std::ranges::sort(codes, {}, [](char code) { return static_cast<uint8_t>(code); });
    return codes;
}

}  // namespace

Constraint::Constraint(ConstraintSpec spec) : spec_(std::make_shared<ConstraintSpec>(std::move(spec))) {}

// The other end is remembered in the kind: a plain range becomes lower-open, and one that is
// already upper-open becomes open at both ends. Any kind but the plain range ends up fully open,
// so call this once, and on a range.
Constraint Constraint::lower_open() const {
    return of_kind(
        *this, spec_->kind == ZEQ_CK_VALUE_RANGE ? ZEQ_CK_VALUE_RANGE_LOWER_OPEN : ZEQ_CK_VALUE_RANGE_OPEN);
}
Constraint Constraint::upper_open() const {
    return of_kind(
        *this, spec_->kind == ZEQ_CK_VALUE_RANGE ? ZEQ_CK_VALUE_RANGE_UPPER_OPEN : ZEQ_CK_VALUE_RANGE_OPEN);
}

Constraint operator|(const Constraint& a, const Constraint& b) {
    return joined(a, kUnion, b);
}
Constraint operator&(const Constraint& a, const Constraint& b) {
    return joined(a, kIntersection, b);
}
Constraint operator-(const Constraint& a, const Constraint& b) {
    return joined(a, kExcept, b);
}

namespace is {

Constraint value(ValueText value) {
    return Constraint({.kind = ZEQ_CK_SINGLE_VALUE, .texts = {value.text}});
}
Constraint range(ValueText lower, ValueText upper) {
    return Constraint({.kind = ZEQ_CK_VALUE_RANGE, .texts = {lower.text, upper.text}});
}
// The record of kind NONE takes the place of ALL as the left operand of EXCEPT.
Constraint all_except(const Constraint& excluded) {
    return record(ZEQ_CK_NONE) - excluded;
}
Constraint extensible(const Constraint& root) {
    return Constraint({.kind = ZEQ_CK_EXTENSIBLE, .parts = {root}});
}
// The second part is the whole extended set, not just the additions: for root 1..4 and addition 8
// the parts are 1..4 and 1..4 | 8. The root must come first, as hull_of() takes its bounds from
// there.
Constraint extensible(const Constraint& root, const Constraint& additions) {
    return Constraint({.kind = ZEQ_CK_EXTENSIBLE, .parts = {root, root | additions}});
}
Constraint included_in(const Type& type) {
    return Constraint({.kind = ZEQ_CK_CONTAINED_SUBTYPE, .type = type});
}
Constraint size(const Constraint& lengths) {
    return Constraint({.kind = ZEQ_CK_SIZE, .parts = {lengths}});
}
Constraint from(std::string characters) {
    return Constraint({.kind = ZEQ_CK_PERMITTED_ALPHABET, .texts = {sorted(std::move(characters))}});
}
Constraint from_plane(uint32_t base, std::string codes) {
    return Constraint({.kind = ZEQ_CK_PLANE_ALPHABET, .operand = base, .texts = {sorted(std::move(codes))}});
}
Constraint from_ranges(std::vector<CharacterRange> ranges) {
    return Constraint({.kind = ZEQ_CK_MULTI_PLANE_ALPHABET, .ranges = std::move(ranges)});
}
Constraint pattern(std::vector<uint32_t> program) {
    return Constraint({.kind = ZEQ_CK_PATTERN, .words = std::move(program)});
}
Constraint with_component(const Constraint& ofElements) {
    return Constraint({.kind = ZEQ_CK_SINGLE_TYPE, .parts = {ofElements}});
}
Constraint with_components(std::vector<OnComponent> components) {
    return Constraint({.kind = ZEQ_CK_PARTIAL_COMPONENTS, .components = std::move(components)});
}
Constraint with_only(std::vector<OnComponent> components) {
    return Constraint({.kind = ZEQ_CK_FULL_COMPONENTS, .components = std::move(components)});
}

// A SEQUENCE that lies like a TimeDuration.
Constraint duration(const Constraint& components) {
    const Type number = integer(Store::Unsigned);
    std::vector<Member> members;
    for (const char* name : {"years", "months", "weeks", "days", "hours", "minutes", "seconds"})
        members.emplace_back(name, number, optional);
    members.emplace_back("fractional-part",
                         sequence("", {{"number-of-digits", number}, {"fractional-value", number.width(8)}}),
                         optional);
    return Constraint(
        {.kind = ZEQ_CK_DURATION_COMPONENTS, .type = sequence("", members).width(4).where(components)});
}

Constraint settings(std::vector<uint32_t> words, unsigned count) {
    return Constraint({.kind = ZEQ_CK_PROPERTY_SETTINGS, .operand = count, .words = std::move(words)});
}
// Goes through range() so that both bounds are stored as texts, then changes only the kind.
Constraint recurrence_digits(unsigned lower, unsigned upper) {
    return of_kind(range(lower, upper), ZEQ_CK_RECURRENCE_RANGE);
}
Constraint constrained_by(UserConstraint function) {
    return record(ZEQ_CK_USER_FUNCTION, reinterpret_cast<uint64_t>(function));
}
Constraint holding(const Type& type) {
    return Constraint({.kind = ZEQ_CK_OPEN_TYPE_PDU, .type = type});
}
Constraint in_table(std::shared_ptr<const ObjectSet> set, std::string field) {
    return Constraint({.kind = ZEQ_CK_TABLE, .relation = Relation{std::move(set), std::move(field), "", ""}});
}
Constraint related(Relation relation, uint8_t row, unsigned levels) {
    return Constraint(
        {.kind = ZEQ_CK_COMPONENT_RELATION, .operand = levels, .relation = std::move(relation), .row = row});
}

// Takes the operators as given, so the caller supplies the closing 0 as well.
Constraint records(std::vector<std::pair<uint8_t, Constraint>> list) {
    ConstraintSpec spec;
    for (const auto& [op, part] : list) {
        spec.operators.push_back(op);
        spec.parts.push_back(part);
    }
    return Constraint(std::move(spec));
}
Constraint record(uint8_t kind, uint64_t operand) {
    return Constraint({.kind = kind, .operand = operand});
}

}  // namespace is

// ---- what the packed rules see

namespace {

// The smallest range around a set of numbers or sizes.
struct Hull {
    // Lies beyond every signed and unsigned 64-bit number, so a real bound can't be mistaken for
    // it, and it can be negated without overflow.
    static constexpr __int128 kEndless = static_cast<__int128>(1) << 100;

    __int128 lower = -kEndless;
    __int128 upper = kEndless;
    bool extensible = false;
};

// The sign is handled apart so that the magnitude can use all 64 bits. "MIN", "MAX" and numbers
// too large for that give `otherwise`.
__int128 number_or(const std::string& text, __int128 otherwise) {
    const bool negative = text.starts_with('-');
    uint64_t magnitude;
    if (std::from_chars(text.data() + negative, text.data() + text.size(), magnitude).ec != std::errc{})
        return otherwise;
    return negative ? -static_cast<__int128>(magnitude) : magnitude;
}

// Bounds keep raw 64-bit patterns, and the kind decides how to read them: all ones is -1 unless
// the kind is UnsignedInteger. An open upper bound is not read at all.
Hull hull_of(const Bounds& bounds, const TypeSpec& spec) {
    const auto number = [&](uint64_t bound) -> __int128 {
        if (spec.kind == Kind::UnsignedInteger) return bound;
        return static_cast<int64_t>(bound);
    };
    return {number(bounds.lower), bounds.open ? Hull::kEndless : number(bounds.upper)};
}

// `ofSizes`: only what stands under SIZE counts.
Hull hull_of(const Constraint& c, bool ofSizes) {
    Hull hull;
    switch (c->kind) {
        case ZEQ_CK_SINGLE_VALUE:
        case ZEQ_CK_VALUE_RANGE:
            // A value or range outside SIZE says nothing about a length. For a single value, front
            // and back are the same text, so 5 gives 5..5.
            if (ofSizes || c->texts.empty()) return hull;
            return {number_or(c->texts.front(), hull.lower), number_or(c->texts.back(), hull.upper)};
        case ZEQ_CK_SIZE:
            // Inside SIZE the numbers are the lengths themselves, hence the false. Raising the
            // lower end to 0 turns MIN into a usable bound.
            hull = hull_of(c->parts.front(), false);
            hull.lower = std::max<__int128>(hull.lower, 0);
            return hull;
        case ZEQ_CK_EXTENSIBLE:
            // Only the root sets the bounds; the additions merely show in the flag.
            hull = hull_of(c->parts.front(), ofSizes);
            hull.extensible = true;
            return hull;
        case ZEQ_CK_CONTAINED_SUBTYPE: {
            const std::optional<Bounds>& bounds = ofSizes ? c->type->spec().size : c->type->spec().range;
            return bounds ? hull_of(*bounds, c->type->spec()) : hull;
        }
        default:
            break;
    }
    // Folds from left to right. The first part is intersected with the endless hull and so taken
    // as it is; 1..4 | 8 then widens to 1..8, gap included. EXCEPT leaves the bounds alone, so the
    // result may be wider than the constraint but not narrower on its account.
    for (size_t i = 0; i < c->operators.size(); ++i) {
        const Hull part = hull_of(c->parts[i], ofSizes);
        const uint8_t op = i ? c->operators[i - 1] : kIntersection;
        hull.extensible |= part.extensible;
        if (op == kUnion)
            hull = {std::min(hull.lower, part.lower), std::max(hull.upper, part.upper), hull.extensible};
        if (op == kIntersection)
            hull = {std::max(hull.lower, part.lower), std::min(hull.upper, part.upper), hull.extensible};
    }
    return hull;
}

void note_alphabet(TypeSpec& spec, const Constraint& c) {
    const bool isWide = traits_of(spec.kind).unit > 1;
    if (c->kind == ZEQ_CK_PERMITTED_ALPHABET) spec.alphabet = c->texts.front();
    if (c->kind == ZEQ_CK_PLANE_ALPHABET && isWide) {
        spec.alphabet = c->texts.front();
        spec.alphabetBase = static_cast<uint32_t>(c->operand);
    }
    if (c->kind == ZEQ_CK_MULTI_PLANE_ALPHABET && isWide) spec.wideAlphabet = c->ranges;
    // Descends into intersections only: in a union or under EXCEPT, a part's alphabet need not
    // hold for the whole type.
    if (is_list_of(c, kIntersection))
        for (const Constraint& part : c->parts) note_alphabet(spec, part);
}

// Writes the middle range, then the left subtree, then the right one. In the control word, bit 30
// says that a last character follows, bit 25 that a left subtree does, and the low bits give the
// distance to the right subtree's control word, 0 if there is none. For a-c, x, z without indexes,
// x is the root and its distance is 5: two words of its own and three for a-c. The ranges must be
// ascending and not empty.
void add_entries(std::vector<uint32_t>& words, std::span<const CharacterRange> ranges, uint32_t firstIndex,
                 bool withIndexes) {
    const size_t middle = ranges.size() / 2;
    const auto [first, last] = ranges[middle];
    uint32_t index = firstIndex;
    // The index counts all characters before this range: in a-c, x, z it is 3 for x and 4 for z.
    for (const CharacterRange& range : ranges.first(middle)) index += range.last - range.first + 1;

    if (withIndexes) words.push_back(index);
    const size_t control = words.size();
    words.insert(words.end(), {(first != last ? 1u << 30 : 0) | (middle ? 1u << 25 : 0), first});
    if (first != last) words.push_back(last);
    if (middle) add_entries(words, ranges.first(middle), firstIndex, withIndexes);
    if (middle + 1 == ranges.size()) return;
    // Can be filled in only now that the left subtree's length is known. With indexes, the right
    // subtree starts with its index word, so its control word lies one further.
    words[control] |= static_cast<uint32_t>(words.size() + withIndexes - control);
    add_entries(words, ranges.subspan(middle + 1), index + last - first + 1, withIndexes);
}

}  // namespace

void note_per_visible(TypeSpec& spec, const Constraint& constraint) {
    note_alphabet(spec, constraint);
    const Family family = traits_of(spec.kind).family;
    const bool isNumber = family == Family::Integer || family == Family::HugeInteger;
    Hull hull = hull_of(constraint, !isNumber);
    // Must precede the intersection below, which builds a new hull without the flag.
    spec.isExtensible |= hull.extensible;

    std::optional<Bounds>& bounds = isNumber ? spec.range : spec.size;
    if (bounds) {
        const Hull earlier = hull_of(*bounds, spec);
        hull = {std::max(hull.lower, earlier.lower), std::min(hull.upper, earlier.upper)};
    }
    // Bounds can leave only the upper end open, so MIN..10 on a type without bounds records
    // nothing.
    if (hull.lower == -Hull::kEndless) return;
    const bool open = hull.upper == Hull::kEndless;
    // A negative lower bound wraps to its 64-bit pattern, which hull_of() turns back into a signed
    // number.
    bounds = Bounds{static_cast<uint64_t>(hull.lower), open ? 0 : static_cast<uint64_t>(hull.upper), open};
}

std::vector<uint32_t> compiled_alphabet(const std::vector<CharacterRange>& ranges, bool withIndexes) {
    std::vector<uint32_t> words;
    // With this word in front, the root's control word is at position 1 in both layouts, since an
    // index takes the same place in the other.
    if (!withIndexes) words.push_back(~uint32_t{0});
    add_entries(words, ranges, 0, withIndexes);
    return words;
}

}  // namespace qorvun::test
