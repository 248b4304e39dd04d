// UTCTime and GeneralizedTime travel as texts. The text of a TIME type is cut into numbers (X.691 32): its
// kind names a layout, and there is one writer for each field.
#include "codec/handlers.h"
#include "per/encoder.h"
#include "per/time_fields.h"
#include "values/decimal_fields.h"
#include "values/time/iso_time.h"
#include "values/time/time_checks.h"

namespace qorvun::per {

namespace {

// Writes time values as PER bits: ISO 8601 texts as numeric fields, UTCTime and GeneralizedTime as
// a counted run of characters. For the former, encode_iso_time makes one TimeWriter for each
// value, which eats its text from the front while its bit position moves on, so the writers must
// run in the order of the text. When the type fixes the layout, the text merely has to match it.
// In the mixed form the text is scanned ahead without being consumed, and the choice found goes
// out before the fields it describes. Text that doesn't fit the layout, or is left over at the
// end, fails the encoding.
constexpr std::string_view::size_type npos = std::string_view::npos;

bool has_sign(std::string_view text) {
    return text.starts_with('+') || text.starts_with('-');
}

// ---- which kind a text of the mixed form has

TimePiece piece_of(std::string_view text) {
    // This test comes first because a duration can hold a T too, as in P1DT2H, and would pass for
    // a date with a time.
    if (text.starts_with('P')) return TimePiece::Duration;
    if (text.find('T') != npos) return TimePiece::DateTime;
    // A time starts with a short run of digits, as in 12:30. The C is needed for a century such as
    // 19C, whose two digits would otherwise make it a time.
    const bool isDate = has_sign(text) || digit_run(text) > 3 || text.find('C') != npos;
    return isDate ? TimePiece::Date : TimePiece::Time;
}

// The fields of the date that the text begins with.
unsigned date_fields(std::string_view text) {
    const bool isSigned = has_sign(text);
    text.remove_prefix(isSigned);
    const size_t digits = digit_run(text);
    // A sign or a fifth digit calls for the form without a fixed range of years: 2024 stays plain,
    // +2024 and 12024 don't.
    const unsigned any = isSigned || digits > 4 ? kAnyYear : 0;
    text.remove_prefix(digits);
    if (text.starts_with('C')) return any | kCenturyField;
    if (!take(text, '-')) return any | kYearField;
    const unsigned middle = take(text, 'W') ? kWeekField : kMonthField;
    // Three digits right after the hyphen are a day of the year: 2024-123 has a year and a day but
    // no month. With a W the run is a week, and this test is passed over.
    if (middle == kMonthField && digit_run(text) == 3) return any | kYearField | kDayField;
    return any | kYearField | middle | (text.substr(digit_run(text)).starts_with('-') ? kDayField : 0);
}

// The same of a time; also counts the digits of its fraction.
unsigned time_fields(std::string_view text, uint64_t& fractionDigits) {
    unsigned fields = kHourField;
    text.remove_prefix(digit_run(text));
    // A missing colon leaves the text as it was, so the second try fails as well, and seconds are
    // never found without minutes.
    for (const unsigned field : {kMinuteField, kSecondField})
        if (take(text, ':')) {
            fields |= field;
            text.remove_prefix(digit_run(text));
        }
    // The fraction belongs to whichever field came last: 12.5 gives hours and a fraction, 12:30,5
    // gives minutes too. With no fraction, the caller's digit count keeps its old value.
    if (take(text, '.') || take(text, ',')) {
        fields |= kFractionField;
        fractionDigits = digit_run(text);
        text.remove_prefix(fractionDigits);
    }
    return fields | (text.starts_with('Z') ? kUtcField : has_sign(text) ? kDifferenceField : 0);
}

class TimeWriter {
public:
    // Keeps references and a view of the text, so the world, the output and the characters must
    // outlive the writer. It serves one value, since writing uses up the text.
    TimeWriter(World& world, BitWriter& out, const TypeRef& type, std::string_view text, Bit at)
        : world_(world),
          out_(out),
          kinds_(time_kinds(type.record())),
          fractionDigits_(fraction_digits(type)),
          aligned_(is_aligned(world)),
          text_(text),
          at_(at) {}

