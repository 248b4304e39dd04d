// Strings of bits, octets and characters. Each comes down to one run of contents octets, which CER cuts into
// segments when it is long (X.690 9.2); only BER with indefinite lengths shows the segments in which a value
// is held.
#include <algorithm>

#include "ber/encoder.h"
#include "ber/trace.h"
#include "codec/contents_octets.h"
#include "codec/text_checks.h"
#include "core/memory/release.h"
#include "model/bits.h"
#include "values/time/time_checks.h"

namespace qorvun::ber {

namespace {

constexpr uint64_t kCerSegment = 1000;  // contents octets

}  // namespace

// `count` is in the unit of the type's own limit: elements, characters, octets or bits.
void Encoder::check_size(const ValueRef& value, uint64_t count) {
    if (count > size_limit(value, checking_)) fail(world_, Row::SizeExceeded, count);
}

// ---- octets and characters --------------------------------------------------------------------------------

uint8_t* Encoder::encode_byt(const ValueRef& value, uint8_t* at) {
    return write_octets(value.type, checked_octets(value), at);
}

// Pointer and size are checked on the value as it is held, before padding is dropped or characters
// are converted.
std::span<const uint8_t> Encoder::checked_octets(const ValueRef& value) {
    const TypeRecord& type = value.type.record();
    const Kind kind = value.type.kind();
    const StringView string = string_of(value);
    if (string.count && !string.octets()) fail(world_, Row::NullPointerInValue);
    check_size(value, string.count);

    // Wide characters leave here, so none of the steps below apply to them.
    if (string.unit > 1) return wide_octets(value, string);
    std::span<const uint8_t> octets(string.octets(), string.count);
    if (kind == Kind::HugeInteger) octets = huge_contents(world_, type, octets);
    // Padding is cut from the end, but one character always stays. A text of three blanks becomes
    // one blank.
    if (kind == Kind::CharsPadded)
        while (octets.size() > 1 && (octets.back() == ' ' || octets.back() == 0))
            octets = octets.first(octets.size() - 1);

    // Canonical rules need this step even without checking, as the text that comes back replaces
    // the one held.
    if (is_checked_time(value.type) && (checking_ || canonical_))
        octets =
            as_octets(time_text_to_encode(world_, as_text(octets), static_cast<TimeType>(type.universalTag)));
    else if (checking_)
        check_text_to_encode(world_, value.type, octets);
    note_octets(value.type, octets);
    return octets;
}

void Encoder::note_octets(const TypeRef& type, std::span<const uint8_t> octets) {
    note([&] {
        if (type.family() == Family::CharString)
            return trace_characters(world_, as_text(octets).data(), octets.size());
        if (type.family() == Family::EncodedOid)
            return trace_encoded_oid(world_, octets, type.kind() == Kind::RelativeOidEncoded);
        return trace_octets(world_, octets);
    });
}

// Characters of two and four octets: big-endian, or UTF-8 when that is the type.
std::span<const uint8_t> Encoder::wide_octets(const ValueRef& value, const StringView& characters) {
    note([&] {
        return trace_wide_characters(world_, characters.octets(), characters.count, characters.unit);
    });
    if (value.type->universalTag == kUtf8String) return wide_to_utf8(world_, characters);
    size_t size;
    // The product is tested for overflow, because a size that had wrapped round would give too
    // little room for the loop below.
    if (__builtin_mul_overflow(characters.count, characters.unit, &size))
        fail(world_, Row::OutOfMemory, characters.count);
    auto* const octets = static_cast<uint8_t*>(work_room(world_, size));
    // The XOR reverses the octets within each character. With a unit of 2, indexes 0 and 1 become
    // 1 and 0; with 4, indexes 0 to 3 become 3 to 0.
    for (size_t i = 0; i < size; ++i) octets[i] = characters.octets()[i ^ (characters.unit - 1u)];
    return {octets, size};
}

// Looks no further than `limit` octets. If no terminator is among them, the result is null and the
// general way has to deal with the value. The longest text taken here thus has `limit` - 1 octets.
uint8_t* Encoder::encode_terminated(const Plan& type, const uint8_t* text, uint8_t* at) {
    const uint64_t count = strnlen(reinterpret_cast<const char*>(text), type.limit);
    if (count == type.limit) return nullptr;
    return type.isUtf8 ? encode_utf8(type, text, count, at) : copy_usual(type, text, count, at);
}

// Wrong UTF-8 is declined and not raised, so that the general way can report it with its frame.
uint8_t* Encoder::encode_utf8(const Plan& type, const uint8_t* text, uint64_t count, uint8_t* at) {
    const bool wrong = checking_ && count && !zeqCheckUTF8String(text, count, 1);
    return wrong ? nullptr : copy_usual(type, text, count, at);
}

// Exactly 1000 octets still go out in one piece; 1001 are cut. The rest is written from the back:
// end markers, contents, headers.
uint8_t* Encoder::write_octets(const TypeRef& type, std::span<const uint8_t> octets, uint8_t* at) {
    if (cer_ && octets.size() > kCerSegment && can_be_segmented(type))
        return in_segments(type, {octets.data(), octets.size(), 1}, kCerSegment, at);
    if (indefinite_) at = end_levels(type, at, false);
    at = out_.write_before(at, octets.data(), octets.size());
    return begin_levels(type.record(), at, octets.size(), false);
}

// A segment carries the universal tag of BIT STRING or OCTET STRING, whatever tags the type has. A
// unit of 0 marks bits.
uint8_t* Encoder::write_segment(const TypeRef& type, const StringView& segment, uint8_t* at) {
    const bool isBits = segment.unit == 0;
    const std::span octets(segment.octets(), segment.octet_count());
    const uint16_t tag = isBits ? kBitStringTag : kOctetStringTag;
    // A segment of bits has one octet more, which tells the number of unused bits.
    const uint64_t size = octets.size() + isBits;
    at = isBits ? encode_bit(octets.data(), segment.count, at) : out_.write_before(at, octets.data(), size);
    if (world_.mode.tracing) {
        const TraceLevel level{static_cast<int64_t>(size), tag, false};
        output_line(world_, {.fieldKind = TraceFieldKind::Segment,
                             .nestedLevel = level_,
                             .levels = {&level, 1},
                             .text = isBits ? trace_bits(world_, octets, -segment.count % 8)
                                            : segment_text(world_, type, octets)});
    }
    // A length takes up to nine octets and this tag one, so 12 are enough.
    return encode_tag(zeq_encode_length(out_.room_before(at, 12), size), tag, false);
}

// A constructed string whose segments hold `each` octets or bits, the last one what is left.
uint8_t* Encoder::in_segments(const TypeRef& type, const StringView& whole, uint64_t each, uint8_t* at) {
    // A decoder cannot let such a value point to its octets.
    if (may_stay_in_input(type)) fail(world_, Row::ObjectHandleFragmented);
    text_ = nullptr;  // the segments' lines have it
    return constructed(type, at, [&](uint8_t* end) {
        // Starts with the last segment. 2500 octets in steps of 1000 begin at 2000, 1000 and 0,
        // with 500, 1000 and 1000 octets. `whole` must not be empty, or `count - 1` would wrap
        // round. The loop ends inside, since an unsigned `first` cannot fall below 0.
        for (uint64_t first = (whole.count - 1) / each * each;; first -= each) {
            const uint8_t* const octets = whole.octets() + octet_count_of(first, whole.unit);
            end = write_segment(type, {octets, std::min(each, whole.count - first), whole.unit}, end);
            if (first == 0) return end;
        }
    });
}

// ---- bits -------------------------------------------------------------------------------------------------

uint8_t* Encoder::encode_bitt(const ValueRef& value, uint8_t* at) {
    const StringView string = string_of(value);
    if (string.count && !string.octets()) fail(world_, Row::NullPointerInValue);
    check_size(value, string.count);
    return write_bits(value.type, string.octets(), string.count, at);
}

uint8_t* Encoder::write_bits(const TypeRef& type, const uint8_t* octets, uint64_t bits, uint8_t* at) {
    // This makes 7992 bits, or 999 octets. Being a multiple of 8, it leaves unused bits to the
    // last segment alone.
    constexpr uint64_t kCerBits = 8 * (kCerSegment - 1);  // the unused-bits octet counts as contents
    const bool isNamed = type.family() == Family::BitString && has_named_bits(type.record());
    // The zeros are dropped first, because the bits that remain decide whether segments are
    // needed.
    if (canonical_ && isNamed) bits = without_trailing_zeros(octets, bits);
    note([&] { return trace_bits(world_, {octets, (bits + 7) / 8}, -bits % 8); });
    if (cer_ && bits > kCerBits) return in_segments(type, {octets, bits, 0}, kCerBits, at);
    if (indefinite_) at = end_levels(type, at, false);
    at = encode_bit(octets, bits, at);
    return begin_levels(type.record(), at, (bits + 7) / 8 + 1, false);
}

// Contents octets of a BIT STRING (X.690 8.6.2): the number of unused bits, which are zero, then the bits.
uint8_t* Encoder::encode_bit(const uint8_t* octets, uint64_t bits, uint8_t* at) {
    // The negation is unsigned and wraps round, so 10 bits give 6 unused ones, and one whole
    // octet. The second octet is then masked with C0.
    const auto unused = static_cast<uint8_t>(-bits % 8);
    const uint64_t whole = bits / 8;
    // With no unused bits there is no partial octet, and `octets[whole]` would lie behind the
    // string.
    if (unused) {
        at = out_.room_before(at, 1);
        *--at = static_cast<uint8_t>(octets[whole] & 0xFF << unused);
    }
    at = out_.write_before(at, octets, whole);
    at = out_.room_before(at, 1);
    *--at = unused;
    return at;
}

// ---- strings held in segments -----------------------------------------------------------------------------

uint8_t* Encoder::encode_segmented(const ValueRef& value, uint8_t* at) {
    // Collects and checks the segments, then joins them. The joined octets serve the text check
    // and every form of output that does not show the segments.
    const TypeRef& type = value.type;
    const bool isBits = type.family() == Family::BitString;
    WorkVec<StringView> segments(world_);
    uint64_t total = 0;
    for (const StringView segment : Segments(value)) {
        if (segment.count && !segment.octets()) fail(world_, Row::NullPointerInValue);
        // Only the last segment may end within an octet. `total` is tested before the new segment
        // is added, so even an empty one behind such an end fails.
        if (isBits && total % 8) fail(world_, Row::SegmentNotWholeOctets, segments.size());
        total += segment.count;
        segments.push_back(segment);
    }
    check_size(value, total);
    auto* const joined = static_cast<uint8_t*>(work_room(world_, isBits ? (total + 7) / 8 : total));
    uint8_t* joinedEnd = joined;
    for (const StringView& segment : segments)
        joinedEnd = std::copy_n(segment.octets(), segment.octet_count(), joinedEnd);
    if (checking_) check_text_to_encode(world_, type, {joined, joinedEnd});

    // CER cuts the joined octets anew by its own rule and so does not come in here.
    if (indefinite_ && !cer_ && can_be_segmented(type))
        return constructed(type, at, [&](uint8_t* end) {
            for (size_t i = segments.size(); i-- > 0;) end = write_segment(type, segments[i], end);
            return end;
        });

    if (isBits) return write_bits(type, joined, total, at);
    // write_bits() makes its own trace text, but write_octets() does not.
    note_octets(type, {joined, total});
    return write_octets(type, {joined, total}, at);
}

}  // namespace qorvun::ber
