/*
 * Runs the test driver on small integers and checks its log, its return code and the state it
 * leaves in the world. A test sets keywords, then calls the driver inside log_of, which captures
 * the log and keeps the result in code. The first tests go from a value through encoder, decoder
 * and comparison; the last two start from given encodings. Where userPointer is set, the driver
 * counts its runs in the counter it points to.
 */
#include "present/driver/driver_test.h"
#include "qorvun.h"
#include "support/has_zlib.h"
#include "support/json_link.h"
#include "support/printed.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

class TestDriver : public DriverTest {
protected:
    // The log; `code` is what the call returned.
    template <class Call>
    std::string log_of(TestWorld& on, Call call) {
        return printed(on, [&] { code = call(); });
    }
    std::string log_of_test(TestWorld& on, const std::string& value, int pdunum = 1) {
        return log_of(on, [&] { return zeqTest(on, pdunum, on.make(small, value)); });
    }

    // Has to stay above world, whose initialiser uses it: members are built in the order of their
    // declaration.
    const Type small = integer(0, 7).named("Small");
    TestWorld world{{small},
                    {.links = {zeqLinkBer, zeqLinkDer, zeqLinkConstraint},
                     .builtFor = ZEQ_BUILT_FOR_BER | ZEQ_BUILT_FOR_DER | ZEQ_BUILT_FOR_JSON}};
    // Without this counter in userPointer, the log calls the runs Run 0.
    long runs = 0;
    int code = -1;
};

TEST_F(TestDriver, LogsEveryStep) {
    world->userPointer = &runs;
    keywords("BER:+NOTRACE:BUF");
    // The log of one pass. BUF makes the driver go through the same run twice, first without and
    // then with a buffer provided, and the two logs differ only in that word. The encoding 020105
    // is tag 02, length 1 and value 5.
    const auto half = [](const std::string& buffer) {
        return "---------- Run 1 of the BER DEFINITE-Length Encoder ----------\n"
               "Flags passed: AUTOMATIC_ENCDEC+DEFINITE," +
               buffer +
               " BUFFER PROVIDED.\n"
               "\n\tUnencoded PDU...\n\n"
               "value Small ::= 5\n"
               "\n\tChecking constraints...\n\n"
               "Constraints checking succeeded\n"
               "\nPDU successfully encoded, in 3 bytes:\n"
               "020105\n"
               "\n========== Run 1 of the BER Decoder for DEFINITE PDU ==========\n"
               "Flags passed: AUTOMATIC_ENCDEC," +
               buffer +
               " BUFFER PROVIDED.\n"
               "\nPDU successfully decoded, in 8 bytes\n"
               "\n\tDecoded PDU...\n\n"
               "value Small ::= 5\n"
               "\nCopying the Decoded PDU...\n"
               "Comparing the Original and Copied PDUs...\n"
               "Value comparison succeeded\n";
    };
    EXPECT_EQ(log_of_test(world, "5"), half(" NO") + half(""));
    EXPECT_EQ(code, 0);
    // The flags listed in the log belong to the run and don't stay in the world.
    EXPECT_EQ(zeqGetFlags(world), NOTRAPPING);
}

TEST_F(TestDriver, RunsEachLinkedRulePlainAndCompressed) {
    if (!kHasZlib) GTEST_SKIP() << "built without zlib";
    zeqLinkZlib(world);
    const std::string log = log_of_test(world, "5");
    // Definite BER, indefinite BER and DER, each plain and compressed, make 6.
    EXPECT_EQ(occurrences(log, "Value comparison succeeded"), 6);
    EXPECT_EQ(occurrences(log, "\n\tTracing Information from the BER INDEFINITE-Length Encoder...\n\n"), 2);
    EXPECT_EQ(occurrences(log, "\n========== Run 0 of the DER Decoder ==========\n"), 2);
    EXPECT_EQ(occurrences(log, "COMPRESS+DEBUGPDU+AUTOMATIC_ENCDEC+IGNORE_DEFER_DECODING+DEFINITE,"), 1);

    world.use(ZEQ_DER);
    // With -1 as the PDU number just one encoder run is logged, although two rules are linked and
    // compression is on. The world's own rule must survive the call.
    keywords("ALT:COMPRESS");
    EXPECT_EQ(occurrences(log_of_test(world, "5", -1), "----- Run 0 encoder\n"), 1);
    EXPECT_EQ(zeqGetEncodingRules(world), ZEQ_DER);
    EXPECT_EQ(world->lineWidth, 35);
}

TEST_F(TestDriver, GoesOnAfterAFailedCheck) {
    keywords("DER:CC:NOTRACE:BUF");
    const std::string log = log_of_test(world, "9");
    // 9 lies outside 0 to 7. The encoder is still tried after the check fails, but its error ends
    // the test: no decoder and no second pass follow.
    EXPECT_EQ(log.substr(log.find("ZeqCheck")),
              "ZeqCheckConstraints failed with return code = 77\n"
              "Encoding failed with return code = 17\n"
              "E0062S: Value range constraint violated, value = 9; check PDU #1 'Small'.\n");
    EXPECT_EQ(code, ZEQ_CONSTRAINT_VIOLATED);
}

