// What goes out under BER, DER and CER, octet by octet.
#include <gtest/gtest.h>

#include "qorvun/link.h"
#include "support/printed.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// Builds values from text notation, encodes them and compares the result with hex octets or with
// the failure's message. Most checks go through encoding_of, which answers with either in one
// string, so a single comparison covers both outcomes. The Case rows feed it fixed inputs, while
// later tests damage a value in memory, cut pieces out of long encodings or hand zeqEncode a
// buffer of their own. Rules and flags live in the TestWorld, and each test makes its own.
const std::vector<Link> kLinks = {zeqLinkBer, zeqLinkDer, zeqLinkCer, zeqLinkBerReal};

// The encoding, or the message of the failure.
std::string encoding_of(TestWorld& world, const Type& type, void* value, EncodingRules rules,
                        uint64_t flags = 0) {
    // The rules stay set in the world after the return; EncodingLength relies on this for its own
    // calls of the library.
    world->encodingRules = rules;
    zeqSetEncodingFlags(world, flags);
    // An empty buffer leaves the allocation to the encoder, so the octets go back through
    // zeqFreeBuf once they are copied to text.
    DataBuffer out{};
    if (zeqEncode(world, world.pdu(type), value, &out) != 0) return world.message();
    const std::string octets = to_hex(out);
    zeqFreeBuf(world, out.value);
    return octets;
}

struct Case {
    const char* what;
    Type type;
    const char* value;
    const char* octets;
    EncodingRules rules = ZEQ_DER;
    uint64_t flags = 0;
};

void PrintTo(const Case& c, std::ostream* out) {
    *out << c.what;
}

class Encoding : public testing::TestWithParam<Case> {};

TEST_P(Encoding, HasTheseOctets) {
    const Case& c = GetParam();
    TestWorld world({c.type}, {.links = kLinks});
    EXPECT_EQ(encoding_of(world, c.type, world.make(c.type, c.value), c.rules, c.flags), c.octets);
}

// 128 needs a leading 00, as 80 alone is -128. The first two arcs of an OID share one number: 2 *
// 40 + 100 = 180 = 1 * 128 + 52, hence 81 34. A relative OID has no such pair: 8571 = 66 * 128 +
// 123 gives C2 7B. 0.5 is 1 * 2^-1, so its exponent octet is FF. DER rewrites the text 1.50 as
// 15.E-1, while BER sends its digits as they stand.
INSTANTIATE_TEST_SUITE_P(
    Numbers, Encoding,
    testing::Values(
        Case{"0", integer(), "0", "02 01 00"}, Case{"127", integer(), "127", "02 01 7F"},
        Case{"128", integer(), "128", "02 02 00 80"}, Case{"-128", integer(), "-128", "02 01 80"},
        Case{"-129", integer(), "-129", "02 02 FF 7F"},
        Case{"largest unsigned", integer(Store::Unsigned).width(8), "18446744073709551615",
             "02 09 00 FF FF FF FF FF FF FF FF"},
        Case{"64 of any size, unsigned", integer(Store::Huge).at_least(0), "64", "02 01 40"},
        Case{"TRUE", boolean(), "TRUE", "01 01 FF", ZEQ_BER}, Case{"NULL", null(), "NULL", "05 00"},
        Case{"2 100 3", oid(Store::Inline), "{2 100 3}", "06 03 81 34 03"},
        Case{"2 100 3 as contents", oid(), "{2 100 3}", "06 03 81 34 03"},
        Case{"8571 3 2", relative_oid(), "{8571 3 2}", "0D 04 C2 7B 03 02"},
        Case{"1.0", real(), "1.0", "09 03 80 00 01"}, Case{"0.5", real(), "0.5", "09 03 80 FF 01"},
        Case{"-3", real(), "-3.0", "09 03 C0 00 03"}, Case{"zero", real(), "0", "09 00"},
        Case{"1.50 as text", real(Store::Text), "\"1.50\"", "09 07 03 31 35 2E 45 2D 31"},
        Case{"1.50 as text under BER", real(Store::Text), "\"1.50\"", "09 05 02 31 2E 35 30", ZEQ_BER}));

// Trailing blanks of a fixed field are dropped as padding, but a field of blanks alone keeps one
// of them.
INSTANTIATE_TEST_SUITE_P(
    Texts, Encoding,
    testing::Values(Case{"padding", visible(Store::Fixed).size(3), "\"a  \"", "1A 01 61"},
                    Case{"only padding", visible(Store::Fixed).size(3), "\"   \"", "1A 01 20"}));

