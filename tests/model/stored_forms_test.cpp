// One value in every stored form reads the same.
#include <gtest/gtest.h>

#include "support/test_world.h"

namespace qorvun::test {
namespace {

// Each value is parsed into memory and printed back, so a form that is written in one layout and
// read in another shows up as changed text.
TEST(StoredForms, ReadTheSame) {
    // Some values are chosen for their width: nine bits need a second octet, 8571 needs more than
    // one group of seven bits, and so does the start of {2 100 3}, which is 2 * 40 + 100 = 180.
    const struct {
        Type type;
        const char* value;
    } kCases[] = {
        {integer(0, 200), "200"},
        {enumerated({{"red", 0}, {"green", 7}}), "green"},
        {real(), "-1.5"},
        {bits(), "'10100'B"},
        {bits().size(9), "'101000001'B"},
        {octets(), "'414243'H"},
        {octets().size(3), "'414243'H"},
        {ia5(), "\"abc\""},
        {ia5().size(3), "\"abc\""},
        {utf8(), "\"\xE2\x82\xAC\""},
        {any(), "'0500'H"},
        {oid(), "{2 100 3}"},
        {relative_oid(), "{8571 3 2}"},
        {utc_time(), "\"200101103015Z\""},
        {sequence_of(integer()), "{1, 2, 3}"},
        {set_of(octets()), "{'01'H, ''H}"},
    };
    for (const auto& [asked, value] : kCases)
        for (const Type& form : every_form(asked)) {
            SCOPED_TRACE(form.form());
            // The integers on both sides catch a form whose size or offset is wrong, since a
            // neighbouring -1 would then be overwritten or read from another place.
            const Type record =
                sequence("Rec", {{"before", integer()}, {"value", form}, {"after", integer()}});
            TestWorld world({record});
            const std::string text = "{before -1, value " + std::string(value) + ", after -1}";
            EXPECT_EQ(world.text_of(record, world.make(record, text)), text);
        }
}

// A DEFAULT lies in the control table in the form that the component has.
TEST(StoredForms, OfDefaults) {
    const struct {
        Type type;
        const char* value;
    } kCases[] = {
        {integer(0, 9), "5"},
        {octets(), "'4142'H"},
        {ia5(), "\"abc\""},
        {oid(), "{2 100 3}"},
        {sequence_of(integer()), "{1, 2}"},
        {sequence("Inner", {{"a", octets()}}), "{a '01'H}"},
    };
    for (const auto& [asked, value] : kCases)
        for (const Type& form : every_form(asked)) {
            SCOPED_TRACE(form.form());
            const Type record = sequence("Rec", {{"value", form, default_(value)}});
            TestWorld world({record});
            const FieldRecord& field = world.type(record).fields().front();
            EXPECT_EQ(text_of(default_of(world.core().schema, field)), value);
        }
}

// Generated code gives a packed PDU number as few octets as it needs.
TEST(StoredForms, OfPduNumbers) {
    // A layout of 0 means a signed 32-bit number, so ~0u reads as -1. Otherwise the lowest octet
    // of the layout gives the width: 200 in one octet and 0xFFFE in two stay positive instead of
    // becoming -56 and -2.
    const struct {
        uint32_t layout, stored;
        int64_t number;
    } kCases[] = {{0, 200, 200},
                  {0, ~0u, -1},
                  {1 | 8 << 8 | 24 << 16, 200, 200},
                  {2 | 8 << 8 | 24 << 16, 0xFFFE, 0xFFFE}};
    for (const auto& [layout, stored, number] : kCases) {
        TypeRecord type{};
        type.count = layout;
        // The number is widened with zeros, so reading eight octets instead of four would give
        // 4294967295 and not -1.
        uint64_t value[4] = {stored};
        EXPECT_EQ(OpenTypeRef({{Schema{}, &type}, reinterpret_cast<uint8_t*>(value)}).pdu_number(), number);
    }
}

}  // namespace
}  // namespace qorvun::test
