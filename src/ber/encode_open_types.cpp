// Values that are held as encodings already: ANY, open types, and strings that contain another value.
#include "ber/encoder.h"
#include "core/call.h"
#include "opentypes/contained.h"

namespace qorvun {

uint8_t* BerEncoder::write_stored(std::span<const uint8_t> encoding, uint8_t* at) {
    note([&] { return trace_octets(world_, encoding); });
    return out_.write_before(at, encoding.data(), encoding.size());
}

uint8_t* BerEncoder::encode_any(const ValueRef& value, uint8_t* at) {
    return constructed(value.type, at, [&](uint8_t* end) {
        WorkVec<StringView> pieces(world_);
        if (value.type.traits().segment == Kind::Skipped)
            pieces.push_back(string_of(value));
        else
            for (const StringView piece : Segments(value)) pieces.push_back(piece);
        if (pieces.empty()) fail(world_, Row::AnyEmpty);
        for (size_t i = pieces.size(); i-- > 0;) {
            if (pieces[i].count == 0) fail(world_, Row::AnyEmpty);
            if (!pieces[i].octets()) fail(world_, Row::NullPointerInValue);
            end = write_stored({pieces[i].octets(), pieces[i].count}, end);
        }
        return end;
    });
}

uint8_t* BerEncoder::encode_open_type(const ValueRef& value, uint8_t* at) {
    if (value.type.kind() != Kind::OpenType) return encode_fixed_open_type(value, at);
    const OpenTypeRef open(value);
    return constructed(value.type, at, [&](uint8_t* end) {
        if (open.encoding() && open.length()) return write_stored({open.encoding(), open.length()}, end);
        if (!(world_.mode.callFlags & AUTOMATIC_ENCDEC))
            fail(world_, open.decoded() && open.pdu_number() ? Row::DecodedWithoutFlag : Row::OpenTypeEmpty);
        if (!open.decoded()) fail(world_, Row::OpenTypeEmpty);
        if (!open.pdu_number()) fail(world_, Row::DecodedWithoutPduNumber);
        const TypeRef type = find_pdu(world_, open.pdu_number());
        if (!type) fail(world_, Row::OpenTypePduOutOfRange, open.pdu_number());
        return encode_type({type, open.decoded()}, end);
    });
}

// What it holds brings its own tags. When the innermost own tag stands in place of the encoding's outermost
// one, only length and contents are taken from there.
uint8_t* BerEncoder::encode_fixed_open_type(const ValueRef& value, uint8_t* at) {
    const TypeRef& type = value.type;
    const bool replaces = replaces_tag(type.record());
    const OpenTypeRef open(value);
    if (!open.encoding() || !open.length()) {
        if (!(world_.record->encodingFlags & IGNORE_DEFER_DECODING))
            fail(world_, indefinite_ && replaces ? Row::OpenTypeEmpty : Row::DeferredWithoutLength);
        if (!open.decoded()) fail(world_, Row::NullPointerInValue);
        const TypeRef contained = find_pdu(world_, type->first);
        if (!contained) fail(world_, Row::OpenTypePduOutOfRange, type->first);
        auto* const retagged = new_work<TypeRecord>(world_, contained.record());
        retagged->tags = type->tags;
        return encode_type({TypeRef(schema_, retagged), open.decoded()}, at);
    }

    std::span<const uint8_t> encoding(open.encoding(), open.length());
    bool isConstructed = true;
    if (replaces) {
        const Identifier identifier = identifier_of(world_, encoding);
        isConstructed = identifier.constructed;
        encoding = encoding.subspan(identifier.size);
    }
    if (indefinite_) at = end_levels(type, at, isConstructed, replaces);
    at = write_stored(encoding, at);
    return begin_all_levels(type, at, encoding.size(), isConstructed, replaces);
}

uint8_t* BerEncoder::encode_contained(const ValueRef& value, uint8_t* at) {
    const ContainedRef contained(value);
    const ValueRef string = contained.string();
    const bool isBits = string.type.family() == Family::BitString;
    if (encodes_contained(contained)) {
        const ContainedEncoding encoding = zeqEncodeContainedType(world_, value, level_ + 1);
        return isBits ? write_bits(value.type, encoding.octets.data(),
                                   8 * encoding.octets.size() - encoding.unusedBits, at)
                      : write_octets(value.type, encoding.octets, at);
    }
    const StringView stored = string_of(string);
    if (stored.count == 0 && contained.has_decoded()) {
        const uint64_t rules = contained.rules();
        const bool isPer =
            rules == ZEQ_PER_ALIGNED || rules == ZEQ_PER_UNALIGNED || rules == ZEQ_CPER || rules == ZEQ_CUPER;
        if (!isBits || isPer) fail(world_, Row::ContainedTypeEmpty);
    }
    if (stored.count && !stored.octets()) fail(world_, Row::NullPointerInValue);
    return isBits ? write_bits(value.type, stored.octets(), stored.count, at)
                  : write_octets(value.type, {stored.octets(), stored.count}, at);
}

}  // namespace qorvun