    Bit write() {
        // In the mixed form put_selector also writes bits, so nothing else may be put before this
        // line.
        const TimeLayout& layout = layout_of(is_mixed() ? put_selector() : kinds_.whole);
        if (layout.first == TimePiece::None) fail(world_, Row::NotImplemented);
        if (layout.recurring) put_recurrence();
        // A layout with fields of its own is a lone date or time whose form is settled already.
        // The others go piece by piece, and put_part settles the form of each part.
        if (layout.fields)
            put_fields(layout);
        else
            put_piece(layout.first);
        if (layout.second != TimePiece::None) {
            expect('/');
            // X.680 38.3: an end may leave out the time difference that its start has.
            if (layout.second == layout.first) startDifference_ = lastDifference_;
            put_piece(layout.second);
        }
        // Catches what no field has claimed, such as a third digit of the last field or a second
        // solidus.
        if (!text_.empty()) refuse();
        return at_;
    }

private:
    struct Difference {
        bool isNegative;
        unsigned hours, minutes;
    };

    bool is_mixed() const { return kinds_.whole == TimeKind::Mixed; }
    [[noreturn]] void refuse() const { fail(world_, Row::TimeOutOfRange); }
    void expect(char character) {
        if (!take(text_, character)) refuse();
    }
    unsigned take_field(unsigned digits) {
        unsigned value;
        if (!take_digits(text_, digits, value)) refuse();
        return value;
    }
    void put(uint64_t value, unsigned bits) { at_ = out_.put(at_, value, bits); }

    // INTEGER (least..greatest, ...)
    void encode_probably_small_integer(int64_t value, uint64_t least, uint64_t greatest) {
        // Unsigned subtraction lets one comparison test both ends, because a value below the least
        // wraps to a huge offset. For 1..3, the value 2 gives bit 0 and offset 1; the value 0
        // wraps, gives bit 1 and goes out unconstrained.
        const uint64_t offset = static_cast<uint64_t>(value) - least;
        put(offset > greatest - least, 1);
        at_ = offset > greatest - least ? out_.put_unconstrained(at_, value)
                                        : out_.put_offset(at_, Range::of(greatest - least, aligned_), offset);
    }

    // ---- the mixed form

    template <class Matches>
    TimeKind find_kind(Matches matches) const {
        const auto found = std::ranges::find_if(kTimeLayouts, matches);
        if (found == kTimeLayouts.end()) refuse();
        // The index in the table is the kind, so kTimeLayouts must keep the order of TimeKind.
        return static_cast<TimeKind>(found - kTimeLayouts.begin());
    }

    // Of the date or the time that comes next.
    TimeKind kind_of(TimePiece piece) {
        // Scanning a time also sets fractionDigits_, which encode_numberOfdigits and put_fraction
        // rely on afterwards.
        unsigned fields = piece == TimePiece::Date ? date_fields(text_) : time_fields(text_, fractionDigits_);
        // For 12:00+01:00/14:00 the end is given the difference field too, so that the kind found
        // for it has one and put_difference repeats +01:00. An end with Z states its own zone and
        // is left alone.
        if (piece == TimePiece::Time && startDifference_ && !(fields & kUtcField)) fields |= kDifferenceField;
        return find_kind([&](const TimeLayout& layout) { return layout.fields == fields; });
    }

    void encode_numberOfdigits() {
        // A point with no digits behind it gets here with a count of zero, which would wrap when
        // one is taken off. Three digits go out as 2.
        if (fractionDigits_ == 0) refuse();
        at_ = out_.put_semi_constrained(at_, fractionDigits_ - 1);
    }

