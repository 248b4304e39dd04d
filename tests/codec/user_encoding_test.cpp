#include "codec/user_encoding.h"

#include <gtest/gtest.h>

#include "core/call.h"
#include "qorvun/link.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

int write_sum(ZeqGlobal* world, void* value, void* referenced, UserEncodingResult* result,
              UserEncodingAllocator allocate) {
    if (!referenced) return 7;
    result->length = 5000;
    auto* const text = static_cast<char*>(allocate(world, result));
    result->length = static_cast<uint64_t>(sprintf(text, "%d", load<int>(value) + load<int>(referenced)));
    return 0;
}

TEST(UserEncoding, FunctionGetsTheRememberedValueAndItsTextGoesBack) {
    const Type earlier = integer().named(
        "\x02\x01"
        "Earlier");
    const Type later = integer().named(
        "\x0C\x02\x01"
        "Later");
    TestWorld world({earlier, later});
    UserFunctionTable table[] = {nullptr, reinterpret_cast<UserFunctionTable>(300),
                                 reinterpret_cast<UserFunctionTable>(write_sum)};
    zeqInitUserFunctions(world, table);
    const ValueRef first = world.ref(earlier, world.make(earlier, "40"));
    const ValueRef second = world.ref(later, world.make(later, "2"));

    const auto encode = [&](bool withFirst) {
        return run_call(world.core(), {.operation = ZEQ_ENCODING}, [&](World& core) {
            UserEncoding user(core, UserEncoding::kXml);
            if (withFirst) user.remember(first);
            user.remember(second);
            EXPECT_FALSE(user.encodes(first.type.record()));
            EXPECT_TRUE(user.encodes(second.type.record()));
            const uint64_t live = CountingMemory::live();
            const UserEncodingResult result = user.encode(second);
            EXPECT_EQ(std::string(result.text, result.length), "42");
            user.release();
            EXPECT_EQ(CountingMemory::live(), live);
            return 0;
        });
    };
    EXPECT_EQ(encode(true), 0);
    EXPECT_EQ(encode(false), 18);
    EXPECT_TRUE(world.message().starts_with("E0259S: User application reported an error, error code: 7"));
}

}  // namespace
}  // namespace qorvun::test
