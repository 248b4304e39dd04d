// The conversions of UTCTime and GeneralizedTime between texts, numbers, TimeStruct and calendar time.
#include <array>
#include <chrono>
#include <cstdlib>
#include <limits>
#include <optional>

#include "core/rules.h"
#include "qorvun/flags.h"
#include "qorvun/values.h"
#include "values/text_output.h"
#include "values/time/useful_time.h"

using namespace qorvun;

namespace {

// Converts the two time types for the API, in each direction between text, separate numbers,
// TimeStruct and seconds since 1970. Texts come in through read_text, which scans and checks them,
// and go out through put_time. The calendar functions meet in calendar_time and local_time, which
// apply the difference from UTC in opposite directions. The exported functions at the end only
// choose the type, the width of the numbers and how a difference is understood. The limit below is
// 1439 minutes, one short of a day.
constexpr int kMaxDifference = 24 * 60 - 1;

// The rules under which numbers and texts must make a canonical time.
bool canonical_only(const ZeqGlobal* world) {
    // Without a world there are no encoding rules to ask, so nothing canonical is demanded.
    return world && is_canonical(world->encodingRules);
}

std::optional<ScannedTime> read_text(const char* text, TimeType type) {
    if (!text) return {};
    const ScannedTime scanned = scan_time(text, type);
    // A UTCTime must reach the minute and a GeneralizedTime the hour, which is stricter than
    // scan_time. The result still points into the text through its fraction.
    const int needed = type == TimeType::Utc ? 5 : 4;
    if (!scanned.complete || scanned.fields < needed || range_fault(scanned.time, type)) return {};
    return scanned;
}

// Up to nine digits behind the leading zeros. Zeros at their end stay, since they tell the precision.
Fraction as_written(std::string_view digits) {
    // With nothing but zeros the search finds no position, and the size takes its place: "000"
    // gives 0 with 3 digits, while "0050" gives 50 with 4.
    const size_t zeros = std::min(digits.find_first_not_of('0'), digits.size());
    Fraction fraction{0, zeros};
    for (const char digit : digits.substr(zeros, 9))
        fraction = {fraction.value * 10 + static_cast<unsigned>(digit - '0'), fraction.digits + 1};
    return fraction;
}

template <class Number>
int text_to_numbers(ZeqGlobal* world, const char* text, TimeType type, std::array<Number*, 6> fields,
                    uint32_t* fraction, uint16_t* precision, int* difference) {
    const auto scanned = read_text(text, type);
    if (!scanned) return ZEQ_BAD_TIME;
    // A UTCTime need not be in UTC to be read.
    const bool canonical = type == TimeType::Utc ? scanned->fields == 6 : is_canonical(*scanned, true);
    // The small "z" is let through for a GeneralizedTime. For a UTCTime only the presence of the
    // seconds counts.
    if (canonical_only(world) && !canonical) return ZEQ_BAD_TIME;

    Fraction ofSecond;
    const TimeStruct time = time_value(*scanned, ofSecond);
    // Digits written behind the seconds are passed on with their trailing zeros. A fraction of an
    // hour or minute has no such digits of its own, so there the computed ones from time_value
    // stay.
    if (scanned->fields == 6) ofSecond = as_written(scanned->fraction);
    // The leading zeros count too, so a long text can exceed what the 16-bit precision holds.
    if (ofSecond.digits > std::numeric_limits<uint16_t>::max()) return ZEQ_BAD_TIME;

    const int16_t values[] = {time.year, time.month, time.day, time.hour, time.minute, time.second};
    // Nothing is written before all checks have passed, so a failure leaves the outputs as they
    // were. The pointers to the fields and to the difference must be given; fraction and precision
    // may be null.
    for (size_t i = 0; i < fields.size(); ++i) *fields[i] = static_cast<Number>(values[i]);
    if (fraction) *fraction = static_cast<uint32_t>(ofSecond.value);
    if (precision) *precision = static_cast<uint16_t>(ofSecond.digits);
    *difference = scanned->ends_in_z() ? 1 : time.difference;
    return ZEQ_SUCCESS;
}

// `difference` is in minutes; none for UTC.
int numbers_to_text(ZeqGlobal* world, TimeType type, std::array<uint32_t, 6> fields, Fraction ofSecond,
                    std::optional<int> difference, char* output) {
    TimeStruct time{};
    int16_t* const places[] = {&time.year, &time.month, &time.day, &time.hour, &time.minute, &time.second};
    for (size_t i = 0; i < fields.size(); ++i) {
        // Must come before the narrowing to 16 bits, which would turn 65537 into 1 and so hide it
        // from range_fault.
        if (fields[i] > 9999) return ZEQ_BAD_TIME;
        *places[i] = static_cast<int16_t>(fields[i]);
    }
    const int minutes = difference.value_or(0);
    if (!output || range_fault(time, type) || minutes < -kMaxDifference || minutes > kMaxDifference) {
        return ZEQ_BAD_TIME;
    }
    time.utc = !difference;
    time.difference = static_cast<int16_t>(minutes);
    // Canonical forms exist only in UTC. A time with a difference is refused here, not converted.
    if (canonical_only(world) && !time.utc) return ZEQ_BAD_TIME;

    // Zero seconds are dropped under BER alone. The output needs room for as many fraction digits
    // as the precision says: 5 with precision 3 is written as .005. If the value has more digits
    // than that, put_time returns null before writing anything.
    char* const end = put_time(output, time, ofSecond, type, world && world->encodingRules == ZEQ_BER);
    if (!end) return ZEQ_BAD_TIME;
    *end = '\0';
    return ZEQ_SUCCESS;
}

// ---- calendar time -------------------------------------------------------------------------------

using std::chrono::days;
using std::chrono::minutes;
using std::chrono::seconds;
using std::chrono::sys_days;
using std::chrono::year_month_day;

// Seconds since the start of 1970 in UTC. Two-digit years are those from 1950 on.
std::optional<time_t> calendar_time(TimeStruct time, TimeType type) {
    const bool utcTime = type == TimeType::Utc;
    if (time.year < 0 || (utcTime && time.year > 99)) return {};
    // 49 becomes 2049 and 50 becomes 1950; a GeneralizedTime has its full year already.
    const int century = !utcTime ? 0 : time.year < 50 ? 2000 : 1900;
    const year_month_day date = std::chrono::year{century + time.year} / time.month / time.day;
    // The result is in whole seconds. Left in place, milliseconds would also make range_fault
    // refuse a UTCTime.
    time.millisecond = 0;
    const int difference = time.utc ? 0 : time.difference;
    // date.ok() adds what range_fault does not check, the length of the month: 30 February fails
    // here.
    if (range_fault(time, type) || !date.ok() || std::abs(difference) > kMaxDifference) return {};

    // The difference is taken away to reach UTC: 01:00 at +0100 on the first day of 1970 gives 0.
    const seconds instant = sys_days{date}.time_since_epoch() + std::chrono::hours{time.hour} +
                            minutes{time.minute - difference} + seconds{time.second};
    // Times before 1970 are refused, and with them the UTCTimes of 1950 to 1969.
    if (instant < seconds{0}) return {};
    return instant.count();
}

std::optional<TimeStruct> local_time(time_t instant, int difference, TimeType type) {
    constexpr time_t kEndOf9999 = 253402300799;
    if (instant < 0 || instant > kEndOf9999) return {};
    if (difference < -kMaxDifference || difference > kMaxDifference) return {};

    const std::chrono::sys_seconds local{seconds{instant} + minutes{difference}};
    // Rounding down matters when a negative difference leads to before 1970: instant 0 at -60
    // minutes is 23:00 on the last day of 1969.
    const sys_days day = std::chrono::floor<days>(local);
    const year_month_day date{day};
    const std::chrono::hh_mm_ss clock{local - day};
    const int year = static_cast<int>(date.year());
    const bool utcTime = type == TimeType::Utc;
    // The difference may carry an instant near the limit into the year 10000, so the local year is
    // checked again. The range for UTCTime is the one that calendar_time reads two digits as.
    if (utcTime ? year < 1950 || year > 2049 : year > 9999) return {};

    TimeStruct time{};
    time.year = utcTime ? year % 100 : year;
    time.month = static_cast<unsigned>(date.month());
    time.day = static_cast<unsigned>(date.day());
    time.hour = clock.hours().count();
    time.minute = clock.minutes().count();
    time.second = clock.seconds().count();
    time.difference = difference;
    // The flag keeps a zero difference from being taken for local time.
    time.utc = difference == 0;
    return time;
}

int struct_to_calendar(ZeqGlobal* world, const TimeStruct* time, time_t* output, TimeType type) {
    // The world is required but not used for the conversion.
    if (!world || !time || !output) return ZEQ_BAD_ARGUMENT;
    const auto instant = calendar_time(*time, type);
    if (!instant) return ZEQ_BAD_TIME;
    *output = *instant;
    return ZEQ_SUCCESS;
}

int text_to_calendar(ZeqGlobal* world, const char* text, time_t* output, TimeType type) {
    if (!world || !text || !output) return ZEQ_BAD_ARGUMENT;
    const auto scanned = read_text(text, type);
    if (!scanned) return ZEQ_BAD_TIME;
    // A fraction of an hour or minute counts in full seconds; what remains below a second is
    // dropped, not rounded.
    Fraction ignored;
    const TimeStruct time = time_value(*scanned, ignored);
    return struct_to_calendar(world, &time, output, type);
}

int calendar_to_struct(ZeqGlobal* world, time_t instant, int difference, TimeStruct** output, TimeType type) {
    if (!world || !output) return ZEQ_BAD_ARGUMENT;
    // The time is computed before any memory is asked for, so a bad instant allocates nothing.
    const auto time = local_time(instant, difference, type);
    if (!time) return ZEQ_BAD_TIME;
    // A struct that the caller passes in is overwritten; memory is taken from the world only when
    // the pointer is null.
    if (!*output) *output = static_cast<TimeStruct*>(zeqGetMemory(world, sizeof(TimeStruct)));
    if (!*output) return ZEQ_OUT_OF_MEMORY;
    **output = *time;
    return ZEQ_SUCCESS;
}

int calendar_to_text(ZeqGlobal* world, time_t instant, int difference, char** output, TimeType type) {
    if (!world || !output) return ZEQ_BAD_ARGUMENT;
    const auto time = local_time(instant, difference, type);
    if (!time) return ZEQ_BAD_TIME;
    // Zero seconds are left out whatever the encoding rules. put_time cannot fail here, since
    // local_time yields only fields and differences that fit.
    const auto put = [&](char* out) { return put_time(out, *time, type, true); };
    return give_text(world, output, kLongestTime, put) ? ZEQ_SUCCESS : ZEQ_OUT_OF_MEMORY;
}

}  // namespace