    TimeKind put_selector() {
        const bool recurring = text_.starts_with('R');
        // Looks past the recurrence, which is still unread. Without a solidus npos + 1 is 0 and
        // the scan starts at the R; put_recurrence then refuses the text for want of the solidus.
        const std::string_view pieces = text_.substr(recurring ? text_.find('/') + 1 : 0);
        const size_t solidus = pieces.find('/');
        const TimePiece first = piece_of(pieces.substr(0, solidus));
        TimePiece second = solidus == npos ? TimePiece::None : piece_of(pieces.substr(solidus + 1));
        // When neither side is a duration, the end is read in the form of the start. A duration on
        // either side stays as found, so P1D/2024-05-01 is a duration and then a date.
        if (first != TimePiece::Duration && second != TimePiece::Duration && second != TimePiece::None)
            second = first;

        // A lone date or time has a kind for its exact set of fields, so the fields are looked at.
        // For the other shapes the pieces and the recurrence are enough.
        const bool standsAlone = !recurring && second == TimePiece::None && first <= TimePiece::Time;
        const TimeKind kind = standsAlone ? kind_of(first) : find_kind([&](const TimeLayout& layout) {
            return layout.first == first && layout.second == second && layout.recurring == recurring;
        });
        put(distance(TimeKind::Century, kind), kSelectorBits);
        // The digit count stands between the selector and the fields, as a reader needs it before
        // the fraction.
        if (layout_of(kind).has(kFractionField)) encode_numberOfdigits();
        return kind;
    }

    // ---- pieces

    void put_piece(TimePiece piece) {
        // A date with a time passes through both put_part calls below, with the T between them; a
        // plain date or time passes through one.
        if (piece == TimePiece::Duration) return put_duration();
        if (piece != TimePiece::Time) put_part(TimePiece::Date);
        if (piece == TimePiece::DateTime) expect('T');
        if (piece != TimePiece::Date) put_part(TimePiece::Time);
    }

    void put_part(TimePiece piece) {
        const bool isDate = piece == TimePiece::Date;
        // A type of fixed form needs no bits for the choice, as both sides know it. In the mixed
        // form the choice is read off the text and written ahead of the fields.
        const TimeKind kind = is_mixed() ? kind_of(piece) : isDate ? kinds_.date : kinds_.time;
        const TimeLayout& layout = layout_of(kind);
        if (!layout.fields) fail(world_, Row::NotImplemented);
        if (is_mixed() && isDate) {
            put(distance(TimeKind::Century, kind), kDateFormBits);
        } else if (is_mixed()) {
            put(layout.has(kFractionField), 1);
            if (layout.has(kFractionField)) encode_numberOfdigits();
            put(distance(TimeKind::Hours, kind), kTimeFormBits);
        }
        put_fields(layout);
    }

    void put_fields(const TimeLayout& layout) {
        if (layout.has(kCenturyField)) put_century(layout.has(kAnyYear));
        if (layout.has(kYearField)) put_year(layout.has(kAnyYear));
        for_each_small_field(layout, [this](const SmallTimeField& field) {
            // The prefix is matched in the text but costs no bits, since the layout implies it.
            for (const char* character = field.prefix; *character; ++character) expect(*character);
            const unsigned value = take_field(field.digits);
            // Checked before the subtraction below, where a value under the least would wrap.
            if (value < field.least || value > field.greatest) fail(world_, field.outOfRange, value);
            at_ = out_.put_offset(at_, field.range(aligned_), value - field.least);
        });
        if (layout.has(kFractionField)) put_fraction();
        if (layout.has(kUtcField)) expect('Z');
        if (layout.has(kDifferenceField)) put_difference();
    }

    // ---- fields

