// Values whose type has a plan take a short way. The first one of each type doesn't, so a world that has
// seen a message must answer as a new one does.
#include "ber/decode_cases.h"

namespace qorvun::test {
namespace {

struct UsualValues : testing::Test {
    const Type record =
        set("Rec", {{"small", integer().width(1)},
                    {"wide", integer().width(8).tagged(0)},
                    {"natural", integer(Store::Unsigned).width(2).implicit(1)},
                    {"truth", boolean().implicit(2), optional},
                    {"nothing", null().implicit(3)},
                    {"octets", octets().width(2).size(1, 2).implicit(4)},
                    {"inside", octets(Store::Inline).size(0, 2).implicit(5)},
                    {"text", utf8(Store::Terminated).pointer().implicit(6)},
                    {"short", ia5(Store::Terminated).size(0, 2).implicit(7)},
                    {"list", sequence_of(sequence("Item", {{"n", integer().pointer()}})).tagged(8)},
                    {"pick", choice("Pick", {{"x", visible()}}).tagged(9)}});
    const std::string value =
        "{small -2, wide 300, natural 40000, truth TRUE, nothing NULL, octets '4142'H, inside '43'H, "
        "text \"\xC3\xA9\", short \"ab\", list {{n 1}}, pick x : \"y\"}";
};

TEST_F(UsualValues, AreReadAsAllOthers) {
    TestWorld used({record}, {.links = kBerLinks});
    used.use(ZEQ_DER);
    const std::string encoding = used.encode(record, value);
    ASSERT_EQ(used.decode(record, encoding), value);
    for (size_t i = 0; i < hex(encoding).size(); ++i)
        for (const uint8_t change : {0x01, 0x03, 0x20, 0x80, 0xFF}) {
            std::vector<uint8_t> octets = hex(encoding);
            octets[i] = change == 0xFF ? 0 : octets[i] ^ change;
            TestWorld fresh({record}, {.links = kBerLinks});
            fresh.use(ZEQ_DER);
            ASSERT_EQ(used.decode(record, to_hex(octets)), fresh.decode(record, to_hex(octets)))
                << to_hex(octets);
            ASSERT_EQ(used->bytesConsumed, fresh->bytesConsumed) << to_hex(octets);
        }
}

TEST_F(UsualValues, AreWrittenAsAllOthers) {
    const Type list = sequence_of(record).tagged(1);
    const Type holder = sequence("Holder", {{"list", list}});
    TestWorld world({holder}, {.links = kBerLinks});
    world->encodingFlags |= DEFINITE;
    const std::string three = "{list {" + value + ", " + value + ", " + value + "}}";
    for (const uint32_t rules : {ZEQ_BER, ZEQ_DER}) {
        world.use(rules);
        const std::string first = world.encode(holder, three);
        EXPECT_EQ(world.encode(holder, three), first);
        EXPECT_EQ(world.decode(holder, first), three);
    }
}

// The short way gives up at a long text, and where the caller's buffer comes to its end.
TEST(UsualRecords, AreWrittenAnewWhenAComponentIsUnusual) {
    const Type item =
        sequence("Item", {{"text", visible()}, {"more", visible()}, {"n", integer()}}).tagged(1);
    const Type list = sequence_of(item);
    TestWorld world({list}, {.links = kBerLinks});
    world.use(ZEQ_DER);
    std::string value;
    for (const size_t size : {1, 101, 61, 100, 0})
        value += (value.empty() ? "{" : ", ") + ("{text \"" + std::string(size, 'a')) + "\", more \"" +
                 std::string(60, 'b') + "\", n 5}";
    value += "}";
    const std::string encoding = world.encode(list, value);
    ASSERT_EQ(world.decode(list, encoding), value);
    void* const made = world.make(list, value);
    for (size_t spare = 0; spare < 120; ++spare) {
        std::vector<uint8_t> buffer(hex(encoding).size() + spare);
        DataBuffer output{buffer.size(), buffer.data()};
        ASSERT_EQ(zeqEncode(world, 1, made, &output), 0);
        ASSERT_EQ(to_hex({static_cast<uint8_t*>(output.value), output.length}), encoding);
    }
}

// X.690 10.3: an untagged CHOICE stands where the tag of its alternative puts it.
TEST(UsualSets, AreSortedUnlessTheirTagsAscend) {
    const Type pick = choice("Pick", {{"low", null().implicit(0)}, {"high", null().implicit(2)}});
    const Type rec = set("Rec", {{"pick", pick}, {"middle", null().implicit(1)}});
    TestWorld world({rec}, {.links = kBerLinks});
    world.use(ZEQ_DER);
    EXPECT_EQ(world.encode(rec, "{pick high : NULL, middle NULL}"), "31 04 81 00 82 00");
}

}  // namespace
}  // namespace qorvun::test
