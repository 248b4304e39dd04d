// Whole calls: the prolog, the root element, tags, messages, traces, functions of the application,
// conversions.
#include "ber/personnel_record.h"
#include "qorvun/user_encoding.h"
#include "support/printed.h"
#include "xer/xer_cases.h"

namespace qorvun::test {
namespace {

// Canonical decoding refuses a document that begins with this, with D0166E below, so
// kRecordDocument carries no declaration and the same text can serve both rules.
const std::string kDeclaration = R"(<?xml version="1.0" encoding="UTF-8"?>)";

// Gives the three components without an element around them, because the record puts them once
// inside nameOfSpouse and otherwise inside name.
std::string name(const char* given, const char* initial, const char* family) {
    return std::string("<givenName>") + given + "</givenName><initial>" + initial + "</initial><familyName>" +
           family + "</familyName>";
}

// X.693 Annex A, with the components of its SETs in the canonical order.
const std::string kRecordDocument =
    "<PersonnelRecord><name>" + name("John", "P", "Smith") +
    "</name><number>51</number><title>Director</title><dateOfHire>19710917</dateOfHire><nameOfSpouse>" +
    name("Mary", "T", "Smith") + "</nameOfSpouse><children><ChildInformation><name>" +
    name("Ralph", "T", "Smith") +
    "</name><dateOfBirth>19571111</dateOfBirth></ChildInformation><ChildInformation><name>" +
    name("Susan", "B", "Jones") +
    "</name><dateOfBirth>19590717</dateOfBirth></ChildInformation></children></PersonnelRecord>";

// The bare document is compared under XER first. Once a DTD, a stylesheet and indentation are set
// the text is no longer the same, so only the value that comes back is compared. Under the
// canonical rules the bare document is expected again, although nothing here takes the DTD or the
// stylesheet back.
TEST(XerDocument, ThePersonnelRecord) {
    // Pins the length of the literal put together above, so that a slip in it shows here and not
    // as a puzzling difference in the comparisons.
    ASSERT_EQ(kRecordDocument.size(), 653u);
    XerWorld world({kRecord});
    world.expect_both_ways(kRecord, kRecordValue, kRecordDocument);
    zeqSetXmlDTD(world, "PersonnelRecord", "p.dtd", 1);
    zeqSetXmlStylesheet(world, "p.xsl");
    world.indent();
    EXPECT_EQ(world.decode(kRecord, world.encode(kRecord, kRecordValue)), kRecordValue);
    // With the declaration flag cleared the output still has to start with the declaration, since
    // a DTD is set. The complement is taken in 64 bits: taken on a 32-bit unsigned constant it
    // would also clear the upper half of a 64-bit field.
    world->encodingFlags &= ~uint64_t{_XML_DECLARATION};
    EXPECT_TRUE(world.encode(kRecord, kRecordValue).starts_with(kDeclaration + "\n<!DOCTYPE"));
    world.use(ZEQ_CXER);
    world.expect_both_ways(kRecord, kRecordValue, kRecordDocument);
}

// Runs one value of many kinds, and the personnel record, through failing allocations and cut
// input. The type is extensible so that an element it doesn't know can be put into the document
// later without making it an error.
TEST(XerDocument, StandsTheTrials) {
    const Type number = integer().named("N");
    const Type mixed =
        sequence("M", {{"text", utf8()},
                       {"wide", bmp()},
                       {"huge", integer(Store::Huge)},
                       {"real", real(Store::Mixed)},
                       {"oid", oid(Store::Linked)},
                       {"time", generalized_time()},
                       {"bits", bits()},
                       {"set", set_of(choice("C", {{"b", boolean()}, {"o", octets()}}), Store::Linked)},
                       {"any", any()},
                       {"fixed", fixed_open_type(number)},
                       {"xml", containing(number)},
                       {"ber", containing(number, ZEQ_BER)}})
            .extensible();
    // The text holds a two-byte character, one that must be escaped and a control character that
    // is written as an element. Nine bits leave the last octet partly used. The octets of any and
    // fixed are themselves XML, while xml and ber are given as decoded numbers.
    const std::string value =
        "{text \"\xC3\xA9<\x01\", wide \"\xE2\x82\xAC\", huge -5, real 1.5E0, oid {1 2 3}, time "
        "\"20181214101500Z\", "
        "bits '101000001'B, set {b : TRUE, o : '0102030405'H}, any " +
        octets_of_text("<A>1</A>") + ", fixed " + octets_of_text("<N>5</N>") +
        ", xml CONTAINING 6, ber CONTAINING 7}";
    for (const uint32_t rules : {ZEQ_XER, ZEQ_CXER}) {
        XerWorld world({mixed, kRecord}, rules, true);
        world->encodingFlags &= ~uint64_t{_XML_DECLARATION | COMPACT_XER_ENCODING};
        expect_lack_of_memory_survived(world, mixed, value);
        expect_lack_of_memory_survived(world, kRecord, kRecordValue);
        std::string document = world.encode(mixed, value);
        ASSERT_EQ(world.decode(mixed, document), value);
        // The last '<' opens the end tag of the root, so the addition becomes the last thing
        // inside it: a comment, a processing instruction and an unknown element with a child and a
        // CDATA section. The canonical rules refuse comments, so their document stays as it was
        // encoded.
        if (rules == ZEQ_XER) document.insert(document.rfind('<'), "<!-- c --><?p?><x><y/><![CDATA[z]]></x>");
        // Only the absence of an error is asked for, because the value may now carry the unknown
        // element and need not equal the one above.
        ASSERT_FALSE(world.decode(mixed, document).starts_with("D0"));
        expect_prefixes_refused(world, mixed, document);
        // Cuts the document at each length from one byte up to one short of the whole. Wherever
        // the cut falls, in a tag, a reference or a character of several bytes, the answer has to
        // be D0081S and not a complaint about the syntax of the part that was read.
        for (size_t size = 1; size < document.size(); ++size)
            EXPECT_TRUE(gives(world, world.decode(mixed, document.substr(0, size)), "D0081S"))
                << document.substr(0, size);
    }
}

// With a buffer supplied by the caller the encoder needs no byte beyond the document, not even for
// a terminator: 653 bytes succeed, and 652 make the call return 1.
TEST(XerDocument, FitsABufferOfExactlyItsSize) {
    XerWorld world({kRecord});
    void* const value = world.make(kRecord, kRecordValue);
    std::string room(kRecordDocument.size(), 0);
    DataBuffer output{room.size(), room.data()};
    EXPECT_EQ(zeqEncode(world, 1, value, &output), 0);
    EXPECT_EQ(room, kRecordDocument);
    // Both members are set again, so the second call doesn't depend on what the first one left in
    // them.
    output = {room.size() - 1, room.data()};
    EXPECT_EQ(zeqEncode(world, 1, value, &output), 1);
}

// Each row changes one detail of a tiny document, so that the code in its last column belongs to
// that detail. D0149E and D0170E stand for faults in the prolog, D0151E and D0153E for names that
// don't match, D0166E to D0169E for the form of a tag.
TEST(XerDocument, PrologAndTags) {
    const Type n = null().named("N");
    // A tag name may have 255 characters. The last two rows of the table try exactly that length
    // and then 256, where the message has to tell the length found.
    const Type longest = null().named(repeated("n", 255));
    // The internal subset in the DOCTYPE row holds a '>' in a quoted entity, an apostrophe and a
    // '>' in a comment and a lone apostrophe in a processing instruction. A search for the next
    // '>' or the next quote would end too early in it.
    expect_decoded({
        {n, " \n" + kDeclaration + "\n<!-- c --><N/>", "NULL"},
        {n, "<?xml\tversion=\"1.0\"\n encoding=\"UTF-8\" ?><N/>", "NULL"},
        {n, "<?xml version='1.0' encoding='UTF-8'?><N/>", "D0149E"},
        {n, "<?xml version=\"1.0\"?><N/>", "D0149E"},
        {n, "<!----><!DOCTYPE N [<!ENTITY a \">\"><!-- ' > --><?p ' ?>]><N/>", "NULL"},
        {n, "<!-- c ---><N/>", "D0170E"},
        {n, "<!- c --><N/>", "D0170E"},
        {n, "\xEF\xBB\xBF<N/>", "D0149E"},
        {n, "<M/>", "D0151E"},
        {n, "<N></M>", "D0153E"},
        {n, "<N a=\"1\"/>", "D0167E"},
        {n, "<N/ >", "D0167E"},
        {n, "<N></N/>", "D0167E"},
        {n, "<_N/>", "D0166E"},
        {n, "<N-/>", "D0168E"},
        {longest, "<" + repeated("n", 255) + "></" + repeated("n", 255) + ">", "NULL"},
        {longest, "<" + repeated("n", 256) + "/>", "D0169E: XML tag name too long, length of name = 256"},
    });
    // The canonical rules leave no freedom around the element: a declaration, a comment, a leading
    // space and a space inside the tag, the first three of which pass above, are each refused.
    expect_decoded({{n, kDeclaration + "<N/>", "D0166E"},
                    {n, "<!--c--><N/>", "0174E XML prolog"},
                    {n, " <N/>", "0174E whitespace"},
                    {n, "<N />", "D0167E"}},
                   ZEQ_CXER);
}

// A PDU number of 0 asks the decoder to find the type by the name of the root element. The type
// without a name is found by its built-in one, OCTET_STRING.
TEST(XerDocument, TheRootElementTellsThePdu) {
    const Type own = integer().named("\x10\x10\x01Own"), other = boolean().named("Chosen"), plain = octets();
    // Entry 1 holds characters in place of a function. They give the first type a second name:
    // both Own and Chosen lead to PDU 1, even though PDU 2 is itself named Chosen.
    UserFunctionTable table[] = {nullptr, reinterpret_cast<UserFunctionTable>(const_cast<char*>("Chosen"))};
    for (const bool mayFind : {true, false}) {
        // The two worlds differ in the bit 0x40 alone. Without it each search by name ends with
        // D0152E, also for names that exist.
        TestWorld world({own, other, plain}, {.links = {link_xer}, .builtFor = mayFind ? 0x70u : 0x30u});
        zeqInitUserFunctions(world, table);
        world.use(ZEQ_XER);
        // Gives the PDU found and the number of bytes read, or the first six characters of the
        // message. The document is taken by value because the buffer needs characters that may be
        // written to.
        const auto found = [&](std::string document, int pdu = 0) {
            DataBuffer input{document.size(), document.data()};
            void* value = nullptr;
            if (zeqDecode(world, &pdu, &input, &value)) return world.message().substr(0, 6);
            zeqFreePDU(world, pdu, value);
            return std::to_string(pdu) + " of " + std::to_string(zeqGetBytesReadByDecoder(world));
        };
        // Reading stops behind the root element: its tag has 15 characters, and neither the space
        // nor the element that follows is counted or refused.
        EXPECT_EQ(found("<OCTET_STRING/> <next/>"), mayFind ? "3 of 15" : "D0152E");
        EXPECT_EQ(found("<Chosen>1</Chosen>"), mayFind ? "1 of 18" : "D0152E");
        EXPECT_EQ(found("<Own>1</Own>"), mayFind ? "1 of 12" : "D0152E");
        EXPECT_EQ(found("<Nobody/>"), "D0152E");
        // A number other than 0 is taken as it is, and 4 lies beyond the three types of this
        // world, so the name is of no help.
        EXPECT_EQ(found("<Own>1</Own>", 4), "D0003S");
        EXPECT_EQ(_zeq_dx_is_basic_type(world, 1), 0);
        EXPECT_EQ(_zeq_dx_is_basic_type(world, 3), 1);
    }
}

// Tags are made from the names of components, and here the component has none. Both directions
// must report it, the encoder by returning 10 with the message E0160E.
TEST(XerDocument, NeedsATableWithNames) {
    const Type type = sequence("S", {{"", integer()}});
    TestWorld world({type}, {.links = {link_xer}, .flags = 0});
    world.use(ZEQ_XER);
    EXPECT_TRUE(gives(world, world.decode(type, "<S><a>1</a></S>"), "D0160E"));
    // The SEQUENCE has one mandatory INTEGER and nothing else, so the address of an int can stand
    // for the address of the whole value.
    int value = 1;
    DataBuffer output{};
    EXPECT_EQ(zeqEncode(world, 1, &value, &output), 10);
    EXPECT_TRUE(world.message().starts_with("E0160E"));
}

// N refers to itself through an optional pointer, which allows a document of any depth. The limit
// is 64 levels, and the 65th is answered with code 109.
TEST(XerDocument, NestsToTheLimit) {
    const Type node = sequence("N", {{"n", ref("N").pointer(), optional}});
    XerWorld world({node});
    // The outer N is a level too, hence one n fewer than there are levels. The argument must be at
    // least 1, as 0 would wrap around in the unsigned subtraction.
    const auto nested = [](size_t levels) {
        return "<N>" + repeated("<n>", levels - 1) + repeated("</n>", levels - 1) + "</N>";
    };
    world.decode(node, nested(64));
    EXPECT_EQ(world.code(), 0);
    world.decode(node, nested(65));
    EXPECT_EQ(world.code(), 109);
}

TEST(XerDocument, MessagesTellPathLineAndPosition) {
    const Type type = sequence(
        "S", {{"a", integer().width(1)}, {"l", sequence_of(octets().size(0, 1)).element_named("e")}});
    // Lines and positions count from 1 and tell how far reading has come. In the second row that
    // is the last character of the end tag, since only there is it certain that l is missing. In
    // the third, 21 characters precede the value, and position 25 is its last digit.
    expect_decoded({
        {type, "<S>\n<a>x</a></S>",
         "D0155E: Expecting XML value of type 'INTEGER'; check field 'a' (type: INTEGER) PDU #1 'S' at "
         "line 2 position 4."},
        {type, "<S><a>1</a>\n\n</S>",
         "D0049E: Field omitted: \"l\"; check field 'l' (type: SEQUENCE_OF) PDU #1 'S' at line 3 position "
         "4."},
        {type, "<S><a>1</a><l><e/><e>0102</e></l></S>",
         "D0063S: Size constraint violated, length of value = 2; check element #2 (type: OCTET_STRING) of "
         "field 'l' "
         "(type: SEQUENCE_OF) PDU #1 'S' at line 1 position 25."},
    });
    // An encoder has no input to point at, so its message ends with the path, and the path gives
    // the element's name where decoding gave its number.
    expect_encoded(
        {{type, "{a 1, l {'0102'H}}",
          "E0016S: Size constraint exceeded, length of value = 2; check element 'e' (type: OCTET_STRING) of "
          "field 'l' (type: SEQUENCE_OF) PDU #1 'S'."}});
}

TEST(XerDocument, IsTraced) {
    const Type number = integer().named("N");
    const Type type = sequence("S", {{"c", choice("C", {{"b", boolean()}, {"r", real()}})},
                                     {"l", sequence_of(ia5()).element_named("e")},
                                     {"o", octets()},
                                     {"x", containing(number)},
                                     {"f", fixed_open_type(number)}});
    const std::string value = "{c r : 1.5, l {\"a<\", \"\"}, o '0A'H, x CONTAINING 5, f N : 6}";
    XerWorld world({type});
    // Lets the component f be given and returned as a decoded number instead of the octets of its
    // XML.
    world.add_flags(IGNORE_DEFER_DECODING);
    // Encoded before tracing is switched on, because the expected trace ends with the size of this
    // document.
    const std::string document = world.encode(type, value);
    world.add_flags(DEBUGPDU);
    // The lengths are those of the XML content, not of the stored value: "a<" counts 5 because it
    // is written as a&lt;, and one octet counts 2 for its digits. The index of a CHOICE counts
    // from 0, so r is 1.
    const std::string lines = R"(S SEQUENCE
  c C CHOICE [index = 1]
    r REAL [length = 5]
      3 * 2^-1
  l SEQUENCE OF
    e IA5String [length = 5]
      "a<"
    e IA5String [length = 0]
      ""
  o OCTET STRING [length = 2]
    0x0a
  x Contents Constraint
    N INTEGER [length = 1]
      5
  f N INTEGER [length = 1]
    6
Total encoded length = )" + std::to_string(document.size()) +
                              "\n";
    EXPECT_EQ(printed(world, [&] { world.encode(type, value); }), lines);
    EXPECT_EQ(printed(world, [&] { world.decode(type, document); }), lines);
}

TEST(XerDocument, TheTraceShowsTheElementsThatAreRelayed) {
    const Type one = choice("C", {{"a", null()}}).extensible(),
               type = sequence("S", {{"c", one}}).extensible();
    XerWorld world({type}, ZEQ_XER, true);
    // The value is obtained before tracing starts and keeps both unknown elements, so encoding it
    // must lead to the same lines as decoding the document. The index 1 lies one past the only
    // alternative known, and the lines of such elements have a blank where a name would stand.
    const std::string document = "<S><c><b/></c><x>1</x></S>", value = world.decode(type, document);
    const std::string lines = R"(S SEQUENCE
  c C CHOICE [index = 1]
     [length = 4]
      "<b/>"
   [length = 8]
    "<x>1</x>"
Total encoded length = 26
)";
    world.add_flags(DEBUGPDU);
    EXPECT_EQ(printed(world, [&] { world.decode(type, document); }), lines);
    EXPECT_EQ(printed(world, [&] { world.encode(type, value); }), lines);
}

