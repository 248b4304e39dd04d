/*
 * Runs single time texts through the checks made when encoding and decoding, and compares the
 * error row that comes out. Checker sets up a World whose record carries the encoding rules, the
 * direction and the compatibility flags. Its row_of calls a check and turns a thrown Raised into
 * its row, so one table can hold accepted and refused texts side by side.
 */
#include "values/time/time_checks.h"

#include <gtest/gtest.h>

namespace qorvun {
namespace {

constexpr TimeType U = TimeType::Utc, G = TimeType::Generalized;

struct Checker {
    ZeqGlobal record{};
    World world;

    Checker(uint32_t rules, RunningOperation operation, uint64_t compatibilityFlags = 0) {
        record.encodingRules = rules;
        record.runningOperation = operation;
        record.compatibilityFlags = compatibilityFlags;
        // The world points into this same object, so a copied Checker would still refer to the
        // record of the one it was copied from.
        world.record = &record;
        world.mode.errorRoutine = [](World&, Row, const void*) { return Verdict::End; };
    }

    template <class Check>
    Row row_of(Check check) {
        try {
            check(world);
        } catch (const Raised& raised) {
            return raised.row;
        }
        return Row::NoMessage;
    }
};

TEST(TimeChecks, RowOfATextHeldTime) {
    // The rules decide as much as the text: 199912312359Z lacks seconds, which BER takies and DER
    // refuses with TimeNotUtc, the row that also stands for a missing Z and for an offset.
    const struct {
        uint32_t rules;
        TimeType type;
        const char* text;
        Row row;
    } cases[] = {
        {ZEQ_BER, G, "199912312359Z", Row::NoMessage},
        {ZEQ_DER, G, "199912312359Z", Row::TimeNotUtc},
        {ZEQ_PER_ALIGNED, G, "19991231235900", Row::TimeNotUtc},
        {ZEQ_XER, G, "19991231235900", Row::NoMessage},
        {ZEQ_DER, U, "991231235900+0100", Row::TimeNotUtc},
        {ZEQ_DER, G, "19991231235900Z", Row::NoMessage},
        {ZEQ_BER, G, "19991231", Row::TimeOutOfRange},
        {ZEQ_BER, U, "9912312359", Row::TimeOutOfRange},
        {ZEQ_BER, U, "991231235960Z", Row::SecondOutOfRange},
        {ZEQ_DER, U, "991331235959Z", Row::MonthOutOfRange},
    };
    for (const auto& [rules, type, text, row] : cases) {
        Checker decoder(rules, ZEQ_DECODING);
        EXPECT_EQ(
            decoder.row_of([&, text = text, type = type](World& world) { check_time(world, text, type); }),
            row)
            << rules << ' ' << text;
    }
}

TEST(TimeChecks, EncoderGetsWhatItMustRewrite) {
    Checker encoder(ZEQ_DER, ZEQ_ENCODING);
    EXPECT_TRUE(check_time(encoder.world, "199912312359Z", G));
    EXPECT_TRUE(check_time(encoder.world, "19991231235900z", G));
    EXPECT_FALSE(check_time(encoder.world, "19991231235900Z", G));
    // With this flag a lower-case z no longer counts as something to rewrite; the same text gave
    // true just above.
    Checker lenient(ZEQ_DER, ZEQ_ENCODING, 0x8000);
    EXPECT_FALSE(check_time(lenient.world, "19991231235900z", G));
}

TEST(TimeChecks, RowOfACanonicalIsoTime) {
    Checker decoder(ZEQ_DER, ZEQ_DECODING);
    const auto row = [&](const char* text) {
        return decoder.row_of([&](World& world) { check_canonical_iso_time(world, text); });
    };
    EXPECT_EQ(row("10:00+05:30"), Row::NoMessage);
    // Offset minutes of zero are superfluous and make the text non-canonical, while the 30 in
    // +05:30 has to stay.
    EXPECT_EQ(row("10:00+05:00"), Row::TimeNotCanonical);
    EXPECT_EQ(row("2019-02-29"), Row::TimeOutOfRange);
}

}  // namespace
}  // namespace qorvun
