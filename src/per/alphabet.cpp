/*
 * Translates between characters and their PER codes. A code is the character itself when the
 * largest one fits the width, and otherwise its index in the permitted alphabet. Narrow strings
 * get tables that are filled once by alphabet_of(); WideAlphabet looks each character up in a list
 * or a tree. Both directions must follow the same choice, which is kept in byIndex.
 */
#include "per/alphabet.h"

#include <array>
#include <bit>
#include <numeric>

#include "core/memory/memory.h"
#include "model/fields.h"
#include "per/variant.h"
#include "values/permitted_alphabet.h"

namespace qorvun::per {

namespace {

// `characters` must be in ascending order, since the first and last are taken as the bounds.
constexpr Alphabet alphabet_of(std::span<const uint8_t> characters, unsigned bits, bool aligned) {
    Alphabet alphabet{};
    alphabet.bits = static_cast<uint8_t>(bits);
    std::ranges::fill(alphabet.codes, Alphabet::kAbsent);
    std::ranges::fill(alphabet.characters, Alphabet::kAbsent);
    if (characters.empty()) return alphabet;

    const unsigned first = characters.front(), last = characters.back();
    // The digits end at 0x39: in 4 bits that leaves 3, so '0' gets code 0; in 7 bits it leaves 0,
    // and '0' stays 0x30.
    alphabet.byIndex = last >> bits;
    for (size_t i = 0; i < characters.size() && characters[i] < 128; ++i) {
        const uint8_t code = alphabet.byIndex ? static_cast<uint8_t>(i) : characters[i];
        if (code >> bits) break;
        alphabet.codes[characters[i]] = code;
        alphabet.characters[code] = characters[i];
    }
    constexpr uint64_t kEach = 0x0101010101010101;
    // Needs a range without gaps whose codes are as wide as the characters: 8 bits when aligned, 7
    // otherwise.
    alphabet.inWords = bits == (aligned ? 8 : 7) && last < 128 && last - first + 1 == characters.size();
    // Added to eight characters below 128 at once, these set a byte's top bit from `first` on, and
    // above `last`. For a first of 0x20 the addend is 0x60: 0x1F gives 0x7F, 0x20 gives 0x80. No
    // byte carries into the next.
    alphabet.belowFirst = (128 - first) * kEach;
    alphabet.aboveLast = (127 - last) * kEach;
    return alphabet;
}

}  // namespace

// X.691 30.5.2
unsigned bits_per_char(const TypeRecord& type, bool aligned) {
    const unsigned held = 8u * traits_of(static_cast<Kind>(type.kind)).unit;
    const unsigned bits = std::min(static_cast<unsigned>(type.count & 0xFF), held);
    // Aligned PER rounds up to a power of two: 5 bits become 8.
    return aligned ? std::bit_ceil(bits) : bits;
}

const Alphabet* new_alphabet(World& world, std::span<const uint8_t> characters, unsigned bits, bool aligned) {
    return new (lasting_room(world, sizeof(Alphabet))) Alphabet(alphabet_of(characters, bits, aligned));
}

const Alphabet& seven_bit_alphabet() {
    static constexpr Alphabet alphabet = [] {
        std::array<uint8_t, 128> all{};
        std::iota(all.begin(), all.end(), uint8_t{0});
        return alphabet_of(all, 7, false);
    }();
    return alphabet;
}

std::span<const uint8_t> listed_characters(const TypeRef& type) {
    const Slot* const slots = &type.schema().slot(type->first);
    // Only the low 16 bits of the first slot are the count.
    return {static_cast<const uint8_t*>(slots[1].address), static_cast<uint16_t>(slots[0].number)};
}

// ---- wide characters --------------------------------------------------------------------------------------

WideAlphabet::WideAlphabet(const World& world, const TypeRef& type, bool isPlain)
    : bits_(8u * type.traits().unit) {
    if (isPlain || type->first == 0) return;
    bits_ = bits_per_char(type.record(), is_aligned(world));
    const Slot* const slots = &type.schema().slot(type->first);
    if (slots[0].number & ZEQ_ALPHABET_TREE) {
        tree_ = static_cast<const uint32_t*>(slots[1].address);
        byIndex_ = uint64_t{zeqMaxChar(tree_)} >> bits_;
        return;
    }
    listed_ = listed_characters(type);
    base_ = static_cast<uint32_t>(load<uint64_t>(slots[2].address));
    // The third slot points to eight octets of base, with the index table right behind.
    indexes_ = static_cast<const uint8_t*>(slots[2].address) + sizeof(uint64_t);
    codeBase_ = is_set(world, kAlphabetWithoutBase) ? base_ : 0;
    // With base 0x400, a last entry of 0x4F and 7 bits, codes without the base fit; with it, 0x44F
    // doesn't, and indexes are used.
    const uint64_t largestCode = uint64_t{base_} - codeBase_ + (listed_.empty() ? 0 : listed_.back());
    byIndex_ = largestCode >> bits_ || is_set(world, kOctetTimesAndIndexes);
}

std::optional<uint32_t> WideAlphabet::code_of(uint32_t character) const {
    if (tree_) {
        const std::optional<uint32_t> index = zeqIndexByChar(tree_, character);
        return index && !byIndex_ ? character : index;
    }
    if (!indexes_) return character;
    // A character below the base wraps to a large number, so the first test refuses it too. An
    // index beyond the list marks a character that isn't permitted.
    if (character - base_ > 255 || indexes_[character - base_] >= listed_.size()) return std::nullopt;
    return byIndex_ ? indexes_[character - base_] : character - codeBase_;
}

std::optional<uint32_t> WideAlphabet::character_of(uint32_t code) const {
    if (tree_ && byIndex_) return zeqCharByIndex(tree_, code);
    if (tree_) return zeqCharIsPermitted(tree_, code) ? std::optional(code) : std::nullopt;
    // Undoes the subtraction in code_of().
    if (!byIndex_) return code + codeBase_;
    return code < listed_.size() ? std::optional(base_ + listed_[code]) : std::nullopt;
}

}  // namespace qorvun::per
