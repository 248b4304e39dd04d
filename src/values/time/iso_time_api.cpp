// The conversions between TIME texts and the application's records. The functions for 32-bit fractions are
// the same ones over narrower records, so both sets come from one definition.
#include <algorithm>
#include <utility>

#include "core/rules.h"
#include "qorvun/flags.h"
#include "qorvun/values.h"
#include "values/decimal_fields.h"
#include "values/text_output.h"
#include "values/time/iso_time.h"

using namespace qorvun;

namespace {

// The rules under which the writers give the canonical text.
bool times_are_canonical(const ZeqGlobal& world) {
    return is_canonical(world.encodingRules) || world.encodingRules == ZEQ_OER;
}

template <class Part>
concept Duration = requires(Part part) {
    part.years;
};

template <class To, class From>
bool copy_fraction(To& to, const From& from, uint32_t flag) {
    to.fractionDigits = from.fractionDigits;
    to.fraction = static_cast<decltype(to.fraction)>(from.fraction);
    return !(from.flags & flag) || to.fraction == from.fraction;
}

// False for a fraction that does not fit.
template <class To, class From>
bool copy(To& to, const From& from) {
    to.flags = from.flags;
    to.century = from.century;
    to.year = from.year;
    to.week = from.week;
    to.month = from.month;
    to.day = from.day;
    to.hours = from.hours;
    to.minutes = from.minutes;
    to.seconds = from.seconds;
    to.diffFlags = from.diffFlags;
    to.diffHours = from.diffHours;
    to.diffMinutes = from.diffMinutes;
    to.diffNegative = from.diffNegative;
    return copy_fraction(to, from, TIME_POINT_FRACTION);
}

template <Duration To, Duration From>
bool copy(To& to, const From& from) {
    to.flags = from.flags;
    to.years = from.years;
    to.months = from.months;
    to.weeks = from.weeks;
    to.days = from.days;
    to.hours = from.hours;
    to.minutes = from.minutes;
    to.seconds = from.seconds;
    return copy_fraction(to, from, kDurationFraction);
}

// A difference may come as 5 hours and 90 minutes.
void carry_minutes(TimePoint& point) {
    const unsigned minutes = point.diffHours * 60u + point.diffMinutes;
    point.diffHours = static_cast<uint16_t>(std::min(minutes / 60, 99u));
    point.diffMinutes = minutes % 60;
}

// The places of a value's points and its duration, in the order of its text.
class Places {
public:
    explicit Places(IsoTime& value)
        : duration_(value.duration),
          point_(parts_of(value.form).start ? &value.start : &value.end),
          end_(value.end) {}

    template <class Part>
    auto& next() {
        if constexpr (Duration<Part>) {
            return duration_;
        } else {
            return *std::exchange(point_, &end_);
        }
    }

private:
    TimeDuration& duration_;
    TimePoint* point_;
    TimePoint& end_;
};

// Parts come in the order of the text.
template <class... Part>
int write(ZeqGlobal* world, char** output, TimeForm form, int32_t count, const Part*... parts) {
    if (!world || !output || (!parts || ...)) return ZEQ_BAD_TIME;
    IsoTime value{form, count};
    Places places(value);
    (copy(places.next<Part>(), *parts), ...);
    carry_minutes(value.start);
    carry_minutes(value.end);
    if (!is_valid(value)) return ZEQ_BAD_TIME;
    if (times_are_canonical(*world)) make_canonical(value);
    const auto put = [&](char* out) { return put_iso_time(out, value); };
    return give_text(world, output, longest_text(value), put) ? ZEQ_SUCCESS : ZEQ_BAD_TIME;
}

template <class... Part>
int read(ZeqGlobal* world, const char* text, TimeForm form, int32_t* count, Part*... parts) {
    if (!world || !text || (parts_of(form).count && !count) || (!parts || ...)) return ZEQ_BAD_TIME;
    IsoTime value;
    if (!read_iso_time(text, form, value)) return ZEQ_BAD_TIME;
    if (count) *count = value.count;
    Places places(value);
    return (copy(*parts, places.next<Part>()) && ...) ? ZEQ_SUCCESS : ZEQ_BAD_TIME;
}

}  // namespace

#define FUNCTION(name) zeq##name
#define POINT TimePoint
#define DURATION TimeDuration
#include "values/time/iso_time_functions.inc"
#undef FUNCTION
#undef POINT
#undef DURATION

#define FUNCTION(name) zeq32##name
#define POINT TimePoint32
#define DURATION TimeDuration32
#include "values/time/iso_time_functions.inc"

int zeqGetTimeKind(ZeqGlobal* world, const char* text) {
    return static_cast<int>(world && text ? time_form(text) : TimeForm::None);
}
