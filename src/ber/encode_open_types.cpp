// Values that are held as encodings already: ANY, open types, and strings that contain another value.
#include "ber/encoder.h"
#include "codec/contained.h"
#include "core/call.h"
#include "core/rules.h"

namespace qorvun {

namespace {

// Of an encoding without its identifier. -1: indefinite, or none.
int64_t length_at_start(std::span<const uint8_t> encoding) {
    if (encoding.empty() || encoding[0] == kIndefinite) return -1;
    const int lengthOctets = encoding[0] < kIndefinite ? 0 : encoding[0] & 0x7F;
    return static_cast<int64_t>(encoding.size()) - 1 - lengthOctets;
}

}  // namespace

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
        if (!(world_.mode.callFlags & IGNORE_DEFER_DECODING))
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
    std::optional<int64_t> keptLength;
    if (replaces) {
        const Identifier identifier = identifier_of(world_, encoding);
        isConstructed = identifier.constructed;
        encoding = encoding.subspan(identifier.size);
        keptLength = length_at_start(encoding);
    }
    if (indefinite_) at = end_levels(type, at, isConstructed, replaces);
    at = write_stored(encoding, at);
    return begin_all_levels(type, at, encoding.size(), isConstructed, keptLength);
}

uint8_t* BerEncoder::encode_contained(const ValueRef& value, uint8_t* at) {
    const ContainedRef contained(value);
    const ValueRef string = contained.string();
    const bool isBits = string.type.family() == Family::BitString;
    StringView contents = string_of(string);
    if (encodes_contained(contained)) {
        const auto [octets, unusedBits] = zeqEncodeContainedType(world_, value, level_ + 1);
        contents = {octets.data(), isBits ? 8 * octets.size() - unusedBits : octets.size(), contents.unit};
    } else if (contents.count == 0 && contained.has_decoded()) {
        if (!isBits || is_per(contained.rules())) fail(world_, Row::ContainedTypeEmpty);
    }
    if (contents.count && !contents.octets()) fail(world_, Row::NullPointerInValue);
    if (isBits) return write_bits(value.type, contents.octets(), contents.count, at);
    const std::span octets(contents.octets(), contents.count);
    note_octets(string.type, octets);
    return write_octets(value.type, octets, at);
}

}  // namespace qorvun
