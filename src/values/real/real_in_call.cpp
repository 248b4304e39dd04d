/*
 * Brings a stored REAL into a form the decimal routines can use, and turns their results into
 * texts that belong to the call. A stored value comes out as a number or as a view of its text,
 * which isn't parsed yet; checked_real does that and raises the message for a fault. composed_real
 * goes the other way and writes the digits in a chosen style.
 */
#include "values/real/real_in_call.h"

#include "core/memory/memory.h"

namespace qorvun {

StoredReal stored_real(World& world, const ValueRef& value) {
    if (value.type.kind() == Kind::Real) {
        if (value.type->valueSize != sizeof(float)) return {load<double>(value.place)};
        return {.number = load<float>(value.place), .isFloat = true};
    }
    if (value.type.kind() == Kind::RealText)
        return {.text = {reinterpret_cast<const char*>(value.place), string_of(value).count}, .isText = true};
    // The count field of a mixed value tells what it holds: 0 a double, 1 a pointer to a
    // NUL-terminated text.
    const uint64_t form = value.count_field();
    if (form == 0) return {load<double>(value.data())};
    if (form > 1) fail(world, Row::InvalidMixedReal, form);
    const auto* const text = load<const char*>(value.data());
    if (!text) fail(world, Row::InvalidDecimalReal);
    return {.text = text, .isText = true};
}

DecimalReal checked_real(World& world, std::string_view text) {
    const DecimalReal real = parse_decimal_real(text);
    if (real.fault != RealFault::None) fail(world, row_of(real.fault));
    return real;
}

std::string_view composed_real(World& world, const DecimalReal& real, RealStyle style) {
    constexpr size_t kLongestExpansion = 1'000'000;
    // The first pass writes into an empty room and just counts, so even a huge exponent costs no
    // memory before the limit is checked. Positional "1E1000000" would take 1,000,001 characters
    // and is refused.
    TextRoom measured({});
    write_decimal_real(real, style, measured);
    const size_t size = measured.size();
    if (style == RealStyle::Positional && size > kLongestExpansion) {
        fail(world, Row::ExponentTooLong, real.exponent);
    }
    auto* const room = static_cast<char*>(work_room(world, size + 1));
    TextRoom text({room, size + 1});
    write_decimal_real(real, style, text);
    text.add('\0');
    return {room, size};
}

}  // namespace qorvun
