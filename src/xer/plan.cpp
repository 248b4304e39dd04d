// Working out plans, and the one place that says what an element is called.
#include "xer/plan.h"

#include "codec/user_encoding.h"
#include "core/call.h"
#include "core/user_functions.h"
#include "xml/plain_text.h"
#include "xml/type_names.h"

namespace qorvun::xer {

namespace {

constexpr unsigned kSecondRootFlag = 5;  // of name records

// With root fields a and b, additions c and d, and a root field e, the answer is 4. If nothing
// follows the additions, it is the number of fields.
unsigned second_root(const World& world, const TypeRef& type) {
    const auto fields = type.fields();
    const auto additions = std::ranges::find_if(fields, extension_addition);
    // Without additions the fields can't show where the second root begins, so the index comes
    // from the type's own entry, held to the number of fields.
    if (additions == fields.end() && has_own_entry(world, type->name, kSecondRootFlag)) {
        const auto index = zeqGetUserFunction<uint64_t>(world, type->name, kSecondRootFlag);
        return static_cast<unsigned>(std::min(index, fields.size()));
    }
    return static_cast<unsigned>(std::find_if_not(additions, fields.end(), extension_addition) -
                                 fields.begin());
}

void plan_fields(World& world, Plan& plan) {
    const auto fields = plan.type.fields();
    plan.holder = relay_holder(plan.type);
    plan.secondRoot = second_root(world, plan.type);
    plan.hasMandatory = std::ranges::any_of(fields, mandatory_in_root);
    plan.hasDefaults = std::ranges::any_of(fields, has_default);
    if (fields.empty()) return;
    // One name for each field, in the same order, so that an index from find_field() fits both.
    // The holder keeps its place with a lacking name.
    auto* names = static_cast<ElementName*>(lasting_room(world, fields.size() * sizeof(ElementName)));
    plan.fieldNames = names;
    for (const FieldRecord& field : fields)
        new (names++)
            ElementName(world, &field == plan.holder ? nullptr : component_name(world.schema, field));
}

void plan_items(World& world, Plan& plan) {
    const TypeRef element = plan.type.element();
    // The form depends on what an item shows through an open type. When that is none, the item
    // still gets an element of its own.
    const TypeRef seen = seen_through(world, element);
    if (seen && seen.kind() == Kind::Null) {
        plan.itemForm = ItemForm::Null;
        plan.itemName = {world, item_name(world, seen.record())};
    } else if (seen && _zeq_xmlCategoryOf(seen.kind()) != XmlCategory::Delimited) {
        plan.itemForm = ItemForm::Bare;
    } else if (const uint64_t number = plan.type->universalTag) {
        // In a list, universalTag holds the number of the item's identifier, counted from 1: 7
        // means field 6, and 0 means that there is none.
        plan.itemIdentifier = &world.schema.field(static_cast<unsigned>(number - 1));
        plan.itemName = {world, component_name(world.schema, *plan.itemIdentifier)};
    } else {
        plan.itemName = {world, item_name(world, element.record())};
    }
}

// False only means that each value must be looked at: a string or a list can be empty.
bool always_has_content(const Plan& plan) {
    if (plan.family == Family::Components) return plan.hasMandatory && !has_additions(plan.type.record());
    return plan.family == Family::Integer || plan.family == Family::Enumerated ||
           plan.family == Family::Boolean || plan.family == Family::Real || plan.family == Family::Choice;
}

}  // namespace

// For "ab" the text is "<ab></ab>": the first 4 octets are the start tag, the other 5 the end tag.
// The zeros behind it let kBlock octets be read from the start of either.
ElementName::ElementName(World& world, const char* name) {
    if (!name || !*name) return;
    const size_t size = strlen(name);
    const size_t room = 2 * size + sizeof "<></>" + kBlock;
    auto* const tags = static_cast<char*>(memset(lasting_room(world, room), 0, room));
    char* end = tags;
    for (const char* const piece : {"<", name, "></", name, ">"}) end = stpcpy(end, piece);
    tags_ = tags;
    size_ = size;
}

Plan Plans::work_out(const TypeRef& type) {
    Plan plan;
    plan.type = type;
    plan.family = type.family();
    const char* const name = xml_type_name(world_, type.record());
    plan.name = {world_, name};
    const char* const listed = item_name(world_, type.record());
    // Names at one address share their tags; equal texts at two addresses only cost a second copy.
    plan.listedName = listed == name ? plan.name : ElementName(world_, listed);
    plan.hasUserFlags = UserEncoding::may_concern(type.record());
    plan.plainLimit = plain_limit(type);
    // The kind serves as a bit number here, so it must stay below 32.
    if (plan.plainLimit && !plan.hasUserFlags) plan.plainKind = 1u << type->kind;
    if (plan.family == Family::Components || plan.family == Family::Choice) plan_fields(world_, plan);
    if (plan.family == Family::SetOf || plan.family == Family::SequenceOf) plan_items(world_, plan);
    // Has to come after plan_fields(), which sets the hasMandatory that it reads.
    plan.hasContent = always_has_content(plan);
    return plan;
}

bool names_type(const World& world, std::string_view tag, const char* name, const TypeRef& type) {
    if (!name) return false;
    if (tag == name) return true;
    const std::string_view first = name;
    const TypeRef seen = seen_through(world, type);
    // The second spellings hold only for a type that is a character string, directly or through an
    // open type.
    if (!seen || seen.family() != Family::CharString) return false;
    // X.680 14.2, table 4; and what encoders have called a UTF8String by the way it was stored.
    return (first == "OID-IRI" && tag == "OID_IRI") ||
           (first == "RELATIVE-OID-IRI" && tag == "RELATIVE_OID_IRI") ||
           (first == "UTF8String" && tag == "UniversalString" && seen.kind() == Kind::UniversalString);
}

// Passes through open types inside open types, and gives none as soon as one of them leads to no
// PDU.
TypeRef seen_through(const World& world, TypeRef type) {
    while (type && is_fixed_open_type(type.kind())) type = find_pdu(world, type->first, true);
    return type;
}

}  // namespace qorvun::xer
