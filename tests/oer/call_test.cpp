#include "oer/cases.h"
#include "qorvun/oer.h"
#include "support/printed.h"

namespace qorvun::test {
namespace {

TEST(OerCall, DeepAdditionsAreWrittenOnce) {
    const Type node =
        sequence("Node", {{"data", octets()}, {"next", ref("Node").pointer(), addition, optional}});
    OerWorld world({node}, ZEQ_COER, kStrict);
    const std::string text =
        times(60, "{data '" + times(20, "41") + "'H, next ") + "{data ''H}" + times(60, "}");
    const std::string encoding = world.encode(node, text);
    EXPECT_EQ(world.decode(node, encoding), text);

    void* const value = world.make(node, text);
    std::vector<uint8_t> room(hex(encoding).size());
    EXPECT_EQ(zeqDetermineEncodingLength(world, 1, value), room.size());
    DataBuffer output{room.size(), room.data()};
    ASSERT_EQ(zeqEncode(world, 1, value, &output), 0);
    EXPECT_EQ(to_hex(output), encoding);
    output = {room.size() - 1, room.data()};
    EXPECT_EQ(zeqEncode(world, 1, value, &output), ZEQ_BUFFER_TOO_SMALL);
}

TEST(OerCall, NestingIsLimited) {
    const Type node = sequence("Node", {{"next", ref("Node").pointer(), optional}});
    const Type skipped =
        sequence("Skipped", {{"list", sequence_of(node, Store::Inline).size(0, 1).extensible()}});
    const Type shell = containing(ref("Shell")).named("Shell");
    OerWorld world({node, skipped, shell});
    EXPECT_EQ(world.brief(world.decode(node, times(100, "80 "))), "0185E");
    EXPECT_EQ(world.brief(world.decode(skipped, "01 02 00" + times(100, " 80"))), "0185E");
    std::vector<uint8_t> lengths;
    for (uint8_t length = 100; length-- > 0;) lengths.push_back(length);
    EXPECT_EQ(world.brief(world.decode(shell, to_hex(lengths))), "0185E");
}

TEST(OerCall, EmptyInputAndOctetsConsumed) {
    const Type empty = sequence("Empty", {{"a", sequence("A", {})}, {"n", null()}}), number = integer();
    OerWorld world({empty, number});
    for (int i = 0; i < 2; ++i) {
        DataBuffer input{0, nullptr};
        int pdu = 1;
        void* value = nullptr;
        ASSERT_EQ(zeqDecode(world, &pdu, &input, &value), 0);
        world.release(empty, value);
        value = nullptr;
        pdu = 0;
        EXPECT_EQ(zeqDecode(world, &pdu, &input, &value), ZEQ_BAD_PDU_NUMBER);
    }
    EXPECT_EQ(world.decode(number, "01 05 55"), "5");
    EXPECT_EQ(zeqGetBytesReadByDecoder(world), 2);
    EXPECT_EQ(world.brief(world.decode(number, "02 05")), "0081S");
    EXPECT_EQ(zeqGetBytesReadByDecoder(world), 0);
}

TEST(OerCall, KindWithoutHandlerIsRefused) {
    const Type type = sequence("R", {{"b", boolean()}});
    const auto link = [](ZeqGlobal* world) {
        const uint32_t kind = ZEQ_KIND_SEQUENCE;
        OerDecodeHandler* const decoder = _zeq_do_seq;
        OerEncodeHandler* const encoder = _zeq_eo_seq;
        zeqLinkDOer(world, 1, &kind, &decoder);
        zeqLinkEOer(world, 1, &kind, &encoder);
    };
    TestWorld world({type}, {.links = {link}});
    world.use(ZEQ_OER);
    const std::string message =
        "0002S: Data type has not been implemented yet; check field 'b' (type: BOOLEAN) PDU #1 'R'.";
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(world.decode(type, "FF"), "D" + message);
        EXPECT_EQ(world.encode(type, "{b TRUE}"), "E" + message);
    }
}

TEST(OerTrace, BothDirectionsShowEachValue) {
    const Type which = choice("", {{"n", null()}, {"s", visible()}});
    const Type type = sequence("Rec", {{"a", integer().named("Age")},
                                       {"", bits()},
                                       {"list", sequence_of(which).element_named("item")},
                                       {"inner", containing(oid(Store::Pointer))},
                                       {"x", real(), addition}});
    const std::string encoding = "80 01 05 02 05 A0 01 01 1A 02 61 62 03 02 2A 03 02 07 80 02 01 40";
    const std::string trace = R"(Rec SEQUENCE
  a Age INTEGER [length = 1]
    5
  #1 BIT STRING [length = 3]
    0xa0
  list SEQUENCE OF
    item CHOICE [index = 1]
      s VisibleString [length = 2]
        "ab"
  inner Contents Constraint
    OBJECT IDENTIFIER [length = 2]
      { 1 2 3 }
  x REAL [length = 1]
    PLUS-INFINITY
Total encoded length = 22
)";
    OerWorld world({type}, ZEQ_OER, DEBUGPDU);
    EXPECT_EQ(printed(world, [&] { world.relayed(type, encoding); }), trace + trace);
}

TEST(OerTrace, SkippedElementsAndTheValueAtFault) {
    const Type type =
        sequence("Rec", {{"list", sequence_of(integer(0, 255), Store::Inline).size(0, 1).extensible()}});
    OerWorld world({type}, ZEQ_OER, DEBUGPDU);
    EXPECT_EQ(printed(world, [&] { world.decode(type, "01 02 07 08"); }),
              "Rec SEQUENCE\n  list SEQUENCE OF\n    INTEGER [length = 1]\n      7\n    *SKIPPED*\n      "
              "<skipped>\n"
              "Total encoded length = 4\n");
    EXPECT_EQ(
        printed(world, [&] { world.encode(type, "{list {70000}}"); }),
        "Rec SEQUENCE\n  list SEQUENCE OF\nE0062S: Value range constraint violated, value = 70000; check "
        "element #1 (type: INTEGER) of field 'list' (type: SEQUENCE OF) PDU #1 'Rec'.\n"
        "    INTEGER [encode/decode error]\n");
}

}  // namespace
}  // namespace qorvun::test
