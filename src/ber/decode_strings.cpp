// Strings of bits, octets and characters.
//
// A string may come in segments, which may have segments themselves (X.690 8.7.3). They are joined first, in
// work memory, so that every stored form is made from the contents octets of the primitive encoding.
#include <algorithm>

#include "ber/decoder.h"
#include "ber/iso_layout.h"
#include "codec/contained.h"
#include "codec/contents_octets.h"
#include "codec/input_reference.h"
#include "codec/string_sink.h"
#include "model/bits.h"
#include "model/constraints.h"
#include "model/utf8.h"
#include "values/huge_integer.h"
#include "values/time/time_checks.h"

namespace qorvun::ber {

namespace {

// Fills `size` octets: behind the string they are zero.
void store_string(uint8_t* place, const StringView& string, uint64_t size) {
    const uint64_t octets = string.octet_count();
    // An empty string may come without an address, which `memcpy` must not be given.
    if (octets) memcpy(place, string.octets(), octets);
    // Unit 0 means that the count is one of bits, and those behind the last are cleared. With 11
    // bits, 0xFF00 >> 3 ends in 0xE0, which leaves the upper three bits of the second octet.
    if (string.unit == 0 && string.count % 8)
        place[octets - 1] &= static_cast<uint8_t>(0xFF00 >> string.count % 8);
    if (size > octets) memset(place + octets, 0, size - octets);
}

// The characters of a UTF-8 text that isn't checked, as long as they have the form of one.
uint64_t count_convertible(World& world, std::span<const uint8_t> text) {
    // The size has to be known before room for the wide characters is made. A length of 0 ends
    // decoding, as the loop could not advance otherwise.
    uint64_t count = 0;
    for (; !text.empty(); ++count) {
        const unsigned size = getUTF8CharAsUINT32(text).length;
        if (size == 0) fail(world, Row::BadUtf8);
        text = text.subspan(size);
    }
    return count;
}

}  // namespace

// ---- segments ---------------------------------------------------------------------------------------------

Header Decoder::read_segment(const TypeRef& type, const uint8_t* at, const uint8_t* limit, size_t depth) {
    // Segments of character strings are tagged as octet strings too; only those of bit strings
    // have a tag of their own.
    const uint16_t tag = type.family() == Family::BitString ? kBitStringTag : kOctetStringTag;
    const Header segment = read_header(at, limit);
    if (segment.extent.tag() != tag) report(world_, Row::TagMismatch, TagPair{segment.extent.tag(), tag});
    if (world_.mode.tracing) trace_segment(type, at, segment, depth);
    // A limit of 0 means none. With a limit of 3, constructed segments may stand at depths 1 and
    // 2, and one at depth 3 is refused, since the string around them counts as a level as well.
    const bool isNested = !segment.extent.is(Encoding::Primitive);
    if (isNested && world_.constructedLimit && depth >= world_.constructedLimit)
        fail(world_, Row::StringNestingExceeded);
    return segment;
}

// The contents octets that the primitive encoding would have. `depth` counts the levels opened before. Those
// around the current one wait in work memory, so that no nesting is too deep for the stack.
Decoder::Joined Decoder::join_segments(const TypeRef& type, const uint8_t* at, Extent extent, size_t depth) {
    const bool isBits = type.family() == Family::BitString;
    // Has to be settled before the loop, which changes both `at` and `extent`: it is about the
    // outermost level as it came.
    const bool mayHoldNothing = world_.mode.relaxed || extent.is(Encoding::Indefinite) || at == extent.end;
    WorkVec<uint8_t> joined(world_, 64);
    WorkVec<Extent> outer(world_);
    // Keeps the place of the octet that counts unused bits, so that the result reads like
    // primitive contents and `bits_of` can take it.
    if (isBits) joined.push_back(0);
    for (;;) {
        if (!has_more(at, extent)) {
            // The level that ends here is `outer.size()` below the one the call began with. Its
            // surrounding extent is taken back afterwards, and reading goes on in that one at the
            // new position.
            at = close_level(at, extent, depth + outer.size());
            if (outer.empty()) break;
            extent = outer.back();
            outer.pop_back();
            continue;
        }
        // One is added because a segment stands a level below the one that holds it.
        const Header segment = read_segment(type, at, extent.end, depth + outer.size() + 1);
        at = segment.contents;
        if (!segment.extent.is(Encoding::Primitive)) {
            outer.push_back(extent);
            extent = segment.extent;
            continue;
        }
        Octets octets(at, segment.extent.end);
        at = segment.extent.end;
        if (isBits && !octets.empty()) {
            if (joined[0]) report(world_, Row::FirstOctetNotZero);  // only the last may have unused bits
            // Turns the bit count back into the number of unused bits. The contents 03 A5 C8 have
            // 13 bits, and -13 modulo 8 is 3 again. The count octet itself is then left out, since
            // `joined` has only one in front.
            joined[0] = static_cast<uint8_t>(-bits_of(octets).count % 8);
            octets = octets.subspan(1);
        }
        joined.append(octets.data(), octets.size());
    }
    // A size of 1 means that just the count octet is there, so no segment brought a bit. That
    // passes in relaxed mode, with an indefinite outermost length, or when there was no segment at
    // all.
    if (isBits && joined.size() == 1 && !mayHoldNothing) fail(world_, Row::InconsistentLengths);
    return {{joined.data(), joined.size()}, at};
}

// For strings that are stored as such. Each kind that can't come in segments has its own message,
// and an encoded OID is asked for first to get the one that names it. A string that stays in the
// input has to lie there in one piece, which segments are not.
Decoder::Joined Decoder::join_string(const TypeRef& type, const uint8_t* at, const Extent& extent) {
    if (type.family() == Family::EncodedOid) fail(world_, Row::OidNotPrimitive);
    if (!can_be_segmented(type)) fail(world_, Row::PrimitiveExpected);
    if (stays_in_input(type)) fail(world_, Row::ObjectHandleFragmented);
    return join_segments(type, at, extent);
}

// ---- octets and characters --------------------------------------------------------------------------------

bool Decoder::stays_in_input(const TypeRef& type) {
    return qorvun::stays_in_input(world_, type, pdu_);
}

// False means that nothing has been stored and the caller has to do it. `units` counts in the
// type's own unit, which for bits is not the number of octets.
bool Decoder::store_reference(const ValueSlot& slot, uint64_t units, Octets octets) {
    if (!stays_in_input(slot.type)) return false;
    qorvun::store_reference(world_, slot, units, octets.data());
    return true;
}

void Decoder::decode_octets(Target target, Octets contents) {
    const ValueSlot slot = slot_of(target);
    const uint64_t limit = limit_of(slot);
    // Too few octets are an error for a fixed size even if the type is extensible; too many are
    // cut to the limit when it is. An extensible type with a limit of 4 keeps the first 4 of 6
    // octets.
    const bool isTooShort = slot.type.kind() == Kind::OctetsFixed && contents.size() < limit;
    if (contents.size() > limit || isTooShort) {
        if (isTooShort || !extensible(slot.type.record()))
            return report(world_, Row::SizeViolated, contents.size());
        contents = contents.first(limit);
    }
    store_octets(slot, contents);
}

void Decoder::decode_characters(Target target, Octets contents) {
    const ValueSlot slot = slot_of(target);
    const uint64_t tag = slot.type->universalTag;
    const bool isTerminated = slot.type.traits().storage == Storage::Terminated;
    uint64_t count = contents.size();
    // With checking on, `count` becomes what the check returns, and the message about a violated
    // size shows that. The limit below is still compared with the number of octets.
    if (checking_) {
        count = check_decoded_text(world_, slot.type, contents);
        if (is_checked_time(slot.type)) check_time(world_, as_text(contents), static_cast<TimeType>(tag));
    }
    // A zero octet within a terminated string would look like its end to whoever reads the value.
    if (isTerminated && memchr(contents.data(), 0, contents.size())) report(world_, Row::EmbeddedNull);

    const uint64_t limit = limit_of(slot);
    if (contents.size() > limit) {
        if (!extensible(slot.type.record())) return report(world_, Row::SizeViolated, count);
        contents = cut_text(slot.type.record(), contents, limit);
    }
    store_octets(slot, contents);
}

// The first character of a text that is held in wide ones; length 0: there is none.
Utf8Character Decoder::wide_character(const TypeRef& type, Octets text) {
    // UTF-8 brings its own length for each character. Otherwise the octets are put together with
    // the highest first, so that 20 AC at width 2 gives 0x20AC. Fewer octets than the width give
    // length 0.
    if (type->universalTag == kUtf8String) return getUTF8CharAsUINT32(text);
    const unsigned width = type.traits().unit;
    if (text.size() < width) return {0, 0};
    uint32_t code = 0;
    for (const uint8_t octet : text.first(width)) code = code << 8 | octet;
    return {code, width};
}

// BMPString and UniversalString, and UTF8String held in such characters.
void Decoder::decode_wide_characters(Target target, Octets contents) {
    const ValueSlot slot = slot_of(target);
    const unsigned width = slot.type.traits().unit;
    const bool isUtf8 = slot.type->universalTag == kUtf8String;
    // Five octets at a width of 2 would leave half a character over.
    if (!isUtf8 && contents.size() % width)
        return report(world_, Row::LengthNotWholeCharacters, contents.size());
    uint64_t count = contents.size() / width;
    // Characters of UTF-8 differ in length, so the quotient above is replaced by a real count.
    // Both functions go through the whole text before any room is made.
    if (isUtf8) count = checking_ ? count_utf8(world_, contents) : count_convertible(world_, contents);
    const uint64_t limit = limit_of(slot);
    if (count > limit) {
        if (!extensible(slot.type.record())) return report(world_, Row::SizeViolated, count);
        count = limit;
    }
    uint8_t* place = new_string(world_, slot, count);
    // `count` may have been cut to the limit, so it and not the end of the text says how many
    // characters there is room for.
    if (isUtf8) return utf8_to_wide(world_, contents, count, place, width);
    // `count` is at most the number of whole characters in the contents, so `wide_character` finds
    // enough octets on every turn and never returns length 0 here.
    for (; count > 0; --count, place += width) {
        const auto [code, size] = wide_character(slot.type, contents);
        put_uint(place, width, code);
        contents = contents.subspan(size);
    }
}

void Decoder::decode_huge(Target target, Octets contents) {
    const ValueSlot slot = slot_of(target);
    if (contents.empty()) return report(world_, Row::ValueMisencoded);
    const bool isUnsigned = is_unsigned_huge(slot.type.record());
    // Both steps come before the comparison with `kLongestHuge`, so octets that they remove don't
    // count towards the length. The second one is for unsigned types only.
    contents = shortest_integer(contents, false);
    if (isUnsigned) contents = trim_huge(contents, isUnsigned);
    if (contents.size() > kLongestHuge) return report(world_, Row::IntegerLengthTooLong, contents.size());
    store_octets(slot, contents);
}

void Decoder::decode_encoded_oid(Target target, Octets contents) {
    const ValueSlot slot = slot_of(target);
    constexpr size_t kLongestInPlace = 225;
    if (contents.empty() && !world_.mode.relaxed) return report(world_, Row::ValueMisencoded);
    if (oid_in_place(slot.type.record()) && contents.size() > kLongestInPlace)
        fail(world_, Row::TooManyArcs, contents.size());
    // There is no cutting to the limit as there is for strings, extensible or not: a shortened
    // object identifier would be a different one.
    if (contents.size() > limit_of(slot)) return report(world_, Row::SizeViolated, contents.size());
    store_octets(slot, contents);
}

// TIME and its kin, held as ISO 8601 text.
void Decoder::decode_iso_time(Target target, Octets contents) {
    const ValueSlot slot = slot_of(target);
    const uint64_t tag = slot.type->universalTag;
    // In a pattern each '0' stands for a character of the contents, and everything else is copied
    // as it is. With 0000-00-00, the contents 20240131 become 2024-01-31. Types without a pattern
    // take their contents unchanged, apart from the P that is put before a duration.
    const std::string_view pattern = iso_pattern(tag);
    const bool isDuration = tag == kDurationTag;
    // `isDuration` adds the one character for the P.
    const size_t size = pattern.empty() ? contents.size() + isDuration : pattern.size();
    auto* const text = static_cast<char*>(work_room(world_, size));
    if (pattern.empty()) {
        if (isDuration) text[0] = 'P';
        memcpy(text + isDuration, contents.data(), contents.size());
    } else {
        // The number of octets has to match the zeros of the pattern exactly, or `digit` would run
        // past the contents or leave some unread.
        if (contents.size() != static_cast<size_t>(std::ranges::count(pattern, '0')))
            return report(world_, Row::TimeOutOfRange);
        auto digit = contents.begin();
        for (size_t i = 0; i < size; ++i)
            text[i] = pattern[i] == '0' ? static_cast<char>(*digit++) : pattern[i];
    }
    if (memchr(text, 0, size)) report(world_, Row::EmbeddedNull);
    if (checking_ && world_.canonical_ber()) check_canonical_iso_time(world_, {text, size});
    // The limit applies to the finished text, with its separators, and not to the shorter
    // contents.
    if (size > limit_of(slot)) return report(world_, Row::SizeViolated, size);
    store_octets(slot, {reinterpret_cast<const uint8_t*>(text), size});
}

// ---- bits -------------------------------------------------------------------------------------------------

// The first octet tells how many bits of the last one are unused (X.690 8.6.2).
StringView Decoder::bits_of(Octets contents) {
    // Contents without even the count octet are taken as a string of no bits, and reported under
    // the strict flag only.
    if (contents.empty()) {
        if (world_.mode.callFlags & OLD_STRICT_ENCODING_DECODING_RULES) report(world_, Row::ValueMisencoded);
        return {contents.data(), 0, 0};
    }
    const uint64_t bits = 8 * (contents.size() - 1);
    unsigned unused = contents[0];
    // The second test catches a lone count octet such as 04, which has no octet behind it to have
    // unused bits in. Going on with 0 keeps the subtraction below from wrapping.
    if (unused > 7 || unused > bits) {
        report(world_, Row::FirstOctetAboveSeven);
        unused = 0;
    }
    return {contents.data() + 1, bits - unused, 0};
}

void Decoder::decode_bits(Target target, Octets contents) {
    store_bits(slot_of(target), bits_of(contents));
}

void Decoder::store_bits(const ValueSlot& slot, StringView bits) {
    const bool isNamed = has_named_bits(slot.type.record());
    const uint64_t limit = limit_of(slot, isNamed);
    if (bits.count > limit) [[unlikely]] {
        // Of named bits, and where there is one size only, zeros at the end mean nothing.
        const bool dropsZeros = isNamed || slot.type.traits().storage <= Storage::Fixed;
        // With a limit of 8, sixteen bits whose last eight are zero still fit. Otherwise only an
        // extensible type accepts the string, and loses the bits behind the limit even if they are
        // set.
        const bool fits = dropsZeros && without_trailing_zeros(bits.octets(), bits.count) <= limit;
        if (!fits && !extensible(slot.type.record())) return report(world_, Row::SizeViolated, bits.count);
        bits.count = limit;
    }
    const uint64_t octets = bits.octet_count();
    // Comes after the limit has been applied, so that a reference covers no more bits than the
    // value may have.
    if (refer_to_input(slot, bits.count, {bits.octets(), octets})) return;
    // Named bits are filled up to the least size. With 3 bits read and a least size of 10, the
    // room is 2 octets, of which `store_string` copies one and clears the other.
    const uint64_t total = isNamed ? std::max(bits.count, least_size(slot.type)) : bits.count;
    StringSink sink(world_, slot);
    store_string(sink.add(total), bits, (total + 7) / 8);
    sink.finish();
}

// ---- strings held in segments -----------------------------------------------------------------------------

// Each node holds a segment as it came; one that exceeds the largest block is spread over several.
void Decoder::store_in_nodes(const ValueSlot& slot, std::span<const StringView> segments) {
    // A block also has to hold what stands before the data, and one octet more. A block size of 64
    // and a data offset of 16 leave 47 octets. Without a block size the bound is low enough that
    // `8 * octets` can't overflow, and a block that is too small still gets one octet, so that the
    // loop advances.
    const uint64_t block = world_.record->blockSize, overhead = slot.type->dataOffset + 1u;
    const uint64_t largest = !block ? UINT64_MAX / 8 : block > overhead ? block - overhead : 1;
    StringSink sink(world_, slot);
    for (StringView rest : segments) {
        // The body runs at least once, which gives an empty segment a node of its own.
        do {
            const uint64_t octets = std::min(rest.octet_count(), largest);
            // Bits are cut at whole octets only. With 47 octets as the largest, 380 bits become a
            // piece of 376 and one of 4.
            const StringView piece(rest.octets(), rest.unit ? octets : std::min(rest.count, 8 * octets),
                                   rest.unit);
            store_string(sink.add(piece.count), piece, octets);
            rest = StringView(rest.octets() + octets, rest.count - piece.count, rest.unit);
        } while (rest.count > 0);
    }
}

// One for each that stands directly in the value, and at least one.
const uint8_t* Decoder::read_segments(const TypeRef& type, const uint8_t* at, Extent extent,
                                      WorkVec<StringView>& segments) {
    const bool isBits = type.family() == Family::BitString;
    const bool isTerminated = traits_of(type.traits().segment).storage == Storage::Terminated;
    const auto add = [&](Octets contents) {
        // Looks at the segment before: only once another follows is it known that it wasn't the
        // last, and just the last may end within an octet.
        if (isBits && !segments.empty() && segments.back().count % 8) report(world_, Row::FirstOctetNotZero);
        if (isTerminated && memchr(contents.data(), 0, contents.size())) report(world_, Row::EmbeddedNull);
        segments.push_back(isBits ? bits_of(contents) : StringView(contents.data(), contents.size(), 1));
    };
    if (extent.is(Encoding::Primitive)) {
        add({at, extent.end});
        return extent.end;
    }
    if (!can_be_segmented(type)) fail(world_, Row::PrimitiveExpected);
    while (has_more(at, extent)) {
        const Header segment = read_segment(type, at, extent.end, 1);
        // A segment that has segments itself is joined into one, so the number of nodes depends on
        // the outermost level alone. The depth of 1 lets the nesting limit and the trace count
        // from there.
        const Joined joined = segment.extent.is(Encoding::Primitive)
                                  ? Joined{{segment.contents, segment.extent.end}, segment.extent.end}
                                  : join_segments(type, segment.contents, segment.extent, 1);
        add(joined.contents);
        at = joined.behind;
    }
    // A constructed string without segments is treated like empty contents, so under the strict
    // flag `bits_of` reports it for a bit string.
    if (segments.empty()) add({at, at});
    return close_level(at, extent);
}

const uint8_t* Decoder::decode_segmented(Target target, const uint8_t* at, Extent extent) {
    const ValueSlot slot = slot_of(target);
    Frame frame(world_, &slot.type.record());
    const TypeRef& type = slot.type;
    trace(type, at, extent);
    WorkVec<StringView> segments(world_, 1);
    at = read_segments(type, at, extent, segments);

    uint64_t total = 0;
    for (const StringView& segment : segments) total += segment.count;
    // Plain appending is enough for bits too, because segments before the last are expected to
    // fill their octets.
    const auto in_one_piece = [&] {
        WorkVec<uint8_t> octets(world_, 1);
        for (const StringView& segment : segments) octets.append(segment.octets(), segment.octet_count());
        return Octets(octets.data(), octets.size());
    };
    // A character may begin in one segment and end in the next.
    if (checking_ && type.family() == Family::CharString) check_decoded_text(world_, type, in_one_piece());

    const bool isNamed = type.family() == Family::BitString && has_named_bits(type.record());
    const bool isTooLong = total > limit_of(slot, isNamed);
    // Named bits that are too long may only have zeros to drop, and ones that are too short need
    // zeros added. `store_bits` does both, but needs the string in one piece.
    if (isNamed && (isTooLong || total < least_size(type)))
        store_bits(slot, {in_one_piece().data(), total, 0});
    else if (isTooLong)
        report(world_, Row::SizeViolated, total);
    else
        store_in_nodes(slot, segments);
    return at;
}

// ---- strings that hold the encoding of another value ------------------------------------------------------

const uint8_t* Decoder::decode_contained(Target target, const uint8_t* at, Extent extent) {
    const ValueSlot slot = slot_of(target);
    Frame frame(world_, &slot.type.record());
    const ValueRef value = new_value(world_, slot);
    const ContainedRef contained(value);
    const TypeRef& type = contained.string().type;
    trace(type, at, extent);
    // Decides two things: how segments are joined and where the result goes. The refusal of
    // segments for strings that stay in the input, made in `join_string`, matters only if the
    // string itself is stored.
    const bool decodes = decodes_contained(world_, contained);
    const Joined string = extent.is(Encoding::Primitive) ? Joined{{at, extent.end}, extent.end}
                          : decodes                      ? join_segments(type, at, extent)
                                                         : join_string(type, at, extent);
    const bool isBits = type.family() == Family::BitString;
    if (decodes) {
        const Octets octets = string.contents;
        const StringView view = isBits ? bits_of(octets) : StringView(octets.data(), octets.size(), 1);
        // The size constraint is one of the string, in bits or octets, so it is checked before its
        // contents are decoded as another value.
        if (view.count > size_limit(contained.string(), checking_))
            report(world_, Row::SizeViolated, view.count);
        else
            zeqDecodeContainedType(world_, value, view, trace_level());
    } else {
        // A string that is not decoded is stored in its own place within the value by the ordinary
        // decoder for its family, which also checks its size.
        const Target place = target_of(type.index(), contained.string().place);
        if (isBits)
            decode_bits(place, string.contents);
        else
            decode_octets(place, string.contents);
    }
    return string.behind;
}

}  // namespace qorvun::ber
