// Characters, digits and network addresses in OCTET STRINGs, to and from the texts that people type.
#include "present/convert/octet_strings.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <optional>
#include <utility>

#include "present/characters.h"
#include "qorvun/present.h"
#include "values/decimal_fields.h"

using namespace qorvun;

// ---- characters

int zeqConvertASCIIToOctet(ZeqGlobal* world, const char* text, unsigned length, unsigned char** octets,
                           unsigned* octetsLength) {
    if (!world || !text || !octets || !octetsLength) return ZEQ_BAD_ARGUMENT;
    *octetsLength = length;
    // An empty text succeeds with a length of 0 and never reaches give, so *octets keeps what the
    // caller put there and no memory is taken.
    if (length == 0) return ZEQ_SUCCESS;
    return give(world, octets, length, [&](uint8_t* out) {
        memcpy(out, text, length);
        return ZEQ_SUCCESS;
    });
}

// Makes one character of each octet. An octet that is replaced by '?' can't be recovered, so this
// does not always undo zeqConvertASCIIToOctet.
int zeqConvertOctetToASCII(ZeqGlobal* world, const unsigned char* octets, unsigned length, char** text) {
    if (!world || !octets || !text) return ZEQ_BAD_ARGUMENT;
    // The length is widened before 1 is added for the NUL, so the largest unsigned length can't
    // wrap round to a room of zero.
    return give(world, text, size_t{length} + 1, [&](char* out) {
        for (const uint8_t octet : std::span(octets, length)) *out++ = printable_or(octet, '?');
        *out = '\0';
        return ZEQ_SUCCESS;
    });
}

// ---- digits, two to an octet

namespace {

// The position of a character in digits is the value of its half octet, so the length of digits
// also sets which values unpack accepts.
struct Packing {
    std::string_view digits;
    bool lowFirst;  // the first digit is in the low half
};
// Just the ten decimal digits: '*', '#' and letters are bad input here, though kTbcd takes them.
constexpr Packing kBcd{kTelephoneDigits.substr(0, 10), false};
constexpr Packing kTbcd{kTelephoneDigits, true};
constexpr unsigned kFiller = 15;  // half of the last octet, when the digits are odd in number

// Looks up two characters at a time and joins their positions to one octet. "123" becomes 12 3F
// with kBcd and 21 F3 with kTbcd.
int pack(ZeqGlobal* world, const Packing& packing, const char* text, unsigned length, uint8_t** octets,
         unsigned* octetsLength) {
    if (!world || !text || !octets || !octetsLength) return ZEQ_BAD_ARGUMENT;
    // Rounds up, so that an odd last digit gets an octet of its own: three digits take two octets.
    const size_t size = (size_t{length} + 1) / 2;
    *octetsLength = static_cast<unsigned>(size);
    if (length == 0) return ZEQ_SUCCESS;
    return give(world, octets, size, [&](uint8_t* out) {
        for (size_t i = 0; i < length; i += 2) {
            size_t first = packing.digits.find(text[i]);
            // Past the end of an odd text the filler takes the place of the second digit.
            size_t second = i + 1 < length ? packing.digits.find(text[i + 1]) : kFiller;
            // An unknown character gives npos, which is greater than kFiller. Known ones are at
            // most 14, as the longest list has 15 characters, so 15 itself can only come from the
            // missing last digit.
            if (first > kFiller || second > kFiller) return ZEQ_BAD_INPUT;
            // From here on first means the high half. For "123" in TBCD the last pair (3, 15)
            // turns into (15, 3), which is written as F3.
            if (packing.lowFirst) std::swap(first, second);
            *out++ = static_cast<uint8_t>(first << 4 | second);
        }
        return ZEQ_SUCCESS;
    });
}

// Reverses pack and refuses what pack can't have written, apart from leaving an empty string to
// become an empty text.
int unpack(ZeqGlobal* world, const Packing& packing, const uint8_t* octets, unsigned length, char** text) {
    if (!world || !octets || !text) return ZEQ_BAD_ARGUMENT;
    return give(world, text, 2 * size_t{length} + 1, [&](char* out) {
        for (size_t i = 0; i < length; ++i) {
            unsigned first = octets[i] >> 4, second = octets[i] & 15;
            // After the swap first is the digit that comes first in the text, whichever half held
            // it, so the checks below serve both packings.
            if (packing.lowFirst) std::swap(first, second);
            // A filler counts only as the second digit of the last octet. Anywhere else 15 is an
            // ordinary value, which the next check refuses.
            const bool filled = second == kFiller && i + 1 == length;
            // This keeps both indexes within digits: BCD refuses 10 to 15, TBCD only 15. A filler
            // in its proper place is compared as 0, so it passes.
            if (std::max(first, filled ? 0 : second) >= packing.digits.size()) return ZEQ_BAD_INPUT;
            *out++ = packing.digits[first];
            if (!filled) *out++ = packing.digits[second];
        }
        *out = '\0';
        return ZEQ_SUCCESS;
    });
}

}  // namespace

