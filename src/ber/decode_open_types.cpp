// Values that are kept as encodings: ANY, open types whose contents nobody knows yet, and whatever this
// version of a type doesn't know.
#include <algorithm>

#include "ber/decoder.h"
#include "codec/relations.h"
#include "core/call.h"

namespace qorvun::ber {

// ---- passing over values ----------------------------------------------------------------------------------

// Inside an indefinite length, levels are only counted.
const uint8_t* Decoder::skip_type(const uint8_t* at, const Extent& extent) {
    // A definite length already tells where the contents end, so nothing inside them is looked at.
    if (!extent.is(Encoding::Indefinite)) return extent.end;
    // `open` is the number of indefinite levels still without their end-of-contents. It starts at
    // 1 for the given extent; one indefinite value inside makes it 2, and two end-of-contents
    // pairs of two octets each bring it to 0. A counter in place of recursion means that deep
    // nesting costs no stack.
    for (size_t open = 1; open > 0;) {
        if (at_end_of_contents(at, extent.end)) {
            at += 2;
            --open;
            continue;
        }
        const Header inner = read_header(at, extent.end);
        const bool isIndefinite = inner.extent.is(Encoding::Indefinite);
        // An inner value with a known length is stepped over whole. An indefinite one is entered
        // at its contents, and its end is found by a later turn of the loop.
        at = isIndefinite ? inner.contents : inner.extent.end;
        open += isIndefinite;
    }
    return at;
}

// Returns the position behind the value whose header has just been read. `start` is the first
// octet of its identifier, which both trace lines read again. A value that is dropped is traced
// before it is passed over; one that is kept is traced afterwards, since its line shows the whole
// encoding and needs the end.
const uint8_t* Decoder::skip_unknown(const uint8_t* start, Header header, bool isKept) {
    if (world_.mode.tracing && !isKept && header.extent.tag()) trace_skipped(start);
    const uint8_t* const behind = skip_type(header.contents, header.extent);
    if (world_.mode.tracing && isKept) trace_kept({start, behind});
    return behind;
}

// ---- one complete encoding --------------------------------------------------------------------------------

// Identifiers in front of the encoding that an ANY or open type holds. One that stands in place of the
// encoding's own is no such wrapper.
size_t Decoder::wrappers_of(const TypeRef& type) const {
    const size_t own = own_tags(world_, type).size();
    return is_fixed_open_type(type.kind()) && replaces_tag(type.record()) ? own - 1 : own;
}

// What an ANY or open type holds begins behind the type's own tags, where it must be the only value; or with
// the identifier that was read, when the type has none.
Decoder::Held Decoder::find_held(const TypeRef& type, const uint8_t* at, const Extent& extent) {
    // Without wrappers the header that the caller has read is that of the held value itself, so
    // its encoding starts at `position_`. With wrappers, `at` stands behind the last of them, and
    // the held value's header is still to be read.
    const auto tags = type.tags();
    const size_t own = wrappers_of(type);
    if (own == 0) return {position_, {at, extent}, false};
    require_constructed(extent);
    const Header held = read_next(at, extent);
    // `own` is smaller than the number of tags when the last tag stands in place of the held
    // value's own. With two such tags `own` is 1, and the identifier just read has to be
    // `tags[1]`.
    if (held.contents && own < tags.size() && held.extent.tag() != tags[own])
        report(world_, Row::TagMismatch, TagPair{held.extent.tag(), tags[own]});
    return {at, held, true};
}

// Finds the octets from the held identifier up to the end of its contents, and the position behind
// the whole value. These differ when there is a wrapper, which has to be closed as well.
Decoder::Joined Decoder::whole_encoding(const TypeRef& type, const uint8_t* at, const Extent& extent) {
    const Held held = find_held(type, at, extent);
    const Header& header = held.header;
    // Null contents mean that the wrapper holds nothing. `held.start` is `at` in that case, so the
    // encoding comes out empty and the callers decide whether that is an error.
    const uint8_t* const end = header.contents ? skip_type(header.contents, header.extent) : at;
    const Octets encoding(held.start, end);
    if (world_.mode.tracing) trace_encoding(type, at, encoding, held.isWrapped);
    return {encoding, held.isWrapped ? close_open_type(end, extent) : end};
}

// Further values behind the first are passed over so that decoding can go on behind the wrapper if
// `report` returns. `at == end` holds for the first of them only, which keeps it to one message
// however many follow.
const uint8_t* Decoder::close_open_type(const uint8_t* at, const Extent& extent) {
    const uint8_t* const end = at;
    for (Header more; (more = read_next(at, extent)).contents; at = skip_unknown(at, more))
        if (at == end) report(world_, Row::NotASingleType);
    return close_level(at, extent);
}

// ---- ANY --------------------------------------------------------------------------------------------------

const uint8_t* Decoder::decode_any(Target target, const uint8_t* at, Extent extent) {
    // The value is kept as its complete encoding, identifier and length included. Empty contents
    // are refused only under the strict flag.
    const ValueSlot slot = slot_of(target);
    const Frame frame(world_, &slot.type.record());
    const Joined encoding = whole_encoding(slot.type, at, extent);
    if (encoding.contents.empty() && world_.mode.callFlags & OLD_STRICT_ENCODING_DECODING_RULES)
        report(world_, Row::AnyEmpty);
    // A linked ANY is stored through the same nodes as a segmented string, with the encoding as
    // its single segment; unit 1 makes the count one of octets.
    if (linked(slot.type.record()))
        store_in_nodes(slot, {{StringView(encoding.contents.data(), encoding.contents.size(), 1)}});
    else
        store_octets(slot, encoding.contents);
    return encoding.behind;
}

// ---- open types -------------------------------------------------------------------------------------------

const uint8_t* Decoder::decode_open_type(Target target, const uint8_t* at, Extent extent) {
    const ValueSlot slot = slot_of(target);
    Frame frame(world_, &slot.type.record());
    const ValueRef value = new_value(world_, slot);
    const bool isFixed = is_fixed_open_type(slot.type.kind());
    // A fixed open type names its contents in `first`, but they are decoded here only when the
    // caller's flags ask for it. For other open types `open_type_pdu` chooses, and is given the
    // value and the place of the held encoding. A number of 0 means in either case that the
    // encoding is kept.
    const bool isOpened = isFixed && world_.mode.callFlags & IGNORE_DEFER_DECODING;
    const uint8_t* const held = slot.type.tags().empty() ? position_ : at;
    const int pdunum = isOpened ? slot.type->first : isFixed ? 0 : open_type_pdu(world_, value, held);
    return pdunum ? decode_opened(value, pdunum, frame, at, extent) : keep_closed(value, at, extent);
}

// The contents as the value that they are.
const uint8_t* Decoder::decode_opened(const ValueRef& openType, int pdunum, Frame& frame, const uint8_t* at,
                                      const Extent& extent) {
    const TypeRef& type = openType.type;
    const TypeRef contained = require_pdu(world_, pdunum, Row::OpenTypePduOutOfRange, true);
    trace(type, at, extent);
    frame.enter_pdu(pdunum);

    const Held held = find_held(type, at, extent);
    // An empty wrapper has no value to decode, but its level still has to be closed to get the
    // position behind it.
    if (!held.header.contents) {
        report(world_, Row::OpenTypeEmpty);
        return close_level(at, extent);
    }
    void* decoded = nullptr;
    const Target target = outermost(contained, &decoded);
    const Extent& inner = held.header.extent;
    const Extent whole = is_fixed_open_type(type.kind()) ? inner : pdu_extent(contained, inner);
    // Has to precede `decode_whole`: a contained ANY or open type without tags takes the start of
    // its encoding from `position_`, and trace lines read their identifiers from there.
    position_ = held.start;
    at = decode_whole(target, held.header.contents, whole);
    if (held.isWrapped) at = close_open_type(at, extent);
    store_decoded(world_, openType, pdunum, decoded);
    return at;
}

const uint8_t* Decoder::keep_closed(const ValueRef& openType, const uint8_t* at, const Extent& extent) {
    const TypeRef& type = openType.type;
    const Joined encoding = whole_encoding(type, at, extent);
    Octets octets = encoding.contents;

    OpenTypeRef open(openType);
    const bool isFixed = is_fixed_open_type(type.kind());
    if (isFixed) store_undecoded(world_, openType);
    if (octets.empty()) {
        // A fixed open type with a `count` of 0 is treated like an ANY when empty: it has that
        // message, and `AUTOMATIC_ENCDEC` alone does not make it an error.
        const bool isOpen = !isFixed || type->count;
        const uint32_t strict = OLD_STRICT_ENCODING_DECODING_RULES | (isOpen ? AUTOMATIC_ENCDEC : 0);
        if (world_.mode.callFlags & strict) report(world_, isOpen ? Row::OpenTypeEmpty : Row::AnyEmpty);
    } else if (isFixed && replaces_tag(type.record())) {
        // The only case in which the stored octets differ from those read, so it needs a new
        // buffer even if the type could stay in the input.
        octets = with_contained_tag(type, octets);
        open.set_encoding(const_cast<uint8_t*>(octets.data()), octets.size());
    } else if (stays_in_input(type)) {
        // Hands over the address within the input, with no copy made here. The input then has to
        // last as long as the value's use of it.
        open.set_encoding(const_cast<uint8_t*>(octets.data()), octets.size());
    } else {
        void* const copy = decoded_room(world_, octets.size());
        open.set_encoding(static_cast<uint8_t*>(memcpy(copy, octets.data(), octets.size())), octets.size());
    }
    return encoding.behind;
}

// One tag of a fixed open type may stand in place of the outermost one of its contents. The stored encoding
// has that again, and keeps the form that was read.
Decoder::Octets Decoder::with_contained_tag(const TypeRef& type, Octets encoding) {
    // A tag has 14 bits of number, which take two octets of seven bits behind the leading one.
    constexpr size_t kLongestIdentifier = 3;
    const TypeRef contained = deferred_type(world_, type);
    // Finds the length of the identifier that was read. For BF 81 05 the leading octet announces
    // the long form, 81 says that more follows and 05 ends it, so `identifier` is 3. The encoding
    // must not be empty, which `keep_closed` has made sure of.
    size_t identifier = 1;
    if ((encoding[0] & kLongForm) == kLongForm)
        while (encoding[identifier++] & 0x80) {
        }
    uint8_t room[kLongestIdentifier];
    // `encode_tag` fills `room` from its end and returns the first octet written, hence the
    // subtraction for the size.
    uint8_t* const first = encode_tag(std::end(room), contained.tags()[0], encoding[0] & kConstructed);
    const auto size = static_cast<size_t>(std::end(room) - first);
    // The length octets are copied unchanged, because a length covers the contents only and a
    // longer or shorter identifier doesn't alter it.
    const Octets rest = encoding.subspan(identifier);
    auto* const copy = static_cast<uint8_t*>(decoded_room(world_, size + rest.size()));
    memcpy(copy, first, size);
    memcpy(copy + size, rest.data(), rest.size());
    return {copy, size + rest.size()};
}

}  // namespace qorvun::ber
