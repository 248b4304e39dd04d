/*
 * Checks how a world's object sets are searched, extended and reduced at run time, by the numeric
 * result of each call and by the list that remains. A case builds types in code, hands them to a
 * TestWorld, through which their sets can be reached by number, and parses objects with
 * world.make. The fixture's codes() reads a set back from zeqGetInfoObjectSet. Later cases bring
 * in duplicated worlds, other kinds of key, many objects and failing allocations.
 */
#include "values/object_sets.h"

#include <gtest/gtest.h>

#include <numeric>

#include "support/test_world.h"

namespace qorvun::test {
namespace {

struct ObjectSetsTest : testing::Test {
    // A world is built from types, so each set needs a type that refers to it. The code component
    // borrows the type of the class's first field, so a class used here must declare its key
    // first.
    static Type message(const std::shared_ptr<const ObjectSet>& set) {
        return sequence("Message", {{"code", set->objectClass.spec().components[0].type},
                                    {"value", open_type().selected_by({set, "type", "code", "code"})}});
    }

    const Type number = integer().named("Number");
    const Type coded = object_class({{"code", integer(), unique}, {"type", type_field()}});
    const std::shared_ptr<const ObjectSet> set =
        object_set(coded, {"{code 1, type Number}", "{code 2, type Number}"}, true);

