// SEQUENCE, SET, CHOICE and lists: their layout, the order of their elements, and extensions.
#include "xer/xer_cases.h"

namespace qorvun::test {
namespace {

// The tests derive variants from this with extensible(), which leaves the constant itself as it
// is.
const Type kChoice = choice("C", {{"i", integer()}, {"b", boolean()}});

// A table slot has the type of a function pointer, yet some slots carry plain data such as a name;
// the casts let the address of a text go in.
UserFunctionTable entry(const void* address) {
    return reinterpret_cast<UserFunctionTable>(const_cast<void*>(address));
}

TEST(XerLayout, IndentsByTwoBlanks) {
    const Type pair = sequence("P", {{"c", boolean()}});
    // Simple contents stay between their tags while the line has room. The name of 36 letters
    // makes 38 + 2 + 39 characters, with the indentation 81 columns, so its 12 moves to a line of
    // its own. Empty elements in a list share a line in the same way: eleven of 7 characters reach
    // column 79 and the twelfth starts a new line. Bits and hex digits are split by a blank after
    // every eight.
    const Case cases[] = {
        {sequence("Root", {{"a", integer()}, {"b", pair}}), "{a 1, b {c TRUE}}",
         "<Root>\n  <a>1</a>\n  <b>\n    <c><true/></c>\n  </b>\n</Root>"},
        {sequence("S", {{"o", integer(), optional}}), "{}", "<S/>"},
        {sequence("S", {{"c", kChoice}, {"n", null()}}), "{c i : 1, n NULL}",
         "<S>\n  <c>\n    <i>1</i>\n  </c>\n  <n/>\n</S>"},
        {sequence("S", {{"b", bits()}, {"o", octets()}}),
         "{b '1010000000'B, o '" + repeated("AB", 33) + "'H}",
         "<S>\n  <b>10100000 00</b>\n  <o>\n    " + repeated("ABABABAB ", 8) + "AB\n  </o>\n</S>"},
        {sequence("S", {{repeated("n", 36), integer()}}), "{" + repeated("n", 36) + " 12}",
         "<S>\n  <" + repeated("n", 36) + ">\n    12\n  </" + repeated("n", 36) + ">\n</S>"},
        {sequence_of(boolean()).named("S"), "{TRUE, FALSE}", "<S>\n  <true/><false/>\n</S>"},
        {sequence_of(boolean()).named("S"), "{" + repeated("TRUE", 12, ", ") + "}",
         "<S>\n  " + repeated("<true/>", 11) + "\n  <true/>\n</S>"},
        {sequence_of(null()).named("S").element_named("e"), "{" + repeated("NULL", 12, ", ") + "}",
         "<S>\n  " + repeated("<NULL/>", 11) + "\n  <NULL/>\n</S>"},
        {sequence_of(kChoice).named("S"), "{i : 1, b : TRUE}", "<S>\n  <i>1</i>\n  <b><true/></b>\n</S>"},
        {sequence_of(choice("D", {{"c", kChoice}})).named("S"), "{c : i : 1}",
         "<S>\n  <c>\n    <i>1</i>\n  </c>\n</S>"},
        {sequence_of(pair).named("S"), "{{c TRUE}}", "<S>\n  <P>\n    <c><true/></c>\n  </P>\n</S>"},
        {set_of(sequence_of(ia5())).element_named("e"), "{{\"a\"}, {}}",
         "<SET_OF>\n  <e>\n    <IA5String>a</IA5String>\n  </e>\n  <e/>\n</SET_OF>"},
    };
    for (const auto& [type, value, document] : cases) {
        XerWorld world({type});
        world.indent();
        world.expect_both_ways(type, value, document);
        // The computed length has to include line breaks and indentation, or a buffer allocated
        // from it would be too small.
        EXPECT_EQ(zeqDetermineEncodingLength(world, 1, world.make(type, value)), document.size());
    }
}

TEST(XerComponents, OfASequenceComeInOrder) {
    const Type closed = sequence("S", {{"a", integer()}, {"b", integer()}});
    const Type open = closed.extensible();
    // Nothing here must be present: a may be missing, r is obsolete and refused if it comes, and d
    // has a default.
    const Type loose =
        sequence("S", {{"a", integer(), optional}, {"r", null(), obsolete}, {"d", integer(), default_("7")}});
    // Blanks, comments and processing instructions between elements are passed over, even with <
    // or > inside them. In a closed type a component that comes too early makes the one before it
    // omitted, and an element that fits nowhere gives D0157E. An extensible type skips unknown
    // elements, but only after its last root component: x before b is refused. There a known name
    // is reported as a repetition, D0048E.
    expect_decoded({
        {closed, "<S> <a >1</a\n> <!-- a<b --> <?p > ?> <!-- a>b --><b>2</b></S>", "{a 1, b 2}"},
        {closed, "<S><b>2</b><a>1</a></S>",
         "D0049E: Field omitted: \"a\"; check field 'a' (type: INTEGER) PDU #1 'S'"},
        {closed, "<S><a>1</a></S>", "D0049E"},
        {closed, "<S/>", "D0049E"},
        {closed, "<S><a>1</a><a>1</a></S>", "D0157E"},
        {closed, "<S><a>1</a><b>2</b><x/></S>", "D0157E"},
        {closed, "<S><a>5x</a><b>6</b></S>", "D0154E"},
        {closed, "<S><a>5</b><b>6</b></S>", "D0153E"},
        {closed, "<S><a>5</a>x<b>6</b></S>", "D0149E"},
        {open, "<S><a>1</a><b>2</b><a>1</a></S>", "D0048E"},
        {open, "<S><a>1</a><x/><b>2</b></S>", "D0157E"},
        {open, "<S><a>1</a><b>2</b><x>1</x><y/></S>", "{a 1, b 2}"},
        {loose, "<S></S>", "{}"},
        {loose, "<S><r/></S>", "D0121E"},
        {loose.extensible(), "<S><x/></S>", "{}"},
        {loose.extensible(), "<S><x/><d>1</d></S>", "D0157E"},
    });

    XerWorld world({loose});
    // The input buffer holds a plain pointer to these characters, so the string must outlive the
    // decoding.
    std::string document = "<S/>";
    DataBuffer input{document.size(), document.data()};
    int pdu = 1;
    void* value = nullptr;
    ASSERT_EQ(zeqDecode(world, &pdu, &input, &value), 0);
    // The printed value above was {} because d was not sent, yet its memory holds the default 7,
    // which a program can read directly.
    EXPECT_EQ(text_of(component_of(world.ref(loose, value), "d")), "7");
    world.release(loose, value);
}

TEST(XerComponents, AdditionsComeWholeOrNotAtAll) {
    // The members c, d and g form one group: if any of them comes, c and g are required, whereas d
    // stays optional. Without any of them the group counts as unknown to the sender, and e may
    // still follow.
    const Type grouped = sequence("S", {{"a", null()},
                                        {"c", null(), in_group(1)},
                                        {"d", null(), in_group(1), optional},
                                        {"g", null(), in_group(1)},
                                        {"e", null(), addition, optional}})
                             .extensible();
    // The additions m and e stand between two roots, so z belongs to the second one. Unknown
    // elements have their place before z and after m, since a sender with later additions would
    // have to send m as well.
    const Type single =
        sequence("S", {{"m", null(), addition}, {"e", null(), addition, optional}, {"z", null()}})
            .extensible();
    expect_decoded({
        {grouped, "<S><a/><c/><g/><e/></S>", "{a NULL, c NULL, g NULL, e NULL}"},
        {grouped, "<S><a/><d/><g/></S>", "D0095E: Mandatory field is not present in extension group: \"c\""},
        {grouped, "<S><a/><c/></S>", "D0095E: Mandatory field is not present in extension group: \"g\""},
        {grouped, "<S><a/><c/><e/></S>", "D0095E"},
        {grouped, "<S><a/><e/></S>", "{a NULL, e NULL}"},
        {grouped, "<S><a/><x/></S>", "{a NULL}"},
        {single, "<S><z/></S>", "{z NULL}"},
        {single, "<S><m/><x/><z/></S>", "{m NULL, z NULL}"},
        {single, "<S><e/><z/></S>", "D0088E"},
        {single, "<S><x/><z/></S>", "D0157E"},
        {single, "<S><m/><z/><x/></S>", "D0157E"},
    });
    // Here the encoder is stricter than the decoder: the value {a NULL, e NULL} was accepted above
    // but may not be written, as the group before e is missing.
    expect_encoded({{grouped, "{a NULL, e NULL}", "E0088E"}, {grouped, "{a NULL, d NULL}", "E0095E"}});
}

TEST(XerComponents, ANameRecordTellsWhereTheSecondRootBegins) {
    // No member is marked as an addition, so the member list alone does not show a border between
    // a and z. With the name record and the table, an unknown element is taken between the two and
    // refused after z. Compare the type loose above, where a component after an unknown element is
    // an error.
    const Type type =
        sequence("\x10\x20\x01S", {{"a", null()}, {"z", integer(), default_("1")}}).extensible();
    UserFunctionTable table[] = {nullptr, reinterpret_cast<UserFunctionTable>(1)};
    XerWorld world({type}, ZEQ_CXER);
    // The table has to be set before the first decoding, which consults it.
    zeqInitUserFunctions(world, table);
    EXPECT_EQ(world.decode(type, "<S><a/><x/><z>2</z></S>"), "{a NULL, z 2}");
    EXPECT_TRUE(gives(world, world.decode(type, "<S><a/><z>2</z><x/></S>"), "D0157E"));
}

TEST(XerComponents, OfASetComeInAnyOrder) {
    const Type type =
        set("S", {{"a", integer()}, {"b", boolean()}, {"m", null(), addition}, {"e", null(), addition}})
            .automatic_tags()
            .extensible();
    std::vector<Member> many;
    // Seventy members are more than one 64-bit word can mark as seen. With the number taken modulo
    // 64, c69 would fall on c5 (69 - 64 = 5), and the pair below would look like a repetition.
    for (int i = 0; i < 70; ++i) many.emplace_back("c" + std::to_string(i), null(), optional);
    // An unknown element may stand between the root components of an extensible SET. Freedom of
    // order does not excuse a missing component, nor an addition e that comes without the
    // mandatory m declared before it.
    expect_decoded({
        {type, "<S><b><true/></b><x>1</x><a>1</a></S>", "{a 1, b TRUE}"},
        {type, "<S><a>1</a><b><true/></b><a>1</a></S>", "D0048E"},
        {type, "<S><b><true/></b></S>", "D0049E"},
        {type, "<S><e/><a>1</a><b><true/></b></S>",
         "D0088E: Mandatory extension field is not present: \"m\"; check field 'm' (type: NULL) PDU #1 'S'"},
        {set("S", {{"a", integer()}}), "<S><x/></S>", "D0157E"},
        {set("S", many).automatic_tags(), "<S><c69/><c5/></S>", "{c5 NULL, c69 NULL}"},
        {set("S", many).automatic_tags(), "<S><c69/><c5/><c69/></S>", "D0048E"},
    });
    // CXER fixes the order even for a SET, so b in first place means that a was omitted.
    expect_decoded({{type, "<S><b><true/></b><a>1</a></S>", "D0049E"}}, ZEQ_CXER);
}

TEST(XerComponents, CxerHasEveryDefault) {
    // The defaults cover a number stored in place, a linked list and a string behind a pointer,
    // because each needs its own way of being compared and filled in. The addition f has a default
    // too, but follows other rules than the root.
    const Type type = sequence("S", {{"d", integer(), default_("7")},
                                     {"l", sequence_of(integer(), Store::Linked), default_("{1}")},
                                     {"p", ia5(Store::Terminated).pointer(), default_("\"x\"")},
                                     {"m", null(), addition},
                                     {"f", boolean(), addition, default_("TRUE")},
                                     {"e", null(), addition, optional}})
                          .extensible();
    const Type grown =
        sequence("S", {{"a", null()}, {"d", integer(), addition, default_("7")}, {"m", null(), addition}});
    // This is the whole root with its defaults in order; encoder and decoder are both measured
    // against it.
    const std::string root = "<S><d>7</d><l><INTEGER>1</INTEGER></l><p>x</p>";
    expect_encoded({{type, "{}", "<S/>"}});
    // With no addition present, f is left out, as if the sender knew only the root. Once m is
    // there, the additions are known and f has to be written with its default.
    expect_encoded({{type, "{}", root + "</S>"}, {type, "{m NULL}", root + "<m/><f><true/></f></S>"}},
                   ZEQ_CXER);
    // The decoder insists on the same: a default missing from the root is an error, and so is f
    // missing between m and e. The type grown accepts <a/> alone, because absent additions may
    // mean an older sender.
    expect_decoded(
        {
            {type, root + "</S>", "{d 7, l {1}, p \"x\"}"},
            {type, "<S><d>7</d></S>", "0174E default value"},
            {type, "<S><p>x</p></S>", "0174E default value"},
            {type, root + "<m/><e/></S>", "0174E default value"},
            {grown, "<S><a/></S>", "{a NULL}"},
            {grown, "<S><a/><zz/></S>", "D0157E"},  // whoever knows zz sends m, too
            {sequence("S", {{"o", null(), optional}}), "<S></S>", "0174E empty-element"},
        },
        ZEQ_CXER);
}

TEST(XerComponents, Alternatives) {
    // A choice holds exactly one element. An unknown one in an extensible choice is skipped and
    // leaves NONE, and in a list that item still keeps its place, so later items don't move up.
    expect_decoded({
        {kChoice, "<C/>", "D0149E"},
        {kChoice, "<C></C>", "D0149E"},
        {kChoice, "<C><x/></C>", "D0157E"},
        {kChoice, "<C><i>1</i><i>2</i></C>", "D0154E"},
        {kChoice.extensible(), "<C><x><y>1</y></x></C>", "NONE"},
        {sequence_of(kChoice.extensible()), "<SEQUENCE_OF><x/><i>1</i></SEQUENCE_OF>", "{NONE, i : 1}"},
    });
    // NONE has the selector 0, which names no alternative, so a value decoded this way can't be
    // encoded again without relaying.
    expect_encoded({{kChoice, "NONE", "E0009S: Out-of-range CHOICE selector: 0"}});
}

TEST(XerComponents, UnknownElementsAreSkippedInConstantStack) {
    const Type type = sequence("S", {}).extensible();
    // A million open elements would exhaust the stack if each level were a call, so nesting has to
    // be counted. Only the depth is kept: </y> may close <x>, and <c> inside CDATA is not counted
    // as a tag. Text mixed with elements is refused, whether it comes before or after them.
    expect_decoded({
        {type, "<S>" + repeated("<x>", 1'000'000) + repeated("</x>", 1'000'000) + "</S>", "{}"},
        {type, "<S><x>a<soh/>b<![CDATA[<c>]]></y></S>", "{}"},
        {type, "<S><x>a<y>1</y></x></S>", "D0154E"},
        {type, "<S><x><y>1</y>a</x></S>", "D0154E"},
        {type, "<S><x><y a=\"1\"/></x></S>", "D0167E"},
    });
}

TEST(XerComponents, UnknownElementsAreRelayedAsTheyCame) {
    const Type record = sequence("S", {{"a", integer()}}).extensible();
    const Type bag = set("B", {{"a", integer()}}).extensible();
    const Type either = kChoice.extensible();
    const Type list = sequence_of(either).named("L");
    // Decodes with relaying switched on and encodes the result in the same world. If decoding
    // fails, the value is a message instead, of which the first six characters, the error code,
    // are returned.
    const auto relayed = [&](const Type& type, const std::string& document, bool indents = false) {
        XerWorld world({type}, ZEQ_XER, true);
        if (indents) world.indent();
        const std::string value = world.decode(type, document);
        return world.code() ? value.substr(0, 6) : world.encode(type, value);
    };
    const std::string element = "<x>a<soh/>b<!-- 1/2 --></x>";
    // The contents are kept as they came, with comment and control character, whereas a tag of the
    // outermost unknown element may lose a blank: <y /> becomes <y/>.
    EXPECT_EQ(relayed(record, "<S><a>1</a>" + element + "<y /></S>"), "<S><a>1</a>" + element + "<y/></S>");
    // The unknown element came first but is written after a, because the encoder puts the known
    // components before what it relays. The blank in the inner end tag survives, the one in the
    // outer start tag does not.
    EXPECT_EQ(relayed(bag, "<B><x ><y k=\"1\"/> </x ><a>1</a></B>"), "<B><a>1</a><x><y k=\"1\"/> </x ></B>");
    EXPECT_EQ(relayed(either, "<C>" + element + "</C>"), "<C>" + element + "</C>");
    // Relayed elements are indented like known ones, each on a line of its own.
    EXPECT_EQ(relayed(record, "<S><a>1</a><unknown/><y/></S>", true),
              "<S>\n  <a>1</a>\n  <unknown/>\n  <y/>\n</S>");
    EXPECT_EQ(relayed(either, "<C><x/></C>", true), "<C>\n  <x/>\n</C>");
    EXPECT_EQ(relayed(list, "<L><x/><i>1</i></L>", true), "<L>\n  <x/>\n  <i>1</i>\n</L>");
    // Relaying does not widen what is accepted: mixed contents and processing instructions inside
    // an unknown element still end the decoding.
    EXPECT_EQ(relayed(either, "<C><x>a<y>1</y></x></C>"), "D0167E");
    EXPECT_EQ(relayed(either, "<C><x><?p?></x></C>"), "D0166E");
    // Two unknown elements with a known one between them, and not one that holds it.
    EXPECT_EQ(relayed(bag, R"(<B><x><y k=">"/></x><a>1</a><z><y k="/>"></y></z></B>)"),
              R"(<B><a>1</a><x><y k=">"/></x><z><y k="/>"></y></z></B>)");
    // The decoder only counts end tags.
    EXPECT_EQ(relayed(record, "<S><a>1</a><x><y></S><S></y></x></S>").substr(0, 6), "E0037E");
}

// E-XER has namespaces, and what it keeps says that it is in none where a document may have a default one.
TEST(XerComponents, WhatHasComeUnderExerIsRelayed) {
    // No case below contains the second type. It is there to give the world a type in a namespace,
    // while the documents themselves are in none.
    const Type number = integer().named("N"), other = null().named("O").in_namespace("urn:d", "d");
    // The object set ties code 1 to the type N. The open type looks it up by the code that came
    // before it, so <v> is decoded as an N and not merely kept as text.
    const auto objects =
        object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}), {"{code 1, type N}"});
    const Type open = open_type().selected_by({objects, "type", "code", "code"});
    const std::pair<Type, std::string> cases[] = {
        {sequence("S", {{"a", integer()}}).extensible(), "<S><a>1</a><x>1</x><y/></S>"},
        {choice("C", {{"a", integer()}}).extensible(), "<C><x><y/></x></C>"},
        {sequence("S", {{"code", integer()}, {"v", open}}), "<S><code>1</code><v><N>5</N></v></S>"},
    };
    for (const auto& [type, document] : cases) {
        const Exer exer{.rootFlags = ZEQ_EXER_ALLOWS_DEFAULT_NAMESPACE};
        // Both rule sets are linked, since the value is decoded under E-XER and then encoded under
        // XER and CXER in the same world.
        TestWorld world({type, number, other}, {.links = {exer, link_xer}, .relaySafe = true});
        world->encodingFlags |= _XML_DECLARATION | COMPACT_XER_ENCODING;
        world.use(ZEQ_EXER);
        const std::string value = world.decode(type, document);
        // The result is compared with the whole document, so no declaration, line break or
        // namespace mark may appear that was not in the input.
        for (const uint32_t rules : {ZEQ_XER, ZEQ_CXER}) {
            world.use(rules);
            EXPECT_EQ(world.encode(type, value), document);
        }
    }
}

