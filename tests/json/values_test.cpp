// Values without parts.
#include "json/json_world.h"

namespace qorvun::test {
namespace {

// Places the type directly inside a record. The BOOLEAN behind it shows whether decoding wrote too
// far or stopped at the wrong character.
Type in_record(const Type& type) {
    return sequence("Rec", {{"v", type}, {"z", boolean()}});
}

// The numbers are neither ascending nor dense and one is negative, so a number cannot be mistaken
// for an index into the list.
const std::vector<NamedNumber> kColours = {{"red", 0}, {"green", 1}, {"blue", -1000}};

TEST(JsonValues, AreTheSameInEveryStoredForm) {
    struct Case {
        Type type;
        std::string value, text;
    };
    // The size decides the form of a BIT STRING: with 0 to 20 bits it needs an object that states
    // the length, while exactly 12 bits are a plain string. There 1010 0001 0011 is filled up with
    // four zeros to A130.
    for (const Case& c : std::vector<Case>{
             {integer(), "-129", "-129"},
             {integer().at_least(0), "0", "0"},
             {boolean(), "FALSE", "false"},
             {null(), "NULL", "null"},
             {enumerated({{"red", 0}, {"green", 7}}), "green", R"("green")"},
             {real(), "PLUS-INFINITY", R"("INF")"},
             {octets().size(0, 4), "'01AB'H", R"("01AB")"},
             {octets().size(0, 4), "''H", R"("")"},
             {octets().size(2), "'01AB'H", R"("01AB")"},
             {bits().size(0, 20), "'101'B", R"({"value":"A0","length":3})"},
             {bits().size(12), "'101000010011'B", R"("A130")"},
             {visible().size(0, 30), "\"a \\ b, which is a longer text\"",
              R"("a \\ b, which is a longer text")"},
             {visible().size(2), "\"ab\"", R"("ab")"},
             {utf8().size(0, 8), "\"J\xC3\xA9\"", "\"J\xC3\xA9\""},
             {universal(), "\"\xF0\x9F\x98\x80\"", "\"\xF0\x9F\x98\x80\""},
             {chars(36).size(0, 9), "\"19785/\xC3\xA9\"", "\"19785/\xC3\xA9\""},
             {oid().size(0, 8), "{1 2 840 113549}", R"("1.2.840.113549")"},
             {relative_oid(), "{8571 0}", R"("8571.0")"},
             {utc_time(), "\"240301103005-0500\"", R"("240301103005-0500")"},
             {generalized_time(), "\"20240301103005.12Z\"", R"("20240301103005.12Z")"},
             {iso_time(31), "\"2024-01-31\"", R"("2024-01-31")"},
             {sequence_of(integer()).size(0, 3), "{1, 2, 300}", "[1,2,300]"},
             {set_of(integer()).size(0, 3), "{}", "[]"},
         }) {
        expect_same_in_every_form(json_codec(), c.type, c.value, c.text);
        // The same value once more as a component, since a form stored inside a record follows
        // other paths than one that stands alone.
        expect_same_in_every_form(json_codec(), c.type, "{v " + c.value + ", z TRUE}",
                                  R"({"v":)" + c.text + R"(,"z":true})", in_record);
    }
}

TEST(JsonValues, AKindThatIsNotLinkedEndsTheCall) {
    // This storage form of OCTET STRING has no JSON handler, and both directions must say so with
    // an error.
    const Type segments = octets(Store::Linked);
    JsonWorld world({segments});
    EXPECT_EQ(gist(world.encode(segments, "'01'H")), "E0002S: Data type has not been implemented yet");
    EXPECT_EQ(gist(world.decode(segments, R"("01")")), "D0002S: Data type has not been implemented yet");
}

// ---- numbers

TEST(JsonInteger, IsAWholeNumberThatFitsItsField) {
    const std::string tooLong = "D0023E: Integer or enumerated value too long: ";
    // The message shows the digits read until the number no longer fitted 64 bits.
    // 9223372036854775808 fits without a sign and is shown whole, whereas 18446744073709551616 is
    // cut to its first 19 digits. Zero may carry a minus sign here.
    expect_decoded(integer().width(8), {{"-9223372036854775808", "-9223372036854775808"},
                                        {" -0 ", "0"},
                                        {"9223372036854775808", tooLong + "9223372036854775808"},
                                        {"18446744073709551616", tooLong + "1844674407370955161"},
                                        {"1.5", invalid("JSON number")},
                                        {"1e3", invalid("JSON number")},
                                        {"01", invalid("JSON number")},
                                        {"-", invalid("JSON number")},
                                        {R"("1")", expecting("0-9")},
                                        {" ", kEnd}});
    expect_decoded(integer().width(1), {{"-129", tooLong + "-129"}});
    // Without a sign in the field the upper half of the 64 bits is usable, but the minus sign is
    // refused even in front of zero.
    expect_decoded(integer(Store::Unsigned).width(8),
                   {{"18446744073709551615", "18446744073709551615"},
                    {"-0", "D0076S: A negative unsigned integer encountered"}});
}

TEST(JsonInteger, HugeOnesOf4096OctetsComeBack) {
    const Type huge = integer(Store::Huge);
    JsonWorld world({huge});
    for (const std::string sign : {"", "-"}) {
        // 4096 octets with a sign reach up to 2 to the power of 32767, about 7.08 times 10 to the
        // power of 9863. A 7 with 9863 zeros still fits, and an 8 in its place needs one octet
        // more.
        const std::string longest = sign + "7" + std::string(9863, '0');
        EXPECT_EQ(world.relay(huge, longest), longest);
        EXPECT_EQ(gist(world.relay(huge, sign + "8" + std::string(9863, '0'))),
                  "D0027S: Size too long: 4097");
    }
    // An exponent is refused even though 12E1 is a whole number.
    EXPECT_EQ(gist(world.relay(huge, "12E1")), invalid("JSON number"));
}

TEST(JsonEnumerated, UnknownNamesAndNumbersAreTheLastOfASecondList) {
    const Type closed = enumerated(kColours), open = enumerated(kColours, {{"black", 7}});
    JsonWorld world({closed, open});
    expect_decoded(
        world, closed,
        {{R"("bl\u0075e")", "blue"},
         {R"("red\u0000")", "D0365S: Invalid ENUMERATED identifier: 'red'"},
         {'"' + std::string(257, 'a') + '"', "D0363S: Length of the item is too long: ENUMERATED name"}});
    // The value is encoded from memory, so a number outside the list can be tried without a
    // notation for it.
    int32_t stray = 5;
    EXPECT_EQ(gist(world.text(closed, &stray)), "E0071S: Value not among the ENUMERATED: 5");
    world.expect_both_ways(open, "black", R"("black")");
    // A name that is unknown is decoded to something that encodes like the unknown number 5. It is
    // not confused with "black", which belongs to the second list as well.
    EXPECT_EQ(world.relay(open, R"("pink")"), world.text(open, &stray));
    EXPECT_NE(world.text(open, &stray), R"("black")");
}

TEST(JsonEnumerated, TextsStandForIdentifiers) {
    const Type counted = enumerated({{"no", 0}, {"yes", 1}}), valued = enumerated(kColours);
    const Type grown = enumerated({{"no", 0}, {"yes", 1}}, {{"perhaps", 7}});
    for (const int search : {JsonTable::kNoSearch, 0, 1, 2}) {
        JsonWorld world({counted, valued, grown}, false, search);
        // A text is tied to the number of an identifier and not to its position: "B" belongs to
        // -1000, the third entry. One text contains quotes and must be escaped when written.
        world.json.give_texts(counted, {{"N", 0}, {"\"Y\"", 1}})
            .give_texts(valued, {{"R", 0}, {"Gr\xC3\xBCn", 1}, {"B", -1000}})
            .give_texts(grown, {{"N", 0}, {"Y", 1}});
        world.expect_both_ways(counted, "yes", R"("\"Y\"")");
        world.expect_both_ways(valued, "green", "\"Gr\xC3\xBCn\"");
        world.expect_both_ways(valued, "blue", R"("B")");
        world.expect_both_ways(grown, "yes", R"("Y")");
        world.expect_both_ways(grown, "perhaps", R"("perhaps")");  // additions keep theirs
        // A number without a name is written as "unknown" by an extensible type.
        EXPECT_EQ(world.encode(grown, "99"), R"("unknown")");
        // The texts replace the identifiers, so "red" itself is no longer accepted.
        expect_decoded(world, valued, {{R"("red")", "D0365S: Invalid ENUMERATED identifier: 'red'"}});
    }
}

TEST(JsonReal, ComesBackBitForBit) {
    const Type wide = real(), narrow = real().width(4), text = real(Store::Text), mixed = real(Store::Mixed);
    JsonWorld world({wide, narrow, text, mixed});
    // These texts are already in normal form, one digit before the point and an exponent, so they
    // must come back unchanged from each storage form. The range ends at 1.7976931348623155E308,
    // since the test below expects the same number ending in 157 to be refused.
    for (const char* json : {"0", "1.0E-1", "3.0000000000000004E-1", "1.7976931348623155E308", "-2.5E-1",
                             R"("-INF")", R"("NaN")", R"("-0")"})
        for (const Type& type : {wide, text, mixed}) EXPECT_EQ(world.relay(type, json), json) << type.form();
    // Four octets keep fewer digits, and the shortest text that leads back to the same number is
    // written.
    EXPECT_EQ(world.relay(narrow, "1.23456789"), "1.2345679E0");
    EXPECT_EQ(world.relay(narrow, R"("INF")"), R"("INF")");
    // Stored text is normalized too: the final zero goes and the point moves behind the first
    // digit.
    EXPECT_EQ(world.relay(text, "123.450"), "1.2345E2");
    EXPECT_EQ(world.relay(text, "-0E0"), R"("-0")");
    // A binary value loses the sign of a zero written as a number; the string "-0" keeps it, as
    // shown above.
    EXPECT_EQ(world.relay(wide, "-0.00"), "0");
    // A number too small to represent becomes zero without an error, unlike one that is too large.
    EXPECT_EQ(world.relay(wide, "1E-400"), "0");
    EXPECT_EQ(gist(world.relay(narrow, "1E39")), "D0099E: Real value too large for local representation");
    // Only the object makes the mixed form keep the text.
    EXPECT_EQ(world.decode(mixed, R"({ "base10Value" : 1.50 })"), "1.50");
    EXPECT_EQ(world.decode(mixed, "1.50"), "1.5");
}

TEST(JsonReal, RefusesWhatIsNoNumber) {
    // A point without digits behind it is tolerated here, although the check of stored JSON text
    // refuses "1.". The string "INF" is compared in full, so a zero octet behind it makes it
    // invalid.
    expect_decoded(real(),
                   {{"1.", "1"},
                    {"1.e1", "10"},
                    {"1.5-2", invalid("REAL")},
                    {"1.5.5", invalid("REAL")},
                    {"1e+", invalid("REAL")},
                    {"01", invalid("REAL")},
                    {R"("INF\u0000")", invalid("REAL")},
                    {"true", invalid("REAL")},
                    {"1.7976931348623157E308", "D0099E: Real value too large for local representation"},
                    {std::string(257, '1'), "D0363S: Length of the item is too long: REAL value"},
                    {R"({"base2Value":1})", "D0362S: Unknown member name: 'base2Value'"},
                    {R"({"base10Value":"1"})", expecting("0-9")}});
    // Minus zero written as a number is refused once strict rules are on.
    expect_decoded(real(), {{"-0", invalid("REAL")}}, STRICT_ENCODING_DECODING_RULES);
}

TEST(JsonReal, ItsRestrictionForbidsForms) {
    const std::string violated = "0126S: Value does not satisfy its subtype constraints";
    // The restriction sits above the lowest 24 bits, which are all set here.
    const auto restricted = [](uint64_t restriction) { return real().count(restriction << 24 | 0xFFFFFF); };
    // As the cases show, 2 forbids the object, 8 the special strings and 4 the plain number; the
    // other forms stay allowed.
    expect_decoded(restricted(2),
                   {{"1", "1"}, {R"("INF")", "PLUS-INFINITY"}, {R"({"base10Value":1})", "D" + violated}});
    expect_decoded(restricted(8), {{"1", "1"}, {R"("INF")", "D" + violated}, {R"({"base10Value":1})", "1"}});
    expect_decoded(restricted(4), {{"1", "D" + violated}});

    const Type finite = restricted(8), bare = choice("Bare", {{"r", finite}});
    JsonWorld world({finite, bare});
    world.json.unwrap(bare);
    EXPECT_EQ(gist(world.encode(finite, "PLUS-INFINITY")), "E" + violated);
    zeqSetFlags(world, NOCONSTRAIN);
    // NOCONSTRAIN lifts the restriction in both directions for the type on its own.
    world.expect_both_ways(finite, "PLUS-INFINITY", R"("INF")");
    // As an alternative of an unwrapped CHOICE the value is still refused, although the flag
    // remains set.
    EXPECT_EQ(gist(world.encode(bare, "r : PLUS-INFINITY")), "E" + violated);
}

TEST(JsonOid, ArcsAreNumbersOrStandardNames) {
    const std::string bad = "D0010S: Bad OBJECT IDENTIFIER: ", node = invalid("OBJECT IDENTIFIER node");
    // A number in parentheses counts and the name in front of it may be anything; a name alone
    // must be a standard one for its place. Below 0.0 a single letter stands for its position in
    // the alphabet, so z is 26 and 27 is refused. The second arc ends at 39 below 1, but below 2
    // it may use the full 64 bits.
    expect_decoded(oid(), {{R"("iso.member-body.840")", "{1 2 840}"},
                           {R"("any(1).\u0032.Us")", node},
                           {R"("any(1).\u0032.uS1(840).1")", "{1 2 840 1}"},
                           {R"("0.0.z")", "{0 0 26}"},
                           {R"("2.18446744073709551615")", "{2 18446744073709551615}"},
                           {R"("2.18446744073709551616")",
                            "D0023E: Integer or enumerated value too long: 1844674407370955161"},
                           {R"("1")", bad + "1"},
                           {R"("3.1")", bad + "0"},
                           {R"("1.40")", bad + "1"},
                           {R"("0.0.27")", bad + "2"},
                           {R"("1.2.3 ")", bad + "4"},
                           {R"("other.1")", bad + "0"},
                           {R"("1.other")", node},
                           {R"("1.2.")", node}});
    const Type arcs = oid();
    EXPECT_EQ(gist(JsonWorld({arcs}).encode(arcs, "{}")), "E0010S: Bad OBJECT IDENTIFIER: 0");
    // Stored inside the record there is room for three arcs, and a fourth must not be written
    // behind them.
    expect_decoded(in_record(oid(Store::Inline).size(0, 3)), {{R"({"v":"1.2.3.4","z":true})", too_many(4)}});
    // In encoded storage the size counts octets: 1.2.840 takes 2A 86 48, which is three where two
    // fit.
    expect_decoded(in_record(oid(Store::EncodedInline).size(0, 2)),
                   {{R"({"v":"1.2.840","z":true})", too_many(3)}});
}

TEST(JsonTime, IsCheckedAndWrittenInNormalForm) {
    expect_decoded(utc_time(), {{R"("241301103005Z")", "D0012S: Out-of-range value in time type. Month = 13"},
                                {R"("240301103005Z ")", invalid("UTCTime")}});
    const Type time = iso_time(14), text = generalized_time(Store::Terminated);
    JsonWorld world({time, text});
    // The comma becomes a point, and minutes of zero are dropped from the zone.
    EXPECT_EQ(world.encode(time, "\"12:00:15,5+01:00\""), R"("12:00:15.5+01")");
    EXPECT_EQ(world.encode(time, "\"P0Y1M\""), R"("P0Y1M")");
    EXPECT_EQ(gist(world.encode(time, "\"Party\"")), "E0012S: Out-of-range value in time type");
    EXPECT_EQ(world.encode(time, "\"\xE9\""), R"("é")");  // no UTF-8 text: an octet is a character
    // The quote would end the JSON string early if it were copied as it is.
    char quote[] = "20\"24";
    EXPECT_EQ(gist(world.text(text, quote)), "E0012S: Out-of-range value in time type");
    zeqSetFlags(world, NOCONSTRAIN);
    // With the check of the time switched off the text is written as it stands, so escaping has to
    // protect the string.
    EXPECT_EQ(world.text(text, quote), R"("20\"24")");
}

// ---- strings

TEST(JsonText, EveryOctetIsACharacter) {
    std::string escaped = "\"";
    // Zero is left out because a null-terminated form cannot hold it.
    for (int code = 1; code <= 0xFF; ++code) {
        // An escape has six characters, and sprintf adds a terminating zero.
        char escape[7];
        sprintf(escape, "\\u%04x", code);
        escaped += escape;
    }
    escaped += '"';
    for (const Type& form : every_form(chars(20).size(0, 255), is_segmented)) {
        SCOPED_TRACE(form.form());
        JsonWorld world({form});
        const std::string direct = world.relay(form, escaped);
        EXPECT_EQ(direct.substr(37, 28), R"(\u0007\b\t\n\u000B\f\r\u000E)");
        // Without the flag the last two characters, FE and FF, are written as two octets of UTF-8
        // each.
        EXPECT_TRUE(direct.ends_with("\xC3\xBE\xC3\xBF\""));
        zeqSetJsonFlags(world, JSON_USE_UNICODE_ESCAPE_SEQUENCE);
        const std::string ascii = world.relay(form, direct);
        EXPECT_TRUE(ascii.ends_with(R"(\u00FE\u00FF")"));
        // Both spellings, raw and escaped, must lead to the same value.
        EXPECT_EQ(world.decode(form, ascii), world.decode(form, escaped));
    }
}

TEST(JsonText, BeyondThePlaneOfEscapesAPairStands) {
    for (const Type& type : {utf8(), universal()}) {
        JsonWorld world({type});
        zeqSetJsonFlags(world, JSON_USE_UNICODE_ESCAPE_SEQUENCE);
        // For U+1F600 the rest above 10000 is F600. Its upper ten bits, 3D, give D83D, and its
        // lower ten, 200, give DE00.
        world.expect_both_ways(type, "\"\xC3\xA9\xF0\x9F\x98\x80\"", R"("\u00E9\uD83D\uDE00")");
        // U+10000 and U+10FFFD
        world.expect_both_ways(type, "\"\xF0\x90\x80\x80\xF4\x8F\xBF\xBD\"", R"("\uD800\uDC00\uDBFF\uDFFD")");
        // The last code point is tried for decoding alone; the test in both directions stops at
        // U+10FFFD.
        EXPECT_EQ(world.decode(type, R"("\uDBFF\uDFFF")"), "\"\xF4\x8F\xBF\xBF\"");
    }
}

TEST(JsonText, RefusesWhatItsTypeCannotHold) {
    const std::string badUtf8 = "D0120S: Incorrect sequence of octets in UTF8String";
    // A character takes one octet here, so codes end at 255. U+0100 as an escape is reported with
    // its number, but written as raw octets it counts as bad UTF-8. A raw tab inside the string is
    // accepted.
    expect_decoded(visible(), {{R"("\u0100")", "D0261E: Character code too long: 256"},
                               {"\"\xC4\x80\"", badUtf8},
                               {"\"\xC0\xA2\"", badUtf8},
                               {R"("\x")", "D0366S: Illegal escape sequence"},
                               {R"("\u12g4")", "D0366S: Illegal escape sequence"},
                               {R"("\ud83d\u0041")", "D0366S: Illegal surrogate pair"},
                               {"\"a\tb\\/\"", "\"a\tb/\""}});
    // A low surrogate without a high one has no UTF-8 form, and E2 82 lacks its third octet.
    expect_decoded(utf8(), {{R"("\udc00")", badUtf8}, {"\"\xE2\x82\"", badUtf8}});
    // BMPString holds 16 bits for each character, so a pair is joined first and then refused as
    // 128512, which is U+1F600.
    expect_decoded(
        bmp(), {{R"("\ud83d\ude00")", "D0261E: Character code too long: 128512"}, {"\"\xC0\xA2\"", badUtf8}});
    expect_decoded(visible(Store::Terminated),
                   {{R"("a\u0000")", "D0046E: Found NULL embedded in null-terminated STRING"}});
}

TEST(JsonText, IsWrittenAsWellFormedUtf8UnderAllFlags) {
    const Type type = utf8(Store::Terminated);
    JsonWorld world({type});
    // The octets are checked even when constraint checks are off, since bad UTF-8 would spoil the
    // whole JSON text.
    for (const uint32_t flags : {0u, NOCONSTRAIN}) {
        zeqSetFlags(world, flags);
        // The string is taken by value because text() is given a pointer to writable memory.
        const auto written = [&](std::string text) { return gist(world.text(type, text.data())); };
        // In turn: an overlong form, an octet that cannot start a character, a character cut
        // short, and a form of five octets.
        for (const char* text : {"\xC0\xA2", "\x80", "\xE2\x82", "\xF8\x80\x80\x80\xA2"})
            EXPECT_EQ(written(text), "E0120S: Incorrect sequence of octets in UTF8String");
        // This is well formed as a pattern but means the surrogate U+D800. The message lists the
        // four octets of the code in decimal: 216 is D8.
        EXPECT_EQ(written("\xED\xA0\x80"), "E0367S: Bad Unicode value: {0,0,216,0}");
        EXPECT_EQ(written("\xEF\xBF\xBE"), "E0367S: Bad Unicode value: {0,0,255,254}");
    }
}

TEST(JsonText, IsHeldToItsSize) {
    const auto in = [](const std::string& text) { return R"({"v":")" + text + R"(","z":true})"; };
    // The buffer lies inside the record, so its size holds under NOCONSTRAIN as well.
    expect_decoded(in_record(visible(Store::Terminated).size(0, 3)), {{in("abcd"), too_many(3)}},
                   NOCONSTRAIN);
    // A fixed size must be met exactly; too few characters are reported with the same message as
    // too many.
    expect_decoded(in_record(visible(Store::Fixed).size(3)), {{in("ab"), too_many(2)}});
    // The euro sign takes three octets, so the text has five where three fit. It is cut before
    // that sign and not within it, which leaves two characters.
    expect_decoded(in_record(utf8(Store::Inline).size(0, 3).extensible()),
                   {{in("ab\xE2\x82\xAC"), "{v \"ab\", z TRUE}"}});
    expect_decoded(in_record(bmp().size(0, 2)), {{in("abc"), too_many(2)}});

    // Behind a pointer a UTF8String is measured in characters.
    const Type two = utf8().size(0, 2);
    JsonWorld world({two});
    // Two characters of two octets each are allowed, so the size cannot be counting octets.
    world.expect_both_ways(two, "\"\xC3\xA9\xC3\xA9\"", "\"\xC3\xA9\xC3\xA9\"");
    expect_decoded(world, two, {{R"("abc")", too_many(3)}});
    EXPECT_EQ(gist(world.encode(two, "\"abc\"")), "E0016S: Size constraint exceeded, length of value = 3");
}

TEST(JsonOctets, AreHexadecimalPairs) {
    expect_decoded(octets().size(0, 2), {{R"("0\u0031ab")", "'01AB'H"},
                                         {R"("1AB")", invalid("OCTET STRING")},
                                         {R"("01 B")", invalid("OCTET STRING")},
                                         {R"("010203")", too_many(2)}});
    // The same short input gives different errors, depending on how a string of fixed size is
    // stored.
    expect_decoded(octets().size(2), {{R"("01")", invalid("OCTET STRING")}});
    expect_decoded(octets(Store::Fixed).size(2), {{R"("01")", too_many(1)}});
}

TEST(JsonOctets, OrBase64) {
    const Type any = octets(), four = octets(Store::Fixed).size(4);
    JsonWorld world({any, four});
    world.json.instruct_all(Family::OctetString, ZEQ_JSON_BASE64);
    world.expect_both_ways(any, "'01AB'H", R"("Aas=")");
    // 1000 octets of FF are 333 groups of three, giving 1332 slashes, and one octet left over,
    // which gives /w==.
    world.expect_both_ways(any, "'" + std::string(2000, 'F') + "'H", '"' + std::string(1332, '/') + "/w==\"");
    const std::string bad = "D0224S: Incorrect sequence of octets in BASE64 encodings";
    // Blanks, line breaks and the minus sign are passed over when decoding. Padding must be
    // present, and nothing may follow it.
    expect_decoded(world, any, {{R"("A a\n-s= ")", "'01AB'H"}, {R"("AQ")", bad}, {R"("AQ==AQ==")", bad}});
    // One octet too many is reported by its count, while seven octets for four are called invalid.
    expect_decoded(world, four,
                   {{R"("AAECAw==")", "'00010203'H"},
                    {R"("AAECAwQ=")", too_many(5)},
                    {R"("AAECAwQFBg==")", invalid("OCTET STRING")}});
}

TEST(JsonBits, LengthAndValueMustAgree) {
    const std::string bad = invalid("BIT STRING");
    // The members may come in either order, so their agreement can be checked only when both are
    // known. Rounding the length 18446744073709551615 up to octets by adding 7 would wrap round to
    // 6, giving 0 octets and a match with the empty value, so it must be refused. In A1 the bits
    // behind the first three are ignored.
    expect_decoded(bits(), {{R"({"length":3,"value":"A1"})", "'101'B"},
                            {R"({"length":800,"value":"00"})", bad},
                            {R"({"value":"00","length":800})", bad},
                            {R"({"length":18446744073709551615,"value":""})", bad},
                            {R"({"length":3,"value":"A000"})", too_many(8)},
                            {R"({"length":3,"length":3})", bad},
                            {R"({"length":3})", bad},
                            {R"({"length":-3})", "D0076S: A negative unsigned integer encountered"},
                            {R"({"length":99999999999999999999})",
                             "D0023E: Integer or enumerated value too long: 9999999999999999999"},
                            {R"({"size":3})", "D0362S: Unknown member name: 'size'"}});
    // Under strict rules those bits must be zero: A1 is 1010 0001, which leaves a one behind the
    // third bit.
    expect_decoded(bits(), {{R"({"value":"A1","length":3})", "D0263E: The padding bits are not zero"}},
                   STRICT_ENCODING_DECODING_RULES);
    // Twelve bits take exactly two octets, so one or three are refused.
    expect_decoded(bits().size(12), {{R"("A1")", too_many(8)}, {R"("A13000")", too_many(16)}});
}

TEST(JsonBits, NamedOnesAreFilledWithZeros) {
    const Type named = bits({{"a", 0}, {"b", 1}}), atLeast = named.size(10, 30), fixed = named.size(20);
    JsonWorld world({named, atLeast, fixed});
    // Zeros at the end carry no meaning with named bits, so 01000000 is shortened to 01, which is
    // written as 40 with length 2.
    EXPECT_EQ(world.encode(named, "'01000000'B"), R"({"value":"40","length":2})");
    // Has the layout of a stored BIT STRING, a length and a pointer. All bits behind the first two
    // are ones, so copying them would show in the output.
    struct {
        uint32_t length;
        const char* octets;
    } shorter{2, "\x7F\xFF\xFF"};
    // The two bits 01 are filled with zeros up to the smallest size of 10, which makes two octets.
    // For the fixed 20 bits it is three.
    EXPECT_EQ(world.text(atLeast, &shorter), R"({"value":"4000","length":10})");
    EXPECT_EQ(world.text(fixed, &shorter), R"("400000")");
    // Decoding ignores the ones behind the stated length as well, and writing fills up to 10 bits
    // again.
    EXPECT_EQ(world.relay(atLeast, R"({"value":"7F","length":2})"), R"({"value":"4000","length":10})");
    EXPECT_EQ(world.relay(fixed, R"("40")"), R"("400000")");
    // More octets than 20 bits need are accepted when the surplus is zero, and they are not
    // written again.
    EXPECT_EQ(world.relay(fixed, R"("4000000000")"), R"("400000")");
}

}  // namespace
}  // namespace qorvun::test
