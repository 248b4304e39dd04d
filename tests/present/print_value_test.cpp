// Values in ASN.1 value notation. People compare logs line by line, so every text is exact.
#include <gtest/gtest.h>

#include <sys/mman.h>

#include "qorvun/link.h"
#include "qorvun/present.h"
#include "qorvun/variables.h"
#include "support/printed.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// Prints value as PDU 1, so its type has to be the first one the world was built with.
std::string print(TestWorld& world, void* value) {
    return printed(world, [&] { EXPECT_EQ(zeqPrintPDU(world, 1, value), 0); });
}

// Without the heading and the last line break.
std::string print(const std::vector<Type>& pdus, const std::string& value, int64_t width = 35) {
    // The real rules are linked because some of the callers print REAL values.
    TestWorld world(pdus, {.links = {zeqLinkBerReal}});
    world->lineWidth = width;
    const std::string text = print(world, world.make(pdus.front(), value));
    const std::string_view heading = "value <anonymous> ::= ";
    // The first type must have no name, or the heading would differ and the cut below would fall
    // in the wrong place.
    EXPECT_TRUE(text.starts_with(heading) && text.ends_with('\n')) << text;
    return text.substr(heading.size(), text.size() - heading.size() - 1);
}

TEST(PrintedValue, HasAHeadingAndAComponentOnEachLine) {
    const Type rec = sequence("Rec", {{"a", integer()}, {"list", sequence_of(integer())}});
    TestWorld world({rec});
    // A structure inside a component opens on the next line, which leaves a blank behind the
    // component's name.
    EXPECT_EQ(print(world, world.make(rec, "{a 5, list {1, 2}}")),
              "value Rec ::= \n{\n  a 5,\n  list \n  {\n    1,\n    2\n  }\n}\n");
}

TEST(PrintedValue, IsTheSameInEveryStoredForm) {
    const struct {
        Type type;
        const char* value;
        const char* printed;
    } kCases[] = {
        {integer(-5, 5), "-5", "-5"},
        {enumerated({{"red", 0}, {"green", 7}}, {{"blue", 300}}).width(2), "blue", "blue"},
        {boolean(), "TRUE", "TRUE"},
        {null(), "NULL", "NULL"},
        {bits(), "'1010000011'B", "'10100000 11'B"},
        {bits().size(12), "'101000001111'B", "'10100000 1111'B"},
        {octets(), "'0A41FF'H", "'0A41FF'H"},
        {octets().size(2), "'0A41'H", "'0A41'H"},
        {any(), "'0500'H", "'0500'H"},
        {ia5(), "\"ab\ncd\"", "{\"ab\", {0, 10}, \"cd\"}"},
        {ia5().size(3), "\"a\"\"b\"", "\"a\"b\""},
        {utf8(), "\"\xE2\x82\xAC \"", "{{0, 0, 32, 172}, \" \"}"},
        {iso_time(31), "\"2020-02-29\"", "\"2020-02-29\""},
        {oid(), "{2 100 3}", "{ 2 100 3 }"},
        {relative_oid(), "{8571 3 2}", "{ 8571 3 2 }"},
        {sequence_of(null()), "{NULL, NULL}", "\n{\n  NULL,\n  NULL\n}"},
        {set_of(integer()), "{}", "\n{\n}"},
    };
    for (const auto& [asked, value, expected] : kCases)
        for (const Type& form : every_form(asked)) {
            // Huge integers are printed in hexadecimal, so their text differs from that of the
            // other forms; the next test covers them.
            if (form.spec().store == Store::Huge) continue;
            SCOPED_TRACE(form.form());
            EXPECT_EQ(print({form}, value), expected);
        }
}

