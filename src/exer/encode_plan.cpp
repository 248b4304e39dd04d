// The one place that says what the elements and attributes inside a value are called.
#include "exer/encode_plan.h"

#include "xml/type_names.h"

namespace qorvun {

namespace {

std::string_view or_lacking(const char* name) {
    return name ? name : "";
}

void plan_fields(World& world, const TypeRef& type, ExerPlan& plan) {
    const ExerDescription description(world);
    WorkVec<std::string_view> names(world, type.fields().size());
    for (const FieldRecord& field : type.fields()) {
        const ExerTypeInfo& info = description.info(field);
        names.push_back(or_lacking(xml_component_name(world.schema, field, info)));
        plan.hasAttributes |= has(info, ZEQ_EXER_ATTRIBUTE);
        plan.hasMandatoryElement |=
            mandatory_in_root(field) &&
            !has_any(info, ZEQ_EXER_ATTRIBUTE, ZEQ_EXER_ANY_ATTRIBUTES, ZEQ_EXER_UNTAGGED);
    }
    plan.fieldNames = lasting_copy(world, names.data(), names.size()).data();
    plan.holder = relay_holder(type);
}

// A NULL is nothing but its element, so it always has one.
void plan_items(World& world, const TypeRef& type, ExerPlan& plan) {
    const TypeRef item = type.element();
    const ExerTypeInfo& info = ExerDescription(world).info(item.index());
    const bool isBare = has(info, ZEQ_EXER_BARE_ITEM);
    if (type->universalTag && !isBare)
        plan.itemIdentifier = &world.schema.field(static_cast<unsigned>(type->universalTag - 1));

    if (isBare && item.kind() != Kind::Null) return;
    if (has(info, ZEQ_EXER_RENAMED))
        plan.itemName = or_lacking(info.name);
    else if (const char* identifier =
                 plan.itemIdentifier ? component_name(world.schema, *plan.itemIdentifier) : nullptr)
        plan.itemName = identifier;
    else
        plan.itemName = or_lacking(item_name(world, item.record()));
}

}  // namespace

ExerPlan ExerPlans::work_out(const TypeRef& type) {
    ExerPlan plan;
    const bool isList = type.family() == Family::SetOf || type.family() == Family::SequenceOf;
    isList ? plan_items(world_, type, plan) : plan_fields(world_, type, plan);
    plan.isWorkedOut = true;
    return plan;
}

}  // namespace qorvun
