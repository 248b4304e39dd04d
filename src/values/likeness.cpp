// A walk over two values of two types, where the comparer has one type for both.
#include "values/likeness.h"

#include "core/call.h"
#include "model/bits.h"
#include "values/characters.h"
#include "values/compare.h"
#include "values/contents_check.h"
#include "values/number_order.h"
#include "values/oid/object_identifier.h"
#include "values/real/real_text_order.h"
#include "values/time/iso_time.h"

namespace qorvun {

namespace {

Likeness same_if(bool same) {
    return same ? Likeness::Same : Likeness::Different;
}

bool is_oid(const TypeRef& type) {
    return type.family() == Family::Arcs || type.family() == Family::EncodedOid;
}

// Compares counts in units and memory in octets, so both strings need the same unit. Empty strings
// do not reach memcmp, whose pointers must not be null.
bool same_octets(const StringView& a, const StringView& b) {
    return a.count == b.count && (!a.count || memcmp(a.octets(), b.octets(), a.octet_count()) == 0);
}

// Types refused here are not examined at all: Comparison::of answers Same for them, so Same may
// also mean that nothing was compared.
bool is_compared(const TypeRef& type) {
    switch (type.family()) {
        case Family::Unused:
        case Family::Null:
        case Family::UsefulTime:
        case Family::Any:
        case Family::Contained:
        case Family::SetOf:
            return false;
        case Family::Components:
            return is_constructed(type);
        default:
            return type.traits().segment == Kind::Skipped && type.kind() != Kind::RealMixed &&
                   !is_fixed_open_type(type.kind());
    }
}

// The two OBJECT IDENTIFIER forms go together, since both can be reduced to arcs. Constructed
// types need the same kind, so a SET against a SEQUENCE is Untold; others need the same family and
// an operand that is not held in segments.
bool can_be_compared(const TypeRef& type, const TypeRef& operandType) {
    if (is_oid(type)) return is_oid(operandType);
    if (is_constructed(type)) return type.kind() == operandType.kind();
    return type.family() == operandType.family() && operandType.traits().segment == Kind::Skipped;
}

// The walk goes down from of() through the helper for each family and back into of() by of_held,
// which follows both references first. Where several parts are combined, std::max keeps the worst
// answer, so Same must be the least Likeness and Different the greatest.
class Comparison {
public:
    explicit Comparison(World& world) : world_(world) {}

    // Both have been followed.
    Likeness of(const ValueRef& value, const ValueRef& operand) const {
        const Family family = value.type.family();
        if (!is_compared(value.type) || operand.type.kind() == Kind::RealMixed) return Likeness::Same;
        if (!can_be_compared(value.type, operand.type)) return Likeness::Untold;
        // Comes after the checks of the types, so a null place in a value that is not compared
        // does not fail the call.
        if (!value.place || !operand.place) fail(world_, Row::NullPointerInValue);
        switch (family) {
            case Family::Integer:
            case Family::Enumerated:
                // Each number is read by its own type, so the two fields may differ in width.
                return same_if(number_at(value.place, value.type) == number_at(operand.place, operand.type));
            case Family::HugeInteger:
                return same_if(zeqCmpHugeInt(world_, value, operand) == 0);
            case Family::Boolean:
                // Any octet but 0 is TRUE, so 01 and FF are the same.
                return same_if(!*value.place == !*operand.place);
            case Family::Real:
                return same_if(of_reals(value, operand) == kRealInside);
            case Family::BitString:
                return same_if(zeqCmpBitStr(value, operand));
            case Family::OctetString:
                return same_if(same_octets(checked_string(world_, value), checked_string(world_, operand)));
            case Family::CharString:
                return same_if(same_characters(value, operand));
            case Family::IsoTime:
                return same_if(same_iso_time(text_of(value), text_of(operand)));
            case Family::Components:
                return of_components(value, operand);
            case Family::Choice:
                return of_alternatives(value, operand);
            case Family::SequenceOf:
                return of_elements(value, operand);
            case Family::OpenType:
                return of_open_types(value, operand);
            default:
                return same_if(zeqCmpObjids(value, operand));
        }
    }

