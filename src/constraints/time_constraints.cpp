// The constraints on TIME values (X.680 51.10 to 51.13). Each begins by reading the text.
#include "constraints/time_reader.h"
#include "core/restore.h"
#include "values/time/iso_time.h"

namespace qorvun {

namespace {

bool is_time(const Check& check) {
    return check.held.type.kind() == Kind::Time;
}

bool duration_in_range(const Check& check, const char* text, const char* const* bounds,
                       const ConstraintRecord& range) {
    // Noted before anything is read, so a text that cannot be read also returns false with a row
    // pending.
    check.pending.note(Row::DurationRangeViolated, text);
    TimeDuration lower, upper, value;
    const auto read = [&](const char* from, TimeDuration& duration) {
        return TimeCursor(check, from).checkDuration(duration);
    };
    if (!read(bounds[0], lower) || !read(bounds[1], upper) || !read(text, value)) return false;
    // The lower bound sets the accuracy: a value with other fractionDigits is outside, however
    // long it lasts.
    return value.fractionDigits == lower.fractionDigits &&
           lies_between(compareDurations(value, lower), compareDurations(value, upper), range);
}

bool point_in_range(const Check& check, const char* text, const char* const* bounds,
                    const ConstraintRecord& range) {
    check.pending.note(Row::TimePointRangeValue, text);
    TimePoint lower, upper, value;
    const auto read = [&](const char* from, TimePoint& point) {
        // Anything but a clear Yes counts as unreadable here.
        return TimeCursor(check, from).checkPropertySettings(point) == Fit::Yes;
    };
    if (!read(bounds[0], lower) || !read(bounds[1], upper) || !read(text, value)) return false;

    const bool sameAccuracy = value.fractionDigits == lower.fractionDigits;
    const bool sameZone = value.diffHours == lower.diffHours && value.diffMinutes == lower.diffMinutes;
    // Points are compared only if the value has the settings, accuracy and zone of the lower
    // bound.
    if (value.flags == lower.flags && sameAccuracy && sameZone)
        return lies_between(compareTimePoints(value, lower), compareTimePoints(value, upper), range);
    // Accuracy is blamed when the flags agree and the digits do not, even if the zones differ as
    // well. A difference in zone alone is reported as one of property settings.
    const char* const reason = value.flags == lower.flags && !sameAccuracy
                                   ? "TimePoints must have the same accuracy"
                                   : "TimePoints must have the same property settings";
    check.pending.note(Row::TimePointRangeViolated, reason);
    return false;
}

}  // namespace

bool check_time_settings(const Check& check, const ConstraintRecord& record) {
    if (!is_time(check)) return true;
    const char* const text = check.text();
    const TimePropertyTable* const table = check.world.schema.timeProperties;
    // The high half of the record is the offset into the schema's table. Without a table the
    // settings are empty, and the text is still read.
    const TimeSettings settings =
        table ? TimeSettings{table + high_half(record), low_half(record)} : TimeSettings{};
    check.pending.note(Row::TimePropertiesViolated, text);
    TimePoint point;
    return TimeCursor(check, text, settings, check.excluded).checkPropertySettings(point) == Fit::Yes;
}

bool check_time_range(const Check& check, const ConstraintRecord& record) {
    const char* const text = check.text();
    const auto* const bounds = static_cast<const char* const*>(record.operand.address);
    // An ISO 8601 duration begins with P, as in P1Y. Other texts, the empty one included, are read
    // as time points.
    return *text == 'P' ? duration_in_range(check, text, bounds, record)
                        : point_in_range(check, text, bounds, record);
}

// No digits stand for unlimited recurrences, and an upper bound of 0 for none.
bool check_recurrence_range(const Check& check, const ConstraintRecord& record) {
    if (!is_time(check)) return true;
    uint64_t digits;
    if (!TimeCursor(check, check.text()).count_recurrence_digits(digits)) return false;
    // Zero digits get a row of their own, since the number 0 would not say that the recurrences
    // are unlimited.
    if (digits)
        check.pending.note(Row::RecurrenceRangeDigits, digits);
    else
        check.pending.note(Row::RecurrenceRangeUnlimited);

    const TypeRecord& type = check.operandType.record();
    const StoredBounds bounds = bounds_of(record, type);
    const uint64_t lower = zeq_get_uint(bounds.lower, type.fieldWidth),
                   upper = zeq_get_uint(bounds.upper, type.fieldWidth);
    // For 2..5, 3 digits pass, while unlimited counts as 0 and fails. With lower 2 and upper 0, 7
    // digits and unlimited pass and 1 fails.
    return upper ? lower <= digits && digits <= upper : !digits || digits >= lower;
}

// A TimeDuration lies like a value of the SEQUENCE whose components the record constrains.
bool check_duration_components(const Check& check, const ConstraintRecord& record) {
    if (!is_time(check)) return true;
    TimeDuration duration;
    if (!TimeCursor(check, check.text()).checkDuration(duration)) return false;

    const TypeRef sequence = included_type(check.world.schema, record);
    TimeDuration* address = &duration;
    // If the SEQUENCE is stored behind a pointer, place must lead to a pointer to the duration.
    // Both are locals, so the check has to finish before they go.
    void* const place = behind_pointer(sequence.record()) ? static_cast<void*>(&address) : address;
    // The frame belongs to the caller, so its kind is changed only for the inner check and put
    // back on return.
    const Restore kind(check.frame->kind);
    check.frame->kind = FrameKind::Duration;
    // A copy, since the caller's check must go on referring to the text and not to the duration.
    Check components = check;
    components.held = {sequence, static_cast<uint8_t*>(place)};
    components.operandType = sequence;
    return checkType(components, constraint_list(check.world.schema, sequence->constraints));
}

}  // namespace qorvun
