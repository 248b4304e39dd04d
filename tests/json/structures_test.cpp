// SEQUENCE, SET, CHOICE and lists, with their encoding instructions.
#include "codec/text_checks.h"
#include "json/json_world.h"

namespace qorvun::test {
namespace {

const std::string kStoredText = "E0364S: Invalid encoding of stored JSON text";
const std::string kUnrecognized = "D0366S: Unrecognized alternative of [UNWRAPPED] CHOICE";

// ---- layout

const Type kInner = sequence("Inner", {{"n", integer(), optional}});
// The components cover what layout treats differently: filled and empty objects, filled and empty
// lists, a CHOICE and a BIT STRING that needs two members.
const Type kWhole = sequence("Whole", {{"some", kInner},
                                       {"none", kInner.pointer()},
                                       {"list", sequence_of(integer())},
                                       {"empty", sequence_of(integer(), Store::Linked)},
                                       {"one", choice("One", {{"flag", boolean()}, {"text", utf8()}})},
                                       {"bits", bits()}});
const std::string kWholeValue =
    "{some {n 1}, none {}, list {1, 2}, empty {}, one text : \"\xC3\xA9\", bits '101'B}";
// This is the layout with the step left at its default of two blanks; empty objects and lists stay
// on one line. The bits 101 are filled up to 1010 0000, hence A0 with length 3.
const std::string kWholeText = R"({
  "some":{
    "n":1
  },
  "none":{},
  "list":[
    1,
    2
  ],
  "empty":[],
  "one":{
    "text":"é"
  },
  "bits":{
    "value":"A0",
    "length":3
  }
})";

TEST(JsonLayout, FollowsTheIndentationStep) {
    JsonWorld world({kWhole});
    // The world starts with compact output, so the flag has to be cleared before the indentation
    // has an effect.
    zeqSetJsonFlags(world, 0);
    std::string text = kWholeText;
    world.expect_both_ways(kWhole, kWholeValue, text);
    zeqSetJsonIndentSize(world, 0);
    // A step of 0 keeps the line breaks. Erasing blanks gives the right text because no string in
    // kWholeText contains one.
    std::erase(text, ' ');
    world.expect_both_ways(kWhole, kWholeValue, text);
    // A negative step drops the line breaks as well. The text has already lost its blanks, so what
    // remains is the compact form.
    zeqSetJsonIndentSize(world, -1);
    std::erase(text, '\n');
    world.expect_both_ways(kWhole, kWholeValue, text);
}

TEST(JsonLayout, StandsTheTrials) {
    JsonWorld world({kWhole});
    world.expect_both_ways(kWhole, kWholeValue, world.encode(kWhole, kWholeValue));
    // The prefixes are taken from the indented text, so cuts also fall inside line breaks and
    // indentation.
    expect_prefixes_refused(world, kWhole, kWholeText);
    expect_lack_of_memory_survived(world, kWhole, kWholeValue);
}

// ---- SEQUENCE and SET as objects

TEST(JsonObject, MembersComeInAnyOrderButOnce) {
    const Type rec = sequence("Rec", {{"a", integer()},
                                      {"old", integer(), obsolete},
                                      {"b", integer(), optional},
                                      {"c", integer(), default_("7")},
                                      {"d", null(), optional}});
    expect_decoded(
        rec, {{R"({ "c" : 3 , "\u0061":1})", "{a 1, c 3}"},
              {R"({"a":1,"b":null,"c":null,"d":null})", "{a 1, d NULL}"},
              {R"({"a":1,"b":null,})", "{a 1}"},
              {R"({"a":1,})", expecting("\"")},
              {R"({"a":1 "b":2})", expecting("}")},
              {R"({"a" 1})", expecting(":")},
              {R"({"a":null})", expecting("0-9")},
              {R"({"a":1,"b":null,"b":2})", "D0048E: Field repeated: \"b\""},
              {R"({"b":2})", "D0049E: Field omitted: \"a\""},
              {R"({"a":1,"old":null})", "D0121E: Encoding contains a value for a removed field"},
              {R"({"a":1,"x":2})", "D0362S: Unknown member name: 'x'"},
              {"{\"" + std::string(257, 'x') + "\":1}", "D0363S: Length of the item is too long: field name"},
              {"\xEF\xBB\xBF{}", expecting("{")}});
}

