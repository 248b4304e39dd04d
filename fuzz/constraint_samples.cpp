// A type for every kind of constraint.
#include "samples.h"
#include "support/constraint.h"

namespace qorvun::fuzz {

using namespace qorvun::test;

namespace {

// Gives 0 for an even number, as for the 2 of its sample, and 1 for an odd one. It looks at a
// single octet of the value.
int unless_odd(ZeqGlobal*, void* value, void**) {
    return *static_cast<uint8_t*>(value) & 1;
}

void add_simple_types(std::vector<Sample>& all) {
    constexpr uint32_t kEnd = 0xFFFFFFFF;
    // Holds 1 to 9 without 4. Two samples include it: one as a range of numbers, which 8 meets,
    // the other as a range of sizes, which three octets meet.
    const Type small = integer().width(1).where(is::range(1, 9) - is::value(4));
    // Each value meets its constraint by a chosen way: 300 only by the last part of its union, 20
    // only as an addition beyond the root 1 to 10. The Greek letters are 0x3B0 plus 1, 2 and 3;
    // being three, they don't have the size 2 of the other part.
    const std::vector<Sample> simple = {
        {integer().where(is::range(-5, 5) | is::range(6, 9) | is::value(300)), "300"},
        {integer().where(is::included_in(small) & is::all_except(is::value(7))), "8"},
        {integer().where(is::extensible(is::range(1, 10), is::value(20))), "20"},
        {real().where(is::range(0, 2).lower_open() | is::value("MINUS-INFINITY")), "1.5"},
        {bits({{"a", 0}}).where(is::size(is::range(1, 3) | is::value(12)) - is::value("'1'B")), "'101'B"},
        {octets().where(is::size(is::included_in(small)) | is::value("''H")), "'010203'H"},
        {ia5().where(is::size(1, 6) & (is::from("abc") | is::value("\"none\""))), "\"cab\""},
        {ia5().where(is::pattern({4, 5, 2, kEnd, 2, 3, 0, 6, 0, 0, 2, 3, 'a', 'b', 0, 7, 2, 4, 1, 7, 1, 0})),
         "\"aba\""},
        {utf8().where(is::from_plane(0x3B0, "\x01\x02\x03") | is::size(2, 2)), "\"αβγ\""},
        {universal().where(is::from_ranges({{'a', 'z'}, {0xE9, 0xE9}, {0x20AC, 0x20AD}})), "\"aé€\""},
        {oid().where(is::value("{1 2 840}") | is::value("{2 100 3}")), "{2 100 3}"},
    };
    // The value text stays the same for each form and gets the braces of the component around it,
    // so 300 becomes {x 300}.
    for (const Sample& sample : simple)
        for (const Type& form : every_form(sample.type))
            if (form.spec().store != Store::Unsigned)
                all.push_back({sequence("Holder", {{"x", form}}), "{x " + sample.value + "}"});
    // Added outside the loop, so this type is the outermost one and has no Holder around it.
    all.push_back({integer().where(is::constrained_by(unless_odd)), "2"});
}

void add_times(std::vector<Sample>& all) {
    const Type time = iso_time(14).pointer();
    const Constraint anyForm = is::settings({0x0001});
    // The limits nest: P1DT4.5H has 4 hours, within 0 to 5, and one digit in its fraction. Its day
    // isn't mentioned here.
    const Constraint hours =
        is::with_components({{"hours", is::range(0, 5)},
                             {"fractional-part", is::with_components({{"number-of-digits", is::value(1)}})}});
    all.insert(
        all.end(),
        {
            {time.where(anyForm - is::settings({0x0984})), "\"2020-W05-3T10:15:00.5+01:30\""},
            {time.where(anyForm - is::settings({0x04D0, 0x0184}, 2)), "\"10:00:00/11:00:00\""},
            {time.where(is::settings({0x0008, 0x1302, 0x0BC4, 2}, 3)), "\"2020-02-29T23:59:59.25Z\""},
            {time.where(anyForm & is::recurrence_digits(1, 2)), "\"R12/2020-01-01/P1Y2M\""},
            {time.where(is::range("PT30M", "PT50M").upper_open() | is::range("08:00", "12:00")), "\"PT45M\""},
            {time.where(is::duration(hours)), "\"P1DT4.5H\""},
        });
}

void add_structures(std::vector<Sample>& all) {
    const Type either = choice("Either", {{"n", integer()}, {"t", ia5()}}).automatic_tags();
    const Type rec = sequence("Inner", {{"a", integer().pointer(), optional},
                                        {"b", boolean(), default_("TRUE")},
                                        {"list", sequence_of(either, Store::Inline).size(0, 3), optional}})
                         .automatic_tags();
    // Applies to each element of a list: the alternative n has to be there, from 0 to 7, which
    // rules out t.
    const Constraint numbers =
        is::with_component(is::with_components({{"n", is::range(0, 7), Presence::Present}}));
    // The sample takes the first way: a is absent, b is left to its default, and 1 and 7 lie
    // within the range. The single value behind it has both an a and a t, so the first way would
    // refuse it.
    all.push_back({rec.where(is::with_only({{"a", Presence::Absent}, {"b"}, {"list", numbers}}) |
                             is::value("{a 1, list {t : \"x\"}}")),
                   "{list {n : 1, n : 7}}"});

    // The object texts below refer to these types by name, so the names must agree.
    const Type digit = integer(0, 9).named("Digit"), word = ia5().size(1, 4).named("Word");
    const Type coded = object_class(
        {{"code", integer(), test::unique}, {"level", integer(), default_("0")}, {"type", type_field()}});
    // The first object leaves out its level and so has 0; the second sets 5.
    const auto objects = object_set(coded, {"{code 1, type Digit}", "{code 2, level 5, type Word}"});
    // The component key selects the object whose code it equals; the argument names the field of
    // that object which the constrained component has to match.
    const auto related = [&](const char* field) {
        return is::related({objects, field, "code", "key"}, ZEQ_CK_RELATION_SUBSCOPE_FIELD);
    };
    const Type field = sequence("Field", {{"level", integer().where(related("level"))},
                                          {"key", integer().where(is::in_table(objects, "code"))},
                                          {"value", open_type().where(related("type")).tagged(0)}})
                           .flags(ZEQ_TYPE_SUBSCOPE);
    // In the list, key 1 goes with level 0 and a Digit: 02 01 05 is the INTEGER 5. Key 2 goes with
    // level 5 and a Word: 16 01 41 is the IA5String "A". Typed has no key, so its value may hold
    // either type.
    all.insert(
        all.end(),
        {
            {digit, "5"},
            {word, "\"five\""},
            {sequence_of(field), "{{level 0, key 1, value '020105'H}, {level 5, key 2, value '160141'H}}"},
            {sequence("Typed", {{"value", open_type().where(is::holding(digit) | is::holding(word))}}),
             "{value '020105'H}"},
        });
}

}  // namespace

// The three helpers only append, so their order decides nothing but the positions of the samples.
std::vector<Sample> constrained_types() {
    std::vector<Sample> all;
    add_simple_types(all);
    add_times(all);
    add_structures(all);
    return all;
}

}  // namespace qorvun::fuzz