    // A sign, if any, and between `least` and `most` digits.
    int64_t take_signed(size_t least, size_t most, Row row) {
        const bool isNegative = text_.starts_with('-');
        text_.remove_prefix(has_sign(text_));
        // Counted before the number is taken, because the value can't tell 0099 from 99, and a
        // year needs at least four digits.
        const size_t digits = digit_run(text_);
        uint32_t magnitude = 0;
        const bool isNumber = take_number(text_, magnitude);
        const int64_t number = isNegative ? -int64_t{magnitude} : int64_t{magnitude};
        if (!isNumber || digits < least || digits > most || number < kLeastYear || number > kGreatestYear)
            fail(world_, row, number);
        return number;
    }

    void put_century(bool isAny) {
        if (isAny) {
            const int64_t century = take_signed(2, npos, Row::CenturyOutOfRange);
            if (!take(text_, 'C')) fail(world_, Row::CenturyOutOfRange, century);
            at_ = out_.put_unconstrained(at_, century);
        } else {
            // Two digits are at most 99 and fit in seven bits: 19C goes out as 0010011.
            put(take_field(2), 7);
            expect('C');
        }
    }

    void put_year(bool isAny) {
        const int64_t year = take_signed(4, isAny ? npos : 4, Row::YearOutOfRange);
        if (!isAny) {
            // The index of the range goes out in two bits, followed by the offset in it. A year
            // before the first one of a range wraps to a large offset and fails the same
            // comparison as one behind its end.
            for (const YearRange& range : kYearRanges)
                if (const auto offset = static_cast<uint64_t>(year - range.first); offset <= range.span) {
                    put(static_cast<uint64_t>(&range - kYearRanges), 2);
                    at_ = out_.put_offset(at_, Range::of(range.span, aligned_), offset);
                    return;
                }
            // The index one past the last range says that an unconstrained number follows. With
            // two bits for it, the table can have three ranges at most.
            put(std::size(kYearRanges), 2);
        }
        at_ = out_.put_unconstrained(at_, year);
    }

    void put_fraction() {
        uint64_t value;
        // The digits are put as a whole number, and their count, known from the type or written
        // earlier, restores the leading zeros: .025 goes out as 25 with a count of three.
        if (!(take(text_, '.') || take(text_, ',')) || !take_digits(text_, fractionDigits_, value) ||
            value > INT64_MAX)
            refuse();
        encode_probably_small_integer(static_cast<int64_t>(value), 0, kGreatestRootFraction);
    }

    Difference take_difference() {
        // No sign is allowed just for an end whose start had a difference, which is then taken
        // over.
        if (!has_sign(text_)) return startDifference_ ? *startDifference_ : (refuse(), Difference{});
        Difference difference{text_[0] == '-', 0, 0};
        text_.remove_prefix(1);
        difference.hours = take_field(2);
        // The hours are put in four bits, which hold 15 at most.
        if (difference.hours >= 16)
            fail(world_, Row::HourOutOfRange, (difference.isNegative ? -1 : 1) * int64_t{difference.hours});
        if (take(text_, ':')) difference.minutes = take_field(2);
        if (difference.minutes >= 60) fail(world_, Row::MinuteOutOfRange, difference.minutes);
        return difference;
    }

    void put_difference() {
        // Remembered so that write can hand it to the end of an interval. -05:30 becomes 1, 1,
        // 0101 and 011101: minutes present, negative, 5, and 30 less one. +01 becomes 0, 0 and
        // 0001.
        const auto [isNegative, hours, minutes] = *(lastDifference_ = take_difference());
        put(minutes != 0, 1);
        put(isNegative, 1);
        put(hours, 4);
        if (minutes) put(minutes - 1, 6);
    }

    void put_recurrence() {
        expect('R');
        uint64_t count = 0;
        const bool hasCount = digit_run(text_) > 0;
        // A leading zero is refused, and with it a count of 0. The upper limit keeps the cast
        // below from turning negative. R5/ gives bit 1 and the number 5, R/ just bit 0.
        if (hasCount && (text_[0] == '0' || !take_number(text_, count) || count > INT64_MAX)) refuse();
        expect('/');
        put(hasCount, 1);
        if (hasCount) at_ = out_.put_unconstrained(at_, static_cast<int64_t>(count));
    }

