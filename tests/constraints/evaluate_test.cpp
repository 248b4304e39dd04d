// Operators, extensions, sizes, alphabets and inner subtyping.
#include "check_cases.h"

namespace qorvun::test {
namespace {

template <int bit>
int has_bit(ZeqGlobal*, void* value, void**) {
    return !(load<int32_t>(value) & bit);
}

TEST(ConstraintLists, CombineTheirRecordsByTheirOperators) {
    const Constraint x = is::constrained_by(has_bit<1>), y = is::constrained_by(has_bit<2>),
                     z = is::constrained_by(has_bit<4>);
    const struct {
        Constraint list;
        bool (*holds)(bool x, bool y, bool z);
    } cases[] = {
        {x & y, [](bool a, bool b, bool) { return a && b; }},
        {x | y | z, [](bool a, bool b, bool c) { return a || b || c; }},
        {x - y, [](bool a, bool b, bool) { return a && !b; }},
        {is::records({{1, x}, {3, y}, {0, z}}), [](bool a, bool b, bool c) { return a && b && !c; }},
        {is::records({{2, x}, {3, y}, {0, z}}), [](bool a, bool b, bool c) { return a || (b && !c); }},
        {(x | y) & z, [](bool a, bool b, bool c) { return (a || b) && c; }},
        {x - (y | z), [](bool a, bool b, bool c) { return a && !b && !c; }},
        {is::all_except(x), [](bool a, bool, bool) { return !a; }},
        {is::records({{4, x}, {0, y}}), [](bool a, bool b, bool) { return a && !b; }},
        {is::records({{5, x}, {5, z}, {0, y}}), [](bool, bool b, bool) { return b; }},
        {is::records({{1, x}, {5, y}, {0, z}}), [](bool a, bool b, bool c) { return a && b && !c; }},
        {x & is::record(ZEQ_CK_PER_RANGE) & y, [](bool a, bool, bool) { return a; }},
    };
    for (const auto& c : cases) {
        const Type type = integer().where(c.list);
        TestWorld world({type});
        for (int32_t n = 0; n < 8; ++n)
            EXPECT_EQ(zeqCheckConstraints(world, 1, &n), c.holds(n & 1, n & 2, n & 4) ? 0 : 83)
                << &c - cases << ": " << n;
    }
}

TEST(ConstraintLists, SayWhatTheLastFailingRecordFound) {
    const Type gaps = integer().where(is::range(1, 4) | is::range(5, 6) | is::value(9));
    expect_cases({
        {gaps, "6", 0},
        {gaps, "9", 0},
        {gaps, "7", 82, "0061S: Single value constraint violated, value = 7"},
        {integer().where(is::range(1, 9) & is::value(3)), "0", 77},
        {integer().where(is::range(1, 9) - is::value(3)), "3", 82},
        {integer().where(is::all_except(is::value(5))), "5", 17, "0126S"},
        {sequence("S", {{"a", gaps}, {"b", integer().where(is::all_except(is::value(5)))}}), "{a 9, b 5}", 17,
         "0126S"},
        {integer().where(is::all_except(is::included_in(integer()))), "5", 17, "0126S"},
    });
}

TEST(ConstraintLists, CountExtensionsOnlyWhenStrict) {
    const Type number = integer().where(is::extensible(is::range(1, 10), is::value(20)));
    const Type string = octets().where(is::size(is::extensible(is::value(1), is::value(3))) &
                                       (is::size(0, 9) - is::size(4, 4)));
    const Type including = integer().where(is::included_in(number));
    expect_cases({{number, "15", 0},
                  {string, "'0102'H", 0},
                  {string, "'01020304'H", 74},
                  {including, "20", 77},
                  {including, "10", 0}});
    expect_cases({{number, "15", 82},
                  {number, "20", 0},
                  {number, "1", 0},
                  {string, "'0102'H", 74},
                  {string, "'010203'H", 0}},
                 STRICT_CONSTRAINT_CHECKING);

    TestWorld world({number}, {.links = kChecked});
    zeqSetDecodingFlags(world, STRICT_CONSTRAINT_CHECKING);
    EXPECT_EQ(world.decode(number, "02 01 0F"), "15");
}

TEST(Sizes, HoldAtTheirLimitsInEveryForm) {
    const auto sized = [](const Type& type, const std::vector<std::string>& oneToFour, int code) {
        for (const Type& form : every_form(type)) {
            if (traits_of(form.spec().kind).segment != Kind::Skipped) continue;
            // The second size gives the type room for what it refuses.
            const Type rec = holder_of(form.width(2).where(is::size(2, 3) | is::size(9, 9)));
            for (size_t i = 0; i < 4; ++i)
                expect_cases(
                    {{rec, "{x " + oneToFour[i] + "}", i == 1 || i == 2 ? 0 : code, i == 3 ? "= 4" : ""}});
        }
    };
    sized(octets(), {"'01'H", "'0102'H", "'010203'H", "'01020304'H"}, 74);
    sized(bits(), {"'1'B", "'10'B", "'100'B", "'1000'B"}, 74);
    sized(visible(), {"\"a\"", "\"ab\"", "\"abc\"", "\"abcd\""}, 74);
    sized(utf8(), {"\"€\"", "\"€€\"", "\"abc\"", "\"aéc€\""}, 74);
    sized(set_of(boolean()), {"{TRUE}", "{TRUE, TRUE}", "{TRUE, TRUE, TRUE}", "{TRUE, TRUE, TRUE, TRUE}"},
          73);
}

TEST(Sizes, OfNamedBitsAndOfOtherTypes) {
    const Type flags = bits({{"a", 0}}).size(8);
    const auto length_in = [](const Type& lengths) {
        return octets().where(is::size(is::included_in(lengths)));
    };
    const Type small = integer().width(1).where(is::value(4) | is::value("MAX"));
    expect_cases({
        {flags, "'101'B", 0},
        {flags, "'101000000000'B", 0},
        {flags, "'101000000001'B", 74, "length of value = 12"},
        {utf8().size(1, 2), "'80'H", 17, "0120S"},
        {octets().where(is::size(is::range(1, 4) - is::value(2))), "'0102'H", 74},
        {octets().where(is::size(is::range(1, 4) - is::value(2))), "'010203'H", 0},
        {octets().where(is::size((is::value(1) | is::value(3)) & is::range(2, 5))), "'01'H", 74},
        {length_in(small), "'01020304'H", 0},
        {length_in(small.pointer()), "'010203'H", 74, "length of value = 3"},
        {length_in(small), "'" + std::string(2 * 260, '0') + "'H", 74},
        {length_in(integer(Store::Huge).where(is::value(-1) | is::value(4))), "'01'H", 0},
        {octets().width(8).where(is::included_in(octets().width(1).size(1, 2))), "'010203'H", 74},
        {octets().where(is::size(0, 9) - is::included_in(octets(Store::Linked).size(1))), "'01'H", 0},
    });
}

TEST(Alphabets, HoldInEveryForm) {
    for (const Type& type : {ia5().size(6), utf8().size(6)})
        for (const Type& form : every_form(type)) {
            if (traits_of(form.spec().kind).segment != Kind::Skipped) continue;
            const Type rec = holder_of(form.alphabet("ABCDEF"));
            expect_cases({{rec, "{x \"FACADE\"}", 0},
                          {rec, "{x \"FAcADE\"}", 72, "'c'"},
                          {rec, "{x \"FACADG\"}", 72, "'G'"}});
        }
}

TEST(Alphabets, OfPlanesAndOfTheWholeRepertoire) {
    const Constraint greek = is::from_plane(0x3B0, "\x01\x02\x03");
    const Constraint mixed =
        is::from_ranges({{'-', '-'}, {'a', 'z'}, {0xE9, 0xE9}, {0x20AC, 0x20AD}, {0x1F600, 0x1F600}});
    expect_cases({
        {ia5(Store::Fixed).size(4).alphabet("AB"), quoted("AB  "), 0},
        {printable().alphabet("*A").flags(0x4000), quoted("*"), 72},
        {ia5().where(is::from("abc") - is::from("a")), quoted("aa"), 72},
        {ia5().where(is::from("abc") - is::from("a")), quoted("ab"), 0},
        {bmp().where(greek), quoted("αβγ"), 0},
        {universal().where(greek), quoted("αδ"), 72, "{0,0,3,180}"},
        {bmp().where(greek).alphabet("\x01"), quoted("α"), 0},
        {utf8().where(greek), quoted("αβγ"), 0},
        {utf8().where(greek), "'01'H", 72},
        {utf8().where(greek), "'CE'H", 72, "'?'"},
        {utf8().alphabet("a\xE9"), quoted("aé"), 0},
        {utf8().alphabet("\xA9\xC3"), quoted("é"), 72},
        {universal().where(mixed), quoted("a-é€😀"), 0},
        {utf8(Store::Terminated).where(mixed), quoted("a-é€😀"), 0},
        {bmp().where(mixed), quoted("aA"), 72, "'A'"},
        {bmp().where(mixed), quoted(""), 0},
    });
}

// ---- inner subtyping

const Constraint kSmall = is::range(1, 5);

TEST(InnerSubtyping, OfComponents) {
    const Type rec = sequence("Rec", {{"before", boolean(), optional},
                                      {"a", integer().pointer(), optional},
                                      {"must", null()},
                                      {"behind", octets(), optional},
                                      {"level", real().pointer(), default_("1.5")}});
    const Type full = rec.where(is::with_only({{"a", kSmall}}));
    const Type partial = rec.where(is::with_components({{"a", kSmall}}));
    const auto demanding = [&](Presence presence) {
        return rec.where(is::with_components({{"a", presence}}));
    };
    expect_cases({
        {full, "{a 5, must NULL}", 0},
        {full, "{a 5, must NULL, level 1.5}", 0},
        {full, "{a 5, must NULL, level 2}", 71},
        {full, "{before TRUE, a 5, must NULL}", 71, "check field 'before' (type: BOOLEAN) PDU #1 'Rec'"},
        {full, "{a 5, must NULL, behind ''H}", 71, "field 'behind'"},
        {partial, "{before TRUE, must NULL}", 0},
        {partial, "{a 6, must NULL}", 77, "value = 6; check field 'a' (type: INTEGER) PDU #1 'Rec'"},
        {demanding(Presence::Present), "{must NULL}", 70,
         "0066S: Presence constraint violated; check field 'a'"},
        {demanding(Presence::Absent), "{a 1, must NULL}", 71},
        {demanding(Presence::Optional), "{a 1, must NULL}", 0},
        {rec.where(is::with_components({{"a", kSmall}}) |
                   is::with_components({{"before", Presence::Present}})),
         "{a 6, must NULL}", 70, "check field 'before' (type: BOOLEAN) PDU"},
        {rec.where(is::with_components({{"a", kSmall}}) |
                   is::with_components({{"before", Presence::Absent}})),
         "{a 6, must NULL}", 0},
        {rec.where(is::all_except(is::with_components({{"a", kSmall, Presence::Present}}))),
         "{a 5, must NULL}", 77, "check PDU #1 'Rec'"},
    });
}

TEST(InnerSubtyping, ADefaultThatTheDecoderFillsInIsAbsent) {
    for (const Type& level : {integer(), integer().pointer()}) {
        const Type rec = sequence("Rec", {{"level", level, default_("1")}})
                             .where(is::with_components({{"level", Presence::Absent}}));
        TestWorld world({rec}, {.links = kChecked});
        const std::string decoded = world.decode(rec, "30 00");
        EXPECT_EQ(world.code(), 0) << decoded;
        world.decode(rec, "30 03 02 01 02");
        EXPECT_EQ(world.code(), 17);
    }
}

TEST(InnerSubtyping, OfAlternatives) {
    const Type either = choice("Either", {{"b", boolean()}, {"a", integer()}, {"c", null()}});
    const Type onlyA = either.where(is::with_components({{"a", kSmall, Presence::Present}}));
    const Type full = either.where(is::with_only({{"a", kSmall}}));
    expect_cases({
        {onlyA, "a : 5", 0},
        {onlyA, "a : 9", 77},
        {onlyA, "b : TRUE", 71, "field 'b'"},
        {onlyA, "NONE", 71},
        {full, "a : 9", 77},
        {full, "b : TRUE", 71},
        {full, "c : NULL", 71},
        {either.where(is::with_components({{"a", Presence::Absent}})), "a : 1", 71},
        {either.where(is::with_components({{"a", Presence::Absent}})), "c : NULL", 0},
    });
}

TEST(InnerSubtyping, OfElementsAndInDepth) {
    for (const Type& form : every_form(sequence_of(sequence("Item", {{"n", null()}, {"text", ia5()}})))) {
        const Type rec = holder_of(form).where(is::with_components(
            {{"x", is::with_component(is::with_components({{"text", is::size(1, 3)}}))}}));
        const std::string bad = "{x {{text \"a\"}, {text \"abc\"}, {text \"abcd\"}, {text \"a\"}}}";
        expect_cases({{rec, "{x {{text \"a\"}}}", 0},
                      {rec, bad, 74,
                       "check field 'text' (type: IA5String) of element #3 (type: Item) of field 'x' (type: "
                       "SEQUENCE OF) PDU #1 'Rec'"}});
        TestWorld world({rec});
        zeqSetInternalFlags(world, ZEQ_ERROR_PATH);
        zeqCheckConstraints(world, 1, world.make(rec, bad));
        EXPECT_EQ(world.message(), "1.2.3.2");
    }
}

TEST(InnerSubtyping, OfAnIncludedTypeThatLiesOtherwise) {
    const Type other = sequence("Other", {{"gone", real()}, {"a", integer().width(1)}})
                           .where(is::with_components({{"gone", is::value(1)}, {"a", kSmall}}));
    const Type rec =
        sequence("Rec", {{"a", integer().width(8)}, {"b", boolean()}}).where(is::included_in(other));
    const Type list =
        sequence_of(integer().width(8), Store::Linked)
            .where(is::included_in(sequence_of(integer().width(1)).where(is::with_component(kSmall))));
    expect_cases({{rec, "{a 5, b TRUE}", 0},
                  {rec, "{a 261, b TRUE}", 77, "field 'a'"},
                  {list, "{1, 5}", 0},
                  {list, "{1, 261}", 77}});
}

}  // namespace
}  // namespace qorvun::test