TEST(JsonObject, AnAbsentComponentGetsItsDefault) {
    // Both types have the same component; only the instruction below makes the second one an
    // array.
    const Type object = sequence("Rec", {{"c", integer(), default_("7")}}), array = object.named("Array");
    JsonWorld world({object, array});
    world.json.instruct(array, ZEQ_JSON_ARRAY);
    // An explicit null in the object and a missing element in the array must both lead to the
    // default.
    for (auto [type, text] : {std::pair(object, std::string(R"({"c":null})")), {array, "[]"}}) {
        DataBuffer input{text.size(), text.data()};
        int pdu = world.pdu(type);
        void* value = nullptr;
        ASSERT_EQ(zeqDecode(world, &pdu, &input, &value), 0);
        // The component is read from the decoded memory itself, because the notation of a whole
        // value omits a component that was absent and so would not show whether the 7 was stored.
        EXPECT_EQ(text_of(component_of(world.ref(type, value), "c")), "7");
        world.release(type, value);
    }
}

TEST(JsonObject, NamesAreFoundByEveryMethod) {
    std::vector<Member> members;
    std::string value, text;
    // The value lists the components upwards while the text lists them downwards, from 69 to 0, so
    // that members do not arrive in the order of the type. The text stays without its closing
    // brace to let the cases below append more members.
    for (int i = 0; i < 70; ++i) {
        const std::string number = std::to_string(i), name = "component-number-" + number;
        members.emplace_back(name, integer());
        value += (i ? ", " : "{") + name + " " + number;
        text = (i < 69 ? ",\"" : "{\"") + name + "\":" + number + text;
    }
    const Type many = sequence("Many", members).extensible(), one = choice("One", members).extensible();
    // The same names are looked up without a search table and with each of three methods; the
    // outcome must not depend on the choice.
    for (const int search : {JsonTable::kNoSearch, 0, 1, 2}) {
        SCOPED_TRACE(search);
        JsonWorld world({many, one}, true, search);
        expect_decoded(
            world, many,
            {{text + "}", value + "}"},
             {text + R"(,"component-number-69":0})", "D0048E: Field repeated: \"component-number-69\""}});
        world.expect_both_ways(one, "component-number-33 : 1", R"({"component-number-33":1})");
        // The holder's own name is as unknown as any other.
        EXPECT_TRUE(world.relay(many, text + R"(,"unknown":[]})").ends_with(R"(69,"unknown":[]})"));
        EXPECT_EQ(world.relay(one, R"({"unknown":[]})"), R"({"unknown":[]})");
    }
}

TEST(JsonObject, AReplacedNameIsEscapedAndAMissingOneRefused) {
    const Type renamed = integer(), rec = sequence("Rec", {{"a", renamed}}),
               one = choice("One", {{"a", renamed}}), unnamed = sequence("Unnamed", {{"", boolean()}});
    JsonWorld world({rec, one, unnamed});
    // The new name itself contains quotes and a character beyond ASCII, so it must be escaped when
    // written and unescaped before it is compared.
    world.json.rename(renamed, "\"\xC3\xA9\"");
    world.expect_both_ways(rec, "{a 1}", "{\"\\\"\xC3\xA9\\\"\":1}");
    zeqSetJsonFlags(world, JSON_COMPACT_ENCODING | JSON_USE_UNICODE_ESCAPE_SEQUENCE);
    world.expect_both_ways(one, "a : 1", R"({"\"\u00E9\"":1})");
    // Once replaced, the identifier is no longer recognized.
    expect_decoded(world, rec, {{R"({"a":1})", "D0362S: Unknown member name: 'a'"}});

    // Eight zero octets are room enough for the one BOOLEAN, and the value is encoded straight
    // from this memory.
    uint8_t value[8] = {};
    EXPECT_EQ(gist(world.text(unnamed, value)), "E0364S: Invalid encoding of member name");
    // An empty member name does not match the component without a name either.
    expect_decoded(world, unnamed, {{R"({"":true})", "D0362S: Unknown member name: ''"}});
}