    // Answers with the codes of a range check: kRealInside for equal, kRealOutside for unequal,
    // kRealUnreadable for texts that have no order. Only two texts are compared here; any other
    // pair goes to the application's function.
    int of_reals(const ValueRef& value, const ValueRef& operand) const {
        const bool isText = value.type.kind() == Kind::RealText;
        const char* const text = isText ? text_of(value).data() : nullptr;
        if (isText && operand.type.kind() == Kind::RealText) {
            const std::partial_ordering order = compare_char_real(text, text_of(operand).data());
            return order == std::partial_ordering::unordered ? kRealUnreadable
                   : order == 0                              ? kRealInside
                                                             : kRealOutside;
        }
        // Without that function equality cannot be shown, and the values count as different.
        if (!world_.checkFloatValueFn) return kRealOutside;
        return world_.checkFloatValueFn(world_.record, value.place, operand.place, &value.type.record(),
                                        &operand.type.record(), 0);
    }

private:
    std::string_view text_of(const ValueRef& value) const {
        const StringView text = checked_string(world_, value);
        return as_text({text.octets(), text.count});
    }

    // ---- strings

    bool same_characters(const ValueRef& a, const ValueRef& b) const {
        const StringView first = getStringData(world_, a), second = getStringData(world_, b);
        // Strings of one unit are compared as octets; otherwise both are read character by
        // character, so that a difference in width alone does not matter.
        if (first.unit == second.unit) return same_octets(first, second);
        Characters x(first, holds_utf8(a.type.record())), y(second, holds_utf8(b.type.record()));
        while (!x.at_end() && !y.at_end())
            if (x.next() != y.next()) return false;
        // The loop also stops when one string is the beginning of the other, and then they differ.
        return x.at_end() && y.at_end();
    }

    bool zeqCmpBitStr(const ValueRef& a, const ValueRef& b) const {
        const StringView first = checked_string(world_, a), second = checked_string(world_, b);
        // Named bits in either type make trailing zeros meaningless for both: 1010 and 101 then
        // both count 3 bits.
        const bool named = has_named_bits(a.type.record()) || has_named_bits(b.type.record());
        const auto count_of = [named](const StringView& bits) {
            return named ? without_trailing_zeros(bits.octets(), bits.count) : bits.count;
        };
        const uint64_t count = count_of(first), whole = count / 8;
        // The counts are compared first, so the octets read from the second string lie within its
        // own length.
        if (count != count_of(second) || !std::equal(first.octets(), first.octets() + whole, second.octets()))
            return false;
        // Drops the unused low bits of the last octet: with 11 bits, 3 remain there, and A0
        // against BF gives 1F >> 5 = 0, the same.
        return count % 8 == 0 || (first.octets()[whole] ^ second.octets()[whole]) >> (8 - count % 8) == 0;
    }

    // ---- OBJECT IDENTIFIER

    // False when a subidentifier is cut, too long or padded.
    bool gather_arcs(const ValueRef& value, WorkVec<uint64_t>& arcs) const {
        if (value.type.family() == Family::Arcs) {
            for (const uint64_t arc : checked_arcs(world_, value)) arcs.push_back(arc);
            return true;
        }
        // Each round takes one subidentifier off the front of the contents until none is left.
        for (OidOctets contents = as_octets(text_of(value)); !contents.empty();) {
            const OidOctets subidentifier = take_subidentifier(contents);
            // A leading 80 adds nothing to the number, so it is padding, which relaxed mode lets
            // through.
            if (subidentifier.empty() || (subidentifier[0] == 0x80 && !world_.mode.relaxed)) return false;
            // The first subidentifier of a full OBJECT IDENTIFIER holds two arcs: 2A is 42 = 1 *
            // 40 + 2, so 1 and 2. An encoded value of another kind has one arc in each, the first
            // included.
            if (arcs.empty() && value.type.kind() == Kind::OidEncoded) {
                const std::optional<FirstArcs> two = first_arcs_of(subidentifier);
                if (!two) return false;
                arcs.push_back(two->first);
                arcs.push_back(two->second);
            } else {
                const std::optional<uint64_t> arc = arc_of(subidentifier);
                if (!arc) return false;
                arcs.push_back(*arc);
            }
        }
        return true;
    }

