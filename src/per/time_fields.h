// The fields of the TIME types (X.691 32), as both directions lay them out.
#pragma once

#include "core/errors/messages.h"
#include "model/time_kinds.h"
#include "per/fields.h"
#include "qorvun/records.h"

namespace qorvun::per {

// The length of a UTCTime or GeneralizedTime under kOctetTimesAndIndexes.
inline constexpr uint64_t kShortestOlderTime = 11;
inline constexpr Range kOlderTimeLengths = Range::of(22 - kShortestOlderTime, false);

// X.691 32.2.3: the years of the first three alternatives; the fourth has all others.
struct YearRange {
    int64_t first;
    uint64_t span;
};
inline constexpr YearRange kYearRanges[] = {{2005, 15}, {2021, 255}, {1749, 255}};

inline constexpr int64_t kLeastYear = INT32_MIN, kGreatestYear = INT32_MAX - 1;  // and century

// A number of a fixed count of digits, and the text in front of it.
struct SmallTimeField {
    const char* prefix;
    unsigned digits;
    unsigned least, greatest;
    Row outOfRange;

    constexpr Range range(bool aligned) const { return Range::of(greatest - least, aligned); }
};
inline constexpr SmallTimeField kMonth{"-", 2, 1, 12, Row::MonthOutOfRange},
    kWeek{"-W", 2, 1, 53, Row::WeekOutOfRange}, kDayOfMonth{"-", 2, 1, 31, Row::DayOutOfRange},
    kDayOfWeek{"-", 1, 1, 7, Row::DayOutOfRange}, kDayOfYear{"-", 3, 1, 366, Row::DayOutOfRange},
    kHour{"", 2, 0, 24, Row::HourOutOfRange}, kMinute{":", 2, 0, 59, Row::MinuteOutOfRange},
    kSecond{":", 2, 0, 60, Row::SecondOutOfRange};

// Calls `code(field)` for those of a layout, in the order of the text.
template <class Code>
void for_each_small_field(const TimeLayout& layout, Code code) {
    if (layout.has(kMonthField)) code(kMonth);
    if (layout.has(kWeekField)) code(kWeek);
    if (layout.has(kDayField))
        code(layout.has(kMonthField) ? kDayOfMonth : layout.has(kWeekField) ? kDayOfWeek : kDayOfYear);
    if (layout.has(kHourField)) code(kHour);
    if (layout.has(kMinuteField)) code(kMinute);
    if (layout.has(kSecondField)) code(kSecond);
}

inline constexpr uint64_t kGreatestRootFraction = 999;

// X.691 32.6: each has a bit in front of them all, and an extensible range from 0.
struct DurationComponent {
    uint32_t TimeDuration::*value;
    char letter;
    uint64_t greatestInRoot;
};
inline constexpr DurationComponent kDurationComponents[] = {
    {&TimeDuration::years, 'Y', 31},  {&TimeDuration::months, 'M', 15}, {&TimeDuration::weeks, 'W', 63},
    {&TimeDuration::days, 'D', 31},   {&TimeDuration::hours, 'H', 31},  {&TimeDuration::minutes, 'M', 63},
    {&TimeDuration::seconds, 'S', 63}};

// In the mixed form a selector names the kind of each value, and of each date and time inside of it: the
// distance from the first kind that can stand there.
inline constexpr unsigned kSelectorBits = 6, kDateFormBits = 4, kTimeFormBits = 5;

constexpr unsigned distance(TimeKind first, TimeKind kind) {
    return static_cast<unsigned>(kind) - static_cast<unsigned>(first);
}

}  // namespace qorvun::per
