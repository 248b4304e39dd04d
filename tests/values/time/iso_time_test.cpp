/*
 * Checks how ISO 8601 times are read, written, compared and made canonical. Texts go through
 * read_iso_time into an IsoTime and come back through put_iso_time, so that results can be
 * compared as plain text. canonical_fault judges the original text together with its record, and
 * make_canonical then changes that record in place. Fixed tables cover accepted, refused and equal
 * texts, while a random test starts from records and keeps those that is_valid accepts. The last
 * test works below read_iso_time, on take_point and range_fault, where a number out of range can
 * still be named.
 */
#include "values/time/iso_time.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

namespace qorvun {
namespace {

// longest_text must be an upper bound, because put_iso_time writes straight into a buffer of that
// size and is given no limit. It returns the end of what it wrote, so the distance from the start
// is the real length. A place that the writer skipped would show as #.
std::string text_of(const IsoTime& value) {
    std::string out(longest_text(value), '#');
    out.resize(put_iso_time(out.data(), value) - out.data());
    return out;
}

// A row may change when written and still have no canonical fault: +2020 becomes 2020 with fault
// null. Canonical form drops a zero component before a nonzero one, as in P0Y1M to P1M, but keeps
// a last zero, as in P1Y0M, and a lone one, as in P0D.
TEST(IsoTime, NormalAndCanonicalTexts) {
    const struct {
        std::string text, normal, canonical;
        const char* fault;  // a piece of what the canonical check says
    } cases[] = {
        {"20C", "20C", "20C", nullptr},
        {"-123C", "-123C", "-123C", nullptr},
        {"+2020", "2020", "2020", nullptr},
        {"+12345-01-01", "+12345-01-01", "+12345-01-01", nullptr},
        {"-0044-03", "-0044-03", "-0044-03", nullptr},
        {"-2147483648", "-2147483648", "-2147483648", nullptr},
        {"2020-366", "2020-366", "2020-366", nullptr},
        {"2020-W53-7T24:00:00.000", "2020-W53-7T24:00:00.000", "2020-W53-7T24:00:00.000", nullptr},
        {"2000-02-29T10:00,5Z", "2000-02-29T10:00.5Z", "2000-02-29T10:00.5Z", "full stops"},
        {"10:00+05:00", "10:00+05", "10:00+05", "minutes digits"},
        {"23:59:60-15:59", "23:59:60-15:59", "23:59:60-15:59", nullptr},
        {"P0Y1M", "P0Y1M", "P1M", "zero time components"},
        {"PT1H0M5S", "PT1H0M5S", "PT1H5S", "zero time components"},
        {"P1Y0M", "P1Y0M", "P1Y0M", nullptr},
        {"P0D", "P0D", "P0D", nullptr},
        {"P2,50W", "P2.50W", "P2.50W", "full stops"},
        {"P4294967295DT0.5S", "P4294967295DT0.5S", "P4294967295DT0.5S", nullptr},
        {"10+01/12+01", "10+01/12+01", "10+01/12", "end point"},
        {"10+01/12+02", "10+01/12+02", "10+01/12+02", nullptr},
        {"10+01/12", "10+01/12", "10+01/12", nullptr},
        {"2020-01/P0Y1D", "2020-01/P0Y1D", "2020-01/P1D", "zero time components"},
        {"P1D/2020-01-02T10", "P1D/2020-01-02T10", "P1D/2020-01-02T10", nullptr},
        {"R/P1D", "R/P1D", "R/P1D", nullptr},
        {"R2147483647/2020/2021", "R2147483647/2020/2021", "R2147483647/2020/2021", nullptr},
        {"R5/2020/P1Y", "R5/2020/P1Y", "R5/2020/P1Y", nullptr},
        {"R5/P1Y/2020", "R5/P1Y/2020", "R5/P1Y/2020", nullptr},
        {"10:00." + std::string(300, '0') + "1", "10:00." + std::string(300, '0') + "1",
         "10:00." + std::string(300, '0') + "1", nullptr},
    };
    // The order matters: the normal text and the fault check need the record as it was read, and
    // make_canonical overwrites it.
    for (const auto& [text, normal, canonical, fault] : cases) {
        IsoTime value;
        ASSERT_TRUE(read_iso_time(text, value)) << text;
        EXPECT_EQ(text_of(value), normal);
        const char* const found = canonical_fault(text, value);
        // The message must be known to exist before a std::string is built from it, hence ASSERT
        // here and EXPECT for the wording.
        if (fault) {
            ASSERT_NE(found, nullptr) << text;
            EXPECT_NE(std::string(found).find(fault), std::string::npos) << text << ": " << found;
        } else {
            EXPECT_EQ(found, nullptr) << text;
        }
        make_canonical(value);
        EXPECT_EQ(text_of(value), canonical);
    }
}

// Many rows sit one step past a limit that the accepted texts reach: P4294967296D is 2^32 days,
// 10.18446744073709551616 has a fraction of 2^64, and 2147483648 is a year too large by one.
// 2100-02-29 fails because 2100 is no leap year, and 2020/2021-01 because its ends differ in
// precision.
TEST(IsoTime, InvalidTextsAreRefused) {
    for (const char* text : {"",
                             "T10:00",
                             "2019-02-29",
                             "2100-02-29",
                             "2020-13",
                             "2020-00-01",
                             "2020-367",
                             "2020-W54",
                             "2020-W01-8",
                             "2020-1-1",
                             "2020T10:00",
                             "2020-01-01T",
                             "2020-01-01T10:0",
                             "+202",
                             "25",
                             "24:00:01",
                             "24.1",
                             "10:60",
                             "10:00:61",
                             "10:00.",
                             "10:00Z+01",
                             "10:00+16",
                             "10:00+01:60",
                             "10:00 ",
                             "2147483648",
                             "-2147483649",
                             "10.18446744073709551616",
                             "P",
                             "PT",
                             "P1YT",
                             "P01D",
                             "P1D1Y",
                             "P1W2D",
                             "P1Y2W",
                             "PT1H1H",
                             "P1H",
                             "PT1.5H2M",
                             "P1",
                             "P4294967296D",
                             "2020/",
                             "2020/2021-01",
                             "10/12+01",
                             "10Z/12",
                             "2020//2021",
                             "R0/P1D",
                             "R05/P1D",
                             "R5P1D",
                             "R3000000000/P1D",
                             "R5/2020",
                             "R",
                             "2020/2021/2022"}) {
        IsoTime value;
        EXPECT_FALSE(read_iso_time(text, value)) << text;
    }
}

// time_form works from the text alone and answers None where the text is no valid time, as for R5,
// which has a count but nothing to repeat.
TEST(IsoTime, Forms) {
    const struct {
        const char* text;
        TimeForm form;
    } cases[] = {
        {"2020-01-01", TimeForm::Point},
        {"PT1H", TimeForm::Duration},
        {"2020/2021", TimeForm::StartEnd},
        {"2020/P1Y", TimeForm::StartDuration},
        {"P1Y/2020", TimeForm::DurationEnd},
        {"R5/P1D", TimeForm::RecurringDuration},
        {"R/2020/2021", TimeForm::RecurringStartEnd},
        {"R/2020/P1D", TimeForm::RecurringStartDuration},
        {"R/P1D/2020", TimeForm::RecurringDurationEnd},
        {"T10:00", TimeForm::None},
        {"R5", TimeForm::None},
    };
    for (const auto& [text, form] : cases) EXPECT_EQ(time_form(text), form) << text;
}

// Records of an application may hold anything. What is taken as valid has a text that means the same.
TEST(IsoTime, EveryValidRecordSurvivesItsText) {
    // The fixed seed gives the same records in each run, so a failure can be repeated.
    std::mt19937 random(1);
    // Picks one argument at random. Repeating an argument raises its chance: any(0, 0, 59, 60)
    // gives 0 half the time. A chosen -1 becomes the largest value when stored in an unsigned
    // field.
    const auto any = [&](auto... values) {
        const int64_t choices[] = {values...};
        return choices[random() % std::size(choices)];
    };
    const auto point = [&] {
        TimePoint point{};
        point.flags =
            any(0x8000, 0x4000, 0x5800, 0x6800, 0x4800, 0x5f00, 0x0700, 0x0600, 0x0400, 0x4c00, 0x0500);
        // A century, flag 0x8000, gets no further bits. Other points get bits of the low byte in
        // five draws out of seven, since two of the seven choices are 0.
        if (!(point.flags & 0x8000)) point.flags |= any(0, 0, 0x80, 0x40, 0x20, 0x60, 0xa0);
        // The numbers mix good values with ones just past a limit, such as week 54 or month 13,
        // and are set whether or not a flag asks for them. Fields without a flag therefore hold
        // leftovers that must not reach the text.
        point.century = any(0, 5, 99, 100, -1, INT32_MIN, INT32_MAX);
        point.year = any(0, 44, -44, 2000, 2100, 12345, INT32_MIN, INT32_MAX);
        point.week = any(1, 53, 54);
        point.month = any(1, 2, 12, 13);
        point.day = any(1, 7, 29, 30, 366);
        point.hours = any(0, 23, 24, 25);
        point.minutes = any(0, 0, 59, 60);
        point.seconds = any(0, 0, 60, 61);
        point.fractionDigits = any(0, 1, 3, 40);
        point.fraction = any(0, 0, 5, 999, -1);
        point.diffHours = any(0, 15, 16);
        point.diffMinutes = any(0, 30, 60);
        point.diffNegative = any(0, 1);
        return point;
    };
    const auto duration = [&] {
        TimeDuration duration{};
        // Joining two draws with & leaves a bit set with a chance of one in four, so durations
        // with few components are common. The mask keeps the top eight bits.
        duration.flags = random() & random() & 0xff000000;
        for (auto* part : {&duration.years, &duration.months, &duration.weeks, &duration.days,
                           &duration.hours, &duration.minutes, &duration.seconds}) {
            *part = any(0, 1, UINT32_MAX);
        }
        duration.fractionDigits = any(0, 1, 20);
        duration.fraction = any(0, 7, -1);
        return duration;
    };
    int valid = 0;
    for (int round = 0; round < 200'000; ++round) {
        IsoTime value{static_cast<TimeForm>(random() % 9), static_cast<int32_t>(any(-1, 0, 1, INT32_MAX)),
                      point(), duration(), point()};
        // The ends of an interval must largely agree in their parts, which independent draws
        // seldom give. Copying the flags in half the rounds lets more intervals pass is_valid.
        if (random() % 2) value.end.flags = value.start.flags;
        if (!is_valid(value)) continue;
        ++valid;
        const std::string text = text_of(value);
        ASSERT_LE(text.size(), longest_text(value));
        IsoTime back;
        ASSERT_TRUE(read_iso_time(text, back)) << text;
        // The records are compared by form and text, not field by field, because the random one
        // holds numbers in fields that its flags leave out and reading cannot restore those.
        EXPECT_EQ(back.form, value.form) << text;
        EXPECT_EQ(text_of(back), text);
    }
    // Guards against an empty success: if is_valid refused nearly everything, the loop above would
    // check almost nothing.
    EXPECT_GT(valid, 1000);
}

// Equality looks past spelling but not past meaning: 12:00 equals 12, yet 12:00.5 is half a minute
// and 12.5 half an hour. An end point without a difference takes that of the start. Z and +00
// count as different, and so do 2020-001 and 2020-01-01, although they name the same day.
TEST(IsoTime, Equality) {
    const struct {
        const char *a, *b;
        bool same;
    } cases[] = {
        {"12:00Z", "12:00+00", false},
        {"12:00+00", "12:00-00:00", true},
        {"12:00+01", "12:00-01", false},
        {"12:00", "12", true},
        {"12:00.5", "12.5", false},
        {"P1Y", "P1Y0M", true},
        {"P1Y", "P1M", false},
        {"PT0.5S", "PT0.5M", false},
        {"PT1S", "PT1.5S", false},
        {"2020-01-01T10:00+01:30/2020-01-01T12:00", "2020-01-01T10:00+01:30/2020-01-01T12:00+01:30", true},
        {"2020-01-01T10:00+01/2020-01-01T12:00", "2020-01-01T10:00+01/2020-01-01T12:00+02", false},
        {"R5/P1D", "R/P1D", false},
        {"2020/2021", "2020/P1Y", false},
        {"+2020", "2020", true},
        {"2020-001", "2020-01-01", false},
    };
    for (const auto& [a, b, same] : cases) {
        EXPECT_EQ(same_iso_time(a, b), same) << a << ' ' << b;
        EXPECT_EQ(same_iso_time(b, a), same) << b << ' ' << a;
    }
}

// The fields are judged one by one, so 2020-02-30 gives NoMessage: 30 is a possible day, just not
// in February. A negative difference keeps its sign in the value, as -16 shows.
TEST(IsoTime, FieldsOutOfRangeAreNamed) {
    const struct {
        std::string_view text;
        Row row;
        int64_t value;
    } cases[] = {
        {"2020-W54", Row::WeekOutOfRange, 54},      {"2020-13", Row::MonthOutOfRange, 13},
        {"2020-02-32", Row::DayOutOfRange, 32},     {"2020-02-30", Row::NoMessage, 0},
        {"25:00", Row::HourOutOfRange, 25},         {"12:60", Row::MinuteOutOfRange, 60},
        {"12:00:61", Row::SecondOutOfRange, 61},    {"12:00-16", Row::HourOutOfRange, -16},
        {"12:00+01:60", Row::MinuteOutOfRange, 60},
    };
    // The text is copied, not bound by reference, because take_point moves it past what it has
    // read. An empty rest shows that the whole text was used, which is also why the messages below
    // print the value instead.
    for (auto [text, row, value] : cases) {
        TimePoint point;
        ASSERT_TRUE(take_point(text, point) && text.empty()) << text;
        EXPECT_EQ(range_fault(point).row, row) << value;
        EXPECT_EQ(range_fault(point).value, value);
    }
}

}  // namespace
}  // namespace qorvun
