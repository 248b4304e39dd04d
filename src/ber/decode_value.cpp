// What every value has: tags, and contents that the decoder of its kind reads.
#include "ber/decoder.h"
#include "core/call.h"
#include "model/names.h"

namespace qorvun {

template <auto Decode>
const uint8_t* BerDecoder::decode_simple(const ValueSlot& slot, const uint8_t* at, const Extent& extent) {
    trace(slot.type, at, extent);
    if (extent.is(Form::Primitive)) [[likely]] {
        (this->*Decode)(slot, {at, extent.end});
        return extent.end;
    }
    const Joined string = join_string(slot.type, at, extent);
    (this->*Decode)(slot, string.contents);
    return string.behind;
}

[[gnu::always_inline]] inline const uint8_t* BerDecoder::decode_contents(const ValueSlot& slot, Frame& frame,
                                                                         const uint8_t* at, Extent extent) {
    switch (slot.type.kind()) {
        case Kind::Integer:
        case Kind::Enumerated:
            return decode_simple<&BerDecoder::decode_signed>(slot, at, extent);
        case Kind::UnsignedInteger:
        case Kind::UnsignedEnumerated:
            return decode_simple<&BerDecoder::decode_unsigned>(slot, at, extent);
        case Kind::Boolean:
            return decode_simple<&BerDecoder::decode_boolean>(slot, at, extent);
        case Kind::Null:
            return decode_simple<&BerDecoder::decode_null>(slot, at, extent);
        case Kind::Real:
        case Kind::RealText:
        case Kind::RealMixed:
            return decode_simple<&BerDecoder::decode_real>(slot, at, extent);
        case Kind::HugeInteger:
            return decode_simple<&BerDecoder::decode_huge>(slot, at, extent);
        case Kind::ArcsInline:
        case Kind::ArcsLinked:
        case Kind::ArcsPointer:
            return decode_simple<&BerDecoder::decode_arcs>(slot, at, extent);
        case Kind::OidEncoded:
        case Kind::RelativeOidEncoded:
            return decode_simple<&BerDecoder::decode_encoded_oid>(slot, at, extent);
        case Kind::UtcTime:
        case Kind::GeneralizedTime:
            return decode_simple<&BerDecoder::decode_time>(slot, at, extent);
        case Kind::Time:
            return decode_simple<&BerDecoder::decode_iso_time>(slot, at, extent);

        case Kind::BitsInInteger:
        case Kind::BitsFixed:
        case Kind::BitsPointer:
        case Kind::BitsInline:
            return decode_simple<&BerDecoder::decode_bits>(slot, at, extent);
        case Kind::OctetsPointer:
        case Kind::OctetsInline:
        case Kind::OctetsFixed:
            return decode_simple<&BerDecoder::decode_octets>(slot, at, extent);
        case Kind::CharsPadded:
        case Kind::CharsInline:
        case Kind::CharsTerminated:
        case Kind::CharsPointer:
            return decode_simple<&BerDecoder::decode_characters>(slot, at, extent);
        case Kind::BmpString:
        case Kind::UniversalString:
            return decode_simple<&BerDecoder::decode_wide_characters>(slot, at, extent);

        case Kind::Sequence:
        case Kind::EmbeddedPdv:
        case Kind::CharacterString:
            return decode_seq(slot, frame, at, extent);
        case Kind::Set:
            return decode_set(slot, frame, at, extent);
        case Kind::Choice:
            return decode_choice(slot, frame, at, extent);
        case Kind::Any:
        case Kind::AnyLinked:
        case Kind::AnyDoublyLinked:
            return decode_any(slot, at, extent);
        case Kind::OpenType:
        case Kind::OpenTypeFixed:
        case Kind::OpenTypeFixedExtra:
            return decode_open_type(slot, frame, at, extent);
        case Kind::Contained:
            return decode_contained(slot, at, extent);
        default:
            break;
    }
    switch (slot.type.family()) {
        case Family::SetOf:
        case Family::SequenceOf:
            return decode_elements(slot, frame, at, extent);
        case Family::BitString:
        case Family::OctetString:
        case Family::CharString:
            return decode_segmented(slot, at, extent);
        default:
            fail(world_, Row::CannotHappen, 4);
    }
}

const uint8_t* BerDecoder::decode_value(const ValueSlot& slot, const uint8_t* start, const uint8_t* at,
                                        Extent extent) {
    position_ = start;
    Frame frame(world_, &slot.type.record());
    if (slot.type.tags().size() > 1) [[unlikely]]
        return decode_tagged(slot, frame, 1, at, extent);
    return decode_contents(slot, frame, at, extent);
}

// EXPLICIT tags: each but the innermost holds exactly one value, which begins with the next one.
const uint8_t* BerDecoder::decode_tagged(const ValueSlot& slot, Frame& frame, size_t tag, const uint8_t* at,
                                         Extent extent) {
    const std::span<const uint16_t> tags = own_tags(world_, slot.type);
    if (tag >= tags.size()) return decode_contents(slot, frame, at, extent);
    require_constructed(extent);
    const Header inner = read_header(at, extent.end);
    if (inner.extent.tag() != tags[tag]) {
        report(world_, Row::TagMismatch, TagPair{inner.extent.tag(), tags[tag]});
        at = skip_type(inner.contents, inner.extent);
    } else {
        at = decode_tagged(slot, frame, tag + 1, inner.contents, inner.extent);
    }
    return close_wrapper(at, extent, tag - 1);
}

const uint8_t* BerDecoder::close_wrapper(const uint8_t* at, const Extent& extent, size_t level) {
    if (!extent.is(Form::Indefinite)) {
        if (at != extent.end || at == cutEnd_) fail(world_, Row::InconsistentLengths);
        return at;
    }
    if (at == extent.end) too_short(at, 1);
    if (!at_end_of_contents(at, extent.end)) fail(world_, Row::EocExpected);
    return close_level(at, extent, level);
}

}  // namespace qorvun
