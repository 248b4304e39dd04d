// All digits are kept with their sign, and the exponent takes what the decimal point stood for: the value
// shown is the value written, with "..." for digits that have no room.
#include "values/real/nr_text.h"

#include <charconv>

#include "qorvun/present.h"
#include "values/decimal_fields.h"
#include "values/text_room.h"

namespace qorvun {
namespace {

// One character of the room is kept for the NUL.
constexpr size_t kLongest = kNrTextRoom - 1;
constexpr std::string_view kCut = "...";

struct Digits {
    std::string_view sign;
    std::string_view whole;
    std::string_view fraction;
};

// The views point into `mantissa` or at literals, so nothing is copied. Zeros that don't count are
// cut from both ends, but a part made up of zeros keeps one.
Digits digits_of(std::string_view mantissa) {
    constexpr std::string_view zero = "0";
    skip_blanks(mantissa);
    mantissa = mantissa.substr(0, mantissa.find_last_not_of(' ') + 1);
    const size_t point = std::min(mantissa.find_first_of(".,"), mantissa.size());
    Digits digits;
    digits.whole = mantissa.substr(0, point);
    if (take(digits.whole, '-')) digits.sign = "-";
    // A plus directly before a digit stays in `whole` and is shown; one with a blank behind it is
    // dropped.
    if (digits.whole.starts_with("+ ")) take(digits.whole, '+');
    skip_blanks(digits.whole);
    digits.whole.remove_prefix(std::min(digits.whole.find_first_not_of('0'), digits.whole.size()));
    // ".5" has nothing before its mark and shows no zero there, while "000" and an empty text show
    // "0".
    if (digits.whole.empty() && (point != 0 || mantissa.empty())) digits.whole = zero;

    digits.fraction = mantissa.substr(std::min(point + 1, mantissa.size()));
    if (!digits.fraction.empty()) {
        digits.fraction = digits.fraction.substr(0, digits.fraction.find_last_not_of('0') + 1);
        // The zero kept counts as a fraction digit, so "1.000" becomes "10E-1", which is still 1.
        if (digits.fraction.empty()) digits.fraction = zero;
    }
    return digits;
}

// A long exponent shows its first characters.
void add_exponent(std::string_view written, size_t fractionDigits, TextRoom& text) {
    constexpr size_t kLongestWritten = 7;
    constexpr size_t kShown = 4;
    skip_blanks(written);
    const bool hasSign = written.starts_with('-') || written.starts_with('+');
    const bool isNegative = written.starts_with('-');
    written.remove_prefix(hasSign);
    skip_blanks(written);
    written = written.substr(0, written.find(' '));
    // The sign counts as a character: "-12345678" has nine, keeps the first four and is shown as
    // "-123...".
    const bool tooLong = hasSign + written.size() > kLongestWritten;
    if (tooLong) written = written.substr(0, kShown - hasSign);
    int64_t exponent = 0;
    // At most seven digits are left, so this can't overflow. Without digits the exponent stays 0.
    std::from_chars(written.data(), written.data() + written.size(), exponent);
    if (isNegative) exponent = -exponent;
    // Each fraction digit moved before the mark lowers the power by one: "12.34E5" gets 5 - 2 = 3.
    // A cut exponent is no longer the real number, so nothing is subtracted from it.
    text.add_number(tooLong ? exponent : exponent - static_cast<int64_t>(fractionDigits));
    if (tooLong) text.add(kCut);
}

}  // namespace

std::string_view nr3_text(std::string_view real, NrStyle style, std::span<char, kNrTextRoom> room) {
    const auto finish = [&](size_t size) -> std::string_view {
        room[size] = '\0';
        return {room.data(), size};
    };
    const bool power = style == NrStyle::Power;
    // The first character decides: neither a sign nor a digit makes it a name. An empty text
    // counts as one and comes out empty.
    const bool isName = real.find_first_of("+-0123456789") != 0;
    if (power && isName) {
        const bool tooLong = real.size() > kLongest;
        TextRoom text(room);
        text.add(tooLong ? real.substr(0, kLongest - kCut.size()) : real);
        if (tooLong) text.add(kCut);
        return finish(text.size());
    }

    const size_t mark = std::min(real.find_first_of("Ee"), real.size());
    const Digits digits = digits_of(real.substr(0, mark));
    // The exponent is composed before the mantissa, since its length helps decide how many digits
    // fit.
    char exponentRoom[32];
    TextRoom exponent(exponentRoom);
    exponent.add(power ? "*10^" : "E");
    add_exponent(real.substr(std::min(mark + 1, real.size())), digits.fraction.size(), exponent);

    // A fixed share of the line is set aside for the exponent, more if it is longer. In the Power
    // style 79 - 11 = 68 characters remain, so 100 digits are cut to 65 and "...". The exponent
    // still counts the fraction digits that were cut.
    const size_t most = kLongest - std::max<size_t>(power ? 11 : 27, exponent.size());
    const size_t count = digits.sign.size() + digits.whole.size() + digits.fraction.size();
    const size_t shown = count > most ? most - kCut.size() : count;
    TextRoom mantissa(room.first(shown));
    // The room ends after `shown` characters and TextRoom drops the surplus, so the cut may fall
    // in any of the parts.
    for (const std::string_view part : {digits.sign, digits.whole, digits.fraction}) mantissa.add(part);
    TextRoom rest(room.subspan(shown));
    if (count > most) rest.add(kCut);
    rest.add({exponentRoom, exponent.size()});
    return finish(shown + rest.size());
}

}  // namespace qorvun

// `output` must have room for kNrTextRoom characters. A negative length is taken as 0, and the
// result is the length without the NUL.
int zeq_print_NR3(char* output, const char* text, int length, int traceForm) {
    using namespace qorvun;
    const std::string_view real(text, static_cast<size_t>(std::max(length, 0)));
    const std::span<char, kNrTextRoom> room(output, kNrTextRoom);
    return static_cast<int>(nr3_text(real, traceForm ? NrStyle::Power : NrStyle::Exponent, room).size());
}
