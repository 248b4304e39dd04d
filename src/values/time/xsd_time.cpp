// The texts of the XML Schema date and time types (XML Schema Part 2, 3.2.6 to 3.2.14).
//
// All but durations are the same fields in different patterns. In a pattern Y, M, D, h, m, s stand for the
// field, f for an optional fraction of a second, and any other character for itself; a time zone may follow.
#include <cstdlib>
#include <cstring>

#include "qorvun/values.h"
#include "values/decimal_fields.h"
#include "values/text_output.h"

using namespace qorvun;

namespace {

// Reads and writes the XML Schema date and time texts by walking a pattern one character at a
// time. For reading, read fills an XsdTime through take_time and copies out the fields wanted; for
// writing, write checks an XsdTime, lets put_part emit each character and adds the zone. Both
// directions share the patterns below, so a change to one changes both. Durations have optional
// components instead of fixed fields and go their own way through take_component and
// put_component. Fractions are passed as a pointer and a length, not as a number, so no digit is
// lost.
constexpr char kGYear[] = "Y";
constexpr char kGYearMonth[] = "Y-M";
constexpr char kGMonth[] = "--M";
constexpr char kGDay[] = "---D";
constexpr char kGMonthDay[] = "--M-D";
constexpr char kDate[] = "Y-M-D";
constexpr char kTime[] = "h:m:sf";
constexpr char kDateTime[] = "Y-M-DTh:m:sf";

// In minutes: 840, the offset of "+14:00".
constexpr int32_t kMaxOffset = 14 * 60;

// The defaults are a valid time, so a type that has only some of the fields, such as a day alone,
// still passes is_valid. The order of the members matters: zeqIntsToDateTime fills them by
// position, and the designated initializers must follow it.
struct XsdTime {
    int32_t year = 1;
    uint32_t month = 1, day = 1, hour = 0, minute = 0, second = 0;
    char* fraction = nullptr;  // in the text, or as the application passes it
    uint32_t digits = 0;       // of the fraction
    int32_t zone = ZEQ_ZONE_NONE;
};

template <class... Pointer>
bool all_given(Pointer*... pointers) {
    // True only if no pointer is null.
    return (pointers && ...);
}

// ---- reading -------------------------------------------------------------------------------------

bool take_year(std::string_view& text, int32_t& year) {
    const bool negative = take(text, '-');
    uint32_t magnitude;
    // The sign is taken first, so at least four digits must follow it: "-0044" is read, "-44" is
    // not.
    if (digit_run(text) < 4 || !take_number(text, magnitude)) return false;
    // Widened before the sign is applied, since negating the unsigned number would wrap.
    const int64_t number = negative ? -int64_t{magnitude} : int64_t{magnitude};
    year = static_cast<int32_t>(number);
    // The comparison finds a year that was cut to 32 bits: 2147483648 passes only with a minus.
    // Year 0 is refused.
    return year == number && year != 0;
}

void take_fraction(std::string_view& text, char*& fraction, uint32_t& digits) {
    digits = static_cast<uint32_t>(digit_run(text));
    // Points into the caller's text, without a copy and without a NUL behind the digits, so it is
    // valid only as long as that text and only together with the count. Without digits it is null.
    fraction = digits ? const_cast<char*>(text.data()) : nullptr;
    text.remove_prefix(digits);
}

bool take_zone(std::string_view& text, int32_t& zone) {
    // Set ahead for the two cases that return at once: no zone at all, and "Z".
    zone = text.empty() ? ZEQ_ZONE_NONE : ZEQ_ZONE_UTC;
    if (text.empty() || take(text, 'Z')) return true;
    const bool negative = take(text, '-');
    uint32_t hours, minutes;
    if (!negative && !take(text, '+')) return false;
    if (!take_digits(text, 2, hours) || !take(text, ':') || !take_digits(text, 2, minutes)) return false;
    const int32_t offset = static_cast<int32_t>(hours * 60 + minutes);
    // "-05:30" becomes -330.
    zone = negative ? -offset : offset;
    // The sum is checked, so "+14:00" passes and "+14:01" does not.
    return offset <= kMaxOffset;
}

bool take_part(std::string_view& text, char part, XsdTime& value) {
    switch (part) {
        case 'Y':
            return take_year(text, value.year);
        case 'M':
            // Months and days are checked while reading, because is_valid is applied only to
            // values being written. The day is not held against the month.
            return take_digits(text, 2, value.month) && value.month >= 1 && value.month <= 12;
        case 'D':
            return take_digits(text, 2, value.day) && value.day >= 1 && value.day <= 31;
        case 'h':
            return take_digits(text, 2, value.hour);
        case 'm':
            return take_digits(text, 2, value.minute);
        case 's':
            return take_digits(text, 2, value.second);
        case 'f':
            // The point is optional; without it the value keeps its defaults, a null pointer and 0
            // digits.
            if (take(text, '.')) take_fraction(text, value.fraction, value.digits);
            return true;
        default:
            // Separators such as '-', ':' and 'T' must match exactly. The letters with a case
            // above cannot be used as separators in a pattern.
            return take(text, part);
    }
}

// What follows the zone is ignored.
bool take_time(std::string_view text, std::string_view pattern, XsdTime& value) {
    // The text is a copy of the view, so each part starts where the one before it stopped while
    // the caller's view stays put.
    for (const char part : pattern) {
        if (!take_part(text, part, value)) return false;
    }
    return take_zone(text, value.zone);
}

// A field, and where the application wants it.
template <class Field>
struct Wanted {
    // Both arguments determine Field, so an output whose type differs from that of its member does
    // not compile.
    Wanted(Field* output, Field XsdTime::*field) : output(output), field(field) {}

