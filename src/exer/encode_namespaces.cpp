// A look over the whole value, before anything is written, for the namespaces that the outermost element
// declares. What it overlooks is declared where it is needed, and what is wrong is refused when it is
// written.
#include "codec/components.h"
#include "core/call.h"
#include "exer/encoder.h"
#include "xml/empty_values.h"

namespace qorvun::exer {

// Returns whether other values of the type may use other namespaces; if not, one item stands for a whole
// list.
bool Encoder::_zeq_eex_coll_ns_decl(const ValueRef& held, const ExerTypeInfo& description, bool isAttribute) {
    // Marks the value's own namespace, then goes down into whatever it holds. Nothing is written
    // here, and an absent value marks nothing.
    const ValueRef value = held.follow();
    if (!value.place) return false;
    prefixes_.mark(description.namespaceIndex, isAttribute);
    // Once every namespace is marked there is nothing left to find, and false also ends the loops
    // over the lists further out.
    if (prefixes_.all_marked()) return false;
    switch (value.type.family()) {
        case Family::Components:
            return collect_from_components(value, description);
        case Family::Choice: {
            const Alternative alternative = selected(value);
            if (!alternative.field || removed(*alternative.field)) return false;
            // Alternatives are numbered from 1: number 1 is index 0.
            const unsigned index = alternative.number - 1;
            if (index != alternative_at(description, 0) && needs_type_attribute(description, index))
                prefixes_.mark(description_.root().xsiNamespaceIndex);
            // The result is dropped on purpose: another item may select another alternative, so a
            // CHOICE varies whatever this one holds.
            _zeq_eex_coll_ns_decl(alternative.value, info(*alternative.field));
            return true;
        }
        case Family::SetOf:
        case Family::SequenceOf: {
            const Elements items(value);
            uint64_t left = size_limit(value, checking_);
            if (items.in_array() && items.count() > left) return false;
            // An empty list shows nothing of what its items may use, so it counts as varying and
            // the list around it goes on to its next item.
            bool varies = are_none(items);
            for (const ValueRef item : items) {
                // Stops at the size limit or at the first item that can't vary. For a list of 1000
                // INTEGER values the first item returns false, so one look is enough. A linked
                // list is bounded by the count in left, as its length isn't known beforehand.
                if (left-- == 0 || !_zeq_eex_coll_ns_decl(item, description_.info(item.type.index()))) break;
                varies = true;
            }
            return varies;
        }
        case Family::OpenType:
            if (const OpenTypeRef open(value); value.type.kind() == Kind::OpenType)
                collect_from_pdu(open.pdu_number(), open.decoded());
            return false;
        case Family::Contained:
            if (const ContainedRef contained(value); contained.has_decoded())
                collect_from_pdu(contained.pdu_number(), *contained.decoded_slot());
            return false;
        default:
            return false;
    }
}

bool Encoder::collect_from_components(const ValueRef& value, const ExerTypeInfo& description) {
    const unsigned nil = nil_component(description), anyAttributes = any_attributes_component(description);
    const std::span<const FieldRecord> fields = value.type.fields();
    bool varies = has(description, ZEQ_EXER_USE_NIL);
    // Starts behind the special components, which are not looked into here.
    for (unsigned i = special_components(description); i < fields.size(); ++i) {
        const FieldRecord& field = fields[i];
        if (removed(field) || i == anyAttributes) continue;
        if (is_sent(world_.schema, field, value.place, value.type->fieldWidth)) {
            // The only call that passes on whether the value is an attribute; other values are
            // marked as elements.
            varies |= _zeq_eex_coll_ns_decl(component(value, field), info(field),
                                            has(info(field), ZEQ_EXER_ATTRIBUTE));
        } else {
            varies = i != nil;
            // An absent nil component is shown by the nil attribute, which belongs to the xsi
            // namespace.
            if (i == nil) prefixes_.mark(description_.root().xsiNamespaceIndex);
        }
    }
    return varies;
}

void Encoder::collect_from_pdu(int64_t pdunum, uint8_t* value) {
    // An unknown PDU number or a missing value is passed over without an error, because this look
    // must not refuse anything.
    const TypeRef type = find_pdu(world_, pdunum, true);
    if (type && value) _zeq_eex_coll_ns_decl({type, value}, description_.pdu_info(pdunum, type));
}

}  // namespace qorvun::exer
