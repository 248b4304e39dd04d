/*
 * Pins how octet, character and bit strings are measured, checked and padded under OER. A string
 * carries a length unless its size is fixed in octets or bits, and size limits count characters,
 * not octets. The store decides what else can fail, such as text ended by a zero or a place too
 * small for the value. Bit strings with named bits follow rules of their own, because their
 * trailing zeros carry no meaning.
 */
#include "oer/cases.h"

namespace qorvun::test {
namespace {

const Type kFlags = bits({{"a", 0}, {"b", 1}, {"c", 2}});

TEST(OerStrings, LengthsUnlessTheSizeIsFixed) {
    // Lengths up to 127 take one octet and 128 needs 81 80. UTF-8 keeps its length even at a fixed
    // size, since two characters may take more than two octets. Three bits leave five unused,
    // hence the 05, and that octet disappears when the bit count is fixed at 12.
    expect_in_every_form({
        {octets(), "''H", "00"},
        {octets().size(0, 300), "'" + times(127, "41") + "'H", "7F" + times(127, " 41")},
        {octets().size(0, 300), "'" + times(128, "41") + "'H", "81 80" + times(128, " 41")},
        {octets().size(256), "'" + times(256, "41") + "'H", "41" + times(255, " 41")},
        {octets().size(2), "'4142'H", "41 42"},
        {visible().size(0, 5), "\"ab\"", "02 61 62"},
        {visible().size(2), "\"ab\"", "61 62"},
        {bmp(), "\"A\"", "02 00 41"},
        {universal().size(1), "\"A\"", "00 00 00 41"},
        {utf8(), "\"€\"", "03 E2 82 AC"},
        {utf8().size(2), "\"ab\"", "02 61 62"},
        {bits(), "'101'B", "02 05 A0"},
        {bits(), "''B", "01 00"},
        {bits().size(12), "'101010101011'B", "AA B0"},
    });
    // A Fixed store has no length of its own, so "abc" fills its five places with blanks and all
    // five are sent.
    expect_both_ways({
        {utf8().size(2), "\"éa\"", "03 C3 A9 61"},
        {utf8(Store::Terminated).size(2).pointer(), "\"éa\"", "03 C3 A9 61"},
        {utf8(Store::Wide16).size(2), "\"éa\"", "03 C3 A9 61"},
        {any(), "'0500'H", "02 05 00"},
        {any(Store::Inline).capacity(4), "'0500'H", "02 05 00"},
        {visible(Store::Fixed).size(0, 5), "\"abc  \"", "05 61 62 63 20 20"},
    });
}

TEST(OerStrings, LongFormsOfLengths) {
    // 85 01 00 00 00 00 means 2^32 and must not be cut to an empty string. A size limit is
    // reported ahead of the shortage of data, so the same huge length gives 0063S with a limit and
    // 0081S without.
    expect_decoded({
        {octets(), "81 01 41", "'41'H"},
        {octets(), "81 01 41", "0022E", ZEQ_COER},
        {octets(), "86 00 00 00 00 00 01 41", "'41'H"},
        {octets(), "82 00 80" + times(128, " 41"), "'" + times(128, "41") + "'H", ZEQ_COER},
        {octets(), "83 00 00 80", "0022E", ZEQ_COER},
        {octets(), "80", "0037E"},
        {octets(), "85 01 00 00 00 00", "0037E"},
        {octets(), "84 FF FF FF FF", "0081S"},
        {octets().size(0, 4), "84 FF FF FF FF", "0063S"},
    });
}

TEST(OerStrings, SizesAndCharactersAreChecked) {
    // A zero inside terminated text is refused because it would end the string early. U+1F600 does
    // not fit one 16-bit unit, C0 80 is an overlong zero, and 256 octets overflow a one-octet
    // count, which stops at 255.
    expect_decoded({
        {visible(Store::Fixed).size(0, 5), "03 61 62 63", "\"abc  \""},
        {visible(Store::Fixed).size(0, 2), "03 61 62 63", "0016S"},
        {visible(Store::Terminated).size(0, 2), "03 61 62 63", "0063S"},
        {visible().size(0, 2), "03 61 62 63", "0063S"},
        {visible().size(0, 2), "03 61 62 63", "\"abc\"", ZEQ_OER, NOCONSTRAIN},
        {visible().size(0, 2).extensible(), "03 61 62 63", "\"abc\""},
        {visible(Store::Terminated).pointer(), "03 61 00 63", "0046E"},
        {utf8(), "02 61 C3", "0120S"},
        {utf8().size(0, 1), "02 61 62", "0063S"},
        {utf8().size(2), "02 C3 A9", "0063S"},
        {utf8(Store::Wide16), "04 F0 9F 98 80", "0261E"},
        {utf8(Store::Wide32), "02 C0 80", "0120S"},
        {bmp(), "03 00 41 00", "0136E"},
        {bmp().size(0, 1), "04 00 41 00 42", "0063S"},
        {octets().width(1), "82 01 00" + times(256, " 00"), "0027S"},
    });
    // "é" is two octets but one character, so it fails a size of 2. Unnamed bits are not padded to
    // reach their size.
    expect_encoded({
        {octets().size(4), "'010203'H", "0063S"},
        {octets().size(0, 2), "'010203'H", "0016S"},
        {visible(Store::Terminated).size(2).pointer(), "\"a\"", "0063S"},
        {utf8().size(2), "\"é\"", "0063S"},
        {bmp().size(2), "\"a\"", "0016S"},
        {bits().size(4), "'101'B", "0063S"},
        {bits().size(0, 2), "'101'B", "0016S"},
    });
}

TEST(OerStrings, ValueInPlaceNeverExceedsItsPlace) {
    // These stores have room for two characters inside the record. Neither the extensible size nor
    // NOCONSTRAIN may lift that limit, because a third would overwrite what follows.
    for (const Type& string : {octets(Store::Inline), visible(Store::Inline), visible(Store::Terminated)}) {
        const Type record = sequence("R", {{"s", string.size(0, 2).extensible()}});
        OerWorld world({record}, ZEQ_OER, NOCONSTRAIN);
        // The second pass shows that a failed decode leaves the world giving the same answer.
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(world.brief(world.decode(record, "03 61 62 63")), "0063S") << string.form();
    }
}

TEST(OerStrings, IrisAreChecked) {
    const Type iri = chars(kOidIri);
    expect_both_ways({{iri, "\"/ISO\"", "04 2F 49 53 4F"}});
    OerWorld world({iri});
    // The leading slash is required in both directions; the exact code is left open.
    world.decode(iri, "03 49 53 4F");
    EXPECT_NE(world.code(), 0);
    world.encode(iri, "\"ISO\"");
    EXPECT_NE(world.code(), 0);
}

TEST(OerStrings, NamedBitsLoseAndGainZeros) {
    // Trailing zeros are dropped, then ZEQ_COER pads back to the minimum size: '1' with a minimum
    // of 12 becomes 80 00 with 4 unused bits. A set bit can never be dropped, so '101' does not
    // fit in 2.
    expect_encoded({
        {kFlags, "'1010000'B", "02 05 A0"},
        {kFlags.size(8, 16), "'101'B", "02 05 A0"},
        {kFlags.size(8, 16), "'101'B", "02 00 A0", ZEQ_COER},
        {kFlags.size(12, 16).stored(Store::Inline), "'1'B", "03 04 80 00", ZEQ_COER},
        {kFlags.size(8, 16).stored(Store::Native), "'101'B", "02 00 A0", ZEQ_COER},
        {kFlags.size(8, 16).stored(Store::Fixed), "'101'B", "02 00 A0", ZEQ_COER},
        {kFlags.size(8, 16).stored(Store::Fixed), "'101'B", "03 00 A0 00"},
        {kFlags.size(16), "'1'B", "80 00"},
        {kFlags.size(2), "'1000'B", "80"},
        {kFlags.size(2), "'101'B", "0063S"},
        {kFlags.size(0, 2), "'101'B", "0016S"},
    });
    // Zeros past the upper size are cut off, but B0 has its fourth bit set and fails a limit of 3.
    // Set bits in the unused part, as in A1, are ignored unless kStrict is given.
    expect_decoded({
        {kFlags.size(8, 16), "02 05 A0", "'10100000'B"},
        {kFlags.size(8, 16), "02 05 A0", "0063S", ZEQ_COER},
        {kFlags.size(8, 16), "02 00 A0", "'10100000'B", ZEQ_COER},
        {kFlags, "02 04 A0", "0037E", ZEQ_COER},
        {kFlags.size(8), "80", "'10000000'B", ZEQ_COER},
        {kFlags.size(0, 3), "03 00 A0 00", "'101'B"},
        {kFlags.size(0, 3), "03 00 A0 01", "0063S"},
        {kFlags.size(0, 3), "02 00 B0", "0063S"},
        {kFlags.size(0, 3).stored(Store::Native), "02 00 B0", "0063S"},
        {bits(Store::Native).size(0, 12), "02 04 A0", "'101000000000'B"},
        {bits(Store::Fixed).size(0, 3), "02 04 A0", "0063S"},
        {bits(), "00", "0037E"},
        {bits(), "01 03", "0035E"},
        {bits(), "02 08 00", "0035E"},
        {bits(), "02 05 A1", "'101'B", ZEQ_COER},
        {bits(), "02 05 A1", "0263E", ZEQ_OER, kStrict},
        {bits().size(3), "A1", "0263E", ZEQ_OER, kStrict},
    });
}

}  // namespace
}  // namespace qorvun::test
