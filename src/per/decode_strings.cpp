// Strings of bits, octets and characters: the size is known first, so each is stored and copied once.
#include "codec/limits.h"
#include "codec/string_sink.h"
#include "codec/text_checks.h"
#include "per/decoder.h"
#include "values/oid/oid_iri.h"
#include "values/time/time_checks.h"

namespace qorvun::per {

// ---- sizes ------------------------------------------------------------------------------------------------

void Decoder::check_room(const Plan& plan, Target target, uint64_t count, Row row) {
    uint64_t room = size_limit({type_of(plan), target.place, !target.ownMemory}, false);
    if (plan.form == Form::EncodedOid) room = std::min(room, plan.type->bound);
    if (count > room) fail(world_, row, count);
}

void Decoder::check_capacity(const Plan& plan, Target target, uint64_t count, bool isExtension) {
    const Sizes& sizes = plan.sizes;
    if (count <= sizes.capacity) return;
    const bool mayBeExtension = plan.hasExtensionBit ? isExtension : extensible(*plan.type);
    if (mayBeExtension && sizes.decodesBeyond) return;
    const bool hasOwnMemory = target.ownMemory || type_of(plan).traits().storage == Storage::Pointer;
    const bool isUnchecked = world_.mode.callFlags & NOCONSTRAIN && !is_set(world_, kExactSizes);
    if (!(isUnchecked && hasOwnMemory && sizes.exceedsUnchecked)) fail(world_, Row::SizeViolated, count);
}

void Decoder::check_root_size(const Plan& plan, uint64_t count, bool isExtension) {
    const bool isShort = !isExtension && bounded(*plan.type) && count < plan.lower;
    const bool isMisplaced = strict_ && plan.hasExtensionBit && has_lower_bound(*plan.type) &&
                             in_root(world_, plan, count) == isExtension;
    if (isShort || isMisplaced) fail(world_, Row::SizeViolated, count);
}

void Decoder::check_string_size(const Plan& plan, Target target, uint64_t count, bool isExtension) {
    check_room(plan, target, count);
    if (type_of(plan).kind() == Kind::OctetsFixed && count != plan.lower)
        fail(world_, Row::SizeViolated, count);
    // The characters of a UTF8String are counted once they are there.
    if (plan.form != Form::Characters || plan.type->universalTag != kUtf8String)
        check_capacity(plan, target, count, isExtension);
    check_root_size(plan, count, isExtension);
}

// ---- bits and octets (X.691 16 and 17) --------------------------------------------------------------------

void Decoder::trace_piece(const Plan& plan, bool isExtension, Extent extent, const uint8_t* piece,
                          uint64_t done, uint64_t count) {
    const unsigned heldBits = plan.form == Form::Bits       ? 1
                              : plan.form == Form::WideUtf8 ? 8
                                                            : 8u * type_of(plan).traits().unit;
    trace_.piece(plan, isExtension, piece, count, heldBits, trace_.next_fragment(extent.isFragmented, done));
}

// Of units that travel as they are held.
Bit Decoder::read_string(const Plan& plan, bool isExtension, Extent extent, uint8_t* out, Bit at) {
    const unsigned unitBits = plan.form == Form::Bits ? 1 : 8;
    return for_each_piece(at, extent, unitBits, [&](Bit from, uint64_t done, uint64_t count) {
        uint8_t* const piece = out + done * unitBits / 8;
        if (count) copy_bits(from, piece, count * unitBits);
        if (trace_) trace_piece(plan, isExtension, extent, piece, done, count);
    });
}

Bit Decoder::decode_octets(const Plan& plan, Target target, Bit at) {
    const Frame frame(world_, plan.type);
    const bool isExtension = read_extension_bit(plan, at);
    const Extent extent = open_string(plan, target, isExtension, 8, at);
    uint8_t* const octets = new_string(world_, slot_of(plan, target), extent.count);
    if (extent.isFragmented || trace_) return read_string(plan, isExtension, extent, octets, at);
    copy_bits(at, octets, 8 * extent.count);
    return at + 8 * extent.count;
}

// X.691 16.2 and 16.3: zeros at the end are sent only to reach a size that the type allows.
void Decoder::check_named_bits(const Plan& plan, const uint8_t* bits, uint64_t count) const {
    const Storage storage = type_of(plan).traits().storage;
    if (count == 0 || (storage != Storage::Pointer && storage != Storage::Inline)) return;
    const SizeRange* range = plan.sizes.ranges;
    while (range->lower <= range->upper && count > range->upper) ++range;
    const bool isInRange = range->lower <= range->upper && count >= range->lower;
    const bool endsWithOne = bits[(count - 1) / 8] << (count - 1) % 8 & 0x80;
    if (isInRange ? !endsWithOne && count != range->lower : !endsWithOne || !extensible(*plan.type))
        fail(world_, Row::ValueMisencoded);
}

Bit Decoder::decode_bits(const Plan& plan, Target target, Bit at) {
    const Frame frame(world_, plan.type);
    const bool isExtension = read_extension_bit(plan, at);
    const Extent extent = open_string(plan, target, isExtension, 1, at);
    StringSink sink(world_, slot_of(plan, target));
    uint8_t* const bits = sink.add(extent.count);
    if (extent.isFragmented || trace_) {
        at = read_string(plan, isExtension, extent, bits, at);
    } else {
        copy_bits(at, bits, extent.count);
        at += extent.count;
    }
    if (canonical_ && plan.sizes.hasNamedBits) check_named_bits(plan, bits, extent.count);
    sink.finish();
    return at;
}

// ---- characters (X.691 30) --------------------------------------------------------------------------------

void Decoder::read_characters(const Alphabet& alphabet, Bit at, uint8_t* out, uint64_t count) const {
    const unsigned bits = alphabet.bits;
    for (; count >= 8 && alphabet.inWords; count -= 8, out += 8, at += 8 * bits) {
        const uint64_t word = bits == 8 ? peek(at) : spread_septets(peek(at) >> 8);
        if (!alphabet.permits_all(word)) break;  // the loop below tells which one it is
        store(out, __builtin_bswap64(word));
    }
    while (count) {
        const uint64_t inWord = std::min<uint64_t>(count, kWordBits / 8);
        uint64_t word = peek(at);
        for (const uint8_t* const end = out + inWord; out != end; ++out) {
            word = std::rotl(word, static_cast<int>(bits));
            const uint64_t code = word & ((1u << bits) - 1);
            const uint8_t character = alphabet.characters[code];
            if (character == Alphabet::kAbsent)
                fail(world_, Row::AlphabetViolated, alphabet.byIndex ? '?' : code);
            *out = character;
        }
        at += inWord * bits;
        count -= inWord;
    }
}

void Decoder::check_text(const Plan& plan, Target target, Octets text, bool isExtension, bool isFragmented) {
    const TypeRecord& type = *plan.type;
    if (is_time_text(type) && isFragmented && strict_) fail(world_, Row::TimeFragmented);
    if (type.universalTag == kUtf8String && text.size() > plan.sizes.capacity)
        check_capacity(plan, target, count_characters(text), isExtension);
    if (type_of(plan).kind() == Kind::CharsTerminated && memchr(text.data(), 0, text.size()))
        fail(world_, Row::EmbeddedNull);
    if (world_.mode.callFlags & NOCONSTRAIN && !canonical_) return;
    if (type.universalTag == kUtf8String) count_utf8(world_, text);
    if (is_time_text(type)) check_time(world_, as_text(text), static_cast<TimeType>(type.universalTag));
    if (is_iri(type)) _zeq_check_oid_iri(world_, as_text(text), type.universalTag == kOidIri);
}

Bit Decoder::decode_characters(const Plan& plan, Target target, Bit at) {
    const Frame frame(world_, plan.type);
    const bool isExtension = read_extension_bit(plan, at);
    const Alphabet* const alphabet = plan.sizes.alphabet_for(isExtension);
    const unsigned bits = alphabet ? alphabet->bits : 8;
    const Extent extent = open_string(plan, target, isExtension, bits, at);
    if (bits == 0) count_inputless(world_, extent.count);
    uint8_t* const text = new_string(world_, slot_of(plan, target), extent.count);
    at = for_each_piece(at, extent, bits, [&](Bit from, uint64_t done, uint64_t count) {
        alphabet ? read_characters(*alphabet, from, text + done, count)
                 : copy_bits(from, text + done, 8 * count);
        if (trace_) trace_piece(plan, isExtension, extent, text + done, done, count);
    });
    if (plan.sizes.hasRules) check_text(plan, target, {text, extent.count}, isExtension, extent.isFragmented);
    return at;
}

Bit Decoder::decode_wide_characters(const Plan& plan, Target target, Bit at) {
    const Frame frame(world_, plan.type);
    const ValueSlot slot = slot_of(plan, target);
    const bool isExtension = read_extension_bit(plan, at);
    const WideAlphabet alphabet(world_, slot.type, isExtension && plan.sizes.plainOutsideRoot);
    const unsigned bits = alphabet.bits(), unit = slot.type.traits().unit;
    const Extent extent = open_string(plan, target, isExtension, bits, at);
    if (bits == 0) count_inputless(world_, extent.count);
    uint8_t* const text = new_string(world_, slot, extent.count);
    return for_each_piece(at, extent, bits, [&](Bit from, uint64_t done, uint64_t count) {
        for (uint64_t i = done; i < done + count; ++i) {
            const std::optional<uint32_t> character =
                alphabet.character_of(static_cast<uint32_t>(read(from, bits)));
            if (!character) fail(world_, Row::AlphabetViolated, '?');
            if (!fits_unsigned(*character, unit)) fail(world_, Row::UnsignedIntegerTooLong, *character);
            put_uint(text + i * unit, unit, *character);
        }
        if (trace_) trace_piece(plan, isExtension, extent, text + done * unit, done, count);
    });
}

Bit Decoder::decode_wide_utf8(const Plan& plan, Target target, Bit at) {
    const Frame frame(world_, plan.type);
    const ValueSlot slot = slot_of(plan, target);
    const Extent extent = read_octet_extent(at);
    auto* const room = static_cast<uint8_t*>(work_room(world_, extent.count));
    at = read_string(plan, false, extent, room, at);
    const Octets text(room, extent.count);
    const uint64_t count = count_utf8(world_, text);
    check_capacity(plan, target, count, false);
    utf8_to_wide(world_, text, count, new_string(world_, slot, count), slot.type.traits().unit);
    return at;
}

}  // namespace qorvun::per
