// Guesses, and what must not be left of those that were taken back.
#include "exer/documents.h"
#include "support/printed.h"

namespace qorvun::test {
namespace {

// Decodes documents in which several components or alternatives could take the same element or
// text, and checks which one gets it. The decoder tries a candidate, and when that fails it has to
// go back to the start of the element and forget what it stored, reported or allocated. The
// earlier tests are tables of type, document, expected value and flags; the later ones set up a
// world of their own, to make allocations fail, install hooks, set limits or measure memory.
// Errors that say nothing about the fit of a candidate, such as lack of memory, must end the
// decoding instead of leading to the next one.
const Type kRecordA =
    sequence("", {{"k", integer().attribute(), optional}, {"x", null(), optional}}).name_as("a");
// Both candidates are written as <a>, so the name alone decides nothing. The text is tried first
// and wins whenever it fits; the record gets the element only by its attribute "k" or its child
// <x/>.
const Type kAlternatives = choice("R", {{"s", utf8().name_as("a")}, {"r", kRecordA}});
const Type kComponents = sequence("R", {{"s", utf8().name_as("a"), optional}, {"r", kRecordA, optional}});

// The members have no tags of their own inside <U>, so only the text can tell which one is meant.
Type either(std::vector<Member> members) {
    return choice("U", std::move(members)).use_union();
}

TEST(ExerTrials, TheFirstMemberOfAUnionThatFits) {
    const Member digit{"i", integer(0, 9).modified()}, truth{"b", boolean().modified()};
    // The order matters: "7" fits the text member as well, but the digit comes first. "12" is
    // outside 0..9 and no boolean, so it falls through to "s", and NOCONSTRAIN doesn't change
    // that, because the range still serves to tell the members apart.
    const Type three = either({digit, truth, {"s", utf8()}}), two = either({digit, truth});
    for (const uint32_t flags : {0u, NOCONSTRAIN})
        expect_values(
            {{three, "<U> 7 </U>", "i : 7", flags},
             {three, "<U>true</U>", "b : TRUE", flags},
             {three, "<U>12</U>", R"(s : "12")", flags},
             {three, "<U>1 2</U>", R"(s : "1 2")", flags},
             {three, "<U>1x</U>", R"(s : "1x")", flags},
             {three, "<U/>", R"(s : "")", flags},
             {two, "<U>x</U>", "0325E", flags},
             {either({{"short", ia5().size(1)}, {"s", utf8()}}), "<U>ab</U>", R"(s : "ab")", flags}});
    // In the second row the digit is the last member, and there NOCONSTRAIN does let 12 through. A
    // changed order of alternatives decides as well: "1" is also a boolean, so it becomes TRUE
    // once that member is asked first. A list is one attempt as a whole: the word "x" fits neither
    // of its members, so "1 true x" goes to the text in one piece.
    expect_values({
        {three.alternative_order({1, 0, 2}), "<U>1</U>", "b : TRUE"},
        {either({truth, digit}), "<U>12</U>", "i : 12", NOCONSTRAIN},
        {either({{"gone", utf8(), obsolete}, digit, truth}), "<U>2</U>", "i : 2"},
        {either({{"s", utf8()}, {"b", boolean()}}), "<U><true/></U>", "b : TRUE"},
        {either({{"r", real()},
                 {"o", oid()},
                 {"t", utc_time()},
                 {"n", null()},
                 {"h", integer(Store::Huge)},
                 {"x", octets()}}),
         "<U>0a</U>", "x : '0A'H"},
        {either({{"l", sequence_of(two).list()}, {"s", utf8()}}), "<U>1 true x</U>", R"(s : "1 true x")"},
        {as_attribute(sequence_of(three).list()), "<R x='1 12 t&#114;ue'/>",
         R"({x {i : 1, s : "12", b : TRUE}})"},
    });
}

TEST(ExerTrials, AnAttemptIncludesTheEndTagAndTheAttributes) {
    const Type bag = set("R", {{"s", utf8().name_as("a"), optional}, {"r", kRecordA.pointer(), optional}})
                         .in_stated_order();
    // The text candidate would accept the empty content of <a k='1'/>, but it has no attribute
    // "k", so the attempt fails and the record follows. With <x/> it fails because a child stands
    // where the end tag should be. If nothing fits, the choice reports 0325E, whereas the sequence
    // names the element that could not be placed.
    expect_values({
        {kAlternatives, "<R><a>t</a></R>", R"(s : "t")"},
        {kAlternatives, "<R><a><x/></a></R>", "r : {x NULL}"},
        {kAlternatives, "<R><a k='1'/></R>", "r : {k 1}"},
        {kAlternatives, "<R><a><y/></a></R>", "0325E"},
        {kComponents, "<R><a>t</a><a/></R>", R"({s "t", r {}})"},
        {kComponents, "<R><a><x/></a></R>", "{r {x NULL}}"},
        {kComponents, "<R><a k='1'/></R>", "{r {k 1}}"},
        {kComponents, "<R><a><y/></a></R>", "0157E 'y'"},
        {bag, "<R><a k='1'/><a>t</a></R>", R"({s "t", r {k 1}})"},
        {sequence("R",
                  {{"d", integer(0, 9).name_as("a"), optional}, {"n", integer().name_as("a"), optional}}),
         "<R><a>12</a></R>", "{n 12}", NOCONSTRAIN},
    });
}

// ... although it could pass over them.
TEST(ExerTrials, ACandidateThatKnowsTheElementsComesFirst) {
    const auto items = [](const char* name) { return sequence_of(null()).element_named(name).name_as("a"); };
    // Under the flag, "f" could skip each <j/> and end as an empty list, which would succeed and
    // lose the data. "s" has to win even where <z/> is unknown to both.
    const Type lists = choice("R", {{"f", items("i")}, {"s", items("j")}});
    expect_values({
        {kAlternatives, "<R><a><x/></a></R>", "r : {x NULL}", ZEQ_SKIP_UNKNOWN_XML},
        {kAlternatives, "<R><a k='1'/></R>", "r : {k 1}", ZEQ_SKIP_UNKNOWN_XML},
        {kComponents, "<R><a><x/></a></R>", "{r {x NULL}}", ZEQ_SKIP_UNKNOWN_XML},
        {lists, "<R><a><j/></a></R>", "s : {NULL}", ZEQ_SKIP_UNKNOWN_XML},
        {lists, "<R><a><j/><z/><j/></a></R>", "s : {NULL, NULL}", ZEQ_SKIP_UNKNOWN_XML},
    });
}

TEST(ExerTrials, WhatElseACandidateCouldPassOver) {
    const auto contents = [](const char* name, const char* component) {
        return sequence(name, {{component, integer(), optional}}).name_as("P");
    };
    const Type x = contents("X", "x"), y = contents("Y", "y");
    const Type list = choice("", {{"l", sequence_of(null())}, {"b", boolean()}}).use_type();
    const Type record = choice("", {{"r", sequence("", {})}, {"b", boolean()}}).use_type();
    const Type other = sequence("", {{"k", integer().attribute()}, {"y", integer(), optional}});
    const auto either = [](const Type& first, const Type& second) {
        return sequence("R", {{"f", first.name_as("a"), optional}, {"s", second.name_as("a"), optional}});
    };
    // The printed form is a quoted string with an H behind it. Dropping one character in front and
    // two at the end leaves the bare digits: '3C'H has five characters, and the two from position
    // 1 are 3C.
    const std::string digits = octets_of("<P><y>1</y></P>");
    const Type words = choice("U", {{"l", sequence_of(boolean()).list()}, {"s", utf8()}}).use_union();
    const uint32_t kSkip = ZEQ_SKIP_UNKNOWN_XML;
    // In the second row both contained types are written as <P>, so only the <y> inside shows that
    // the content belongs to the second. The first could merely skip it and return an empty
    // record.
    expect_values(
        {{either(list, integer()), "<R><a>1</a></R>", "{s 1}", kSkip},
         {either(containing(x, ZEQ_EXER), containing(y, ZEQ_EXER)),
          "<R><a>" + digits.substr(1, digits.size() - 3) + "</a></R>", "{s CONTAINING {y 1}}", kSkip},
         // What an unknown type has added is passed over without the flag, too.
         {either(record, other), "<R><a k='1'" + kXsi + " xsi:type='T'><y>1</y></a></R>", "{f r : {}}",
          kSkip},
         // And what stands behind a text is not in it.
         {words, "<U>true false<z/></U>", "l : {TRUE, FALSE}", kSkip}},
        {.otherPdus = {x, y}});
}

const Type kWildcard = utf8().any_element();

// A sequence R of two optional components.
Type a_and_e(const Type& a, const Type& e) {
    return sequence("R", {{"a", a, optional}, {"e", e, optional}});
}

// ... which a wildcard could take as it is.
TEST(ExerTrials, AnElementThatHoldsSomethingUnknownStaysWithItsName) {
    const Type x = sequence("", {{"x", integer()}}), list = sequence_of(integer()).element_named("i");
    const Member a{"a", integer(), optional}, e{"e", kWildcard, optional};
    const Type key = sequence("", {{"k", integer().attribute()}});
    const Type group = sequence("", {a, e}).untagged();
    const Type either = choice("", {{"a", integer()}, {"e", kWildcard}}).untagged();
    const uint32_t kSkip = ZEQ_SKIP_UNKNOWN_XML;
    // The attribute "k" is unknown to the integer, yet <a> stays with component "a" and the
    // wildcard is left free for <w/>. In the row with the entity, "k" takes the first <a>; for the
    // second one "i" and "b" fail on the empty text, so the wildcard "e" takes it before "l" is
    // reached.
    expect_values({
        {a_and_e(integer(), kWildcard), "<R><a k='1'>6</a><w/></R>", R"({a 6, e "<w/>"})", kSkip},
        {a_and_e(x, sequence_of(kWildcard).untagged()), "<R><a><x>1</x><z/></a><w/></R>",
         R"({a {x 1}, e {"<w/>"}})", kSkip},
        {a_and_e(integer(), any().untagged()), "<R><a k='1'>6</a></R>", "{a 6}", kSkip},
        {a_and_e(list, kWildcard), "<R><a><z/></a></R>", "{a {}}", kSkip},
        {a_and_e(group, kWildcard), "<R><a k='1'>5</a><w/><v/></R>", R"({a {a 5, e "<w/>"}, e "<v/>"})",
         kSkip},
        {a_and_e(either, kWildcard), "<R><a k='1'>5</a><w/></R>", R"({a a : 5, e "<w/>"})", kSkip},
        {choice("C", {{"a", x}, {"e", kWildcard}}), "<C><a><x>1</x><z/></a></C>", "a : {x 1}", kSkip},
        // Another candidate knows the name, but would begin with a wildcard.
        {choice("C", {{"a", list}, {"g", sequence("", {e, a}).untagged()}}), "<C><a><i k='1'>6</i></a></C>",
         "a : {6}", kSkip},
        // The second <a> has the text of the first, which is no reason to leave it to the last component.
        {sequence("R", {{"s", utf8().name_as("a"), optional},
                        {"k", key.name_as("a"), optional},
                        {"i", integer().name_as("a"), optional},
                        {"b", boolean().name_as("a"), optional},
                        e,
                        {"l", key.name_as("a"), optional}}),
         "<!DOCTYPE R [<!ENTITY t \"<a k='1'/>\">]><R>&t;&t;</R>", R"({k {k 1}, e "<a k=""1""/>"})", kSkip},
        // Without what is unknown these would be no values of <a>.
        {a_and_e(integer(), kWildcard), "<R><a k='1'>t</a></R>", R"({e "<a k=""1"">t</a>"})", kSkip},
        {a_and_e(choice("", {{"n", null()}}), kWildcard), "<R><a><z/></a></R>", R"({e "<a><z/></a>"})",
         kSkip},
    });
}

// Both candidates begin with a wildcard, so each is asked first whether it knows all.
TEST(ExerTrials, AnElementThatIsSkippedBesideACandidateDoesNotEndIt) {
    // As the cases show, this wildcard takes <w/> but not <z> in urn:z, which therefore can only
    // be skipped.
    const Type element = utf8().any_element({{"urn:z"}});
    const auto group = [&](const auto&... properties) {
        return sequence("", {{"e", element, optional}, {"b", integer(), properties...}}).untagged();
    };
    const Type bag = set("R", {{"g", group(), optional}, {"f", utf8(), optional}}).in_stated_order();
    // In the first row <z> belongs to nobody and stands between two components of the untagged
    // group. Were the group closed there, <b> would come too late for its "b". In the second row
    // the set may begin with "f", and the group still has to be found behind it.
    expect_values({
        {a_and_e(group(optional), element), "<R><w/><z xmlns='urn:z'/><b>1</b></R>", R"({a {e "<w/>", b 1}})",
         ZEQ_SKIP_UNKNOWN_XML},
        {bag, "<R><f>t</f><w/><b>1</b></R>", R"({g {e "<w/>", b 1}, f "t"})", ZEQ_SKIP_UNKNOWN_XML},
        {a_and_e(sequence_of(element).untagged(), null()), "<R><e/><z xmlns='urn:z'/></R>", R"({a {"<e/>"}})",
         ZEQ_SKIP_UNKNOWN_XML},
    });
}

TEST(ExerTrials, NothingIsRelayedUnderAFlagThatSkipsIt) {
    const Type first = sequence("", {{"x", integer(), optional}}).extensible().name_as("a");
    const Type second = sequence("", {{"y", integer(), optional}}).name_as("a");
    // The group is extensible and has no tags, so it could claim the second <b> as something
    // unknown of its own. That element has to end the group and go to the integer "b" behind it.
    const Type group = sequence("", {{"b", boolean().modified(), optional}, {"d", null()}}).extensible();
    expect_values(
        {{a_and_e(first, second), "<R><a><x>1</x><z/></a></R>", "{a {x 1}}", ZEQ_SKIP_UNKNOWN_XML},
         {a_and_e(first, second), "<R><a><y>1</y></a></R>", "{e {y 1}}", ZEQ_SKIP_UNKNOWN_XML},
         {sequence("R", {{"g", group.untagged(), optional}, {"b", integer()}, {"c", null()}}),
          "<R><b>true</b><d/><b>2</b><c/></R>", "{g {b TRUE, d NULL}, b 2, c NULL}", ZEQ_SKIP_UNKNOWN_XML}},
        {.relaySafe = true});
}

// The first candidate has stored "i" when it fails.
TEST(ExerTrials, WhatAFailedAttemptStoredIsCleared) {
    const Member i{"i", integer(), optional};
    const Type first = sequence("", {i, {"y", null()}}).name_as("a");
    // "k" stands first here, where the failed candidate has "i". The document never gives a "k",
    // so if the 1 stored by the first attempt were left behind, it could turn up under that name.
    const Type second = sequence("", {{"k", integer(), optional}, i, {"x", null()}}).name_as("a");
    const char* const document = "<R><a><i>1</i><x/></a></R>";
    expect_values({
        {choice("R", {{"f", first}, {"s", second}}), document, "s : {i 1, x NULL}"},
        {sequence("R", {{"f", first.pointer(), optional}, {"s", second, optional}}), document,
         "{s {i 1, x NULL}}"},
    });
}

TEST(ExerTrials, LackOfRoomIsNoReasonToTryAnother) {
    // "wide" is asked first and needs more room than "s". If running out of room counted as a
    // mismatch, the text would quietly arrive in the smaller alternative.
    const Type twoTexts = either({{"wide", universal()}, {"s", utf8()}});
    const Type nested = choice("R", {{"u", twoTexts.name_as("a")}, {"s", utf8().name_as("a")}});
    const std::string text = repeated("t", 300), document = "<R><a>" + text + "</a></R>";
    const Type components =
        sequence("R", {{"wide", universal().name_as("a"), optional}, {"s", utf8().name_as("a"), optional}});
    for (const Type& type : {nested, components}) {
        ExerWorld world({type});
        const std::string expected = world.value(type, document);
        ASSERT_NE(expected.find("wide"), expected.npos);
        // Lets the first allocation fail, then the second, and so on, until k is beyond the last
        // one needed and the expected value comes out. Before that, each round has to end in
        // ZEQ_OUT_OF_MEMORY; a value under "s" would stop the test.
        for (uint64_t k = 1;; ++k) {
            world.fail_allocation(k);
            const std::string found = world.value(type, document);
            world.fail_allocation(0);
            if (found == expected) break;
            ASSERT_EQ(world.code(), ZEQ_OUT_OF_MEMORY) << found;
        }
        // The 300 letters would fit here at one byte each, but not in the wide form, so a fallback
        // to "s" would succeed and go unnoticed without this check.
        alignas(8) char buffer[500];
        void* value = buffer;
        zeqSetDecodingLength(world, sizeof buffer);
        EXPECT_EQ(world.decode_to(document, value), ZEQ_BUFFER_TOO_SMALL);
        EXPECT_NE(world.message().find("0001S: Output buffer too small; total buffer size: 500"),
                  std::string::npos);
    }

    // The null alternative fails on <x/>, and the record then exceeds the nesting limit of 1. That
    // error has to be reported as it is, not as a lack of fitting alternatives.
    const Type deep = choice("R", {{"n", null().name_as("a")}, {"r", kRecordA}});
    ExerWorld world({deep});
    zeqSetSeqSetNestingLimit(world, 1);
    expect_value(world, deep, "<R><a><x/></a></R>", "0185E");
}

TEST(ExerTrials, AMemoryFaultEndsThemWithItsMessage) {
    const Type number = integer().named("N").default_for_empty("1");
    // Each document makes the first candidate decode an empty element, in the second case inside
    // the octets. The value for empty is then read through the bad pointer, while "s" could have
    // taken either text.
    for (const auto& [first, document] :
         {std::pair(number, "<R><a/></R>"), {containing(number), "<R><a>3C4E2F3E</a></R>"}}) {  // <N/>
        const Type candidate = first.name_as("a");
        const Type type = choice("R", {{"f", candidate}, {"s", utf8().name_as("a")}});
        ExerWorld world({type, number});
        ExerTypeExtra broken{};
        broken.emptyValue = reinterpret_cast<const void*>(64);
        for (const Type& faulty : {number, candidate}) world.table().exer().info(faulty).extra = &broken;
        world->decodingFlags |= TRAPPING;
        expect_value(world, type, document, "0014S");
        // The same world decodes again after the fault. This text never needs the value for empty,
        // so the first candidate merely declines and "s" follows.
        expect_value(world, type, "<R><a>t</a></R>", R"(s : "t")");
    }
}

TEST(ExerTrials, AFailedAttemptLeavesNoTrace) {
    const Type number = integer().named("N");
    const auto objects =
        object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}), {"{code 1, type N}"});
    // Both parts have the same shape and differ in "v" and "c". The first fails late: "code",
    // which says that "v" holds an N, comes last, and 0101FF is a BER boolean, not an integer. By
    // then list items and embedded texts have been gathered.
    const auto part = [&](const Type& open, const Type& string) {
        return sequence("", {{"l", sequence_of(utf8()).element_named("i").untagged().size_at_least(1)},
                             {"v", open},
                             {"c", string},
                             {"code", integer()}})
            .untagged();
    };
    const Type mixed = sequence("R", {{"t", sequence_of(utf8())},
                                      {"first",
                                       part(open_type().selected_by({objects, "type", "code", "code"}),
                                            containing(number, ZEQ_BER)),
                                       optional},
                                      {"second", part(any(), octets()), optional}})
                           .embed_values();
    ExerWorld world({mixed, number});
    // Hooks are plain function pointers, so the lambdas can't capture a counter. Being static, it
    // keeps its value between runs and is set to zero here.
    static int calls;
    calls = 0;
    UserHookTable hooks{};
    hooks.error = [](ZeqGlobal*, int, const void*) { return ++calls; };
    hooks.decode = zeqDecode;
    world->userHookTable = &hooks;
    world.core().errorHook = [](ZeqGlobal*) { return ++calls; };
    world->decodingFlags |= DEBUGPDU;

    constexpr size_t kItems = 300;
    const std::string document =
        "<R>" + repeated("<i>s</i>t", kItems) + "<v><z/></v>u<c>0101FF</c>w<code>1</code></R>";
    std::string found;
    EXPECT_EQ(printed(world, [&] { found = world.decode(mixed, document); }), "");
    // There are 303 elements, 300 <i> and three others, which makes 304 texts around them: one
    // empty, 300 times "t", then "u", "w" and an empty one. Texts left over from the first part
    // would make the list longer.
    EXPECT_EQ(found, R"({t {"", )" + repeated(R"("t", )", kItems) + R"("u", "w", ""}, second {l {)" +
                         repeated(R"("s")", kItems, ", ") + "}, v " + octets_of("<z/>") +
                         ", c '0101FF'H, code 1}}");
    EXPECT_EQ(world.message(), "");
    EXPECT_EQ(calls, 0);
}