    void put_duration() {
        TimeDuration duration;
        if (!take_duration(text_, duration)) refuse();
        // Dropped before the flags go out, so that the bits and the components written after them
        // agree.
        const uint32_t flags = duration.flags & ~needless_zeros(duration);
        put(flags >> 24, 8);
        // The mask moves down one bit for each component, absent ones included, so
        // kDurationComponents must follow the order of the flag bits.
        uint32_t flag = kDurationYears;
        for (const DurationComponent& component : kDurationComponents) {
            const uint32_t value = duration.*component.value;
            if (value > INT32_MAX) fail(world_, Row::IntegerTooLong, static_cast<int32_t>(value));
            if (flags & flag) encode_probably_small_integer(value, 0, component.greatestInRoot);
            flag >>= 1;
        }
        if (!(flags & kDurationFraction)) return;
        if (duration.fraction > INT64_MAX) fail(world_, Row::IntegerTooLong, duration.fraction);
        encode_probably_small_integer(duration.fractionDigits, 1, 3);
        // With kFractionFromOne the root starts at 1: a fraction in it goes out one lower, and 0
        // wraps into the extension.
        encode_probably_small_integer(static_cast<int64_t>(duration.fraction),
                                      is_set(world_, kFractionFromOne), kGreatestRootFraction);
    }

    World& world_;
    BitWriter& out_;
    const TimeKinds kinds_;
    uint64_t fractionDigits_;  // of the type; in the mixed form, of the time at hand
    const bool aligned_;
    std::string_view text_;  // what is left of it
    Bit at_;
    // The start's difference is set just before the second piece is written; until then a missing
    // difference is an error.
    std::optional<Difference> lastDifference_, startDifference_;
};

}  // namespace

Bit Encoder::encode_iso_time(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    // The handlers are called before the value is read from its place.
    call_handler(world_, world_.handlers.perTimeEncodeHandlers,
                 static_cast<unsigned>(time_kinds(*plan.type).whole), world_.record);
    const StringView stored = contents_of(plan, place);
    const std::string_view text = as_text({stored.octets(), stored.count});
    const Bit end = TimeWriter(world_, *this, type_of(plan), text, at).write();
    if (trace_) trace_.value({end - at, false}, trace_characters(world_, text.data(), text.size()));
    return end;
}

// X.691 10.6.5: as a VisibleString in the canonical form of X.690 11.7 and 11.8.
Bit Encoder::encode_useful_time(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const bool isUtc = type_of(plan).kind() == Kind::UtcTime;
    const TimeStyle style{
        .inUtc = true,
        .dropsZeroSeconds = is_set_in_basic(world_, isUtc ? kNoZeroSecondsUtc : kNoZeroSecondsGeneralized)};
    // The text may lie in this room, which therefore has to last until the trace at the end.
    char room[kLongestTime];
    const std::string_view text = useful_time_text(
        world_, load<TimeStruct>(place), isUtc ? TimeType::Utc : TimeType::Generalized, style, room);

    const bool inOlderForm = is_set_in_basic(world_, kOctetTimesAndIndexes);
    const unsigned bits = aligned_ || inOlderForm ? 8 : 7;
    // The older form counts from its shortest length and aligns before the characters. The
    // subtraction is unsigned, so the text must not be shorter than that.
    at = inOlderForm ? align(put_offset(at, kOlderTimeLengths, text.size() - kShortestOlderTime))
                     : put_length(at, text.size());
    for (const uint8_t character : as_octets(text)) at = put(at, character, bits);
    // A text of 13 characters such as 240501123000Z takes 91 bits at seven each and 104 at eight.
    if (trace_) trace_.value({bits * text.size(), true}, trace_characters(world_, text.data(), text.size()));
    return at;
}

}  // namespace qorvun::per
