// The texts that the application's own functions get to show values, and what they can print with.
#include <gtest/gtest.h>

#include <cstring>

#include "qorvun/link.h"
#include "qorvun/present.h"
#include "support/printed.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// A null text means that the value can't be shown and becomes "none". Otherwise the text belongs
// to the caller and is copied before it is freed.
std::string take_text(ZeqGlobal* world, char* text) {
    if (!text) return "none";
    const std::string result = text;
    zeqFree(world, text);
    return result;
}

std::string display_text(const Type& type, const std::string& value) {
    // REAL values need the linked BER code; without it their text would be missing. The world ends
    // with this function, so the text is returned as a copy.
    TestWorld world({type}, {.links = {zeqLinkBerReal}});
    auto* const record = const_cast<TypeRecord*>(&world.type(type).record());
    return take_text(world, GetDisplayValueOfSimpleType(world, record, world.make(type, value)));
}

// Huge integers are octets in two's complement: FF85 is -123. A type whose range starts at 0 is
// read without a sign, so FF under (0..255) is 255. No octets at all are no number and give
// "none", as do types that aren't simple.
TEST(DisplayText, IsCompleteNotation) {
    const std::string longOctets = "'" + std::string(100, 'A') + "'H";
    // Characters that can't stand between quotes split the text into a list: a line feed becomes
    // {0,10}, and a character beyond ASCII in a BMPString becomes four numbers, {0,0,0,233} for
    // code 233. Quotes within the text are doubled.
    const struct {
        Type type;
        std::string value, text;
    } kCases[] = {
        {integer({{"minus", -5}}), "-5", "-5"},
        {integer(0, 9).stored(Store::Unsigned).width(8), "18446744073709551615", "18446744073709551615"},
        {null(), "NULL", "NULL"},
        {boolean(), "TRUE", "TRUE"},
        {bits().size(12).stored(Store::Native), "'101001011111'B", "'10100101 1111'B"},
        {bits().size(12).stored(Store::Native), "'000000000000'B", "''B"},
        {bits().size(12).extensible().stored(Store::Native).width(2), "'101001011111'B",
         "'10100101 11110000'B"},
        {bits(), "'1'B", "'1'B"},
        {octets(), longOctets, longOctets},
        {octets().size(4).stored(Store::Fixed), "'C0A80001'H", "'C0A80001'H"},
        {integer(Store::Huge), "'FF85'H", "-123"},
        {integer(Store::Huge), "'00FFFFFFFFFFFFFFFF'H", "18446744073709551615"},
        {integer(Store::Huge), "'FF7FFFFFFFFFFFFFFF'H", "-9223372036854775809"},
        {integer(Store::Huge), "'FF010203040506070809'H", "0x010203040506070809"},
        {integer(0, 255).stored(Store::Huge), "'FF'H", "255"},
        {integer(Store::Huge), "''H", "none"},
        {ia5(), "\"a\nb\"", "{\"a\",{0,10},\"b\"}"},
        {ia5(), "\"\n\"", "{0,10}"},
        {ia5(), "\"\"", "\"\""},
        {printable(), "\"a\"\"b\"", "\"a\"\"b\""},
        {ia5(Store::Terminated), "\"a\"\"b\"", "\"a\"\"b\""},
        {bmp(), "\"a\xC3\xA9\"", "{\"a\",{0,0,0,233}}"},
        {oid(), "{1 2 840}", "{ 1 2 840 }"},
        {oid(Store::Linked), "{1 2 840}", "{ 1 2 840 }"},
        {relative_oid(), "{8571 3}", "{ 8571 3 }"},
        {utc_time(), "\"200229101500+0100\"", "\"200229101500+0100\""},
        {generalized_time(), "\"20200229101500.005Z\"", "\"20200229101500.005Z\""},
        {octets(Store::Linked), "'41'H", "none"},
        {sequence("", {}), "{}", "none"},
    };
    for (const auto& [type, value, text] : kCases) EXPECT_EQ(display_text(type, value), text) << value;
}