    Field* output;
    Field XsdTime::*field;
};

template <class... Field>
int read(ZeqGlobal* world, const char* text, std::string_view pattern, Wanted<Field>... wanted) {
    XsdTime value;
    // The pointers are tested first, because a null text must not become a string_view. Everything
    // is read into a local value, so a failure leaves the outputs untouched.
    if (!all_given(world, text, wanted.output...) || !take_time(text, pattern, value)) return ZEQ_BAD_TIME;
    ((*wanted.output = value.*wanted.field), ...);
    return ZEQ_SUCCESS;
}

// A number and its designator. A number that belongs to a later component is left, and this one is 0.
bool take_component(std::string_view& text, char designator, uint32_t& value) {
    value = 0;
    // Works on a copy, so that a number with another designator can be left for the next call: in
    // "P1M" the call for 'Y' gives 0 and the call for 'M' then takes the 1.
    std::string_view rest = text;
    uint32_t number;
    if (digit_run(rest) == 0) return true;
    if (!take_number(rest, number)) return false;
    // Seconds may end at a point instead of their designator. The point is left in the text for
    // the caller, who reads the fraction from there.
    if (take(rest, designator) || (designator == 'S' && rest.starts_with('.'))) {
        value = number;
        text = rest;
    }
    return true;
}

// ---- writing -------------------------------------------------------------------------------------

bool is_valid(const XsdTime& value) {
    // Hour 24 is allowed only as the exact end of a day, without even a fraction of zeros.
    const bool midnight = value.hour == 24 && value.minute == 0 && value.second == 0 && value.digits == 0;
    const bool zone = value.zone == ZEQ_ZONE_NONE || value.zone == ZEQ_ZONE_UTC ||
                      (value.zone >= -kMaxOffset && value.zone <= kMaxOffset);
    // Second 60 is let through for leap seconds. A count of digits without a pointer is refused,
    // since put_fraction would copy from null.
    return value.year != 0 && value.month >= 1 && value.month <= 12 && value.day >= 1 && value.day <= 31 &&
           (value.hour < 24 || midnight) && value.minute < 60 && value.second <= 60 &&
           (value.fraction || value.digits == 0) && zone;
}

char* put_fraction(char* out, const char* fraction, uint32_t digits) {
    // Besides saving the point, this keeps a null pointer away from memcpy.
    if (digits == 0) return out;
    *out++ = '.';
    std::memcpy(out, fraction, digits);
    return out + digits;
}

char* put_zone(char* out, int32_t zone) {
    // The two special values must be tested before the number is treated as an offset.
    if (zone == ZEQ_ZONE_NONE) return out;
    if (zone == ZEQ_ZONE_UTC) {
        *out++ = 'Z';
        return out;
    }
    // is_valid has limited the offset to 840 minutes, so the hours fit two digits: -330 becomes
    // "-05:30".
    const uint32_t offset = std::abs(zone);
    *out++ = zone < 0 ? '-' : '+';
    out = put_digits(out, 2, offset / 60);
    *out++ = ':';
    return put_digits(out, 2, offset % 60);
}

char* put_part(char* out, char part, const XsdTime& value) {
    switch (part) {
        case 'Y':
            if (value.year < 0) *out++ = '-';
            // Widened first, because the lowest 32-bit year has no positive counterpart in 32
            // bits. Four digits are also the least that take_year accepts.
            return put_number(out, std::abs(int64_t{value.year}), 4);
        case 'M':
            return put_digits(out, 2, value.month);
        case 'D':
            return put_digits(out, 2, value.day);
        case 'h':
            return put_digits(out, 2, value.hour);
        case 'm':
            return put_digits(out, 2, value.minute);
        case 's':
            return put_digits(out, 2, value.second);
        case 'f':
            return put_fraction(out, value.fraction, value.digits);
        default:
            *out++ = part;
            return out;
    }
}

int write(ZeqGlobal* world, std::string_view pattern, const XsdTime& value, char** output) {
    // Room for the longest text without its fraction digits: an eleven-character year, 15
    // characters of other fields, the point and a six-character zone make 33.
    constexpr size_t kWithoutFraction = 40;
    // is_valid must come before any writing, as the put functions rely on its ranges and the room
    // above is reckoned from them.
    if (!world || !output || !is_valid(value)) return ZEQ_BAD_TIME;
    const auto put = [&](char* out) {
        for (const char part : pattern) out = put_part(out, part, value);
        return put_zone(out, value.zone);
    };
    return give_text(world, output, kWithoutFraction + value.digits, put) ? ZEQ_SUCCESS : ZEQ_BAD_TIME;
}

char* put_component(char* out, uint32_t value, char designator) {
    // Components of 0 are left out; a duration that is 0 altogether is dealt with in
    // zeqIntsToDuration.
    if (value == 0) return out;
    out = put_number(out, value);
    *out++ = designator;
    return out;
}

}  // namespace