// The later call makes the outer tag. 300 = 2 * 128 + 44 is too large for the identifier octet, so
// 7F announces a long tag number and 82 2C follows.
const Type kExplicit = integer().tagged(1).tagged(300, TagClass::Application);

// With INDEFINITE both wrappers end in 00 00, but the primitive INTEGER keeps its length. The
// pieces of the IRI are joined into one primitive string even then. In the last case only the tag
// 04 gives way to 81; the length octets 81 01 go out as the value has them.
INSTANTIATE_TEST_SUITE_P(
    Levels, Encoding,
    testing::Values(Case{"long tag number", kExplicit, "5", "7F 82 2C 05 A1 03 02 01 05"},
                    Case{"indefinite wrappers", kExplicit, "5", "7F 82 2C 80 A1 80 02 01 05 00 00 00 00",
                         ZEQ_BER, INDEFINITE},
                    Case{"implicit", integer().implicit(1), "5", "81 01 05"},
                    Case{"an IRI has no segments", chars(35, Store::Linked), "\"/2\" \"/3\"",
                         "1F 23 04 2F 32 2F 33", ZEQ_BER, INDEFINITE},
                    Case{"implicit, of a value that is encoded already",
                         fixed_open_type(octets()).implicit(1), "'04810141'H", "81 81 01 41"}));

// BER cuts seconds of 00, so 13 characters become 11. DATE loses its hyphens and DURATION its P.
INSTANTIATE_TEST_SUITE_P(Times, Encoding,
                         testing::Values(Case{"UTCTime loses its seconds", utc_time(), "\"491231235900Z\"",
                                              "17 0B 34 39 31 32 33 31 32 33 35 39 5A", ZEQ_BER},
                                         Case{"UTCTime keeps them", utc_time(), "\"491231235900Z\"",
                                              "17 0D 34 39 31 32 33 31 32 33 35 39 30 30 5A"},
                                         Case{"DATE", iso_time(31), "\"2020-01-31\"",
                                              "1F 1F 08 32 30 32 30 30 31 33 31"},
                                         Case{"DURATION", iso_time(34), "\"P1Y\"", "1F 22 02 31 59"}));

const Type kNumbers = sequence_of(integer());

// DER and CER sort the elements of a SET OF by their octets: 02 01 02 precedes 02 02 01 00 because
// the length octet decides. BER keeps the order given. A SET is sorted by tag, so b with [0] goes
// before a with [2] although a is stated first.
INSTANTIATE_TEST_SUITE_P(
    Order, Encoding,
    testing::Values(
        Case{"SET OF under DER", set_of(integer()), "{256, 1, 2}", "31 0A 02 01 01 02 01 02 02 02 01 00"},
        Case{"SET OF two", set_of(integer()), "{2, 1}", "31 06 02 01 01 02 01 02"},
        Case{"SET OF under CER", set_of(integer(), Store::Linked), "{256, 1, 2}",
             "31 80 02 01 01 02 01 02 02 02 01 00 00 00", ZEQ_CER},
        Case{"SET OF under BER", set_of(integer()), "{256, 1, 2}", "31 0A 02 02 01 00 02 01 01 02 01 02",
             ZEQ_BER, DEFINITE},
        Case{"SEQUENCE OF", kNumbers, "{256, 1}", "30 07 02 02 01 00 02 01 01"},
        Case{"SET under DER",
             set("S", {{"a", integer().implicit(2)}, {"b", kNumbers.implicit(0)}}).in_stated_order(),
             "{a 1, b {}}", "31 05 A0 00 82 01 01"},
        Case{"SET under CER", set("S", {{"a", integer().implicit(2)}, {"b", kNumbers.implicit(0)}}),
             "{a 1, b {}}", "31 80 A0 80 00 00 82 01 01 00 00", ZEQ_CER}));

const Type kNamedBits = bits({{"first", 0}, {"second", 1}});
const Type kDefaults = sequence("D", {{"a", integer(), default_("5")}, {"b", boolean()}});

// Zeros at the end mean nothing where bits have names: DER shrinks '0100'B to '01'B with 6 unused
// bits, while BER sends all four bits and counts 4 unused.
INSTANTIATE_TEST_SUITE_P(
    Canonical, Encoding,
    testing::Values(Case{"named bits lose zeros", kNamedBits, "'0100'B", "03 02 06 40"},
                    Case{"no bit left", kNamedBits, "'0000'B", "03 01 00"},
                    Case{"named bits under BER", kNamedBits, "'0100'B", "03 02 04 40", ZEQ_BER},
                    Case{"DEFAULT left out", kDefaults, "{a 5, b TRUE}", "30 03 01 01 FF"},
                    Case{"DEFAULT kept", kDefaults, "{a 5, b TRUE}", "30 06 02 01 05 01 01 FF", ZEQ_BER,
                         DEFINITE}));

