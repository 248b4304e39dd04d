// XML text without a codec: escaping, the layout of scalars, REAL forms, the prolog.
#include <gtest/gtest.h>

#include <functional>
#include <limits>

#include "codec/text_checks.h"
#include "core/call.h"
#include "support/test_world.h"
#include "xml/write_real.h"
#include "xml/write_scalars.h"
#include "xml/write_text.h"

namespace qorvun::test {
namespace {

using namespace std::string_literals;
using Write = std::function<void(XmlOut&)>;

// Runs a writing function against a real XmlOut and hands back its text, so that a test can state
// layout and message numbers as plain strings. The world lives as long as one test, so settings
// changed in it hold for the later calls of that test.
class XmlWriting : public testing::Test {
protected:
    // What is written, or the number of the message. A length query must count the same.
    std::string written(const Write& write, bool compact = false) {
        std::string text;
        // The writing round must come first: it fills text, whose size the length query of the
        // second round is then compared with. The write function therefore runs twice and must do
        // the same both times.
        for (const uint32_t flags : {0u, DETERMINE_ENC_LENGTH}) {
            const int code = run_call(world.core(), {.operation = ZEQ_ENCODING}, [&](World& core) {
                Output output(core, {}, Output::Forwards, flags);
                XmlOut out(core, output, compact);
                write(out);
                uint8_t* const end = out.finish();
                if (!flags) text = as_text(output.close_nested(end));
                EXPECT_EQ(output.written(end), text.size());
                return 0;
            });
            // A message ends the loop at once, so a text that is refused while being written gets
            // no length query.
            if (code) return world.message().substr(1, 5);
        }
        return text;
    }

    // As the content of an element on a line at this level.
    std::string in_element(unsigned level, const std::function<void(XmlOut&, Surroundings)>& write) {
        // The writer is told the level and the size of the end tag, here 4 for </o>, because the
        // end tag must fit on the line too.
        return written([&](XmlOut& out) {
            const XmlName name{"o"};
            out.new_line(level);
            out.start_tag(name);
            write(out, {level, name.end_tag_size()});
            out.end_tag(name);
        });
    }

