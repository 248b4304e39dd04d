// Types are followed only where they lie in place, never through a pointer: so this ends for recursive ones.
#include "core/memory/holdings.h"

namespace qorvun {

namespace {

using Form = Holding::Form;

Form form_in_place(const TypeRef& type);

// The pointer test comes first: a value behind a pointer needs its address released whatever it
// contains, so its type needs no look.
bool holds_memory(const TypeRef& type) {
    return behind_pointer(type.record()) || form_in_place(type) != Form::None;
}

// An information object shares some of its fields with other objects.
bool belongs_to_value(const TypeRef& parent, const FieldRecord& field) {
    if (removed(field)) return false;
    if (parent.kind() != Kind::InfoObject) return true;
    const bool isObjectList =
        parent.schema().type(field.type).kind() == Kind::InfoObject && in_addition_group(field);
    return !(field.flags & ZEQ_FIELD_ADDITION) && !isObjectList;
}

bool any_field_holds_memory(const TypeRef& type) {
    return std::ranges::any_of(type.fields(), [&](const FieldRecord& field) {
        return belongs_to_value(type, field) && holds_memory(type.schema().type(field.type));
    });
}

Form form_in_place(const TypeRef& type) {
    const KindTraits& traits = type.traits();
    switch (traits.family) {
        case Family::Unused:
            if (type.kind() == Kind::TypeField) return Form::None;
            if (type.kind() != Kind::InfoObject) return Form::Unknown;
            [[fallthrough]];
        case Family::Components:
        case Family::Choice:
            return any_field_holds_memory(type) ? Form::Parts : Form::None;
        case Family::SetOf:
        case Family::SequenceOf:
            // An array in place is itself no memory to free, so it counts only through its
            // elements. One behind a pointer counts even when its elements are plain numbers.
            if (traits.storage == Storage::Inline)
                return holds_memory(type.element()) ? Form::ArrayInPlace : Form::None;
            return traits.storage == Storage::Pointer ? Form::Array : Form::Nodes;
        case Family::OpenType:
            return Form::OpenType;
        case Family::Contained:
            return Form::Contained;
        case Family::Real:
            return type.kind() == Kind::RealMixed ? Form::MixedReal : Form::None;
        case Family::EncodedOid:
            return oid_in_place(type.record()) ? Form::None : Form::Piece;
        default:
            if (linked(type.record())) return Form::Segments;
            if (traits.storage != Storage::Pointer) return Form::None;
            return refers_to_input(type.record()) ? Form::Octets : Form::Piece;
    }
}

// The offset is that of the value, except for these three forms, whose address lies dataOffset
// further in: a value at 16 with a dataOffset of 8 gives 24.
Holding in_place(const Schema& schema, unsigned index, uint64_t offset) {
    const TypeRef type = schema.type(index);
    const Form form = form_in_place(type);
    if (form == Form::Piece || form == Form::Octets || form == Form::Array) offset += type->dataOffset;
    return {.form = form, .type = static_cast<uint16_t>(index), .offset = offset};
}

// The same where a parent holds it.
Holding in_parent(const Schema& schema, unsigned index, uint64_t offset) {
    Holding holding = in_place(schema, index, offset);
    if (!behind_pointer(schema.type(index).record())) return holding;
    // Only the address lies in the parent. When the target holds nothing further, freeing it is
    // enough, hence Piece; otherwise it must be looked into as well.
    holding.form = holding.form == Form::None ? Form::Piece : Form::Pointer;
    // Takes back the dataOffset that in_place may have added, which applies inside the target and
    // not to the address here.
    holding.offset = offset;
    return holding;
}

Holding of_component(const TypeRef& parent, const FieldRecord& field, uint64_t parentOffset) {
    const Schema& schema = parent.schema();
    const TypeRecord& type = schema.type(field.type).record();
    Holding holding = in_parent(schema, field.type, parentOffset + field.offset);
    if (can_be_absent(field) && field.presence >= 0) {
        const auto bit = static_cast<unsigned>(field.presence);
        holding.presenceOctet = parentOffset + presence_octet(bit, parent->fieldWidth);
        // Presence bits count from the top of each octet: bit 10 is the third of its octet, so the
        // mask is 0x80 >> 2, or 0x20.
        holding.presenceMask = static_cast<uint8_t>(0x80 >> bit % 8);
    }
    // Only a component that is represented by an address can point to the DEFAULT's own memory.
    // is_own compares with this address, so that a release leaves the control table alone.
    if (has_default(field) && (behind_pointer(type) || linked(type)))
        holding.shared = load<const void*>(default_of(schema, field).place);
    holding.isGuarded = holding.presenceMask || holding.shared;
    return holding;
}

// Opens records that lie in place, so that their fields count as holdings of the outer value. A
// guarded record is visited whole, since a holding has room for one guard only and its fields
// would lose the record's. A CHOICE stays whole too, because its selector must be read first.
void list(const Schema& schema, const Holding& holding, HoldingVisitor visit, void* state) {
    if (holding.form == Form::None) return;
    const TypeRef type = schema.type(holding.type);
    const bool isOwnRecord = holding.form == Form::Parts && type.family() != Family::Choice;
    if (!isOwnRecord || holding.isGuarded) return visit(holding, state);
    for (const FieldRecord& field : type.fields())
        if (belongs_to_value(type, field))
            list(schema, of_component(type, field, holding.offset), visit, state);
}

}  // namespace

void list_holdings(const Schema& schema, unsigned index, HoldingVisitor visit, void* state) {
    const TypeRef type = schema.type(index);
    const Holding itself = in_place(schema, index, 0);
    // Only a CHOICE at the top is split into alternatives, and one in which nothing holds memory
    // gets no visits at all.
    if (type.family() != Family::Choice || itself.form == Form::None)
        return list(schema, itself, visit, state);
    // A removed alternative still gets an empty holding, so the nth visit belongs to the nth
    // alternative. All of them start at the same dataOffset.
    for (const FieldRecord& field : type.fields())
        visit(removed(field) ? Holding{} : in_parent(schema, field.type, type->dataOffset), state);
}

}  // namespace qorvun
