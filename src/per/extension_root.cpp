// One walk over a list of constraints serves every question; each brings its own kind of set.
#include "per/extension_root.h"

#include <utility>

#include "codec/contents_octets.h"
#include "model/constraints.h"
#include "per/variant.h"

namespace qorvun::per {

namespace {

// Sets: `of(bounds, type)` makes one from a value or a range; `both`, `either` and `all_but` combine
// them. Records that say nothing of the subject leave the result as it is.
template <class Sets, class Set = typename Sets::Set>
class RootWalk {
public:
    // Holds the sets by reference, so they must outlive the walk. Without seesExclusions, what
    // follows an exception or a complement is passed over, as if it weren't there.
    RootWalk(const Sets& sets, bool seesExclusions) : sets_(sets), seesExclusions_(seesExclusions) {}

    std::optional<Set> root_of(const TypeRef& type) {
        const Family family = type.family();
        // Has to be set before the walk, since of_record decides by it whether a SIZE counts. For
        // the two integer families the values themselves are the subject. The result is empty when
        // no record speaks of the subject.
        ofSizes_ = family != Family::Integer && family != Family::HugeInteger;
        return of_list(own_list(type), type, !ofSizes_);
    }

private:
    static ConstraintList own_list(const TypeRef& type) {
        const bool hasList = (constrained(type.record()) || has_per_bounds(type.record()));
        return hasList && type.schema().table->constraints ? constraint_list(type.schema(), type->constraints)
                                                           : ConstraintList();
    }

    // `ofSubject`: values in the list are those asked about, not strings or lists that have them as a size.
    std::optional<Set> of_list(ConstraintList list, const TypeRef& type, bool ofSubject) const {
        std::optional<Set> result;
        Operator next = Operator::PassedOver;
        for (const ConstraintRecord& record : list) {
            // A record carries the operator that joins it to the next one, so each is joined by
            // what its predecessor left. The exchange comes before the skips below, or a skipped
            // record would keep its operator from its successor. Lists are worked from left to
            // right, with no precedence.
            const Operator joint = std::exchange(next, operator_of(record));
            const bool excludes = joint == Operator::Except || joint == Operator::Complement;
            if (excludes && !seesExclusions_) continue;
            const std::optional<Set> set = of_record(record, type, ofSubject);
            if (!set) continue;
            // With nothing in front of it, an exclusion is taken from everything. Otherwise it
            // cuts down what is there: for 1..10 except 5, the number 5 gives true, then true and
            // not true, which is false.
            if (!result)
                result = excludes ? sets_.all_but(*set) : *set;
            else if (excludes)
                result = sets_.both(*result, sets_.all_but(*set));
            else if (joint == Operator::Intersection)
                result = sets_.both(*result, *set);
            else if (joint == Operator::Union)
                result = sets_.either(*result, *set);
        }
        return result;
    }

    std::optional<Set> of_record(const ConstraintRecord& record, const TypeRef& type, bool ofSubject) const {
        const Schema& schema = type.schema();
        switch (record.kind) {
            case ZEQ_CK_SINGLE_VALUE:
            case ZEQ_CK_VALUE_RANGE:
                // Outside of a SIZE, the values listed for a string are strings and say nothing of
                // its length.
                if (!ofSubject) return std::nullopt;
                return sets_.of(bounds_of(record, type.record()), type.record());
            case ZEQ_CK_CONTAINED_SUBTYPE: {
                const TypeRef included = included_type(schema, record);
                // The bounds are read with the record of the included type, whose field width or
                // layout may differ from the outer one.
                return of_list(own_list(included), included, ofSubject);
            }
            case ZEQ_CK_SIZE:
                if (!ofSizes_) return std::nullopt;
                // Inside of a SIZE the values are sizes, so they become the subject from here on.
                return of_list(inner_list(schema, record), type, true);
            case ZEQ_CK_EXTENSIBLE:
                if (low_half(record) == 0) return std::nullopt;
                [[fallthrough]];
            case ZEQ_CK_NESTED:
                // The inner list is worked out to one set before it is joined to its neighbours,
                // which keeps the grouping of the parentheses.
                return of_list(inner_list(schema, record), type, ofSubject);
            default:
                return std::nullopt;
        }
    }

