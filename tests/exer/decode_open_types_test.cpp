// Values that hold another one: as markup, as digits, or kept for later.
#include "exer/documents.h"

namespace qorvun::test {
namespace {

const Type kNumber = integer().named("N");
// The ampersand in the URI has to be written as &amp; wherever the declaration appears in a
// document, also in markup that is kept for later.
const Type kSpaced = integer().named("N").in_namespace("urn:x?a=1&b=2", "p");
const Type kGrowing = sequence("a", {}).extensible();
// The second type is called P but its element is N, so kNumber and P share a local name and differ
// by namespace. The types in this list are the ones that selected() refers to by name.
const Setting kPdus{.otherPdus = {kNumber, kSpaced.name_as("N").named("P"), kGrowing}};

// The code picks the type of the open value: 1 gives N, 2 gives P and 3 gives a. The object set is
// static, so it is built at the first call and shared by the later ones.
Type selected() {
    static const auto objects =
        object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}),
                   {"{code 1, type N}", "{code 2, type P}", "{code 3, type a}"});
    return open_type().selected_by({objects, "type", "code", "code"});
}
// The code is an attribute, so it is known from the start tag and v can be decoded as soon as it
// is reached.
Type behind_code(const Type& open) {
    return sequence("R", {{"code", integer().attribute()}, {"v", open}});
}
// The code follows as an element, so v is reached while its type is still unknown. Its content has
// to be kept until the code has been read.
Type before_code(const Type& open) {
    return sequence("R", {{"v", open}, {"code", integer()}});
}
Type in(const Type& type) {
    return sequence("R", {{"v", type}});
}
std::string holding(const std::string& encoding) {
    return "{v " + octets_of(encoding) + "}";
}
// Strips the quote in front and the two characters 'H at the end, three in all, so that '3C'H
// becomes 3C.
std::string digits_of(const std::string& text) {
    const std::string octets = octets_of(text);
    return octets.substr(1, octets.size() - 3);
}

TEST(ExerDecode, OpenTypesAsMarkup) {
    // The prefix p is declared on R, outside the part that waits. The kept octets must therefore
    // carry that declaration themselves, while the unused q and the blanks around the element are
    // left out.
    const std::string waiting =
        "<R xmlns:p='urn:x?a=1&amp;b=2' xmlns:q='urn:q'><v> <p:N>5</p:N> </v><code>2</code></R>";
    // Both results of the waiting document are checked: decoded by default, and as the kept octets
    // under AUTOMATIC_ENCDEC. That flag also turns an empty v from an error into an empty string.
    // The limit of 4 is just met by <a/>, while <ab/> has 5 octets and is refused with that
    // number.
    expect_values(
        {{behind_code(selected()), "<R code='1'><v>\n<N>5</N>\n</v></R>", "{code 1, v N : 5}"},
         {behind_code(selected().packed().untagged()), "<R code='1'><N>5</N></R>", "{code 1, v N : 5}"},
         {behind_code(selected()), "<R code='1'><v><M>5</M></v></R>", "0151E 'M'"},
         {behind_code(selected()), "<R code='1'><v/></R>", "0090E"},
         {behind_code(selected()), "<R code='1'><v/></R>", "{code 1, v ''H}", AUTOMATIC_ENCDEC},
         {before_code(selected()), waiting, "{v P : 5, code 2}"},
         {before_code(selected()), waiting,
          "{v " + octets_of(R"(<p:N xmlns:p="urn:x?a=1&amp;b=2">5</p:N>)") + ", code 2}", AUTOMATIC_ENCDEC},
         {in(open_type()), "<R><v>02 0105</v></R>", "{v '020105'H}"},
         {in(any()), "<R><v/></R>", "0089E", OLD_STRICT_ENCODING_DECODING_RULES},
         {in(any(Store::Inline).size(0, 4)), "<R><v><a/></v></R>", holding("<a/>")},
         {in(any(Store::Inline).size(0, 4)), "<R><v><ab/></v></R>", "0063S 5"}},
        kPdus);
}