TEST(JsonObject, OptionsWriteWhatIsAbsent) {
    const Type rec = sequence("Rec", {{"o", integer(), optional},
                                      {"n", null(), optional},
                                      {"d", visible(Store::Terminated).size(0, 9), default_("\"abc\"")},
                                      {"l", sequence_of(integer(), Store::Linked), default_("{1}")},
                                      {"x", integer(), addition, default_("1")}});
    JsonWorld world({rec});
    // Encodes a value with all components absent, so that whatever is written comes from the
    // options alone.
    const auto written = [&](uint64_t options) {
        zeqSetJsonFlags(world, options | JSON_COMPACT_ENCODING);
        return world.encode(rec, "{}");
    };
    EXPECT_EQ(written(0), "{}");
    // "n" is missing because null would make it present, and "x" because it is an extension
    // addition.
    EXPECT_EQ(written(JSON_ENC_ABSENT_COMPONENTS), R"({"o":null,"d":null,"l":null})");
    EXPECT_EQ(written(JSON_ENC_DEFAULT_VALUES), R"({"d":"abc","l":[1]})");
    // Where both options apply, the default is written rather than null: "d" and "l" show their
    // values and just "o" is null.
    EXPECT_EQ(written(JSON_ENC_ABSENT_COMPONENTS | JSON_ENC_DEFAULT_VALUES),
              R"({"o":null,"d":"abc","l":[1]})");
}

// ---- extensions

const Type kGroups = sequence("Groups", {{"a", integer()},
                                         {"c", integer(), in_group(1)},
                                         {"d", utf8(), in_group(1), optional},
                                         {"e", boolean(), addition, optional}});

TEST(JsonExtensions, MandatoryOnesComeBeforeLaterOnes) {
    JsonWorld world({kGroups});
    world.expect_both_ways(kGroups, "{a 1, c 2, e TRUE}", R"({"a":1,"c":2,"e":true})");
    // The first letter is left off because decoding reports the error with D and encoding with E.
    const std::string absent = "0088E: Mandatory extension field is not present: \"c\"";
    // With nothing behind "a" the sender may simply know no extensions. Once a later or unknown
    // member appears, "c" is required. If "d" is there without "c", the group itself is incomplete
    // and the message differs. A skipped member is followed through its nested strings and
    // brackets, so the brace inside "\"}" ends nothing.
    expect_decoded(world, kGroups,
                   {{R"({"a":1})", "{a 1}"},
                    {R"({"a":1,"c":2,"x":{"}":"\"}","y":[{}]},})", "{a 1, c 2}"},
                    {R"({"a":1,"e":true})", "D" + absent},
                    {R"({"a":1,"x":true})", "D" + absent},
                    {R"({"a":1,"d":""})", "D0095E: Mandatory field is not present in extension group: \"c\""},
                    {R"({"a\u0000b":1})", "D0049E: Field omitted: \"a\""},
                    {R"({"a":1,"x":nope})", "D0366S: Unexpected token found"}});
    EXPECT_EQ(gist(world.encode(kGroups, "{a 1, e TRUE}")), "E" + absent);
}

