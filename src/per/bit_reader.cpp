/*
 * Takes whole numbers, lengths and runs of bits out of an encoding, in the cases that the inline
 * functions of the class hand over. Numbers go through read(), which asks for their bits before it
 * takes them; the copying functions rely on an earlier need() or measure(). A string in fragments
 * is passed over twice: measure() checks and counts its pieces, then copy_pieces() gathers them.
 * Three flags, fixed for the reader's life, decide which needlessly long or odd forms are refused.
 */
#include "per/bit_reader.h"

namespace qorvun::per {

BitReader::BitReader(World& world, std::span<const uint8_t> input, bool aligned)
    : world_(world),
      window_{input.data(), input.size() - 8, true},
      limit_(8 * input.size()),
      alignMask_(aligned ? 7 : 0),
      strict_(world.mode.callFlags & OLD_STRICT_ENCODING_DECODING_RULES),
      canonical_(world.mode.callFlags & kCanonicalChecks),
      relaxed_(world.mode.relaxed) {
    if (input.size() >= 8) return;
    copy_short(shortInput_, input.data(), input.size());
    // Eight octets can be loaded from this copy however short the input is, while `limit_` still
    // counts the real bits only. The copy goes when the reader does, so `isInput` is false and
    // join_pieces() gives out no pointer into it.
    window_ = {shortInput_, 0, false};
}

void BitReader::overrun() const {
    // An open type narrows the limit to its own end, so running over it there means a wrong value,
    // not a short input.
    if (openTypes_) fail(world_, Row::ValueMisencoded);
    position_ = limit_;
    fail(world_, Row::EndOfInput);
}

void BitReader::check_padding(Bit at) const {
    if (first_bits(peek(at), -at % 8))
        fail(world_, at == lengthEnd_ ? Row::LengthPaddingNotZero : Row::PaddingNotZero);
}

void BitReader::copy_many_bits(Bit at, uint8_t* out, uint64_t bits) const {
    const uint8_t* const from = window_.octets + at / 8;
    const uint64_t whole = bits / 8;
    const unsigned shift = at % 8;
    if (shift == 0) {
        // copy_bits() sends a count of zero here too, since its `bits - 1` wraps, and memcpy must
        // not get a null pointer even for no octets.
        if (whole) memcpy(out, from, whole);
    } else {
        uint64_t i = 0;
        for (; i + 8 <= whole; i += 8) {
            const uint64_t word = __builtin_bswap64(load<uint64_t>(from + i));
            // The ninth octet is touched only when the shift isn't 0, and then it holds bits that
            // were asked for.
            store(out + i, __builtin_bswap64(word << shift | from[i + 8] >> (8 - shift)));
        }
        for (; i < whole; ++i) out[i] = static_cast<uint8_t>(from[i] << shift | from[i + 1] >> (8 - shift));
    }
    if (bits % 8) out[whole] = static_cast<uint8_t>(peek(at + 8 * whole) >> 56 & 0xFF00 >> bits % 8);
}

// ---- whole numbers ----------------------------------------------------------------------------------------

uint64_t BitReader::read_wide(Bit& at, unsigned bits) const {
    if (bits <= kWordBits) return read(at, bits);
    const uint64_t high = read(at, bits - 32);
    return high << 32 | read(at, 32);
}

// X.691 11.3.6
uint64_t BitReader::read_unsigned_octets(Bit& at, unsigned octets) const {
    const uint64_t number = read_wide(at, 8 * octets);
    // 00 05 is refused unless relaxed, since 5 fits one octet.
    if (octets > unsigned_octets(number) && !relaxed_) fail(world_, Row::ValueMisencoded);
    return number;
}

BitReader::Read BitReader::read_long_offset(Bit at, const Range& range) const {
    uint64_t offset = read_wide(at, range.bits);
    // The field held the number of octets less one: 2 announces three of them.
    if (range.isCounted) {
        align(at);
        offset = read_unsigned_octets(at, static_cast<unsigned>(offset) + 1);
    }
    return {offset, at};
}

unsigned BitReader::read_number_length(Bit& at, unsigned most) {
    const uint64_t octets = read_length(at).count;
    if (octets > most) fail(world_, Row::IntegerLengthTooLong, octets);
    return static_cast<unsigned>(octets);
}

uint64_t BitReader::read_semi_constrained(Bit& at) {
    const unsigned octets = read_number_length(at, 8);
    return read_unsigned_octets(at, octets);
}

// X.691 11.4.6
int64_t BitReader::read_unconstrained(Bit& at) {
    const unsigned octets = read_number_length(at, 8);
    // With no octets, the shifts below would be by 64, which is undefined.
    if (octets == 0) return 0;
    const unsigned unused = 64 - 8 * octets;
    // Shifting up and back spreads the sign: FF 80 becomes -128, which is then refused unless
    // relaxed, as one octet holds it.
    const int64_t number = static_cast<int64_t>(read_wide(at, 8 * octets) << unused) >> unused;
    if (octets > signed_octets(number) && !relaxed_) fail(world_, Row::ValueMisencoded);
    return number;
}

uint64_t BitReader::read_unconstrained_unsigned(Bit& at) {
    const unsigned octets = read_number_length(at, 9);
    if (octets == 0) return 0;
    // bit_at() doesn't ask for its bit, so this has to come first.
    need(at, 8 * octets);
    if (bit_at(at) && !relaxed_) fail(world_, Row::NegativeUnsignedInteger);
    if (octets == 9 && read(at, 8) != 0) fail(world_, Row::IntegerLengthTooLong, octets);
    const uint64_t number = read_wide(at, 8 * std::min(octets, 8u));
    if (octets > unconstrained_octets(number, false) && !relaxed_) fail(world_, Row::ValueMisencoded);
    return number;
}

// X.691 11.6
uint64_t BitReader::read_normally_small(Bit& at) {
    if (!read_bit(at)) return read(at, 6);
    const uint64_t number = read_semi_constrained(at);
    if (number < 64 && canonical_) fail(world_, Row::IntegerNeedlesslyLong);
    return number;
}

// ---- lengths (X.691 11.9) ---------------------------------------------------------------------------------

BitReader::Read BitReader::read_long_length(Bit at, uint64_t first) const {
    const uint64_t low = first & 0x3F;
    if (first >= 0xC0) {
        if ((low < 1 || low > 4) && !relaxed_) fail(world_, Row::ValueMisencoded);
        return {low * kFragment, at};
    }
    const uint64_t length = low << 8 | read(at, 8);
    // 81 00 is 256; 80 05 is refused unless relaxed, as 5 fits a single octet.
    if (length < 128 && !relaxed_) fail(world_, Row::ValueMisencoded);
    return {length, at};
}

Length BitReader::read_next_length(Bit& at, uint64_t fragment) {
    const Length next = read_length(at);
    // Only a fragment of the largest size may have another fragment behind it.
    if (next.isFragment && fragment < kLargestFragment && strict_) fail(world_, Row::PerFragmentsMisgrouped);
    return next;
}

uint64_t BitReader::read_normally_small_length(Bit& at) {
    if (!read_bit(at)) return read(at, 6) + 1;
    const uint64_t length = read_length(at).count;
    if (length <= 64 && canonical_) fail(world_, Row::ValueMisencoded);
    return length;
}

uint64_t BitReader::measure(Bit at, uint64_t fragment, unsigned unitBits) {
    uint64_t total = 0;
    // The position is a copy, so the caller's stays at the first piece. A string ends with a piece
    // that is no fragment, even if that one is empty.
    for (Length piece{fragment, true};; piece = read_next_length(at, piece.count)) {
        need(at, piece.count * unitBits);
        at += piece.count * unitBits;
        total += piece.count;
        if (!piece.isFragment) return total;
    }
}

Bit BitReader::copy_pieces(Bit at, const Extent& extent, unsigned unitBits, uint8_t* out) {
    return for_each_piece(at, extent, unitBits, [&](Bit piece, uint64_t done, uint64_t count) {
        // Fragments are multiples of 16K units, so each piece starts at a whole octet of `out`,
        // even when units are single bits.
        if (count) copy_bits(piece, out + done * unitBits / 8, count * unitBits);
    });
}

std::span<const uint8_t> BitReader::join_pieces(Bit& at, const Extent& extent, unsigned unitBits) {
    const uint64_t bits = extent.count * unitBits;
    const Bit start = at;
    if (window_.isInput && !extent.isFragmented && (at | bits) % 8 == 0) {
        at += bits;
        return {window_.octets + start / 8, bits / 8};
    }
    auto* const run = static_cast<uint8_t*>(work_room(world_, octets_for(bits)));
    at = copy_pieces(start, extent, unitBits, run);
    return {run, octets_for(bits)};
}

}  // namespace qorvun::per