TEST(ExerDecode, ElementsAreSkippedAroundContents) {
    // One element that fits, with an unknown element and loose text before it and another unknown
    // element behind it.
    const std::string three = "<z/>text<N>5</N><y/>";
    const uint32_t kSkip = ZEQ_SKIP_UNKNOWN_XML;
    // Skipping covers what is unknown and not a second value: <N>6</N> after <N>5</N> still ends
    // in 0154E. It doesn't stand in for a missing value either, as a v with nothing but <z/> gives
    // 0149E. An open type without a selection keeps the octets of N and drops the z.
    expect_values(
        {{behind_code(selected()), "<R code='1'><v>" + three + "</v></R>", "{code 1, v N : 5}", kSkip},
         {behind_code(selected().untagged()), "<R code='1'>" + three + "</R>", "{code 1, v N : 5}", kSkip},
         {behind_code(selected()), "<R code='1'><v><N>5</N><N>6</N></v></R>", "0154E", kSkip},
         {before_code(selected()), "<R><v><z/><N>5</N><y/></v><code>1</code></R>", "{v N : 5, code 1}",
          kSkip},
         {before_code(selected()), "<R><v><z/></v><code>1</code></R>", "0149E", kSkip},
         {in(open_type()), "<R><v><N>5</N><z/></v></R>", holding("<N>5</N>"), kSkip},
         {in(containing(kNumber)), "<R><v>" + three + "</v></R>", "{v CONTAINING 5}", kSkip},
         {in(containing(kNumber)), "<R><v><z/></v></R>", "0149E", kSkip}},
        kPdus);
}

// The kept element gets the default namespace, which its own name uses, then a for the text a:n
// and bc for the attribute value bc:T. A prefix counts even inside text, since the text may be a
// qualified name. The whole prefix must match: c is dropped although bc:T contains "c:", and so is
// b.
TEST(ExerDecode, KeptMarkupGetsTheDeclarationsThatItMayNeed) {
    const Type record = sequence("R", {{"v", any().untagged()}}).in_namespace("urn:d", "d");
    expect_values(
        {{record,
          "<R xmlns:a='urn:a' xmlns='urn:d' xmlns:b='urn:b' xmlns:c='urn:c' xmlns:bc='urn:e'>"
          "<e xmlns:own='urn:o' t='bc:T'><f>a:n</f></e></R>",
          holding(
              R"(<e xmlns:a="urn:a" xmlns="urn:d" xmlns:bc="urn:e" xmlns:own="urn:o" t="bc:T"><f>a:n</f></e>)")}});
}

TEST(ExerDecode, OpenTypesHaveAHandlerThatKnowsNoBase64) {
    const Type open = x(open_type());
    ExerWorld world({open});
    // Taken before the handler is replaced in the same table, so that it holds what the usual
    // handler yields.
    const std::string usual = world.value(open, "<x> <a>1</a> </x>");
    const uint32_t kind = ZEQ_KIND_OPEN_TYPE;
    ExerDecodeHandler* const handler = _zeq_dex_normal_opentype;
    // Replaces the handler for one kind, the open type, in the table that the world is already
    // using; the next decode goes through it.
    zeqLink_DExer(world, &world.table().exer().root(), 1, &kind, &handler, 0, nullptr, nullptr);
    EXPECT_EQ(world.value(open, "<x> <a>1</a> </x>"), usual);
    // Two equal error messages would pass the comparison above as well, so the code has to be 0
    // too.
    EXPECT_EQ(world.code(), 0) << usual;
}

TEST(ExerDecode, OpenTypesInBase64AreDocumentsOfTheirOwn) {
    const std::string five = "PD94bWwgdmVyc2lvbj0iMS4wIj8+CjxOPjU8L04+";
    // Base64 text leads to the same values as markup, whether the code comes first or last. Markup
    // is still taken where base64 is asked for, and a v with only a blank is as empty as one
    // without content (0090E).
    expect_values(
        {{behind_code(selected().base64()), "<R code='1'><v>" + five + "</v></R>", "{code 1, v N : 5}"},
         {before_code(selected().base64()), "<R><v>" + five + "</v><code>1</code></R>", "{v N : 5, code 1}"},
         {behind_code(selected().base64()), "<R code='1'><v><N>5</N></v></R>", "{code 1, v N : 5}"},
         {behind_code(selected().base64()), "<R code='3'><v>PGE+PHgvPg==</v></R>", "0081S"},
         {behind_code(selected().base64()), "<R code='1'><v> </v></R>", "0090E"},
         {in(any().base64()), "<R><v>AgEF</v></R>", "{v '020105'H}"}},
        kPdus);
}

