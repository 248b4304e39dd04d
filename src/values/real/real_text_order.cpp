// Each text is classed first; only two numbers are compared by their digits.
#include "values/real/real_text_order.h"

#include <cstring>

#include "values/real/decimal_real.h"
#include "values/real/real_special.h"

namespace qorvun {
namespace {

// In ascending order.
enum class TextClass { MinusInfinity, Number, PlusInfinity, NotANumber, Refused };

// `real` means something for a Number alone, and its digits point into the text that was classed.
struct ClassedText {
    TextClass textClass;
    DecimalReal real = {};
};

// Numbers are tried before names, so "0" and "-0" are classed as numbers although special_of_text
// knows them too.
ClassedText class_of(const char* text) {
    if (!text) return {TextClass::Refused};
    const DecimalReal real = parse_decimal_real(text);
    if (real.fault == RealFault::None) return {TextClass::Number, real};
    switch (special_of_text(text)) {
        case RealSpecial::MinusInfinity:
            return {TextClass::MinusInfinity};
        case RealSpecial::PlusInfinity:
            return {TextClass::PlusInfinity};
        case RealSpecial::NotANumber:
            return {TextClass::NotANumber};
        default:
            return {TextClass::Refused};
    }
}

// Different classes are ordered by their place in TextClass, so its enumerators must not be
// rearranged. Two numbers compare by value: "1.50" equals "15E-1".
std::strong_ordering order(const ClassedText& a, const ClassedText& b) {
    const bool numbers = a.textClass == TextClass::Number && b.textClass == TextClass::Number;
    return numbers ? order_reals(a.real, b.real) : a.textClass <=> b.textClass;
}

}  // namespace

std::partial_ordering compare_char_real(const char* a, const char* b) {
    // Identical texts are settled before they are classed, which makes two NULLs, or two equal
    // texts that are no numbers, equivalent.
    if (a == b || (a && b && std::strcmp(a, b) == 0)) return std::partial_ordering::equivalent;
    const ClassedText first = class_of(a);
    const ClassedText second = class_of(b);
    if (first.textClass == TextClass::Refused || second.textClass == TextClass::Refused) {
        return std::partial_ordering::unordered;
    }
    return order(first, second);
}

}  // namespace qorvun

// Returns -1, 0 or 1. Unlike compare_char_real it has an answer for refused texts: they and NULL
// rank above NOT_A_NUMBER and equal one another.
int zeqFcmp(const char* a, const char* b) {
    const std::strong_ordering result = qorvun::order(qorvun::class_of(a), qorvun::class_of(b));
    return (result > 0) - (result < 0);
}
