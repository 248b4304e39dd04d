/*
 * Covers real numbers as stored floats and doubles, as decimal texts and as encoded contents.
 * parse_decimal_real turns a text into a DecimalReal or a fault; write_decimal_real and to_double
 * take it from there, and random doubles make the whole round trip. Special values are kept as
 * reserved bit patterns, so the largest finite number plays the part of infinity. The last test
 * compares texts by the numbers that they stand for.
 */
#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <random>
#include <string>
#include <vector>

#include "values/real/decimal_real.h"
#include "values/real/real_special.h"
#include "values/real/real_text_order.h"

using namespace qorvun;

namespace {

constexpr double kLargest = std::numeric_limits<double>::max();

// Suits only texts of up to 64 characters, since it reads size() characters from room and TextRoom
// goes on counting past its end.
std::string written(const DecimalReal& real, RealStyle style) {
    char room[64];
    TextRoom text(room);
    write_decimal_real(real, style, text);
    return {room, text.size()};
}

TEST(SpecialReal, IsStoredAndRecognisedInBothWidths) {
    struct Case {
        uint32_t kind;
        uint32_t floatBits;
        uint64_t doubleBits;
        const char* notation;
        const char* word;
    };
    // The infinities are stored as the largest finite numbers of each width, 0x7F7FFFFF for a
    // float, and not as IEEE infinities. A width of 4 or 8 octets tells the functions which
    // pattern applies.
    for (const Case& c : {Case{64, 0x7F7FFFFF, 0x7FEFFFFFFFFFFFFF, "PLUS-INFINITY", "PLUS_INFINITY"},
                          Case{65, 0xFF7FFFFF, 0xFFEFFFFFFFFFFFFF, "MINUS-INFINITY", "MINUS_INFINITY"},
                          Case{66, 0xFFC00000, 0xFFF8000000000000, "NOT-A-NUMBER", "NOT_A_NUMBER"},
                          Case{67, 0x80000000, 0x8000000000000000, "-0", "-0"}}) {
        SCOPED_TRACE(c.kind);
        uint32_t single = 0;
        uint64_t wide = 0;
        EXPECT_EQ(zeq_set_float_special_value(&single, 4, c.kind), 1);
        EXPECT_EQ(zeq_set_float_special_value(&wide, 8, c.kind), 1);
        EXPECT_EQ(single, c.floatBits);
        EXPECT_EQ(wide, c.doubleBits);
        EXPECT_TRUE(zeq_is_float_special_value(&single, 4, c.kind));
        EXPECT_TRUE(zeq_is_float_special_value(&wide, 8, c.kind));
        EXPECT_STREQ(zeq_get_float_special_value_string(&wide, 8, 0), c.notation);
        EXPECT_STREQ(zeq_get_float_special_value_string(&single, 4, 1), c.word);
        EXPECT_EQ(static_cast<uint32_t>(special_of_text(c.word)), c.kind);
    }
}

TEST(SpecialReal, OrdinaryNumbersAndUnknownKindsAreNone) {
    const double infinite = std::numeric_limits<double>::infinity();
    // An IEEE infinity is recognised as well, though it is not what would be stored.
    EXPECT_EQ(zeq_get_float_special_value_kind(&infinite, 8), 64);
    // As a float this stands for infinity, but in a double it is an ordinary number.
    const double largestFloat = std::numeric_limits<float>::max();
    EXPECT_EQ(zeq_get_float_special_value_kind(&largestFloat, 8), -1);
    EXPECT_EQ(zeq_get_float_special_value_string(&largestFloat, 8, 0), nullptr);

    double value = 1.5;
    for (const uint32_t kind : {0u, 1u, 68u, ~0u}) EXPECT_EQ(zeq_set_float_special_value(&value, 8, kind), 0);
    EXPECT_EQ(value, 1.5);
    EXPECT_EQ(zeq_get_float_special_kind_string(1, 0), nullptr);
}

TEST(SpecialReal, OneOrderHoldsAllValues) {
    const double nan = std::numeric_limits<double>::quiet_NaN();
    // The order separates -0.0 from 0.0 and puts NaN last, equal to itself, where the operators of
    // double would call the zeros equal and NaN unordered.
    const double ascending[] = {-kLargest, -1, -0.0, 0.0, 1, kLargest, nan};
    for (size_t i = 0; i < std::size(ascending); ++i) {
        for (size_t j = 0; j < std::size(ascending); ++j) {
            EXPECT_EQ(order_reals(ascending[i], ascending[j]), i <=> j) << i << " " << j;
        }
    }
}

TEST(DecimalReal, IsWrittenInEveryStyle) {
    struct Case {
        const char* text;
        const char* scientific;
        const char* canonical;
        const char* positional;
    };
    // Zeros at both ends of the digits are dropped and the exponent makes up for it: 00012.3400 e
    // + 1 becomes 1234 with -1. Canonical writes an exponent of zero as +0, and a zero loses its
    // exponent but keeps its minus sign. A sign without digits after E counts as 0.
    for (const Case& c : {
             Case{"1.50", "1.5E0", "15.E-1", "1.5"},
             Case{"100", "1.0E2", "1.E2", "100"},
             Case{"12", "1.2E1", "12.E+0", "12"},
             Case{" - 00012.3400 e + 1 ", "-1.234E2", "-1234.E-1", "-123.4"},
             Case{"100,05E-7", "1.0005E-5", "10005.E-9", "0.000010005"},
             Case{".005", "5.0E-3", "5.E-3", "0.005"},
             Case{"5E3", "5.0E3", "5.E3", "5000"},
             Case{"1E+", "1.0E0", "1.E+0", "1"},
             Case{"0.00E5", "0", "0", "0"},
             Case{"-0", "-0", "-0", "-0"},
         }) {
        const DecimalReal real = parse_decimal_real(c.text);
        EXPECT_EQ(real.fault, RealFault::None) << c.text;
        EXPECT_EQ(written(real, RealStyle::Scientific), c.scientific);
        EXPECT_EQ(written(real, RealStyle::Canonical), c.canonical);
        EXPECT_EQ(written(real, RealStyle::Positional), c.positional);
    }
}

TEST(DecimalReal, RefusesWhatIsNoNumber) {
    struct Case {
        const char* text;
        RealFault fault;
    };
    // The exponent must stay in range after the point has moved: 0.1E-9223372036854775807 is
    // 1E-9223372036854775808, one step too far.
    for (const Case& c : {
             Case{"  ", RealFault::Empty},
             Case{"E5", RealFault::NoMantissa},
             Case{"1E ", RealFault::NoExponent},
             Case{"1Ex", RealFault::Invalid},
             Case{".", RealFault::Invalid},
             Case{"1.2.3", RealFault::Invalid},
             Case{"1 2", RealFault::Invalid},
             Case{"1E9223372036854775808", RealFault::ExponentTooLong},
             Case{"0.1E-9223372036854775807", RealFault::ExponentTooLong},
         }) {
        EXPECT_EQ(parse_decimal_real(c.text).fault, c.fault) << c.text;
    }
}

TEST(DecimalReal, MeasuresAnExpandedTextWithoutWritingIt) {
    char room[4];
    TextRoom text(room);
    write_decimal_real(parse_decimal_real("-12E2000000000"), RealStyle::Positional, text);
    // The size counts what the whole text would need: a sign, two digits and 2000000000 zeros.
    EXPECT_EQ(text.size(), 2000000003u);
    EXPECT_EQ(std::string_view(room, 4), "-120");
}

// The largest finite double is the text's nearest value only up to half a unit above it.
TEST(DecimalReal, GivesTheNearestDouble) {
    const std::string zeros(900, '0');
    struct Case {
        std::string text;
        double value;
    };
    // The 900 zeros reach past the range of double, so digits and exponent have to be combined
    // before rounding, and a lone 1 behind them must still decide the tie.
    for (const Case& c : {
             Case{"3,14159265358979", 3.14159265358979},
             Case{"1E-620", 0},
             Case{"-4.9406564584124654E-324", -4.9406564584124654E-324},
             Case{"1E400", std::numeric_limits<double>::infinity()},
             Case{"1797693134862315.7E293", kLargest},
             Case{"1" + zeros + "E-900", 1},
             // Midway between 1 and the next double: to even, but up as soon as anything follows.
             Case{"1.00000000000000011102230246251565404236316680908203125", 1},
             Case{"1.00000000000000011102230246251565404236316680908203125" + zeros + "1",
                  1 + std::numeric_limits<double>::epsilon()},
         }) {
        EXPECT_EQ(to_double(parse_decimal_real(c.text)), c.value) << c.text;
    }
}

TEST(DecimalReal, DoublesReturnFromTheirText) {
    std::array<char, kRealTextRoom> room;
    EXPECT_EQ(real_text(2.5, room), "2.5");
    EXPECT_EQ(real_text(1e6, room), "1e+06");
    EXPECT_EQ(real_text(3.14159265358979, room), "3.14159265358979");
    std::mt19937_64 bits(7);
    for (int i = 0; i < 20000; ++i) {
        const double value = std::bit_cast<double>(bits());
        // Drops infinities and NaN; a NaN would not even equal itself.
        if (!std::isfinite(value)) continue;
        ASSERT_EQ(to_double(parse_decimal_real(real_text(value, room))), value) << value;
    }
}

TEST(ContentsText, TellsFormValueAndProblems) {
    using enum NrForm;
    struct Case {
        std::string_view text;
        NrForm expected;
        NrForm found;
        double value;
        std::vector<Row> problems;
    };
    // None as the expected form makes no demand. A wrong form, a blank at the end or a missing
    // exponent is reported, yet the value is still given. The contents -17976931348623157E292 are
    // exactly -kLargest and count as too large, that number being the one stored for
    // MINUS-INFINITY, while 1E-620 becomes 0 without a problem.
    for (const Case& c : {
             Case{"  -12.50E+3", None, Nr3, -12500, {}},
             Case{"  -12.50E+3", Nr2, Nr3, -12500, {Row::InvalidNr2}},
             Case{"1.5", Nr3, Nr2, 1.5, {Row::InvalidNr3}},
             Case{"0012", Nr1, Nr1, 12, {}},
             Case{"1e2", Nr3, Nr3, 100, {}},
             Case{"0", Nr3, Nr1, 0, {Row::RealZeroWithContents}},
             Case{"", None, None, 0, {Row::MantissaDigitsExpected}},
             Case{"1.5 ", Nr2, Nr2, 1.5, {Row::ValueMisencoded}},
             Case{"- 5", Nr1, None, 0, {Row::ValueMisencoded, Row::MantissaDigitsExpected}},
             Case{"1E+", Nr3, Nr3, 1, {Row::ExponentDigitsExpected}},
             Case{"1E400", Nr3, Nr3, kLargest, {Row::RealTooLarge}},
             Case{"-17976931348623157E292", Nr3, Nr3, -kLargest, {Row::RealTooLarge}},
             Case{"1E-620", Nr3, Nr3, 0, {}},
         }) {
        SCOPED_TRACE(c.text);
        RealProblems problems;
        // Shows whether the function sets a value even for contents without a number, which must
        // give 0.
        double value = 99;
        EXPECT_EQ(zeq_decimalReal(c.text, c.expected, &value, problems), c.found);
        EXPECT_EQ(value, c.value);
        std::vector<Row> rows;
        for (const auto& problem : problems.found()) rows.push_back(problem.row);
        EXPECT_EQ(rows, c.problems);
    }
}

TEST(StoredRealTexts, HaveOneOrder) {
    // The order is that of the numbers, not of the characters: 10 follows 2, 1E5 follows 99999,
    // and -0 comes before 0.0.
    const char* const ascending[] = {
        "MINUS_INFINITY", "-1E300", "-10", "-2", "-0.5", "-0",    "0.0", "0.001",   "0.01",
        "1.49",           "1.5",    "2",   "10", "12",   "99999", "1E5", "1200000", "PLUS_INFINITY"};
    const int count = std::size(ascending);
    for (int i = 0; i < count; ++i) {
        for (int j = 0; j < count; ++j) {
            SCOPED_TRACE(std::string(ascending[i]) + " / " + ascending[j]);
            EXPECT_EQ(compare_char_real(ascending[i], ascending[j]), i <=> j);
            EXPECT_EQ(zeqFcmp(ascending[i], ascending[j]), (i > j) - (i < j));
        }
        // Even PLUS_INFINITY comes before it.
        EXPECT_EQ(compare_char_real("NOT_A_NUMBER", ascending[i]), std::partial_ordering::greater);
    }
    EXPECT_EQ(compare_char_real("1.50", "+1,5E0"), std::partial_ordering::equivalent);
    EXPECT_EQ(zeqFcmp("1200", "12E2"), 0);
    EXPECT_EQ(compare_char_real(nullptr, "1"), std::partial_ordering::unordered);
    EXPECT_EQ(compare_char_real("PLUS_INFINITY", "PLUS_INFINITY "), std::partial_ordering::unordered);
    // An int has no way to say unordered, so only equality is ruled out here.
    EXPECT_NE(zeqFcmp("abc", "0"), 0);
}

}  // namespace
