// Reading, writing and comparing follow two tables: the parts of each form, and the components of a duration.
#include "values/time/iso_time.h"

#include <chrono>
#include <cstdlib>
#include <iterator>
#include <tuple>
#include <utility>

#include "values/decimal_fields.h"

namespace qorvun {

namespace {

// From the largest to the smallest, as the flags from the highest bit on. Those of the time follow a T.
constexpr struct {
    char letter;
    uint32_t TimeDuration::*value;
} kComponents[] = {{'Y', &TimeDuration::years},  {'M', &TimeDuration::months}, {'W', &TimeDuration::weeks},
                   {'D', &TimeDuration::days},   {'H', &TimeDuration::hours},  {'M', &TimeDuration::minutes},
                   {'S', &TimeDuration::seconds}};
// Also parts the two M entries: months lie below this index, minutes from it on.
constexpr size_t kFirstOfTime = 4;

// The flags have to be adjacent bits in the order of kComponents: index 0 gives the years, index 2
// the weeks.
constexpr uint32_t flag_of(size_t component) {
    return kDurationYears >> component;
}
// Clears the bit of the fraction and all bits below it, so a fraction alone counts as no
// component.
constexpr uint32_t components_of(const TimeDuration& duration) {
    return duration.flags & ~(kDurationFraction | (kDurationFraction - 1));
}
// Keeps the lowest bit that is set, which belongs to the smallest component: 0b1100 gives 0b0100.
// No components give 0.
constexpr uint32_t smallest(uint32_t components) {
    return components & -components;
}

bool take_signed(std::string_view& text, int32_t& value) {
    const bool negative = take(text, '-');
    if (!negative) take(text, '+');
    uint32_t magnitude;
    if (!take_number(text, magnitude)) return false;
    // The sign is applied in 64 bits so that the comparison below can tell what 32 bits don't
    // hold: -2147483648 passes, 2147483648 does not.
    const int64_t number = negative ? -int64_t{magnitude} : int64_t{magnitude};
    value = static_cast<int32_t>(number);
    return value == number;
}

// Nothing where no decimal sign is; false where none or too many digits follow it.
template <class Part>
bool take_fraction(std::string_view& text, Part& part, uint32_t flag) {
    if (!take(text, '.') && !take(text, ',')) return true;
    const size_t digits = digit_run(text);
    part.flags |= flag;
    part.fractionDigits = static_cast<uint32_t>(digits);
    // The number alone would lose leading zeros: .05 is kept as 5 with 2 digits. The comparison
    // refuses a run whose length did not fit in fractionDigits.
    return part.fractionDigits == digits && take_number(text, part.fraction);
}

template <class Part>
char* put_fraction(char* out, const Part& part, uint32_t flag) {
    if (!(part.flags & flag)) return out;
    *out++ = '.';
    return put_digits(out, part.fractionDigits, part.fraction);
}

template <class Part>
bool fraction_fits(const Part& part, uint32_t flag) {
    // A fraction of 5 with 3 digits is .005, but 125 with 2 digits has no text.
    return !(part.flags & flag) || digit_count(part.fraction) <= part.fractionDigits;
}

bool take_time_of_day(std::string_view& text, TimePoint& point) {
    if (!take_digits(text, 2, point.hours)) return false;
    point.flags |= TIME_POINT_HOURS;
    if (take(text, ':')) {
        if (!take_digits(text, 2, point.minutes)) return false;
        point.flags |= TIME_POINT_MINUTES;
        if (take(text, ':')) {
            if (!take_digits(text, 2, point.seconds)) return false;
            point.flags |= TIME_POINT_SECONDS;
        }
    }
    // The fraction divides whichever part came last: 10.5 is half past ten, 10:20.5 is 30 seconds
    // after 10:20.
    if (!take_fraction(text, point, TIME_POINT_FRACTION)) return false;
    if (take(text, 'Z')) {
        point.flags |= TIME_POINT_UTC;
        return true;
    }
    point.diffNegative = take(text, '-');
    if (!point.diffNegative && !take(text, '+')) return true;
    point.flags |= TIME_POINT_DIFFERENCE;
    if (!take_digits(text, 2, point.diffHours)) return false;
    if (!take(text, ':')) return true;
    // Noted even for minutes of 00, which diffMinutes alone can't tell from absent ones;
    // canonical_fault asks for it.
    point.diffFlags = kDifferenceMinutes;
    return take_digits(text, 2, point.diffMinutes);
}

// Whether the parts present are those of an ISO 8601 representation.
bool has_form(const TimePoint& point) {
    // The masks of week, month and minutes include the part they depend on, so the comparisons
    // with == below refuse a month without its year or minutes without hours.
    constexpr uint16_t kYear = TIME_POINT_YEAR, kWeek = kYear | TIME_POINT_WEEK;
    constexpr uint16_t kMonth = kYear | TIME_POINT_MONTH, kDay = TIME_POINT_DAY;
    constexpr uint16_t kHours = TIME_POINT_HOURS, kMinutes = kHours | TIME_POINT_MINUTES;
    constexpr uint16_t kZone = TIME_POINT_UTC | TIME_POINT_DIFFERENCE;

    if (point.flags & TIME_POINT_CENTURY) return point.flags == TIME_POINT_CENTURY;
    const uint16_t date = point.flags & (kWeek | kMonth | kDay);
    const uint16_t time = point.flags & (kMinutes | TIME_POINT_SECONDS);
    const bool fullDate = date == (kYear | kDay) || date == (kWeek | kDay) || date == (kMonth | kDay);
    if (time == 0) {
        return (fullDate || date == kYear || date == kWeek || date == kMonth) &&
               !(point.flags & (kZone | TIME_POINT_FRACTION));
    }
    // A time stands alone or after a full date, so a year and month followed by hours are refused,
    // as is a Z together with a difference.
    return (fullDate || date == 0) &&
           (time == kHours || time == kMinutes || time == (kMinutes | TIME_POINT_SECONDS)) &&
           (point.flags & kZone) != kZone;
}

// 30 February and half past 24 have fields that are in range.
bool exists(const TimePoint& point) {
    using namespace std::chrono;
    if (point.flags & TIME_POINT_MONTH && point.flags & TIME_POINT_DAY) {
        // The Gregorian calendar repeats every 400 years, and std::chrono::year can't hold every
        // 32-bit year. The remainder keeps the sign, so results lie between 1601 and 2399: -4
        // becomes 1996, a leap year as well.
        const year inSameCycle{2000 + point.year % 400};
        if (!year_month_day{inSameCycle, month{point.month}, day{point.day}}.ok()) return false;
    }
    // 24:00:00 passes as the end of a day; 24:00:01 and 24.5 do not.
    const bool pastHour = (point.flags & TIME_POINT_MINUTES && point.minutes != 0) ||
                          (point.flags & TIME_POINT_SECONDS && point.seconds != 0) ||
                          (point.flags & TIME_POINT_FRACTION && point.fraction != 0);
    return !(point.flags & TIME_POINT_HOURS) || point.hours < 24 || !pastHour;
}

bool is_valid(const TimePoint& point) {
    // The order matters: exists hands month and day to std::chrono types that hold small numbers
    // only, so range_fault has to refuse a month of 300 first.
    return has_form(point) && !range_fault(point) && exists(point) &&
           fraction_fits(point, TIME_POINT_FRACTION);
}

bool is_valid(const TimeDuration& duration) {
    const uint32_t components = components_of(duration);
    // Presence counts and not the value, so P0D is valid. Weeks stand alone: P2W is valid, P1Y2W
    // is not.
    return components != 0 && (components == kDurationWeeks || !(components & kDurationWeeks)) &&
           fraction_fits(duration, kDurationFraction);
}

// The end may leave out the difference that the start has.
bool same_representation(const TimePoint& start, const TimePoint& end) {
    // All other flags must agree, so a start to the minute does not go with an end to the second.
    // An end with a difference needs a start with one.
    return end.flags == start.flags || (end.flags | TIME_POINT_DIFFERENCE) == start.flags;
}

bool repeats_difference(const TimePoint& start, const TimePoint& end) {
    return start.flags & end.flags & TIME_POINT_DIFFERENCE && start.diffNegative == end.diffNegative &&
           start.diffHours == end.diffHours && start.diffMinutes == end.diffMinutes;
}

char* put_point(char* out, const TimePoint& point) {
    if (point.flags & TIME_POINT_CENTURY) {
        // Widened first, as the absolute value of the lowest 32-bit number does not fit in 32
        // signed bits.
        const uint32_t century = std::abs(int64_t{point.century});
        if (point.century < 0 || century > 99) *out++ = point.century < 0 ? '-' : '+';
        out = put_number(out, century, 2);
        *out++ = 'C';
        return out;
    }
    if (point.flags & TIME_POINT_YEAR) {
        const uint32_t year = std::abs(int64_t{point.year});
        // A plus marks years beyond four digits, as in +12024. Smaller years are padded, because
        // take_point takes fewer than four digits for a time of day.
        if (point.year < 0 || year > 9999) *out++ = point.year < 0 ? '-' : '+';
        out = put_number(out, year, 4);
    }
    size_t dayWidth = 3;
    if (point.flags & TIME_POINT_WEEK) {
        *out++ = '-', *out++ = 'W';
        out = put_digits(out, 2, point.week);
        dayWidth = 1;
    } else if (point.flags & TIME_POINT_MONTH) {
        *out++ = '-';
        out = put_digits(out, 2, point.month);
        dayWidth = 2;
    }
    if (point.flags & TIME_POINT_DAY) {
        *out++ = '-';
        out = put_digits(out, dayWidth, point.day);
        // A time of day that stands alone gets no T, and take_point expects none there.
        if (point.flags & TIME_POINT_HOURS) *out++ = 'T';
    }
    if (point.flags & TIME_POINT_HOURS) out = put_digits(out, 2, point.hours);
    if (point.flags & TIME_POINT_MINUTES) {
        *out++ = ':';
        out = put_digits(out, 2, point.minutes);
    }
    if (point.flags & TIME_POINT_SECONDS) {
        *out++ = ':';
        out = put_digits(out, 2, point.seconds);
    }
    out = put_fraction(out, point, TIME_POINT_FRACTION);
    if (point.flags & TIME_POINT_UTC) *out++ = 'Z';
    if (point.flags & TIME_POINT_DIFFERENCE) {
        *out++ = point.diffNegative ? '-' : '+';
        out = put_digits(out, 2, point.diffHours);
        // Whole hours are written as +02 even if the text that was read had +02:00.
        if (point.diffMinutes != 0) {
            *out++ = ':';
            out = put_digits(out, 2, point.diffMinutes);
        }
    }
    return out;
}

char* put_duration(char* out, const TimeDuration& duration) {
    const uint32_t last = smallest(components_of(duration));
    *out++ = 'P';
    bool inTime = false;
    for (size_t i = 0; i < std::size(kComponents); ++i) {
        if (!(duration.flags & flag_of(i))) continue;
        // The exchange lets the T be written once, before the first component of the time. Without
        // a T, the M of minutes would be read as months.
        if (i >= kFirstOfTime && !std::exchange(inTime, true)) *out++ = 'T';
        out = put_number(out, duration.*kComponents[i].value);
        if (flag_of(i) == last) out = put_fraction(out, duration, kDurationFraction);
        *out++ = kComponents[i].letter;
    }
    return out;
}

// Absent fields are 0, so the fields decide. Which of them are written matters only where a fraction divides
// the last one.
bool same_point(const TimePoint& a, const TimePoint& b) {
    const auto fields = [](const TimePoint& point) {
        return std::tie(point.century, point.year, point.week, point.month, point.day, point.hours,
                        point.minutes, point.seconds, point.fractionDigits, point.fraction);
    };
    const auto difference = [](const TimePoint& point) {
        // In signed minutes, so that +00 equals -00. Z still differs from both, as its flag is
        // among those compared.
        const int minutes = point.diffHours * 60 + point.diffMinutes;
        return point.diffNegative ? -minutes : minutes;
    };
    const uint16_t optional = TIME_POINT_MINUTES | TIME_POINT_SECONDS;
    // 10 and 10:00 are the same point, but 10.5 and 10:00.5 are not, although all their fields
    // agree. Asking a alone is enough: if just one point has a fraction, that flag itself differs.
    const uint16_t compared = a.flags & TIME_POINT_FRACTION ? 0xffff : 0xffff & ~optional;
    return ((a.flags ^ b.flags) & compared) == 0 && fields(a) == fields(b) && difference(a) == difference(b);
}

bool same_duration(const TimeDuration& a, const TimeDuration& b) {
    for (const auto& component : kComponents) {
        if (a.*component.value != b.*component.value) return false;
    }
    if ((a.flags ^ b.flags) & kDurationFraction) return false;
    // P0.5D and PT0.5H hold the same numbers, so the component that the fraction divides has to
    // agree too.
    return !(a.flags & kDurationFraction) ||
           (smallest(components_of(a)) == smallest(components_of(b)) && a.fraction == b.fraction &&
            a.fractionDigits == b.fractionDigits);
}

void inherit_difference(TimePoint& end, const TimePoint& start) {
    // An end without a difference takes that of the start, so an interval compares equal whether
    // its end repeats the difference or leaves it out.
    if (end.flags & TIME_POINT_DIFFERENCE || !(start.flags & TIME_POINT_DIFFERENCE)) return;
    end.flags |= TIME_POINT_DIFFERENCE;
    end.diffHours = start.diffHours;
    end.diffMinutes = start.diffMinutes;
    end.diffNegative = start.diffNegative;
}

}  // namespace

TimeForm time_form(std::string_view text) {
    const bool recurring = take(text, 'R');
    if (recurring) {
        text.remove_prefix(digit_run(text));
        if (!take(text, '/')) return TimeForm::None;
    }
    const bool solidus = text.find('/') != text.npos;
    TimeForm form = TimeForm::None;
    if (text.starts_with('P')) {
        form = solidus ? TimeForm::DurationEnd : TimeForm::Duration;
    } else if (solidus || recurring) {
        // A recurring text with no further solidus comes here too; reading it in the form it gets
        // fails for want of that solidus.
        form = text.find('P') != text.npos ? TimeForm::StartDuration : TimeForm::StartEnd;
    } else if (!text.empty() && (is_digit(text[0]) || text[0] == '-' || text[0] == '+')) {
        form = TimeForm::Point;
    }
    // The recurring forms follow in the order of the plain ones, so one offset fits all. A
    // recurring text never arrives here as Point or None, which have no recurring counterpart.
    constexpr int kToRecurring = int(TimeForm::RecurringDuration) - int(TimeForm::Duration);
    return recurring ? TimeForm(int(form) + kToRecurring) : form;
}

bool take_recurrence(std::string_view& text, int32_t& count) {
    count = -1;
    if (!take(text, 'R')) return false;
    // The solidus stays in the text for the reader of the next part. Asking for a digit keeps out
    // a sign, which take_signed would accept; R0 and R05 are refused for their zero.
    return text.starts_with('/') || (!text.starts_with('0') && is_digit(text[0]) && take_signed(text, count));
}

bool take_point(std::string_view& text, TimePoint& point) {
    point = {};
    const bool sign = text.starts_with('-') || text.starts_with('+');
    // Looks ahead without moving the text, because the count of digits tells the kinds apart: 19C
    // is a century, 2024 a year, 08:30 a time of day.
    const size_t digits = digit_run(text.substr(sign));
    if (digits >= 2 && text.substr(sign + digits).starts_with('C')) {
        point.flags = TIME_POINT_CENTURY;
        return take_signed(text, point.century) && take(text, 'C');
    }
    if (digits < 4) return !sign && take_time_of_day(text, point);

    if (!take_signed(text, point.year)) return false;
    point.flags = TIME_POINT_YEAR;
    if (!take(text, '-')) return true;
    size_t dayWidth = 3;
    if (take(text, 'W')) {
        if (!take_digits(text, 2, point.week)) return false;
        point.flags |= TIME_POINT_WEEK;
        dayWidth = 1;
    } else if (digit_run(text) != 3) {
        // Three digits would be a day of the year: 2024-060 skips this branch and has its 060 read
        // below.
        if (!take_digits(text, 2, point.month)) return false;
        point.flags |= TIME_POINT_MONTH;
        dayWidth = 2;
    }
    // A date may end after its week or month, as 2024-05 does. Before a day of the year the hyphen
    // has been taken already.
    if (dayWidth != 3 && !take(text, '-')) return true;
    if (!take_digits(text, dayWidth, point.day)) return false;
    point.flags |= TIME_POINT_DAY;
    return !take(text, 'T') || take_time_of_day(text, point);
}

TimeFault range_fault(const TimePoint& point) {
    const bool inMonth = point.flags & TIME_POINT_MONTH, inWeek = point.flags & TIME_POINT_WEEK;
    // The first rule broken is the answer, so a bad month hides a bad hour. The highest day
    // depends on what it is counted in: 7 in a week, 31 in a month, 366 in a year. An hour of 24
    // passes here and is looked at again by exists.
    const struct {
        uint16_t flag, value, lowest, highest;
        Row row;
    } rules[] = {
        {TIME_POINT_WEEK, point.week, 1, 53, Row::WeekOutOfRange},
        {TIME_POINT_MONTH, point.month, 1, 12, Row::MonthOutOfRange},
        {TIME_POINT_DAY, point.day, 1,
         uint16_t(inWeek    ? 7
                  : inMonth ? 31
                            : 366),
         Row::DayOutOfRange},
        {TIME_POINT_HOURS, point.hours, 0, 24, Row::HourOutOfRange},
        {TIME_POINT_MINUTES, point.minutes, 0, 59, Row::MinuteOutOfRange},
        {TIME_POINT_SECONDS, point.seconds, 0, 60, Row::SecondOutOfRange},
        {TIME_POINT_DIFFERENCE, point.diffHours, 0, 15, Row::HourOutOfRange},
        {TIME_POINT_DIFFERENCE, point.diffMinutes, 0, 59, Row::MinuteOutOfRange},
    };
    for (const auto& rule : rules) {
        if (!(point.flags & rule.flag) || (rule.value >= rule.lowest && rule.value <= rule.highest)) continue;
        // The sign belongs to the difference alone: one of -16 hours is reported as -16.
        const bool negative = rule.flag == TIME_POINT_DIFFERENCE && point.diffNegative;
        return {rule.row, negative ? -int64_t{rule.value} : int64_t{rule.value}};
    }
    return {};
}

bool take_duration(std::string_view& text, TimeDuration& duration) {
    duration = {};
    if (!take(text, 'P')) return false;
    // The first component still allowed, and the end of the date or time part being read. The
    // limit moves once, so a second T is not taken.
    size_t next = 0, limit = kFirstOfTime;
    while (next < std::size(kComponents)) {
        const bool timeBegins = limit == kFirstOfTime && take(text, 'T');
        if (timeBegins) {
            next = kFirstOfTime;
            limit = std::size(kComponents);
        }

        const size_t digits = digit_run(text);
        if (digits == 0 && !timeBegins) break;
        uint32_t value = 0;  // also for a designator that follows the T at once
        // A single 0 is a number, 05 is not.
        if (digits > 1 && text[0] == '0') return false;
        if (digits > 0 && !take_number(text, value)) return false;
        if (!take_fraction(text, duration, kDurationFraction)) return false;

        while (next < limit && !text.starts_with(kComponents[next].letter)) ++next;
        // The search never goes back, which enforces the order: in P1M1Y the months move next to
        // 2, no Y is found from there and the limit is reached. P1H fails likewise, as the hours
        // lie beyond the limit until a T is read.
        if (next == limit) return false;
        text.remove_prefix(1);
        duration.*kComponents[next].value = value;
        duration.flags |= flag_of(next);
        ++next;
        // A fraction belongs to the last number and weeks stand alone, so nothing more is taken.
        // In P1W2D the 2D is left over, and read_iso_time refuses the text for it.
        if (duration.flags & (kDurationFraction | kDurationWeeks)) break;
    }
    // Refuses a bare P, which leaves the loop without components, and weeks that follow another
    // component.
    return is_valid(duration);
}

uint32_t needless_zeros(const TimeDuration& duration) {
    const uint32_t components = components_of(duration);
    uint32_t zeros = 0;
    for (size_t i = 0; i < std::size(kComponents); ++i) {
        if (duration.*kComponents[i].value == 0) zeros |= flag_of(i);
    }
    // P1Y0M3D gives the months. Absent components are 0 as well and get masked out. The smallest
    // one is spared, so P0Y0D can shrink to P0D but not to a bare P.
    return zeros & components & ~smallest(components);
}

bool is_valid(const IsoTime& value) {
    // Has to come first, as parts_of has no entry for None.
    if (value.form == TimeForm::None) return false;
    const TimeParts parts = parts_of(value.form);
    return (!parts.start || is_valid(value.start)) && (!parts.duration || is_valid(value.duration)) &&
           (!parts.end || is_valid(value.end)) &&
           (!parts.start || !parts.end || same_representation(value.start, value.end));
}

bool read_iso_time(std::string_view text, TimeForm form, IsoTime& value) {
    value = {form};
    if (form == TimeForm::None) return false;
    const TimeParts parts = parts_of(value.form);
    bool first = true;
    // True without a solidus for the first part, whichever that is; each later part has to take
    // one.
    const auto separated = [&] { return std::exchange(first, false) || take(text, '/'); };
    return (!parts.count || (separated() && take_recurrence(text, value.count))) &&
           (!parts.start || (separated() && take_point(text, value.start))) &&
           (!parts.duration || (separated() && take_duration(text, value.duration))) &&
           (!parts.end || (separated() && take_point(text, value.end))) && text.empty() && is_valid(value);
}

char* put_iso_time(char* out, const IsoTime& value) {
    const TimeParts parts = parts_of(value.form);
    const char* const begin = out;
    const auto next_part = [&] {
        if (out != begin) *out++ = '/';
        return out;
    };
    if (parts.count) {
        *out++ = 'R';
        // A bare R stands for unlimited, and take_recurrence reads it back as -1.
        if (value.count > 0) out = put_number(out, value.count);
    }
    if (parts.start) out = put_point(next_part(), value.start);
    if (parts.duration) out = put_duration(next_part(), value.duration);
    if (parts.end) out = put_point(next_part(), value.end);
    return out;
}

size_t longest_text(const IsoTime& value) {
    // Counted as if one value had all four parts at their longest: 11 for R and the count, twice
    // 33 for the points, 80 for the duration with seven numbers of 10 digits, and 3 solidi.
    // Fractions come on top, as their digits have no such bound.
    constexpr size_t kWithoutFractions = 160;
    const auto digits = [](const auto& part, uint32_t flag) -> size_t {
        return part.flags & flag ? part.fractionDigits : 0;
    };
    return kWithoutFractions + digits(value.start, TIME_POINT_FRACTION) +
           digits(value.duration, kDurationFraction) + digits(value.end, TIME_POINT_FRACTION);
}

void make_canonical(IsoTime& value) {
    // The smallest component keeps its flag, and an end may lack the difference of its start, so a
    // valid value stays valid.
    value.duration.flags &= ~needless_zeros(value.duration);
    if (repeats_difference(value.start, value.end)) value.end.flags &= ~TIME_POINT_DIFFERENCE;
}

const char* canonical_fault(std::string_view text, const IsoTime& value) {
    // Asked of the text, since the value does not keep which decimal sign was written.
    if (text.find(',') != text.npos) return "full stops should be used as decimal signs";
    for (const TimePoint& point : {value.start, value.end}) {
        if (point.diffFlags & kDifferenceMinutes && point.diffMinutes == 0) {
            return "the minutes digits for all time difference components that are an integral number of "
                   "hours shall be removed";
        }
    }
    // The value has to be as it was read: make_canonical clears the flags that this check and the
    // next rely on.
    if (repeats_difference(value.start, value.end)) {
        return "the time difference component of the end point should be removed if it is the same as the "
               "time difference component of start point";
    }
    if (needless_zeros(value.duration) != 0) {
        return "all zero time components except the least significant time component of the duration value "
               "should have been removed";
    }
    return nullptr;
}

bool same_iso_time(std::string_view a, std::string_view b) {
    // Identical texts are equal even if they are no valid time; otherwise an invalid text equals
    // nothing.
    if (a == b) return true;
    IsoTime left, right;
    if (!read_iso_time(a, left) || !read_iso_time(b, right)) return false;
    inherit_difference(left.end, left.start);
    inherit_difference(right.end, right.start);
    return left.form == right.form && left.count == right.count && same_point(left.start, right.start) &&
           same_duration(left.duration, right.duration) && same_point(left.end, right.end);
}

}  // namespace qorvun
