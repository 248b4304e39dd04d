/*
 * Checks how a decimal number is shown in a fixed room, with an E exponent or as a power of ten,
 * and with dots in place of what does not fit. The second test goes through zeq_print_NR3 to
 * results of 79 characters.
 */
#include "values/real/nr_text.h"

#include <gtest/gtest.h>

#include <string>

#include "qorvun/present.h"

namespace qorvun {
namespace {

TEST(NrText, ShowsAnIntegerAndAPowerOfTen) {
    const std::string digits(120, '7');
    // Of a long mantissa 49 characters stay before E and 65 before *10, the sign included. Three
    // more still fit uncut, being no longer than the dots: 52 digits appear whole in both styles,
    // 68 in the power style.
    const struct {
        std::string text, withE, power;
    } kCases[] = {
        {"123.4500E2", "12345E0", "12345*10^0"},
        {"0.25", "025E-2", "025*10^-2"},
        {"-0.5", "-05E-1", "-05*10^-1"},
        {"1.000", "10E-1", "10*10^-1"},
        {"00012", "12E0", "12*10^0"},
        {"0", "0E0", "0*10^0"},
        {"1.50 ", "15E-1", "15*10^-1"},
        {"- 1,5 E - 2 ", "-15E-3", "-15*10^-3"},
        {"1e+10", "1E10", "1*10^10"},
        {"5.E-3", "5E-3", "5*10^-3"},
        {".25", "25E-2", ".25"},
        {"PLUS-INFINITY", "", "PLUS-INFINITY"},
        {"1E123456789", "1E1234...", "1*10^1234..."},
        {digits, digits.substr(0, 49) + "...E0", digits.substr(0, 65) + "...*10^0"},
        {"-1." + digits, "-1" + digits.substr(0, 47) + "...E-120",
         "-1" + digits.substr(0, 63) + "...*10^-120"},
        {digits.substr(0, 52), digits.substr(0, 52) + "E0", digits.substr(0, 52) + "*10^0"},
        {digits.substr(0, 68), digits.substr(0, 49) + "...E0", digits.substr(0, 68) + "*10^0"},
    };
    for (const auto& c : kCases) {
        char room[kNrTextRoom];
        if (!c.withE.empty()) {
            EXPECT_EQ(nr3_text(c.text, NrStyle::Exponent, room), c.withE);
        }
        EXPECT_EQ(nr3_text(c.text, NrStyle::Power, room), c.power);
    }
}

// The exponent of the text takes seven characters, that of the result eight.
TEST(NrText, NeverNeedsMoreThanItsRoom) {
    const std::string text = "1." + std::string(67, '5') + "E-999999", name(100, 'N');
    char room[kNrTextRoom + 1];
    // Sits just past the room, to show a write beyond it.
    room[kNrTextRoom] = '#';
    EXPECT_EQ(zeq_print_NR3(room, text.data(), static_cast<int>(text.size()), 1), 79);
    // The 67 decimals lower the exponent to -999999 - 67 = -1000066, and 64 digits, 3 dots, 4
    // characters of *10^ and 8 of exponent make 79.
    EXPECT_EQ(room, "1" + std::string(63, '5') + "...*10^-1000066");
    EXPECT_EQ(zeq_print_NR3(room, name.data(), static_cast<int>(name.size()), 1), 79);
    EXPECT_EQ(room, name.substr(0, 76) + "...");
    EXPECT_EQ(room[kNrTextRoom], '#');
}

}  // namespace
}  // namespace qorvun
