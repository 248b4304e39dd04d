// Values that hold another one.
#include "xer/xer_cases.h"

namespace qorvun::test {
namespace {

const Type kNumber = integer().named("N");
const std::string kDeclaration = R"(<?xml version="1.0" encoding="UTF-8"?>)";

// Puts the type into a component v, since much of what is tested here depends on the element
// around an open type.
Type holder(const Type& type) {
    return sequence("S", {{"v", type}});
}
// An open type that isn't decoded keeps the XML of its contents as octets, so the expected value
// is the text itself in octet notation.
std::string holding(std::string_view text) {
    return "{v " + octets_of_text(text) + "}";
}

// An open type and ANY behave alike here except for the code given for an empty value: 89 for ANY
// and 90 for the open type.
TEST(XerOpenTypes, KeepTheirText) {
    for (const Type& type : {holder(open_type()), holder(open_type().packed().pointer()), holder(any())}) {
        const bool isAny = type.spec().components[0].type.spec().kind == Kind::Any;
        // White space around the contents is dropped, and what lies inside is kept to the letter,
        // comments and quotes included. A '/>' within quotes doesn't end a tag. Contents without a
        // tag are read as hexadecimal digits, where an odd last digit is filled up with 0: 0A1
        // becomes 0A10.
        expect_decoded({
            {type, "<S><v> <A> <b k=\"1\"/> </A> </v></S>", holding("<A> <b k=\"1\"/> </A>")},
            {type, "<S><v><!-- c/d --><A><![CDATA[<]]></A></v></S>",
             holding("<!-- c/d --><A><![CDATA[<]]></A>")},
            {type, "<S><v><A k='/>'><b k=\">\"/></A></v></S>", holding("<A k='/>'><b k=\">\"/></A>")},
            {type, "<S><v><A k='<'/></v></S>", "D0167E"},
            {type, "<S><v> 0a\n1 </v></S>", "{v '0A10'H}"},
            {type, "<S><v>0x</v></S>", "D0155E: Expecting XML value of type 'OCTET STRING'"},
            {type, "<S><v>x</v></S>", "D0155E"},
            {type, "<S><v><A/><B/></v></S>", "D0154E"},
        });
        expect_decoded(
            {{type, "<S><v>0A</v></S>", "0174E OpenTypes in HEX"}, {type, "<S><v></v></S>", "D0155E"}},
            ZEQ_CXER);
        // Nothing, or nothing but white space, is a value of no octets, unless the flag for the
        // old strict rules makes it an error.
        for (const char* const empty : {"<S><v/></S>", "<S><v> </v></S>"}) {
            expect_decoded({{type, empty, "{v ''H}"}});
            expect_decoded({{type, empty, isAny ? "D0089E" : "D0090E"}}, ZEQ_XER,
                           OLD_STRICT_ENCODING_DECODING_RULES);
        }
        // A declaration stored in front of the contents can't stand inside a document, so it is
        // dropped together with the line break after it. An empty value is refused, although
        // decoding above can produce one.
        expect_encoded({
            {type, holding(kDeclaration + "\n<A>1</A>"), "<S><v><A>1</A></v></S>"},
            {type, "{v ''H}", isAny ? "E0089E" : "E0090E"},
        });
        // With this flag, octets that aren't XML are written as digits under XER, while an element
        // goes out as it is. Under the canonical rules the text "a>" is passed on unchanged.
        expect_encoded(
            {{type, "{v '020105'H}", "<S><v>020105</v></S>"}, {type, holding("<A/>"), "<S><v><A/></v></S>"}},
            ZEQ_XER, ZEQ_CHECK_STORED_XML);
        expect_encoded({{type, holding("a>"), "<S><v>a></v></S>"}}, ZEQ_CXER, ZEQ_CHECK_STORED_XML);
    }
}

// The value of code decides what v holds: N for 1 and BOOLEAN for 2. The types must be declared
// before the world, because members are initialized in the order of their declaration and the
// world is built from them.
struct XerRelations : testing::Test {
    const std::shared_ptr<const ObjectSet> objects =
        object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}),
                   {"{code 1, type N}", "{code 2, type BOOLEAN}"}, true);
    // The type is found through a component named code, so each SEQUENCE that uses it needs one.
    Type value() const { return open_type().selected_by({objects, "type", "code", "code"}); }

    const Type first = sequence("F", {{"code", integer()}, {"v", value()}});
    // Here v comes before the code that selects its type, so a decoder has to put its contents
    // aside and return to them.
    const Type last = sequence("L", {{"v", value()}, {"code", integer()}});
    const Type list = sequence_of(last).named("Ls");
    XerWorld world{{first, last, list, kNumber, boolean()}};
};

