/*
 * Pins the exact octets that integers, booleans, enumerations, reals and object identifiers take
 * under OER, and the error given when a value or an encoding is refused. A table row pairs a type
 * with value text and hex octets, in the order of the direction tested, and may end with the rules
 * and flags to apply. The store, width and range of a type matter as much as the value, because
 * they decide the sign, the fixed size and what overflows.
 */
#include "oer/cases.h"
#include "support/floating_point_traps.h"

namespace qorvun::test {
namespace {

// The numbers straddle the one-octet form, which holds 0 to 127: 5 goes out as 05, while -1 and
// 200 need a count octet first, as 81 FF and 82 00 C8.
const Type kColour = enumerated({{"red", 0}, {"five", 5}, {"minus", -1}, {"many", 200}});
const Type kUnsignedColour = enumerated({{"five", 5}}).stored(Store::Unsigned).extensible();

// Keeps the octet count of the IEEE form from bit 16 of the type's count upward, so 4 becomes
// 0x40000.
Type ieee(const Type& type, uint64_t octets) {
    return type.count(octets << 16);
}

TEST(OerNumbers, IntegersHaveTheirShortestOrTheirFixedForm) {
    // Without bounds a length precedes the shortest two's complement, so 128 needs 00 80 because
    // 80 alone is -128. Bounds that fit a fixed size remove the length: 0 to 70000 exceeds 65535
    // and takes four octets.
    expect_in_every_form({
        {integer(), "0", "01 00"},
        {integer(), "-1", "01 FF"},
        {integer(), "128", "02 00 80"},
        {integer(), "-129", "02 FF 7F"},
        {integer(-32768, 32767), "-1", "FF FF"},
        {integer(0, 70000), "5", "00 00 00 05"},
        {integer().width(8), "-9223372036854775808", "08 80 00 00 00 00 00 00 00"},
        {integer(-5, 5'000'000'000).width(8), "-1", "FF FF FF FF FF FF FF FF"},
        {boolean(), "TRUE", "FF"},
        {boolean(), "FALSE", "00"},
        {null(), "NULL", ""},
    });
    // An unsigned store drops the sign octet, so 128 is 01 80. Enumerations stay signed on the
    // wire even then, hence the leading 00 before 2147483648.
    expect_both_ways({
        {integer(Store::Unsigned), "128", "01 80"},
        {integer(Store::Unsigned).range(0, 255), "200", "C8"},
        {integer(Store::Huge).at_least(0), "255", "01 FF"},
        {integer(Store::Unsigned).width(8), "18446744073709551615", "08 FF FF FF FF FF FF FF FF"},
        {kColour, "five", "05"},
        {kColour, "minus", "81 FF"},
        {kColour, "many", "82 00 C8"},
        {kUnsignedColour, "2147483648", "85 00 80 00 00 00"},
    });
    // 4294967301 is 2^32 + 5, which would pass for "five" if it were cut to 32 bits.
    expect_encoded({
        {integer(-128, 127), "128", "0062S"},
        {integer(Store::Unsigned).range(0, 255), "256", "0062S"},
        {integer(Store::Huge).range(0, 255), "256", "0144E"},
        {kColour.width(8), "4294967301", "0023E"},
    });
}

TEST(OerNumbers, NeedlessAndImpossibleOctets) {
    // Padding is accepted until ZEQ_COER asks for the shortest form. Numbers too big for their
    // store are refused, not wrapped: 85 01 00 00 00 05 is 2^32 + 5, and 200 does not fit one
    // signed octet.
    expect_decoded({
        {integer(), "02 00 05", "5"},
        {integer(), "02 00 05", "0022E", ZEQ_COER},
        {integer(), "02 FF 80", "0022E", ZEQ_COER},
        {integer(Store::Unsigned), "02 00 80", "0022E", ZEQ_COER},
        {integer(Store::Huge), "03 FF FF 80", "-128"},
        {integer(Store::Huge), "03 FF FF 80", "0022E", ZEQ_COER},
        {integer(), "00", "0037E"},
        {integer(), "05 00 00 00 00 05", "0037E"},
        {integer(Store::Huge), "00", "0037E"},
        {integer(Store::Huge), "82 10 01", "0144E"},
        {boolean(), "01", "TRUE"},
        {boolean(), "01", "0037E", ZEQ_COER},
        {kColour, "81 05", "five", ZEQ_COER},
        {kColour, "82 00 05", "five"},
        {kColour, "82 00 05", "0022E", ZEQ_COER},
        {kColour, "80", "0037E"},
        {kColour, "85 00 80 00 00 00", "0023E"},
        {kColour.width(1), "82 00 C8", "0023E"},
        {kUnsignedColour, "85 01 00 00 00 05", "0023E"},
        {kUnsignedColour, "81 FF", "0023E"},
    });
}

TEST(OerNumbers, RealsAreBinaryDecimalOrIeee) {
    // It has to be a named object to last until the test ends; an unnamed temporary would be
    // destroyed on this line.
    const FloatingPointTraps traps;
    // In 03 80 FF 01 the exponent is -1 and the mantissa 1, giving 0.5; C0 adds the sign bit. A
    // four-octet store writes PLUS-INFINITY as the largest finite single, 7F 7F FF FF, unlike the
    // default store below.
    expect_both_ways({
        {real(), "1", "03 80 00 01"},
        {real().width(4), "-3", "03 C0 00 03"},
        {real(Store::Mixed).pointer(), "0.5", "03 80 FF 01"},
        {real(Store::Text).pointer(), "15.E-1", "07 03 31 35 2E 45 2D 31"},
        {ieee(real().width(4), 8), "1", "3F F0 00 00 00 00 00 00"},
        {ieee(real(Store::Text).pointer(), 4), "0.1", "3D CC CC CD"},
        {ieee(real(Store::Text).pointer(), 4), "MINUS-INFINITY", "FF 80 00 00"},
        {ieee(real().width(4), 4), "PLUS-INFINITY", "7F 7F FF FF"},
    });
    expect_in_every_form({
        {real(), "0", "00"},
        {real(), "-0", "01 43"},
        {real(), "PLUS-INFINITY", "01 40"},
        {real(), "NOT-A-NUMBER", "01 42"},
        {ieee(real(), 4), "1.5", "3F C0 00 00"},
        {ieee(real(), 8), "-2", "C0 00 00 00 00 00 00 00"},
    });
    // Decimal text is normalised by moving trailing zeros into the exponent, so 1.50 becomes
    // 15.E-1. 1E39 is beyond a single and 1E400 beyond a double.
    expect_encoded({
        {real(Store::Text).pointer(), "\"1.50\"", "07 03 31 35 2E 45 2D 31"},
        {real(Store::Text).pointer(), "\"PLUS-INFINITY\"", "01 40"},
        {real(Store::Text).pointer(), "\"1E\"", "0039E"},
        {ieee(real(), 4), "1E39", "0099E"},
        {ieee(real(), 4), "3.4028235E38", "7F 7F FF FF"},
        {ieee(real(), 4), "PLUS-INFINITY", "7F 80 00 00"},
        {ieee(real(Store::Text).pointer(), 4), "\"1E39\"", "0099E"},
        {ieee(real(Store::Text).pointer(), 8), "\"1E400\"", "0099E"},
    });
    for (const Type& form : {real(), real(Store::Text).pointer(), real(Store::Mixed).pointer()})
        expect_decoded({{ieee(form, 4), "7F 80 00 01", "NOT-A-NUMBER"}});  // a signalling one
    // The largest finite double reads as PLUS-INFINITY in a four-octet store, though about 1E39,
    // in the next test, is an overflow there.
    expect_decoded({
        {ieee(real().width(4), 8), "7F F0 00 00 00 00 00 01", "NOT-A-NUMBER"},
        {ieee(real().width(4), 8), "7F EF FF FF FF FF FF FF", "PLUS-INFINITY"},
    });
}

TEST(OerNumbers, RealsThatAreRefused) {
    const Type text = real(Store::Text).pointer();
    const FloatingPointTraps traps;
    // The mantissa must be odd unless ZEQ_RELAXED is set, so 2 may not be sent as 2 times 2^0.
    // Exponent 04 00 is 1024, past a double, and 00 80 is 128, past a single. Text stores also
    // read binary, 3 times 2^-1 as 1.5, but not under ZEQ_COER.
    expect_decoded({
        {ieee(real().width(4), 8), "48 07 82 87 F4 9C 4A 1D", "0099E"},
        {real(), "03 80 00 02", "0037E"},
        {real(), "03 80 00 02", "2", ZEQ_OER, ZEQ_RELAXED},
        {real(), "04 81 00 01 01", "0020E"},
        {real(), "03 90 00 01", "0037E"},
        {real(), "03 83 01 00", "0043E"},
        {real(), "04 83 05 00 01", "0021E"},
        {real(), "02 80 00", "0037E"},
        {real(), "02 40 00", "0044E"},
        {real(), "04 81 04 00 01", "0099E"},
        {real().width(4), "04 81 00 80 01", "0099E"},
        {real(), "04 02 31 2E 35", "0044E"},
        {real(), "06 03 31 2E 35 45 30", "1.5"},
        {real(), "06 03 31 2E 35 45 30", "0037E", ZEQ_COER},
        {real(), "06 03 31 45 34 30 30", "0099E"},
        {text, "03 80 FF 03", "1.5"},
        {text, "03 80 FF 03", "0037E", ZEQ_COER},
        {text, "02 03 31", "0037E"},
    });
}

TEST(OerNumbers, IeeeOctetsAreRelayedAsTheyCame) {
    const Type single = ieee(real().width(4), 4);
    OerWorld world({single}, ZEQ_COER);
    // Infinity, a NaN payload and the smallest subnormal have to come back bit for bit, even
    // though encoding PLUS-INFINITY from this store gives other octets.
    for (const char* octets : {"7F 80 00 00", "7F 80 00 01", "00 00 00 01"})
        EXPECT_EQ(world.relayed(single, octets), octets);
}

TEST(OerNumbers, ObjectIdentifiers) {
    // The first two arcs share one number, 40 times the first plus the second: {2 999} gives 1079,
    // or 88 37 in base 128. Relative identifiers do not merge arcs.
    expect_in_every_form({
        {oid(), "{1 2 840 113549}", "06 2A 86 48 86 F7 0D"},
        {oid(), "{2 999}", "02 88 37"},
        {relative_oid(), "{8571 3 2}", "04 C2 7B 03 02"},
    });
    const Type arcs = oid(Store::Pointer);
    // 90 80 80 80 00 is 2^32, one more than a 32-bit arc can hold, and the ten-octet arc is 2^64 +
    // 5, which would wrap to 5. An arc whose last octet still has its top bit set is unfinished.
    expect_decoded({
        {arcs, "02 80 01", "{0 1}", ZEQ_COER},
        {arcs, "01 81", "0037E"},
        {arcs, "00", "0037E"},
        {oid(), "00", "0037E"},
        {arcs, "06 2A 90 80 80 80 00", "0025E"},
        {arcs.width(8), "0B 2A 82 80 80 80 80 80 80 80 80 05", "0025E"},
        {oid(Store::Inline).size(0, 2), "02 2A 03", "0063S"},
    });
    OerWorld world({arcs, oid()});
    // Merging arcs would make {0 40} look like {1 0} and {3 1} look like {2 41}, so such values
    // must be refused before encoding.
    for (const char* value : {"{0 40}", "{3 1}", "{0 0 27}", "{1}"}) {
        world.encode(arcs, value);
        EXPECT_EQ(world.code(), 103) << value;
    }
    // An identifier of no octets, passed directly as the second type of the world, has to fail
    // with the same code.
    EncodedOid empty{};
    DataBuffer output{};
    EXPECT_EQ(zeqEncode(world, 2, &empty, &output), 103);
}

}  // namespace
}  // namespace qorvun::test
