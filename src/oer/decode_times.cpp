// UTCTime and GeneralizedTime into records, and the TIME types from their fields into their text (X.696 29).
#include <cstdlib>

#include "oer/decoder.h"
#include "values/decimal_fields.h"
#include "values/time/iso_time.h"
#include "values/time/time_checks.h"

namespace qorvun::oer {

const uint8_t* Decoder::decode_useful_time(const ValueSlot& slot, const uint8_t* at) {
    constexpr uint64_t kShortest = 2, kLongest = 32;
    const uint64_t length = read_length(at);
    if (length < kShortest) fail(world_, Row::InconsistentLengths);
    if (length > kLongest) fail(world_, Row::ValueMisencoded);
    const std::string_view text = as_text(read_bytes(at, length));
    const TimeType type = time_type_of(slot.type);
    const ScannedTime scanned = scan_time(text, type);
    if (!is_whole(scanned, type)) fail(world_, Row::ValueMisencoded);

    const TimeStruct time = decoded_time(world_, scanned, type, checking_);
    if (canonical_ && !scanned.ends_in_z()) fail(world_, Row::TimeNotUtc);
    // Room for the value is made only after the text has passed its tests.
    store(new_value(world_, slot).place, time);
    trace_.note(length, [&] { return trace_characters(world_, text.data(), length); });
    return at;
}

// ---- TIME -------------------------------------------------------------------------------------------------

void Decoder::store_time(const ValueSlot& slot, std::string_view text, uint64_t octets) {
    // `octets` is the size of the encoding, for the trace alone; it can differ from text.size()
    // when the text was built from fields. The text is copied, so callers may build it in a buffer
    // of their own.
    if (text.size() > limit_of(slot)) fail(world_, Row::SizeViolated, text.size());
    store_octets(slot, as_octets(text));
    trace_.note(octets, [&] { return trace_characters(world_, text.data(), text.size()); });
}

const uint8_t* Decoder::decode_time_text(const ValueSlot& slot, const uint8_t* at) {
    const std::string_view text = as_text(read_counted(at));
    check_canonical_iso_time(world_, text);
    store_time(slot, text, text.size());
    return at;
}

// A fraction, or a component of a duration.
uint64_t Decoder::read_time_number(const uint8_t*& at) const {
    const uint64_t size = read_length(at);
    // unsigned_of gathers the octets in 64 bits, so more than 8 cannot be taken.
    if (size == 0 || size > sizeof(uint64_t)) fail(world_, Row::ValueMisencoded);
    return unsigned_of(read_bytes(at, size));
}

char* Decoder::decode_year(TimeShape shape, char* text, const uint8_t*& at) const {
    const uint64_t size = read_length(at);
    if (size == 0 || size > kLongestYear) fail(world_, Row::ValueMisencoded);
    const int64_t year = signed_of(read_bytes(at, size));
    // With kAnyYear the sign is always written and the range is left open: -44 becomes -0044.
    // Without it only 0 to 9999 pass, and no sign is written.
    if (shape.has(kAnyYear))
        *text++ = year < 0 ? '-' : '+';
    else if (year < 0 || year > 9999)
        fail(world_, Row::YearOutOfRange, year);
    return put_number(text, static_cast<uint64_t>(std::abs(year)), 4);
}

char* Decoder::decode_difference(char* text, const uint8_t*& at) const {
    const int64_t difference = signed_of(read_bytes(at, 2));
    // Two signed octets hold the minutes: -330 becomes -05:30, while 120 becomes +02 without
    // minutes.
    const auto minutes = static_cast<uint64_t>(std::abs(difference));
    *text++ = difference < 0 ? '-' : '+';
    text = put_number(text, minutes / 60, 2);
    if (minutes % 60 == 0) return text;
    *text++ = ':';
    return put_digits(text, 2, minutes % 60);
}

const uint8_t* Decoder::decode_time_fields(const ValueSlot& slot, const uint8_t* at) {
    const TimeShape shape = time_shape(slot.type.record());
    if (!shape.fields) return decode_time_text(slot, at);
    const uint8_t* const start = at;

    // The longest text beside the fraction: it has a year of four octets, and -32768 minutes, the
    // least that decode_difference can read, as -546:08.
    constexpr size_t kBesideFraction = sizeof "-2147483648-12-31T24:59:60.-546:08", kUsualDigits = 20;
    // 0 stands for no fraction, so a type with a fraction gets at least one digit.
    const size_t digits = shape.has(kFractionField) ? std::max(fraction_digits(slot.type), 1u) : 0;
    char usual[kBesideFraction + kUsualDigits];
    char* const text =
        digits <= kUsualDigits ? usual : static_cast<char*>(work_room(world_, kBesideFraction + digits));

    // The text is written in the order in which the fields are read, so one walk does both: year,
    // fields of one octet, fraction, difference. The Z comes from the type and takes nothing from
    // the input.
    char* end = shape.has(kYearField) ? decode_year(shape, text, at) : text;
    for (const OctetField& field : kOctetFields) {
        if (!shape.has(field.field)) continue;
        const uint8_t number = read_char(at);
        if (number < field.least || number > field.most) fail(world_, field.outOfRange, number);
        if (has_separator(field, shape)) *end++ = field.separator;
        end = put_digits(end, 2, number);
    }
    if (digits) {
        const uint64_t fraction = read_time_number(at);
        // The number has lost its leading zeros and put_digits adds them again: with 3 digits, 5
        // becomes .005, while 1234 is refused.
        if (digit_count(fraction) > digits) fail(world_, Row::ValueMisencoded);
        *end++ = '.';
        end = put_digits(end, digits, fraction);
    }
    if (shape.has(kUtcField)) *end++ = 'Z';
    if (shape.has(kDifferenceField)) end = decode_difference(end, at);
    store_time(slot, {text, end}, static_cast<uint64_t>(at - start));
    return at;
}

const uint8_t* Decoder::decode_duration(const ValueSlot& slot, const uint8_t* at) {
    const uint8_t* const start = at;
    IsoTime time{.form = TimeForm::Duration};
    TimeDuration& duration = time.duration;
    const uint8_t presence = read_char(at);
    // The presence bits go into the flags as they are, so the test of kDurationFraction below also
    // asks what the input announced.
    duration.flags = uint32_t{presence} << kDurationPresenceShift;
    for (size_t i = 0; i < std::size(kDurationComponents); ++i) {
        if (!bit_at(&presence, i)) continue;
        const uint64_t number = read_time_number(at);
        // Up to 8 octets are read, but a component has 32 bits: without this test 4294967296 would
        // be stored as 0.
        if (number > UINT32_MAX) fail(world_, Row::UnsignedIntegerTooLong, number);
        duration.*kDurationComponents[i] = static_cast<uint32_t>(number);
    }
    if (duration.flags & kDurationFraction) {
        const uint64_t digits = read_time_number(at);
        // Tested before the number is narrowed to 32 bits; it also keeps the fraction within the
        // buffer `text`.
        if (digits > kMostDurationDigits) fail(world_, Row::UnsignedIntegerTooLong, digits);
        duration.fractionDigits = std::max(static_cast<uint32_t>(digits), 1u);
        duration.fraction = read_time_number(at);
        if (digit_count(duration.fraction) > duration.fractionDigits) fail(world_, Row::ValueMisencoded);
    }
    if (!is_valid(time) || needless_zeros(duration)) fail(world_, Row::DurationMisencoded);

    // Each component has up to ten digits; the NUL that its sizeof counts makes room for the
    // letter behind them.
    char text[sizeof "PT." + 6 * sizeof "4294967295" + kMostDurationDigits];
    store_time(slot, {text, put_iso_time(text, time)}, static_cast<uint64_t>(at - start));
    return at;
}

}  // namespace qorvun::oer