// X.690 9.2: CER cuts strings into segments of 1000 contents octets.
TEST(CerSegments, BeginAboveAThousandOctets) {
    const Type string = octets();
    const Type bitString = bits();
    const Type iri = chars(35);
    TestWorld world({string, bitString, iri}, {.links = kLinks});
    // An octet prints as two digits and a blank, so octet n starts at character 3 * n, and size
    // octets take 3 * size - 1 characters without the last blank.
    const auto header = [&](const Type& type, const std::string& value, size_t from, size_t size) {
        return encoding_of(world, type, world.make(type, value), ZEQ_CER).substr(3 * from, 3 * size - 1);
    };
    const auto octetText = [](size_t count) { return "'" + std::string(2 * count, 'A') + "'H"; };
    const auto bitText = [](size_t count) { return "'" + std::string(count, '1') + "'B"; };
    EXPECT_EQ(header(string, octetText(1000), 0, 5), "04 82 03 E8 AA");
    EXPECT_EQ(header(string, octetText(1001), 0, 6), "24 80 04 82 03 E8");
    // Octet 1006 comes after 2 octets of outer header, 4 of segment header and the first segment's
    // 1000 contents octets.
    EXPECT_EQ(header(string, octetText(1001), 1006, 5), "04 01 AA 00 00");
    // The count of unused bits is a contents octet too, which leaves 999 octets, or 7992 bits, for
    // a full segment.
    EXPECT_EQ(header(bitString, bitText(7992), 0, 5), "03 82 03 E8 00");
    EXPECT_EQ(header(bitString, bitText(7993), 0, 7), "23 80 03 82 03 E8 00");
    EXPECT_EQ(header(bitString, bitText(7993), 1006, 6), "03 02 07 80 00 00");
    // An IRI isn't cut: its 1003 characters stay in one primitive string.
    EXPECT_EQ(header(iri, "\"/2/" + std::string(1000, '1') + '"', 0, 7), "1F 23 82 03 EB 2F 32");
}

// X.690 10.3: what this version doesn't know has its place among the components of a SET, too.
TEST(RelayedExtensions, AreOrderedByTag) {
    const Type rec = set("S", {{"a", integer().implicit(3)}, {"b", null().implicit(0)}}).extensible();
    TestWorld world({rec}, {.links = kLinks, .relaySafe = true});
    world.use(ZEQ_DER);
    EXPECT_EQ(world.encode(rec, "{a 1, b NULL, unknown {bits '11'B, encodings {'870107'H, '8200'H}}}"),
              "31 0A 80 00 82 00 83 01 01 87 01 07");
}

// The length query is exact, its result suffices as a buffer, and one octet less doesn't.
TEST(EncodingLength, IsWhatTheCallersBufferNeeds) {
    const Type rec = set(
        "R", {{"a", set_of(octets().implicit(0)).implicit(1)}, {"b", integer().implicit(0), default_("1")}});
    TestWorld world({rec}, {.links = kLinks});
    void* value = world.make(rec, "{a {'0102'H, '01'H, ''H}, b 1}");
    for (const EncodingRules rules : {ZEQ_BER, ZEQ_DER, ZEQ_CER}) {
        SCOPED_TRACE(rules);
        const std::string octets = encoding_of(world, rec, value, rules);
        // n octets print as 3 * n - 1 characters.
        const uint64_t length = (octets.size() + 1) / 3;
        EXPECT_EQ(zeqDetermineEncodingLength(world, 1, value), length);
        std::vector<uint8_t> room(length);
        DataBuffer out{length, room.data()};
        EXPECT_EQ(zeqEncode(world, 1, value, &out), 0);
        EXPECT_EQ(to_hex(out), octets);
        // The length is the room on entry and has to be 0 after the failure.
        out = {length - 1, room.data()};
        EXPECT_EQ(zeqEncode(world, 1, value, &out), 1);
        EXPECT_EQ(world.message(), "E0001S: Output buffer too small; total buffer size: " +
                                       std::to_string(length - 1) + "; check PDU #1.");
        EXPECT_EQ(out.length, 0u);
    }
}

TEST(EncodingErrors, NameTheComponent) {
    const Type rec = sequence(
        "Rec", {{"id", oid(Store::Inline)}, {"pick", choice("Pick", {{"x", integer()}}).implicit(0)}});
    TestWorld world({rec}, {.links = kLinks});
    // NONE leaves the selector at 0, which picks no alternative.
    EXPECT_EQ(encoding_of(world, rec, world.make(rec, "{id {1 2}, pick NONE}"), ZEQ_DER),
              "E0009S: Out-of-range CHOICE selector: 0; check field 'pick' (type: Pick) PDU #1 'Rec'.");
}

