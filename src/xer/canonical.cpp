// The words for each broken rule, and the canonical form of times.
#include "xer/canonical.h"

#include "qorvun/xer.h"
#include "values/decimal_fields.h"

// A value of Uncanonical is the index of its text, so a new rule needs an entry at the same place
// in both lists.
const char* const _cxer_diag_msgs[25] = {
    "XML prolog not allowed",
    "whitespace not allowed",
    "uppercase hexadecimal digits should have been used",
    "invalid escape sequence",
    "empty-element tag expected",
    "REAL zero must consist of the single digit 0",
    "integer part of REAL must consist of a single non-zero digit",
    "REAL value must contain decimal point",
    "REAL value must contain fractional part",
    "REAL value may not contain trailing zeroes in fractional part",
    "REAL value must contain uppercase E followed by exponent",
    "REAL value may not contain plus sign(s)",
    "typed value should have been used",
    "no trailing zeroes allowed for this BIT STRING type",
    "default value encoding should have been present",
    "number form of OBJECT IDENTIFIER should have been used",
    "time type value must end with Z",
    "seconds should have been present",
    "invalid representation for midnight",
    "decimal point should have been used to separate fractional portions of seconds",
    "seconds fraction should not contain trailing zeroes",
    "XML encoding for contained type should have been used",
    "illegal character in XML value",
    "seconds fraction should be of definite length",
    "OpenTypes in HEX are not allowed",
};

namespace qorvun::xer {

using enum Uncanonical;
// Compares the lengths only. Two texts in the wrong order would still compile and give wrong
// messages.
static_assert(static_cast<size_t>(OpenTypeDigits) + 1 == std::size(_cxer_diag_msgs));

void fail(World& world, Uncanonical rule) {
    fail(world, Row::XmlNotCanonical, _cxer_diag_msgs[static_cast<size_t>(rule)]);
}

namespace {

// Moves the text past its first `size` characters, which end with hours, minutes and seconds.
std::optional<Uncanonical> take_up_to_seconds(std::string_view& text, size_t size) {
    // Seconds come last of the digits, so a text that is too short is taken to lack them.
    if (text.size() < size) return TimeSeconds;
    // A fraction mark among the expected digits means that the seconds were left out:
    // "9912312359.5Z" has 10 digits before the point, not 12. Any other character is simply wrong
    // there.
    if (const size_t digits = digit_run(text); digits < size)
        return text[digits] == ',' || text[digits] == '.' ? TimeSeconds : TimeCharacter;
    // The hours start 6 characters before the end of the digits, at 6 for a UTCTime. Both sides
    // are two digits by now, so comparing text orders them like numbers, and "24" is refused.
    if (text.substr(size - 6, 2) > "23") return TimeMidnight;
    text.remove_prefix(size);
    return std::nullopt;
}

}  // namespace

std::optional<Uncanonical> _zeq_cxerCheckUtime(std::string_view text) {
    if (const auto broken = take_up_to_seconds(text, sizeof "YYMMDDhhmmss" - 1)) return broken;
    if (!take(text, 'Z')) return TimeZone;
    return text.empty() ? std::nullopt : std::optional(TimeCharacter);
}

std::optional<Uncanonical> _zeq_cxerCheckGtime(std::string_view text) {
    if (const auto broken = take_up_to_seconds(text, sizeof "YYYYMMDDhhmmss" - 1)) return broken;
    // Must come before the check for the zone, which would blame the comma on something else.
    if (take(text, ',')) return TimeComma;
    if (take(text, '.')) {
        const size_t digits = digit_run(text);
        if (digits == 0) return TimeFraction;
        // At least one digit is there, so the index is valid. ".5" passes, while ".50" and ".0" do
        // not.
        if (text[digits - 1] == '0') return TimeTrailingZero;
        text.remove_prefix(digits);
    }
    // Behind the seconds only a Z may be left. "+0100" is refused for its characters, and an empty
    // rest or another single character for the missing Z.
    if (text.size() > 1) return TimeCharacter;
    return text == "Z" ? std::nullopt : std::optional(TimeZone);
}

}  // namespace qorvun::xer
