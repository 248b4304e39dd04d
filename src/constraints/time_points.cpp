// Dates and times of day (ISO 8601 4.1 to 4.3, in the extended format that X.680 38.3 prescribes). Where the
// settings give an accuracy it tells what must follow; where they don't, the text does.
#include "constraints/time_reader.h"
#include "values/time/iso_time.h"

namespace qorvun {

using namespace setting;

namespace {

// A fragment for expect(), which puts the component's name behind it: with "month" the message
// reads: expected "-" separator for month component.
constexpr const char* kHyphen = "\"-\" separator for";
constexpr const char* kColon = "\":\" separator for";

// `month` must be 1 to 12, since it indexes the table unchecked; read_day() has that from
// read_field(). 1900 divides by 100 but not by 400 and gives February 28 days, 2000 gives it 29. A
// negative year works too, because only remainders of zero are tested.
unsigned days_of_month(int32_t year, unsigned month) {
    constexpr uint8_t kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    const bool isLeapYear = year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
    return kDays[month - 1] + (month == 2 && isLeapYear);
}

// Both 00:00 and 24:00 count, so callers look at `hours` to tell the start of a day from its end.
// The flag is tested because a point without a time has zeros in the same fields.
bool is_midnight(const TimePoint& point) {
    return point.flags & TIME_POINT_HOURS && point.hours % 24 == 0 && !point.minutes && !point.seconds &&
           !point.fraction;
}

// Whether a time that was read without the settings has the properties that they name.
bool has_properties(const TimePoint& point, TimeSettings settings) {
    const uint32_t word = settings.word();
    // Midnight of the kind that is asked for settles the matter, whatever accuracy or zone it was
    // written with.
    if (is_midnight(point) && word & (point.hours ? kEndOfDay : kStartOfDay)) return true;
    // The property and the flag are different bits of different words, so both are reduced to bool
    // first. They agree when both are there or both are absent.
    const auto agree = [&](uint32_t property, uint16_t part) {
        return !(word & property) == !(point.flags & part);
    };
    // The number of digits is looked at only with kFraction, since only then does a number follow
    // the word.
    const bool sameAccuracy = agree(kHours, TIME_POINT_HOURS) && agree(kMinutes, TIME_POINT_MINUTES) &&
                              agree(kSeconds, TIME_POINT_SECONDS) && agree(kFraction, TIME_POINT_FRACTION) &&
                              (!(word & kFraction) || point.fractionDigits == settings.digits());
    if (word & kTimeAccuracy && !sameAccuracy) return false;
    // For kLocal the bits of UTC and difference are both clear in the word, so a point agrees only
    // if it has neither flag.
    if (word & kZone && !(agree(kUtc, TIME_POINT_UTC) && agree(kDifference, TIME_POINT_DIFFERENCE)))
        return false;
    // Here the time isn't the midnight that was named. That counts against it only when the
    // settings say nothing else, for an accuracy or zone that got this far has agreed.
    return word & (kTimeAccuracy | kZone) || !(word & (kStartOfDay | kEndOfDay));
}

}  // namespace

// Tells the form from the text up to a solidus or the end, so that the other half of an interval
// can't mislead it. Nothing is consumed before the reader is chosen.
Fit TimeCursor::checkUnrestrictedDateTime(TimePoint& point, bool isEnd) {
    const std::string_view text(at_, strcspn(at_, "/"));
    // This comes before the test for a colon, which the time behind a "T" may well contain.
    if (text.find('T') != text.npos) return checkDateTime(point, isEnd);
    if (text.ends_with('C')) return checkYear(point);
    if (text.size() < 4 || text.find(':') != text.npos) return checkTime(point, isEnd);
    // Four leading digits make a year, fewer make hours: "2024-05" has its first other character
    // at 4 and is a date, "12.5" has it at 2 and is a time. "2024" has none, and npos also passes
    // as at least 4.
    const bool isDate = text[0] == '-' || text[0] == '+' || text.find_first_not_of("0123456789") >= 4;
    return isDate ? checkDate(point) : checkTime(point, isEnd);
}

Fit TimeCursor::checkDateTime(TimePoint& point, bool isEnd) {
    const Fit date = checkDate(point);
    if (date == Fit::No || !expect('T', "'T' designator for", "time")) return Fit::No;
    const Fit time = checkTime(point, isEnd);
    // read_day() sets the day's flag for a day of the month, week or year alike, so
    // "2024-W05-3T10" passes and "2024-05T10" raises.
    if (time != Fit::No && point.flags & TIME_POINT_HOURS && !(point.flags & TIME_POINT_DAY))
        raise(
            {"A time of day component shall be absent because a day is not specified in the date component "
             "in the time value"});
    // One half about which the settings are silent leaves the decision to the other; the result is
    // Untold only when both are.
    return time == Fit::Untold ? date : time;
}

// ---- dates

Fit TimeCursor::checkYear(TimePoint& point) {
    constexpr const char* kIs = "the %s component of the time value is %s";
    const TimeSettings settings = settings_.of_form(kDate);
    const uint32_t word = settings.word();
    const char* name = word & kCentury ? "century" : "year";

    // These two tests look at the sign before it is taken, so that the refusal can name the
    // property instead of a stray character.
    if (word & kNegativeYear && *at_ != '-') return fit_of(refuse({kIs, {name, "not negative"}}));
    if (word & kLargeYear && *at_ != '-' && *at_ != '+')
        return fit_of(
            refuse({"the \"+\" sign shall %sbe specified for the %s %s component", {"", "\"Large\"", name}}));
    // Under a basic or proleptic setting alone the sign stays in the text. A "-" then yields no
    // digits below and is refused as a negative year.
    const bool mayHaveSign = word & (kNegativeYear | kLargeYear) || !(word & (kBasicYear | kProlepticYear));
    const bool negative = mayHaveSign && !take('+') && take('-');

    uint64_t number;
    // The limit keeps the number within int32_t, so neither the cast nor the change of sign below
    // can overflow.
    const unsigned digits = str2uint64(number, INT32_MAX);
    if (!digits)
        return fit_of(*at_ == '-' ? refuse({kIs, {name, "negative"}}) : expected("digits for", name));
    // A stated century must have its "C"; without a stated accuracy the "C" in the text decides.
    // The assignment to `name` in the call makes this message and those below speak of a century.
    const bool isCentury = word & kCentury || (!(word & kDateAccuracy) && *at_ == 'C');
    if (isCentury && !expect('C', "\"C\" designator for", name = "century")) return Fit::No;
    (isCentury ? point.century : point.year) = (negative ? -1 : 1) * static_cast<int32_t>(number);
    point.flags |= isCentury ? TIME_POINT_CENTURY : TIME_POINT_YEAR;

    // A century is a year without its last two digits: 2 instead of 4, or 3 where a large year has
    // 5. The settings' number is read only with kLargeYear, because otherwise none follows.
    const unsigned required = (word & kLargeYear ? settings.digits() : 4) - (isCentury ? 2 : 0);
    const unsigned largest = isCentury ? 99 : 9999;
    // The Gregorian calendar began in 1582, so years up to 1581 and centuries up to 14 lie before
    // it. The number carries no sign here.
    const bool isProleptic = number <= (isCentury ? 14 : 1581);
    const bool hasYearSetting = word & (kBasicYear | kProlepticYear | kNegativeYear | kLargeYear);
    // Too few digits are left to has_digits() below. With enough of them the range is the better
    // message: "-0000" and "-12345" both end here.
    if (digits >= required && word & kNegativeYear && (number < 1 || number > largest))
        return fit_of(
            refuse({"the negative %s component shall be between -%d and -%d", {name}, {1, largest}}));
    // A year setting demands the exact number of digits. Without one the number is a minimum, and
    // a longer year such as "+12345" passes.
    if ((digits < required || hasYearSetting) && !has_digits(name, digits, required)) return Fit::No;
    // A basic year of 1066 is refused for being too early, a proleptic one of 1600 for being too
    // late. Negative years have had their own range above.
    if (hasYearSetting && !(word & kNegativeYear) && isProleptic != ((word & kProlepticYear) != 0))
        return fit_of(refuse({kIs,
                              {name, isProleptic ? "in proleptic Gregorian Calendar"
                                                 : "not in proleptic Gregorian Calendar"}}));
    return !word && excluded_ ? Fit::Untold : Fit::Yes;
}

Fit TimeCursor::checkDate(TimePoint& point) {
    const uint32_t word = settings_.of_form(kDate).word();
    const Fit year = checkYear(point);
    // Nothing finer can follow a century, so its result is final.
    if (year == Fit::No || word & kCentury) return year;
    // A stated accuracy without month, day or week stops after the year. Without an accuracy a
    // hyphen leads on, but only behind a year.
    const bool goesOn =
        word & kDateAccuracy ? word & (kMonth | kDay | kWeek) : *at_ == '-' && point.flags & TIME_POINT_YEAR;
    if (goesOn && !read_month_week_and_day(point, word)) return Fit::No;
    return !(word & kDateAccuracy) && excluded_ ? Fit::Untold : Fit::Yes;
}

bool TimeCursor::read_month_week_and_day(TimePoint& point, uint32_t word) {
    const bool isFree = !(word & kDateAccuracy);
    // In free text the caller has already seen the hyphen, so the name chosen here matters only
    // where settings demand more than the text has.
    if (!expect('-', kHyphen, word & kMonth ? "month" : word & kWeek ? "week" : "day")) return false;

    // Free text is told apart by what follows the hyphen: "W05" is a week, "05" a month, and three
    // digits as in "136" a day of the year. No digits at all counts as a month and is refused as a
    // missing one.
    if (word & kWeek || (isFree && *at_ == 'W')) {
        if (!expect('W', "\"W\" week designator for", "week") || !read_field(point.week, "week", 2, 1, 53))
            return false;
        point.flags |= TIME_POINT_WEEK;
    } else if (word & kMonth || (isFree && strspn(at_, "0123456789") <= 2)) {
        if (!read_field(point.month, "month", 2, 1, 12)) return false;
        point.flags |= TIME_POINT_MONTH;
    } else {
        return *at_ == '-' ? expected("digits for", "day") : read_day(point);
    }
    const bool hasDay = word & kDay || (isFree && *at_ == '-');
    return !hasDay || (expect('-', kHyphen, "day") && read_day(point));
}

// The flags of week and month choose the kind of day, so they must be set before this is called.
bool TimeCursor::read_day(TimePoint& point) {
    point.flags |= TIME_POINT_DAY;
    if (point.flags & TIME_POINT_WEEK) return read_field(point.day, "day of the week", 1, 1, 7);
    if (!(point.flags & TIME_POINT_MONTH)) return read_field(point.day, "day of the year", 3, 1, 366);
    // The wide range lets every two-digit number through to the test below, whose message gives
    // the limit for the month at hand.
    if (!read_field(point.day, "day of the month", 2, 0, 99)) return false;
    // February 29 of 2023 raises here, as `days` is 28. The month can't be out of range, because
    // read_field() would have raised.
    const unsigned days = days_of_month(point.year, point.month);
    if (point.day < 1 || point.day > days)
        raise({"the day of the month %d shall be between 1 and %d", {}, {point.month, days}});
    return true;
}

// ---- times of day

Fit TimeCursor::checkTime(TimePoint& point, bool isEnd) {
    const TimeSettings stated = settings_.of_form(kTime);
    // A member of an excluded set is read as free text and compared with the stated settings
    // afterwards. Read against them, a mere difference in accuracy would look like a malformed
    // time.
    const TimeSettings settings = excluded_ ? TimeSettings{&newSetting} : stated;
    if (!read_clock(point, settings) || !read_zone(point, settings.word(), isEnd)) return Fit::No;
    if (excluded_) return stated.word() ? fit_of(has_properties(point, stated)) : Fit::Untold;

    // What is refused is the opposite midnight: 24:00 where the start of the day is set, 00:00
    // where the end is.
    if (!is_midnight(point) || !(settings.word() & (point.hours ? kStartOfDay : kEndOfDay))) return Fit::Yes;
    return fit_of(refuse({point.hours ? "the value shall represent midnight at the start of a day."
                                      : "the value shall represent midnight at the end of a day."}));
}

bool TimeCursor::read_clock(TimePoint& point, TimeSettings settings) {
    const uint32_t word = settings.word();
    const bool isFree = !(word & kTimeAccuracy);
    // 24 is allowed as an hour only for the end of the day, so "24:00:00" passes and "24:00:01"
    // raises. The hours must have been read before this is called.
    const auto demand_zero_at_end_of_day = [&](const char* name, uint64_t number) {
        if (point.hours == 24 && number)
            raise({"the %s in the value representing the end of day shall contain only zeros", {name}});
    };
    const auto read_part = [&](uint32_t property, uint16_t part, uint16_t& field, const char* name,
                               uint32_t highest) {
        // A part that is neither demanded nor present counts as read, so the chain of calls below
        // goes on.
        if (!(word & property) && !(isFree && *at_ == ':')) return true;
        if (!expect(':', kColon, name) || !read_field(field, name, 2, 0, highest)) return false;
        demand_zero_at_end_of_day(name, field);
        point.flags |= part;
        return true;
    };

    if (isFree || word & kHours) {
        if (!read_field(point.hours, "hours", 2, 0, 24)) return false;
        point.flags |= TIME_POINT_HOURS;
    }
    // 60 leaves room for a leap second.
    if (!read_part(kMinutes, TIME_POINT_MINUTES, point.minutes, "minutes", 59) ||
        !read_part(kSeconds, TIME_POINT_SECONDS, point.seconds, "seconds", 60))
        return false;

    // A fraction that the accuracy doesn't include stays in the text, where the end-of-text check
    // finds it.
    if (!isFree && !(word & kFraction)) return true;
    if (!take('.') && !take(',')) return isFree || expected("", "fraction");
    // The digits are kept beside the number because it loses leading zeros: ".05" gives 5 with 2
    // digits.
    point.fractionDigits = str2uint64(point.fraction);
    if (isFree && !point.fractionDigits) return expected("digits for", "decimal fraction");
    if (!isFree && !has_digits("decimal fraction", point.fractionDigits, settings.digits())) return false;
    demand_zero_at_end_of_day("decimal fraction", point.fraction);
    point.flags |= TIME_POINT_FRACTION;
    return true;
}

// The end of an interval may leave out the difference that its start has.
bool TimeCursor::read_zone(TimePoint& point, uint32_t word, bool isEnd) {
    constexpr const char* kOnly = "the value shall specify %s time only";
    const bool isFree = !(word & kZone), atSign = *at_ == '+' || *at_ == '-';
    if (word & kLocal && (*at_ == 'Z' || atSign)) return refuse({kOnly, {"local"}});
    if (word & kUtc && *at_ != 'Z') return refuse({kOnly, {"UTC"}});
    if ((isFree || word & kUtc) && take('Z')) {
        point.flags |= TIME_POINT_UTC;
        return true;
    }
    // A difference is demanded only of a time that isn't an interval's end. Otherwise it is read
    // when a sign announces it, and the end of an interval without one passes with no zone flag.
    if (!(word & kDifference && !isEnd) && !(atSign && (isFree || isEnd))) return true;

    point.diffNegative = !take('+') && take('-');
    // Any two digits pass here; the common limit below deals with what is too large.
    if (!read_field(point.diffHours, "hours in time difference", 2, 0, 99)) return false;
    if (take(':')) {
        if (!read_field(point.diffMinutes, "minutes in time difference", 2, 0, 59)) return false;
        // Records that minutes were written, which sets "+05:00" apart from "+05".
        point.diffFlags = kDifferenceMinutes;
    }
    // The limit is 900 minutes, tested without the sign: 15:00 gives 900 and passes, 15:01 gives
    // 901 and raises.
    if (point.diffHours * 60 + point.diffMinutes > 15 * 60)
        raise({"ASN.1 supports time differences from UTC in the range -15 to +15 hours only"});
    point.flags |= TIME_POINT_DIFFERENCE;
    return true;
}

}  // namespace qorvun
