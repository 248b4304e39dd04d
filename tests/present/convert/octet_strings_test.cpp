/*
 * Converts texts to octets and back for ASCII, BCD, TBCD, IP addresses and time stamps, and checks
 * the functions that print octets in those forms. The fixture's helpers return either the result
 * or the error code as a string, so one table can hold successes and refusals together. Time
 * stamps also depend on state in the world: converting a text records its style, and the
 * conversion back writes in that style, so the order of those calls matters.
 */
#include <gtest/gtest.h>

#include "qorvun/present.h"
#include "support/printed.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// The framework builds a new fixture for each test, so flags that one test sets in the world don't
// reach the next.
class OctetStrings : public testing::Test {
protected:
    // The octets as text, or the code; the same into memory of the call's own and into a buffer.
    template <class Function>
    std::string to_octets(Function convert, std::string_view text) {
        // A null pointer asks the call to allocate; the 99 is then no limit and is replaced by the
        // real count.
        unsigned char* octets = nullptr;
        unsigned length = 99;
        const int code = call(convert, text, &octets, &length);
        if (code != 0) {
            // A refused call must leave the pointer null, so there is nothing to free on this
            // path.
            EXPECT_EQ(octets, nullptr);
            return std::to_string(code);
        }
        const std::string result = to_hex({octets, length});
        zeqFreeMemory(world, octets);

        // Room for the longest result in the tables, an IPv6 address of 16 octets; a longer case
        // would need more.
        unsigned char room[64];
        // With a pointer given, the call writes there. The length still holds the count from the
        // first call, so the room announced is exactly what the result needs.
        octets = room;
        EXPECT_EQ(call(convert, text, &octets, &length), 0);
        EXPECT_EQ(to_hex({room, length}), result);
        return result;
    }

    template <class Function>
    std::string to_text(Function convert, std::string_view octets) {
        std::vector<uint8_t> input = hex(octets);
        input.reserve(1);  // no octets are not a NULL pointer
        char* text = nullptr;
        int code;
        // The time stamp function takes no length, so its input must hold the full nine octets.
        // Its different signature is also what selects this branch.
        if constexpr (std::is_same_v<Function, decltype(&zeqConvertOctetToTimeStamp)>)
            code = convert(world, input.data(), &text);
        else
            code = convert(world, input.data(), static_cast<unsigned>(input.size()), &text);
        if (code != 0) {
            EXPECT_EQ(text, nullptr);
            return std::to_string(code);
        }
        const std::string result = text;
        zeqFreeMemory(world, text);
        return result;
    }

    // The text is taken by value because the print functions want a mutable, terminated string,
    // while the table entries are const.
    std::string display(void (*function)(ZeqGlobal*, char*), std::string text) {
        return printed(world, [&] { function(world, text.data()); });
    }

    TestWorld world{{integer()}};

private:
    template <class Function>
    int call(Function convert, std::string_view text, unsigned char** octets, unsigned* length) {
        const auto size = static_cast<unsigned>(text.size());
        // This conversion reports no length; the nine octets of a time stamp are filled in here so
        // that the callers can treat both kinds alike.
        if constexpr (std::is_same_v<Function, decltype(&zeqConvertTimeStampToOctet)>) {
            *length = 9;
            return convert(world, text.data(), size, octets);
        } else {
            return convert(world, text.data(), size, octets, length);
        }
    }
};

// BCD puts the first digit in the high half and fills an odd end with F: "12345" becomes 12 34 5F.
// TBCD swaps the halves, giving 21 43 F5, and also knows * # a b c as A to E, so "*#" becomes BA.
// A capital A is refused.
TEST_F(OctetStrings, FromText) {
    const struct {
        // The functions in this table share one signature, so the type of the first serves for
        // them all; the time stamp functions differ and have their own test.
        decltype(&zeqConvertASCIIToOctet) convert;
        std::string_view text, octets;
    } kCases[] = {
        {zeqConvertASCIIToOctet, "A\xE4", "41 E4"},
        {zeqConvertBCDStringToOctet, "12345", "12 34 5F"},
        {zeqConvertBCDStringToOctet, "12*4", "5"},
        {zeqConvertTBCDStringToOctet, "12345", "21 43 F5"},
        {zeqConvertTBCDStringToOctet, "*#abc0", "BA DC 0E"},
        {zeqConvertTBCDStringToOctet, "1A", "5"},
        {zeqConvertIPAddressToOctet, "10.0.0.1", "0A 00 00 01"},
        {zeqConvertIPAddressToOctet, "1.2.3.4.005", "01 02 03 04 05"},
        {zeqConvertIPAddressToOctet, "1..2", "5"},
        {zeqConvertIPAddressToOctet, "1.2.", "5"},
        {zeqConvertIPAddressToOctet, "256.1.1.1", "5"},
        {zeqConvertIPAddressToOctet, "", "5"},
        {zeqConvertIPAddressToOctet, "::", "00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00"},
        {zeqConvertIPAddressToOctet, "FE80::1", "FE 80 00 00 00 00 00 00 00 00 00 00 00 00 00 01"},
        {zeqConvertIPAddressToOctet, "1:02:3:4::6:7:abcd", "00 01 00 02 00 03 00 04 00 00 00 06 00 07 AB CD"},
        {zeqConvertIPAddressToOctet, "1:2:3:4:5:6:7:00008",
         "00 01 00 02 00 03 00 04 00 05 00 06 00 07 00 08"},
        {zeqConvertIPAddressToOctet, "1:2:3:4:5:6:7:8:", "5"},
        {zeqConvertIPAddressToOctet, "1:2:3:4:5:6:7:8:9", "5"},
        {zeqConvertIPAddressToOctet, "1:2:3:4:5::6:7:8:9", "5"},
        {zeqConvertIPAddressToOctet, "1:2:3:4:5:6:7:8::9", "5"},
        {zeqConvertIPAddressToOctet, "1:::2", "5"},
        {zeqConvertIPAddressToOctet, "::12345", "5"},
        {zeqConvertIPAddressToOctet, "::1.2.3.4", "5"},
        {zeqConvertIPAddressToOctet, ":", "5"},
    };
    // Dotted addresses may have more than four parts, but no empty part and none above 255. In the
    // colon form "::" fills up to eight groups, and it may stand for a single one, as in
    // "1:02:3:4::6:7:abcd". Leading zeros don't count against a group: 00008 passes, while 12345
    // exceeds 16 bits. Mixing both forms is refused.
    for (const auto& c : kCases) EXPECT_EQ(to_octets(c.convert, c.text), c.octets) << c.text;
}

