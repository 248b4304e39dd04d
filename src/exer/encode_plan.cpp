// The one place that says what the elements and attributes inside a value are called.
#include "exer/encode_plan.h"

#include "xml/plain_text.h"
#include "xml/type_names.h"

namespace qorvun::exer {

namespace {

// Copies the name into lasting memory with kBlock zeros behind it, so that a whole block can be
// read from any place in the name without leaving the copy. The size leaves the zeros out. A null
// name gives an empty view whose data is not null.
std::string_view padded(World& world, const char* name) {
    const size_t size = name ? strlen(name) : 0;
    auto* const copy = static_cast<char*>(lasting_room(world, size + PartPlan::kBlock));
    std::fill_n(std::copy_n(name, size, copy), PartPlan::kBlock, 0);
    return {copy, size};
}

// Attributes and untagged components put no element of their own into the content, so they can't
// guarantee that there is one.
bool is_mandatory_element(const FieldRecord& field, const ExerTypeInfo& info) {
    return mandatory_in_root(field) &&
           !has_any(info, ZEQ_EXER_ATTRIBUTE, ZEQ_EXER_ANY_ATTRIBUTES, ZEQ_EXER_UNTAGGED);
}

UsualElement usual_with_fields(const World& world, const TypeRef& type) {
    const Description description(world);
    size_t attributes = 0, untagged = 0, mandatoryElements = 0;
    for (const FieldRecord& field : type.fields()) {
        const ExerTypeInfo& info = description.info(field);
        attributes += has(info, ZEQ_EXER_ATTRIBUTE);
        untagged += has(info, ZEQ_EXER_UNTAGGED);
        mandatoryElements += is_mandatory_element(field, info);
    }
    // One untagged alternative is enough to rule the whole CHOICE out, as it would bring no
    // element of its own.
    if (type.family() == Family::Choice) return untagged ? UsualElement::No : UsualElement::Content;
    if (has_additions(type.record()) || relay_holder(type)) return UsualElement::No;
    // A mandatory element ensures that the content is never empty. Two attributes and one such
    // element give Both.
    if (mandatoryElements) return attributes ? UsualElement::Both : UsualElement::Content;
    // Without a mandatory element, all the components must be attributes. Two attributes and an
    // optional element compare 2 with 3 and give No; a type without components compares 0 with 0
    // and gives Attributes.
    return attributes == type->count ? UsualElement::Attributes : UsualElement::No;
}

UsualElement usual_element(const World& world, const TypeRef& type, const ExerTypeInfo& info) {
    constexpr uint32_t kOfTheTextAlone =
        ZEQ_EXER_ATTRIBUTE | ZEQ_EXER_MODIFIED_ENCODINGS | ZEQ_EXER_DECIMAL | ZEQ_EXER_USE_NUMBER;
    // Any flag outside the four above rules the quick way out, so a new instruction is handled by
    // the general path until it is added there.
    if (info.flags & ~kOfTheTextAlone || info.extra ||
        has_any(info, ZEQ_EXER_HOLDS_QNAMES, ZEQ_EXER_CONTENT_SHAPES_TAG))
        return UsualElement::No;
    switch (type.family()) {
        case Family::CharString:
            // A limit of 0 means that no text of the type can be taken as plain.
            return plain_limit(type) ? UsualElement::Text : UsualElement::No;
        case Family::Integer:
        case Family::Enumerated:
        case Family::Boolean:
        case Family::Real:
        case Family::UsefulTime:
            return UsualElement::Content;
        case Family::Components:
        case Family::Choice:
            return usual_with_fields(world, type);
        default:
            return UsualElement::No;
    }
}

PartPlan plan_part(World& world, const TypeRef& type, std::string_view name) {
    const ExerTypeInfo& info = Description(world).info(type.index());
    PartPlan part{
        .name = name, .type = &type.record(), .info = &info, .isAttribute = has(info, ZEQ_EXER_ATTRIBUTE)};
    // The name must fit into one block: exactly kBlock characters still pass, one more does not.
    // An item without a name is never usual either.
    if (!name.empty() && name.size() <= PartPlan::kBlock) part.usual = usual_element(world, type, info);
    // Capped before it is narrowed to 8 bits; a large limit would otherwise lose its upper bits.
    if (part.usual == UsualElement::Text)
        part.plainLimit = static_cast<uint8_t>(std::min(plain_limit(type), kLongestPlainText));
    return part;
}

void plan_fields(World& world, const TypeRef& type, EncodePlan& plan) {
    plan.holder = relay_holder(type);
    WorkVec<PartPlan> parts(world, type.fields().size());
    for (const FieldRecord& field : type.fields()) {
        const ExerTypeInfo& info = Description(world).info(field);
        PartPlan part = plan_part(world, world.type(field.type),
                                  padded(world, xml_component_name(world.schema, field, info)));
        part.isMandatoryElement = is_mandatory_element(field, info);
        // Found by address, so the loop must go over the records by reference; a copy would never
        // match. It also has to follow plan_part, which may have set another value.
        if (&field == plan.holder) part.usual = UsualElement::No;
        plan.hasAttributes |= part.isAttribute;
        plan.hasMandatoryElement |= part.isMandatoryElement;
        parts.push_back(part);
    }
    // The vector lives in work memory, while the plan is kept and needs a copy that lasts.
    plan.parts = lasting_copy(world, parts.data(), parts.size());
}

// A NULL is nothing but its element, so it always has one.
void plan_items(World& world, const TypeRef& type, EncodePlan& plan) {
    const TypeRef item = type.element();
    const ExerTypeInfo& info = Description(world).info(item.index());
    const bool isBare = has(info, ZEQ_EXER_BARE_ITEM);
    // The field universalTag serves here as a field number counted from 1, with 0 for none: 5
    // leads to field 4.
    if (type->universalTag && !isBare)
        plan.itemIdentifier = &world.schema.field(static_cast<unsigned>(type->universalTag - 1));

    const char* name = plan.itemIdentifier ? component_name(world.schema, *plan.itemIdentifier) : nullptr;
    // The name given by an instruction wins over the identifier. If neither gives one, the name of
    // the item's type is used.
    if (has(info, ZEQ_EXER_RENAMED)) name = info.name;
    if (!name) name = item_name(world, item.record());
    // The view without data tells layout_of that the item has no element name, which padded could
    // not express, and keeps plan_part from calling the item usual.
    plan.item = plan_part(world, item,
                          isBare && item.kind() != Kind::Null ? std::string_view() : padded(world, name));
}

}  // namespace

EncodePlan EncodePlans::work_out(const TypeRef& type) {
    EncodePlan plan;
    const bool isList = type.family() == Family::SetOf || type.family() == Family::SequenceOf;
    // A CHOICE is planned like a SEQUENCE, with one part for each alternative.
    if (isList)
        plan_items(world_, type, plan);
    else
        plan_fields(world_, type, plan);
    plan.isWorkedOut = true;
    return plan;
}

}  // namespace qorvun::exer
