#include "codec/compression.h"

#include <algorithm>

#include "core/application_call.h"
#include "core/memory/memory.h"

namespace qorvun {

namespace {

unsigned prefix_size(uint64_t value) {
    unsigned octets = 1;
    while (value >>= 7) ++octets;
    return octets;
}

uint8_t* write_prefix(uint8_t* at, uint64_t value) {
    const unsigned octets = prefix_size(value);
    for (unsigned left = octets; left-- > 0;)
        *at++ = static_cast<uint8_t>((value >> (7 * left) & 0x7F) | (left ? 0x80 : 0));
    return at;
}

}  // namespace

std::optional<CompressionPrefix> zeqGetCompressedEncPfx(std::span<const uint8_t> octets) {
    uint64_t value = 0;
    for (unsigned i = 0; i < octets.size() && i < 10; ++i) {
        if (value >> 57) return std::nullopt;  // more than 64 bits
        value = value << 7 | (octets[i] & 0x7F);
        if (!(octets[i] & 0x80)) return CompressionPrefix{value, i + 1};
    }
    return std::nullopt;
}

std::span<const uint8_t> compress_encoding(World& world, std::span<const uint8_t> encoding,
                                           const DataBuffer& target) {
    if (encoding.empty()) return encoding;
    if (!world.compressFunction) fail(world, Row::CompressionNotLinked);
    const uint64_t plain = encoding.size();
    const int64_t estimate = world.compSizeEstimator
                                 ? world.compSizeEstimator(encoding.data(), plain, world.compressInfo)
                                 : static_cast<int64_t>(plain + plain / 1000 + 13);
    if (estimate < 0) fail(world, Row::BlockTooLarge, estimate);

    // The prefixes are written in front of the data once both lengths are known.
    constexpr size_t kPrefixes = 20;
    auto* run = static_cast<uint8_t*>(work_room(world, kPrefixes + static_cast<size_t>(estimate)));
    auto size = static_cast<uint64_t>(estimate);
    const int result = call_application(world, [&] {
        return world.compressFunction(world.record, run + kPrefixes, &size, encoding.data(), plain,
                                      world.compressInfo);
    });
    if (result != 0) fail(world, Row::CompressionFailed, result);
    uint8_t* start = run + kPrefixes - prefix_size(plain) - prefix_size(size);
    write_prefix(write_prefix(start, plain), size);
    const std::span<const uint8_t> whole(start, run + kPrefixes + size);
    if (target.value && whole.size() > target.length) fail(world, Row::OutputBufferTooSmall, whole.size());
    return whole;
}

DecoderInput dopenIn(World& world, const DataBuffer& input) {
    const std::span<const uint8_t> given(static_cast<const uint8_t*>(input.value), input.length);
    // The parts of a value are never compressed by themselves.
    const bool compressed = world.record->decodingFlags & COMPRESS && !world.mode.nestedCall;
    return compressed ? expand_encoding(world, given) : DecoderInput{given};
}

DecoderInput expand_encoding(World& world, std::span<const uint8_t> given) {
    if (given.empty()) return {given};
    if (!world.decompressFunction) fail(world, Row::CompressionNotLinked);

    const auto plain = zeqGetCompressedEncPfx(given);
    if (!plain || plain->value == 0 || plain->size >= given.size()) fail(world, Row::ValueMisencoded);
    const std::span<const uint8_t> rest = given.subspan(plain->size);
    const auto compressed = zeqGetCompressedEncPfx(rest);
    if (!compressed || compressed->value > rest.size() - compressed->size) fail(world, Row::ValueMisencoded);
    if (plain->value > INT64_MAX) fail(world, Row::BlockTooLarge, plain->value);

    // Deflate makes at most 1032 octets of one. Other methods are believed as far as the call's limit goes.
    constexpr uint64_t kLargestRatio = 1032;
    if (plain->value > kLargestRatio * compressed->value) {
        if (is_zlib(world.decompressFunction)) fail(world, Row::ValueMisencoded);
        const uint64_t limit = world.mode.callFlags & RESTRAIN ? world.decodingLimit : 0;
        if (limit && plain->value > limit) fail(world, Row::OutputBufferTooSmall, limit);
    }

    uint64_t length = plain->value;
    auto* expanded = static_cast<uint8_t*>(work_room(world, length));
    const int result = call_application(world, [&] {
        return world.decompressFunction(world.record, expanded, &length, rest.data() + compressed->size,
                                        compressed->value, world.compressInfo);
    });
    if (result != 0) fail(world, Row::CompressionFailed, result);
    return {{expanded, std::min(length, plain->value)}, plain->size + compressed->size + compressed->value};
}

}  // namespace qorvun
