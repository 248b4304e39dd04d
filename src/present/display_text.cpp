// The texts that functions of the application get to show a value their own way. They are stricter notation
// than printed values: nothing is cut, quotation marks are doubled, and numbers have no names.
#include "present/display_text.h"

#include "core/world.h"
#include "model/constraints.h"
#include "present/character_runs.h"
#include "present/notation.h"
#include "qorvun/present.h"
#include "values/huge_integer.h"
#include "values/oid/object_identifier.h"

using namespace qorvun;

namespace {

// Writes decimal digits while the magnitude fits eight octets and hexadecimal beyond that. False
// means that the value has no octets.
bool write_huge(const World& world, const ValueRef& value, TextRoom& text) {
    constexpr size_t kLongestDecimal = 9;
    const StringView string = readable_string(world, value);
    const HugeInteger octets = octets_of(string);
    if (octets.empty()) return false;
    const bool isUnsigned = value.type->bound == 0;
    const bool startsWithSign = octets[0] == 0x00 || octets[0] == 0xFF;
    // A ninth octet is accepted only as a sign: 00 with eight more is written in decimal, while
    // nine octets that start with 01 become hexadecimal.
    if (octets.size() < kLongestDecimal || (octets.size() == kLongestDecimal && startsWithSign)) {
        char room[decimal_room(kLongestDecimal)];
        text.add(write_huge_decimal(octets, isUnsigned, room));
        return true;
    }
    text.add("0x");
    // The bool serves as the offset: one leading FF is left out of a signed value, while a leading
    // 00 is kept.
    for (const uint8_t octet : octets.subspan(octets[0] == 0xFF && !isUnsigned)) {
        constexpr std::string_view kDigits = "0123456789abcdef";
        text.add(kDigits[octet >> 4]);
        text.add(kDigits[octet & 15]);
    }
    return true;
}

// Whether the size has an upper bound that no later version can raise.
bool has_fixed_bound(const TypeRef& type) {
    if (!constrained(type.record()) && !has_per_bounds(type.record())) return false;
    // Only the first constraint in the list is looked at. If it is neither a size nor a PER range,
    // the bound is not taken for a size.
    const uint8_t first = constraint_list(type.schema(), type->constraints).front().kind;
    if (first != ZEQ_CK_SIZE && first != ZEQ_CK_PER_RANGE) return false;
    // The mark for extensibility can stand first inside a size constraint or directly in the list,
    // so a size is opened before its kind is compared.
    for (const ConstraintRecord& record : constraints_of(type))
        if ((record.kind == ZEQ_CK_SIZE ? inner_list(type.schema(), record).front() : record).kind ==
            ZEQ_CK_EXTENSIBLE)
            return false;
    // Both 0 and kNone count as no bound.
    return type->bound != 0 && type->bound != kNone;
}

// Bits without a count of their own fill their place, unless a constraint says how many they are.
void write_bits(const World& world, const ValueRef& value, TextRoom& text) {
    const TypeRef& type = value.type;
    // Bits held in an integer that is zero are written as an empty string of bits, whatever their
    // bound.
    const bool isZero = type.kind() == Kind::BitsInInteger &&
                        zeq_get_uint(value.place, static_cast<unsigned>(type->valueSize)) == 0;
    StringView bits = readable_string(world, value);
    // Such storage has no count beside the bits, so all bits of the place are shown: 32 for a
    // valueSize of 4. With a fixed bound the count from readable_string stands.
    if (type.traits().storage <= Storage::Fixed && !has_fixed_bound(type)) bits.count = 8 * type->valueSize;
    // Must follow the line above, which would otherwise set the count of a zero value again.
    if (isZero) bits.count = 0;
    add_bits(text, bits);
}

bool write_oid(const World& world, const ValueRef& value, TextRoom& text) {
    const StringView string = readable_string(world, value);
    const OidOctets contents = octets_of(string);
    if (contents.empty()) return false;
    const OidKind kind = value.type.kind() == Kind::OidEncoded ? OidKind::Absolute : OidKind::Relative;
    // A trial run into a room without space, of which only the result counts. Contents that can't
    // be written as arcs are thus noticed before anything is in text, and their octets are written
    // instead.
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
        // A quotation mark inside is written twice, so that it can't be taken for the end: a"b
        // becomes "a""b".
        if (character == '"') text.add('"');
        text.add(static_cast<char>(character));
    }
    text.add('"');
}

