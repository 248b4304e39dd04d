// The call as a whole: its PDU, its input, its messages, and what every codec must stand.
#include "ber/personnel_record.h"
#include "exer/documents.h"

namespace qorvun::test {
namespace {

// The root is matched behind a byte order mark, an XML declaration and a comment, and the line
// breaks that the helpers put between elements must not count as content.
TEST(ExerDecode, TypesWithoutInstructionsReadBasicXer) {
    const auto name = [](const std::string& given, const std::string& initial, const std::string& family) {
        return "\n <givenName>" + given + "</givenName>\n <initial>" + initial + "</initial>\n <familyName>" +
               family + "</familyName>\n";
    };
    const auto child = [](const std::string& itsName, const std::string& date) {
        return "<ChildInformation><name>" + itsName + "</name><dateOfBirth>" + date +
               "</dateOfBirth></ChildInformation>\n";
    };
    // X.693 Annex A.
    expect_values(
        {{kRecord,
          "\xEF\xBB\xBF<?xml version='1.0' encoding='UTF-8'?>\n<!-- - -->\n<PersonnelRecord><name>" +
              name("John", "P", "Smith") +
              "</name><title>Director</title><number>51</number><dateOfHire>19710917</"
              "dateOfHire><nameOfSpouse>" +
              name("Mary", "T", "Smith") + "</nameOfSpouse><children>" +
              child(name("Ralph", "T", "Smith"), "19571111") +
              child(name("Susan", "B", "Jones"), "19590717") + "</children></PersonnelRecord>",
          kRecordValue}});
}

// PDU numbers follow the order of the types given to ExerWorld: plain is 1, spaced is 2. Both
// elements are called A, so the namespace alone tells the first document (2) from the second (1).
// No type is called B, so the third call fails and sets the number to 0.
TEST(ExerDecode, DocumentsInOneBufferTellTheirPdus) {
    const Type plain = integer().named("A"), spaced = null().named("A").in_namespace("urn:a", "a");
    for (const uint32_t rootFlags : {ZEQ_EXER_SCAN_FOR_ROOTS, 0u}) {
        ExerWorld world({plain, spaced}, {.rootFlags = rootFlags});
        // With this flag zeqDecode moves input behind the document it has read, so the loop can
        // pass the same buffer three times.
        zeqSetPresetDecFlags(world, PRESET_ADVANCE_INPUT);
        std::string text = "<A xmlns='urn:a'/>\n<?xml version='1.0'?><A>5</A> <B/>";
        DataBuffer input{text.size(), text.data()};
        for (const int expected : {2, 1, 0}) {
            int pdunum = 0;
            void* value = nullptr;
            EXPECT_EQ(zeqDecode(world, &pdunum, &input, &value), expected ? 0 : ZEQ_BAD_INPUT);
            EXPECT_EQ(pdunum, expected);
            // The number that the call found tells zeqFreePDU which type to release. As value
            // starts out null, a call that sets nothing frees nothing.
            if (value) zeqFreePDU(world, pdunum, value);
        }
        EXPECT_TRUE(world.message().starts_with("D0152E"));
        // A refused document is not consumed: the five characters of " <B/>" are still there, the
        // leading blank included.
        EXPECT_EQ(input.length, sizeof " <B/>" - 1);
        // The world has the numbers 1 and 2, so 3 is refused for the number itself and not, as in
        // the loop, for the unread <B/>.
        int pdunum = 3;
        void* value = nullptr;
        EXPECT_EQ(zeqDecode(world, &pdunum, &input, &value), ZEQ_BAD_PDU_NUMBER);
    }
}

TEST(ExerDecode, NeedsATableWithNames) {
    const Type number = x(integer());
    // The world links Exer alone and has no flags set, and then even this plain document ends in
    // D0160E.
    TestWorld world({number}, {.links = {Exer{}}, .flags = 0});
    world.use(ZEQ_EXER);
    EXPECT_TRUE(world.decode(number, "<x>1</x>").starts_with("D0160E"));
}

TEST(ExerDecode, MessagesTellThePathAndThePosition) {
    const Type record =
        sequence("R", {{"l", sequence_of(sequence("", {{"k", integer().attribute()}})).element_named("i")}});
    ExerWorld world({record});
    // Keeps the part of the message that starts with "check"; adding 2 drops the semicolon and the
    // blank in front of it.
    const auto place = [&](const std::string& document) {
        const std::string message = world.decode(record, document);
        return message.substr(message.find("; check") + 2);
    };
    // Positions count from 1. In the third line, <i k='1 x'/>, the second value in the attribute
    // is the ninth character, and that is where the error is placed. Items of the list count from
    // 1 as well, so the bad one is element #2.
    EXPECT_EQ(place("<R><l>\n<i k='1'/>\n<i k='1 x'/></l></R>"),
              "check field 'k' (type: INTEGER) of element #2 (type: SEQUENCE) of field 'l' (type: "
              "SEQUENCE_OF) PDU #1 'R' at line 3 position 9.");
    // The list l has already ended when z turns up, so the message names l as the last field
    // before the trouble. Position 3 is the name z, behind the blank and the <.
    EXPECT_EQ(place("<R><l/>\n <z/></R>"),
              "check the data after field 'l' (type: SEQUENCE_OF) PDU #1 'R' at line 2 position 3.");
    // No field comes before z here, so the path consists of the PDU alone.
    EXPECT_EQ(place("<R><z/></R>"), "check PDU #1 'R' at line 1 position 5.");
}

TEST(ExerDecode, ChecksTheConstraintsOfPdusThatAskForIt) {
    const Type digit = x(integer(0, 9));
    ExerWorld world({digit});
    world.value(digit, "<x>10</x>");
    EXPECT_EQ(world.code(), ZEQ_CONSTRAINT_VIOLATED);
    // Clears the flag in the table that this world already uses. The same 10, outside 0..9, was
    // refused before and is taken from here on.
    world.table().exer().info(digit).flags2 &= ~ZEQ_EXER_CHECKED;
    EXPECT_EQ(world.value(digit, "<x>10</x>"), "10");
}

// Each would take minutes if one of them were compared with all before it.
TEST(ExerDecode, TakesManyOfEverything) {
    constexpr size_t kMany = 100'000;
    // The text w is no integer, so each word falls through i to the alternative s.
    const Type word = choice("", {{"i", integer()}, {"s", utf8()}}).use_union();
    const Type record = sequence("R", {{"t", sequence_of(utf8())},
                                       {"words", sequence_of(word).list().attribute()},
                                       {"any", sequence_of(utf8()).any_attributes()},
                                       {"v", sequence_of(any().untagged()).untagged()}})
                            .embed_values();
    // Each round declares one more prefix for the same namespace and adds one attribute under p0.
    // The attributes differ in their local names a0, a1 and so on; if two were alike, the document
    // would be refused for a repeated attribute.
    std::string attributes;
    for (size_t i = 0; i < kMany; ++i)
        attributes += " xmlns:p" + std::to_string(i) + "='urn:p' p0:a" + std::to_string(i) + "=''";
    ExerWorld world({record});
    void* value = nullptr;
    ASSERT_EQ(world.decode_to("<R words='" + repeated("w ", kMany) + "'" + attributes + ">" +
                                  repeated("<p7:e/>t", kMany) + "</R>",
                              value),
              0)
        << world.message();
    // Mixed content has one text more than it has elements: the empty one before the first
    // element, then a t behind each. So t counts 100,001 and the other lists 100,000. The
    // namespace declarations are not counted as attributes in any.
    for (const char* name : {"t", "words", "any", "v"})
        EXPECT_EQ(Elements(component_of(world.ref(record, value), name)).count(), kMany + (*name == 't'))
            << name;
    world.release(record, value);
}

TEST(ExerDecode, StandsCutDocumentsAndLackOfMemory) {
    const Type member =
        choice("", {{"i", integer(0, 9)}, {"b", boolean().modified()}, {"s", bmp()}}).use_union();
    const Type part =
        sequence("", {{"n", sequence("", {{"c", utf8(), optional}}).use_nil()}, {"q", qname()}}).untagged();
    const Type record = sequence("R", {{"t", sequence_of(utf8())},
                                       {"u", sequence_of(member).list().attribute()},
                                       {"any", sequence_of(utf8()).any_attributes()},
                                       {"first", integer().name_as("a"), optional},
                                       {"second", octets().base64().name_as("a"), optional},
                                       {"g", part},
                                       {"c", containing(integer().named("N"), ZEQ_BER)},
                                       {"d", utf8().default_for_empty(R"("d")")},
                                       {"e", utf8().any_element()}})
                            .embed_values()
                            .in_namespace("urn:r", "r");
    // The list t needs seven texts because six elements are written: second, n and q from the
    // untagged g, c, d and e. The absent first and the attributes u and any need none.
    const std::string value =
        R"({t {"1", "2", "<", "", "", "", ""}, u {i : 1, s : "12", b : TRUE}, any {"urn:x k='1'"}, )"
        R"(second 'FFFF'H, g {n {}, q {uri "urn:q", name "q"}}, c CONTAINING 5, d "d", e "<e>)" +
        repeated("e", 300) + "</e>\"}";
    ExerWorld world({record});
    const std::string document = world.encode(record, value);
    // In the list u, 1 fits i, but 12 lies outside 0..9 and is no boolean, so it must come back as
    // s. The full document has to decode before a refusal of its prefixes can prove anything.
    EXPECT_NE(world.decode(record, document).find(R"(u {i : 1, s : "12", b : TRUE})"), std::string::npos)
        << world.message();
    expect_prefixes_refused(world, record, document);
    expect_lack_of_memory_survived(world, record, value);
}

}  // namespace
}  // namespace qorvun::test
