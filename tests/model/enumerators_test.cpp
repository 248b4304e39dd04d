/*
 * Looks up enumerators by value and by name, once with the lowest flag bit set and once with it
 * clear, as names can be found only when it is set.
 */
#include "model/enumerators.h"

#include <gtest/gtest.h>

#include "support/test_world.h"

namespace qorvun::test {
namespace {

const Type colour = enumerated({{"red", -2}, {"green", 0}, {"blue", 1}}, {{"grey", 7}});

TEST(Enumerators, AdditionsAreFoundWithAndWithoutNames) {
    for (const uint16_t flags : {uint16_t{0x4011}, uint16_t{0x4010}}) {
        TestWorld world({colour}, {.flags = flags});
        const Enumerators all(world.type(colour));
        EXPECT_EQ(all.root().index_of(1), 2u);
        EXPECT_EQ(all.root().index_of(-2), 0u);
        // Additions are indexed from zero again, apart from the three root enumerators.
        EXPECT_EQ(all.additions().index_of(7), 0u);
        EXPECT_EQ(all.find("grey").has_value(), (flags & 1) != 0);
        EXPECT_FALSE(all.find(int64_t{1} << 32 | 1)) << "only its low half is an enumerator";
        EXPECT_FALSE(all.find(all.catch_all()->value));
        EXPECT_FALSE(all.find("unknown"));
    }
}

}  // namespace
}  // namespace qorvun::test
