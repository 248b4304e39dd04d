// What surrounds the walks: positions, buffers, functions of the application, traces.
#include "json/json_world.h"
#include "qorvun/user_encoding.h"
#include "support/printed.h"

namespace qorvun::test {
namespace {

TEST(JsonCall, MessagesNameLineAndPosition) {
    const Type rec = sequence("Rec", {{"l", sequence_of(boolean())}});
    JsonWorld world({rec});
    EXPECT_EQ(
        world.decode(rec, "{\"l\":[true,\n  ?]}"),
        expecting("true/false") +
            "; check element #2 (type: BOOLEAN) of field 'l' (type: SEQUENCE OF) PDU #1 'Rec' at line 2 "
            "position 3.");
    EXPECT_EQ(zeqGetBytesReadByDecoder(world), 0u);
}

TEST(JsonCall, ReadsOneValueAndNoMore) {
    const Type number = integer(), list = sequence_of(number);
    JsonWorld world({number, list});
    EXPECT_EQ(world.decode(number, " 12"), "12");
    EXPECT_EQ(zeqGetBytesReadByDecoder(world), 3u);
    EXPECT_EQ(world.decode(list, "[1] [2"), "{1}");
    EXPECT_EQ(zeqGetBytesReadByDecoder(world), 3u);

    char text[] = "1";
    DataBuffer input{1, text};
    int pdu = 0;
    void* value = nullptr;
    EXPECT_EQ(zeqDecode(world, &pdu, &input, &value), 3);
}

TEST(JsonCall, TouchesNoMoreOfABufferThanTheTextTakes) {
    const Type rec = sequence("Rec", {{"t", visible()}, {"n", integer()}});
    JsonWorld world({rec});
    void* const value = world.make(rec, "{t \"ab\", n 5}");
    const std::string text = R"({"t":"ab","n":5})";
    for (const size_t spare : {0, 1, 100}) {
        std::string buffer(text.size() + spare, '#');
        DataBuffer output{buffer.size(), buffer.data()};
        EXPECT_EQ(zeqEncode(world, 1, value, &output), 0);
        EXPECT_EQ(buffer, text + std::string(spare, '#'));
    }
    std::string tooShort(text.size() - 1, '#');
    DataBuffer output{tooShort.size(), tooShort.data()};
    EXPECT_EQ(zeqEncode(world, 1, value, &output), 1);
}

int write_sum(ZeqGlobal* world, void* value, void* referenced, UserEncodingResult* result,
              UserEncodingAllocator allocate) {
    if (load<int>(value) < 0) return 7;
    result->length = 20;
    auto* const text = static_cast<char*>(allocate(world, result));
    sprintf(text, "\"%d+%d\"", referenced ? load<int>(referenced) : 0, load<int>(value));
    result->length = 0;  // it ends with NUL
    return 0;
}

TEST(JsonCall, AnOutermostArrayOfCharactersGetsItsWholeRoom) {
    const Type name = visible(Store::Terminated).size(1, 20);
    JsonWorld world({name});
    for (const char* const text : {R"("ab")", R"("a\u0062")"}) {
        EXPECT_EQ(world.decode(name, text), R"("ab")");
        EXPECT_GE(zeqGetDecodingLength(world), 21u) << text;
    }
}

TEST(JsonCall, AFunctionOfTheApplicationWritesAValue) {
    // Flag 2 with entry 1; flags 9 and 10 with entries 2 and 1.
    const Type earlier = integer().named(
                   "\x02\x01"
                   "Earlier"),
               later = integer().named(
                   "\x10\x03\x02\x01"
                   "Later"),
               rec = sequence("Rec", {{"e", earlier, default_("4")}, {"l", later}});
    JsonWorld world({rec, later});
    UserFunctionTable table[] = {nullptr, reinterpret_cast<UserFunctionTable>(3),
                                 reinterpret_cast<UserFunctionTable>(write_sum)};
    zeqInitUserFunctions(world, table);
    EXPECT_EQ(world.encode(rec, "{e 1, l 2}"), R"({"e":1,"l":"1+2"})");
    EXPECT_EQ(world.encode(rec, "{l 2}"), R"({"l":"4+2"})");
    EXPECT_EQ(world.encode(later, "2"), R"("0+2")");
    EXPECT_EQ(gist(world.encode(later, "-1")), "E0259S: User application reported an error, error code: 7");
}

TEST(JsonTrace, HasALineForEachValue) {
    const Type number = integer().named("Number");
    const Type rec = sequence("Rec", {{"l", sequence_of(number).element_named("n")},
                                      {"c", choice("One", {{"t", visible()}, {"o", oid()}})},
                                      {"b", bits(), optional},
                                      {"r", real()},
                                      {"in", containing(number)}})
                         .extensible();
    JsonWorld world({rec, number});
    void* const value = world.make(rec, "{l {-5}, c o : {1 2 3}, b '101'B, r 1.5, in CONTAINING 7}");
    zeqSetFlags(world, DEBUGPDU);
    EXPECT_EQ(printed(world, [&] { world.text(rec, value); }), R"(Rec SEQUENCE
  l SEQUENCE OF
    n Number INTEGER [length = 2]
      -5
  c One CHOICE [index = 1]
    o OBJECT IDENTIFIER [length = 5]
      { 1 2 3 }
  b BIT STRING [length = 3]
    0xa0
  r REAL [length = 5]
    3 * 2^-1
  in Contents Constraint
    Number INTEGER [length = 1]
      7
    OCTET STRING [length = 1]
      0x37
Total encoded length = 78
)");
    const std::string text = R"({"l":[],"x":[1],"c":{"t":"ab"},"b":null,"r":"INF","in":{"containing":7}})";
    EXPECT_EQ(printed(world, [&] { world.decode(rec, text); }), R"(Rec SEQUENCE
  l SEQUENCE OF
  x *SKIPPED*
    <skipped>
  c One CHOICE [index = 0]
    t VisibleString [length = 2]
      "ab"
  b BIT STRING [length = 4]
    null
  r REAL [length = 3]
    PLUS-INFINITY
  in Contents Constraint
    Number INTEGER [length = 1]
      7
Total encoded length = 72
)");
}

TEST(JsonTrace, ShowsTheTextsThatAreRelayed) {
    const Type one = choice("One", {{"a", null()}}).extensible(),
               rec = sequence("Rec", {{"c", one}}).extensible();
    JsonWorld world({rec}, true);
    const std::string text = R"({"c":{"b":[1]},"x":5})", value = world.decode(rec, text);
    const std::string trace = R"(Rec SEQUENCE
  c One CHOICE [index = 1]
    unknown SEQUENCE [length = 7]
      ""b":[1]"
  unknown SEQUENCE [length = 5]
    ""x":5"
Total encoded length = 21
)";
    zeqSetFlags(world, DEBUGPDU);
    EXPECT_EQ(printed(world, [&] { world.decode(rec, text); }), trace);
    EXPECT_EQ(printed(world, [&] { world.TestWorld::encode(rec, value); }), trace);
}

TEST(JsonTrace, OfAFailedEncodingEndsWithTheValueAtFault) {
    const Type rec = sequence("Rec", {{"a", boolean()}, {"p", octets().size(0, 1).pointer()}});
    JsonWorld world({rec});
    zeqSetFlags(world, DEBUGPDU);
    void* const value = world.make(rec, "{a TRUE, p '0102'H}");
    const auto expect_last_line = [&](const std::string& row) {
        const std::string trace =
            printed(world, [&] { EXPECT_TRUE(world.text(rec, value).starts_with(row)); });
        EXPECT_TRUE(trace.ends_with("\n  p OCTET STRING [length = ?\?\?]\n")) << trace;
    };
    expect_last_line("E0016S");
    store<void*>(component_of(world.ref(rec, value), "p").place, nullptr);
    expect_last_line("E0011S");
}

}  // namespace
}  // namespace qorvun::test
