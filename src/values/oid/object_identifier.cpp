// Texts are converted arc by arc, straight into the room of the result.
#include "values/oid/object_identifier.h"

#include <charconv>

namespace qorvun {
namespace {

// Nothing for what only leading zeros could make valid.
std::optional<WideArc> number_of(OidOctets subidentifier) {
    if (subidentifier.size() > kLongestSubidentifier + 1) return {};
    WideArc number = 0;
    for (const uint8_t octet : subidentifier) number = number << 7 | (octet & 0x7F);
    return number;
}

bool is_arc(WideArc number) {
    return number >> 64 == 0;
}

struct NamedArc {
    ArcPlace place;
    std::string_view name;
    uint64_t number;
};

constexpr NamedArc kNamedArcs[] = {
    {ArcPlace::Root, "itu-t", 0},
    {ArcPlace::Root, "ccitt", 0},
    {ArcPlace::Root, "iso", 1},
    {ArcPlace::Root, "joint-iso-itu-t", 2},
    {ArcPlace::Root, "joint-iso-ccitt", 2},
    {ArcPlace::UnderItuT, "recommendation", 0},
    {ArcPlace::UnderItuT, "question", 1},
    {ArcPlace::UnderItuT, "administration", 2},
    {ArcPlace::UnderItuT, "network-operator", 3},
    {ArcPlace::UnderItuT, "identified-organization", 4},
    {ArcPlace::UnderItuT, "data", 9},
    {ArcPlace::UnderIso, "standard", 0},
    {ArcPlace::UnderIso, "registration-authority", 1},
    {ArcPlace::UnderIso, "member-body", 2},
    {ArcPlace::UnderIso, "identified-organization", 3},
};

}  // namespace

std::optional<uint64_t> standard_arc(std::string_view name, ArcPlace place) {
    if (place == ArcPlace::UnderRecommendation && name.size() == 1 && name[0] >= 'a' && name[0] <= 'z')
        return name[0] - 'a' + 1;
    for (const NamedArc& arc : kNamedArcs)
        if (arc.place == place && arc.name == name) return arc.number;
    return {};
}

std::optional<uint64_t> arc_of(OidOctets subidentifier) {
    const std::optional<WideArc> number = number_of(subidentifier);
    if (!number || !is_arc(*number)) return {};
    return static_cast<uint64_t>(*number);
}

std::optional<FirstArcs> first_arcs_of(OidOctets subidentifier) {
    const std::optional<WideArc> number = number_of(subidentifier);
    if (!number) return {};
    const uint64_t first = *number < 40 ? 0 : *number < 80 ? 1 : 2;
    const WideArc second = *number - first * 40;
    if (!is_arc(second)) return {};
    return FirstArcs{first, static_cast<uint64_t>(second)};
}

OidResult write_oid_text(OidOctets contents, OidKind kind, OidNotation notation, TextRoom& text) {
    if (contents.empty() || contents.back() >= 0x80) return OidResult::BadContents;
    const bool braces = notation == OidNotation::Braces;
    bool following = false;
    const auto add_arc = [&](uint64_t arc) {
        if (following) text.add(braces ? ' ' : '.');
        text.add_number(arc);
        following = true;
    };
    if (braces) text.add("{ ");
    if (kind == OidKind::Absolute) {
        const std::optional<FirstArcs> arcs = first_arcs_of(take_subidentifier(contents));
        if (!arcs) return OidResult::BadArc;
        add_arc(arcs->first);
        add_arc(arcs->second);
    }
    while (!contents.empty()) {
        const std::optional<uint64_t> arc = arc_of(take_subidentifier(contents));
        if (!arc) return OidResult::BadArc;
        add_arc(*arc);
    }
    if (braces) text.add(" }");
    return OidResult::Success;
}

OidContents read_oid_text(std::string_view text, OidKind kind, std::span<uint8_t> room) {
    ArcRules rules;
    uint64_t first = 0;
    size_t size = 0;
    for (;;) {
        text.remove_prefix(std::min(text.find_first_not_of(" .{}"), text.size()));
        if (text.empty()) break;

        uint64_t arc = 0;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), arc);
        if (error == std::errc::invalid_argument) return {OidResult::BadText, size};
        if (error != std::errc{}) return {OidResult::BadArc, size};
        text.remove_prefix(end - text.data());

        WideArc number = arc;
        if (kind == OidKind::Absolute) {
            if (!rules.accept(arc)) return {OidResult::BadArc, size};
            if (rules.arcs() == 1) {
                first = arc;
                continue;
            }
            if (rules.arcs() == 2) number = joined_arcs(first, arc);
        }
        uint8_t octets[kLongestSubidentifier];
        const size_t count = write_subidentifier(number, octets) - octets;
        if (count > room.size() - size) return {OidResult::NoRoom, size};
        std::copy_n(octets, count, room.data() + size);
        size += count;
    }
    return {size > 0 ? OidResult::Success : OidResult::BadText, size};
}

}  // namespace qorvun
