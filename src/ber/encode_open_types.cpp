// Values that are held as encodings already: ANY, open types, and strings that contain another value.
#include "ber/encoder.h"
#include "codec/contained.h"
#include "core/call.h"
#include "core/restore.h"

namespace qorvun::ber {

// Reads one identifier and one length. A `size` of zero in the result means that the header is cut
// off, too large, or followed by fewer octets than it announces. `encoding` must not be empty.
StoredHeader header_of(std::span<const uint8_t> encoding) {
    StoredHeader header;
    size_t at = 1;
    unsigned number = encoding[0] & kLongForm;
    if (number == kLongForm) {
        number = 0;
        do {
            if (at == encoding.size()) return header;
            // The number has to fit into the 14 bits below the class. It is tested before the
            // shift: 127 can still grow to 16383, while 128 would become at least 16384.
            if (number > 0x3FFF >> 7) return {.fault = Row::TagTooLong, .argument = number};
            number = number << 7 | (encoding[at] & 0x7F);
        } while (encoding[at++] & 0x80);
    }
    // The class goes into the top two bits of the tag. 0xA3 has class 2 and number 3, which gives
    // 0x8003, and it is constructed. The length of -1 stays if the length turns out to be
    // indefinite.
    header.level = {-1, static_cast<uint16_t>((encoding[0] >> 6) << 14 | number),
                    (encoding[0] & kConstructed) != 0};
    header.identifierSize = at;

    // From here on a header that is cut off still tells its tag and `identifierSize`, but `size`
    // stays zero.
    if (at == encoding.size()) return header;
    uint64_t length = encoding[at++];
    if (length != kIndefinite) {
        // In the long form the low seven bits tell how many length octets follow. 82 01 2C has two
        // of them and means 300.
        unsigned octets = length > kIndefinite ? length & 0x7F : 0;
        if (octets > encoding.size() - at) return header;
        for (length = octets ? 0 : length; octets > 0; --octets) {
            length = length << 8 | encoding[at++];
            // Tested after each octet, so leading zeros do no harm and the 64-bit value cannot
            // overflow, however many octets are announced.
            if (length > UINT32_MAX)
                return {header.level, header.identifierSize, 0, Row::LengthTooLong, length};
        }
        // The contents must be there in full, or the header counts as unreadable.
        if (length > encoding.size() - at) return header;
        header.level.length = static_cast<int64_t>(length);
    }
    header.size = at;
    return header;
}

// The usual case needs no loop: a one-octet identifier and a short length. 04 02 AA BB has four
// octets, which is 2 + 2. An identifier of zero is kept out, as it would be an end marker.
bool is_one_value(std::span<const uint8_t> encoding) {
    if (encoding.size() >= 2 && (encoding[0] & ~kConstructed) && (encoding[0] & kLongForm) != kLongForm &&
        encoding[1] < kLongLength) [[likely]]
        return encoding.size() == 2u + encoding[1];
    // 30 80 02 01 05 00 00 opens one level, passes over the integer, closes the level at 00 00 and
    // leaves nothing over. Contents of definite length are skipped without a look inside.
    size_t open = 0;  // levels of indefinite length
    do {
        const StoredHeader header = encoding.empty() ? StoredHeader{} : header_of(encoding);
        const TraceLevel& level = header.level;
        // An indefinite length is allowed for constructed encodings only, since a primitive one
        // has no inner values that could lead to an end marker.
        if (!header.size || (level.length < 0 && !level.constructed)) return false;
        const bool isEnd = level.tag == 0;
        // `open--` stands last, so a level is closed only by a proper 00 00. With no level open
        // the marker is refused. The first octet is tested too, because 20 and 1F 00 also come out
        // as tag 0.
        if (isEnd && (encoding[0] || header.size != 2 || level.length || open-- == 0)) return false;
        open += level.length < 0;
        encoding = encoding.subspan(header.size + static_cast<size_t>(std::max<int64_t>(level.length, 0)));
    } while (open > 0);
    // Octets behind the value would become a further value in the structure.
    return encoding.empty();
}

// Prepares the trace line for a stored encoding. Its own tag and length are noted as well, if the
// header can be read.
void Encoder::note_stored(std::span<const uint8_t> encoding) {
    text_ = trace_octets(world_, encoding);
    if (const StoredHeader header = header_of(encoding); header.size) held_ = header.level;
}

// It can have come under another rule, and then be anything. No length stands around it here, so whatever is
// more or less than one value would become a part of the structure.
uint8_t* Encoder::write_stored(std::span<const uint8_t> encoding, uint8_t* at) {
    if (!is_one_value(encoding)) fail(world_, Row::ValueMisencoded);
    if (world_.mode.tracing) note_stored(encoding);
    at = out_.write_before(at, encoding.data(), encoding.size());
    // Notes where the encoding begins and with which tag. The types around it compare this mark
    // with their own beginning, so it has to be set after the octets are written.
    stored_ = {out_.written_behind(at), header_of(encoding).level.tag};
    return at;
}

// An empty piece is an error of its own and is tested first. The result points to the value's own
// octets and does not copy them.
std::span<const uint8_t> Encoder::octets_of_any(const StringView& piece) {
    if (piece.count == 0) fail(world_, Row::AnyEmpty);
    if (!piece.octets()) fail(world_, Row::NullPointerInValue);
    return {piece.octets(), piece.count};
}

uint8_t* Encoder::encode_any(const ValueRef& value, uint8_t* at) {
    return constructed(value.type, at, [&](uint8_t* end) {
        // A type without segments holds its encoding as a single string.
        if (value.type.traits().segment == Kind::Skipped)
            return write_stored(octets_of_any(string_of(value)), end);

        // Decoders store one piece. Several are the application's own.
        WorkVec<StringView> pieces(world_);
        for (const StringView piece : Segments(value)) pieces.push_back(piece);
        if (pieces.empty()) fail(world_, Row::AnyEmpty);
        if (pieces.size() == 1) return write_stored(octets_of_any(pieces[0]), end);
        // The pieces are joined before the check, because a single piece may end in the middle of
        // a value. None of them may be empty.
        WorkVec<uint8_t> whole(world_);
        for (const StringView& piece : pieces) {
            const std::span<const uint8_t> octets = octets_of_any(piece);
            whole.append(octets.data(), octets.size());
        }
        return write_stored(whole, end);
    });
}

uint8_t* Encoder::encode_open_type(const ValueRef& value, uint8_t* at) {
    if (value.type.kind() != Kind::OpenType) return encode_fixed_open_type(value, at);
    const OpenTypeRef open(value);
    return constructed(value.type, at, [&](uint8_t* end) {
        // A stored encoding wins over a decoded value when both are there. An encoding of length
        // zero counts as none.
        if (open.encoding() && open.length()) return write_stored({open.encoding(), open.length()}, end);
        return encode_type({decoded_type(world_, open), open.decoded()}, end);
    });
}

// What it holds brings its own tags. When the innermost own tag stands in place of the encoding's outermost
// one, only length and contents are taken from there.
uint8_t* Encoder::encode_fixed_open_type(const ValueRef& value, uint8_t* at) {
    // There are three ways: encode the decoded value if no encoding is held, put own tags around
    // the whole encoding, or put the innermost own tag in place of its identifier.
    const TypeRef& type = value.type;
    const bool replaces = replaces_tag(type.record());
    const OpenTypeRef open(value);
    if (!open.encoding() || !open.length()) {
        if (!(world_.mode.callFlags & IGNORE_DEFER_DECODING))
            fail(world_, indefinite_ && replaces ? Row::OpenTypeEmpty : Row::DeferredWithoutLength);
        if (!open.decoded()) fail(world_, Row::NullPointerInValue);
        const TypeRef contained = require_pdu(world_, type->first, Row::OpenTypePduOutOfRange);
        // The tags are changed in a copy in working memory, since the record in the schema serves
        // all other values of the type.
        auto* const retagged = new_work<TypeRecord>(world_, contained.record());
        retagged->tags = type->tags;
        // The value stands in the open type's place, also in messages and traces.
        const Restore path(world_.call.errorContext);
        // `path` is set up before this change, so that the old context comes back when the block
        // is left.
        world_.call.errorContext = world_.call.errorContext->parent;
        return encode_type({TypeRef(schema_, retagged), open.decoded()}, at);
    }

    const std::span<const uint8_t> encoding(open.encoding(), open.length());
    const StoredHeader header = header_of(encoding);
    if (!header.size) fail(world_, header.fault, header.argument);
    if (!replaces) {
        const TypeRef contained = deferred_type(world_, type);
        // A mismatch can be told only if the contained type is known and has tags of its own to
        // compare.
        const bool isOther =
            contained && !contained.tags().empty() && !contained.begins_with(header.level.tag);
        // But a peer may take a message with any outermost tag (IGNORE_PDU_TAG).
        const bool isOutermost =
            world_.call.errorContext->parent->kind == FrameKind::Root && own_tags(world_, type).empty();
        if (isOther && !isOutermost) fail(world_, Row::ValueMisencoded);
        // Writing goes backwards, so what ends the outer levels comes first, then the encoding,
        // then the tags in front.
        if (indefinite_) at = end_levels(type, at, true);
        return begin_all_levels(type, write_stored(encoding, at), encoding.size(), true);
    }

    if (!is_one_value(encoding)) fail(world_, Row::ValueMisencoded);
    // What is left is the length and the contents. 30 03 02 01 05 keeps 03 02 01 05, and the own
    // tag goes in front of that.
    const std::span<const uint8_t> rest = encoding.subspan(header.identifierSize);
    note([&] { return trace_octets(world_, rest); });
    // The new identifier has to say constructed or primitive as the old one did, because the
    // contents stay as they are.
    if (indefinite_) at = end_levels(type, at, header.level.constructed, true);
    at = out_.write_before(at, rest.data(), rest.size());
    return begin_all_levels(type, at, rest.size(), header.level.constructed, header.level.length);
}

uint8_t* Encoder::encode_contained(const ValueRef& value, uint8_t* at) {
    const ContainedRef contained(value);
    const ValueRef string = contained.string();
    StringView contents = string_of(string);
    // The freshly encoded value takes the place of the string, and the checks for null and size
    // below then apply to it as well. Otherwise the string goes out as it is held.
    if (encodes_contained(contained))
        contents = zeqEncodeContainedType(world_, value, level_ + 1);
    else if (contents.count == 0)
        check_empty_contents(world_, contained);
    if (contents.count && !contents.octets()) fail(world_, Row::NullPointerInValue);
    check_size(string, contents.count);
    // For a BIT STRING the count is in bits, and write_bits() adds the octet for the unused ones.
    if (contained.holds_bits()) return write_bits(value.type, contents.octets(), contents.count, at);
    const std::span octets(contents.octets(), contents.count);
    note_octets(string.type, octets);
    return write_octets(value.type, octets, at);
}

}  // namespace qorvun::ber
