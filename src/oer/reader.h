// The input of the OER decoder: lengths, numbers and tags, up to a limit that wrapped values narrow.
//
// The position is the caller's own, so it stays in a register: the readers that move it are inline, and leave
// the rare long forms to functions that take and return plain values.
#pragma once

#include <span>
#include <utility>

#include "core/world.h"
#include "oer/layout.h"

namespace qorvun::oer {

class Reader {
public:
    using Octets = std::span<const uint8_t>;

    Reader(World& world, Octets input)
        : world_(world),
          inputEnd_(input.data() + input.size()),
          canonical_(world.record->encodingRules == ZEQ_COER),
          limit_(inputEnd_) {}

protected:
    size_t left(const uint8_t* at) const { return static_cast<size_t>(limit_ - at); }

    void need(const uint8_t* at, uint64_t size) const {
        if (size > left(at)) too_short(at, size);
    }

    [[gnu::always_inline]] Octets read_bytes(const uint8_t*& at, uint64_t size) const {
        need(at, size);
        at += size;
        return {at - size, size};
    }

    [[gnu::always_inline]] uint8_t read_char(const uint8_t*& at) const { return read_bytes(at, 1)[0]; }

    // X.696 8.6. Whether that much follows is not asked yet: a size limit comes first.
    [[gnu::always_inline]] uint64_t read_length(const uint8_t*& at) const {
        const uint8_t first = read_char(at);
        if (first < kLongLength) [[likely]]
            return first;
        return long_length(read_bytes(at, first & 0x7F));
    }

    // A length and that many octets.
    [[gnu::always_inline]] Octets read_counted(const uint8_t*& at) const {
        return read_bytes(at, read_length(at));
    }

    // X.696 17.2: the number of elements.
    [[gnu::always_inline]] uint64_t read_quantity(const uint8_t*& at) const {
        const uint64_t size = read_length(at);
        if (size > sizeof(uint64_t)) fail(world_, Row::ValueMisencoded);
        return size ? unsigned_of(read_bytes(at, size)) : 0;
    }

    // Of one to eight octets of the input.
    uint64_t unsigned_of(Octets octets) const { return left_aligned(octets) >> (64 - 8 * octets.size()); }
    int64_t signed_of(Octets octets) const {
        return static_cast<int64_t>(left_aligned(octets)) >> (64 - 8 * octets.size());
    }

    // X.696 8.7, as the control table has tags.
    [[gnu::always_inline]] uint16_t read_tag(const uint8_t*& at) const {
        const uint8_t first = read_char(at);
        unsigned number = first & kLongTag;
        if (number == kLongTag) [[unlikely]] {
            const LongTag tag = long_tag(at);
            number = tag.number;
            at = tag.behind;
        }
        return static_cast<uint16_t>((first & 0xC0) << 8 | number);
    }

    // Bits behind a length and the number of those that are unused: a BIT STRING, and the bitmap of
    // additions.
    StringView bits_of(Octets contents) const;
    [[gnu::always_inline]] StringView read_bitmap(const uint8_t*& at) const {
        const uint64_t length = read_length(at);
        if (length < 2) fail(world_, Row::ValueMisencoded);
        return bits_of(read_bytes(at, length));
    }

    // A value that must fill `contents`: an extension, what an open type holds, a contained value. `decode`
    // gets their start and returns where it has stopped; `mismatch` is raised when it needs more, and by
    // strict decoding when it leaves some.
    template <class Decode>
    void within(Octets contents, Row mismatch, Decode&& decode) {
        const uint8_t* const outerLimit = std::exchange(limit_, contents.data() + contents.size());
        const Row outerMismatch = std::exchange(mismatch_, mismatch);
        if (decode(contents.data()) != limit_ && is_strict()) fail(world_, mismatch);
        limit_ = outerLimit;
        mismatch_ = outerMismatch;
    }

    bool is_strict() const { return world_.mode.callFlags & OLD_STRICT_ENCODING_DECODING_RULES; }

    World& world_;
    const uint8_t* const inputEnd_;
    const bool canonical_;

private:
    struct LongTag {
        unsigned number;
        const uint8_t* behind;
    };
    LongTag long_tag(const uint8_t* at) const;
    uint64_t long_length(Octets octets) const;
    [[noreturn, gnu::cold]] void too_short(const uint8_t* at, uint64_t size) const;

    uint64_t left_aligned(Octets octets) const {
        if (inputEnd_ - octets.data() >= 8) return __builtin_bswap64(load<uint64_t>(octets.data()));
        uint64_t number = 0;
        for (size_t i = 0; i < octets.size(); ++i) number |= uint64_t{octets[i]} << (56 - 8 * i);
        return number;
    }

    const uint8_t* limit_;
    Row mismatch_ = Row::EndOfInput;
};

}  // namespace qorvun::oer
