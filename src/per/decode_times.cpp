// UTCTime and GeneralizedTime travel as texts. The text of a TIME type is put together from numbers (X.691
// 32): its kind names a layout, and there is one reader for each field.
#include <cstdlib>

#include "codec/handlers.h"
#include "codec/string_sink.h"
#include "core/memory/work_text.h"
#include "per/decoder.h"
#include "per/time_fields.h"
#include "values/decimal_fields.h"
#include "values/time/time_checks.h"
#include "values/time/useful_time.h"

namespace qorvun::per {

namespace {

// Turns the bits of PER time values into what the program stores: a string for a TIME type, a
// TimeStruct for UTCTime and GeneralizedTime. For the string, decode_iso_time runs one TimeReader,
// whose read() settles the layout and then appends field after field to a work text while a shared
// position moves on, so the reads must keep the order of the bits. decode_useful_time collects the
// characters themselves in a small buffer, scans them and converts the result. Input that breaks a
// rule ends the call through fail().
constexpr uint64_t kMostFractionDigits = 20;

// A field is written as it was read when it fits its digits, whatever the calendar says.
class TimeReader {
public:
    TimeReader(World& world, BitReader& in, const TypeRef& type, WorkText& text, Bit at)
        : world_(world),
          in_(in),
          kinds_(time_kinds(type.record())),
          fractionDigits_(fraction_digits(type)),
          aligned_(is_aligned(world)),
          text_(text),
          at_(at) {}

    Bit read() {
        // A mixed type leaves the layout to the input, so its selector has to be read before
        // anything else. Other types have a fixed layout and spend no bits on it.
        const TimeLayout& layout = layout_of(is_mixed() ? read_selector() : kinds_.whole);
        if (layout.first == TimePiece::None) fail(world_, Row::NotImplemented);
        if (layout.recurring) read_recurrence();
        if (layout.fields)
            read_fields(layout);
        else
            read_piece(layout.first);
        // The second half of an interval follows directly in the bits; the slash exists in the
        // text alone.
        if (layout.second != TimePiece::None) {
            text_.add("/");
            read_piece(layout.second);
        }
        return at_;
    }

private:
    bool is_mixed() const { return kinds_.whole == TimeKind::Mixed; }
    [[noreturn]] void refuse() const { fail(world_, Row::TimeOutOfRange); }
    uint64_t read_bits(unsigned bits) { return in_.read(at_, bits); }

    // With zeros in front up to `digits`.
    void add_number(uint64_t number, uint64_t digits = 1) {
        // The greatest uint64_t has 20 digits.
        char room[20];
        const std::string_view written(room, put_number(room, number));
        // 7 with two digits becomes 07. A longer number is written whole, so a limit on the width
        // is for the caller to check.
        if (digits > written.size()) text_.add(digits - written.size(), '0');
        text_.add(written);
    }

    // INTEGER (least..greatest, ...)
    int64_t read_probably_small(uint64_t least, uint64_t greatest) {
        // A set bit announces an integer without bounds, so callers must check sign and size.
        // Otherwise the offset counts from `least`: for 1..3, an offset of 2 gives 3.
        if (read_bits(1)) return in_.read_unconstrained(at_);
        return static_cast<int64_t>(least + in_.read_offset(at_, Range::of(greatest - least, aligned_)));
    }

    // ---- the mixed form

    TimeKind read_kind(unsigned bits, TimeKind first, unsigned count) {
        const uint64_t selector = read_bits(bits);
        // The bits can hold more than `count` selectors. With five kinds in three bits, 5 to 7
        // would name a kind outside the group.
        if (selector >= count) refuse();
        return static_cast<TimeKind>(static_cast<unsigned>(first) + selector);
    }

    uint64_t read_digit_count() {
        const uint64_t offset = in_.read_semi_constrained(at_);
        // Offset 0 stands for one digit, so 19 is the last that passes and gives 20.
        if (offset >= kMostFractionDigits) refuse();
        return offset + 1;
    }

    TimeKind read_selector() {
        const TimeKind kind = read_kind(kSelectorBits, TimeKind::Century, kTimeKindCount - 1);
        if (layout_of(kind).has(kFractionField)) fractionDigits_ = read_digit_count();
        return kind;
    }

    TimeKind decode_date_type() {
        // Relies on the order of the enumerators: the date kinds run from Century up to Hours, the
        // time kinds from there up to DateTime.
        return read_kind(kDateFormBits, TimeKind::Century, distance(TimeKind::Century, TimeKind::Hours));
    }