TEST_F(TestDriver, TestsOnlyTheRunAskedFor) {
    world->userPointer = &runs;
    keywords("2");
    // The counter goes up with each call, the silent ones too, so only the second of the three
    // calls is run 2 and prints.
    EXPECT_EQ(log_of_test(world, "5"), "");
    EXPECT_NE(log_of_test(world, "5"), "");
    EXPECT_EQ(log_of_test(world, "5"), "");
}

TEST_F(TestDriver, LeaksNothingWhenMemoryRunsOut) {
    keywords("DER:+BUF");
    // Made before the loop, so that its own memory isn't among the allocations that fail.
    void* const value = world.make(small, "5");
    uint64_t k = 0;
    // Lets the first allocation fail, then the second, and so on, until a whole test passes
    // without reaching the failing one.
    do {
        world.fail_allocation(++k);
        log_of(world, [&] { return zeqTest(world, 1, value); });
    } while (code == ZEQ_OUT_OF_MEMORY);
    world.fail_allocation(0);
    EXPECT_EQ(code, 0);
    EXPECT_GT(k, 5u);
}

TEST_F(TestDriver, TakesEncodingsOneAfterTheOther) {
    world->userPointer = &runs;
    keywords("ALT:NOTRACE");
    zeqSetPresetDecFlags(world, PRESET_ADVANCE_INPUT);
    // Two good integers, then 04 00, whose tag is not that of an INTEGER.
    std::vector<uint8_t> octets = hex("02 01 05 02 01 06 04 00");
    DataBuffer rest{octets.size(), octets.data()};
    const auto test_all = [&] { return zeqTestConcatenatedEncodings(world, -1, &rest); };

    world.use(ZEQ_DER);
    const std::string log = log_of(world, test_all);
    EXPECT_EQ(
        log.substr(log.find("\n########## Run  2")),
        "\n########## Run  2 of the DER Decoder ##########\nFlags passed: NO FLAGS.\n\nEncoding:\n02010604 "
        "00\n"
        "\n\tCall zeqTest() to check a decoded PDU... \n"
        "----- Run 2 encoder\n020106\n===== Run 2 decoder\n"
        "\n########## Run  3 of the DER Decoder ##########\nFlags passed: NO FLAGS.\n\nEncoding:\n0400\n"
        "\nDecoder error code: 9\n");
    EXPECT_EQ(code, 9);
    // The input has moved past both good encodings, 3 octets each, and stops at the start of the
    // one that failed.
    EXPECT_EQ(rest.value, &octets[6]);
    EXPECT_EQ(runs, 3);

    zeqSetEncodingRules(world, ZEQ_OER);  // not linked
    EXPECT_EQ(log_of(world, test_all), "");
    EXPECT_EQ(code, 0);

    world.use(ZEQ_DER);
    // Only the middle one can be decoded: the first has the wrong tag and the last breaks off
    // after its length octet.
    DataBuffer each[] = {rest, {3, octets.data()}, {2, octets.data()}};
    EXPECT_EQ(
        occurrences(log_of(world, [&] { return zeqTestMultipleEncodings(world, 1, each, 3); }), "D0081S"), 1);
    EXPECT_EQ(code, 2);
}

TEST_F(TestDriver, KnowsWhichJsonCasesShouldFail) {
    keywords("JSON:ALT:NOTRACE");
    std::string good = "5", bad = "true";
    // The last member says whether a failure is expected. The third case succeeds against
    // expectation and the fourth fails against it, so each warning comes once.
    JsonTestRecord cases[] = {{1, 0, 0, {1, good.data()}, 0},
                              {1, 0, 0, {4, bad.data()}, 1},
                              {1, 0, 0, {1, good.data()}, 1},
                              {1, NOCONSTRAIN, 0, {4, bad.data()}, 0}};
    const auto test_all = [&] { return zeqTestMultipleJerEncodings(world, cases, 4); };
    world.use(ZEQ_DER);
    // The world is built for JSON but the rule isn't linked yet, so no case is tried and DER stays
    // set.
    EXPECT_EQ(log_of(world, test_all), "zeqSetEncodingRules() failed for ZEQ_JSON!\n");
    EXPECT_EQ(zeqGetEncodingRules(world), ZEQ_DER);

    link_json(world);
    const std::string log = log_of(world, test_all);
    EXPECT_EQ(code, 1);
    EXPECT_EQ(occurrences(log, "WARNING: Unexpected successful return!!!\n"), 1);
    EXPECT_EQ(occurrences(log, "WARNING: unexpected failure!!!\nD0"), 1);
    EXPECT_EQ(occurrences(log, "Flags passed: NOCONSTRAIN.\n\nEncoding:\ntrue\n"), 1);
    EXPECT_EQ(zeqGetFlags(world), NOTRAPPING);
}

}  // namespace
}  // namespace qorvun::test