TEST(PrintedValue, ShowsHowANumberIsStored) {
    const struct {
        Type type;
        const char* value;
        const char* printed;
    } kCases[] = {
        {integer().width(8), "-9223372036854775808", "-9223372036854775808"},
        {integer(0, 9).stored(Store::Unsigned).width(8), "18446744073709551615", "18446744073709551615"},
        {integer(Store::Huge), "-256", "'FF00'H"},
        {integer({{"one", 1}, {"minus", -1}}), "-1", "minus"},
        {enumerated({{"red", 0}}), "7", "7 -- unknown enumerator --"},
        {real(), "1.5", "{ mantissa 3, base 2, exponent -1 }"},
        {real(), "-4.9406564584124654e-324", "{ mantissa -1, base 2, exponent -1074 }"},
        {real().width(4), "0.1", "{ mantissa 13421773, base 2, exponent -27 }"},
        {real().width(4), "MINUS-INFINITY", "MINUS-INFINITY"},
        {real(), "0", "0"},
        {real(), "-0", "-0"},
        {real(Store::Text), "NOT-A-NUMBER", "NOT-A-NUMBER"},
        {real(Store::Text), "\"123.4500E2\"", "12345E0"},
        {real(Store::Mixed), "\"1.5\"", "15E-1"},
        {real(Store::Mixed), "1.5", "{ mantissa 3, base 2, exponent -1 }"},
        {utc_time(), "\"200229101500Z\"", "\"200229101500Z\""},
        {utc_time(), "\"200229101500-0130\"", "\"200229101500-0130\""},
        {generalized_time(), "\"20200229101500.25\"", "\"20200229101500.250\""},
        {generalized_time(), "\"20200229101500+0200\"", "\"20200229101500.000+0200\""},
        {generalized_time(), "\"20200229101500Z\"", "\"20200229101500.000Z\""},
    };
    for (const auto& [type, value, expected] : kCases) EXPECT_EQ(print({type}, value), expected);
}

TEST(PrintedValue, NamesBitsWhenAllThatAreSetHaveNames) {
    // Position 1 has no name, so '11'B falls back to binary. With no bit set there is nothing
    // unnamed, and the list is empty; a type without names keeps its binary text.
    const Type type = bits({{"a", 0}, {"bcd", 2}, {"e", 9}});
    EXPECT_EQ(print({type}, "'1010000001'B"), "{ a, bcd, e }");
    EXPECT_EQ(print({type}, "'1010000001'B", 7), "{ a, bcd, ... }");
    EXPECT_EQ(print({type}, "'11'B"), "'11'B");
    EXPECT_EQ(print({type}, "'00'B"), "{  }");
    EXPECT_EQ(print({bits()}, "'00'B"), "'00'B");
}

// In place of their positions, the table may have a bitmap of those without a name.
TEST(PrintedValue, NamesBitsByABitmap) {
    const Type type = bits({{"a", 0}, {"c", 2}, {"j", 9}});
    TestWorld world({type});
    ControlTable* const table = world.table();
    const unsigned list = world.type(type)->first;
    // Works on a copy of the slots, long enough to take in the list that is replaced. The table
    // points into this vector, so it must live as long as the printing goes on.
    std::vector<Slot> slots(table->slots, table->slots + list + 5);
    // A set bit marks a position without a name, counted from the high end. 0x5F is 01011111,
    // which leaves 0 and 2 named; 0xBF is 10111111, which leaves 9.
    const uint8_t map[] = {0x5F, 0xBF};
    // The number of names is in the low half and the size of the map in the high half: 3 names and
    // 2 octets.
    slots[list] = {.number = 3 | sizeof map << 16};
    slots[list + 1] = {.address = map};
    table->slots = slots.data();
    const auto text = [&](const char* value) { return print(world, world.make(type, value)); };
    EXPECT_EQ(text("'1010000001'B"), "value <anonymous> ::= { a, c, j }\n");
    EXPECT_EQ(text("'11'B"), "value <anonymous> ::= '11'B\n");
    // The only set bit is at position 16, just past the map's 16 positions, and counts as unnamed.
    EXPECT_EQ(text("'00000000000000001'B"), "value <anonymous> ::= '00000000 00000000 1'B\n");
}