// The difference comes back as 1 for "Z" and as 0 for local time, but also for a written "+0000".
int zeqGeneralizedTimeToInts(ZeqGlobal* world, const char* text, uint32_t* year, uint32_t* month,
                             uint32_t* day, uint32_t* hour, uint32_t* minute, uint32_t* second,
                             uint32_t* fraction, uint16_t* precision, int* difference) {
    return text_to_numbers<uint32_t>(world, text, TimeType::Generalized,
                                     {year, month, day, hour, minute, second}, fraction, precision,
                                     difference);
}

// The same as with 32-bit numbers; the narrower type loses nothing, since the year has at most
// four digits.
int zeqGeneralizedTimeToShorts(ZeqGlobal* world, const char* text, uint16_t* year, uint16_t* month,
                               uint16_t* day, uint16_t* hour, uint16_t* minute, uint16_t* second,
                               uint32_t* fraction, uint16_t* precision, int* difference) {
    return text_to_numbers<uint16_t>(world, text, TimeType::Generalized,
                                     {year, month, day, hour, minute, second}, fraction, precision,
                                     difference);
}

// The year comes back as the two digits written, without a century.
int zeqUTCTimeToInts(ZeqGlobal* world, const char* text, uint32_t* year, uint32_t* month, uint32_t* day,
                     uint32_t* hour, uint32_t* minute, uint32_t* second, int* difference) {
    return text_to_numbers<uint32_t>(world, text, TimeType::Utc, {year, month, day, hour, minute, second},
                                     nullptr, nullptr, difference);
}

