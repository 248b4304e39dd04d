// What the checker has to do for the values of a type, worked out once.
//
// The best plan is "nothing", and a structure lists only the components that have something to check. The
// usual constraints come to one Test, which the parent's loop runs inline. A test only ever says yes: where
// it does not, that one value goes the general way (constraints/check.h), which alone makes messages.
#pragma once

#include <span>

#include "core/world.h"
#include "model/constraints.h"
#include "model/value.h"
#include "values/likeness.h"
#include "values/object_sets.h"

namespace qorvun {

// Each manner has its own plans.
enum class Manner : uint8_t {
    Full,
    Strict,    // extensible constraints count too
    UserOnly,  // user-defined constraints, and what can't be read at all
};

struct Test {
    enum Form : uint8_t {
        Never,
        Always,
        Number1,  // the field at the start of the value, a number or a count, lies in the range
        Number2,
        Number4,
        Number8,
        Counted,     // a text with a count in the range, and characters of the alphabet
        Terminated,  // the same of one that ends with NUL
        Oid,         // contents with a count in the range, which end with a whole subidentifier
        Nodes,       // a linked list with a count in the range
    };

    Form form = Never;
    bool follows = false;  // the value lies behind a pointer, which must be there
    bool inPlace = false;  // the contents lie in the value, and not behind a pointer
    uint8_t width = 0;
    uint16_t dataOffset = 0;
    uint64_t lower = 0;
    uint64_t span = 0;               // of the range; it wraps around, so signed numbers need no other form
    const bool* alphabet = nullptr;  // of 256 octets; NUL is never in it

    bool is_needless() const { return form == Always && !follows; }
    bool passes(const uint8_t* place) const;

private:
    template <class Number>
    bool holds(Number number) const {
        return static_cast<Number>(number - lower) <= span;
    }
    const uint8_t* contents(const uint8_t* place) const {
        return inPlace ? place + dataOffset : load<const uint8_t*>(place + dataOffset);
    }
};

// The short form of a list with a table constraint or a component relation. Object sets may change, so it is
// no test; but everything about it that can't has been looked at: the key is stored as the objects store
// theirs, and the constrained field is a number or a type field that every object has in place.
struct Lookup {
    Test others;                 // of the rest of the list
    ComponentRelation relation;  // without a component: a table constraint, whose value is the key
};

struct Plan;

// A component or alternative.
struct Step {
    Test test;  // of all that it needs
    const Plan* plan;
    const FieldRecord* field;
    uint64_t offset;
    uint16_t number;
    uint16_t presenceOctet;
    uint8_t presenceBit;  // 0: it has none
    bool absentWhenNull;
    bool isReferenced;

    bool is_present(const uint8_t* parent) const {
        return presenceBit ? parent[presenceOctet] & presenceBit
                           : !absentWhenNull || load<void*>(parent + offset);
    }
};

struct Plan {
    // What lies inside of a value and has to be visited.
    enum Inside : uint8_t { Unplanned, Nothing, Components, Alternative, Elements, Contained, Deferred };

    Inside inside = Unplanned;
    bool opensScope = false;
    bool watchesInside = false;  // its list goes the general way, which may lead to what has been visited
    bool isFlat = false;         // a SET or SEQUENCE that needs nothing but the tests of its steps
    TypeRef type;
    Test own;                        // of the type's own constraints and the checks of its kind
    const Lookup* lookup = nullptr;  // in its place
    // Components that need a visit; all alternatives; the element.
    std::span<const Step> steps;

    Test test_of_whole() const { return inside == Nothing && !opensScope ? own : Test{}; }
    bool passes_flat(const uint8_t* place) const;
};

// The plans of one manner.
class Plans {
public:
    // `thorough` plans skip nothing and have no tests: the measure by which the others are right.
    Plans(World& world, Manner manner, bool thorough);

    const Plan& of(const TypeRef& type) {
        Plan& plan = plans_[type.index()];
        if (plan.inside == Plan::Unplanned) [[unlikely]]
            make(plan, type);
        return plan;
    }

private:
    struct InMaking {
        const Plan* plan;
        const InMaking* outer;
    };

    void make(Plan& plan, const TypeRef& type);
    Plan work_out(const TypeRef& type);
    Step step_to(const TypeRef& type);
    Step step_to(const TypeRef& parent, const FieldRecord& field);
    std::span<const Step> steps_inside(const TypeRef& type, Plan::Inside inside);

    World& world_;
    Plan* plans_;
    Manner manner_;
    bool thorough_;
    const InMaking* inMaking_ = nullptr;  // innermost
};

// Gives a plan the test or the lookup for what its type's own list and the checks of its kind demand.
void find_short_form(World& world, Plan& plan, Manner manner);

// An array in place whose count claims more than there is room for.
inline bool overflows(const ValueRef& list) {
    return list.type.traits().storage == Storage::Inline && list.count_field() > size_limit(list, true);
}

// Whether SIZE says anything of this stored form; one of a fixed size has that.
inline bool has_size(const TypeRef& type) {
    const KindTraits& traits = type.traits();
    const bool isString = traits.family == Family::BitString || traits.family == Family::OctetString ||
                          traits.family == Family::CharString;
    const bool isCounted = traits.storage == Storage::Inline || traits.storage == Storage::Pointer ||
                           traits.storage == Storage::Terminated;
    return is_list(type) || (isString && isCounted);
}

inline bool must_be_enumerator(const TypeRef& type, bool strict) {
    return type.family() == Family::Enumerated && type->first && (strict || !extensible(type.record()));
}

[[gnu::always_inline]] inline bool Test::passes(const uint8_t* place) const {
    if (follows && !(place = load<const uint8_t*>(place))) return false;
    switch (form) {
        case Never:
            return false;
        case Always:
            return true;
        case Number1:
            return holds(load<uint8_t>(place));
        case Number2:
            return holds(load<uint16_t>(place));
        case Number4:
            return holds(load<uint32_t>(place));
        case Number8:
            return holds(load<uint64_t>(place));
        case Counted: {
            const uint64_t count = zeq_get_uint(place, width);
            const uint8_t* const text = contents(place);
            if (!holds(count) || !text) return false;
            bool permitted = true;
            uint64_t i = 0;
            for (; i + 4 <= count; i += 4)
                permitted &=
                    alphabet[text[i]] & alphabet[text[i + 1]] & alphabet[text[i + 2]] & alphabet[text[i + 3]];
            for (; i < count; ++i) permitted &= alphabet[text[i]];
            return permitted;
        }
        case Terminated: {
            const uint64_t longest = lower + span;
            uint64_t count = 0;
            // In memory of its own a text has its NUL; in its parent it may lack that.
            if (follows)
                while (alphabet[place[count]]) ++count;
            else
                while (alphabet[place[count]] && count != longest) ++count;
            return !place[count] && holds(count);
        }
        case Oid: {
            const uint64_t count = zeq_get_uint(place, width);
            const uint8_t* const octets = contents(place);
            return holds(count) && octets && octets[count - 1] < 0x80;
        }
        case Nodes: {
            uint64_t count = 0;
            while ((place = load<const uint8_t*>(place))) ++count;
            return holds(count);
        }
    }
    return false;
}

[[gnu::always_inline]] inline bool Plan::passes_flat(const uint8_t* place) const {
    if (own.follows && !(place = load<const uint8_t*>(place))) return false;
    for (const Step& step : steps)
        if (step.is_present(place) && !step.test.passes(place + step.offset)) return false;
    return true;
}

}  // namespace qorvun
