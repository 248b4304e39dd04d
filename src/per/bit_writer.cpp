/*
 * Writes the fields that are too long for one store, finds room for them, and puts lengths into
 * open types that have grown. Each function keeps the rule that zeros follow the position, because
 * the next store is combined with the octet already begun. Whenever the output may have moved,
 * rebase() has to renew `origin_` and `roomEnd_`; positions remain as they are. If the output only
 * counts, octets are reported to it and not written.
 */
#include "per/bit_writer.h"

namespace qorvun::per {

// The output doesn't know of an octet that is partly used.
void BitWriter::make_room(Bit at, uint64_t octets) {
    // Fetched before the output may move, and put back below together with a zero octet behind it.
    const uint8_t begun = at % 8 ? *octet_at(at) : 0;
    rebase(at, out_.room_behind(octet_at(at), octets + kStore));
    store<uint16_t>(octet_at(at), begun);
}

Bit BitWriter::count_octets(Bit at, uint64_t octets) {
    const Bit behind = at + 8 * octets;
    rebase(behind, out_.insert(octet_at(at), at / 8, octets));
    return behind;
}

// ---- bits -------------------------------------------------------------------------------------------------

Bit BitWriter::put_wide(Bit at, uint64_t value, unsigned bits) {
    if (bits <= kWordBits) return put(at, value, bits);
    // 64 bits go as 32 and 32, each short enough for put().
    return put(put(at, value >> 32, bits - 32), value & UINT32_MAX, 32);
}

// `size` is a multiple of eight.
Bit BitWriter::put_words(Bit at, const uint8_t* octets, uint64_t size) {
    if (out_.counting()) return count_octets(at, size);
    if (!has_room(at + 8 * size)) make_room(at, size);
    uint8_t* const to = octet_at(at);
    const unsigned used = at % 8;
    if (used == 0) {
        memcpy(to, octets, size);
        store<uint16_t>(to + size, 0);
    } else {
        uint64_t before = to[0] >> (8 - used);
        for (uint64_t i = 0; i < size; i += 8) {
            const uint64_t word = __builtin_bswap64(load<uint64_t>(octets + i));
            // `before` brings the last `used` bits of the previous word to the front; its higher
            // bits fall out in the shift.
            store(to + i, __builtin_bswap64(before << (64 - used) | word >> used));
            before = word;
        }
        store<uint16_t>(to + size, static_cast<uint8_t>(before << (8 - used)));
    }
    return at + 8 * size;
}

Bit BitWriter::put_many_bits(Bit at, const uint8_t* octets, uint64_t bits) {
    // 100 bits go as one word of eight octets and 36 bits from the next five.
    if (const uint64_t size = bits / 64 * 8) {
        at = put_words(at, octets, size);
        octets += size;
        bits %= 64;
    }
    // A shift by 64 would follow otherwise.
    if (bits == 0) return at;
    const uint64_t rest = __builtin_bswap64(load_short(octets, octets_for(bits)));
    return put_wide(at, rest >> (64 - bits), static_cast<unsigned>(bits));
}

// ---- whole numbers ----------------------------------------------------------------------------------------

Bit BitWriter::put_long_offset(Bit at, const Range& range, uint64_t offset) {
    if (!range.isCounted) return put_wide(at, offset, range.bits);
    // 300 takes two octets: the field says 1, then 01 2C follow.
    const unsigned octets = unsigned_octets(offset);
    return put_wide(align(put(at, octets - 1, range.bits)), offset, 8 * octets);
}

Bit BitWriter::put_long_number(Bit at, uint64_t number, unsigned octets) {
    at = put(at, octets, 8);
    if (octets > 8) at = put(at, 0, 8);
    // Seven octets of a negative number leave ones above them, which would spoil the bits already
    // written; the two shifts clear them.
    return put_wide(at, octets < 8 ? number << 8 >> 8 : number, 8 * std::min(octets, 8u));
}

// X.691 11.6
Bit BitWriter::put_normally_small(Bit at, uint64_t number) {
    return number < 64 ? put(at, number, 7) : put_semi_constrained(put(at, 1, 1), number);
}

// ---- open types -------------------------------------------------------------------------------------------

// The contents have outgrown the one octet in front of them. Each piece moves by whole octets, so it keeps
// its offset inside of them; the last one moves first. A piece takes along the octet that it shares with the
// next.
Bit BitWriter::insert_lengths(Bit start, Bit at) {
    const uint64_t octets = (at - start) / 8;
    const uint64_t rest = octets % kFragment;
    const uint64_t inFragments = octets - rest;
    const uint64_t fragments = (inFragments + kLargestFragment - 1) / kLargestFragment;
    // One octet is there already. With fragments of up to 64K, 100000 octets make fragments of
    // 65536 and 32768 and a rest of 1696: three octets more, for the lengths C4, C2 and 86 A0.
    const uint64_t more = fragments + (rest >= 128);
    if (out_.counting()) return count_octets(at, more);

    make_room(at, more);
    uint8_t* const contents = octet_at(start);
    const auto move = [contents](uint64_t from, uint64_t size, uint64_t by) {
        memmove(contents + from + by, contents + from, size + 1);
    };
    const auto size_of = [&](uint64_t i) { return next_piece(inFragments - i * kLargestFragment); };
    move(inFragments, rest + 1, more);  // with the zeros behind it
    // Fragment i makes way for the i lengths that come between it and the first fragment's start.
    // The first one stays, as its length takes the octet from begin_open_type().
    for (uint64_t i = fragments; i-- > 1;) move(i * kLargestFragment, size_of(i), i);

    Bit length = start - 8;
    for (uint64_t i = 0; i < fragments; ++i) {
        set_octet(length, 0xC0 | size_of(i) / kFragment);
        length += 8 + 8 * size_of(i);
    }
    if (rest >= 128) {
        set_octet(length, 0x80 | rest >> 8);
        length += 8;
    }
    // Written for a rest of 0 too, since a fragment must have a length behind it.
    set_octet(length, rest & 0xFF);
    return at + 8 * more;
}

}  // namespace qorvun::per