TEST(JsonExtensions, AreRelayedAsTheyStood) {
    const Type rec = sequence("Rec", {{"a", integer()}}).extensible(), array = rec.named("Array"),
               one = choice("One", {{"a", integer()}}).extensible();
    JsonWorld world({rec, array, one}, true);
    world.json.instruct(array, ZEQ_JSON_ARRAY);
    // The unknown members include an escaped quote in a name and an empty name, and both must come
    // back as written.
    const std::string text = R"({"a":1,"x\"y":[1, 2],"":0})";
    EXPECT_EQ(world.relay(rec, text), text);
    // Blanks around an unknown element are dropped and those inside it are kept. The trailing
    // comma is not written again.
    EXPECT_EQ(world.relay(array, R"([1, "x" , {"y": 2},])"), R"([1,"x",{"y": 2}])");
    EXPECT_EQ(world.relay(one, R"({"b" : [ ]})"), R"({"b":[ ]})");
    // An empty list of unknown members adds nothing, not even a comma.
    EXPECT_EQ(world.encode(rec, "{a 1, unknown {bits ''B, encodings {}}}"), R"({"a":1})");
    // Decoding lets the mismatched brackets through; it is the check before writing that refuses
    // them, as the E in the message tells.
    EXPECT_EQ(gist(world.relay(rec, R"({"a":1,"x":[}]})")), kStoredText);
    // The octet 35 is the text 5, a value without the name that a member of an object needs.
    EXPECT_EQ(gist(world.encode(rec, "{a 1, unknown {bits '1'B, encodings {'35'H}}}")), kStoredText);
    expect_prefixes_refused(world, rec, text);
    expect_lack_of_memory_survived(world, rec, world.decode(rec, text));
}

TEST(JsonExtensions, CannotPassForWhatIsKnown) {
    const Type flag = boolean(), rec = sequence("Rec", {{"b", flag, optional}}).extensible(),
               one = choice("One", {{"a", integer()}}).extensible(), bare = one.named("Bare");
    JsonWorld world({rec, one, bare}, true);
    world.json.rename(flag, "B");
    world.json.unwrap(bare);
    const auto relayed = [&](const Type& type, std::string_view text) {
        std::string digits = to_hex(as_octets(text));
        std::erase(digits, ' ');
        // The addresses are compared, so the lambda has to be called with rec itself and not with
        // a copy. A SEQUENCE keeps a list of unknown members, a CHOICE a single one.
        return gist(world.encode(type, &type == &rec ? "{unknown {bits '1'B, encodings {'" + digits + "'H}}}"
                                                     : "unknown : {tag 0, encoding '" + digits + "'H}"));
    };
    // If this text were written, the next decoder would take it for the renamed component "b"
    // instead of an unknown member.
    EXPECT_EQ(relayed(rec, R"("B":true)"), kStoredText);
    EXPECT_EQ(relayed(rec, R"( "\u0042" :true)"), kStoredText);
    EXPECT_EQ(relayed(one, R"("a":1)"), kStoredText);
    // Without its wrapper, a number alone already means the alternative "a".
    EXPECT_EQ(relayed(bare, " 1"), kStoredText);
    // After the renaming "b" is free for others, and a known name deeper inside does no harm.
    EXPECT_EQ(relayed(rec, R"("b":{"B":true})"), R"({"b":{"B":true}})");
    EXPECT_EQ(relayed(bare, R"({"a":1})"), R"({"a":1})");
}

TEST(JsonExtensions, MayNestWithoutEnd) {
    const Type rec = sequence("Rec", {{"a", integer()}}).extensible();
    // A million open brackets would exhaust the stack if passing over an unknown value took a call
    // for each level.
    const std::string open = R"({"a":1,"x":)" + std::string(1'000'000, '[');
    for (const bool relaySafe : {false, true}) {
        JsonWorld world({rec}, relaySafe);
        EXPECT_EQ(gist(world.decode(rec, open)), kEnd);
        const std::string whole = open + std::string(1'000'000, ']') + "}";
        const std::string value = world.decode(rec, whole);
        // Without relaying the unknown member is dropped, leaving {"a":1}. The comparison inside
        // EXPECT_TRUE avoids printing two million brackets on failure.
        EXPECT_TRUE(world.TestWorld::encode(rec, value) == (relaySafe ? whole : R"({"a":1})"));
    }
}

// ---- SEQUENCE and SET as arrays

