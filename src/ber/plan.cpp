#include "ber/plan.h"

#include <algorithm>

#include "ber/tags.h"
#include "model/value.h"

namespace qorvun::ber {

namespace {

using Form = Plan::Form;

// Tables list the root of a SET in the order of its tags (X.690 10.3), but an untagged component has none.
bool lies_sorted(const TypeRef& set) {
    int earlier = -1;
    for (const FieldRecord& field : set.fields()) {
        const std::span<const uint16_t> tags = set.schema().type(field.type).tags();
        if (tags.empty() || tags[0] <= earlier) return false;
        earlier = tags[0];
    }
    return true;
}

Form form_of(const TypeRef& type, bool sorts) {
    switch (type.kind()) {
        case Kind::Set:
            if (sorts && !lies_sorted(type)) return Form::Other;
            [[fallthrough]];
        case Kind::Sequence:
            return has_additions(type.record()) || relay_holder(type) ? Form::Other : Form::Record;
        case Kind::SetOfInline:
        case Kind::SetOfPointer:
            return sorts ? Form::Other : Form::Array;
        case Kind::SequenceOfInline:
        case Kind::SequenceOfPointer:
            return Form::Array;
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
        case Kind::CharsTerminated:
            return Form::Terminated;
        default:
            return Form::Other;
    }
}

// Texts whose characters follow further rules.
bool follows_rules(const TypeRecord& type) {
    switch (type.universalTag) {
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
    uint64_t limit = form == Form::Terminated ? kUsualLength + 1 : kUsualLength;
    if (bounded(type)) limit = std::min(limit, type.bound);
    if (behind_pointer(type)) return limit;
    if (form == Form::Terminated) limit = std::min(limit, type.valueSize);
    if (form == Form::OctetsInPlace) limit = std::min(limit, type.valueSize - type.dataOffset);
    return limit;
}

// Whether the fields that the form reads and writes are such that a plan can tell of them.
bool has_usual_fields(const TypeRecord& type, Form form) {
    const bool isCounted = form == Form::Octets || form == Form::OctetsInPlace;
    if (isCounted && (refers_to_input(type) || type.dataOffset > UINT8_MAX)) return false;
    return is_field_width(type.fieldWidth) || !(isCounted || form == Form::Integer || form == Form::Unsigned);
}

bool is_flat(const TypeRef& record) {
    return std::ranges::all_of(record.fields(), [&](const FieldRecord& field) {
        return mandatory_in_root(field) && form_of(record.schema().type(field.type), false) >= Form::Integer;
    });
}

Plan plan_of(const TypeRef& type, bool sorts) {
    const TypeRecord& record = type.record();
    const std::span<const uint16_t> tags = type.tags();
    const Form form = form_of(type, sorts);
    const bool isText = traits_of(type.kind()).family == Family::CharString;
    const bool isConstructed = form == Form::Record || form == Form::Array;
    const bool shortTags =
        std::ranges::all_of(tags, [](uint16_t tag) { return tag_number(tag) < kLongForm; });
    if (tags.empty() || tags.size() > 2 || !shortTags || (isText && follows_rules(record)) ||
        !has_usual_fields(record, form))
        return {.form = Form::Other};

    return {.form = form,
            .behindPointer = behind_pointer(record),
            .isUtf8 = isText && record.universalTag == kUtf8String,
            .isFlat = form == Form::Record && is_flat(type),
            .fieldWidth = static_cast<uint8_t>(record.fieldWidth),
            .identifier = short_identifier(tags.back(), isConstructed),
            .outerIdentifier = tags.size() == 2 ? short_identifier(tags[0], true) : uint8_t{0},
            .dataOffset = static_cast<uint8_t>(record.dataOffset),
            .limit = static_cast<uint8_t>(limit_of(record, form))};
}

}  // namespace

void Plans::work_out(const Schema& schema, unsigned type) {
    const Plan plan = plan_of(schema.type(type), manner_ == Manner::Sorting);
    const bool isPrimitive = plan.form >= Form::Integer && !plan.outerIdentifier;
    const bool isUsual = manner_ == Manner::Primitives ? isPrimitive : manner_ != Manner::Nothing;
    plans_[type] = isUsual ? plan : Plan{.form = Form::Other};
}

}  // namespace qorvun::ber