TEST(XerComponents, WhatIsRelayedCannotPassForWhatIsKnown) {
    const Type record = sequence("S", {{"a", integer(), optional}}).extensible();
    const Type either = kChoice.extensible(), list = sequence_of(either).named("L");
    // Builds by hand what a decoder would have kept, so that texts can be tried which no decoder
    // would let through. A SEQUENCE keeps a list of encodings with a bit for each, a CHOICE a
    // single encoding with a tag.
    const auto addition = [](const std::string& text) {
        return "{unknown {bits '1'B, encodings {" + octets_of_text(text) + "}}}";
    };
    const auto alternative = [](const std::string& text) {
        return "unknown : {tag 0, encoding " + octets_of_text(text) + "}";
    };
    // A kept text is written out as it is, so it must not change the meaning of its surroundings.
    // </S><S> would close the record and open another, and <x/><y/> would turn one list item into
    // two, while a blank would make the item vanish. A comment in front or a line break in the tag
    // does not hide the known name a. Allowed are an a deeper inside and a name that only begins
    // with a.
    const Case cases[] = {
        {record, addition("<x><a>1</a></x><ab/>"), "<S><x><a>1</a></x><ab/></S>"},
        {record, addition("<a>1</a>"), "E0037E"},
        {record, addition("<x/><!----><a\n>1</a>"), "E0037E"},
        {record, addition("</S><S>"), "E0037E"},
        {either, alternative("<i>1</i>"), "E0037E"},
        {list, "{" + alternative("<x/><y/>") + "}", "E0037E"},
        {list, "{" + alternative(" ") + "}", "E0037E"},
    };
    for (const uint32_t rules : {ZEQ_XER, ZEQ_CXER})
        for (const Case& c : cases) {
            XerWorld world({c.type}, rules, true);
            EXPECT_TRUE(gives(world, world.encode(c.type, c.given), c.expected)) << c.given;
        }
}