int zeqGYearToInts(ZeqGlobal* world, const char* text, int32_t* year, int32_t* zone) {
    return read(world, text, kGYear, Wanted{year, &XsdTime::year}, Wanted{zone, &XsdTime::zone});
}

int zeqGYearMonthToInts(ZeqGlobal* world, const char* text, int32_t* year, uint32_t* month, int32_t* zone) {
    return read(world, text, kGYearMonth, Wanted{year, &XsdTime::year}, Wanted{month, &XsdTime::month},
                Wanted{zone, &XsdTime::zone});
}

int zeqGMonthToInts(ZeqGlobal* world, const char* text, uint32_t* month, int32_t* zone) {
    return read(world, text, kGMonth, Wanted{month, &XsdTime::month}, Wanted{zone, &XsdTime::zone});
}

int zeqGDayToInts(ZeqGlobal* world, const char* text, uint32_t* day, int32_t* zone) {
    return read(world, text, kGDay, Wanted{day, &XsdTime::day}, Wanted{zone, &XsdTime::zone});
}

int zeqGMonthDayToInts(ZeqGlobal* world, const char* text, uint32_t* month, uint32_t* day, int32_t* zone) {
    return read(world, text, kGMonthDay, Wanted{month, &XsdTime::month}, Wanted{day, &XsdTime::day},
                Wanted{zone, &XsdTime::zone});
}