TEST(JsonArray, NullsHoldThePlacesOfAbsentComponents) {
    const Type rec = sequence("Rec", {{"a", integer()},
                                      {"old", integer(), obsolete},
                                      {"b", integer(), optional},
                                      {"c", integer(), optional},
                                      {"n", null()}}),
               late = sequence("Late", {{"a", integer()}, {"n", null(), addition}, {"z", boolean()}}),
               empty = sequence("Empty", {});
    JsonWorld world({rec, late, empty, kGroups});
    world.json.instruct_all(Family::Components, ZEQ_JSON_ARRAY);
    // The removed "old" takes no place, so the null stands for "b". The final null of "n" is not
    // written, and a missing "n" at the end is decoded as NULL.
    world.expect_both_ways(rec, "{a 1, c 3, n NULL}", "[1,null,3]");
    world.expect_both_ways(rec, "{a 1, n NULL}", "[1]");
    // "n" is an addition and therefore comes behind "z", although it is declared before it. Its
    // null has to be written, since [1,true] means that it is absent.
    world.expect_both_ways(late, "{a 1, n NULL, z TRUE}", "[1,true,null]");
    world.expect_both_ways(late, "{a 1, z TRUE}", "[1,true]");
    world.expect_both_ways(empty, "{}", "[]");
    // The null holds the place of the absent "d" so that true is read as "e".
    world.expect_both_ways(kGroups, "{a 1, c 2, e TRUE}", "[1,2,null,true]");
    // A comma may stand before the bracket while places are left, as in [1,2,], but not after the
    // last one of a type that is not extensible.
    expect_decoded(world, rec,
                   {{"[1,2,]", "{a 1, b 2, n NULL}"},
                    {"[]", "D0049E: Field omitted: \"a\""},
                    {"[1,2,3,null,]", expecting("]")},
                    {"[1 2]", expecting("]")},
                    {"{}", expecting("[")}});
    // Elements beyond the known places are skipped here, whatever their type, because the type is
    // extensible.
    expect_decoded(world, kGroups, {{"[1,2,null,null,[5],6,]", "{a 1, c 2}"}});
}

TEST(JsonArray, DoesNotEndInsideAGroup) {
    const Type rec = sequence("Rec", {{"x", integer(), in_group(1)}, {"y", integer(), in_group(1)}});
    JsonWorld world({rec});
    world.json.instruct(rec, ZEQ_JSON_ARRAY);
    // The group may be missing as a whole, but with "x" given, "y" must follow.
    expect_decoded(world, rec,
                   {{"[]", "{}"}, {"[1,2]", "{x 1, y 2}"}, {"[1]", "D0049E: Field omitted: \"y\""}});
}

// ---- CHOICE

TEST(JsonChoice, IsOneKnownMember) {
    const Type closed = choice("One", {{"a", integer()}, {"old", null(), obsolete}}),
               open = closed.extensible();
    // Exactly one member is taken: a second one fails at its comma, where the brace is expected,
    // even if it repeats the first.
    expect_decoded(closed, {{R"({"b":1})", "D0362S: Unknown member name: 'b'"},
                            {R"({"old":null})", "D0121E: Encoding contains a value for a removed field"},
                            {R"({"a":1,"a":1})", expecting("}")},
                            {"{}", expecting("\"")}});
    JsonWorld world({open});
    // This world does not relay, so nothing of the unknown member is kept. Decoding succeeds with
    // selector 0, and encoding then has nothing to write.
    EXPECT_EQ(gist(world.relay(open, R"({"b":[1]})")), "E0009S: Out-of-range CHOICE selector: 0");
}

TEST(JsonUnwrapped, TheFirstTokenTellsTheAlternative) {
    // Each alternative of Bare starts with a token of its own: a digit, null, a quote or a
    // bracket.
    const Type bare = choice("Bare",
                             {{"i", integer()}, {"n", null()}, {"t", utf8()}, {"l", sequence_of(null())}}),
               open = choice("Open", {{"i", integer()}}).extensible(),
               rec = sequence("Rec", {{"v", bare, optional}});
    JsonWorld world({bare, open, rec}, true);
    world.json.unwrap(bare).unwrap(open);
    world.expect_both_ways(bare, "i : 5", "5");
    world.expect_both_ways(bare, "t : \"x\"", R"("x")");
    // "v" is optional, yet null does not mean its absence here, because it is a valid text of the
    // alternative "n".
    world.expect_both_ways(rec, "{v n : NULL}", R"({"v":null})");
    expect_decoded(world, bare, {{"true", kUnrecognized}, {"]", invalid("[UNWRAPPED] CHOICE")}});
    EXPECT_EQ(world.relay(open, R"({"x": 1})"), R"({"x": 1})");
    zeqSetJsonFlags(world, JSON_ENC_ABSENT_COMPONENTS);
    // For the same reason an absent "v" is not written as null, although the option asks for
    // absent components.
    EXPECT_EQ(world.encode(rec, "{}"), "{}");
    EXPECT_EQ(world.encode(rec, "{v l : {NULL}}"), "{\n  \"v\":[\n    null\n  ]\n}");
}