// It may have come under rules that have more, or no text at all.
TEST(XerComponents, OnlyWhatADecoderCanReadIsRelayed) {
    const Type record = sequence("S", {}).extensible(), either = kChoice.extensible();
    // Tries one text as an alternative and as an addition, and requires that both are accepted or
    // both refused. The answer of the first encoding is saved before the second, which sets the
    // code anew.
    const auto relayed = [&](const std::string& text, uint32_t rules) {
        XerWorld world({record, either}, rules, true);
        const std::string octets = octets_of_text(text);
        const std::string alternative = world.encode(either, "unknown : {tag 0, encoding " + octets + "}");
        EXPECT_EQ(world.code() ? alternative.substr(0, 6) : alternative,
                  world.code() ? "E0037E" : "<C>" + text + "</C>");
        const bool isRelayed = !world.code();
        world.encode(record, "{unknown {bits '1'B, encodings {" + octets + "}}}");
        EXPECT_EQ(isRelayed, !world.code());
        return isRelayed;
    };
    // These are fragments of other notations, text beside or between elements, attributes,
    // prefixed or dotted names, and processing instructions. Neither set of rules may write them.
    for (const char* const text : {"k=\"2\"", "\"k\":2", "xyz", "t<x/>", "<x/>t", "<x/><![CDATA[t]]>",
                                   "<x k='2'/>", "<x.y/>", "<p:x/>", "<x><?p?></x>", "<x>a<y>1</y></x>"}) {
        EXPECT_FALSE(relayed(text, ZEQ_XER)) << text;
        EXPECT_FALSE(relayed(text, ZEQ_CXER)) << text;
    }
    // Line breaks, blanks in tags and comments are harmless in XER, but CXER has one form for each
    // value and refuses them.
    for (const char* const text :
         {"<x>\n<y>1</y>\n</x>", "<x ></x>", "<x/>\n", "<!----><x/>", "<x><!----></x>"}) {
        EXPECT_TRUE(relayed(text, ZEQ_XER)) << text;
        EXPECT_FALSE(relayed(text, ZEQ_CXER)) << text;
    }
}

