// Which parts of a type need a visit. One whose plan is still being made does, and that ends the recursion.
#include "constraints/plan.h"

#include "core/plans.h"
#include "core/restore.h"
#include "model/constraints.h"

namespace qorvun {

namespace {

// Turns a type into a Plan. of() calls make() on first use, make() calls work_out(), and this
// gathers the steps through steps_inside() and step_to(), which asks of() for the plan of each
// part, so plans are made depth first. A recursive type meets its own plan while it is still
// Unplanned. test_of_whole() then gives Test::Never, so the step counts as needed and is kept.
Plan::Inside inside_of(const TypeRef& type) {
    switch (type.kind()) {
        case Kind::Set:
        case Kind::Sequence:
            return Plan::Components;
        case Kind::Choice:
            return Plan::Alternative;
        case Kind::Contained:
            return Plan::Contained;
        case Kind::OpenTypeFixed:
        case Kind::OpenTypeFixedExtra:
            return Plan::Deferred;
        default:
            return is_list(type) ? Plan::Elements : Plan::Nothing;
    }
}

// Always with `follows` set isn't needless, since the pointer must be there.
bool is_needed(const Step& step) {
    return !step.test.is_needless() || step.isReferenced;
}

}  // namespace

// Each pair of manner and thoroughness has its own table: thorough Strict plans get 2 * 1 + 1 = 3.
Plans::Plans(World& world, Manner manner, bool thorough)
    : world_(world),
      plans_(plans_of<Plan>(world, 2 * static_cast<unsigned>(manner) + thorough)),
      manner_(manner),
      thorough_(thorough) {}

// A plan appears when it is complete. Until then a memory hook may make a call that makes it, too, and others
// may point to it already.
void Plans::make(Plan& plan, const TypeRef& type) {
    // The whole chain is searched, as types may recurse through others: with A in B in A, the
    // inner call for A leaves the plan to the outer one.
    for (const InMaking* other = inMaking_; other; other = other->outer)
        if (other->plan == &plan) return;
    plan.type = type;
    const InMaking own{&plan, inMaking_};
    const Restore outer(inMaking_);
    inMaking_ = &own;
    plan = work_out(type);
}

Plan Plans::work_out(const TypeRef& type) {
    Plan plan;
    plan.type = type;
    if (manner_ != Manner::UserOnly && !checkEligibility(type)) {
        // The plan must not stay Unplanned, or of() would make it again at each call.
        plan.own.form = Test::Always;
        plan.inside = Plan::Nothing;
        return plan;
    }
    const Plan::Inside inside = inside_of(type);
    if (!thorough_) find_short_form(world_, plan, manner_);
    plan.opensScope = manner_ != Manner::UserOnly && numbers_scope(type.record()) &&
                      (inside == Plan::Components || inside == Plan::Alternative);
    plan.steps = steps_inside(type, inside);
    // Contained and Deferred never have steps, so for them an empty list doesn't mean that there
    // is nothing to visit.
    const bool isEmpty = plan.steps.empty() && inside != Plan::Contained && inside != Plan::Deferred;
    plan.inside = isEmpty ? Plan::Nothing : inside;
    plan.watchesInside = !plan.steps.empty() && plan.own.form == Test::Never;
    const auto isTest = [](const Step& step) { return step.test.form != Test::Never && !step.isReferenced; };
    // A SEQUENCE within a SEQUENCE, if it has steps of its own, has the test Never, so the outer
    // one isn't flat.
    plan.isFlat = plan.inside == Plan::Components && !plan.opensScope && !plan.lookup &&
                  plan.own.form == Test::Always && plan.own.follows == behind_pointer(type.record()) &&
                  std::ranges::all_of(plan.steps, isTest);
    return plan;
}

// The test is a copy: taken from a plan in the making, it stays Never after that plan is complete.
Step Plans::step_to(const TypeRef& type) {
    Step step{};
    step.plan = &of(type);
    step.test = step.plan->test_of_whole();
    return step;
}

Step Plans::step_to(const TypeRef& parent, const FieldRecord& field) {
    Step step{};
    step.test.form = Test::Always;
    if (removed(field)) return step;

    const bool isAlternative = parent.kind() == Kind::Choice;
    step = step_to(parent.schema().type(field.type));
    step.field = &field;
    step.offset = isAlternative ? parent->dataOffset : field.offset;
    step.number = static_cast<uint16_t>(&field - parent.fields().data() + 1);
    step.isReferenced = referenced(field) && manner_ != Manner::UserOnly;
    if (isAlternative || !can_be_absent(field)) return step;
    step.absentWhenNull = field.presence < 0;
    if (field.presence >= 0) {
        const auto bit = static_cast<unsigned>(field.presence);
        step.presenceOctet = static_cast<uint16_t>(presence_octet(bit, parent->fieldWidth));
        // Bits count from the highest: for bit 10, 10 % 8 = 2 and 0x80 >> 2 = 0x20.
        step.presenceBit = static_cast<uint8_t>(0x80 >> bit % 8);
    }
    return step;
}

// None when none is needed.
std::span<const Step> Plans::steps_inside(const TypeRef& type, Plan::Inside inside) {
    const WorkMark mark = world_.work.mark;
    WorkVec<Step> steps(world_);
    if (inside == Plan::Elements) steps.push_back(step_to(type.element()));
    if (inside == Plan::Components || inside == Plan::Alternative)
        for (const FieldRecord& field : type.fields()) {
            const Step step = step_to(type, field);
            // If one alternative of three needs a visit, all three are kept, so a step's index
            // remains that of its alternative.
            if (inside == Plan::Alternative || is_needed(step)) steps.push_back(step);
        }
    if (std::none_of(steps.begin(), steps.end(), is_needed)) steps.clear();
    // The copy must come before the release, which gives up the memory of `steps`.
    const std::span<const Step> kept = lasting_copy(world_, steps.data(), steps.size());
    release_work(world_, mark);
    return kept;
}

}  // namespace qorvun