// Alternative i is {a, m<i>, o OPTIONAL}.
Type objects(int count) {
    std::vector<Member> alternatives;
    for (int i = 0; i < count; ++i) {
        const std::string number = std::to_string(i);
        alternatives.emplace_back("s" + number, sequence("S" + number, {{"a", sequence_of(integer())},
                                                                        {"m" + number, integer()},
                                                                        {"o", null(), optional}}));
    }
    // The alternatives are all SEQUENCEs, so they need automatic tags to be distinct.
    return choice("Objects", alternatives).automatic_tags();
}

TEST(JsonUnwrapped, MembersTellObjectsApart) {
    for (const int count : {2, 16, 17, 40})
        for (const bool counts : {false, true}) {
            SCOPED_TRACE(testing::Message() << count << " " << counts);
            const Type one = objects(count);
            // The remainder also varies the search method: the counts 2, 16, 17 and 40 give the
            // methods 2, 1, 2 and 1.
            JsonWorld world({one}, false, count % 3);
            world.json.unwrap(one, counts);
            const std::string last = std::to_string(count - 1);
            // "a" is shared by all alternatives and comes first, so nothing is decided until the
            // member m of the last alternative is reached.
            world.expect_both_ways(one, "s" + last + " : {a {1}, m" + last + " 2}",
                                   R"({"a":[1],"m)" + last + "\":2}");
            // With "a" alone every alternative is still possible, so the object is refused and not
            // given to the first one.
            expect_decoded(world, one, {{R"({"a":[1]})", kUnrecognized}, {R"({"a":[1],})", expecting("\"")}});
        }
}

TEST(JsonUnwrapped, AnExtensibleOneCountsMandatoryMembers) {
    const Type one = objects(40).extensible();
    JsonWorld world({one}, true);
    world.json.unwrap(one, true);
    world.expect_both_ways(one, "s35 : {a {}, m35 2}", R"({"a":[],"m35":2})");
    // These objects lack the mandatory "a", carry the mandatory member of another alternative, or
    // have a foreign name in place of "a". None fits an alternative, so the whole object is kept
    // as unknown and comes back unchanged.
    for (const char* unknown : {R"({"m35":2})", R"({"a":[],"m1":1,"m35":2})", R"({"x":[],"m35":2})"}) {
        EXPECT_TRUE(world.decode(one, unknown).starts_with("unknown :")) << unknown;
        EXPECT_EQ(world.relay(one, unknown), unknown);
    }
    // {"a":[],"m1":1}
    EXPECT_EQ(gist(world.encode(one, "unknown : {tag 0, encoding '7B2261223A5B5D2C226D31223A317D'H}")),
              kStoredText);
    expect_decoded(
        world, one,
        {{R"({"a":[],"m1":1,"a":[]})", "D0366S: Duplicated member name in [UNWRAPPED] CHOICE encoding"}});
}

// ---- lists

