// One scanner reads every decimal text. Its two callers differ in where they allow blanks and in what they
// call a fault.
#include "values/real/decimal_real.h"

#include <charconv>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "values/decimal_fields.h"

namespace qorvun {
namespace {

// What one pass over a text found, without a verdict: fault_of and zeq_decimalReal judge the same
// flags differently. `real` is filled as far as possible even when the text is faulty.
struct Scan {
    DecimalReal real;
    bool mantissaDigits = false;
    bool mark = false;
    bool exponent = false;
    bool exponentSign = false;
    bool exponentDigits = false;
    bool exponentOverflow = false;
    bool complete = false;  // nothing follows the number
};

// Sets apart the significant digits of "00012.3400".
void take_mantissa(std::string_view mantissa, Scan& scan) {
    // Without a mark this is the length of the text, as if one stood behind the last digit. In the
    // example `mark` is 5, `first` 3 and `end` 8, which gives head "12", tail "34" and exponent 5
    // - 3 - 1 = 1.
    const size_t mark = std::min(mantissa.find_first_of(".,"), mantissa.size());
    scan.mark = mark < mantissa.size();
    scan.mantissaDigits = mantissa.size() > size_t{scan.mark};

    const size_t first = mantissa.find_first_not_of("0.,");
    // Zero keeps empty views, but an exponent written behind it is still added later.
    if (first == mantissa.npos) return;
    const size_t end = mantissa.find_last_not_of("0.,") + 1;
    DecimalReal& real = scan.real;
    if (first < mark) {
        real.head = mantissa.substr(first, std::min(mark, end) - first);
        if (end > mark) real.tail = mantissa.substr(mark + 1, end - mark - 1);
        real.exponent = static_cast<int64_t>(mark - first) - 1;
    } else {
        // The zeros behind the mark are skipped and counted: "0.005" has mark 1 and first 4, hence
        // tail "5" and exponent -3.
        real.tail = mantissa.substr(first, end - first);
        real.exponent = -static_cast<int64_t>(first - mark);
    }
}

// Far enough from the limits of 64 bits that the length of a text can be added or subtracted.
constexpr int64_t kLargestExponent = std::numeric_limits<int64_t>::max() / 2;

// Adds to the exponent that take_mantissa has set, so it must run after it. `digits` must not be
// empty, or the failed conversion would count as an overflow.
void take_exponent(std::string_view digits, bool negative, Scan& scan) {
    int64_t written = 0;
    const std::errc error = std::from_chars(digits.data(), digits.data() + digits.size(), written).ec;
    // An overflow leaves `written` at 0, so the limit is put in by hand: the number stays far too
    // large or far too small.
    if (error != std::errc{} || written > kLargestExponent) {
        written = kLargestExponent;
        scan.exponentOverflow = true;
    }
    scan.real.exponent += negative ? -written : written;
}

enum class Blanks { Leading, Anywhere };

// Each step cuts what it has read off the front of `text`. Nothing stops the scan early: what
// can't be read stays in `text` and leaves `complete` false, like the second mark of "1.2.3".
Scan scan_decimal(std::string_view text, Blanks blanks) {
    Scan scan;
    const auto skip_inner_blanks = [&] {
        if (blanks == Blanks::Anywhere) skip_blanks(text);
    };
    const auto take_sign = [&](bool& negative) {
        negative = text.starts_with('-');
        if (!take(text, '-') && !take(text, '+')) return false;
        skip_inner_blanks();
        return true;
    };
    const auto take_digit_run = [&] {
        const std::string_view digits = text.substr(0, digit_run(text));
        text.remove_prefix(digits.size());
        return digits;
    };

    skip_blanks(text);
    take_sign(scan.real.negative);
    const std::string_view mantissa = text;
    take_digit_run();
    if (take(text, '.') || take(text, ',')) take_digit_run();
    // `mantissa` still starts where the digits did, so the difference in size is their length.
    // This must come before blanks are skipped, or they would be counted in.
    take_mantissa(mantissa.substr(0, mantissa.size() - text.size()), scan);

    skip_inner_blanks();
    if (take(text, 'E') || take(text, 'e')) {
        scan.exponent = true;
        skip_inner_blanks();
        bool negative = false;
        scan.exponentSign = take_sign(negative);
        const std::string_view digits = take_digit_run();
        scan.exponentDigits = !digits.empty();
        if (scan.exponentDigits) take_exponent(digits, negative, scan);
        skip_inner_blanks();
    }
    scan.complete = text.empty();
    return scan;
}

// The order of the tests decides which fault is named when a text has several: an exponent out of
// range comes before characters left over behind it.
RealFault fault_of(const Scan& scan, std::string_view text) {
    if (text.find_first_not_of(' ') == text.npos) return RealFault::Empty;
    if (scan.exponent && !scan.exponentSign && !scan.exponentDigits) {
        return scan.complete ? RealFault::NoExponent : RealFault::Invalid;
    }
    if (scan.exponentOverflow) return RealFault::ExponentTooLong;
    if (!scan.complete) return RealFault::Invalid;
    // "E5" lacks its mantissa, while "." alone is no number at all.
    if (!scan.mantissaDigits) return scan.exponent ? RealFault::NoMantissa : RealFault::Invalid;
    return RealFault::None;
}

// Digits from..from + count of a number, without its decimal mark; zeros when it has no more.
void add_digits(const DecimalReal& real, size_t from, size_t count, TextRoom& text) {
    for (const std::string_view part : {real.head, real.tail}) {
        // With head "12", tail "34", from 1 and count 2, the first round adds "2" and leaves from
        // 0 and count 1; the second adds "3".
        const std::string_view digits = part.substr(std::min(from, part.size()), count);
        text.add(digits);
        from -= std::min(from, part.size());
        count -= digits.size();
    }
    text.add(count, '0');
}

void add_exponent(int64_t exponent, TextRoom& text) {
    text.add('E');
    text.add_number(exponent);
}

void add_positional(const DecimalReal& real, TextRoom& text) {
    const size_t digits = real.digits();
    if (real.exponent < 0) {
        text.add("0.");
        // Exponent -3 takes two zeros before the first digit, as in "0.005".
        text.add(-static_cast<size_t>(real.exponent) - 1, '0');
        add_digits(real, 0, digits, text);
        return;
    }
    // Exponent 1 means two digits before the mark. Where the number has fewer, add_digits fills up
    // with zeros: digit 5 with exponent 2 becomes "500".
    const size_t whole = static_cast<size_t>(real.exponent) + 1;
    add_digits(real, 0, whole, text);
    if (digits > whole) {
        text.add('.');
        add_digits(real, whole, digits - whole, text);
    }
}

std::strong_ordering order_magnitudes(const DecimalReal& a, const DecimalReal& b) {
    // Zero has to be settled first, because its exponent says nothing: "0E9" is below "1". For
    // other numbers the first digit isn't 0, so a larger exponent decides.
    if (a.zero() || b.zero()) return b.zero() <=> a.zero();
    if (a.exponent != b.exponent) return a.exponent <=> b.exponent;
    const auto digit = [](const DecimalReal& real, size_t i) {
        return i < real.head.size() ? real.head[i] : real.tail[i - real.head.size()];
    };
    const size_t common = std::min(a.digits(), b.digits());
    for (size_t i = 0; i < common; ++i) {
        if (digit(a, i) != digit(b, i)) return digit(a, i) <=> digit(b, i);
    }
    // Neither number ends in 0, so the longer one has something more: 1.23 is above 1.2.
    return a.digits() <=> b.digits();
}

// The form of fixed length stays if it reads back, else the shortest one overwrites it. 0.1 gives
// "1.000000000000000e-01", which the scan strips to the single digit 1.
template <std::floating_point Float>
DecimalReal digits_of(Float value, int fractionDigits, std::span<char, kRealTextRoom> room) {
    constexpr auto kForm = std::chars_format::scientific;
    char* const begin = room.data();
    char* const limit = begin + room.size();
    char* end = std::to_chars(begin, limit, static_cast<double>(value), kForm, fractionDigits).ptr;
    // The value keeps its own type here: widened to double, a float would get digits that it
    // doesn't need.
    if (!reads_back({begin, end}, value)) end = std::to_chars(begin, limit, value, kForm).ptr;
    return scan_decimal({begin, end}, Blanks::Leading).real;
}

}  // namespace

Row row_of(RealFault fault) {
    switch (fault) {
        case RealFault::None:
            return Row::NoMessage;
        case RealFault::NoMantissa:
            return Row::MantissaDigitsExpected;
        case RealFault::NoExponent:
            return Row::ExponentDigitsExpected;
        case RealFault::ExponentTooLong:
            return Row::ExponentTooLong;
        default:
            return Row::InvalidDecimalReal;
    }
}

DecimalReal parse_decimal_real(std::string_view text) {
    Scan scan = scan_decimal(text, Blanks::Anywhere);
    // The scan worked on its own view, so `text` is still whole. `fault` has to be looked at
    // before the digits are used.
    scan.real.fault = fault_of(scan, text);
    return scan.real;
}

void write_decimal_real(const DecimalReal& real, RealStyle style, TextRoom& text) {
    const size_t digits = real.digits();
    if (real.negative) text.add('-');
    if (digits == 0) {
        text.add('0');
    } else if (style == RealStyle::Positional) {
        add_positional(real, text);
    } else if (style == RealStyle::Scientific) {
        add_digits(real, 0, 1, text);
        text.add('.');
        // A single digit still gets a fraction, as in "5.0".
        add_digits(real, 1, std::max<size_t>(digits - 1, 1), text);
        add_exponent(real.exponent, text);
    } else {
        // The mark moves behind the last digit: 123.45 has five digits and exponent 2, so 2 - 4 =
        // -2 is written and the text is "12345.E-2".
        const int64_t exponent = real.exponent - static_cast<int64_t>(digits - 1);
        add_digits(real, 0, digits, text);
        text.add('.');
        if (exponent == 0) {
            text.add("E+0");
        } else {
            add_exponent(exponent, text);
        }
    }
}

std::strong_ordering order_reals(const DecimalReal& a, const DecimalReal& b) {
    // false sorts before true, so the swapped operands put the negative number first. Of two
    // negative numbers the one of larger magnitude is lower, hence the exchange in the next step.
    if (a.negative != b.negative) return b.negative <=> a.negative;
    return a.negative ? order_magnitudes(b, a) : order_magnitudes(a, b);
}

// Rewrites the number as an integer with an exponent, 123.45 as "12345E-2", and has the library
// round it. The sign is put on last, which keeps minus zero.
double to_double(const DecimalReal& real) {
    // A number midway between two doubles has at most 767 digits: beyond these it only counts that there are
    // more. Exponents of four digits are out of range already.
    constexpr size_t kDeciding = 768;
    // Bounds the length of the exponent: the 16 characters beyond the digits must hold the extra
    // 1, an exponent as long as "E-10767" and the NUL.
    constexpr int64_t kFar = 9999;
    double magnitude = 0;
    if (!real.zero()) {
        char room[kDeciding + 16];
        TextRoom text(room);
        add_digits(real, 0, std::min(real.digits(), kDeciding), text);
        // The last digit of a number isn't 0, so those left out amount to something, and a 1
        // stands for them.
        if (real.digits() > kDeciding) text.add('1');
        add_exponent(std::clamp(real.exponent, -kFar, kFar) - static_cast<int64_t>(text.size() - 1), text);
        if (std::from_chars(room, room + text.size(), magnitude).ec != std::errc{}) {
            text.add('\0');
            // Zero, or a denormal number, which the C++ library of g++ 11 refuses. Without a decimal mark the
            // text means the same in every locale.
            magnitude =
                real.exponent > 0 ? std::numeric_limits<double>::infinity() : std::strtod(room, nullptr);
        }
    }
    return real.negative ? -magnitude : magnitude;
}

// Six digits suffice for 0.1, but a third becomes "0.333333", which reads back as another number
// and is written again in full.
std::string_view real_text(double value, std::span<char, kRealTextRoom> room) {
    char* const begin = room.data();
    char* const limit = begin + room.size();
    char* end = std::to_chars(begin, limit, value, std::chars_format::general, 6).ptr;
    if (!reads_back({begin, end}, value))
        end = std::to_chars(begin, limit, value, std::chars_format::general).ptr;
    return {begin, end};
}

DecimalReal decimal_of(double value, std::span<char, kRealTextRoom> room) {
    return digits_of(value, 15, room);
}

DecimalReal decimal_of(float value, std::span<char, kRealTextRoom> room) {
    return digits_of(value, 7, room);
}

NrForm zeq_decimalReal(std::string_view text, NrForm expected, double* value, RealProblems& problems) {
    using enum NrForm;
    constexpr double kInfinite = std::numeric_limits<double>::max();  // the pattern that means infinity
    const Scan scan = scan_decimal(text, Blanks::Leading);
    if (!scan.complete) problems.add(Row::ValueMisencoded);
    if (scan.exponent && !scan.exponentDigits) problems.add(Row::ExponentDigitsExpected);
    if (value) {
        *value = to_double(scan.real);
        if (scan.real.zero()) {
            // A text without digits scans as zero too; the flag tells it from a written "0".
            problems.add(scan.mantissaDigits ? Row::RealZeroWithContents : Row::MantissaDigitsExpected);
        } else if (std::abs(*value) >= kInfinite) {
            *value = std::copysign(kInfinite, *value);
            problems.add(Row::RealTooLarge);
        }
    } else if (scan.exponentOverflow) {
        problems.add(Row::ExponentTooLong);  // nobody could compare the text or make it canonical
    }
    // The parts present decide: "12" is Nr1, "1.5" is Nr2, and "15E-1" is Nr3 with or without a
    // mark.
    const NrForm found = !scan.mantissaDigits ? None : scan.exponent ? Nr3 : scan.mark ? Nr2 : Nr1;
    if (expected != None && found != expected && problems.found().empty()) {
        // The rows of the three forms must stand in the order of NrForm: Nr3, being 3, picks the
        // row two behind InvalidNr1. A wrong form is reported when no other problem is.
        const auto first = static_cast<uint32_t>(Row::InvalidNr1);
        problems.add(static_cast<Row>(first + static_cast<uint32_t>(expected) - 1),
                     static_cast<int64_t>(found));
    }
    return found;
}

}  // namespace qorvun
