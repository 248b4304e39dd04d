/*
 * Checks the arithmetic, order and texts of integers stored as octets, highest first, of any
 * length. A flag says whether the octets are unsigned or two's complement, and most cases turn on
 * the top bit, where the two readings part. The small helpers calculated, decimal and hexadecimal
 * supply the room that the functions write to and return the result as a value of its own, so that
 * a case is just input and expected output. Long numbers are checked through remainders, without a
 * second implementation.
 */
#include "values/huge_integer.h"

#include <gtest/gtest.h>

#include <array>
#include <random>
#include <string>
#include <vector>

#include "qorvun/values.h"

using namespace qorvun;

namespace {

using Octets = std::vector<uint8_t>;

TEST(HugeInteger, IsTrimmedToItsShortestForm) {
    struct Case {
        Octets octets;
        bool isUnsigned;
        Octets trimmed;
    };
    // A leading octet may go if the rest still has the same value. Signed 00 80 is 128 and has to
    // keep its zero, as 80 alone is -128; unsigned it becomes 80. A zero keeps one octet and does
    // not become empty.
    for (const Case& c : {
             Case{{0x00, 0x7F}, false, {0x7F}},
             Case{{0x00, 0x80}, false, {0x00, 0x80}},
             Case{{0x00, 0x80}, true, {0x80}},
             Case{{0xFF, 0xFF, 0x80}, false, {0x80}},
             Case{{0xFF, 0x7F}, false, {0xFF, 0x7F}},
             Case{{0xFF, 0x80}, true, {0xFF, 0x80}},
             Case{{0x00, 0x00}, false, {0x00}},
             Case{{0x00, 0x00}, true, {0x00}},
         }) {
        SCOPED_TRACE(testing::PrintToString(c.octets));
        Octets moved = c.octets;
        // This function shifts the octets within the buffer and returns the new length.
        moved.resize(zeqHugeIntToCanonical(moved.data(), moved.size(), c.isUnsigned));
        EXPECT_EQ(moved, c.trimmed);

        Octets kept = c.octets;
        uint32_t length = kept.size();
        uint8_t* start = kept.data();
        // This one moves the start and shortens the length instead, so the octets themselves must
        // stay as they were.
        zeqToCanonicalHugeInt(&length, &start, c.isUnsigned);
        EXPECT_EQ(Octets(start, start + length), c.trimmed);
        EXPECT_EQ(kept, c.octets);
    }
}

using Arithmetic = decltype(&zeqAddHugeInt);

Octets calculated(Arithmetic function, const Octets& a, const Octets& b, int flags) {
    // One octet more than the longer operand leaves room for a carry, as in FF + 01 = 01 00.
    Octets buffer(std::max(a.size(), b.size()) + 1);
    uint32_t length = buffer.size();
    // The length goes in as the size of the buffer and comes out as that of the result. The result
    // need not begin where the buffer does, so the returned address has to be used.
    const uint8_t* start = function(a.size(), a.data(), b.size(), b.data(), &length, buffer.data(), flags);
    return {start, start + length};
}

TEST(HugeInteger, AddsAndSubtracts) {
    struct Case {
        Arithmetic function;
        Octets a, b;
        bool isUnsigned;
        Octets result;
    };
    for (const Case& c : {
             // 127 + 127 is 254, which needs a zero in front when signed. FF + 01 is 256 unsigned
             // but -1 + 1 = 0 signed.
             Case{zeqAddHugeInt, {0x7F}, {0x7F}, false, {0x00, 0xFE}},
             Case{zeqAddHugeInt, {0xFF}, {0x01}, true, {0x01, 0x00}},
             Case{zeqAddHugeInt, {0xFF}, {0x01}, false, {0x00}},
             Case{zeqAddHugeInt, {0x80}, {0x80}, false, {0xFF, 0x00}},
             Case{zeqAddHugeInt, {0x01, 0x00}, {0xFF}, false, {0x00, 0xFF}},
             Case{zeqSubHugeInt, {0x00}, {0x80}, false, {0x80}},
             Case{zeqSubHugeInt, {0x01, 0x00}, {0x00, 0x80}, false, {0x80}},
             Case{zeqSubHugeInt, {0x7F, 0xFF}, {0x80, 0x00}, false, {0xFF, 0xFF}},
             Case{zeqSubHugeInt, {0x01, 0x00, 0x00}, {0x01}, true, {0xFF, 0xFF}},
         }) {
        EXPECT_EQ(calculated(c.function, c.a, c.b, c.isUnsigned), c.result)
            << testing::PrintToString(c.a) << testing::PrintToString(c.b);
    }
}

TEST(HugeInteger, HasTheOrderOfItsValues) {
    // In ascending order: -256, -128, -1, 0, 1, 127, 128, 256. Neither the length nor the first
    // octet alone gives this order.
    const Octets signedValues[] = {{0xFF, 0x00}, {0x80}, {0xFF},       {0x00},
                                   {0x01},       {0x7F}, {0x00, 0x80}, {0x01, 0x00}};
    const Octets unsignedValues[] = {{0x00}, {0x7F}, {0x80}, {0xFF}, {0x01, 0x00}, {0x80, 0x00}};
    const auto check = [](std::span<const Octets> ascending, bool isUnsigned) {
        // Every pair is compared in both directions and with itself, so the position in the list
        // gives the expected 1, 0 or -1.
        for (size_t i = 0; i < ascending.size(); ++i) {
            for (size_t j = 0; j < ascending.size(); ++j) {
                const Octets& a = ascending[i];
                const Octets& b = ascending[j];
                EXPECT_EQ(zeqCmpHugeInt(a.size(), a.data(), b.size(), b.data(), isUnsigned),
                          (i > j) - (i < j))
                    << i << " " << j;
            }
        }
    };
    check(signedValues, false);
    check(unsignedValues, true);
    const Octets padded = {0x00, 0x80};
    // Leading zeros do not count: 00 80 and 80 are both 128 when unsigned.
    EXPECT_EQ(zeqCmpHugeInt(2, padded.data(), 1, &padded[1], 1), 0);
    EXPECT_EQ(zeqCmpHugeInt(0, nullptr, 0, nullptr, 0), 0);
}

std::string decimal(const Octets& value, bool isUnsigned) {
    // The text is written somewhere in this room, whose size is an upper bound, and is copied out
    // before the room goes.
    std::string room(decimal_room(value.size()), '?');
    return std::string(write_huge_decimal(value, isUnsigned, room));
}

std::string hexadecimal(const Octets& value, bool isUnsigned) {
    char room[16];
    TextRoom text(room);
    write_huge_hex(value, isUnsigned, text);
    return {room, text.size()};
}

TEST(HugeInteger, HasAHexadecimalText) {
    // An unsigned number whose top bit is set gets a zero digit in front, so its text cannot be
    // taken for the signed 0x800A.
    EXPECT_EQ(hexadecimal({0x80, 0x0A}, true), "0x0800A");
    EXPECT_EQ(hexadecimal({0x80, 0x0A}, false), "0x800A");
}

TEST(HugeInteger, HasADecimalText) {
    EXPECT_EQ(decimal({0x00}, false), "0");
    EXPECT_EQ(decimal({0xFF, 0x85}, false), "-123");
    EXPECT_EQ(decimal({0xFF, 0x85}, true), "65413");
    // -2^63, whose magnitude does not fit a signed 64-bit number. The next line is -2^71 and needs
    // a ninth octet.
    EXPECT_EQ(decimal({0x80, 0, 0, 0, 0, 0, 0, 0}, false), "-9223372036854775808");
    EXPECT_EQ(decimal({0x80, 0, 0, 0, 0, 0, 0, 0, 0}, false), "-2361183241434822606848");
    // 10^38: two groups of zeros.
    EXPECT_EQ(
        decimal({0x4B, 0x3B, 0x4C, 0xA8, 0x5A, 0x86, 0xC4, 0x7A, 0x09, 0x8A, 0x22, 0x40, 0, 0, 0, 0}, true),
        "1" + std::string(38, '0'));
}

// The remainders of the digits by two small numbers are those of the octets.
TEST(HugeInteger, DecimalTextsOfAnyLengthFitTheirRoom) {
    // The seed is fixed, so a failure comes back with the same numbers.
    std::mt19937 random(3);
    for (const size_t size : {7u, 8u, 9u, 63u, 64u, 65u, 1000u, 4096u}) {
        Octets value(size);
        for (uint8_t& octet : value) octet = random();
        // With its top bit set the value uses all its octets and the text is about as long as the
        // size allows.
        value[0] |= 0x80;
        const std::string text = decimal(value, true);
        for (const uint64_t prime : {4294967291u, 4294967279u}) {
            uint64_t ofOctets = 0;
            uint64_t ofDigits = 0;
            // A remainder stays below 2^32, so multiplying by 256 and adding an octet cannot
            // overflow 64 bits.
            for (const uint8_t octet : value) ofOctets = (ofOctets * 256 + octet) % prime;
            for (const char digit : text) ofDigits = (ofDigits * 10 + (digit - '0')) % prime;
            EXPECT_EQ(ofDigits, ofOctets) << size;
        }
    }
}

}  // namespace
