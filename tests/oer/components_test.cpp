/*
 * Checks the OER encoding of structured types octet by octet: preambles and addition bitmaps,
 * CHOICE tags, and lists with their quantity. The tables pair values in text with hex octets or
 * error numbers and go through the expect functions in one or both directions. Tests that need
 * relaying, limits or a memory count build their own world. The last ones put a number behind a
 * list, which reads correctly only if surplus elements were skipped to the exact octet.
 */
#include "oer/cases.h"

namespace qorvun::test {
namespace {

// b and c form one addition and d the next, so the bitmap has two bits: 02 06 C0 means two octets,
// 6 unused bits, both present.
const Type kGroups = sequence("Groups", {{"a", boolean()},
                                         {"b", boolean(), in_group(1)},
                                         {"c", integer(), in_group(1), optional},
                                         {"d", boolean(), addition, optional}});

TEST(OerComponents, CanonicalRulesDropDefaults) {
    const Type which =
        choice("Which", {{"some", octets().implicit(0)}, {"all", null().implicit(1)}}).extensible();
    const Type permissions =
        sequence("Permissions", {{"p", which},
                                 {"min", integer(), default_("1")},
                                 {"range", integer().pointer(), default_("0")},
                                 {"ee", bits({{"app", 0}, {"enroll", 1}}).size(8), default_("'80'H")}});
    const std::string usual = "{p all : NULL, min 1, range 0, ee '10000000'B}";
    expect_both_ways({
        {permissions, "{p all : NULL, min 3, range -1, ee '11000000'B}", "E0 81 01 03 01 FF C0"},
    });
    OerWorld world({permissions}, ZEQ_COER);
    EXPECT_EQ(world.decode(permissions, "00 81"), "{p all : NULL, range 0}");  // a pointer shows its DEFAULT
    EXPECT_EQ(world.relayed(permissions, "E0 81 01 01 01 00 80"), "00 81");
    // If the additions all hold their defaults, the canonical rules also clear the extension bit,
    // which gives 00. With y 3 the bitmap 40 names y alone. The basic rules send both: C0, then x
    // in a group of 3 octets with its own preamble 80.
    const Type later = sequence(
        "Later", {{"x", integer(), in_group(1), default_("1")}, {"y", integer(), addition, default_("2")}});
    expect_encoded({
        {permissions, usual, "00 81", ZEQ_COER},
        {permissions, usual, "E0 81 01 01 01 00 80"},
        {later, "{x 1, y 2}", "00", ZEQ_COER},
        {later, "{x 1, y 3}", "80 02 06 40 02 01 03", ZEQ_COER},
        {later, "{x 1, y 2}", "80 02 06 C0 03 80 01 01 02 01 02"},
    });
}

TEST(OerComponents, PreamblesAndBitmaps) {
    std::vector<Member> many;
    // With the extension bit these make 71 bits in nine octets. Counted from 0, c7 is bit 8, the
    // top of the second octet, and c69 is bit 70, the 02 in the ninth.
    for (int i = 0; i < 70; ++i) many.emplace_back("c" + std::to_string(i), boolean(), optional);
    // Obsolete components keep their bits, though they may not be present. In A0 the bits 101 are
    // extension, old and a; in 60 the bits 011 are gone, the group of x, and the group of y and z.
    const Type removed = sequence("Removed", {{"old", boolean(), obsolete},
                                              {"a", boolean(), optional},
                                              {"gone", boolean(), addition, obsolete},
                                              {"x", boolean(), in_group(1)},
                                              {"y", boolean(), in_group(2), obsolete},
                                              {"z", boolean(), in_group(2), optional},
                                              {"last", integer()}});
    // In Long, 127 octets and their length make an addition of 128, so the outer length needs 81
    // 80 while the inner one is still 7F.
    expect_both_ways({
        {kGroups, "{a TRUE}", "00 FF"},
        {kGroups, "{a TRUE, b TRUE}", "80 FF 02 06 80 02 00 FF"},
        {kGroups, "{a TRUE, b TRUE, c 5, d FALSE}", "80 FF 02 06 C0 04 80 FF 01 05 01 00"},
        {sequence("Many", many).extensible(), "{c7 TRUE, c69 FALSE}", "00 80 00 00 00 00 00 00 02 FF 00"},
        {removed, "{a TRUE, x FALSE, z TRUE, last 7}", "A0 FF 01 07 02 05 60 01 00 02 40 FF"},
        {sequence("Long", {{"x", octets(), addition}}), "{x '" + times(127, "41") + "'H}",
         "80 02 07 80 81 80 7F" + times(127, " 41")},
    });
    // The group holds the mandatory b, so it cannot be left out when d follows, and c cannot stand
    // in it alone.
    expect_encoded({
        {kGroups, "{a TRUE, d TRUE}", "0088E"},
        {kGroups, "{a TRUE, c 1}", "0088E"},
    });
    // A peer may know fewer or more additions: 07 80 is a bitmap of one bit, and 04 90 has a
    // fourth bit whose octets 01 55 are skipped. Refused are an empty bitmap, 8 unused bits, a
    // later addition without the mandatory group, and an obsolete component. An octet left over
    // inside an addition passes unless the strict flags are set.
    expect_decoded({
        {kGroups, "80 FF 02 07 80 02 00 FF", "{a TRUE, b TRUE}"},
        {kGroups, "80 FF 02 07 C0 02 00 FF", "{a TRUE, b TRUE}"},  // a padding bit is no addition
        {kGroups, "80 FF 02 04 90 02 00 FF 01 55", "{a TRUE, b TRUE}"},
        {kGroups, "80 FF 02 06 40 01 FF", "0088E"},
        {kGroups, "80 FF 02 05 20 01 55", "0088E"},
        {kGroups, "80 FF 01 00", "0037E"},
        {kGroups, "80 FF 02 08 80", "0035E"},
        {kGroups, "80 FF 02 06 80 03 00 FF 55", "{a TRUE, b TRUE}"},
        {kGroups, "80 FF 02 06 80 03 00 FF 55", "0037E", ZEQ_OER, kStrict},
        {kGroups, "80 FF 02 06 80 01 00 FF", "0037E"},
        {kGroups, "80 FF 02 06 80 03 00 FF", "0081S"},
        {removed, "40 01 07", "0121E"},
        {removed, "80 01 07 02 05 80 01 FF", "0121E"},
        {removed, "80 01 07 02 05 60 01 00 02 80 FF", "0121E"},
    });
}

TEST(OerComponents, AdditionThatOnlyGotItsDefaultIsNotSentOn) {
    const Type type = sequence(
        "T", {{"x", boolean(), in_group(1)}, {"y", visible().pointer(), in_group(1), default_("\"abc\"")}});
    // Decoding gives the pointer y its DEFAULT. If that counted as present, the encoder would send
    // a group that lacks the mandatory x.
    EXPECT_EQ(OerWorld({type}).relayed(type, "00"), "00");
}

TEST(OerComponents, UnknownAdditionsAreRelayed) {
    const Type old = sequence("Old", {{"a", boolean()}}).extensible();
    const Type middle = sequence("Middle", {{"a", boolean()}, {"b", boolean(), addition, optional}});
    OerWorld world({old, middle}, ZEQ_COER, kStrict, true);
    // The size of the bitmap and empty contents have to survive as well: 03 06 40 40 has ten bits,
    // the second and the tenth set, followed by an empty content and 01 55.
    for (const char* octets :
         {"00 FF", "80 FF 02 06 80 01 FF", "80 FF 02 07 80 01 FF", "80 FF 03 06 40 40 00 01 55"})
        for (const Type& type : {old, middle}) EXPECT_EQ(world.relayed(type, octets), octets);
    expect_prefixes_refused(world, middle, "80 FF 03 06 C0 40 01 FF 00 01 55");
    expect_lack_of_memory_survived(world, middle, "{a TRUE, unknown {bits '011'B, encodings {'55'H, ''H}}}");

    // Without a set bit there are no additions, so the extension bit stays 0. Two set bits with
    // one encoding do not match and are refused.
    EXPECT_EQ(world.encode(old, "{a TRUE, unknown {bits '00'B, encodings {}}}"), "00 FF");
    EXPECT_EQ(world.brief(world.encode(old, "{a TRUE, unknown {bits '11'B, encodings {'55'H}}}")), "0037E");
}

TEST(OerComponents, FixedIdentificationIsNotSent) {
    const Type syntaxes = sequence("", {{"abstract", oid()}, {"transfer", oid()}});
    const Type identification = choice("", {{"syntaxes", syntaxes}, {"fixed", null()}}).automatic_tags();
    const std::string fixed = "syntaxes : {abstract {1 2 3}, transfer {2 1 1}}";
    for (const Type& form : every_form(identification)) {
        const Type pdv = embedded_pdv({{"identification", form, default_(fixed)}, {"value", octets()}})
                             .flags(ZEQ_TYPE_FIXED_IDENTIFICATION);
        // The value alone is sent, and the decoder takes identification from its DEFAULT.
        expect_both_ways({{pdv, "{identification " + fixed + ", value '41'H}", "01 41"}});
    }
}

// ---- CHOICE

const Type kInner = choice("Inner", {{"c", boolean().implicit(2)}});

TEST(OerChoice, EveryLevelWritesTheTag) {
    // An alternative that is itself an untagged CHOICE goes under the tag of what it holds, and
    // the inner CHOICE writes that tag again. Additions put a length between: 82 04 82 02 82 FF is
    // m with 4 octets, i with 2, then c.
    const Type middle = choice("Middle", {{"m", null().implicit(1)}, {"i", kInner.pointer(), addition}});
    // The first octet has two bits for the class and six for the number; from 63 on these six are
    // all ones and groups of seven bits follow. 200 is 1 * 128 + 72, hence BF 81 48.
    const Type tags = choice("Tags", {{"u", integer()},
                                      {"a", null().implicit(62, TagClass::Application)},
                                      {"b", null().implicit(63)},
                                      {"oneOctet", null().implicit(127)},
                                      {"twoOctets", null().implicit(128)},
                                      {"c", null().implicit(200)},
                                      {"d", boolean().tagged(16383, TagClass::Private)}});
    const Type sameNumber = choice("SameNumber", {{"u", integer()}, {"c", boolean().implicit(2)}});
    expect_in_every_form({
        {choice("Outer", {{"a", integer().implicit(0)}, {"b", kInner}}), "b : c : TRUE", "82 82 FF"},
        {sameNumber, "u : 1", "02 01 01"},
        {sameNumber, "c : TRUE", "82 FF"},
        {choice("Outer", {{"o", null().implicit(0)}, {"m", middle, addition}}), "m : i : c : TRUE",
         "82 04 82 02 82 FF"},
        {tags, "u : 1", "02 01 01"},
        {tags, "a : NULL", "7E"},
        {tags, "b : NULL", "BF 3F"},
        {tags, "oneOctet : NULL", "BF 7F"},
        {tags, "twoOctets : NULL", "BF 81 00"},
        {tags, "c : NULL", "BF 81 48"},
        {tags, "d : TRUE", "FF FF 7F FF"},
    });
    // Tags longer than needed, like 7F 3E for 62, need ZEQ_RELAXED. An unknown tag gives NONE if
    // the CHOICE is extensible, also one level down: 85 goes to m, which can have further
    // alternatives. In 85 81 the two levels disagree, so it is refused.
    expect_decoded({
        {tags, "7F 3E", "0018E"},
        {tags, "7F 3E", "a : NULL", ZEQ_OER, ZEQ_RELAXED},
        {tags, "BF 80 3F", "b : NULL", ZEQ_OER, ZEQ_RELAXED},
        {tags, "BF 81 80 01", "0019E"},
        {tags, "85", "0047E"},
        {middle, "85 01 55", "NONE"},
        {choice("C", {{"a", null().implicit(0)}, {"m", middle}}), "85 85 01 55", "m : NONE"},
        {choice("C", {{"a", null().implicit(0)}, {"m", middle}}), "85 81", "0047E"},
        {choice("C", {{"a", null().implicit(0)}, {"z", null().implicit(9), addition}}), "85 00", "0047E",
         ZEQ_OER, kStrict},
        {choice("C", {{"a", null().implicit(0)}, {"old", null().implicit(1), obsolete}}), "81", "0121E"},
    });
    // Without relay-safe tables the unknown octets are not kept, so nothing is left to encode.
    EXPECT_TRUE(OerWorld({middle}).relayed(middle, "85 01 55").starts_with("E0009S"));
}

TEST(OerChoice, UnknownAlternativeIsRelayed) {
    const Type type = kInner.extensible();
    const Type outer = choice("Outer", {{"o", null().implicit(0)}, {"inner", type}});
    OerWorld world({type, outer}, ZEQ_COER, kStrict, true);
    for (const char* octets : {"82 FF", "85 01 55", "00 00", "10 01 55", "BF 81 48 02 55 66"})
        EXPECT_EQ(world.relayed(type, octets), octets);
    EXPECT_EQ(world.encode(outer, "inner : unknown : {tag 133, encoding '55'H}"), "85 85 01 55");
    EXPECT_EQ(world.relayed(outer, "85 85 01 55"), "85 85 01 55");
}

// ---- SET OF and SEQUENCE OF

TEST(OerElements, QuantityThenElements) {
    // NULL elements take no octets, so 01 02 is the whole list; 300 elements need the quantity 02
    // 01 2C.
    expect_in_every_form({
        {sequence_of(integer()), "{}", "01 00"},
        {sequence_of(integer()), "{3, 1}", "01 02 01 03 01 01"},
        {sequence_of(boolean().pointer()).size(0, 300), "{TRUE" + times(299, ", TRUE") + "}",
         "02 01 2C" + times(300, " FF")},
        {sequence_of(null()), "{NULL, NULL}", "01 02"},
    });
    // Canonical order is that of the encodings, not of the numbers: 01 02, 01 FF, 02 00 80 are 2,
    // -1 and 128.
    for (const Type& form : every_form(set_of(integer())))
        expect_encoded({
            {form, "{128, -1, 2}", "01 03 01 02 01 FF 02 00 80", ZEQ_COER},
            {form, "{128, -1, 2}", "01 03 02 00 80 01 FF 01 02"},
        });
    // The inner sets must be sorted before the outer one: 01 09 comes before 02 03, while unsorted
    // 03 02 would come before 09 01.
    expect_encoded({
        {set_of(set_of(integer(0, 9))), "{{3, 2}, {9, 1}, {}}", "01 03 01 00 01 02 01 09 01 02 02 03",
         ZEQ_COER},
        {sequence_of(boolean(), Store::Linked).size(0, 1), "{TRUE, TRUE}", "0016S"},
    });
    // A quantity of no octets counts as 0, but one of nine octets is refused even though they are
    // all zero.
    expect_decoded({
        {sequence_of(boolean()), "00", "{}"},
        {sequence_of(boolean()), "09 00 00 00 00 00 00 00 00 00", "0037E"},
        {sequence_of(boolean()).size(1, 2), "01 03", "0063S"},
        {sequence_of(boolean()).size(1, 2).extensible(), "01 03 FF FF 00", "{TRUE, TRUE, FALSE}"},
    });
}

TEST(OerElements, QuantityTakesNoMemoryBeforeItsElements) {
    const Type empty = sequence("Empty", {{"n", null()}, {"o", octets().size(0)}});
    // NULL and empty elements take no octets, so the input cannot bound their quantity. The last
    // row would take 4096 * 4096 octets, 16 MB, if room for the whole list were taken at once.
    const struct {
        Type type;
        std::string encoding;
        int code;
    } cases[] = {
        {sequence_of(boolean()), "04 FF FF FF FF", 4},
        {sequence_of(null()), "04 FF FF FF FF", 17},
        {sequence_of(empty, Store::Linked), "08 FF FF FF FF FF FF FF FF", 17},
        {sequence_of(sequence("Big", {{"o", octets(Store::Inline).size(0, 4096)}})),
         "02 10 00" + times(4096, " 80"), 5},
    };
    for (const auto& c : cases) {
        OerWorld world({c.type});
        CountingMemory::take_peak();
        world.decode(c.type, c.encoding);
        EXPECT_EQ(world.code(), c.code) << world.message();
        EXPECT_LT(CountingMemory::take_peak(), 200'000u);
    }
}

// A list that the application limits to `limit` elements, and a number behind it.
struct Limited {
    // The name starts with flag 3 and function number 1, which selects table[1]; the limit lies
    // there as a number in place of a function. type is declared before world because world is
    // built from it.
    Limited(const Type& list, uintptr_t limit, Link link = link_oer)
        : type(sequence("R", {{"list", list.named("\x01\x01List")}, {"after", integer(0, 255)}})),
          world({type}, {.links = {link}}),
          table{nullptr, reinterpret_cast<UserFunctionTable>(limit)} {
        world.use(ZEQ_OER);
        zeqInitUserFunctions(world, table);
    }
    Type type;
    TestWorld world;
    UserFunctionTable table[2];
};

TEST(OerElements, SurplusOfEveryKindIsSkipped) {
    const Type time = iso_time(14, 33).time_parts(8, 32).fraction(2);
    const std::pair<Type, const char*> values[] = {
        {integer(), "300"},
        {integer(0, 70000), "5"},
        {enumerated({{"a", 1}, {"b", 256}}), "b"},
        {boolean(), "TRUE"},
        {null(), "NULL"},
        {real(), "1.5"},
        {real().count(4 << 16), "1.5"},
        {bits(), "'101'B"},
        {bits().size(9), "'101010101'B"},
        {octets().size(2), "'4142'H"},
        {visible().size(2), "\"ab\""},
        {utf8().size(2), "\"ab\""},
        {bmp().size(2), "\"ab\""},
        {universal().size(1), "\"a\""},
        {oid(), "{1 2 3}"},
        {relative_oid(), "{1 2}"},
        {utc_time(), "\"240301123000Z\""},
        {any(), "'0500'H"},
        {open_type(), "'55'H"},
        {fixed_open_type(boolean()), "'FF'H"},
        {containing(integer()), "CONTAINING 5"},
        {containing(boolean(), kNone, bits().size(8)), "CONTAINING TRUE"},
        {time, "\"+2024-03-01T12:00:00.25+01\""},
        {iso_time(14, 37), "\"P1DT1.5S\""},
        {iso_time(14, 9), "\"2024-061\""},
        {kGroups, "{a TRUE, b TRUE, c 5, d FALSE}"},
        {choice("Outer", {{"b", kInner}}), "b : c : TRUE"},
        {choice("Later", {{"a", null()}, {"b", boolean(), addition}}), "b : TRUE"},
        {set_of(integer()), "{1, 2}"},
    };
    for (const auto& [type, value] : values)
        for (const Type& form :
             every_form(type, [](Kind kind) { return traits_of(kind).segment != Kind::Skipped; })) {
            // With the limit 0 both elements are surplus. The skip has to end at the right octet,
            // or after would not read 77.
            Limited limited(sequence_of(form), 0);
            const std::string encoding = limited.world.encode(
                limited.type, "{list {" + std::string(value) + ", " + value + "}, after 77}");
            EXPECT_EQ(limited.world.decode(limited.type, encoding), "{list {}, after 77}")
                << form.form() << ": " << encoding;
        }
}

TEST(OerElements, SmallerOfLimitAndPlaceHolds) {
    const Type array = sequence_of(boolean(), Store::Inline).size(0, 2);
    // Four elements, then 4D for 77. The array has two places, so the limit 5 leaves two elements
    // and the limit 1 leaves one.
    const char* const four = "01 04 FF 00 FF 00 4D";
    const auto decoded = [&](Limited&& limited) { return limited.world.decode(limited.type, four); };
    EXPECT_EQ(decoded({array, 5}), "{list {TRUE, FALSE}, after 77}");
    EXPECT_EQ(decoded({array, 1}), "{list {TRUE}, after 77}");
    Limited numbers(sequence_of(integer()), 1, link_oer_with(_zeq_do_skip_length));
    EXPECT_EQ(numbers.world.decode(numbers.type, "01 02 01 05 02 01 05 4D"), "{list {5}, after 77}");
    // Where skipping is not supported, the limit gives way if the list can take all four elements;
    // an array with two places cannot, so that call fails.
    EXPECT_EQ(decoded({sequence_of(boolean()), 1, link_oer_with(_zeq_do_not_supported)}),
              "{list {TRUE, FALSE, TRUE, FALSE}, after 77}");
    EXPECT_TRUE(decoded({array.extensible(), 1, link_oer_with(_zeq_do_not_supported)}).starts_with("D0002S"));
}

}  // namespace
}  // namespace qorvun::test
