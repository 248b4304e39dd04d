/*
 * Follows time texts and time values through the functions that read, compare, normalise and write
 * them. Most tests begin with scan_time, whose ScannedTime then goes to is_canonical,
 * put_canonical_time or time_value. The last two tests start from a TimeStruct instead:
 * range_fault names the field that is wrong, and put_time writes the text. The tables keep exact
 * arithmetic on the digits apart from the milliseconds of a TimeStruct, which cannot hold longer
 * fractions.
 */
#include "values/time/useful_time.h"

#include <gtest/gtest.h>

#include <string>

namespace qorvun {
namespace {

constexpr TimeType U = TimeType::Utc, G = TimeType::Generalized;

TEST(UsefulTime, CanonicalText) {
    // A fraction belongs to the last unit given: .25 after the hour is 15 minutes, .5 after the
    // minute 30 seconds. The row with 23 digits is 0.000123456789... hours times 3600, which has
    // more digits than a double can keep. Offsets carry through days, months and years, with 2100
    // no leap year and year 00 of a UTCTime one. Two-digit years wrap, so 99 is followed by 00.
    const struct {
        TimeType type;
        std::string text, canonical;
    } cases[] = {
        {G, "20200101103015.500+0100", "20200101093015.5Z"},
        {G, "202001011030.5Z", "20200101103030Z"},
        {G, "2020010110.25Z", "20200101101500Z"},
        {G, "2020010110,00012345678901234567890Z", "20200101100000.44444444044444444404Z"},
        {G, "20200101103015.000", "20200101103015Z"},
        {G, "20201231233000-0100", "20210101003000Z"},
        {G, "20210101003000+01", "20201231233000Z"},
        {G, "20200301003000+0100", "20200229233000Z"},
        {G, "21000301003000+0100", "21000228233000Z"},
        {G, "99991230233000-0100", "99991231003000Z"},
        {G, "00000102003000+0100", "00000101233000Z"},
        {U, "991231233000-0100", "000101003000Z"},
        {G, "2020010110", "20200101100000Z"},
        {U, "2001010030+0100", "191231233000Z"},
        {U, "0001010030+0100", "991231233000Z"},
        {U, "000229233015-0045", "000301001515Z"},
    };
    for (const auto& [type, text, canonical] : cases) {
        const ScannedTime scanned = scan_time(text, type);
        ASSERT_TRUE(scanned.complete) << text;
        // The canonical text can be longer than its source: 2020010110 has 10 characters and
        // becomes 20200101100000Z with 15. The function returns the end of what it wrote, and the
        // string is cut there, so a leftover # would show a wrong end.
        std::string out(text.size() + kCanonicalTimeGrowth, '#');
        out.resize(put_canonical_time(out.data(), scanned, type) - out.data());
        EXPECT_EQ(out, canonical) << text;
        EXPECT_FALSE(is_canonical(scanned)) << text;
        EXPECT_TRUE(is_canonical(scan_time(out, type))) << out;
    }
}

TEST(UsefulTime, OnlyOneTextIsCanonical) {
    for (const char* text : {"199912312359Z", "20240101120000.50Z", "20240101120000.0Z", "20240101120000,5Z",
                             "20240101120000", "20240101120000+0000", "20240101120000z"}) {
        EXPECT_FALSE(is_canonical(scan_time(text, G))) << text;
    }
    // The second argument admits the lower-case z that the last text of the loop was refused for.
    EXPECT_TRUE(is_canonical(scan_time("20240101120000z", G), true));
}

TEST(UsefulTime, MalformedTextsAreIncomplete) {
    // Each row breaks one rule, such as a point without digits, a lone minute digit, text after
    // the Z, an offset hour of 24 or an offset minute of 60. A UTCTime is stricter: it needs its
    // zone and takes no fraction.
    const struct {
        TimeType type;
        const char* text;
    } cases[] = {
        {G, ""},
        {G, "202001"},
        {G, "2020010110.Z"},
        {G, "20200101101Z"},
        {G, "20200101101010Zx"},
        {G, "20200101101010101Z"},
        {G, "20200101101010+"},
        {G, "20200101101010+2400"},
        {G, "20200101101010-0060"},
        {G, "20200101101010+010"},
        {U, "200101101010"},
        {U, "200101101010.5Z"},
        {U, "200101Z"},
    };
    for (const auto& [type, text] : cases) EXPECT_FALSE(scan_time(text, type).complete) << text;
}

TEST(UsefulTime, FractionsBecomeMilliseconds) {
    // Digits beyond the third are rounded, so .1235 gives 124, but never up into the next second:
    // .9999 stays at 999. A fraction of a larger unit is spread over the smaller ones, and .25 of
    // a day is 6 hours.
    const struct {
        const char* text;
        int hour, minute, second, millisecond;
    } cases[] = {
        {"20240301123000.12345Z", 12, 30, 0, 123},
        {"20240301123000.1235Z", 12, 30, 0, 124},
        {"20240301123000.9999Z", 12, 30, 0, 999},
        {"202403011230,25Z", 12, 30, 15, 0},
        {"2024030112.5", 12, 30, 0, 0},
        {"2024030112.99999999999999", 12, 59, 59, 999},
        {"20240301.25", 6, 0, 0, 0},
    };
    for (const auto& [text, hour, minute, second, millisecond] : cases) {
        TimeStruct expected{2024, 3, 1, 0, 0, 0, 0, 0, 0};
        expected.hour = hour, expected.minute = minute, expected.second = second;
        expected.millisecond = millisecond;
        expected.utc = std::string_view(text).ends_with('Z');
        EXPECT_TRUE(same_time(time_value(scan_time(text, G)), expected)) << text;
    }
}

TEST(UsefulTime, EqualityIsExactWhateverTheUnit) {
    // The digits are compared without rounding: 0.51 hours are exactly 30.6 minutes, while one
    // more digit far behind the milliseconds makes two times differ. The zone is part of the
    // value, so 10:30+0100 and 09:30Z differ although they are the same instant; only +0000 and Z
    // are equal.
    const struct {
        const char *a, *b;
        bool same;
    } cases[] = {
        {"2020010110.5Z", "20200101103000Z", true},
        {"2020010110.51Z", "202001011030.6Z", true},
        {"20200101103000.10Z", "20200101103000,1Z", true},
        {"20200101103000.1Z", "20200101103000.10000000000000000000001Z", false},
        {"2020010110.5Z", "2020010110.5000000000001Z", false},
        {"20200101103000Z", "20200101103000", false},
        {"20200101103000+0000", "20200101103000", false},
        {"20200101103000+0000", "20200101103000Z", true},
        {"20200101103000+0100", "20200101103000+01", true},
        {"20200101103000+0100", "20200101093000Z", false},
        {"20200101", "2020010x", false},
    };
    for (const auto& [a, b, same] : cases) {
        EXPECT_EQ(same_time(a, b, G), same) << a << ' ' << b;
        // Asked both ways round, since the two texts may use different units and either may be the
        // malformed one.
        EXPECT_EQ(same_time(b, a, G), same) << b << ' ' << a;
    }
}

TEST(UsefulTime, FirstFieldOutOfRangeIsNamed) {
    // Fields are examined from the largest down, so month 13 is reported and day 32 beside it is
    // not. A UTCTime has no room for a fraction, hence even 1 millisecond is a fault there.
    const struct {
        TimeType type;
        TimeStruct time;
        Row row;
        int64_t value;
    } cases[] = {
        {G, {2020, 13, 32, 0, 0, 0, 0, 0, 0}, Row::MonthOutOfRange, 13},
        {G, {2020, 1, 0, 0, 0, 0, 0, 0, 0}, Row::DayOutOfRange, 0},
        {G, {2020, 1, 1, 24, 0, 0, 0, 0, 0}, Row::HourOutOfRange, 24},
        {G, {2020, 1, 1, 0, -1, 0, 0, 0, 0}, Row::MinuteOutOfRange, -1},
        {G, {2020, 1, 1, 0, 0, 60, 0, 0, 0}, Row::SecondOutOfRange, 60},
        {G, {2020, 1, 1, 0, 0, 0, 999, 0, 0}, Row::NoMessage, 0},
        {U, {20, 1, 1, 0, 0, 0, 1, 0, 0}, Row::MillisecondOutOfRange, 1},
    };
    for (const auto& [type, time, row, value] : cases) {
        const TimeFault fault = range_fault(time, type);
        EXPECT_EQ(fault.row, row);
        EXPECT_EQ(fault.value, value);
    }
}

TEST(UsefulTime, TextOfAValue) {
    // Seconds are dropped only if the milliseconds are zero too, as the first row shows. The
    // difference is in minutes, so -90 becomes -0130, and 1440 would need an offset hour of 24. A
    // Generalized value with neither utc nor a difference is local and gets no suffix, whereas a
    // Utc one gets Z.
    const struct {
        TimeType type;
        TimeStruct time;
        bool dropZeroSeconds;
        const char* text;  // NULL: a field has no room
    } cases[] = {
        {G, {2024, 3, 1, 12, 30, 0, 250, 0, 1}, true, "20240301123000.25Z"},
        {G, {2024, 3, 1, 12, 30, 0, 0, 0, 1}, true, "202403011230Z"},
        {G, {2024, 3, 1, 12, 30, 0, 0, 0, 0}, false, "20240301123000"},
        {G, {2024, 3, 1, 12, 30, 7, 0, -90, 0}, true, "20240301123007-0130"},
        {U, {2049, 12, 31, 23, 59, 0, 0, 330, 0}, true, "4912312359+0530"},
        {U, {49, 12, 31, 23, 59, 0, 0, 0, 0}, false, "491231235900Z"},
        {G, {12024, 3, 1, 12, 30, 0, 0, 0, 1}, true, nullptr},
        {G, {2024, 3, 1, 12, 30, 0, 1000, 0, 1}, true, nullptr},
        {G, {2024, 3, 100, 12, 30, 0, 0, 0, 1}, true, nullptr},
        {G, {2024, 3, 1, 12, 30, 0, 0, 1440, 0}, true, nullptr},
    };
    for (const auto& [type, time, dropZeroSeconds, text] : cases) {
        char out[kLongestTime];
        const char* const end = put_time(out, time, type, dropZeroSeconds);
        // The text has no terminator, so its length comes from the returned end; a null end is
        // compared as the word none.
        EXPECT_EQ(end ? std::string(out, end - out) : "none", text ? text : "none");
    }
}

}  // namespace
}  // namespace qorvun