    // Values encoded in one form are first compared as octets. In strict mode that settles it; in
    // relaxed mode padding can make equal arcs look different, so unequal octets are compared
    // again by arcs. So are mixed forms.
    bool zeqCmpObjids(const ValueRef& a, const ValueRef& b) const {
        if (a.type.family() == Family::EncodedOid && a.type.kind() == b.type.kind()) {
            const bool same = text_of(a) == text_of(b);
            if (same || !world_.mode.relaxed) return same;
        }
        const WorkMark mark = world_.work.mark;
        WorkVec<uint64_t> first(world_), second(world_);
        // A value whose arcs cannot be read is the same as none, not even as another unreadable
        // one.
        const bool same = gather_arcs(a, first) && gather_arcs(b, second) &&
                          std::equal(first.begin(), first.end(), second.begin(), second.end());
        // Both lists lie in work memory, so they must be compared before it goes back to the mark.
        release_work(world_, mark);
        return same;
    }

    // ---- what holds other values

    Likeness of_held(const ValueRef& value, const ValueRef& operand) const {
        return of(value.follow(), operand.follow());
    }

    // None when the component is absent and has no DEFAULT.
    static ValueRef component_or_default(const ValueRef& parent, const FieldRecord& field) {
        const Schema& schema = parent.type.schema();
        if (is_present(field, parent.place, parent.type->fieldWidth))
            return {schema.type(field.type), parent.place + field.offset, true};
        // The empty reference has a null place, by which of_components knows an absent component.
        return has_default(field) ? default_of(schema, field) : ValueRef{};
    }

    // Pairs components by position, not by name, and stops at the end of the shorter list, so
    // further components of the longer type do not count.
    Likeness of_components(const ValueRef& value, const ValueRef& operand) const {
        const std::span<const FieldRecord> fields = value.type.fields(),
                                           operandFields = operand.type.fields();
        Likeness all = Likeness::Same;
        for (size_t i = 0; i < std::min(fields.size(), operandFields.size()) && all != Likeness::Different;
             ++i) {
            if (removed(fields[i]) || removed(operandFields[i])) continue;
            const ValueRef a = component_or_default(value, fields[i]),
                           b = component_or_default(operand, operandFields[i]);
            // A missing component stands for its DEFAULT by now: with DEFAULT 5, leaving it out
            // and writing 5 are the same. Two components without any value agree, while one
            // against none is Different.
            all = std::max(all, a.place && b.place ? of_held(a, b) : same_if(!a.place && !b.place));
        }
        return all;
    }

    Likeness of_alternatives(const ValueRef& value, const ValueRef& operand) const {
        const Alternative a = selected(value), b = selected(operand);
        // A value with no known alternative equals nothing, even when the operand has none either.
        if (!a.number || a.number != b.number) return Likeness::Different;
        // A removed alternative has nothing left to look at, so the equal numbers decide.
        return removed(*a.field) ? Likeness::Same : of_held(a.value, b.value);
    }

    Likeness of_elements(const ValueRef& value, const ValueRef& operand) const {
        // Asked before the counts, so arrays of an element type that is not eligible come out as
        // Same even when their lengths differ.
        if (Elements(value).in_array() && !checkEligibility(value.type.element())) return Likeness::Same;
        if (Elements(value).count() != Elements(operand).count()) return Likeness::Different;
        const Elements a = checked_elements(world_, value), b = checked_elements(world_, operand);
        Likeness all = Likeness::Same;
        // Elements are compared in order. The equal counts checked above let y go without an end
        // test of its own.
        for (auto x = a.begin(), y = b.begin(); x != a.end() && all != Likeness::Different; ++x, ++y)
            all = std::max(all, of_held(*x, *y));
        return all;
    }