TEST(XerLists, ItemsAndTheirLimits) {
    const Type numbers = sequence_of(integer()).named("L");
    const std::string three = "<L>" + repeated("<INTEGER>1</INTEGER>", 3) + "</L>";
    // The third item breaks the limit of 2, and the message gives 2 as the length. An extensible
    // size lets it pass. Some items may come under either of two names, such as UniversalString
    // for a UTF8String stored wide. ANY takes markup as its octets, <a/> being 3C612F3E, or hex
    // digits.
    expect_decoded({
        {numbers, "<L></L>", "{}"},
        {numbers, "<L><REAL>1</REAL></L>", "D0176E"},
        {numbers, "<L>1</L>", "D0149E"},
        {numbers.size(1, 2), three, "D0063S: Size constraint violated, length of value = 2"},
        {numbers.size(1, 2).extensible(), three, "{1, 1, 1}"},
        {sequence_of(null()).named("L"), "<L><NULL></NULL><NULL/></L>", "{NULL, NULL}"},
        {sequence_of(null()).named("L"), "<L><n/></L>", "D0157E"},
        {sequence_of(any(Store::Inline).capacity(8)).named("L"), "<L><ANY><a/></ANY><ANY>0A</ANY></L>",
         "{'3C612F3E'H, '0A'H}"},
        {sequence_of(utf8(Store::Wide32)).named("L"),
         "<L><UTF8String/><UniversalString>a</UniversalString></L>", "{\"\", \"a\"}"},
        {sequence_of(chars(35)).named("L"), "<L><OID-IRI>/1</OID-IRI><OID_IRI>/2</OID_IRI></L>",
         "{\"/1\", \"/2\"}"},
    });
    // With NOCONSTRAIN the same three items are accepted although the size is not extensible.
    expect_decoded({{numbers.size(1, 2), three, "{1, 1, 1}"}}, ZEQ_XER, NOCONSTRAIN);
    expect_decoded({{numbers, "<L></L>", "0174E empty-element"}}, ZEQ_CXER);
    // An array has its count at hand and the message says 4. The linked list is counted while it
    // is walked, and the message says 3, the first item beyond the limit.
    expect_encoded({
        {numbers.size(0, 2), "{1, 2, 3, 4}", "E0016S: Size constraint exceeded, length of value = 4"},
        {numbers.stored(Store::Linked).size(0, 2), "{1, 2, 3, 4}",
         "E0016S: Size constraint exceeded, length of value = 3"},
        {sequence_of(utf8(Store::Wide32)).named("L"), "{\"\"}", "<L><UTF8String/></L>"},
        {sequence_of(iso_time(32)).named("L"), "{\"12:00:00\"}",
         "<L><TIME_OF_DAY>12:00:00</TIME_OF_DAY></L>"},
    });
}

