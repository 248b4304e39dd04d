// Constraints as a test states them, for Type::where():
//
//     integer().where(is::range(1, 4) | is::value(8))
//     ia5().where(is::size(is::extensible(is::range(1, 4), is::value(8))) & is::from("abc"))
//     rec.where(is::with_components({{"a", is::range(1, 5), Presence::Present}, {"b", Presence::Absent}}))
//
// Values are written in the notation of support/value_text.h. What the packed rules see of a constraint (its
// bounds, whether it is extensible, the alphabet) follows from it.
#pragma once

#include "model/constraints.h"
#include "support/types.h"

namespace qorvun::test {

struct ConstraintSpec;

class Constraint {
public:
    explicit Constraint(ConstraintSpec spec);
    const ConstraintSpec* operator->() const { return spec_.get(); }

    // Of a range: the bound itself is left out.
    Constraint lower_open() const;
    Constraint upper_open() const;

private:
    std::shared_ptr<const ConstraintSpec> spec_;
};

// Where operators are mixed, the inner expression becomes a nested list.
Constraint operator|(const Constraint& a, const Constraint& b);
Constraint operator&(const Constraint& a, const Constraint& b);
Constraint operator-(const Constraint& a, const Constraint& b);  // EXCEPT

// A number, or any value as text; as a bound also "MIN" and "MAX". A TIME needs no quotes.
struct ValueText {
    ValueText(std::integral auto number) : text(std::to_string(number)) {}
    ValueText(const char* value) : text(value) {}
    ValueText(std::string value) : text(std::move(value)) {}

    std::string text;
};

// What WITH COMPONENTS says of one component.
struct OnComponent {
    OnComponent(std::string component, Presence demanded = Presence::Any)
        : name(std::move(component)), presence(demanded) {}
    OnComponent(std::string component, Constraint constraint, Presence demanded = Presence::Any)
        : name(std::move(component)), inner(std::move(constraint)), presence(demanded) {}

    std::string name;
    std::optional<Constraint> inner;
    Presence presence;
};

namespace is {

Constraint value(ValueText value);
Constraint range(ValueText lower, ValueText upper);
Constraint all_except(const Constraint& excluded);
Constraint extensible(const Constraint& root);
Constraint extensible(const Constraint& root, const Constraint& additions);
Constraint included_in(const Type& type);  // a contained subtype

Constraint size(const Constraint& lengths);
inline Constraint size(uint64_t lower, uint64_t upper) {
    return size(range(lower, upper));
}

Constraint from(std::string characters);
// Characters among the 256 from a base on, each given as its distance from the base.
Constraint from_plane(uint32_t base, std::string codes);
Constraint from_ranges(std::vector<CharacterRange> ranges);  // ascending
Constraint pattern(std::vector<uint32_t> program);

Constraint with_component(const Constraint& ofElements);
Constraint with_components(std::vector<OnComponent> components);  // {..., a, b}
Constraint with_only(std::vector<OnComponent> components);        // {a, b}
// One of these two on "years" to "seconds" and "fractional-part" {"number-of-digits", "fractional-value"}.
Constraint duration(const Constraint& components);

Constraint settings(std::vector<uint32_t> words, unsigned count = 1);  // of a TIME
Constraint recurrence_digits(unsigned lower, unsigned upper);

Constraint constrained_by(UserConstraint function);
Constraint holding(const Type& type);  // of an open type
Constraint in_table(std::shared_ptr<const ObjectSet> set, std::string field);
// The relation's `type` may name a value field too. For the other kinds of rows a test gives the types around
// their scope flags.
Constraint related(Relation relation, uint8_t row = ZEQ_CK_RELATION_FIELD, unsigned levels = 0);

// Records as they stand: {{4, a}, {0, b}} with their operators, and one of any kind.
Constraint records(std::vector<std::pair<uint8_t, Constraint>> list);
Constraint record(uint8_t kind, uint64_t operand = 0);

}  // namespace is

// ---- what the control table is made from

// One record, or with `operators` a list of its parts.
struct ConstraintSpec {
    uint8_t kind = ZEQ_CK_NESTED;
    uint64_t operand = 0;  // where nothing below makes it
    std::vector<Constraint> parts = {};
    std::vector<uint8_t> operators = {};
    std::vector<std::string> texts = {};  // values, bounds, characters, the field of a class
    std::vector<uint32_t> words = {};
    std::vector<CharacterRange> ranges = {};
    std::vector<OnComponent> components = {};
    std::optional<Type> type = {};
    std::optional<Relation> relation = {};
    uint8_t row = ZEQ_CK_RELATION_FIELD;
};

// Tells the type what the packed rules see of a further constraint (X.691 10.3).
void note_per_visible(TypeSpec& spec, const Constraint& constraint);

// A search tree over the ranges; the packed rules want each entry's index in the alphabet before it.
std::vector<uint32_t> compiled_alphabet(const std::vector<CharacterRange>& ranges, bool withIndexes);

}  // namespace qorvun::test