    const Sets& sets_;
    const bool seesExclusions_;
    bool ofSizes_ = false;
};

// The way in for questions about numbers, where a setting of the world decides whether exclusions
// count. The size ranges start their own walk without them.
template <class Sets>
auto root_of(const World& world, const TypeRef& type, const Sets& sets) {
    return RootWalk<Sets>(sets, is_set(world, kExclusionsVisible)).root_of(type);
}

bool is_huge(const TypeRecord& type) {
    return static_cast<Kind>(type.kind) == Kind::HugeInteger;
}

HugeInteger huge_at(const uint8_t* bound, const TypeRecord& type) {
    // A missing bound becomes an empty number. Otherwise the count stands at the start of the
    // stored value, fieldWidth octets wide, and the pointer to the octets at dataOffset.
    if (!bound) return {};
    return {load<const uint8_t*>(bound + type.dataOffset), zeq_get_uint(bound, type.fieldWidth)};
}

// One that doesn't fit stays beyond every native number.
Number number_of(HugeInteger huge, bool isUnsigned) {
    constexpr size_t kEnough = 10;
    // Trimming comes first, so that padding can't use up the ten octets that are read. What still
    // has more than eight or nine significant octets is too large for 64 bits, and its first ten
    // suffice to show that.
    huge = trim_huge(huge, isUnsigned);
    // Starting at -1 extends the sign: the signed octet 80 gives -1 * 256 + 128 = -128, the
    // unsigned one 128.
    Number number = !isUnsigned && huge[0] & 0x80 ? -1 : 0;
    for (const uint8_t octet : huge.first(std::min(huge.size(), kEnough))) number = number * 256 + octet;
    return number;
}

// The bound must not be null; Membership::of and SizeRanges::of test for that first.
Number number_at(const uint8_t* bound, const TypeRecord& type) {
    if (is_huge(type)) return number_of(huge_at(bound, type), is_unsigned_huge(type));
    return static_cast<Kind>(type.kind) == Kind::Integer ? Number{zeq_get_int(bound, type.fieldWidth)}
                                                         : Number{zeq_get_uint(bound, type.fieldWidth)};
}

// A set is whether it holds one number.
struct Membership {
    using Set = bool;
    Number number;
    HugeInteger huge = {};  // the same, when it is one
    bool isUnsigned = false;

    bool of(StoredBounds bounds, const TypeRecord& type) const {
        // Two huge numbers are compared in full, since number_of cuts long ones to ten octets and
        // could no longer order them. With a native bound or another signedness, the cut number is
        // used.
        if (!huge.empty() && is_huge(type) && is_unsigned_huge(type) == isUnsigned)
            return HugeBounds{huge_at(bounds.lower, type), huge_at(bounds.upper, type), isUnsigned}.contain(
                huge);
        // Both ends are inclusive, and a missing one is open.
        return (!bounds.lower || number >= number_at(bounds.lower, type)) &&
               (!bounds.upper || number <= number_at(bounds.upper, type));
    }
    static bool both(bool a, bool b) { return a && b; }
    static bool either(bool a, bool b) { return a || b; }
    static bool all_but(bool a) { return !a; }
};

// A set is whether it is known to hold all of a range.
struct Cover {
    using Set = bool;
    Number lower, upper;

    bool of(StoredBounds bounds, const TypeRecord& type) const {
        // One pair of bounds has no gaps, so holding both ends means holding what lies between.
        return Membership{lower}.of(bounds, type) && Membership{upper}.of(bounds, type);
    }
    static bool both(bool a, bool b) { return a && b; }
    // A range held by two parts together isn't recognised: 3..8 against 1..5 or 6..10 gives false.
    // So false means not known, and callers must allow for numbers outside of the root.
    static bool either(bool a, bool b) { return a || b; }
    static bool all_but(bool) { return false; }
};

// Keeps its ranges sorted by their lower ends and without overlaps, which the merge in either
// depends on. The spans handed out point into the world's work memory, which has to outlast the
// vectors that filled it.
struct SizeRanges {
    using Set = std::span<SizeRange>;
    World& world;

