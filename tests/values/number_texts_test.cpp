/*
 * Checks the way between numbers and their texts: decimal digits to huge integers, doubles and
 * floats to scientific notation, and hexadecimal to octets. Where both directions exist, a text is
 * written and read back and has to give the same value, so the writer and the reader check each
 * other. The fixed cases cover signs, leading zeros and the limits of the room. Results lie in
 * room that the test supplies, and an empty result means that a number was refused.
 */
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <limits>
#include <random>

#include "support/hex.h"
#include "values/huge_integer.h"
#include "values/octet_texts.h"
#include "values/real/decimal_real.h"

using namespace qorvun;
using namespace qorvun::test;

namespace {

TEST(NumberTexts, DigitsBecomeAHugeInteger) {
    struct Case {
        const char* digits;
        bool negative, isUnsigned;
        const char* octets;
    };
    // The sign decides the length: 128 is 80 when unsigned and 00 80 when signed, while -128 comes
    // out as FF 80. Leading zeros in the digits do not make the result longer.
    for (const Case& c : {
             Case{"0", false, true, "00"},
             Case{"0", true, false, "00"},
             Case{"1", true, false, "FF"},
             Case{"128", false, true, "80"},
             Case{"128", false, false, "00 80"},
             Case{"128", true, false, "FF 80"},
             Case{"000000000000000000000000256", true, false, "FF 00"},
             Case{"18446744073709551616", false, false, "01 00 00 00 00 00 00 00 00"},
         }) {
        HugeRoom room;
        EXPECT_EQ(to_hex(read_huge_decimal(c.digits, c.negative, c.isUnsigned, room)), c.octets) << c.digits;
    }
}

TEST(NumberTexts, TheLongestHugeIntegerComesBackAndALongerOneIsRefused) {
    const std::vector<uint8_t> longest(kLongestHuge, 0xFF);
    std::vector<char> text(decimal_room(kLongestHuge));
    std::string digits(write_huge_decimal(longest, true, text));
    HugeRoom room;
    EXPECT_TRUE(std::ranges::equal(read_huge_decimal(digits, false, true, room), longest));
    EXPECT_TRUE(read_huge_decimal(digits, false, false, room).empty());  // the sign needs one more octet
    // A power of 256 ends in 6, so the longest number ends in 5 and this needs no carry. One more
    // is the first number that takes another octet.
    ++digits.back();
    EXPECT_TRUE(read_huge_decimal(digits, false, true, room).empty());
}

TEST(NumberTexts, ScientificTextsKeepTheUsualDigitsWhereThoseSuffice) {
    char room[kRealTextRoom];
    EXPECT_EQ(scientific_text(0.0, room), "0");
    EXPECT_EQ(scientific_text(100.0, room), "1.0E2");
    EXPECT_EQ(scientific_text(-0.25, room), "-2.5E-1");
    // Sixteen digits are kept here although 9.3E0 would read back too. The sum on the next line
    // needs seventeen, as with sixteen it would read back as 0.3, another double.
    EXPECT_EQ(scientific_text(9.3, room), "9.300000000000001E0");
    EXPECT_EQ(scientific_text(0.1 + 0.2, room), "3.0000000000000004E-1");
    // Rounded to sixteen digits this would be 1.797693134862316E308, beyond the largest double.
    EXPECT_EQ(scientific_text(std::nextafter(std::numeric_limits<double>::max(), 0), room),
              "1.7976931348623155E308");
    EXPECT_EQ(scientific_text(1.23456789f, room), "1.2345679E0");
}

TEST(NumberTexts, ScientificTextsReadBack) {
    std::mt19937_64 random(1);
    char room[kRealTextRoom];
    for (int i = 0; i < 20'000; ++i) {
        // Every hundredth number keeps just its low 24 bits, which makes the double a subnormal
        // one.
        const uint64_t bits = random() >> (i % 100 ? 0 : 40);  // some without an exponent
        const auto wide = std::bit_cast<double>(bits);
        const auto narrow = std::bit_cast<float>(static_cast<uint32_t>(bits));
        if (!std::isfinite(wide) || !std::isfinite(narrow)) continue;
        ASSERT_EQ(to_double(parse_decimal_real(scientific_text(wide, room))), wide);
        ASSERT_EQ(static_cast<float>(to_double(parse_decimal_real(scientific_text(narrow, room)))), narrow);
    }
}

TEST(NumberTexts, HexadecimalIsReadUpToTheFirstOtherCharacter) {
    uint8_t octets[3] = {};
    // The result counts digits, not octets. The fifth digit has no partner and becomes the upper
    // half of the third octet, C0.
    EXPECT_EQ(read_hex("01aBc-", octets), 5u);
    EXPECT_EQ(to_hex(octets), "01 AB C0");
}

}  // namespace