    TestWorld world{{integer()}};
};

// The count must be at least 1, since 0 would wrap around in the loop condition. Eight pieces of 8
// characters make 8 * 8 + 7 = 71.
std::string joined(const std::string& piece, unsigned count) {
    std::string text = piece;
    while (--count) text += " " + piece;
    return text;
}

TEST_F(XmlWriting, ThePolicySaysWhatBecomesOfACharacter) {
    // A parser turns a raw tab or line end in an attribute value into a blank, so these must be
    // references to survive. The apostrophe stays as it is, which suits values in double quotes.
    const TextPolicy attribute{.escapesQuote = true,
                               .tabAsReference = true,
                               .lineFeedAsReference = true,
                               .returnAsReference = true,
                               .refusesControls = true};
    const struct {
        std::string text;
        TextPolicy policy;
        std::string expected;
    } cases[] = {
        {"plain <&>\"'\t\n\r\x7F", {}, "plain &lt;&amp;&gt;\"'\t\n\r\x7F"},
        {"a\"'\t\n\rb", attribute, "a&quot;'&#x9;&#xA;&#xD;b"},
        {"\t\n\r", {.returnAsReference = true}, "\t\n&#xD;"},
        {"a\0\x01\x1F"s, {}, "a<nul/><soh/><is1/>"},
        {"\x01", {.controlPrefix = "c"}, "<c:soh/>"},
        {"\x01", {.controlAttributes = " xmlns=\"\""}, "<soh xmlns=\"\"/>"},
        {"\x01", attribute, "0175E"},
        {"caf\xE9", {.wideAsUtf8 = true}, "caf&#xE9;"},
        {"caf\xE9", {.octetsAsUtf8 = true}, "caf\xC3\xA9"},
        {std::string(5000, 'a') + "<", {}, std::string(5000, 'a') + "&lt;"},
    };
    // Control characters become empty elements such as <soh/>, unless the policy refuses them with
    // 0175E. The octet E9 becomes UTF-8 through octetsAsUtf8 and stays a reference under
    // wideAsUtf8.
    for (const auto& c : cases)
        EXPECT_EQ(written([&](XmlOut& out) { write_8bit_text(out, c.text, c.policy); }), c.expected);
}

TEST_F(XmlWriting, Utf8MustBeTheShortestFormOfAnXmlCharacter) {
    // C0 BC is an overlong form of "<" and E0 83 A9 one of U+00E9; passing them on would leave the
    // first unescaped. ED A0 80 is a surrogate, EF BF BE is U+FFFE, and F4 90 80 80 lies beyond
    // U+10FFFF.
    const std::pair<std::string, std::string> cases[] = {
        {"\xC3\xA9<\xF0\x9F\x98\x80", "\xC3\xA9&lt;\xF0\x9F\x98\x80"},
        {"\xA9", "0175E"},
        {"a\xE2\x82", "0175E"},
        {"\xFE\x80\x80\x80\x80\x80\x80\x80", "0175E"},
        {"\xC3\x41", "0120S"},
        {"\xC0\xBC", "0120S"},
        {"\xE0\x83\xA9", "0120S"},
        {"\xED\xA0\x80", "0175E"},
        {"\xEF\xBF\xBE", "0175E"},
        {"\xF4\x90\x80\x80", "0175E"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(written([&](XmlOut& out) { write_utf8_text(out, c.first, {}); }), c.second);
}

TEST_F(XmlWriting, WideCharactersAreReferencesOfWholeOctetsOrUtf8) {
    const auto wide = [&](std::u32string text, TextPolicy policy) {
        // The size counts characters, not octets; the 4 is the width of each.
        const StringView characters(reinterpret_cast<const uint8_t*>(text.data()), text.size(), 4);
        return written([&](XmlOut& out) { write_wide_text(out, characters, policy); });
    };
    // References are padded to whole octets, so U+0100 gives 0100 and U+1F600 gives 01F600. Here
    // octetsAsUtf8 has no effect on the wide characters; the next check needs wideAsUtf8 for that.
    EXPECT_EQ(wide(U"A<\0\x7F\u0100\u20AC\U0001F600"s, {.octetsAsUtf8 = true}),
              "A&lt;<nul/>&#x7F;&#x0100;&#x20AC;&#x01F600;");
    EXPECT_EQ(wide(U"\"\u00E9\u20AC", {.escapesQuote = true, .wideAsUtf8 = true}),
              "&quot;\xC3\xA9\xE2\x82\xAC");
    // A surrogate, a noncharacter and a value past the last code point are not XML characters.
    for (const char32_t code : {0xD800, 0xFFFF, 0x110000}) EXPECT_EQ(wide({code}, {}), "0175E");
}

TEST_F(XmlWriting, HexadecimalDigitsWrapWhenTheirEndTagWouldPassTheLine) {
    const auto digits = [&](size_t count, bool maySpace = true) {
        const std::vector<uint8_t> octets(count, 0xAB);
        return in_element(2, [&](XmlOut& out, Surroundings around) {
            around.maySpace = maySpace;
            write_hexadecimal(out, octets, around);
        });
    };
    // With 32 octets the line takes 2 + 3 + 71 + 4 = 80 characters and stays whole. One more octet
    // would make it 83, so the digits move to lines of their own, where 33 octets end at column
    // 78. With 34 they would end at column 80, and there they wrap.
    const std::string line = joined("ABABABAB", 8);
    EXPECT_EQ(digits(5), "\n  <o>ABABABAB AB</o>");
    EXPECT_EQ(digits(32), "\n  <o>" + line + "</o>");
    EXPECT_EQ(digits(33), "\n  <o>\n    " + line + " AB\n  </o>");
    EXPECT_EQ(digits(34), "\n  <o>\n    " + line + "\n    ABAB\n  </o>");
    EXPECT_EQ(digits(100),
              "\n  <o>\n    " + line + "\n    " + line + "\n    " + line + "\n    ABABABAB\n  </o>");
    // Without permission to space there are neither blanks nor breaks: 2000 digits, 6 characters
    // before them and 4 for the end tag.
    EXPECT_EQ(digits(1000, false).size(), 2010u);
}

TEST_F(XmlWriting, BitsStandInGroupsOfEight) {
    const std::vector<uint8_t> octets(20, 0xA1);
    const auto bits = [&](unsigned level, uint64_t count, bool maySpace = true) {
        return in_element(level, [&](XmlOut& out, Surroundings around) {
            around.maySpace = maySpace;
            write_bits(out, octets.data(), count, around);
        });
    };
    // The count is in bits, so the last five bits of the second octet are left out.
    EXPECT_EQ(bits(0, 11), "\n<o>10100001 101</o>");
    EXPECT_EQ(bits(0, 11, false), "\n<o>10100001101</o>");
    EXPECT_EQ(bits(2, 64), "\n  <o>" + joined("10100001", 8) + "</o>");
    // Lines break only between groups. The 65th bit starts a ninth group and goes to a new line,
    // although " 1" would end at column 77.
    EXPECT_EQ(bits(2, 65), "\n  <o>\n    " + joined("10100001", 8) + "\n    1\n  </o>");
    // A deep line has 40 characters behind its blanks.
    const std::string deep = "\n" + std::string(60, ' ');
    // Four groups take 35 characters; a fifth would make 44, more than the 40 allowed.
    EXPECT_EQ(bits(60, 40),
              deep + "<o>" + deep + "  " + joined("10100001", 4) + deep + "  10100001" + deep + "</o>");
}

TEST_F(XmlWriting, NumbersAndIdentifiersMoveToALineOfTheirOwn) {
    const std::string full(70, 'x');
    const auto behind_text = [&](const Write& write, bool compact = false) {
        // The 70 characters fill the line first and are cut off again, so the expected texts show
        // just what follows them.
        return written([&](XmlOut& out) { out.write(full), write(out); }, compact).substr(full.size());
    };
    // Tagged asks for 4 more characters behind the value: 70 + 6 + 4 = 80 still fits for -12345,
    // while -123456 makes 81 and moves. Its own line is indented one level deeper and followed by
    // a break for the end tag. Bare has no end tag, so it keeps its level and gets no break behind
    // it.
    const Surroundings tagged{0, 4}, bare{2, 0}, unspaced{0, 4, false};
    EXPECT_EQ(behind_text([&](XmlOut& out) { write_integer(out, int64_t{-12345}, tagged); }), "-12345");
    const Write longer = [&](XmlOut& out) { write_integer(out, int64_t{-123456}, tagged); };
    EXPECT_EQ(behind_text(longer), "\n  -123456\n");
    EXPECT_EQ(behind_text(longer, true), "-123456");
    EXPECT_EQ(behind_text([&](XmlOut& out) { write_integer(out, UINT64_MAX, unspaced); }),
              "18446744073709551615");
    EXPECT_EQ(behind_text([&](XmlOut& out) { write_identifier(out, "red", tagged); }), "<red/>");
    EXPECT_EQ(behind_text([&](XmlOut& out) { write_identifier(out, "blue", tagged); }), "\n  <blue/>\n");
    EXPECT_EQ(behind_text([&](XmlOut& out) { write_identifier(out, "turquoise", bare); }),
              "\n  <turquoise/>");
    // At 81 the same number just fits. A negative width gives the same layout as the setting the
    // test began with.
    world->lineWidth = 81;
    EXPECT_EQ(behind_text(longer), "-123456");
    world->lineWidth = -200;
    EXPECT_EQ(behind_text(longer), "\n  -123456\n");
}

TEST_F(XmlWriting, RealNumbersInEveryForm) {
    // The largest finite double stands for infinity, so it is never written as a number. Forms
    // that have no way to write infinity or NaN answer 0244S, and the decimal form refuses minus
    // zero with 0243S.
    constexpr double kLargest = std::numeric_limits<double>::max();
    const struct {
        double value;
        const char *normal, *textOnly, *modified, *decimal;
    } cases[] = {
        {1.5, "1.5E0", "1.5E0", "1.5", "1.5"},
        {-1.5, "-1.5E0", "-1.5E0", "-1.5E0", "-1.5"},
        {100, "1.0E2", "1.0E2", "100", "100"},
        {1e-5, "1.0E-5", "1.0E-5", "1E-05", "0.00001"},
        {1e10, "1.0E10", "1.0E10", "1.0E10", "10000000000"},
        {0.1 + 0.2, "3.0000000000000004E-1", "3.0000000000000004E-1", "0.30000000000000004",
         "0.30000000000000004"},
        {0, "0", "0", "0", "0"},
        {-0.0, "-0", "-0", "-0", "0243S"},
        {kLargest, "<PLUS-INFINITY/>", "0244S", "INF", "0244S"},
        {-kLargest, "<MINUS-INFINITY/>", "0244S", "-INF", "0244S"},
        {std::numeric_limits<double>::quiet_NaN(), "<NOT-A-NUMBER/>", "0244S", "NaN", "0244S"},
    };
    for (const auto& c : cases) {
        const auto in = [&](RealForm form) {
            return written([&](XmlOut& out) { write_real(out, c.value, form); });
        };
        EXPECT_EQ(in(RealForm::Normal), c.normal);
        EXPECT_EQ(in(RealForm::TextOnly), c.textOnly);
        EXPECT_EQ(in(RealForm::Modified), c.modified);
        EXPECT_EQ(in(RealForm::Decimal), c.decimal);
    }
    // A float must get the shortest digits that identify it as a float; widened to double first,
    // 0.1f would give 0.10000000149011612.
    EXPECT_EQ(written([](XmlOut& out) { write_real(out, 0.1f, RealForm::Modified); }), "0.1");
    EXPECT_EQ(written([](XmlOut& out) { write_real(out, 1.0000001f, RealForm::Modified); }), "1.0000001");
}

TEST_F(XmlWriting, RealTextsInEveryForm) {
    // A text that already suits the form is kept, trailing zeros included: 12.50 changes only in
    // the canonical form, to 1.25E1. The plus sign of +5 does not suit the normal form, so it is
    // rewritten there. Infinity is recognised with an underscore; with a hyphen it is refused like
    // an empty text.
    const struct {
        const char *text, *normal, *canonical, *modified, *decimal;
    } cases[] = {
        {"12.50", "12.50", "1.25E1", "12.50", "12.50"},
        {"+5", "5.0E0", "5.0E0", "+5", "+5"},
        {"15E2", "1.5E3", "1.5E3", "1.5E3", "1500"},
        {"-0.000", "-0.000", "-0", "-0.000", "0243S"},
        {"MINUS_INFINITY", "<MINUS-INFINITY/>", "<MINUS-INFINITY/>", "-INF", "0244S"},
        {"PLUS-INFINITY", "0091E", "0091E", "0091E", "0091E"},
        {"", "0091E", "0091E", "0091E", "0091E"},
        {"1E", "0039E", "0039E", "0039E", "0039E"},
    };
    for (const auto& c : cases) {
        const auto in = [&](RealForm form) {
            return written([&](XmlOut& out) { write_real_text(out, c.text, form); });
        };
        EXPECT_EQ(in(RealForm::Normal), c.normal);
        EXPECT_EQ(in(RealForm::Canonical), c.canonical);
        EXPECT_EQ(in(RealForm::Modified), c.modified);
        EXPECT_EQ(in(RealForm::Decimal), c.decimal);
    }
}

TEST_F(XmlWriting, ThePrologFollowsTheSettings) {
    // The prolog must come before the root tag, and the attribute between open_tag and
    // close_empty_tag, while the tag is still open.
    const Write document = [](XmlOut& out) {
        out.prolog();
        out.open_tag({"R", "p"});
        out.write(" a=\"1\"");
        out.close_empty_tag();
    };
    const std::string declaration = R"(<?xml version="1.0" encoding="UTF-8"?>)", root = R"(<p:R a="1"/>)";
    EXPECT_EQ(written(document), declaration + "\n" + root);
    // The last argument chooses the keyword: 1 gives SYSTEM and 2, used further down, gives
    // PUBLIC.
    zeqSetXmlDTD(world, "R", "r.dtd", 1);
    zeqSetXmlStylesheet(world, "s.xsl");
    EXPECT_EQ(
        written(document, true),
        declaration + R"(<!DOCTYPE R SYSTEM "r.dtd"><?xml-stylesheet type="text/xsl" href="s.xsl"?>)" + root);
    // The settings stay in the world between calls, so the new DTD replaces the old one and the
    // null pointer takes the stylesheet away again.
    zeqSetXmlDTD(world, "R", "id", 2);
    zeqSetXmlStylesheet(world, nullptr);
    // Setting this flag leaves the XML declaration out; the DOCTYPE is still written.
    world->encodingFlags |= _XML_DECLARATION;
    world->internalFlags |= 0x200;
    EXPECT_EQ(written(document), "<!DOCTYPE R PUBLIC \"id\">\n" + root + "\n");
}

}  // namespace
}  // namespace qorvun::test