    Set of(StoredBounds bounds, const TypeRecord& type) const {
        // Clamping keeps a negative or oversized bound from wrapping when cast. With no bounds the
        // range is 0..kNone.
        const auto size_at = [&type](const uint8_t* bound, uint64_t open) {
            return bound ? static_cast<uint64_t>(std::clamp<Number>(number_at(bound, type), 0, kNone)) : open;
        };
        return {new_work<SizeRange>(world, size_at(bounds.lower, 0), size_at(bounds.upper, kNone)), 1};
    }
    // Compares each pair, and sorted input gives sorted overlaps: 0..4 and 8..12 with 3..9 leave
    // 3..4 and 8..9. Without any overlap the set is empty, which is not the same as no answer.
    Set both(Set a, Set b) const {
        WorkVec<SizeRange> overlaps(world);
        for (const SizeRange& x : a)
            for (const SizeRange& y : b)
                if (x.lower <= y.upper && y.lower <= x.upper)
                    overlaps.push_back({std::max(x.lower, y.lower), std::min(x.upper, y.upper)});
        return overlaps;
    }
    Set either(Set a, Set b) const {
        WorkVec<SizeRange> all(world, a.size() + b.size());
        all.resize(a.size() + b.size());
        std::ranges::merge(a, b, all.begin(), {}, &SizeRange::lower, &SizeRange::lower);
        size_t size = 0;
        // Packs the ranges in place, never writing ahead of the one being read. Neighbours are
        // joined too: 1..3 and 10..12 with 4..6 become 1..6 and 10..12. Taking one from the lower
        // end, with 0 tested first, avoids an upper end plus one that could wrap.
        for (const SizeRange range : all) {
            if (size && (range.lower == 0 || range.lower - 1 <= all[size - 1].upper))
                all[size - 1].upper = std::max(all[size - 1].upper, range.upper);
            else
                all[size++] = range;
        }
        return {all.data(), size};
    }
    Set all_but(Set a) const { return a; }  // never asked: exclusions don't shape the sizes
};

}  // namespace

// No value means that no constraint speaks of the number, and what follows from that is left to
// the caller.
std::optional<bool> inExtensionRoot(const World& world, const TypeRef& type, Number number) {
    return root_of(world, type, Membership{number});
}

std::optional<bool> zeqHugeInExtensionRoot(const World& world, const TypeRef& type, HugeInteger number) {
    const bool isUnsigned = is_unsigned_huge(type.record());
    // Passed in both shapes: in full for huge bounds, and cut down for bounds of a native type met
    // in an included one.
    return root_of(world, type, Membership{number_of(number, isUnsigned), number, isUnsigned});
}

bool root_covers(const World& world, const TypeRef& type, Number lower, Number upper) {
    // With no constraint on the subject, the root holds everything.
    return root_of(world, type, Cover{lower, upper}).value_or(true);
}

std::span<SizeRange> zeq_get_bounds_array(World& world, const TypeRef& type) {
    const SizeRanges ranges{world};
    // Exclusions are ignored here whatever the world's setting, so the ranges can be wider than
    // what the type allows. An empty span stands both for no size constraint and for ranges that
    // don't overlap.
    return RootWalk<SizeRanges>(ranges, false).root_of(type).value_or(std::span<SizeRange>());
}

HugeBounds huge_bounds(const TypeRef& type) {
    const StoredBounds bounds = per_bounds(type);
    return {huge_at(bounds.lower, type.record()), huge_at(bounds.upper, type.record()),
            is_unsigned_huge(type.record())};
}

void fail_out_of_range(World& world, HugeInteger number, bool isUnsigned) {
    // Two hex digits for each octet, and four characters for whatever else write_huge_hex adds and
    // the closing zero: three octets get ten.
    const size_t size = 2 * number.size() + 4;
    auto* const room = static_cast<char*>(work_room(world, size));
    TextRoom text({room, size});
    write_huge_hex(number, isUnsigned, text);
    text.add('\0');
    fail(world, Row::ValueRangeRealText, room);
}

}  // namespace qorvun::per
