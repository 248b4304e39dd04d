// Trace lines: every identifier that a message has, in its order and as deep as it stands.
#include "ber/decode_cases.h"
#include "support/printed.h"

namespace qorvun::test {
namespace {

// Turns on DEBUGPDU, collects the lines printed while a message is decoded, and compares them with
// the expected text. An identifier gets a line indented by its depth, with its contents one step
// deeper, and an indefinite length is closed by EOC unless the value is skipped. The flags are set
// on the world before the decode. Where the end of the trace is enough, the tests compare just
// that.
TEST(BerDecodeTrace, ShowsTheWholeMessage) {
    const Type inner = sequence("In", {{"i", integer()}});
    // Being extensible lets the record pass over [42] and [43], which it does not declare; they
    // come out as *SKIPPED*.
    const Type rec = sequence("Rec", {{"n", integer().tagged(1)},
                                      {"s", octets()},
                                      {"c", choice("C", {{"b", boolean()}, {"z", null()}}).tagged(2)},
                                      {"l", sequence_of(enumerated({{"red", 0}}))},
                                      {"h", containing(inner)},
                                      {"o", open_type()}})
                         .extensible();
    TestWorld world({rec, inner}, {.links = kBerLinks});
    world->decodingFlags |= DEBUGPDU;
    // The last six octets are a NULL inside [43], the end of [43] and the end of Rec: 05 00, 00
    // 00, 00 00. What is inside a skipped value gets no lines, nor does its end, so a single EOC
    // follows.
    const char* const encoding =
        "30 80 A1 80 02 01 05 00 00 24 80 04 01 41 24 03 04 01 42 00 00 A2 03 01 01 FF 30 03 0A 01 00 "
        "04 05 30 03 02 01 07 03 02 04 F0 9F 2A 01 05 BF 2B 80 05 00 00 00 00 00";
    EXPECT_EQ(printed(world, [&] { world.decode(rec, encoding); }),
              R"(Rec SEQUENCE: tag = [UNIVERSAL 16] constructed; length = indef
  n : tag = [1] constructed; length = indef
    INTEGER: tag = [UNIVERSAL 2] primitive; length = 1
      5
  EOC
  s OCTET STRING: tag = [UNIVERSAL 4] constructed; length = indef
    tag = [UNIVERSAL 4] primitive; length = 1
      0x41
    tag = [UNIVERSAL 4] constructed; length = 3
      tag = [UNIVERSAL 4] primitive; length = 1
        0x42
  EOC
  c C CHOICE: tag = [2] constructed; length = 3
    b BOOLEAN: tag = [UNIVERSAL 1] primitive; length = 1
      TRUE
  l SEQUENCE OF: tag = [UNIVERSAL 16] constructed; length = 3
    ENUMERATED: tag = [UNIVERSAL 10] primitive; length = 1
      0
  h Contents Constraint: tag = [UNIVERSAL 4] primitive; length = 5
    0x3003020107
    In SEQUENCE: tag = [UNIVERSAL 16] constructed; length = 3
      i INTEGER: tag = [UNIVERSAL 2] primitive; length = 1
        7
  o OpenType: tag = [UNIVERSAL 3] primitive; length = 2
    0x030204f0
  *SKIPPED*: tag = [42] primitive; length = 1
    <skipped>
  *SKIPPED*: tag = [43] constructed; length = indef
    <skipped>
EOC
)");
}

TEST(BerDecodeTrace, ShowsWhatBecomesOfAValue) {
    const Type number = integer().named("Number");
    const Type rec =
        sequence("Rec", {{"opened", fixed_open_type(number).tagged(1)},
                         {"text", octets(Store::Inline).size(0, 4).extensible()},
                         {"list", sequence_of(integer(), Store::Inline).size(0, 1).extensible()}});
    TestWorld world({rec, number}, {.links = kBerLinks});
    // With IGNORE_DEFER_DECODING the open type's value is decoded on the spot, so the trace shows
    // Number and 5 instead of raw octets.
    world->decodingFlags |= DEBUGPDU | IGNORE_DEFER_DECODING;
    // The record's length 17 is 7 + 8 + 8 = 23 octets. The text has room for 4 of its 6 octets and
    // the list for 1 of its 2 numbers; the surplus is passed over and reported, and the decode
    // goes on.
    const char* const encoding = "30 17 A1 80 02 01 05 00 00 04 06 01 02 03 04 05 06 30 06 02 01 01 02 01 02";
    EXPECT_EQ(printed(world, [&] { world.decode(rec, encoding); }),
              R"(Rec SEQUENCE: tag = [UNIVERSAL 16] constructed; length = 23
  opened OpenType: tag = [1] constructed; length = indef
    Number INTEGER: tag = [UNIVERSAL 2] primitive; length = 1
      5
  EOC
  text OCTET STRING: tag = [UNIVERSAL 4] primitive; length = 6
    0x01020304  <2 elements are skipped>
  list SEQUENCE OF: tag = [UNIVERSAL 16] constructed; length = 6
    INTEGER: tag = [UNIVERSAL 2] primitive; length = 1
      1
    *SKIPPED*: tag = [UNIVERSAL 2] primitive; length = 1
      <skipped>
)");
}

// [2] EXPLICIT [1] IMPLICIT: the innermost tag is the one that replaces another.
TEST(BerDecodeTrace, CallsTheTagOfADeferredValueImplicit) {
    const Type rec = sequence("Rec", {{"v", fixed_open_type(integer()).implicit(1).tagged(2)}});
    TestWorld world({rec}, {.links = kBerLinks});
    // IGNORE_DEFER_DECODING is left out, so the value stays encoded and the trace gives its octets
    // as they stand in the message, tag 81 included.
    world->decodingFlags |= DEBUGPDU;
    EXPECT_EQ(printed(world, [&] { world.decode(rec, "30 05 A2 03 81 01 05"); }),
              R"(Rec SEQUENCE: tag = [UNIVERSAL 16] constructed; length = 5
  v : tag = [2] constructed; length = 3
    OpenType: tag = [1] IMPLICIT primitive; length = 1
      0x810105
)");
}

TEST(BerDecodeTrace, ShowsAWrongTagInsideOfAnExplicitOneAsSkipped) {
    const Type tagged = integer().tagged(1).named("T");
    TestWorld world({tagged}, {.links = kBerLinks});
    world->decodingFlags |= DEBUGPDU;
    std::string result;
    // The lambda stores the result while the trace is collected, so both checks below concern the
    // same decode.
    const std::string lines = printed(world, [&] { result = world.decode(tagged, "A1 03 01 01 FF"); });
    EXPECT_EQ(result.substr(0, 6), "D0033E");
    EXPECT_TRUE(lines.ends_with("*SKIPPED*: tag = [UNIVERSAL 1] primitive; length = 1\n      <skipped>\n"))
        << lines;
}

TEST(BerDecodeTrace, ShowsValuesAsWhatTheyAreAndNoLongerThanALine) {
    std::string manyArcs = "06 18 2A";
    // The length 18 stands for 24 octets: 2A, which is 40 * 1 + 2 and gives the arcs 1 and 2, then
    // 23 arcs of 7.
    for (int i = 0; i < 23; ++i) manyArcs += " 07";
    const struct {
        Type type;
        // The expected text is the value's last line. In the bit string row, 16 - 4 = 12 bits meet
        // room for 8, and the remaining 4 are reported as one element.
        std::string encoding, text;
    } cases[] = {
        {oid(), manyArcs, "{ 1 2 7 7 7 7 7 7 7 7 7 7 7 7 7 7 ... }"},
        {oid(Store::Pointer), manyArcs, "{ 1 2 7 7 7 7 7 7 7 7 7 7 7 7 7 7 7 7 7 ... }"},
        {integer(Store::Unsigned).width(8), "02 09 00 FF FF FF FF FF FF FF FF", "18446744073709551615"},
        {visible(), "3A 04 04 02 41 42", "\"AB\""},
        {real(), "09 06 02 20 20 31 2E 35", "\"1.5\""},
        {bits(Store::Inline).size(0, 8).extensible(), "03 03 04 FF F0", "0x00ff  <1 element is skipped>"},
        {sequence("Rec", {}), "30 02 05 00", "<skipped>"},
    };
    for (const auto& c : cases) {
        const Type around = sequence("Around", {{"value", c.type}});
        TestWorld world({around}, {.links = kBerLinks});
        world->decodingFlags |= DEBUGPDU;
        // The indefinite length makes the record's EOC the last line, which shows that the decoder
        // got past the value.
        const std::string lines =
            printed(world, [&] { world.decode(around, "30 80 " + c.encoding + " 00 00"); });
        EXPECT_TRUE(lines.ends_with("  " + c.text + "\nEOC\n")) << lines;
    }
}

}  // namespace
}  // namespace qorvun::test
