// Time stamps in OCTET STRINGs: nine octets that hold a local time and its difference from UTC, to and from
// texts of three styles. A world writes the style that it has read last.
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "core/internal_flags.h"
#include "present/convert/octet_strings.h"
#include "qorvun/present.h"
#include "qorvun/values.h"
#include "values/decimal_fields.h"
#include "values/time/useful_time.h"

using namespace qorvun;

namespace {

// The numbers are kept in the world's internalFlags, and Compact, being 0, is what cleared flags
// mean. A new style has to fit the bits of kTimeStampStyle and the check against Slashes in
// zeqConvertOctetToTimeStamp.
enum class Style : uint64_t {
    Compact,  // 20181214103000+0100
    Dashes,   // 2018-12-14 09:30:00, in UTC
    Slashes,  // 12/14/18 09:30:00, in UTC
};
// The lowest bit of the mask tells how far a style must be shifted to lie within it.
constexpr int kStyleShift = std::countr_zero(uint64_t{kTimeStampStyle});

bool in_range(const TimeStruct& time) {
    return !range_fault(time, TimeType::Generalized);
}

// ---- texts

Style style_of(std::string_view text) {
    // One character decides: the '-' behind a year of four digits or the '/' behind a month of
    // two. Everything else goes to the compact reader, which refuses what it can't scan.
    if (text.size() > 4 && text[4] == '-') return Style::Dashes;
    if (text.size() > 2 && text[2] == '/') return Style::Slashes;
    return Style::Compact;
}

std::optional<TimeStruct> read_compact(std::string_view text) {
    const ScannedTime scanned = scan_time(text, TimeType::Generalized);
    if (!scanned.complete || scanned.fields < 4 || !in_range(scanned.time)) return {};
    // The octets have no place for a fraction of a second, so it is read and then ignored.
    Fraction dropped;
    return time_value(scanned, dropped);
}

// Between two fields may stand any character, between date and time any that are no digits.
std::optional<TimeStruct> read_utc(std::string_view text, Style style) {
    // The helpers below all cut what they read off the front of text, so they work only in the
    // order in which the fields are written.
    const auto field = [&](int16_t& value, size_t width = 2) {
        uint16_t number = 0;
        const bool read = take_digits(text, width, number);
        value = static_cast<int16_t>(number);
        return read;
    };
    const auto separator = [&] {
        if (text.empty()) return false;
        text.remove_prefix(1);
        return true;
    };
    const auto gap = [&] {
        // If no digit follows, this empties the text, and reading the hour then fails.
        text.remove_prefix(std::min(text.find_first_of("0123456789"), text.size()));
        return true;
    };
    // The difference stays 0, because these two styles are in UTC.
    TimeStruct time{};
    const auto month_and_day = [&] { return field(time.month) && separator() && field(time.day); };
    // Slashes put the year last and with two digits. It is kept without its century, since
    // write_octets stores only the last two digits anyway.
    const bool date = style == Style::Dashes ? field(time.year, 4) && separator() && month_and_day()
                                             : month_and_day() && separator() && field(time.year);
    // The chain stops at the first part that fails. Nothing may follow the seconds.
    const bool complete = date && gap() && field(time.hour) && separator() && field(time.minute) &&
                          separator() && field(time.second) && text.empty();
    return complete && in_range(time) ? std::optional(time) : std::nullopt;
}

// Returns the length without the NUL, as snprintf does. The styles with dashes and slashes print
// no difference, so the caller must have turned the time into UTC.
int write_text(std::span<char> room, const TimeStruct& time, Style style) {
    const auto print = [&](const char* format, auto... fields) {
        return snprintf(room.data(), room.size(), format, fields...);
    };
    // The sign is printed on its own, so hours and minutes come from the absolute value: -90 gives
    // "-0130".
    const int difference = std::abs(time.difference);
    switch (style) {
        case Style::Dashes:
            return print("%04d-%02d-%02d %02d:%02d:%02d", time.year, time.month, time.day, time.hour,
                         time.minute, time.second);
        case Style::Slashes:
            return print("%02d/%02d/%02d %02d:%02d:%02d", time.month, time.day, time.year % 100, time.hour,
                         time.minute, time.second);
        default:
            return print("%04d%02d%02d%02d%02d%02d%c%02d%02d", time.year, time.month, time.day, time.hour,
                         time.minute, time.second, time.difference < 0 ? '-' : '+', difference / 60,
                         difference % 60);
    }
}

// ---- octets: YY MM DD hh mm ss, '+' or '-', hh mm; the numbers in BCD

constexpr size_t kSign = 6;

void write_octets(const TimeStruct& time, uint8_t* octets) {
    const int difference = std::abs(time.difference);
    // The 0 in seventh place only keeps the later fields in step. The sign replaces it after the
    // loop.
    const int numbers[kTimeStampSize] = {
        time.year % 100, time.month, time.day,        time.hour,       time.minute,
        time.second,     0,          difference / 60, difference % 60,
    };
    // Tens go to the high half and units to the low one, so 18 becomes 0x18.
    for (size_t i = 0; i < kTimeStampSize; ++i)
        octets[i] = static_cast<uint8_t>(numbers[i] / 10 << 4 | numbers[i] % 10);
    octets[kSign] = time.difference < 0 ? '-' : '+';
}

std::optional<TimeStruct> read_octets(const uint8_t* octets) {
    int16_t numbers[kTimeStampSize];
    for (size_t i = 0; i < kTimeStampSize; ++i) {
        const int high = octets[i] >> 4, low = octets[i] & 15;
        // The sign is exempt because it is a character: '+' is 0x2B, whose low half is no decimal
        // digit. Its entry in numbers is never used.
        if (i != kSign && std::max(high, low) > 9) return {};
        numbers[i] = static_cast<int16_t>(10 * high + low);
    }
    const auto [year, month, day, hour, minute, second, _, hours, minutes] = numbers;
    const char sign = static_cast<char>(octets[kSign]);
    if ((sign != '+' && sign != '-') || hours > 23 || minutes > 59) return {};

    TimeStruct time{};
    // 39 is read as 2039 and 40 as 1940.
    time.year = static_cast<int16_t>((year < 40 ? 2000 : 1900) + year);
    time.month = month;
    time.day = day;
    time.hour = hour;
    time.minute = minute;
    time.second = second;
    // The difference is in minutes with the sign applied to the whole: '-', 01 and 30 make -90.
    time.difference = static_cast<int16_t>((sign == '-' ? -1 : 1) * (60 * hours + minutes));
    return in_range(time) ? std::optional(time) : std::nullopt;
}

}  // namespace

