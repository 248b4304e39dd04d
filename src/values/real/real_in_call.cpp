#include "values/real/real_in_call.h"

#include "core/memory/memory.h"

namespace qorvun {

DecimalReal checked_real(World& world, std::string_view text) {
    const DecimalReal real = parse_decimal_real(text);
    if (real.fault != RealFault::None) fail(world, row_of(real.fault));
    return real;
}

std::string_view composed_real(World& world, const DecimalReal& real, RealStyle style) {
    constexpr size_t kLongestExpansion = 1'000'000;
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
