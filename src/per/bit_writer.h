// Writing bits, lengths and whole numbers (X.691 11).
//
// A field is one store of eight octets, which keeps the used bits of the first. Behind the field there are
// zeros up to the end of the next octet. So padding is only stepped over, and a preamble is written as zeros
// whose bits are set later. Positions count from the start of the encoding: they stay valid when the output
// moves.
#pragma once

#include <span>

#include "codec/output.h"
#include "model/fields.h"
#include "per/fields.h"

namespace qorvun::per {

// Functions take the position and return the one behind what they wrote.
class BitWriter {
public:
    BitWriter(Output& out, bool aligned) : out_(out), alignMask_(aligned ? 7 : 0) {
        rebase(0, out.start());
        if (has_room(0)) *out.start() = 0;
    }

    // The end of the encoding, for the output.
    uint8_t* end_of(Bit at) const { return octet_at(at + 7); }

    // ---- bits

    // Up to kWordBits; `value` has no others.
    Bit put(Bit at, uint64_t value, unsigned bits) {
        if (!has_room(at)) [[unlikely]]
            make_room(at, 0);
        return put_in_room(at, value, bits);
    }
    // For fields that begin within so many octets.
    void make_room(Bit at, uint64_t octets);
    // For fields that begin up to here.
    bool has_room(Bit at) const { return at < roomEnd_; }
    Bit put_in_room(Bit at, uint64_t value, unsigned bits) {
        store_word(at, value << 1 << (63 - at % 8 - bits));
        return at + bits;
    }
    // At the start of an octet, a word of load_short().
    Bit put_octets_in_room(Bit at, uint64_t word, uint64_t octets) {
        uint8_t* const first = octet_at(at);
        store(first, word);
        first[8] = 0;
        return at + 8 * octets;
    }
    // The first bits of a word whose others are zeros.
    Bit put_first_in_room(Bit at, uint64_t word, uint64_t bits) {
        store_word(at, word >> at % 8);
        return at + bits;
    }
    Bit put_zeros(Bit at, uint64_t bits) {
        for (; bits > kWordBits; bits -= kWordBits) at = put(at, 0, kWordBits);
        return put(at, 0, static_cast<unsigned>(bits));
    }
    // One that was written as a zero.
    void set_bit(Bit at) {
        if (!out_.counting()) *octet_at(at) |= static_cast<uint8_t>(0x80 >> at % 8);
    }

    // Under ALIGNED, the next octet.
    Bit align(Bit at) const { return at + (-at & alignMask_); }

    // From the first bit of the octets on.
    Bit put_bits(Bit at, const uint8_t* octets, uint64_t bits) {
        if (bits - 1 >= kWordBits || !has_room(at)) return put_many_bits(at, octets, bits);
        const uint64_t word = __builtin_bswap64(load_short(octets, (bits + 7) / 8));
        return put_first_in_room(at, word & ~(UINT64_MAX >> bits), bits);
    }

    // ---- whole numbers

    Bit put_offset(Bit at, const Range& range, uint64_t offset) {
        if (range.isCounted || range.bits > kWordBits) [[unlikely]]
            return put_long_offset(at, range, offset);
        return put(at + (-at & range.alignMask), offset, range.bits);
    }
    Bit put_semi_constrained(Bit at, uint64_t offset) {
        return put_number(at, offset, unsigned_octets(offset));
    }
    Bit put_unconstrained(Bit at, int64_t number) {
        return put_number(at, static_cast<uint64_t>(number), signed_octets(number));
    }
    // A length and the low octets of the number; a ninth one is 0.
    Bit put_number(Bit at, uint64_t number, unsigned octets) {
        if (octets > 6) return put_long_number(align(at), number, octets);
        const uint64_t lengthUnit = uint64_t{1} << 8 * octets;
        return put(align(at), octets * lengthUnit | (number & (lengthUnit - 1)), 8 + 8 * octets);
    }
    Bit put_normally_small(Bit at, uint64_t number);

    // ---- lengths

    // Of the next_piece().
    Bit put_length(Bit at, uint64_t piece) {
        if (piece < 128) return put(align(at), piece, 8);
        return piece < kFragment ? put(align(at), 0x8000 | piece, 16)
                                 : put(align(at), 0xC0 | piece / kFragment, 8);
    }
    Bit put_normally_small_length(Bit at, uint64_t length) {
        return length <= 64 ? put(at, length - 1, 7) : put_length(put(at, 1, 1), length);
    }

    // ---- an open type (X.691 11.2) whose contents are written in place

    // Gives the start of the contents.
    Bit begin_open_type(Bit at) { return put(align(at), 0, 8); }
    // Fills up the last octet, and puts the length in front.
    Bit end_open_type(Bit start, Bit at) {
        at = put(at, 0, (start - at) % 8);
        const uint64_t octets = (at - start) / 8;
        if (octets >= 128) return insert_lengths(start, at);
        if (!out_.counting()) set_octet(start - 8, octets);
        return at;
    }

private:
    static constexpr uint64_t kStore = 9;  // octets that the writing of a field touches

    uint8_t* octet_at(Bit at) const { return reinterpret_cast<uint8_t*>(origin_ + at / 8); }
    void store_word(Bit at, uint64_t word) {
        uint8_t* const octet = octet_at(at);
        store(octet, __builtin_bswap64(word) | *octet);
        octet[8] = 0;
    }
    void set_octet(Bit at, uint64_t value) {
        uint8_t* const first = octet_at(at);
        const unsigned used = at % 8;
        first[0] = static_cast<uint8_t>((first[0] & 0xFF00 >> used) | value >> used);
        if (used) first[1] = static_cast<uint8_t>((first[1] & 0xFF >> used) | value << (8 - used));
    }

    void rebase(Bit at, uint8_t* octet) {
        const uint64_t room = out_.room_left(octet);
        origin_ = reinterpret_cast<uintptr_t>(octet) - at / 8;
        roomEnd_ = room < kStore ? 0 : 8 * (at / 8 + room - kStore + 1);
    }
    Bit put_many_bits(Bit at, const uint8_t* octets, uint64_t bits);
    Bit count_octets(Bit at, uint64_t octets);
    Bit put_wide(Bit at, uint64_t value, unsigned bits);
    Bit put_words(Bit at, const uint8_t* octets, uint64_t size);
    Bit put_long_offset(Bit at, const Range& range, uint64_t offset);
    Bit put_long_number(Bit at, uint64_t number, unsigned octets);
    Bit insert_lengths(Bit start, Bit at);

    Output& out_;
    uintptr_t origin_;  // where the first octet would lie; an output that only counts has forgotten it
    Bit roomEnd_;       // before it, there is room for a store
    const uint8_t alignMask_;
};

}  // namespace qorvun::per
