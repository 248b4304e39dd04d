// INTEGER, ENUMERATED, REAL and OBJECT IDENTIFIER.
#include "per/per_cases.h"
#include "support/floating_point_traps.h"

namespace qorvun::test {
namespace {

// Each case derives its own type from these three by adding bounds; none has bounds yet.
const Type kLong = integer().width(8);
const Type kUnsigned = integer(Store::Unsigned).width(8);
const Type kHuge = integer(Store::Huge);

// A number in a record takes another way than one that stands alone; a HUGE INTEGER a third.
TEST(Integers, TakeTheBitsOfTheirRange) {
    // A range of one value takes no bits, and up to 255 values take a bare bit field: 200 in
    // 0..254 follows the TRUE bit as 1 11001000, E4 00. From 256 values on, ALIGNED turns to whole
    // octets. Above 65536 values it puts a count of octets first: for 0..65536 two bits choose 1
    // to 3 octets, so 5 is 80 05. UNALIGNED keeps to the fewest bits for the range, here 17.
    const struct {
        int64_t lower, upper;
        std::string value, aligned, unaligned;
    } rows[] = {
        {7, 7, "7", "80", "80"},
        {-1, 0, "0", "C0", "C0"},
        {0, 254, "200", "E4 00", "E4 00"},
        {0, 255, "200", "80 C8", "E4 00"},
        {0, 256, "200", "80 00 C8", "B2 00"},
        {-1, 65534, "0", "80 00 01", "80 00 80"},
        {0, 65536, "5", "80 05", "80 01 40"},
        {256, 1234567, "256", "80 00", "80 00 00"},
        {0, 4294967295, "4294967295", "E0 FF FF FF FF", "FF FF FF FF 80"},
        {INT64_MIN, INT64_MAX, "-1", "F0 7F FF FF FF FF FF FF FF", "BF FF FF FF FF FF FF FF 80"},
    };
    // The same bytes must come out whether the number is stored in place, behind a pointer or as a
    // HUGE INTEGER.
    for (const auto& [lower, upper, value, aligned, unaligned] : rows)
        for (const Type& form : {kLong, kLong.pointer(), kHuge})
            expect_both_ways(
                {{after_a_bit(form.range(lower, upper)), "{a TRUE, b " + value + "}", aligned, unaligned}});
}

// With no lower bound the contents are two's complement, so 128 needs a leading 00. With a lower
// bound the distance from it is sent unsigned: 254 above -1 is 255, one octet FF, and 255 is 01
// 00. Outside an extensible root the lower bound no longer counts, and 255 goes as 00 FF.
TEST(Integers, WithoutBothBoundsHaveALength) {
    for (const Type& form : {kLong, kHuge})
        expect_both_ways({{form, "-128", "01 80"},
                          {form, "128", "02 00 80"},
                          {form.at_least(-1), "254", "01 FF"},
                          {form.at_least(-1), "255", "02 01 00"},
                          {form.range(0, 7).extensible(), "7", "70"},
                          {form.range(0, 7).extensible(), "8", "80 01 08", "80 84 00"},
                          {form.range(0, 7).extensible(), "255", "80 02 00 FF", "81 00 7F 80"}});
    // The largest unsigned value needs nine octets, because the extension form is signed and the
    // top bit would make eight of them negative.
    expect_both_ways({{kUnsigned.range(0, 10).extensible(), "18446744073709551615",
                       "80 09 00 FF FF FF FF FF FF FF FF", "84 80 7F FF FF FF FF FF FF FF 80"}});
}

TEST(Integers, OfTheRootMayHaveGaps) {
    // The bit field spans the whole root 1..8, gap included. So 5 is sent as 0 for the root and
    // 100 for offset 4, while 3 lies in the gap and goes out as an extension.
    const Type type = after_a_bit(integer().where(is::extensible(is::range(1, 2) | is::range(5, 8))));
    expect_both_ways({{type, "{a TRUE, b 5}", "A0"}, {type, "{a TRUE, b 3}", "C0 01 03", "C0 40 C0"}});
    // Both inputs choose the wrong form: 90 puts 3 into the root field at offset 2, and C0 01 05
    // sends 5 as an extension although the root has it. They are read by default and refused by
    // kStrict.
    expect_decodings({{type, "90", "{a TRUE, b 3}"},
                      {type, "90", "D0062S", kStrict},
                      {type, "C0 01 05", "{a TRUE, b 5}"},
                      {type, "C0 01 05", "D0062S", kStrict}});
}

TEST(Integers, AnExclusionCountsOnlyWhenAskedFor) {
    // By default 3 still counts as part of the root and gives 0 011, 30. With 0x800 the exclusion
    // takes effect and 3 goes out as an extension.
    const Type type = integer().where(is::extensible(is::range(0, 7) - is::value(3)));
    expect_encodings({{type, "3", "30"}, {type, "3", "80 01 03", {.compatibility = 0x800}}});
}

TEST(Integers, AreRefusedWhenMisencoded) {
    expect_encodings({{integer(0, 7), "8", "E0062S: Value range constraint violated, value = 8"},
                      {after_a_bit(integer(0, 7).width(1)), "{a TRUE, b -1}", "E0062S"},
                      {kHuge.range(0, 7), "8", "E0062S: Value range constraint violated, value = '0x08'"},
                      {integer().at_least(1), "0", "E0062S"}});
    // Three bits can hold 7 although the range ends at 5, so the bound is checked after reading.
    // Octets more than needed, as in 02 FF FF for -1 or the length 80 01 for 1, pass only with
    // kRelaxed. For kLong.at_least(1), adding the offset 2^63-1 to 1 would overflow the eight
    // octets, and this has to end in an error, not a wrapped value.
    expect_decodings({{after_a_bit(integer(0, 5)), "F0",
                       "D0062S: Value range constraint violated, value = 7; check field 'b'"},
                      {kHuge.range(0, 5), "E0", "D0062S"},
                      {integer(), "02 FF FF", "D0037E"},
                      {integer(), "02 FF FF", "-1", kRelaxed},
                      {integer(), "00", "0"},
                      {integer(), "80 01 05", "D0037E"},
                      {integer(), "80 01 05", "5", kRelaxed},
                      {integer(), "05 01 00 00 00 00", "D0023E"},
                      {kLong, "09 00 00 00 00 00 00 00 00 00", "D0144E"},
                      {kLong.at_least(1), "08 7F FF FF FF FF FF FF FF", "D0062S"},
                      {integer(0, 65536), "40 00 05", "D0037E"},
                      {kUnsigned.range(0, 7).extensible(), "80 01 FF", "D0076S"},
                      {kUnsigned.range(0, 7).extensible(), "80 01 FF", "255", kRelaxed},
                      {kHuge, "00", "D0037E"},
                      {kHuge, "02 00 05", "D0022E"},
                      {kHuge, "02 00 05", "5", kRelaxed},
                      {kHuge, "90 01" + repeated("11", 4097), "D0144E"},
                      {kHuge.range(0, 7).extensible(), "80 01 FF", "255"}});
}

TEST(Integers, AHugeRangeHasItsOwnWidth) {
    struct Huge {
        uint32_t length;
        const uint8_t* octets;
    };
    // Both vectors own the octets that the bound and the value point to, so they are declared
    // outside the loop and outlive each world.
    const std::vector<uint8_t> largest(32, 0xFF), half = hex("80" + repeated("00", 31));
    const Type type = kHuge.range(0, 255);
    for (const bool aligned : {true, false}) {
        PerWorld world(type, aligned);
        // The compiled upper bound is replaced by 2^256-1, since range() is given only 255 here.
        // Huge has to match the memory layout of a HUGE INTEGER for this store, and for the loads
        // below.
        store(const_cast<uint8_t*>(per_bounds(world.type(type)).upper), Huge{32, largest.data()});
        Huge value{32, half.data()};
        DataBuffer encoding{};
        ASSERT_EQ(zeqEncode(world, 1, &value, &encoding), 0);
        // Up to 32 octets are possible, so ALIGNED sends the count less one in five bits: 31 is
        // 11111, F8 after padding. UNALIGNED sends the 256 bits with no count.
        EXPECT_EQ(to_hex(encoding), (aligned ? "F8 " : "") + to_hex(half));

        int pdu = 1;
        void* decoded = nullptr;
        ASSERT_EQ(zeqDecode(world, &pdu, &encoding, &decoded), 0);
        EXPECT_EQ(to_hex({load<Huge>(decoded).octets, load<Huge>(decoded).length}), to_hex(half));
        // The decoded value and the encoding are separate allocations, and each is given back to
        // the world they came from.
        world.release(type, decoded);
        zeqFreeBuf(world, encoding.value);
    }
}

TEST(Enumerations, TravelAsIndexes) {
    // Indexes follow the order of the root values: -5, 0 and 9 become 0, 1 and 2, so c after TRUE
    // is 1 10, C0. The addition in open is counted anew from 0 behind an extension bit.
    const Type sparse = enumerated({{"a", -5}, {"b", 0}, {"c", 9}}),
               open = enumerated({{"a", 0}, {"b", 1}}, {{"c", 2}});
    // An extension index the type doesn't know survives a round trip under a number of its own: in
    // open, -3 is index 2 and -65 is index 64. Index 64 no longer fits the six bits of the short
    // form and takes a length and an octet.
    expect_both_ways({{after_a_bit(sparse), "{a TRUE, b c}", "C0"},
                      {after_a_bit(open), "{a TRUE, b b}", "A0"},
                      {after_a_bit(open), "{a TRUE, b c}", "C0 00"},
                      {open, "unknown", "81"},
                      {open, "-3", "82"},
                      {open, "-65", "C0 01 40", "C0 50 00"},
                      {sparse.extensible(), "11", "81"}});
    // 4294967296 has zero in its low 32 bits, so a lookup that cut it down would find b.
    expect_encodings({{sparse, "1", "E0071S"},
                      {sparse.width(8), "4294967296", "E0071S"},
                      {sparse.extensible(), "1", "E0071S"},
                      {open, "7", "E0071S"},
                      {open, "-2", "E0071S"}});
    // Two bits can hold index 3, but sparse has only 0 to 2. Index 0 in the long form C0 01 00 is
    // still c, unless kShortest asks for the short form.
    expect_decodings({{sparse, "C0", "D0071S: Value not among the ENUMERATED: 3"},
                      {open, "C0 04 FF FF FF FF", "D0023E"},
                      {open.width(8), "C0 08 FF FF FF FF FF FF FF FF", "D0023E"},
                      {open, "C0 01 00", "c"},
                      {open, "C0 01 00", "D0022E", kShortest}});
}

TEST(Reals, TravelAsCanonicalContents) {
    const FloatingPointTraps traps;
    // For 1 the contents are 80 for binary, exponent 00 and mantissa 01; -0.5 sets the sign bit
    // and has exponent FF, which is -1. Zero has no contents at all, so minus zero needs the
    // special octet 43.
    expect_both_ways(
        {{real(), "1", "03 80 00 01"},
         {real(), "-0.5", "03 C0 FF 01"},
         {real(), "0", "00"},
         {real(), "-0", "01 43"},
         {real().width(4), "PLUS-INFINITY", "01 40"},
         {after_a_bit(real(Store::Mixed)), "{a TRUE, b 1}", "80 03 80 00 01", "81 C0 00 00 80"}});
    // Decimal text is rewritten with a whole mantissa and no trailing zeros: 1.50 becomes 15.E-1.
    // With 0x400 the characters stay as given.
    expect_encodings({{real(Store::Text), R"("1.50")", "07 03 31 35 2E 45 2D 31"},
                      {real(Store::Text), R"("1.50")", "05 02 31 2E 35 30", {.compatibility = 0x400}}});
    // The first two are well formed but too large for their storage: 2^1024 for a double and 2^128
    // for a float. An even mantissa, as in 80 00 02, is not normalized and needs kRelaxed. Under
    // kShortest a decimal must read 1.E+0, with its plus sign and no digit after the point.
    expect_decodings({{real(), "04 81 04 00 01", "D0099E"},
                      {real().width(4), "04 81 00 80 01", "D0099E"},
                      {real(), "03 80 00 02", "D0037E"},
                      {real(), "03 80 00 02", "2", kRelaxed},
                      {real(), "03 90 00 01", "D0037E"},
                      {real(), "04 83 01 00 01", "D0037E"},
                      {real(), "01 44", "D0037E"},
                      {real(), "02 04 31", "D0044E"},
                      {real(), "04 02 31 2E 35", "1.5"},
                      {real(), "04 02 31 2E 35", "D0037E", kCanonical},
                      {real(), "04 01 31 2E 35", "D0040E"},
                      {real(Store::Text), "02 01 30", "D0043E"},
                      {real(), "06 03 31 2E 45 2B 30", "1", kShortest},
                      {real(), "05 03 31 2E 45 30", "D0037E", kShortest},
                      {real(), "07 03 31 2E 30 45 2B 30", "D0037E", kShortest}});
}

TEST(Reals, LongTextsTravelInFragments) {
    const Type type = real(Store::Text).pointer();
    // With the form octet and .E+0 this makes 20005 octets, more than one 16384-octet fragment.
    // The first header is therefore C1.
    const std::string value = '"' + repeated("1", 20000) + ".E+0\"";
    PerWorld world(type, true);
    const std::string encoding = world.encode(type, value);
    EXPECT_EQ(encoding.substr(0, 8), "C1 03 31");
    EXPECT_TRUE('"' + world.decode(type, encoding) + '"' == value);
}

TEST(ObjectIdentifiers, AreLimited) {
    const Type arcs = oid(Store::Pointer);
    expect_encodings({{arcs, "{0 0 27}", "E0010S"}});
    // 88 37 is 8 * 128 + 55 = 1079, and less the 80 of a leading 2 it gives arc 999. An 80 at the
    // start of an arc is only padding, refused under kShortest. Capacity counts arcs for Inline,
    // where 2A 01 already makes three, but octets for EncodedInline.
    expect_decodings({{arcs, "02 88 37", "{2 999}"},
                      {arcs, "00", "D0037E"},
                      {arcs, "01 81", "D0037E"},
                      {arcs, "03 2A 80 01", "{1 2 1}"},
                      {arcs, "03 2A 80 01", "D0024E", kShortest},
                      {oid(), "03 2A 80 01", "D0024E", kShortest},
                      {arcs, "28" + repeated("01", 40), "D0015E"},
                      {oid(), "80 E2" + repeated("01", 226), "D0015E"},
                      {after_a_bit(oid(Store::Inline).capacity(2)), "80 02 2A 01", "D0063S"},
                      {after_a_bit(oid(Store::EncodedInline).capacity(2)), "80 03 2A 01 01", "D0017E"}});
}

}  // namespace
}  // namespace qorvun::test
