// Identifiers and lengths around every value, and the contents of the simple ones.
#include <algorithm>
#include <utility>

#include "ber/encoder.h"
#include "ber/iso_layout.h"
#include "codec/contents_octets.h"
#include "codec/trace_path.h"
#include "core/process_wide.h"
#include "model/names.h"
#include "qorvun/variables.h"
#include "values/time/time_checks.h"

namespace qorvun::ber {

// The frame is opened with the type of the slot, but the type found after follow() picks the
// writer. A null place fails before any writer reads through it.
uint8_t* Encoder::encode_type(const ValueRef& slot, uint8_t* at) {
    Frame frame(world_, &slot.type.record());
    const ValueRef value = slot.follow();
    if (!value.place) fail(world_, Row::NullPointerInValue);
    const TypeRef& type = value.type;

    switch (type.traits().family) {
        case Family::Integer:
        case Family::Enumerated:
        case Family::Boolean:
        case Family::Null:
        case Family::Real:
        case Family::Arcs:
        case Family::UsefulTime:
        case Family::IsoTime: {
            if (indefinite_) at = end_levels(type, at, false);
            // Taken after end_levels(), so the zero octets that close outer levels do not count as
            // contents. While tracing, begin_levels() takes its long way, which also prints the
            // text noted by encode_contents().
            const uint64_t end = out_.written_behind(at);
            at = encode_contents(value, at);
            return begin_levels(type.record(), at, out_.written_behind(at) - end, false);
        }
        case Family::OctetString:
        case Family::CharString:
        case Family::HugeInteger:
        case Family::EncodedOid:
            return type.traits().segment == Kind::Skipped ? encode_byt(value, at)
                                                          : encode_segmented(value, at);
        case Family::BitString:
            return type.traits().segment == Kind::Skipped ? encode_bitt(value, at)
                                                          : encode_segmented(value, at);
        case Family::Components:
            return encode_components(frame, value, at);
        case Family::Choice:
            return encode_choice(frame, value, at);
        case Family::SetOf:
        case Family::SequenceOf:
            return encode_elements(frame, value, at);
        case Family::Any:
            return encode_any(value, at);
        case Family::OpenType:
            return encode_open_type(value, at);
        case Family::Contained:
            return encode_contained(value, at);
        case Family::Unused:
            break;
    }
    fail(world_, type->kind < kKindCount ? Row::NotImplemented : Row::ControlTableCorrupt);
}

// ---- identifiers and lengths ------------------------------------------------------------------------------

uint8_t* Encoder::end_levels(const TypeRef& type, uint8_t* at, bool constructed, bool keepsLength) {
    size_t levels = own_tags(world_, type).size();
    // The innermost level needs no end mark when it is primitive or keeps its stored length
    // octets. In BER, two tags around an INTEGER leave one level and two zero octets, around a
    // SEQUENCE two levels and four. Without tags, levels stays 0 instead of wrapping round.
    if (levels && (keepsLength || !constructed)) --levels;
    at = out_.room_before(at, 2 * levels);
    for (size_t i = 0; i < levels; ++i) {
        *--at = 0;
        *--at = 0;
        // The end mark of the outermost level is written first, so i counts from the outside
        // inwards.
        if (world_.mode.tracing) trace_end_of_contents(level_ + static_cast<unsigned>(i));
    }
    return at;
}

uint8_t* Encoder::begin_all_levels(const TypeRef& type, uint8_t* at, uint64_t length, bool constructed,
                                   std::optional<int64_t> keptLength) {
    // Up to three identifier octets and up to nine for a 64-bit length.
    constexpr size_t kLongestHeader = 12;
    const std::span<const uint16_t> tags = own_tags(world_, type);
    // Marks the end of the contents, counted from the back of the output. It holds still while
    // headers are added, so each round's length takes in those written before: five octets of
    // contents under a two-octet inner header give the outer level a length of 7.
    const uint64_t end = out_.written_behind(at) - length;
    at = out_.room_before(at, tags.size() * kLongestHeader);

    WorkVec<TraceLevel> levels(world_, world_.mode.tracing ? tags.size() + 1 : 0);
    for (size_t i = tags.size(); i-- > 0;) {
        // Every tag but the innermost holds another encoding and is therefore constructed; only
        // constructed levels may have an indefinite length.
        const bool wraps = i + 1 < tags.size() || constructed;
        const bool indefinite = indefinite_ && wraps;
        length = out_.written_behind(at) - end;
        auto shown = indefinite ? -1 : static_cast<int64_t>(length);
        // The length octets of the stored encoding already stand at this position, so the
        // innermost tag adds its identifier alone and the kept length goes to the trace only.
        if (keptLength && i + 1 == tags.size())
            shown = *keptLength;
        else if (indefinite)
            *--at = kIndefinite;
        else
            at = zeq_encode_length(at, length);
        at = encode_tag(at, tags[i], wraps);
        if (world_.mode.tracing) levels.push_back({shown, tags[i], wraps});
    }
    if (world_.mode.tracing) {
        // Levels were gathered from the inside out. A held stored encoding lies innermost and goes
        // last; the exchange clears it, or the next value would show it again.
        std::ranges::reverse(levels);
        if (held_) levels.push_back(*std::exchange(held_, std::nullopt));
        trace_value(type, levels);
    }
    return at;
}

// ---- traces -----------------------------------------------------------------------------------------------

void Encoder::trace_value(const TypeRef& type, std::span<const TraceLevel> levels) {
    const ContextFrame& parent = *traced_value(world_).parent;
    const bool isPdu = parent.kind == FrameKind::Root;
    output_line(world_, {.fieldName = parent.child ? component_name(schema_, *parent.child) : nullptr,
                         .fieldNumber = static_cast<uint32_t>(parent.number),
                         .fieldKind = isPdu                                ? TraceFieldKind::Pdu
                                      : parent.kind == FrameKind::Elements ? TraceFieldKind::Element
                                                                           : TraceFieldKind::Component,
                         .type = &type.record(),
                         .nestedLevel = level_,
                         .levels = levels,
                         .text = text_});
    // A later value that notes no text would otherwise print this one.
    text_ = nullptr;
}

void Encoder::trace_end_of_contents(unsigned level) {
    output_line(world_, {.kind = TraceRecord::Kind::EndOfContents, .nestedLevel = level});
}

// ---- contents ---------------------------------------------------------------------------------------------

uint8_t* Encoder::encode_contents(const ValueRef& value, uint8_t* at) {
    switch (value.type.kind()) {
        case Kind::Integer:
        case Kind::Enumerated:
            return encode_signed(value, at);
        case Kind::UnsignedInteger:
        case Kind::UnsignedEnumerated:
            return encode_unsigned(value, at);
        case Kind::Boolean: {
            // Any non-zero octet counts as true, but 0xFF is written, the only form that DER and
            // CER allow.
            const bool isTrue = *value.place;
            note([&] { return isTrue ? "TRUE" : "FALSE"; });
            at = out_.room_before(at, 1);
            *--at = isTrue ? 0xFF : 0;
            return at;
        }
        case Kind::Null:
            note([] { return "NULL"; });
            return at;
        case Kind::ArcsInline:
        case Kind::ArcsLinked:
        case Kind::ArcsPointer:
            return encode_arcs(value, at);
        case Kind::UtcTime:
        case Kind::GeneralizedTime:
            return encode_useful_time(value, at);
        case Kind::Time:
            return encode_iso_time(value, at);
        default:
            return encode_real(value, at);
    }
}

uint8_t* Encoder::encode_signed(const ValueRef& value, uint8_t* at) {
    const int64_t number = zeq_get_int(value.place, value.type->fieldWidth);
    note([&] { return trace_number(world_, number); });
    // Eight octets are stored, but the returned position keeps only the fewest that preserve the
    // sign: 128 needs nine bits and gives 00 80, -128 needs eight and gives 80.
    return write_signed(out_.room_before(at, 8), number);
}

uint8_t* Encoder::encode_unsigned(const ValueRef& value, uint8_t* at) {
    const uint64_t number = zeq_get_uint(value.place, value.type->fieldWidth);
    note([&] { return trace_number(world_, number); });
    at = out_.room_before(at, 9);
    at[-9] = 0;
    store(at - 8, __builtin_bswap64(number));
    // One bit more than the number itself has, for the sign: 127 takes one octet, 200 becomes 00
    // C8, and numbers from 2^63 on need the ninth octet zeroed above. The | 1 avoids
    // __builtin_clzll(0), which is undefined, and gives 0 one octet.
    const int significantBits = 65 - __builtin_clzll(number | 1);
    return at - (significantBits + 7) / 8;
}

uint8_t* Encoder::encode_real(const ValueRef& value, uint8_t* at) {
    if (!process_wide(zeqBerEncRealFp)) fail(world_, Row::RealNotLinked);
    const bool rewrites = canonical_ && !is_set(world_, kStoredDecimalText);
    uint8_t room[kLongestBinaryReal];
    const auto contents =
        real_contents(world_, value, rewrites ? DecimalText::Canonical : DecimalText::Stored, room);
    note([&] { return trace_real_contents(world_, contents); });
    return out_.write_before(at, contents.data(), contents.size());
}

uint8_t* Encoder::encode_arcs(const ValueRef& value, uint8_t* at) {
    const Arcs arcs(value);
    check_size(value, arcs.count());
    const size_t size = checked_size_of_arcs(world_, arcs);
    // Arcs are measured first, then written front to back into a gap of exactly that size, so this
    // is already the position to return. The trace reads the finished octets and must come after
    // write_arcs().
    at = out_.room_before(at, size) - size;
    write_arcs(arcs, at);
    note([&] { return trace_encoded_arcs(world_, {at, size}); });
    return at;
}

uint8_t* Encoder::encode_useful_time(const ValueRef& value, uint8_t* at) {
    const uint64_t older = value.type.kind() == Kind::UtcTime ? kNoZeroSecondsUtc : kNoZeroSecondsGeneralized;
    // True for BER and false for CER; for DER the compatibility flag of this time type decides.
    const bool dropSeconds = !canonical_ || (der_ && world_.record->compatibilityFlags & older);
    char room[kLongestTime];
    const std::string_view text = useful_time_text(world_, value, {checking_, canonical_, dropSeconds}, room);
    note([&] { return trace_characters(world_, text.data(), text.size()); });
    return out_.write_before(at, text.data(), text.size());
}

uint8_t* Encoder::encode_iso_time(const ValueRef& value, uint8_t* at) {
    const StringView stored = string_of(value);
    std::string_view text(reinterpret_cast<const char*>(stored.octets()), stored.count);
    if (canonical_) text = canonical_iso_time(world_, text);
    const uint64_t tag = value.type->universalTag;
    if (tag == kDurationTag) {
        if (!text.starts_with('P')) fail(world_, Row::TimeOutOfRange);
        // The tag already tells a DURATION, so P1Y is written as 1Y.
        text.remove_prefix(1);
    }
    const std::string_view pattern = iso_pattern(tag);
    if (text.size() < pattern.size()) fail(world_, Row::TimeOutOfRange);
    // DATE-TIME has the most digits: 4 for the year and five times 2.
    char digits[14];
    size_t count = 0;
    // Digits are gathered while separators are only compared, so 2024-05-17 becomes 20240517. The
    // size check above keeps text[i] within the text.
    for (size_t i = 0; i < pattern.size(); ++i) {
        if (pattern[i] == '0')
            digits[count++] = text[i];
        else if (text[i] != pattern[i])
            fail(world_, Row::TimeOutOfRange);
    }
    // An empty pattern, as for DURATION, gathers nothing and leaves the text as it is.
    if (count) text = {digits, count};
    note([&] { return trace_characters(world_, text.data(), text.size()); });
    return out_.write_before(at, text.data(), text.size());
}

}  // namespace qorvun::ber