TEST_F(XerRelations, SelectTheContents) {
    // Without AUTOMATIC_ENCDEC a decoded value in v is refused. The flag set next makes the
    // encoder and the decoder use the table.
    EXPECT_TRUE(gives(world, world.encode(first, "{code 1, v N : 5}"), "E0141E"));
    world.add_flags(AUTOMATIC_ENCDEC);
    world.expect_both_ways(first, "{code 1, v N : 5}", "<F><code>1</code><v><N>5</N></v></F>");
    world.expect_both_ways(last, "{v BOOLEAN : TRUE, code 2}",
                           "<L><v><BOOLEAN><true/></BOOLEAN></v><code>2</code></L>");
    // No row has the code 3, so the contents stay as text in both directions.
    world.expect_both_ways(first, "{code 3, v " + octets_of_text("<X/>") + "}",
                           "<F><code>3</code><v><X/></v></F>");
    // Digits are kept as octets even though the code 1 names a type. Contents that are missing, or
    // an element that isn't the one of the selected type, are errors.
    EXPECT_EQ(world.decode(first, "<F><code>1</code><v>05</v></F>"), "{code 1, v '05'H}");
    EXPECT_TRUE(gives(world, world.decode(first, "<F><code>1</code><v/></F>"), "D0090E"));
    EXPECT_TRUE(gives(world, world.decode(first, "<F><code>2</code><v><N>5</N></v></F>"), "D0151E"));
    // What has waited is a text of its own.
    EXPECT_EQ(world.decode(last, "<L>\n<v><N>\n\nx</N></v><code>1</code></L>"),
              "D0155E: Expecting XML value of type 'N'; check PDU #4 (type: N) of field 'v' (type: "
              "OPEN_TYPE) PDU #2 'L' "
              "at line 3 position 1.");
    world.indent();
    world.expect_both_ways(first, "{code 1, v N : 5}",
                           "<F>\n  <code>1</code>\n  <v>\n    <N>5</N>\n  </v>\n</F>");
}

