// OBJECT IDENTIFIER and RELATIVE-OID values: arcs, contents octets and texts.
//
// Contents octets are subidentifiers (X.690 8.19, 8.20): numbers in base 128, bit 8 being set in every octet
// but the last. The first one of an OBJECT IDENTIFIER holds two arcs.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <utility>

#include "values/text_room.h"

namespace qorvun {

enum class OidKind : uint8_t { Absolute, Relative };

// Where an arc stands, as far as that decides what it may be.
enum class ArcPlace : uint8_t { Root, UnderItuT, UnderIso, UnderRecommendation, Any };

// The arc that a name stands for at this place (X.660 A.2 to A.5): "iso", "member-body", the series "x".
std::optional<uint64_t> standard_arc(std::string_view name, ArcPlace place);

// What X.660 allows at the start of an OBJECT IDENTIFIER, asked arc by arc: 0 to 2, under 0 and 1 up to 39,
// under 0.0 the series A to Z as 1 to 26.
class ArcRules {
public:
    explicit ArcRules(OidKind kind = OidKind::Absolute)
        : place_(kind == OidKind::Absolute ? ArcPlace::Root : ArcPlace::Any) {}

    bool accept(uint64_t arc) {
        ++arcs_;
        switch (std::exchange(place_, ArcPlace::Any)) {
            case ArcPlace::Root:
                if (arc < 2) place_ = arc == 0 ? ArcPlace::UnderItuT : ArcPlace::UnderIso;
                return arc <= 2;
            case ArcPlace::UnderItuT:
                if (arc == 0) place_ = ArcPlace::UnderRecommendation;
                return arc < 40;
            case ArcPlace::UnderIso:
                return arc < 40;
            case ArcPlace::UnderRecommendation:
                return arc >= 1 && arc <= 26;
            default:
                return true;
        }
    }
    size_t arcs() const { return arcs_; }      // a refused one included
    ArcPlace place() const { return place_; }  // of the next arc

private:
    size_t arcs_ = 0;
    ArcPlace place_;
};

// ---- arcs to contents octets --------------------------------------------------------------------

using WideArc = unsigned __int128;  // the first two arcs together need 65 bits
constexpr size_t kLongestSubidentifier = 10;

constexpr WideArc joined_arcs(uint64_t first, uint64_t second) {
    return WideArc{first} * 40 + second;
}

template <class Arc>
constexpr size_t subidentifier_size(Arc arc) {
    size_t size = 1;
    while (arc >>= 7) ++size;
    return size;
}

// Returns the position after the last octet.
template <class Arc>
constexpr uint8_t* write_subidentifier(Arc arc, uint8_t* out) {
    const size_t size = subidentifier_size(arc);
    for (size_t i = size; i-- > 0; arc >>= 7) {
        out[i] = static_cast<uint8_t>((arc & 0x7F) | (i + 1 < size ? 0x80 : 0));
    }
    return out + size;
}

// ---- contents octets to arcs --------------------------------------------------------------------

using OidOctets = std::span<const uint8_t>;

// Moves the contents past their first subidentifier and returns it: nothing when its last octet is missing.
inline OidOctets take_subidentifier(OidOctets& contents) {
    for (size_t i = 0; i < contents.size(); ++i) {
        if (contents[i] < 0x80) {
            const OidOctets subidentifier = contents.first(i + 1);
            contents = contents.subspan(i + 1);
            return subidentifier;
        }
    }
    return {};
}

// Nothing when the arc needs more than 64 bits.
std::optional<uint64_t> arc_of(OidOctets subidentifier);

struct FirstArcs {
    uint64_t first;
    uint64_t second;
};
std::optional<FirstArcs> first_arcs_of(OidOctets subidentifier);

// ---- texts --------------------------------------------------------------------------------------

enum class OidNotation : uint8_t {
    Dotted,  // 1.2.840
    Braces,  // { 1 2 840 }
};

// By their return codes.
enum class OidResult : int {
    Success = 0,
    NoRoom = 1,
    BadContents = 5,
    BadText = 10,
    BadArc = 33,
};

OidResult write_oid_text(OidOctets contents, OidKind kind, OidNotation notation, TextRoom& text);

struct OidContents {
    OidResult result;
    size_t size;  // octets written
};

// Reads either notation: blanks, full stops and braces all separate arcs.
OidContents read_oid_text(std::string_view text, OidKind kind, std::span<uint8_t> room);

}  // namespace qorvun