// Of wide characters, opening quotation marks count; of bits in segments, the blanks between groups do.
TEST(PrintedValue, IsCutAtTheLineWidth) {
    const std::string octets20 = "'" + std::string(40, 'A') + "'H";
    // Width 0 means no limit. Octets in one piece are cut between octets: 35 leaves room for 17 of
    // them, 34 digits. In segments the cut falls between digits, so 5 shows half of an octet. For
    // segmented bits, 10 covers eight bits, a blank and one more bit. The last case fits exactly
    // one character, as {0, 0, 0, 233} is 14 long.
    const struct {
        Type type;
        int64_t width;
        std::string value, printed;
    } kCases[] = {
        {octets(), 35, octets20, "'" + std::string(34, 'A') + " ...'H"},
        {octets(), 0, octets20, octets20},
        {octets(), 40, octets20, octets20},
        {octets(Store::Linked), 5, "'0102'H '03'H", "'01020 ...'H"},
        {octets(Store::Linked), 4, "'0102'H '03'H", "'0102 ...'H"},
        {octets(Store::Linked), 6, "'0102'H ''H '03'H", "'010203'H"},
        {bits(), 10, "'111111111111'B", "'11111111 11 ...'B"},
        {bits(), 8, "'111111111111'B", "'11111111 ...'B"},
        {bits(Store::Linked), 10, "'1111'B '11111111'B", "'11111111 1 ...'B"},
        {bits(Store::Linked), 9, "'1111'B '11111111'B", "'11111111  ...'B"},
        {bits(Store::Linked), 8, "'1111'B '11111111'B", "'11111111 ...'B"},
        {ia5(), 5, "\"abcdefgh\"", "\"abcde ...\""},
        {ia5(), 8, "\"abcdefgh\"", "\"abcdefgh\""},
        {ia5(Store::Linked), 5, "\"abc\" \"defgh\"", "\"abcde ...\""},
        {ia5(), 10, "\"ab\n\"", "{\"ab\", ...}"},
        {ia5(), 12, "\"ab\n\"", "{\"ab\", {0, 10}}"},
        {utf8(), 5, "\"abcdefgh\"", "\"abcd ...\""},
        {bmp(), 5, "\"abcdefgh\"", "\"abcd ...\""},
        {utf8(), 14, "\"\xC3\xA9\xC3\xA9\"", "{{0, 0, 0, 233}, ...}"},
    };
    for (const auto& [type, width, value, expected] : kCases) {
        SCOPED_TRACE(type.form() + " " + value);
        EXPECT_EQ(print({type}, value, width), expected);
    }
}

TEST(PrintedValue, ShowsCharactersWithoutAPictureByTheirNumbers) {
    const struct {
        Type type;
        const char* value;
        const char* printed;
    } kCases[] = {
        {ia5(), "\"\"", "\"\""},
        {ia5(), "\"\a\"", "{0, 7}"},
        {chars(20), "\"\xFF\"", "{15, 15}"},
        {ia5(), "\"\a\a\"", "{{0, 7}, {0, 7}}"},
        {bmp(), "\"\xC3\xA9\"", "{0, 0, 0, 233}"},
        {universal(), "\"\xF0\x9F\x98\x80\"", "{0, 1, 246, 0}"},
        {utf8(), "\"a\xFF\"", "'61FF'H"},
        {utf8(Store::Linked), "\"a\xC3\" \"\" \"\xA9\"", "'61C3'H'A9'H"},
        {utf8(Store::Linked), "\"\" \"\"", "\"\""},
        {utf8(Store::Linked), "\"a\" \"\" \"b\"", "\"ab\""},
    };
    for (const auto& [type, value, expected] : kCases) EXPECT_EQ(print({type}, value), expected) << value;
}

