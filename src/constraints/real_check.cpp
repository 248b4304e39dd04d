/*
 * Compares reals that may be stored as a float, a double or a text. Value and operands are first
 * read into Real, which holds the number as a double and remembers whether it came from a float.
 * Then order compares two of them, and checkFloatValue turns the results into inside or outside. A
 * text that cannot be read ends as kRealUnreadable, which callers must keep apart from outside.
 */
#include "constraints/real_check.h"

#include <cmath>
#include <optional>

#include "model/fields.h"
#include "model/kinds.h"
#include "values/real/decimal_real.h"
#include "values/real/real_special.h"

namespace qorvun {

namespace {

// Infinities are true ones here: each width stores its own largest number for them.
struct Real {
    double number;
    bool isFloat;
};

template <class Float>
Real widened(Float number) {
    const RealSpecial special = classify(number);
    const bool infinite = special == RealSpecial::PlusInfinity || special == RealSpecial::MinusInfinity;
    return {infinite ? std::copysign(HUGE_VAL, number) : number, sizeof number == sizeof(float)};
}

bool is_text(const TypeRecord& type) {
    return static_cast<Kind>(type.kind) == Kind::RealText;
}

std::optional<Real> zeqStrToReal(const char* text) {
    if (!text) return std::nullopt;
    // The words for special values are tried before the decimal parser. An infinity arrives as the
    // largest double, and widened makes it a true one.
    if (const RealSpecial special = special_of_text(text); special != RealSpecial::None)
        return widened(special_value<double>(special));
    const DecimalReal decimal = parse_decimal_real(text);
    if (decimal.fault != RealFault::None) return std::nullopt;
    return widened(to_double(decimal));
}

std::optional<Real> read_real(const void* place, const TypeRecord& type) {
    // Here place is the text itself, whereas the bounds of a range are an array of pointers to
    // texts.
    if (is_text(type)) return zeqStrToReal(static_cast<const char*>(place));
    return type.valueSize == sizeof(float) ? widened(load<float>(place)) : widened(load<double>(place));
}

std::optional<Real> read_bound(const void* bounds, const TypeRecord& type, unsigned i) {
    if (is_text(type)) return zeqStrToReal(static_cast<const char* const*>(bounds)[i]);
    return read_real(static_cast<const uint8_t*>(bounds) + i * type.valueSize, type);
}

// Against a float, a double counts as far as a float can tell.
std::strong_ordering order(Real a, Real b) {
    const auto narrowed = [](double number) -> double {
        // The double 0.1 thus equals the float 0.1. Numbers beyond a float's range stay as they
        // are, since converting them would be undefined.
        return std::abs(number) < std::numeric_limits<float>::max() ? static_cast<float>(number) : number;
    };
    if (a.isFloat == b.isFloat) return order_reals(a.number, b.number);
    return order_reals(narrowed(a.number), narrowed(b.number));
}

}  // namespace

double true_value_of(const void* place, const TypeRecord& type) {
    // Requires a readable value, as the optional is not tested; a float or double always gives
    // one.
    return read_real(place, type)->number;
}

int checkFloatValue(ZeqGlobal*, const void* value, const void* operand, const TypeRecord* valueType,
                    const TypeRecord* operandType, int flags) {
    const bool isRange = flags & kRealRange;
    const auto real = read_real(value, *valueType);
    const auto lower = isRange ? read_bound(operand, *operandType, 0) : read_real(operand, *operandType);
    // For a single value both bounds are the same, so only an equal number passes both
    // comparisons.
    const auto upper = isRange ? read_bound(operand, *operandType, 1) : lower;
    if (!real || !lower || !upper) return kRealUnreadable;

    const auto toLower = order(*real, *lower), toUpper = order(*real, *upper);
    const bool inside = (flags & kRealLowerOpen ? toLower > 0 : toLower >= 0) &&
                        (flags & kRealUpperOpen ? toUpper < 0 : toUpper <= 0);
    return inside ? kRealInside : kRealOutside;
}

}  // namespace qorvun
