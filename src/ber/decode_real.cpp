// REAL: binary, decimal and special values (X.690 8.5) into a number or a text.
#include <algorithm>
#include <cmath>

#include "ber/decoder.h"
#include "ber/real_contents.h"
#include "codec/string_sink.h"
#include "qorvun/variables.h"
#include "values/real/decimal_real.h"
#include "values/real/real_special.h"

namespace qorvun {

// ---- the binary form --------------------------------------------------------------------------------------

RealContents read_binary_real(std::span<const uint8_t> contents, bool relaxed) {
    constexpr size_t kLongestExponent = 4;
    const unsigned first = contents[0];
    const auto refuse = [](Row fault, uint64_t argument = 0) {
        RealContents refused;
        refused.fault = fault;
        refused.argument = argument;
        return refused;
    };
    contents = contents.subspan(1);
    size_t size = (first & 3) + 1u;
    if (size > 3) {  // the next octet tells
        if (contents.empty()) return refuse(Row::ValueMisencoded);
        size = contents[0];
        contents = contents.subspan(1);
    }
    if (size == 0 || size > contents.size()) return refuse(Row::ValueMisencoded);
    std::span<const uint8_t> octets = contents.first(size);
    contents = contents.subspan(size);
    if (octets.size() > 1) {
        const unsigned start = octets[0] << 1 | octets[1] >> 7;
        if ((start == 0 || start == 0x1FF) && !relaxed) return refuse(Row::ExponentNeedlesslyLong);
    }
    while (octets.size() > kLongestExponent && octets[0] == (octets[1] & 0x80 ? 0xFF : 0))
        octets = octets.subspan(1);
    if (octets.size() > kLongestExponent) return refuse(Row::ExponentTooLong, octets.size());

    RealContents real;
    real.negative = first & 0x40;
    real.exponent = static_cast<int8_t>(octets[0]);
    for (const uint8_t octet : octets.subspan(1)) real.exponent = real.exponent * 256 + octet;
    constexpr int kBitsOfBase[] = {1, 3, 4};
    const unsigned base = first >> 4 & 3;
    if (base == 3) return refuse(Row::ReservedReal, first);
    real.exponent = real.exponent * kBitsOfBase[base] + (first >> 2 & 3);
    real.mantissa = {std::ranges::find_if(contents, [](uint8_t octet) { return octet != 0; }),
                     contents.end()};
    return real;
}

// Eight octets have more bits than a double; all that follow them matter only for rounding, as one bit.
double RealContents::value() const {
    const size_t significant = std::min<size_t>(mantissa.size(), 8);
    uint64_t bits = 0;
    for (const uint8_t octet : mantissa.first(significant)) bits = bits << 8 | octet;
    const auto rest = mantissa.subspan(significant);
    bits |= std::ranges::any_of(rest, [](uint8_t octet) { return octet != 0; });
    const int64_t scale = exponent + 8 * static_cast<int64_t>(rest.size());
    const double magnitude =
        std::ldexp(static_cast<double>(bits), static_cast<int>(std::clamp<int64_t>(scale, -10000, 10000)));
    return negative ? -magnitude : magnitude;
}

// ---- what contents octets say -----------------------------------------------------------------------------

void BerDecoder::decode_real(Target target, Octets contents) {
    const ValueSlot slot = slot_of(target);
    if (!zeqBerDecRealFp) fail(world_, Row::RealNotLinked);
    if (contents.empty()) return store_real(slot, 0);
    const unsigned first = contents[0];
    const Octets rest = contents.subspan(1);
    if (first & 0x80) {
        const RealContents real = read_binary_real(contents, world_.mode.relaxed);
        if (real.fault != Row::NoMessage) return report(world_, real.fault, real.argument);
        return store_real(slot, real.value());
    }
    if (first >= 0x40 && first <= 0x43) {
        if (!rest.empty()) return report(world_, Row::ValueMisencoded);
        return store_special(slot, static_cast<RealSpecial>(first));
    }
    if (first == 0 && rest.empty()) {
        if (!world_.mode.relaxed) return report(world_, Row::RealTooLarge);
        return store_real(slot, 0);
    }
    if (first < 1 || first > 3) return report(world_, Row::ReservedReal, first);
    if (rest.empty()) return report(world_, Row::MantissaDigitsExpected);

    const bool wantsNumber = slot.type.kind() == Kind::Real;
    double number = 0;
    RealProblems problems;
    zeq_decimalReal(as_text(rest), static_cast<NrForm>(first), wantsNumber ? &number : nullptr, problems);
    if (const auto found = problems.found(); !found.empty())
        return report(world_, found.back().row, found.back().argument);
    wantsNumber ? store_real(slot, number) : store_real_text(slot, as_text(rest));
}

// ---- stored forms -----------------------------------------------------------------------------------------

// The largest finite number means infinity, so no number may come out as that.
void BerDecoder::store_real(const ValueSlot& slot, double number) {
    if (std::abs(number) >= std::numeric_limits<double>::max()) return report(world_, Row::RealTooLarge);
    if (number == 0 && std::signbit(number)) return store_special(slot, RealSpecial::MinusZero);
    const Kind kind = slot.type.kind();
    if (kind == Kind::RealText) {
        char room[kRealTextRoom];
        return store_real_text(slot, real_text(number, room));
    }
    const ValueRef value = new_value(world_, slot);
    if (kind == Kind::RealMixed) return store(value.data(), number);
    if (slot.type->valueSize == sizeof(double)) return store(value.place, number);
    if (slot.type->valueSize != sizeof(float)) return report(world_, Row::UnknownSize, slot.type->valueSize);
    constexpr auto kInfinity = std::numeric_limits<float>::max();
    if (std::abs(number) >= kInfinity || std::abs(static_cast<float>(number)) >= kInfinity)
        fail(world_, Row::RealTooLarge);
    store(value.place, static_cast<float>(number));
}

void BerDecoder::store_special(const ValueSlot& slot, RealSpecial special) {
    if (slot.type.kind() != Kind::Real)
        return store_real_text(slot, zeq_get_float_special_kind_string(static_cast<uint32_t>(special), 1));
    uint8_t* const place = new_value(world_, slot).place;
    if (slot.type->valueSize == sizeof(float))
        store(place, special_value<float>(special));
    else
        store(place, special_value<double>(special));
}

void BerDecoder::store_real_text(const ValueSlot& slot, std::string_view text) {
    char* copy;
    if (slot.type.kind() == Kind::RealMixed) {
        const ValueRef value = new_value(world_, slot);
        zeq_set_uint(world_, value.place, slot.type->fieldWidth, 1);
        copy = static_cast<char*>(decoded_room(world_, text.size() + 1));
        copy[text.size()] = 0;
        store(value.data(), copy);
    } else {
        if (text.size() > limit_of(slot)) return report(world_, Row::SizeViolated, text.size());
        copy = reinterpret_cast<char*>(StringSink(world_, slot).add(text.size()));
    }
    std::ranges::copy(text, copy);
}

// ---- traces -----------------------------------------------------------------------------------------------

const char* BerDecoder::real_text_of(Octets contents) {
    if (contents.empty()) return "0";
    const unsigned first = contents[0];
    if (first & 0x80) {
        const RealContents real = read_binary_real(contents, true);
        if (real.fault == Row::NoMessage)
            return trace_real(world_, real.negative, real.mantissa, real.exponent);
    }
    if (contents.size() == 1 && first >= 0x40 && first <= 0x43)
        return zeq_get_float_special_kind_string(first, 0);
    if (first >= 1 && first <= 3) {
        const std::string_view text = as_text(contents.subspan(1));
        return trace_characters(world_, text.data(), text.size());
    }
    return trace_octets(world_, contents);
}

}  // namespace qorvun