// The mantissa is a whole number without trailing zeros, and the exponent makes up for it:
// "+2.50E+03" is 250 times ten to the 1, hence 25E2. A value stored as text keeps its digits even
// where a double couldn't hold them, as the one with 21 digits shows.
TEST(DisplayText, OfARealIsAPowerOfTen) {
    const struct {
        Type type;
        const char* value;
        const char* text;
    } kCases[] = {
        {real(), "1.5", "15E-1"},
        {real(), "-0", "0"},
        {real(), "0.1", "1E-1"},
        {real().width(4), "0.1", "1E-1"},
        {real(), "PLUS-INFINITY", "1797693134862316E293"},
        {real(), "NOT-A-NUMBER", "none"},
        {real(Store::Text), "\"1500\"", "15E2"},
        {real(Store::Text), "\"1500E2\"", "15E4"},
        {real(Store::Text), "\"+2.50E+03\"", "25E2"},
        {real(Store::Text), "\"-0.05\"", "-5E-2"},
        {real(Store::Text), "\"0.0\"", "0E0"},
        {real(Store::Text), "\"0\"", "0"},
        {real(Store::Text), "\"12345678901234567890.5\"", "123456789012345678905E-1"},
        {real(Store::Text), "\"MINUS_INFINITY\"", "MINUS-INFINITY"},
        {real(Store::Text), "\" 1,5E1\"", "15E0"},
        {real(Store::Text), "\"1.5, next\"", "15E-1"},
        {real(Store::Text), "\"1.5 E2\"", "15E1"},
        {real(Store::Text), "\"- 1.5E - 2 \"", "-15E-3"},
        {real(Store::Text), "\"1.5x\"", "none"},
        {real(Store::Text), "\"{1.5}\"", "none"},
        {real(Store::Mixed), "\"1.5\"", "15E-1"},
    };
    // In text, blanks may stand between the parts. A comma before a digit is a decimal mark ("
    // 1,5E1" gives 15E0), while in "1.5, next" it ends the number. Other characters after the
    // number make the text unreadable and give "none".
    for (const auto& [type, value, text] : kCases) EXPECT_EQ(display_text(type, value), text) << value;

    const Type type = real();
    // This world links nothing, unlike the one in display_text, so the general function has no
    // text for a REAL.
    TestWorld world({type});
    auto* const record = const_cast<TypeRecord*>(&world.type(type).record());
    void* const value = world.make(type, "-1.5");
    EXPECT_EQ(GetDisplayValueOfSimpleType(world, record, value), nullptr) << "no REAL code is linked";
    // The function for floating-point types does work without linked REAL code, and with this flag
    // it writes the three parts out: -1.5 is -15 times ten to the -1.
    zeqSetCompatibilityFlags(world, 0x100);
    EXPECT_EQ(take_text(world, GetDisplayValueOfFloatType(world, record, value)),
              "{mantissa -15, base 10, exponent -1}");
}

// ---- functions of the application

// A name with user function 1 for showing values.
Type shown(const Type& type) {
    // The escape \x01 ends because S is no hex digit. A name starting with A to F or a digit would
    // be swallowed by it and change the function number.
    return type.named("\x10\x40\x01Shown");
}

// The text is null for values without a display text. It is printed but not freed here.
void show(ZeqGlobal* world, char* text) {
    // The table holds untyped entries, so the cast must name the routine's real signature; calling
    // through another type is undefined.
    const auto indent = reinterpret_cast<int (*)(ZeqGlobal*, int)>(zeqprint_redifined[0]);
    indent(world, 0);
    zeqPrint(world, "<%s>", text ? text : "none");
}

// The number in the type's name is the index in this table, so entry 0 is empty and show comes
// second.
UserFunctionTable functions[] = {nullptr, reinterpret_cast<UserFunctionTable>(show)};

void link_functions(ZeqGlobal* world) {
    zeqInitPrintFunctions(world, functions);
}