void write_characters(const StringView& string, TextRoom& text) {
    // Reads string.unit octets for each character, so the same code serves strings of one, two or
    // four octets a character.
    const auto each_character = [&](auto visit) {
        for (uint64_t i = 0; i < string.count; ++i)
            visit(static_cast<uint32_t>(zeq_get_uint(string.octets() + i * string.unit, string.unit)));
    };
    const auto form = string.unit == 1 ? LoneCharacter::Tuple : LoneCharacter::Quadruple;
    BraceRule braces;
    // The opening brace comes before all characters, so a first pass has to see every one of them
    // before the second pass writes.
    each_character([&](uint32_t character) { braces.see(character); });
    if (braces.needs_braces()) text.add('{');
    CharacterRuns runs(text, {.comma = ",", .doublesQuotes = true});
    each_character([&](uint32_t character) { runs.add(character, form); });
    runs.finish();
    // An empty string adds nothing to the runs, so its pair of quotation marks is written here.
    if (string.count == 0) text.add("\"\"");
    if (braces.needs_braces()) text.add('}');
}

// Types whose alphabets hold more than printable characters.
bool has_control_characters(const TypeRef& type) {
    constexpr uint64_t kTypes[] = {20, 21, 22, 25, 27};  // Teletex, Videotex, IA5, Graphic, General
    // Characters wider than one octet always take the careful path, whatever their tag.
    return type.traits().unit > 1 || std::ranges::count(kTypes, type->universalTag);
}

// False for kinds without a text, and for values without contents where there must be some.
bool write_value(const World& world, const ValueRef& value, TextRoom& text) {
    const TypeRef& type = value.type;
    // Checked before the family, so a kind with a segment gets no text even if its family is
    // handled below.
    if (type.traits().segment != Kind::Skipped) return false;
    switch (type.family()) {
        case Family::Integer:
        case Family::Enumerated:
            add_number(text, value);
            return true;
        case Family::Null:
            text.add("NULL");
            return true;
        case Family::Boolean:
            text.add(*value.place ? "TRUE" : "FALSE");
            return true;
        case Family::BitString:
            write_bits(world, value, text);
            return true;
        case Family::OctetString:
        case Family::Any:
            add_octets(text, octets_of(readable_string(world, value)));
            return true;
        case Family::HugeInteger:
            return write_huge(world, value, text);
        case Family::CharString:
            // write_quoted copies octets as they are, which suits only alphabets without control
            // characters.
            if (has_control_characters(type))
                write_characters(readable_string(world, value), text);
            else
                write_quoted(readable_string(world, value), text);
            return true;
        case Family::Arcs:
            add_arcs(text, world, value);
            return true;
        case Family::EncodedOid:
            return write_oid(world, value, text);
        case Family::UsefulTime: {
            // Copied out of the place first, and both the time and its utc field are then taken
            // from the copy.
            const auto time = load<TimeStruct>(value.place);
            add_time(text, time, type.kind() == Kind::UtcTime, time.utc != 0);
            return true;
        }
        default:
            return false;
    }
}

}  // namespace

char* qorvun::new_display_text(const World& world, const ValueRef& value) {
    // A null place would be read by the writers below, so it ends here without a text.
    if (!value.place) return nullptr;
    if (value.type.family() != Family::Real)
        return new_text(world.record, [&](TextRoom& text) { return write_value(world, value, text); });
    // Real values are left to the function that the world has for them, and without one there is
    // no text. The cast is needed because that function takes a pointer to a type that isn't
    // const.
    auto* const type = const_cast<TypeRecord*>(&value.type.record());
    return world.floatDisplayFn ? world.floatDisplayFn(world.record, type, value.place) : nullptr;
}

char* GetDisplayValueOfSimpleType(ZeqGlobal* record, TypeRecord* type, void* value) {
    const World* const world = world_of(record);
    if (!world || !type) return nullptr;
    // A null value needs no check here, since new_display_text answers it with nullptr. The type
    // is taken to belong to the world's own schema.
    return new_display_text(*world, {{world->schema, type}, static_cast<uint8_t*>(value)});
}