TEST(ExerTrials, TheirWorkIsBounded) {
    const auto ending = [](const char* name) {
        return sequence("", {{"T", ref("T").pointer(), optional}, {name, null()}}).name_as("a");
    };
    // "x" is tried first and finds out only behind the inner <T> that <y/> follows, so that <T> is
    // decoded again for "y". Each level doubles the work: two levels reach the innermost record
    // four times, thirty more than a billion times.
    const Type tree = choice("T", {{"x", ending("x")}, {"y", ending("y")}});
    const auto nested = [](size_t levels) {
        return repeated("<T><a>", levels) + repeated("<y/></a></T>", levels);
    };
    ExerWorld world({tree});
    EXPECT_EQ(world.value(tree, nested(2)), "y : {T y : {y NULL}, y NULL}");
    // The blanks in the middle make each visit to the innermost level expensive. The decoder has
    // to give up with 0197S instead of running on.
    expect_value(world, tree, repeated("<T><a>", 30) + repeated(" ", 50'000) + repeated("<y/></a></T>", 30),
                 "0197S");
}

// Each word is tried nine times, which costs little when a member only declines.
TEST(ExerTrials, ALongListMayHoldShortWordsOfAUnion) {
    // For the word "1" the eight enumerations decline before the integer takes it. That makes
    // 540,000 attempts for 60,000 words, which must stay within the bound that the previous test
    // runs into.
    std::vector<Member> members;
    for (const char* const word : {"a", "b", "c", "d", "e", "f", "g", "h"})
        members.push_back({word, enumerated({{word, 0}}).text()});
    members.push_back({"number", integer()});
    const Type list = sequence_of(choice("", members).automatic_tags().use_union()).list().named("L");
    ExerWorld world({list});
    void* value = nullptr;
    EXPECT_EQ(world.decode_to("<L>" + repeated("1 ", 60'000) + "</L>", value), 0) << world.message();
    // decode_to leaves the value with the caller, so it is given back here.
    world.release(list, value);
}

TEST(ExerTrials, TheScratchOfFailedListsGoesBack) {
    const auto ending = [](const char* name) {
        return sequence(
                   "", {{"l", sequence_of(octets(Store::Inline).size(0, 1000)).element_named("i").untagged()},
                        {name, null()}})
            .name_as("a");
    };
    const Type list =
        sequence_of(choice("", {{"x", ending("x")}, {"y", sequence("", {}).extensible().name_as("a")}}))
            .named("L");
    ExerWorld world({list});
    // Discards the peak reached so far, so that the later call measures the decoding alone.
    CountingMemory::take_peak();
    // The "?" is no hexadecimal digit, so "x" fails after ten items and "y" takes the element.
    // With up to 1000 octets held inline, ten items need about 10,000 bytes; kept for all 1000
    // elements, that would be ten million, far above the limit below.
    world.value(list, "<L>" + repeated("<a>" + repeated("<i/>", 10) + "<i>?</i></a>", 1000) + "</L>");
    EXPECT_EQ(world.code(), 0);
    EXPECT_LT(CountingMemory::take_peak(), 1'000'000u);
}

TEST(ExerTrials, CopiedDeclarationsAreBounded) {
    const Type list = sequence_of(utf8().any_element()).named("L");
    std::string bindings;
    // Each <e/> is kept as text of its own and needs the declarations in scope around it. With
    // 10,000 of them for each of 10,000 elements, that would be a hundred million copies from a
    // small document.
    for (int i = 0; i < 10'000; ++i) bindings += " xmlns:p" + std::to_string(i) + "='urn:p'";
    ExerWorld world({list});
    expect_value(world, list, "<L" + bindings + ">" + repeated("<e/>", 10'000) + "</L>", "0197S");
}

}  // namespace
}  // namespace qorvun::test
