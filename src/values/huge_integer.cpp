// Operands are thought of as extended to a common length, which leaves no special case for signs and carries.
#include "values/huge_integer.h"

#include <algorithm>
#include <charconv>

#include "model/fields.h"
#include "values/octet_texts.h"

namespace qorvun {
namespace {

// As many decimal digits as a limb holds.
constexpr uint64_t kGroup = 10'000'000'000'000'000'000u;
// 10^19 lies below 2^64 and 10^20 does not, so 19 digits are the most that fit a limb whatever
// they are.
constexpr size_t kGroupDigits = 19;

bool negative(HugeInteger value, bool isUnsigned) {
    return !isUnsigned && !value.empty() && value.front() >= 0x80;
}

// Reads a value from its least significant octet and goes on with the sign past its front: a
// signed FB gives FB, then FF at each further index, an unsigned one gives 00 there.
class Extended {
public:
    Extended(HugeInteger value, bool isUnsigned)
        : value_(value), sign_(negative(value, isUnsigned) ? 0xFF : 0x00) {}

    uint8_t from_end(size_t i) const { return i < value_.size() ? value_[value_.size() - 1 - i] : sign_; }

private:
    HugeInteger value_;
    uint8_t sign_;
};

// Fills the result from its end. Subtracting adds the complement and one.
void calculate(Extended a, Extended b, bool subtract, std::span<uint8_t> result) {
    const uint8_t complement = subtract ? 0xFF : 0x00;
    // The one that completes the complement enters as the first carry: 05 - 03 is 05 + FC + 1 =
    // 102, of which 02 is stored and the last carry dropped.
    unsigned carry = subtract;
    for (size_t i = 0; i < result.size(); ++i) {
        // Both operands are read at i before the result is written there, so an operand as long as
        // the result may share its memory; read_huge_decimal relies on this.
        carry += a.from_end(i) + (b.from_end(i) ^ complement);
        result[result.size() - 1 - i] = static_cast<uint8_t>(carry);
        carry >>= 8;
    }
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
            // FF 80 is extended to a limb of FFFFFFFFFFFFFF80, whose complement plus one is 80,
            // the magnitude 128. The carry passes to the next limb just as long as the sums come
            // out as 0.
            limb = ~limb + carry;
            carry = carry && limb == 0;
        }
        store<uint64_t>(limbs + i * 8, limb);
    }
    return count;
}

// Divides the limbs in place and returns the remainder.
uint64_t divide(char* limbs, size_t count, uint64_t divisor) {
    unsigned __int128 rest = 0;
    while (count-- > 0) {
        // The rest is below the divisor here, so the quotient fits 64 bits.
        rest = rest << 64 | load<uint64_t>(limbs + count * 8);
        store<uint64_t>(limbs + count * 8, static_cast<uint64_t>(rest / divisor));
        rest %= divisor;
    }
    return static_cast<uint64_t>(rest);
}

// Multiplies the limbs in place, adds a group of digits, and returns what the limbs no longer hold.
uint64_t append_group(std::span<uint64_t> limbs, uint64_t group) {
    unsigned __int128 carry = group;
    for (uint64_t& limb : limbs) {
        // The largest limb times kGroup plus the largest carry stays below 2^128. With no limbs
        // the group itself is returned and becomes the first limb.
        carry += static_cast<unsigned __int128>(limb) * kGroup;
        limb = static_cast<uint64_t>(carry);
        carry >>= 64;
    }
    return static_cast<uint64_t>(carry);
}

}  // namespace

// A leading octet goes when the next one still shows the same sign: signed 00 7F becomes 7F, but
// 00 80 stays. The result is a view into the same memory, and an empty value stays empty.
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
    // Both are trimmed and of one sign, so more octets mean a larger number, or a smaller one
    // below zero. At equal lengths plain octet order holds for negative numbers too: FE is -2 and
    // FF is -1.
    if (a.size() != b.size()) return below ? b.size() <=> a.size() : a.size() <=> b.size();
    return std::lexicographical_compare_three_way(a.begin(), a.end(), b.begin(), b.end());
}