int zeqConvertTimeStampToOctet(ZeqGlobal* world, const char* text, unsigned length, unsigned char** octets) {
    constexpr unsigned kLongest = 63;
    if (!world || !text || !octets || length == 0 || length > kLongest) return ZEQ_BAD_ARGUMENT;
    // Cleared before anything is read, so after a failed conversion the world writes the compact
    // style again.
    world->internalFlags &= ~kTimeStampStyle;
    const std::string_view stamp(text, length);
    const Style style = style_of(stamp);
    const auto time = style == Style::Compact ? read_compact(stamp) : read_utc(stamp, style);
    if (!time) return ZEQ_BAD_TIME;
    const int code = give(world, octets, kTimeStampSize, [&](uint8_t* out) {
        write_octets(*time, out);
        return ZEQ_SUCCESS;
    });
    // The old bits are gone already, so or-ing the new style in is enough. It is recorded only
    // when the result has been delivered.
    if (code == ZEQ_SUCCESS) world->internalFlags |= static_cast<uint64_t>(style) << kStyleShift;
    return code;
}

int zeqConvertOctetToTimeStamp(ZeqGlobal* world, const unsigned char* octets, char** text) {
    if (!world || !octets || !text) return ZEQ_BAD_ARGUMENT;
    auto time = read_octets(octets);
    if (!time) return ZEQ_BAD_TIME;
    const auto style = static_cast<Style>((world->internalFlags & kTimeStampStyle) >> kStyleShift);
    // The flags can hold a number that is no Style, which must not reach write_text.
    if (style > Style::Slashes) return ZEQ_BAD_ARGUMENT;
    // The octets may have any difference from UTC. Going through a time_t and back with a
    // difference of 0 moves the fields: 10:30:00+0100 becomes 09:30:00.
    if (style != Style::Compact) {
        time_t instant = 0;
        // Points into time, so that the text below is written from the converted fields.
        TimeStruct* utc = &*time;
        int code = zeqGenTimeStructToCalTime(world, utc, &instant);
        if (code == ZEQ_SUCCESS) code = zeqCalTimeToGenTimeStruct(world, instant, 0, &utc);
        if (code != ZEQ_SUCCESS) return code;
    }
    char written[64];
    // The text is first written here because its length depends on the style, and give needs the
    // exact room, including the NUL.
    const auto size = static_cast<size_t>(write_text(written, *time, style));
    return give(world, text, size + 1, [&](char* out) {
        memcpy(out, written, size + 1);
        return ZEQ_SUCCESS;
    });
}