// Octets outside printable ASCII become "?". The filler F is accepted just in the last half to be
// read: the low half of the final octet in BCD ("12 34 5F"), the high half in TBCD ("21 43 F5").
// No octets give an empty BCD text but are no IP address.
TEST_F(OctetStrings, ToText) {
    const struct {
        decltype(&zeqConvertOctetToASCII) convert;
        std::string_view octets, text;
    } kCases[] = {
        {zeqConvertOctetToASCII, "41 00 42 7E 7F E4", "A?B~??"},
        {zeqConvertOctetToBCDString, "12 34 5F", "12345"},
        {zeqConvertOctetToBCDString, "1F 23", "5"},
        {zeqConvertOctetToBCDString, "F1", "5"},
        {zeqConvertOctetToBCDString, "", ""},
        {zeqConvertOctetToTBCDString, "21 43 F5", "12345"},
        {zeqConvertOctetToTBCDString, "A1 DE", "1*cb"},
        {zeqConvertOctetToTBCDString, "F1 32", "5"},
        {zeqConvertOctetToTBCDString, "1F", "5"},
        {zeqConvertOctetToIPAddress, "", "5"},
        {zeqConvertOctetToIPAddress, "0A 00 00 FF", "10.0.0.255"},
        {zeqConvertOctetToIPAddress, "2001 0DB8 0000 0000 0001 0000 0000 0001", "2001:db8::1:0:0:1"},
        {zeqConvertOctetToIPAddress, "0000 0000 0001 0000 0000 0000 0000 0000", "0:0:1::"},
        {zeqConvertOctetToIPAddress, "0000 0001 0002 0003 0004 0005 0006 0007", "0:1:2:3:4:5:6:7"},
        {zeqConvertOctetToIPAddress, "0000 0000 0000 0000 0000 0000 0000 0000", "::"},
    };
    // "::" replaces the longest run of zero groups, and the first of two equal runs:
    // 2001:db8:0:0:1:0:0:1 becomes 2001:db8::1:0:0:1. A single zero group stays "0".
    for (const auto& c : kCases) EXPECT_EQ(to_text(c.convert, c.octets), c.text) << c.octets;
}

// The octets hold two digits per field, then the sign as a character (2B is "+", 2D is "-") and
// the zone. A fraction of the hour is spread out, so "10.5" becomes 10 30 00. Texts with dashes or
// slashes carry no zone and are stored with +0000.
TEST_F(OctetStrings, TimeStampsKeepTheStyleOfTheirText) {
    const struct {
        std::string_view text, octets, again;
    } kCases[] = {
        {"20181214103000+0100", "18 12 14 10 30 00 2B 01 00", "20181214103000+0100"},
        {"2018121410.5-0330", "18 12 14 10 30 00 2D 03 30", "20181214103000-0330"},
        {"19991231235959Z", "99 12 31 23 59 59 2B 00 00", "19991231235959+0000"},
        {"2018-12-14 10:30:00", "18 12 14 10 30 00 2B 00 00", "2018-12-14 10:30:00"},
        {"2018-12-14T, 10.30.00", "18 12 14 10 30 00 2B 00 00", "2018-12-14 10:30:00"},
        {"12/14/1810:30:00", "18 12 14 10 30 00 2B 00 00", "12/14/18 10:30:00"},
    };
    world->encodingRules = ZEQ_DER;  // which has no say in texts of this kind
    // The text has to be converted first. The last three rows have identical octets, yet come back
    // with dashes or slashes as the text before them was written.
    for (const auto& c : kCases) {
        EXPECT_EQ(to_octets(zeqConvertTimeStampToOctet, c.text), c.octets);
        EXPECT_EQ(to_text(zeqConvertOctetToTimeStamp, c.octets), c.again);
    }
    // An empty or overlong text is refused as an argument with 6; a text of acceptable length that
    // is no valid time gives 12.
    EXPECT_EQ(to_octets(zeqConvertTimeStampToOctet, ""), "6");
    EXPECT_EQ(to_octets(zeqConvertTimeStampToOctet, std::string(64, '1')), "6");
    for (const char* bad : {"2018-12-14 10:30", "2018-12-14 10:30:00Z", "2018-13-14 10:30:00",
                            "12/14/18 24:00:00", "12/14/18", "2018-12-", "20181214103000+2400", "now"})
        EXPECT_EQ(to_octets(zeqConvertTimeStampToOctet, bad), "12") << bad;
}