TEST(DisplayFunction, ShowsValuesOfItsTypeInTheirPlace) {
    const Type rec = sequence("Rec", {{"a", shown(octets())},
                                      {"b", shown(octets().pointer())},
                                      {"c", shown(sequence_of(null()))},
                                      {"d", null()}});
    TestWorld world({rec}, {.links = {link_functions}});
    void* const value = world.make(rec, "{a '41'H, c {}, d NULL}");
    const auto print = [&] { return printed(world, [&] { EXPECT_EQ(zeqPrintPDU(world, 1, value), 0); }); };
    EXPECT_EQ(print(),
              "value Rec ::= \n{\n  a \n    <'41'H>,\n  b \n    <none>,\n  c \n    <none>,\n  d NULL\n}\n");
    // The flag turns the application's functions off, so the same value is printed in the usual
    // notation, where the missing b shows as NULL. It stays set in the table, so the other print
    // has to come first.
    static_cast<ControlTable*>(world.table())->flags |= 0x0002;
    EXPECT_EQ(print(),
              "value Rec ::= \n{\n  a '41'H,\n  b <<<<<<NULL>>>>>>,\n  c \n  {\n  },\n  d NULL\n}\n");
}

TEST(DisplayFunction, LeavesNoTextBehindWhenMemoryRunsOut) {
    const Type type = shown(octets());
    TestWorld world({type}, {.links = {link_functions}});
    // The 20000 digits make a display text of 20003 characters with its quotes and the H.
    void* const value = world.make(type, "'" + std::string(20000, '4') + "'H");
    const std::string text = printed(world, [&] {
        world.fail_allocation(2);  // the text is there, a copy has no room
        EXPECT_EQ(zeqPrintPDU(world, 1, value), 8);
        // Ends the failures while still inside the callback, so that collecting the printed text
        // afterwards can allocate.
        world.fail_allocation(0);
    });
    EXPECT_EQ(text, "value Shown ::= ");
}

TEST(PrintingRoutines, AreThereForTheApplication) {
    TestWorld world({integer()});
    // The signature for the cast is deduced from the arguments, so their types must match the
    // routine's exactly. That is why the length is written as uint64_t{3} and not as a plain 3.
    const auto call = [&]<class... Arguments>(unsigned i, Arguments... arguments) {
        return printed(world, [&] {
            reinterpret_cast<void (*)(ZeqGlobal*, Arguments...)>(zeqprint_redifined[i])(world, arguments...);
        });
    };
    const uint8_t octets[] = {1, 2, 0xAB};
    const uint16_t arcs[] = {1, 2, 840};
    const TimeStruct time{2020, 2, 29, 10, 15, 0, 7, -90, 0};
    // The narrow line cuts the octets short, so AB is replaced by dots, but it doesn't touch the
    // object identifier or the times.
    world->lineWidth = 5;
    EXPECT_EQ(call(5, "<", octets, uint64_t{3}, ">"), "<0102 ...>");
    EXPECT_EQ(call(6, arcs, 3, 2), "{ 1 2 840 }");
    // The offset is in minutes, so -90 is written as -0130. The 7 is thousandths of a second:
    // entry 7 of the table prints them as .007 and entry 8 leaves them out.
    EXPECT_EQ(call(7, &time), "\"20200229101500.007-0130\"");
    EXPECT_EQ(call(8, &time), "\"20200229101500-0130\"");

    uint8_t bigEndian[4];
    const uint32_t number = 0x01020304;
    // This routine takes no world and prints nothing, so it can't go through call. It writes the
    // number with its highest octet first, whatever order the machine keeps it in.
    reinterpret_cast<void (*)(uint8_t*, const void*, unsigned)>(zeqprint_redifined[4])(bigEndian, &number, 4);
    EXPECT_EQ(to_hex(bigEndian), "01 02 03 04");
}

}  // namespace
}  // namespace qorvun::test
