/*
 * Checks the conversion of object identifiers between encoded octets and dotted or braced text,
 * for absolute and relative kinds. The first test takes each pair through write_oid_text and back
 * through read_oid_text. The others hold the results for octets and texts that have no
 * counterpart, and the freedom in separators. The caller provides the room for the output and
 * learns how much of it was used.
 */
#include "values/oid/object_identifier.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

using namespace qorvun;

namespace {

using enum OidKind;
using enum OidNotation;
using Octets = std::vector<uint8_t>;

TEST(ObjectIdentifier, ContentsAndTextsBecomeEachOther) {
    struct Case {
        Octets contents;
        OidKind kind;
        const char* dotted;
        const char* braces;
    };
    // Seven bits of each octet count and the high bit says that more follow: 0x86 0x48 is 6 * 128
    // + 72 = 840. The first two arcs share one number, 40 * first + second, so 0x2A = 42 is 1.2
    // and 0x81 0x34 = 180 is 2.100. Under arc 2 that number can pass 64 bits: 2^64 + 79 holds the
    // arc 2^64 - 1.
    for (const Case& c : {
             Case{{0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D}, Absolute, "1.2.840.113549", "{ 1 2 840 113549 }"},
             Case{{0x81, 0x34, 0x03}, Absolute, "2.100.3", "{ 2 100 3 }"},
             Case{{0x27}, Absolute, "0.39", "{ 0 39 }"},
             Case{{0x28, 0x1B}, Absolute, "1.0.27", "{ 1 0 27 }"},
             Case{{0x50}, Absolute, "2.0", "{ 2 0 }"},
             Case{{0x00, 0x1A}, Absolute, "0.0.26", "{ 0 0 26 }"},
             Case{{0x82, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x4F},
                  Absolute,
                  "2.18446744073709551615",
                  "{ 2 18446744073709551615 }"},
             Case{{0xC2, 0x7B, 0x03, 0x02}, Relative, "8571.3.2", "{ 8571 3 2 }"},
             Case{{0x81, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x7F},
                  Relative,
                  "18446744073709551615",
                  "{ 18446744073709551615 }"},
         }) {
        SCOPED_TRACE(c.dotted);
        for (const auto& [notation, expected] : {std::pair{Dotted, c.dotted}, std::pair{Braces, c.braces}}) {
            char room[32];
            TextRoom text(room);
            EXPECT_EQ(write_oid_text(c.contents, c.kind, notation, text), OidResult::Success);
            EXPECT_EQ(std::string_view(room, text.size()), expected);

            // Has exactly the size of the contents, which must be enough.
            Octets octets(c.contents.size());
            const OidContents read = read_oid_text(expected, c.kind, octets);
            EXPECT_EQ(read.result, OidResult::Success);
            EXPECT_EQ(read.size, octets.size());
            EXPECT_EQ(octets, c.contents);
        }
    }
}

TEST(ObjectIdentifier, BadContentsHaveNoText) {
    struct Case {
        Octets contents;
        OidKind kind;
        OidResult result;
    };
    // The number that ends with 0x50 is 2^64 + 80, which makes the second arc 2^64, one too many
    // for 64 bits. The twelve octets are refused although their bits amount to only 1.
    for (const Case& c : {
             Case{{}, Absolute, OidResult::BadContents},
             Case{{0x2A, 0x81}, Absolute, OidResult::BadContents},
             Case{{0x82, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x50}, Absolute, OidResult::BadArc},
             Case{{0x82, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x00}, Relative, OidResult::BadArc},
             Case{{0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x01},
                  Relative,
                  OidResult::BadArc},
         }) {
        TextRoom text({});
        EXPECT_EQ(write_oid_text(c.contents, c.kind, Dotted, text), c.result)
            << testing::PrintToString(c.contents);
    }
}

TEST(ObjectIdentifier, BadTextsHaveNoContents) {
    struct Case {
        const char* text;
        OidKind kind;
        OidResult result;
    };
    // An absolute identifier needs two arcs, the first at most 2, the second at most 39 under 0
    // and 1. Under 0.0 the third goes from 1 to 26, so 0 and 27 are refused.
    for (const Case& c : {
             Case{"", Relative, OidResult::BadText},
             Case{"{ }", Relative, OidResult::BadText},
             Case{"1", Absolute, OidResult::BadText},
             Case{"1.2x", Absolute, OidResult::BadText},
             Case{"1.-2", Absolute, OidResult::BadText},
             Case{"3.1", Absolute, OidResult::BadArc},
             Case{"1.40", Absolute, OidResult::BadArc},
             Case{"0.0.0", Absolute, OidResult::BadArc},
             Case{"0.0.27", Absolute, OidResult::BadArc},
             Case{"18446744073709551616", Relative, OidResult::BadArc},
             Case{"1.2.840.113549.1", Absolute, OidResult::NoRoom},
         }) {
        // The last text needs seven octets, one more than this.
        uint8_t room[6];
        EXPECT_EQ(read_oid_text(c.text, c.kind, room).result, c.result) << c.text;
    }
}

TEST(ObjectIdentifier, AnySeparatorsStandBetweenArcs) {
    for (const char* const text : {"1.2.840", "{ 1 2 840 }", "01 2.840", "{1 . 2}{840"}) {
        Octets octets(4);
        octets.resize(read_oid_text(text, Absolute, octets).size);
        EXPECT_EQ(octets, (Octets{0x2A, 0x86, 0x48})) << text;
    }
}

}  // namespace
