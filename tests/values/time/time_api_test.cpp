// The time conversions as applications call them.
#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <string>
#include <tuple>
#include <vector>

#include "qorvun/flags.h"
#include "qorvun/values.h"

namespace {

// Memory comes from malloc because text_of hands the finished text to free. The two must stay a
// pair.
void* allocate(ZeqGlobal*, uint64_t size) {
    return malloc(size);
}
// Plays an application that has run out of memory, so that the return code for a failed allocation
// can be tested.
void* no_memory(ZeqGlobal*, uint64_t) {
    return nullptr;
}

// Fields not set here are zero. A test that needs another allocator or other rules changes its own
// copy.
ZeqGlobal world(uint32_t rules = ZEQ_BER) {
    ZeqGlobal record{};
    record.getMemory = allocate;
    record.encodingRules = rules;
    return record;
}

// The text that a writer allocates, or its return code.
template <class Write>
std::string text_of(Write write) {
    // The writer must set the pointer exactly when it returns 0, which the EXPECT checks. A
    // failure comes back as its number in text form, so one comparison serves both outcomes: "12"
    // stands for a refusal and "8" for missing memory. Freeing a null pointer does nothing.
    char* text = nullptr;
    const int code = write(&text);
    const std::string result = code == 0 ? text : std::to_string(code);
    EXPECT_EQ(text == nullptr, code != 0);
    free(text);
    return result;
}

// ---- UTCTime and GeneralizedTime -----------------------------------------------------------------

TEST(TimeApi, NumbersToGeneralizedTime) {
    // A difference of 1 stands for Z and 0 for local time without a mark; other values are
    // minutes, so -1439 gives -2359. Fraction and precision belong together: 5 with precision 2 is
    // .05, while 123 does not fit in two digits and is refused. With BER rules zero seconds are
    // left out, but with DER rules, or without a world, they are written. 65536 and 65536 + 60
    // would look like 0 and 60 if they were cut to 16 bits before the check.
    ZeqGlobal ber = world(), der = world(ZEQ_DER);
    const struct {
        ZeqGlobal* world;
        uint32_t year, second, fraction;
        uint16_t precision;
        int difference;
        const char* text;  // NULL: refused
    } cases[] = {
        {nullptr, 2020, 0, 500, 3, 1, "20200102030400.5Z"},
        {nullptr, 2020, 0, 0, 0, 0, "20200102030400"},
        {&ber, 2020, 0, 0, 9, 1, "202001020304Z"},
        {&ber, 2020, 0, 5, 2, -1439, "20200102030400.05-2359"},
        {&der, 2020, 0, 0, 0, 1, "20200102030400Z"},
        {&der, 2020, 0, 0, 0, 0, nullptr},
        {&der, 2020, 0, 0, 0, 60, nullptr},
        {&ber, 10000, 0, 0, 0, 1, nullptr},
        {&ber, 2020, 60, 0, 0, 1, nullptr},
        {&ber, 2020, 65536, 0, 0, 1, nullptr},
        {&ber, 2020, 0, 123, 2, 1, nullptr},
        {&ber, 2020, 0, 0, 0, 1440, nullptr},
        {&ber, 2020, 0, 0, 0, 65536 + 60, nullptr},
    };
    for (const auto& c : cases) {
        // The buffer starts with a known word to show that a refused call leaves it untouched.
        char text[40] = "none";
        const int code = zeqIntsToGeneralizedTime(c.world, c.year, 1, 2, 3, 4, c.second, c.fraction,
                                                  c.precision, c.difference, text);
        EXPECT_EQ(code, c.text ? 0 : 12);
        EXPECT_STREQ(text, c.text ? c.text : "none");
    }
}

TEST(TimeApi, GeneralizedTimeToNumbers) {
    // A fraction of an hour is turned into minutes and seconds: 2020010203.5Z gives minute 30. In
    // the longest rows nine significant digits are the limit: 0.000123456789 of an hour is
    // 0.4444444404 seconds, whose first nine digits 444444440 lose the final zero and leave
    // 44444444 with precision 8. The row after it has 123456789 with precision 11, because the two
    // leading zeros count as digits.
    ZeqGlobal der = world(ZEQ_DER);
    const struct {
        ZeqGlobal* world;
        std::string text;
        uint32_t minute, second, fraction;
        uint16_t precision;
        int difference;
    } cases[] = {
        {nullptr, "2020010203.5Z", 30, 0, 0, 0, 1},
        {nullptr, "20200102030405,250+0130", 4, 5, 250, 3, 90},
        {nullptr, "20200102030405.000Z", 4, 5, 0, 3, 1},
        {nullptr, "20200102030405+0000", 4, 5, 0, 0, 0},
        {nullptr, "2020010203.000123456789", 0, 0, 44444444, 8, 0},
        {nullptr, "20200102030405.00123456789123", 4, 5, 123456789, 11, 0},
        {&der, "20200102030405.25Z", 4, 5, 25, 2, 1},
    };
    for (const auto& c : cases) {
        uint16_t year, month, day, hour, minute, second, precision;
        uint32_t fraction;
        int difference;
        ASSERT_EQ(zeqGeneralizedTimeToShorts(c.world, c.text.c_str(), &year, &month, &day, &hour, &minute,
                                             &second, &fraction, &precision, &difference),
                  0)
            << c.text;
        // The date and hour are the same in each row, so they are checked as one number.
        // 2020010203 still fits in a 32-bit int.
        EXPECT_EQ(year * 1000000 + month * 10000 + day * 100 + hour, 2020010203) << c.text;
        EXPECT_EQ(minute, c.minute) << c.text;
        EXPECT_EQ(second, c.second) << c.text;
        EXPECT_EQ(fraction, c.fraction) << c.text;
        EXPECT_EQ(precision, c.precision) << c.text;
        EXPECT_EQ(difference, c.difference) << c.text;
    }
    // DER rules refuse a comma, a difference other than Z, missing seconds and a fraction ending
    // in zero. The last text has 70001 fraction digits, more than a 16-bit precision can count.
    for (const std::string& text :
         {std::string("20200102030405,25Z"), std::string("20200102030405+0100"), std::string("202001020304Z"),
          std::string("20200102030405.0Z"), "20200102030405." + std::string(70000, '0') + "1Z"}) {
        uint32_t n;
        uint16_t precision;
        int difference;
        // One variable can take all seven numbers because a refusal is expected and nothing is
        // read from it afterwards.
        EXPECT_EQ(
            zeqGeneralizedTimeToInts(&der, text.c_str(), &n, &n, &n, &n, &n, &n, &n, &precision, &difference),
            12)
            << text.substr(0, 30);
    }
}

TEST(TimeApi, UtcTimeBothWays) {
    char text[20];
    // The full year goes in and two digits come out. The difference -330 is minus 5 hours 30
    // minutes, written -0530, while -2000 minutes is more than a day and is refused.
    EXPECT_EQ(zeqIntsToUTCTime(nullptr, 2049, 12, 31, 23, 59, 0, -330, text), 0);
    EXPECT_STREQ(text, "491231235900-0530");
    EXPECT_EQ(zeqIntsToUTCTime(nullptr, 2049, 12, 31, 23, 59, 0, -2000, text), 12);

    uint32_t year, month, day, hour, minute, second;
    int difference;
    // The results land in the variables above, so the checks after a call look at that call's
    // values.
    const auto read = [&](const char* from) {
        return zeqUTCTimeToInts(nullptr, from, &year, &month, &day, &hour, &minute, &second, &difference);
    };
    EXPECT_EQ(read("2001020304Z"), 0);
    // The text has no seconds, and the variable was not set before, so the reader itself must have
    // stored the 0.
    EXPECT_EQ(second, 0u);
    EXPECT_EQ(difference, 1);
    // A difference or Z is required, so a text that stops after the seconds is refused, and so is
    // one without minutes.
    EXPECT_EQ(read("200102030405"), 12);
    EXPECT_EQ(read("20010203Z"), 12);

    std::array<uint16_t, 6> n{};
    // The year comes back as the two digits of the text, 49 and not 2049.
    EXPECT_EQ(zeqUTCTimeToShorts(nullptr, "490102030405-0530", &n[0], &n[1], &n[2], &n[3], &n[4], &n[5],
                                 &difference),
              0);
    EXPECT_EQ(n, (std::array<uint16_t, 6>{49, 1, 2, 3, 4, 5}));
    EXPECT_EQ(difference, -330);
}

TEST(TimeApi, CalendarTime) {
    ZeqGlobal w = world();
    // These functions take the difference as plain minutes, so 0 gives Z and 1 gives +0001, unlike
    // the number functions above, where 1 means Z. The time is shown as local time: 0 at -60
    // minutes is 23:00 on the day before.
    const auto text = [&](auto function, time_t time, int minutes) {
        return text_of([&](char** out) { return function(&w, time, minutes, out); });
    };
    EXPECT_EQ(text(zeqCalTimeToGenTimeString, 951782400, 0), "200002290000Z");
    EXPECT_EQ(text(zeqCalTimeToGenTimeString, 0, -60), "196912312300-0100");
    EXPECT_EQ(text(zeqCalTimeToGenTimeString, 61, 1),
              "197001010002"
              "01+0001");
    // This is the first second of the year 10000, which four digits cannot hold.
    EXPECT_EQ(text(zeqCalTimeToGenTimeString, 253402300800, 0), "12");
    // The two calls test both sides of the end of 2049, the last year that two digits stand for
    // here.
    EXPECT_EQ(text(zeqCalTimeToUTCTimeString, 2524607999, 0), "491231235959Z");
    EXPECT_EQ(text(zeqCalTimeToUTCTimeString, 2524608000, 0), "12");
    EXPECT_EQ(text(zeqCalTimeToUTCTimeString, -1, 0), "12");

    // Results before 1970 are refused: midnight at +0100 on the first day would be -3600. That
    // leaves -1 free to mark a refusal in this table. The .5 in 1970010100.5 is half an hour, or
    // 1800 seconds.
    const struct {
        int (*read)(ZeqGlobal*, const char*, time_t*);
        const char* text;
        time_t time;  // -1: refused
    } cases[] = {
        {zeqGenTimeStringToCalTime, "200002290000Z", 951782400},
        {zeqGenTimeStringToCalTime, "196912312300-0100", 0},
        {zeqGenTimeStringToCalTime, "1970010100.5", 1800},
        {zeqGenTimeStringToCalTime, "197001010000+0100", -1},
        {zeqGenTimeStringToCalTime, "210002290000Z", -1},
        {zeqUTCTimeStringToCalTime, "491231235959Z", 2524607999},
        {zeqUTCTimeStringToCalTime, "500101000000Z", -1},
    };
    for (const auto& c : cases) {
        // Starting from -1 also shows that a refused call does not store a time.
        time_t time = -1;
        EXPECT_EQ(c.read(&w, c.text, &time), c.time < 0 ? 12 : 0) << c.text;
        EXPECT_EQ(time, c.time) << c.text;
    }

    // A pointer that is already set makes the call fill that record instead of allocating one, so
    // the checks can read given directly.
    TimeStruct given;
    TimeStruct* out = &given;
    EXPECT_EQ(zeqCalTimeToUTCTimeStruct(&w, 951782400 + 90, 60, &out), 0);
    // The UTCTime record holds the year as two digits, 0 for 2000, so the sum is 2 * 100 + 29 =
    // 229. The time is 90 seconds past midnight moved on by 60 minutes, 01:01:30. Converting back
    // takes the hour off again.
    EXPECT_EQ(given.year * 10000 + given.month * 100 + given.day, 229);
    EXPECT_EQ(given.hour * 10000 + given.minute * 100 + given.second, 10130);
    time_t back = 0;
    EXPECT_EQ(zeqUTCTimeStructToCalTime(&w, out, &back), 0);
    EXPECT_EQ(back, 951782490);
    given.year = 2100;  // which has no such day
    EXPECT_EQ(zeqGenTimeStructToCalTime(&w, &given, &back), 12);
    // Now the year is read in full. From 29 February 2000 to the same day in 2004 there are 4 *
    // 365 + 1 days, and the time of day stays as it was.
    given.year = 2004;
    EXPECT_EQ(zeqGenTimeStructToCalTime(&w, &given, &back), 0);
    EXPECT_EQ(back, 951782490 + (4 * 365 + 1) * 86400);

    w.getMemory = no_memory;
    // A null pointer asks the call to allocate, which must fail here with 8. A missing world is
    // reported as 6 instead.
    out = nullptr;
    EXPECT_EQ(zeqCalTimeToGenTimeStruct(&w, 0, 0, &out), 8);
    EXPECT_EQ(text(zeqCalTimeToGenTimeString, 0, 0), "8");
    EXPECT_EQ(zeqCalTimeToGenTimeStruct(nullptr, 0, 0, &out), 6);
}

// ---- ISO 8601 ------------------------------------------------------------------------------------

// The numbers in a point, a duration or a count of recurrences, of either width.
std::vector<int64_t> numbers_in(const auto& p) {
    // The branch is chosen by the members a type has, so wide and narrow records both become lists
    // of int64_t that can be compared. The fraction needs the cast because a 64-bit unsigned value
    // may not be narrowed inside braces.
    if constexpr (requires { p.century; })
        return {p.flags,
                p.century,
                p.year,
                p.week,
                p.month,
                p.day,
                p.hours,
                p.minutes,
                p.seconds,
                p.fractionDigits,
                static_cast<int64_t>(p.fraction),
                p.diffFlags,
                p.diffHours,
                p.diffMinutes,
                p.diffNegative};
    else if constexpr (requires { p.years; })
        return {p.flags, p.years,   p.months,  p.weeks,          p.days,
                p.hours, p.minutes, p.seconds, p.fractionDigits, static_cast<int64_t>(p.fraction)};
    else
        return {p};
}

// Writers take a count as it is, and records by their address.
int32_t to_write(int32_t count) {
    // For a count, this plain function wins over the template below, so the number itself is
    // passed and not its address.
    return count;
}
const auto* to_write(const auto& record) {
    return &record;
}

// The types of the parts are deduced from the reader's signature, so one function serves points,
// durations, counts and their combinations. The expected records may be wider than the ones read,
// since numbers_in levels the difference.
template <class... Part>
void expect_both_ways(int (*read)(ZeqGlobal*, const char*, Part*...), auto write, const std::string& text,
                      const auto&... expected) {
    SCOPED_TRACE(text);
    ZeqGlobal w = world();
    // A pack of local variables cannot be declared, so the lambda's parameters serve as storage
    // for the parts. The call at the end supplies zeroed ones.
    const auto expect_with = [&](Part... parts) {
        // The refused text, with a separator too many, is read first. The good text then has to
        // fill the same parts correctly, whatever the failed attempt left in them.
        EXPECT_EQ(read(&w, (text + "/").c_str(), &parts...), 12);
        ASSERT_EQ(read(&w, text.c_str(), &parts...), 0);
        EXPECT_EQ(std::tuple(numbers_in(parts)...), std::tuple(numbers_in(expected)...));
        EXPECT_EQ(text_of([&](char** out) { return write(&w, to_write(parts)..., out); }), text);
    };
    expect_with(Part{}...);
}

// A macro is needed because the function names are pasted together from Form. Both widths are
// checked against the same expected records.
#define EXPECT_IN_BOTH_WIDTHS(Form, ...)                                   \
    expect_both_ways(zeqStringTo##Form, zeq##Form##ToString, __VA_ARGS__); \
    expect_both_ways(zeq32StringTo##Form, zeq32##Form##ToString, __VA_ARGS__)

TEST(TimeApi, IsoTextsAndTheirPartsBecomeEachOther) {
    // These three texts match start, end and duration below and are joined to build the intervals,
    // so a change to one must be made in its record too.
    const std::string from = "2020-02-29T10:30:15.050-01:45", to = "2021-03-01T23:59:60.7+14",
                      lasting = "P1Y2M3DT4H5M6.07S";
    // The values stand in the order that numbers_in lists them. A fraction is a count of digits
    // and a number, so .050 is 3 and 50. The difference -01:45 has its minutes flag, 1, 45 and a
    // sign of 1, while +14 has no minutes flag.
    const TimePoint start{0x5F60, 0, 2020, 0, 2, 29, 10, 30, 15, 3, 50, TIME_DIFFERENCE_MINUTES, 1, 45, 1},
        end{0x5F60, 0, 2021, 0, 3, 1, 23, 59, 60, 1, 7, 0, 14, 0, 0},
        inAWeek{0x6C80, 0, -44, 11, 0, 5, 9, 0, 0, 0, 0, 0, 0, 0, 0},
        century{0x8000, 19, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    // Weeks have a flag of their own, 0x20000000, and it is missing from the first record, because
    // weeks do not mix with other components. The .07 is stored as 2 digits and the number 7.
    const TimeDuration duration{0xDF000000, 1, 2, 0, 3, 4, 5, 6, 2, 7},
        weeks{0x20000000, 0, 0, 8, 0, 0, 0, 0, 0, 0};

    EXPECT_IN_BOTH_WIDTHS(TimePoint, from, start);
    EXPECT_IN_BOTH_WIDTHS(TimePoint, "-0044-W11-5T09Z", inAWeek);
    EXPECT_IN_BOTH_WIDTHS(TimePoint, "19C", century);
    EXPECT_IN_BOTH_WIDTHS(DurationInterval, lasting, duration);
    EXPECT_IN_BOTH_WIDTHS(StartPointEndPointInterval, from + "/" + to, start, end);
    EXPECT_IN_BOTH_WIDTHS(StartPointDurationInterval, from + "/" + lasting, start, duration);
    EXPECT_IN_BOTH_WIDTHS(DurationEndPointInterval, lasting + "/" + to, duration, end);
    // A recurrence without a number is read as -1.
    EXPECT_IN_BOTH_WIDTHS(DurationRecInterval, "R/P8W", weeks, -1);
    EXPECT_IN_BOTH_WIDTHS(DurationRecInterval, "R2/" + lasting, duration, 2);
    EXPECT_IN_BOTH_WIDTHS(StartPointEndPointRecInterval, "R3/" + from + "/" + to, start, end, 3);
    EXPECT_IN_BOTH_WIDTHS(StartPointDurationRecInterval, "R4/" + from + "/" + lasting, start, duration, 4);
    EXPECT_IN_BOTH_WIDTHS(DurationEndPointRecInterval, "R50/" + lasting + "/" + to, duration, end, 50);
}

TEST(TimeApi, RecordsToIsoText) {
    ZeqGlobal ber = world(), der = world(ZEQ_DER);
    TimePoint start{}, end{};
    start.flags = TIME_POINT_HOURS | TIME_POINT_DIFFERENCE;
    start.hours = 10;
    start.diffHours = 5;
    // Minutes above 59 carry over when written: 5 hours and 90 minutes become +06:30.
    start.diffMinutes = 90;
    end = start;
    end.hours = 12;
    TimeDuration duration{};
    duration.flags = 0xc0000000;
    duration.months = 1;

    // The lambdas refer to the records above, so later changes to start and end take effect in the
    // next call.
    const auto interval = [&](ZeqGlobal& w) {
        return text_of(
            [&](char** out) { return zeqStartPointEndPointIntervalToString(&w, &start, &end, out); });
    };
    const auto recurring = [&](ZeqGlobal& w, int32_t count) {
        return text_of([&](char** out) {
            return zeqDurationEndPointRecIntervalToString(&w, &duration, &end, count, out);
        });
    };
    // The rules decide the form: DER leaves out an end difference equal to the start's and the
    // zero years in P0Y1M, and BER writes both. A count of 0 is written as R without a number.
    EXPECT_EQ(interval(ber), "10+06:30/12+06:30");
    EXPECT_EQ(interval(der), "10+06:30/12");
    EXPECT_EQ(recurring(ber, 5), "R5/P0Y1M/12+06:30");
    EXPECT_EQ(recurring(der, 0), "R/P1M/12+06:30");
    // Now the end has a difference and the start has none, which is refused.
    start.flags = TIME_POINT_HOURS;
    EXPECT_EQ(interval(ber), "12");
    // With the 90 minutes this makes 16:30, past the limit of 15 hours. The larger value below
    // would shrink to 30 minutes if its sum were kept in 16 bits, so it must be refused as well.
    end.diffHours = 15;
    EXPECT_EQ(recurring(ber, 5), "12");
    end.diffHours = 65535;
    EXPECT_EQ(recurring(ber, 5), "12");
    EXPECT_EQ(zeqDurationEndPointRecIntervalToString(&ber, nullptr, &end, 1, nullptr), 12);
}

// 4294967295 is the largest fraction that 32 bits hold, and one more is refused in the point as
// well as in the duration, not cut short.
TEST(TimeApi, NarrowRecordsRefuseWideFractions) {
    ZeqGlobal w = world();
    const auto round_trip = [&](const char* text) {
        TimePoint32 start;
        TimeDuration32 duration;
        int32_t count;
        return text_of([&](char** out) {
            // The parts are not set beforehand, so the writer may run only after the reader has
            // returned 0. Otherwise the reader's code is passed on.
            const int code = zeq32StringToStartPointDurationRecInterval(&w, text, &start, &duration, &count);
            return code ? code
                        : zeq32StartPointDurationRecIntervalToString(&w, &start, &duration, count, out);
        });
    };
    EXPECT_EQ(round_trip("R7/2020-W01-7T10.4294967295-01:30/P1Y2M3DT4H5M6.7S"),
              "R7/2020-W01-7T10.4294967295-01:30/P1Y2M3DT4H5M6.7S");
    EXPECT_EQ(round_trip("R7/10.4294967296/P1D"), "12");
    EXPECT_EQ(round_trip("R7/10/PT1.4294967296S"), "12");
    EXPECT_EQ(round_trip("10/P1D"), "12");
}

TEST(TimeApi, TimeKind) {
    ZeqGlobal w = world();
    // An empty text gives 9, and so does a valid text without a world, so 9 alone does not prove
    // that the text was wrong.
    EXPECT_EQ(zeqGetTimeKind(&w, "R/P1D/2020"), 8);
    EXPECT_EQ(zeqGetTimeKind(&w, ""), 9);
    EXPECT_EQ(zeqGetTimeKind(nullptr, "2020"), 9);
}

// ---- XML Schema ----------------------------------------------------------------------------------

TEST(TimeApi, XsdDateTimeBothWays) {
    ZeqGlobal w = world();
    // The fraction travels as digits with a length, not as a number, which is how .0500 keeps its
    // zeros on both sides.
    const auto round_trip = [&](const char* text) {
        int32_t year, zone;
        uint32_t month, day, hour, minute, second, digits;
        char* fraction;
        return text_of([&](char** out) {
            const int code = zeqDateTimeToInts(&w, text, &year, &month, &day, &hour, &minute, &second,
                                               &fraction, &digits, &zone);
            return code ? code
                        : zeqIntsToDateTime(&w, year, month, day, hour, minute, second, fraction, digits,
                                            zone, out);
        });
    };
    // The day is not checked against the month, so 30 February passes. Hour 24 is accepted with
    // zero minutes and seconds, and the years reach both ends of a 32-bit integer.
    for (const char* text :
         {"2020-01-02T03:04:05", "-0044-03-15T24:00:00Z", "12345-02-30T23:59:60.0500-05:30",
          "2147483647-12-31T00:00:00+14:00", "-2147483648-01-01T00:00:00"}) {
        EXPECT_EQ(round_trip(text), text);
    }
    // Year 0, a year of fewer than four digits and a zone beyond 14:00 are refused, and so is text
    // left over after a complete time.
    for (const char* text : {"0000-01-01T00:00:00", "123-01-01T00:00:00", "2147483648-01-01T00:00:00",
                             "2020-13-01T00:00:00", "2020-01-32T00:00:00", "2020-1-01T00:00:00",
                             "2020-01-01 00:00:00", "2020-01-01T00:00", "2020-01-01T24:00:01",
                             "2020-01-01T25:00:00", "2020-01-01T00:00:00+14:01", "2020-01-01T00:00:00x"}) {
        EXPECT_EQ(round_trip(text), "12") << text;
    }
}

TEST(TimeApi, XsdTimeBothWays) {
    ZeqGlobal w = world();
    const struct {
        const char* text;
        uint32_t hour, minute, second;
        std::string_view fraction;
        int32_t zone;
        bool isWritten;  // the reader takes any two digits
    } cases[] = {
        {"10:20:30.50Z", 10, 20, 30, "50", ZEQ_ZONE_UTC, true},
        {"10:00:00-05:30", 10, 0, 0, "", -330, true},
        {"24:00:00", 24, 0, 0, "", ZEQ_ZONE_NONE, true},
        {"24:00:01", 24, 0, 1, "", ZEQ_ZONE_NONE, false},
        {"25:61:61", 25, 61, 61, "", ZEQ_ZONE_NONE, false},
    };
    // The reader fills these variables and the writer takes them from here, so read must succeed
    // before write is called.
    uint32_t hour, minute, second, digits;
    char* fraction;
    int32_t zone;
    const auto read = [&](const char* text) {
        return zeqTimeToInts(&w, text, &hour, &minute, &second, &fraction, &digits, &zone);
    };
    const auto write = [&](char** out) {
        return zeqIntsToTime(&w, hour, minute, second, fraction, digits, zone, out);
    };
    for (const auto& c : cases) {
        ASSERT_EQ(read(c.text), 0) << c.text;
        // The fraction is compared by its length, not by a terminating zero.
        EXPECT_EQ(std::tuple(hour, minute, second, std::string_view(fraction, digits), zone),
                  std::tuple(c.hour, c.minute, c.second, c.fraction, c.zone));
        EXPECT_EQ(text_of(write), c.isWritten ? c.text : "12");
    }
    for (const char* text : {"10:20", "1:20:30", "10:20:30+14:01"}) EXPECT_EQ(read(text), 12) << text;
}

TEST(TimeApi, XsdPartsOfADate) {
    ZeqGlobal w = world();
    // The variables are shared by the pairs below, so each writer depends on the reader just
    // before it.
    int32_t year, zone;
    uint32_t month, day;
    const auto written = [](auto write) { return text_of(write); };

    EXPECT_EQ(zeqGYearToInts(&w, "-0044Z", &year, &zone), 0);
    EXPECT_EQ(written([&](char** out) { return zeqIntsToGYear(&w, year, zone, out); }), "-0044Z");
    EXPECT_EQ(zeqGYearMonthToInts(&w, "2020-02", &year, &month, &zone), 0);
    EXPECT_EQ(written([&](char** out) { return zeqIntsToGYearMonth(&w, year, month, zone, out); }),
              "2020-02");
    EXPECT_EQ(zeqGMonthToInts(&w, "--11-01:00", &month, &zone), 0);
    EXPECT_EQ(written([&](char** out) { return zeqIntsToGMonth(&w, month, zone, out); }), "--11-01:00");
    EXPECT_EQ(zeqGDayToInts(&w, "---31Z", &day, &zone), 0);
    EXPECT_EQ(written([&](char** out) { return zeqIntsToGDay(&w, day, zone, out); }), "---31Z");
    // Without a year there is nothing to check February against, and the 30th is accepted.
    EXPECT_EQ(zeqGMonthDayToInts(&w, "--02-30", &month, &day, &zone), 0);
    EXPECT_EQ(written([&](char** out) { return zeqIntsToGMonthDay(&w, month, day, zone, out); }), "--02-30");
    EXPECT_EQ(zeqDateToInts(&w, "2020-01-31+14:00", &year, &month, &day, &zone), 0);
    EXPECT_EQ(written([&](char** out) { return zeqIntsToDate(&w, year, month, day, zone, out); }),
              "2020-01-31+14:00");
    EXPECT_EQ(zeqGDayToInts(&w, "--31", &day, &zone), 12);
    // 841 minutes is 14:01, one minute past the largest zone.
    EXPECT_EQ(written([&](char** out) { return zeqIntsToGDay(&w, 31, 841, out); }), "12");
}

TEST(TimeApi, XsdDurationBothWays) {
    ZeqGlobal w = world();
    const auto round_trip = [&](const char* text) {
        // The sign is separate from the numbers, which are unsigned. Zero components are not
        // written back, and a duration of nothing but zeros becomes PT0S.
        uint8_t negative;
        uint32_t years, months, days, hours, minutes, seconds, digits;
        char* fraction;
        return text_of([&](char** out) {
            const int code = zeqDurationToInts(&w, text, &negative, &years, &months, &days, &hours, &minutes,
                                               &seconds, &fraction, &digits);
            return code ? code
                        : zeqIntsToDuration(&w, negative, years, months, days, hours, minutes, seconds,
                                            fraction, digits, out);
        });
    };
    for (const char* text : {"-P1DT2H", "P1Y2M3DT4H5M6.70S", "P4294967295M", "PT0.5S", "PT0S", "P1M"}) {
        EXPECT_EQ(round_trip(text), text);
    }
    // The sign goes as well when nothing is left to be negative.
    EXPECT_EQ(round_trip("-P0Y"), "PT0S");
    for (const char* text : {"", "1D", "P", "P4294967296M", "PT1.S"})
        EXPECT_EQ(round_trip(text), "12") << text;
}

}  // namespace
