// Contents octets of a REAL (X.690 8.5 and 11.3): base 2 with an odd mantissa, or the decimal text.
#include <algorithm>
#include <bit>
#include <cmath>

#include "ber/encoder.h"
#include "values/real/decimal_real.h"
#include "values/real/real_special.h"

namespace qorvun {

namespace {

constexpr uint64_t kStoredDecimalText = 0x400;  // compatibility flag: canonical rules write texts as they are

const char* special_name(RealSpecial special) {
    return zeq_get_float_special_kind_string(static_cast<uint32_t>(special), 0);
}

// |value| = mantissa x 2^exponent, with an odd mantissa.
struct BinaryReal {
    uint64_t mantissa;
    int exponent;
};
// The value must be neither zero nor special. A mantissa of zero would have 64 trailing zeros, and
// shifting by 64 is undefined.
BinaryReal binary_real(double value) {
    const auto bits = std::bit_cast<uint64_t>(value);
    const auto biased = static_cast<int>(bits >> 52 & 0x7FF);
    uint64_t mantissa = bits & ((uint64_t{1} << 52) - 1);
    // Normal numbers have a leading 1 that is not stored. Subnormal ones, with a biased exponent
    // of 0, have none and share the scale of exponent 1.
    if (biased) mantissa |= uint64_t{1} << 52;
    const int zeros = std::countr_zero(mantissa);
    // 1075 is the bias of 1023 plus the 52 fraction bits. For 6.0 the biased exponent is 1025 and
    // 51 zeros are shifted out, which gives 3 x 2^1.
    return {mantissa >> zeros, std::max(biased, 1) - 1075 + zeros};
}

}  // namespace

uint8_t* BerEncoder::encode_real(const ValueRef& value, uint8_t* at) {
    // The REAL code is reached only if this pointer is set; without it even a special value is
    // refused.
    if (!zeqBerEncRealFp) fail(world_, Row::RealNotLinked);
    switch (value.type.kind()) {
        case Kind::Real:
            return value.type->valueSize == sizeof(float) ? encode_binary(load<float>(value.place), at)
                                                          : encode_binary(load<double>(value.place), at);
        case Kind::RealText:
            return encode_decimal(reinterpret_cast<const char*>(value.place), at);
        default: {
            // Form 0 holds a double and form 1 a pointer to decimal text.
            const uint64_t form = value.count_field();
            if (form > 1) fail(world_, Row::InvalidMixedReal, form);
            return form ? encode_decimal(load<const char*>(value.data()), at)
                        : encode_binary(load<double>(value.data()), at);
        }
    }
}

uint8_t* BerEncoder::encode_special(RealSpecial special, uint8_t* at) {
    note([&] { return special_name(special); });
    // Plus zero has no contents octets at all, so nothing is written.
    if (special == RealSpecial::PlusZero) return at;
    at = out_.room_before(at, 1);
    *--at = static_cast<uint8_t>(special);
    return at;
}

// Writes the mantissa, the exponent and the leading octet, in this order from the back. 6.0 gives
// 80 01 03, and -6.0 gives C0 01 03.
template <class Float>
uint8_t* BerEncoder::encode_binary(Float value, uint8_t* at) {
    if (const RealSpecial special = classify(value); special != RealSpecial::None)
        return encode_special(special, at);
    const auto [mantissa, exponent] = binary_real(std::abs(value));

    // At most 8 + 2 + 1 octets are used. The store below writes eight at once, even if the
    // mantissa needs fewer.
    at = out_.room_before(at, 16);
    store(at - 8, __builtin_bswap64(mantissa));
    const int octets = (std::bit_width(mantissa) + 7) / 8;
    // Keeps the low octets of the mantissa. The zeros in front of them are written over by the
    // exponent and the leading octet.
    at -= octets;
    note([&, power = exponent] {
        return trace_real(world_, value < 0, {at, static_cast<size_t>(octets)}, power);
    });

    const bool shortExponent =
        exponent >= -128 && exponent < 128;  // a double never needs more than two octets
    *--at = static_cast<uint8_t>(exponent);
    // The high octet is written after the low one, and so stands in front of it.
    if (!shortExponent) *--at = static_cast<uint8_t>(exponent >> 8);
    *--at = static_cast<uint8_t>(0x80 | (value < 0 ? 0x40 : 0) | (shortExponent ? 0 : 1));
    return at;
}

uint8_t* BerEncoder::encode_decimal(const char* stored, uint8_t* at) {
    if (!stored) fail(world_, Row::InvalidDecimalReal);
    std::string_view text(stored);
    if (const RealSpecial special = special_of_text(text); special != RealSpecial::None)
        return encode_special(special, at);

    // A fault is not raised here at once. Without the canonical form the text is judged by
    // zeq_decimalReal() below.
    const DecimalReal real = parse_decimal_real(text);
    if (canonical_ && !(world_.record->compatibilityFlags & kStoredDecimalText)) {
        if (real.fault != RealFault::None) fail(world_, row_of(real.fault));
        // The same text is written twice: first without room, to learn its size, then into working
        // memory of that size.
        TextRoom measured({});
        write_decimal_real(real, RealStyle::Canonical, measured);
        const std::span room(static_cast<char*>(work_room(world_, measured.size())), measured.size());
        TextRoom canonical(room);
        write_decimal_real(real, RealStyle::Canonical, canonical);
        text = {room.data(), room.size()};
    }
    // A zero has no decimal form here, however it was spelled, and goes out like the special
    // values.
    if (real.fault == RealFault::None && real.zero())
        return encode_special(real.negative ? RealSpecial::MinusZero : RealSpecial::PlusZero, at);

    RealProblems problems;
    const NrForm form = zeq_decimalReal(text, NrForm::None, nullptr, problems);
    if (form == NrForm::None || !problems.found().empty()) fail(world_, Row::InvalidDecimalReal);
    note([&] { return trace_characters(world_, text.data(), text.size()); });
    // The text goes first, because the octet with its form has to stand in front.
    at = out_.write_before(at, text.data(), text.size());
    at = out_.room_before(at, 1);
    *--at = static_cast<uint8_t>(form);
    return at;
}

}  // namespace qorvun
