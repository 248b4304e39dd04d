// Single values, ranges and patterns.
#include "check_cases.h"
#include "support/floating_point_traps.h"

namespace qorvun::test {
namespace {

// Holds values to single-value, range and pattern constraints and compares the returned code, and
// at times a piece of the message, with the expected one; 0 means that the value passes. Types
// come from builder calls and values from text, and tables of type, value, code and message part
// go through expect_cases. The helper here constrains one type by including another that carries
// the constraint, so the value and the operand can differ in store or width. Patterns are handed
// over as ready programs of 32-bit words, and the last two tests measure the memory that a match
// takes.
Type like(const Type& type, const Type& other, const Constraint& constraint) {
    return type.where(is::included_in(other.where(constraint)));
}

// Each form against an operand of each form.
void expect_told_apart(const Type& type, const std::string& value, const std::string& other) {
    // Forms with a segment kind, mixed reals and huge integers are dropped before the rest are
    // paired. A mixed real goes unchecked in the range table further down, where 2 passes a range
    // of 0 to 1.
    std::vector<Type> forms = every_form(type);
    std::erase_if(forms, [](const Type& form) {
        return traits_of(form.spec().kind).segment != Kind::Skipped || form.spec().kind == Kind::RealMixed ||
               form.spec().kind == Kind::HugeInteger;
    });
    for (const Type& form : forms)
        for (const Type& operandForm : forms) {
            SCOPED_TRACE(form.form() + " against " + operandForm.form());
            // Both halves of the union name the same value, so it permits no more than one of them
            // would, but the check has to work through a union.
            const Type rec = holder_of(like(form, operandForm, is::value(value) | is::value(value)));
            TestWorld world({rec}, {.links = kChecked});
            EXPECT_EQ(zeqCheckConstraints(world, 1, world.make(rec, "{x " + value + "}")), 0);
            // The code depends on the kind of value, for example 78 for bits, 80 for reals and 123
            // for object identifiers, so just a lower limit is asked for. It still excludes the
            // size and range codes, 73 to 77.
            EXPECT_GE(zeqCheckConstraints(world, 1, world.make(rec, "{x " + other + "}")), 78);
        }
}

// The two values of a pair differ as late or as little as possible: in the eleventh bit, in the
// last octet, by one more character, by case, by a trailing arc of 0. Both reals are exact in
// binary, so a narrower width cannot round them together.
TEST(SingleValues, AreComparedAcrossStoredForms) {
    expect_told_apart(bits().size(11), "'10100000011'B", "'10100000010'B");
    expect_told_apart(octets().size(2), "'0102'H", "'0103'H");
    expect_told_apart(utf8(), quoted("aé"), quoted("aéb"));
    expect_told_apart(ia5().size(2), quoted("ab"), quoted("aB"));
    expect_told_apart(oid(), "{2 100 3}", "{2 100 3 0}");
    expect_told_apart(real(), "1.5", "1.25");
}

TEST(SingleValues, OfSimpleTypes) {
    const Type huge = integer(Store::Huge), named = bits({{"a", 0}});
    // Sixty arcs make 235 characters in dotted form, 3 for "1.2" and 4 for each of the 58 that
    // follow. That is more than the message quotes, so the expected text ends in dots.
    std::string manyArcs = "{1 2";
    for (int i = 0; i < 58; ++i) manyArcs += " 100";
    // Equal bits are not equal values: -1 and the unsigned 4294967295 share 32 bits and must
    // differ. A huge integer bounded below by 0 reads FF as 255, so it is not -1, while 00FF
    // equals 255 despite the extra octet. NOT-A-NUMBER equals itself, but -0 is not 0. Trailing
    // zero bits are ignored just where the type names its bits, and trailing spaces are ignored
    // for the fixed-size string but not for the plain one.
    expect_cases({
        {integer(Store::Unsigned).width(8).where(is::value(1)), "18446744073709551615", 81,
         "= 18446744073709551615"},
        {like(integer(), integer(Store::Unsigned), is::value(4294967295)), "-1", 82},
        {like(integer().width(1), integer(Store::Unsigned).width(8), is::value(5)), "5", 0},
        {like(integer(), huge, is::value(5)), "6", 0},
        {enumerated({{"a", 0}, {"b", 1}}).where(is::value("b")), "a", 82},
        {boolean().where(is::value("TRUE")), "FALSE", 82},
        {like(huge.at_least(0), huge, is::value(255) | is::value(-1)), "'00FF'H", 0},
        {like(huge.at_least(0), huge, is::value(-1)), "'FF'H", 123, "'0x0FF'"},
        {huge.where(is::value(-1)), "'0102030405060708090A0B'H", 123, "'0x0102030405060708...'"},
        {real().where(is::value(0)), "-0", 80},
        {real().where(is::value("NOT-A-NUMBER")), "NOT-A-NUMBER", 0},
        {real(Store::Text).where(is::value("1.5")), quoted("15E-1"), 0},
        {real(Store::Text).where(is::value("1.5") | is::range("MIN", "MAX")), quoted("1.5x"), 80, "'1.5x'"},
        {named.where(is::value("'1010'B")), "'101000'B", 0},
        {bits().where(is::value("'1010'B")), "'101000'B", 78},
        {like(ia5(Store::Fixed).size(4), ia5(Store::Terminated), is::value(quoted("AB"))), quoted("AB  "), 0},
        {ia5().where(is::value(quoted("AB"))), quoted("AB "), 79, "value = 'AB '"},
        {ia5().where(is::value(quoted("AB"))), quoted("1234567890123456789012345"), 79,
         "'12345678901234567890...'"},
        {bmp().where(is::value(quoted("AB"))), quoted("AC"), 78},
        {oid().where(is::value("{1 2}")), "{2 5 4 18446744073709551615}", 123,
         "'2.5.4.18446744073709551615'"},
        {oid(Store::Linked).where(is::value("{1 2}")), manyArcs + "}", 123, ".100.100 ...'"},
        {iso_time(31).where(is::value("2020-01-01")), quoted("2020-01-02"), 123, "'2020-01-02'"},
        {generalized_time().where(is::value(quoted("20200101103015Z"))), quoted("20210101103015Z"), 0},
    });

    // The octet is set by hand, since the text form could not ask for it. Truth is compared and
    // not the octet, so 2 equals TRUE.
    const Type truth = boolean().where(is::value("TRUE"));
    uint8_t two = 2;
    EXPECT_EQ(zeqCheckConstraints(TestWorld({truth}), 1, &two), 0);
}

TEST(SingleValues, OfStructures) {
    const Type number = integer().named("Number");
    const Type either = choice("Either", {{"n", integer()}, {"t", ia5(Store::Inline)}});
    // The default makes an absent a equal to 5, in the value as well as in the operand. The
    // addition late has no default, so its absence differs from 1.5.
    const Type rec = sequence("Rec", {{"a", integer().pointer(), default_("5")},
                                      {"b", boolean(), optional},
                                      {"list", sequence_of(either, Store::Inline).capacity(3), optional},
                                      {"open", open_type().tagged(0), optional},
                                      {"late", real(), addition}});
    const auto only = [&](const char* value) { return rec.where(is::value(value)); };
    // Values of a set are not compared. Such an operand rejects nothing on either side: {2} passes
    // where {1} is required, and {1} passes where it is excluded.
    const Type bag = set_of(integer());
    // The list cases differ in turn by the content of an alternative, by the alternative chosen
    // and by the number of elements. Number is passed as a further type because the open type
    // values name it.
    expect_cases(
        {
            {only("{a 5}"), "{}", 0},
            {only("{}"), "{a 6}", 78, "0061S: Single value constraint violated; check PDU"},
            {only("{}"), "{b FALSE}", 78},
            {only("{late 1.5}"), "{}", 78},
            {only("{late 1.5}"), "{late 1.5}", 0},
            {only("{list {n : 1, t : \"ab\"}}"), "{list {n : 1, t : \"ab\"}}", 0},
            {only("{list {n : 1, t : \"ab\"}}"), "{list {n : 1, t : \"ac\"}}", 78},
            {only("{list {n : 1, t : \"ab\"}}"), "{list {n : 1, n : 1}}", 78},
            {only("{list {n : 1}}"), "{list {n : 1, n : 1}}", 78},
            {only("{open Number : 1}"), "{open Number : 1}", 0},
            {only("{open Number : 1}"), "{open Number : 2}", 78},
            {bag.where(is::value("{1}")), "{2}", 0},
            {bag.where(is::size(0, 9) - is::value("{1}")), "{1}", 0},
        },
        0, {number});
}

TEST(Ranges, OfIntegers) {
    const Type huge = integer(Store::Huge), natural = integer(Store::Unsigned);
    for (const unsigned width : {1u, 2u, 4u, 8u}) {
        // The bounds and the values tried fit in one signed octet, -128 being its lowest value, so
        // one table serves the four widths.
        const Type type = integer(-3, 100).width(width);
        expect_cases({{type, "-4", 77, "value = -4"},
                      {type, "-3", 0},
                      {type, "100", 0},
                      {type, "101", 77},
                      {type, "-128", 77}});
    }
    const Constraint low = is::range(1, 4), high = is::range(6, 8);
    // The ranges leave out 5 alone between 1 and 8. It must be refused whichever range is written
    // first, so the check may not merge them into one span or rely on their order.
    for (const Constraint& both : {low | high, high | low}) {
        const Type rec = holder_of(integer().where(both));
        expect_cases({{rec, "{x 4}", 0}, {rec, "{x 5}", 77, "value = 5"}, {rec, "{x 6}", 0}});
    }
    // Several rows catch a comparison made in the wrong sign or width. 4294967281 has the 32 bits
    // of -15, which would fall in -20 to -10, and -50 has the octet of 206, which would fall in
    // 200 to 300. Huge integers are judged by value and not by length: FFFFFF00 is -256 with spare
    // sign octets and 0000FF is 255, while the ten octets beginning with 7F pass a lower bound
    // although they exceed 64 bits.
    expect_cases({
        {natural.width(8).at_least(1), "18446744073709551615", 0},
        {natural.range(1, 5), "4294967295", 76, "value = 4294967295"},
        {like(integer(), natural, is::range(0, "MAX")), "-5", 77},
        {like(natural, integer(), is::range(-10, 10)), "5", 0},
        {like(natural, integer(), is::range(-20, -10)), "4294967281", 76},
        {like(integer().width(1), integer(), is::range(200, 300)), "-50", 77},
        {integer().where(is::range(1, 5).lower_open()), "1", 0},
        {huge.at_least(-256), "'7F00000000000000000000'H", 0},
        {huge.at_least(-256), "'FFFFFF00'H", 0},
        {huge.at_least(-256), "-257", 75, "'0xFEFF'"},
        {huge.range(0, 255), "'0000FF'H", 0},
        {huge.range(0, 255), "256", 75},
        {huge.where(is::range("MIN", -1)), "0", 75},
    });
}

TEST(Ranges, OfReals) {
    const Type text = real(Store::Text), single = real().width(4);
    const Constraint unit = is::range(0, 1);
    const FloatingPointTraps traps;  // a NaN meets bounds of another width
    // Minus zero counts as below 0, and NOT-A-NUMBER lies in no range. MAX must mean infinity even
    // when the operand has width 4: 1e300 is beyond the largest finite value of that width, about
    // 3.4e38, and still lies below an open MAX.
    for (const Type& form : {real(), single, text})
        expect_cases({
            {form.where(unit), "0", 0},
            {form.where(unit), "1", 0},
            {form.where(unit), "-0", 75},
            {form.where(unit), "NOT-A-NUMBER", 75},
            {form.where(unit.lower_open()), "0", 75},
            {form.where(unit.upper_open()), "1", 75},
            {form.where(unit.lower_open().upper_open()), "0.5", 0},
            {like(real(), form, is::range(0, "MAX")), "PLUS-INFINITY", 0},
            {like(real(), form, is::range(0, "MAX").upper_open()), "1e300", 0},
        });
    // A real is compared in the precision of a narrower operand, where 1.00000000001 rounds to 1
    // and passes. Text against text bounds keeps its digits, so an excess over 1 that a double
    // would lose is still refused. A decimal comma is read, but the hexadecimal form of C is not,
    // although it would give 1.
    expect_cases({
        {real().where(unit), "1.5", 75, "value = 1.500000"},
        {real().where(unit), "PLUS-INFINITY", 75, "value = inf"},
        {like(real(), single, unit), "1.00000000001", 0},
        {like(single, real(), unit), "NOT-A-NUMBER", 75},
        {like(text, real(), is::range(1, 2)), quoted("1,5"), 0},
        {like(text, real(), is::range(1, 2)), quoted("0x1p0"), 75, "'0x1p0'"},
        {text.where(unit), quoted("1.00000000000000000000000001"), 75},
        {real(Store::Mixed).where(unit), "2", 0},
    });

    // The value 0.5 satisfies the range, so the error comes from what is linked: zeqLinkConstraint
    // by itself is not enough for a range on a real.
    const Type unlinked = real().where(unit);
    TestWorld world({unlinked}, {.links = {zeqLinkBer, zeqLinkConstraint}});
    EXPECT_EQ(world.encode(unlinked, "0.5").substr(0, 6), "E0126S");
}

// ---- patterns

constexpr uint32_t kEnd = 0xFFFFFFFF;

TEST(Patterns, MatchWhenSomePathEndsWithTheText) {
    // The pattern text serves as a trace label, and the program beside it is what runs, so the two
    // must be changed together. Many texts can be split in several ways. Under (a|aa|b+)#(2,3),
    // six a make three rounds of aa, but baaaaa needs one round for b and three for the five a,
    // one too many. The last row shows that an underscore is no word character for \b.
    const struct {
        const char* pattern;
        std::vector<uint32_t> program;
        std::vector<std::string> matching, others;
    } cases[] = {
        {"", {0}, {""}, {"a"}},
        {"a", {1, 1, kEnd, 'a', 0}, {"a"}, {"", "ab"}},
        {"([ab]+)#2",
         {4, 5, 2, kEnd, 2, 2, 0, 6, 0, 0, 2, 3, 'a', 'b', 0, 7, 2, 7, 1, 0},
         {"ab", "aba", "abab"},
         {"a", "abc"}},
        {"\\d#(2,3)",
         {3, 5, 1, kEnd, 2, 3, 0, 2, 2, '0', '9', 0, 6, 0, 0},
         {"12", "123"},
         {"1", "1234", "1a"}},
        {".#(2,)", {3, 5, 1, kEnd, 2, kEnd, 0, 3, 2, 0, 6, 0, 0}, {"12", "1234567"}, {"1"}},
        {"(a?)#3", {3, 5, 1, kEnd, 3, 3, 0, 1, 2, 'a', 7, 2, 0, 6, 0, 0}, {"", "aa", "aaa"}, {"aaaa"}},
        {"(a#2b)#2",
         {6, 5, 1, kEnd, 2, 2, 0, 5, 2, 4, 2, 2, 0, 1, 3, 'a', 0, 6, 1, 0, 1, 5, 'b', 0, 6, 0, 0},
         {"aabaab"},
         {"aab", "aabab", "aabaabaab"}},
        {"(a|aa|b+)#(2,3)",
         {5,   5, 1, kEnd, 2,   3, 0, 1, 2, 'a', 1, 3,   'a', 1, 4,
          'b', 0, 1, 3,    'a', 0, 6, 0, 0, 1,   4, 'b', 7,   3, 0},
         {"aa", "aaaaaa", "bb", "bbbbbaaaa"},
         {"b", "aaaaaaa", "baaaaa"}},
        {"(a#(1,3))#(1,2)",
         {5, 5, 1, kEnd, 1, 2, 0, 5, 2, 4, 1, 3, 0, 1, 3, 'a', 0, 6, 1, 0, 6, 0, 0},
         {"a", "aaaa", "aaaaaa"},
         {"", "aaaaaaa"}},
        {".\\b.", {3, 3, 1, 0, 9, 4, 2, 0, 3, kEnd, 0}, {"a_", "-1"}, {"ab", "__"}},
    };
    for (const auto& c : cases)
        for (const Type& form : {ia5(Store::Terminated), bmp()}) {
            SCOPED_TRACE(c.pattern);
            const Type type = form.where(is::pattern(c.program));
            // A mismatch in the wide form has its own code and message number, and the value is
            // not expected in its text.
            const bool isWide = form.spec().kind == Kind::BmpString;
            for (const std::string& text : c.matching) expect_cases({{type, quoted(text), 0}});
            for (const std::string& text : c.others)
                expect_cases({{type, quoted(text), isWide ? 100 : 17,
                               isWide ? "0162S" : "violated, value = '" + text + "'"}});
        }

    const Constraint oneCharacter = is::pattern({1, 3, kEnd, 0});
    // The euro sign takes three octets in UTF-8 but is passed as one character. Its first two
    // octets alone are a cut character and an error of their own. Padding of a fixed-size string
    // is not offered to the pattern, so "a  " counts as one character.
    expect_cases({{utf8().where(oneCharacter), quoted("€"), 0},
                  {utf8().where(oneCharacter), "'E282'H", 17, "0120S"},
                  {ia5(Store::Fixed).size(3).where(oneCharacter), quoted("a  "), 0}});
    const Type type = ia5().where(oneCharacter);
    TestWorld unlinked({type});
    // The text matches, so 101 can come just from the pattern support that this world was not
    // given.
    EXPECT_EQ(zeqCheckConstraints(unlinked, 1, unlinked.make(type, quoted("a"))), 101);
}

// Each character is passed once, with the states that are held at that time; so their memory bounds the work.
TEST(Patterns, HoldFewStatesForManyPaths) {
    const Type type =
        ia5().where(is::pattern({2, 1, 0, 'a', 1, 1, 'a', 1, kEnd, 'b', 0, 1, 0, 'a', 0}));  // (a|aa)*b
    TestWorld world({type}, {.links = kChecked});
    const std::string many(1'000'000, 'a');
    // Without a final b the match fails after the whole text. This run comes before the
    // measurement, so whatever the first check of a type sets up is not counted below.
    EXPECT_EQ(zeqCheckConstraints(world, 1, world.make(type, quoted(many))), 17);
    void* const value = world.make(type, quoted(many + "b"));
    // The first call discards the peak left by building the value, and the second gives the level
    // from which the check is measured.
    CountingMemory::take_peak();
    const uint64_t before = CountingMemory::take_peak();
    EXPECT_EQ(zeqCheckConstraints(world, 1, value), 0);
    // The limit is a hundredth of the text's length, so nothing may be kept for each character.
    EXPECT_LT(CountingMemory::take_peak() - before, 10'000u);

    const Type counted = ia5().where(
        is::pattern({4, 5, 2, kEnd, 100, 100, 0, 6, 0, 0, 1, 3, 'a', 0, 7, 2, 7, 1, 0}));  // (a+)#100
    // Ninety-nine characters cannot fill 100 rounds of at least one. Five hundred can, with a
    // great many ways to divide them.
    expect_cases({{counted, quoted(many.substr(0, 99)), 17}, {counted, quoted(many.substr(0, 500)), 0}});
}

TEST(Patterns, KeepOnlyThePathWithTheFewestRounds) {
    for (const bool mayBeEmpty : {false, true}) {  // ([a-z]+ ?)#(1,65535), and the same with [a-z]*
        // A run of letters can be cut into rounds anywhere, so 2000 letters allow any count from 1
        // to 2000. Since one round is enough, the path with the fewest rounds has the most room
        // left under 65535 and can stand for the others.
        std::vector<uint32_t> words = {4, 5, 1, kEnd, 1, 65535, 0, 2, 2, 'a', 'z'};
        // These two words let a round match nothing, and the match must still come to an end.
        if (mayBeEmpty) words.insert(words.end(), {7, 2});
        words.insert(words.end(), {0, 7, 1, 1, 3, ' ', 7, 3, 0, 6, 0, 0});
        const Type type = ia5().where(is::pattern(words));
        TestWorld world({type}, {.links = kChecked});
        void* const value = world.make(type, quoted(std::string(2000, 'a')));
        EXPECT_EQ(zeqCheckConstraints(world, 1, world.make(type, quoted("?"))), 17);
        CountingMemory::take_peak();
        const uint64_t before = CountingMemory::take_peak();
        EXPECT_EQ(zeqCheckConstraints(world, 1, value), 0);
        EXPECT_LT(CountingMemory::take_peak() - before, 10'000u);
    }
}

}  // namespace
}  // namespace qorvun::test
