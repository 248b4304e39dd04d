// What generated code builds values from. Each must be a value of its type, which zeqFreePDU releases.
#include <gtest/gtest.h>

#include "qorvun/api.h"
#include "qorvun/link.h"
#include "qorvun/values.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

TEST(ValueBuilders, MakeValuesThatAReleaseTakesBack) {
    const Type text = octets().named("Text"), natural = integer(Store::Unsigned);
    TestWorld world({text});
    // Bits are taken from the top of each octet: ten bits of 41 FF are 01000001 and 11, and three
    // bits of 41 are 010.
    const uint8_t octet[] = {0x41, 0xFF};
    const uint16_t wide[] = {'a', 0x20AC};
    const uint32_t wider[] = {'b'};
    const int32_t numbers[] = {1, -2};
    // Several builders below take this one value as their source, and what they build is released
    // each time. A result therefore has to own a copy, or the same memory would be freed twice.
    void* const value = world.make(text, "'42'H");

    // The numbers sit at the limits of their widths, where a wrong size or sign would show: an
    // octet of 255 read as signed would be -1. CharStr_new and UnbSeqOf_new get no contents, so
    // their results must already read as an empty string and as zeros. Ptr_copy takes over the
    // integer it is given, and the result doubles as a record whose one member is a pointer.
    const struct {
        Type type;
        void* built;
        const char* expected;
    } kCases[] = {
        {ia5(), zeq__UnbCharString_copy(world, "abcd", 3), "\"abc\""},
        {ia5(), zeq__UnbCharString_copy(world, nullptr, 0), "\"\""},
        {ia5(), zeq__UnbCharString_copy_nullterm(world, "abc"), "\"abc\""},
        {ia5(Store::Terminated), zeq__CharStr_copy(world, "abc"), "\"abc\""},
        {ia5(Store::Terminated), zeq__CharStr_new(world, 3), "\"\""},
        {bmp(), zeq__BmpString_copy(world, wide, 2), "\"a\xE2\x82\xAC\""},
        {universal(), zeq__UnivString_copy(world, wider, 1), "\"b\""},
        {bits(), zeq__UnbBitStr_copy(world, octet, 10), "'0100000111'B"},
        {sequence_of(integer()), zeq__UnbSeqOf_copy(world, numbers, 2, 4), "{1, -2}"},
        {sequence_of(integer()), zeq__UnbSeqOf_new(world, 2, 4, 1), "{0, 0}"},
        {containing(text), zeq__OctStrCC_copy_encoded(world, octet, 1), "'41'H"},
        {containing(text, 0, bits()), zeq__BitStrCC_copy_encoded(world, octet, 3), "'010'B"},
        {containing(text), zeq__CC_copy_decoded(world, value, 1), "CONTAINING '42'H"},
        {open_type(), zeq__OpenType_copy_encoded(world, octet, 1, 32), "'41'H"},
        {open_type(), zeq__OpenType_copy_decoded(world, value, 1, 32), "Text : '42'H"},
        {integer().width(1), zeq__Char_copy(world, INT8_MIN), "-128"},
        {integer().width(2), zeq__Short_copy(world, INT16_MIN), "-32768"},
        {integer(), zeq__Int_copy(world, -5), "-5"},
        {integer().width(8), zeq__Long_copy(world, -5'000'000'000), "-5000000000"},
        {integer().width(8), zeq__LongLong_copy(world, INT64_MIN), "-9223372036854775808"},
        {natural.width(1), zeq__UChar_copy(world, UINT8_MAX), "255"},
        {natural.width(2), zeq__UShort_copy(world, UINT16_MAX), "65535"},
        {natural, zeq__UInt_copy(world, UINT32_MAX), "4294967295"},
        {natural.width(8), zeq__ULong_copy(world, 5'000'000'000), "5000000000"},
        {natural.width(8), zeq__ULongLong_copy(world, UINT64_MAX), "18446744073709551615"},
        {sequence("Rec", {{"p", integer().pointer()}}), zeq__Ptr_copy(world, zeq__Int_copy(world, 7)),
         "{p 7}"},
        {real().width(4), zeq__Float_copy(world, -2.5F), "-2.5"},
        {boolean(), zeq__Bool_copy(world, 1), "TRUE"},
        {real(), zeq__Double_copy(world, 1.5), "1.5"},
        {utc_time(), zeq__UTCTime_copy_nullterm(world, "2001011030Z"), "\"200101103000Z\""},
    };
    for (const auto& [type, built, expected] : kCases) {
        SCOPED_TRACE(expected);
        ASSERT_NE(built, nullptr);
        // A second world prints and releases what the first one built, so a value may not depend
        // on its builder's world. Text comes first in both, which makes PDU number 1 mean the same
        // type in each.
        TestWorld other({text, type});
        EXPECT_EQ(other.text_of(type, built), expected);
        other.release(type, built);
    }
}

TEST(ValueBuilders, PutPartsWhereAPackedOpenTypeHasThem) {
    const Type text = octets();
    TestWorld world({text});
    void* const value = world.make(text, "'42'H");
    // The PDU number takes the largest power of two that fits into the width: 3 gives 2 octets and
    // 7 gives 4. It is read back with that size.
    for (const auto& [width, expected] : {std::pair{1, 1}, {3, 2}, {7, 4}, {8, 8}}) {
        auto* const holder =
            static_cast<uint8_t*>(zeq__NewOpenType_copy_decoded(world, value, 1, 40, width, 32));
        ASSERT_NE(holder, nullptr);
        EXPECT_EQ(zeq_get_int(holder, static_cast<unsigned>(expected)), 1);
        // The holder is plain memory without a Type, so its parts are freed by hand. The value at
        // offset 32 goes first, because its address can't be read once the holder is gone.
        world.release(text, load<void*>(holder + 32));
        zeqFreeMemory(world, holder);
    }
    auto* const holder = static_cast<uint8_t*>(zeq__NewOpenType_copy_encoded(world, "A", 1, 40, 8));
    // This copies length and address out of the holder, so the octets can still be compared and
    // freed on their own.
    const auto encoding = load<DataBuffer>(holder + 8);
    EXPECT_EQ(to_hex(encoding), "41");
    zeqFreeMemory(world, encoding.value);
    zeqFreeMemory(world, holder);
}

TEST(ValueBuilders, KeepMillisecondsAndZone) {
    TestWorld world({integer()});
    // The fraction is cut here: .0009 is 0.9 milliseconds and gives 0. An offset of +0000 sets
    // utc, while a text without a zone leaves both utc and difference at 0, which marks local
    // time.
    const struct {
        const char* text;
        int millisecond, difference, utc;
    } kCases[] = {
        {"20200101103015.5Z", 500, 0, 1}, {"20200101103015.12345+0130", 123, 90, 0},
        {"20200101103015.0009", 0, 0, 0}, {"20200101103015+0000", 0, 0, 1},
        {"20200101103015+0001", 0, 1, 0},
    };
    for (const auto& [text, millisecond, difference, utc] : kCases) {
        SCOPED_TRACE(text);
        TimeStruct time;
        // The caller provides the structure and it starts uninitialised, so its fields may be read
        // only after a result of 0.
        ASSERT_EQ(zeq__GeneralizedTime_setv_nullterm(world, &time, text), 0);
        EXPECT_EQ(time.year, 2020);
        EXPECT_EQ(time.second, 15);
        EXPECT_EQ(time.millisecond, millisecond);
        EXPECT_EQ(time.difference, difference);
        EXPECT_EQ(time.utc, utc);
    }
    TimeStruct time;
    // Year and month alone are no UTCTime; the setter has no pointer to return as null and answers
    // with an error code.
    EXPECT_EQ(zeq__UTCTime_setv_nullterm(world, &time, "2013"), 12);
}

// Nothing stays allocated; the world looks after that.
TEST(ValueBuilders, GiveNothingForBadArgumentsOrWithoutMemory) {
    const Type text = octets();
    TestWorld world({text});
    void* const value = world.make(text, "'42'H");
    EXPECT_EQ(zeq__UnbBitStr_copy(world, nullptr, 1), nullptr);
    EXPECT_EQ(zeq__CharStr_copy(world, nullptr), nullptr);
    // Three elements of 2^63 octets need more than 64 bits; the product would wrap to 2^63, so it
    // can't be trusted as a size.
    EXPECT_EQ(zeq__UnbSeqOf_new(world, 3, uint64_t{1} << 63, 1), nullptr);
    // This world has a single type, so there is no PDU number 2 to copy the value by.
    EXPECT_EQ(zeq__CC_copy_decoded(world, value, 2), nullptr);
    EXPECT_EQ(zeq__OpenType_copy_decoded(world, value, 1, 24), nullptr);
    // Offset 32 in a holder of 40 octets leaves 8, too few for a length and an address on a 64-bit
    // platform.
    EXPECT_EQ(zeq__NewOpenType_copy_encoded(world, "A", 1, 40, 32), nullptr);
    EXPECT_EQ(zeq__GeneralizedTime_copy_nullterm(world, "bad"), nullptr);
    // Both builders need at least two allocations. If the second one fails, the first must be
    // given back before null is returned. The failure is set again before each call.
    for (const uint64_t k : {1, 2}) {
        world.fail_allocation(k);
        EXPECT_EQ(zeq__UnbCharString_copy(world, "abc", 3), nullptr);
        world.fail_allocation(k);
        EXPECT_EQ(zeq__CC_copy_decoded(world, value, 1), nullptr);
    }
}

}  // namespace
}  // namespace qorvun::test
