// Values without components, both ways.
#include "xer/xer_cases.h"

namespace qorvun::test {
namespace {

using namespace std::string_literals;

// The third name has a hyphen and a negative number, so neither the spelling nor the value can be
// taken for a simple count from 0.
const std::vector<NamedNumber> kColours = {{"red", 0}, {"green", 1}, {"dark-blue", -5}};
// Naming bits makes zero bits at the end insignificant, and the cases below rely on it: '0100' is
// written as 01.
const std::vector<NamedNumber> kBitNames = {{"a", 0}, {"b", 1}};

// The document must not depend on how the program stores a value. Each row is tried under both
// rules, as the root element T and as the component v of a SEQUENCE.
TEST(XerValues, AreTheSameInEveryStoredForm) {
    const Case cases[] = {
        {integer(), "-129", "-129"},
        {integer(0, 255).width(2), "200", "200"},
        {enumerated({{"red", 0}, {"green", 1}}), "green", "<green/>"},
        {boolean(), "FALSE", "<false/>"},
        {real(), "PLUS-INFINITY", "<PLUS-INFINITY/>"},
        {bits().size(40), "'1010000000000000000000000000000011110001'B",
         "1010000000000000000000000000000011110001"},
        {bits().size(0, 20), "'101'B", "101"},
        {octets().size(5), "'01020304AF'H", "01020304AF"},
        {visible().size(5), "\"a<b&c\"", "a&lt;b&amp;c"},
        {utf8().size(0, 8), "\"J\xC3\xA9\"", "J\xC3\xA9"},
        {oid().size(0, 8), "{1 2 840 113549}", "1.2.840.113549"},
        {relative_oid().size(0, 8), "{5 6}", "5.6"},
        {utc_time(), "\"181214100000Z\"", "181214100000Z"},
        {generalized_time(), "\"20181214101500.12Z\"", "20181214101500.12Z"},
        {iso_time(31), "\"2024-01-31\"", "2024-01-31"},
        {any().capacity(8), octets_of_text("<A>1</A>"), "<A>1</A>"},
        {sequence_of(integer()).size(0, 3), "{1, 2}", "<INTEGER>1</INTEGER><INTEGER>2</INTEGER>"},
        {set_of(boolean()).size(0, 3), "{FALSE, TRUE}", "<false/><true/>"},
    };
    for (const uint32_t rules : {ZEQ_XER, ZEQ_CXER}) {
        // The third member leaves out the kinds whose traits mark them as skipped. The last one
        // asks for a declaration and compact output in each world.
        const Codec codec{
            {link_xer},
            rules,
            [](Kind kind) { return traits_of(kind).segment != Kind::Skipped; },
            [](TestWorld& world) { world->encodingFlags |= _XML_DECLARATION | COMPACT_XER_ENCODING; }};
        for (const auto& [type, value, content] : cases) {
            expect_same_in_every_form(codec, type.named("T"), value, "<T>" + content + "</T>");
            // The function builds the SEQUENCE anew around each stored form, so v really has that
            // form, next to the value written for it.
            expect_same_in_every_form(codec, type, "{v " + value + "}", "<S><v>" + content + "</v></S>",
                                      [](const Type& form) {
                                          return sequence("S", {{"v", form}});
                                      });
        }
        // Empty values stand apart from the table because they are written as a single
        // empty-element tag, while the rows put their content between a start and an end tag.
        expect_same_in_every_form(codec, null(), "NULL", "<NULL/>");
        expect_same_in_every_form(codec, octets().size(0, 4), "''H", "<OCTET_STRING/>");
        expect_same_in_every_form(codec, sequence_of(null()).size(0, 4), "{}", "<SEQUENCE_OF/>");
    }
}

// A type can be described and still have no handler for its way of storage, alone or as the
// element of a list. Both directions then answer 0002S and don't try another handler.
TEST(XerValues, KindsWithoutAHandlerAreRefused) {
    expect_encoded(
        {{octets(Store::Linked), "'41'H", "E0002S"}, {sequence_of(any(Store::Linked)), "{'41'H}", "E0002S"}});
    expect_content_decoded({{octets(Store::Linked), "41", "D0002S"}});

    const Type text = sequence("S", {{"s", visible()}});
    // Links SEQUENCE and nothing else. The arrays run in parallel, kind by kind, and the count of
    // 1 must agree with their length. The string inside the SEQUENCE therefore finds no handler.
    const auto link_sequences = [](ZeqGlobal* world) {
        const uint32_t kinds[] = {ZEQ_KIND_SEQUENCE};
        XerDecodeHandler* const decoders[] = {_zeq_dx_seq};
        XerEncodeHandler* const encoders[] = {_zeq_ex_seq};
        zeqLinkDXer(world, 1, kinds, decoders);
        zeqLinkEXer(world, 1, kinds, encoders);
    };
    TestWorld world({text}, {.links = {link_sequences}});
    world.use(ZEQ_CXER);
    EXPECT_TRUE(gives(world, world.encode(text, "{s \"a\"}"), "E0002S"));
    EXPECT_TRUE(gives(world, world.decode(text, "<S><s>a</s></S>" + std::string(40, ' ')), "D0002S"));
}

TEST(XerValues, Integers) {
    const Type wide = integer().width(8), huge = integer(Store::Huge),
               natural = integer(Store::Unsigned).width(8);
    // White space and comments may surround the digits but not divide them, and a sign may only be
    // a minus directly in front. The long numbers are the ends of 64 bits, -2^63 and 2^64-1, each
    // followed by the next one outside. A huge integer goes further, here to -2^128, but not to
    // 9900 digits.
    expect_content_decoded({
        {integer(), " \n007 <!-- c --> ", "7"},
        {integer(), "-0", "0"},
        {integer(), "+5", "D0155E: Expecting XML value of type 'T'"},
        {integer(), "", "D0155E"},
        {integer(), "- 5", "D0155E"},
        {integer(), "1<!--c-->2", "D0154E"},
        {integer().width(1), "300", "D0023E: Integer or enumerated value too long: 300"},
        {wide, "-9223372036854775808", "-9223372036854775808"},
        {wide, "-9223372036854775809", "D0023E"},
        {wide, "9223372036854775808", "D0023E"},
        {natural, "18446744073709551615", "18446744073709551615"},
        {natural, "18446744073709551616", "D0023E"},
        {natural, "-1", "D0076S"},
        {huge, "-340282366920938463463374607431768211456", "-340282366920938463463374607431768211456"},
        {huge, repeated("9", 9900), "D0027S"},
        {huge, "+1", "D0155E"},
    });
    // The space that is harmless above is an error under the canonical rules, before as well as
    // behind the number.
    expect_content_decoded({{integer(), "5 ", "0174E whitespace"}, {huge, " 5", "0174E whitespace"}},
                           ZEQ_CXER);
    // An INTEGER can't be empty, but the code depends on the storage: D0149E for the plain one and
    // D0155E for the huge one.
    expect_decoded({{integer(), "<INTEGER/>", "D0149E"}, {huge, "<INTEGER/>", "D0155E"}});
    expect_content_encoded({{wide, "-9223372036854775808", "-9223372036854775808"},
                            {natural, "18446744073709551615", "18446744073709551615"},
                            {huge, "-255", "-255"}});
}

TEST(XerValues, Identifiers) {
    const Type colour = enumerated(kColours), open = enumerated(kColours, {{"black", 7}});
    // Identifiers are empty elements, so the bare word red is refused, and so is <true></true>. An
    // identifier not in the list is an error for the closed type, while the extensible one takes
    // it as unknown.
    expect_content_decoded({
        {colour, " <dark-blue /> ", "dark-blue"},
        {colour, "<pink/>", "D0158E"},
        {colour, "red", "D0155E"},
        {open, "<black/>", "black"},
        {open, "<pink/>", "unknown"},
        {boolean(), "<yes/>", "D0156E"},
        {boolean(), "<true></true>", "D0155E"},
        {null(), " ", "NULL"},
        {null(), "x", "D0154E"},
    });
    // Nothing between a start and an end tag is fine for XER, but the canonical rules demand the
    // empty-element form.
    expect_content_decoded({{null(), "", "0174E empty-element"}}, ZEQ_CXER);
    // The number 5 belongs to no colour. The extensible type writes <unknown/> for it, and the
    // closed one refuses.
    expect_content_encoded(
        {{colour, "dark-blue", "<dark-blue/>"}, {colour, "5", "E0071S"}, {open, "5", "<unknown/>"}});
}

TEST(XerValues, Reals) {
    const Type text = real(Store::Text).pointer(), mixed = real(Store::Mixed);
    // One digit stands before the point and at least one behind, so 100 becomes 1.0E2. For a width
    // of 4 no digits beyond the precision of a float appear: 0.1 gives 1.0E-1. A number stored as
    // text is left as it is, and only the canonical rules rewrite 12.50 as 1.25E1.
    expect_content_encoded({
        {real(), "1.5", "1.5E0"},
        {real().width(4), "0.1", "1.0E-1"},
        {text, "\"12.50\"", "12.50"},
        {mixed, "100", "1.0E2"},
        {mixed, "NOT-A-NUMBER", "<NOT-A-NUMBER/>"},
    });
    expect_content_encoded({{text, "\"12.50\"", "1.25E1"}}, ZEQ_CXER);
    // A digit is needed before the point but not after it. The largest double and the largest
    // float are already refused as out of range, whereas an exponent far too small just gives 0.
    // The text form passes 1.50 on unchanged and yet checks its exponent.
    expect_content_decoded({
        {real(), " -5.25e-1 ", "-0.525"},
        {real(), "5.", "5"},
        {real(), "-0", "-0"},
        {real(), "1E-99999999999999999999", "0"},
        {real(), "<MINUS-INFINITY/>", "MINUS-INFINITY"},
        {real(), "1.7976931348623157E308", "D0099E"},
        {real().width(4), "3.4028235E38", "D0099E"},
        {real(), "", "D0155E"},
        {real(), "<INF/>", "D0155E"},
        {real(), ".5", "D0155E"},
        {real(), "+1", "D0155E"},
        {real(), "1E", "D0155E"},
        {real(), "1E5x", "D0155E"},
        {real(), "1,5", "D0155E"},
        {real(), repeated("1", 256), "D0155E"},
        {text, "1.50", "1.50"},
        {text, "1E99999999999999999999", "D0021E"},
        {mixed, "0", "0"},
        {mixed, "0.0", "0.0"},
    });
    // A whole number may come without point and exponent, as 0 and -15 do. Otherwise the form must
    // be exact: one digit other than 0, a point, digits without a zero at the end and an uppercase
    // E without a plus, so that 1500 is 1.5E3. A zero in exponent form is refused.
    expect_content_decoded(
        {
            {real(), "1.5E3", "1500"},
            {real(), "1.0E-1", "0.1"},
            {real(), "0", "0"},
            {real(), "-15", "-15"},
            {real(), "15E2", "0174E REAL value must contain fractional part"},
            {real(), "15.1E2", "0174E integer part of REAL"},
            {real(), "0.5E2", "0174E integer part of REAL"},
            {real(), "1.50E3", "0174E REAL value may not contain trailing zeroes"},
            {real(), "1.5e3", "0174E REAL value must contain uppercase E"},
            {real(), "1.5", "0174E REAL value must contain uppercase E"},
            {real(), "1.5E+3", "0174E REAL value may not contain plus"},
            {real(), "+1.5E3", "0174E REAL value may not contain plus"},
            {real(), "0.0E0", "0174E REAL zero"},
            {real(), "1.5 E3", "0174E whitespace"},
        },
        ZEQ_CXER);
}

TEST(XerValues, BitsAndOctets) {
    const Type named = bits(kBitNames);
    // White space and comments may fall between any two digits, even within one octet, and a CDATA
    // section passes if it holds white space but not if it holds digits. An odd number of digits
    // is reported before a wrong size. With named bits, zeros at the end are cut or added to meet
    // the size: 0100 becomes 01, and 01 grows to ten bits.
    expect_content_decoded({
        {octets(), " 0a0\nB <!-- c --> 0C<![CDATA[ ]]>", "'0A0B0C'H"},
        {octets(), "", "''H"},
        {octets(), "0A0", "D0037E"},
        {octets(), "0G", "D0155E"},
        {octets(), "0A<b/>", "D0155E"},
        {octets(), "0A<![CDATA[0B]]>0C", "D0172E"},
        {octets().size(0, 2), "010203", "D0063S: Size constraint violated, length of value = 3"},
        {octets(Store::Fixed).size(4), "010203", "D0063S: Size constraint violated, length of value = 3"},
        {octets(Store::Fixed).size(4), "0102030", "D0037E"},
        {bits(), "10100000 1", "'101000001'B"},
        {bits(), "102", "D0155E"},
        {bits().size(0, 2), "100", "D0063S"},
        {named.size(0, 2), "0100", "'01'B"},
        {named.size(0, 2), "0101", "D0063S"},
        {named.size(10, 12), "01", "'0100000000'B"},
    });
    // Only one spelling remains for each value: uppercase digits without gaps, the empty-element
    // tag for no octets, and no zeros at the end of named bits.
    expect_content_decoded(
        {
            {octets(), "0a", "0174E uppercase"},
            {octets(), "0A 0B", "0174E whitespace"},
            {octets(), "", "0174E empty-element"},
            {named, "10", "0174E no trailing zeroes"},
        },
        ZEQ_CXER);
    expect_content_encoded({{named, "'0100'B", "01"}, {octets().size(0, 2), "'010203'H", "E0016S"}});
    // With all bits zero nothing significant is left, so the element is empty. Four zero bits
    // therefore don't break the size limit of 2 either.
    expect_encoded({{named, "'00'B", "<BIT_STRING/>"}, {named.size(0, 2), "'0000'B", "<BIT_STRING/>"}});
}

// The constraint checks are off, and what remains is the room in the value itself. Types that can
// be extended are cut to that room, and the others are refused with D0063S.
TEST(XerValues, WhatLiesInPlaceNeverExceedsIt) {
    // The number n comes right after v, so a write past the end of v would be likely to show as
    // something other than 7.
    const auto in_place = [](const Type& type) { return sequence("S", {{"v", type}, {"n", integer()}}); };
    const auto document = [](const std::string& content) { return "<S><v>" + content + "</v><n>7</n></S>"; };
    // Cutting keeps whole characters: abc and a two-byte character need 5 bytes, and with room for
    // 4 the result is abc and not half a character more.
    expect_decoded(
        {
            {in_place(octets(Store::Inline).size(0, 2)), document("010203"), "D0063S"},
            {in_place(octets(Store::Inline).size(0, 2).extensible()), document("010203"), "{v '0102'H, n 7}"},
            {in_place(bits(Store::Inline).size(0, 3).extensible()), document("11111"), "{v '111'B, n 7}"},
            {in_place(visible(Store::Terminated).size(0, 2)), document("abc"), "D0063S"},
            {in_place(visible(Store::Terminated).size(0, 2).extensible()), document("abc"),
             "{v \"ab\", n 7}"},
            {in_place(utf8(Store::Inline).capacity(4).extensible()), document("abc\xC3\xA9"),
             "{v \"abc\", n 7}"},
            {in_place(real(Store::Text).capacity(4)), document("1.234567890123"), "D0063S"},
            {in_place(any(Store::Inline).capacity(4)), document("<A>123456789</A>"), "D0063S"},
            {in_place(oid(Store::Inline).size(0, 2)), document("1.2.3"), "D0063S"},
            {in_place(sequence_of(null(), Store::Inline).size(0, 1)), document("<NULL/><NULL/>"), "D0063S"},
            {in_place(sequence_of(null(), Store::Inline).size(0, 1).extensible()), document("<NULL/><NULL/>"),
             "{v {NULL}, n 7}"},
        },
        ZEQ_XER, NOCONSTRAIN);
}

TEST(XerValues, CharactersAreEscapedAsTheRulesSay) {
    const Type graphic = chars(25);
    // A control character becomes an element and a carriage return a reference, while a tab stays.
    // Padding at the end of a fixed string is left out. The size of a UTF8String counts
    // characters, so two of two bytes each fit a limit of 2, and abc doesn't.
    expect_content_encoded({
        {ia5(), "\"a<b&c\x01\r\t\"", "a&lt;b&amp;c<soh/>&#xD;\t"},
        {graphic, "\"\xE9\"", "&#xE9;"},
        {bmp(), "\"\xE2\x82\xAC\"", "\xE2\x82\xAC"},
        {visible(Store::Fixed).size(5), "\"ab   \"", "ab"},
        {utf8().size(0, 2), "\"\xC3\xA9\xC3\xA9\"", "\xC3\xA9\xC3\xA9"},
        {utf8().size(0, 2), "\"abc\"", "E0016S"},
        {visible(Store::Terminated).pointer().size(0, 2), "\"abc\"", "E0016S"},
        {utf8(), "\"\xA9\"", "E0175E"},
        {chars(35), "\"ISO\"", "E0"},
    });
    // These two bytes are an overlong form of '<'. They are refused even with the constraints off,
    // for they would otherwise slip past the escaping.
    expect_content_encoded({{utf8(), "\"\xC0\xBC\"", "E0120S"}}, ZEQ_XER, NOCONSTRAIN);
    // The canonical rules use no references here: the character goes out as UTF-8 and the carriage
    // return as itself.
    expect_content_encoded({{graphic, "\"\xE9\r\"", "\xC3\xA9\r"}}, ZEQ_CXER);
    expect_encoded(
        {{visible(Store::Fixed).size(2), "\"  \"", "<VisibleString/>"}, {chars(36), "\"\"", "E0"}});

    const Type wide = bmp();
    XerWorld world({wide});
    // With indentation on, a character beyond ASCII is written as a reference to U+20AC, where the
    // compact output above has its three UTF-8 bytes.
    world.indent();
    world.expect_both_ways(wide, "\"\xE2\x82\xAC\"", "<BMPString>&#x20AC;</BMPString>");
}

TEST(XerValues, CharactersAreRead) {
    const Type terminated = ia5(Store::Terminated).pointer();
    // D0175E means a well-formed character that the type or XML doesn't allow, D0120S bytes that
    // are no proper UTF-8 for the type, and D0171E a reference with a wrong spelling. A control
    // character may come as <soh/> but not as &#1; or as a raw byte. In a terminated string <nul/>
    // is refused, since it would end the text early.
    expect_content_decoded({
        {ia5(), " a&lt;&#65;&#x42;&amp;&gt;><soh/>\r\n", "\" a<AB&>>\x01\r\n\""},
        {ia5(), "", "\"\""},
        {ia5(), repeated("0123456789", 5) + "&lt;", "\"" + repeated("0123456789", 5) + "<\""},
        {chars(25), "&#xE9;\xC3\xA9", "\"\xE9\xE9\""},
        {utf8(), "&#x20AC;\xC3\xA9", "\"\xE2\x82\xAC\xC3\xA9\""},
        {universal(), "a&#x1F600;\xE2\x82\xAC", "\"a\xF0\x9F\x98\x80\xE2\x82\xAC\""},
        {utf8().size(0, 2), "\xC3\xA9\xC3\xA9", "\"\xC3\xA9\xC3\xA9\""},
        {utf8().size(0, 2), "abc", "D0063S"},
        {bmp().size(0, 2), "abcd", "D0063S: Size constraint violated, length of value = 4"},
        {ia5(), "&#x100;", "D0175E"},
        {bmp(), "\xF0\x9F\x98\x80", "D0175E"},
        {utf8(), "&#xD800;", "D0175E"},
        {ia5(), "&#1;", "D0175E"},
        {ia5(), "\x01", "D0175E"},
        {ia5(), "&#4294967296;", "D0023E"},
        {ia5(), "&quot;", "D0171E"},
        {ia5(), "&#X41;", "D0171E"},
        {ia5(), "&#x;", "D0171E"},
        {ia5(), "&#4A;", "D0171E"},
        {ia5(), "\xC0\x80", "D0120S"},
        {ia5(), "\xC4\x80", "D0120S"},
        {bmp(), "\xE0\x83\xA9", "D0120S"},
        {utf8(), "\xC3", "D0120S"},
        {utf8(), "\xC0\xBC", "D0120S"},
        {utf8(Store::Wide32), "\xED\xA0\x80", "D0120S"},
        {terminated, "a<nul/>", "D0046E"},
        {ia5(), "a<!--c-->b", "D0172E"},
        {ia5(), "a<b/>", "D0154E"},
    });
    // References to ordinary characters are refused, because the character itself is the one
    // canonical spelling. White space is part of a string, so a single space is kept.
    expect_content_decoded(
        {{ia5(), "", "0174E empty-element"}, {ia5(), "&#65;", "0174E invalid escape"}, {ia5(), " ", "\" \""}},
        ZEQ_CXER);
}

TEST(XerValues, ObjectIdentifiers) {
    // Well-known names stand for their numbers, and the letter x under recommendation for 24, its
    // place in the alphabet; 27 has no letter and is refused. A number in parentheses counts
    // whatever the name before it says, so iso(2) is 2. An arc may go up to 2^64-1, or to what the
    // stored width holds.
    expect_content_decoded({
        {oid(), " iso.member-body.840 ", "{1 2 840}"},
        {oid(), "itu-t.recommendation.x.200", "{0 0 24 200}"},
        {oid(), "iso(2).what(5).us(840)", "{2 5 840}"},
        {oid(), "2.18446744073709551615", "{2 18446744073709551615}"},
        {oid(), "2.18446744073709551616", "D0023E"},
        {oid(), "1", "D0010S: Bad OBJECT IDENTIFIER: 1"},
        {oid(Store::Linked), "1", "D0010S: Bad OBJECT IDENTIFIER: 0"},
        {oid(), "earth.1", "D0010S: Bad OBJECT IDENTIFIER: 0"},
        {oid(), "0.0.27", "D0010S: Bad OBJECT IDENTIFIER: 2"},
        {oid(), "1.2.us", "D0155E"},
        {oid(), "1.2.", "D0155E"},
        {oid(), "1.a(2", "D0155E"},
        {oid(), "1.2x", "D0154E"},
        {oid(Store::Pointer).width(2), "1.2.70000", "D0025E"},
        {relative_oid(), "50", "{50}"},
    });
    // Canonical identifiers consist of numbers alone, so names are refused even where they are
    // known.
    expect_content_decoded(
        {{oid(), "1.member-body", "0174E number form"}, {oid(), "1.2 ", "0174E whitespace"}}, ZEQ_CXER);
    // The empty element ends the component with no arc at all, and the 5 behind it must not be
    // taken as its content.
    expect_decoded({{sequence("S", {{"r", relative_oid()}}), "<S><r/>5</S>", "D0155E"}});
    // With the points between them the 400 arcs give a content of 3199 characters, long enough to
    // show a limit made for usual identifiers.
    const std::string arcs = repeated("1234567", 400, " ");
    // Under a first arc of 0 or 1 the second must be below 40, so 1.40 is refused when encoding
    // too.
    expect_content_encoded({
        {oid(), "{2 18446744073709551615}", "2.18446744073709551615"},
        {relative_oid(), "{" + arcs + "}", repeated("1234567", 400, ".")},
        {oid(Store::Pointer), "{1 40}", "E0010S: Bad OBJECT IDENTIFIER: 1"},
    });
}

TEST(XerValues, Times) {
    const Type text = generalized_time(Store::Terminated).pointer();
    // XER keeps a time as it is stored, with its offset or without one, and a text form keeps even
    // its comma.
    expect_content_encoded({
        {generalized_time(), "\"20181231233000-0100\"", "20181231233000-0100"},
        {generalized_time(), "\"20181214100000\"", "20181214100000"},
        {text, "\"2018121410,5Z\"", "2018121410,5Z"},
        {text, "\"<\"", "E0012S"},
    });
    // With the constraints off the text isn't checked as a time, but it is still escaped.
    expect_content_encoded({{text, "\"<\"", "&lt;"}}, ZEQ_XER, NOCONSTRAIN);
    // Canonical times are in UTC: 23:30 with an offset of -0100 is 00:30 of the next day, which
    // here is the next year. A two-digit year goes from 99 to 00, but a four-digit one can't pass
    // 9999 and is refused. Zeros at the end of a fraction and zero parts of a duration are
    // dropped.
    expect_content_encoded(
        {
            {generalized_time(), "\"20181231233000-0100\"", "20190101003000Z"},
            {generalized_time(), "\"99991231233000-0100\"", "E0012S"},
            {utc_time(), "\"991231233000-0100\"", "000101003000Z"},
            {text, "\"20181214101500.1234560Z\"", "20181214101500.123456Z"},
            {iso_time(34), "\"P0Y1M\"", "P1M"},
        },
        ZEQ_CXER);
    // A fraction belongs to the last unit given: 10.5 hours are 10:30, and the offset is kept. A
    // time stored as text is checked too, so a bare year is refused.
    expect_content_decoded({
        {generalized_time(), " 2018121410.5+0100 ", "\"20181214103000+0100\""},
        {generalized_time(), "20181314101500Z", "D0012S: Out-of-range value in time type. Month = 13"},
        {utc_time(), "1812141015", "D0155E"},
        {utc_time(), "", "D0155E"},
        {text, "2018", "D0012S"},
        {iso_time(14), "10:30:00,50", "\"10:30:00,50\""},
    });
    // When decoding, the canonical rules convert nothing: a time that isn't already in UTC,
    // complete to the second, with a point and no zero at the end of its fraction, is refused.
    // Midnight must not be written as 24 hours.
    expect_content_decoded(
        {
            {generalized_time(), "20181214101500", "0174E time type value must end with Z"},
            {generalized_time(), "20181214101500+0100", "0174E illegal character"},
            {generalized_time(), "20181214101500.500Z", "0174E seconds fraction should not contain trailing"},
            {generalized_time(), "20181214101500,5Z", "0174E decimal point should"},
            {generalized_time(), "201812141015.55Z", "0174E seconds should"},
            {generalized_time(), "20181214240000Z", "0174E invalid representation for midnight"},
            {utc_time(), "1812141015Z", "0174E seconds should"},
            {utc_time(), "181214101500+0100", "0174E time type value must end with Z"},
            {text, "20181214101500", "D0013S"},
            {iso_time(34), "P0Y1M", "D0"},
        },
        ZEQ_CXER);

    const Type type = text.named("T");
    XerWorld world({type});
    // With this bit set a time stored as text is brought to full form although the canonical rules
    // weren't asked for: 10,5 hours become 10:30:00, where the same value went out unchanged
    // above.
    world->compatibilityFlags |= 0x2000000;
    EXPECT_EQ(world.encode(type, "\"2018121410,5Z\""), "<T>20181214103000Z</T>");
}

}  // namespace
}  // namespace qorvun::test