TEST(XerDocument, TheTraceOfAFailedEncodingEndsWithTheValueAtFault) {
    const Type list = sequence_of(octets().size(0, 1), Store::Linked).size(0, 1).named("L");
    const Type type = sequence("S", {{"p", integer().pointer()}, {"l", list}});
    XerWorld world({type});
    world.add_flags(DEBUGPDU);
    // The trace ends with a line break, so the search for the one before it starts two characters
    // from the end. If there is none, rfind gives npos, adding 1 makes it 0, and the whole text is
    // returned.
    const auto last_line = [&](void* value) {
        DataBuffer output{};
        const std::string lines = printed(world, [&] { EXPECT_NE(zeqEncode(world, 1, value, &output), 0); });
        return lines.substr(lines.rfind('\n', lines.size() - 2) + 1);
    };
    // The value at fault is the element here, with two octets where one is allowed, and in the
    // next call the list, with two elements where one is allowed. The indentation shows the
    // difference.
    EXPECT_EQ(last_line(world.make(type, "{p 1, l {'0102'H}}")), "    OCTET STRING [encode/decode error]\n");
    EXPECT_EQ(last_line(world.make(type, "{p 1, l {'01'H, '02'H}}")),
              "  l L SEQUENCE OF [encode/decode error]\n");

    // A mandatory component behind a null pointer can't be written in value notation, so the
    // pointer is cleared by hand. It is put back at the end, otherwise the value would no longer
    // lead to the number it was made with.
    void* const value = world.make(type, "{p 1, l {}}");
    uint8_t* const pointer = static_cast<uint8_t*>(value) + world.type(type).fields()[0].offset;
    void* const number = load<void*>(pointer);
    store<void*>(pointer, nullptr);
    EXPECT_EQ(last_line(value), "  p INTEGER [encode/decode error]\n");
    store(pointer, number);
}