int zeqConvertBCDStringToOctet(ZeqGlobal* world, const char* digits, unsigned length, unsigned char** octets,
                               unsigned* octetsLength) {
    return pack(world, kBcd, digits, length, octets, octetsLength);
}

int zeqConvertTBCDStringToOctet(ZeqGlobal* world, const char* digits, unsigned length, unsigned char** octets,
                                unsigned* octetsLength) {
    return pack(world, kTbcd, digits, length, octets, octetsLength);
}

int zeqConvertOctetToBCDString(ZeqGlobal* world, const unsigned char* octets, unsigned length, char** text) {
    return unpack(world, kBcd, octets, length, text);
}

int zeqConvertOctetToTBCDString(ZeqGlobal* world, const unsigned char* octets, unsigned length, char** text) {
    return unpack(world, kTbcd, octets, length, text);
}

// ---- network addresses

namespace {

constexpr size_t kIpv6Size = 16;

// One octet for each number, however many there are.
bool read_dotted(std::string_view text, std::span<uint8_t> octets) {
    for (size_t i = 0; i < octets.size(); ++i)
        if ((i > 0 && !take(text, '.')) || !take_number(text, octets[i])) return false;
    // Text left over after the last number makes the address bad.
    return text.empty();
}

// Groups of 16 bits with colons between them; returns the octets they fill.
std::optional<size_t> read_groups(std::string_view text, size_t longestGroup, std::span<uint8_t> octets) {
    size_t size = 0;
    // Each round writes two octets, so the size of the span has to be even. It is 16 for the
    // front, and for the back 16 less the even size of the front.
    while (size < octets.size()) {
        uint16_t group = 0;
        const char* const begin = text.data();
        const auto [end, error] = std::from_chars(begin, begin + text.size(), group, 16);
        const auto digits = static_cast<size_t>(end - begin);
        // from_chars reports an error for an empty group and for a value above ffff, so a colon at
        // the end or a second "::" fails here. Leading zeros count as digits for longestGroup.
        if (error != std::errc{} || digits > longestGroup) return {};
        octets[size++] = static_cast<uint8_t>(group >> 8);
        octets[size++] = static_cast<uint8_t>(group);
        text.remove_prefix(digits);
        if (text.empty()) return size;
        if (!take(text, ':')) return {};
    }
    // Reached when a colon follows the group that filled the last octets, as with a ninth group,
    // or when there was no room to begin with.
    return {};
}

// Groups that are missing are zero: those of the gap, or at the end when there is none. Only in front of the
// gap may a group have more than four digits, as leading zeros.
bool read_ipv6(std::string_view text, std::span<uint8_t, kIpv6Size> octets) {
    // Only the groups in the text are written later, so the missing ones have to be zero
    // beforehand.
    std::ranges::fill(octets, 0);
    const size_t gap = text.find("::");
    std::string_view front = text.substr(0, gap);
    // One colon in front of the first group is skipped.
    take(front, ':');
    // With "::" at the very start there is no front, and read_groups would refuse the empty text.
    const auto frontSize = gap == 0 ? 0 : read_groups(front, front.npos, octets);
    if (!frontSize) return false;
    // Without a gap, or with the gap at the end, the zeros from the fill already complete the
    // address.
    if (gap == text.npos || gap + 2 == text.size()) return true;

    std::array<uint8_t, kIpv6Size> back;
    // The back gets only the room that the front has left, so both together never exceed 16
    // octets. The gap may then stand for no group at all.
    const auto backSize = read_groups(text.substr(gap + 2), 4, std::span(back).subspan(*frontSize));
    if (!backSize) return false;
    // The back belongs at the end of the address. For "1::2" the front fills octets 0 and 1, and
    // the back is read into back[2] and back[3] and copied to octets 14 and 15.
    std::copy_n(back.data() + *frontSize, *backSize, octets.data() + octets.size() - *backSize);
    return true;
}

}  // namespace

