// Values of the TIME types (X.680 38): ISO 8601 texts and their parts.
//
// Whatever a text says fits one record, whose parts follow each other in every text in the same order: count,
// start, duration, end. So there is one reader and one writer for all forms, and one rule for what is valid:
// every text that is written can be read again.
#pragma once

#include <string_view>

#include "qorvun/values.h"
#include "values/time/useful_time.h"

namespace qorvun {

enum class TimeForm : uint8_t {
    Point = ZEQ_TIME_POINT,
    Duration = ZEQ_TIME_DURATION,
    StartEnd = ZEQ_TIME_START_END,
    StartDuration = ZEQ_TIME_START_DURATION,
    DurationEnd = ZEQ_TIME_DURATION_END,
    RecurringDuration = ZEQ_TIME_RECURRING_DURATION,
    RecurringStartEnd = ZEQ_TIME_RECURRING_START_END,
    RecurringStartDuration = ZEQ_TIME_RECURRING_START_DURATION,
    RecurringDurationEnd = ZEQ_TIME_RECURRING_DURATION_END,
    None = ZEQ_TIME_NONE,
};

struct TimeParts {
    bool count, start, duration, end;
};

// What a form consists of. Not for TimeForm::None.
constexpr TimeParts parts_of(TimeForm form) {
    constexpr TimeParts kParts[] = {
        {false, true, false, false}, {false, false, true, false}, {false, true, false, true},
        {false, true, true, false},  {false, false, true, true},  {true, false, true, false},
        {true, true, false, true},   {true, true, true, false},   {true, false, true, true},
    };
    return kParts[static_cast<int>(form)];
}

struct IsoTime {
    TimeForm form = TimeForm::None;
    int32_t count = -1;  // of recurrences; not above 0: unlimited
    TimePoint start{};   // or the only point
    TimeDuration duration{};
    TimePoint end{};
};

// What TimeDuration::flags says.
constexpr uint32_t kDurationYears = TIME_DURATION_YEARS;
constexpr uint32_t kDurationWeeks = TIME_DURATION_WEEKS;
constexpr uint32_t kDurationFraction = TIME_DURATION_FRACTION;

constexpr uint8_t kDifferenceMinutes = TIME_DIFFERENCE_MINUTES;

// Which of the forms a text may have, as its first letters and its solidi tell.
TimeForm time_form(std::string_view text);

// False for a text that is not entirely a valid value of the form.
bool read_iso_time(std::string_view text, TimeForm form, IsoTime& value);

// Any form.
inline bool read_iso_time(std::string_view text, IsoTime& value) {
    return read_iso_time(text, time_form(text), value);
}

bool is_valid(const IsoTime& value);

// The text of a valid value, without a NUL; returns its end. It needs no more than longest_text(value).
char* put_iso_time(char* out, const IsoTime& value);
size_t longest_text(const IsoTime& value);

// The rule of the canonical encodings that a text breaks, in words; NULL: none. `value` was read from it.
const char* canonical_fault(std::string_view text, const IsoTime& value);

// Drops what the canonical encodings leave out: durations' needless zeros, the end's repeated difference.
void make_canonical(IsoTime& value);

// Whether two texts mean the same value in the same form. Points in different zones differ.
bool same_iso_time(std::string_view a, std::string_view b);

// ---- parts, for encoding rules that take a text to pieces ---------------------------------------

// Each moves the text past the part, as far as it goes; a point's fields may be out of range. False: no such
// part, and text and part are left as they may be.
bool take_point(std::string_view& text, TimePoint& point);
bool take_duration(std::string_view& text, TimeDuration& duration);
bool take_recurrence(std::string_view& text, int32_t& count);

// The first field outside its range. Days are counted up to 31 in every month.
TimeFault range_fault(const TimePoint& point);

// Components that are 0 although a smaller one follows, as bits of the flags.
uint32_t needless_zeros(const TimeDuration& duration);

}  // namespace qorvun