    // The codes of a set's objects, read forwards and backwards.
    std::string codes(ZeqGlobal* world, int setNumber = 1) {
        std::string forwards, backwards;
        const InfoObjectNode* last = nullptr;
        for (const auto* node = zeqGetInfoObjectSet(world, setNumber); node; node = node->next) {
            forwards += std::to_string(load<int32_t>(node->value)) + " ";
            last = node;
        }
        // Going back from the last node, each code is put in front of those already read, so
        // correct prev links give the forward text again. An empty set leaves last null and both
        // texts empty.
        for (; last; last = last->prev)
            backwards = std::to_string(load<int32_t>(last->value)) + " " + backwards;
        EXPECT_EQ(forwards, backwards);
        return forwards;
    }
};

TEST_F(ObjectSetsTest, AnApplicationAddsAndRemovesObjects) {
    TestWorld world({message(set), number});
    void* const three = world.make(coded, "{code 3, type Number}");
    void* const twin = world.make(coded, "{code 3, type Number}");
    void* const one = zeqGetInfoObjectSet(world, 1)->value;

    EXPECT_EQ(zeqAddInfoObject(world, 1, three), 0);
    EXPECT_EQ(codes(world), "3 1 2 ");
    EXPECT_EQ(zeqGetInfoObject(world, 1, three), three);  // its first field is the key
    EXPECT_EQ(zeqAddInfoObject(world, 1, twin), 50);
    // Removal goes by the object's address: twin has the key of three but is not itself in the
    // set.
    EXPECT_EQ(zeqRemoveInfoObject(world, 1, twin), 52);
    EXPECT_EQ(zeqRemoveInfoObject(world, 1, one), 0);
    EXPECT_EQ(codes(world), "3 2 ");
    EXPECT_EQ(zeqGetInfoObject(world, 1, one), nullptr);
    EXPECT_EQ(zeqRemoveInfoObject(world, 1, three), 0);
    EXPECT_EQ(codes(world), "2 ");
    EXPECT_EQ(zeqRemoveInfoObject(world, 1, zeqGetInfoObjectSet(world, 1)->value), 0);
    EXPECT_EQ(codes(world), "");
    EXPECT_EQ(zeqAddInfoObject(world, 1, one), 0);
    EXPECT_EQ(codes(world), "1 ");
}

// An application may give its world another control table.
TEST_F(ObjectSetsTest, WaitForTheirTable) {
    TestWorld world({message(set), number});
    EXPECT_EQ(zeqAddInfoObject(world, 1, world.make(coded, "{code 3, type Number}")), 0);
    ZeqGlobal duplicate;
    world->mallocFn = malloc;  // which does not suit the function that releases the sets
    ASSERT_EQ(zeqDupWorld(world, &duplicate), 0);
    world->mallocFn = CountingMemory::allocate;
    void* const four = world.make(coded, "{code 4, type Number}");
    Table without({number});
    ControlTable* const own = std::exchange(world->controlTable, without);
    // The exchanged table was built from number alone, so set 1 is out of reach until own is put
    // back.
    EXPECT_EQ(codes(world), "");
    EXPECT_EQ(zeqAddInfoObject(&duplicate, 1, four), 0);
    world->controlTable = own;
    EXPECT_EQ(zeqAddInfoObject(world, 1, world.make(coded, "{code 5, type Number}")), 0);
    // The world had changed its set before it was duplicated, and both worlds go on with that one
    // changed list, so 4, added through the duplicate, appears here too.
    EXPECT_EQ(codes(world), "5 4 3 1 2 ");
    zeqterm(&duplicate);
}

TEST_F(ObjectSetsTest, RefusesWhatItCannotChange) {
    const auto closed = object_set(coded, {"{code 1, type Number}"});
    TestWorld world({message(closed), number});
    void* const object = world.make(coded, "{code 3, type Number}");
    EXPECT_EQ(zeqAddInfoObject(world, 1, object), 53);
    EXPECT_EQ(zeqAddInfoObject(world, 2, object), 6);
    EXPECT_EQ(zeqAddInfoObject(world, 1, nullptr), 6);
    world.core().objectSets = false;
    EXPECT_EQ(zeqRemoveInfoObject(world, 1, object), 7);
}

TEST_F(ObjectSetsTest, KeysOfEveryKindTellObjectsApart) {
    const Type code = choice("Code", {{"local", integer()}, {"other", integer()}, {"global", oid()}});
    // The two keys of a row differ in little: 5 and 261 have the same lowest byte, '10'B and
    // '100'B differ in length, the choices only in the alternative, the Pairs only in an optional
    // component. Where unusable is given, code is the result for a key of that value.
    struct {
        Type key;
        const char* a;
        const char* b;
        const char* unusable;
        int code;
    } const cases[] = {
        {oid(), "{1 2 3}", "{1 2 4}", "{}", 25},
        {code, "local : 5", "other : 5", "NONE", 9},
        {ia5(), "\"a\"", "\"b\"", nullptr, 0},
        {integer().pointer(), "5", "261", nullptr, 0},
        // The comparer is not linked.
        {integer(Store::Huge), "5", "261", nullptr, 0},
        {bits(), "'10'B", "'100'B", nullptr, 0},
        {bmp(), "\"a\"", "\"b\"", nullptr, 0},
        {oid(Store::Linked), "{1 2 3}", "{1 2 4}", nullptr, 0},
        {octets(Store::Linked), "'01'H '02'H", "'01'H '03'H", nullptr, 0},
        {sequence_of(integer()), "{1, 2}", "{2, 1}", nullptr, 0},
        {sequence("Pair", {{"a", integer()}, {"b", boolean(), optional}}), "{a 1}", "{a 1, b TRUE}", nullptr,
         0},
    };
    for (const auto& [key, a, b, unusable, refusal] : cases) {
        SCOPED_TRACE(key.form());
        const Type keyed = object_class({{"code", key, unique}, {"type", type_field()}});
        TestWorld world({message(object_set(keyed, {}, true)), number});
        // Each call makes a new object, so the refusals with 50 below come from equal key contents
        // at different addresses.
        const auto object = [&](const char* value) {
            return world.make(keyed, std::string("{code ") + value + ", type Number}");
        };
        EXPECT_EQ(zeqAddInfoObject(world, 1, object(a)), 0);
        EXPECT_EQ(zeqAddInfoObject(world, 1, object(b)), 0);
        EXPECT_EQ(zeqAddInfoObject(world, 1, object(a)), 50);
        EXPECT_EQ(zeqAddInfoObject(world, 1, object(b)), 50);
        if (unusable) {
            EXPECT_EQ(zeqAddInfoObject(world, 1, object(unusable)), refusal);
        }
    }
}

TEST_F(ObjectSetsTest, TheFirstOfEqualKeysWinsBeforeAndAfterAChange) {
    const auto twins = object_set(coded, {"{code 1, type Number}", "{code 1, type Number}"}, true);
    TestWorld world({message(twins), number});
    void* const first = zeqGetInfoObjectSet(world, 1)->value;
    void* const second = zeqGetInfoObjectSet(world, 1)->next->value;
    int32_t key = 1;
    // With its first allocation failing, the lookup must still find the same object as it does
    // with the index.
    world.fail_allocation(1);
    EXPECT_EQ(zeqGetInfoObject(world, 1, &key), first);  // without an index
    world.fail_allocation(0);
    EXPECT_EQ(zeqGetInfoObject(world, 1, &key), first);
    EXPECT_EQ(zeqAddInfoObject(world, 1, world.make(coded, "{code 3, type Number}")), 0);
    EXPECT_EQ(zeqGetInfoObject(world, 1, &key), first);
    EXPECT_EQ(zeqRemoveInfoObject(world, 1, first), 0);
    // Key 1 does not vanish with the first twin: the second, hidden until now, is found.
    EXPECT_EQ(zeqGetInfoObject(world, 1, &key), second);
}

TEST_F(ObjectSetsTest, ManyObjectsStayFindableWhileOthersComeAndGo) {
    TestWorld world({message(object_set(coded, {}, true)), number});
    struct Object {
        int32_t code;
        uint16_t type;
    };
    // Sized once, because the set keeps the addresses of the elements and a reallocation would
    // move them.
    std::vector<Object> objects(20000);
    for (int32_t i = 0; Object & object : objects) {
        // The keys 7, 8, 11, 16 and so on are distinct, and the last, 19999 * 19999 + 7 =
        // 399960008, fits in int32_t.
        object = {i * i + 7, 2};
        ++i;
        ASSERT_EQ(zeqAddInfoObject(world, 1, &object), 0);
    }
    for (size_t i = 0; i < objects.size(); i += 3) ASSERT_EQ(zeqRemoveInfoObject(world, 1, &objects[i]), 0);
    for (size_t i = 0; i < objects.size(); ++i)
        ASSERT_EQ(zeqGetInfoObject(world, 1, &objects[i].code), i % 3 ? &objects[i] : nullptr) << i;
}

TEST_F(ObjectSetsTest, FurtherUniqueFieldsAreCheckedUnlessRelaxed) {
    const Type twoKeys =
        object_class({{"code", integer(), unique}, {"name", integer(), unique}, {"type", type_field()}});
    TestWorld world({message(object_set(twoKeys, {"{code 1, name 1, type Number}"}, true)), number});
    void* const object = world.make(twoKeys, "{code 2, name 1, type Number}");
    // Code 2 is free, but name 1 is taken, and that alone gives 50 until ZEQ_RELAXED is set.
    EXPECT_EQ(zeqAddInfoObject(world, 1, object), 50);
    world->encodingFlags |= ZEQ_RELAXED;
    EXPECT_EQ(zeqAddInfoObject(world, 1, object), 0);
}

TEST_F(ObjectSetsTest, ADuplicateReleasesTheCopyThatItMade) {
    TestWorld world({message(set), number});
    void* const three = world.make(coded, "{code 3, type Number}");
    ZeqGlobal duplicate;
    ASSERT_EQ(zeqDupWorld(world, &duplicate), 0);
    // This world has not changed its set before the duplication, unlike the one in
    // WaitForTheirTable, so the first change gives the duplicate a list of its own.
    EXPECT_EQ(zeqAddInfoObject(&duplicate, 1, three), 0);
    EXPECT_EQ(codes(&duplicate), "3 1 2 ");
    EXPECT_EQ(codes(world), "1 2 ");
    zeqterm(&duplicate);
}

TEST_F(ObjectSetsTest, ASetStaysAsItWasWhenMemoryRunsOut) {
    TestWorld world({message(set), number});
    void* const three = world.make(coded, "{code 3, type Number}");
    int code = 8;
    // Fails the first allocation, then the second and so on, until k passes the number that the
    // call needs and it succeeds. The initial 8 only lets the loop start.
    for (uint64_t k = 1; code; ++k) {
        world.fail_allocation(k);
        code = zeqAddInfoObject(world, 1, three);
        world.fail_allocation(0);
        EXPECT_TRUE(code == 0 || code == 8 || code == 49) << code;
        EXPECT_EQ(codes(world), code ? "1 2 " : "3 1 2 ");
    }
}

}  // namespace
}  // namespace qorvun::test