// A query for the length still prints the complete trace: 15 characters between tags of 3 and 4
// make 22. When decoding, the time is shown with the 11 characters that were read and not filled
// up with minutes and seconds.
TEST(XerDocument, ALengthQueryIsTracedAndATimeAsItWasRead) {
    const Type type = generalized_time().named("T");
    XerWorld world({type});
    world.add_flags(DEBUGPDU);
    world->encodingFlags |= DETERMINE_ENC_LENGTH;
    DataBuffer output{};
    void* const value = world.make(type, "\"20181214101500Z\"");
    EXPECT_EQ(printed(world, [&] { zeqEncode(world, 1, value, &output); }),
              "T GeneralizedTime [length = 15]\n  \"20181214101500Z\"\nTotal encoded length = 22\n");
    EXPECT_EQ(printed(world, [&] { world.decode(type, "<T>2018121410Z</T>"); }),
              "T GeneralizedTime [length = 11]\n  \"2018121410Z\"\nTotal encoded length = 18\n");
}

// Writes the sum of the value and the component it refers to as an element. The length is set
// twice: first to the room wanted, before the allocator gets the result, then to the count from
// sprintf, which leaves out the terminator. Ten digits, the tags and the terminator need 22 of the
// 32 bytes.
int write_sum(ZeqGlobal* world, void* value, void* referenced, UserEncodingResult* result,
              UserEncodingAllocator allocate) {
    const int sum = load<int>(value) + load<int>(referenced);
    // A negative sum becomes a positive error code, -7 giving 7. A sum of 0 returns 0, which is
    // success with nothing written.
    if (sum <= 0) return -sum;
    result->length = 32;
    auto* const text = static_cast<char*>(allocate(world, result));
    result->length = static_cast<uint64_t>(sprintf(text, "<sum>%d</sum>", sum));
    return 0;
}

