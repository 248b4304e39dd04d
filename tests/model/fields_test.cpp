/*
 * Checks the helpers that set and test presence bits and that read integers of a given width from
 * memory. The expected octets are those of a little-endian host.
 */
#include "model/fields.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "support/hex.h"

namespace qorvun::test {
namespace {

// In a map of two octets bit 0 is 0x8000 and bit 9 is 0x0040, so the number 0x8040 is stored as 40
// 80. Widths 3 and 8 are filled octet by octet instead, which keeps bit 0 in the first octet.
TEST(PresenceMaps, CountBitsFromTheMostSignificantEndOfANumber) {
    const struct {
        unsigned width;
        std::vector<unsigned> bits;
        const char* octets;
    } kCases[] = {
        {1, {0, 7}, "81"},
        {2, {0, 9}, "40 80"},
        {4, {0, 31}, "01 00 00 80"},
        {3, {0, 9, 23}, "80 40 01"},  // no number: an array
        {8, {0, 63}, "80 00 00 00 00 00 00 01"},
    };
    for (const auto& [width, bits, octets] : kCases) {
        std::vector<uint8_t> map(width);
        for (const unsigned bit : bits) zeq_set_bit(map.data(), bit, width);
        EXPECT_EQ(to_hex(map), octets);
        for (unsigned bit = 0; bit < 8 * width; ++bit)
            EXPECT_EQ(zeq_check_bit(map.data(), bit, width), std::ranges::find(bits, bit) != bits.end())
                << "width " << width << ", bit " << bit;
    }
}

TEST(Numbers, AreReadAtTheLargestWidthThatTheirFieldCovers) {
    const uint8_t octets[] = {0xFF, 1, 2, 3, 4, 5, 6, 0x87};
    const uint64_t expected[] = {
        0xFF, 0xFF, 0x01FF, 0x01FF, 0x030201FF, 0x030201FF, 0x030201FF, 0x030201FF, 0x87060504030201FF};
    // Width 3 reads two octets and widths 5 to 7 read four; width 0 still reads one.
    for (unsigned width = 0; width <= 8; ++width)
        EXPECT_EQ(zeq_get_uint(octets, width), expected[width]) << width;
    EXPECT_EQ(zeq_get_int(octets, 1), -1);
    EXPECT_EQ(zeq_get_int(octets, 2), 0x01FF);
    EXPECT_LT(zeq_get_int(octets, 8), 0);
}

}  // namespace
}  // namespace qorvun::test
