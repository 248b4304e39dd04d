// Elements inside of elements, their lines, and the instructions that shape them.
#include "core/restore.h"
#include "exer/documents.h"

namespace qorvun::test {
namespace {

// Encodes ASN.1 values whose XML depends on nesting or on instructions such as use_type, use_nil,
// embed_values and use_order, and compares the result with exact text or with the error code it
// starts with. A row holds a type, a value in value notation and the expected document;
// comes_back_as wraps rows whose document reads back as a different value or an error. Tests that
// need changed flags, raw structs or a replaced handler build an ExerWorld and call document or
// encode on it. A type's position in the world's list is its PDU number, and changes to a world
// affect the later calls in that test.
const Type kEither = choice("C", {{"a", integer()}, {"b", boolean()}});
// Mostly the first component of types with embed_values(), where its items become the character
// data before, between and after the child elements.
const Type kTexts = sequence_of(utf8());

// Gives the outer element the fixed name L, so that the rows show how the items are written.
Type list(const Type& item) {
    return sequence_of(item).named("L");
}

TEST(ExerEncode, ComponentsAndAlternatives) {
    // The one component is optional, so the value {} has no content. Untagged, it then leaves no
    // trace in its parent, which is why {g {}} gives <R/>.
    const Type inner = sequence("", {{"c", boolean(), optional}});
    // The value {a 1, c 3} carries the later addition c but not b, which is not optional. Encoding
    // must stop with 0088E and name b, also when the sequence is untagged inside another one.
    const Type growing =
        sequence("R", {{"a", integer()}, {"b", integer(), addition}, {"c", integer(), addition}});
    // The four remarks go, in order, before the start tag, after it, before the end tag and after
    // that. An attribute has no such places, so its remarks are dropped and the document is just
    // <R x="1"/>.
    expect_documents({
        {sequence("Root", {{"a", integer()}, {"b", inner}}), "{a 1, b {c TRUE}}",
         "<Root>\n  <a>1</a>\n  <b>\n    <c><true/></c>\n  </b>\n</Root>"},
        {x(inner), "{}", "<x/>"},
        {sequence("R", {{"a", integer().name_as("A")}, {"k", utf8().attribute().name_as("K")}}),
         R"({a 1, k ""})", R"(<R K=""><A>1</A></R>)"},
        {sequence("R", {{"g", inner.untagged()}, {"h", kEither.untagged()}}), "{g {c TRUE}, h a : 1}",
         "<R>\n  <c><true/></c>\n  <a>1</a>\n</R>"},
        {sequence("R", {{"g", inner.untagged()}}), "{g {}}", "<R/>"},
        {x(inner.untagged()), "{c TRUE}", "<x><c><true/></c></x>"},
        {kEither, "a : 1", "<C>\n  <a>1</a>\n</C>"},
        {kEither, "NONE", "0009S 0"},
        {growing, "{a 1, c 3}", "0088E \"b\""},
        {sequence("R", {{"g", growing.untagged()}}), "{g {a 1, c 3}}", "0088E \"b\""},
        {x(inner.remarks({"<?a?>", "<?b?>", "<!--c-->", "<?d?>"})), "{}", "<?a?><x><?b?><!--c--></x><?d?>"},
        {as_attribute(integer().remarks({"<?a?>", "<?b?>"})), "{x 1}", R"(<R x="1"/>)"},
    });
}

TEST(ExerEncode, Lists) {
    // With list() the items share one text, separated by spaces, instead of having an element
    // each.
    const Type numbers = sequence_of(integer()).list();
    const Type colour = enumerated({{"a", 1}, {"b", 2}});
    // For the item's element, name_as on the item wins over element_named on the list, which wins
    // over the item's type name. Lines break by width: eleven <NULL/> of 7 characters plus an
    // indent of 2 fill 79 columns, so the twelfth starts a new line, while 100 numbers in an
    // attribute stay on one line. An empty string in a space-separated list would vanish, hence
    // 0237S. With four items and a limit of two, the default form reports its full count 4 and the
    // linked form 3, the first count past the limit.
    expect_documents({
        {list(integer()), "{1, 2}", "<L>\n  <INTEGER>1</INTEGER>\n  <INTEGER>2</INTEGER>\n</L>"},
        {list(integer().named("N")), "{1}", "<L><N>1</N></L>"},
        {list(integer().named("N")).element_named("n"), "{1}", "<L><n>1</n></L>"},
        {list(integer().name_as("m")).element_named("n"), "{1}", "<L><m>1</m></L>"},
        {list(integer()), "{}", "<L/>"},
        {list(kEither), "{a : 1, b : TRUE}", "<L>\n  <a>1</a>\n  <b><true/></b>\n</L>"},
        {list(kEither.untagged().modified()), "{a : 1, a : 2}", "<L>\n  <a>1</a>\n  <a>2</a>\n</L>"},
        {list(kEither.untagged()), "{a : 1}", "<L>\n  \n    <a>1</a>\n</L>"},
        {list(boolean()), "{TRUE, FALSE}", "<L>\n  <true/><false/>\n</L>"},
        {list(null()), "{" + repeated("NULL", 12, ", ") + "}",
         "<L>\n  " + repeated("<NULL/>", 11) + "\n  <NULL/>\n</L>"},
        {list(colour.use_number()), "{a, b}", "<L>1 2</L>"},
        {list(colour.text()), "{a, b}", "<L>a b</L>"},
        // No content could stand for an item that has no element: it would be lost.
        {list(colour.default_for_empty("a")), "{a, b, a}", "<L>\n  <a/><b/><a/>\n</L>"},
        {list(colour.text().default_for_empty("a")), "{a, b, a}", "<L>a b a</L>"},
        {list(boolean().text().default_for_empty("TRUE")), "{TRUE}", "<L>true</L>"},
        {sequence("R", {{"l", list(integer()).element_named("n").untagged()}}), "{l {1, 2}}",
         "<R>\n  <n>1</n>\n  <n>2</n>\n</R>"},
        {sequence("R", {{"l", numbers}}), "{l {1, 2, 3}}", "<R>\n  <l>\n    1 2 3\n  </l>\n</R>"},
        {x(numbers), "{" + repeated("1234", 17, ", ") + "}",
         "<x>\n  " + repeated("1234", 16, " ") + "\n  1234\n</x>"},
        {as_attribute(numbers), "{x {" + repeated("1234", 100, ", ") + "}}",
         "<R x=\"" + repeated("1234", 100, " ") + "\"/>", true},
        {x(kTexts.list()), R"({"a", ""})", "0237S"},
        {list(integer()).size(0, 2), "{1, 2, 3, 4}", "0016S 4"},
        {list(integer()).size(0, 2).stored(Store::Linked), "{1, 2, 3, 4}", "0016S 3"},
    });
}

TEST(ExerEncode, TypeAttributes) {
    // One component is an attribute and one an optional element, so xsi:type has to share the
    // start tag with a, whether or not the element has content.
    const Type record = sequence("", {{"a", integer().attribute()}, {"x", integer(), optional}});
    // The first alternative is the one a reader assumes without xsi:type, so n is written bare and
    // s is named. With alternative_order({1, 0}) the roles swap and n needs the attribute.
    const Type variants = choice("V", {{"n", integer()}, {"s", record}}).use_type();
    // The name of the string alternative is a parameter so that nested() can make it collide with
    // a name in the outer choice.
    const auto either = [](const std::string& second) {
        // The text 1 fits both i and the string, so the string needs xsi:type="s" to be told
        // apart. An attribute cannot carry xsi:type, so there {x s : "1"} comes back as i : 1.
        // Without typed alternatives the text true comes back as the string, which stands before
        // b.
        return choice("U", {{"i", integer()}, {second, utf8().identified_by_type()}, {"b", boolean().text()}})
            .use_union();
    };
    // Both choices want the single xsi:type of the element V. For u : i : 1 it names u, and for u
    // : s : "1" the inner name s takes its place. If the inner alternative is called n, like one
    // of the outer choice, a reader could not tell which is meant, and the result is 0235S.
    const auto nested = [&](const std::string& second) {
        return choice("V", {{"n", integer()}, {"u", either(second)}}).use_type();
    };
    const Type simple = sequence("", {{"c", either("s"), optional}}).use_nil();
    // As n comes first, d has to be named by xsi:type. Once alternative_order puts d first, d
    // needs no attribute, and xsi:type can name the alternative s inside the union instead.
    const Type derived = choice("V", {{"n", integer()}, {"d", simple}}).use_type();
    // The type name is a qualified name: the alternative renamed T in urn:t is written as t:T, and
    // its prefix has to be declared on the same element even though no element uses it.
    expect_documents({
        {derived, R"(d : {c s : "a"})", "<V" + kXsi + R"( xsi:type="d">a</V>)"},
        {derived.alternative_order({1, 0}), R"(d : {c s : "1"})", "<V" + kXsi + R"( xsi:type="s">1</V>)"},
        {variants, "n : 5", "<V>5</V>", true},
        {variants, "s : {a 1, x 2}", "<V" + kXsi + " a=\"1\" xsi:type=\"s\">\n  <x>2</x>\n</V>"},
        {variants, "s : {a 1}", "<V" + kXsi + R"( a="1" xsi:type="s"/>)"},
        {variants.alternative_order({1, 0}), "n : 5", "<V" + kXsi + R"( xsi:type="n">5</V>)"},
        {choice("V", {{"n", integer()},
                      {"t", integer().name_as("T").in_namespace("urn:t", "t").default_for_empty("1")}})
             .use_type(),
         "t : 1", R"(<V xmlns:t="urn:t")" + kXsi + R"( xsi:type="t:T"/>)"},
        {either("s"), "i : 1", "<U>1</U>", true},
        {either("s"), R"(s : "1")", "<U" + kXsi + R"( xsi:type="s">1</U>)"},
        {either("s").typed_alternatives({}), R"(s : "a")", "<U>a</U>"},
        {either("s"), "s : '01'H", "0175E"},
        comes_back_as("{x i : 1}", {as_attribute(either("s")), R"({x s : "1"})", R"(<R x="1"/>)"}),
        comes_back_as(R"({i : 1, s : "true"})", {x(sequence_of(either("s").typed_alternatives({})).list()),
                                                 "{i : 1, b : TRUE}", "<x>\n  1 true\n</x>"}),
        {nested("s"), "u : i : 1", "<V" + kXsi + R"( xsi:type="u">1</V>)"},
        {nested("s"), R"(u : s : "1")", "<V" + kXsi + R"( xsi:type="s">1</V>)"},
        {nested("n"), R"(u : n : "1")", "0235S 'n'"},
        {sequence("R", {{"k", integer().attribute()}, {"c", either("s"), optional}}).use_nil(),
         R"({k 1, c s : "1"})", "<R" + kXsi + R"( xsi:type="s" k="1">1</R>)"},
    });
}

TEST(ExerEncode, UseNil) {
    const auto nillable = [](const Type& content) {
        // The element c itself is never written: its content goes straight into R. That leaves
        // xsi:nil="true" as the sign that c is absent, while <R/> without it means that c is
        // present and empty.
        return sequence("R", {{"k", integer().attribute(), optional}, {"c", content, optional}}).use_nil();
    };
    expect_documents({
        {nillable(utf8()), "{k 1}", "<R" + kXsi + R"( k="1" xsi:nil="true"/>)"},
        {nillable(utf8()), R"({c "a"})", "<R>a</R>", true},
        {nillable(utf8()), R"({c ""})", "<R/>"},
        {nillable(sequence("", {{"a", integer()}})), "{c {a 1}}", "<R>\n  <a>1</a>\n</R>"},
        {nillable(kEither), "{c a : 1}", "<R>\n  <a>1</a>\n</R>"},
    });
}

TEST(ExerEncode, EmbedValues) {
    const Type colour = enumerated({{"red", 0}, {"green", 1}});
    // The type of the texts is a parameter so that rows can vary their whitespace handling and the
    // loop at the end can vary how they are stored.
    const auto mixed = [](const Type& b, const Type& texts = kTexts) {
        // Needs one text more than there are child elements: with a and b present t holds three,
        // with neither it holds one. Any other count gives 0234S with the count found, so {t {}}
        // ends in =0.
        return sequence("E", {{"t", texts}, {"a", integer(), optional}, {"b", b, optional}}).embed_values();
    };
    // No indentation may be added inside E, since it would read back as text, but E itself can
    // still be indented within R. With the default "d", an empty E stands for the text "d", so a
    // text that is really empty cannot be written and gives 0236S. In the row with the untagged
    // list, the first <a> is taken for the component a on reading, so b comes back with one item
    // less.
    expect_documents({
        {mixed(integer()), R"({t {"x", "y", "z"}, a 1, b 2})", "<E>x<a>1</a>y<b>2</b>z</E>", true},
        {mixed(integer()), R"({t {"x", "y"}, a 1, b 2})", "0234S =2"},
        {mixed(integer()), R"({t {"x", "y", "z", ""}, a 1, b 2})", "0234S =4"},
        {mixed(integer()), "{t {}}", "0234S =0"},
        {mixed(integer()), R"({t {""}})", "<E/>"},
        {mixed(integer()).default_for_empty(R"("d")"), R"({t {"d"}})", "<E/>"},
        {mixed(integer()).default_for_empty(R"("d")"), R"({t {""}})", "0236S"},
        {mixed(integer(), sequence_of(utf8().collapse_whitespace())), R"({t {" < "}})", "<E> &lt; </E>"},
        comes_back_as(R"({t {"x", "y", "z"}, a 1, b {a : 2}})",
                      {mixed(list(kEither).untagged()), R"({t {"x", "y", "z"}, b {a : 1, a : 2}})",
                       "<E>x<a>1</a>y<a>2</a>z</E>", true}),
        {mixed(utf8().any_element()), R"({t {"x", "y"}, b "<w/>"})", "<E>x<w/>y</E>", true},
        {mixed(list(octets()).element_named("o")), R"({t {"", ""}, b {')" + repeated("01020304", 12) + "'H}}",
         "<E><b><o>" + repeated("01020304", 12, " ") + "</o></b></E>", true},
        {sequence("R", {{"e", mixed(integer())}}), R"({e {t {"x", "y"}, a 1}})",
         "<R>\n  <e>x<a>1</a>y</e>\n</R>"},
    });
    // Values that are elements themselves.
    const auto around = [](const Type& b) {
        // Leaves b as the sole source of child elements. Whether b counts as one, several or none
        // then decides how many texts are needed.
        return sequence("E", {{"t", kTexts}, {"b", b, optional}}).embed_values();
    };
    // What counts is the elements written directly into E. An untagged TRUE or an infinity is an
    // empty element and needs two texts, but the real 1 is plain text and needs one, so two give
    // 0234S =2. A tagged list is one element whatever its length, and an untagged list of two
    // needs three texts. The items of a space-separated list do not count when encoding, yet on
    // reading the blank between <red/> and <green/> comes back as a text of its own.
    expect_documents({
        {around(boolean().untagged()), R"({t {"x", "y"}, b TRUE})", "<E>x<true/>y</E>"},
        {around(real().untagged()), R"({t {"x", "y"}, b PLUS-INFINITY})", "<E>x<PLUS-INFINITY/>y</E>"},
        {around(real().width(4)).use_nil(), R"({t {"x", "y"}, b NOT-A-NUMBER})", "<E>x<NOT-A-NUMBER/>y</E>"},
        {around(real(Store::Text)).use_nil(), R"({t {"x", "y"}, b "MINUS_INFINITY"})",
         "<E>x<MINUS-INFINITY/>y</E>"},
        {around(real()).use_nil(), R"({t {"x", "y"}, b 1})", "0234S =2"},
        comes_back_as("0155E",
                      {around(real().modified()).use_nil(), R"({t {"x"}, b PLUS-INFINITY})", "<E>xINF</E>"}),
        comes_back_as(R"({t {"x", " ", ""}, b {red, green}})",
                      {around(sequence_of(colour).list()).use_nil(), R"({t {"x"}, b {red, green}})",
                       "<E>x<red/> <green/></E>"}),
        {around(colour).use_nil(), R"({t {"x", "y"}, b red})", "<E>x<red/>y</E>"},
        {around(sequence_of(colour)), R"({t {"x", "y"}, b {red, green}})", "<E>x<b><red/><green/></b>y</E>"},
        {around(sequence_of(colour).untagged()), R"({t {"x", "y", "z"}, b {red, green}})",
         "<E>x<red/>y<green/>z</E>"},
        {around(sequence_of(boolean()).untagged()), R"({t {"x"}, b {TRUE, FALSE}})", "0234S =1"},
    });
    // As a is left out, two texts surround the single element b. The document must be the same for
    // each stored form of the list of texts.
    for (const Type& texts : every_form(kTexts))
        expect_documents({{mixed(integer(), texts), R"({t {"x", "y"}, b 2})", "<E>x<b>2</b>y</E>"}});
}

TEST(ExerEncode, UseOrder) {
    // The enumeration names match the component names below, which is how an entry of o picks the
    // element to write next.
    const Type order = sequence_of(enumerated({{"a", 0}, {"b", 1}, {"c", 2}}));
    const std::vector<Member> three = {
        {"a", integer()}, {"b", integer(), optional}, {"c", integer(), optional}};
    // Puts the components that steer the encoding in front of a, b and c, so that o comes before
    // the elements it orders.
    const auto ordered = [&](std::vector<Member> first) {
        first.insert(first.end(), three.begin(), three.end());
        return sequence("O", first).use_order();
    };
    const Type plain = ordered({{"o", order}});
    // The attribute k takes no part in the order: it goes into the start tag and o does not list
    // it.
    const Type withTable = ordered({{"o", order.stored(Store::Listed)}, {"k", integer().attribute()}});
    // Combines three instructions: t supplies the texts, o the order, and c holds the ordered
    // elements without a tag of its own. If c is absent both t and o must be empty, so {t {"x"}, o
    // {}} fails although one text would suit an element that is merely empty.
    const Type all = sequence("O", {{"t", kTexts}, {"o", order}, {"c", sequence("", three), optional}})
                         .embed_values()
                         .use_order()
                         .use_nil();
    // The order must name each component present exactly once. A repeated name gives 0246S; an
    // absent component, or a number such as 7 without a name, gives 0239S. A wrong number of
    // entries gives 0240S with that number: 1 when b is present but not listed, and 4 for {a, b,
    // c, a}, where the count is reported rather than the repeated a.
    expect_documents({
        {plain, "{o {b, a}, a 1, b 2}", "<O>\n  <b>2</b>\n  <a>1</a>\n</O>"},
        {withTable, "{o {c, a}, k 0, a 1, c 3}", R"(<O k="0"><c>3</c><a>1</a></O>)"},
        {plain, "{o {a, a}, a 1}", "0246S 'a'"},
        {plain, "{o {b, a}, a 1}", "0239S"},
        {plain, "{o {7}, a 1}", "0239S"},
        {withTable, "{o {7}, k 0, a 1}", "0239S"},
        {plain, "{o {a}, a 1, b 2}", "0240S 1"},
        {plain, "{o {a, b, c, a}, a 1, b 2, c 3}", "0240S 4"},
        {all, R"({t {"x", "y", "z"}, o {b, a}, c {a 1, b 2}})", "<O>x<b>2</b>y<a>1</a>z</O>"},
        {all, "{t {}, o {}}", "<O" + kXsi + R"( xsi:nil="true"/>)"},
        {all, "{t {}, o {a}}", "0240S 1"},
        {all, R"({t {"x"}, o {}})", "0234S =1"},
    });
}

TEST(ExerEncode, OpenTypesAndContainedValues) {
    const Type number = integer().named("N"), untagged = sequence("S", {{"a", integer()}}).untagged();
    const auto in = [](const Type& type) { return sequence("R", {{"v", type}}); };
    // An open type reads back as the octets of its XML, not as a decoded value, so rows that start
    // from a decoded N or from a stored prolog both end here.
    const std::string kept = "{v " + octets_of("<N>5</N>") + "}";
    // An XML declaration may stand only at the start of a document, so it has to be removed before
    // the stored text goes inside <v>.
    const std::string stored = "{v " + octets_of("<?xml version=\"1.0\"?>\n<N>5</N>") + "}";
    // With base64 or ZEQ_BER the content is the binary encoding: 5 is 02 01 05 in BER, thus AgEF.
    // With ZEQ_EXER it is the hexadecimal form of the text <N>5</N>. A size constraint counts the
    // octets of the inner encoding: <N>123</N> has 10 and fits, <N>1234</N> has 11 and gives
    // 0016S. A fixed open type uses the element name v in place of N unless it is untagged, and an
    // untagged type still gets its element S as the root of a contained document.
    expect_documents(
        {
            comes_back_as(kept, {in(open_type()), "{v N : 5}", "<R>\n  <v>\n    <N>5</N>\n  </v>\n</R>"}),
            comes_back_as(kept, {in(open_type().packed().untagged()), "{v N : 5}", "<R>\n  <N>5</N>\n</R>"}),
            comes_back_as(kept, {in(open_type()), stored, "<R><v><N>5</N></v></R>"}),
            comes_back_as(kept, {in(any()), stored, "<R><v><N>5</N></v></R>"}),
            {in(open_type().base64()), "{v '020105'H}", "<R><v>AgEF</v></R>"},
            {in(fixed_open_type(number)), "{v " + octets_of("<v>5</v>") + "}", "<R>\n<v>5</v>\n</R>"},
            {in(fixed_open_type(number).base64()), "{v '020105'H}", "<R><v>AgEF</v></R>"},
            comes_back_as("{v " + octets_of("<p:v xmlns:p=\"urn:v\">5</p:v>") + "}",
                          {in(fixed_open_type(number).in_namespace("urn:v", "p")), "{v N : 5}",
                           R"(<R xmlns:p="urn:v"><p:v>5</p:v></R>)"}),
            comes_back_as(kept, {in(fixed_open_type(number).untagged()), "{v N : 5}", "<R><N>5</N></R>"}),
            {in(containing(number)), "{v CONTAINING 5}", "<R>\n  <v>\n    <N>5</N>\n  </v>\n</R>"},
            {in(containing(untagged)), "{v CONTAINING {a 1}}",
             "<R>\n  <v>\n    <S>\n      <a>1</a>\n    </S>\n  </v>\n</R>"},
            comes_back_as("0202S", {in(containing(number)), "{v '0102'H}", "<R><v>0102</v></R>"}),
            {in(containing(number)), "{v ''H}", "0260E"},
            {in(containing(number, kNone, octets().size(0, 10))), "{v CONTAINING 123}",
             "<R><v><N>123</N></v></R>"},
            {in(containing(number, kNone, octets().size(0, 10))), "{v CONTAINING 1234}", "0016S 11", true},
            {in(containing(number, ZEQ_BER, octets().base64())), "{v CONTAINING 5}", "<R><v>AgEF</v></R>"},
            {in(containing(number, ZEQ_BER, bits())), "{v CONTAINING 5}",
             "<R><v>000000100000000100000101</v></R>"},
            {in(containing(number, ZEQ_BER).default_for_empty("'020105'H")), "{v CONTAINING 5}",
             "<R><v></v></R>"},
            {in(containing(number, ZEQ_EXER)), "{v CONTAINING 5}", "<R><v>3C4E3E353C2F4E3E</v></R>"},
        },
        {}, {number, untagged});
}

TEST(ExerEncode, OpenTypesThatLackSomething) {
    const Type number = integer().named("N");
    const Type open = open_type().named("O"), fixed = fixed_open_type(number).named("F");
    // The order sets the PDU numbers used below: open is 1, fixed is 2 and number is 3.
    ExerWorld world({open, fixed, number});
    int five = 5;
    // Keeps five characters, the length of an error code, so that a row compares either the code
    // or the start of a document.
    const auto encode = [&](const Type& type, OpenTypeValue value) {
        return world.document(type, &value).substr(0, 5);
    };
    EXPECT_EQ(encode(open, {}), "0090E");
    EXPECT_EQ(encode(fixed, {}), "0090E");
    // A decoded value without a PDU number leaves an open type with no way to know what it holds,
    // but the fixed type already knows and encodes the 5.
    EXPECT_EQ(encode(open, {0, 0, nullptr, &five}), "0142E");
    EXPECT_EQ(encode(fixed, {0, 0, nullptr, &five}), "<F>5<");
    EXPECT_EQ(encode(open, {9, 0, nullptr, &five}), "0003S");
    EXPECT_EQ(zeqGetErrMsg(world), std::string("E0003S: PDU number not in range: 9.\n"));
    // Exclusive-or flips both flags, so the calls below run under the opposite settings from the
    // calls above. PDU 3 is within range, yet the decoded value is now refused with 0141E.
    world->encodingFlags ^= AUTOMATIC_ENCDEC | ZEQ_CHECK_STORED_XML;
    EXPECT_EQ(encode(open, {3, 0, nullptr, &five}), "0141E");
    // The octets 3C 61 are the characters <a, which is not a complete element. They come out as
    // hexadecimal digits, not as markup.
    EXPECT_EQ(world.document(open, "'3C61'H"), "<O>3C61</O>");
}

TEST(ExerEncode, RelayedExtensions) {
    const Type record =
        sequence("R", {{"k", integer().attribute()}, {"a", integer(), optional}}).extensible();
    const Type either = kEither.extensible(), variants = kEither.extensible().use_type();
    const Type holder = sequence("H", {{"v", variants}});
    const Type text = sequence("T", {{"s", utf8().untagged()}}).extensible();
    // Builds a record in which k is 1, a is absent and the given texts were kept from an unknown
    // extension. A text is either an element or an attribute, and an attribute in a namespace
    // starts with the namespace and a space.
    const auto kept = [](const std::vector<std::string>& texts) {
        std::string all;
        for (const std::string& text : texts) all += (all.empty() ? "" : ", ") + octets_of(text);
        return "{k 1, unknown {bits '1'B, encodings {" + all + "}}}";
    };
    const auto unknown = [](const std::string& text) {
        return "unknown : {tag 0, encoding " + octets_of(text) + "}";
    };
    ExerWorld world({record, either, holder, text}, {}, true);
    // A kept attribute in a namespace gets a generated prefix such as ns0, declared on R.
    // Attributes are written into the start tag even when they were kept after an element, so they
    // come back first. A kept attribute that repeats the record's own k gives 0218S, and an
    // element that is not closed gives 0256S.
    for (const Document& document : std::vector<Document>{
             comes_back_as("{k 1, unknown {bits '11'B, encodings {" + octets_of("urn:x y=\"2\"") + ", " +
                               octets_of("<z xmlns:ns0=\"urn:x\">1</z>") + "}}}",
                           {record, kept({"<z>1</z>", "urn:x y='2'"}),
                            "<R k=\"1\" xmlns:ns0=\"urn:x\" ns0:y='2'>\n  <z>1</z>\n</R>"}),
             comes_back_as(kept({"y=\"2\""}), {record, kept({"y='2'"}), "<R k=\"1\" y='2'/>"}),
             {text, "{s \"on\", unknown {bits '1'B, encodings {" + octets_of("<z/>") + "}}}", "<T>on<z/></T>",
              true},
             {record, kept({"k='2'"}), "0218S 'k'"},
             {record, kept({"<z>"}), "0256S"},
             {either, unknown("<z/>"), "<C>\n  <z/>\n</C>"},
             comes_back_as("0155E", {holder, "{v " + unknown("<v t='z'/>") + "}",
                                     "<H" + kXsi + ">\n  <v t='z'/>\n</H>"}),
         })
        expect_document(world, document);

    std::vector<std::string> many;
    // Makes 100,000 distinct attributes from 50,000 namespaces, with an a and a b in each. The
    // last is b in urn:49999, and its prefix ns49999 shows that both attributes of a namespace
    // share one prefix. Comparing every pair would take about five billion steps.
    for (int i = 0; i < 100'000; ++i)
        many.push_back("urn:" + std::to_string(i % 50'000) + (i < 50'000 ? " a=''" : " b=''"));
    EXPECT_TRUE(world.document(record, kept(many)).ends_with(" ns49999:b=''/>"));
    // Repeats the attribute made at i = 7, so the search for duplicates has to find one match
    // among 100,000.
    many.push_back("urn:7 a=''");
    EXPECT_TRUE(world.document(record, kept(many)).starts_with("0218S"));
}

TEST(ExerEncode, PrologAndMessages) {
    const Type record = sequence("R", {{"l", sequence_of(sequence("", {{"s", ia5().attribute()}}))}});
    ExerWorld world({record});
    world->encodingFlags ^= _XML_DECLARATION | COMPACT_XER_ENCODING;
    zeqSetXmlStylesheet(world, "s.xsl");
    EXPECT_EQ(world.document(record, "{l {}}"),
              "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
              "<?xml-stylesheet type=\"text/xsl\" href=\"s.xsl\"?>\n<R>\n  <l/>\n</R>");
    // Encoding must leave the caller's flags as they were even when it fails, so they are compared
    // after the error below.
    const uint64_t flags = world->encodingFlags;
    // The second item holds the control character 01, which an attribute cannot carry. The message
    // has to lead from the field s outwards through element #2 and the list l to the PDU.
    const std::string message = world.encode(record, R"({l {{s "a"}, {s '01'H}}})");
    EXPECT_EQ(message.substr(message.find(';')),
              "; check field 's' (type: IA5String) of element #2 (type: SEQUENCE) of "
              "field 'l' (type: SEQUENCE_OF) PDU #1 'R'.");
    EXPECT_EQ(world->encodingFlags, flags);

    // Changes the world's own table, so this has to stay the last step of the test.
    world.table().exer().info(record).name = nullptr;
    EXPECT_TRUE(world.document(record, "{l {}}").starts_with("0160E"));
}

TEST(ExerEncode, MessagesTellTheTypeOfAnInnerPduButNotItsField) {
    const Type inner = sequence("S", {{"e", ia5().attribute()}});
    const Type record =
        sequence("R", {{"v", open_type(), optional}, {"u", open_type().untagged(), optional}});
    ExerWorld world({record, inner});
    // Cuts off the part before the first semicolon. If a message has none, find returns npos and
    // substr throws, which fails the test.
    const auto path = [&](const std::string& value) {
        const std::string message = world.encode(record, value);
        return message.substr(message.find(';'));
    };
    EXPECT_EQ(path("{v S : {e '01'H}}"),
              "; check (type: IA5String) of field 'v' (type: OPEN_TYPE) PDU #1 'R'.");
    // An untagged open type adds a step for the inner PDU, field #1 of type S, which the tagged
    // one above does not have. Neither message names e.
    EXPECT_EQ(path("{u S : {e '01'H}}"),
              "; check (type: IA5String) of field #1 (type: S) of field 'u' (type: OPEN_TYPE) PDU #1 'R'.");
}

TEST(ExerEncode, ChecksTheConstraintsOfPdusThatAskForIt) {
    // Two equal types on purpose: they differ just in the flag cleared below, so a difference in
    // the calls seen must come from that flag.
    const Type unchecked = x(integer(0, 7)), checked = x(integer(0, 7));
    ExerWorld world({unchecked, checked});
    world.table().exer().info(unchecked).flags2 &= ~ZEQ_EXER_CHECKED;
    // A lambda can become a plain function pointer only if it captures nothing, so the list it
    // fills must be static. It then outlives the test and has to be cleared in case the test runs
    // again.
    static std::vector<int> seen;
    seen.clear();
    // Must be created before the handler is replaced, while zeqConstrainFp still holds the pointer
    // to go back to.
    const Restore checker(zeqConstrainFp);
    // The comma expression records the PDU number and then returns 0, so the handler itself does
    // not reject the 8, which lies outside 0 to 7.
    zeqConstrainFp = [](ZeqGlobal*, int pdunum, void*, ControlTable*) { return seen.push_back(pdunum), 0; };
    world.encode(unchecked, "8");
    world.encode(checked, "8");
    EXPECT_EQ(seen, std::vector{2});
}

}  // namespace
}  // namespace qorvun::test
