// Reads a TIME text against its property settings (X.680 38.2), and says in words what is wrong with it.
//
// Settings are a run of words. The first names the form; those behind it speak of the date and of the time
// inside of that form, and a word that fixes a number of digits is followed by that number.
#pragma once

#include <string_view>

#include "constraints/check.h"

namespace qorvun {

namespace setting {

// Forms
constexpr uint32_t kAnyForm = 0x1, kDate = 0x2, kTime = 0x4, kDateTime = 0x8, kInterval = 0x10,
                   kRecurring = 0x20;
// With kDate
constexpr uint32_t kDateAccuracy = 0x0FC0, kMonth = 0x100, kDay = 0x200, kWeek = 0x400, kCentury = 0x800;
constexpr uint32_t kBasicYear = 0x1000, kProlepticYear = 0x2000, kNegativeYear = 0x4000, kLargeYear = 0x8000;
// With kTime
constexpr uint32_t kTimeAccuracy = 0x03C0, kFraction = 0x40, kHours = 0x80, kMinutes = 0x100,
                   kSeconds = 0x200;
constexpr uint32_t kZone = 0x1C00, kLocal = 0x400, kUtc = 0x800, kDifference = 0x1000;
constexpr uint32_t kStartOfDay = 0x4000, kEndOfDay = 0x8000;
// With kInterval or kRecurring
constexpr uint32_t kStart = 0x40, kEnd = 0x80, kDuration = 0x100;
constexpr uint32_t kDatePoints = 0x200, kTimePoints = 0x400, kDateTimePoints = 0x800,
                   kRecurrenceDigits = 0x1000;

}  // namespace setting

inline constexpr uint32_t dummySetting = setting::kAnyForm;
inline constexpr uint32_t newSetting = 0;

struct TimeSettings {
    const uint32_t* words = &dummySetting;
    unsigned count = 1;

    uint32_t word() const { return words[0]; }
    uint32_t digits() const { return words[1]; }

    TimeSettings rest() const;
    // The first of that form; without one, a setting that demands nothing.
    TimeSettings of_form(uint32_t form) const;
};

// A reading of a text as a member of an excluded set may find that the settings say nothing of it.
enum class Fit : uint8_t { No, Yes, Untold };

inline Fit fit_of(bool fits) {
    return fits ? Fit::Yes : Fit::No;
}

// What is wrong becomes the check's pending violation; a number outside of its range is raised at once.
class TimeCursor {
public:
    // The text ends with NUL.
    TimeCursor(const Check& check, const char* text, TimeSettings settings = {}, bool excluded = false)
        : check_(check), at_(text), settings_(settings), excluded_(excluded) {}

    // The whole text, of any form; `point` gets it when it is one.
    Fit checkPropertySettings(TimePoint& point);
    bool checkDuration(TimeDuration& duration);
    // "R", its digits and the solidus.
    bool count_recurrence_digits(uint64_t& digits);

private:
    // ---- time_points.cpp
    Fit checkUnrestrictedDateTime(TimePoint& point, bool isEnd);
    Fit checkDateTime(TimePoint& point, bool isEnd);
    Fit checkYear(TimePoint& point);
    Fit checkDate(TimePoint& point);
    bool read_month_week_and_day(TimePoint& point, uint32_t word);
    bool read_day(TimePoint& point);
    Fit checkTime(TimePoint& point, bool isEnd);
    bool read_clock(TimePoint& point, TimeSettings settings);
    bool read_zone(TimePoint& point, uint32_t word, bool isEnd);

    // ---- time_reader.cpp
    Fit checkUnrestrictedTime(TimePoint& point);
    Fit checkInterval();
    Fit checkIntervalPoint(TimePoint& point, bool isEnd);
    Fit checkRecInterval();

    bool take(char character) { return *at_ == character && ++at_; }
    bool at_digit() const { return *at_ >= '0' && *at_ <= '9'; }
    // Returns the number of digits.
    unsigned str2uint64(uint64_t& number, uint64_t largest = UINT64_MAX);
    unsigned str2uint(uint32_t& number);
    // So many digits, and a number in the range.
    bool read_field(uint16_t& field, const char* name, unsigned digits, uint32_t lowest, uint32_t highest);
    bool has_digits(const char* name, unsigned found, unsigned required);
    void demand_range(const char* name, uint32_t number, uint32_t lowest, uint32_t highest);

    // These return false.
    bool refuse(const Detail& detail);
    bool expected(const char* what, const char* component);
    bool expect(char character, const char* what, const char* component) {
        return take(character) || expected(what, component);
    }
    bool expect_solidus() { return expect('/', "solidus (\"/\")", ""); }
    [[noreturn]] void raise(const Detail& detail);

    const Check& check_;
    const char* at_;
    TimeSettings settings_;
    bool excluded_;
};

// As they are written, without regard to their zones.
std::strong_ordering compareTimePoints(const TimePoint& a, const TimePoint& b);
// Unordered when they end with different components: an hour is not sixty minutes.
std::partial_ordering compareDurations(const TimeDuration& a, const TimeDuration& b);

}  // namespace qorvun
