// Values without parts: what contents octets mean, and which are refused.
#include "ber/decode_cases.h"
#include "support/floating_point_traps.h"

namespace qorvun::test {
namespace {

// Decodes single values from their contents octets and expects the printed value or an error code.
// Rows may add encoding rules and flags, so the same octets can pass in one row and fail in
// another. The width or store of a type also decides what fits.
TEST(BerDecodeValues, Integers) {
    const Type number = integer().width(8), natural = integer(Store::Unsigned).width(8),
               small = integer().width(1);
    // Contents are refused when their first nine bits are equal, so 00 7F and FF 80 fail while 00
    // 80 and FF 7F pass; ZEQ_RELAXED lifts this for ZEQ_BER but not for ZEQ_DER. After D0023E
    // stands the octet count for the 9-octet row, but the value itself where 128 misses a 1-octet
    // store. Unsigned storage refuses 80 because it is negative.
    expect_decoded({
        {number, "02 01 05", "5"},
        {number, "02 02 00 80", "128"},
        {number, "02 02 FF 7F", "-129"},
        {number, "02 08 80 00 00 00 00 00 00 00", "-9223372036854775808"},
        {number, "02 00", "D0037E"},
        {number, "02 02 00 7F", "D0022E"},
        {number, "02 02 FF 80", "D0022E"},
        {number, "02 04 00 00 00 05", "5", ZEQ_BER, ZEQ_RELAXED},
        {number, "02 04 00 00 00 05", "D0022E", ZEQ_DER, ZEQ_RELAXED},
        {number, "02 09 01 00 00 00 00 00 00 00 00", "D0023E: Integer or enumerated value too long: 9"},
        {number, "22 03 02 01 05", "D0053S"},
        {small, "02 02 00 80", "D0023E: Integer or enumerated value too long: 128"},
        {natural, "02 09 00 FF FF FF FF FF FF FF FF", "18446744073709551615"},
        {natural, "02 01 80", "D0076S"},
        {integer(Store::Huge), "02 0A 01 00 00 00 00 00 00 00 00 00", "4722366482869645213696"},
        {integer(Store::Huge), "02 02 00 05", "D0022E"},
        {enumerated({{"red", 0}, {"green", 1}}), "0A 01 01", "green"},
    });
}

TEST(BerDecodeValues, BooleanAndNull) {
    // A nonzero octet other than FF reads as TRUE, with ZEQ_DER as well.
    expect_decoded({
        {boolean(), "01 01 FF", "TRUE"},
        {boolean(), "01 01 01", "TRUE", ZEQ_DER},
        {boolean(), "01 01 00", "FALSE"},
        {boolean(), "01 02 FF FF", "D0037E"},
        {null(), "05 00", "NULL"},
        {null(), "05 01 00", "D0037E"},
    });
}

TEST(BerDecodeValues, ObjectIdentifiers) {
    // 81 34 is 1 * 128 + 52 = 180, and 180 - 80 leaves 100 after the first arc 2. 86 48 is 6 * 128
    // + 72 = 840.
    for (const Type& form : every_form(oid()))
        expect_decoded({
            {form, "06 03 81 34 03", "{2 100 3}"},
            {form, "06 03 2A 86 48", "{1 2 840}"},
            {form, "06 00", "D0037E"},
        });
    // The size counts arcs, not octets: 2A 03 04 is three octets but four arcs.
    for (const Store store : {Store::Inline, Store::Pointer, Store::Linked})
        expect_decoded({
            {oid(store).size(0, 3), "06 02 2A 03", "{1 2 3}"},
            {oid(store).size(0, 3), "06 03 2A 03 04",
             "D0063S: Size constraint violated, length of value = 4"},
        });
    // 83, eight FF and 7F carry 2 + 9 * 7 = 65 bits, one more than width 8 holds.
    expect_decoded({
        {oid(Store::Pointer), "06 02 2A 86", "D0037E"},  // the last subidentifier is cut
        {oid(Store::Pointer), "06 02 80 01", "D0024E"},
        {oid(Store::Pointer), "06 03 2A 80 01", "{1 2 1}", ZEQ_BER, ZEQ_RELAXED},
        {oid(Store::Pointer).width(1), "06 03 2A 86 48", "D0025E: Sub-identifier too long: 840"},
        {oid(Store::Pointer).width(8), "06 0B 2A 83 FF FF FF FF FF FF FF FF 7F", "D0025E"},
        {relative_oid(), "0D 04 C2 7B 03 02", "{8571 3 2}"},
        {oid(), "26 03 06 01 2A", "D0137E"},
    });
}

// X.690 8.5 and 11.3
TEST(BerDecodeValues, Reals) {
    const Type number = real(), single = real().width(4), text = real(Store::Text),
               mixed = real(Store::Mixed);
    const FloatingPointTraps traps;
    // AC means base 16 with a factor of 2^3, so exponent 1 gives 16 * 8 = 128. The exponent 00 08
    // is refused because 08 alone would do. With exponent 03 C0 = 960, the mantissa 2^64 - 1
    // rounds to 2^64, and the product 2^1024 exceeds a double. Text storage keeps 1.50 as written,
    // yet still refuses exponents that are too large.
    expect_decoded({
        {number, "09 00", "0"},
        {number, "09 03 80 00 01", "1"},
        {number, "09 03 80 FF 01", "0.5"},
        {number, "09 03 C0 00 03", "-3"},
        {number, "09 03 90 02 01", "64"},   // base 8
        {number, "09 03 AC 01 01", "128"},  // base 16, scaled by 2^3
        {number, "09 05 83 02 00 08 01", "D0020E"},
        {number, "09 04 80 00 00 01", "1"},
        {number, "09 0A 80 00 01 00 00 00 00 00 00 10", "72057594037927952"},
        {number, "09 0C 80 00 80 00 00 00 00 00 00 00 00 01", "6.044629098073146e+23"},
        {number, "09 01 40", "PLUS-INFINITY"},
        {number, "09 01 43", "-0"},
        {number, "09 05 03 31 2E 45 32", "100"},
        {number, "09 04 03 31 2E 35", "D0042E"},  // the text is of another form
        {number, "09 03 B0 00 01", "D0044E"},
        {number, "09 04 81 07 D0 01", "D0099E"},                       // 2^2000
        {number, "09 0B 81 03 C0 FF FF FF FF FF FF FF FF", "D0099E"},  // rounds up to 2^1024
        {number, "09 02 80 00", "0"},
        {number, "09 01 80", "D0037E"},
        {single, "09 04 81 00 C8 01", "D0099E"},  // 2^200
        {single, "09 04 C1 07 D0 01", "D0099E"},
        {text.pointer(), "09 07 83 04 7F FF FF FF 01", "D0099E"},
        {text, "09 03 80 FF 01", "0.5"},
        {text, "09 05 02 31 2E 35 30", "1.50"},
        {text, "09 18 03 31 2E 45 39 39 39 39 39 39 39 39 39 39 39 39 39 39 39 39 39 39 39 39", "D0021E"},
        {mixed, "09 03 80 FF 01", "0.5"},
        {mixed, "09 05 02 31 2E 35 30", "1.50"},
    });
}

TEST(BerDecodeValues, Times) {
    const Type generalized = generalized_time(), utc = utc_time(), date = iso_time(31);
    // A generalized time without Z passes under ZEQ_BER but not under ZEQ_DER. The UTC time
    // 2401011200Z has no seconds and is printed with 00 for them. The contents of a duration leave
    // out the leading P: 31 59 is 1Y, printed as P1Y. Its zero part in 0Y1M is refused under
    // ZEQ_DER.
    expect_decoded({
        {generalized, "18 11 32 30 32 34 30 31 30 31 31 32 30 30 30 30 2E 35 5A", "\"20240101120000.5Z\""},
        {generalized, "18 0E 32 30 32 34 30 31 30 31 31 32 30 30 30 30", "\"20240101120000\""},
        {generalized, "18 0E 32 30 32 34 30 31 30 31 31 32 30 30 30 30", "D0013S", ZEQ_DER},
        {generalized, "18 0F 32 30 32 34 31 33 30 31 31 32 30 30 30 30 5A",
         "D0012S: Out-of-range value in time type. Month = 13"},
        {generalized, "18 10 32 30 32 34 30 31 30 31 31 32 30 30 30 30 5A 00", "D0037E"},
        {utc, "17 0A 32 34 30 31 30 31 31 32 30 30", "D0037E"},  // without a zone
        {utc, "17 0B 32 34 30 31 30 31 31 32 30 30 5A", "\"240101120000Z\""},
        {date, "1F 1F 08 32 30 32 34 30 31 33 31", "\"2024-01-31\""},
        {date, "1F 1F 07 32 30 32 34 30 31 33", "D0012S"},
        {iso_time(34), "1F 22 02 31 59", "\"P1Y\""},
        {iso_time(34), "1F 22 04 30 59 31 4D", "\"P0Y1M\""},
        {iso_time(34), "1F 22 04 30 59 31 4D", "D0330E", ZEQ_DER},
    });
}

}  // namespace
}  // namespace qorvun::test
