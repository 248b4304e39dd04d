// UTCTime and GeneralizedTime, the useful types for time (X.680 46 and 47): their texts, and TimeStruct.
//
// One scanner takes every text apart and says what it saw. What a caller accepts of it is the caller's rule:
// encoding rules and API functions differ in the fields they demand.
#pragma once

#include <string_view>

#include "core/errors/messages.h"
#include "qorvun/records.h"

namespace qorvun {

// By universal tag.
enum class TimeType : uint8_t { Utc = 23, Generalized = 24 };

// A rule that a time breaks, with the value to be shown. Row::NoMessage: none.
struct TimeFault {
    Row row = Row::NoMessage;
    int64_t value = 0;

    explicit operator bool() const { return row != Row::NoMessage; }
};

struct ScannedTime {
    TimeStruct time{};          // the fields as written, absent ones 0; the fraction is not in it
    int fields = 0;             // how many of year, month, day, hour, minute and second there are
    char decimalSign = 0;       // '.' or ',', if there is a fraction
    std::string_view fraction;  // its digits; they divide the last field
    char zone = 0;              // 'Z', 'z', '+' or '-'; 0: local time
    bool complete = false;      // the whole text has the form of its type

    bool ends_in_z() const { return zone == 'Z' || zone == 'z'; }
};

// Takes any text. GeneralizedTime may leave out all after the day, UTCTime all between hour and zone. Only
// the zone is checked for its range. A GeneralizedTime whose difference is zero gets the UTC flag, as one
// that ends in 'Z' does: without it, it would be a local time.
ScannedTime scan_time(std::string_view text, TimeType type);

// The first field outside its range: month, day, hour, minute, second, millisecond.
TimeFault range_fault(const TimeStruct& time, TimeType type);

// The form that DER and its kin demand (X.690 11.7 and 11.8) of a complete text.
bool is_canonical(const ScannedTime& scanned, bool smallZ = false);

struct Fraction {
    uint64_t value = 0;
    size_t digits = 0;
};

// The value with its fraction, to the nearest millisecond that does not reach the next unit.
TimeStruct time_value(const ScannedTime& scanned);

// The value in whole seconds, and what is left of the fraction: up to nine digits after leading zeros, none
// of them a trailing zero.
TimeStruct time_value(const ScannedTime& scanned, Fraction& ofSecond);

// Whether two texts hold the same value: the same fields and zone and, to the last digit, the same fraction,
// of whatever unit it is written. A text that is not complete equals none.
bool same_time(std::string_view a, std::string_view b, TimeType type);
bool same_time(const TimeStruct& a, const TimeStruct& b);

// Applies the difference from UTC and sets the flag. Local time counts as UTC. The two digits of a UTCTime's
// year run from 99 on to 0; the year of a GeneralizedTime may leave its four.
void move_to_utc(TimeStruct& time, TimeType type);

// A canonical text is at most this much longer than the text it was scanned from.
constexpr size_t kCanonicalTimeGrowth = 10;

// The canonical text of a complete one whose fields are in range, without a NUL; returns its end, or NULL
// when its year in UTC has no room in its digits.
char* put_canonical_time(char* out, const ScannedTime& scanned, TimeType type);

constexpr size_t kLongestTime = 24;  // with a fraction of milliseconds

// The text of a value, without a NUL; returns its end, or NULL when a field has no room in its digits.
char* put_time(char* out, const TimeStruct& time, TimeType type, bool dropZeroSeconds = false);
char* put_time(char* out, const TimeStruct& time, Fraction ofSecond, TimeType type, bool dropZeroSeconds);

}  // namespace qorvun
