// What will be raised if the list that is being evaluated turns out to be violated.
//
// Members of a union fail on valid values too. So a check only notes a row and what its text needs; nothing
// is formatted before it is raised.
#pragma once

#include <variant>

#include "core/frame.h"
#include "core/memory/memory.h"
#include "model/value.h"

namespace qorvun {

// A text still to be composed: each %s takes the next word, each %d and %c the next number.
struct Detail {
    const char* format;
    const char* words[3] = {};
    int64_t numbers[2] = {};
};

class Violation {
public:
    // A value stands for its text: the beginning of a string, the arcs of an OBJECT IDENTIFIER, the
    // hexadecimal digits of a HUGE INTEGER.
    using Argument = std::variant<std::monostate, uint64_t, double, const char*, ValueRef, Detail>;

    explicit Violation(World& world) : world_(world), steps_(world) {}

    template <class Value = std::monostate>
    void note(Row row, const Value& argument = {}) {
        row_ = row;
        argument_ = argument;
        steps_.clear();
    }

    // What is at fault lies inside of the value: in the child that `holder` names. Innermost first.
    void note_step(const ContextFrame& holder, const TypeRef& child) {
        steps_.push_back({holder.child, holder.number, holder.kind, &child.record()});
    }
    void forget_steps() { steps_.clear(); }

    void note_as(const Violation& other) {
        note(other.row_, other.argument_);
        steps_.append(other.steps_.data(), other.steps_.size());
    }

    // `frame` is the value's, and the innermost.
    [[noreturn, gnu::cold]] void raise(ContextFrame& frame);

private:
    struct Step {
        const FieldRecord* field;
        int64_t number;
        FrameKind kind;
        const TypeRecord* type;
    };

    World& world_;
    Row row_ = Row::SubtypeViolated;
    Argument argument_;
    WorkVec<Step> steps_;
};

}  // namespace qorvun
