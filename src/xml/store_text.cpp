// Sizes are compared before anything is stored, and digits are converted straight into their place.
#include "xml/store_text.h"

#include "codec/number_texts.h"
#include "codec/string_sink.h"
#include "codec/text_checks.h"
#include "model/constraints.h"
#include "qorvun/xml.h"
#include "values/decimal_fields.h"
#include "values/octet_texts.h"
#include "values/time/time_checks.h"
#include "xml/octet_classes.h"
#include "xml/type_names.h"

namespace qorvun {

// The message takes the type's XML name, or what zeq_typename() gives where the type has none, so
// a type without an XML form can be reported too.
void fail_value_expected(World& world, const TypeRecord& type) {
    fail(world, Row::XmlValueExpected, name_in_message(world, type));
}

// The index in the table is the code itself. Codes without an element name have a null entry,
// which must be tested first: a string_view can't be made from a null pointer. The counter is one
// octet wide, so the table must stay below 256 entries for the loop to end.
std::optional<uint8_t> control_character(std::string_view name) {
    for (uint8_t code = 0; code < std::size(_zeq_xmlcstr_ctrl); ++code)
        if (_zeq_xmlcstr_ctrl[code] && name == _zeq_xmlcstr_ctrl[code]) return code;
    return std::nullopt;
}

// ---- strings

namespace {

// How many of `count` units the value keeps.
uint64_t kept_of(World& world, const ValueSlot& slot, uint64_t count, bool checking) {
    const uint64_t limit = slot.limit(checking);
    // With a limit of 10, a count of 12 ends the call, or becomes 10 if the type is extensible.
    if (count > limit && !extensible(slot.type.record())) fail(world, Row::SizeViolated, count);
    return std::min(count, limit);
}

// Unlike other strings, a time over the limit is never cut, even in an extensible type. All checks
// run before new_string(), so a refused time takes no room in the value.
void store_time_text(World& world, const ValueSlot& slot, std::string_view text, bool checking) {
    if (text.size() > slot.limit(checking)) fail(world, Row::SizeViolated, text.size());
    // A type of Kind::Time has no single form to check, so only the canonical rules test it here.
    // The others are told apart by their universal tag.
    if (checking && slot.type.kind() != Kind::Time)
        check_time(world, text, static_cast<TimeType>(slot.type->universalTag));
    else if (checking && world.record->encodingRules == ZEQ_CXER)
        check_canonical_iso_time(world, text);
    std::ranges::copy(text, new_string(world, slot, text.size()));
}

}  // namespace

void store_characters(World& world, const ValueSlot& slot, const StringView& characters, bool checking) {
    const TypeRecord& type = slot.type.record();
    if (characters.unit > 1) {
        const uint64_t count = kept_of(world, slot, characters.count, checking);
        // The limit and new_string() count units, while the copy counts octets: 10 characters of 4
        // octets each move 40.
        std::copy_n(characters.octets(), count * characters.unit, new_string(world, slot, count));
        return;
    }
    std::span<const uint8_t> text(characters.octets(), characters.count);
    if (slot.type.traits().storage == Storage::Terminated) {
        // A reader of a terminated string would stop at a zero inside it and lose the rest without
        // notice.
        if (as_text(text).find('\0') != std::string_view::npos) fail(world, Row::EmbeddedNull);
        if (slot.type.kind() == Kind::Time || is_useful_time(type))
            return store_time_text(world, slot, as_text(text), checking);
    }
    // This count serves only the error message. The limit is compared with the octets in
    // text.size().
    const uint64_t count = checking ? check_decoded_text(world, slot.type, text) : text.size();
    if (const uint64_t limit = slot.limit(checking); text.size() > limit) {
        if (!extensible(type)) fail(world, Row::SizeViolated, count);
        text = cut_text(type, text, limit);
    }
    // The size is read again here, because cut_text() may have shortened the text.
    std::ranges::copy(text, new_string(world, slot, text.size()));
}

void store_hexadecimal(World& world, const ValueSlot& slot, std::string_view digits, bool checking) {
    const bool isOdd = digits.size() % 2;
    // Half an octet counts as a whole one, so 7 digits give 4. An odd text can thus be measured
    // against the limit before it is refused.
    uint64_t count = digits.size() / 2 + isOdd;
    if (slot.type.kind() != Kind::OctetsFixed)
        count = kept_of(world, slot, count, checking);
    else if (!isOdd && count != slot.type->bound)
        fail(world, Row::SizeViolated, count);
    // This has to come before read_hex(), which gets digits in pairs. For a fixed size it is also
    // the only error that an odd text can raise.
    if (isOdd) fail(world, Row::ValueMisencoded);
    // If an extensible type keeps 2 octets of "A1B2C3", only "A1B2" is read.
    read_hex(digits.substr(0, 2 * count), new_string(world, slot, count));
}

// The first digit becomes the highest bit: "01100001" gives 0x61. The mask leaves the lowest bit
// of each digit, which is all that differs between '0' and '1'. With the first digit in the lowest
// octet of the loaded word, the multiplier brings digit i to bit 63 - i, and no two partial
// products share a bit, so no carry disturbs the result.
void pack_bits(std::string_view digits, uint8_t* octets) {
    // The product has the low bits of eight digits side by side in its top octet.
    for (; digits.size() >= 8; digits.remove_prefix(8))
        *octets++ = static_cast<uint8_t>(
            (load<uint64_t>(digits.data()) & 0x0101010101010101) * 0x8040201008040201 >> 56);
    // Without this, a multiple of eight digits would write one octet more than the caller made
    // room for.
    if (digits.empty()) return;
    *octets = 0;
    // "101" gives 0xA0; the unused low bits stay zero.
    for (size_t i = 0; i < digits.size(); ++i) *octets |= static_cast<uint8_t>((digits[i] & 1) << (7 - i));
}

void store_bits(World& world, const ValueSlot& slot, std::string_view digits, bool checking) {
    const bool isNamed = has_named_bits(slot.type.record());
    const uint64_t limit = slot.limit(checking);
    if (digits.size() > limit) {
        // With a limit of 4, named bits "110000" become "1100" without loss, while "110001" is too
        // long unless the type is extensible.
        const bool losesNothing = isNamed && digits.find('1', limit) == digits.npos;  // X.680 22.7
        if (!losesNothing && !extensible(slot.type.record())) fail(world, Row::SizeViolated, digits.size());
        digits = digits.substr(0, limit);
    }
    // Named bits are filled up to the least size, but not beyond the limit. With a least size of
    // 8, "101" is stored as 8 bits in the octet 0xA0.
    const uint64_t count = std::max(digits.size(), isNamed ? std::min(least_size(slot.type), limit) : 0);
    StringSink sink(world, slot);
    uint8_t* const octets = sink.add(count);
    // Clears the octets that the digits don't fill completely. It must run before pack_bits(),
    // since the range includes the octet that holds the last few digits.
    std::fill(octets + digits.size() / 8, octets + (count + 7) / 8, 0);
    pack_bits(digits, octets);
    sink.finish();
}

// ---- numbers and arcs

uint64_t take_decimal(World& world, const char*& at, const char* end) {
    uint64_t value = 0;
    const char* next = at;
    for (; next != end && is_digit(*next); ++next) {
        uint64_t longer;
        // 18446744073709551616 overflows at its last digit. The position then moves past that
        // digit, and the error carries 1844674407370955161, the value so far.
        if (__builtin_mul_overflow(value, 10, &longer) ||
            __builtin_add_overflow(longer, *next - '0', &longer)) {
            at = next + 1;
            fail(world, Row::UnsignedIntegerTooLong, value);
        }
        value = longer;
    }
    at = next;
    return value;
}

// The reader keeps a reference to the scratch memory, which must outlive it. Clearing drops arcs
// left from an earlier value.
ArcReader::ArcReader(World& world, const TypeRef& type, WorkVec<uint64_t>& arcs)
    : world_(world),
      type_(type),
      rules_(type.kind() == Kind::RelativeOidEncoded ? OidKind::Relative : OidKind::Absolute),
      arcs_(arcs) {
    arcs_.clear();
}

// An arc is kept only after the rules have accepted it, so store() sees no refused one.
void ArcReader::take(const char*& at, const char* end) {
    const uint64_t arc = zeqXGetSubId(at, end);
    if (!rules_.accept(arc)) fail(world_, Row::BadOidValue, rules_.arcs() - 1);
    arcs_.push_back(arc);
}

// X.680 32.3; a number in parentheses is the arc, whatever stands before it.
uint64_t ArcReader::zeqXGetSubId(const char*& at, const char* end) {
    // Tests for the end before it reads, so a text that breaks off, as in "us(", gives an error
    // and no read past the end.
    const auto is_next = [&](auto holds) { return at != end && holds(*at); };
    const auto is = [](char wanted) { return [wanted](char c) { return c == wanted; }; };
    const char* const start = at;
    std::optional<uint64_t> arc;
    if (is_next(is_digit)) {
        arc = take_decimal(world_, at, end);
    } else {
        if (!is_next([](char c) { return is_of(kLetterOctet, c); })) refuse(at, end);
        while (is_next([](char c) { return is_of(kLetterOctet, c) || is_digit(c) || c == '-'; })) ++at;
        // An unknown name is no error yet, since a number in parentheses may follow: "us(840)"
        // gives 840 whether or not "us" is known.
        arc = standard_arc({start, at}, rules_.place());
    }
    if (is_next(is('('))) {
        ++at;
        if (!is_next(is_digit)) refuse(at, end);
        arc = take_decimal(world_, at, end);
        if (!is_next(is(')'))) refuse(at, end);
        ++at;
    }
    if (arc) return *arc;
    if (rules_.place() == ArcPlace::Root) fail(world_, Row::BadOidValue, 0);
    fail_value_expected(world_, type_.record());
}

// The position belongs to the caller, so it must move before the call ends. At the end of the text
// there is no character to step over.
void ArcReader::refuse(const char*& at, const char* end) const {
    if (at != end) ++at;
    fail_value_expected(world_, type_.record());
}

// To be called once after the last take(). A relative identifier may have any number of arcs here,
// but an absolute one needs two, because X.690 packs the first two into one subidentifier.
void ArcReader::store(const ValueSlot& slot, bool checking) {
    const Kind kind = type_.kind();
    if (arcs_.size() < 2 && kind != Kind::RelativeOidEncoded)
        fail(world_, Row::BadOidValue, kind == Kind::OidEncoded ? 1 : 0);
    store_arcs(world_, slot, std::span<const uint64_t>(arcs_.data(), arcs_.size()), checking);
}

}  // namespace qorvun
