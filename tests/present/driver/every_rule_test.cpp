// The proof that the rules fit together: values with a part of every type go through all of them.
#include "present/driver/driver_test.h"
#include "qorvun.h"
#include "support/exer_table.h"
#include "support/has_zlib.h"
#include "support/json_link.h"
#include "support/oer_link.h"
#include "support/per_link.h"
#include "support/printed.h"
#include "support/test_world.h"
#include "support/xer_link.h"

namespace qorvun::test {
namespace {

// One choice among the stored forms of each type.
struct Forms {
    const char* name;
    Store integer, real, bits, octets, text, oid, time, list;
    // Goes to the bit string and to the digits and letters; the other components don't use it.
    unsigned width;
    // Wraps the type of each component in a pointer, those in the extension included.
    bool behindPointers;
};
// GoogleTest finds this by its argument type, and the suite takes its test names from it, so each
// name must be unique and made of letters and digits.
void PrintTo(const Forms& forms, std::ostream* out) {
    *out << forms.name;
}

// Builds one extensible sequence whose components take their storage from the given forms. UTF-8
// text has no Inline form here: a row that asks for Inline gets Wide32 instead.
Type everything(const Forms& f) {
    const Type point = sequence("Point", {{"x", integer(-5, 5)}, {"y", boolean()}}).automatic_tags();
    // The component code selects the type inside open through this set: 1 means Word and 2 means
    // Point. A value must keep the two in step, as kValue does with code 2 and a Point.
    const Type kinds = object_class({{"code", integer(0, 255), unique}, {"type", type_field()}});
    const auto objects = object_set(kinds, {"{code 1, type Word}", "{code 2, type Point}"});
    std::vector<Member> components = {
        {"flag", boolean()},
        {"nothing", null()},
        {"number", integer(f.integer).range(0, 100'000)},
        {"wide", integer().width(8)},
        {"colour", enumerated({{"red", 0}, {"green", 5}}, {{"blue", 9}}).extensible()},
        {"real", real(f.real)},
        {"bits", bits(f.bits).size(0, 20).width(f.width)},
        {"octets", octets(f.octets).size(3)},
        {"digits", numeric(f.text).size(1, 8).width(f.width)},
        {"letters", visible(f.text).size(0, 8).alphabet("&<abc").width(f.width)},
        {"text", utf8(f.text == Store::Inline ? Store::Wide32 : f.text)},
        {"bmp", bmp()},
        {"universal", universal()},
        {"oid", oid(f.oid)},
        {"relative", relative_oid()},
        {"utc", utc_time(f.time)},
        {"generalized", generalized_time(f.time)},
        {"date", iso_time(31, 7)},
        {"either", choice("Either", {{"point", point}, {"word", ia5()}}).automatic_tags().extensible()},
        {"record", set("Record", {{"b", boolean().implicit(1)}, {"a", integer().implicit(0)}})},
        {"points", sequence_of(point, f.list).size(0, 4)},
        {"absent", integer(), optional},
        {"usual", integer(), default_("7")},
        {"unusual", integer(), default_("7")},
        {"code", integer(0, 255)},
        {"open", open_type().selected_by({objects, "type", "code", "code"})},
        {"contained", containing(point)},
        {"later", ia5().named("Word"), addition},
        {"grouped", boolean(), in_group(1)},
        {"groupedToo", integer(), in_group(1), optional},
    };
    for (Member& component : components)
        if (f.behindPointers) component.type = component.type.pointer();
    return sequence("Everything", components).automatic_tags().extensible();
}

// The parts sit at edges. 70000 needs more than 16 bits and -5000000000 more than 32, blue comes
// from the enumeration's extension, the letters hold & and <, which XML has to escape, and the
// emoji lies outside the basic plane. The components absent, usual and groupedToo are left out,
// while unusual differs from its default of 7.
constexpr char kValue[] =
    "{flag TRUE, nothing NULL, number 70000, wide -5000000000, colour blue, real 1.5, bits '10110'B, "
    "octets '00FF7E'H, digits \"12 3\", letters \"a<&c\", text \"é€\", bmp \"Ωx\", universal \"😀\", "
    "oid {2 100 3}, relative {8571 3}, utc \"200101103015Z\", generalized \"20200101103015.5Z\", "
    "date \"2024-05-06\", either point : {x -5, y FALSE}, record {a 1, b TRUE}, "
    "points {{x 1, y TRUE}, {x 2, y FALSE}}, unusual 8, code 2, open Point : {x 3, y TRUE}, "
    "contained CONTAINING {x 4, y FALSE}, later \"new\", grouped TRUE}";

const TableOptions kAllRules = {.links = {zeqLinkBer, zeqLinkDer, zeqLinkCer, zeqLinkBerReal, link_per,
                                          link_oer, link_xer, Exer{}, link_json, zeqLinkZlib,
                                          zeqLinkConstraint}};

// The code proves little, since rules can be passed over.
void expect_carried(TestWorld& world, void* value, int comparisons) {
    // Starts as a failure, so that 0 can only come from the call itself.
    int code = -1;
    const std::string log = printed(world, [&] { code = zeqTest(world, 1, value); });
    EXPECT_EQ(occurrences(log, "Value comparison succeeded"), comparisons);
    EXPECT_EQ(code, 0);
    // Reports each failed call with the heading of its run and the log from the failing line on.
    // Searching from at + 1 steps past the match just reported.
    for (size_t at = 0; (at = log.find(" failed with", at + 1)) != std::string::npos;)
        ADD_FAILURE() << log.substr(log.rfind("Run ", at), 60) << "\n...\n"
                      << log.substr(log.rfind('\n', at), 300);
}

class EveryRule : public DriverTest, public testing::WithParamInterface<Forms> {};

TEST_P(EveryRule, CarriesAValueOfEveryType) {
    const Type type = everything(GetParam());
    TestWorld world({type, ia5().named("Word")}, kAllRules);
    // The plus sign keeps the default steps, among them the copy and comparison that the count
    // below relies on. Compression is on by default, so it has to be switched off where zlib is
    // missing.
    keywords(kHasZlib ? "+BUF" : "+BUF:NOCOMPRESS");
    // 14 rules, plain and compressed, twice each
    expect_carried(world, world.make(type, kValue), kHasZlib ? 56 : 28);
}

using enum Store;
// The arguments are positional, in the order integer, real, bits, octets, text, oid, time, list,
// width, behindPointers. A new member of Forms needs a place in all four rows.
INSTANTIATE_TEST_SUITE_P(, EveryRule,
                         testing::Values(Forms{"Counted", Native, Native, Pointer, Pointer, Pointer, Encoded,
                                               Native, Pointer, 8, false},
                                         Forms{"InPlace", Unsigned, Native, Inline, Fixed, Inline, Inline,
                                               Native, Inline, 2, false},
                                         Forms{"Texts", Huge, Text, Pointer, Inline, Terminated, Linked,
                                               Terminated, Linked, 4, false},
                                         Forms{"BehindPointers", Native, Native, Inline, Inline, Terminated,
                                               Pointer, Terminated, DoublyLinked, 4, true}),
                         testing::PrintToStringParamName());

using EveryForm = DriverTest;

// A value that is the PDU itself has memory of its own, which the second pass gives no octet to spare.
TEST_F(EveryForm, IsCarriedAsAPdu) {
    // Small values with a catch: 128 takes two content octets in BER, 00 80, because 80 alone
    // would be negative; the IA5 text holds a < and ends in a blank; the UTF-8 text has two
    // characters but five octets.
    const std::pair<Type, std::string> cases[] = {
        {integer(0, 70'000), "128"},
        {bits().size(0, 20), "'10110'B"},
        {bits({{"a", 0}, {"b", 3}}).size(8), "'10010000'B"},
        {octets().size(2), "'00FF'H"},
        {ia5().size(3), "\"a< \""},
        {utf8().size(0, 8), "\"é€\""},
        {oid(), "{2 100 3}"},
        {generalized_time(), "\"20200101103015.5Z\""},
        {sequence_of(boolean()).size(0, 4), "{TRUE, FALSE}"},
    };
    // Without compression in any build, so 14 rules with two passes each give 28 comparisons
    // whether or not zlib is there.
    keywords("+BUF:NOCOMPRESS");
    for (const auto& [type, value] : cases) {
        for (const Type& form : every_form(type, is_segmented)) {
            SCOPED_TRACE(form.form());
            const Type pdu = form.named("Pdu");
            // A fresh world for each form, since the control table is built from the type as it is
            // stored.
            TestWorld world({pdu}, kAllRules);
            expect_carried(world, world.make(pdu, value), 28);
        }
    }
}

}  // namespace
}  // namespace qorvun::test
