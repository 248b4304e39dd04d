// The text is read arc by arc. What an arc may be depends on those before it, and only the first three are
// bound to standard names and numbers.
#include "values/oid/oid_iri.h"

#include <charconv>
#include <optional>
#include <utility>

#include "model/utf8.h"
#include "values/decimal_fields.h"
#include "values/text_room.h"

namespace qorvun {
namespace {

enum class Under { Root, ItuT, Iso, Recommendation, Any };

struct StandardArc {
    Under parent;
    std::string_view name;
    Under self;
};

constexpr StandardArc kStandardArcs[] = {
    {Under::Root, "0", Under::ItuT},
    {Under::Root, "ITU-T", Under::ItuT},
    {Under::Root, "1", Under::Iso},
    {Under::Root, "ISO", Under::Iso},
    {Under::Root, "2", Under::Any},
    {Under::Root, "Joint-ISO-ITU-T", Under::Any},
    {Under::ItuT, "0", Under::Recommendation},
    {Under::ItuT, "Recommendation", Under::Recommendation},
    {Under::ItuT, "Administration", Under::Any},
    {Under::ItuT, "Network-Operator", Under::Any},
    {Under::ItuT, "Identified-Organization", Under::Any},
    {Under::ItuT, "R-Recommendation", Under::Any},
    {Under::Iso, "Standard", Under::Any},
    {Under::Iso, "Registration-Authority", Under::Any},
    {Under::Iso, "Member-Body", Under::Any},
    {Under::Iso, "Identified-Organization", Under::Any},
};

bool is_number(std::string_view arc) {
    return digit_run(arc) == arc.size();
}
bool leading_zero(std::string_view arc) {
    return arc.size() > 1 && arc[0] == '0';
}

bool is_number_within(std::string_view arc, unsigned lowest, unsigned highest) {
    if (arc.size() > 2 || !is_number(arc) || leading_zero(arc)) return false;
    unsigned number = 0;
    std::from_chars(arc.data(), arc.data() + arc.size(), number);
    return number >= lowest && number <= highest;
}

// The characters beyond ASCII that RFC 3987 allows in a path segment.
bool is_ucschar(uint32_t code) {
    if (code < 0x10000) {
        return (code >= 0xA0 && code <= 0xD7FF) || (code >= 0xF900 && code <= 0xFDCF) ||
               (code >= 0xFDF0 && code <= 0xFFEF);
    }
    return code < 0xF0000 && (code & 0xFFFF) <= 0xFFFD && (code < 0xE0000 || code >= 0xE1000);
}

bool is_label_character(char c) {
    return is_digit(c) || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '-' || c == '.' ||
           c == '_' || c == '~';
}

// Where a number or label breaks the rules, if it does.
std::optional<size_t> label_fault(std::string_view label) {
    if (is_number(label) && leading_zero(label)) return 0;
    for (size_t at = 0; at < label.size();) {
        if (is_label_character(label[at])) {
            ++at;
            continue;
        }
        const auto* const octets = reinterpret_cast<const uint8_t*>(label.data());
        const Utf8Character character = getUTF8CharAsUINT32({octets + at, label.size() - at});
        if (!is_ucschar(character.code)) return at;
        at += character.length;
    }
    return {};
}

std::optional<size_t> arc_fault(std::string_view arc, Under& parent) {
    for (const StandardArc& standard : kStandardArcs) {
        if (standard.parent == parent && standard.name == arc) {
            parent = standard.self;
            return {};
        }
    }
    const Under place = std::exchange(parent, Under::Any);
    bool allowed = false;
    switch (place) {
        case Under::Root:
        case Under::Any:
            return label_fault(arc);
        case Under::ItuT:
        case Under::Iso:
            allowed = is_number_within(arc, 0, 39);
            break;
        case Under::Recommendation:
            allowed = is_number_within(arc, 1, 26) || (arc.size() == 1 && arc[0] >= 'A' && arc[0] <= 'Z');
            break;
    }
    if (allowed) return {};
    return 0;
}

}  // namespace

IriFault find_iri_fault(std::string_view text, bool absolute) {
    if (absolute && !text.starts_with('/')) return {Row::BadOidIri, text, 0};
    Under parent = absolute ? Under::Root : Under::Any;
    for (size_t start = absolute; start <= text.size();) {
        const std::string_view arc = text.substr(start, text.find('/', start) - start);
        if (arc.empty()) return {Row::BadOidIri, text, start};
        if (const std::optional<size_t> position = arc_fault(arc, parent)) {
            return {Row::BadOidIriArc, arc, *position};
        }
        start += arc.size() + 1;
    }
    return {};
}

void write_iri_excerpt(const IriFault& fault, std::span<char, kIriExcerptRoom> room) {
    constexpr std::string_view kCut = "...";
    constexpr size_t kShown = kIriExcerptRoom - 1;
    constexpr size_t kOneCut = kShown - kCut.size();
    constexpr size_t kTwoCuts = kOneCut - kCut.size();
    constexpr size_t kBefore = kTwoCuts / 2;

    const std::string_view quoted = fault.quoted;
    TextRoom text(room);
    if (quoted.size() <= kShown) {
        text.add(quoted);
    } else if (fault.position < kOneCut) {
        text.add(quoted.substr(0, kOneCut));
        text.add(kCut);
    } else if (quoted.size() - fault.position < kOneCut) {
        text.add(kCut);
        text.add(quoted.substr(quoted.size() - kOneCut));
    } else {
        text.add(kCut);
        text.add(quoted.substr(fault.position - kBefore, kTwoCuts));
        text.add(kCut);
    }
    text.add('\0');
}

void _zeq_check_oid_iri(World& world, std::string_view text, bool absolute) {
    const IriFault fault = find_iri_fault(text, absolute);
    if (fault.row == Row::NoMessage) return;
    char excerpt[kIriExcerptRoom];
    write_iri_excerpt(fault, excerpt);
    fail(world, fault.row, excerpt);
}

}  // namespace qorvun