int zeqUTCTimeToShorts(ZeqGlobal* world, const char* text, uint16_t* year, uint16_t* month, uint16_t* day,
                       uint16_t* hour, uint16_t* minute, uint16_t* second, int* difference) {
    return text_to_numbers<uint16_t>(world, text, TimeType::Utc, {year, month, day, hour, minute, second},
                                     nullptr, nullptr, difference);
}

// A difference of 1 stands for "Z" here, and one of 0 for local time.
int zeqIntsToGeneralizedTime(ZeqGlobal* world, uint32_t year, uint32_t month, uint32_t day, uint32_t hour,
                             uint32_t minute, uint32_t second, uint32_t fraction, uint16_t precision,
                             int difference, char* output) {
    // A missing difference is what numbers_to_text takes for UTC, so 0 goes on as a present one
    // and ends as a text without a zone.
    return numbers_to_text(world, TimeType::Generalized, {year, month, day, hour, minute, second},
                           {fraction, precision}, difference == 1 ? std::nullopt : std::optional(difference),
                           output);
}

// Here 0 stands for "Z".
int zeqIntsToUTCTime(ZeqGlobal* world, uint32_t year, uint32_t month, uint32_t day, uint32_t hour,
                     uint32_t minute, uint32_t second, int difference, char* output) {
    // A full year may be passed: 2024 becomes 24, and the century is lost without a check.
    return numbers_to_text(world, TimeType::Utc, {year % 100, month, day, hour, minute, second}, {},
                           difference == 0 ? std::nullopt : std::optional(difference), output);
}

