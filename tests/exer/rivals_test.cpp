// Elements and attributes whose names come from a value don't pass for anything that the type knows.
#include "exer/documents.h"

namespace qorvun::test {
namespace {

const Exer kWithDefault{.rootFlags = ZEQ_EXER_ALLOWS_DEFAULT_NAMESPACE};
const std::string kXsiUri = "http://www.w3.org/2001/XMLSchema-instance ";
const Member kA{"a", null()}, kAdmin{"admin", null(), optional};
const Member kOthers{"others", sequence_of(utf8()).any_attributes()};
const Type kUnion = choice("", {{"i", integer()}, {"s", utf8().identified_by_type()}}).use_union();

Type in_d(const Type& type) {
    return type.in_namespace("urn:d", "d");
}
Type growing(std::vector<Member> members) {
    return sequence("R", std::move(members)).automatic_tags().extensible();
}
Type group(std::vector<Member> members) {
    return sequence("", std::move(members)).automatic_tags().untagged();
}
// Any order of two components, as a list in front of them tells it.
const Member kOrder{"o", sequence_of(enumerated({{"a", 0}, {"b", 1}}))}, kB{"b", null(), optional};
Type ordered(std::vector<Member> members) {
    members.insert(members.begin(), kOrder);
    return sequence("", std::move(members)).automatic_tags().use_order();
}
const Type kColours = sequence_of(enumerated({{"red", 0}, {"green", 1}}).text());
Type nillable(const Type& content) {
    return growing({{"c", content, optional}}).use_nil();
}
Type repeating(const std::string& name, const Type& item = null()) {
    return sequence_of(item).element_named(name).untagged();
}

std::string relayed(const std::vector<std::string>& texts) {
    std::string all;
    for (const std::string& text : texts) all += (all.empty() ? "" : ", ") + octets_of(text);
    return "unknown {bits '" + repeated("1", texts.size()) + "'B, encodings {" + all + "}}";
}
std::string unknown(const std::string& text) {
    return "unknown : {tag 0, encoding " + octets_of(text) + "}";
}

struct Sending {
    Type type;
    std::string value;
};

void expect_refused(const std::string& number, const std::vector<Sending>& sendings, const Exer& exer = {}) {
    for (const Sending& sending : sendings)
        in_each_world({sending.type}, {}, exer, true, [&](ExerWorld& world) {
            const std::string found = world.document(sending.type, sending.value);
            EXPECT_TRUE(is_failure(found, number)) << sending.value << "\ngives " << found;
        });
}

// Each is a document here, which is decoded and goes out again with the same meaning.
void expect_sent_on(const std::vector<Sending>& documents, const Exer& exer = {}) {
    for (const Sending& document : documents)
        in_each_world({document.type}, {}, exer, true, [&](ExerWorld& world) {
            const std::string value = world.value(document.type, document.value);
            ASSERT_EQ(world.code(), 0) << document.value << "\n" << value;
            const std::string sent = world.document(document.type, value);
            EXPECT_EQ(world.value(document.type, sent), value) << document.value << "\ngoes out as " << sent;
        });
}

// ---- relayed elements

TEST(ExerRivals, ARelayedElementIsNoComponent) {
    const std::string admin = relayed({"<admin/>"});
    const Type open = choice("", {kA}).extensible().untagged();
    const Type pair = group({kA, kAdmin});
    const Type order = sequence_of(enumerated({{"admin", 0}, {"a", 1}}));
    expect_refused(
        "0037E",
        {{growing({kA, kAdmin}), "{a NULL, " + admin + "}"},
         {growing({kA, {"e", utf8().any_element(), optional}}), "{a NULL, " + admin + "}"},
         {growing({{"g", group({kAdmin}), optional}}), "{" + admin + "}"},
         {growing({{"b", null(), addition, optional}, kAdmin}), "{" + relayed({"<z/>", "<admin/>"}) + "}"},
         {set("R", {kAdmin, kA}).automatic_tags().extensible(),
          "{a NULL, " + relayed({"<z/>", "<admin/>"}) + "}"},
         {growing({{"o", order}, kAdmin, kA}).use_order(), "{o {a}, a NULL, " + admin + "}"},
         {growing({{"t", sequence_of(utf8())}, kAdmin}).embed_values(), R"({t {"x", "y"}, )" + admin + "}"},
         // What stands in front has not ended.
         {growing({{"l", repeating("admin")}}), "{l {NULL}, " + admin + "}"},
         {growing({{"g", pair}, {"l", repeating("i")}}), "{g {a NULL}, l {}, " + admin + "}"},
         {growing({{"l", repeating("i", choice("", {{"g", pair}}).untagged())}}),
          "{l {g : {a NULL}}, " + admin + "}"},
         {growing({{"g", set("", {kAdmin, kA}).automatic_tags().untagged()}}), "{g {a NULL}, " + admin + "}"},
         {nillable(sequence("", {kAdmin})), "{c {}, " + admin + "}"},
         {nillable(bits({{"admin", 0}})), "{c ''B, " + admin + "}"},
         {growing({{"g", ordered({{"a", repeating("i")}, kB}).untagged()}}),
          "{g {o {b, a}, a {NULL}, b NULL}, " + relayed({"<i/>"}) + "}"},
         {growing({{"g", set("", {kA, kAdmin}).automatic_tags().extensible().untagged()}}),
          "{g {a NULL}, " + relayed({"<z/>", "<admin/>"}) + "}"},
         // It is the first of an UNTAGGED value, so others see it before that does.
         {sequence("R", {{"g", group({}).extensible()}, kAdmin}), "{g {" + admin + "}}"},
         {set("R", {{"g", group({kAdmin, {"h", group({}).extensible()}})}}).extensible(),
          "{g {h {" + relayed({"<z/>", "<admin/>"}) + "}}}"},
         {sequence("R", {{"g", group({kA, {"c", open, optional}})}, kAdmin}),
          "{g {a NULL, c " + unknown("<admin/>") + "}}"},
         // A decoder would not be in the value that has it, or not look for it there.
         {sequence("R", {{"g", group({}).extensible()}}), "{g {" + relayed({"<z/>"}) + "}}"},
         {growing({{"g", group({kA}).extensible()}}), "{g {a NULL, " + relayed({"k='1'"}) + "}}"},
         {sequence("R", {{"c", open}}), "{c " + unknown("<z/>") + "}"},
         {nillable(sequence("", {kAdmin})), "{c {}, " + relayed({"<z/>"}) + "}"},
         {nillable(ordered({kA, kB})), "{c {o {a}, a NULL}, " + relayed({"<z/>"}) + "}"},
         {nillable(bits({{"admin", 0}})), "{c ''B, " + relayed({"<z/>"}) + "}"},
         {nillable(choice("", {{"l", repeating("i")}})), "{c l : {}, " + relayed({"<z/>"}) + "}"},
         {growing({{"s", bits({{"admin", 0}}).untagged().pointer(), optional}}), "{" + admin + "}"},
         {nillable(utf8()), "{" + relayed({"<z/>"}) + "}"},
         {growing({{"k", utf8().attribute(), addition, optional}, {"c", set("", {kA}), optional}}).use_nil(),
          "{c {a NULL}, " + relayed({"<z/>"}) + "}"},
         {choice("R", {{"b", boolean()}}).extensible().use_union(), unknown("<z/>")},
         // Alternatives.
         {choice("R", {kA}).extensible(), unknown("<a/>")},
         {choice("R", {{"l", repeating("admin")}}).extensible(), unknown("<admin/>")},
         {choice("R", {{"b", boolean()}}).extensible().use_union(), unknown("<true/>")},
         {sequence_of(choice("", {{"g", pair}}).extensible()).named("R"),
          "{g : {a NULL}, " + unknown("<admin/>") + "}"}});
}

TEST(ExerRivals, WhatTheDecoderRelaysGoesOutAgain) {
    const Type pair = group({kA, kAdmin});
    expect_sent_on({
        {growing({kAdmin, kA}), "<R><a/><admin/></R>"},
        {growing({kA}), "<R><a/><a/></R>"},
        {growing({kA, kAdmin}), "<R><a/><z/><admin/></R>"},
        {growing({kAdmin}), "<R><z/><admin/></R>"},
        {growing({kAdmin}), "<R><admin xmlns='urn:x'/></R>"},
        {growing({{"l", repeating("i").size(0, 2)}}), "<R><i/><i/><i/></R>"},
        {growing({{"l", repeating("i")}, kA}), "<R><i/><a/><i/></R>"},
        {growing({{"g", pair}}), "<R><a/><a/></R>"},
        {growing({{"g", pair}}), "<R><a/><admin/><admin/></R>"},
        {growing({{"g", pair, optional}}), "<R><admin/></R>"},
        {growing({{"g", set("", {kAdmin, kA}).automatic_tags().untagged()}}), "<R><a/><a/></R>"},
        {sequence("R", {{"g", group({kA}).extensible()}, kAdmin}), "<R><a/><admin/></R>"},
        {sequence_of(group({kAdmin}).extensible()).named("R"), "<R><z/><admin/></R>"},
        {sequence_of(choice("", {{"g", pair}}).extensible()).named("R"), "<R><a/><z/><admin/></R>"},
        {sequence("R", {{"c", choice("", {kA}).extensible()}, kAdmin}), "<R><c><admin/></c></R>"},
        {nillable(set("", {kA})), "<R><a/><z/></R>"},
        {nillable(ordered({kA, kB})), "<R><b/><a/><z/></R>"},
        {growing({kOrder, {"c", sequence("", {kA, kB}), optional}}).use_order().use_nil(),
         "<R><b/><a/><z/></R>"},
        {nillable(kColours), "<R>red green<z/></R>"},
        {nillable(bits({{"admin", 0}}).text()), "<R><admin/></R>"},
        {set("R", {{"s", bits({{"admin", 0}}).untagged()}, kB}).extensible(), "<R><admin/></R>"},
        {growing({{"g", ordered({kA, kB}).untagged()}}), "<R><a/><z/></R>"},
        {growing({{"g", set("", {kA, {"l", repeating("i")}}).automatic_tags().extensible().untagged()}}),
         "<R><a/><i/><z/><i/></R>"},
        {growing({{"g", set("", {kA, kAdmin}).automatic_tags().extensible().untagged()}}),
         "<R><a/><a/><admin/></R>"},
        {growing({{"s", utf8().untagged()}}).default_for_empty(R"("d")"), "<R><z/></R>"},
    });
}

// The value has come under rules that have no such text.
TEST(ExerRivals, AnElementBesideATextThatIsAbsentGoesOut) {
    const Type type = growing({{"s", utf8().untagged().pointer(), optional}});
    EXPECT_EQ(ExerWorld({type}, {}, true).document(type, "{" + relayed({"<z/>"}) + "}"), "<R><z/></R>");
}

TEST(ExerRivals, ANameIsReadUnderTheDeclarationsInForce) {
    const Type record = in_d(growing({{"admin", in_d(null()), optional}}));
    const auto holding = [&](const std::string& text) {
        return Sending{record, "{" + relayed({text}) + "}"};
    };
    expect_refused("0037E", {holding("<d:admin/>"), holding("<admin xmlns='urn:d'/>"),
                             holding("<p:admin k=\" xmlns:p='urn:x'>\"\nxmlns:p = '&#117;rn&#x3A;d'/>")});
    expect_refused("0037E", {holding("<admin/>")}, kWithDefault);
    expect_sent_on({{record, "<d:R xmlns:d='urn:d'><admin/></d:R>"}});
    expect_sent_on({{record, "<R xmlns='urn:d'><admin xmlns=''/></R>"},
                    {record, "<R xmlns='urn:d'><d:admin xmlns:d='urn:x'/></R>"}},
                   kWithDefault);

    // The attribute makes the encoder invent a prefix for the default namespace.
    ExerWorld world({record}, kWithDefault, true);
    ASSERT_EQ(zeqSetNamespacePrefix(world, "urn:d", nullptr), 0);
    const auto sent = [&](const char* element) {
        return world.document(record, "{" + relayed({"urn:d k='1'", element}) + "}");
    };
    EXPECT_EQ(sent("<ns0:z/>"), R"(<R xmlns="urn:d" xmlns:ns0="urn:d" ns0:k='1'><ns0:z/></R>)");
    EXPECT_TRUE(is_failure(sent("<ns0:admin/>"), "0037E"));
}

TEST(ExerRivals, AnElementWithoutANamespaceKeepsToNoneInADocumentWithADefaultOne) {
    const std::string start = "<d:R xmlns:d='urn:d'>", none = start + "<d:v><w/></d:v></d:R>";
    const auto record = [](const Type& v) { return in_d(sequence("R", {{"v", in_d(v)}})); };
    expect_sent_on({{record(any()), none},
                    {record(open_type()), none},
                    {record(any()), start + "<d:v><d:w><w/></d:w></d:v></d:R>"},
                    {record(choice("", {{"a", in_d(null())}}).extensible()), none},
                    {record(utf8().any_element()), start + "<w/></d:R>"},
                    {in_d(growing({{"w", in_d(null()), optional}})), start + "<w/></d:R>"}},
                   kWithDefault);
}

TEST(ExerRivals, AKeptElementIsNotToldToLeaveADefaultNamespaceThatNoDocumentHas) {
    const Type type =
        sequence("R", {{"e", utf8().any_element().size(0, 4)}, {"n", nillable(utf8()), optional}});
    expect_values({{type, "<R><w/></R>", R"({e "<w/>"})"}}, {.exer = kWithDefault});
}

TEST(ExerRivals, AKeptElementOfUseTypeNamesAnUnknownType) {
    const Type closed =
        choice("V", {{"n", integer()}, {"admin", boolean()}, {"u", kUnion}}).extensible().use_type();
    const Type open = closed.exer_flags(0, ZEQ_EXER_UNKNOWN_TYPE_SELECTS_NONE);
    const Type record = sequence("R", {{"v", open, optional}, kAdmin});
    const auto holding = [&](const std::string& text) {
        return Sending{record, "{v " + unknown(text) + "}"};
    };
    expect_refused("0037E", {holding("<admin/>"),
                             holding("<z/>"),
                             holding("<v>5</v>"),
                             holding("<v" + kXsi + " xsi:type=' &#97;dmin '><true/></v>"),
                             holding("<v xsi:type='s'>5</v>"),
                             holding("<v xmlns:xsi='urn:x' xsi:type='z'>5</v>"),
                             {closed, unknown("<V" + kXsi + " xsi:type='z'>5</V>")}});
    expect_sent_on({{record, "<R" + kXsi + "><v xsi:type='z'>5</v></R>"},
                    {open, "<V" + kXsi + " xmlns:p='urn:p' xsi:type='p:admin'>5</V>"}});
}

TEST(ExerRivals, AnEncodingWithoutTagsAroundItIsNoOtherComponent) {
    const Type deferred = fixed_open_type(integer().named("N"));
    const Type before = sequence("R", {{"v", deferred, optional}, kAdmin}).automatic_tags();
    const Type behind = sequence("R", {kAdmin, {"v", open_type().untagged()}}).automatic_tags();
    const std::string admin = octets_of("<!-- <v> --><admin/>");
    for (const char* const text : {"<N>5</N>", "5", "5<v>5</v>", "<v>5</v><![CDATA[5]]>"})
        expect_refused("0037E", {{before, "{v " + octets_of(text) + "}"}});
    expect_refused("0037E", {{before, "{v " + admin + "}"},
                             {behind, "{v " + admin + "}"},
                             {sequence("R", {{"l", repeating("v", deferred)}, kAdmin}),
                              "{l {" + octets_of("<v>1</v>") + ", " + admin + "}}"}});
    expect_sent_on({{before, "<R><v>1</v><admin/></R>"}, {behind, "<R><admin/><admin/></R>"}});
}

TEST(ExerRivals, AnEncodingWithoutAnElementDoesNotTakeTheNextComponent) {
    for (const Type& type : {open_type(), any()}) {
        const Type record = sequence("R", {{"v", type.untagged()}, kAdmin}).automatic_tags();
        for (const char* text : {" ", "5", "<!-- <v/> -->", "\n<?p?>", "<?xml version='1.0'?>"})
            expect_refused("0037E", {{record, "{v " + octets_of(text) + ", admin NULL}"}});
        EXPECT_EQ(ExerWorld({record}).document(record, "{v " + octets_of("<!-- --><v/>") + ", admin NULL}"),
                  "<R><!-- --><v/><admin/></R>");
    }
}

// ---- attributes

TEST(ExerRivals, AnAttributeOfAValueDoesNotSpeakForTheType) {
    const Member role{"role", in_d(utf8()).attribute(), optional};
    const std::string type = kXsiUri + "type='s'", nil = kXsiUri + "nil='false'";
    for (const bool isRelayed : {false, true}) {
        const auto with = [&](std::vector<Member> members) {
            if (!isRelayed) members.insert(members.begin(), kOthers);
            return isRelayed ? growing(members) : sequence("R", members).automatic_tags();
        };
        const auto value = [&](const std::string& item, const std::string& rest = "") {
            return isRelayed ? "{" + rest + (rest.empty() ? "" : ", ") + relayed({item}) + "}"
                             : "{others {" + octets_of(item) + "}" + (rest.empty() ? "" : ", ") + rest + "}";
        };
        const Type variants = choice("V", {{"r", with({})}, {"s", utf8()}}).use_type();
        expect_refused(isRelayed ? "0037E" : "0247S",
                       {{with({role}), value("urn:d role='root'")},
                        {with({{"c", utf8(), optional}}).use_nil(), value(nil, R"(c "")")},
                        {variants, "r : " + value(type)},
                        {with({{"c", kUnion.untagged()}}), value(type, "c i : 5")},
                        {with({{"c", kUnion, optional}}).use_nil(), value(type, "c i : 5")}});

        const Type plain = with({role, {"e", kUnion}});
        ExerWorld world({plain}, {}, true);
        for (const std::string& item : {type, nil, std::string("role='root'")})
            EXPECT_TRUE(world.document(plain, value(item, "e i : 5")).starts_with("<R ")) << item;
    }
    const Type both = growing({{"others", sequence_of(utf8()).any_attributes({{"urn:w"}, false})}});
    expect_refused("0037E", {{both, "{others {}, " + relayed({"urn:w k='1'"}) + "}"}});
    expect_sent_on({{both, "<R k='1'/>"}});
}

TEST(ExerRivals, TheNamespaceOfAnAttributeEndsAtWhiteSpace) {
    for (const std::string uri : {"http://example.org/ns?v=2", "urn:v='2'", "v="})
        for (const Type& type : {sequence("R", {kOthers}), growing({})})
            expect_sent_on({{type, "<R xmlns:p=\"" + uri + "\" p:a=\"b c='1'\" d=\"e f='2'\"/>"}});
}

// ---- ANY-ELEMENT

TEST(ExerRivals, AnAnyElementKeepsToItsNamespaces) {
    const auto holding = [](const Wildcard& wildcard, const std::string& text) {
        return Sending{in_d(sequence("R", {{"e", utf8().any_element(wildcard)}})),
                       "{e " + octets_of(text) + "}"};
    };
    const Wildcard other{{"", "urn:d"}, true}, listed{{"urn:w"}, false}, local{{""}, false};
    for (const Exer& exer : {Exer{}, kWithDefault})
        expect_refused(
            "0256S",
            {holding(other, "<a/>"), holding(other, "<a xmlns=''/>"), holding(other, "<a xmlns='urn:d'/>"),
             holding(listed, "<a xmlns:w='urn:w'/>"), holding(listed, "<w:a/>"), holding(local, "<xml:a/>")},
            exer);
    expect_refused("0256S", {holding(other, "<d:a/>"), {x(utf8().any_element(listed)), R"("<a/>")"}});
    expect_sent_on({{holding(other, "").type, "<d:R xmlns:d='urn:d'><a xmlns='urn:x'/></d:R>"},
                    {holding(listed, "").type, "<d:R xmlns:d='urn:d' xmlns:w='urn:w'><w:a/></d:R>"}});

    const Sending unqualified = holding(local, "<a k='1'/>");
    EXPECT_EQ(ExerWorld({unqualified.type}, kWithDefault).document(unqualified.type, unqualified.value),
              R"(<R xmlns="urn:d"><a xmlns="" k='1'/></R>)");
}

TEST(ExerRivals, AnAnyElementIsNoComponentByItsName) {
    const Type any = utf8().any_element();
    const auto record = [](std::vector<Member> members) { return sequence("R", members).automatic_tags(); };
    const Type mixed = sequence_of(choice("", {{"admin", null()}, {"e", any}})).named("R");
    expect_refused("0256S", {{record({kAdmin, {"e", any}}), R"({e "<admin/>"})"},
                             {record({{"g", group({kA, kAdmin})}, {"l", repeating("e", any)}}),
                              R"({g {a NULL}, l {"<admin/>"}})"},
                             {record({{"l", repeating("e", any).size(0, 1).extensible()}, kAdmin}),
                              R"({l {"<z/>", "<admin/>"}})"},
                             {mixed, R"({e : "<z/>", e : "<admin/>"})"}});
    expect_sent_on({{record({kAdmin, {"e", any}}), "<R><admin/><admin/></R>"},
                    {record({{"e", any, optional}, kAdmin}), "<R><admin/></R>"},
                    {record({kAdmin, {"l", repeating("e", any)}}), "<R><z/><admin/></R>"}});
}

}  // namespace
}  // namespace qorvun::test
