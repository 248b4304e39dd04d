// The control tables that other tests stand on have what generated code puts into them.
#include <gtest/gtest.h>

#include "support/test_world.h"

namespace qorvun::test {
namespace {

// The tags are copied out because the world that holds the table ends with this function.
std::vector<uint16_t> tags_of(const Type& type) {
    TestWorld world({type});
    const auto tags = world.type(type).tags();
    return {tags.begin(), tags.end()};
}

TEST(GeneratedTable, ListsTagsFromTheOutside) {
    using Tags = std::vector<uint16_t>;
    const Type alternatives = choice("Choice", {{"a", integer()}});
    EXPECT_EQ(tags_of(integer()), (Tags{2}));
    EXPECT_EQ(tags_of(integer().implicit(1)), (Tags{0x8001}));
    // The tag applied last is the outermost and comes first, while an implicit tag takes the place
    // of the one it covers.
    EXPECT_EQ(tags_of(integer().tagged(1).tagged(2, TagClass::Application)), (Tags{0x4002, 0x8001, 2}));
    EXPECT_EQ(tags_of(alternatives), Tags{});
    // A choice has no tag of its own to replace, so the implicit tag is simply added.
    EXPECT_EQ(tags_of(alternatives.implicit(1)), (Tags{0x8001}));
    // The tags of what a fixed open type holds are its own.
    EXPECT_EQ(tags_of(fixed_open_type(integer())), (Tags{2}));
    EXPECT_EQ(tags_of(fixed_open_type(integer()).tagged(1)), (Tags{0x8001, 2}));
    // The implicit tag replaces the outer tag 3 of the content, and the integer's own 2 remains.
    EXPECT_EQ(tags_of(fixed_open_type(integer().tagged(3)).implicit(1)), (Tags{0x8001, 2}));
    EXPECT_EQ(tags_of(fixed_open_type(alternatives)), Tags{});
}

// "kind lower upper" of each constraint, in its list; nested lists in brackets.
std::string constraints_of(const ControlTable& table, unsigned index, unsigned width) {
    enum { Range = 3, Size = 6, PackedRange = 14, PackedLowerBound = 15, Extensible = 20 };
    std::string text;
    // Records of a list lie next to each other until one whose op is 0; without that end the walk
    // would run past the list.
    for (const ConstraintRecord* c = table.constraints + index;; ++c) {
        text += std::to_string(c->kind);
        const auto* bounds = static_cast<const uint8_t*>(c->operand.address);
        // For these kinds the operand is the index of another list in the same table, so a sized,
        // extensible type reads as 6[20[3 3 3]].
        if (c->kind == Size || c->kind == Extensible)
            text += "[" + constraints_of(table, static_cast<unsigned>(c->operand.number), width) + "]";
        if (c->kind == Range || c->kind == PackedRange || c->kind == PackedLowerBound)
            text += " " + std::to_string(zeq_get_int(bounds, width));
        // The upper bound follows the lower one directly, each taking width octets.
        // PackedLowerBound is left out here because it has no upper bound.
        if (c->kind == Range || c->kind == PackedRange)
            text += " " + std::to_string(zeq_get_int(bounds + width, width));
        if (c->op == 0) return text;
        text += c->op == 5 ? "; " : ", ";
    }
}

// In each case the packed bounds come first and the checker's constraint follows after a
// semicolon. Extensibility wraps only the latter in 20, and an integer without an upper limit gets
// 2147483647 there.
TEST(GeneratedTable, GivesBoundsToThePackedRulesAndToTheChecker) {
    const struct {
        Type type;
        const char* constraints;
    } kCases[] = {
        {integer(-1, 7), "14 -1 7; 3 -1 7"},
        {integer(-1, 7).extensible(), "14 -1 7; 20[3 -1 7]"},
        {integer().at_least(1), "15 1; 3 1 2147483647"},
        {octets().size(2, 5), "14 2 5; 6[3 2 5]"},
        {sequence_of(integer(), Store::Linked).size(3).extensible(), "14 3 3; 6[20[3 3 3]]"},
    };
    for (const auto& [type, constraints] : kCases) {
        TestWorld world({type});
        const TypeRecord& record = world.type(type).record();
        EXPECT_EQ(constraints_of(*world->controlTable, record.constraints, record.fieldWidth), constraints);
        // Both bits must be set, whether or not the type is extensible; comparing with the mask
        // alone would accept neither bit missing.
        EXPECT_EQ(record.flags & 0x00C0, 0x00C0);
    }
}

}  // namespace
}  // namespace qorvun::test
