// Strings of bits, octets and characters: the size is known first, so each is stored and copied once. Short
// ones of the root go straight there; extensions, fragments, traces and errors take the long way.
#include "codec/limits.h"
#include "codec/string_sink.h"
#include "codec/text_checks.h"
#include "per/decoder.h"
#include "values/oid/oid_iri.h"
#include "values/time/time_checks.h"

namespace qorvun::per {

// ---- sizes ------------------------------------------------------------------------------------------------

void Decoder::check_room(const Plan& plan, uint8_t* place, uint64_t count, Row row) {
    uint64_t room = size_limit({type_of(plan), place, !plan.hasOwnMemory}, false);
    // The bound of an encoded identifier limits its octets, whatever the memory could hold.
    if (plan.form == Form::EncodedOid) room = std::min(room, plan.type->bound);
    if (count > room) fail(world_, row, count);
}

void Decoder::check_capacity(const Plan& plan, uint64_t count, bool isExtension) {
    const Sizes& sizes = plan.sizes;
    if (count <= sizes.capacity) return;
    // Without an extension bit the encoding can't say that a size lies outside the root, so the
    // type's own extensibility decides.
    const bool mayBeExtension = plan.hasExtensionBit ? isExtension : extensible(*plan.type);
    if (mayBeExtension && sizes.decodesBeyond) return;
    const bool hasOwnMemory = plan.hasOwnMemory || type_of(plan).traits().storage == Storage::Pointer;
    const bool isUnchecked = world_.mode.callFlags & NOCONSTRAIN && !is_set(world_, kExactSizes);
    // An excess passes only if the caller has turned constraints off without asking for exact
    // sizes, the memory isn't a fixed field and the plan allows it.
    if (!(isUnchecked && hasOwnMemory && sizes.exceedsUnchecked)) fail(world_, Row::SizeViolated, count);
}

void Decoder::check_root_size(const Plan& plan, uint64_t count, bool isExtension) {
    // Covers the lower bound alone; sizes above the capacity are the concern of check_capacity.
    const bool isShort = !isExtension && bounded(*plan.type) && count < plan.lower;
    // In strict mode the extension bit has to agree with the size: one inside the root must come
    // without it, one outside must come with it.
    const bool isMisplaced = strict_ && plan.hasExtensionBit && has_per_bounds(*plan.type) &&
                             in_root(world_, plan, count) == isExtension;
    if (isShort || isMisplaced) fail(world_, Row::SizeViolated, count);
}

void Decoder::check_string_size(const Plan& plan, uint8_t* place, uint64_t count, bool isExtension) {
    check_room(plan, place, count);
    // A string of fixed size has no place to note a count, so another size is refused even for an
    // extension.
    if (type_of(plan).kind() == Kind::OctetsFixed && count != plan.lower)
        fail(world_, Row::SizeViolated, count);
    // The characters of a UTF8String are counted once they are there.
    if (plan.form != Form::Characters || plan.type->universalTag != kUtf8String)
        check_capacity(plan, count, isExtension);
    check_root_size(plan, count, isExtension);
}

// ---- bits and octets (X.691 16 and 17) --------------------------------------------------------------------

void Decoder::trace_piece(const Plan& plan, bool isExtension, Extent extent, const uint8_t* piece,
                          uint64_t done, uint64_t count) {
    // The trace reads the stored units, so what counts is their width in memory and not that on
    // the wire: a character sent in 7 bits is held in 8.
    const unsigned heldBits = plan.form == Form::Bits       ? 1
                              : plan.form == Form::WideUtf8 ? 8
                                                            : 8u * type_of(plan).traits().unit;
    trace_.piece(plan, isExtension, piece, count, heldBits, trace_.next_fragment(extent.isFragmented, done));
}

// Of units that travel as they are held.
Bit Decoder::read_string(const Plan& plan, bool isExtension, Extent extent, uint8_t* out, Bit at) {
    const unsigned unitBits = plan.form == Form::Bits ? 1 : 8;
    return for_each_piece(at, extent, unitBits, [&](Bit from, uint64_t done, uint64_t count) {
        // done counts the units of earlier pieces. Fragments are multiples of 16384, so even for
        // bits this falls on a whole octet.
        uint8_t* const piece = out + done * unitBits / 8;
        // A piece may be empty, as when a fragmented string ends with a length of 0.
        if (count) copy_bits(from, piece, count * unitBits);
        if (trace_) trace_piece(plan, isExtension, extent, piece, done, count);
    });
}

// X.691 16.2 and 16.3: zeros at the end are sent only to reach a size that the type allows.
void Decoder::check_named_bits(const Plan& plan, const uint8_t* bits, uint64_t count) const {
    const Storage storage = type_of(plan).traits().storage;
    // Leaves early for an empty string, as the test of the last bit needs count - 1.
    if (count == 0 || (storage != Storage::Pointer && storage != Storage::Inline)) return;
    // The ranges end with an entry whose lower bound exceeds its upper one. The search stops at
    // the first range whose upper bound reaches the count, or at that end.
    const SizeRange* range = plan.sizes.ranges;
    while (range->lower <= range->upper && count > range->upper) ++range;
    const bool isInRange = range->lower <= range->upper && count >= range->lower;
    // For 10 bits this takes octet 1 and shifts it left by 1, which brings bit 9 to the top.
    const bool endsWithOne = bits[(count - 1) / 8] << (count - 1) % 8 & 0x80;
    // Inside a range a zero at the end is allowed only at the smallest size: with SIZE(4..8), 1000
    // passes and 10000 doesn't. Outside the ranges the type must be extensible and the last bit
    // set.
    if (isInRange ? !endsWithOne && count != range->lower : !endsWithOne || !extensible(*plan.type))
        fail(world_, Row::ValueMisencoded);
}

Bit Decoder::decode_string(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    return store_string(plan, place, at);
}

// Has no frame of its own, because decode_string and decode_contained have opened one already.
Bit Decoder::store_string(const Plan& plan, uint8_t* place, Bit at) {
    const bool isExtension = read_extension_bit(plan, at);
    const Extent extent = open_string(plan, place, isExtension, plan.form == Form::Bits ? 1 : 8, at);
    StringSink sink(world_, slot_of(plan, place));
    uint8_t* const units = sink.add(extent.count);
    at = read_string(plan, isExtension, extent, units, at);
    // Needs all pieces in place, as the last bit may lie in a later fragment than the first.
    if (canonical_ && plan.sizes.hasNamedBits) check_named_bits(plan, units, extent.count);
    sink.finish();
    return at;
}

// ---- characters (X.691 30) --------------------------------------------------------------------------------

// One of those from the position on. The way of short strings has no frame of its own.
void Decoder::refuse_character(const Plan& plan, Bit at) const {
    std::optional<Frame> frame;
    // A frame is added only if the context doesn't show this type yet, so that the type isn't
    // named twice.
    if (world_.call.errorContext->type != plan.type) frame.emplace(world_, plan.type);
    const Alphabet& alphabet = *plan.sizes.alphabet;
    uint64_t code;
    // The loop has no end of its own: it may be called only when a character at or behind the
    // position is known to be absent from the alphabet.
    do code = read(at, alphabet.bits);
    while (alphabet.characters[code] != Alphabet::kAbsent);
    // In an alphabet sent by index the code isn't the character, so the message shows a question
    // mark.
    fail(world_, Row::AlphabetViolated, alphabet.byIndex ? '?' : code);
}

// From one up to kInWord of them.
template <Form kWay>
[[gnu::always_inline]] inline void Decoder::read_word(const Plan& plan, Bit at, uint8_t* out,
                                                      uint64_t count) const {
    const Alphabet& alphabet = *plan.sizes.alphabet;
    if constexpr (kWay == Form::ShortListed) {
        const unsigned bits = alphabet.bits;
        uint64_t word = peek(at);
        for (uint64_t i = 0; i < count; ++i) {
            // Turns the next code from the top of the word to the bottom, where the mask cuts it
            // out. With 4 bits, the first round brings down the leading 4.
            word = std::rotl(word, static_cast<int>(bits));
            const uint8_t character = out[i] = alphabet.characters[word & ((1u << bits) - 1)];
            // Passes the position of the whole word; refuse_character finds the offending one
            // itself.
            if (character == Alphabet::kAbsent) refuse_character(plan, at);
        }
    } else {
        // Text is loaded as octets, so its position must be a multiple of 8. Septets take the
        // leading 56 bits, 8 characters, and spread them to an octet each; the swap then puts the
        // first character where load_short would have it.
        const uint64_t word = kWay == Form::ShortText ? load_short(window_.octets + at / 8, count)
                                                      : __builtin_bswap64(spread_septets(peek(at) >> 8));
        // All characters of the word are tested together, before any of them is stored.
        if (!alphabet.permits(word, count)) refuse_character(plan, at);
        store_short(out, word, count);
    }
}

template <Form kWay>
void Decoder::read_characters(const Plan& plan, Bit at, uint8_t* out, uint64_t count) const {
    constexpr uint64_t kFull = kInWord<kWay>;
    for (; count >= kFull; count -= kFull, out += kFull, at += kFull * unit_bits<kWay>(plan))
        read_word<kWay>(plan, at, out, kFull);
    // A rest of 0 is left out, because read_word needs at least one character. If a word holds 8,
    // then 20 characters are read as 8, 8 and 4.
    if (count) read_word<kWay>(plan, at, out, count);
}

void Decoder::check_text(const Plan& plan, Octets text, bool isExtension, bool isFragmented) {
    const TypeRecord& type = *plan.type;
    if (is_useful_time(type) && isFragmented && strict_) fail(world_, Row::TimeFragmented);
    // A character takes at least one octet, so counting is needed only when the octets exceed the
    // capacity: 200 octets may still be 100 characters.
    if (type.universalTag == kUtf8String && text.size() > plan.sizes.capacity)
        check_capacity(plan, count_characters(text), isExtension);
    // A zero inside would end the stored string early for whoever reads it.
    if (type_of(plan).kind() == Kind::CharsTerminated && memchr(text.data(), 0, text.size()))
        fail(world_, Row::EmbeddedNull);
    // The checks above hold even when the caller has turned constraints off; those below are then
    // left to canonical decoding.
    if (world_.mode.callFlags & NOCONSTRAIN && !canonical_) return;
    if (type.universalTag == kUtf8String) count_utf8(world_, text);
    if (is_useful_time(type)) check_time(world_, as_text(text), static_cast<TimeType>(type.universalTag));
    if (is_iri(type)) _zeq_check_oid_iri(world_, as_text(text), type.universalTag == kOidIri);
}

Bit Decoder::decode_characters(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const bool isExtension = read_extension_bit(plan, at);
    // The alphabet may differ outside the root. With none, the characters are plain octets and are
    // copied unchecked.
    const Alphabet* const alphabet = plan.sizes.alphabet_for(isExtension);
    const unsigned bits = alphabet ? alphabet->bits : 8;
    const Extent extent = open_string(plan, place, isExtension, bits, at);
    // An alphabet of one character takes no bits, so the input puts no limit on the count and it
    // is accounted for here.
    if (bits == 0) count_inputless(world_, extent.count);
    uint8_t* const text = new_string(world_, slot_of(plan, place), extent.count);
    at = for_each_piece(at, extent, bits, [&](Bit from, uint64_t done, uint64_t count) {
        // The way is chosen anew for each piece, since it depends on the position where the piece
        // starts.
        if (!alphabet)
            copy_bits(from, text + done, 8 * count);
        else if (const Form way = way_of(*alphabet, from); way == Form::ShortListed)
            read_characters<Form::ShortListed>(plan, from, text + done, count);
        else if (way == Form::ShortText)
            read_characters<Form::ShortText>(plan, from, text + done, count);
        else
            read_characters<Form::ShortSeptets>(plan, from, text + done, count);
        if (trace_) trace_piece(plan, isExtension, extent, text + done, done, count);
    });
    // Runs on the whole text, as a character of several octets may lie across two fragments.
    if (plan.sizes.hasRules) check_text(plan, {text, extent.count}, isExtension, extent.isFragmented);
    return at;
}

Bit Decoder::decode_wide_characters(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const ValueSlot slot = slot_of(plan, place);
    const bool isExtension = read_extension_bit(plan, at);
    const WideAlphabet alphabet(world_, slot.type, isExtension && plan.sizes.plainOutsideRoot);
    const unsigned bits = alphabet.bits(), unit = slot.type.traits().unit;
    const Extent extent = open_string(plan, place, isExtension, bits, at);
    if (bits == 0) count_inputless(world_, extent.count);
    uint8_t* const text = new_string(world_, slot, extent.count);
    return for_each_piece(at, extent, bits, [&](Bit from, uint64_t done, uint64_t count) {
        for (uint64_t i = done; i < done + count; ++i) {
            const std::optional<uint32_t> character =
                alphabet.character_of(static_cast<uint32_t>(read(from, bits)));
            // Not every code of that many bits needs to stand for a character, just as with the
            // index of a CHOICE.
            if (!character) fail(world_, Row::AlphabetViolated, '?');
            // The alphabet may hold more than the unit can: 0x1F600 doesn't fit a unit of 2
            // octets.
            if (!fits_unsigned(*character, unit)) fail(world_, Row::UnsignedIntegerTooLong, *character);
            put_uint(text + i * unit, unit, *character);
        }
        if (trace_) trace_piece(plan, isExtension, extent, text + done * unit, done, count);
    });
}

Bit Decoder::decode_wide_utf8(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const ValueSlot slot = slot_of(plan, place);
    const Extent extent = read_octet_extent(at);
    // The number of characters isn't known until the octets have been read, so they go to work
    // memory first and the string is allocated at its final size.
    auto* const room = static_cast<uint8_t*>(work_room(world_, extent.count));
    at = read_string(plan, false, extent, room, at);
    const Octets text(room, extent.count);
    const uint64_t count = count_utf8(world_, text);
    // The capacity is counted in characters here, so it can't be checked from the length that was
    // sent.
    check_capacity(plan, count, false);
    utf8_to_wide(world_, text, count, new_string(world_, slot, count), slot.type.traits().unit);
    return at;
}

// ---- short strings of the root ----------------------------------------------------------------------------

// Of any form, or one for which there is no room, as a message then says.
uint8_t* Decoder::new_other_string(const Plan& plan, uint8_t* place, uint64_t count) {
    const Frame frame(world_, plan.type);
    return new_string(world_, slot_of(plan, place), count);
}

void Decoder::finish_short(const Plan& plan, uint8_t* place, const uint8_t* units, uint64_t count) {
    const Frame frame(world_, plan.type);
    // The short way takes neither extensions nor fragments, hence the two false.
    if (plan.form == Form::Characters) return check_text(plan, {units, count}, false, false);
    if (canonical_ && plan.sizes.hasNamedBits) check_named_bits(plan, units, count);
    StringSink(world_, slot_of(plan, place)).finish();
}

template <Form kWay>
Bit Decoder::decode_short(const Plan& plan, uint8_t* place, Bit at) {
    const Sizes& sizes = plan.sizes;
    const unsigned bits = unit_bits<kWay>(plan);
    uint64_t count;
    // Whatever this can't read as a plain size is decoded again the general way, from the same
    // position.
    if (!read_short_size<ShortSize::kMayAlign<kWay>>(sizes.brief, bits, at, count)) [[unlikely]]
        return decode_with_care(plan, place, at);

    uint8_t* units;
    // The two quick ways apply when the storage and the owner of the memory match; other layouts
    // go through the general sink.
    if (sizes.storage == Storage::Terminated && plan.hasOwnMemory)
        units = new_text<decoded_room_quietly>(world_, place, count);
    else if (sizes.storage == Storage::Pointer && !plan.hasOwnMemory)
        units = new_counted<decoded_room_quietly>(world_, *plan.type, place, count,
                                                  kWay == Form::ShortBits ? octets_for(count) : count);
    else
        units = new_other_string(plan, place, count);
    // The quiet allocators return null and raise no error. The second try goes through a frame, so
    // that a failure is reported with the type.
    if (!units) [[unlikely]]
        units = new_other_string(plan, place, count);

    // In the chain below, count - 1 wraps around for an empty string, which sends it to
    // read_characters. That reads nothing, while read_word must have at least one character.
    if constexpr (kWay == Form::ShortBits || kWay == Form::ShortOctets)
        copy_bits(at, units, count * bits);
    else if (count - 1 < kInWord<kWay>)
        read_word<kWay>(plan, at, units, count);
    else
        read_characters<kWay>(plan, at, units, count);
    if (sizes.hasRules) finish_short(plan, place, units, count);
    // The position was not moved while copying, so the whole string is added here: 5 septets
    // advance it by 35 bits.
    return at + count * bits;
}

// The template is defined in this source, so a form used from elsewhere needs its line here;
// without it, linking fails.
template Bit Decoder::decode_short<Form::ShortBits>(const Plan&, uint8_t*, Bit);
template Bit Decoder::decode_short<Form::ShortOctets>(const Plan&, uint8_t*, Bit);
template Bit Decoder::decode_short<Form::ShortText>(const Plan&, uint8_t*, Bit);
template Bit Decoder::decode_short<Form::ShortSeptets>(const Plan&, uint8_t*, Bit);
template Bit Decoder::decode_short<Form::ShortListed>(const Plan&, uint8_t*, Bit);

}  // namespace qorvun::per