TEST(EncodingErrors, RefuseWhatDecodersWould) {
    for (const Store store : {Store::Pointer, Store::Terminated, Store::Linked}) {
        const Type text = utf8(store);
        TestWorld world({text}, {.links = kLinks});
        // 80 can only continue a UTF-8 character, and A doesn't begin one of several octets.
        EXPECT_EQ(encoding_of(world, text, world.make(text, "\"A\x80\""), ZEQ_BER).substr(0, 6), "E0120S");
    }
}

TEST(EncodingErrors, RefuseWhatNoDecoderTakes) {
    const Type deferred = fixed_open_type(integer()).implicit(1), number = integer().named("Number");
    // The first three values end within their own header or contents. In '0285010000000005'H five
    // length octets announce 2^32 contents octets. '040105'H has the tag of an OCTET STRING where
    // an INTEGER is due. 261 encodes as 02 02 01 05, which is four octets where the size allows
    // three.
    const struct {
        Type type;
        std::string value, message;
        EncodingRules rules = ZEQ_BER;
    } cases[] = {
        {deferred, "'02'H", "E0037E"},
        {deferred, "'028201'H", "E0037E"},
        {deferred, "'020205'H", "E0037E"},
        {deferred, "'0285010000000005'H", "E0026S"},
        {fixed_open_type(number).tagged(1), "'040105'H", "E0037E"},
        {any(Store::Linked), "'020105'H'0500'H", "E0037E"},
        {octets().flags(0x0002), "'" + std::string(2002, 'A') + "'H", "E0165S", ZEQ_CER},
        {containing(integer(), ~uint64_t{0}, octets().size(0, 3)), "CONTAINING 261", "E0016S"},
    };
    for (const auto& c : cases) {
        TestWorld world({c.type, number}, {.links = kLinks});
        EXPECT_EQ(encoding_of(world, c.type, world.make(c.type, c.value), c.rules).substr(0, 6), c.message)
            << c.value;
    }

    const Type arcs = oid(Store::Pointer);
    TestWorld world({arcs}, {.links = kLinks});
    const ValueRef value = world.ref(arcs, world.make(arcs, "{1 2 3}"));
    // The pointer of a valid value is cleared in memory; the encoder has to report it rather than
    // follow it.
    store<void*>(value.data(), nullptr);
    EXPECT_EQ(encoding_of(world, arcs, value.place, ZEQ_BER).substr(0, 6), "E0011S");
}

TEST(RealTexts, EndWithTheirPlace) {
    const Type rec =
        sequence("Rec", {{"real", real(Store::Text).capacity(3)}, {"next", octets(Store::Fixed).size(2)}});
    TestWorld world({rec}, {.links = {zeqLinkBer, zeqLinkBerReal}});
    auto* const value = static_cast<uint8_t*>(world.make(rec, "{real \"111\", next '3939'H}"));
    // This overwrites the NUL, so nothing ends the text before next, whose octets are the digits
    // 99. Reading on would put a 39 right behind the last 31.
    value[3] = '1';
    EXPECT_EQ(encoding_of(world, rec, value, ZEQ_BER).find("31 39"), std::string::npos);
    EXPECT_NE(printed(world, [&] { zeqPrintPDU(world, 1, value); }).find("real 1111E0,"), std::string::npos);
}

// What lies behind a string in its parent's record stays there, whatever its count or a lost NUL says.
TEST(EncodingErrors, RefuseStringsLongerThanTheirPlace) {
    for (const Store store : {Store::Inline, Store::Terminated}) {
        const Type rec = sequence("Rec", {{"text", visible(store).size(0, 4)}, {"next", octets()}});
        TestWorld world({rec}, {.links = kLinks});
        auto* const value = static_cast<uint8_t*>(world.make(rec, "{text \"abcd\", next ''H}"));
        // For Inline this raises the count in front from 4 to 5; for Terminated it turns the NUL
        // behind the four characters into 1. Either way the length comes out as 5.
        ++value[store == Store::Inline ? 0 : 4];
        EXPECT_EQ(encoding_of(world, rec, value, ZEQ_BER),
                  "E0016S: Size constraint exceeded, length of value = 5; check field 'text' "
                  "(type: VisibleString) PDU #1 'Rec'.");
    }
}

}  // namespace
}  // namespace qorvun::test
