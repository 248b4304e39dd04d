// The entries, the walk and its paths, and the checks that need no constraint.
#include "check_cases.h"
#include "core/call.h"
#include "support/codec_trials.h"

namespace qorvun::test {
namespace {

// Runs the checker over whole values, through zeqCheckConstraints, through encoding and decoding,
// and inside a call of its own, and looks at the code, the message and the path it reports. A
// TestWorld numbers its types from 1 in the order given, and that number is what the entries take.
// With kChecked linked, coding checks values too and fails with 17, where a direct call returns
// the detailed code, such as 77 for this list's range. Later tests damage stored counts, count the
// calls of user functions, and make memory fail or a hook re-enter the checker while plans are
// made.
const Type kRec = sequence("Rec", {{"a", integer()}, {"list", sequence_of(integer(0, 7))}});

std::string path_of(TestWorld& world, const Type& type, const std::string& value) {
    // With this flag the error text is the numeric path instead of the message. It is not cleared
    // here, so it stays set for the world afterwards. The code is dropped, since an empty path
    // already tells that the value passed.
    zeqSetInternalFlags(world, ZEQ_ERROR_PATH);
    zeqCheckConstraints(world, world.pdu(type), world.make(type, value));
    return zeqGetErrMsg(world);
}

TEST(Checker, NamesTheElementAtFaultInBothDirections) {
    TestWorld world({kRec}, {.links = kChecked});
    // The outer 0B covers a as 02 01 01 and a list of six octets holding 1 and 9, so the second
    // element breaks 0 to 7.
    const std::string encoding = "30 0B 02 01 01 30 06 02 01 01 02 01 09";
    // The leading letter is left out because it gives the direction, D for decoding and E for
    // encoding.
    const std::string said =
        "0062S: Value range constraint violated, value = 9; check element #2 (type: INTEGER) of field 'list' "
        "(type: SEQUENCE OF) PDU #1 'Rec'.";
    EXPECT_EQ(world.decode(kRec, encoding), "D" + said);
    EXPECT_EQ(world.code(), 17);
    EXPECT_EQ(world.encode(kRec, "{a 1, list {1, 9}}"), "E" + said);

    EXPECT_EQ(zeqCheckConstraints(world, 1, world.make(kRec, "{a 1, list {8}}")), 77);
    // The text still speaks of 9 in element 2, though the last call refused 8 in element 1:
    // message() keeps what the encoder reported.
    EXPECT_EQ(world.message(), "E" + said);
    // The path starts with the number of the type, then gives the position of the component and of
    // the element, counted from 1.
    EXPECT_EQ(path_of(world, kRec, "{a 1, list {1, 9}}"), "1.2.2");
    EXPECT_EQ(path_of(world, kRec, "{a 1, list {1}}"), "");

    zeqSetDecodingFlags(world, NOCONSTRAIN);
    EXPECT_EQ(world.decode(kRec, encoding), "{a 1, list {1, 9}}");
}

TEST(Checker, GivesALongPathWhole) {
    const Type node = sequence("Node", {{"n", integer(0, 7)}, {"next", ref("Node").pointer(), optional}});
    const Type number = integer(0, 7);
    TestWorld world({node, number});
    std::string value = "{n 8}", path = "1";
    // Each round wraps the value in one more node, where next is the second component. The fault
    // stays in n of the innermost node, which gives a path of 603 characters.
    for (int i = 0; i < 300; ++i) {
        value = "{n 1, next " + value + "}";
        path += ".2";
    }
    EXPECT_EQ(path_of(world, node, value), path + ".1");
    EXPECT_EQ(path_of(world, number, "8"), "2");
}

TEST(Checker, RefusesWhatItCannotBeginWith) {
    TestWorld world({kRec}, {.links = kChecked});
    // The 9 breaks the range, so the codes 6, 3 and 11 show that the arguments are judged before
    // the value is walked.
    void* const value = world.make(kRec, "{a 1, list {9}}");
    EXPECT_EQ(zeqCheckConstraints(nullptr, 1, value), 6);
    EXPECT_EQ(zeqCheckConstraints(world, 2, value), 3);
    EXPECT_EQ(zeqCheckConstraints(world, 1, nullptr), 11);
    EXPECT_EQ(zeqConstrainFp(world, 1, value, world->controlTable), 17);  // and no exception

    zeqSetEncodingFlags(world, TRAPPING);
    zeqSetDecodingFlags(world, TRAPPING);
    // No object lies at this address. With trapping on for both directions, reading it must end in
    // a code and not in a crash.
    EXPECT_EQ(zeqCheckConstraints(world, 1, reinterpret_cast<void*>(8)), 14);

    // In this world neither the unknown number 7 nor the bad value matters: the call returns 0
    // before it looks at them.
    TestWorld without({kRec}, {.flags = 0x0001});
    EXPECT_EQ(zeqCheckConstraints(without, 7, value), 0);
}

TEST(Checker, HoldsEveryValueToItsKind) {
    // The numbers leave a gap between 2 and 7, so 3 is refused by the list itself and not by its
    // lowest and highest entry.
    const std::vector<NamedNumber> root = {{"a", 1}, {"b", 2}, {"c", 7}};
    const Type iri = chars(35), colour = enumerated(root);
    // 4294967297 is 2 to the power of 32 plus 1, and its low half would pass as 1 if the width of
    // 8 were ignored. A contained 5 is encoded as 02 01 05, so the octet string around it has size
    // 3, not 2. A component that is required but held by a null pointer is an error where its type
    // has something to check; a plain INTEGER has nothing, so its absence goes unnoticed.
    expect_cases({
        {printable(), quoted("A*B"), 72, "bad character: '*'"},
        {numeric(Store::Terminated), quoted("12 a"), 72},
        {visible(Store::Inline), "'41424344457F'H", 72, "{0,0,0,127}"},
        {ia5(), "'007F'H", 0},
        {ia5(), "'4180414141'H", 72},
        {ia5().flags(0x4000), "'80'H", 0},
        {ia5(Store::Linked).size(1), "'8080'H", 0},
        {chars(27).alphabet("a"), quoted("b"), 0},
        {ia5().flags(ZEQ_TYPE_REFERS_TO_INPUT), "'80'H", 0},
        {containing(ia5().flags(ZEQ_TYPE_REFERS_TO_INPUT)), "CONTAINING '80'H", 72},
        {containing(integer(), kNone, octets().size(3)), "CONTAINING 5", 0},
        {containing(integer(), kNone, octets().size(2)), "'020105'H CONTAINING 5", 74},
        {colour, "7", 0},
        {colour, "3", 67, "0071S: Value not among the ENUMERATED: 3"},
        {colour.width(8), "4294967297", 67},
        {colour.extensible(), "3", 0},
        {oid(), "{}", 10, "Bad OBJECT IDENTIFIER: 0"},
        {iri, quoted("/ISO/Member-Body/7"), 0},
        {iri, quoted("ISO"), 122},
        {choice("C", {{"a", integer(0, 1)}, {"b", colour}}), "NONE", 0},
        {choice("C", {{"a", integer(0, 1)}, {"b", colour}}), "b : 0", 67, "field 'b'"},
        {embedded_pdv({{"a", integer(0, 1)}}), "{a 2}", 0},
        {sequence("S", {{"a", integer(1, 2), optional}, {"b", integer(1, 2).pointer(), addition}}), "{}", 0},
        {holder_of(sequence("Inner", {{"a", integer()}}).pointer()), "{}", 11, "field 'x' (type: Inner)"},
        {holder_of(integer(0, 1).pointer()), "{}", 11},
        {holder_of(integer().pointer()), "{}", 0},
    });
    const Type growing = enumerated(root, {{"d", 9}});
    // Strict checking refuses 3, which an extensible type otherwise lets through, but it still
    // knows the listed addition 9.
    expect_cases({{growing, "9", 0}, {growing, "3", 67}, {growing, "-1", 67}}, STRICT_CONSTRAINT_CHECKING);

    const Type deferred = fixed_open_type(integer(0, 1).named("Bit"));
    expect_cases({{deferred, "Bit : 2", 0}});
    // The flag brings the decoded content under the check. The same INTEGER 2 left as octets is
    // still not looked into.
    expect_cases({{deferred, "Bit : 2", 77}, {deferred, "'020102'H", 0}}, IGNORE_DEFER_DECODING);
}

TEST(Checker, RefusesCutContentsOfAnObjectIdentifier) {
    for (const Type& form :
         {oid(), oid(Store::EncodedInline).capacity(4), oid(Store::EncodedInline).capacity(4).pointer()}) {
        TestWorld world({form}, {.links = kChecked});
        void* const value = world.make(form, "{1 2 300}");
        uint8_t* const place = world.ref(form, value).follow().place;
        // The contents of {1 2 300} are 2A 82 2C. A count of 2 ends them after 82, whose top bit
        // promises another octet, so the last arc is cut.
        put_uint(place, 4, 2);
        expect_case(world, {form, "cut", 10}, value);
        // Five octets exceed the capacity of 4 in the inline forms. The other form has no capacity
        // to exceed, so it is left out.
        put_uint(place, 4, 5);
        if (form.spec().store == Store::EncodedInline)
            expect_case(world, {form, "too long", 17, "0016S"}, value);
    }
}

TEST(Checker, ReadsCountsWithoutASignAndNeverBeyondAnArray) {
    // As a signed octet 200 would be -56 and the walk would find no elements. The fault sits in
    // the last one to show that it gets there.
    expect_cases({{sequence_of(integer(0, 7)).width(1), list_of(200, "1", "8"), 77, "element #200"}});

    const Type gaps =
        sequence_of(integer(0, 7), Store::Inline).width(1).where(is::size(is::range(1, 2) | is::range(5, 6)));
    // Five elements lie in the second size range, so the size passes and the 8 is reached. Three
    // lie in the gap and fail on size.
    expect_cases({{holder_of(gaps), "{x {1, 1, 1, 1, 8}}", 77}, {holder_of(gaps), "{x {1, 1, 1}}", 73}});

    const Type roomy = sequence_of(integer(0, 7), Store::Inline).width(1).capacity(3);
    const Type text = ia5(Store::Inline).width(1).capacity(3);
    // A size constraint meets the false count first and answers with its own code, 73 or 74. Where
    // there is none, the capacity of 3 must stop the walk before it reads past the array.
    for (const Case& c : std::vector<Case>{
             {holder_of(gaps), "{x {1}}", 73, "components = 200"},
             {holder_of(roomy), "{x {1}}", 17, "0016S"},
             {holder_of(roomy.where(is::with_component(is::range(0, 7)))), "{x {1}}", 17, "0016S"},
             {holder_of(text), "{x \"a\"}", 17, "0016S"},
             {holder_of(text.size(3)), "{x \"a\"}", 74},
             {holder_of(text.where(is::pattern({0}))), "{x \"a\"}", 17, "0016S"},
         }) {
        TestWorld world({c.type}, {.links = kChecked});
        // The value is made valid with one element or character, and then its count is
        // overwritten. The count is a single octet here, so one store replaces it.
        void* const value = world.make(c.type, c.value);
        *component_of(world.ref(c.type, value), "x").place = 200;
        expect_case(world, c, value);
    }
}

// ---- user-defined constraints

int calls;

// Counts its calls for the tests that ask how often it runs. A result other than 0 refuses the
// value and appears in the message; on entry the handle must hold the address of the value.
int seven_unless_even(ZeqGlobal*, void* value, void** handle) {
    ++calls;
    EXPECT_EQ(*handle, value);
    return load<int32_t>(value) % 2 ? 7 : 0;
}
int only_three(ZeqGlobal*, void* value, void**) {
    // For a pointer type the function receives the address of the pointer, so the number is two
    // steps away. The value 1 gives -2.
    return *load<int32_t*>(value) - 3;
}

TEST(Checker, CallsAUserFunctionOnceForEachValue) {
    const Constraint even = is::constrained_by(seven_unless_even);
    expect_cases({
        {integer().where(even), "3", 83, "0060S: User constraint function returns error 7"},
        {integer().where(even | is::value(3)), "3", 0},
        {integer().pointer().where(is::constrained_by(only_three)), "1", 83, "error -2"},
    });
    const Type list = sequence_of(sequence("S", {{"a", integer().where(is::range(0, 9) | even)}}));
    TestWorld world({list}, {.links = kChecked});
    // The cases above have already called the function, so the count starts afresh.
    calls = 0;
    EXPECT_EQ(zeqCheckConstraints(world, 1, world.make(list, "{{a 1}, {a 12}, {a 13}}")), 83);
    // The 1 lies in the range, which alone would satisfy the union, but the function is called for
    // it as well.
    EXPECT_EQ(calls, 3);
}

TEST(Checker, ASubtypeThatIncludesItselfUnderAUnionIsEvaluatedOnce) {
    // Static, so that the function below needs no capture and can still be passed as a plain
    // function pointer.
    static int visits;
    const auto with = [](int number) {
        const Constraint counted = is::constrained_by([](auto...) { return ++visits, 0; });
        return is::with_components(
            {{"next", is::included_in(ref("Node"))}, {"n", counted & is::value(number)}});
    };
    const Type node = sequence("Node", {{"next", ref("Node").pointer(), optional}, {"n", integer()}});
    // Both alternatives ask the same of next, so a walk that followed them separately would double
    // at each level, up to 32768 visits at the fifteenth.
    const Type chain = node.where(with(1) | with(2));
    const Type other = sequence("Other", {{"next", ref("Other").pointer(), optional}, {"n", integer()}});
    // The constraint is written for Node and applied to a type of the same shape, so the walk must
    // carry it along Other's own components, which the message names.
    const Type alike = holder_of(other).where(is::with_components({{"x", is::included_in(chain)}}));
    const auto nested = [](std::string text) {
        // Fourteen rounds around the given text make fifteen levels, with n going from 1 to 2 and
        // back. Neither alternative alone would fit the whole chain.
        for (int i = 0; i < 14; ++i) text = "{next " + text + ", n " + std::to_string(1 + i % 2) + "}";
        return text;
    };
    expect_cases(
        {{chain, nested("{n 2}"), 0},
         {alike, "{x " + nested("{n 1}") + "}", 0},
         {alike, "{x " + nested("{n 3}") + "}", 82,
          "value = 3; check field 'n' (type: INTEGER) of field 'next' (type: Other) of field 'next'"}});

    TestWorld world({alike}, {.links = kChecked});
    void* const value = world.make(alike, "{x " + nested("{n 2}") + "}");
    visits = 0;
    EXPECT_EQ(zeqCheckConstraints(world, 1, value), 0);
    EXPECT_GE(visits, 15);
    EXPECT_LT(visits, 10 * 15);  // a few for each level
}

TEST(Checker, TheLighterOneKnowsUserFunctionsOnly) {
    const Constraint even = is::constrained_by(seven_unless_even);
    const Type number = integer().where(even & is::range(0, 1)).named("Even");
    const Type rec = sequence("Rec", {{"a", number}, {"b", printable()}, {"c", open_type(), optional}});
    TestWorld world({rec, number}, {.links = {zeqLinkBer, zeqLinkUserConstraint}});
    zeqSetEncodingFlags(world, AUTOMATIC_ENCDEC | DEFINITE);
    // The 2 breaks the range and the asterisk is no printable character, but 2 is even, and with
    // this checker linked the encoder asks nothing else.
    EXPECT_EQ(world.encode(rec, "{a 2, b \"*\"}"), "30 06 02 01 02 13 01 2A");
    // The direct entry makes the full check whatever is linked for coding.
    EXPECT_EQ(zeqCheckConstraints(world, 1, world.make(rec, "{a 0, b \"*\"}")), 72);
    EXPECT_EQ(
        world.encode(rec, "{a 0, b \"\", c Even : 1}"),
        "E0060S: User constraint function returns error 7; check PDU #2 (type: Even) of field 'c' (type: "
        "OpenType) PDU #1 'Rec'.");
    // Open types go to the checker that is linked, whoever asks.
    EXPECT_EQ(zeqCheckConstraints(world, 1, world.make(rec, "{a 0, b \"\", c Even : 2}")), 0);
}

// ---- in other calls

TEST(Checker, ChecksAPartOfAValueInsideOfACall) {
    TestWorld world({kRec}, {.links = kChecked});
    const auto check = [&](const char* text) {
        const ValueRef list = component_of(world.ref(kRec, world.make(kRec, text)), "list");
        // The function returns 0 without asking for a result, so a violation has to leave
        // check_value through the error routine, and run_call hands it back as 17.
        return run_call(world.core(), {.operation = ZEQ_DECODING, .errorRoutine = raise_quietly},
                        [&](World& w) {
                            check_value(w, list);
                            return 0;
                        });
    };
    EXPECT_EQ(check("{a 1, list {7}}"), 0);
    EXPECT_EQ(check("{a 1, list {8}}"), 17);
}

// Its plan takes scratch from the memory hooks.
Type wide_node() {
    // Tag 99 keeps next clear of the tags 0 to 59 that the loop gives out.
    std::vector<Member> components = {{"next", ref("Node").pointer().tagged(99), optional}};
    for (unsigned i = 0; i < 60; ++i)
        components.emplace_back("t" + std::to_string(i), ia5().size(0, 1).implicit(i), optional);
    return sequence("Node", components);
}
// The fault is in the last component of the inner node. One octet fits the size, so just the
// character 80 is wrong.
constexpr auto kGoodNode = "{next {t59 \"a\"}}", kBadNode = "{next {t59 '80'H}}";

// Plans that were being made when memory ran out are made again.
TEST(Checker, SurvivesLackOfMemory) {
    const Type node = wide_node();
    // Each round takes a fresh world and fails one later allocation, until the check needs fewer
    // than k and succeeds.
    for (uint64_t k = 1;; ++k) {
        TestWorld world({node}, {.links = kChecked});
        void* const good = world.make(node, kGoodNode);
        void* const bad = world.make(node, kBadNode);
        world.fail_allocation(k);
        const int code = zeqCheckConstraints(world, 1, good);
        world.fail_allocation(0);
        // With memory available again, the same world must find the fault, so a plan cut short may
        // not be kept as if it were complete.
        EXPECT_EQ(zeqCheckConstraints(world, 1, bad), 72);
        if (code == 0) {
            // Proves that at least two allocations were made to fail; otherwise the loop would
            // have tested nothing.
            EXPECT_GT(k, 2u);
            break;
        }
        // Any other code ends the test here, since the loop has no limit of its own.
        ASSERT_EQ(code, 17);
    }
}

TEST(Checker, MayBeAskedByAMemoryHookWhileAPlanIsMade) {
    static void* bad;
    static std::vector<int> codes;
    static bool isAsking = false;
    const Type node = wide_node();
    TestWorld world({node}, {.links = kChecked});
    void* const good = world.make(node, kGoodNode);
    bad = world.make(node, kBadNode);
    // The check inside the hook releases memory too and would call the hook again; isAsking ends
    // that at the first level. The state is static because the hook is a plain function pointer.
    const FreeMemoryHook release = [](ZeqGlobal* w, void* address) {
        w->freeFn(address);
        if (std::exchange(isAsking, true)) return;
        codes.push_back(zeqCheckConstraints(w, 1, bad));
        isAsking = false;
    };
    // The hook is set after both values are made, so it answers for the check alone.
    zeqSetUserMallocFreeRealloc(world, world->getMemory, release, nullptr);
    EXPECT_EQ(zeqCheckConstraints(world, 1, good), 0);
    // Without this the comparison below would also hold for a hook that was never called.
    EXPECT_GT(codes.size(), 0u);
    EXPECT_EQ(codes, std::vector<int>(codes.size(), 72));
}

}  // namespace
}  // namespace qorvun::test
