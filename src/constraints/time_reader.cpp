// Settings, numbers and refusals; durations, intervals and recurrences.
#include "constraints/time_reader.h"

#include <bit>
#include <tuple>

#include "core/restore.h"
#include "values/time/iso_time.h"

namespace qorvun {

using namespace setting;

// ---- settings

TimeSettings TimeSettings::rest() const {
    // The form must be tested with the property, because forms share bits: 0x40 is a fraction with
    // kTime but a start with kInterval.
    const auto has = [this](uint32_t bits) { return (word() & bits) == bits; };
    const bool hasDigits =
        has(kTime | kFraction) || has(kDate | kLargeYear) || has(kRecurring | kRecurrenceDigits);
    // `count` counts setting words and not the numbers behind them. After a time with a fraction
    // of 3 digits the pointer moves by two and the count drops by one. The result may be read only
    // if `count` was above 1.
    return {words + 1 + hasDigits, count - 1};
}

// The search begins with the current word itself. It stops at the last one, since rest() has
// nothing valid to point to beyond it; `newSetting` has static storage, so a pointer to it stays
// good.
TimeSettings TimeSettings::of_form(uint32_t form) const {
    TimeSettings found = *this;
    while (found.count > 1 && !(found.word() & form)) found = found.rest();
    return found.word() & form ? found : TimeSettings{&newSetting};
}

// ---- numbers and refusals

unsigned TimeCursor::str2uint64(uint64_t& number, uint64_t largest) {
    // Leading zeros count as digits. Without any digit the result is 0, `number` is 0 and the
    // position stays where it was.
    unsigned digits = 0;
    for (number = 0; at_digit(); ++at_) {
        const auto digit = static_cast<unsigned>(*at_ - '0');
        ++digits;
        // Tested before the multiplication, so nothing can wrap. With a limit of 2147483647 and
        // 214748364 read so far, a 7 still fits: (limit - 7) / 10 is 214748364. With an 8 it is
        // 214748363, and the reading fails.
        if (number > (largest - digit) / 10) fail(check_.world, Row::IntegerTooLong, digits);
        number = number * 10 + digit;
    }
    return digits;
}

unsigned TimeCursor::str2uint(uint32_t& number) {
    uint64_t wide;
    // The limit makes the cast below lossless.
    const unsigned digits = str2uint64(wide, UINT32_MAX);
    number = static_cast<uint32_t>(wide);
    return digits;
}

// The number of digits must match exactly; "at least" in the message only tells the reader that
// there were too few.
bool TimeCursor::has_digits(const char* name, unsigned found, unsigned required) {
    return found == required || refuse({"the %s component shall have %s%d digit(s)",
                                        {name, found < required ? "at least " : ""},
                                        {required}});
}

// Returns only for a number in the range, so callers can use it for indexing or arithmetic without
// another test.
void TimeCursor::demand_range(const char* name, uint32_t number, uint32_t lowest, uint32_t highest) {
    if (number < lowest || number > highest)
        raise({"the %s component shall be between %d and %d", {name}, {lowest, highest}});
}

// Missing digits and a wrong number of them return false and leave `field` alone, while a number
// out of range raises. `highest` must fit in 16 bits for the cast at the end.
bool TimeCursor::read_field(uint16_t& field, const char* name, unsigned digits, uint32_t lowest,
                            uint32_t highest) {
    if (!at_digit()) return expected("digits for", name);
    uint32_t number;
    if (!has_digits(name, str2uint(number), digits)) return false;
    demand_range(name, number, lowest, highest);
    field = static_cast<uint16_t>(number);
    return true;
}

// Returns false so that a caller can note the reason and give up in one expression. The reading
// itself isn't cut short, which lets an excluded set go on to the next point.
bool TimeCursor::refuse(const Detail& detail) {
    check_.pending.note(Row::TimePropertiesViolated, detail);
    return false;
}

// At the end of the text the chosen format has no "%c", so the NUL that is passed along is never
// printed.
bool TimeCursor::expected(const char* what, const char* component) {
    return refuse({*at_ ? "expected %s %s component but found \"%c\""
                        : "expected %s %s component but found end of value",
                   {what, component},
                   {*at_}});
}

// The reason has to be noted first, since it is the pending violation that is raised.
void TimeCursor::raise(const Detail& detail) {
    refuse(detail);
    check_.pending.raise(*check_.frame);
}

// ---- forms

Fit TimeCursor::checkPropertySettings(TimePoint& point) {
    point = {};
    const uint32_t word = settings_.word();
    Fit fit;
    // Date and time together without kDateTime mean that either will do, so the text has to tell.
    // This must be tested first, or the branch for kDate would take such a word.
    if (word & kAnyForm || (word & (kDate | kTime | kDateTime)) == (kDate | kTime))
        fit = checkUnrestrictedTime(point);
    else if (word & kDateTime)
        fit = checkDateTime(point, false);
    else if (word & kDate)
        fit = checkDate(point);
    else if (word & kTime)
        fit = checkTime(point, false);
    else if (word & kInterval)
        fit = checkInterval();
    else if (word & kRecurring)
        fit = checkRecInterval();
    else
        fail(check_.world, Row::NullPointerInValue);

    // In an excluded set a point that fits can end the reading of an interval early, so text left
    // over proves nothing there.
    if (fit == Fit::No || !*at_ || excluded_) return fit;
    refuse({"extra characters at the end of time value: \"%s\"", {at_}});
    return Fit::No;
}

Fit TimeCursor::checkUnrestrictedTime(TimePoint& point) {
    // Tested before the solidus, which a recurring interval contains as well.
    if (*at_ == 'R') return checkRecInterval();
    return *at_ == 'P' || strchr(at_, '/') ? checkInterval() : checkUnrestrictedDateTime(point, false);
}

// ---- durations

bool TimeCursor::checkDuration(TimeDuration& duration) {
    // One row for each component. The letter "M" occurs twice, so `inTime` must tell months from
    // minutes.
    struct Designator {
        char letter;
        bool inTime;
        uint32_t TimeDuration::*field;
        const char* followers;  // none: the duration ends
    };
    // In the order of their flags. After days only the time may follow.
    static constexpr Designator kDesignators[] = {
        {'Y', false, &TimeDuration::years, ".,MD"},   {'M', false, &TimeDuration::months, ".,D"},
        {'W', false, &TimeDuration::weeks, nullptr},  {'D', false, &TimeDuration::days, ""},
        {'H', true, &TimeDuration::hours, ".,MS"},    {'M', true, &TimeDuration::minutes, ".,S"},
        {'S', true, &TimeDuration::seconds, nullptr},
    };
    constexpr Detail kNoDigits{"expected one or more digits"};

    duration = {};
    if (!expect('P', "\"P\" designator for", "duration")) return false;
    uint32_t last = 0;
    bool inTime = false;
    // `allowed` lists what may come next and thereby enforces the order: after months it is ".,D",
    // so "P1M1Y" is refused at the "Y". A fraction ends the loop, because only the last component
    // can have one.
    for (const char* allowed = ".,YMDWT"; allowed && !(duration.flags & kDurationFraction);) {
        if (!inTime && take('T')) {
            inTime = true;
            allowed = ".,HMS";
            // A "T" with nothing behind it, as in "P1DT", is refused.
            if (!at_digit()) return refuse(kNoDigits);
        }
        // What remains is left to the caller: it may be the solidus of an interval or surplus
        // text. After days `allowed` is empty, so further digits without a "T" stop here too.
        if (!at_digit() || !*allowed) break;
        // Noted before the digits are consumed. A single "0" is fine, "05" is not.
        const bool beginsWithZero = *at_ == '0';
        uint32_t number;
        if (str2uint(number) > 1 && beginsWithZero)
            return refuse({"the integral part of a designation shall not contain leading zeros"});
        if (take('.') || take(',')) {
            if (!(duration.fractionDigits = str2uint64(duration.fraction))) return refuse(kNoDigits);
            duration.flags |= kDurationFraction;
            // Skips the two separators at the front of the list, so that a message names only the
            // designators that can still follow. Each list that isn't empty must therefore begin
            // with them.
            allowed += 2;
        }
        const Designator* const found = std::ranges::find_if(kDesignators, [&](const Designator& d) {
            return d.letter == *at_ && d.inTime == inTime && strchr(allowed, d.letter);
        });
        if (found == std::end(kDesignators))
            return refuse({*at_ ? "expected one of \"%s\" characters but found \"%c\""
                                : "expected one of \"%s\" characters but found end of value",
                           {allowed},
                           {*at_}});
        ++at_;
        duration.*found->field = number;
        // The row's index is the shift from the flag of years, so the table and the flags must
        // keep the same order.
        last = kDurationYears >> (found - kDesignators);
        // A zero component gets no flag unless it is the last: "P1Y0M3D" has the same flags as
        // "P1Y3D", while "P1Y0M" keeps the one for months. compareDurations() relies on this to
        // see where a duration ends.
        if (number) duration.flags |= last;
        allowed = found->followers;
    }
    duration.flags |= last;
    return last || refuse({"at least one number and its designator shall be present in the duration"});
}

// ---- intervals

Fit TimeCursor::checkIntervalPoint(TimePoint& point, bool isEnd) {
    // `settings_` is narrowed to the point's own words below, but the second point must start from
    // the interval's word again.
    const Restore ofInterval(settings_);
    // In a word of another form the same bits mean something else, so such a word counts as zero.
    const uint32_t word = settings_.word() & (kInterval | kRecurring) ? settings_.word() : 0;
    settings_ = word && settings_.count > 1 ? settings_.rest() : TimeSettings{&newSetting};
    uint32_t form = (word & kDatePoints ? kDate : 0) | (word & kTimePoints ? kTime : 0) |
                    (word & kDateTimePoints ? kDateTime : 0);
    // Where the interval's word doesn't name the form of its points, the next word does.
    if (!form) form = settings_.word() & (kDate | kTime | kDateTime);

    if (form & kDateTime) return checkDateTime(point, isEnd);
    if (form == kDate) return checkDate(point);
    return form == kTime ? checkTime(point, isEnd) : checkUnrestrictedDateTime(point, isEnd);
}

Fit TimeCursor::checkInterval() {
    // Zero means that the settings leave the shape open; then the first character of each half
    // decides.
    const uint32_t type =
        settings_.word() & (kInterval | kRecurring) ? settings_.word() & (kStart | kEnd | kDuration) : 0;
    TimePoint start{}, end{};
    TimeDuration duration;
    // In an excluded set one point that fits decides; one that doesn't is passed over.
    bool decided = false, passedOver = false;
    // Returns whether to read on. In an excluded set that is so until a point fits, and the
    // position moves to the solidus even after a refusal so that the other point can be read.
    const auto read_point = [&](TimePoint& point, bool isEnd) {
        const Fit fit = checkIntervalPoint(point, isEnd);
        if (!excluded_) return fit != Fit::No;
        decided = fit == Fit::Yes;
        passedOver |= fit == Fit::No;
        at_ += strcspn(at_, "/");
        return !decided;
    };
    const auto ended = [&] { return decided ? Fit::Yes : Fit::No; };

    const bool hasStart = type ? type & kStart : *at_ != 'P';
    if (hasStart && !(read_point(start, false) && expect_solidus())) return ended();
    const bool hasDuration = type ? type & kDuration : *at_ == 'P';
    if (hasDuration && !checkDuration(duration)) return Fit::No;
    // In free text a start is followed by an end unless a duration was read, and a leading
    // duration has an end only if a solidus follows: "P1D/2024-05-01".
    const bool hasEnd = type ? type & kEnd : hasStart ? !hasDuration : *at_ == '/';
    if (hasEnd && !hasStart) {
        if (!expect_solidus()) return Fit::No;
        if (!type && *at_ == 'P')
            return fit_of(refuse({"durations incorrectly specified as the start and end points"}));
    }
    // An end behind a duration has no start to take its time difference from, so it is read like a
    // single time.
    if (hasEnd && !read_point(end, hasStart)) return ended();
    // A point that was passed over may be only partly filled, so the comparison below must not see
    // it. With a single point there is nothing to compare.
    if (passedOver || !hasStart || !hasEnd) return fit_of(!passedOver);

    // "10:00+01:00/11:00" passes by the second test; "10:00/11:00:00" differs in its seconds and
    // is refused.
    if (end.flags != start.flags && end.flags != (start.flags & ~TIME_POINT_DIFFERENCE))
        return fit_of(refuse(
            {"the start and end points of the interval value shall have the same time properties except a "
             "time difference can be omitted in the end point if it is the same as in the start point"}));
    // Equal points are accepted.
    return fit_of(
        compareTimePoints(start, end) <= 0 ||
        refuse({"The start point in the interval value must chronologically precede the end point"}));
}

// Only counts the digits, so a number of any length passes without overflow; none at all is fine
// too.
bool TimeCursor::count_recurrence_digits(uint64_t& digits) {
    if (!expect('R', "\"R\" designator for", "recurring interval")) return false;
    digits = strspn(at_, "0123456789");
    at_ += digits;
    return expect_solidus();
}

Fit TimeCursor::checkRecInterval() {
    if (!expect('R', "\"R\" designator for", "recurring interval")) return Fit::No;
    uint32_t recurrences;
    const unsigned digits = str2uint(recurrences);
    // The digits' bit means something else in other forms, hence the test for kRecurring. A stated
    // 0 stands for unlimited and allows only "R/", a stated 2 wants "R12/".
    if (settings_.word() & kRecurring && settings_.word() & kRecurrenceDigits) {
        if (digits && !settings_.digits())
            return fit_of(refuse(
                {"the recurring interval shall not contain recurrence digits because the \"Recurrence\" "
                 "property setting is \"Unlimited\""}));
        if (!has_digits("number of recurrences", digits, settings_.digits())) return Fit::No;
    }
    // checkInterval() goes on with the same settings, since it accepts a recurring word as well as
    // an interval's.
    return expect_solidus() ? checkInterval() : Fit::No;
}

// ---- order

std::strong_ordering compareTimePoints(const TimePoint& a, const TimePoint& b) {
    // The first part that differs decides, from the largest down. Parts that weren't written are
    // zero, so the result has meaning only for points with the same date and time parts, which
    // checkInterval() makes sure of first.
    const auto parts = [](const TimePoint& p) {
        return std::tie(p.century, p.year, p.week, p.month, p.day, p.hours, p.minutes, p.seconds, p.fraction);
    };
    return parts(a) <=> parts(b);
}

std::partial_ordering compareDurations(const TimeDuration& a, const TimeDuration& b) {
    // The flag of a fraction is the lowest of all.
    const bool endAlike =
        a.flags & kDurationFraction || std::countr_zero(a.flags) == std::countr_zero(b.flags);
    // The lowest flag is the last component written: "PT60M" and "PT1H" end differently and stay
    // unordered.
    if (!endAlike) return std::partial_ordering::unordered;
    // Compared from years downwards, without carrying one component into another.
    const auto parts = [](const TimeDuration& d) {
        return std::tie(d.years, d.months, d.weeks, d.days, d.hours, d.minutes, d.seconds, d.fraction);
    };
    return parts(a) <=> parts(b);
}

}  // namespace qorvun
