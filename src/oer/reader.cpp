/*
 * Takes over the rare cases of the inline readers: input that is too short, long lengths, long
 * tags and unused bits. The caller's position is not moved here; long_tag() returns the new one
 * beside the number. Wrong input ends in fail(), which doesn't come back.
 */
#include "oer/reader.h"

namespace qorvun::oer {

void Reader::too_short(const uint8_t* at, uint64_t size) const {
    // Octets that the input has but the current limit withholds raise the error given to within().
    fail(world_, size > static_cast<uint64_t>(inputEnd_ - at) ? Row::EndOfInput : mismatch_);
}

// A length has up to 32 bits. Octets in front that leave it below 128 are needless; C-OER tolerates one.
uint64_t Reader::long_length(Octets octets) const {
    constexpr size_t kMostBehindStart = 2;
    if (octets.empty()) fail(world_, Row::ValueMisencoded);
    size_t next = std::min<size_t>(octets.size(), 2);
    uint64_t length = unsigned_of(octets.first(next));
    if (length < kLongLength && canonical_) fail(world_, Row::IntegerNeedlesslyLong);
    while (length < kLongLength && next < octets.size()) length = length << 8 | octets[next++];
    // At most two octets may follow once the length reaches 128: 01 00 00 gives 0x100, then
    // 0x10000.
    if (octets.size() - next > kMostBehindStart) fail(world_, Row::ValueMisencoded);
    while (next < octets.size()) length = length << 8 | octets[next++];
    return length;
}

// The number has up to 14 bits, in base 128.
Reader::LongTag Reader::long_tag(const uint8_t* at) const {
    unsigned octet = read_char(at);
    if (octet < kLongTag || octet == 0x80) {
        if (!world_.mode.relaxed) fail(world_, Row::TagNeedlesslyLong);
        if (octet == 0x80) octet = read_char(at);
    }
    if (octet < 0x80) return {octet, at};
    const unsigned last = read_char(at);
    // 81 05 gives 1 << 7 | 5 = 133.
    const unsigned number = (octet & 0x7F) << 7 | (last & 0x7F);
    if (last & 0x80) fail(world_, Row::TagTooLong, number);
    return {number, at};
}

StringView Reader::bits_of(Octets contents) const {
    if (contents.empty()) fail(world_, Row::ValueMisencoded);
    const uint64_t bits = 8 * (contents.size() - 1);
    // Without octets behind the count, `bits` is 0 and only a count of 0 passes.
    if (contents[0] > 7 || contents[0] > bits) fail(world_, Row::FirstOctetAboveSeven);
    return {contents.data() + 1, bits - contents[0], 0};
}

}  // namespace qorvun::oer
