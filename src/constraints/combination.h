// How the operators of a list make one verdict of what its records say.
//
// A list is read from left to right with two marks, not as a tree: generated code relies on that reading,
// also where a flat list mixes its operators and is no set expression.
#pragma once

#include <utility>

#include "model/constraints.h"

namespace qorvun {

class Combination {
public:
    enum Subject : bool { Values, Sizes };

    explicit Combination(bool excluded = false, Subject subject = Values)
        : excluded_(excluded), subject_(subject) {}

    // Before a record is evaluated: whether it is an excluded set.
    bool begin(Operator op) { return excluded_ ^= op == Operator::Complement; }

    // A record that says nothing.
    void skip(Operator op) { previous_ = op; }

    // False as soon as the list is violated.
    bool take(Operator op, bool member) {
        const Operator previous = std::exchange(previous_, op);
        return member ? take_member(previous, op) : take_outsider(previous, op);
    }

private:
    static constexpr Operator Last = Operator::Last, Intersection = Operator::Intersection,
                              Union = Operator::Union, Except = Operator::Except;

    bool take_member(Operator previous, Operator op) {
        if (previous >= Except && !settled_) return false;
        if (op == Union) {
            settle();
            return true;
        }
        excluded_ = op == Except && !excluded_;
        return previous != Intersection || !failedBeforeExcept_;
    }

    bool take_outsider(Operator previous, Operator op) {
        if (previous == Intersection || (op == Intersection && previous <= Union)) return false;
        if (op == Last) return previous != Last && (settled_ || (previous >= Except && !failedBeforeExcept_));
        if (previous >= Except && (subject_ == Values || !failedBeforeExcept_)) settle();
        if (op >= Except) failedBeforeExcept_ = true;
        if (op != Union) excluded_ = op == Except && !excluded_;
        return true;
    }

    void settle() {
        if (!std::exchange(failedBeforeExcept_, false)) settled_ = true;
    }

    Operator previous_ = Last;
    bool settled_ = false;  // an alternative or an excluded group has come out in favour of the value
    bool failedBeforeExcept_ = false;
    bool excluded_;
    Subject subject_;
};

}  // namespace qorvun