int zeqDateToInts(ZeqGlobal* world, const char* text, int32_t* year, uint32_t* month, uint32_t* day,
                  int32_t* zone) {
    return read(world, text, kDate, Wanted{year, &XsdTime::year}, Wanted{month, &XsdTime::month},
                Wanted{day, &XsdTime::day}, Wanted{zone, &XsdTime::zone});
}

// The fraction is not a string of its own: it points to its digits inside the text, and only the
// count tells where they end.
int zeqTimeToInts(ZeqGlobal* world, const char* text, uint32_t* hour, uint32_t* minute, uint32_t* second,
                  char** fraction, uint32_t* digits, int32_t* zone) {
    return read(world, text, kTime, Wanted{hour, &XsdTime::hour}, Wanted{minute, &XsdTime::minute},
                Wanted{second, &XsdTime::second}, Wanted{fraction, &XsdTime::fraction},
                Wanted{digits, &XsdTime::digits}, Wanted{zone, &XsdTime::zone});
}

int zeqDateTimeToInts(ZeqGlobal* world, const char* text, int32_t* year, uint32_t* month, uint32_t* day,
                      uint32_t* hour, uint32_t* minute, uint32_t* second, char** fraction, uint32_t* digits,
                      int32_t* zone) {
    return read(world, text, kDateTime, Wanted{year, &XsdTime::year}, Wanted{month, &XsdTime::month},
                Wanted{day, &XsdTime::day}, Wanted{hour, &XsdTime::hour}, Wanted{minute, &XsdTime::minute},
                Wanted{second, &XsdTime::second}, Wanted{fraction, &XsdTime::fraction},
                Wanted{digits, &XsdTime::digits}, Wanted{zone, &XsdTime::zone});
}

int zeqIntsToGYear(ZeqGlobal* world, int32_t year, int32_t zone, char** output) {
    return write(world, kGYear, {.year = year, .zone = zone}, output);
}

int zeqIntsToGYearMonth(ZeqGlobal* world, int32_t year, uint32_t month, int32_t zone, char** output) {
    return write(world, kGYearMonth, {.year = year, .month = month, .zone = zone}, output);
}

int zeqIntsToGMonth(ZeqGlobal* world, uint32_t month, int32_t zone, char** output) {
    return write(world, kGMonth, {.month = month, .zone = zone}, output);
}

int zeqIntsToGDay(ZeqGlobal* world, uint32_t day, int32_t zone, char** output) {
    return write(world, kGDay, {.day = day, .zone = zone}, output);
}

int zeqIntsToGMonthDay(ZeqGlobal* world, uint32_t month, uint32_t day, int32_t zone, char** output) {
    return write(world, kGMonthDay, {.month = month, .day = day, .zone = zone}, output);
}

int zeqIntsToDate(ZeqGlobal* world, int32_t year, uint32_t month, uint32_t day, int32_t zone, char** output) {
    return write(world, kDate, {.year = year, .month = month, .day = day, .zone = zone}, output);
}

// The const is cast away only because XsdTime serves both directions; writing does no more than
// read the digits.
int zeqIntsToTime(ZeqGlobal* world, uint32_t hour, uint32_t minute, uint32_t second, const char* fraction,
                  uint32_t digits, int32_t zone, char** output) {
    const XsdTime value{.hour = hour,
                        .minute = minute,
                        .second = second,
                        .fraction = const_cast<char*>(fraction),
                        .digits = digits,
                        .zone = zone};
    return write(world, kTime, value, output);
}

