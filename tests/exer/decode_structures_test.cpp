// Components, alternatives and items: which element is whose, and what becomes of those that are nobody's.
#include "exer/documents.h"

namespace qorvun::test {
namespace {

const Type kTexts = sequence_of(utf8());
const Type kEither = choice("C", {{"s", utf8()}, {"n", null()}});
constexpr uint32_t kSkip = ZEQ_SKIP_UNKNOWN_XML;

Type list(const Type& item) {
    return sequence_of(item).named("L");
}
// The list has no element of its own: its items stand directly in the parent, one after another,
// each under the given name.
Type repeating(const std::string& name, const Type& item = integer()) {
    return sequence_of(item).element_named(name).untagged();
}
// Writes the expected form of relayed additions: one bit set for each text and the octets of each.
// Two texts give '11'B and two encodings.
std::string kept(const std::vector<std::string>& texts) {
    std::string all;
    for (const std::string& text : texts) all += (all.empty() ? "" : ", ") + octets_of(text);
    return "unknown {bits '" + repeated("1", texts.size()) + "'B, encodings {" + all + "}}";
}

// Once b has been read, a can't follow any more, and an obsolete d is refused like an unknown
// element. With kSkip, z goes away together with the b inside it, and the second b is dropped, so
// the first value 2 stays. Skipped elements must still be well formed: <z></y> is an error.
TEST(ExerDecode, ComponentsInOrder) {
    const Type record = sequence("R", {{"a", integer(), optional},
                                       {"b", integer()},
                                       {"c", integer(), default_("3")},
                                       {"d", null(), obsolete}});
    expect_values({
        {record, "<R>\n <!-- - -->\n <b>2</b>\n</R >", "{b 2}"},
        {record, "<R><a>1</a><b>2</b><c>4</c></R>", "{a 1, b 2, c 4}"},
        {record, "<R><b>2</b><a>1</a></R>", "0157E 'a'"},
        {record, "<R><c>4</c><b>2</b></R>", "0157E 'c'"},
        {record, "<R><b>2</b><d/></R>", "0157E 'd'"},
        {record, "<R/>", R"(0049E "b")"},
        {record, "<R>x<b>2</b></R>", "0214S"},
        {record, "<R><b>2</a></R>", "0153E 'a'"},
        {record, "<R><b xmlns='urn:x'>2</b></R>", "0157E 'b'"},
        {record, "<R><z><b>9</b></z>text<b k=''>2</b><b>5</b></R>", "{b 2}", kSkip},
        {record, "<R><z></y><b>2</b></R>", "0153E 'y'", kSkip},
    });

    ExerWorld world({record});
    void* value = nullptr;
    ASSERT_EQ(world.decode_to("<R><b>2</b></R>", value), 0);
    // The printed value {b 2} leaves c out, so this looks into the structure: an absent c must
    // hold its default 3.
    EXPECT_EQ(text_of(component_of(world.ref(record, value), "c")), "3");
    world.release(record, value);
}

TEST(ExerDecode, ComponentsInAnyOrder) {
    const std::vector<Member> members = {{"a", integer().tagged(0)}, {"b", integer().tagged(1), optional}};
    const Type bag = set("S", members);
    std::vector<Member> many;
    std::string backwards, value;
    // Seventy members are more than the bits of one 64-bit word. The document lists them from m69
    // down to m0, while the expected value has them in the order of the type.
    for (unsigned i = 0; i < 70; ++i) {
        const std::string name = "m" + std::to_string(i);
        many.emplace_back(name, null().tagged(i));
        backwards = "<" + name + "/>" + backwards;
        value += (i ? ", " : "{") + name + " NULL";
    }
    // Without skipping, a repeated a is an error in a single set. In a list of untagged sets it
    // starts the next item instead, so b, a, a, a gives three items.
    expect_values({
        {bag, "<S><b>2</b><a>1</a></S>", "{a 1, b 2}"},
        {bag, "<S><a>1</a><a>1</a></S>", R"(0048E "a")"},
        {bag, "<S><b>2</b></S>", R"(0049E "a")"},
        {bag, "<S><z/></S>", "0157E 'z'"},
        {bag, "<S><z/><a>1</a><b>2</b><z/></S>", "{a 1, b 2}", kSkip},
        {bag.extensible(), "<S><z/><a>1</a><b>2</b><z/></S>", "{a 1, b 2}"},
        {list(bag.untagged()), "<L><b>2</b><a>1</a><a>3</a><a>4</a></L>", "{{a 1, b 2}, {a 3}, {a 4}}"},
        {set("S", many), "<S>" + backwards + "</S>", value + "}"},
    });
}

TEST(ExerDecode, NamesMatchByNamespace) {
    // The prefix is the URI without its first four characters, so "urn:p" gets the prefix p.
    const auto in = [](const char* uri, const Type& type) { return type.in_namespace(uri, uri + 4); };
    const Type record = in("urn:p", sequence("R", {{"k", in("urn:p", integer()).attribute(), optional},
                                                   {"l", integer().attribute().name_as("k"), optional},
                                                   {"a", in("urn:p", integer()), optional},
                                                   {"b", in("urn:q", integer()).name_as("a"), optional},
                                                   {"c", integer(), optional}}));
    // A default namespace applies to elements and not to attributes, so the plain k is l and z:k
    // is the k in urn:p. For the same reason c needs xmlns='' to be found. Prefixes bound to one
    // URI are equal for attributes, which makes y:k and z:k a repetition, but an end tag must
    // repeat the prefix of its start tag.
    expect_values({
        {record,
         "<R xmlns='urn:p' k='2' xmlns:z='urn:p' z:k='1'><z:a>3</z:a><a xmlns='urn:q'>4</a><c "
         "xmlns=''>5</c></R>",
         "{k 1, l 2, a 3, b 4, c 5}"},
        {record, "<R xmlns='urn:p'><a xmlns='urn:q'>4</a></R>", "{b 4}"},
        {record, "<R xmlns='urn:p'><c>5</c></R>", "0157E 'c'"},
        {record, "<R xmlns='urn:q'/>", "0151E 'R'"},
        {record, "<y:R xmlns:y='urn:p' xmlns:z='urn:p'></z:R>", "0153E 'z:R'"},
        {record, "<y:R xmlns:y='urn:p' xmlns:z='urn:p' y:k='1' z:k='1'/>", "0218S 'z:k'"},
    });
}

TEST(ExerDecode, Attributes) {
    const Type record = sequence(
        "R", {{"a", integer()}, {"k", integer().attribute()}, {"d", kTexts.list().attribute(), optional}});
    // The line break in d counts as a blank, so the list has two items. The attributes
    // xsi:schemaLocation and xsi:type are accepted without being declared, but xsi:nil is refused
    // on a type that isn't nillable. An attribute of an untagged part isn't found on the element
    // around it, as the last row shows.
    expect_values({
        {record, "<R d=' x\ny ' k = ' 1 '><a>2</a></R>", R"({a 2, k 1, d {"x", "y"}})"},
        {record, "<R" + kXsi + " xsi:schemaLocation='s' k='1'><a xsi:type='t'>2</a></R>", "{a 2, k 1}"},
        {record, "<R><a>2</a></R>", R"(0049E "k")"},
        {record, "<R k='1 2'><a>2</a></R>", "0225S"},
        {record, "<R k='1' z=''><a>2</a></R>", "0229S 'z'"},
        {record, "<R k='1' z=''><a z=''>2</a></R>", "{a 2, k 1}", kSkip},
        {record.extensible(), "<R k='1' z=''><a>2</a></R>", "{a 2, k 1}"},
        {record, "<R" + kXsi + " k='1' xsi:nil='0'><a>2</a></R>", "0251S 'R'"},
        {sequence("R", {{"g", record.untagged()}}), "<R k='1'><a>2</a></R>", "0229S 'k'"},
    });
}

// The additions stand between a and z. None of them need be there, as a sender with an older type
// wouldn't know them, but any sign of a newer one, be it c or an unknown attribute, makes the
// mandatory b required. Unknown elements are accepted at that place alone, so x before a or after
// z is an error.
TEST(ExerDecode, Extensions) {
    const Type record = sequence("R", {{"a", integer()},
                                       {"b", integer(), addition},
                                       {"c", integer(), addition, optional},
                                       {"z", null(), optional}});
    // A group is present as soon as one of its members is. With h alone, g is an empty list; with
    // an item of g alone, h is missing.
    const Type grouped = sequence("R", {{"g", repeating("i"), in_group(1)},
                                        {"h", null(), in_group(1)},
                                        {"k", integer().attribute(), addition, optional}});
    expect_values({
        {record, "<R><a>1</a><z/></R>", "{a 1, z NULL}"},
        {record, "<R><a>1</a><b>2</b><x>9</x><y/><z/></R>", "{a 1, b 2, z NULL}"},
        {record, "<R><a>1</a><c>3</c></R>", R"(0088E "b")"},
        {record, "<R><x/><a>1</a></R>", "0157E 'x'"},
        {record, "<R><a>1</a><b>2</b><z/><x/></R>", "0157E 'x'"},
        {record, "<R x=''><a>1</a></R>", R"(0088E "b")"},
        {grouped, "<R/>", "{}"},
        {grouped, "<R><h/></R>", "{g {}, h NULL}"},
        {grouped, "<R><i>1</i></R>", R"(0095E "h")"},
    });
}

TEST(ExerDecode, UnknownExtensionsAreRelayedWithTheirNamespaces) {
    const Type record = sequence("R", {{"a", integer()}}).extensible();
    const Type mixed = sequence("R", {{"t", kTexts}}).embed_values().extensible();
    // The prefix is declared on R, outside the elements that are relayed, and one attribute value
    // is a double quote.
    const std::string document =
        "<R xmlns:p='urn:p?a&amp;b' p:k='\"' j='1'><a>1</a><p:x v='&lt;'>t<y/></p:x ><z/></R>";
    // Relayed attributes are written with the URI in front of the name, and the value of k gets
    // single quotes because it holds a double one. Relayed elements carry the declaration of p,
    // even z, which doesn't use it. With kSkip nothing is relayed. The 65 elements need more bits
    // than one 64-bit word has.
    expect_values(
        {{record, document,
          "{a 1, " +
              kept({"urn:p?a&b k='\"'", R"(j="1")", R"(<p:x xmlns:p="urn:p?a&amp;b" v="&lt;">t<y/></p:x>)",
                    R"(<z xmlns:p="urn:p?a&amp;b"/>)"}) +
              "}"},
         {record, document, "{a 1}", kSkip},
         {record, "<R><a>1</a>" + repeated("<z/>", 65) + "</R>",
          "{a 1, " + kept(std::vector<std::string>(65, "<z/>")) + "}"},
         {record, "<R><a>1</a><z k='' k=''/></R>", "0218S 'k'"},
         {mixed, "<R>a<z/>b</R>", R"({t {"a", "b"}, )" + kept({"<z/>"}) + "}"}},
        {.relaySafe = true});
}

TEST(ExerDecode, Alternatives) {
    const Type open = kEither.extensible();
    // The untagged list may have no items, so an empty element is a valid value of l, where
    // kEither reports that an alternative is missing.
    const Type mayBeEmpty = choice("C", {{"n", null()}, {"l", repeating("i")}});
    // The s inside the skipped y is not taken as the alternative, and a second known alternative
    // remains an error even with kSkip. When everything was skipped, kEither yields NONE, but
    // mayBeEmpty still yields the empty list.
    expect_values({
        {kEither, "<C> <s>a b</s> </C>", R"(s : "a b")"},
        {kEither, "<C/>", "0149E"},
        {open, "<C></C>", "0157E 'C'"},
        {kEither, "<C>s</C>", "0214S"},
        {kEither, "<C><z/></C>", "0157E 'z'"},
        {kEither, "<C><n/><n/></C>", "0154E"},
        {kEither, "<C><z/></C>", "NONE", kSkip},
        {kEither, "<C><z/>t<y><s/></y><n/><z/>t</C>", "n : NULL", kSkip},
        {open, "<C><z/><n/><z/></C>", "n : NULL", kSkip},
        {kEither, "<C><n/><z/><s/></C>", "0154E", kSkip},
        {mayBeEmpty, "<C><z/></C>", "l : {}", kSkip},
        {open, "<C><z/>t<y>1</y></C>", "NONE"},
        {mayBeEmpty, "<C/>", "l : {}"},
        {mayBeEmpty, "<C> </C>", "l : {}"},
        {mayBeEmpty, "<C><i>1</i><i>2</i></C>", "l : {1, 2}"},
        {list(open), "<L><s>a b</s><zz/><n/></L>", R"({s : "a b", NONE, n : NULL})"},
    });
    // Under relaySafe the unknown zz keeps its place in the list as octets, where the same list
    // above holds NONE.
    expect_values({{list(open), "<L><zz/><n/></L>",
                    "{unknown : {tag 0, encoding " + octets_of("<zz/>") + "}, n : NULL}"}},
                  {.relaySafe = true});
}

TEST(ExerDecode, TypeAttributes) {
    const Type base = sequence("", {{"k", integer().attribute(), optional}, {"a", integer()}});
    // Only s can be chosen by its type name inside the union; naming i there is refused with
    // 0252S.
    const Type member = choice("", {{"i", integer()}, {"s", utf8().identified_by_type()}}).use_union();
    const Type variants =
        choice("V", {{"base", base}, {"n", integer().in_namespace("urn:t", "t")}, {"u", member}}).use_type();
    // An unknown type name gives NONE here, while variants falls back to its first alternative,
    // base.
    const Type open = variants.extensible().exer_flags(0, ZEQ_EXER_UNKNOWN_TYPE_SELECTS_NONE);
    const Type extended = choice("V", {{"base", sequence("", {{"c", member.untagged()}})}}).use_type();
    // The rest continues inside the start tag, so it has to bring the closing > itself, after any
    // further attributes.
    const auto typed = [](const std::string& type, const std::string& rest) {
        return "<V" + kXsi + " xsi:type=\"" + type + "\"" + rest + "</V>";
    };
    // Contains what base knows, k and a, followed by things it doesn't: the attribute more, the
    // element b and loose text. Read as base, these are ignored even without kSkip.
    const std::string derived = typed("derived", " k=\"1\" more=\"\"><a>2</a><b>3</b>text");
    // The type name is a qualified name: z:n is resolved by its namespace, with blanks around it
    // ignored. Without one, the first alternative is read. In the last row the name applies to the
    // content c and not to the attribute a, which stays i.
    expect_values({
        {variants, "<V k='1'><a>2</a></V>", "base : {k 1, a 2}"},
        {variants, typed(" z:n ", " xmlns:z='urn:t'>5"), "n : 5"},
        {variants, typed("u", ">5"), "u : i : 5"},
        {variants, typed("s", ">5"), R"(u : s : "5")"},
        {variants, typed("u u", ">5"), "0225S"},
        {variants, derived, "base : {k 1, a 2}"},
        {variants, typed("u", ">5<more/>"), "0325E"},
        {variants, typed("z:n", " xmlns:z='urn:t'>5<more/>"), "n : 5", kSkip},
        {open, derived, "NONE"},
        {extended, typed("s", ">5"), R"(base : {c s : "5"})"},
        {extended, typed("derived", ">5"), "base : {c i : 5}"},
        {member.named("V"), typed("i", ">5"), "0252S 'i'"},
        {sequence_of(member).list().named("V"), typed("s", ">5"), "{i : 5}"},
        {sequence("V", {{"a", member.attribute()}, {"c", member.untagged()}}), typed("s", " a='4'>5"),
         R"({a i : 4, c s : "5"})"},
    });
    expect_values({{open, derived, "unknown : {tag 0, encoding " + octets_of(derived) + "}"}},
                  {.relaySafe = true});
}

TEST(ExerDecode, Items) {
    const Type pair = sequence("", {{"a", integer(), optional}, {"b", integer(), optional}}).untagged();
    // Both l and last use the name i. The list takes two items, its upper bound, and the third
    // element goes to last.
    const Type bounded =
        sequence("R", {{"l", repeating("i").size(0, 2)}, {"last", integer().name_as("i"), optional}});
    // The items are stored in place with room for two, so a third is refused even under
    // NOCONSTRAIN. The list with size 1 to 3 further down does grow to four under that flag.
    const Type inPlace = sequence("R", {{"l", sequence_of(null(), Store::Inline).size(0, 2).extensible()}});
    // An item of the untagged pair ends as soon as an element can't follow in it: a, a, b, b gives
    // {a 1}, {a 2, b 3} and {b 4}. If the lower bound isn't reached, empty items make up the
    // number, since nothing in a pair is required.
    expect_values({
        {list(integer()), "<L> <INTEGER>1</INTEGER> </L>", "{1}"},
        {list(integer()), "<L><N>1</N></L>", "0157E 'N'"},
        {list(integer()), "<L>1</L>", "0154E"},
        {list(null()), "<L><NULL/><NULL> </NULL></L>", "{NULL, NULL}"},
        {list(boolean()), "<L><true/> <false/></L>", "{TRUE, FALSE}"},
        {list(boolean().modified().exer_flags(0, ZEQ_EXER_BARE_ITEM)), "<L>true 0</L>", "{TRUE, FALSE}"},
        {list(boolean().exer_flags(0, ZEQ_EXER_BOOLEAN_AS_DIGIT)), "<L>1 0</L>", "{TRUE, FALSE}"},
        {list(boolean().exer_flags(0, ZEQ_EXER_BOOLEAN_AS_DIGIT)).element_named("i"),
         "<L><i>1</i><i> <false/></i></L>", "{TRUE, FALSE}"},
        {list(boolean()).list(), "<L><true/> <false/>true</L>", "{TRUE, FALSE, TRUE}"},
        {list(integer()).list(), "<L>1 2<i/></L>", "0154E"},
        {list(integer()).list(), "<L>\n1 2  3\n</L>", "{1, 2, 3}"},
        {list(integer()).list().size(1, 3), "<L>1 2 3 4 5</L>", "0077S 4"},
        {list(integer()).list().size(1, 3), "<L>1 2 3 4</L>", "{1, 2, 3, 4}", NOCONSTRAIN},
        {inPlace, "<R><l><NULL/><NULL/><NULL/></l></R>", "0077S 3", NOCONSTRAIN},
        {bounded, "<R><i>1</i><i>2</i><i>3</i></R>", "{l {1, 2}, last 3}", NOCONSTRAIN},
        {bounded, "<R/>", "{l {}}"},
        {list(pair), "<L><a>1</a><a>2</a><b>3</b><b>4</b></L>", "{{a 1}, {a 2, b 3}, {b 4}}"},
        {list(pair), "<L><a>1</a><z/></L>", "0157E 'z'"},
        {list(pair).size(2, 5), "<L><a>1</a></L>", "{{a 1}, {}}"},
        {sequence("R", {{"l", list(pair).untagged()}, {"z", null()}}), "<R><b>1</b><a>2</a><z/></R>",
         "{l {{b 1}, {a 2}}, z NULL}"},
        {sequence("R", {{"l", list(kEither).untagged()}, {"z", null()}}), "<R><n/><z/></R>",
         "{l {n : NULL}, z NULL}"},
    });
}

TEST(ExerDecode, AnUntaggedPartSkipsOnlyWhatStandsInItsMiddle) {
    const Type part = sequence("", {{"a", null()}, {"b", null()}, {"c", null(), optional}}).untagged();
    const Type record = sequence("R", {{"g", part}, {"d", null()}});
    // The part still needs b when z comes, so z lies within it and is skipped. Without kSkip, z
    // ends the part, and the error names the missing b and not z.
    expect_values({{record, "<R><a/><z/><b/><d/></R>", "{g {a NULL, b NULL}, d NULL}", kSkip},
                   {record, "<R><a/><z/><b/><d/></R>", R"(0049E "b")"}});
}

TEST(ExerDecode, AnElementThatIsSkippedEndsNothing) {
    const Member items{"l", repeating("i")}, a{"a", null()}, c{"c", null(), optional},
        d{"d", null(), optional};
    const auto part = [](std::vector<Member> members) { return sequence("", members).untagged(); };
    // The sequence, the set and the untagged parts built here must let l go on collecting after a
    // skipped element, not close it at the first foreign one.
    const Type record = sequence("R", {items, d}), bag = set("", {a, items}).automatic_tags();
    const std::string two = "<i>1</i><z/><i>2</i>";
    // A repeated a is skipped like an unknown element in a sequence or set, but an extensible set
    // reports it, and a list of untagged sets starts a new item with it. A document with nothing
    // but skipped elements adds no empty item to a list. A wildcard comes before skipping: e takes
    // the z.
    expect_values({
        {record, "<R><z/><i>1</i><z><i>9</i></z>text<y/><i>2</i><z/><d/></R>", "{l {1, 2}, d NULL}", kSkip},
        {record, "<R>" + two + "</R>", "0157E 'z'"},
        {record.extensible(), "<R>" + two + "</R>", "{l {1, 2}}", kSkip},
        {sequence("R", {a, items}), "<R><a/><i>1</i><a/><i>2</i></R>", "{a NULL, l {1, 2}}", kSkip},
        {bag.named("R"), "<R>" + two + "<a/></R>", "{a NULL, l {1, 2}}", kSkip},
        {bag.named("R"), "<R><a/><i>1</i><a/><i>2</i></R>", "{a NULL, l {1, 2}}", kSkip},
        {bag.extensible().named("R"), "<R><a/><i>1</i><a/><i>2</i></R>", R"(0048E "a")", kSkip},
        {sequence("R", {{"g", bag.untagged()}}), "<R><a/><i>1</i><a/><i>2</i></R>", "{g {a NULL, l {1, 2}}}",
         kSkip},
        {sequence("R", {{"g", bag.untagged()}}), "<R><a/><a/><i>1</i></R>", "{g {a NULL, l {1}}}", kSkip},
        {list(bag.untagged()), "<L><a/><a/><i>1</i></L>", "{{a NULL, l {}}, {a NULL, l {1}}}", kSkip},
        {choice("R", {items}), "<R>" + two + "</R>", "l : {1, 2}", kSkip},
        {sequence("R", {{"g", part({items})}, d}), "<R>" + two + "<d/></R>", "{g {l {1, 2}}, d NULL}", kSkip},
        {sequence("R", {{"g", part({a, c})}, d}), "<R><a/><z/><c/></R>", "{g {a NULL, c NULL}}", kSkip},
        {sequence("R", {{"g", part({a, c}).extensible()}, d}), "<R><a/><d/></R>", "{g {a NULL}, d NULL}",
         kSkip},
        {list(part({a, items})), "<L><z/><a/>" + two + "<z/><a/><z/></L>",
         "{{a NULL, l {1, 2}}, {a NULL, l {}}}", kSkip},
        {list(part({c, d})), "<L><z/></L>", "{}", kSkip},
        {list(integer()).element_named("i"), "<L><z/><i>1</i><z/>text<i>2</i><y/></L>", "{1, 2}", kSkip},
        {list(kEither.extensible()), "<L><n/><z/><n/></L>", "{n : NULL, n : NULL}", kSkip},
        {list(boolean()), "<L><true/><z/><false/></L>", "{TRUE, FALSE}", kSkip},
        {sequence("R", {{"l", list(kEither).untagged()}}), "<R><n/><z/><n/></R>", "{l {n : NULL, n : NULL}}",
         kSkip},
        {sequence("R", {items, {"e", utf8().any_element()}}), "<R><i>1</i><z/></R>", R"({l {1}, e "<z/>"})",
         kSkip},
    });
}

TEST(ExerDecode, ElementsAreSkippedBehindATextButNotInside) {
    const Type member = choice("T", {{"i", integer()}, {"s", utf8()}}).use_union();
    // For these types text on both sides of an element is an error: joining the parts or dropping
    // one would change the value. Digits that are wrapped in an unknown element don't count as the
    // content either.
    for (const Type& text : {utf8(), octets(), sequence_of(integer()).list()})
        expect_values({{text.named("T"), "<T>12 <z/>text</T>", "0154E", kSkip},
                       {text.named("T"), "<T><i>12</i></T>", "0154E", kSkip}});
    // Elements may follow a complete text. A union with no text at all still fails, as none of its
    // alternatives was found.
    expect_values({
        {integer().named("T"), "<T>12<z/><y>t</y></T>", "12", kSkip},
        {integer().named("T"), "<T>12<z/></T>", "0154E"},
        {utf8().named("T"), "<T>a<z/></T>", R"("a")", kSkip},
        {member, "<T>12<z/></T>", "i : 12", kSkip},
        {member, "<T><z/></T>", "0325E", kSkip},
    });
}

// The content stands directly in R, so xsi:nil decides whether it is there at all.
TEST(ExerDecode, UseNil) {
    const auto nillable = [](const Type& content) {
        return sequence("R", {{"k", integer().attribute(), optional}, {"c", content, optional}}).use_nil();
    };
    const auto nil = [](const std::string& value, const std::string& rest) {
        return "<R" + kXsi + " xsi:nil='" + value + "'" + rest;
    };
    const Type text = nillable(utf8()),
               record = nillable(sequence("", {{"b", null()}, {"c", null(), optional}}));
    // The value of xsi:nil may have blanks and character references; &#49; is the digit 1 and
    // means true. An empty R without it still has content: the empty string, the default for
    // empty, or an error about the missing b. With nil set to true, that default isn't used, and
    // any content is an error.
    expect_values({
        {text, nil(" &#49; ", " k='1'></R>"), "{k 1}"},
        {text, nil("false", "/>"), R"({c ""})"},
        {text, nil("1", ">x</R>"), "0154E"},
        {text, nil("yes", "/>"), "0228S"},
        {text, "<R><bel/></R>", "0157E 'bel'"},
        {text.default_for_empty(R"("d")"), "<R></R>", R"({c "d"})"},
        {text.default_for_empty(R"("d")"), nil("true", "/>"), "{}"},
        {record, "<R><b/><c/></R>", "{c {b NULL, c NULL}}"},
        {record, nil("1", "><b/></R>"), "0154E"},
        {record, "<R/>", R"(0049E "b")"},
    });
}

TEST(ExerDecode, EmbeddedTextsAndOrderInEveryFormOfList) {
    const Type order = sequence_of(enumerated({{"a", 0}, {"b", 1}}));
    // The value 200 doesn't fit into the width given to this enumeration, so reading b into the
    // order must fail instead of storing a cut number.
    const Type narrow = sequence_of(enumerated({{"a", 0}, {"b", 200}}).width(1));
    const auto shaped = [](const Type& texts, const Type& places, const Type& others) {
        return sequence("r", {{"t", texts},
                              {"o", places},
                              {"a", null()},
                              {"b", null()},
                              {"any", others.any_attributes()}})
            .embed_values()
            .use_order();
    };
    // Two elements give three texts, the last of them empty, and the blanks around y belong to the
    // text. The order lists b before a, as in the document and unlike the type.
    const std::string document = "<r k='1' l='2'>x<b/> y <a/></r>";
    const std::string value = R"({t {"x", " y ", ""}, o {b, a}, a NULL, b NULL, any {"k=""1""", "l=""2"""}})";
    for (const Type& texts : every_form(kTexts.size(0, 3)))
        expect_values({{shaped(texts, order, texts), document, value}});
    // The list that records the order is filled by the decoder and not read from an element of its
    // own, so each form of list has to be tried here as well.
    for (const Type& places : every_form(order.size(0, 3)))
        expect_values({{shaped(kTexts, places, kTexts), document, value}});
    for (const Type& text : every_form(
             utf8().size(0, 5), [](Kind kind) { return is_segmented(kind) || kind == Kind::CharsPadded; }))
        expect_values({{shaped(sequence_of(text), order, sequence_of(text)), document, value}});
    // Three texts don't fit a list for one. The name t is refused as an element because that
    // member holds the texts, and bel must not be taken for b just because it starts with the same
    // letter.
    expect_values({{shaped(kTexts.size(0, 1), order, kTexts), document, "0077S 3"},
                   {shaped(kTexts, narrow, kTexts), document, "0023E 200"},
                   {shaped(kTexts, order, kTexts), "<r><t/></r>", "0157E 't'"},
                   {shaped(kTexts, order, kTexts), "<r>x<bel/></r>", "0157E 'bel'"}});
}

