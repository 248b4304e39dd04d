#include "core/start_up.h"

#include <gtest/gtest.h>

#include "qorvun/variables.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

TEST(StartUpMemory, LeavesNothingWhenItRunsOut) {
    Table table({sequence("Rec", {{"a", ia5()}})});
    mallocp = CountingMemory::allocate;
    freep = CountingMemory::release;
    const uint64_t live = CountingMemory::live();
    for (uint64_t k = 1;; ++k) {
        ZeqGlobal record;
        CountingMemory::fail_at(k);
        const int code = zeqinit(&record, table);
        CountingMemory::fail_at(0);
        if (code == 0) {
            EXPECT_GT(k, 1u);
            zeqterm(&record);
            break;
        }
        EXPECT_EQ(code, 8) << "allocation " << k;
        EXPECT_EQ(record.runtimeContext, nullptr);
        EXPECT_EQ(record.controlTable, nullptr);
        ASSERT_EQ(CountingMemory::live(), live) << "allocation " << k;
    }
    EXPECT_EQ(CountingMemory::live(), live);
}

}  // namespace
}  // namespace qorvun::test
