// Which namespaces are declared where, and the values that bring their own.
#include "exer/documents.h"

namespace qorvun::test {
namespace {

// Encodes values and compares the whole document, so that the place, order and prefix of each
// namespace declaration count. Most rows go through expect_documents, which encodes in a world for
// each way to look names up and decodes the text again, in both layouts unless the row states what
// comes back. comes_back_as states that for wildcards and open types, whose value returns in
// another notation. Tests that change flags or prefixes between two encodings keep one world of
// their own, and there each step builds on the state the last one left.
const Exer kWithDefault{.rootFlags = ZEQ_EXER_ALLOWS_DEFAULT_NAMESPACE};

Type in_d(const Type& type) {
    return type.in_namespace("urn:d", "d");
}

TEST(ExerNamespaces, TheRootDeclaresThoseInUse) {
    // Three namespaces, two of them used by optional components only, so the value decides which
    // are needed.
    const Type record = in_d(sequence(
        "R",
        {{"a", integer().in_namespace("urn:a?x&y", "a"), optional},
         {"b", in_d(integer()), optional},
         {"l", utf8().attribute().in_namespace("http://www.w3.org/XML/1998/namespace", "xml"), optional}}));
    ExerWorld world({record});
    // The entry at index 2 has to be the xml namespace, as the document below uses xml:l without
    // declaring xml. Another namespace in the record could move it. The cast is needed because the
    // table is handed out as constant.
    const_cast<ExerNamespace&>(world.table().exer().root().namespaces[2]).flags = ZEQ_NAMESPACE_PREDECLARED;
    // The component a is absent, so urn:a is not declared.
    EXPECT_EQ(world.document(record, R"({b 1, l "en"})"),
              R"(<d:R xmlns:d="urn:d" xml:l="en"><d:b>1</d:b></d:R>)");
    // Now urn:a is declared for an empty value too, with its & escaped, while the predeclared xml
    // is still left out.
    world->encodingFlags |= ZEQ_DECLARE_ALL_NAMESPACES;
    EXPECT_EQ(world.document(record, "{}"), R"(<d:R xmlns:d="urn:d" xmlns:a="urn:a?x&amp;y"/>)");
}

TEST(ExerNamespaces, AnAttributeInTheDefaultNamespaceKeepsAPrefix) {
    const Type record =
        in_d(sequence("R", {{"a", in_d(integer()).attribute()}, {"s", in_d(ia5()), optional}}));
    ExerWorld world({record}, kWithDefault);
    // Flipping by 0 and then by the flag gives one pass without it and one with it, and leaves it
    // set after the loop.
    for (const uint32_t all : {0u, ZEQ_DECLARE_ALL_NAMESPACES}) {
        world->encodingFlags ^= all;
        // XML never applies the default namespace to an attribute without a prefix, so urn:d is
        // declared twice: once for the element and once for d:a.
        EXPECT_EQ(world.document(record, "{a 1}"), R"(<R xmlns="urn:d" xmlns:d="urn:d" d:a="1"/>)");
    }
    // A prefix chosen by the application replaces the default declaration, so a single declaration
    // serves both element and attribute.
    ASSERT_EQ(zeqSetNamespacePrefix(world, "urn:d", "own"), 0);
    EXPECT_EQ(world.document(record, "{a 1}"), R"(<own:R xmlns:own="urn:d" own:a="1"/>)");
    // A null prefix withdraws the choice. The default returns, and the attribute gets the
    // generated ns0, not the former d.
    ASSERT_EQ(zeqSetNamespacePrefix(world, "urn:d", nullptr), 0);
    // The flag is still set from the first loop, so this one runs with it first and without it
    // second.
    for (const uint32_t all : {0u, ZEQ_DECLARE_ALL_NAMESPACES}) {
        world->encodingFlags ^= all;
        // The element soh is in no namespace, and without xmlns="" it would fall into the default
        // urn:d.
        EXPECT_EQ(world.document(record, "{a 1, s '01'H}"),
                  R"(<R xmlns="urn:d" xmlns:ns0="urn:d" ns0:a="1"><s><soh xmlns=""/></s></R>)");
    }
}

// Short names and texts are copied in blocks; those around the sizes of the blocks come out the same.
TEST(ExerNamespaces, NamesPrefixesAndTextsOfAnyLength) {
    // Each group has a length on either side of a step, such as 14 and 15 or 128 and 129; the text
    // of 1 adds the shortest case.
    for (const size_t prefixSize : {1, 14, 15})
        for (const size_t nameSize : {32, 33})
            for (const size_t textSize : {1, 128, 129}) {
                const std::string p(prefixSize, 'p'), n(nameSize, 'n'), t(textSize, 't'), name = p + ":" + n;
                const Type text = ia5(Store::Terminated).pointer().in_namespace("urn:p", p);
                // The same long name serves an element, its attribute and a plain text element,
                // which covers each place where a name or text is written. The < after the text in
                // e has to be escaped right behind the copied part.
                const Type inner =
                    sequence("", {{n, text.attribute()}, {"e", ia5()}}).in_namespace("urn:p", p);
                const Type record = sequence("R", {{"i", inner.name_as(n)}, {n, text}});
                const std::string expected = "<R xmlns:" + p + "=\"urn:p\"><" + name + " " + name + "=\"" +
                                             t + "\"><e>" + t + "&lt;</e></" + name + "><" + name + ">" + t +
                                             "</" + name + "></R>";
                ExerWorld world({record});
                void* const value = world.make(
                    record, "{i {" + n + " \"" + t + "\", e \"" + t + "<\"}, " + n + " \"" + t + "\"}");
                EXPECT_EQ(world.document(record, value), expected);

                // A buffer with no octet to spare: copying in blocks must neither write beyond its
                // end nor ask for more room than the document needs.
                std::vector<char> exact(expected.size());
                DataBuffer output{exact.size(), exact.data()};
                EXPECT_EQ(zeqEncode(world, 1, value, &output), 0);
                EXPECT_EQ(std::string(exact.begin(), exact.end()), expected);
            }
}

TEST(ExerNamespaces, ControlCharactersMayHaveOne) {
    const Type text = x(ia5().exer_flags(0, ZEQ_EXER_CONTROL_PREFIX));
    // The namespace is declared at the root x, not at the element soh that uses it.
    expect_documents({{text, "'01'H", R"(<x xmlns:c="urn:c"><c:soh/></x>)"}},
                     {.namespaces = {{0, "urn:c", "c"}}, .controlNamespace = "urn:c"});
}

TEST(ExerNamespaces, WhatTheRootHasOverlookedIsDeclaredWhereItIsNeeded) {
    const Type a = integer().named("A").in_namespace("urn:a", "a"),
               b = integer().named("B").in_namespace("urn:b", "b");
    const Type inner = sequence("S", {{"e", b}});
    // What a decoder returns for an open type: the element as octets, with the declaration it
    // needs to stand alone. For A that is <a:A xmlns:a="urn:a">1</a:A>, although in the document L
    // declares the prefix.
    const auto kept = [](const std::string& name, const std::string& prefix, const std::string& number) {
        const std::string qname = prefix + ":" + name;
        return octets_of("<" + qname + " xmlns:" + prefix + "=\"urn:" + prefix + "\">" + number + "</" +
                         qname + ">");
    };
    // A declaration ends with its element, so the second B has to repeat the one of the first. In
    // the last row the root knows urn:b from its own type and declares it ahead, even though the
    // first item is empty.
    expect_documents(
        {comes_back_as(
             "{" + kept("A", "a", "1") + ", " + kept("B", "b", "2") + ", " + kept("B", "b", "3") + "}",
             {sequence_of(open_type().untagged()).named("L"), "{A : 1, B : 2, B : 3}",
              R"(<L xmlns:a="urn:a"><a:A>1</a:A><b:B xmlns:b="urn:b">2</b:B><b:B xmlns:b="urn:b">3</b:B></L>)"}),
         comes_back_as("{v " + octets_of("<v><b:e xmlns:b=\"urn:b\">1</b:e></v>") + "}",
                       {sequence("R", {{"v", fixed_open_type(inner)}}), "{v S : {e 1}}",
                        R"(<R><v><b:e xmlns:b="urn:b">1</b:e></v></R>)"}),
         {sequence_of(sequence("", {{"e", b, optional}})).element_named("i").named("L"), "{{}, {e 1}}",
          R"(<L xmlns:b="urn:b"><i/><i><b:e>1</b:e></i></L>)"}},
        {}, {a, b, inner});
}

TEST(ExerNamespaces, QNames) {
    // As a list the names share one text, where no declaration can stand between them; all must be
    // on the element around it.
    const Type names = sequence_of(qname()).list();
    const Type nested =
        sequence("R", {{"a", qname().attribute()}, {"e", qname()}, {"f", qname()}, {"g", qname()}});
    // Prefixes are generated in the order of need. In nested, ns0 comes from the attribute a, is
    // in scope for all of R and serves f again. ns1 ends with e, so g may use it for urn:z. A name
    // with a colon or a URI with a space is refused, since the text could not be read back as the
    // same name.
    expect_documents({
        {x(qname()), R"({name "n"})", "<x>n</x>"},
        {x(qname(utf8(Store::Wide32).pointer())), R"({uri "urn:x", name "n"})",
         R"(<x xmlns:ns0="urn:x">ns0:n</x>)"},
        {x(qname()), R"({uri "http://www.w3.org/XML/1998/namespace", name "n"})", "<x>xml:n</x>"},
        {x(names), R"({{uri "urn:x", name "a"}, {uri "urn:y", name "b"}, {uri "urn:x", name "c"}})",
         R"(<x xmlns:ns0="urn:x" xmlns:ns1="urn:y">ns0:a ns1:b ns0:c</x>)", true},
        {nested,
         R"({a {uri "urn:x", name "a"}, e {uri "urn:y", name "e"}, f {uri "urn:x", name "f"}, g {uri "urn:z", name "g"}})",
         R"(<R xmlns:ns0="urn:x" a="ns0:a"><e xmlns:ns1="urn:y">ns1:e</e><f>ns0:f</f><g xmlns:ns1="urn:z">ns1:g</g></R>)"},
        {sequence("R", {{"k", integer().attribute()}, {"c", qname().untagged()}}),
         R"({k 1, c {uri "urn:x", name "n"}})", R"(<R xmlns:ns0="urn:x" k="1">ns0:n</R>)"},
        {choice("U", {{"i", integer()}, {"l", names.identified_by_type()}}).use_union(),
         R"(l : {{uri "urn:x", name "n"}})", "<U" + kXsi + R"( xsi:type="l" xmlns:ns0="urn:x">ns0:n</U>)"},
        {x(qname().default_for_empty(R"({uri "urn:x", name "n"})")), R"({uri "urn:x", name "n"})", "<x/>"},
        {x(qname()), R"({name "a:b"})", "0233S 'a:b'"},
        {x(qname()), R"({uri "", name "n"})", "0231S"},
        {x(qname()), R"({uri "a b", name "n"})", "0231S 'a b'"},
    });
    // The element takes the default namespace, but the name in its content is written with the
    // prefix d, so both are declared.
    expect_documents(
        {{x(in_d(qname())), R"({uri "urn:d", name "n"})", R"(<x xmlns="urn:d" xmlns:d="urn:d">d:n</x>)"}},
        kWithDefault);
}

TEST(ExerNamespaces, GeneratedPrefixesAvoidTheApplications) {
    const Type name = x(in_d(qname()));
    ExerWorld world({name});
    // Takes the very prefix the encoder would generate first, so that urn:x has to get one of
    // another series, nt0.
    ASSERT_EQ(zeqSetNamespacePrefix(world, "urn:d", "ns0"), 0);
    EXPECT_EQ(world.document(name, R"({uri "urn:x", name "n"})"),
              R"(<ns0:x xmlns:ns0="urn:d" xmlns:nt0="urn:x">nt0:n</ns0:x>)");
}

// Writes the texts as octets, which spares the doubling of quotes in value notation; no texts give
// {any {}}.
std::string items(const std::vector<std::string>& texts) {
    std::string all;
    for (const std::string& text : texts) all += (all.empty() ? "" : ", ") + octets_of(text);
    return "{any {" + all + "}}";
}

TEST(ExerWildcards, AnyAttributes) {
    // A wildcard is a list of namespaces and a flag: with false only those listed are allowed,
    // with true all but those. An empty entry stands for attributes without a namespace.
    const auto open = [](const Wildcard& wildcard) {
        return sequence("R", {{"any", sequence_of(utf8()).any_attributes(wildcard)}});
    };
    const Type any = open({});
    const Type beside =
        in_d(sequence("R", {{"k", in_d(integer()).attribute()},
                            {"any", sequence_of(utf8(Store::Wide16), Store::Linked).any_attributes()}}));
    // An item is an optional URI, a space, and an attribute. The encoder replaces the URI by a
    // prefix and keeps the quotes as given; the decoder returns double quotes, except around a
    // value that contains one. The last row is not an attribute wildcard within an element, so its
    // items are plain elements.
    expect_documents({
        comes_back_as(R"({any {"urn:x a=""1""", "urn:x b=""2"""}})",
                      {any, items({R"(urn:x a="1")", "urn:x b='2'"}),
                       R"(<R xmlns:ns0="urn:x" ns0:a="1" ns0:b='2'/>)", true}),
        comes_back_as(R"({any {"a='&lt;&#x41;""'", "http://www.w3.org/XML/1998/namespace a=""1"""}})",
                      {any, items({" a = '&lt;&#x41;\"' ", "http://www.w3.org/XML/1998/namespace a='1'"}),
                       "<R a='&lt;&#x41;\"' xml:a='1'/>"}),
        {any, items({}), "<R/>"},
        {any, items({"a='1'", "a='2'"}), "0218S 'a'"},
        {any, items({"urn:x 1a='1'"}), "0233S '1a'"},
        {any, items({"urn:\"x a='1'"}), "0231S"},
        {any, items({"http://www.w3.org/2000/xmlns/ a='1'"}), "0231S"},
        comes_back_as(R"({any {"urn:w a=""1"""}})", {open({{"urn:w"}, false}), items({"urn:w a='1'"}),
                                                     R"(<R xmlns:w0="urn:w" w0:a='1'/>)"}),
        {open({{"urn:w"}, false}), items({"urn:x a='1'"}), "0230S 'urn:x'"},
        {open({{""}, true}), items({"a='1'"}), "0230S"},
        comes_back_as(R"({any {"urn:x a=""1"""}})", {open({{"urn:w"}, true}), items({"urn:x a='1'"}),
                                                     R"(<R xmlns:ns0="urn:x" ns0:a='1'/>)"}),
        {x(sequence_of(utf8()).any_attributes()), R"({"a='1'"})", "<x><UTF8String>a='1'</UTF8String></x>"},
    });
    // An item goes into the start tag nearly as it is, so it must be exactly one well-formed
    // attribute: no second one, no <, no unknown entity and no declaration of a namespace.
    for (const char* item :
         {"", " ", "a", "a=1", "a='1", "a='1'x", "='1'", "u a b='1'", "a='1' b='2'", "a=b='1'", "a='<'",
          "a='\x01'", "a='&'", "a='&own;'", "a='&#1;'", "a='&#x;'", "xmlns='urn:x'"})
        expect_documents({{any, items({item}), "0247S"}});
    // Two attributes of one element may not share namespace and name. urn:d k meets the component
    // k and is refused, while j is free.
    expect_documents({comes_back_as(R"({k 1, any {"urn:d j=""2"""}})",
                                    {beside, R"({k 1, any {"urn:d j='2'"}})",
                                     R"(<R xmlns="urn:d" xmlns:d="urn:d" d:k="1" d:j='2'/>)"}),
                      {beside, R"({k 1, any {"urn:d k='2'"}})", "0218S 'k'"}},
                     kWithDefault);
}

TEST(ExerWildcards, AnyElement) {
    // With this flag the decoder returns the element as it was written, down to the space in
    // "</p:a >".
    const Type record = sequence("R", {{"e", utf8().any_element().exer_flags(0, ZEQ_EXER_VERBATIM)}});
    expect_documents({
        {record, R"({e "<p:a xmlns:p='urn:p'>t<b/></p:a >"})",
         "<R>\n  <p:a xmlns:p='urn:p'>t<b/></p:a >\n</R>"},
        {record, R"({e "<a><![CDATA[<![CDATA[]]></a>"})", "<R><a><![CDATA[<![CDATA[]]></a></R>"},
        {record, R"({e "<xml:a/>"})", "<R><xml:a/></R>"},
        {record, R"({e "<xmlfoo:a/>"})", "0232S 'xmlfoo'"},
        {record, R"({e "<1a/>"})", "0233S '1a'"},
        {x(utf8().any_element()), R"("")", "0256S"},
    });
    // The text must be one complete element. "<a><b></R><R></b></a>" would close the parent, and
    // the last text is three elements, which look like one if the CDATA mark inside the comment is
    // taken for real.
    for (const std::string text :
         {"", "<a>x</b>", "<a>t</ab>", "<a>", "text", "<?p?><a/>", "<a/><b/>", "<!--c-->",
          "<a><b></R><R></b></a>", "<a><!-- <![CDATA[ --></a><b/><a><!-- ]]> --></a>"})
        expect_documents({{record, "{e \"" + text + "\"}", "0256S"}});
}

TEST(ExerEncode, SurvivesLackOfMemory) {
    const Type inner = integer().named("N");
    // The components need memory for different things: a hundred namespaces each for attributes
    // and names, an inner encoding, and base64 of a long text.
    const Type record = in_d(sequence("R", {{"any", sequence_of(utf8(Store::Wide16)).any_attributes()},
                                            {"q", sequence_of(qname()).list()},
                                            {"c", containing(inner, ZEQ_BER)},
                                            {"s", bmp().base64()}}));
    std::string attributes, names;
    for (int i = 0; i < 100; ++i) {
        attributes += (i ? ", \"urn:a" : "\"urn:a") + std::to_string(i) + " a='1'\"";
        names += (i ? ", {uri \"urn:q" : "{uri \"urn:q") + std::to_string(i) + "\", name \"n\"}";
    }
    ExerWorld world({record});
    void* const value = world.make(record, "{any {" + attributes + "}, q {" + names +
                                               "}, c CONTAINING 5, s \"" + repeated("a", 9000) + "\"}");
    // Encoded before any allocation fails, as the measure for the last attempt.
    const std::string expected = world.document(record, value);
    // document() returns the message when encoding fails, and comparing with that would prove
    // nothing.
    ASSERT_TRUE(expected.starts_with("<d:R"));
    // Taken once value exists, so that what the encoder leaves behind is the sole difference.
    const uint64_t live = CountingMemory::live();
    DataBuffer encoding{};
    // Fails the first allocation, then the second, and so on, until an encoding needs fewer than k
    // and succeeds.
    for (uint64_t k = 1;; ++k) {
        world.fail_allocation(k);
        // Cleared for each attempt, so the encoder allocates the output itself and nothing of a
        // failed attempt is carried over.
        const int code = zeqEncode(world, 1, value, &(encoding = {}));
        // Has to precede the checks, so that nothing after the encoder meets the planned failure.
        world.fail_allocation(0);
        if (!code) break;
        ASSERT_EQ(code, ZEQ_OUT_OF_MEMORY) << "allocation " << k;
        // A failed attempt must give back all it took, whichever allocation failed.
        ASSERT_EQ(CountingMemory::live(), live) << "allocation " << k;
    }
    // The same world has been through all the failures, so this also shows that they left its
    // state usable.
    EXPECT_EQ(std::string(static_cast<char*>(encoding.value), encoding.length), expected);
    zeqFreeBuf(world, encoding.value);
}

}  // namespace
}  // namespace qorvun::test
