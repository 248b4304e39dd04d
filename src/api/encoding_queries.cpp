// Questions about encodings that need no decoding.
#include <span>

#include "core/application_call.h"

using namespace qorvun;

// Runs the encoder in its length-only mode with an empty buffer and reads the length it reports.
// Failure of any kind gives 0, so the reason is not in the result.
uint64_t zeqDetermineEncodingLength(ZeqGlobal* record, int pdunum, void* value) {
    World* const world = world_of(record);
    if (!world) return 0;
    const ImposedSettings imposed(*world);
    record->encodingFlags = (record->encodingFlags | DETERMINE_ENC_LENGTH) & ~uint64_t{DEBUGPDU};
    DataBuffer output{};
    return zeqEncode(record, pdunum, value, &output) == 0 ? output.length : 0;
}

// X.690 8.1.2, 8.1.3
uint64_t zeqDetermineMessageLength(ZeqGlobal*, DataBuffer* input) {
    if (!input || !input->value || !input->length) return 0;
    const std::span octets(static_cast<const uint8_t*>(input->value), input->length);
    size_t at = 1;
    // Five low bits set mean that the tag number continues, up to an octet with a clear high bit.
    // For 1F 81 01 the loop passes 81, the increment passes 01, and the length is looked for at
    // index 3.
    if ((octets[0] & 0x1F) == 0x1F) {
        while (at < octets.size() && octets[at] & 0x80) ++at;
        ++at;
    }
    if (at >= octets.size()) return 0;
    const uint8_t first = octets[at++];
    // Short form: 30 03 gives 2 + 3 = 5, whether or not those octets have arrived.
    if (first < 0x80) return at + first;

    const unsigned lengthOctets = first & 0x7F;
    // Refuses the indefinite form (80), lengths that don't fit 64 bits by their octet count, and
    // length octets that are cut off.
    if (lengthOctets == 0 || lengthOctets > 8 || lengthOctets > octets.size() - at) return 0;
    uint64_t length = 0;
    // For 30 82 01 00 this gives 256, and the total is 256 + 2 + 2 = 260.
    for (const uint8_t octet : octets.subspan(at, lengthOctets)) length = length << 8 | octet;
    uint64_t total;
    return __builtin_add_overflow(length, at + lengthOctets, &total) ? 0 : total;
}

int zeqDetermineNumberOfPadBits(ZeqGlobal* record) {
    const World* world = world_of(record);
    // Zero is a valid number of pad bits, so a missing world gives -1.
    return world ? world->padBits : -1;
}
