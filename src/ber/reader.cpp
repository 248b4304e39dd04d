/*
 * Reads the identifiers and lengths that the inline readers leave aside, and chooses the message
 * when octets run out. A long header is read in order: the tag, the length, then the check that
 * the contents fit into the enclosing level. The steps share messageEnd_, which tells a message
 * that is itself too short from input that was cut.
 */
#include "ber/reader.h"

namespace qorvun::ber {

void Reader::too_short(const uint8_t* at, uint64_t wanted) {
    const uint64_t left = messageEnd_ - address(at);
    // An indefinite message has the largest address as its end, so no length read here exceeds
    // what is left of it. What fits both message and input has overrun an enclosing value.
    if (messageEnd_ != kNotRead && wanted > left) fail(world_, Row::PduIncomplete, left);
    if (wanted > static_cast<uint64_t>(inputEnd_ - at)) fail(world_, Row::EndOfInput);
    fail(world_, Row::InconsistentLengths);
}

Reader::LongHeader Reader::read_long_header(const uint8_t* at, const uint8_t* limit) {
    constexpr int kLongestHeader = 130;  // leading zeros included
    constexpr uint64_t kLengthLimit = uint64_t{1} << 32;
    const uint8_t* const start = at;
    if (at == limit) too_short(at, 1);
    const bool isConstructed = *at & kConstructed;
    const uint16_t tag = read_long_tag(at, limit);

    if (at == limit) too_short(at, 1);
    const uint8_t first = *at++;
    uint64_t length = first;
    if (first > kIndefinite) {
        unsigned octets = first & 0x7F;
        if (octets > limit - at) too_short(at, octets);
        for (length = 0; octets > 0; --octets) {
            length = length << 8 | *at++;
            // Checked after each octet, so that the shift loses no high bits and the result fits
            // the 32 bits of LongHeader. 82 01 00 gives 1, then 256.
            if (length >= kLengthLimit) fail(world_, Row::LengthTooLong, length);
        }
    }
    if (at - start > kLongestHeader) fail(world_, Row::TagLeadingOctets, kLongestHeader);

    if (tag == 0) report(world_, length ? Row::NonStandardEoc : Row::EocInsteadOfTag);
    if (first == kIndefinite) {
        if (!isConstructed) fail(world_, Row::PrimitiveIndefinite);
        return {at, 0, tag, Encoding::Indefinite};
    }
    const Encoding encoding = isConstructed ? Encoding::Constructed : Encoding::Primitive;
    return {at, static_cast<uint32_t>(fitting_length(at, limit, length, encoding)), tag, encoding};
}

// Class and number; numbers of 31 and more follow in base 128.
uint16_t Reader::read_long_tag(const uint8_t*& at, const uint8_t* limit) {
    constexpr uint64_t kLargestNumber = 0x3FFF;
    const unsigned identifier = *at++;
    uint64_t number = identifier & kLongForm;
    if (number == kLongForm) {
        if (at == limit) too_short(at, 1);
        bool needlesslyLong = *at == 0x80;
        bool tooLong = false;
        number = 0;
        for (bool more = true; more; ++at) {
            if (at == limit) too_short(at, 1);
            // Above 127, seven more bits would exceed the 14 of a tag word. The number then stays
            // as it is, but its remaining octets are still passed over. 5F 81 00 gives 1, then
            // 128, and the word 0x4080.
            tooLong = tooLong || number > kLargestNumber >> 7;
            if (!tooLong) number = number << 7 | (*at & 0x7F);
            more = *at & 0x80;
        }
        needlesslyLong = needlesslyLong || (!tooLong && number < kLongForm);
        if (tooLong) report(world_, Row::TagTooLong, number);
        if (needlesslyLong && !world_.mode.relaxed) report(world_, Row::TagNeedlesslyLong);
    }
    return static_cast<uint16_t>((identifier & 0xC0) << 8 | (number & kLargestNumber));
}

// A constructed value that reaches beyond the input is read as far as it goes, so that traces and messages
// tell where the input was cut.
uint64_t Reader::fitting_length(const uint8_t* at, const uint8_t* limit, uint64_t length, Encoding encoding) {
    const auto room = static_cast<uint64_t>(limit - at);
    if (length <= room) return length;
    const bool exceedsMessage = messageEnd_ != kNotRead && length > messageEnd_ - address(at);
    if (encoding == Encoding::Primitive || limit != inputEnd_ || exceedsMessage) too_short(at, length);
    // With 10 octets announced and 6 there, the message ends 4 octets beyond the input. has_more()
    // then promises another value at cutEnd_, and reading that one raises the error.
    if (messageEnd_ == kNotRead) messageEnd_ = address(at) + length;
    cutEnd_ = inputEnd_;
    cutContents_ = at;
    return room;
}

}  // namespace qorvun::ber
