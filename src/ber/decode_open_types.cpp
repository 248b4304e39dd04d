// Values that are kept as encodings: ANY, open types whose contents nobody knows yet, and whatever this
// version of a type doesn't know.
#include "ber/decoder.h"
#include "core/call.h"
#include "core/release.h"
#include "core/string_sink.h"
#include "opentypes/relations.h"

namespace qorvun {

// ---- passing over values ----------------------------------------------------------------------------------

// Inside an indefinite length, levels are only counted.
const uint8_t* BerDecoder::skip_type(const uint8_t* at, const Extent& extent) {
    if (!extent.is(Form::Indefinite)) return extent.end;
    for (size_t open = 1; open > 0;) {
        if (at_end_of_contents(at, extent.end)) {
            at += 2;
            --open;
            continue;
        }
        const Header inner = read_header(at, extent.end);
        const bool isIndefinite = inner.extent.is(Form::Indefinite);
        at = isIndefinite ? inner.contents : inner.extent.end;
        open += isIndefinite;
    }
    return at;
}

const uint8_t* BerDecoder::skip_unknown(const uint8_t* start, const Header& header) {
    if (world_.mode.tracing) trace_skipped(start);
    return skip_type(header.contents, header.extent);
}

// ---- one complete encoding --------------------------------------------------------------------------------

// What an ANY or open type holds begins behind the type's own tags, or with the identifier that was read when
// it has none. Behind tags it must be the only value.
BerDecoder::Joined BerDecoder::whole_encoding(const TypeRef& type, const uint8_t* at, const Extent& extent) {
    if (own_tags(world_, type).empty()) {
        const uint8_t* const behind = skip_type(at, extent);
        return {{position_, behind}, behind};
    }
    require_constructed(extent);
    if (!has_more(at, extent)) return {{at, at}, close_level(at, extent)};
    const Header inner = read_header(at, extent.end);
    const uint8_t* const end = skip_type(inner.contents, inner.extent);
    return {{at, end}, close_open_type(end, extent)};
}

const uint8_t* BerDecoder::close_open_type(const uint8_t* at, const Extent& extent) {
    if (has_more(at, extent)) {
        report(world_, Row::NotASingleType);
        while (has_more(at, extent)) {
            const Header header = read_header(at, extent.end);
            at = skip_type(header.contents, header.extent);
        }
    }
    return close_level(at, extent);
}

// ---- ANY --------------------------------------------------------------------------------------------------

const uint8_t* BerDecoder::decode_any(const ValueSlot& slot, const uint8_t* at, const Extent& extent) {
    const Joined encoding = whole_encoding(slot.type, at, extent);
    if (encoding.contents.empty() && world_.mode.callFlags & OLD_STRICT_ENCODING_DECODING_RULES)
        report(world_, Row::AnyEmpty);
    if (world_.mode.tracing) trace_encoding(slot.type, at, encoding.contents);
    if (linked(slot.type.record()))
        store_in_nodes(slot, encoding.contents);
    else
        store_octets(slot, encoding.contents);
    return encoding.behind;
}

// ---- open types -------------------------------------------------------------------------------------------

const uint8_t* BerDecoder::decode_open_type(const ValueSlot& slot, Frame& frame, const uint8_t* at,
                                            const Extent& extent) {
    const ValueRef value = new_value(world_, slot);
    const bool isFixed = slot.type.kind() != Kind::OpenType;
    const bool decodesFixed = isFixed && world_.mode.callFlags & IGNORE_DEFER_DECODING;
    const int pdunum = decodesFixed ? slot.type->first : isFixed ? 0 : open_type_pdu(world_, value);
    return pdunum ? decode_opened(value, pdunum, frame, at, extent) : keep_closed(value, at, extent);
}

// The contents as the value that they are.
const uint8_t* BerDecoder::decode_opened(const ValueRef& openType, int pdunum, Frame& frame,
                                         const uint8_t* at, const Extent& extent) {
    const TypeRef& type = openType.type;
    const TypeRef contained = find_pdu(world_, pdunum, true);
    if (!contained) fail(world_, Row::OpenTypePduOutOfRange, pdunum);
    trace(type, at, extent);
    frame.kind = FrameKind::Pdu;
    frame.number = pdunum;

    void* decoded = nullptr;
    const ValueSlot slot = ValueSlot::outermost(world_, contained, &decoded);
    if (type.kind() != Kind::OpenType && replaces_tag(type.record())) {
        Frame contents(world_, &contained.record());
        at = decode_tagged(slot, contents, 1, at, extent);
    } else if (own_tags(world_, type).empty()) {
        at = decode_whole(slot, position_, {at, extent});
    } else {
        require_constructed(extent);
        if (!has_more(at, extent)) fail(world_, Row::OpenTypeEmpty);
        at = decode_whole(slot, at, read_header(at, extent.end));
        at = close_open_type(at, extent);
    }
    store_decoded(world_, openType, pdunum, decoded);
    return at;
}

const uint8_t* BerDecoder::keep_closed(const ValueRef& openType, const uint8_t* at, const Extent& extent) {
    const TypeRef& type = openType.type;
    const bool isFixed = type.kind() != Kind::OpenType;
    const TypeRef contained = isFixed ? find_pdu(world_, type->first, true) : TypeRef{};
    const bool isRetagged = contained && replaces_tag(type.record()) && !contained.tags().empty();
    const Joined encoding =
        isRetagged ? retagged_encoding(contained.tags()[0], at, extent) : whole_encoding(type, at, extent);
    const Octets octets = encoding.contents;
    if (world_.mode.tracing) trace_encoding(type, at, octets);

    OpenTypeRef open(openType);
    if (isFixed) open.set_pdu_number(type->first);
    if (octets.empty()) {
        const bool isOpen = !isFixed || type->count;
        const uint32_t strict = OLD_STRICT_ENCODING_DECODING_RULES | (isOpen ? AUTOMATIC_ENCDEC : 0);
        if (world_.mode.callFlags & strict) report(world_, isOpen ? Row::OpenTypeEmpty : Row::AnyEmpty);
    } else if (stays_in_input(type)) {
        open.set_encoding(const_cast<uint8_t*>(octets.data()), octets.size());
    } else {
        void* const copy = decoded_room(world_, octets.size());
        open.set_encoding(static_cast<uint8_t*>(memcpy(copy, octets.data(), octets.size())), octets.size());
    }
    return encoding.behind;
}

// The innermost tag of a fixed open type may stand in place of the outermost one of its contents. The stored
// encoding has that again.
BerDecoder::Joined BerDecoder::retagged_encoding(uint16_t tag, const uint8_t* at, const Extent& extent) {
    constexpr size_t kLongestHeader = 12;
    const uint8_t* const behind = skip_type(at, extent);
    const auto size = static_cast<size_t>(behind - at);
    auto* const contents = static_cast<uint8_t*>(work_room(world_, kLongestHeader + size)) + kLongestHeader;
    if (size) memcpy(contents, at, size);
    uint8_t* first = contents;
    if (extent.is(Form::Indefinite))
        *--first = kIndefinite;
    else
        first = zeq_encode_length(first, size);
    first = encode_tag(first, tag, !extent.is(Form::Primitive));
    return {{first, contents + size}, behind};
}

}  // namespace qorvun