TEST(XerLists, CxerSortsASetOfByItsTexts) {
    const Type numbers = set_of(integer()).element_named("n");
    // Items are ordered by their encoded characters and not by value, so 10 precedes 9. Inner sets
    // are sorted before they are compared: {4, 1} becomes 1, 4 and goes ahead of 2, 3. The empty
    // <s/> leads because / sorts before >. A thousand items test longer lists, and a SEQUENCE OF
    // keeps its order.
    expect_encoded(
        {
            {numbers, "{9, 10}", "<SET_OF><n>10</n><n>9</n></SET_OF>"},
            {set_of(numbers, Store::Linked).element_named("s"), "{{3, 2}, {}, {4, 1}}",
             "<SET_OF><s/><s><n>1</n><n>4</n></s><s><n>2</n><n>3</n></s></SET_OF>"},
            {numbers, "{" + repeated("2, 1", 500, ", ") + "}",
             "<SET_OF>" + repeated("<n>1</n>", 500) + repeated("<n>2</n>", 500) + "</SET_OF>"},
            {sequence_of(boolean()), "{TRUE, FALSE}", "<SEQUENCE_OF><true/><false/></SEQUENCE_OF>"},
        },
        ZEQ_CXER);
}

TEST(XerLists, TheApplicationNamesItemsAndDropsThem) {
    const Type renamed = integer().named("\x10\x10\x01Own"), nothing = null().named("\x10\x10\x01Own");
    const Type numbers = sequence_of(renamed).named("L"), nulls = sequence_of(nothing).named("L");
    const Type truncated = sequence_of(boolean()).named("\x01\x02L");
    // The first slot stays empty, the second holds the address of a name, and the third the bare
    // number 1, which is no function to call.
    UserFunctionTable table[] = {nullptr, entry("Chosen"), reinterpret_cast<UserFunctionTable>(1)};
    XerWorld world({numbers, nulls, truncated, renamed});
    zeqInitUserFunctions(world, table);
    world.expect_both_ways(numbers, "{1}", "<L><Chosen>1</Chosen></L>");
    world.expect_both_ways(nulls, "{NULL}", "<L><Chosen/></L>");
    // As a whole document the type keeps the name Own; the name from the table is written only for
    // list items. The decoder accepts either name here, as the next check shows.
    world.expect_both_ways(renamed, "1", "<Own>1</Own>");
    EXPECT_EQ(world.decode(renamed, "<Chosen>1</Chosen>"), "1");
    // Three items come in and only the first is kept, without an error, so a shorter list does not
    // prove that the document was short.
    EXPECT_EQ(world.decode(truncated, "<L><true/><false/><false/></L>"), "{TRUE}");
}

}  // namespace
}  // namespace qorvun::test
