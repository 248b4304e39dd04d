// The constraints on TIME values.
#include "check_cases.h"
#include "constraints/time_reader.h"

namespace qorvun::test {
namespace {

using namespace setting;

// Checks TIME values, given as text, against property settings, ranges and constraints on the
// parts of a duration. Each row pairs a constraint and a text with a piece of the expected
// message, or with none when the text must be accepted. expect_texts hands the rows to said_of,
// which builds a type and a world for each one, so rows do not affect each other.
const Type kTimeType = iso_time(14);

// What is said of a text; nothing when it is taken.
std::string said_of(const Constraint& constraint, const std::string& text) {
    const Type type = kTimeType.pointer().where(constraint);
    TestWorld world({type}, {.links = kChecked});
    // Calls the constraint checker directly with the control table. A message is returned only
    // with a nonzero code, so an empty string stands for acceptance.
    int code = zeqConstrainFp(world, 1, world.make(type, quoted(text)), world->controlTable);
    return code ? world.message() : "";
}

struct Text {
    Constraint constraint;
    const char* text;
    const char* said = nullptr;
};

void expect_texts(const std::vector<Text>& texts) {
    for (const auto& [constraint, text, said] : texts) {
        const std::string message = said_of(constraint, text);
        // A null said demands an empty message; otherwise the given piece may stand anywhere in
        // it, so rows quote just the telling part.
        EXPECT_TRUE(said ? message.find(said) != message.npos : message.empty()) << text << ": " << message;
    }
}

Constraint with(uint32_t word) {
    return is::settings({word});
}

// Takes any form of value, which leaves the general rules on digits, separators and component
// ranges to be tested alone.
const Constraint kAny = with(kAnyForm);
constexpr uint32_t kFullDate = kDate | kMonth | kDay, kClock = kTime | kHours | kMinutes;

// The calendar rules apply even under kAny: 2000 has a February 29, while 2001 and 1900 have not.
// The day of the year is looser, as 366 is accepted for 2001 and 367 for no year.
TEST(TimeSettings, OfDates) {
    // The sign is part of the form: 12345 passes under kAny, but this constraint takes it only as
    // +12345.
    const Constraint large = is::settings({kDate | 0x80 | kLargeYear, 5});
    // What a setting asks for depends on the ones beside it: kDay without kMonth is the day of the
    // year, so 2001-032 fits. Among the kinds of year 1582 is the first basic one; 1581 is
    // proleptic and 1600 is not.
    expect_texts({
        {kAny, "2000-02-29"},
        {kAny, "2001-02-29",
         "0326S: PropertySettings constraint violated: 'the day of the month 2 shall be between 1 and 28'"},
        {kAny, "1900-02-29", "between 1 and 28"},
        {kAny, "2001-13", "the month component shall be between 1 and 12"},
        {kAny, "2001-366"},
        {kAny, "2001-367", "the day of the year component shall be between 1 and 366"},
        {kAny, "2001-0011", "the day of the year component shall have 3 digit(s)"},
        {kAny, "2023-W53-7"},
        {kAny, "2023-W54", "the week component shall be between 1 and 53"},
        {kAny, "2023-W5", "the week component shall have at least 2 digit(s)"},
        {kAny, "2023-W05-8", "the day of the week component shall be between 1 and 7"},
        {kAny, "12345"},
        {kAny, "-0044-03"},
        {kAny, "20C"},
        {kAny, "2147483648", "0023E: Integer or enumerated value too long: 10"},
        {kAny, "2001 ", "extra characters at the end of time value: \" \""},
        {with(kFullDate), "2001-02", "expected \"-\" separator for day component but found end of value"},
        {with(kFullDate), "2001-W02", "expected digits for month component but found \"W\""},
        {with(kDate | kWeek), "2001-02", "expected \"W\" week designator for week component but found \"0\""},
        {with(kDate | kDay), "2001-032"},
        {with(kDate | kCentury), "20", "expected \"C\" designator for century"},
        {with(kDate | kBasicYear), "1582"},
        {with(kDate | kBasicYear), "1581",
         "the year component of the time value is in proleptic Gregorian Calendar"},
        {with(kDate | kBasicYear), "-1582", "the year component of the time value is negative"},
        {with(kDate | kBasicYear), "15820", "the year component shall have 4 digit(s)"},
        {with(kDate | kProlepticYear), "1600", "is not in proleptic Gregorian Calendar"},
        {with(kDate | kNegativeYear), "0001", "is not negative"},
        {with(kDate | kNegativeYear), "-0000", "the negative year component shall be between -1 and -9999"},
        {large, "+12345"},
        {large, "12345", "the \"+\" sign shall be specified for the \"Large\" year component"},
        {with(0), "2001", "0011S"},
    });
}

TEST(TimeSettings, OfTimes) {
    // The extra word is the exact number of fraction digits: .123 passes, .1234 does not, and
    // leaving the fraction out is an error too.
    const Constraint millis = is::settings({kClock | kSeconds | kFraction, 3});
    // The words follow one another: the kind of value, the settings of its time, the number of
    // fraction digits, then the settings of its date. Hence one digit in 10:00.5Z, after a date
    // with month and day.
    const Constraint stamp = is::settings({kDateTime, kClock | kFraction | kUtc, 1, kFullDate}, 3);
    // Second 60 is accepted, and hour 24 only when the rest is zero. An excluded set rejects what
    // fits it: 10:00 has the form of kClock and fails, 10:00:00 has another form and passes.
    // Excluding the end of day removes 24:00 but leaves 10:00.
    expect_texts({
        {kAny, "23:59:60,5Z"},
        {kAny, "10:60", "the minutes component shall be between 0 and 59"},
        {kAny, "24:00:01", "the seconds in the value representing the end of day shall contain only zeros"},
        {kAny, "10+05"},
        {kAny, "10:00-15:00"},
        {kAny, "10:00+15:01", "in the range -15 to +15 hours only"},
        {kAny, "10:00+0530", "shall have 2 digit(s)"},
        {kAny, "2001-02T10", "A time of day component shall be absent"},
        {with(kClock), "10", "expected \":\" separator for minutes component"},
        {with(kClock), "10:00:00", "extra characters"},
        {with(kTime | kLocal), "10Z", "the value shall specify local time only"},
        {with(kTime | kUtc), "10+01", "the value shall specify UTC time only"},
        {with(kTime | kDifference), "10", "expected digits for"},
        {with(kTime | kStartOfDay), "24:00:00", "midnight at the start of a day."},
        {with(kTime | kEndOfDay), "00:00", "midnight at the end of a day."},
        {with(kTime | kEndOfDay), "00:01"},
        {millis, "10:00:00.123"},
        {millis, "10:00:00.1234", "the decimal fraction component shall have 3 digit(s)"},
        {millis, "10:00:00", "expected  fraction component"},
        {stamp, "2001-02-03T10:00.5Z"},
        {stamp, "2001-034T10:00.5Z", "the month component shall have 2 digit(s)"},
        {stamp, "2001-02-03 10:00.5Z", "expected 'T' designator for time component"},
        // Excluded sets
        {kAny - with(kClock), "10:00", "violated: '10:00'"},
        {kAny - with(kClock), "10:00:00"},
        {kAny - with(kTime | kUtc), "10+01"},
        {kAny - with(kTime | kEndOfDay), "24:00", "'24:00'"},
        {kAny - with(kTime | kEndOfDay), "10:00"},
    });
}

TEST(TimeSettings, OfDurationsAndIntervals) {
    const Constraint days = is::settings({kInterval | kStart | kEnd | kDatePoints, kFullDate}, 2);
    // A digits value of 0 stands for unlimited recurrence: R/P1D has no number, and R5/P1D is
    // refused for having one. With 3, R100 fits and a bare R does not.
    const auto recurring = [](uint32_t digits) {
        return is::settings({kRecurring | kRecurrenceDigits | kDuration, digits});
    };
    // A fraction may stand only in the last part of a duration, so after P1.5Y the rest, 2M, is
    // left over. Interval ends need the same form and the right order. For recurrence_digits(2,
    // 3), R1000 is reported by its digit count, 4; an upper bound of 0 admits the unlimited R.
    expect_texts({
        {kAny, "P1Y2M3DT4H5M6.5S"},
        {kAny, "P2W"},
        {kAny, "P1YT1M"},
        {kAny, "P", "at least one number and its designator"},
        {kAny, "P01D", "shall not contain leading zeros"},
        {kAny, "PT", "expected one or more digits"},
        {kAny, "P1.5Y2M", "extra characters at the end of time value: \"2M\""},
        {kAny, "P1D2M", "extra characters"},
        {kAny, "P1M2Y", "expected one of \".,D\" characters but found \"Y\""},
        {kAny, "PT1.5", "expected one of \"HMS\" characters but found end of value"},
        {kAny, "P1D/2020"},
        {kAny, "2020/P1D"},
        {kAny, "P1D/P2D", "durations incorrectly specified"},
        {kAny, "2020-01-02/2020-01-01", "must chronologically precede"},
        {kAny, "2020-01/2020-01-01", "the start and end points of the interval"},
        {kAny, "2020-01-01T10:00+01:00/2020-01-01T11:00"},
        {kAny, "R5/10:00/PT1H"},
        {days, "2020-01-01/2020-01-02"},
        {days, "2020-01-01", "expected solidus (\"/\")  component"},
        {days, "2020-01-01/P1D", "expected digits for year"},
        {with(kInterval | kDuration | kEnd | kTimePoints), "PT1H/10"},
        {with(kInterval | kDuration), "2020", "expected \"P\" designator for duration"},
        {recurring(3), "R100/P1D"},
        {recurring(3), "R/P1D", "the number of recurrences component shall have at least 3 digit(s)"},
        {recurring(0), "R5/P1D", "shall not contain recurrence digits"},
        {is::recurrence_digits(2, 3), "R10/P1D"},
        {is::recurrence_digits(2, 3), "R1000/P1D", "number of recurrences = 4"},
        {is::recurrence_digits(2, 3), "R/P1D", "= Unlimited"},
        {is::recurrence_digits(2, 0), "R/P1D"},
        {is::recurrence_digits(2, 0), "P1D", "expected \"R\" designator"},
    });
}

TEST(TimeRanges, OrderWhatHasTheSameShape) {
    const Constraint minutes = is::range("PT30M", "PT50M"), morning = is::range("08:00", "12:00");
    // Values are ordered only when their parts match those of the bounds. PT40.5M lies between 30
    // and 50 minutes but has a fraction, and PT45M is refused between PT30M and PT2H, whose units
    // differ. A zero part does no harm: P0Y1M5D fits between P1M0D and P2M0D. A malformed text
    // such as 10:0 fails with 0326S before any comparison.
    expect_texts({
        {minutes, "PT45M"},
        {minutes, "PT30M"},
        {minutes.lower_open(), "PT30M", "0327S: Duration range constraint violated, value = 'PT30M'"},
        {minutes, "PT51M", "0327S"},
        {minutes, "PT40.5M", "0327S"},
        {is::range("PT30M", "PT2H"), "PT45M", "0327S"},
        {is::range("P1M0D", "P2M0D"), "P0Y1M5D"},
        {morning, "12:00"},
        {morning.upper_open(), "12:00", "0328S: TimePoint range constraint violated, value = '12:00'"},
        {morning, "07:59", "0328S"},
        {morning, "10:00:00", "TimePoints must have the same property settings"},
        {is::range("08.5", "12.5"), "10.25", "TimePoints must have the same accuracy"},
        {morning, "10:0", "0326S"},
        {is::range("-0100", "0100"), "-0050"},
        {kAny - is::range("2000", "2010"), "2005", "0328S"},
    });
}

TEST(TimeRanges, NameThePartsOfADuration) {
    const Constraint digits = is::with_components({{"number-of-digits", is::value(1)}});
    // with_only makes the parts that are not named absent, so days are refused in P1DT5H, while
    // the zero years of P0YT5H count as absent.
    const Constraint parts = is::duration(
        is::with_only({{"hours", is::range(0, 5), Presence::Present}, {"fractional-part", digits}}));
    // PT4.5H splits into hours 4 and a fraction of one digit, and both are within bounds. PT4.25H
    // has the same hours but two digits, so the error names number-of-digits inside
    // fractional-part.
    expect_texts({
        {parts, "P0YT5H"},
        {parts, "PT4.5H"},
        {parts, "PT6H", "value = 6; check field 'hours' (type: INTEGER) PDU #1"},
        {parts, "P1DT5H", "0065S: Absence constraint violated; check field 'days'"},
        {parts, "PT4.25H", "check field 'number-of-digits' (type: INTEGER) of field 'fractional-part'"},
        {parts, "5H", "0326S"},
    });
}

}  // namespace
}  // namespace qorvun::test