// Or the value could not be sent on: each element needs a text behind it, or its place in the order.
TEST(ExerDecode, AnAbsentDefaultIsNoElementOfMixedOrOrderedContent) {
    // The default of a is the point of this test. If an absent a were filled in with 7, x<b/>y
    // would count two elements for its two texts, where three texts would be needed.
    const Member a{"a", integer().pointer(), default_("7")}, b{"b", null()};
    const Member texts{"t", kTexts}, order{"o", sequence_of(enumerated({{"a", 0}, {"b", 1}}))};
    const Type group = sequence("", {a, b}), inAnyOrder = set("", {a, b}).automatic_tags();
    const Type mixed = sequence("R", {texts, a, b}).embed_values();
    const Type ordered = sequence("R", {order, a, b}).use_order();
    const struct {
        Type type;
        std::string document;
    } cases[] = {
        {mixed, "<R>x<b/>y</R>"},
        {mixed, "<R>x<a>7</a>y<b/>z</R>"},
        {sequence("R", {texts, {"g", group.untagged()}}).embed_values(), "<R>x<b/>y</R>"},
        {sequence("R", {texts, {"g", inAnyOrder.untagged()}}).embed_values(), "<R>x<b/>y</R>"},
        {sequence("R", {texts, {"c", group, optional}}).embed_values().use_nil(), "<R>x<b/>y</R>"},
        {ordered, "<R><b/></R>"},
        {ordered, "<R><b/><a>7</a></R>"},
        {sequence("R", {order, {"c", group, optional}}).use_order().use_nil(), "<R><b/></R>"},
        {sequence("R", {texts, order, a, b}).embed_values().use_order(), "<R>x<b/>y</R>"},
        // All that the group has is what it lacks.
        {sequence("R", {texts, {"g", sequence("", {a, {"b", null(), optional}}).untagged()}}).embed_values(),
         "<R>x</R>"},
        // An attribute is no element, and keeps its DEFAULT.
        {sequence("R", {texts, {"k", integer().pointer().attribute(), default_("7")}, b}).embed_values(),
         R"(<R k="7">x<b/>y</R>)"},
    };
    // Each document must come back unchanged, which catches an absent a that appears as well as an
    // explicit <a>7</a> that gets lost.
    for (const auto& [type, document] : cases) {
        ExerWorld world({type});
        void* value = nullptr;
        ASSERT_EQ(world.decode_to(document, value), 0) << world.message();
        EXPECT_EQ(world.document(type, value), document);
        world.release(type, value);
    }
    // An absent addition doesn't count in any case.
    const Type grown = sequence("R", {texts, b, {"n", integer().pointer(), addition, default_("7")}});
    // The addition n is filled with its default 7 here, although the two texts fit the single
    // element b.
    expect_values({{grown.embed_values(), "<R>x<b/>y</R>", R"({t {"x", "y"}, b NULL, n 7})"}});
}

