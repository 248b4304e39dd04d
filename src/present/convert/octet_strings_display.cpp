// Display functions: the value printer hands them the text that it would print for an OCTET STRING, such as
// '4142'H, and they print what the octets mean. A text of another form is printed as it is.
#include <algorithm>
#include <array>
#include <optional>

#include "present/characters.h"
#include "present/convert/octet_strings.h"
#include "present/print_out.h"
#include "qorvun/present.h"
#include "values/decimal_fields.h"

using namespace qorvun;

namespace {

// Two to an octet.
class HexDigits {
public:
    // Keeps a view only, so the printed text has to outlive the object.
    explicit HexDigits(std::string_view digits) : digits_(digits) {}

    size_t octets() const { return digits_.size() / 2; }
    // digits_of lets only hexadecimal digits through, so hex_value is never negative here and the
    // cast keeps its value.
    unsigned operator[](size_t i) const { return static_cast<unsigned>(hex_value(digits_[i])); }
    uint8_t octet(size_t i) const { return static_cast<uint8_t>((*this)[2 * i] << 4 | (*this)[2 * i + 1]); }

private:
    std::string_view digits_;
};

std::optional<HexDigits> digits_of(std::string_view text) {
    // The shortest text is ''H, an empty string. Requiring three characters also keeps the
    // subtraction in the next line from wrapping.
    if (text.size() < 3 || text[0] != '\'' || !text.ends_with("'H")) return {};
    const std::string_view digits = text.substr(1, text.size() - 3);
    const bool good = std::ranges::all_of(digits, [](char digit) { return hex_value(digit) >= 0; });
    // An odd number of digits is refused, as the last one would belong to no whole octet. The text
    // is then printed as it stands.
    return good && digits.size() % 2 == 0 ? std::optional(HexDigits(digits)) : std::nullopt;
}

// Runs the given print only when the text has the hexadecimal form, and finishes the output in
// either case. A null text prints nothing.
template <class Print>
void display(ZeqGlobal* world, const char* text, Print print) {
    if (!text) return;
    PrintOut out(world);
    if (const auto digits = digits_of(text))
        print(out, *digits);
    else
        out.add(text);
    out.finish();
}

constexpr unsigned kFiller = 15;

char decimal_or_unknown(unsigned digit) {
    return digit < 10 ? kHexDigits[digit] : '?';
}

}  // namespace

void zeqPrintOctetAsASCII(ZeqGlobal* world, char* text) {
    display(world, text, [](PrintOut& out, HexDigits digits) {
        out.add('"');
        for (size_t i = 0; i < digits.octets(); ++i) out.add(printable_or(digits.octet(i), '?'));
        out.add('"');
    });
}

void zeqPrintOctetAsBCDString(ZeqGlobal* world, char* text) {
    display(world, text, [](PrintOut& out, HexDigits digits) {
        out.add('"');
        // Ends at the first filler wherever it is, so '123F'H prints "123" and digits behind a
        // filler don't appear. Other values above 9 print as '?'.
        for (size_t i = 0; i < 2 * digits.octets() && digits[i] != kFiller; ++i)
            out.add(decimal_or_unknown(digits[i]));
        out.add('"');
    });
}

void zeqPrintOctetAsTBCDString(ZeqGlobal* world, char* text) {
    display(world, text, [](PrintOut& out, HexDigits digits) {
        out.add('"');
        for (size_t i = 0; i < digits.octets(); ++i) {
            // The low half comes first, so '21F3'H prints "123".
            for (const unsigned digit : {digits[2 * i + 1], digits[2 * i]}) {
                // kTelephoneDigits has no character for 15, so this check must come before the
                // lookup. It leaves only the inner loop: the octets after this one are still
                // printed.
                if (digit == kFiller) break;
                out.add(kTelephoneDigits[digit]);
            }
        }
        out.add('"');
    });
}

void zeqPrintOctetAsIPAddress(ZeqGlobal* world, char* text) {
    display(world, text, [](PrintOut& out, HexDigits digits) {
        std::array<uint8_t, 16> ipv6;
        if (digits.octets() == ipv6.size()) {
            for (size_t i = 0; i < ipv6.size(); ++i) ipv6[i] = digits.octet(i);
            // Exactly the longest address. put_ipv6 adds no NUL, so the loop below goes by the end
            // that it returns.
            char address[kLongestIpv6];
            const char* const end = put_ipv6(address, ipv6);
            // Turns a to f into capitals. Digits and colons sort below 'a' and pass unchanged.
            for (const char* at = address; at != end; ++at) out.add(*at >= 'a' ? *at - 'a' + 'A' : *at);
            return;
        }
        for (size_t i = 0; i < digits.octets(); ++i) {
            // Three characters hold the largest octet, 255, and the pair of pointers below needs
            // no NUL.
            char number[3];
            if (i > 0) out.add('.');
            out.add({number, put_number(number, digits.octet(i))});
        }
    });
}

// Nine octets: YY MM DD hh mm ss in BCD, a sign, and the hours and minutes from UTC.
void zeqPrintOctetAsTimeStamp(ZeqGlobal* world, char* text) {
    display(world, text, [&](PrintOut& out, HexDigits digits) {
        // With any other number of octets the value can't be split into fields, so the original
        // text is printed.
        if (digits.octets() != kTimeStampSize) return out.add(text);
        const bool yearKnown = std::max(digits[0], digits[1]) < 10;
        // Years 00 to 39 belong to 20xx and 40 to 99 to 19xx, the same limit as in read_octets.
        // The century stays unknown if either digit is not decimal.
        out.add(!yearKnown ? "??" : digits[0] < 4 ? "20" : "19");
        for (size_t i = 0; i < 12; ++i) out.add(decimal_or_unknown(digits[i]));
        // Octet 6 is a character, not two digits, so digits 12 and 13 are left out and the loop
        // below resumes at 14. '1812141030002B0100'H prints 20181214103000+0100.
        const uint8_t sign = digits.octet(6);
        out.add(sign == '+' || sign == '-' ? static_cast<char>(sign) : '?');
        for (size_t i = 14; i < 18; ++i) out.add(decimal_or_unknown(digits[i]));
    });
}