TEST(JsonList, IsHeldToItsSize) {
    // The BOOLEAN behind the list shows that decoding goes on at the right place after a list that
    // is too long.
    const auto in_place = [](const Type& list) { return sequence("Rec", {{"l", list}, {"z", boolean()}}); };
    const Type two = sequence_of(integer()).size(1, 2), inlineTwo = two.stored(Store::Inline);
    // The third element is not even an INTEGER, so it can be passed over only if it is skipped
    // without being decoded.
    const std::string three = R"({"l":[1,2,[3],],"z":true})";
    expect_decoded(two, {{"[1,2,]", "{1, 2}"}, {"[1,2,3]", too_many(2)}, {"[1 2]", expecting("]")}});
    expect_decoded(two.extensible(), {{"[1,2,3]", "{1, 2, 3}"}});
    // Storage inside the record has room for two elements, so the limit holds even with constraint
    // checks switched off.
    expect_decoded(in_place(inlineTwo), {{three, too_many(2)}}, NOCONSTRAIN);
    // An extensible list stored inside the record keeps the first two elements and loses the
    // others, while the same list outside a record kept all three.
    expect_decoded(in_place(inlineTwo.extensible()), {{three, "{l {1, 2}, z TRUE}"}});

    const Type linked = two.stored(Store::Linked);
    JsonWorld world({two, linked});
    EXPECT_EQ(gist(world.encode(two, "{1, 2, 3, 4}")),
              "E0016S: Size constraint exceeded, length of value = 4");
    // The linked list reports 3 where the array reported 4: it has no stored count, and counting
    // stops at the first element beyond the limit.
    EXPECT_EQ(gist(world.encode(linked, "{1, 2, 3, 4}")),
              "E0016S: Size constraint exceeded, length of value = 3");
    // A list that claims one element but has no memory for it must be reported, not followed.
    DataBuffer nowhere{1, nullptr};
    EXPECT_EQ(gist(world.text(two, &nowhere)), "E0011S: Unexpected NULL pointer in input");
}

TEST(JsonList, OfPairsIsAnObject) {
    // Each pair becomes one member, with its first component as the name and the second as the
    // value. The name of the second type is split into two literals because the F would otherwise
    // be read as another digit of the \x01 escape.
    const Type map = set_of(sequence("Pair", {{"key", utf8()}, {"value", sequence_of(integer())}}).pointer()),
               firstOnly = map.named(
                   "\x01\x01"
                   "FirstOnly"),
               numbered = set_of(sequence("Numbered", {{"key", integer()}, {"value", integer()}}));
    JsonWorld world({map, firstOnly, numbered});
    world.json.instruct_all(Family::SetOf, ZEQ_JSON_OBJECT);
    const std::string first = "{key \"k1\", value {1}}", both = "{" + first + ", {key \"k2\", value {}}}";
    world.expect_both_ways(map, both, R"({"k1":[1],"k2":[]})");
    // Braces around each pair are also accepted when decoding, provided that the whole list uses
    // them; mixing both forms is an error.
    expect_decoded(
        world, map,
        {{R"({{"k1":[1]},{"k2":[]}})", both}, {"{}", "{}"}, {R"({"k1":[1],{"k2":[]}})", expecting("\"")}});

    // Entry 1 is the plain number 1 cast to a function pointer, so it must not be called. With the
    // table in place the decoder keeps the first pair of FirstOnly and passes over the second, in
    // both forms.
    UserFunctionTable limits[] = {nullptr, reinterpret_cast<UserFunctionTable>(1)};
    zeqInitUserFunctions(world, limits);
    expect_decoded(
        world, firstOnly,
        {{R"({"k1":[1],"k2":[]})", "{" + first + "}"}, {R"({{"k1":[1]},{"k2":[]}})", "{" + first + "}"}});
    // A member name has to be a string, which an INTEGER key cannot provide.
    EXPECT_EQ(gist(world.encode(numbered, "{{key 1, value 2}}")), "E0364S: Invalid encoding of member name");
    zeqSetJsonFlags(world, 0);
    EXPECT_EQ(world.encode(map, both), "{\n  \"k1\":[\n    1\n  ],\n  \"k2\":[]\n}");
}

TEST(JsonList, NestingIsLimited) {
    const Type lists = sequence_of(ref("Lists").pointer()).named("Lists");
    JsonWorld world({lists});
    world.decode(lists, std::string(100'000, '['));
    // The brackets are never closed, so a decoder without a limit would report the end of the
    // input instead of this code.
    EXPECT_EQ(world.code(), 109);
}

}  // namespace
}  // namespace qorvun::test
