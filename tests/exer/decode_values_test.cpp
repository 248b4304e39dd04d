// Values without components, as other tools write them.
#include "exer/documents.h"

namespace qorvun::test {
namespace {

// Decodes hand-written XML, good and bad, and compares the value in value notation, or the
// failure, with the one stated. Most rows give the content of an element x: expect_contents adds
// the tags, and expect_values runs the row in a fresh world for each way to look names up. A
// failure is stated by its number and letter and, after a space, by how its message ends. Tests
// that need attributes, siblings or a look at the stored octets build their own types and
// documents. The types below are shared and constant; calls such as modified() in a row yield a
// variant for that row.
const Type kColour = enumerated({{"red", 0}, {"green", 1}, {"minus", -1}});
// A signed octet ends at 127, so the name far is known but its 200 cannot be stored: 0023E 200.
const Type kFar = enumerated({{"near", 0}, {"far", 200}}).width(1);
// The second list holds additions, which makes a name in neither list decode as unknown, where
// kColour.extensible() still refuses blue.
const Type kGrowing = enumerated({{"a", 0}}, {{"b", 1}});
// Bits 1 and 2 have no name. The highest bit named sets the length: a alone gives '1'B, b alone
// '0001'B.
const Type kFlags = bits({{"a", 0}, {"b", 3}});

// The content of an element x, and its value or failure.
struct Content {
    Type type;
    std::string text;
    // For a failure, the first five characters must begin the message and those from the seventh
    // on must end it; "0155E" alone leaves the ending open.
    std::string value;
    // Combined with decodingFlags by exclusive or, so NOCONSTRAIN changes that one flag and leaves
    // the rest.
    uint32_t flags = 0;
};

// The text goes in between the tags unescaped, so a row can hold references, comments, CDATA or
// child elements.
void expect_contents(const std::vector<Content>& contents, const Setting& setting = {}) {
    for (const auto& [type, text, value, flags] : contents)
        expect_values({{x(type), "<x>" + text + "</x>", value, flags}}, setting);
}

// The items stand in one text with white space between them, so an item cannot contain any: "Zm
// 9v" is two items in base64.
Type words(const Type& item) {
    return sequence_of(item).list();
}

TEST(ExerDecode, Integers) {
    // Eight octets each for the first two, so the rows can probe both sides of 2^64 - 1 and of
    // 2^63.
    const Type wide = integer().width(8), natural = integer(Store::Unsigned).width(8),
               huge = integer(Store::Huge);
    const Type named = integer({{"one", 1}, {"less", -1}});
    // The first row joins 1, 2, &#x33; (the digit 3) and a CDATA 4 to 1234. 18446744073709551616
    // is one more than 64 bits hold: its last digit no longer fits, and the message ends with the
    // number read before it, 1844674407370955161. 9223372036854775808 still fits an unsigned
    // number, so it is reported whole when the signed type refuses it.
    expect_contents({
        {integer(), "\n 1<!-- -->2&#x33;<![CDATA[4]]>\t", "1234"},
        {integer(), "007", "0221S"},
        {integer(), "-0", "0220S"},
        {integer(), "+5", "0219S"},
        {integer(), " ", "0155E 'x'"},
        {integer(), "-", "0155E"},
        {integer(), "1x", "0250S 'x'"},
        {integer(), "1 2", "0154E"},
        {integer().modified(), "+007", "7"},
        {integer(Store::Unsigned).modified(), "-0", "0"},
        {integer().width(1), "128", "0023E 128"},
        {natural, "18446744073709551615", "18446744073709551615"},
        {natural, "18446744073709551616", "0023E 1844674407370955161"},
        {natural, "-1", "0076S"},
        {wide, "-9223372036854775808", "-9223372036854775808"},
        {wide, "9223372036854775808", "0023E 9223372036854775808"},
        {named, " <less></less> ", "less"},
        {named, "<two/>", "0215S 'two'"},
        {named.modified(), " less ", "less"},
        {named.text(), " +5 ", "5"},
        {named.text(), " one", "0215S ' one'"},
        {named.text(), "", "0155E"},
        {huge, "0", "0"},
        {huge, "-00", "0220S"},
        {huge.modified(), "+00" + repeated("9", 30), repeated("9", 30)},
        {huge.at_least(0), "-1", "0076S"},
        {huge, repeated("9", 10'000), "0144E 4096"},
    });
}

TEST(ExerDecode, HugeIntegersHaveTheOctetsOfTheirMagnitude) {
    const Type huge = x(integer(Store::Huge));
    ExerWorld world({huge});
    // Value notation would not show the octets, hence the look at the store. +128 needs 00 80, so
    // -128 takes two octets as well, FF 80, though 80 alone could express it.
    for (auto [text, octets] :
         {std::pair<std::string, std::string>{"<x>0</x>", "00"}, {"<x>-128</x>", "FF 80"}}) {
        void* value = nullptr;
        // An assertion that ends the test, since the lines after it read through value.
        ASSERT_EQ(world.decode_to(text, value), 0);
        // Has to come before the release, because it reads the decoded value.
        const StringView stored = string_of(world.ref(huge, value));
        EXPECT_EQ(to_hex({stored.octets(), stored.count}), octets);
        world.release(huge, value);
    }
}

TEST(ExerDecode, NamesOfValues) {
    // Whether a name comes as an empty element or as a word depends on the variant: kColour takes
    // <minus/>, modified() the bare word, use_number() the number. The wrong form is refused even
    // when its name is known. In the list "b c a" the unknown c keeps its place between the other
    // two.
    expect_contents({
        {boolean(), "\n<true> </true>\n", "TRUE"},
        {boolean(), "true", "0155E"},
        {boolean(), "<yes/>", "0217S 'yes'"},
        {boolean(), "<true>1</true>", "0154E"},
        {boolean(), "<p:true xmlns:p='urn:p'/>", "0217S 'p:true'"},
        {boolean().modified(), " 0 ", "FALSE"},
        {boolean().modified(), "TRUE", "0217S 'TRUE'"},
        {boolean().text({{"true", "o k"}}), "o k", "TRUE"},
        {kColour, " <minus/>", "minus"},
        {kColour, "1", "0155E"},
        {kFar, "<far/>", "0023E 200"},
        {kFar.modified(), "far", "0023E 200"},
        {kColour, "<red k='1'/>", "0229S 'k'"},
        {kColour.use_number(), "-1", "minus"},
        {kColour.use_number(), "2", "0071S 2"},
        {kColour.use_number(), "<blue/>", "0155E"},
        {kColour.extensible(), "<blue/>", "0215S 'blue'"},
        {kGrowing, "<c/>", "unknown"},
        {kGrowing.modified(), "c and d", "unknown"},
        {kGrowing.text(), "", "0155E"},
        {words(kGrowing.modified()), "b c a", "{b, unknown, a}"},
        {null(), " ", "NULL"},
        {null(), "x", "0155E"},
    });
}

TEST(ExerDecode, Reals) {
    const Type modified = real().modified(), decimal = real(Store::Text).decimal();
    // 1E-400 is too small for a double and becomes 0, while 1E309 is too large and fails, as -1E39
    // does in four octets. A 1 with 255 zeros would fit a double, yet is refused for its 256
    // characters; decimal() takes even 301. Store::Text keeps "+1.50E03" as written, but decimal()
    // drops the sign of -0.0.
    expect_contents({
        {real(), " 1.5e3 ", "1500"},
        {real(), "5.", "5"},
        {real(), "-0", "-0"},
        {real(), "\n<MINUS-INFINITY></MINUS-INFINITY>\n", "MINUS-INFINITY"},
        {real(), "1E-400", "0"},
        {real(), ".5", "0155E"},
        {real(), "1E", "0155E"},
        {real(), "1.5x", "0155E"},
        {real(), "+1", "0219S"},
        {real(), "1E05", "0245S"},
        {real(), "INF", "0244S MODIFIED-ENCODINGS keyword"},
        {real(), "1E309", "0099E"},
        {real().width(4), "-1E39", "0099E"},
        {real(), "1" + repeated("0", 255), "0155E"},
        {real().decimal(), "1" + repeated("0", 300), "1e+300"},
        {real().decimal(), "-0", "0"},
        {modified, "+.5E+01", "5"},
        {modified, "NaN", "NOT-A-NUMBER"},
        {modified, "<PLUS-INFINITY/>", "0241S"},
        {real(Store::Text).modified(), "+1.50E03", "+1.50E03"},
        {real(Store::Mixed), "0.0", "0.0"},
        {decimal, "-0.0", "0.0"},
        {decimal, "1E1", "0242S"},
        {decimal, "-INF", "0244S is applied"},
    });
}

TEST(ExerDecode, ObjectIdentifiersAndTimes) {
    // In {0 0 24 200} the 24 is the letter x by its place in the alphabet. A number in parentheses
    // decides the component, so member-body(2) gives 2. 65536 is one more than two octets hold,
    // and the 1 followed by 65536 times ".1" has 65537 components. With NOCONSTRAIN the month 13
    // passes, and the spaces around the time are gone all the same.
    expect_contents({
        {oid(), " itu-t.recommendation.x.200 ", "{0 0 24 200}"},
        {oid(), "2.18446744073709551615", "{2 18446744073709551615}"},
        {oid(Store::Linked), "joint-iso-itu-t.member-body(2).5", "{2 2 5}"},
        {oid(), "iso.40", "0010S 1"},
        {oid(), "2", "0010S 1"},
        {oid(Store::Pointer), "2", "0010S 0"},
        {relative_oid(), "2", "{2}"},
        {oid(), "1.2.", "0155E"},
        {oid(), "1.2,3", "0250S ','"},
        {oid(Store::Pointer).width(2), "1.2.65536", "0025E 65536"},
        {oid(Store::Pointer), "1" + repeated(".1", 65'536), "0027S 65537"},
        {generalized_time(), " 20230101120000Z\n", R"("20230101120000Z")"},
        {generalized_time(), "20231301120000Z", "0012S 13"},
        {generalized_time(), repeated("1", 65), "0227S 64"},
        {utc_time(), "today", "0155E"},
        {generalized_time(Store::Terminated), " 20231301120000Z ", R"("20231301120000Z")", NOCONSTRAIN},
        {generalized_time(Store::Terminated), "20231301120000Z", "0012S 13"},
        {iso_time(31), " ", "0155E"},
    });
}

TEST(ExerDecode, BitsAndOctets) {
    const Type base64 = octets().base64();
    // Named bits have no fixed length: zeros at the end are dropped or added to meet the size. So
    // 101000 fits size(0, 3) as '101'B, 101001 needs six bits and fails, and a under size(8, 9) is
    // filled up to '10000000'B. AAECAwQ= stands for five octets, one more than the fixed four.
    expect_contents({
        {bits(), " 10 1\n1 ", "'1011'B"},
        {bits(), "102", "0250S '2'"},
        {bits(), "<a/>", "0216S"},
        {kFlags, "<b/> <a></a><b/>", "'1001'B"},
        {kFlags.text(), " b\na ", "'1001'B"},
        {kFlags.text().size(8, 9), "a", "'10000000'B"},
        {kFlags.text().size(0, 3), "b", "0063S 4"},
        {kFlags.text(), "a c", "0215S 'c'"},
        {kFlags.size(0, 3), "101000", "'101'B"},
        {kFlags.size(0, 3), "101001", "0063S 6"},
        {words(kFlags.text()), "b 01 a", "{'0001'B, '01'B, '1'B}"},
        {octets(), "0a 0\nB", "'0A0B'H"},
        {octets(), "0a0", "0037E"},
        {octets(), "0ag", "0250S 'g'"},
        {octets().modified(), "0a 0b", "0154E"},
        {octets(Store::Fixed).size(2), "0a", "0063S 1"},
        {base64, " Zm9v\n Ym Fy ", octets_of("foobar")},
        {words(base64), "Zm9v YmFy", "{" + octets_of("foo") + ", " + octets_of("bar") + "}"},
        {words(base64), "Zm 9v", "0222S"},
        {words(base64), "Zm9_ Zm9v", "0224S"},
        {base64, "Zm9", "0224S"},
        {base64, "Zg== x", "0250S 'x'"},
        {octets(Store::Fixed).size(4).base64(), "AAECAwQ=", "0063S 5"},
    });
}

TEST(ExerDecode, Characters) {
    // One character in two octets. Sizes count characters: three of them fit size(1, 3) with their
    // six octets, four do not.
    const std::string e = "\xC3\xA9";
    // A line end \r\n arrives as \n. With base64() the octets are UTF-8 first and characters
    // second: w6k= is C3 A9 and is stored as E9, 6Q== is a lone E9 and no UTF-8, and xIA= is
    // U+0100, which chars(25) refuses. YQBi holds a zero octet, which a terminated string cannot
    // contain.
    expect_contents({
        {utf8(), " a&lt;<![CDATA[<&]]><?p?>\r\n",
         R"(" a<<&)"
         "\n\""},
        {utf8().replace_whitespace(), "\ta\n b", R"(" a  b")"},
        {utf8().collapse_whitespace(), " a\n&#9; b ", R"("a b")"},
        {ia5().collapse_whitespace(), " a <bel></bel>  b ", "\"a \a b\""},
        {ia5(), "a<b/>", "0154E"},
        {ia5(), "<bel xmlns='urn:x'/>", "0154E"},
        {ia5(Store::Terminated), "a<nul/>", "0175E {0,0,0,0}"},
        {words(ia5()), "a<bel/>", "0154E"},
        {printable(), "&#x100;", "0175E {0,0,1,0}"},
        {bmp(), "&#x10000;", "0175E {0,1,0,0}"},
        {universal(), "&#x10000;", "\"\xF0\x90\x80\x80\""},
        {utf8().size(1, 3), e + e + e, '"' + e + e + e + '"'},
        {utf8().size(1, 3), e + e + e + e, "0063S 4"},
        {bmp().size(1, 3), "abcd", "0063S 4"},
        {bmp().size(1, 3), "abcd", R"("abcd")", NOCONSTRAIN},
        {utf8(), "\xED\xA0\x80", "0120S"},
        {chars(35), "ISO", "0334E"},
        {visible(Store::Fixed).size(5), "ab", R"("ab   ")"},
        {chars(25).base64(), "w6k=", "\"\xE9\""},
        {chars(25).base64(), "6Q==", "0120S"},
        {chars(25).base64(), "xIA=", "0120S"},
        {utf8().base64(), "ww==", "0120S", NOCONSTRAIN},
        {bmp().base64(), "8JCAgA==", "0175E"},
        {ia5(Store::Terminated).base64(), "YQBi", "0175E {0,0,0,0}"},
    });
    // An extensible size lets a longer text be valid, but the inline store still has room for
    // three characters only.
    const Type cut = ia5(Store::Inline).size(0, 3).extensible();
    // So abcd is cut to abc here, whereas the size without extension refuses it even with
    // NOCONSTRAIN. In the attribute a plain tab turns into a space, &#9; stays a tab, and value
    // notation doubles the quote.
    expect_values({{sequence("R", {{"s", cut}}), "<R><s>abcd</s></R>", R"({s "abc"})"},
                   {sequence("R", {{"s", ia5(Store::Inline).size(0, 3)}}), "<R><s>abcd</s></R>", "0063S 4",
                    NOCONSTRAIN},
                   {as_attribute(utf8()), "<R x='a\tb&#9;\"'/>", "{x \"a b\t\"\"\"}"}});
    const Type prefixed = ia5().exer_flags(0, ZEQ_EXER_CONTROL_PREFIX);
    // With the flag, the element of a control character must be in the control namespace; the same
    // name without a namespace is an unexpected element.
    expect_contents({{prefixed, "<bel xmlns='urn:c'/>", "\"\a\""}, {prefixed, "<bel/>", "0154E"}},
                    {.exer = {.namespaces = {{0, "urn:c", "c"}}, .controlNamespace = "urn:c"}});
}

TEST(ExerDecode, QNames) {
    const Type inside = sequence("R", {{"a", qname().attribute()}, {"e", qname()}});
    // The prefix xml needs no declaration, unlike p. In "n m" the space ends the name, so m is the
    // surplus.
    expect_contents({
        {qname(), " n\n", R"({name "n"})"},
        {qname(), "xml:n", R"({uri "http://www.w3.org/XML/1998/namespace", name "n"})"},
        {qname(), "p:n", "0193S 'p:n'"},
        {qname(), "n m", "0250S 'm'"},
        {qname(), ":n", "0210S"},
        {qname(), "n:", "0209S"},
        {qname(), "", R"(0049E "name")"},
        {qname(ia5().size(0, 2)), "abc", "0063S 3"},
    });
    // The attribute is read when the reader stands at the child, which binds the prefix anew.
    expect_values({{inside, "<R a='p:a' xmlns:p='urn:1'><e xmlns:p='urn:2'>p:e</e></R>",
                    R"({a {uri "urn:1", name "a"}, e {uri "urn:2", name "e"}})"},
                   {inside, "<R a='p:a'><e xmlns:p='urn:2'>p:e</e></R>", "0193S 'p:a'"}});
}

TEST(ExerDecode, EmptyContentStandsForItsValueInEveryForm) {
    const struct {
        Type type;
        std::string value;
    } cases[] = {
        {integer(0, 300), "256"},
        {kColour, "green"},
        {boolean(), "TRUE"},
        {real(), "1.5"},
        {bits().size(10), "'1010101011'B"},
        {octets().size(2), "'C3A9'H"},
        {utf8().size(3), R"("foo")"},
        {oid(), "{2 100 3}"},
        {generalized_time(), R"("20200101103015Z")"},
        {words(utf8()), R"({"a", "b"})"},
        {qname(), R"({uri "urn:x", name "n"})"},
        {choice("", {{"n", integer()}, {"s", utf8()}}).use_union(), R"(s : "1")"},
    };
    // Each form of a type is tried, as the default has to be found in whatever way the value is
    // stored.
    for (const auto& [type, value] : cases)
        for (const Type& plain : every_form(type, is_segmented)) {
            SCOPED_TRACE(plain.form());
            const Type form = plain.default_for_empty(value);
            // The default is tried at the root, in an attribute and in an element that has only a
            // comment. The n after e shows that decoding goes on at the right place once the
            // default is taken.
            expect_values(
                {{x(form), "<x/>", value},
                 {sequence("R", {{"a", form.attribute()}, {"e", form}, {"n", null()}}),
                  "<R a=''><e><!--c--></e><n/></R>", "{a " + value + ", e " + value + ", n NULL}"}});
        }
    // White space is content. It does not call for the default, even where collapsing leaves an
    // empty text or a list without items.
    expect_contents({{integer().default_for_empty("5"), " ", "0155E"},
                     {utf8().collapse_whitespace().default_for_empty(R"("d")"), " ", R"("")"},
                     {words(integer()).default_for_empty("{1}"), " ", "{}"}});
}

// What a handler finds behind an empty element is its parent's.
TEST(ExerDecode, AnEmptyElementTakesNothingOfItsParent) {
    const auto before_text = [](const Type& type) {
        return sequence("E", {{"t", sequence_of(utf8())}, {"a", type}}).embed_values();
    };
    // 11 would be valid content for these types, so a handler that read past </a> would take it
    // without an error. It belongs to the second text of t, and the integer fails because a is
    // empty.
    expect_values({{before_text(utf8()), "<E><a/>11</E>", R"({t {"", "11"}, a ""})"},
                   {before_text(octets()), "<E><a/>11</E>", R"({t {"", "11"}, a ''H})"},
                   {before_text(words(integer())), "<E><a/>11</E>", R"({t {"", "11"}, a {}})"},
                   {before_text(integer()), "<E><a/>11</E>", "0155E"},
                   {x(integer()), "<x/>11", "0155E"}});
}

TEST(ExerDecode, NeedsOnlyTheSlotsOfItsValue) {
    // Both strings named Terminated or base64() get by without what plain utf8() lacks, and the
    // set without what the sequence lacks.
    expect_contents({{octets(Store::Linked), "01", "0002S"},
                     {real(), "1", "0002S"},
                     {utf8(), "a", "0002S"},
                     {utf8(Store::Terminated), "a", R"("a")"},
                     {utf8().base64(), "YQ==", R"("a")"},
                     {sequence("", {}), "", "0002S"},
                     {set("", {}), "", "{}"}},
                    {.exer = {.lackingKinds = {7}, .lackingVariants = {3, 15}}});
}

}  // namespace
}  // namespace qorvun::test