    TimeKind decode_time_type() {
        // Unlike in read_selector, the count stands before the selector, behind a bit that tells
        // whether it is there. The 0 also wipes the count left by an earlier time, such as the
        // start of an interval.
        fractionDigits_ = read_bits(1) ? read_digit_count() : 0;
        return read_kind(kTimeFormBits, TimeKind::Hours, distance(TimeKind::Hours, TimeKind::DateTime));
    }

    // ---- pieces

    void read_piece(TimePiece piece) {
        if (piece == TimePiece::Duration) return read_duration();
        // DateTime passes both this line and the last one, with the T in between. In the mixed
        // form each half brings its own selector.
        if (piece != TimePiece::Time) read_fields(layout_of(is_mixed() ? decode_date_type() : kinds_.date));
        if (piece == TimePiece::DateTime) text_.add("T");
        if (piece != TimePiece::Date) read_fields(layout_of(is_mixed() ? decode_time_type() : kinds_.time));
    }

    void read_fields(const TimeLayout& layout) {
        if (!layout.fields) fail(world_, Row::NotImplemented);
        if (layout.has(kCenturyField)) read_century(layout.has(kAnyYear));
        if (layout.has(kYearField)) {
            if (layout.has(kAnyYear))
                read_signed(4, Row::YearOutOfRange);
            else
                read_year();
        }
        for_each_small_field(layout, [this](const SmallTimeField& field) {
            const uint64_t value = field.least + in_.read_offset(at_, field.range(aligned_));
            // The offset may lie beyond the range, so the digits decide: in a two-digit field 99
            // passes and 100 is refused.
            if (digit_count(value) > field.digits) fail(world_, field.outOfRange, value);
            text_.add(field.prefix);
            add_number(value, field.digits);
        });
        if (layout.has(kFractionField)) read_fraction(fractionDigits_, 0);
        if (layout.has(kUtcField)) text_.add("Z");
        if (layout.has(kDifferenceField)) read_difference();
    }

    // ---- fields

    void read_signed(unsigned digits, Row outOfRange) {
        const int64_t number = in_.read_unconstrained(at_);
        // Has to come before std::abs, which has no result for the least int64_t. The sign is
        // written even for zero, and -44 in four digits becomes -0044.
        if (number < kLeastYear || number > kGreatestYear) fail(world_, outOfRange, number);
        text_.add(number < 0 ? "-" : "+");
        add_number(static_cast<uint64_t>(std::abs(number)), digits);
    }

    void read_century(bool isAny) {
        if (isAny) {
            read_signed(2, Row::CenturyOutOfRange);
        } else {
            const uint64_t century = read_bits(7);
            // Seven bits reach up to 127, which would take a third digit.
            if (century > 99) fail(world_, Row::CenturyOutOfRange, century);
            add_number(century, 2);
        }
        text_.add("C");
    }

    void read_year() {
        const uint64_t choice = read_bits(2);
        int64_t year;
        // A choice inside the table is followed by an offset from the start of that range, another
        // by the year as an integer without bounds. The check below serves both and keeps the year
        // to four digits.
        if (choice < std::size(kYearRanges)) {
            const YearRange& range = kYearRanges[choice];
            year = range.first + static_cast<int64_t>(in_.read_offset(at_, Range::of(range.span, aligned_)));
        } else {
            year = in_.read_unconstrained(at_);
        }
        if (year < 0 || year > 9999) fail(world_, Row::YearOutOfRange, year);
        add_number(static_cast<uint64_t>(year), 4);
    }

    // Without a count of digits it has as many as it needs.
    void read_fraction(uint64_t digits, uint64_t least) {
        const int64_t value = read_probably_small(least, kGreatestRootFraction);
        // With three digits, 5 becomes .005 and 1000 is refused; with `digits` 0, 5 becomes .5.
        if (value < 0 || (digits && digit_count(static_cast<uint64_t>(value)) > digits)) refuse();
        text_.add(".");
        add_number(static_cast<uint64_t>(value), digits);
    }

    void read_difference() {
        // The bit for the minutes leads, although they come last. They are sent less one: 1 0 0101
        // 011101 gives +05:30.
        const bool hasMinutes = read_bits(1);
        text_.add(read_bits(1) ? "-" : "+");
        add_number(read_bits(4), 2);
        if (!hasMinutes) return;
        text_.add(":");
        add_number(read_bits(6) + 1, 2);
    }

    void read_recurrence() {
        text_.add("R");
        // Without a count the text is just R/, with a count of 5 it is R5/.
        if (read_bits(1)) {
            const int64_t count = in_.read_unconstrained(at_);
            if (count < 0) fail(world_, Row::ValueRangeSigned, count);
            add_number(static_cast<uint64_t>(count));
        }
        text_.add("/");
    }