int zeqGenTimeStructToCalTime(ZeqGlobal* world, TimeStruct* time, time_t* output) {
    return struct_to_calendar(world, time, output, TimeType::Generalized);
}

// Expects the year as 0 to 99; a full year is refused.
int zeqUTCTimeStructToCalTime(ZeqGlobal* world, TimeStruct* time, time_t* output) {
    return struct_to_calendar(world, time, output, TimeType::Utc);
}

int zeqGenTimeStringToCalTime(ZeqGlobal* world, const char* text, time_t* output) {
    return text_to_calendar(world, text, output, TimeType::Generalized);
}

int zeqUTCTimeStringToCalTime(ZeqGlobal* world, const char* text, time_t* output) {
    return text_to_calendar(world, text, output, TimeType::Utc);
}

// The minutes are the offset of the local time that the struct is to show, and the instant itself
// is in UTC.
int zeqCalTimeToGenTimeStruct(ZeqGlobal* world, time_t time, int minutes, TimeStruct** output) {
    return calendar_to_struct(world, time, minutes, output, TimeType::Generalized);
}

int zeqCalTimeToUTCTimeStruct(ZeqGlobal* world, time_t time, int minutes, TimeStruct** output) {
    return calendar_to_struct(world, time, minutes, output, TimeType::Utc);
}

int zeqCalTimeToGenTimeString(ZeqGlobal* world, time_t time, int minutes, char** output) {
    return calendar_to_text(world, time, minutes, output, TimeType::Generalized);
}

// Fails for instants whose local year is after 2049, since two digits could not tell them apart.
int zeqCalTimeToUTCTimeString(ZeqGlobal* world, time_t time, int minutes, char** output) {
    return calendar_to_text(world, time, minutes, output, TimeType::Utc);
}
