// One table tells the reader where a name, a run of text or an attribute's value ends.
#pragma once

#include <emmintrin.h>

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace qorvun {

enum OctetClass : uint16_t {
    kWhiteOctet = 0x001,
    kLetterOctet = 0x002,      // of ASCII
    kSimpleNameOctet = 0x004,  // ASCII letters, digits, '.', '-' and '_'
    kNameOctet = 0x008,        // ... ':' and all beyond ASCII; zeqEXDCheckName is stricter
    kControlOctet = 0x010,     // those that XML 1.0 2.2 forbids
    kMarkupOctet = 0x020,      // may end a tag, or begin a value in it
    kTokenOctet = 0x040,       // no white space
    kQuotedOctet = 0x080,      // needs no attention between the quotes of an attribute
    kOpeningOctet = 0x800,     // '<' and '&'

    // ASCII that stands for itself
    kPlainInContent = 0x100,
    kPlainInCdata = 0x200,
    kPlainInValue = 0x400,
};

inline constexpr auto kOctetClasses = [] {
    std::array<uint16_t, 256> classes{};
    for (unsigned octet = 0; octet < classes.size(); ++octet) {
        const auto among = [&](std::string_view some) {
            return some.find(static_cast<char>(octet)) != some.npos;
        };
        const auto add = [&](OctetClass name, bool holds) { classes[octet] |= holds ? name : 0; };
        const bool isWhite = among(" \t\n\r");
        const bool isControl = octet < ' ' && !isWhite;
        const bool isLetter = (octet | 0x20) >= 'a' && (octet | 0x20) <= 'z';
        const bool isSimple = isLetter || among("0123456789.-_");
        const bool isPlain = octet < 0x80 && !isControl && octet != '\r';
        add(kWhiteOctet, isWhite);
        add(kLetterOctet, isLetter);
        add(kSimpleNameOctet, isSimple);
        add(kNameOctet, isSimple || octet == ':' || octet >= 0x80);
        add(kControlOctet, isControl);
        add(kMarkupOctet, among("<>/'\""));
        add(kTokenOctet, !isWhite);
        add(kQuotedOctet, !isControl && !among("<&'\""));
        add(kOpeningOctet, among("<&"));
        add(kPlainInContent, isPlain && !among("<&"));
        add(kPlainInCdata, isPlain && octet != ']');
        add(kPlainInValue, isPlain && !among("&\t\n"));
    }
    return classes;
}();

// Whether an octet is of one of the classes.
constexpr bool is_of(unsigned classes, char octet) {
    return kOctetClasses[static_cast<uint8_t>(octet)] & classes;
}

// The first octet that is not, or `end`.
inline const char* pass_octets(unsigned classes, const char* at, const char* end) {
    while (at != end && is_of(classes, *at)) ++at;
    return at;
}

// ---- the same for a block of octets at once, all of which may be read: how many it begins with

inline constexpr std::ptrdiff_t kOctetBlock = 16;

namespace detail {

inline __m128i within(__m128i octets, char first, char last) {
    const __m128i shifted = _mm_add_epi8(octets, _mm_set1_epi8(static_cast<char>(0x80 - first)));
    return _mm_cmplt_epi8(shifted, _mm_set1_epi8(static_cast<char>(0x80 + last - first + 1)));
}
inline __m128i equal(__m128i octets, char one) {
    return _mm_cmpeq_epi8(octets, _mm_set1_epi8(one));
}
inline unsigned leading(__m128i holds) {
    return std::countr_one(static_cast<unsigned>(_mm_movemask_epi8(holds)));
}

}  // namespace detail

// Of kSimpleNameOctet.
inline unsigned simple_name_octets(const char* block) {
    using namespace detail;
    const __m128i octets = _mm_loadu_si128(reinterpret_cast<const __m128i*>(block));
    const __m128i letters = within(octets | _mm_set1_epi8(0x20), 'a', 'z');
    return leading(letters | (within(octets, '-', '9') ^ equal(octets, '/')) | equal(octets, '_'));
}

// Of kPlainInContent, but for tab and line feed.
inline unsigned printable_octets(const char* block) {
    using namespace detail;
    const __m128i octets = _mm_loadu_si128(reinterpret_cast<const __m128i*>(block));
    return leading(_mm_cmpgt_epi8(octets, _mm_set1_epi8(0x1F)) ^ (equal(octets, '<') | equal(octets, '&')));
}

}  // namespace qorvun