    uint64_t read_duration_number(uint64_t least, uint64_t greatestInRoot, uint64_t greatest) {
        // A negative number turns into a huge one here, so the single comparison below refuses it
        // too.
        const auto value = static_cast<uint64_t>(read_probably_small(least, greatestInRoot));
        if (value > greatest) fail(world_, Row::IntegerTooLong, value);
        return value;
    }

    void read_duration() {
        constexpr unsigned kFirst = 0x40, kWeeks = 0x10, kOfTime = 0x07;
        uint64_t left = read_bits(7);
        const bool hasFraction = read_bits(1);
        // A duration needs at least one component, and weeks can't be combined with others.
        if (left == 0 || (left & kWeeks && left != kWeeks)) fail(world_, Row::DurationMisencoded);
        text_.add("P");
        unsigned flag = 2 * kFirst;
        for (const DurationComponent& component : kDurationComponents) {
            flag /= 2;
            // This is flag 4, the first of the three for the time part. Earlier flags are cleared
            // by now, so whatever is left belongs behind the T: 0x24 gives P, one component, T,
            // one component.
            if (flag == (kOfTime + 1) / 2 && left) text_.add("T");
            if (!(left & flag)) continue;
            // Cleared before the value is read, so that an empty `left` marks the last component,
            // the one that may be zero or carry a fraction.
            left &= ~flag;
            const uint64_t value = read_duration_number(0, component.greatestInRoot, INT32_MAX);
            if (value == 0 && left) fail(world_, Row::DurationMisencoded);
            add_number(value);
            if (hasFraction && !left)
                read_fraction(read_duration_number(1, 3, kMostFractionDigits),
                              is_set(world_, kFractionFromOne));
            text_.add(1, component.letter);
        }
    }

    World& world_;
    BitReader& in_;
    const TimeKinds kinds_;
    uint64_t fractionDigits_;  // of the type; in the mixed form, of the time at hand
    const bool aligned_;
    WorkText& text_;
    Bit at_;
};

// X.690 11.7 and 11.8, except that a GeneralizedTime may have a difference from UTC.
bool is_strict(const ScannedTime& scanned, TimeType type) {
    ScannedTime inUtc = scanned;
    // On the copy, a difference passes as Z, so that the remaining rules can still be checked.
    if (type == TimeType::Generalized && (scanned.zone == '+' || scanned.zone == '-')) inUtc.zone = 'Z';
    return qorvun::is_canonical(inUtc);
}

}  // namespace

Bit Decoder::decode_iso_time(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    call_handler(world_, world_.handlers.perTimeDecodeHandlers,
                 static_cast<unsigned>(time_kinds(*plan.type).whole), world_.record);
    // Taken before the text is begun, so that the release below covers it.
    const WorkMark scratch = world_.work.mark;
    WorkText text(world_);
    const Bit end = TimeReader(world_, *this, type_of(plan), text, at).read();
    // The length is known only once all fields are read; it is checked before the string gets its
    // memory.
    check_room(plan, place, text.size());
    memcpy(new_string(world_, slot_of(plan, place), text.size()), text.c_str(), text.size());
    if (trace_)
        trace_.value({end - at, false}, trace_characters(world_, text.c_str(), text.size()));
    else
        release_work(world_, scratch);
    return end;
}

Bit Decoder::decode_useful_time(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const bool inOlderForm = is_set_in_basic(world_, kOctetTimesAndIndexes);
    const uint64_t size =
        inOlderForm ? kShortestOlderTime + read_offset(at, kOlderTimeLengths) : read_length(at).count;
    char room[31];
    // Must precede the loop, which writes `size` characters into `room`.
    if (size > sizeof room) fail(world_, Row::ValueMisencoded);
    // Noted before align() moves the position past the padding.
    lengthEnd_ = at;
    align(at);
    for (uint64_t i = 0; i < size; ++i)
        room[i] = static_cast<char>(read(at, alignMask_ || inOlderForm ? 8 : 7));

    const TimeType type = time_type_of(type_of(plan));
    const ScannedTime scanned = scan_time({room, size}, type);
    // An incomplete time is refused under all rules, a merely unusual spelling under the canonical
    // ones.
    if (!is_whole(scanned, type) || (canonical_ && !is_strict(scanned, type)))
        fail(world_, Row::ValueMisencoded);
    const TimeStruct time = decoded_time(world_, scanned, type, !(world_.mode.callFlags & NOCONSTRAIN));
    store(own_place(plan, place), time);
    if (trace_) trace_.value(TracedSize::in_octets(size), trace_characters(world_, room, size));
    return at;
}

}  // namespace qorvun::per
