/*
 * Reads strings character by character whatever their width, takes the fill off padded ones, and
 * supplies the codes that some string types are limited to by themselves.
 */
#include "values/characters.h"

#include <numeric>

#include "model/utf8.h"
#include "values/contents_check.h"

namespace qorvun {

StringView getStringData(World& world, const ValueRef& value) {
    StringView string = checked_string(world, value);
    if (value.type.kind() == Kind::CharsPadded)
        while (string.count && string.octets()[string.count - 1] == ' ') --string.count;
    return string;
}

// Must not be called at the end of the string.
uint64_t Characters::next() {
    if (!utf8_) {
        const uint64_t code = zeq_get_uint(rest_.data(), unit_);
        rest_ = rest_.subspan(unit_);
        return code;
    }
    const Utf8Character character = getUTF8CharAsUINT32(rest_);
    // Length 0 stands for a malformed character. Taking all the rest makes at_end() true, which
    // stops a loop over the string.
    rest_ = rest_.subspan(character.length ? character.length : rest_.size());
    return character.length ? character.code : kMalformed;
}

std::span<const uint8_t> built_in_alphabet(const TypeRecord& type) {
    static constexpr auto kAscii = [] {
        std::array<uint8_t, 128> codes{};
        std::iota(codes.begin(), codes.end(), uint8_t{0});
        return codes;
    }();
    switch (type.universalTag) {
        case 18:
            return as_octets(" 0123456789");
        case 19:
            return as_octets(" '()+,-./0123456789:=?ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz");
        case 22:
            return kAscii;
        case 26:
            // Each code stands at its own index, so this cuts out the 95 codes from blank to
            // tilde.
            return std::span(kAscii).subspan(' ', '~' - ' ' + 1);
        default:
            return {};
    }
}

}  // namespace qorvun
