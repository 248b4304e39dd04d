// The forms of TIME types, as their property settings fix them (X.691 32.2, table 2).
//
// Generated code numbers the forms: 0 is the mixed one, which holds any value; 1 to 14 are dates, 15 to 32
// times of day, 33 a date with a time, and the rest intervals. The table below takes the numbers apart.
#pragma once

#include <array>

#include "model/type.h"

namespace qorvun {

enum class TimeKind : uint8_t {
    Mixed = 0,
    Century = 1,  // the first of the dates; each is followed by its twin for any year
    Hours = 15,   // the first of the times; each is followed by its twins with Z and with a difference
    HoursAndFraction = 24,
    DateTime = 33,
    StartEndDateInterval = 34,  // the first of the intervals
    Duration = 37,
    RecurringStartEndDateInterval = 44,  // ... and the same ten again, recurring
};
inline constexpr unsigned kTimeKindCount = 54;

// The fields of a date or a time, in the order of its text.
enum TimeField : uint16_t {
    kCenturyField = 0x0001,
    kYearField = 0x0002,
    kAnyYear = 0x0004,  // the century or year has a sign and any number of digits
    kMonthField = 0x0008,
    kWeekField = 0x0010,
    kDayField = 0x0020,  // of the month, of the week or of the year, by the field before it
    kHourField = 0x0040,
    kMinuteField = 0x0080,
    kSecondField = 0x0100,
    kFractionField = 0x0200,
    kUtcField = 0x0400,
    kDifferenceField = 0x0800,
};

// What stands between the solidi of a text.
enum class TimePiece : uint8_t { None, Date, Time, DateTime, Duration };

struct TimeLayout {
    uint16_t fields = 0;  // of a date or a time that stands alone; elsewhere the type names the parts' kinds
    TimePiece first = TimePiece::None;
    TimePiece second = TimePiece::None;
    bool recurring = false;

    constexpr bool has(TimeField field) const { return fields & field; }
};

inline constexpr std::array<TimeLayout, kTimeKindCount> kTimeLayouts = [] {
    using enum TimePiece;
    constexpr unsigned dates[] = {kCenturyField,
                                  kYearField,
                                  kYearField | kMonthField,
                                  kYearField | kMonthField | kDayField,
                                  kYearField | kDayField,
                                  kYearField | kWeekField,
                                  kYearField | kWeekField | kDayField};
    constexpr unsigned times[] = {kHourField, kHourField | kMinuteField,
                                  kHourField | kMinuteField | kSecondField};
    constexpr TimePiece intervals[][2] = {
        {Date, Date},     {Time, Time},         {DateTime, DateTime}, {Duration, None}, {Date, Duration},
        {Time, Duration}, {DateTime, Duration}, {Duration, Date},     {Duration, Time}, {Duration, DateTime}};

    std::array<TimeLayout, kTimeKindCount> t{};
    unsigned kind = 1;
    for (const unsigned date : dates)
        for (const unsigned year : {0u, unsigned{kAnyYear}})
            t[kind++] = {static_cast<uint16_t>(date | year), Date};
    for (const unsigned fraction : {0u, unsigned{kFractionField}})
        for (const unsigned time : times)
            for (const unsigned zone : {0u, unsigned{kUtcField}, unsigned{kDifferenceField}})
                t[kind++] = {static_cast<uint16_t>(time | fraction | zone), Time};
    t[kind++] = {0, DateTime};
    for (const bool recurring : {false, true})
        for (const auto& pieces : intervals) t[kind++] = {0, pieces[0], pieces[1], recurring};
    return t;
}();

// Numbers that name no form have no pieces, like the mixed one.
constexpr const TimeLayout& layout_of(TimeKind kind) {
    const auto i = static_cast<unsigned>(kind);
    return kTimeLayouts[i < kTimeKindCount ? i : 0];
}

// The form of a type, and those of the date and the time in it when it has several pieces or a date-time.
struct TimeKinds {
    TimeKind whole, date, time;
};

inline TimeKinds time_kinds(const TypeRecord& type) {
    return {static_cast<TimeKind>(type.count & 63), static_cast<TimeKind>(type.first >> 8),
            static_cast<TimeKind>(type.first & 0xFF)};
}

// The octet rules see fewer constraints (X.696 8.2), so a type may have other forms for them.
inline TimeKinds octet_time_kinds(const TypeRecord& type) {
    const auto at = [&type](unsigned bit) { return static_cast<TimeKind>(type.count >> bit & 63); };
    return at(6) == TimeKind::Mixed ? time_kinds(type) : TimeKinds{at(6), at(18), at(12)};
}

// Digits of the fraction, in forms that have one.
inline uint32_t fraction_digits(const TypeRef& type) {
    const TimePropertyTable* const properties = type.schema().timeProperties;
    return properties && type->bound != kNone ? properties[type->bound] : 1;
}

}  // namespace qorvun