    // Compares decoded contents only. A value that is not decoded gives Same, but a decoded one
    // against an operand that is not gives Different.
    Likeness of_open_types(const ValueRef& value, const ValueRef& operand) const {
        const OpenTypeRef a(value), b(operand);
        if (!a.decoded()) return Likeness::Same;
        const TypeRef type = find_pdu(world_, a.pdu_number(), true);
        if (!type || !b.decoded() || a.pdu_number() != b.pdu_number()) return Likeness::Different;
        // Both sides have the same PDU type here, so the comparer for one type can take over.
        return same_if(equal_values(world_, {type, a.decoded()}, {type, b.decoded()}));
    }

    World& world_;
};

}  // namespace

bool is_constructed(const TypeRef& type) {
    const Kind kind = type.kind();
    return kind == Kind::Set || kind == Kind::Sequence || kind == Kind::Choice || kind == Kind::Contained ||
           is_list(type);
}

// Tells whether elements of this type can be compared when they lie in an array. Of segmented
// types just the family Any passes. A character type fails when its unit is one octet and its
// universal tag is in the list; with wider units the tag does not matter.
bool checkEligibility(const TypeRef& type) {
    constexpr uint64_t kUnknownCharacters[] = {7, 20, 21, kUtcTime, kGeneralizedTime, 25, 27};
    const KindTraits& traits = type.traits();
    if (type.kind() == Kind::RealMixed) return false;
    if (traits.segment != Kind::Skipped) return traits.family == Family::Any;
    return traits.family != Family::CharString || traits.unit > 1 ||
           std::ranges::find(kUnknownCharacters, type->universalTag) == std::end(kUnknownCharacters);
}

// Of two types of one kind and width.
bool have_same_layout(const TypeRef& a, const TypeRef& b) {
    if (a->dataOffset != b->dataOffset) return false;
    if (is_list(a) && a->first != b->first) return false;
    // Fields are compared by their type entries in order, so structures that merely look alike
    // under different entries count as different layouts.
    if ((a.family() == Family::Components || a.family() == Family::Choice) &&
        !std::ranges::equal(a.fields(), b.fields(), {}, &FieldRecord::type, &FieldRecord::type))
        return false;
    // For these storages the size belongs to the layout, so equal kinds with different sizes must
    // not pass. A BIT STRING must agree in its bound as well.
    const Storage storage = a.traits().storage;
    if (storage == Storage::Native || storage == Storage::Fixed)
        return a->valueSize == b->valueSize && (a.family() != Family::BitString || a->bound == b->bound);
    if (a.family() == Family::HugeInteger) return !a->bound == !b->bound;  // which tells of a sign
    return a.family() != Family::EncodedOid || oid_in_place(a.record()) == oid_in_place(b.record());
}

// Judges by the two types alone. Two SEQUENCEs pass by their kind, yet a pair of components inside
// may still be Untold when the values are walked.
bool are_told_apart(const TypeRef& a, const TypeRef& b) {
    return is_compared(a) && is_compared(b) && can_be_compared(a, b);
}

// Both references must have been followed already; the walk follows those below them itself.
Likeness likeness_of(World& world, const ValueRef& value, const ValueRef& operand) {
    return Comparison(world).of(value, operand);
}

// Hands on the code of of_reals, so a caller can tell an unreadable text from an unequal number,
// which likeness_of merges into Different.
int likeness_of_reals(World& world, const ValueRef& value, const ValueRef& operand) {
    return Comparison(world).of_reals(value, operand);
}

}  // namespace qorvun
