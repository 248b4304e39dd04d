// The examples of X.691 Annex A, and what every codec must stand.
#include "per/per_cases.h"
#include "support/printed.h"

namespace qorvun::test {
namespace {

struct Variant {
    Type name, initial, date, number;
    bool isExtensible = false;
};

Type personnel_record(const Variant& v) {
    const auto open = [&](const Type& type) { return v.isExtensible ? type.extensible() : type; };
    const Type name =
        open(sequence("Name", {{"givenName", v.name}, {"initial", v.initial}, {"familyName", v.name}}))
            .implicit(1, TagClass::Application);
    std::vector<Member> ofChild = {{"name", name}, {"dateOfBirth", v.date.tagged(0)}};
    if (v.isExtensible)
        ofChild.push_back({"sex", enumerated({{"male", 1}, {"female", 2}, {"unknown", 3}}).implicit(1),
                           optional, addition});
    const Type children = sequence_of(set("ChildInformation", ofChild)).implicit(3);
    return open(
        set("PersonnelRecord", {{"name", name},
                                {"title", visible().tagged(0)},
                                {"number", v.number.implicit(2, TagClass::Application)},
                                {"dateOfHire", v.date.tagged(1)},
                                {"nameOfSpouse", name.tagged(2)},
                                v.isExtensible ? Member{"children", children.size(2).extensible(), optional}
                                               : Member{"children", children, default_("{}")}}));
}

std::string john(const std::string& ofSusan = "") {
    return R"({name {givenName "John", initial "P", familyName "Smith"}, number 51, title "Director", )"
           R"(dateOfHire "19710917", nameOfSpouse {givenName "Mary", initial "T", familyName "Smith"}, )"
           R"(children {{name {givenName "Ralph", initial "T", familyName "Smith"}, dateOfBirth "19571111"}, )"
           R"({name {givenName "Susan", initial "B", familyName "Jones"}, dateOfBirth "19590717")" +
           ofSusan + "}}}";
}

const Type kLetters = visible().alphabet("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ-.");
const Type kDigits = visible().alphabet("0123456789");
const Type kA1 = personnel_record({visible(), visible(), visible(), integer()});
const Type kA2 = personnel_record({kLetters.size(1, 64), kLetters.size(1), kDigits.size(8), integer()});
const Type kA3 = personnel_record({kLetters.size(1, 64).extensible(), kLetters.size(1),
                                   kDigits.where(is::size(is::extensible(is::value(8), is::range(9, 20)))),
                                   integer(0, 9999).extensible(), true});
const Type kA4 = sequence(
    "Ax", {{"a", integer(250, 253)},
           {"b", boolean()},
           {"c", choice("", {{"d", integer()}, {"e", boolean(), in_group(1)}, {"f", ia5(), in_group(1)}})
                     .automatic_tags()},
           {"g", numeric().size(3), in_group(1)},
           {"h", boolean(), optional, in_group(1)},
           {"i", bmp(), optional},
           {"j", printable(), optional}});
const std::string kA4Value = R"({a 253, b TRUE, c e : TRUE, g "123", h TRUE})";

TEST(Annex, AllExamplesComeOutAndGoIn) {
    expect_both_ways({
        {kA1, john(),
         "80044A6F686E015005536D6974680133084469726563746F72083139373130393137044D617279015405536D69746802055"
         "2"
         "616C7068015405536D69746808313935373131313105537573616E0142054A6F6E6573083139353930373137",
         "824ADFA3700D005A7B74F4D0026611134F2CB8FA6FE410C5CB762C1CB16E09370F2F20350169EDD3D340102D2C3B386801A"
         "8"
         "0B4F6E9E9A0218B96ADD8B162C4169F5E787700C20595BF765E610C5CB572C1BB16E"},
        {kA2, john(),
         "864A6F686E5010536D6974680133084469726563746F72197109170C4D6172795410536D697468021052616C70685410536"
         "D"
         "6974681957111110537573616E42104A6F6E657319590717",
         "865D51D2888A5125F180998444D3CB2E3E9BF90CB8848B867396E8A88A5125F181089B93D71AA2294497C632AE222222985"
         "C"
         "E521885D54C170CAC838B8"},
        {kA3, john(", sex female"),
         "40C04A6F686E5008536D697468000033084469726563746F720019710917034D6172795408536D697468010052616C70685"
         "4"
         "08536D69746800195711118200537573616E42084A6F6E65730019590717010140",
         "40CBAA3A5108A5125F180330889A7965C7D37F20CB8848B819CE5BA2A114A24BE30113727AE3542294497C6195711118229"
         "8"
         "5CE521842EAA60B832B20E2E020280"},
        {kA4, kA4Value, "9E000180010291A4", "9E000600040A4690"},
    });
}

TEST(Annex, LackOfMemoryIsSurvived) {
    for (const bool aligned : {true, false}) {
        PerWorld world(kA3, aligned);
        world.encode(kA3, john(", sex female"));  // the world keeps its plans
        expect_lack_of_memory_survived(world, kA3, john(", sex female"));
    }
}

TEST(Plans, AreWorkedOutAgainAfterALackOfMemory) {
    PerWorld world(kA4, true);
    void* const value = world.make(kA4, kA4Value);
    DataBuffer encoding{};
    for (uint64_t k = 1; !encoding.value; ++k) {
        world.fail_allocation(k);
        const int code = zeqEncode(world, 1, value, &encoding);
        world.fail_allocation(0);
        ASSERT_EQ(code, encoding.value ? 0 : ZEQ_OUT_OF_MEMORY);
    }
    EXPECT_EQ(to_hex(encoding), "9E 00 01 80 01 02 91 A4");
    zeqFreeBuf(world, encoding.value);
}

TEST(Plans, FollowTheVariantAndTheFlagsOfEachCall) {
    const Type type = after_a_bit(utf8().size(0, 3));
    PerWorld world(type, true);
    EXPECT_EQ(world.encode(type, R"({a TRUE, b "x"})"), "80 01 78");
    world->compatibilityFlags = 0x08;
    EXPECT_EQ(world.encode(type, R"({a TRUE, b "x"})"), "A0 78");
    world.use(ZEQ_PER_UNALIGNED);
    EXPECT_EQ(world.encode(type, R"({a TRUE, b "x"})"), "AF 00");
}

TEST(StoredForms, GiveTheSameBits) {
    const struct {
        Type type;
        std::string value, aligned, unaligned;
    } cases[] = {
        {integer(0, 1000), "999", "80 03 E7", "FC E0"},
        {integer(), "-129", "80 02 FF 7F", "81 7F BF 80"},
        {enumerated({{"x", 1}, {"y", 5}}), "y", "C0", "C0"},
        {bits().size(12), "'101010101111'B", "D5 78", "D5 78"},
        {bits({{"x", 0}}).size(8), "'10000000'B", "C0 00", "C0 00"},
        {octets().size(3), "'010203'H", "80 01 02 03", "80 81 01 80"},
        {ia5().size(2), R"("AB")", "A0 A1 00", "C1 84"},
        {utf8(), "\"\xC3\xA9\"", "80 02 C3 A9", "81 61 D4 80"},
        {oid(), "{1 2 840}", "80 03 2A 86 48", "81 95 43 24 00"},
        {any(), "'0500'H", "80 02 05 00", "81 02 80 00"},
        {utc_time(), R"("240506070809Z")", "80 0D 32 34 30 35 30 36 30 37 30 38 30 39 5A",
         "86 B2 68 C1 AB 06 CC 1B B0 70 C1 CD A0"},
        {sequence_of(integer(0, 3)).size(1, 4), "{1, 2}", "AC", "AC"},
    };
    for (const auto& [type, value, aligned, unaligned] : cases) {
        SCOPED_TRACE(value);
        const std::string pair = "{a TRUE, b " + value + "}";
        expect_same_in_every_form({kPerLinks, ZEQ_PER_ALIGNED, is_segmented}, type, pair, aligned,
                                  after_a_bit);
        expect_same_in_every_form({kPerLinks, ZEQ_PER_UNALIGNED, is_segmented}, type, pair, unaligned,
                                  after_a_bit);
    }
}

TEST(StoredForms, ServeAsThePduItself) {
    const Codec codec{kPerLinks, ZEQ_PER_ALIGNED, is_segmented};
    expect_same_in_every_form(codec, ia5().size(2), R"("AB")", "41 42");
    expect_same_in_every_form(codec, sequence_of(boolean()), "{TRUE, FALSE}", "02 80");
    expect_same_in_every_form(codec, integer(0, 7), "5", "A0");
}

TEST(Calls, TellTheirPadBits) {
    const Type thirteenBits = integer(0, 8191), nothing = null();
    PerWorld world(thirteenBits, false, {.otherPdus = {nothing}});
    EXPECT_EQ(world.encode(thirteenBits, "1"), "00 08");
    EXPECT_EQ(zeqDetermineNumberOfPadBits(world), 3);
    EXPECT_EQ(world.decode(thirteenBits, "00 08 FF"), "1");
    EXPECT_EQ(zeqDetermineNumberOfPadBits(world), 3);
    EXPECT_EQ(world->bytesConsumed, 2u);

    EXPECT_EQ(world.encode(nothing, "NULL"), "00");
    EXPECT_EQ(zeqDetermineNumberOfPadBits(world), 8);
    EXPECT_EQ(world.decode(nothing, "00 00"), "NULL");
    EXPECT_EQ(zeqDetermineNumberOfPadBits(world), 8);
    EXPECT_EQ(world->bytesConsumed, 1u);
    EXPECT_EQ(world.decode(nothing, ""), "NULL");
    EXPECT_EQ(world->bytesConsumed, 0u);
}

TEST(Calls, ThatFailTellHowFarTheyRead) {
    const Type type = sequence("S", {{"a", integer(0, 255)}, {"b", octets()}, {"c", integer(0, 2)}});
    PerWorld world(type, true);
    EXPECT_EQ(world.decode(type, "01 05 AA BB").substr(0, 6), "D0081S");
    EXPECT_EQ(world->bytesConsumed, 4u);
    EXPECT_EQ(world.decode(type, "01 01 AA C0 FF FF").substr(0, 6), "D0062S");
    EXPECT_EQ(world->bytesConsumed, 3u);
}

TEST(Calls, RefuseWhatTheyCannotCode) {
    const Type segments = octets(Store::Linked);
    expect_encodings({{segments, "'01'H", "E0002S"},
                      {set_of(boolean()), "{}", "E0370S", kCanonical},
                      {set_of(boolean()), "{}", "00"}});
    expect_decodings({{segments, "01 01", "D0002S"},
                      {fixed_open_type(boolean()), "01 80", "D0002S"},
                      {set_of(boolean()), "00", "D0370S", kCanonical},
                      {null(), "", "D0081S", kStrict},
                      {boolean(), "81", "TRUE"},
                      {boolean(), "81", "TRUE", kStrict, false},
                      {boolean(), "81", "D0263E: The padding bits after the PDU", kStrict},
                      {after_a_bit(integer()), "81 01 05", "D0263E: The padding bits are not zero", kStrict},
                      {octets().size(0, 3), "41 05", "D0263E: The padding bits after the length", kStrict},
                      {after_a_bit(integer(0, 255)), "81 05", "{a TRUE, b 5}"},
                      {after_a_bit(integer(0, 255)), "81 05", "D0263E", kStrict}});
}

TEST(Traces, HaveALineForEachValue) {
    const Type type = sequence("Rec", {{"count", integer(0, 7)},
                                       {"gone", boolean(), optional},
                                       {"pick", choice("Pick", {{"no", null()}, {"text", ia5()}})},
                                       {"list", sequence_of(bits().size(3)).size(0, 3)},
                                       {"later", enumerated({{"x", 0}, {"y", 1}}), addition}});
    const std::string value = R"({count 5, pick text : "hi", list {'101'B}, later y})";
    const auto lines = [](const std::string& textLength) {
        return "Rec SEQUENCE [root fieldcount (not encoded) = 3]\n"
               "  count INTEGER [length (not encoded) = 0.3]\n"
               "    5\n"
               "  pick Pick CHOICE [index = 1]\n"
               "    text IA5String [length = " +
               textLength +
               "]\n"
               "      \"hi\"\n"
               "  list SEQUENCE OF [count = 1]\n"
               "    BIT STRING [length (not encoded) = 0.3]\n"
               "      0xa0\n"
               "  later ENUMERATED [length (not encoded) = 0.1]\n"
               "    1\n"
               "Total encoded length = 7.1\n";
    };
    PerWorld world(type, false, {.flags = DEBUGPDU});
    std::string encoding;
    EXPECT_EQ(printed(world, [&] { encoding = world.encode(type, value); }), lines("1.6"));
    EXPECT_EQ(printed(world, [&] { world.decode(type, encoding); }), lines("2.0"));
    EXPECT_EQ(printed(world, [&] { world.encode(type, "{count 8, pick no : NULL, list {}}"); }),
              "Rec SEQUENCE [root fieldcount (not encoded) = 3]\n"
              "E0062S: Value range constraint violated, value = 8; check field 'count' (type: INTEGER) PDU "
              "#1 'Rec'.\n"
              "  count INTEGER [encode/decode error]\n");
}

TEST(Traces, ShowRealsTimesAndWhatStaysEncoded) {
    const Type type = sequence("Rec", {{"r", real()},
                                       {"d", iso_time(31, 7).pointer()},
                                       {"c", containing(boolean())},
                                       {"later", boolean(), optional, addition}});
    const std::string encoding = "80 03 80 FF 03 3C 02 01 80 02 80 01 05";
    const std::string lines =
        "Rec SEQUENCE [root fieldcount (not encoded) = 3]\n"
        "  r REAL [length = 3.0]\n"
        "    3 * 2^-1\n"
        "  d DATE [length (not encoded) = 1.7]\n"
        "    \"2020-01-02\"\n"
        "  c Contents Constraint [length = 1.0]\n"
        "    0x80\n"
        "  unknown SEQUENCE OF [count (not encoded) = 1]\n"
        "    OCTET STRING [length = 1.0]\n"
        "      0x05\n"
        "Total encoded length = 13.0\n";
    PerWorld world(type, true, {.flags = DEBUGPDU, .relaySafe = true});
    world->internalFlags |= 0x20;  // contained values stay encoded
    std::string value;
    EXPECT_EQ(printed(world, [&] { value = world.decode(type, encoding); }), lines);
    EXPECT_EQ(printed(world, [&] { EXPECT_EQ(world.encode(type, value), encoding); }), lines);
}

TEST(Traces, EndWithTheValueThatFaulted) {
    const Type type = octets();
    PerWorld world(type, true, {.flags = DEBUGPDU | TRAPPING});
    void* const value = world.make(type, "'0102'H");
    store(world.ref(type, value).data(), uintptr_t{8});
    DataBuffer output{};
    const std::string trace = printed(world, [&] { EXPECT_EQ(zeqEncode(world, 1, value, &output), 14); });
    EXPECT_TRUE(trace.ends_with("OCTET STRING [encode/decode error]\n")) << trace;
}

TEST(Traces, NumberFragments) {
    const Type type = octets();
    PerWorld world(type, true, {.flags = DEBUGPDU});
    world->lineWidth = 4;
    const std::string lines =
        "OCTET STRING [length = 16384.0 fragment = 1]\n  0xabab ...\n"
        "OCTET STRING [length = 1.0 fragment = 2]\n  0xab\nTotal encoded length = 16387.0\n";
    std::string encoding;
    EXPECT_EQ(printed(world, [&] { encoding = world.encode(type, "'" + repeated("AB", 16385) + "'H"); }),
              lines);
    EXPECT_EQ(printed(world, [&] { world.decode(type, encoding); }), lines);
}

}  // namespace
}  // namespace qorvun::test