TEST(PrintedValue, OfOneNamedInTheTableShowsTheName) {
    const Type kinds[] = {oid(), oid(Store::Linked), oid(Store::Pointer), relative_oid()};
    for (const Type& named : kinds)
        for (const Type& type : kinds) {
            SCOPED_TRACE(type.form() + " named as " + named.form());
            TestWorld world({type, named});
            // The wanted entry comes last, behind one with another value and one with no value at
            // all; the search has to get past both.
            const NamedValueEntry names[] = {
                {"other", world.make(named, "{2 100 4}"), static_cast<uint16_t>(world.table().index(named))},
                {"nothing", nullptr, static_cast<uint16_t>(world.table().index(named))},
                {"id-rec", world.make(named, "{2 100 3}"),
                 static_cast<uint16_t>(world.table().index(named))}};
            ControlTable* const table = world.table();
            table->namedValues = names;
            table->namedValueCount = std::size(names);
            // How the two values are stored makes no difference, but a relative identifier never
            // matches an absolute one.
            const bool isNamed = (type.spec().kind == Kind::RelativeOidEncoded) ==
                                 (named.spec().kind == Kind::RelativeOidEncoded);
            EXPECT_EQ(
                print(world, world.make(type, "{2 100 3}")),
                std::string("value <anonymous> ::= { 2 100 3 }") + (isNamed ? "  -- id-rec --\n" : "\n"));
        }
}

TEST(PrintedValue, OfContentsThatAreNoObjectIdentifierShowsTheOctets) {
    // The width makes the stored form match EncodedOid, so that a local one can be passed as the
    // value.
    TestWorld world({oid().width(sizeof EncodedOid::length)});
    // 0x2A is complete by itself, but the high bit of 0x83 announces another octet that never
    // comes.
    uint8_t contents[] = {0x2A, 0x83};
    EncodedOid value{2, contents};
    EXPECT_EQ(print(world, &value), "value <anonymous> ::= '2A83'H\n");
    // A length without contents must not be followed to the null pointer.
    value = {5, nullptr};
    EXPECT_EQ(print(world, &value), "value <anonymous> ::= ''H\n");
}

// ---- structures

TEST(PrintedStructure, LeavesOutWhatIsAbsent) {
    const Type type = sequence("", {{"a", integer(), optional},
                                    {"b", octets().pointer(), optional},
                                    {"gone", integer(), Property{.flags = 0x04}},
                                    {"c", integer(), default_("7")}});
    EXPECT_EQ(print({type}, "{}"), "\n{\n}");
    EXPECT_EQ(print({type}, "{b '41'H, c 1}"), "\n{\n  b '41'H,\n  c 1\n}");
}

TEST(PrintedStructure, LeavesOutUnknownExtensions) {
    const auto text = [](const Type& type, const char* value) {
        // In a world that is relay-safe, a value can carry extensions its type doesn't know. In a
        // sequence they vanish from the text; in a choice nothing else is left to show, so
        // <unknown> stands in.
        TestWorld world({type}, {.relaySafe = true});
        return print(world, world.make(type, value));
    };
    EXPECT_EQ(text(sequence("Rec", {{"a", null()}, {"b", null(), addition}}),
                   "{a NULL, b NULL, unknown {bits '1'B, encodings {'0500'H}}}"),
              "value Rec ::= \n{\n  a NULL,\n  b NULL\n}\n");
    EXPECT_EQ(text(choice("Choice", {{"a", null()}, {"b", null(), addition}}),
                   "unknown : {tag 5, encoding '0500'H}"),
              "value Choice ::= <unknown>\n");
}

