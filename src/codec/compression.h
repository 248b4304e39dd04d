// Compressed encodings: the plain length, the compressed length, each in base 128, then the compressed
// octets.
#pragma once

#include <optional>
#include <span>

#include "core/world.h"

namespace qorvun {

// A length in base 128; none when it doesn't end within 10 octets or exceeds 64 bits.
struct CompressionPrefix {
    uint64_t value;
    unsigned size;
};
std::optional<CompressionPrefix> zeqGetCompressedEncPfx(std::span<const uint8_t> octets);

// Whether it is the one that zeqLinkZlib sets.
bool is_zlib(CompressFunction decompress);

// The whole compressed encoding, in work memory. It fits `target`, when that is a buffer.
std::span<const uint8_t> compress_encoding(World& world, std::span<const uint8_t> encoding,
                                           const DataBuffer& target);

// What a decoder reads: `octets` are the encoding, expanded when the decoding flags ask for it; `taken` is
// how much of the caller's input a decoding consumes, which for compressed input is all or nothing.
struct DecoderInput {
    std::span<const uint8_t> octets;
    uint64_t compressedSize = 0;  // 0: not compressed

    uint64_t taken(uint64_t consumed) const { return compressedSize && consumed ? compressedSize : consumed; }
};
// Opens nothing: gives what a decoder reads of the caller's input.
DecoderInput dopenIn(World& world, const DataBuffer& input);
DecoderInput expand_encoding(World& world, std::span<const uint8_t> compressed);

}  // namespace qorvun
