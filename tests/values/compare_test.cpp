// What makes two values equal.
#include <gtest/gtest.h>

#include <cstring>
#include <utility>

#include "qorvun/link.h"
#include "qorvun/values.h"
#include "qorvun/variables.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// Linking fills zeq_compare_themFp, which QuickComparison takes away again to see a list
// comparison refused.
const TableOptions kLinked{.links = {zeqLinkCmpValue}};

TEST(EqualValues, NeedNotBeStoredAlike) {
    // The rows with boundary join the pieces of a chain: '4142' '' '43' and '41' '4243' '' both
    // make 41 42 43. The rows with named ignore zero bits at the end, so '101' equals '10100',
    // while the same pair under plain bits() differs.
    const Type boundary = octets(Store::Linked), named = bits({{"a", 0}, {"c", 2}});
    // Sets must pair off their elements one to one. {1, 2, 2} and {1, 1, 2} have the same size and
    // the same distinct elements, so a search that may find one element twice would call them
    // equal.
    const struct {
        Type type;
        // Huge integers are equal by value: FF85 and 85 are both -123 as signed numbers. The range
        // 0 to 500 makes the type unsigned, so there 0085 and 85 are both 133.
        const char* a;
        // A missing field equals one that holds its DEFAULT, from either side. A missing OPTIONAL
        // field without a default does not equal one that holds 0.
        const char* b;
        bool equal;
    } kCases[] = {
        {set_of(integer()), "{1, 2, 2}", "{2, 1, 2}", true},
        {set_of(integer()), "{1, 2, 2}", "{1, 1, 2}", false},
        {set_of(integer()), "{1, 1, 2}", "{2, 2, 1}", false},
        {set_of(integer(), Store::Linked), "{1, 2, 3, 4}", "{4, 3, 2, 1}", true},
        {set_of(set_of(integer())), "{{1, 2}, {3}}", "{{3}, {2, 1}}", true},
        {sequence_of(integer()), "{1, 2}", "{1, 2, 3}", false},
        {boundary, "'4142'H ''H '43'H", "'41'H '4243'H ''H", true},
        {boundary, "'4142'H '43'H", "'41'H '4244'H", false},
        {boundary, "'4142'H '43'H", "'41'H '42'H", false},
        {bits(Store::Linked), "'101'B '0110011001'B", "'10101100'B '11001'B", true},
        {bits(Store::Linked), "'101'B '0110011001'B", "'10101100'B '11011'B", false},
        {ia5(Store::LinkedTerminated), "\"ab\" \"c\"", "\"a\" \"bc\"", true},
        {named, "'101'B", "'10100'B", true},
        {named, "'101'B", "'101000000001'B", false},
        {bits(), "'101'B", "'10100'B", false},
        {integer(Store::Huge), "'0005'H", "'05'H", true},
        {integer(Store::Huge), "'FF85'H", "'85'H", true},
        {integer(Store::Huge).range(0, 500), "'0085'H", "'85'H", true},
        {real(Store::Text), "\"1.50\"", "\"15E-1\"", true},
        {real(Store::Mixed), "\"1.50\"", "\"15E-1\"", true},
        {real(), "0", "-0", false},
        {generalized_time(Store::Terminated), "\"20240101120000Z\"", "\"20240101120000.000Z\"", true},
        {generalized_time(Store::Terminated), "\"20240101120000.0001Z\"", "\"20240101120000Z\"", false},
        {iso_time(34), "\"P1Y\"", "\"P2Y\"", false},
        {sequence("Rec", {{"bit", integer(), default_("7")}}), "{}", "{bit 7}", true},
        {sequence("Rec", {{"bit", integer(), default_("7")}}), "{bit 8}", "{}", false},
        {sequence("Rec", {{"pointer", octets().pointer(), default_("'41'H")}}), "{pointer '41'H}", "{}",
         true},
        {sequence("Rec", {{"list", sequence_of(integer(), Store::Linked), default_("{1, 2}")}}), "{}",
         "{list {1, 2}}", true},
        {sequence("Rec", {{"listed", sequence_of(integer(), Store::Listed), default_("{1, 2}")}}),
         "{listed {1, 2}}", "{}", true},
        {sequence("Rec", {{"a", integer(), optional}}), "{}", "{a 0}", false},
    };
    for (const auto& [type, a, b, equal] : kCases) {
        SCOPED_TRACE(std::string(a) + " and " + b);
        TestWorld world({type}, kLinked);
        void* const first = world.make(type, a);
        void* const second = world.make(type, b);
        auto* record = const_cast<TypeRecord*>(&world.type(type).record());
        // The two functions answer in opposite senses: zeqCmpValue gives 0 for equal values and
        // zeqCmpObjects gives 1.
        EXPECT_EQ(zeqCmpValue(world, 1, first, second), !equal);
        EXPECT_EQ(zeqCmpObjects(first, second, record, world, 1), equal);
    }
}