// In each item v waits for the code behind it, so the waiting must begin and end within the item.
// Ten thousand of them would bring out a limit per message or something left over per item.
TEST_F(XerRelations, WaitInEveryItemOfALongList) {
    world.add_flags(AUTOMATIC_ENCDEC);
    world.expect_both_ways(list, "{" + repeated("{v N : 5, code 1}", 10'000, ", ") + "}",
                           "<Ls>" + repeated("<L><v><N>5</N></v><code>1</code></L>", 10'000) + "</Ls>");
}

// A type marked this way gets a pointer into the document instead of a copy, so the document must
// outlive the value.
TEST(XerOpenTypes, MarkedOnesStayInTheInputUnlessAReleaseWouldTakeThem) {
    const Type marked = any().flags(ZEQ_TYPE_REFERS_TO_INPUT), plain = holder(marked);
    const Type inside = containing(plain).named("C");
    XerWorld world({plain, marked, inside});
    std::string document = "<S><v><A/></v></S>";
    DataBuffer input{document.size(), document.data()};
    int pdu = world.pdu(plain);
    void* value = nullptr;
    ASSERT_EQ(zeqDecode(world, &pdu, &input, &value), 0);
    // The tags S and v take up six characters, so index 6 is the start of the contents in the
    // input itself.
    EXPECT_EQ(static_cast<const void*>(string_of(component_of(world.ref(plain, value), "v")).octets()),
              &document[6]);
    world.release(plain, value);

    // The counted memory notices what is released without having been allocated, and what is left.
    EXPECT_EQ(world.decode(inside, "<C>" + document + "</C>"), "CONTAINING " + holding("<A/>"));
    // Digits can't be referred to in place, because the two characters 0A stand for a single octet
    // that is nowhere in the input.
    EXPECT_TRUE(gives(world, world.decode(plain, "<S><v>0A</v></S>"), "D0155E"));
    world->decodingFlags |= IGNORE_PDU_TAG;
    EXPECT_EQ(world.decode(marked, "<ANY><A/></ANY>"), octets_of_text("<A/>"));
}

// The type of the contents is fixed, so its tag would tell nothing new and v takes its place. The
// stored form still has the tag: <N>5</N> is kept where the document says <v>5</v>.
TEST(XerFixedOpenTypes, ShareTheirElementWithTheirContents) {
    const Type flag = boolean().named("B"), nothing = null().named("Z"), text = ia5().named("T");
    const Type either = choice("C", {{"i", integer()}}), record = sequence("R", {{"i", integer(), optional}});
    // In a list no component name is at hand, so the contents bring their own element: N keeps its
    // tag, while a BOOLEAN is just <true/> and a CHOICE just the chosen alternative.
    const auto list = [](const Type& contents) { return sequence_of(fixed_open_type(contents)).named("L"); };
    const struct {
        Type type;
        std::string stored, decoded, document;
    } cases[] = {
        {holder(fixed_open_type(kNumber)), holding("<N>5</N>"), "{v N : 5}", "<S>\n<v>5</v>\n</S>"},
        {holder(fixed_open_type(text)), holding("<T> a<soh/></T>"), "{v T : \" a\x01\"}",
         "<S>\n<v> a<soh/></v>\n</S>"},
        {holder(fixed_open_type(record)), holding("<R/>"), "{v R : {}}", "<S>\n<v/>\n</S>"},
        {holder(fixed_open_type(record)), holding("<R>\n  <i>1</i>\n</R>"), "{v R : {i 1}}",
         "<S>\n<v>\n  <i>1</i>\n</v>\n</S>"},
        {list(kNumber), "{" + octets_of_text("<N>5</N>") + "}", "{N : 5}", "<L>\n<N>5</N>\n</L>"},
        {list(flag), "{" + octets_of_text("<B><true/></B>") + "}", "{B : TRUE}", "<L>\n<true/>\n</L>"},
        {list(either), "{" + octets_of_text("<C><i>1</i></C>") + "}", "{C : i : 1}", "<L>\n<i>1</i>\n</L>"},
        {list(nothing), "{" + octets_of_text("<Z/>") + "}", "{Z : NULL}", "<L>\n<Z/>\n</L>"},
    };
    for (const auto& c : cases) {
        XerWorld world({c.type});
        world.indent();
        // By default the value is the stored text, and a decoded one is refused with E0143E. With
        // the flag set below, the same document gives the decoded value.
        world.expect_both_ways(c.type, c.stored, c.document);
        EXPECT_TRUE(gives(world, world.encode(c.type, c.decoded), "E0143E"));
        world.add_flags(IGNORE_DEFER_DECODING);
        world.expect_both_ways(c.type, c.decoded, c.document);
    }

    const Type type = holder(fixed_open_type(kNumber));
    // To replace the outer tag the encoder must find it behind the prolog and cut off what follows
    // the end tag. The quoted '[' and '>' and the </d> in a comment are there to mislead such a
    // search. Entities are refused, and so is a prefixed name inside, whose declaration would
    // vanish with the outer tag. A BOOLEAN must hold exactly one element.
    expect_encoded({
        {type, holding(kDeclaration + "<!DOCTYPE N SYSTEM '['><!--c--><N k='>'>5</N><!-- </d> -->\n"),
         "<S><v>5</v></S>"},
        {type, holding("<!DOCTYPE N [<!ENTITY e '5'>]><N>&e;</N>"), "E0037E"},
        {holder(fixed_open_type(record)), holding("<p:v xmlns:p='urn:p' xmlns='urn:d'><i>1</i></p:v>"),
         "<S><v><i>1</i></v></S>"},
        {holder(fixed_open_type(record)), holding("<v xmlns:p='urn:p'><p:i>1</p:i></v>"), "E0037E"},
        {holder(fixed_open_type(record)), holding("<v i='1'/>"), "E0037E"},
        {type, holding("<N>5</N><N>6</N>"), "E0037E"},
        {list(flag), "{" + octets_of_text("<B><true/><false/></B>") + "}", "E0037E"},
        {list(flag), "{" + octets_of_text("<B></B>") + "}", "E0037E"},
        {list(flag), "{" + octets_of_text("<B>t<true/></B>") + "}", "E0037E"},
        {type, holding("<N>5"), "E0037E"},
        {type, holding("<N><a/>"), "E0037E"},
        {type, holding("5"), "E0037E"},
    });
    // Two fixed open types inside each other share a single element. The stored R is empty, so
    // nothing is left between the tags of v.
    const Type inner = fixed_open_type(record).named("I"), outer = holder(fixed_open_type(inner));
    XerWorld world({outer, inner, record});
    world.add_flags(IGNORE_DEFER_DECODING);
    EXPECT_EQ(world.encode(outer, "{v I : " + octets_of_text("<R/>") + "}"), "<S><v></v></S>");

    // White space at the start belongs to the value when the contents are characters, and is an
    // error when they are a number.
    expect_decoded({{holder(fixed_open_type(text)), "<S><v> a</v></S>", holding("<T> a</T>")},
                    {type, "<S><v> 5</v></S>", "0174E whitespace"}},
                   ZEQ_CXER);
}

// No SEQUENCE, CHOICE or list stands between them that would count.
TEST(XerOpenTypes, CountAsLevelsInsideEachOther) {
    // Three open types stand inside each other around the number. A limit of 2 lets them pass and
    // a limit of 1 doesn't, whether the outermost is fixed or has its type given by the value.
    const Type c = fixed_open_type(kNumber).named("C"), b = fixed_open_type(c).named("B");
    const std::string value = "B : C : N : 5";
    for (const Type& a : {open_type().holding(b).named("A"), fixed_open_type(b).named("A")}) {
        XerWorld world({a, b, c, kNumber});
        world.add_flags(AUTOMATIC_ENCDEC | IGNORE_DEFER_DECODING);
        // Encoded before the limit is lowered, so that only the decoder meets it.
        const std::string document = world.encode(a, value);
        zeqSetSeqSetNestingLimit(world, 2);
        EXPECT_EQ(world.decode(a, document), value);
        zeqSetSeqSetNestingLimit(world, 1);
        EXPECT_TRUE(gives(world, world.decode(a, document), "D0185E"));
    }
}

// Contents under the rules in force are an element within v, and under BER they are digits: 020105
// is the tag of an INTEGER, the length 1 and the value 5. In a BIT STRING the same three octets
// become 24 binary digits. No encoding of a number is empty, hence D0260E and E0260E.
TEST(XerContaining, IsXmlUnderTheRulesInForceAndDigitsUnderOthers) {
    const Type xml = holder(containing(kNumber)), ber = holder(containing(kNumber, ZEQ_BER));
    const Type berBits = holder(containing(kNumber, ZEQ_BER, bits()));
    XerWorld world({xml, ber, berBits});
    world.expect_both_ways(xml, "{v CONTAINING 5}", "<S><v><N>5</N></v></S>");
    world.expect_both_ways(ber, "{v CONTAINING 5}", "<S><v>020105</v></S>");
    world.expect_both_ways(berBits, "{v CONTAINING 5}", "<S><v>000000100000000100000101</v></S>");
    EXPECT_TRUE(gives(world, world.decode(ber, "<S><v/></S>"), "D0260E"));
    EXPECT_TRUE(gives(world, world.encode(ber, "{v ''H}"), "E0260E"));

    // A stored document with a declaration can't be nested as an element under XER, so it is
    // written as digits. The notation has a quote in front and a quote and an H behind, which
    // makes three characters to leave out.
    const std::string stored = kDeclaration + "\n<N>5</N>\n", digits = octets_of_text(stored);
    const std::string document = "<S><v>" + digits.substr(1, digits.size() - 3) + "</v></S>";
    EXPECT_EQ(world.encode(xml, holding(stored)), document);
    world->decodingFlags |= OLD_STRICT_ENCODING_DECODING_RULES;
    EXPECT_EQ(world.decode(xml, document), "{v CONTAINING 5}");
    // The digits spell <N>5</N> and then the letter A, which is left over behind the contents.
    EXPECT_TRUE(gives(world, world.decode(xml, "<S><v>3C4E3E353C2F4E3E 41</v></S>"), "D0355S"));

    world.indent();
    EXPECT_EQ(world.encode(xml, "{v CONTAINING 5}"), "<S>\n  <v>\n    <N>5</N>\n  </v>\n</S>");
    world.use(ZEQ_CXER);
    // The canonical rules drop the declaration and write the element, and they refuse contents
    // given as digits.
    EXPECT_EQ(world.encode(xml, holding(kDeclaration + "<N>5</N>")), "<S><v><N>5</N></v></S>");
    EXPECT_TRUE(gives(world, world.decode(xml, document), "0174E XML encoding for contained type"));
    // With this bit set the contents stay undecoded, as octets, whichever rules they were encoded
    // with.
    world->internalFlags |= 0x20;
    EXPECT_EQ(world.decode(xml, "<S><v><N>5</N></v></S>"), holding("<N>5</N>"));
    EXPECT_EQ(world.decode(ber, "<S><v>020105</v></S>"), "{v '020105'H}");
}

// The limit of 10 counts the characters of the contained encoding: the tags take 7, so three
// digits fit and four make 11. White space around the element isn't part of it, as the padded
// document shows.
TEST(XerContaining, ItsSizeIsThatOfTheElement) {
    const Type type = holder(containing(kNumber, kNone, octets().size(0, 10)));
    expect_encoded({{type, "{v CONTAINING 123}", "<S><v><N>123</N></v></S>"},
                    {type, "{v CONTAINING 1234}", "E0016S: Size constraint exceeded, length of value = 11"}});
    expect_decoded(
        {{type, "<S><v> <N>123</N> </v></S>", "{v CONTAINING 123}"},
         {type, "<S><v><N>1234</N></v></S>", "D0016S: Size constraint exceeded, length of value = 11"}});
}

// T contains nothing but another T, so no document could ever be complete. The limit on nesting
// has to stop the decoder long before 100,000 recursive calls use up the stack.
TEST(XerContaining, NestsNoDeeperThanOtherValues) {
    const Type itself = containing(ref("T")).named("T");
    expect_decoded({{itself, repeated("<T>", 100'000), "D0185E"}});
}

}  // namespace
}  // namespace qorvun::test
