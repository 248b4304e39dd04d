/*
 * Drives whole encode and decode calls of the OER codec and checks what surrounds the octets:
 * buffers, nesting limits, compression, error messages, octets consumed and trace output. Values
 * go in as text and encodings as hex strings, through a world built from the types under test.
 * Flat records appear in several tests because they take a short way that may be given up halfway,
 * and the result must be the same either way.
 */
#include "oer/cases.h"
#include "qorvun/oer.h"
#include "support/has_zlib.h"
#include "support/printed.h"

namespace qorvun::test {
namespace {

// An addition carries its length in front of its content. A codec that encoded each content once
// to measure it and once to write it would double the work on each of the 60 levels, about 2^60
// steps, and this test would not end.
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
    // With one octet less than the measured length the call has to fail instead of writing past
    // the end.
    output = {room.size() - 1, room.data()};
    EXPECT_EQ(zeqEncode(world, 1, value, &output), ZEQ_BUFFER_TOO_SMALL);
}

TEST(OerCall, NestingIsLimited) {
    const Type node = sequence("Node", {{"next", ref("Node").pointer(), optional}});
    // The inline list has room for one Node, so in 01 02 00 80 80 ... the second is skipped, and
    // the levels inside it have to count too.
    const Type skipped =
        sequence("Skipped", {{"list", sequence_of(node, Store::Inline).size(0, 1).extensible()}});
    const Type shell = containing(ref("Shell")).named("Shell");
    OerWorld world({node, skipped, shell});
    EXPECT_EQ(world.brief(world.decode(node, times(100, "80 "))), "0185E");
    EXPECT_EQ(world.brief(world.decode(skipped, "01 02 00" + times(100, " 80"))), "0185E");
    // The lengths run from 99 down to 0, so each covers exactly the octets behind it and only the
    // depth is at fault.
    std::vector<uint8_t> lengths;
    for (uint8_t length = 100; length-- > 0;) lengths.push_back(length);
    EXPECT_EQ(world.brief(world.decode(shell, to_hex(lengths))), "0185E");
}

// Records of mandatory leaves take a short way, from which any leaf can turn back.
const Type kName = sequence("Name", {{"first", visible(Store::Terminated).pointer()}, {"last", utf8()}});
const Type kFlat = sequence("Flat", {{"id", integer()}, {"name", kName}, {"n", null()}, {"b", boolean()}});
const Type kFlats = sequence_of(kFlat).named("Flats");

TEST(OerCall, UnusualLeafOfAFlatRecord) {
    const std::string usual = R"({id 1, name {first "a", last "b"}, n NULL, b TRUE})";
    const std::string unusual =
        R"({id 2, name {first "c", last ")" + times(128, "d") + R"("}, n NULL, b FALSE})";
    // The 128 octets of last need the two-octet length 81 80, unlike the short string in the usual
    // record.
    const std::string unusualOctets = "01 02 01 63 81 80" + times(128, " 64") + " 00";
    const std::string value = "{" + usual + ", " + unusual + "}";
    const std::string encoding = "01 02 01 01 01 61 01 62 FF " + unusualOctets;
    // The optional o keeps Headed itself from being a record of mandatory leaves. The components
    // after the flat record show whether reading went on at the right octet.
    const Type headed = sequence("Headed", {{"flat", kFlat}, {"o", boolean(), optional}, {"last", kName}});
    const std::string tail = R"(, o FALSE, last {first "x", last "y"}})";
    expect_both_ways({
        {kFlats, value, encoding},
        {headed, "{flat " + usual + tail, "80 01 01 01 61 01 62 FF 00 01 78 01 79"},
        {headed, "{flat " + unusual + tail, "80 " + unusualOctets + " 00 01 78 01 79"},
    });
    OerWorld world({kFlats});
    EXPECT_EQ(world.decode(kFlats, "01 01 01 01 01 61 01 62 01"), "{" + usual + "}");
    expect_prefixes_refused(world, kFlats, encoding);
    expect_lack_of_memory_survived(world, kFlats, value);
    // C3 alone is cut-off UTF-8. The message must name each level from the leaf up to the PDU,
    // although such a record can take the short way.
    EXPECT_TRUE(world.decode(kFlats, "01 01 01 01 01 61 01 C3 FF")
                    .ends_with("field 'last' (type: UTF8String) of field 'name' (type: Name) of element #1 "
                               "(type: Flat) PDU #1 'Flats'."))
        << world.message();

    // The second attempt takes no more of a caller's buffer than the first.
    const auto room_taken = [&](const char* octets) {
        std::vector<uint8_t> input = hex(octets);
        // Filling the room with ones shows a member that the decoder leaves unset.
        std::vector<uint64_t> room(100, ~uint64_t{0});
        DataBuffer buffer{input.size(), input.data()};
        void* decoded = room.data();
        int pdu = 1;
        world->decodingLength = sizeof(uint64_t) * room.size();
        EXPECT_EQ(zeqDecode(world, &pdu, &buffer, &decoded), 0);
        EXPECT_EQ(world.text_of(kFlats, decoded), "{" + usual + "}");
        return world->decodingLength;
    };
    // The inputs differ in the last octet alone: 01 for TRUE makes the decoder start again, FF
    // does not.
    EXPECT_EQ(room_taken("01 01 01 01 01 61 01 62 01"), room_taken("01 01 01 01 01 61 01 62 FF"));
}

TEST(OerCall, LevelsOfAFlatRecordCount) {
    const char* const encoding = "01 01 01 01 01 61 01 62 FF";
    OerWorld world({kFlats});
    ASSERT_EQ(world.relayed(kFlats, encoding), encoding);
    // Flats, Flat and Name make three levels, so a limit of 2 refuses what 3 lets through, and the
    // recorded maximum is 3.
    zeqSetSeqSetNestingLimit(world, 2);
    EXPECT_EQ(world.brief(world.decode(kFlats, encoding)), "0185E");
    zeqSetSeqSetNestingLimit(world, 3);
    zeqSetCheckForMaxNesting(world, 1);
    EXPECT_EQ(world.relayed(kFlats, encoding), encoding);
    EXPECT_EQ(zeqGetMaxNesting(world), 3u);
}

TEST(OerCall, CallersBufferOfEverySize) {
    OerWorld world({kFlat}, ZEQ_OER, BACK_ALIGN);
    void* const value = world.make(kFlat, R"({id 300, name {first "abcdefghi", last "j"}, n NULL, b TRUE})");
    const std::string encoding = "02 01 2C 09 61 62 63 64 65 66 67 68 69 01 6A FF";
    // The encoding has 3 + 10 + 2 + 1 = 16 octets. With BACK_ALIGN it ends where the buffer ends,
    // so in 20 octets it starts at index 4. The smaller sizes make the room run out at different
    // components.
    for (size_t size = 32; size > 0; --size) {
        std::vector<uint8_t> room(size);
        DataBuffer output{size, room.data()};
        ASSERT_EQ(zeqEncode(world, 1, value, &output), size < 16 ? ZEQ_BUFFER_TOO_SMALL : 0) << size;
        if (size < 16) continue;
        EXPECT_EQ(output.value, &room[size - 16]);
        EXPECT_EQ(to_hex(output), encoding);
    }
}

TEST(OerCall, CompressedAndCounted) {
    TestWorld world({kFlats}, {.links = {link_oer, zeqLinkZlib}});
    world.use(ZEQ_COER);
    const std::string element = R"({id 1, name {first "a", last "b"}, n NULL, b TRUE})";
    const std::string value = "{" + element + times(999, ", " + element) + "}";
    // Each element takes 7 octets and the quantity 1000 takes three, 02 03 E8, so the sum is 1000
    // * 7 + 3.
    EXPECT_EQ(zeqDetermineEncodingLength(world, 1, world.make(kFlats, value)), 7003u);
    if (!kHasZlib) GTEST_SKIP() << "built without zlib";
    zeqSetFlags(world, COMPRESS);
    const std::string compressed = world.encode(kFlats, value);
    EXPECT_LT(hex(compressed).size(), 100u);
    EXPECT_EQ(world.decode(kFlats, compressed), value);
}

TEST(OerCall, EmptyInputAndOctetsConsumed) {
    const Type empty = sequence("Empty", {{"a", sequence("A", {})}, {"n", null()}}), number = integer();
    OerWorld world({empty, number});
    // Empty encodes to no octets, so an input of none is complete, provided that the caller names
    // the PDU; with the number 0 nothing tells the type.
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
    // After a failure the count is 0, not the 2 of the call before.
    EXPECT_EQ(zeqGetBytesReadByDecoder(world), 0);
}

TEST(OerCall, KindWithoutHandlerIsRefused) {
    const Type type = sequence("R", {{"b", boolean()}});
    // A handler is linked for SEQUENCE alone, so the BOOLEAN inside finds none in either
    // direction, and the message names that field.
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
    // In 02 05 A0 two octets follow the length and 5 bits are unused, so the trace shows a length
    // of 3, in bits. 02 07 80 is the bitmap of the one addition, and 02 01 40 is its content with
    // the length in front.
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

TEST(OerTrace, ShowsARelayedAlternativeAsOctets) {
    const Type one = choice("One", {{"a", null().implicit(0)}}).extensible();
    // 85 is no tag of One; relay-safe tables keep its two octets, so both directions can show
    // them.
    OerWorld world({one}, ZEQ_OER, DEBUGPDU, true);
    const std::string trace = R"(One CHOICE [index = 1]
  unknown SEQUENCE [length = 2]
    0x5566
Total encoded length = 4
)";
    EXPECT_EQ(printed(world, [&] { world.relayed(one, "85 02 55 66"); }), trace + trace);
}

TEST(OerTrace, SkippedElementsAndTheValueAtFault) {
    const Type type =
        sequence("Rec", {{"list", sequence_of(integer(0, 255), Store::Inline).size(0, 1).extensible()}});
    OerWorld world({type}, ZEQ_OER, DEBUGPDU);
    // The list has room for the 7; the 8 is passed over but still counts in the total of 4 octets.
    EXPECT_EQ(printed(world, [&] { world.decode(type, "01 02 07 08"); }),
              "Rec SEQUENCE\n  list SEQUENCE OF\n    INTEGER [length = 1]\n      7\n    *SKIPPED*\n      "
              "<skipped>\n"
              "Total encoded length = 4\n");
    // 70000 lies outside 0 to 255. The lines of the outer levels are already printed when the
    // message comes, and the element is marked after it.
    EXPECT_EQ(
        printed(world, [&] { world.encode(type, "{list {70000}}"); }),
        "Rec SEQUENCE\n  list SEQUENCE OF\nE0062S: Value range constraint violated, value = 70000; check "
        "element #1 (type: INTEGER) of field 'list' (type: SEQUENCE OF) PDU #1 'Rec'.\n"
        "    INTEGER [encode/decode error]\n");
}

}  // namespace
}  // namespace qorvun::test
