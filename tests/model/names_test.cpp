/*
 * Reads the flags and function numbers packed in front of a name, and checks which names are shown
 * for types. The first test works on bare strings, the second on records in a control table that
 * TestWorld builds.
 */
#include "model/names.h"

#include <gtest/gtest.h>

#include "support/test_world.h"

namespace qorvun::test {
namespace {

TEST(Names, CarryFlagsAndTheirFunctions) {
    using Functions = std::vector<std::pair<unsigned, unsigned>>;  // by flag
    // In the first octet 0x08 to 0x01 are flags 0 to 3, and 0x10 announces a further octet, where
    // 0x40 to 0x01 are flags 4 to 10. Thus 18 05 sets flags 0, 8 and 10, and one function number
    // follows for each, in that order. 81 02 is the number 1 * 128 + 2 = 130.
    const struct {
        const char* record;
        const char* name;
        Functions functions;
    } kCases[] = {
        {nullptr, "<anonymous>", {}},
        {"", "", {}},
        {"plain", "plain", {}},
        {"\x08\x05Name", "Name", {{0, 5}}},
        {"\x01\x81\x02Name", "Name", {{3, 130}}},
        {"\x18\x05\x01\x02\x03Name", "Name", {{0, 1}, {8, 2}, {10, 3}}},
    };
    for (const auto& [record, name, functions] : kCases) {
        EXPECT_STREQ(name_of(record), name);
        Functions found;
        for (unsigned flag = 0; flag < 30; ++flag)
            if (zeqIsSetFlag(record, flag)) found.emplace_back(flag, user_function_index(record, flag));
        EXPECT_EQ(found, functions) << name;
    }
    // One function for every flag.
    EXPECT_STREQ(name_of("\x81"
                         "abc"),
                 "abc");
    // 0x81 holds function 1 in its low seven bits, and it answers for flag 17 as for the others.
    EXPECT_TRUE(
        zeqIsSetFlag("\x81"
                     "abc",
                     17));
    EXPECT_EQ(user_function_index("\x81"
                                  "abc",
                                  17),
              1u);
}

TEST(Names, OfTypesWithoutOne) {
    // The number given to chars is a universal tag; 99 belongs to no string type, so a general
    // text appears.
    const struct {
        Type type;
        const char* name;
    } kCases[] = {
        {integer(), "INTEGER"},
        {integer().named("Age"), "Age"},
        {visible(Store::Inline), "VisibleString"},
        {visible(Store::LinkedTerminated), "VisibleString"},
        {utf8(Store::Wide32), "UTF8String"},
        {chars(7), "ObjectDescriptor"},
        {chars(36), "RELATIVE-OID-IRI"},
        {chars(99), "Character String"},
        {iso_time(33), "DATE-TIME"},
        {generalized_time(Store::Terminated), "GeneralizedTime"},
    };
    for (const auto& [type, name] : kCases) {
        TestWorld world({type});
        EXPECT_STREQ(display_name(world.type(type).record()), name);
    }
}

}  // namespace
}  // namespace qorvun::test
