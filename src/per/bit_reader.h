// Reading bits, lengths and whole numbers (X.691 11).
//
// One load of eight octets gives any field; near the end of the input it begins earlier and shifts further.
// An open type only narrows the limit, so what it holds is read where it lies.
#pragma once

#include <span>

#include "core/memory/memory.h"
#include "model/fields.h"
#include "per/fields.h"
#include "per/variant.h"

namespace qorvun::per {

// What the length determinants of a string or an open type announce.
struct Extent {
    uint64_t count;  // of all pieces
    uint64_t first;  // of the piece that begins at the position
    bool isFragmented;
};

struct Length {
    uint64_t count;
    bool isFragment;  // another length follows its units
};

// Functions move the position that they are given. Those that walkers use for every value are inline, and
// their rare forms take and return plain values.
class BitReader {
public:
    BitReader(World& world, std::span<const uint8_t> input, bool aligned);
    BitReader(const BitReader&) = delete;
    BitReader& operator=(const BitReader&) = delete;

    // ---- bits

    void need(Bit at, uint64_t bits) const {
        if (bits > limit_ - at) [[unlikely]]
            overrun();
    }

    // The bits from a position on, first one highest; 57 of them at least, as far as the input goes.
    uint64_t peek(Bit at) const {
        const uint64_t octet = std::min(at / 8, window_.lastWord);
        return __builtin_bswap64(load<uint64_t>(window_.octets + octet)) << (at - 8 * octet) % 64;
    }
    static uint64_t first_bits(uint64_t word, unsigned bits) { return word >> 1 >> (63 - bits); }
    bool bit_at(Bit at) const { return window_.octets[at / 8] << at % 8 & 0x80; }

    // Up to kWordBits.
    uint64_t read(Bit& at, unsigned bits) const {
        need(at, bits);
        const uint64_t value = first_bits(peek(at), bits);
        at += bits;
        return value;
    }
    bool read_bit(Bit& at) const {
        need(at, 1);
        return bit_at(at++);
    }

    // Under ALIGNED, to the next octet.
    void align(Bit& at) const {
        const uint64_t padding = -at & alignMask_;
        if (strict_ && padding) [[unlikely]]
            check_padding(at);
        at += padding;
    }

    // Bits that are known to be there, from the first bit of `out` on; the rest of the last octet is cleared.
    void copy_bits(Bit at, uint8_t* out, uint64_t bits) const {
        if (bits - 1 >= kWordBits) return copy_many_bits(at, out, bits);
        store_short(out, __builtin_bswap64(peek(at) & ~(UINT64_MAX >> bits)), (bits + 7) / 8);
    }

    // ---- whole numbers

    // It may exceed the range's span.
    uint64_t read_offset(Bit& at, const Range& range) const {
        if (range.isCounted || range.bits > kWordBits) [[unlikely]]
            return advance(at, read_long_offset(at, range));
        if (range.alignMask) align(at);
        return read(at, range.bits);
    }
    uint64_t read_semi_constrained(Bit& at);
    int64_t read_unconstrained(Bit& at);
    // Of a type without negative values: one octet more for the sign.
    uint64_t read_unconstrained_unsigned(Bit& at);
    uint64_t read_normally_small(Bit& at);

    // ---- lengths

    Length read_length(Bit& at) {
        align(at);
        const uint64_t first = read(at, 8);
        const Length length = {first < 0x80 ? first : advance(at, read_long_length(at, first)),
                               first >= 0xC0};
        lengthEnd_ = at;
        return length;
    }
    // The one behind the units of a fragment.
    Length read_next_length(Bit& at, uint64_t fragment);
    uint64_t read_normally_small_length(Bit& at);

    // Reads the first length, and looks ahead for the others of a string in fragments, which is then known to
    // be there. Whether a string in one piece is there, the caller must still ask: need().
    Extent read_extent(Bit& at, unsigned unitBits) {
        const Length first = read_length(at);
        return {first.isFragment ? measure(at, first.count, unitBits) : first.count, first.count,
                first.isFragment};
    }

    // Calls `take(at, done, count)` for each piece, and returns the position behind the last one.
    template <class Take>
    Bit for_each_piece(Bit at, const Extent& extent, unsigned unitBits, Take take) {
        Length piece{extent.first, extent.isFragmented};
        for (uint64_t done = 0;;) {
            take(at, done, piece.count);
            at += piece.count * unitBits;
            done += piece.count;
            if (!piece.isFragment) return at;
            piece = read_length(at);
        }
    }

    // ---- a length and octets

    Extent read_octet_extent(Bit& at) {
        const Extent extent = read_extent(at, 8);
        need(at, 8 * extent.first);
        return extent;
    }
    Bit copy_pieces(Bit at, const Extent& extent, unsigned unitBits, uint8_t* out);
    // Bits or octets in one run that stays until the call ends: in the input, or in work memory.
    std::span<const uint8_t> join_pieces(Bit& at, const Extent& extent, unsigned unitBits);

protected:
    // What is being read: the input, or the joined fragments of an open type.
    struct Window {
        const uint8_t* octets;
        uint64_t lastWord;  // the last octet that begins a run of eight
        bool isInput;
    };

    [[noreturn, gnu::cold]] void overrun() const;

    World& world_;
    Window window_;
    Bit limit_;
    mutable Bit position_ = 0;  // how far reading has come: to the value being decoded, or to the end
    unsigned openTypes_ = 0;    // around the position
    Bit lengthEnd_ = 0;         // behind the last length determinant
    const uint8_t alignMask_;
    const bool strict_;     // about what a sender got wrong
    const bool canonical_;  // about forms that are longer than they need be
    const bool relaxed_;

private:
    struct Read {
        uint64_t value;
        Bit behind;
    };
    static uint64_t advance(Bit& at, Read read) {
        at = read.behind;
        return read.value;
    }
    Read read_long_offset(Bit at, const Range& range) const;
    Read read_long_length(Bit at, uint64_t first) const;
    void copy_many_bits(Bit at, uint8_t* out, uint64_t bits) const;
    uint64_t read_wide(Bit& at, unsigned bits) const;
    uint64_t read_unsigned_octets(Bit& at, unsigned octets) const;
    unsigned read_number_length(Bit& at, unsigned most);
    uint64_t measure(Bit at, uint64_t fragment, unsigned unitBits);
    void check_padding(Bit at) const;

    uint8_t shortInput_[8] = {};
};

}  // namespace qorvun::per
