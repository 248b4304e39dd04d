// UTCTime and GeneralizedTime from records, and the TIME types from their text into their fields (X.696 29).
#include <utility>

#include "oer/encoder.h"
#include "values/decimal_fields.h"
#include "values/time/iso_time.h"
#include "values/time/time_checks.h"

namespace qorvun::oer {

uint8_t* Encoder::encode_useful_time(const ValueRef& value, uint8_t* at) {
    // The text may lie in this room, so it must not be used after the return.
    char room[kLongestTime];
    const std::string_view text = useful_time_text(
        world_, value, {.checked = checking_, .inUtc = canonical_, .dropsZeroSeconds = !canonical_}, room);
    trace_.note(8 * text.size(),
                [&] { return trace_characters(world_, text.data(), text.size()); });  // in bits
    return write_counted(at, as_octets(text));
}

// ---- TIME -------------------------------------------------------------------------------------------------

namespace {

std::string_view text_of(const ValueRef& value) {
    return {reinterpret_cast<const char*>(value.place), string_of(value).count};
}

// Moves the text past a sign, if it has one.
int64_t take_sign(std::string_view& text) {
    // Takes one sign at most: "-5" gives -1 and leaves "5", while "5" gives 1 and stays whole. A
    // second sign is left for the caller to refuse.
    return !take(text, '+') && take(text, '-') ? -1 : 1;
}

}  // namespace

void Encoder::note_time(const ValueRef& value, uint64_t octets) {
    trace_.note(octets,
                [&] { return trace_characters(world_, text_of(value).data(), text_of(value).size()); });
}

// For types whose shape has no fields: the canonical text itself is sent, behind its length.
uint8_t* Encoder::encode_time_text(const ValueRef& value, uint8_t* at) {
    const std::string_view text = canonical_iso_time(world_, text_of(value));
    note_time(value, text.size());
    return write_counted(at, as_octets(text));
}

uint8_t* Encoder::encode_year(TimeShape shape, std::string_view& text, uint8_t* at) {
    const int64_t sign = take_sign(text);
    // Without kAnyYear just four digits are taken, as those of a month may follow without a
    // separator: "20240131" leaves "0131". With it the whole run of digits is the year, and must
    // have at least four.
    const size_t digits = shape.has(kAnyYear) ? std::max<size_t>(digit_run(text), 4) : 4;
    uint32_t magnitude = 0;
    const bool isRead = take_digits(text, digits, magnitude);
    const int64_t year = sign * magnitude;
    if (!isRead || int_length(year) > kLongestYear || (year < 0 && !shape.has(kAnyYear)))
        fail(world_, Row::YearOutOfRange, year);
    // The year is signed and has a length in front: 2024 becomes 02 07 E8.
    return write_int(at, static_cast<uint64_t>(year), int_length(year), true);
}

uint8_t* Encoder::encode_difference(std::string_view& text, uint8_t* at) {
    constexpr int64_t kLargest = 15 * 60;
    // Tells a missing number from one that is too large for 32 bits; the latter is reported with
    // the largest value, as its own can't be held.
    const auto number = [&](Row tooLarge) -> int64_t {
        uint32_t value = 0;
        if (digit_run(text) == 0) fail(world_, Row::TimeOutOfRange);
        if (!take_number(text, value)) fail(world_, tooLarge, UINT32_MAX);
        return value;
    };
    const int64_t sign = take_sign(text);
    int64_t minutes = 60 * number(Row::HourOutOfRange);
    if (take(text, ':')) minutes += number(Row::MinuteOutOfRange);
    // The limit is checked before the sign is applied, so it holds in both directions. The
    // arithmetic is in 64 bits, so 60 times the largest hour doesn't overflow.
    if (minutes > kLargest) fail(world_, Row::MinuteOutOfRange, sign * minutes);
    // Two octets, with no length: "+05:30" is 330 minutes and gives 01 4A, "-05:30" gives FE B6.
    return write_int(at, static_cast<uint64_t>(sign * minutes), 2, false);
}

uint8_t* Encoder::encode_time_fields(const ValueRef& value, uint8_t* at) {
    const TimeShape shape = time_shape(value.type.record());
    if (!shape.fields) return encode_time_text(value, at);
    const uint64_t start = out_.written(at);
    // Stands around the steps that move the text on, so a part that is missing or malformed ends
    // the encoding at once.
    const auto expect = [&](bool isThere) {
        if (!isThere) fail(world_, Row::TimeOutOfRange);
    };

    std::string_view text = text_of(value);
    if (shape.has(kYearField)) at = encode_year(shape, text, at);
    // The text is consumed from front to back, so the table must list its fields in the order in
    // which they stand there.
    for (const OctetField& field : kOctetFields) {
        if (!shape.has(field.field)) continue;
        unsigned number = 0;
        // The separator is taken before the digits, and exactly two digits are read; further ones
        // are left for the next field.
        expect((!has_separator(field, shape) || take(text, field.separator)) && take_digits(text, 2, number));
        if (number < field.least || number > field.most) fail(world_, field.outOfRange, number);
        at = write_char(at, number);
    }
    if (shape.has(kFractionField)) {
        uint64_t fraction = 0;
        // At least one digit is read even if the type gives 0. With three digits, ".050" is the
        // number 50 and is written as 01 32.
        expect((take(text, '.') || take(text, ',')) &&
               take_digits(text, std::max(fraction_digits(value.type), 1u), fraction));
        expect(digit_run(text) == 0);  // or they would pass for a difference without its sign
        at = write_counted_uint(at, fraction);
    }
    // The type already tells that the time is UTC, so the letter must be there but adds no octet.
    if (shape.has(kUtcField)) expect(take(text, 'Z'));
    if (shape.has(kDifferenceField)) at = encode_difference(text, at);
    // Text left over means that the value has more parts than its type.
    expect(text.empty());
    note_time(value, out_.written(at) - start);
    return at;
}

uint8_t* Encoder::encode_duration(const ValueRef& value, uint8_t* at) {
    const uint64_t start = out_.written(at);
    std::string_view text = text_of(value);
    TimeDuration duration;
    // The whole text must be a duration; something behind it is refused as well.
    if (!take_duration(text, duration) || !text.empty()) fail(world_, Row::TimeOutOfRange);
    // Components that needless_zeros reports lose their flag, so they are neither announced in
    // this octet nor written.
    const auto presence =
        static_cast<uint8_t>((duration.flags & ~needless_zeros(duration)) >> kDurationPresenceShift);
    at = write_char(at, presence);
    // Bit i announces component i, so the order of kDurationComponents is that of the bits and of
    // the encoding.
    for (size_t i = 0; i < std::size(kDurationComponents); ++i)
        if (bit_at(&presence, i)) at = write_counted_uint(at, duration.*kDurationComponents[i]);
    if (duration.flags & kDurationFraction) {
        if (duration.fractionDigits > kMostDurationDigits)
            fail(world_, Row::IntegerTooLong, duration.fractionDigits);
        // The number of digits goes first, because the fraction alone loses its leading zeros:
        // 0.05 is 2 digits and the number 5, written as 01 02 01 05.
        at = write_counted_uint(write_counted_uint(at, duration.fractionDigits), duration.fraction);
    }
    note_time(value, out_.written(at) - start);
    return at;
}

}  // namespace qorvun::oer
