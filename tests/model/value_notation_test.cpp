// What the builder of control tables makes of structured types, read through the views.
#include <gtest/gtest.h>

#include "support/test_world.h"

namespace qorvun::test {
namespace {

// A value comes back as the same text.
void expect_same(const std::vector<Type>& pdus, const std::vector<const char*>& values,
                 const TableOptions& options = {}) {
    // The first type is the one under test; the others are there to be named in it or in its
    // values.
    TestWorld world(pdus, options);
    for (const char* text : values) {
        EXPECT_EQ(world.text_of(pdus.front(), world.make(pdus.front(), text)), text);
    }
}

TEST(Values, OfStructuredTypes) {
    // An absent DEFAULT stays out of the text, while c TRUE, though equal to it, is kept once it
    // was given. f may be present without e of the same group.
    expect_same({sequence("Rec", {{"a", integer(), optional},
                                  {"b", octets().pointer(), optional},
                                  {"c", boolean(), default_("TRUE")},
                                  {"gone", integer(), obsolete},
                                  {"d", null(), addition},
                                  {"e", integer(), in_group(1)},
                                  {"f", integer(), in_group(1), optional}})},
                {"{}", "{a 5, b '4142'H, c FALSE, d NULL, e 1, f 2}", "{c TRUE, f 2}"});
    expect_same({choice("Choice", {{"number", integer()}, {"text", ia5(Store::Terminated)}})},
                {"number : 5", "text : \"a \"\"b\"\"\"", "NONE"});
    // Node refers to itself by name; an absent next and an empty list of children end the
    // recursion.
    expect_same({sequence("Node", {{"value", integer()},
                                   {"next", ref("Node").pointer(), optional},
                                   {"children", sequence_of(ref("Node"))}})},
                {"{value 1, next {value 2, children {}}, children {{value 3, children {}}}}"});
    // The one set bit stands for an addition that the type does not know, and its encoding is kept
    // beside it; this needs relay-safe tables.
    expect_same({sequence("Rec", {{"a", integer()}}).extensible()},
                {"{a 1, unknown {bits '1'B, encodings {'810105'H}}}"}, {.relaySafe = true});
}

TEST(Values, OfTypesThatHoldOtherPdus) {
    const Type number = integer().named("Number");
    // An open type holds a decoded value, its encoding, or both at once: 02 01 05 is the BER
    // encoding of INTEGER 5.
    expect_same({open_type(), number}, {"Number : 5", "'020105'H", "'020105'H Number : 5"});
    expect_same({open_type().packed(), number}, {"'020105'H Number : 5"});
    expect_same({fixed_open_type(number)}, {"'020105'H", "Number : 5"});
    expect_same({containing(number)}, {"CONTAINING 5", "'020105'H", "'020105'H CONTAINING 5"});

    const auto errors = object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}),
                                   {"{code 1, type Number}", "{code 2, type BOOLEAN}"});
    // The object with the code 2 gives the type BOOLEAN, so value is read and printed as one.
    const Type value = open_type().selected_by({errors, "type", "code", "code"});
    expect_same({sequence("Error", {{"code", integer()}, {"value", value}}), number, boolean()},
                {"{code 2, value BOOLEAN : TRUE}"});
}

}  // namespace
}  // namespace qorvun::test
