// Numbers and stored texts meet as decimal digits; the form only says how those and the special values look.
#include "xml/write_real.h"

#include <charconv>
#include <limits>

#include "values/decimal_fields.h"
#include "values/real/real_in_call.h"
#include "values/real/real_special.h"

namespace qorvun {

namespace {

// Turns doubles, floats and stored decimal texts into XML text of the wanted form. Each value is
// first tested for being special, since zeros, infinities and NaN have fixed spellings or are
// refused; what is left goes through the digits. A stored value is first sorted by how it is held,
// then takes the path of a text, a float or a double. The result tells the caller whether an
// element was written, which happens just for special values.
bool write_special(XmlOut& out, RealSpecial special, RealForm form) {
    using enum RealSpecial;
    const bool isZero = special == PlusZero || special == MinusZero;
    // Under Decimal plain zero alone gets past this test, so the branches below see no other
    // special value in that form.
    if (form == RealForm::Decimal && special != PlusZero)
        fail(out.world(), isZero ? Row::XmlDecimalNegativeZero : Row::XmlDecimalSpecialReal);
    if (form == RealForm::TextOnly && !isZero) fail(out.world(), Row::XmlSpecialRealForbidden);
    const bool isElement = !isZero && form != RealForm::Modified;
    if (isElement)
        out.empty_tag({zeq_get_float_special_kind_string(static_cast<uint32_t>(special), 0)});
    else
        out.write(special == PlusZero       ? "0"
                  : special == MinusZero    ? "-0"
                  : special == NotANumber   ? "NaN"
                  : special == PlusInfinity ? "INF"
                                            : "-INF");
    return isElement;
}

// The composed text lies in work memory, so it has to be copied to the output before the mark is
// released.
void write_digits(XmlOut& out, const DecimalReal& real, RealForm form) {
    World& world = out.world();
    const WorkMark mark = world.work.mark;
    out.write(composed_real(world, real,
                            form == RealForm::Decimal ? RealStyle::Positional : RealStyle::Scientific));
    release_work(world, mark);
}

// Like "%.15G", or "%.7G" of a float, with more digits where those don't read back.
template <std::floating_point Float>
std::string_view general_text(Float value, std::span<char, kRealTextRoom> room) {
    constexpr int kEnough = std::numeric_limits<Float>::max_digits10;
    char* const begin = room.data();
    // The sum of 0.1 and 0.2 as a double gives 0.3 with 15 and with 16 digits, which reads back as
    // another number; 17 digits give 0.30000000000000004. At max_digits10 the test is skipped, as
    // so many digits are enough for any value, and the loop ends there.
    for (int digits = sizeof(Float) == sizeof(float) ? 7 : 15;; ++digits) {
        char* const end =
            std::to_chars(begin, begin + room.size(), value, std::chars_format::general, digits).ptr;
        if (digits < kEnough && !reads_back({begin, end}, value)) continue;
        std::replace(begin, end, 'e', 'E');
        return {begin, end};
    }
}

template <std::floating_point Float>
void write_number(XmlOut& out, Float value, RealForm form) {
    char room[kRealTextRoom];
    if (form == RealForm::Decimal) return write_digits(out, decimal_of(value, room), form);
    if (form != RealForm::Modified) return out.write(scientific_text(value, room));
    const std::string_view text = general_text(value, room);
    // 1.5 goes out as the general text has it. 1e10 is no longer inside the range, so its digits
    // are composed anew with an exponent.
    if (value > 1e-8 && value < 1e10) return out.write(text);
    write_digits(out, parse_decimal_real(text), form);
}

template <std::floating_point Float>
bool write_binary(XmlOut& out, Float value, RealForm form) {
    // Special values have to leave here, because the digit writers below expect a finite number
    // other than zero.
    if (const RealSpecial special = classify(value); special != RealSpecial::None)
        return write_special(out, special, form);
    write_number(out, value, form);
    return false;
}

// A sign, digits, and perhaps a full stop with more digits.
bool is_plain(std::string_view text, RealForm form) {
    const auto take_digit_run = [&text] {
        const size_t count = digit_run(text);
        text.remove_prefix(count);
        return count > 0;
    };
    // A leading plus keeps a text plain under Modified and Decimal; in the other forms +1.5 is
    // composed anew.
    if (!take(text, '-') && (form == RealForm::Modified || form == RealForm::Decimal)) take(text, '+');
    // Digits are needed on both sides of a full stop: 1.50 is plain, while 1. and .5 are not. An
    // exponent leaves text over and so fails too.
    return take_digit_run() && (!take(text, '.') || take_digit_run()) && text.empty();
}

}  // namespace

bool write_real(XmlOut& out, double value, RealForm form) {
    return write_binary(out, value, form);
}

bool write_real(XmlOut& out, float value, RealForm form) {
    return write_binary(out, value, form);
}

bool write_real_text(XmlOut& out, std::string_view text, RealForm form) {
    if (const RealSpecial special = special_of_text(text); special != RealSpecial::None)
        return write_special(out, special, form);
    const DecimalReal real = checked_real(out.world(), text);
    if (form == RealForm::Decimal && real.zero() && real.negative)
        fail(out.world(), Row::XmlDecimalNegativeZero);
    // A plain text is copied with its trailing zeros, so 1.50 stays 1.50. Canonical can't allow
    // that, as equal numbers would then differ in their text.
    if (form != RealForm::Canonical && is_plain(text, form))
        out.write(text);
    else
        write_digits(out, real, form);
    return false;
}

bool write_real(XmlOut& out, const ValueRef& value, RealForm form) {
    const StoredReal real = stored_real(out.world(), value);
    if (real.isText) return write_real_text(out, real.text, form);
    // The number is held as a double. Without the cast back, the float nearest 0.1 would need the
    // digits 0.10000000149011612 to read back under Modified.
    if (real.isFloat) return write_real(out, static_cast<float>(real.number), form);
    return write_real(out, real.number, form);
}

}  // namespace qorvun