TEST(ExerDecode, DeferredValuesKeepTheirElementAndTheirPdu) {
    // Both kinds of deferred open type must behave alike. The type is fixed, so no code is needed
    // to find the PDU.
    for (const Kind kind : {Kind::OpenTypeFixed, Kind::OpenTypeFixedExtra}) {
        const Type record = in(fixed_open_type(kNumber, kind).base64());
        ExerWorld world({record, kNumber});
        // Text content is read as base64, with the blanks around it ignored, and only the octets
        // are stored.
        EXPECT_EQ(world.value(record, "<R><v> AgEF </v></R>"), "{v '020105'H}");
        void* value = nullptr;
        // Markup is kept together with the element v itself, its attribute and its inner blank.
        // The quotes around the attribute value become double ones.
        ASSERT_EQ(world.decode_to("<R><v k='1'> <e/></v></R>", value), 0);
        // kNumber is the second type given to the world, so the deferred value points to PDU 2
        // although nothing has been decoded as N.
        EXPECT_EQ(OpenTypeRef(component_of(world.ref(record, value), "v")).pdu_number(), 2);
        EXPECT_EQ(world.text_of(record, value), holding(R"(<v k="1"> <e/></v>)"));
        world.release(record, value);
    }
}

TEST(ExerDecode, DeferredValuesWithoutAnElementAreDigits) {
    const Type deferred = fixed_open_type(kNumber);
    // In these places the value has no element of its own that could be kept: an attribute, the
    // content of a nillable element, and an alternative chosen by type. So the text is read as
    // base64 or hexadecimal digits, and 35 becomes the single octet '35'H.
    expect_documents({{as_attribute(deferred.base64()), "{x '020105'H}", R"(<R x="AgEF"/>)"},
                      {as_attribute(deferred), "{x '020105'H}", R"(<R x="020105"/>)"},
                      {sequence("R", {{"x", deferred, optional}}).use_nil(), "{x '35'H}", "<R>35</R>"},
                      {choice("R", {{"x", deferred}, {"y", null()}}).use_type(), "x : '35'H", "<R>35</R>"}});

    const Type record = as_attribute(deferred);
    ExerWorld world({record, kNumber});
    void* value = nullptr;
    ASSERT_EQ(world.decode_to("<R x='05'/>", value), 0);
    // The PDU number is recorded for digits in an attribute just as it is for a kept element.
    EXPECT_EQ(OpenTypeRef(component_of(world.ref(record, value), "x")).pdu_number(), 2);
    world.release(record, value);
}

// Each of the 130 items has its code behind v, so each open value waits until its own code
// arrives. The upper bound of the list is 130 as well, so the forms with a fixed capacity are
// filled to the brim.
TEST(ExerDecode, ManyOpenTypesWaitInEveryFormOfList) {
    std::string document, value;
    for (int i = 0; i < 130; ++i) {
        document += "<R><v><N>" + std::to_string(i) + "</N></v><code>1</code></R>";
        value += (i ? ", {v N : " : "{v N : ") + std::to_string(i) + ", code 1}";
    }
    for (const Type& list : every_form(sequence_of(before_code(selected())).size(0, 130)))
        expect_values({{list.named("L"), "<L>" + document + "</L>", "{" + value + "}"}}, kPdus);
}

// The entity name0 is the text, and each further one is ten of the one before.
std::string tenfold(const std::string& name, const std::string& text, int times) {
    std::string entities = "<!ENTITY " + name + "0 '" + text + "'>";
    // Each round multiplies by ten. With ten letters and five rounds, u5 expands to 1,000,000
    // letters; with one element and four rounds, e4 expands to 10,000 elements.
    for (int i = 0; i < times; ++i)
        entities += "<!ENTITY " + name + std::to_string(i + 1) + " '" +
                    repeated("&" + name + std::to_string(i) + ";", 10) + "'>";
    return entities;
}

