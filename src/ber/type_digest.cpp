/*
 * Condenses a type of the control table into the few octets that coding a usual value takes. The
 * kind gives the form, the tag list gives ready identifier octets, and the storage gives the limit
 * up to which a string counts as usual. Types that don't fit this scheme get the form Other, which
 * sends each of their values to the closer look.
 */
#include "ber/type_digest.h"

#include <algorithm>

#include "ber/tags.h"
#include "model/value.h"

namespace qorvun {

namespace {

using Form = TypeDigest::Form;

Form form_of(const TypeRef& type) {
    switch (type.kind()) {
        case Kind::Set:
        case Kind::Sequence:
            // Whether additions or relayed extensions are there differs from value to value, so no
            // fixed form covers such records.
            if (has_additions(type.record()) || relay_holder(type)) return Form::Other;
            return type.kind() == Kind::Set ? Form::Set : Form::Sequence;
        case Kind::Integer:
        case Kind::Enumerated:
            return Form::Integer;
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

// The smallest of the usual length, the bound and, for strings stored in place, the room there.
// Without a bound, a terminated text of 21 octets gets 21, its NUL included; octets in place with
// a value size of 34 and data at offset 2 get 32.
uint64_t limit_of(const TypeRecord& type, Form form) {
    uint64_t limit = form == Form::Terminated ? kUsualLength + 1 : kUsualLength;
    if (bounded(type)) limit = std::min(limit, type.bound);
    if (behind_pointer(type)) return limit;
    if (form == Form::Terminated) limit = std::min(limit, type.valueSize);
    if (form == Form::OctetsInPlace) limit = std::min(limit, type.valueSize - type.dataOffset);
    return limit;
}

}  // namespace

TypeDigest digest_of(const TypeRef& type) {
    const TypeRecord& record = type.record();
    const std::span<const uint16_t> tags = type.tags();
    const Form form = form_of(type);
    const bool isText = traits_of(type.kind()).family == Family::CharString;
    const bool isConstructed = form == Form::Set || form == Form::Sequence;
    const bool shortTags =
        std::ranges::all_of(tags, [](uint16_t tag) { return tag_number(tag) < kLongForm; });
    // A digest has room for two identifiers of one octet each, and short_identifier() is right
    // only for numbers below 31.
    if (tags.empty() || tags.size() > 2 || !shortTags || (isText && follows_rules(record)))
        return {.form = Form::Other};

    // The outer identifier is constructed, so it is never 0, which means none. The tag words
    // 0x8001 and 0x0002 of an INTEGER give A1 outside and 02 inside.
    return {.form = form,
            .behindPointer = behind_pointer(record),
            .isUtf8 = isText && record.universalTag == kUtf8String,
            .fieldWidth = static_cast<uint8_t>(record.fieldWidth),
            .identifier = short_identifier(tags.back(), isConstructed),
            .outerIdentifier = tags.size() == 2 ? short_identifier(tags[0], true) : uint8_t{0},
            .dataOffset = record.dataOffset,
            .limit = static_cast<uint16_t>(limit_of(record, form))};
}

}  // namespace qorvun
