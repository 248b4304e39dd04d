// Operands are thought of as extended to a common length, which leaves no special case for signs and carries.
#include "values/huge_integer.h"

#include <algorithm>
#include <charconv>
#include <cstring>

namespace qorvun {
namespace {

bool negative(HugeInteger value, bool isUnsigned) {
    return !isUnsigned && !value.empty() && value.front() >= 0x80;
}

class Extended {
public:
    Extended(HugeInteger value, bool isUnsigned)
        : value_(value), sign_(negative(value, isUnsigned) ? 0xFF : 0x00) {}

    uint8_t from_end(size_t i) const { return i < value_.size() ? value_[value_.size() - 1 - i] : sign_; }

private:
    HugeInteger value_;
    uint8_t sign_;
};

enum class Operation : uint8_t { Add = 0x00, Subtract = 0xFF };

// The last octets of the result, as many as asked for and the room takes, stand at the end of the room.
// Subtracting adds the complement and one.
HugeInteger calculate(Operation operation, Extended a, Extended b, size_t octets, std::span<uint8_t> room) {
    const std::span<uint8_t> result = room.last(std::min(octets, room.size()));
    unsigned carry = operation == Operation::Subtract;
    for (size_t i = 0; i < result.size(); ++i) {
        carry += a.from_end(i) + (b.from_end(i) ^ static_cast<uint8_t>(operation));
        result[result.size() - 1 - i] = static_cast<uint8_t>(carry);
        carry >>= 8;
    }
    return result;
}

uint64_t load(const char* place) {
    uint64_t limb;
    std::memcpy(&limb, place, sizeof limb);
    return limb;
}

void store(char* place, uint64_t limb) {
    std::memcpy(place, &limb, sizeof limb);
}

// Stores a magnitude as 64-bit limbs, the least significant first, and returns their number.
size_t store_magnitude(HugeInteger value, bool isUnsigned, char* limbs) {
    const Extended octets(value, isUnsigned);
    const bool negate = negative(value, isUnsigned);
    const size_t count = (value.size() + 7) / 8;
    bool carry = negate;
    for (size_t i = 0; i < count; ++i) {
        uint64_t limb = 0;
        for (size_t octet = 8; octet-- > 0;) limb = limb << 8 | octets.from_end(i * 8 + octet);
        if (negate) {
            limb = ~limb + carry;
            carry = carry && limb == 0;
        }
        store(limbs + i * 8, limb);
    }
    return count;
}

// Divides the limbs in place and returns the remainder.
uint64_t divide(char* limbs, size_t count, uint64_t divisor) {
    unsigned __int128 rest = 0;
    while (count-- > 0) {
        rest = rest << 64 | load(limbs + count * 8);
        store(limbs + count * 8, static_cast<uint64_t>(rest / divisor));
        rest %= divisor;
    }
    return static_cast<uint64_t>(rest);
}

}  // namespace

HugeInteger trim_huge(HugeInteger value, bool isUnsigned) {
    const auto redundant = [&] {
        if (value[0] == 0x00) return isUnsigned || value[1] < 0x80;
        return value[0] == 0xFF && !isUnsigned && value[1] >= 0x80;
    };
    while (value.size() > 1 && redundant()) value = value.subspan(1);
    return value;
}

std::strong_ordering order_huge(HugeInteger a, HugeInteger b, bool isUnsigned) {
    a = trim_huge(a, isUnsigned);
    b = trim_huge(b, isUnsigned);
    const bool below = negative(a, isUnsigned);
    if (below != negative(b, isUnsigned)) {
        return below ? std::strong_ordering::less : std::strong_ordering::greater;
    }
    if (a.size() != b.size()) return below ? b.size() <=> a.size() : a.size() <=> b.size();
    return std::memcmp(a.data(), b.data(), a.size()) <=> 0;
}

void write_huge_hex(HugeInteger value, bool isUnsigned, TextRoom& text) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    text.add("0x");
    if (isUnsigned && !value.empty() && value.front() >= 0x80) text.add('0');
    for (const uint8_t octet : value) {
        text.add(kDigits[octet >> 4]);
        text.add(kDigits[octet & 0xF]);
    }
}

std::string_view write_huge_decimal(HugeInteger value, bool isUnsigned, std::span<char> room) {
    // The limbs shrink from the front half of the room faster than groups of digits grow from its end.
    constexpr uint64_t kGroup = 10'000'000'000'000'000'000u;
    constexpr size_t kGroupDigits = 19;
    char* const limbs = room.data();
    char* const end = limbs + room.size();
    char* start = end;
    size_t count = store_magnitude(value, isUnsigned, limbs);
    do {
        char digits[kGroupDigits + 1];
        const uint64_t group = divide(limbs, count, kGroup);
        while (count > 0 && load(limbs + (count - 1) * 8) == 0) --count;
        const size_t size = std::to_chars(digits, std::end(digits), group).ptr - digits;
        start = std::copy_backward(digits, digits + size, start);
        if (count > 0) {
            start -= kGroupDigits - size;
            std::fill_n(start, kGroupDigits - size, '0');
        }
    } while (count > 0);
    if (negative(value, isUnsigned)) *--start = '-';
    return {start, end};
}

}  // namespace qorvun

using namespace qorvun;

uint8_t* zeqToCanonicalHugeInt(uint32_t* length, uint8_t** octets, int isUnsigned) {
    const size_t trimmed = trim_huge({*octets, *length}, isUnsigned != 0).size();
    *octets += *length - trimmed;
    *length = static_cast<uint32_t>(trimmed);
    return *octets;
}

uint32_t zeqHugeIntToCanonical(uint8_t* octets, uint32_t length, int isUnsigned) {
    const HugeInteger trimmed = trim_huge({octets, length}, isUnsigned != 0);
    if (trimmed.size() < length) std::memmove(octets, trimmed.data(), trimmed.size());
    return static_cast<uint32_t>(trimmed.size());
}

int zeqCmpHugeInt(uint32_t lengthA, const uint8_t* a, uint32_t lengthB, const uint8_t* b, int isUnsigned) {
    const std::strong_ordering order = order_huge({a, lengthA}, {b, lengthB}, isUnsigned != 0);
    return (order > 0) - (order < 0);
}

// The low octet of the flags tells how the operands are read; any flag makes the result unsigned.
static uint8_t* calculate_trimmed(Operation operation, HugeInteger a, HugeInteger b, size_t octets, int flags,
                                  uint32_t* length, uint8_t* buffer) {
    const bool isUnsigned = (flags & 0xFF) != 0;
    const std::span<uint8_t> room(buffer, *length);
    const HugeInteger result = calculate(operation, {a, isUnsigned}, {b, isUnsigned}, octets, room);
    *length = static_cast<uint32_t>(trim_huge(result, flags != 0 || operation == Operation::Subtract).size());
    return room.last(*length).data();
}

uint8_t* zeqAddHugeInt(uint32_t lengthA, const uint8_t* a, uint32_t lengthB, const uint8_t* b,
                       uint32_t* length, uint8_t* buffer, int flags) {
    const size_t octets = size_t{std::max(lengthA, lengthB)} + 1;
    return calculate_trimmed(Operation::Add, {a, lengthA}, {b, lengthB}, octets, flags, length, buffer);
}

uint8_t* zeqSubHugeInt(uint32_t lengthA, const uint8_t* a, uint32_t lengthB, const uint8_t* b,
                       uint32_t* length, uint8_t* buffer, int flags) {
    const size_t octets = std::max(lengthA, lengthB);
    return calculate_trimmed(Operation::Subtract, {a, lengthA}, {b, lengthB}, octets, flags, length, buffer);
}