TEST(PrintedStructure, OpensOnALineOfItsOwnUnlessItIsAnElement) {
    const Type alternatives = choice("", {{"rec", sequence("", {{"a", null()}})}, {"b", null()}});
    const Type type = sequence("", {{"c", alternatives}, {"list", sequence_of(alternatives)}});
    // The choice in component c opens its record one level further in. Within a list, the
    // alternative's name starts right at the element's indentation.
    EXPECT_EQ(print({type}, "{c rec : {a NULL}, list {b : NULL, rec : {a NULL}}}"),
              "\n{\n"
              "  c rec : \n    {\n      a NULL\n    },\n"
              "  list \n  {\n    b : NULL,\n    rec : \n      {\n        a NULL\n      }\n  }\n"
              "}");
    // Elements with a name have the brace on the same line, unlike components.
    EXPECT_EQ(print({sequence_of(sequence_of(null())).element_named("row")}, "{{NULL}, {}}"),
              "\n{\n  row {\n    NULL\n  },\n  row {\n  }\n}");
}

TEST(PrintedStructure, ShowsOpenTypesDecodedOrEncoded) {
    const Type rec = sequence("Rec", {{"a", integer()}}), number = integer();
    for (const Type& open : {open_type(), open_type().packed()}) {
        const Type type = sequence("", {{"open", open}});
        const auto text = [&](const char* value) {
            // Rec and the integer are PDUs of this world too, so that a decoded value can be shown
            // by its type.
            return print({type, rec, number}, std::string("{open ") + value + "}");
        };
        EXPECT_EQ(text("'020105'H"), "\n{\n  open '020105'H\n}");
        // When both the encoding and the decoded value are there, only the decoded one is shown.
        EXPECT_EQ(text("'020105'H INTEGER : 5"), "\n{\n  open INTEGER : 5\n}");
        EXPECT_EQ(text("Rec : {a 5}"), "\n{\n  open Rec : \n  {\n    a 5\n  }\n}");
        EXPECT_EQ(text(""), "\n{\n  open <unknown>\n}");
    }
}

TEST(PrintedStructure, ShowsContainedValues) {
    const Type type = sequence("", {{"c", containing(sequence("Rec", {{"a", integer()}}))}});
    EXPECT_EQ(print({type}, "{c CONTAINING {a 5}}"), "\n{\n  c \n    CONTAINING\n    {\n      a 5\n    }\n}");
    // With both present, the encoding becomes a comment above the value, so the text stays valid
    // notation.
    EXPECT_EQ(print({type}, "{c '05'H CONTAINING {a 5}}"),
              "\n{\n  c \n    -- '05'H\n    CONTAINING\n    {\n      a 5\n    }\n}");
    EXPECT_EQ(print({type}, "{c '05'H}"), "\n{\n  c \n    '05'H\n}");
}

// ---- values that are broken

TEST(BrokenValue, IsShownWhereItStandsAndTheRestFollows) {
    const Type type = sequence("", {{"text", octets().pointer()},
                                    {"octets", octets()},
                                    {"list", sequence_of(integer())},
                                    {"inPlace", octets(Store::Inline).capacity(2)},
                                    {"choice", choice("", {{"a", null()}}).width(2)},
                                    {"open", open_type()},
                                    {"last", null()}});
    TestWorld world({type});
    // Builds a sound value first, without the mandatory text, and then damages single fields in
    // place.
    void* const value =
        world.make(type, "{octets ''H, list {}, inPlace '4142'H, choice NONE, open '05'H, last NULL}");
    const auto place = [&](unsigned component) {
        return static_cast<uint8_t*>(value) + world.type(type).fields()[component].offset;
    };
    // Counts of 5 with no contents behind them; the pointer comes 8 bytes after the start of the
    // count. Both must print as empty.
    store<uint32_t>(place(1), 5);
    store<uint32_t>(place(2), 5);
    for (const unsigned component : {1, 2}) store<void*>(place(component) + 8, nullptr);
    // The count claims 1000 octets where there is room for 2, and printing has to stop at the
    // room.
    store<uint32_t>(place(3), 1000);
    store<int16_t>(place(4), -1);
    auto& open = *reinterpret_cast<OpenTypeValue*>(place(5));
    // Points to real memory, but the world has no PDU 9, so the value can't be shown by any type.
    open.decoded = value;
    open.pduNumber = 9;
    EXPECT_EQ(print(world, value),
              "value <anonymous> ::= \n{\n  text <<<<<<NULL>>>>>>,\n  octets ''H,\n  list \n  {\n  },\n"
              "  inPlace '4142'H,\n  choice <bad choice>,\n  open <error>,\n  last NULL\n}\n");
    // Undoes the link, through which the value contains itself.
    open.decoded = nullptr;
}

