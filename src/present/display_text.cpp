// The texts that functions of the application get to show a value their own way. They are stricter notation
// than printed values: nothing is cut, quotation marks are doubled, and numbers have no names.
#include "present/display_text.h"

#include "core/world.h"
#include "present/character_runs.h"
#include "present/notation.h"
#include "qorvun/present.h"
#include "values/huge_integer.h"
#include "values/oid/object_identifier.h"

using namespace qorvun;

namespace {

bool write_huge(const ValueRef& value, TextRoom& text) {
    constexpr size_t kLongestDecimal = 9;
    const StringView string = readable_string(value);
    const HugeInteger octets = octets_of(string);
    if (octets.empty()) return false;
    const bool isUnsigned = value.type->bound == 0;
    const bool startsWithSign = octets[0] == 0x00 || octets[0] == 0xFF;
    if (octets.size() < kLongestDecimal || (octets.size() == kLongestDecimal && startsWithSign)) {
        char room[decimal_room(kLongestDecimal)];
        text.add(write_huge_decimal(octets, isUnsigned, room));
        return true;
    }
    text.add("0x");
    for (const uint8_t octet : octets.subspan(octets[0] == 0xFF && !isUnsigned)) {
        constexpr std::string_view kDigits = "0123456789abcdef";
        text.add(kDigits[octet >> 4]);
        text.add(kDigits[octet & 15]);
    }
    return true;
}

void write_bits(const ValueRef& value, TextRoom& text) {
    const bool isZero = value.type.kind() == Kind::BitsInInteger &&
                        zeq_get_uint(value.place, static_cast<unsigned>(value.type->valueSize)) == 0;
    if (isZero)
        text.add("''B");
    else
        add_bits(text, readable_string(value));
}

bool write_oid(const ValueRef& value, TextRoom& text) {
    const StringView string = readable_string(value);
    const OidOctets contents = octets_of(string);
    if (contents.empty()) return false;
    const OidKind kind = value.type.kind() == Kind::OidEncoded ? OidKind::Absolute : OidKind::Relative;
    TextRoom measured({});
    if (write_oid_text(contents, kind, OidNotation::Braces, measured) == OidResult::Success)
        write_oid_text(contents, kind, OidNotation::Braces, text);
    else
        add_octets(text, contents);
    return true;
}

// ---- characters

void write_quoted(const StringView& string, TextRoom& text) {
    text.add('"');
    for (const uint8_t character : octets_of(string)) {
        if (character == '"') text.add('"');
        text.add(static_cast<char>(character));
    }
    text.add('"');
}

void write_characters(const StringView& string, TextRoom& text) {
    const auto each_character = [&](auto visit) {
        for (uint64_t i = 0; i < string.count; ++i)
            visit(static_cast<uint32_t>(zeq_get_uint(string.octets() + i * string.unit, string.unit)));
    };
    const auto form = string.unit == 1 ? LoneCharacter::Tuple : LoneCharacter::Quadruple;
    BraceRule braces;
    each_character([&](uint32_t character) { braces.see(character); });
    if (braces.needs_braces()) text.add('{');
    CharacterRuns runs(text, {.comma = ",", .doublesQuotes = true});
    each_character([&](uint32_t character) { runs.add(character, form); });
    runs.finish();
    if (string.count == 0) text.add("\"\"");
    if (braces.needs_braces()) text.add('}');
}

// Types whose alphabets hold more than printable characters.
bool has_control_characters(const TypeRef& type) {
    constexpr uint64_t kTypes[] = {20, 21, 22, 25, 27};  // Teletex, Videotex, IA5, Graphic, General
    return type.traits().unit > 1 || std::ranges::count(kTypes, type->universalTag);
}

// False for kinds without a text, and for values without contents where there must be some.
bool write_value(const ValueRef& value, TextRoom& text) {
    const TypeRef& type = value.type;
    if (type.traits().segment != Kind::Skipped) return false;
    switch (type.family()) {
        case Family::Integer:
        case Family::Enumerated:
            return add_number(text, value), true;
        case Family::Null:
            return text.add("NULL"), true;
        case Family::Boolean:
            return text.add(*value.place ? "TRUE" : "FALSE"), true;
        case Family::BitString:
            return write_bits(value, text), true;
        case Family::OctetString:
        case Family::Any:
            return add_octets(text, octets_of(readable_string(value))), true;
        case Family::HugeInteger:
            return write_huge(value, text);
        case Family::CharString:
            has_control_characters(type) ? write_characters(readable_string(value), text)
                                         : write_quoted(readable_string(value), text);
            return true;
        case Family::Arcs:
            return add_arcs(text, Arcs(value)), true;
        case Family::EncodedOid:
            return write_oid(value, text);
        case Family::UsefulTime: {
            const auto time = load<TimeStruct>(value.place);
            return add_time(text, time, type.kind() == Kind::UtcTime, time.utc != 0), true;
        }
        default:
            return false;
    }
}

}  // namespace

char* GetDisplayValueOfSimpleType(ZeqGlobal* record, TypeRecord* type, void* value) {
    const World* const world = world_of(record);
    if (!world || !type || !value) return nullptr;
    const ValueRef source{{world->schema, type}, static_cast<uint8_t*>(value)};
    if (source.type.family() == Family::Real)
        return world->floatDisplayFn ? world->floatDisplayFn(record, type, value) : nullptr;
    return new_text(record, [&](TextRoom& text) { return write_value(source, text); });
}
