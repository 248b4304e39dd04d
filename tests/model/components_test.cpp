/*
 * Checks how the components of a sequence are walked and how its extension additions are
 * delimited. Each test describes a type, has a TestWorld build the control table for it, and then
 * queries the records in that table. With relaySafe the table gains a field that the description
 * does not list, so a root field after the additions moves up by one index.
 */
#include <gtest/gtest.h>

#include "model/names.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

std::string names_of(auto&& components, const Schema& schema) {
    std::string names;
    for (const qorvun::Component component : components)
        names += std::string(component_name(schema, *component.field)) + (component.present ? "+ " : "- ");
    return names;
}

// Obsolete fields stand first, in the middle and last, so neither direction may begin with, stop
// at or end on one. Absent components are still visited and show as a minus.
TEST(Components, ComeInBothDirectionsWithoutThoseThatAreObsolete) {
    const Type record = sequence("Rec", {{"x", integer(), obsolete},
                                         {"a", integer()},
                                         {"b", integer(), optional},
                                         {"y", integer(), obsolete},
                                         {"c", integer().pointer(), optional},
                                         {"d", integer().pointer(), optional},
                                         {"z", integer(), obsolete}});
    TestWorld world({record});
    const ValueRef value = world.ref(record, world.make(record, "{a 1, d 4}"));
    EXPECT_EQ(names_of(Components(value), value.type.schema()), "a+ b- c- d+ ");
    EXPECT_EQ(names_of(Components(value).backwards(), value.type.schema()), "d+ c- b- a+ ");
}

TEST(Components, OfAnAdditionGroupGoTogether) {
    const Type record = sequence("Rec", {{"root", null()},
                                         {"a", null(), addition},
                                         {"b", null(), in_group(1)},
                                         {"c", null(), in_group(1)},
                                         {"d", null(), in_group(2)},
                                         {"e", null(), addition},
                                         {"last", null()}});
    TestWorld world({record}, {.relaySafe = true});
    const auto fields = world.type(record).fields();
    std::vector<unsigned> ends;
    // Each step jumps to the end of the current addition: a ends at 2, b and c share a group and
    // end at 4, d at 5, e at 6, the added holder at 7, where the root field stops the loop. The
    // body pushes an end before ends.back() is read.
    for (unsigned i = 1; extension_addition(fields[i]); i = ends.back())
        ends.push_back(end_of_addition(fields, i));
    EXPECT_EQ(ends, (std::vector<unsigned>{2, 4, 5, 6, 7}));
    EXPECT_EQ(relay_holder(world.type(record)), &fields[6]);
}

// What is extensible in them is their size or their list of names.
TEST(Components, AreNotLookedForInOtherExtensibleTypes) {
    const Type named = enumerated({{"a", 0}, {"b", 1}, {"c", 2}}).extensible();
    const Type list = sequence_of(integer()).size(1, 4).extensible().named("List");
    std::vector<Member> members = {{"a", visible().size(1, 4).extensible()}, {"b", named}, {"c", list}};
    for (int i = 0; i < 20; ++i) members.push_back({"x" + std::to_string(i), null(), addition});
    const Type record = sequence("Rec", members).extensible();
    TestWorld world({record}, {.relaySafe = true});
    // The first three fields are a, b and c, whose own types are extensible; the additions after
    // them are not examined.
    for (const FieldRecord& field : world.type(record).fields().first(3))
        EXPECT_EQ(relay_holder(world.core().type(field.type)), nullptr) << field.name;
}

}  // namespace
}  // namespace qorvun::test