TEST(BrokenValue, ShowsWhatCameBeforeAMemoryFault) {
    const Type type = sequence("Rec", {{"a", integer()}, {"b", octets()}});
    TestWorld world({type});
    // With this flag a memory fault comes back as return code 14 instead of ending the process.
    zeqSetFlags(world, TRAPPING);
    void* const value = world.make(type, "{a 5, b '41'H}");
    uint8_t** const contents =
        reinterpret_cast<uint8_t**>(static_cast<uint8_t*>(value) + world.type(type).fields()[1].offset + 8);
    // A page that may not be read. The length of b is still 1, so printing must touch it, and what
    // was written before that stays in the output.
    void* const noAccess = mmap(nullptr, 4096, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    // Keeps the real pointer, which goes back before the second print and before the world is torn
    // down.
    uint8_t* const usual = std::exchange(*contents, static_cast<uint8_t*>(noAccess));
    const auto routine = world.core().mode.errorRoutine;
    EXPECT_EQ(printed(world, [&] { EXPECT_EQ(zeqPrintPDU(world, 1, value), 14); }),
              "value Rec ::= \n{\n  a 5,\n  b '");
    // The handler set up for the call must be gone afterwards, after a fault as well.
    EXPECT_EQ(world.core().mode.errorRoutine, routine);
    *contents = usual;
    EXPECT_EQ(print(world, value), "value Rec ::= \n{\n  a 5,\n  b '41'H\n}\n");
    munmap(noAccess, 4096);
}

// ---- calls

TEST(PrintCall, AnswersBadArguments) {
    const Type type = integer();
    TestWorld world({type});
    void* const value = world.make(type, "5");
    EXPECT_EQ(zeqPrintPDU(nullptr, 1, value), 6);
    EXPECT_EQ(zeqPrintPDU(world, 1, nullptr), 6);
    EXPECT_EQ(printPDU(world, 1, value, nullptr), 20);
    // PDU numbers start at 1, and this world has only one.
    for (const int pdu : {0, 2, -1}) EXPECT_EQ(zeqPrintPDU(world, pdu, value), 3) << pdu;
    EXPECT_EQ(printPDU(nullptr, 2, value, world.table()), 3);
}

TEST(PrintCall, NeedsNoWorld) {
    const Type type = integer();
    TestWorld world({type});
    void* const value = world.make(type, "5");
    char* text = nullptr;
    size_t size = 0;
    // asn1out takes the output when there is no world to print through. The stream sets text and
    // size only once it is flushed or closed, so they may not be read before.
    FILE* const usual = std::exchange(asn1out, open_memstream(&text, &size));
    EXPECT_EQ(printPDU(nullptr, 1, value, world.table()), 0);
    // Puts the usual stream back before closing this one, so asn1out never refers to a closed
    // stream.
    fclose(std::exchange(asn1out, usual));
    EXPECT_STREQ(text, "value <anonymous> ::= 5\n");
    free(text);
}

// At file scope because the hook is a plain function and has no way to receive it.
std::string caught;

int catch_text(ZeqGlobal*, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    EXPECT_STREQ(format, "%s");
    caught += va_arg(arguments, const char*);
    va_end(arguments);
    // Says nothing about how much was printed, so a width counted from this result would never be
    // reached.
    return 0;
}

TEST(PrintCall, TakesWidthsFromTheTextNotFromTheHook) {
    const Type type = octets();
    TestWorld world({type});
    caught.clear();
    zeqSetUserPrint(world, nullptr, catch_text);
    world->lineWidth = 4;
    EXPECT_EQ(zeqPrintPDU(world, 1, world.make(type, "'010203'H")), 0);
    EXPECT_EQ(caught, "value <anonymous> ::= '0102 ...'H\n");
}

// ---- into a buffer

TEST(PrintToBuffer, FillsTheCallersBufferOrAllocatesOne) {
    const Type rec = sequence("Rec", {{"a", integer()}, {"list", sequence_of(integer())}});
    TestWorld world({rec});
    void* const value = world.make(rec, "{a 5, list {1, 2}}");
    const std::string text = print(world, value);
    // One more than the text, for the closing zero.
    ASSERT_EQ(zeqDeterminePDUBufferLength(world, 1, value), text.size() + 1);

    std::string room(text.size() + 1, '?');
    DataBuffer buffer{room.size(), room.data()};
    EXPECT_EQ(zeqPrintPDUToBuffer(world, 1, value, &buffer), 0);
    EXPECT_STREQ(room.c_str(), text.c_str());

    // A mark in the last place shows whether the call writes past the shortened length.
    room.back() = '?';
    --buffer.length;
    EXPECT_EQ(zeqPrintPDUToBuffer(world, 1, value, &buffer), 1);
    // One octet short, the buffer holds the text without its last character, still closed by a
    // zero, and the mark is untouched.
    EXPECT_EQ(room, text.substr(0, text.size() - 1) + '\0' + '?');

    // An empty buffer asks the call to allocate. The caller then owns the memory and gives it back
    // with zeqFreeMemory.
    buffer = {};
    EXPECT_EQ(zeqPrintPDUToBuffer(world, 1, value, &buffer), 0);
    EXPECT_EQ(buffer.length, text.size() + 1);
    EXPECT_STREQ(static_cast<char*>(buffer.value), text.c_str());
    zeqFreeMemory(world, buffer.value);

    buffer = {};
    // The codes differ from those of zeqPrintPDU, where PDU 0 gives 3.
    EXPECT_EQ(zeqPrintPDUToBuffer(world, 0, value, &buffer), 6);
    EXPECT_EQ(zeqPrintPDUToBuffer(world, 2, value, &buffer), 3);
    EXPECT_EQ(zeqDeterminePDUBufferLength(world, 2, value), 0u);
    // Printing into a buffer must leave the world's usual output as it was.
    EXPECT_EQ(print(world, value), text);
}

TEST(PrintToBuffer, GivesAWholeTextOrNoneWhenADisplayFunctionChangesItsMind) {
    // Read from the back, one text for each call of the display function. The value is printed
    // twice, once to measure and once to fill, so the two passes can be given different texts.
    static std::vector<const char*> texts;
    const auto display = [](ZeqGlobal* world, char*) {
        zeqPrint(world, "%s", texts.back());
        texts.pop_back();
    };
    UserFunctionTable functions[] = {nullptr, reinterpret_cast<UserFunctionTable>(+display)};
    const Type shown = integer().named("\x10\x40\x01Shown");
    TestWorld world({shown});
    zeqInitUserFunctions(world, functions);
    void* const value = world.make(shown, "5");
    DataBuffer buffer{};
    // Measured with the short text and filled with the longer one: it doesn't fit, and no
    // half-filled buffer is handed out.
    texts = {"longer", "short"};
    EXPECT_EQ(zeqPrintPDUToBuffer(world, 1, value, &buffer), ZEQ_BUFFER_TOO_SMALL);
    EXPECT_EQ(buffer.value, nullptr);
    // Now the room is more than enough, and the length must be that of the text really written,
    // with its zero.
    texts = {"short", "longer"};
    EXPECT_EQ(zeqPrintPDUToBuffer(world, 1, value, &buffer), 0);
    EXPECT_EQ(std::string(static_cast<char*>(buffer.value), buffer.length),
              std::string("value Shown ::= short\n") + '\0');
    zeqFreeMemory(world, buffer.value);
}

}  // namespace
}  // namespace qorvun::test
