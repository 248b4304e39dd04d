// What the encoder knows of a type with components or items before it meets its values.
#pragma once

#include "core/plans.h"
#include "exer/description.h"

namespace qorvun::exer {

// What is known beforehand of the element of most values. No instruction touches it but for its name.
enum class UsualElement : uint8_t {
    No,
    Text,        // a string that may be plain (xml/plain_text.h)
    Content,     // there is always some
    Attributes,  // and never any content
    Both,
};

// A component, an alternative or the items of a list.
struct PartPlan {
    // So many octets may be read from the start of a name, however short it is.
    static constexpr size_t kBlock = 32;

    std::string_view name = {};  // empty: the control table lacks it; no text at all: an item has none
    const TypeRecord* type = nullptr;
    const ExerTypeInfo* info = nullptr;

    UsualElement usual = UsualElement::No;
    uint8_t plainLimit = 0;

    bool isAttribute = false;
    bool isMandatoryElement = false;
};

struct EncodePlan {
    bool isWorkedOut = false;

    // ---- SET, SEQUENCE, CHOICE
    bool hasAttributes = false;
    bool hasMandatoryElement = false;
    const FieldRecord* holder = nullptr;
    std::span<const PartPlan> parts = {};

    // ---- SET OF, SEQUENCE OF
    const FieldRecord* itemIdentifier = nullptr;
    PartPlan item = {};
};

class EncodePlans {
public:
    explicit EncodePlans(World& world) : world_(world), plans_(plans_of<EncodePlan>(world)) {}

    const EncodePlan& of(const TypeRef& type) {
        EncodePlan& plan = plans_[type.index()];
        if (!plan.isWorkedOut) [[unlikely]]
            plan = work_out(type);
        return plan;
    }

private:
    EncodePlan work_out(const TypeRef& type);

    World& world_;
    EncodePlan* plans_;
};

}  // namespace qorvun::exer
