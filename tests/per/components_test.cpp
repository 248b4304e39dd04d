// SEQUENCE and CHOICE with their extensions, lists, open types and contained values.
#include "per/per_cases.h"
#include "qorvun/link.h"
#include "qorvun/variables.h"
#include "support/printed.h"

namespace qorvun::test {
namespace {

const Setting kRelaying{.relaySafe = true};

// What a world that doesn't know all of a message sends on.
std::string relayed(PerWorld& world, const Type& type, const std::string& encoding) {
    const std::string value = world.decode(type, encoding);
    return world.code() ? value : world.encode(type, value);
}

TEST(Components, KeepTheirBitWhenTheyAreRemoved) {
    const Type type = sequence(
        "S", {{"gone", boolean(), obsolete}, {"a", integer(0, 7).pointer(), optional}, {"b", boolean()}});
    const Type pick = choice("C", {{"gone", null(), obsolete}, {"a", boolean()}});
    expect_both_ways({{type, "{a 3, b TRUE}", "5C"}, {type, "{b TRUE}", "20"}, {pick, "a : TRUE", "C0"}});
    expect_decodings({{type, "80", "D0121S: Encoding contains a value for a removed field: \"gone\""},
                      {pick, "00", "D0121S"}});
}

TEST(Components, HaveUpTo800Flags) {
    const auto with = [](size_t count, const Property& property) {
        std::vector<Member> members;
        for (size_t i = 0; i < count; ++i)
            members.push_back({"f" + std::to_string(i), boolean(), optional, property});
        return sequence("S", members);
    };
    expect_both_ways({{with(800, optional), "{f799 TRUE}", repeated("00", 99) + "01 80"},
                      {with(65, addition), "{f64 TRUE}", "C0 41" + repeated("00", 8) + "80 01 80",
                       "D0 40" + repeated("00", 7) + "20 30 00"}});
    expect_encodings({{with(801, optional), "{}", "E0029E"},
                      {with(801, addition), "{}", "E0032E"},
                      {with(801, in_group(1)), "{f0 TRUE}", "E0093E"}});
    expect_decodings(
        {{with(801, optional), repeated("00", 101), "D0029E"}, {with(1, addition), "C0 83 21", "D0032E"}});
}

TEST(Components, ThatEqualTheirDefaultAreLeftOutWhenAskedFor) {
    const Type inner = sequence("I", {{"x", boolean()}});
    const Type type =
        sequence("S", {{"a", integer(0, 7), default_("5")}, {"b", inner, default_("{x TRUE}")}});
    const Type grouped = sequence(
        "G", {{"a", boolean()}, {"b", integer(), default_("5"), in_group(1)}, {"c", boolean(), in_group(1)}});
    const std::string value = "{a 5, b {x TRUE}}";
    expect_encodings({{type, value, "EC"},
                      {type, value, "60", {.flags = STRICT_PER_ENCODING_OF_DEFAULT_VALUES}},
                      {type, value, "00", kCanonical}});
    expect_decodings({{type, "00", "{}", kCanonical}, {type, "EC", "D0037E", kCanonical}});
    expect_both_ways({{grouped, "{a TRUE, b 5, c TRUE}", "C0 40 01 40", "C0 40 50 00", "{a TRUE, c TRUE}"}},
                     kCanonical);
}

TEST(Components, AFixedIdentificationDoesNotTravel) {
    const Type syntaxes = sequence("", {{"abstract", oid()}, {"transfer", oid()}});
    const std::string identification = "syntaxes : {abstract {1 2}, transfer {2 1}}";
    const Member stored{"identification", choice("", {{"syntaxes", syntaxes}, {"fixed", null()}}),
                        Property{.defaultText = identification}};
    expect_both_ways({{embedded_pdv({stored, {"data-value", octets()}}).flags(ZEQ_TYPE_FIXED_IDENTIFICATION),
                       "{identification " + identification + ", data-value 'AB'H}", "01 AB"}});
}

TEST(Additions, NeedTheMandatoryOnesBeforeThem) {
    const Type type = sequence(
        "S",
        {{"a", boolean(), addition}, {"b", boolean(), in_group(1)}, {"c", boolean(), optional, in_group(1)}});
    const Type loose = sequence("L", {{"a", boolean(), optional, in_group(1)}});
    expect_both_ways({{type, "{}", "00"}, {type, "{a TRUE}", "81 80 01 80", "81 80 60 00"}});
    expect_encodings(
        {{type, "{b TRUE}", "E0088E: Mandatory extension field is not present: \"a\""},
         {type, "{a TRUE, c TRUE}", "E0095S: Mandatory field is not present in extension group: \"b\""}});
    expect_decodings({{type, "80 80 01 80", "{a TRUE}"},                         // an older sender
                      {type, "82 E0 01 80 01 40 02 AA BB", "{a TRUE, b TRUE}"},  // a newer one
                      {type, "81 40 01 40", "D0088E"},
                      {type, "82 A0 01 80 01 00", "D0088E"},
                      {type, "80 00", "{}"},
                      {type, "80 00", "D0037E", kStrict},
                      {loose, "80 80 01 00", "{}"},
                      {loose, "80 80 01 00", "D0037E", kShortest}});
}

TEST(Additions, FillTheirOpenType) {
    const Type type = sequence("S", {{"a", integer(0, 511), addition}});
    const Type nothing = sequence("N", {{"a", sequence("E", {}), addition}, {"b", null(), addition}});
    expect_decodings({{type, "80 80 01 00 05", "D0037E"},
                      {type, "80 80 03 00 05 00", "D0037E"},
                      {type, "80 80 03 00 05 00", "{a 5}", kRelaxed},
                      {type, "80 80 03 00 05", "D0081S"},
                      {type, "80 81 01 40 7F", "{a 5}", kShortest, false},
                      {type, "80 81 01 40 80", "D0263E", kShortest, false}});
    expect_both_ways({{nothing, "{a {}, b NULL}", "81 C0 01 00 01 00", "81 C0 40 00 40 00"}});
    expect_both_ways({{nothing, "{a {}, b NULL}", "81 C0 00 01 00", "81 C0 00 40 00"}},
                     {.compatibility = 0x10});
}

TEST(Additions, GetTheLengthThatTheyTurnOutToNeed) {
    const Type type = sequence("S", {{"a", boolean()}, {"b", octets(), addition}});
    const auto value = [](size_t octets) { return "{a TRUE, b '" + repeated("FF", octets) + "'H}"; };
    expect_both_ways(
        {{type, value(126), "C0 40 7F 7E" + repeated("FF", 126), "C0 5F DF BF" + repeated("FF", 125) + "C0"},
         {type, value(127), "C0 40 80 80 7F" + repeated("FF", 127),
          "C0 60 20 1F" + repeated("FF", 127) + "C0"}});
}

// The same octets as an OCTET STRING are the yardstick: its lengths are written before its contents.
TEST(Additions, InsideOfEachOtherTravelInFragments) {
    const auto around = [](const Type& inner) {
        return sequence("", {{"a", boolean()}, {"b", inner, addition}});
    };
    const Type core = sequence("", {{"s", octets()}, {"n", integer().width(8)}});
    const Type two = around(around(core)), three = around(two);
    const Type plain = sequence("", {{"head", bits().size(10)}, {"b", octets()}});
    for (const size_t size : {16360, 16372, 16376, 16378, 16384, 65510, 65519, 65522, 65536, 150000}) {
        std::string octets;
        for (size_t i = 0; i < size; ++i)
            octets += "0123456789ABCDEF"[i % 13], octets += "0123456789ABCDEF"[i % 11];
        const std::string inner = "{a TRUE, b {a TRUE, b {s '" + octets + "'H, n -1234567890123}}}";
        const std::string value = "{a TRUE, b " + inner + "}";
        for (const bool aligned : {true, false}) {
            SCOPED_TRACE(size);
            PerWorld world(three, aligned,
                           {.flags = STRICT_ENCODING_DECODING_RULES, .otherPdus = {two, plain}});
            std::string contents = world.encode(two, inner);
            std::erase(contents, ' ');
            const std::string encoding = world.encode(three, value);
            EXPECT_TRUE(encoding == world.encode(plain, "{head '1100000001'B, b '" + contents + "'H}"));
            EXPECT_TRUE(world.decode(three, encoding) == value);
            world.expect_exact_room(three, value, hex(encoding));
        }
    }
}

TEST(Additions, ThatAreUnknownAreRelayed) {
    const Type type = sequence("S", {{"a", boolean()}, {"b", boolean(), addition}});
    const Type pick = choice("C", {{"a", boolean()}, {"b", null(), addition}});
    expect_both_ways({{type, "{a TRUE, b TRUE}", "C0 40 01 80", "C0 40 60 00"}}, kRelaying);
    PerWorld world(type, true, {.relaySafe = true, .otherPdus = {pick}});
    EXPECT_EQ(relayed(world, type, "C1 50 01 80 01 05"), "C1 50 01 80 01 05");
    EXPECT_EQ(relayed(world, pick, "85 02 AA BB"), "85 02 AA BB");
    EXPECT_EQ(relayed(world, pick, "85 00").substr(0, 6), "D0037E");

    const std::string kept = world.decode(type, "C1 50 01 80 01 05");
    std::string twoBits = kept;
    twoBits.replace(kept.find("'01'B"), 5, "'11'B");
    EXPECT_EQ(world.encode(type, twoBits).substr(0, 6), "E0037E");
    expect_lack_of_memory_survived(world, type, kept);
}

TEST(Choices, CheckTheirIndex) {
    const Type three = choice("C", {{"a", null()}, {"b", null()}, {"c", boolean()}}).automatic_tags();
    const Type open = choice("O", {{"a", null()}, {"b", boolean(), addition}}).automatic_tags();
    const Type followed = sequence("S", {{"c", open}, {"n", integer(0, 255)}});
    expect_both_ways({{three, "c : TRUE", "A0"}, {open, "b : TRUE", "80 01 80"}});
    expect_encodings({{three, "NONE", "E0009S"}});
    expect_decodings({{three, "C0", "D0009S: Out-of-range CHOICE selector: 4"},
                      {followed, "81 01 AA 07", "{c NONE, n 7}"},
                      {followed, "C0 08 FF FF FF FF FF FF FF FF 01 AA 07", "{c NONE, n 7}"}});
}

TEST(Lists, HaveACountByTheirSize) {
    const Type list = sequence_of(boolean());
    expect_both_ways({{list.size(2), "{TRUE, FALSE}", "80"},
                      {list.size(0, 3), "{TRUE, TRUE, TRUE}", "F8"},
                      {list.size(0, 65535), "{TRUE}", "00 01 80"},
                      {list.size(1, 65536), "{TRUE}", "01 80"},
                      {list.size(1, 2).extensible(), "{TRUE, TRUE, TRUE}", "80 03 E0", "81 F0"}});
    expect_encodings({{list.size(2), "{TRUE}", "E0063S"}, {list.size_at_least(2), "{TRUE}", "E0063S"}});
    expect_decodings({{list.size(0, 2), "F8", "D0063S"},
                      {list.size(1, 2).extensible(), "80 01 80", "D0063S", kStrict},
                      {sequence_of(integer()), "C0 01 01 05", "{5}", kRelaxed},  // a fragment of none first
                      {sequence_of(integer()), "C0 01 01 05", "{5}", kRelaxed, false},
                      {after_a_bit(list.stored(Store::Inline).size(1, 2).extensible()), "C0 03 E0", "D0063S"},
                      {sequence_of(integer(0, 2)), "02 30",
                       "D0062S: Value range constraint violated, value = 3; check element #2"}});
}

TEST(Lists, OfNothingAreCapped) {
    for (const Type& type : {sequence_of(null()), sequence_of(sequence_of(null()).size(65535))}) {
        PerWorld world(type, true);
        CountingMemory::take_peak();
        EXPECT_EQ(world.decode(type, repeated("C4", 1000)).substr(0, 6), "D0063S");
        EXPECT_LT(CountingMemory::take_peak(), 8'000'000u);
    }
}

TEST(Lists, NeedNoRoomForTheElementsThatTheyDrop) {
    const Type strings = sequence_of(octets(Store::Inline).size(0, 60'000).pointer());
    const Type firstOnly = sequence_of(strings).named(std::string("\x01\x01") + "FirstOnly");
    PerWorld world(firstOnly, true);
    static UserFunctionTable numbers[] = {nullptr, reinterpret_cast<UserFunctionTable>(1)};
    zeqInitUserFunctions(world, numbers);
    std::vector<uint8_t> octets = hex("03 00 7F" + repeated(" 00 01 AB", 127) + " 01 00 00");

    alignas(8) uint8_t buffer[32];
    for (void* value : {static_cast<void*>(buffer), static_cast<void*>(nullptr)}) {
        if (!value) world->decodingFlags |= RESTRAIN;
        DataBuffer input{octets.size(), octets.data()};
        int pdunum = world.pdu(firstOnly);
        zeqSetDecodingLength(world, sizeof buffer);
        CountingMemory::take_peak();
        ASSERT_EQ(zeqDecode(world, &pdunum, &input, &value), 0) << world.message();
        EXPECT_LT(CountingMemory::take_peak(), 100'000u);
        EXPECT_EQ(world.text_of(firstOnly, value), "{{}}");
        EXPECT_EQ(zeqGetDecodingLength(world), sizeof buffer);
        if (value != buffer) world.release(firstOnly, value);
    }
}

TEST(Lists, NestOnlySoDeep) {
    const Type node = sequence("Node", {{"next", ref("Node").pointer(), optional}});
    expect_decodings({{node, repeated("FF", 1000), "D0185E"}});
}

class OpenTypes : public testing::Test {
protected:
    const Type id = integer().width(8).range(0, (int64_t{1} << 40) - 1).named("Id"),
               data = octets().named("Data");
    const std::shared_ptr<const ObjectSet> set =
        object_set(object_class({{"id", integer(0, 65535), unique}, {"type", type_field()}}),
                   {"{id 10, type Id}", "{id 38, type Data}"}, true);
    Type value() const { return open_type().selected_by({set, "type", "id", "id"}); }
    const Setting automatic{.flags = AUTOMATIC_ENCDEC, .otherPdus = {id, data}};

    const Type element = sequence("Ie", {{"id", integer(0, 65535)},
                                         {"criticality", enumerated({{"x", 0}, {"y", 1}, {"z", 2}})},
                                         {"value", value()}});
    const Type message = sequence("Message", {{"ies", sequence_of(element).size(0, 65535)}}).extensible();
    const Type waiting =
        sequence("Waiting", {{"value", value().pointer(), optional}, {"id", integer(0, 65535)}});
};

TEST_F(OpenTypes, AreCodedInPlace) {
    const std::string value =
        "{ies {{id 10, criticality x, value Id : 1}, {id 38, criticality y, value Data : '7E00'H}}}";
    expect_both_ways({{message, value, "00 00 02 00 0A 00 02 00 01 00 26 40 03 02 7E 00",
                       "00 01 00 05 00 A0 00 00 00 00 20 04 C8 18 13 F0 00"},
                      {element, "{id 39, criticality y, value '027E00'H}", "00 27 40 03 02 7E 00",
                       "00 27 40 C0 9F 80 00"}},
                     automatic);
    expect_encodings(
        {{message, value, "E0141E", {.otherPdus = {id, data}}},
         {element, "{id 10, criticality x, value Id : -1}",
          "E0062S: Value range constraint violated, value = -1; check field 'value' (type: Id)", automatic}});
    expect_decodings({{element, "00 0A 00 00", "D0090E", automatic},
                      {element, "00 0A 00 03 00 01 00", "D0037E", automatic}});

    PerWorld world(message, true, automatic);
    world.encode(message, value);
    expect_lack_of_memory_survived(world, message, value);
}

TEST_F(OpenTypes, ThatWaitAreFoundInAListThatGrew) {
    const Type list = sequence_of(waiting);
    const std::string value = "{{value Id : 7, id 10}" + repeated(", {id 1}", 16384) + "}";
    for (const bool aligned : {true, false}) {
        PerWorld world(list, aligned, automatic);
        const std::string encoding = world.encode(list, value);
        EXPECT_EQ(encoding.substr(0, 2), "C1");
        EXPECT_TRUE(world.decode(list, encoding) == value);
    }
}

TEST_F(OpenTypes, AreSelectedByAdditionsToo) {
    const Type type = sequence("Later", {{"id", integer(0, 65535), addition}, {"value", value(), addition}});
    expect_both_ways(
        {{type, "{id 38, value Data : ''H}", "81 C0 02 00 26 02 01 00", "81 C0 80 09 80 80 40 00"}},
        automatic);
}

TEST_F(OpenTypes, OfDroppedElementsLeaveNothing) {
    const Type whole = sequence_of(waiting), truncated = whole.named(std::string("\x01\x01") + "Short");
    PerWorld world(truncated, true, {.flags = AUTOMATIC_ENCDEC, .otherPdus = {id, data, whole}});
    static UserFunctionTable numbers[] = {nullptr, reinterpret_cast<UserFunctionTable>(2)};
    zeqInitUserFunctions(world, numbers);
    const std::string item = "{value Data : '01'H, id 38}";
    const std::string encoding = world.encode(whole, "{" + item + repeated(", " + item, 4) + "}");
    EXPECT_EQ(world.decode(truncated, encoding), "{" + item + ", " + item + "}");

    world->decodingFlags |= DEBUGPDU;
    const std::string trace = printed(world, [&] { world.decode(truncated, encoding); });
    EXPECT_NE(trace.find("38\n" + repeated("  *SKIPPED*\n    <skipped>\n", 3) + "Data OCTET STRING"),
              std::string::npos)
        << trace;
    EXPECT_TRUE(trace.ends_with("Total encoded length = 31.0\n")) << trace;
}

TEST(ContainedValues, KeepTheirPadBitsUnderAligned) {
    expect_both_ways(
        {{containing(boolean(), kNone, bits()), "CONTAINING TRUE", "08 80", "01 80"},
         {containing(null(), kNone, bits()), "CONTAINING NULL", "08 00", "01 00"},
         {containing(boolean(), ZEQ_PER_ALIGNED, bits()), "CONTAINING TRUE", "08 80"},
         {after_a_bit(containing(ia5())), R"({a TRUE, b CONTAINING "A"})", "80 02 01 41", "81 00 C1 00"}});
    expect_decodings({{containing(boolean()), "00", "D0260E"},
                      {containing(boolean()), "02 80 00", "CONTAINING TRUE"},
                      {containing(boolean()), "02 80 00", "D0355S", kStrict}});
}

TEST(ContainedValues, CanBeDecodedByAHookThroughTheEntryForOpenTypes) {
    const Type type = containing(integer(0, 65535), ZEQ_PER_UNALIGNED);
    TestWorld world({type}, {.links = {zeqLinkBer, link_per}});
    world.use(ZEQ_BER);
    static uint64_t taken, left;
    UserHookTable hooks{};
    hooks.decode = [](ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value) {
        auto address = reinterpret_cast<uint64_t>(input->value);
        left = input->length;
        const int code = zeqPerDecodeOpenTypeFp(record, pdunum, &address, &left, value, 0);
        taken = address - reinterpret_cast<uint64_t>(input->value);
        return code;
    };
    world->userHookTable = &hooks;
    EXPECT_EQ(world.decode(type, "04 03 01 02 FF"), "CONTAINING 258");
    EXPECT_EQ(taken, 2u);
    EXPECT_EQ(left, 1u);
}

}  // namespace
}  // namespace qorvun::test
