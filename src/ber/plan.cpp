/*
 * Decides whether values of a type can take the short ways of the encoder or decoder, and
 * condenses what these need into a small plan. plan_of() sorts the type into a form and answers
 * Form::Other for whatever the few fields of a plan cannot express, which leaves such values to
 * the general code. The two work_out() functions store the result under the type's index: the one
 * for encoders drops plans that the manner rules out, the one for decoders adds further facts,
 * even where the form is Other.
 */
#include "ber/plan.h"

#include <algorithm>

#include "ber/component_search.h"
#include "ber/tags.h"
#include "model/value.h"

namespace qorvun::ber {

namespace {

// Tables list the root of a SET in the order of its tags (X.690 10.3), but an untagged component has none.
bool lies_sorted(const TypeRef& set) {
    // Lets a first tag of 0 pass. Tags must rise strictly, so an equal one also counts as
    // unsorted.
    int earlier = -1;
    for (const FieldRecord& field : set.fields()) {
        const std::span<const uint16_t> tags = set.schema().type(field.type).tags();
        if (tags.empty() || tags[0] <= earlier) return false;
        earlier = tags[0];
    }
    return true;
}

// The order of the Form enumerators matters: encode_usual() and is_flat() take those from
// Form::Integer on as simple values. The manner affects only constructed kinds, CHOICE and ANY.
Form form_of(const TypeRef& type, Manner manner) {
    const bool sorts = manner == Manner::Sorting, decodes = manner == Manner::Decoding;
    switch (type.kind()) {
        case Kind::Set:
            if (sorts && !lies_sorted(type)) return Form::Other;
            [[fallthrough]];
        case Kind::Sequence:
            // Encoders leave records with additions or a relay holder to the general code;
            // decoders still treat them as records.
            return !decodes && (has_additions(type.record()) || relay_holder(type)) ? Form::Other
                                                                                    : Form::Record;
        case Kind::SetOfInline:
        case Kind::SetOfPointer:
            // DER orders the elements by their encodings, which exist only once they are written.
            return sorts ? Form::Other : Form::Array;
        case Kind::SequenceOfInline:
        case Kind::SequenceOfPointer:
            return Form::Array;
        case Kind::Choice:
            return decodes && type.tags().empty() ? Form::Choice : Form::Other;
        case Kind::Any:
            return decodes && type.tags().empty() ? Form::Any : Form::Other;
        case Kind::Integer:
        case Kind::Enumerated:
            return Form::Integer;
        case Kind::UnsignedInteger:
        case Kind::UnsignedEnumerated:
            return Form::Unsigned;
        case Kind::Boolean:
            return Form::Boolean;
        case Kind::Null:
            return Form::Null;
        case Kind::OctetsPointer:
        case Kind::CharsPointer:
            return Form::Octets;
        case Kind::OctetsInline:
        case Kind::CharsInline:
            return Form::OctetsInPlace;
        case Kind::OidEncoded:
        case Kind::RelativeOidEncoded:
            return oid_in_place(type.record()) ? Form::OctetsInPlace : Form::Octets;
        case Kind::CharsTerminated:
            return Form::Terminated;
        default:
            return Form::Other;
    }
}

// Texts whose characters follow further rules.
bool follows_rules(const TypeRef& type) {
    if (type.family() != Family::CharString) return false;
    switch (type->universalTag) {
        case kUtcTime:
        case kGeneralizedTime:
        case kOidIri:
        case kRelativeOidIri:
            return true;
        default:
            return false;
    }
}

uint64_t limit_of(const TypeRecord& type, Form form) {
    // The lowest ceiling wins, and encode_usual() returns a longer counted value unwritten. Octets
    // in place with a valueSize of 24 and a dataOffset of 4 get at most 20. Behind a pointer,
    // valueSize plays no part.
    uint64_t limit = form == Form::Terminated ? kUsualLength + 1 : kUsualLength;
    if (bounded(type) || form == Form::OctetsInPlace) limit = std::min(limit, type.bound);
    if (behind_pointer(type)) return limit;
    if (form == Form::Terminated) limit = std::min(limit, type.valueSize);
    if (form == Form::OctetsInPlace) limit = std::min(limit, type.valueSize - type.dataOffset);
    return limit;
}

// Whether the fields that the form reads and writes are such that a plan can tell of them.
bool has_usual_fields(const TypeRecord& type, Form form) {
    const bool isCounted = form == Form::Octets || form == Form::OctetsInPlace || form == Form::Any;
    if (isCounted && (refers_to_input(type) || type.dataOffset > UINT8_MAX)) return false;
    // Only forms that read a count or a number go by fieldWidth; for others, such as Boolean, any
    // width passes.
    return is_field_width(type.fieldWidth) || !(isCounted || form == Form::Integer || form == Form::Unsigned);
}

bool is_flat(const TypeRef& record) {
    // An empty record is flat. Manner::AsStored keeps ANY and CHOICE out for decoders too, as only
    // Manner::Decoding gives them forms of their own.
    return std::ranges::all_of(record.fields(), [&](const FieldRecord& field) {
        return mandatory_in_root(field) &&
               form_of(record.schema().type(field.type), Manner::AsStored) >= Form::Integer;
    });
}

Plan plan_of(const TypeRef& type, Manner manner) {
    const TypeRecord& record = type.record();
    const std::span<const uint16_t> tags = type.tags();
    const Form form = form_of(type, manner);
    const bool isUntagged = form == Form::Any || form == Form::Choice;
    const bool isConstructed = form == Form::Record || form == Form::Array;
    const bool shortTags =
        std::ranges::all_of(tags, [](uint16_t tag) { return tag_number(tag) < kLongForm; });
    // A plan has one octet each for an inner and an outer identifier, hence two tags at most and
    // short tag numbers only. Texts with further rules pass for decoders alone, whose plan notes
    // hasRules.
    if ((tags.empty() && !isUntagged) || tags.size() > 2 || !shortTags ||
        (follows_rules(type) && manner != Manner::Decoding) || !has_usual_fields(record, form))
        return {.form = Form::Other};

    // The last tag stands next to the contents. An INTEGER under an explicit [1] gets identifier
    // 02 and outerIdentifier A1, so begin_usual() turns 5 into A1 03 02 01 05. An outer identifier
    // is constructed and thus never 0, which leaves 0 free to mean none.
    return {.form = form,
            .behindPointer = behind_pointer(record),
            .isUtf8 = type.family() == Family::CharString && record.universalTag == kUtf8String,
            .isFlat = form == Form::Record && is_flat(type),
            .fieldWidth = static_cast<uint8_t>(record.fieldWidth),
            .identifier = tags.empty() ? uint8_t{0} : short_identifier(tags.back(), isConstructed),
            .outerIdentifier = tags.size() == 2 ? short_identifier(tags[0], true) : uint8_t{0},
            .dataOffset = static_cast<uint8_t>(record.dataOffset),
            .limit = static_cast<uint8_t>(limit_of(record, form))};
}

// ---- what decoders must know besides

// Whether a message that is cut right behind a value with two identifiers is an error of that value.
// Otherwise it is one of the next value.
bool ends_with_cut(const TypeRef& type, Form form) {
    const bool isPointed = behind_pointer(type.record()) && form != Form::Record && form != Form::Terminated;
    return isPointed || is_list(type) || type.family() == Family::EncodedOid || follows_rules(type) ||
           has_additions(type.record()) || relay_holder(type);
}

// Mandatory, OPTIONAL or with a DEFAULT, and nothing else.
bool is_plain(const FieldRecord& field) {
    constexpr unsigned kRoles =
        ZEQ_FIELD_DEFAULT | ZEQ_FIELD_ADDITION | ZEQ_FIELD_IN_GROUP | ZEQ_FIELD_REFERENCED;
    const unsigned role = field.flags & kRoles;
    return role <= ZEQ_FIELD_OPTIONAL || role == ZEQ_FIELD_DEFAULT;
}

uint16_t count_plain_components(const TypeRef& type) {
    if (type.family() != Family::Components) return 0;
    const std::span<const FieldRecord> fields = type.fields();
    // Only the leading run counts: plain, plain, addition, plain gives 2.
    return static_cast<uint16_t>(std::ranges::find_if_not(fields, is_plain) - fields.begin());
}

}  // namespace

template <>
void Plans<Plan>::work_out(unsigned index) {
    const Plan plan = plan_of(world_.type(index), manner_);
    // With indefinite lengths, even an outer tag around a simple value needs end-of-contents
    // octets, which begin_usual() does not write. So Manner::Primitives keeps only simple values
    // with a single identifier.
    const bool isPrimitive = plan.form >= Form::Integer && !plan.outerIdentifier;
    const bool isUsual = manner_ == Manner::Primitives ? isPrimitive : manner_ != Manner::Nothing;
    plans_[index] = isUsual ? plan : Plan{.form = Form::Other};
}

template <>
void Plans<DecodePlan>::work_out(unsigned index) {
    const TypeRef type = world_.type(index);
    const std::span<const uint16_t> tags = type.tags();
    DecodePlan plan{manner_ == Manner::Nothing ? Plan{.form = Form::Other} : plan_of(type, manner_)};
    // Where the form is Other, the plan holds no identifier and the octet is made from the first
    // tag, without the constructed bit. Untagged types and long tag numbers leave the field at its
    // initial value.
    if (!tags.empty() && tag_number(tags[0]) < kLongForm)
        plan.firstIdentifier = plan.outerIdentifier ? plan.outerIdentifier
                               : plan.identifier    ? plan.identifier
                                                    : short_identifier(tags[0], false);
    plan.hasRules = follows_rules(type);
    plan.endsWithCut = ends_with_cut(type, plan.form);
    plan.plainComponents = count_plain_components(type);
    plan.type = &type.record();
    if (type.kind() == Kind::Choice) plan.alternatives = alternatives_by_octet(world_, type);
    plans_[index] = plan;
}

}  // namespace qorvun::ber
