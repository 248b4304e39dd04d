// Values whose type has a plan take a short way, unless there are trace lines to print. Both ways must answer
// alike.
#include "ber/decode_cases.h"
#include "support/printed.h"

namespace qorvun::test {
namespace {

// Holds two types that between them cover many kinds of component, and compares the short way
// through the codec with the one taken while tracing. For reading, each octet of a valid encoding
// is changed in turn, and the result is decoded once without and once with DEBUGPDU. For writing,
// a list of records is encoded twice and decoded back. The separate tests below use types of their
// own for the points where the short way ends and for the order in a SET.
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

    // With components that are absent, or have no tag of their own.
    const Type inner = choice("In", {{"flag", boolean()}, {"all", sequence_of(null()).implicit(5)}});
    // in is a CHOICE without a tag of its own, so pick is recognized by the tags of the
    // alternatives within: [1], BOOLEAN or [5].
    const Type pick = choice("Pick", {{"n", integer().implicit(1)}, {"in", inner}}).extensible();
    const Type ordered = sequence("Ordered", {{"a", integer().implicit(0), optional},
                                              {"b", boolean().implicit(1), default_("TRUE")},
                                              {"id", oid()},
                                              {"pick", pick},
                                              {"c", octets().tagged(2), optional},
                                              {"picks", sequence_of(pick)},
                                              {"time", utc_time(Store::Terminated).tagged(3)},
                                              {"d", pick.tagged(4), optional},
                                              {"any", any()},
                                              {"x", integer().implicit(6), addition, optional}})
                             .extensible();
    // a, b, c, d and x are left out, so the decoder has to step over absent components before id,
    // picks, any and the end.
    const std::string orderedValue =
        "{id {2 5 4}, pick in : flag : TRUE, picks {n : 5, in : all : {NULL}}, time \"260101000000Z\", "
        "any '0500'H}";
};

TEST_F(UsualValues, AreReadAsAllOthers) {
    TestWorld world({record, ordered}, {.links = kBerLinks});
    world.use(ZEQ_DER);
    // The traced run is the reference for the plain one. Both must end with the same code, but the
    // values are compared only on success, since a failed decode gives no value to compare.
    const auto expect_both_ways_alike = [&](const Type& type, const std::vector<uint8_t>& octets) {
        const std::string value = world.decode(type, to_hex(octets));
        const int code = world.code();
        world->decodingFlags |= DEBUGPDU;
        std::string traced;
        printed(world, [&] { traced = world.decode(type, to_hex(octets)); });
        // Without this the next plain decode would be traced as well, and the comparison would set
        // one way against itself.
        world->decodingFlags &= ~DEBUGPDU;
        ASSERT_EQ(world.code(), code) << to_hex(octets);  // decoding went on behind the first error
        if (!code) {
            ASSERT_EQ(traced, value) << to_hex(octets);
        }
    };
    for (const auto& [type, value] : {std::pair(record, value), {ordered, orderedValue}}) {
        const std::vector<uint8_t> encoding = hex(world.encode(type, value));
        // The unchanged encoding has to decode first; otherwise the altered ones might all fail
        // for one and the same reason.
        ASSERT_EQ(world.decode(type, to_hex(encoding)), value);
        for (size_t i = 0; i < encoding.size(); ++i)
            for (const uint8_t change : {0x01, 0x03, 0x20, 0x80, 0xFF}) {
                std::vector<uint8_t> octets = encoding;
                // 0xFF isn't a mask but stands for setting the octet to 0. The others flip bits:
                // in an identifier 0x20 switches between primitive and constructed, and in a
                // length 0x80 switches between short and long form.
                octets[i] = change == 0xFF ? 0 : octets[i] ^ change;
                expect_both_ways_alike(type, octets);
            }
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
        // The second run in the same world must not be affected by anything the first one left
        // behind.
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
    // Short and long texts alternate, so the way of writing has to change between items of one
    // list. The 0 also covers an empty text.
    for (const size_t size : {1, 101, 61, 100, 0})
        value += (value.empty() ? "{" : ", ") + ("{text \"" + std::string(size, 'a')) + "\", more \"" +
                 std::string(60, 'b') + "\", n 5}";
    value += "}";
    const std::string encoding = world.encode(list, value);
    ASSERT_EQ(world.decode(list, encoding), value);
    void* const made = world.make(list, value);
    // The buffer grows from the exact size to 119 octets more, which moves the point where the
    // short way runs out of room. Neither the result nor the octets may depend on it.
    for (size_t spare = 0; spare < 120; ++spare) {
        std::vector<uint8_t> buffer(hex(encoding).size() + spare);
        DataBuffer output{buffer.size(), buffer.data()};
        ASSERT_EQ(zeqEncode(world, 1, made, &output), 0);
        // The octets are read from where output points, not from the start of buffer.
        ASSERT_EQ(to_hex({static_cast<uint8_t*>(output.value), output.length}), encoding);
    }
}

// X.690 10.3: an untagged CHOICE stands where the tag of its alternative puts it.
TEST(UsualSets, AreSortedUnlessTheirTagsAscend) {
    // The place of pick depends on the value: low with [0] would go before middle with [1], but
    // high with [2] goes after it, so 81 00 precedes 82 00 although pick is stated first.
    const Type pick = choice("Pick", {{"low", null().implicit(0)}, {"high", null().implicit(2)}});
    const Type rec = set("Rec", {{"pick", pick}, {"middle", null().implicit(1)}});
    TestWorld world({rec}, {.links = kBerLinks});
    world.use(ZEQ_DER);
    EXPECT_EQ(world.encode(rec, "{pick high : NULL, middle NULL}"), "31 04 81 00 82 00");
}

}  // namespace
}  // namespace qorvun::test
