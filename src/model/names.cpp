// A name record begins with flag octets only when its first octet says so: 0 is an empty name, 0x20 to 0x7F
// plain text, bit 7 one function for every flag, and 0x01 to 0x1F the first of the flag octets. Then follows,
// for each flag set, the number of its function in base 128, and the text.
#include "model/names.h"

#include <algorithm>
#include <bit>

namespace qorvun {

namespace {

bool has_flag_octets(uint8_t first) {
    return first >= 0x01 && first < 0x20;
}

// The flag octets as one run of flags, and what follows them.
class FlagOctets {
public:
    explicit FlagOctets(const uint8_t* record) : record_(record) {
        bool more = record[0] & 0x10;
        while (more) more = record[++last_] & 0x80;
    }

    const uint8_t* end() const { return record_ + last_ + 1; }

    bool test(unsigned flag) const {
        if (flag < 4) return record_[0] >> (3 - flag) & 1;
        const unsigned octet = (flag - 4) / 7 + 1;
        return octet <= last_ && record_[octet] >> (6 - (flag - 4) % 7) & 1;
    }

    // Flags set that are numbered below the given one.
    unsigned count_below(unsigned flag) const {
        unsigned count = 0;
        for (unsigned i = 0; i < std::min(flag, 4 + 7 * last_); ++i) count += test(i);
        return count;
    }

    unsigned count() const { return count_below(4 + 7 * last_); }

private:
    const uint8_t* record_;
    unsigned last_ = 0;
};

const uint8_t* skip_numbers(const uint8_t* at, unsigned count) {
    for (; count; --count) {
        while (*at & 0x80) ++at;
        ++at;
    }
    return at;
}

}  // namespace

const char* name_of(const NameRecord* record) {
    if (!record) return "<anonymous>";
    const auto* octets = reinterpret_cast<const uint8_t*>(record);
    if (is_short_form(record)) return record + 1;
    if (!has_flag_octets(octets[0])) return record;
    const FlagOctets flags(octets);
    return reinterpret_cast<const char*>(skip_numbers(flags.end(), flags.count()));
}

bool zeqIsSetFlag(const NameRecord* record, unsigned flag) {
    if (!record) return false;
    const auto* octets = reinterpret_cast<const uint8_t*>(record);
    if (is_short_form(record)) return true;
    return has_flag_octets(octets[0]) && FlagOctets(octets).test(flag);
}

unsigned user_function_index(const NameRecord* record, unsigned flag) {
    const auto* octets = reinterpret_cast<const uint8_t*>(record);
    if (is_short_form(record)) return octets[0] & 0x7F;
    const FlagOctets flags(octets);
    const uint8_t* number = skip_numbers(flags.end(), flags.count_below(flag));
    unsigned index = 0;
    do index = index << 7 | (*number & 0x7F);
    while (*number++ & 0x80);
    return index;
}

const char* zeq_typename(const TypeRecord& type) {
    struct Tagged {
        uint64_t tag;
        const char* name;
    };
    constexpr Tagged strings[] = {{7, "ObjectDescriptor"}, {12, "UTF8String"},      {18, "NumericString"},
                                  {19, "PrintableString"}, {20, "TeletexString"},   {21, "VideotexString"},
                                  {22, "IA5String"},       {23, "UTCTime"},         {24, "GeneralizedTime"},
                                  {25, "GraphicString"},   {26, "VisibleString"},   {27, "GeneralString"},
                                  {35, "OID-IRI"},         {36, "RELATIVE-OID-IRI"}};
    constexpr Tagged times[] = {
        {14, "TIME"}, {31, "DATE"}, {32, "TIME-OF-DAY"}, {33, "DATE-TIME"}, {34, "DURATION"}};
    const auto named = [&](const auto& names, const char* other) {
        const auto* found = std::ranges::find(names, type.universalTag, &Tagged::tag);
        return found == std::end(names) ? other : found->name;
    };

    const auto kind = static_cast<Kind>(type.kind);
    const KindTraits& traits = traits_of(kind);
    if (kind == Kind::Time) return named(times, traits.name);
    if (traits.family != Family::CharString) return traits.name;
    if (traits.unit > 1) return type.universalTag == 12 ? "UTF8String" : traits.name;
    return named(strings, traits.name);
}

}  // namespace qorvun
