// What the encoder knows of a type with components or items before it meets its values.
#pragma once

#include "core/plans.h"
#include "exer/description.h"

namespace qorvun {

// A name that the control table lacks is an empty text.
struct ExerPlan {
    bool isWorkedOut = false;

    // ---- SET, SEQUENCE, CHOICE
    bool hasAttributes = false;
    bool hasMandatoryElement = false;
    const FieldRecord* holder = nullptr;
    const std::string_view* fieldNames = nullptr;

    // ---- SET OF, SEQUENCE OF
    const FieldRecord* itemIdentifier = nullptr;
    std::string_view itemName = {};  // no text at all: the items have no elements of their own
};

class ExerPlans {
public:
    explicit ExerPlans(World& world) : world_(world), plans_(plans_of<ExerPlan>(world)) {}

    const ExerPlan& of(const TypeRef& type) {
        ExerPlan& plan = plans_[type.index()];
        if (!plan.isWorkedOut) [[unlikely]]
            plan = work_out(type);
        return plan;
    }

private:
    ExerPlan work_out(const TypeRef& type);

    World& world_;
    ExerPlan* plans_;
};

}  // namespace qorvun
