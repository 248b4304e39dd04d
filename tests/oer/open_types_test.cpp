/*
 * Checks values whose type is found through another field, and values held encoded inside an octet
 * or bit string. A code field picks the type from an object set, so decoding happens at once when
 * the code comes first and has to wait when it comes later. The outer length bounds the contents
 * in both cases, and flags decide whether octets left over are tolerated and whether contents are
 * decoded at all. The types that may be picked are listed in the world beside the type under test.
 */
#include "oer/cases.h"
#include "support/printed.h"

namespace qorvun::test {
namespace {

const Type kNothing = null().named("Nothing");
const Type kPair = sequence("Pair", {{"n", null()}, {"b", boolean()}});
const Type kText = visible(Store::Terminated).pointer().named("Text");
// Codes 1 to 3 select a type by the "code" field beside the value. Code 4, used below, matches no
// object, so its contents stay as hex.
const Type kOpen = open_type().selected_by(
    {object_set(object_class({{"code", integer(0, 255), unique}, {"type", type_field()}}),
                {"{code 1, type Nothing}", "{code 2, type Pair}", "{code 3, type Text}"}, true),
     "type", "code", "code"});

TEST(OerOpenTypes, DecodedAtOnceOrAtTheEnd) {
    // The NULL in Pair adds no octets, leaving only the boolean. The text shows nested lengths:
    // 200 characters need 81 C8 in front, which makes 202 octets and an outer length of 81 CA.
    const struct {
        std::string code, value, encoding;
    } cases[] = {
        {"1", "Nothing : NULL", "01 00"},
        {"2", "Pair : {n NULL, b TRUE}", "01 FF"},
        {"3", "Text : \"" + times(200, "a") + "\"", "81 CA 81 C8" + times(200, " 61")},
        {"4", "'55'H", "01 55"},
    };
    for (const Type& open : every_form(kOpen)) {
        const Type first = sequence("First", {{"code", integer(0, 255)}, {"value", open}});
        const Type last = sequence("Last", {{"value", open}, {"code", integer(0, 255)}});
        // When the value comes before its code, its type is unknown as its octets are read, so it
        // can be decoded only after the code.
        for (const bool waits : {false, true}) {
            const Type& type = waits ? last : first;
            OerWorld world({type, kNothing, kPair, kText}, ZEQ_COER, AUTOMATIC_ENCDEC | kStrict);
            for (const auto& c : cases) {
                const std::string value = waits ? "{value " + c.value + ", code " + c.code + "}"
                                                : "{code " + c.code + ", value " + c.value + "}";
                // The code is pasted in as one hex octet after a 0, which works only while codes
                // are single digits.
                const std::string encoding =
                    waits ? c.encoding + " 0" + c.code : "0" + c.code + " " + c.encoding;
                EXPECT_EQ(world.encode(type, value), encoding) << open.form();
                EXPECT_EQ(world.decode(type, encoding), value) << open.form();
                expect_lack_of_memory_survived(world, type, value);
            }
        }
    }
}

TEST(OerOpenTypes, ContentsMustFillTheirLength) {
    const Type type = sequence("First", {{"code", integer(0, 255)}, {"value", kOpen}, {"after", boolean()}});
    OerWorld world({type, kNothing, kPair, kText}, ZEQ_OER, AUTOMATIC_ENCDEC);
    // The field is left by its length, not by where Pair ended: FF is the boolean, 55 is skipped
    // and 00 is "after".
    EXPECT_EQ(world.decode(type, "02 02 FF 55 00"), "{code 2, value Pair : {n NULL, b TRUE}, after FALSE}");
    // With length 0 the boolean is missing, and the decoder must not borrow the FF that belongs to
    // "after".
    EXPECT_EQ(world.brief(world.decode(type, "02 00 FF")), "0037E");
    zeqSetFlags(world, AUTOMATIC_ENCDEC | kStrict);
    EXPECT_EQ(world.brief(world.decode(type, "02 02 FF 55 00")), "0037E");
    EXPECT_EQ(world.decode(type, "01 00 FF"), "{code 1, value Nothing : NULL, after TRUE}");

    // Without AUTOMATIC_ENCDEC the contents pass through as octets, so relaying works but a
    // decoded value cannot be encoded.
    zeqSetFlags(world, 0);
    EXPECT_EQ(world.relayed(type, "01 00 FF"), "01 00 FF");
    EXPECT_EQ(world.brief(world.encode(type, "{code 1, value Nothing : NULL, after TRUE}")), "0141E");
}

TEST(OerOpenTypes, ValueWithoutItsParts) {
    OerWorld world({open_type(), kPair});
    uint8_t decoded[8] = {};
    // Flags are set anew on each call so that none carry over, and the five characters after the
    // first of the message are the error code.
    const auto refusal = [&](OpenTypeValue value, uint32_t flags) {
        DataBuffer output{};
        zeqSetFlags(world, flags);
        return zeqEncode(world, 1, &value, &output) ? world.message().substr(1, 5) : "accepted";
    };
    EXPECT_EQ(refusal({0, 3, nullptr, nullptr}, 0), "0011S");
    EXPECT_EQ(refusal({0, 0, nullptr, decoded}, 0), "0090E");
    EXPECT_EQ(refusal({0, 0, nullptr, decoded}, AUTOMATIC_ENCDEC), "0142E");
    // The world lists two types, so 9 names none of them.
    EXPECT_EQ(refusal({9, 0, nullptr, decoded}, AUTOMATIC_ENCDEC), "0003S");
}

TEST(OerOpenTypes, TraceShowsWhatTheyHold) {
    // "waits" precedes the code and "known" follows it, so one message shows both orders.
    const Type type = sequence("T", {{"waits", kOpen},
                                     {"code", integer(0, 255)},
                                     {"known", kOpen},
                                     {"own", containing(integer(), ZEQ_COER)},
                                     {"date", iso_time(31, 7)}});
    OerWorld world({type, kNothing, kPair, kText}, ZEQ_OER, AUTOMATIC_ENCDEC | DEBUGPDU);
    // The first open value is traced as the raw octet 0x00, and its Pair is printed after T, once
    // code 2 is known. The fields take 2, 1, 2, 3 and 5 octets, which gives the total of 13.
    EXPECT_EQ(printed(world, [&] { world.decode(type, "01 00 02 01 FF 02 01 06 02 07 E8 03 01"); }),
              R"(T SEQUENCE
  waits OpenType [length = 1]
    0x00
  code INTEGER [length = 1]
    2
  known Pair SEQUENCE
    n NULL [length = 0]
      NULL
    b BOOLEAN [length = 1]
      TRUE
  own Contents Constraint
    INTEGER [length = 1]
      6
  date DATE [length = 5]
    "2024-03-01"
Pair SEQUENCE
  n NULL [length = 0]
    NULL
  b BOOLEAN [length = 1]
    FALSE
Total encoded length = 13
)");
}

TEST(OerContained, UnderTheRulesInForceOrItsOwn) {
    // The outer length covers the whole inner encoding, so 5 becomes 02 01 05. A bit string of
    // variable size adds an octet for unused bits, and a fixed size drops the outer length. With
    // 127 characters the inner encoding is 128 octets long, which pushes the outer length to 81
    // 80.
    expect_in_every_form({
        {containing(integer()), "CONTAINING 5", "02 01 05"},
        {containing(integer(), kNone, bits()), "CONTAINING 5", "03 00 01 05"},
        {containing(null()), "CONTAINING NULL", "00"},
        {containing(null(), kNone, bits()), "CONTAINING NULL", "01 00"},
        {containing(integer(), kNone, octets().size(2)), "CONTAINING 5", "01 05"},
        {containing(integer(), kNone, bits().size(0, 16)), "CONTAINING 5", "03 00 01 05"},
        {containing(kText), "CONTAINING \"" + times(127, "a") + "\"", "81 80 7F" + times(127, " 61")},
        {containing(integer(), ZEQ_BER), "CONTAINING 5", "03 02 01 05"},
        {containing(integer(), ZEQ_BER, bits()), "CONTAINING 5", "04 00 02 01 05"},
        {containing(null(), ZEQ_OER), "CONTAINING NULL", "00"},
    });
    // Hex text stands for contents already encoded and goes out as it is. Size limits apply to the
    // encoded contents: 01 05 is 16 bits, one over the limit of 15. Empty contents cannot be BER,
    // which needs at least a tag and a length.
    expect_encoded({
        {containing(integer()), "'0105'H", "02 01 05"},
        {containing(integer(), kNone, bits().size(0, 15)), "CONTAINING 5", "0016S"},
        {containing(integer(), kNone, octets().size(3)), "CONTAINING 5", "0063S"},
        {containing(integer(), ZEQ_BER), "''H", "0260E"},
    });
    // The last row claims 0x20000002 octets. Less the one for unused bits, that is 2^32 + 8 bits,
    // which would wrap to 8 and slip under the limit of 15 in 32-bit arithmetic.
    expect_decoded({
        {containing(integer()), "01 01 05", "0355S"},
        {containing(integer()), "03 01 05 55", "CONTAINING 5"},
        {containing(integer()), "03 01 05 55", "0355S", ZEQ_OER, kStrict},
        {containing(integer(), kNone, bits().size(0, 15)), "03 00 01 05", "0016S"},
        {containing(integer(), kNone, bits().size(0, 15)), "84 20 00 00 02 00 01", "0016S"},
    });
}

TEST(OerContained, InsideOfBerAndKeptEncoded) {
    const Type own = containing(integer(), ZEQ_COER), usual = containing(integer(), kNone, bits());
    OerWorld world({own, usual}, ZEQ_BER, DEFINITE);
    // The outer 04 02 is the BER tag and length, while 01 05 inside keeps the type's own COER,
    // whatever rules the world uses.
    EXPECT_EQ(world.encode(own, "CONTAINING 5"), "04 02 01 05");
    EXPECT_EQ(world.decode(own, "04 02 01 05"), "CONTAINING 5");

    world.use(ZEQ_OER);
    // With this flag set the contents are not decoded: the value comes back as '0105'H and can
    // still be relayed unchanged.
    zeqSetInternalFlags(world, 0x20);
    EXPECT_EQ(world.decode(own, "02 01 05"), "'0105'H");
    EXPECT_EQ(world.relayed(usual, "03 00 01 05"), "03 00 01 05");
}

}  // namespace
}  // namespace qorvun::test