int zeqIntsToDateTime(ZeqGlobal* world, int32_t year, uint32_t month, uint32_t day, uint32_t hour,
                      uint32_t minute, uint32_t second, const char* fraction, uint32_t digits, int32_t zone,
                      char** output) {
    const XsdTime value{year, month, day, hour, minute, second, const_cast<char*>(fraction), digits, zone};
    return write(world, kDateTime, value, output);
}

int zeqDurationToInts(ZeqGlobal* world, const char* text, uint8_t* negative, uint32_t* years,
                      uint32_t* months, uint32_t* days, uint32_t* hours, uint32_t* minutes, uint32_t* seconds,
                      char** fraction, uint32_t* digits) {
    // The outputs are filled while the text is read, so unlike with read, a failure further on may
    // leave some of them changed.
    if (!all_given(world, text, negative, years, months, days, hours, minutes, seconds, fraction, digits)) {
        return ZEQ_BAD_TIME;
    }
    std::string_view rest = text;
    *negative = take(rest, '-');
    // A digit or a T must follow the P, so a bare "P" is refused.
    if (!take(rest, 'P') || (digit_run(rest) == 0 && !rest.starts_with('T'))) return ZEQ_BAD_TIME;
    // The order is fixed. An M before the T means months and one after it minutes, which is why
    // the T has to be taken between the two groups.
    if (!take_component(rest, 'Y', *years) || !take_component(rest, 'M', *months) ||
        !take_component(rest, 'D', *days)) {
        return ZEQ_BAD_TIME;
    }
    // Without a T, nothing that follows counts.
    if (!take(rest, 'T')) rest = {};
    // If the rest was emptied above, these calls find no digits and set all three values to 0.
    if (!take_component(rest, 'H', *hours) || !take_component(rest, 'M', *minutes) ||
        !take_component(rest, 'S', *seconds)) {
        return ZEQ_BAD_TIME;
    }
    *fraction = nullptr;
    *digits = 0;
    // take_component stops before the point: "PT1.5S" has given 1 second by now, and the digits
    // that follow are "5" with a count of 1.
    if (!take(rest, '.')) return ZEQ_SUCCESS;
    take_fraction(rest, *fraction, *digits);
    // A null fraction means that no digit followed the point.
    return *fraction ? ZEQ_SUCCESS : ZEQ_BAD_TIME;
}

int zeqIntsToDuration(ZeqGlobal* world, uint8_t negative, uint32_t years, uint32_t months, uint32_t days,
                      uint32_t hours, uint32_t minutes, uint32_t seconds, const char* fraction,
                      uint32_t digits, char** output) {
    // Six numbers of up to ten digits with their designators take 66 characters, and the sign, P,
    // T and the point four more.
    constexpr size_t kWithoutFraction = 80;
    if (!world || !output || (digits && !fraction)) return ZEQ_BAD_TIME;

    // Any fraction digits call for the seconds to be written, even when these are 0, as in
    // "PT0.5S".
    const bool date = years || months || days, wholeSeconds = seconds || digits;
    const bool time = hours || minutes || wholeSeconds;
    const auto put = [&](char* out) {
        // A duration of zero gets no minus.
        if (negative && (date || time)) *out++ = '-';
        *out++ = 'P';
        out = put_component(out, years, 'Y');
        out = put_component(out, months, 'M');
        out = put_component(out, days, 'D');
        // The T is written only if a time follows or there is nothing else to write: one day is
        // "P1D".
        if (date && !time) return out;
        *out++ = 'T';
        out = put_component(out, hours, 'H');
        out = put_component(out, minutes, 'M');
        // With hours or minutes but no seconds the text ends here, as in "PT1H". If every
        // component is 0 it goes on, so that the result is "PT0S" and not an empty "PT".
        if (time && !wholeSeconds) return out;
        out = put_number(out, seconds);
        out = put_fraction(out, fraction, digits);
        *out++ = 'S';
        return out;
    };
    return give_text(world, output, kWithoutFraction + digits, put) ? ZEQ_SUCCESS : ZEQ_BAD_TIME;
}