TEST(XerDocument, AFunctionOfTheApplicationWritesAValue) {
    const Type type = sequence("S", {{"base", integer().named("\x02\x01R"), default_("10")},
                                     {"sum", integer().pointer().named("\x0C\x02\x01U")}});
    // The entries of the table are of different kinds: entry 1 holds a small number, and entry 2
    // the function itself.
    UserFunctionTable table[] = {nullptr, reinterpret_cast<UserFunctionTable>(3),
                                 reinterpret_cast<UserFunctionTable>(write_sum)};
    XerWorld world({type});
    zeqInitUserFunctions(world, table);
    // The outer sum is the element of the component, the inner one the text of the function. An
    // absent base counts with its default, so 2 becomes 12 in the next line, and -10 adds up to 0
    // and an empty element.
    EXPECT_EQ(world.encode(type, "{base 1, sum 2}"), "<S><base>1</base><sum><sum>3</sum></sum></S>");
    EXPECT_EQ(world.encode(type, "{sum 2}"), "<S><sum><sum>12</sum></sum></S>");
    EXPECT_EQ(world.encode(type, "{sum -10}"), "<S><sum/></S>");
    EXPECT_TRUE(gives(world, world.encode(type, "{sum -17}"),
                      "E0259S: User application reported an error, error code: 7"));
}