// The dashed and slashed styles have no place for a zone, so the time is moved to UTC: 10:30 at
// +0100 becomes 09:30. The shift can carry into the year, as 23:30 at -0100 on the last day of
// 2039 becomes 00:30 in 2040.
TEST_F(OctetStrings, TimeStampsInUtc) {
    const std::string_view octets = "18 12 14 10 30 00 2B 01 00";
    // The style sits in the bits from 13 up: 1 for dashes, 2 for slashes, and 3 is refused with 6
    // even for good octets.
    world->internalFlags = 1 << 13;
    EXPECT_EQ(to_text(zeqConvertOctetToTimeStamp, octets), "2018-12-14 09:30:00");
    EXPECT_EQ(to_text(zeqConvertOctetToTimeStamp, "39 12 31 23 30 00 2D 01 00"), "2040-01-01 00:30:00");
    EXPECT_EQ(to_text(zeqConvertOctetToTimeStamp, "18 02 30 10 30 00 2B 01 00"), "12");
    world->internalFlags = 2 << 13;
    EXPECT_EQ(to_text(zeqConvertOctetToTimeStamp, octets), "12/14/18 09:30:00");
    world->internalFlags = 3 << 13;
    EXPECT_EQ(to_text(zeqConvertOctetToTimeStamp, octets), "6");
    // Style 3 is still set here, yet the code is 12 and not 6, so the octets are checked before
    // the style.
    for (const char* bad :
         {"1A 12 14 10 30 00 2B 01 00", "18 13 14 10 30 00 2B 01 00", "18 12 14 24 30 00 2B 01 00",
          "18 12 14 10 30 00 2C 01 00", "18 12 14 10 30 00 2B 24 00", "18 12 14 10 30 00 2B 01 60"})
        EXPECT_EQ(to_text(zeqConvertOctetToTimeStamp, bad), "12") << bad;
}

// The functions get value notation and print it in their own form. Text that isn't a hex string of
// whole octets is printed unchanged, such as '414'H, and so is a time stamp of the wrong length.
// Digits that can't be shown become "?", and in BCD an F ends the text: '1AF123'H gives "1?".
TEST_F(OctetStrings, Display) {
    const struct {
        void (*function)(ZeqGlobal*, char*);
        std::string text, printed;
    } kCases[] = {
        {zeqPrintOctetAsASCII, "'414200'H", "\"AB?\""},
        {zeqPrintOctetAsASCII, "''H", "\"\""},
        {zeqPrintOctetAsASCII, "'4142'B", "'4142'B"},
        {zeqPrintOctetAsASCII, "'414'H", "'414'H"},
        {zeqPrintOctetAsASCII, "'", "'"},
        {zeqPrintOctetAsBCDString, "'12345F'H", "\"12345\""},
        {zeqPrintOctetAsBCDString, "'1AF123'H", "\"1?\""},
        {zeqPrintOctetAsTBCDString, "'21F5'H", "\"125\""},
        {zeqPrintOctetAsTBCDString, "'BA1FED'H", "\"*#bc\""},
        {zeqPrintOctetAsIPAddress, "'FE800000000000000000000000000001'H", "FE80::1"},
        {zeqPrintOctetAsIPAddress, "'0A0000FF'H", "10.0.0.255"},
        {zeqPrintOctetAsIPAddress, "''H", ""},
        {zeqPrintOctetAsTimeStamp, "'1812141030002B0100'H", "20181214103000+0100"},
        {zeqPrintOctetAsTimeStamp, "'A812141030003F010C'H", "???81214103000?010?"},
        {zeqPrintOctetAsTimeStamp, "'991214103000'H", "'991214103000'H"},
    };
    for (const auto& c : kCases) EXPECT_EQ(display(c.function, c.text), c.printed);
    EXPECT_EQ(printed(world, [&] { zeqPrintOctetAsASCII(world, nullptr); }), "");
}

}  // namespace
}  // namespace qorvun::test