TEST(EqualValues, HoldTruthAndTimeNotOctets) {
    const Type truth = boolean(), time = utc_time();
    TestWorld world({truth, time}, kLinked);
    uint8_t yes = 1, alsoYes = 2, no = 0;
    EXPECT_EQ(zeqCmpValue(world, 1, &yes, &alsoYes), 0);
    EXPECT_EQ(zeqCmpValue(world, 1, &alsoYes, &no), 1);

    TimeStruct a, b;
    memset(&a, 0, sizeof a);
    memset(&b, 0xFF, sizeof b);  // the octet behind the flag means nothing
    a.utc = b.utc = 1;
    // These zeros leave 0xFF in b just where no member named here lies, so comparing the
    // structures octet by octet would find a difference.
    b.year = b.month = b.day = b.hour = b.minute = b.second = b.millisecond = b.difference = 0;
    EXPECT_EQ(zeqCmpValue(world, 2, &a, &b), 0);
}

TEST(EqualValues, NestedSetsThatDifferAreComparedOnce) {
    // Static, because the hook is passed as a plain function and cannot capture.
    static int visits;
    const Type filter =
        choice("Filter", {{"and", set_of(ref("Filter")).implicit(0)},
                          {"item", sequence("Item", {{"seen", open_type()}, {"n", integer()}})}});
    TestWorld world({filter}, kLinked);
    // The hook answers 0, the same, so the comparison goes on from seen to n, where the two values
    // do differ.
    zeqSetUserFieldCpyCmp(world, nullptr, [](auto...) { return ++visits, 0; });
    const auto nested = [&](const std::string& number) {
        std::string text = "item : {seen '0500'H, n " + number + "}";
        for (int level = 0; level < 10; ++level) text = "and : {" + text + "}";
        return world.make(filter, text);
    };
    visits = 0;
    EXPECT_EQ(zeqCmpValue(world, 1, nested("1"), nested("2")), 1);
    // Looking twice at an unequal element on each of the ten levels would double the visits every
    // time, up to 2^10 = 1024.
    EXPECT_EQ(visits, 1);
}

TEST(EqualValues, WithoutAnAlternative) {
    const Type type = choice("Choice", {{"a", integer()}});
    TestWorld world({type}, kLinked);
    void* const none = world.make(type, "NONE");
    // The selector is overwritten with 9 below, though the choice has one alternative. Comparing
    // treats it like NONE, and copying accepts it too.
    void* const outOfRange = world.make(type, "a : 5");
    *static_cast<uint16_t*>(outOfRange) = 9;
    EXPECT_EQ(zeqCmpValue(world, 1, none, outOfRange), 0);
    EXPECT_EQ(zeqCmpObjects(none, none, const_cast<TypeRecord*>(&world.type(type).record()), world, 0), 0);
    void* copy = nullptr;
    EXPECT_EQ(zeqCpyValue(world, 1, outOfRange, &copy), 0);
    world.release(type, copy);
}

TEST(QuickComparison, OfListsNeedsTheLinkedComparer) {
    const Type list = sequence_of(integer());
    TestWorld world({list}, kLinked);
    void* const value = world.make(list, "{1}");
    auto* record = const_cast<TypeRecord*>(&world.type(list).record());
    EXPECT_EQ(zeqCmpObjects(value, value, record, world, 1), 1);
    // The pointer is shared by the whole program and has to be put back before the test ends. The
    // checks in between are EXPECT, not ASSERT, so that a failure still reaches that line.
    const auto linked = std::exchange(zeq_compare_themFp, nullptr);
    // The answer 0 is also the one for unequal values; the message alone tells the two apart.
    EXPECT_EQ(zeqCmpObjects(value, value, record, world, 1), 0);
    EXPECT_EQ(world.message(), "E0111S: Value comparator code not linked or initialized.");
    zeq_compare_themFp = linked;

    EXPECT_EQ(zeqCmpObjects(nullptr, nullptr, record, world, 1), 1);
    EXPECT_EQ(zeqCmpObjects(value, nullptr, record, world, 1), 0);
}

}  // namespace
}  // namespace qorvun::test
