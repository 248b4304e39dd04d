// Which values are written as an empty-element tag (X.693 9.1.4), and which may not be empty at all.
#include "codec/components.h"
#include "codec/contained.h"
#include "core/call.h"
#include "values/oid/oid_iri.h"
#include "xer/encoder.h"
#include "xml/empty_values.h"

namespace qorvun::xer {

// Answers whether the value is written as an empty-element tag, and ends the call for a value that
// has to have content but lacks it. write_user_text calls it for the refusals alone.
bool Encoder::_isEmptyVal(Frame& frame, const Plan& plan, const ValueRef& value) {
    if (plan.type.traits().segment != Kind::Skipped) return false;  // which no handler takes
    switch (plan.family) {
        case Family::Null:
            return true;
        case Family::Components:
            return has_no_components(frame, plan, value);
        case Family::SetOf:
        case Family::SequenceOf:
            return are_none(Elements(value));
        case Family::CharString:
            return has_no_characters(value);
        case Family::OctetString:
            return is_absent(string_of(value));
        case Family::BitString: {
            const StringView bits = string_of(value);
            // Trailing zero bits mean nothing where bits are named, so 000 is as empty as a string
            // without bits.
            return is_absent(bits) || are_unset_named_bits(value, bits);
        }
        case Family::Contained:
            return has_no_contents(value);
        case Family::OpenType:
            return has_empty_contents(value);
        // In this family and the three after it an empty value is an error: the answer is false or
        // the call fails, but no empty tag results.
        case Family::Any:
            if (is_absent(string_of(value))) fail(world_, Row::AnyEmpty);
            return false;
        case Family::HugeInteger:
            if (is_absent(string_of(value))) fail(world_, Row::ValueMisencoded);
            return false;
        case Family::Arcs:
            if (are_none(Arcs(value))) fail(world_, Row::BadOidValue, 0);
            return false;
        case Family::EncodedOid:
            if (is_absent(string_of(value))) fail(world_, Row::BadOidValue, 0);
            return false;
        default:
            return false;
    }
}

bool Encoder::has_no_components(Frame& frame, const Plan& plan, const ValueRef& value) {
    const TypeRecord& type = plan.type.record();
    // This comes before the early return below, so that the additions are checked even when a
    // mandatory component already settles the answer.
    if (extensible(type) && has_additions(type)) check_additions(world_, frame, value);
    if (plan.hasMandatory) return false;
    const unsigned defaultsEnd = end_of_written_defaults(plan, value);
    for (const Component component : Components(value)) {
        const FieldRecord& field = *component.field;
        if (is_sent(world_.schema, field, value.place, type.fieldWidth)) return false;
        // These are the absent defaults that encode_unusual writes, and the two conditions have to
        // agree, or a SEQUENCE with such a default would shrink to an empty tag. Numbers begin at
        // 1 and indexes at 0: an end of 3 covers indexes 0 to 2 there and numbers 1 to 3 here.
        if (canonical_ && has_default(field) &&
            (!extension_addition(field) || component.number <= defaultsEnd))
            return false;
    }
    return true;
}

bool Encoder::has_no_characters(const ValueRef& value) {
    if (!is_empty_text(value)) return false;
    if (value.type.kind() == Kind::CharsPadded) return true;
    const TypeRecord& type = value.type.record();
    const bool isAbsolute = type.universalTag == kOidIri;
    // NOCONSTRAIN spares only the absolute form this check; the relative one is checked
    // regardless.
    if ((isAbsolute && checking_) || type.universalTag == kRelativeOidIri)
        _zeq_check_oid_iri(world_, "", isAbsolute);
    return true;
}

// Of a string with a contents constraint.
bool Encoder::has_no_contents(const ValueRef& value) {
    const ContainedRef contained(value);
    const ValueRef string = contained.string();
    // A decoded value may still encode to nothing, but that shows only in encode_contained_string,
    // which then writes the empty tag itself.
    if (!is_absent(string_of(string)) || (contained.has_decoded() && *contained.decoded_slot())) return false;
    check_empty_contents(world_, contained);
    return true;
}

// Of an open type. One with fixed contents shares its element with them.
bool Encoder::has_empty_contents(const ValueRef& value) {
    const OpenTypeRef open(value);
    if (open.encoding() && open.length()) return false;
    if (!is_fixed_open_type(value.type.kind())) {
        // Neither an encoding nor a decoded value is there, so no element could be written inside
        // the open type's own.
        if (!open.decoded()) fail(world_, Row::OpenTypeEmpty);
        return false;
    }
    const TypeRef type = find_pdu(world_, value.type->first, true);
    // False leaves the refusal to encode_deferred, which names the reason.
    if (!type || !open.decoded() || !(flags_ & IGNORE_DEFER_DECODING)) return false;
    const ValueRef contents = ValueRef{type, open.decoded()}.follow();
    Frame frame(world_, &type.record());
    // A decoded SEQUENCE without components makes the open type's own element empty. The contents
    // get a frame of their own type, as has_no_components may check their additions with it.
    return contents.place && _isEmptyVal(frame, plans_.of(type), contents);
}

}  // namespace qorvun::xer
