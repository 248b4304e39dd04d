// FROM (X.680 51.7), and the alphabets that string types have by themselves.
#include "constraints/check.h"
#include "values/characters.h"
#include "values/permitted_alphabet.h"

namespace qorvun {

namespace {

// The message shows the last character that was looked at.
template <class Permits>
bool all_permitted(const Check& check, Characters characters, Permits permits) {
    // An empty text never enters the loop: it is permitted, and 0 is what gets noted.
    uint64_t character = 0;
    bool permitted = true;
    while (permitted && !characters.at_end()) {
        character = characters.next();
        permitted = character != Characters::kMalformed && permits(character);
    }
    // Noted on success too, because behind EXCEPT it is the match that offends.
    check.pending.note(Row::AlphabetViolated,
                       character == Characters::kMalformed ? uint64_t{'?'} : character);
    return permitted;
}

// The index table that the packed rules have for a wide alphabet begins with it.
uint64_t plane_base_of(const TypeRef& type) {
    // Types with units of one octet, and those without a table, count from 0.
    if (type.traits().unit < 2 || !has_characters(type) || !type->first) return 0;
    const void* const indexTable = type.schema().slot(type->first + 2u).address;
    return indexTable ? load<uint64_t>(indexTable) : 0;
}

}  // namespace

bool checkOptPmtAlpbt(const Check& check, const ConstraintRecord* record) {
    const TypeRef& type = check.held.type;
    if (!has_characters(type)) return true;
    const bool isUtf8 = type->universalTag == kUtf8String;
    const Characters characters(getStringData(check.world, check.value()), isUtf8);
    const auto all_among = [&](std::span<const uint8_t> codes, uint64_t base) {
        // The characters go in by value, so a second alphabet is again tested from the first
        // character on.
        return all_permitted(check, characters, [&](uint64_t character) {
            // Codes are offsets from the base and must be sorted. With base 0x400, character 0x410
            // is looked up as 0x10, while 0x41 wraps round to a huge number and fails the first
            // test.
            return character - base <= UINT8_MAX &&
                   std::binary_search(codes.begin(), codes.end(), character - base);
        });
    };

    if (record && record->kind == ZEQ_CK_PLANE_ALPHABET) {
        const auto& plane = *static_cast<const PlaneAlphabet*>(record->operand.address);
        // The record's base counts only where characters can go beyond one octet; otherwise the
        // codes are the characters themselves.
        const bool hasPlanes = isUtf8 || type.traits().unit > 1;
        if (!all_among({plane.codes, plane.count}, hasPlanes ? plane.base : 0)) return false;
    } else if (record) {
        // The operand is stored in the way of operandType, which may be an included type, so the
        // base is taken from there. The built-in alphabet further down goes with the value's own
        // type.
        const uint64_t base = type.traits().unit > 1 ? plane_base_of(check.operandType) : 0;
        if (!all_among(octet_alphabet(*record), base)) return false;
    }
    const std::span<const uint8_t> builtIn = built_in_alphabet(type.record());
    return builtIn.empty() || all_among(builtIn, plane_base_of(type));
}

bool checkMpPmtAlpbt(const Check& check, const ConstraintRecord& record) {
    if (!has_characters(check.held.type)) return true;
    const auto* const tree = static_cast<const uint32_t*>(record.operand.address);
    // The text is read as UTF-8 whatever the type's tag. Malformed characters never get to the
    // tree, since all_permitted() turns them away first.
    return all_permitted(
        check, Characters(getStringData(check.world, check.value()), true),
        [tree](uint64_t character) { return zeqCharIsPermitted(tree, static_cast<uint32_t>(character)); });
}

}  // namespace qorvun
