/*
 * Checks how lists of keywords become the driver's settings. A list is parsed into the global
 * testSettings, and the tests read the result back as a summary, as flag words or through
 * zeqGetTestEnv. Since lists add to what earlier ones left behind, the fixture clears the settings
 * before each test and loops over cases clear them again.
 */
#include <vector>

#include "present/driver/driver_test.h"

namespace qorvun::test {
namespace {

using DriverKeywords = DriverTest;

TEST_F(DriverKeywords, ChangeTheSettings) {
    // Keywords may be shortened and written in small letters, and unknown or empty ones are passed
    // over. Naming a step drops the default steps, so t leaves just TRACE; a leading + or # keeps
    // them. NO doesn't remove a rule: +noxer still adds XER.
    const struct {
        const char* list;
        int row;
        const char* summary;
    } cases[] = {
        {"", 0, "TRACE:PPDU:COPY:CC:AUTOMATIC_ENCDEC:COMPRESS"},
        {"BER::PER:nonsense", 0, "BER:PER:TRACE:PPDU:COPY:CC:AUTOMATIC_ENCDEC:COMPRESS"},
        {"pe:c:d:NO:+noxer", 0, "PER:CPER:DER:BER:XER:TRACE:PPDU:COPY:CC:AUTOMATIC_ENCDEC:COMPRESS"},
        {"t", 15, "TRACE:AUTOMATIC_ENCDEC:COMPRESS"},
        {"PPDU:NOTRACE:JSON", 15, "JSON:PPDU:AUTOMATIC_ENCDEC:COMPRESS"},
        {"+BUF:NOCOMPRESS", 46, "TRACE:PPDU:COPY:CC:BUF:AUTOMATIC_ENCDEC"},
        {"+NOCC:NOAUTO", 44, "TRACE:PPDU:COPY:CC:COMPRESS"},  // the summary writes no NO
        {"#T:ASN1CHOP", 55, "TRACE:PPDU:COPY:CC:AUTOMATIC_ENCDEC:COMPRESS:ASN1CHOP"},
    };
    for (const auto& c : cases) {
        testSettings = {};
        EXPECT_EQ(keywords(c.list), c.row) << c.list;
        EXPECT_STREQ(zeqGetTestFlags(), c.summary) << c.list;
    }
}

TEST_F(DriverKeywords, ChangeTheFlags) {
    // Of two opposite keywords the later wins. Some touch one direction only: CC takes NOCONSTRAIN
    // from encoding but leaves it for decoding.
    const struct {
        const char* list;
        uint32_t encoding, decoding, json;
    } cases[] = {
        {"RESTRAIN", RESTRAIN, RESTRAIN, 0},
        {"TRAPPING:NOTRAPPING", NOTRAPPING, NOTRAPPING, 0},
        {"NOTRAPPING:TRAPPING", TRAPPING, TRAPPING, 0},
        {"STRICT_ENC:ZEQ_RELAXED", STRICT_ENCODING_DECODING_RULES, ZEQ_RELAXED, 0},
        {"NOCONSTRAIN:CC", 0, NOCONSTRAIN, 0},
        {"NO_XML:NODEFER", _XML_DECLARATION | IGNORE_DEFER_DECODING, IGNORE_DEFER_DECODING, 0},
        {"JSON_COMPACT:NOJSON_ENC_CONTAINED", 0, 0, JSON_COMPACT_ENCODING | JSON_ENC_CONTAINING_OBJECT},
    };
    for (const auto& c : cases) {
        // Encoding flags start from 0, so that the bits compared come from the list alone.
        testSettings = {.EncodingFlags = 0};
        keywords(c.list);
        EXPECT_EQ(testSettings.EncodingFlags, c.encoding) << c.list;
        EXPECT_EQ(testSettings.DecodingFlags, c.decoding) << c.list;
        EXPECT_EQ(testSettings.JsonFlags, c.json) << c.list;
    }
}

TEST_F(DriverKeywords, NumbersBelongToTheStepBeforeThem) {
    // 40 goes to ASN1CHOP although the rule DER stands between them. That step then has its
    // number, so 7 becomes the run to test, and 3 goes to JSON_INDENT.
    keywords("ASN1CHOP:DER:40:7:JSON_INDENT:3");
    int run = 0, rules = 0;
    void** env = nullptr;
    EXPECT_EQ(zeqGetTestEnv(&run, &rules, &env), kStepChop | kStepJsonIndent);
    EXPECT_EQ(run, 7);
    EXPECT_EQ(rules, 1);
    EXPECT_EQ(*static_cast<int*>(env[5]), 40);
    EXPECT_EQ(testSettings.jsonIndent, 3);
}

TEST_F(DriverKeywords, KeepThirtyRules) {
    for (int i = 0; i < 30; ++i) keywords("DER");
    // The list is full, so this 31st rule is dropped and the last entry is still DER's.
    keywords("CER");
    EXPECT_EQ(testSettings.rules().size(), 30u);
    EXPECT_EQ(testSettings.rules().back(), 2u);
}

TEST_F(DriverKeywords, ArgumentsWinOverTheEnvironmentAndThatOverTheProgram) {
    std::string program = "PER", rule = "DER", step = "PPDU", other = "CER:NOTRACE";
    EXPECT_EQ(zeqSetTestFlags(program.data()), 0);
    // Rules and steps are replaced separately: DER drives out PER, and the PPDU that follows
    // leaves DER in place.
    EXPECT_EQ(zeqSetTestFlags(rule.data()), 0);
    EXPECT_EQ(zeqSetTestFlags(step.data()), 1);
    EXPECT_STREQ(zeqGetTestFlags(), "DER:TRACE:PPDU:AUTOMATIC_ENCDEC:COMPRESS");

    setenv("ZEQ_TEST_RULES", "oer:copy", 1);
    EXPECT_EQ(zeqParseEnvironment(), 1);
    // Once the environment has spoken, the program's list is ignored, and neither CER nor NOTRACE
    // takes effect.
    EXPECT_EQ(zeqSetTestFlags(other.data()), 0);
    EXPECT_STREQ(zeqGetTestFlags(), "OER:TRACE:COPY:AUTOMATIC_ENCDEC:COMPRESS");

    // The first entry stands where a program's name would be and is skipped, so PER doesn't show
    // up in the summary.
    char* arguments[] = {program.data(), step.data(), other.data()};
    EXPECT_EQ(zeqSetTestFlagsEx(3, arguments), 16);
    EXPECT_EQ(zeqParseEnvironment(), 0);
    EXPECT_STREQ(zeqGetTestFlags(), "CER:PPDU:AUTOMATIC_ENCDEC:COMPRESS");
}

TEST(DriverFlagText, NamesEachBitOnce) {
    // TRAPPING has no name of its own in the text, so alone it reads as no flags.
    EXPECT_STREQ(getFlags(TRAPPING), "NO FLAGS");
    EXPECT_STREQ(getFlags(DEBUGPDU | DEFINITE), "DEBUGPDU+DEFINITE");
    EXPECT_STREQ(
        getFlags(STRICT_ENCODING_DECODING_RULES | NOCONSTRAIN | NOTRAPPING, JSON_ENC_CONTAINING_OBJECT),
        "JSON_ENC_CONTAINED_AS_TEXT+STRICT_ENCODING_DECODING_RULES+NOCONSTRAIN+NOTRAPPING");
    EXPECT_TRUE(std::string(getFlags(~0ull, ~0ull)).ends_with("+RESTRAIN+BUFFER_PROVIDED"));
}

}  // namespace
}  // namespace qorvun::test