HugeInteger add_huge(HugeInteger a, HugeInteger b, bool isUnsigned, std::span<uint8_t> room) {
    // The extra octet takes the carry, as in signed 7F + 01 = 00 80. In a smaller room the high
    // octets of the sum are lost.
    const std::span<uint8_t> sum = room.last(std::min(std::max(a.size(), b.size()) + 1, room.size()));
    calculate({a, isUnsigned}, {b, isUnsigned}, false, sum);
    return trim_huge(sum, isUnsigned);
}

HugeInteger subtract_huge(HugeInteger a, HugeInteger b, bool isUnsigned, std::span<uint8_t> room) {
    // No octet is added, since the distance fits the longer operand's length when read as
    // unsigned: signed 7F - 80 is 127 + 128 = FF. This needs a to be no less than b.
    const std::span<uint8_t> difference = room.last(std::min(std::max(a.size(), b.size()), room.size()));
    calculate({a, isUnsigned}, {b, isUnsigned}, true, difference);
    return trim_huge(difference, true);
}

void write_huge_hex(HugeInteger value, bool isUnsigned, TextRoom& text) {
    text.add("0x");
    if (isUnsigned && !value.empty() && value.front() >= 0x80) text.add('0');
    for (const uint8_t octet : value) {
        text.add(kHexDigits[octet >> 4]);
        text.add(kHexDigits[octet & 0xF]);
    }
}

std::string_view write_huge_decimal(HugeInteger value, bool isUnsigned, std::span<char> room) {
    // The limbs shrink from the front half of the room faster than groups of digits grow from its end.
    char* const limbs = room.data();
    char* const end = limbs + room.size();
    char* start = end;
    size_t count = store_magnitude(value, isUnsigned, limbs);
    do {
        char digits[kGroupDigits + 1];
        const uint64_t group = divide(limbs, count, kGroup);
        while (count > 0 && load<uint64_t>(limbs + (count - 1) * 8) == 0) --count;
        const size_t size = std::to_chars(digits, std::end(digits), group).ptr - digits;
        start = std::copy_backward(digits, digits + size, start);
        // A group with others in front of it needs its leading zeros: 10^19 + 5 first gives 5,
        // padded to 19 digits, then 1.
        if (count > 0) {
            start -= kGroupDigits - size;
            std::fill_n(start, kGroupDigits - size, '0');
        }
    } while (count > 0);
    if (negative(value, isUnsigned)) *--start = '-';
    return {start, end};
}

HugeInteger read_huge_decimal(std::string_view digits, bool isNegative, bool isUnsigned, HugeRoom& room) {
    uint64_t limbs[kLongestHuge / 8];
    size_t count = 0;
    // The first group takes the odd digits so that the others are full: 20 digits are read as 1
    // and 19.
    for (size_t size = (digits.size() - 1) % kGroupDigits + 1; !digits.empty(); size = kGroupDigits) {
        uint64_t group = 0;
        std::from_chars(digits.data(), digits.data() + size, group);
        digits.remove_prefix(size);
        if (const uint64_t carry = append_group({limbs, count}, group)) {
            if (count == std::size(limbs)) return {};
            limbs[count++] = carry;
        }
    }

    const std::span<uint8_t> octets = std::span(room).last(8 * count + 1);
    // The zero in front leaves room for a sign: signed 128 stays 00 80.
    octets[0] = 0;
    for (size_t i = 0; i < count; ++i) store(&octets[1 + 8 * i], __builtin_bswap64(limbs[count - 1 - i]));
    const std::span<uint8_t> number = octets.last(trim_huge(octets, isUnsigned).size());
    if (number.size() > kLongestHuge) return {};
    // Negates in place as 0 - number without changing the length, so 00 80 becomes FF 80.
    if (isNegative) calculate({{}, true}, {number, true}, true, number);
    return number;
}

}  // namespace qorvun
