/*
 * Checks the driver's compact views of encodings: hex with long runs folded, XML and JSON with
 * control characters made visible and long content cut. The tests print raw octets through one
 * world and compare the captured text exactly. The last one installs its own print routine to see
 * the separate pieces.
 */
#include <gtest/gtest.h>

#include "qorvun/test_driver.h"
#include "support/printed.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

class EncodingViews : public testing::Test {
protected:
    std::string as_hex(const std::vector<uint8_t>& octets) {
        return printed(world, [&] { zeqPrintEncodedMessage(world, octets.data(), octets.size()); });
    }
    std::string as_xml(std::string_view text) {
        return printed(world, [&] { zeqPrintXmlEncodedMessage(world, text.data(), text.size()); });
    }

    TestWorld world{{null()}};
};

TEST_F(EncodingViews, FoldLongRunsInLongEncodings) {
    EXPECT_EQ(as_hex(std::vector<uint8_t>(1023)).find("length"), std::string::npos);
    EXPECT_EQ(as_hex(std::vector<uint8_t>(1024)), "00...(length=1024)         \n");

    // 20 + 13 + 1000 + 3 octets make 1036, past the 1024 where folding begins. The run of 13 is
    // too short to fold, so its last 01 shares a group with the folded 02.
    std::vector<uint8_t> octets(20, 0xAA);
    octets.insert(octets.end(), 13, 0x01);
    octets.insert(octets.end(), 1000, 0x02);
    octets.insert(octets.end(), {3, 4, 5});
    EXPECT_EQ(as_hex(octets),
              "AA...(length=20)  01010101 01010101 01010101 0102...(length=1000)      \n030405\n");
}

TEST_F(EncodingViews, ShowControlCharactersOfConstantTexts) {
    EXPECT_EQ(as_xml("<a>\1\t\n</a>\177"), "<a>\\x01\t\n</a>\\x7F");
    // The length is passed because a zero octet stands inside: é counts as two of the 7.
    EXPECT_EQ(printed(world, [&] { zeqPrintJsonEncodedMessage(world, "\"\0é\"\r\2", 7); }),
              "\"\\x00é\"\r\\x02");
}

TEST_F(EncodingViews, CutContentButNoMarkup) {
    const std::string most(1024, 'x'), more(1500, 'x');
    EXPECT_EQ(as_xml("<a>" + most + "</a>"), "<a>" + most + "</a>");
    EXPECT_EQ(as_xml("<" + more + ">" + more + "</a>" + more),
              "<" + more + ">" + most + "...</a>" + most + "...");
}

TEST_F(EncodingViews, HandOverWholeCharacters) {
    std::string text = "x";
    // 1 + 2000 * 3 = 6001 octets; the leading x shifts the three-octet characters, so a cut at a
    // multiple of three would split one.
    for (int i = 0; i < 2000; ++i) text += "€";
    // Static, because a lambda that becomes a plain function pointer can't capture a local.
    static size_t total;
    total = 0;
    zeqSetUserVprint(world, nullptr, [](ZeqGlobal*, const char*, va_list arguments) {
        const std::string_view piece = va_arg(arguments, const char*);
        EXPECT_TRUE(piece.ends_with("€"));
        total += piece.size();
        return 0;
    });
    zeqPrintJsonEncodedMessage(world, text.data(), text.size());
    EXPECT_EQ(total, text.size());
}

}  // namespace
}  // namespace qorvun::test