TEST(XerDocument, IsConvertedFromAndToOtherRules) {
    TestWorld world({kRecord},
                    {.links = {link_xer, zeqLinkBer, zeqLinkDer, zeqLinkCmpValue}, .builtFor = 0x39});
    world.use(ZEQ_DER);
    const std::string der = world.encode(kRecord, kRecordValue);
    // The rules in force are now neither those of the binary input nor those of the XML, so a
    // conversion that failed to restore them would be noticed below.
    world.use(ZEQ_BER);
    EXPECT_EQ(zeqGetXMLEncodingRules(world), ZEQ_XER);
    // Only XML rules are accepted here; binary ones return 22. The canonical rules chosen next are
    // why the converted document equals the bare one.
    EXPECT_EQ(zeqSetXMLEncodingRules(world, ZEQ_BER), 22);
    EXPECT_EQ(zeqSetXMLEncodingRules(world, ZEQ_CXER), 0);

    std::vector<uint8_t> octets = hex(der);
    DataBuffer input{octets.size(), octets.data()}, xml{}, back{};
    ASSERT_EQ(zeqBinary2XML(world, 1, ZEQ_DER, &input, &xml), 0);
    EXPECT_EQ(std::string(static_cast<char*>(xml.value), xml.length), kRecordDocument);
    ASSERT_EQ(zeqXML2Binary(world, 1, ZEQ_DER, &xml, &back), 0);
    EXPECT_EQ(to_hex(back), der);
    // The member is emptied as the buffer is freed, so the next call doesn't receive a pointer to
    // released memory.
    zeqFreeBuf(world, std::exchange(back.value, nullptr));

    const uint64_t flags = world->decodingFlags;
    // Takes away the last '>'. The conversion then fails in the middle of decoding, and rules and
    // flags must still be as they were before the call.
    --xml.length;
    EXPECT_EQ(zeqXML2Binary(world, 1, ZEQ_DER, &xml, &back), 4);
    EXPECT_EQ(world->encodingRules, ZEQ_BER);
    EXPECT_EQ(world->decodingFlags, flags);
    zeqFreeBuf(world, xml.value);

    // In a world linked with BER alone there are no XML rules to tell, and a conversion to XML
    // returns 22.
    TestWorld binary({kRecord}, {.links = {zeqLinkBer}, .builtFor = 0x1});
    EXPECT_EQ(zeqGetXMLEncodingRules(binary), ~0u);
    EXPECT_EQ(zeqBinary2XML(binary, 1, ZEQ_BER, &input, &back), 22);
}

}  // namespace
}  // namespace qorvun::test
