// Names follow from a kind's family; strings and times are told apart by their universal tags.
#include "xml/type_names.h"

#include "core/call.h"
#include "core/user_functions.h"

namespace qorvun {

namespace {

// Strings in segments have no XML form.
bool has_xml_form(const KindTraits& traits) {
    return traits.family != Family::Unused && traits.segment == Kind::Skipped;
}

const char* time_name(uint64_t universalTag) {
    constexpr uint64_t kTime = 14, kDate = 31;
    constexpr const char* kFromDateOn[] = {"DATE", "TIME_OF_DAY", "DATE_TIME", "DURATION"};
    if (universalTag == kTime) return "TIME";
    // The subtraction is unsigned, so a tag below 31 wraps to a huge number and the one comparison
    // rejects it too. Tag 33 gives index 2, DATE_TIME; tag 35 gives null.
    return universalTag - kDate < std::size(kFromDateOn) ? kFromDateOn[universalTag - kDate] : nullptr;
}

// Null means that the type has no XML name, which callers must expect. Families whose XML name
// needs underscores or depends on the kind are spelled out; the rest share zeq_typename().
const char* built_in_name(const TypeRecord& type) {
    const auto kind = static_cast<Kind>(type.kind);
    const KindTraits& traits = traits_of(kind);
    if (!has_xml_form(traits)) return nullptr;
    switch (traits.family) {
        case Family::BitString:
            return "BIT_STRING";
        case Family::OctetString:
            return "OCTET_STRING";
        case Family::Arcs:
        case Family::EncodedOid:
            return kind == Kind::RelativeOidEncoded ? "RELATIVE_OID" : "OBJECT_IDENTIFIER";
        case Family::Components:
            return kind == Kind::Set ? "SET" : "SEQUENCE";
        case Family::SetOf:
            return "SET_OF";
        case Family::SequenceOf:
            return "SEQUENCE_OF";
        case Family::OpenType:
            return "OPEN_TYPE";
        case Family::IsoTime:
            return time_name(type.universalTag);
        default:
            return zeq_typename(type);
    }
}

}  // namespace

const char* _zeq_xerTypeName(const World& world, const TypeRecord& type) {
    const auto kind = static_cast<Kind>(type.kind);
    // Such a type goes by the name of the type it holds, and has none if find_pdu() doesn't know
    // it.
    if (is_fixed_open_type(kind)) {
        const TypeRef contents = find_pdu(world, type.first, true);
        return contents ? xml_type_name(world, contents.record()) : nullptr;
    }
    // Here type.first is the index of a field, not a PDU as above. The field's type gives its
    // built-in name, even if it has one of its own.
    if (kind == Kind::Contained)
        return built_in_name(world.type(world.schema.field(type.first).type).record());
    return built_in_name(type);
}

const char* item_name(const World& world, const TypeRecord& type) {
    constexpr unsigned kItemNameFlag = 6;
    // Without an entry of its own for this flag, an item is named like any other value of its
    // type.
    if (!has_own_entry(world, type.name, kItemNameFlag)) return xml_type_name(world, type);
    const auto chosen = zeqGetUserFunction<const char*>(world, type.name, kItemNameFlag);
    // An entry that holds null asks for the built-in name, so the type's own name is passed over.
    return chosen ? chosen : _zeq_xerTypeName(world, type);
}

// For messages only: the fallback may be a name that can't stand in a tag.
const char* name_in_message(const World& world, const TypeRecord& type) {
    const char* const name = xml_type_name(world, type);
    return name ? name : zeq_typename(type);
}

// The four families listed are decided before has_xml_form() is asked, so they are ValueList in
// any case. Only the others can end up as None.
XmlCategory _zeq_xmlCategoryOf(Kind kind) {
    const KindTraits& traits = traits_of(kind);
    switch (traits.family) {
        case Family::Boolean:
        case Family::Enumerated:
        case Family::Null:
        case Family::Choice:
            return XmlCategory::ValueList;
        default:
            return has_xml_form(traits) ? XmlCategory::Delimited : XmlCategory::None;
    }
}

}  // namespace qorvun
