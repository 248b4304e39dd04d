/*
 * Checks how UTF-8 text is validated and counted, and how single characters are written and read.
 * The validator gets each text twice, once relaxed and once strict. The converters run as a pair:
 * what intToUTF8Char writes, getUTF8CharAsUINT32 must read back with the same code and length.
 */
#include "model/utf8.h"

#include <gtest/gtest.h>

#include <string_view>

using namespace std::string_view_literals;

namespace {

TEST(Utf8, CountsCharactersAndRefusesEverythingElse) {
    // A refused text counts 0, as the empty one does, and one bad octet refuses the whole:
    // 12345678 followed by 80 gives 0 and not 8. Relaxed checking looks at the shape of a
    // sequence. C1 BF has a valid shape, but its value 0x7F fits in one octet, so strict checking
    // refuses it, as it does surrogates, U+FFFE and codes above U+10FFFF.
    constexpr struct {
        std::string_view text;
        uint64_t relaxed, strict;
    } kCases[] = {
        {""sv, 0, 0},
        {"a\0b"sv, 3, 3},
        {"\xE2\x82\xAC"sv, 1, 1},
        {"zw\xC3\xB6lf \xC3\xA4scii, then more text"sv, 27, 27},
        {"12345678\x80"sv, 0, 0},  // continuation where a character must start
        {"\xC3"sv, 0, 0},          // cut off
        {"\xE2\x82"sv, 0, 0},
        {"\xE2\x82\x41"sv, 0, 0},  // ASCII inside a sequence
        {"\xC1\xBF"sv, 1, 0},      // overlong
        {"\xC2\x80"sv, 1, 1},
        {"\xE0\x9F\xBF"sv, 1, 0},
        {"\xE0\xA0\x80"sv, 1, 1},
        {"\xF0\x8F\xBF\xBF"sv, 1, 0},
        {"\xF0\x90\x80\x80"sv, 1, 1},
        {"\xED\x9F\xBF"sv, 1, 1},  // the last before the surrogates
        {"\xED\xA0\x80"sv, 1, 0},
        {"\xEE\x80\x80"sv, 1, 1},
        {"\xEF\xBF\xBD"sv, 1, 1},  // U+FFFD
        {"\xEF\xBF\xBE"sv, 1, 0},
        {"\xF4\x8F\xBF\xBF"sv, 1, 1},  // U+10FFFF
        {"\xF4\x90\x80\x80"sv, 1, 0},
        {"\xF5\x80\x80\x80"sv, 1, 0},
        {"\xF8\x88\x80\x80\x80"sv, 1, 0},  // five and six octets
        {"\xFD\xBF\xBF\xBF\xBF\xBF"sv, 1, 0},
        {"\xFE\xBF\xBF\xBF\xBF\xBF\xBF\xBF"sv, 0, 0},  // no sequence starts with FE or FF
        {"\xFF\xBF\xBF\xBF\xBF\xBF\xBF\xBF"sv, 0, 0},
    };
    for (const auto& [text, relaxed, strict] : kCases) {
        const auto* octets = reinterpret_cast<const uint8_t*>(text.data());
        EXPECT_EQ(zeqCheckUTF8String(octets, text.size(), 0), relaxed) << testing::PrintToString(text);
        EXPECT_EQ(zeqCheckUTF8String(octets, text.size(), 1), strict) << testing::PrintToString(text);
    }
}

TEST(Utf8, CharactersReturnFromTheirOctets) {
    struct Case {
        uint32_t code;
        std::string_view octets;
    };
    // The codes lie where the length changes: 0x7FF is the last with 5 + 6 = 11 bits, and
    // 0x7FFFFFFF the last with 1 + 5 * 6 = 31.
    for (const auto& [code, octets] : {
             Case{0x7F, "\x7F"},
             Case{0x80, "\xC2\x80"},
             Case{0x7FF, "\xDF\xBF"},
             Case{0x800, "\xE0\xA0\x80"},
             Case{0xFFFF, "\xEF\xBF\xBF"},
             Case{0x10000, "\xF0\x90\x80\x80"},
             Case{0x1FFFFF, "\xF7\xBF\xBF\xBF"},
             Case{0x200000, "\xF8\x88\x80\x80\x80"},
             Case{0x4000000, "\xFC\x84\x80\x80\x80\x80"},
             Case{0x7FFFFFFF, "\xFD\xBF\xBF\xBF\xBF\xBF"},
         }) {
        uint8_t written[6];
        const unsigned length = qorvun::intToUTF8Char(written, code);
        EXPECT_EQ(std::string_view(reinterpret_cast<char*>(written), length), octets) << code;
        // The whole array is passed, so the length has to come from the first octet and not from
        // the end of the input.
        const qorvun::Utf8Character read = qorvun::getUTF8CharAsUINT32(written);
        EXPECT_EQ(read.code, code);
        EXPECT_EQ(read.length, length);
        // For 0x7F this leaves no input at all, which also gives the length 0.
        EXPECT_EQ(qorvun::getUTF8CharAsUINT32({written, length - 1}).length, 0u) << "cut";
    }
    uint8_t unused[6];
    // Bit 31 has no place in six octets.
    EXPECT_EQ(qorvun::intToUTF8Char(unused, 0x80000000), 0u);
}

}  // namespace