TEST(ExerDecode, KeptTextIsChargedAndEarnsNoWork) {
    // Code 1 selects R itself, so values can be nested to any depth, and code 2 selects the list
    // that ends the nesting.
    const auto objects = object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}),
                                    {"{code 1, type R}", "{code 2, type L}"});
    const Type list = sequence_of(utf8().any_element()).named("L");
    const Type record = before_code(open_type().selected_by({objects, "type", "code", "code"}));
    const Type inBer = containing(record, ZEQ_EXER).named("C");
    const std::string start =
        "<!DOCTYPE R [" + tenfold("u", "uuuuuuuuuu", 5) + tenfold("e", "<e/>", 4) + "]>";
    // The innermost level gets code 2, the levels around it code 1. Every code stands behind its
    // v, so each level has to keep the text of all the levels inside it.
    const auto around = [&](size_t levels, const std::string& innermost) {
        return start + repeated("<R><v>", levels) + innermost + "</v><code>2</code></R>" +
               repeated("</v><code>1</code></R>", levels - 1);
    };
    const std::string million = "<L><e>&u5;</e></L>";
    const std::string declared = "<L xmlns:p='&u3;'>&e4;<e>&u5;</e></L>";  // 10,000 octets in 10,000 elements
    // The same million letters are kept once per level: about 5 million for 5 levels, which is
    // accepted, and about 20 million for 20 levels, which is refused with D0197S. In the last case
    // 10,000 octets of declaration for each of 10,000 elements would come to 100 million at a
    // single level.
    for (const auto& [document, isTaken] :
         {std::pair{around(5, million), true}, {around(20, million), false}, {around(1, declared), false}}) {
        ExerWorld world({record, list, inBer});
        // The BER header of an OCTET STRING: the tag, then a length in two octets. It can describe
        // up to 65,535 octets, which is enough because the entities keep the document itself
        // short.
        const uint8_t head[] = {0x04, 0x82, uint8_t(document.size() >> 8), uint8_t(document.size())};
        for (const Type& type : {record, inBer}) {
            // The record is PDU 1 and is read as EXER directly. For inBer the world is switched to
            // BER and the four header octets are put in front, so this order of the types matters.
            const bool isContained = world.pdu(type) != 1;
            if (isContained) world.use(ZEQ_BER);
            void* value = nullptr;
            world.decode_to(std::string(head, head + 4 * isContained) + document, value, world.pdu(type));
            EXPECT_EQ(value ? "" : world.message().substr(0, 6), isTaken ? "" : "D0197S") << document;
            if (value) world.release(type, value);
        }
    }
}

TEST(ExerDecode, ContainedValues) {
    constexpr uint32_t kStrict = OLD_STRICT_ENCODING_DECODING_RULES;
    // The limit of 10 is on the encoding and not on the number: <N>123</N> has exactly 10 octets
    // and fits, <N>1234</N> has 11.
    const Type same = in(containing(kNumber)), small = in(containing(kNumber, kNone, octets().size(0, 10)));
    const Type ber = containing(kNumber, ZEQ_BER);
    const auto document = [](const std::string& content) { return "<R><v>" + content + "</v></R>"; };
    // A limit in bits is checked in bits: <N>1</N> has 8 octets, thus 64 bits, one more than the
    // 63 allowed. Encodings written as digits may end in white space, but a further x behind the
    // value is refused. An empty v is an error unless the type has a default for it.
    expect_values({
        {same, document(" <N>5</N> "), "{v CONTAINING 5}"},
        {same, document(digits_of("<N>5</N>\n")), "{v CONTAINING 5}", kStrict},
        {same, document(digits_of("<N>5</N>x")), "0355S", kStrict},
        {same, document(" "), "0260E"},
        {small, document("<N>123</N>"), "{v CONTAINING 123}"},
        {small, document("<N>1234</N>"), "0016S 11"},
        {small, document(digits_of("<N>1234</N>")), "0063S 11"},
        {in(containing(kNumber, kNone, bits().size(0, 63))), document("<N>1</N>"), "0016S 64"},
        {in(ber), document("0201 05"), "{v CONTAINING 5}"},
        {in(ber.default_for_empty("CONTAINING 6")), "<R><v/></R>", "{v CONTAINING 6}"},
        {x(ber.pointer().default_for_empty("'020107'H")), "<x/>", "CONTAINING 7"},
        {x(sequence_of(ber).list()), "<x>020101 020102</x>", "{CONTAINING 1, CONTAINING 2}"},
        {sequence("R", {{"z", null(), optional}, {"v", containing(kNumber).untagged()}}), "<R><N>5</N></R>",
         "{v CONTAINING 5}"},
    });

    ExerWorld world({same, small});
    // The position is carried back from the contained text to its digits. On the second line the
    // digits start at 6, the x takes 12 and 13, and the error is reported at 14, where the next
    // octet starts.
    EXPECT_TRUE(world.decode(same, "<R>\n  <v>" + digits_of("<N>x</N>") + "</v></R>")
                    .ends_with(" at line 2 position 14."))
        << world.message();
    world->internalFlags |= 0x20;  // contained values are not decoded
    // Content that failed above is now stored as octets, without the blanks around it. The size
    // limit still holds, as the last check shows.
    EXPECT_EQ(world.value(same, document(" <N>x</N>")), holding("<N>x</N>"));
    EXPECT_EQ(world.value(same, document(" 0102")), "{v '0102'H}");
    expect_value(world, small, document("<N>1234</N>"), "0016S 11");
}

}  // namespace
}  // namespace qorvun::test
