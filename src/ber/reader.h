// Reading identifiers and lengths (X.690 8.1.2 and 8.1.3).
//
// A position is a plain pointer that is passed in and returned, so it stays in a register. What nearly every
// value begins with, two octets, is read in place; all longer forms are read by a function that gets and
// returns plain values.
#pragma once

#include <array>
#include <span>

#include "ber/tags.h"
#include "core/world.h"

namespace qorvun::ber {

// Of contents (X.690 8.1.1.1 and 8.1.3.6).
enum class Encoding : uint8_t { Primitive, Constructed, Indefinite };

// What an identifier and a length say about the contents that follow. Two words, so that it stays in
// registers.
class Extent {
public:
    Extent() = default;
    Extent(const uint8_t* contentsEnd, uint32_t tagAndEncoding)
        : end(contentsEnd), tagAndEncoding_(tagAndEncoding) {}
    Extent(const uint8_t* contentsEnd, uint16_t tagWord, Encoding encoding)
        : end(contentsEnd), tagAndEncoding_(tagWord | uint64_t{static_cast<uint8_t>(encoding)} << 16) {}

    uint16_t tag() const { return static_cast<uint16_t>(tagAndEncoding_); }
    bool is(Encoding encoding) const { return tagAndEncoding_ >> 16 == static_cast<uint8_t>(encoding); }

    const uint8_t* end = nullptr;  // of an indefinite length: where the contents end at the latest

private:
    uint64_t tagAndEncoding_ = 0;
};

// What identifiers of one octet say: the tag, and the encoding above it. 0 for all others.
inline constexpr auto kShortIdentifiers = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t octet = 0; octet < 256; ++octet) {
        const uint32_t number = octet & kLongForm, tag = (octet & 0xC0) << 8 | number;
        const Encoding encoding = octet & kConstructed ? Encoding::Constructed : Encoding::Primitive;
        if (tag && number != kLongForm) table[octet] = tag | static_cast<uint32_t>(encoding) << 16;
    }
    return table;
}();

struct Header {
    const uint8_t* contents = nullptr;
    Extent extent;
};

class Reader {
public:
    Reader(World& world, std::span<const uint8_t> input)
        : world_(world), inputEnd_(input.data() + input.size()) {}

protected:
    // One octet each for identifier and length. End-of-contents octets are none.
    static bool read_short_header(const uint8_t* at, const uint8_t* limit, Header& header) {
        if (limit - at < 2) return false;
        const uint32_t tagAndEncoding = kShortIdentifiers[at[0]];
        const auto length = static_cast<uint64_t>(static_cast<int8_t>(at[1]));  // huge for longer forms
        if (!tagAndEncoding || length > static_cast<uint64_t>(limit - at - 2)) return false;
        header = {at + 2, Extent(at + 2 + length, tagAndEncoding)};
        return true;
    }

    // The same, or with a length in one or two octets more.
    static bool read_usual_header(const uint8_t* at, const uint8_t* limit, Header& header) {
        if (read_short_header(at, limit, header)) return true;
        if (limit - at < 4) return false;
        const unsigned more = at[1] - kIndefinite;
        const uint32_t tagAndEncoding = kShortIdentifiers[at[0]];
        if (!tagAndEncoding || more - 1 > 1) return false;
        const unsigned length = more == 1 ? at[2] : at[2] << 8 | at[3];
        at += 2 + more;
        if (length > limit - at) return false;
        header = {at, Extent(at + length, tagAndEncoding)};
        return true;
    }

    // The value that begins at `at`, in a level that ends at `limit`.
    Header read_header(const uint8_t* at, const uint8_t* limit) {
        Header header;
        return read_usual_header(at, limit, header) ? header : expand(read_long_header(at, limit), limit);
    }

    // The next value of a constructed one. Without contents: there is none.
    Header read_next(const uint8_t* at, const Extent& level) {
        Header header;
        if (read_usual_header(at, level.end, header)) [[likely]]
            return header;
        return has_more(at, level) ? expand(read_long_header(at, level.end), level.end) : Header{};
    }

    // Whether another value follows in a constructed one. When the input ends before the message does, one
    // is still to come: reading it tells.
    bool has_more(const uint8_t* at, const Extent& level) const {
        if (level.is(Encoding::Indefinite)) [[unlikely]]
            return !at_end_of_contents(at, level.end);
        return at != level.end || at == cutEnd_;
    }

    static bool at_end_of_contents(const uint8_t* at, const uint8_t* limit) {
        return limit - at >= 2 && at[0] == 0 && at[1] == 0;
    }

    // More octets are asked for than there are.
    [[noreturn, gnu::cold]] void too_short(const uint8_t* at, uint64_t wanted);

    static uint64_t address(const uint8_t* at) { return reinterpret_cast<uintptr_t>(at); }

    World& world_;
    const uint8_t* inputEnd_;
    const uint8_t* cutEnd_ = nullptr;       // the input's end, when a constructed value reaches beyond it
    const uint8_t* cutContents_ = nullptr;  // of the innermost such value

    // Where the message ends by its own length, as an address: that may lie beyond the input.
    static constexpr uint64_t kNotRead = 0, kIndefiniteMessage = UINT64_MAX;
    uint64_t messageEnd_ = kNotRead;

private:
    struct LongHeader {
        const uint8_t* contents;
        uint32_t length;
        uint16_t tag;
        Encoding encoding;
    };

    static Header expand(const LongHeader& header, const uint8_t* limit) {
        const uint8_t* const end =
            header.encoding == Encoding::Indefinite ? limit : header.contents + header.length;
        return {header.contents, Extent(end, header.tag, header.encoding)};
    }
    LongHeader read_long_header(const uint8_t* at, const uint8_t* limit);
    uint16_t read_long_tag(const uint8_t*& at, const uint8_t* limit);
    uint64_t fitting_length(const uint8_t* at, const uint8_t* limit, uint64_t length, Encoding encoding);
};

}  // namespace qorvun::ber
