// The texts of values that have no components.
#include <cfenv>

#include "exer/documents.h"

namespace qorvun::test {
namespace {

// Encodes single values such as numbers, strings, bits, times and object identifiers, and compares
// the XML text or the error code with what is expected. A value is wrapped in an element with x()
// or in an attribute with as_attribute(), because some values are elements of their own and have
// no form in an attribute. Later tests cover values whose text would be empty, run the same values
// through their different stored forms, and take slots away from the encoder's tables.
const Type kColour = enumerated({{"red", 0}, {"green", 1}});
// One number is negative and the other does not fit in 16 bits, so the lookup of names has to keep
// both sign and width.
const Type kSigned = enumerated({{"minus", -1}, {"far", 70000}});
// Being extensible, it accepts the number 5, which has no name, and writes <unknown/>. For kColour
// the same number gives 0071S.
const Type kGrowing = enumerated({{"a", 0}}, {{"b", 1}});
// Bits 2 to 8 have no names. '1000000001' sets bits 0 and 9 and becomes "a j", while '101' sets
// bit 2 and has to be written as digits.
const Type kFlags = bits({{"a", 0}, {"b", 1}, {"j", 9}});

TEST(ExerEncode, NumbersAndTheirNames) {
    // The value 65537 is 65536 + 1, so a lookup that kept just the low 16 bits would wrongly find
    // b. The name big at 2 to the power of 40 does the same for 32 bits, where the low part is 0.
    const Type named = integer({{"a", 0}, {"b", 1}});
    expect_documents({
        {x(boolean()), "TRUE", "<x><true/></x>"},
        {x(boolean().modified()), "FALSE", "<x>false</x>"},
        {x(boolean().text({{"true", "a&b"}})), "TRUE", "<x>a&amp;b</x>"},
        {x(boolean().text().exer_flags(0, ZEQ_EXER_BOOLEAN_AS_DIGIT)), "TRUE", "<x>1</x>"},
        {as_attribute(boolean()), "{x TRUE}", R"(<R x="true"/>)"},
        {x(null()), "NULL", "<x/>"},
        {x(named), "1", "<x>1</x>"},
        {x(named.text()), "1", "<x>b</x>"},
        {x(named.modified()), "0", "<x>a</x>"},
        {x(named.text()), "65537", "<x>65537</x>"},
        {x(integer({{"big", int64_t{1} << 40}}).width(8).text()), "1099511627776", "<x>big</x>"},
        {x(integer(Store::Unsigned)), "4294967295", "<x>4294967295</x>"},
        {x(integer(Store::Huge)), "-128", "<x>-128</x>"},
        {x(kColour), "green", "<x><green/></x>"},
        {x(kColour.text({{"red", ""}})), "red", "<x></x>"},
        {x(kColour.use_number()), "green", "<x>1</x>"},
        {x(kSigned), "minus", "<x><minus/></x>"},
        {x(kColour), "5", "0071S 5"},
        {x(kColour.use_number()), "5", "0071S 5"},
        {x(kColour.stored(Store::Unsigned).extensible().use_number()), "5", "<x>5</x>"},
        {x(kGrowing.use_number()), "b", "<x>1</x>"},
        comes_back_as("unknown", {x(kGrowing), "5", "<x><unknown/></x>"}),
        {integer().named(repeated("n", 38)), "1234",
         "<" + repeated("n", 38) + ">\n  1234\n</" + repeated("n", 38) + ">"},
    });
}

TEST(ExerEncode, Reals) {
    // Without modified encodings an infinity is an element, which neither an attribute nor a
    // space-separated list can hold, so both give 0244S and name the missing keyword. Modified
    // encodings write it as text such as -INF. The decimal form has no infinity and no minus zero.
    expect_documents({
        {x(real()), "1.5", "<x>1.5E0</x>"},
        {x(real().modified()), "1.5", "<x>1.5</x>"},
        {x(real().modified()), "-1.5", "<x>-1.5E0</x>"},
        {x(real().decimal()), "-1.5", "<x>-1.5</x>"},
        comes_back_as("0.00001", {x(real(Store::Mixed).decimal().modified()), "1e-5", "<x>0.00001</x>"}),
        {x(real(Store::Text).decimal()), R"("1.234567890123E-20")",
         "<x>0.00000000000000000001234567890123</x>"},
        {x(real(Store::Text).decimal()), R"("-0.000")", "0243S"},
        {x(real().decimal()), "PLUS-INFINITY", "0244S"},
        {x(real()), "PLUS-INFINITY", "<x><PLUS-INFINITY/></x>"},
        {as_attribute(real().modified()), "{x MINUS-INFINITY}", R"(<R x="-INF"/>)"},
        {as_attribute(real()), "{x PLUS-INFINITY}", "0244S MODIFIED-ENCODINGS keyword"},
        {x(sequence_of(real()).list()), "{PLUS-INFINITY}", "0244S MODIFIED-ENCODINGS keyword"},
        {x(real().modified()), "5e-324", "<x>4.94065645841247E-324</x>"},
    });

    // Rounded upwards, no number of digits reads back as this one.
    double number = 6.52835804449289E-8;
    const Type type = x(real().modified());
    ExerWorld world({type});
    // The rounding mode belongs to the thread, so it is set for the one call and put back before
    // the comparison, lest later tests run with it.
    fesetround(FE_UPWARD);
    const std::string document = world.document(type, &number);
    fesetround(FE_TONEAREST);
    // The expected text has 15 significant digits, which is what remains when no precision gives
    // the number back.
    EXPECT_EQ(document, "<x>6.52835804449289E-08</x>");
}

TEST(ExerEncode, BitsAndOctets) {
    // The names are 31 characters long. Two with a space and the indent take 65 columns, and a
    // third would make 97, so it goes on a line of its own.
    const std::string name = repeated("n", 30);
    const Type longNames = bits({{name + "0", 0}, {name + "1", 1}, {name + "2", 2}});
    // Trailing zero bits mean nothing when bits are named, so '0100' is written as 01. If that
    // leaves nothing while a default exists, one 0 is kept, as empty content would mean the
    // default. In a list, names separated by spaces would look like several items, so digits are
    // used. Base64 lines hold 19 groups, 76 characters for 57 octets, and exactly 57 octets still
    // start a second line. Under the root 1 the second arc may be at most 39, so {1 40} fails at
    // index 1.
    expect_documents({
        {x(bits()), "'1010101011'B", "<x>10101010 11</x>", true},
        {x(bits().modified()), "'1010101011'B", "<x>1010101011</x>", true},
        {x(kFlags), "'0100'B", "<x>01</x>"},
        {x(kFlags), "'000'B", "<x/>"},
        {x(kFlags.text()), "'1000000001'B", "<x>a j</x>"},
        {x(kFlags.text()), "'101'B", "<x>101</x>"},
        {x(kFlags.text().default_for_empty("'1'B")), "'00'B", "<x>0</x>"},
        {x(sequence_of(kFlags.text()).list()), "{'11'B, '1'B}", "<x>11 1</x>"},
        {x(longNames.modified()), "'111'B", "<x>\n  " + name + "0 " + name + "1\n  " + name + "2\n</x>"},
        {x(octets()), "'0102030405'H", "<x>01020304 05</x>", true},
        {x(octets().modified()), "'0102030405'H", "<x>0102030405</x>", true},
        {as_attribute(octets()), "{x '0102030405'H}", R"(<R x="0102030405"/>)", true},
        {x(octets().base64()), octets_of("fooba"), "<x>Zm9vYmE=</x>"},
        {x(octets().base64()), octets_of(repeated("foo", 200) + "b"),
         "<x>" + repeated("Zm9v", 200) + "Yg==</x>"},
        {x(octets().base64()), octets_of(repeated("foo", 19)),
         "<x>\n  " + repeated("Zm9v", 19) + "\n  \n</x>"},
        {x(octets().base64()), octets_of(repeated("foo", 20) + "b"),
         "<x>\n  " + repeated("Zm9v", 19) + "\n  Zm9vYg==\n</x>"},
        {x(octets().size(0, 2)), "'010203'H", "0016S 3"},
        {x(oid()), "{1 2 840}", "<x>1.2.840</x>"},
        {x(oid(Store::Pointer)), "{1 40}", "0010S 1"},
        {x(oid(Store::Linked)), "{}", "0010S 0"},
    });
}

TEST(ExerEncode, Characters) {
    // A carriage return is escaped because a parser would turn it into a line feed, and attributes
    // also escape tab and line feed, which would become spaces. A control character has an element
    // such as <soh/> but no form in an attribute. Base64 encodes the UTF-8 form: E9 becomes C3 A9
    // and then w6k=. Sizes of UTF-8 strings count characters, so four octets fit a limit of 2. ED
    // A0 80 is a surrogate and C3 41 is malformed, which gives different errors. Spaces that a
    // reader would collapse give 0249S.
    expect_documents({
        {x(utf8()), octets_of("<&>\"'"), "<x>&lt;&amp;&gt;&quot;'</x>"},
        {x(utf8()), octets_of("a\rb\tc"), "<x>a&#xD;b\tc</x>"},
        {as_attribute(utf8()), "{x " + octets_of("\t\n\r") + "}", R"(<R x="&#x9;&#xA;&#xD;"/>)"},
        {x(ia5()), "'01'H", "<x><soh/></x>"},
        {x(bmp()), "'00'H", "<x><nul/></x>"},
        {as_attribute(ia5()), "{x '01'H}", "0175E"},
        {x(chars(25)), "'E9'H", "<x>&#xE9;</x>", true},
        {x(chars(25)), "'E9'H", "<x>\xC3\xA9</x>"},
        {x(chars(25).base64()), "'E9'H", "<x>w6k=</x>"},
        {x(utf8(Store::Wide16).base64()), "\"\xC3\xA9\"", "<x>w6k=</x>"},
        {x(utf8().base64()), "'01'H", "<x>AQ==</x>"},
        {x(utf8().base64()), "'EDA080'H", "0175E"},
        {x(utf8()), "'C341'H", "0120S"},
        {x(bmp()), "\"A\xE2\x82\xAC\"", "<x>A&#x20AC;</x>", true},
        {x(utf8().size(0, 2)), "'C3A9C3A9'H", "<x>\xC3\xA9\xC3\xA9</x>"},
        {x(utf8().size(0, 2)), "'C3A9C3A961'H", "0016S 3"},
        {sequence("R", {{"s", ia5().size(0, 2)}}), R"({s "abc"})", "0016S 3"},
        {as_attribute(utf8().size(0, 2)), R"({x "abc"})", "0016S 3"},
        {x(visible(Store::Fixed).size(4)), R"("    ")", "<x/>"},
        {x(chars(35)), R"("")", "0334E"},
        {x(utc_time(Store::Terminated)), R"("201301101010Z")", "0012S 13"},
        {x(iso_time(31)), R"("2020-01-01")", "<x>2020-01-01</x>"},
        {x(utf8().collapse_whitespace()), R"("a b c")", "<x>a b c</x>"},
        {x(utf8().collapse_whitespace()), R"(" a")", "0249S"},
        {x(utf8().collapse_whitespace()), R"("a ")", "0249S"},
        {x(bmp().collapse_whitespace()), R"("a  b")", "0249S"},
        {x(utf8().replace_whitespace()), R"(" a  b")", "<x> a  b</x>"},
        {x(utf8().replace_whitespace()), "'09'H", "0175E"},
        {x(sequence_of(utf8()).list()), R"({"a b"})", "0238S"},
    });
}

TEST(ExerEncode, DefaultForEmpty) {
    // Empty content stands for {1, 2}, so an empty list needs another form: a single space, which
    // still reads as no items.
    const Type numbers = sequence_of(integer()).list().default_for_empty("{1, 2}");
    // The untagged base shares R with an attribute, which shows that the default depends on the
    // element's content and not on its attributes.
    const auto around = [](const Type& content, const std::string& value) {
        return sequence("R", {{"k", integer().attribute()}, {"base", content.untagged()}})
            .default_for_empty(value);
    };
    const Type either = choice("C", {{"n", integer()}, {"l", sequence_of(integer()).list()}, {"s", utf8()}})
                            .use_union()
                            .default_for_empty("n : 5");
    // An empty string cannot use the single space, as that would be a string of one space, so it
    // gives 0236S. With collapsed whitespace the space disappears on reading, and it can be used.
    expect_documents({
        {x(integer().default_for_empty("5")), "5", "<x/>"},
        {x(integer().pointer().default_for_empty("5")), "5", "<x/>"},
        {x(integer().pointer().default_for_empty("5")), "6", "<x>6</x>"},
        {x(numbers), "{1, 2}", "<x/>"},
        {x(numbers.stored(Store::Linked)), "{1, 2}", "<x/>"},
        {x(numbers), "{}", "<x> </x>"},
        {x(utf8().default_for_empty(R"("d")")), R"("")", "0236S"},
        {x(utf8().collapse_whitespace().default_for_empty(R"("d")")), R"("")", "<x> </x>"},
        {as_attribute(numbers), "{x {1, 2}}", R"(<R x=""/>)"},
        {as_attribute(numbers), "{x {}}", R"(<R x=" "/>)"},
        {as_attribute(utf8().default_for_empty(R"("d")")), R"({x ""})", "0236S"},
        {around(integer(), "5"), "{k 1, base 5}", R"(<R k="1"/>)"},
        {around(integer(), "5"), "{k 1, base 6}", R"(<R k="1">6</R>)", true},
        {around(octets(), "'01'H"), "{k 1, base ''H}", R"(<R k="1"> </R>)"},
        {around(utf8(), R"("d")"), R"({k 1, base ""})", "0236S"},
        {either, "n : 5", "<C/>"},
        {either, "l : {}", "<C> </C>"},
        {either, R"(s : "")", "0236S"},
    });
}

TEST(ExerEncode, EveryStoredFormGivesTheSameText) {
    // The texts are the same in an element and in an attribute, so one expected string serves both
    // places.
    const struct {
        Type type;
        std::string value, text;
    } cases[] = {
        {integer(0, 300), "256", "256"},
        {kColour.text(), "green", "green"},
        {real().decimal(), "1.5", "1.5"},
        {bits().size(10), "'1010101011'B", "1010101011"},
        {kFlags.size(10).text(), "'0100000001'B", "b j"},
        {octets().size(2).base64(), "'C3A9'H", "w6k="},
        {utf8().size(3).collapse_whitespace(), R"("a <")", "a &lt;"},
        {utf8().size(3).base64(), R"("foo")", "Zm9v"},
        {oid(), "{2 100 3}", "2.100.3"},
        {generalized_time(), R"("20200101103015Z")", "20200101103015Z"},
        {sequence_of(integer()).list(), "{1, 2, 3}", "1 2 3"},
    };
    for (const auto& [type, value, text] : cases)
        for (const Type& form : every_form(type, is_segmented)) {
            // Names the stored form in a failure message, since value and expected text are the
            // same for all forms of a case.
            SCOPED_TRACE(form.form());
            // The second row writes the value as attribute and as element of one record, so text
            // left over from the first would show up in the second.
            expect_documents(
                {{x(form), value, "<x>" + text + "</x>"},
                 {sequence("R", {{"a", form.attribute()}, {"e", form}}), "{a " + value + ", e " + value + "}",
                  "<R a=\"" + text + "\"><e>" + text + "</e></R>"}});
        }
}

TEST(ExerEncode, NeedsOnlyTheSlotsOfItsValue) {
    // These two stored forms give 0002S even though no slots have been taken away here.
    expect_documents(
        {{x(octets(Store::Linked)), "'01'H", "0002S"}, {x(any(Store::Inline)), "'01'H", "0002S"}});
    // A missing slot must fail just the values that reach it. The boolean still encodes, and of
    // the two strings holding "a" the zero-terminated one does while the default form gives 0002S.
    expect_documents({{x(boolean()), "TRUE", "<x><true/></x>"},
                      {x(kColour), "red", "0002S"},
                      {x(utf8()), R"("a")", "0002S"},
                      {sequence("R", {{"s", utf8()}}), R"({s "a"})", "0002S"},
                      {x(utf8(Store::Terminated)), R"("a")", "<x>a</x>"},
                      {x(real()), "1", "0002S"}},
                     {.lackingKinds = {7}, .lackingVariants = {1, 3}});
}

}  // namespace
}  // namespace qorvun::test
