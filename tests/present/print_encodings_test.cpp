// Encodings as people read them: hex dumps, XML and JSON.
#include <gtest/gtest.h>

#include "qorvun/present.h"
#include "support/printed.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

class PrintEncodings : public testing::Test {
protected:
    // Dumps count octets that rise from first; the cast lets them wrap after 0xFF.
    std::string hex_dump(size_t count, uint8_t first = 0x41) {
        std::vector<uint8_t> octets(count);
        for (size_t i = 0; i < count; ++i) octets[i] = static_cast<uint8_t>(first + i);
        return printed(world, [&] { zeqPrintHex(world, octets.data(), static_cast<long>(count)); });
    }
    std::string xml(std::string_view text, bool pretty = true) {
        return printed(world,
                       [&] { zeqPrintXML(world, text.data(), static_cast<long>(text.size()), pretty); });
    }
    std::string json(std::string_view text, bool pretty = true) {
        return printed(world,
                       [&] { zeqPrintJSON(world, text.data(), static_cast<long>(text.size()), pretty); });
    }

    TestWorld world{{integer()}};
};

TEST_F(PrintEncodings, HexInGroupsOfFourOctets) {
    // A line holds 32 octets. A blank follows each full group unless the line ends at octet 32, so
    // 4 octets leave a blank at the end and 5 don't.
    const std::string full = "00010203 04050607 08090A0B 0C0D0E0F 10111213 14151617 18191A1B 1C1D1E1F\n";
    EXPECT_EQ(hex_dump(0), "");
    EXPECT_EQ(hex_dump(4), "41424344 \n");
    EXPECT_EQ(hex_dump(5), "41424344 45\n");
    EXPECT_EQ(hex_dump(32, 0), full);
    EXPECT_EQ(hex_dump(33, 0), full + "20\n");
}

TEST_F(PrintEncodings, HexWithOffsetsAndCharacters) {
    // This flag switches to the other layout, with 16 octets a line, an offset in hexadecimal and
    // a column of characters.
    world.core().debugFlags = 0x80;
    EXPECT_EQ(hex_dump(0), "");
    // The characters begin 43 places after the hex does, however short the line: 7 + 36 here, 4 +
    // 39 and 2 + 41 below.
    EXPECT_EQ(hex_dump(3), "#   000000:   4142 43" + std::string(36, ' ') + "ABC\n");
    EXPECT_EQ(hex_dump(2, 0x7E), "#   000000:   7E7F" + std::string(39, ' ') + "~.\n");
    EXPECT_EQ(hex_dump(17),
              "#   000000:   4142 4344 4546 4748 494A 4B4C 4D4E 4F50    ABCDEFGHIJKLMNOP\n"
              "#   000010:   51" +
                  std::string(41, ' ') + "Q\n");
}

TEST_F(PrintEncodings, LinesAsTheyAre) {
    // A carriage return is dropped before a line feed and kept elsewhere.
    const std::string_view text = "<a>\r\n \r b\n</a>";
    EXPECT_EQ(xml(text, false), "<a>\n \r b\n</a>");
    EXPECT_EQ(json(text, false), "<a>\n \r b\n</a>");
    const std::string longLine(5000, 'x');
    EXPECT_EQ(xml(longLine, false), longLine);
    // The zero octet disappears without ending the text, and %s comes out as it stands, so the
    // text must not be used as a format.
    EXPECT_EQ(xml({"a\0b%s", 5}, false), "ab%s");
}

TEST_F(PrintEncodings, IndentedJson) {
    zeqSetJsonIndentSize(world, 2);
    // Brackets and quotation marks inside strings don't count as structure. Broken input is still
    // printed: a closing bracket with nothing open doesn't move the indentation below zero, and an
    // open string runs to the end.
    const struct {
        std::string_view text, printed;
    } kCases[] = {
        {R"({"a":1,"b":[]})", "{\n  \"a\": 1,\n  \"b\": []\n}\n"},
        {R"( [ true , -1.5e3 , { "x" : { "y" : null } } ] )",
         "[\n  true,\n  -1.5e3,\n  {\n    \"x\": {\n      \"y\": null\n    }\n  }\n]\n"},
        {R"({"a\"{":"\\","b":"c"})", "{\n  \"a\\\"{\": \"\\\\\",\n  \"b\": \"c\"\n}\n"},
        {"{}", "{}\n"},
        {" \r\n\t", "\n"},
        {R"(]"open)", "]\"open\n"},
    };
    for (const auto& c : kCases) EXPECT_EQ(json(c.text), c.printed);
}

TEST_F(PrintEncodings, IndentedXml) {
    // Text directly after a start tag keeps the element on one line, while an empty element is
    // split in two. Markup inside comments, CDATA and attribute values is not taken for tags. Text
    // before the first markup and whatever follows the text after the root element is dropped, and
    // a tag that breaks off is printed as far as it goes.
    const struct {
        std::string_view text, printed;
    } kCases[] = {
        {"<?xml version=\"1.0\"?>\r\n<R>\n<a>1</a>\n<b><c/></b></R>\n",
         "<?xml version=\"1.0\"?>\n\n<R>\n  <a>1</a>\n  <b>\n    <c/>\n  </b>\n</R>"},
        {"<R><a></a></R>", "<R>\n  <a>\n  </a>\n</R>"},
        {"junk<R a=\"1\"\n\t b = '/ >  '  c  =  \"2\"\r\n/>", "<R a=\"1\" b = '/ >  ' c=\"2\"/>"},
        {"<R  >text\n</R \n>", "<R>text\n</R>"},
        {"<R><![CDATA[<a>]]]> </R>", "<R><![CDATA[<a>]]]>\n</R>"},
        {"<R>\n<![CDATA[x]]>\n</R>", "<R>\n  <![CDATA[x]]>\n</R>"},
        {"<!DOCTYPE R [<!ELEMENT R (a)>]><!-- <a> -> -->\nx<R><!-- <b> --><a/></R>\n<?p?>gone<R/>",
         "<!DOCTYPE R [<!ELEMENT R (a)>]>\n<!-- <a> -> -->\n\nx<R>\n  <!-- <b> -->\n  <a/>\n</R>\n<?p?>"},
        {"<R></R>gone", "<R>\n</R>"},
        {"no markup", ""},
        {"<R><a b=\"", "<R>\n  <a b=\""},
        {"<!--", "<!--"},
    };
    for (const auto& c : kCases) EXPECT_EQ(xml(c.text), c.printed);
}

TEST_F(PrintEncodings, DeepNestingStopsMovingRight) {
    std::string text;
    for (int i = 0; i < 600; ++i) text += "<a>";
    // At two blanks a level, the last of 600 elements would stand 1198 blanks in. Indentation
    // stops at 1000, so the last two lines are alike.
    const std::string last = "\n" + std::string(1000, ' ') + "<a>";
    EXPECT_TRUE(xml(text).ends_with(last + last));
}

}  // namespace
}  // namespace qorvun::test