TEST(ExerDecode, Wildcards) {
    // The optional z behind the wildcard shows where an element goes that the wildcard doesn't
    // take.
    const auto holding = [](const Type& text, const Wildcard& wildcard = {}) {
        return sequence("R", {{"e", text.any_element(wildcard), optional}, {"z", null(), optional}});
    };
    const auto taking = [](const Wildcard& wildcard, const Type& text = utf8()) {
        return sequence("R", {{"k", integer().attribute(), optional},
                              {"any", sequence_of(text).any_attributes(wildcard)}});
    };
    const Type verbatim = holding(utf8().exer_flags(0, ZEQ_EXER_VERBATIM));
    // The prefix p is declared twice, and the inner urn:3 has to win. The prefix q is declared
    // only outside of the element that is kept.
    const std::string scoped =
        "<R xmlns:p='urn:1' xmlns:q='urn:2'><p:e  k='1' xmlns:p='urn:3'>a<!--c--><q:f/></p:e ></R>";
    // The usual text is rewritten with double quotes, single blanks and the declaration of q,
    // while the verbatim one stays as it was, though entities are replaced in it too. A wildcard
    // with true takes all namespaces but those listed, one with false just those listed, and ""
    // means no namespace. Storage in place keeps its limit even if the size is extensible:
    // <e>long</e> has 11 octets for room of 5.
    expect_values({
        {holding(utf8()), scoped,
         R"({e "<p:e xmlns:q=""urn:2"" xmlns:p=""urn:3"" k=""1"">a<!--c--><q:f/></p:e>"})"},
        {verbatim, scoped, R"({e "<p:e  k='1' xmlns:p='urn:3'>a<!--c--><q:f/></p:e >"})"},
        {verbatim, "<!DOCTYPE R [<!ENTITY v 'w'>]><R><e k='&v;'>&v;</e></R>", R"({e "<e k=""w"">w</e>"})"},
        {holding(bmp()), "<R><e/><z/></R>", R"({e "<e/>", z NULL})"},
        {x(utf8().any_element()), "<1e/>", "0206S '1e'"},
        {holding(utf8(), {{""}, true}), "<R><z/></R>", "{z NULL}"},
        {holding(utf8(), {{"urn:w"}, false}), "<R><e xmlns='urn:w'/></R>", R"({e "<e xmlns=""urn:w""/>"})"},
        {holding(utf8(), {{"urn:w"}, false}), "<R><e xmlns='urn:x'/></R>", "0157E 'e'"},
        {holding(utf8(Store::Inline).size(0, 5).extensible(), {{""}, false}), "<R><e>long</e></R>",
         "0063S 11"},
        {x(utf8().any_element()), "<any>1</any>", R"("<any>1</any>")"},
        {list(utf8().any_element({{""}, false})), "<L><a/><b xmlns='urn:x'/></L>", "0154E"},
        {taking({}), "<R xmlns:p='urn:p' p:k='2' k='1' l='&#65;'/>",
         R"({k 1, any {"urn:p k=""2""", "l=""&#65;"""}})"},
        {taking({}), "<R xmlns:p='urn:p' xmlns:q='urn:p' p:a='' q:a=''/>", "0218S 'q:a'"},
        {sequence("R", {{"any", kTexts.any_attributes(), optional}, {"e", integer().name_as("any")}}),
         "<R><any>1</any></R>", "{e 1}"},
        {taking({{""}, true}), "<R l=''/>", "0229S 'l'"},
        {taking({}, utf8(Store::Inline).size(0, 3).extensible()), "<R l='1'/>", "0063S 5"},
    });
}

}  // namespace
}  // namespace qorvun::test
