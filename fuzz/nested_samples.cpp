// Shapes in which one level meets another: tags around a whole message, lists that hold themselves, and open
// types that wait inside of each other. What a level costs twice, a deep value costs beyond all measure.
#include "samples.h"
#include "support/constraint.h"

namespace qorvun::fuzz {

using namespace qorvun::test;

namespace {

// Wraps from the inside out, so `before` and `behind` come in equal number: nested("{", "{}", ",
// {}}", 2) makes {{}, {}} and then {{{}, {}}, {}}. With 0 levels the value comes back unchanged.
// The count must not be negative, for the loop ends only at 0.
std::string nested(const std::string& before, std::string value, const std::string& behind, int levels) {
    while (levels--) value = before + value + behind;
    return value;
}

std::vector<Sample> tagged_messages() {
    const Type wrapped = integer().tagged(1).named("Wrapped");
    return {
        {wrapped, "5"},
        {sequence("Twice", {{"w", wrapped}, {"s", octets(), optional}}).tagged(2).tagged(3),
         "{w 5, s '41'H}"},
        {choice("OneOf", {{"w", wrapped}, {"n", null()}}).tagged(4, TagClass::Application), "w : 5"},
        {containing(wrapped).tagged(5).named("Parcel"), "CONTAINING 5"},
    };
}

std::vector<Sample> recursive_lists() {
    // ref() names a type that isn't made yet, so its text must equal the name given here. `not` is
    // behind a pointer because no value can lie inside itself, and its tag is explicit because a
    // CHOICE has no tag of its own to replace.
    const Type filter = choice("Filter", {{"and", set_of(ref("Filter")).implicit(0)},
                                          {"or", set_of(ref("Filter"), Store::Linked).implicit(1)},
                                          {"not", ref("Filter").pointer().tagged(2)},
                                          {"present", octets().implicit(7)}});
    const std::string leaf = "present : '41'H";
    return {
        {sequence_of(ref("Lists")).named("Lists"), nested("{", "{}", ", {}}", 20)},
        {filter, nested("and : {", "or : {not : " + leaf + ", " + leaf + "}", ", " + leaf + "}", 12)},
        {sequence_of(containing(ref("Boxes"))).named("Boxes"), nested("{CONTAINING ", "{}", "}", 6)},
    };
}

std::vector<Sample> open_types_that_wait() {
    const Type mark = integer(0, 9).named("Mark");
    const auto objects =
        object_set(object_class({{"code", integer(), test::unique}, {"type", type_field()}}),
                   {"{code 1, type Mark}", "{code 2, type Envelope}", "{code 3, type Batch}"}, true);
    const Type open =
        open_type().where(is::in_table(objects, "type") & is::related({objects, "type", "code", "code"}));
    // `code` comes last, so the types of `value` and `twin` are known only after both have been
    // passed. The tag of `twin` shows whether it is there.
    const Type envelope = sequence("Envelope", {{"value", open.tagged(0)},
                                                {"other", open_type().holding(mark).tagged(1)},
                                                {"twin", open.tagged(2), optional},
                                                {"code", integer()}});
    const Type batch = sequence_of(envelope).named("Batch");
    const std::string innermost = "{value Mark : 1, other Mark : 2, twin Mark : 3, code 1}";
    // Code 2 selects Envelope on the 8 outer levels, code 1 selects Mark on the innermost. A step
    // taken twice on each level would reach the innermost 2^8 = 256 times.
    const std::string deep = nested("{value Envelope : ", innermost, ", other Mark : 4, code 2}", 8);
    return {
        {mark, "7"},
        {envelope, deep},
        {batch, "{" + innermost + ", {value Batch : {" + innermost + ", " + innermost +
                    "}, other Mark : 5, twin Batch : {}, code 3}}"},
    };
}

}  // namespace

std::vector<Sample> nested_types() {
    std::vector<Sample> all;
    for (const auto& samples : {tagged_messages(), recursive_lists(), open_types_that_wait()})
        all.insert(all.end(), samples.begin(), samples.end());
    for (Sample& sample : all) sample.isNested = true;
    return all;
}

}  // namespace qorvun::fuzz
