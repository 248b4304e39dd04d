// REAL values as people read them. Printed, a binary number shows what is stored, { mantissa 3, base 2,
// exponent -1 }; a display text is always decimal, 15E-1. Decimal texts are worked on digit by digit.
#include <bit>
#include <cinttypes>
#include <cmath>
#include <cstdio>

#include "core/world.h"
#include "model/fields.h"
#include "present/display_text.h"
#include "qorvun/present.h"
#include "values/decimal_fields.h"
#include "values/real/nr_text.h"
#include "values/real/real_special.h"

using namespace qorvun;

namespace {

// A value of any stored form: `number` gets a float or double, `text` the address of a decimal text.
template <class Number, class Text>
auto read_real(const TypeRecord& type, const void* value, Number number, Text text) {
    // What the selector at the start of a RealMixed value says about the data at `dataOffset`: a
    // double, or the address of a text, which may be null.
    enum Form : uint64_t { kNumber = 0, kText = 1 };
    const auto kind = static_cast<Kind>(type.kind);
    if (kind == Kind::Real)
        return type.valueSize <= sizeof(float) ? number(load<float>(value)) : number(load<double>(value));
    if (kind == Kind::RealText) return text(static_cast<const char*>(value));
    if (kind == Kind::RealMixed) {
        const uint64_t form = zeq_get_uint(value, type.fieldWidth);
        const auto* const data = static_cast<const uint8_t*>(value) + type.dataOffset;
        if (form == kNumber) return number(load<double>(data));
        if (form == kText) return text(load<const char*>(data));
    }
    // Another kind or an unknown form gives the empty result of the callbacks, a null pointer or
    // false. Both callbacks must therefore return the same type.
    return decltype(number(0.0)){};
}

const char* notation_of(RealSpecial special) {
    return zeq_get_float_special_kind_string(static_cast<uint32_t>(special), 0);
}

// ---- printed values

template <std::floating_point Float>
const char* binary_notation(Float value, std::span<char, kNrTextRoom> room) {
    // Values with a name of their own leave here. The steps below need a finite number other than
    // zero, because a zero mantissa has no lowest set bit to shift down to.
    const RealSpecial special = classify(value);
    if (special != RealSpecial::None) return notation_of(special);
    constexpr int kDigits = std::numeric_limits<Float>::digits;
    int exponent;
    // frexp gives a fraction from 0.5 up to 1, and scaling it by the digits of the type makes it a
    // whole number without rounding. For 1.5 as a double that is 0.75 with exponent 1, then 3 *
    // 2^51. The 51 zero bits are shifted out, and the exponent becomes 1 + 51 - 53 = -1.
    auto mantissa = static_cast<int64_t>(std::ldexp(std::frexp(value, &exponent), kDigits));
    const int zeros = std::countr_zero(static_cast<uint64_t>(mantissa));
    mantissa >>= zeros;
    exponent += zeros - kDigits;
    snprintf(room.data(), room.size(), "{ mantissa %" PRId64 ", base 2, exponent %d }", mantissa, exponent);
    return room.data();
}

// The result may point into `room`, which must live as long as the text is used.
const char* decimal_notation(const char* real, std::span<char, kNrTextRoom> room) {
    if (!real) return "NULL";
    const RealSpecial special = special_of_text(real);
    return special == RealSpecial::None ? nr3_text(real, NrStyle::Exponent, room).data()
                                        : notation_of(special);
}

// ---- display texts

bool ends_number(std::string_view rest) {
    constexpr std::string_view kDelimiters = " \t\n\v\f\r,}\"";
    // A single minus does not end a number, but two begin a comment in ASN.1 notation.
    return rest.empty() || kDelimiters.find(rest[0]) != rest.npos || rest.starts_with("--");
}

// Accepts both spellings of a name but returns the one of notation_of. The name must be followed
// by the end of a number, so a longer word that begins with it does not match. Null means that the
// text has to be read as a number.
const char* special_name(std::string_view real) {
    for (const RealSpecial special :
         {RealSpecial::PlusInfinity, RealSpecial::MinusInfinity, RealSpecial::NotANumber})
        for (const int underscore : {0, 1}) {
            const std::string_view name =
                zeq_get_float_special_kind_string(static_cast<uint32_t>(special), underscore);
            if (real.starts_with(name) && ends_number(real.substr(name.size()))) return notation_of(special);
        }
    return nullptr;
}

// The value is the digits of `whole` and `fraction` written as one integer, times ten to the
// `exponent`. For 1.50 they are "1" and "5" with exponent -1. Both views point into the text that
// was read.
struct PowerOfTen {
    bool negative = false;
    std::string_view whole;  // the digits, without leading zeros: `whole`, then `fraction`
    std::string_view fraction;
    int64_t exponent = 0;
    // Set for a bare 0, with or without a sign, which is shown as 0. A zero with a decimal mark or
    // an exponent keeps its exponent, so 0.0 becomes 0E0.
    bool isPlainZero = false;
};

// Numbers of ISO 6093 may have blanks around their signs and before the exponent, and a comma as their
// decimal mark. Without a digit behind it, a comma ends the number.
bool read_power(std::string_view text, PowerOfTen& number) {
    const auto take_digit_run = [&] {
        const std::string_view digits = text.substr(0, digit_run(text));
        text.remove_prefix(digits.size());
        return digits;
    };
    skip_blanks(text);
    number.negative = take(text, '-');
    if (!number.negative) take(text, '+');
    skip_blanks(text);
    number.whole = take_digit_run();
    // The digit is looked for before the comma is taken, so a comma that separates values stays in
    // the text for ends_number. A point needs no digit behind it.
    const bool hasMark = take(text, '.') || (text.size() > 1 && is_digit(text[1]) && take(text, ','));
    if (hasMark) number.fraction = take_digit_run();
    if (number.whole.empty() && number.fraction.empty()) return false;

    // Blanks are skipped in a copy, because they belong to the number only if an exponent follows.
    // Otherwise they stay and end the number.
    std::string_view exponent = text;
    skip_blanks(exponent);
    const bool hasExponent = take(exponent, 'E') || take(exponent, 'e');
    if (hasExponent) {
        text = exponent;
        skip_blanks(text);
        const bool isNegative = take(text, '-');
        if (!isNegative) take(text, '+');
        skip_blanks(text);
        const char* const end = text.data() + text.size();
        const auto [rest, error] = std::from_chars(text.data(), end, number.exponent);
        // from_chars accepts a minus of its own, so a second sign, as in E--5, has to be refused
        // here. An empty or overflowing exponent is an error already, which is why `text[0]` is
        // looked at last.
        if (error != std::errc{} || text[0] == '-') return false;
        if (isNegative) number.exponent = -number.exponent;
        text = {rest, end};
    }
    if (!ends_number(text)) return false;
    number.isPlainZero = number.whole == "0" && !hasMark && !hasExponent;

    // Zeros at the end move into the exponent, but those before a decimal mark stay.
    std::string_view& last = hasMark ? number.fraction : number.whole;
    // If there are only zeros, npos + 1 gives 0 and nothing is left of the digits.
    const size_t significant = last.find_last_not_of('0') + 1;
    const size_t zeros = hasMark ? 0 : last.size() - significant;
    last = last.substr(0, significant);
    // Each zero cut from a whole number raises the exponent by one, and each digit of the fraction
    // lowers it by one: 1200 becomes 12 with exponent 2, and 12.50E3 becomes 125 with exponent 2.
    const int64_t moved = static_cast<int64_t>(zeros) - static_cast<int64_t>(number.fraction.size());
    if (__builtin_add_overflow(number.exponent, moved, &number.exponent)) return false;

    const auto drop_zeros = [](std::string_view& digits) {
        digits.remove_prefix(std::min(digits.find_first_not_of('0'), digits.size()));
    };
    // Leading zeros go after the exponent is settled, since those of a fraction count as places:
    // 0.05 must become 5 with exponent -2. They leave the fraction only if no whole digits stand
    // before it, or 1.05 would turn into 15.
    drop_zeros(number.whole);
    if (number.whole.empty()) drop_zeros(number.fraction);
    return true;
}

bool write_decimal(const World& world, std::string_view real, TextRoom& text) {
    if (const char* name = special_name(real)) {
        text.add(name);
        return true;
    }
    PowerOfTen number;
    // Nothing has been added yet, so a text that cannot be read leaves `text` as it was.
    if (!read_power(real, number)) return false;
    if (number.isPlainZero) {
        text.add('0');
        return true;
    }

    const bool inWords = is_set(world, kRealInWords);
    if (inWords) text.add("{mantissa ");
    if (number.negative) text.add('-');
    text.add(number.whole);
    text.add(number.fraction);
    // A zero has lost all its digits in read_power and gets one back.
    if (number.whole.empty() && number.fraction.empty()) text.add('0');
    text.add(inWords ? ", base 10, exponent " : "E");
    text.add_number(number.exponent);
    if (inWords) text.add('}');
    return true;
}

template <std::floating_point Float>
bool write_binary(const World& world, Float value, TextRoom& text) {
    // Digits behind the point, which with the one before it makes 8 for a float and 16 for a
    // double. Zeros at the end are dropped again by read_power, so 1.5 comes out as 15E-1.
    constexpr int kFractionDigits = sizeof(Float) == sizeof(float) ? 7 : 15;
    // Minus zero compares equal to 0 as well and is shown without its sign.
    if (value == 0) {
        text.add('0');
        return true;
    }
    char digits[40];
    const char* const end = std::to_chars(digits, std::end(digits), static_cast<double>(value),
                                          std::chars_format::scientific, kFractionDigits)
                                .ptr;
    return write_decimal(world, {digits, end}, text);
}

}  // namespace

void zeqPrintReal(ZeqGlobal* record, TypeRecord* type, void* value) {
    // Lives here because the text that the two callbacks return may lie in it.
    char room[kNrTextRoom];
    const char* const text = read_real(
        *type, value, [&](auto number) { return binary_notation(number, room); },
        [&](const char* real) { return decimal_notation(real, room); });
    if (text) zeqPrint(record, "%s", text);
}

char* GetDisplayValueOfFloatType(ZeqGlobal* record, TypeRecord* type, void* value) {
    const World* const world = world_of(record);
    if (!world) return nullptr;
    return new_text(record, [&](TextRoom& text) {
        // A missing decimal text counts as one that cannot be read: both give false.
        return read_real(
            *type, value, [&](auto number) { return write_binary(*world, number, text); },
            [&](const char* real) { return real && write_decimal(*world, real, text); });
    });
}
