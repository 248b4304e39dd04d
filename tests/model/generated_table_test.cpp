// The control tables that other tests stand on have what generated code puts into them.
#include <gtest/gtest.h>

#include "support/test_world.h"

namespace qorvun::test {
namespace {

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
    EXPECT_EQ(tags_of(integer().tagged(1).tagged(2, TagClass::Application)), (Tags{0x4002, 0x8001, 2}));
    EXPECT_EQ(tags_of(alternatives), Tags{});
    EXPECT_EQ(tags_of(alternatives.implicit(1)), (Tags{0x8001}));
    // The tags of what a fixed open type holds are its own.
    EXPECT_EQ(tags_of(fixed_open_type(integer())), (Tags{2}));
    EXPECT_EQ(tags_of(fixed_open_type(integer()).tagged(1)), (Tags{0x8001, 2}));
    EXPECT_EQ(tags_of(fixed_open_type(integer().tagged(3)).implicit(1)), (Tags{0x8001, 2}));
    EXPECT_EQ(tags_of(fixed_open_type(alternatives)), Tags{});
}

}  // namespace
}  // namespace qorvun::test
