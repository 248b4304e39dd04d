// A fraction of an hour or a minute becomes seconds by multiplying its digits from the last to the first: the
// digits of the product are the fraction of a second, what is carried out of the first one are whole seconds.
#include "values/time/useful_time.h"

#include <chrono>
#include <cstdlib>
#include <tuple>

#include "values/decimal_fields.h"

namespace qorvun {

namespace {

// Takes UTCTime and GeneralizedTime texts apart, works out what their fraction stands for, and
// writes values back as text. scan_time comes first; it keeps the fraction as a view into the
// caller's text, which must therefore outlive the ScannedTime. time_value, same_time and
// put_canonical_time then go through the fraction, the exact ones digit by digit with next_digit
// and a carry that the caller holds and finally gives to add_seconds. The table below sets the
// order in which fields are read and checked for room.
constexpr int16_t TimeStruct::*kFields[] = {&TimeStruct::year, &TimeStruct::month,  &TimeStruct::day,
                                            &TimeStruct::hour, &TimeStruct::minute, &TimeStruct::second};

constexpr int kMinutesOfDay = 24 * 60;
constexpr int kLastYear = 9999;

// Length of the last field present, which the fraction divides.
uint32_t unit_seconds(const ScannedTime& scanned) {
    // Indexed by the number of fields less 3: after the day the fraction divides 86400 seconds,
    // after the hour 3600. Fewer than three fields would index before the array, so this may be
    // asked only when there is a fraction.
    constexpr uint32_t kSeconds[] = {86400, 3600, 60, 1};
    return kSeconds[scanned.fields - 3];
}

// Spreads seconds that a fraction stood for over the fields that it replaced.
void add_seconds(TimeStruct& time, uint32_t seconds) {
    // The seconds are fewer than the divided unit holds, so the hour stays below 24 and nothing
    // runs over into the day. A field that gains anything was absent and thus 0.
    time.second += seconds % 60;
    time.minute += seconds / 60 % 60;
    time.hour += seconds / 3600;
}

// The next digit, from the last place to the first, of the fraction in seconds.
uint32_t next_digit(const ScannedTime& scanned, size_t place, uint32_t& carry) {
    // For .25 of an hour, 5 * 3600 = 18000 leaves digit 0 and carry 1800; then 1800 + 2 * 3600 =
    // 9000 leaves digit 0 and carry 900, which is 15 minutes. The carry stays below the unit, so
    // 32 bits suffice. A place behind the last digit counts as 0.
    if (place < scanned.fraction.size()) carry += (scanned.fraction[place] - '0') * unit_seconds(scanned);
    const uint32_t digit = carry % 10;
    carry /= 10;
    return digit;
}

void drop_trailing_zeros(Fraction& fraction) {
    if (fraction.value == 0) fraction.digits = 0;
    // Turns 500 with 3 digits into 5 with 1. The count must cover the digits of the value, or it
    // would wrap below zero.
    for (; fraction.value != 0 && fraction.value % 10 == 0; fraction.value /= 10) --fraction.digits;
}

bool take_zone(std::string_view& text, ScannedTime& scanned) {
    scanned.zone = text[0];
    text.remove_prefix(1);
    if (scanned.ends_in_z()) {
        scanned.time.utc = 1;
        return true;
    }
    uint16_t hours = 0, minutes = 0;
    if (scanned.zone != '+' && scanned.zone != '-') return false;
    // The minutes may be left out: "+01" gives 60, "-0530" gives -330.
    if (!take_digits(text, 2, hours) || (!text.empty() && !take_digits(text, 2, minutes))) return false;
    const int16_t difference = static_cast<int16_t>(hours * 60 + minutes);
    scanned.time.difference = scanned.zone == '-' ? -difference : difference;
    return hours < 24 && minutes < 60;
}

char* put_fields(char* out, const TimeStruct& time, TimeType type) {
    // The second remainder keeps a negative year in two digits: -1 becomes 99.
    out = type == TimeType::Utc ? put_digits(out, 2, (time.year % 100 + 100) % 100)
                                : put_digits(out, 4, time.year);
    for (const int16_t field : {time.month, time.day, time.hour, time.minute, time.second}) {
        out = put_digits(out, 2, field);
    }
    return out;
}

}  // namespace

ScannedTime scan_time(std::string_view text, TimeType type) {
    const bool utc = type == TimeType::Utc;
    ScannedTime scanned;
    for (const auto field : kFields) {
        uint16_t value;
        if (!take_digits(text, scanned.fields == 0 && !utc ? 4 : 2, value)) break;
        scanned.time.*field = static_cast<int16_t>(value);
        ++scanned.fields;
    }
    if (scanned.fields < (utc ? 4 : 3)) return scanned;

    if (!utc && !text.empty() && (text[0] == '.' || text[0] == ',')) {
        scanned.decimalSign = text[0];
        text.remove_prefix(1);
        scanned.fraction = text.substr(0, digit_run(text));
        text.remove_prefix(scanned.fraction.size());
        if (scanned.fraction.empty()) return scanned;
    }
    // take_zone reads the first character unasked, so an empty rest is settled before it. Without
    // a zone a GeneralizedTime is a local time and complete, but a UTCTime is not; anything behind
    // the zone makes either incomplete.
    scanned.complete = text.empty() ? !utc : take_zone(text, scanned) && text.empty();
    if (!utc && scanned.zone && scanned.time.difference == 0) scanned.time.utc = 1;
    return scanned;
}

TimeFault range_fault(const TimeStruct& time, TimeType type) {
    const struct {
        int16_t value, lowest, highest;
        Row row;
    } rules[] = {
        {time.month, 1, 12, Row::MonthOutOfRange},
        {time.day, 1, 31, Row::DayOutOfRange},
        {time.hour, 0, 23, Row::HourOutOfRange},
        {time.minute, 0, 59, Row::MinuteOutOfRange},
        {time.second, 0, 59, Row::SecondOutOfRange},
        {time.millisecond, 0, int16_t(type == TimeType::Utc ? 0 : 999), Row::MillisecondOutOfRange},
    };
    // The first broken rule wins. The day is not held against its month, so 30 February passes,
    // and the year is not looked at.
    for (const auto& rule : rules) {
        if (rule.value < rule.lowest || rule.value > rule.highest) return {rule.row, rule.value};
    }
    return {};
}

bool is_canonical(const ScannedTime& scanned, bool smallZ) {
    // back() needs a digit, which a complete text with a decimal sign has.
    const bool fraction =
        !scanned.decimalSign || (scanned.decimalSign == '.' && scanned.fraction.back() != '0');
    return scanned.fields == 6 && fraction && (scanned.zone == 'Z' || (smallZ && scanned.zone == 'z'));
}

TimeStruct time_value(const ScannedTime& scanned) {
    TimeStruct time = scanned.time;
    if (scanned.fraction.empty()) return time;

    uint64_t fraction = 0, scale = 1;
    // Ten digits are enough: even of a day, what follows them is less than a hundredth of a
    // millisecond. The product below stays under 10^10 * 86400000, which fits 64 bits.
    for (const char digit : scanned.fraction.substr(0, 10)) {
        fraction = fraction * 10 + (digit - '0');
        scale *= 10;
    }
    const uint64_t unit = unit_seconds(scanned) * 1000;
    // Half the scale rounds to the nearest. The limit keeps .9999 of a second at 999 milliseconds,
    // where rounding alone would give 1000 and need a carry into the fields.
    const uint64_t milliseconds = std::min((fraction * unit + scale / 2) / scale, unit - 1);
    time.millisecond = milliseconds % 1000;
    add_seconds(time, milliseconds / 1000);
    return time;
}

TimeStruct time_value(const ScannedTime& scanned, Fraction& ofSecond) {
    ofSecond = {};
    uint32_t carry = 0;
    uint64_t window = 0;  // nine digits from the current place on
    for (size_t place = scanned.fraction.size(); place-- > 0;) {
        const uint32_t digit = next_digit(scanned, place, carry);
        window = digit * uint64_t{100'000'000} + window / 10;
        // The last nonzero digit met is the first one of the fraction, so the window kept begins
        // there and the zeros before it show only in the count. For .05 of a second, place 1 gives
        // 500000000 with 10 digits, which shrinks to 5 with 2.
        if (digit != 0) ofSecond = {window, place + 9};
    }
    drop_trailing_zeros(ofSecond);
    TimeStruct time = scanned.time;
    add_seconds(time, carry);
    return time;
}

bool same_time(const TimeStruct& a, const TimeStruct& b) {
    const auto fields = [](const TimeStruct& time) {
        return std::tie(time.year, time.month, time.day, time.hour, time.minute, time.second,
                        time.millisecond, time.difference, time.utc);
    };
    return fields(a) == fields(b);
}

bool same_time(std::string_view a, std::string_view b, TimeType type) {
    ScannedTime left = scan_time(a, type), right = scan_time(b, type);
    if (!left.complete || !right.complete) return false;
    uint32_t leftCarry = 0, rightCarry = 0;
    for (size_t place = std::max(left.fraction.size(), right.fraction.size()); place-- > 0;) {
        // The fractions are compared as digits of a second, so 10.5 hours equals 10:30; the
        // shorter one is filled up with zeros.
        if (next_digit(left, place, leftCarry) != next_digit(right, place, rightCarry)) return false;
    }
    add_seconds(left.time, leftCarry);
    add_seconds(right.time, rightCarry);
    return same_time(left.time, right.time);
}

void move_to_utc(TimeStruct& time, TimeType type) {
    using namespace std::chrono;
    const int minutes = time.hour * 60 + time.minute - (time.utc ? 0 : time.difference);
    // Rounding must go down, not towards zero: 00:30 at +0100 is minute -30, hence day -1 and
    // minute 1410, which is 23:30.
    const int dayShift = floor<days>(std::chrono::minutes{minutes}).count();
    const int minuteOfDay = minutes - dayShift * kMinutesOfDay;
    time.hour = minuteOfDay / 60;
    time.minute = minuteOfDay % 60;
    if (dayShift != 0) {
        // Two-digit years are leap years as those of this century are.
        const bool hasTwoDigits = type == TimeType::Utc;
        const year start{hasTwoDigits ? 2000 + time.year % 100 : time.year};
        const year_month_day date = sys_days{start / time.month / time.day} + days{dayShift};
        time.year = static_cast<int>(date.year());
        if (hasTwoDigits) time.year %= 100;
        time.month = static_cast<unsigned>(date.month());
        time.day = static_cast<unsigned>(date.day());
    }
    time.difference = 0;
    time.utc = 1;
}

char* put_canonical_time(char* out, const ScannedTime& scanned, TimeType type) {
    char* const point = out + (type == TimeType::Utc ? 12 : 14);
    char* end = point;
    uint32_t carry = 0;
    for (size_t place = scanned.fraction.size(); place-- > 0;) {
        const uint32_t digit = next_digit(scanned, place, carry);
        // Digits arrive last place first, so the first nonzero one fixes the end. Zeros behind it
        // are still written, and the buffer must have room for them.
        if (digit != 0 && end == point) end = point + 1 + place + 1;
        point[1 + place] = static_cast<char>('0' + digit);
    }
    if (end != point) *point = '.';

    TimeStruct time = scanned.time;
    add_seconds(time, carry);
    move_to_utc(time, type);
    // Only the shift to UTC can bring this about, for instance from the first hour of year 0 at
    // +0100.
    if (time.year < 0 || time.year > kLastYear) return nullptr;
    put_fields(out, time, type);
    *end++ = 'Z';
    return end;
}

char* put_time(char* out, const TimeStruct& time, TimeType type, bool dropZeroSeconds) {
    const Fraction milliseconds{static_cast<uint64_t>(time.millisecond), 3};
    return put_time(out, time, type == TimeType::Utc ? Fraction{} : milliseconds, type, dropZeroSeconds);
}

char* put_time(char* out, const TimeStruct& time, Fraction ofSecond, TimeType type, bool dropZeroSeconds) {
    for (const auto field : kFields) {
        const bool year = field == &TimeStruct::year;
        if (year && type == TimeType::Utc) continue;  // its last two digits are written
        // Only the width is checked here, not the range: a day of 45 passes.
        if (time.*field < 0 || time.*field > (year ? kLastYear : 99)) return nullptr;
    }
    if (!time.utc && std::abs(time.difference) >= kMinutesOfDay) return nullptr;
    // This also refuses negative milliseconds, which the cast to unsigned has made a number of 20
    // digits.
    if (ofSecond.value != 0 && digit_count(ofSecond.value) > ofSecond.digits) return nullptr;

    out = put_fields(out, time, type);
    drop_trailing_zeros(ofSecond);
    if (ofSecond.digits != 0) {
        *out++ = '.';
        out = put_digits(out, ofSecond.digits, ofSecond.value);
    } else if (dropZeroSeconds && time.second == 0) {
        out -= 2;
    }
    // A zero difference without the flag is local time in a GeneralizedTime and gets no suffix; a
    // UTCTime must have one, so it gets "Z".
    if (time.utc || (time.difference == 0 && type == TimeType::Utc)) {
        *out++ = 'Z';
    } else if (time.difference != 0) {
        const int minutes = std::abs(time.difference);
        *out++ = time.difference < 0 ? '-' : '+';
        out = put_digits(out, 4, minutes / 60 * 100 + minutes % 60);
    }
    return out;
}

}  // namespace qorvun