char* qorvun::put_ipv6(char* out, std::span<const uint8_t, kIpv6Size> octets) {
    constexpr size_t kGroups = kIpv6Size / 2;
    const auto group = [&](size_t i) { return octets[2 * i] << 8 | octets[2 * i + 1]; };
    size_t gap = kGroups, gapSize = 1;  // one zero is no gap
    for (size_t i = 0, zeros = 0; i < kGroups; ++i) {
        zeros = group(i) == 0 ? zeros + 1 : 0;
        // Only a longer run replaces an earlier one, so the first of two equal runs is left out.
        // In 2001:db8:0:0:1:0:0:1 the gap is at group 2, and the run at group 5 is written as
        // zeros.
        if (zeros > gapSize) {
            gapSize = zeros;
            gap = i + 1 - zeros;
        }
    }
    for (size_t i = 0; i < kGroups; ++i) {
        if (i == gap) {
            *out++ = ':';
            *out++ = ':';
            // Goes on with the group behind the gap in the same round, since "::" already
            // separates it. If the gap reaches the end, no group is left to write.
            i += gapSize;
            if (i == kGroups) break;
        } else if (i > 0) {
            *out++ = ':';
        }
        // A group of 16 bits has at most four hexadecimal digits, so to_chars always has enough
        // room here.
        out = std::to_chars(out, out + 4, group(i), 16).ptr;
    }
    return out;
}

int zeqConvertIPAddressToOctet(ZeqGlobal* world, const char* text, unsigned length, unsigned char** octets,
                               unsigned* octetsLength) {
    if (!world || !text || !octets || !octetsLength) return ZEQ_BAD_ARGUMENT;
    const std::string_view address(text, length);
    const bool isIpv6 = address.find(':') != address.npos;
    const size_t size = isIpv6 ? kIpv6Size : 1 + static_cast<size_t>(std::ranges::count(address, '.'));
    const int code = give(world, octets, size, [&](uint8_t* out) {
        const bool good = isIpv6 ? read_ipv6(address, std::span<uint8_t, kIpv6Size>(out, kIpv6Size))
                                 : read_dotted(address, {out, size});
        return good ? ZEQ_SUCCESS : ZEQ_BAD_INPUT;
    });
    *octetsLength = code == ZEQ_SUCCESS ? static_cast<unsigned>(size) : 0;
    return code;
}

int zeqConvertOctetToIPAddress(ZeqGlobal* world, const unsigned char* octets, unsigned length, char** text) {
    if (!world || !octets || !text) return ZEQ_BAD_ARGUMENT;
    if (length == 0) return ZEQ_BAD_INPUT;
    const std::span<const uint8_t> address(octets, length);
    constexpr size_t kIpv6Room = 46, kLeastRoom = 16;  // what callers are told to provide
    // The length alone decides. Sixteen octets that were read from sixteen dotted numbers come
    // back in the colon form.
    const bool isIpv6 = length == kIpv6Size;
    // Each octet needs up to three digits and a dot, and the place of the dot that the last one
    // lacks serves for the NUL: 16 characters for four octets.
    return give(world, text, isIpv6 ? kIpv6Room : std::max(4 * address.size(), kLeastRoom), [&](char* out) {
        if (isIpv6) {
            out = put_ipv6(out, address.first<kIpv6Size>());
        } else {
            for (size_t i = 0; i < address.size(); ++i) {
                if (i > 0) *out++ = '.';
                out = put_number(out, address[i]);
            }
        }
        *out = '\0';
        return ZEQ_SUCCESS;
    });
}
