// The same value gives the same octets from every stored form, and comes back from them into each.
#include "ber/decode_cases.h"
#include "ber/personnel_record.h"
#include "qorvun/values.h"
#include "support/codec_trials.h"
#include "support/printed.h"

namespace qorvun::test {
namespace {

// Checks that values and octets correspond in both directions, whatever form the value is stored
// in. EveryStoredForm runs the rows of kValues on their own and again as a component of a
// SEQUENCE, and takes the DER octets for CER where a row has no others. Further tests cover sizes
// counted in characters, removed components, the record of Annex A and unlike encodings of equal
// values. The last ones compare the trace lines printed while encoding and decoding. The codec is
// driven through a TestWorld, whose flags last until they are changed, so tests that loop over
// rules set them anew.
struct Everywhere {
    const char* what;
    Type type;
    const char* value;
    const char* der;
    const char* cer = nullptr;  // as DER when not given
};

// Only the lists need octets of their own for CER, which gives constructed encodings an indefinite
// length: 30 00 becomes 30 80 00 00. The elements of the SET OF are given in the order of their
// octets, as decoding yields them in that order.
const std::vector<Everywhere> kValues = {
    {"INTEGER", integer(), "-129", "02 02 FF 7F"},
    {"BIT STRING", bits().size(0, 20), "'0110111001011101'B", "03 03 00 6E 5D"},
    {"OCTET STRING", octets().size(0, 8), "'4A6F6E6573'H", "04 05 4A 6F 6E 65 73"},
    {"empty OCTET STRING", octets().size(0, 8), "''H", "04 00"},
    {"VisibleString", visible().size(0, 8), "\"Jones\"", "1A 05 4A 6F 6E 65 73"},
    {"BMPString", bmp(), "\"AB\"", "1E 04 00 41 00 42"},
    {"OBJECT IDENTIFIER", oid(), "{2 100 3}", "06 03 81 34 03"},
    {"TIME-OF-DAY", iso_time(32), "\"12:34:56\"", "1F 20 06 31 32 33 34 35 36"},  // X.690 8.26
    {"DATE-TIME", iso_time(33), "\"2020-01-31T12:34:56\"",
     "1F 21 0E 32 30 32 30 30 31 33 31 31 32 33 34 35 36"},
    {"SEQUENCE OF", sequence_of(integer()).size(0, 4), "{1, 2, 3}", "30 09 02 01 01 02 01 02 02 01 03",
     "30 80 02 01 01 02 01 02 02 01 03 00 00"},
    {"empty SEQUENCE OF", sequence_of(integer()).size(0, 4), "{}", "30 00", "30 80 00 00"},
    {"SET OF", set_of(boolean()).size(0, 4), "{FALSE, TRUE}", "31 06 01 01 00 01 01 FF",
     "31 80 01 01 00 01 01 FF 00 00"},
};

TEST(EveryStoredForm, GivesTheSameEncoding) {
    for (const Everywhere& v : kValues) {
        SCOPED_TRACE(v.what);
        expect_same_in_every_form({kBerLinks, ZEQ_DER}, v.type, v.value, v.der);
        expect_same_in_every_form({kBerLinks, ZEQ_CER}, v.type, v.value, v.cer ? v.cer : v.der);
        const std::string contents = v.der;
        // The contents print as 3 * n - 1 characters, which gives n back. The length is a single
        // octet in short form, so a row's encoding has to stay below 128 octets.
        const uint8_t header[] = {0x30, static_cast<uint8_t>((contents.size() + 1) / 3)};
        // The value text and the type are wrapped alike, each as component v. The header just
        // built has a definite length, so this step is for DER only.
        expect_same_in_every_form({kBerLinks, ZEQ_DER}, v.type, std::string("{v ") + v.value + "}",
                                  to_hex(header) + ' ' + contents, [](const Type& t) {
                                      return sequence("In", {{"v", t}});
                                  });
    }
}

// The size of a UTF8String is that of its characters.
TEST(Utf8Strings, AreAsLongAsTheyHaveCharacters) {
    for (const Store store : {Store::Pointer, Store::Terminated, Store::Linked}) {
        // The bound counts characters, not octets: the text below has two characters in 2 + 3 = 5
        // octets and fits, while "abc" has only 3 octets but three characters and is refused in
        // both directions.
        const Type two = utf8(store).size(0, 2);
        const Type pair = sequence("Pair", {{"two", store == Store::Terminated ? two.pointer() : two}});
        TestWorld world({pair}, {.links = kBerLinks});
        world.use(ZEQ_DER);
        EXPECT_EQ(world.encode(pair, "{two \"\xC3\xA9\xE2\x82\xAC\"}"), "30 07 0C 05 C3 A9 E2 82 AC");
        EXPECT_EQ(world.decode(pair, "30 07 0C 05 C3 A9 E2 82 AC"), "{two \"\xC3\xA9\xE2\x82\xAC\"}");
        EXPECT_EQ(world.encode(pair, "{two \"abc\"}").substr(0, 6), "E0016S");
        EXPECT_EQ(world.decode(pair, "30 05 0C 03 61 62 63").substr(0, 6), "D0063S");
    }
}

TEST(RemovedComponents, AreNeitherSentNorTaken) {
    // One list of members serves all three kinds of type, so the removed component meets the same
    // check in a SEQUENCE, a SET and a CHOICE.
    const std::vector<Member> members = {{"old", boolean(), obsolete}, {"a", integer()}};
    const Type rec = sequence("Rec", members), all = set("All", members), one = choice("One", members);
    const char* const refused = "D0121E: Encoding contains a value for a removed field";
    expect_same_in_every_form({kBerLinks, ZEQ_DER}, rec, "{a 5}", "30 03 02 01 05");
    expect_same_in_every_form({kBerLinks, ZEQ_DER}, all, "{a 5}", "31 03 02 01 05");
    expect_same_in_every_form({kBerLinks, ZEQ_DER}, one, "a : 5", "02 01 05");
    // The octets are well formed, and the BOOLEAN is refused only because old is removed. In the
    // SET it comes last, after a has been read.
    expect_decoded({
        {rec, "30 06 01 01 FF 02 01 05", refused},
        {all, "31 06 02 01 05 01 01 FF", refused},
        {one, "01 01 FF", refused},
    });

    TestWorld world({one}, {.links = kBerLinks});
    const ValueRef value = world.ref(one, world.make(one, "a : 5"));
    // A valid value gets its selector overwritten with 1, the position of old. The selector lies
    // at the start of the value and is as wide as fieldWidth says.
    put_uint(value.place, value.type->fieldWidth, 1);
    DataBuffer output{};
    EXPECT_NE(zeqEncode(world, 1, value.place, &output), 0);
    EXPECT_TRUE(world.message().starts_with("E0009S: Out-of-range CHOICE selector: 1")) << world.message();
}

// DER and CER compare lists with their DEFAULT, so they need the comparer.
const std::vector<Link> kRecordLinks = {zeqLinkBer, zeqLinkDer, zeqLinkCer, zeqLinkCmpValue};

TEST(AnnexA, HasTheOctetsOfTheStandard) {
    TestWorld world({kRecord}, {.links = kRecordLinks});
    // The octets of the standard have definite lengths throughout.
    world->encodingFlags |= DEFINITE;
    // The standard's example sends the title before the number; we follow the order of the tags.
    const std::string title = "A0 0A 1A 08 44 69 72 65 63 74 6F 72 ", number = "42 01 33 ";
    // Title and number merely change places, so the enclosing length 81 85 still holds.
    std::string inTagOrder = kRecordOctets;
    inTagOrder.replace(inTagOrder.find(title + number), (title + number).size(), number + title);
    EXPECT_EQ(world.encode(kRecord, kRecordValue), inTagOrder);
    // The unswapped octets are decoded here: a receiver takes the components of a SET in any
    // order.
    EXPECT_EQ(world.decode(kRecord, kRecordOctets), kRecordValue);
    for (const uint32_t rules : {ZEQ_BER, ZEQ_DER, ZEQ_CER}) {
        world.use(rules);
        // This assigns the whole word, which drops DEFINITE from above, so NOTRAPPING has to be
        // named again.
        world->encodingFlags = NOTRAPPING | INDEFINITE;
        const std::string octets = world.encode(kRecord, kRecordValue);
        // On failure encode returns a message instead of octets, which would make no sense as
        // input for decode.
        ASSERT_EQ(world.code(), 0) << octets;
        EXPECT_EQ(world.decode(kRecord, octets), kRecordValue) << rules;
        expect_lack_of_memory_survived(world, kRecord, kRecordValue);
    }
}

// One value, however a sender writes it.
TEST(EqualValues, ComeFromDifferentEncodings) {
    // Bits 0 and 2 are set in the cases below. '1010'B, '101'B and the 16 bits from two segments
    // differ only in zeros at the end, which don't count where bits have names. In the second REAL
    // case the decimal text 0.E0 equals empty contents.
    const Type named = bits({{"a", 0}, {"c", 2}});
    const struct {
        Type type;
        const char* first;
        const char* second;
    } cases[] = {
        {real(Store::Mixed), "09 02 C0 00", "09 01 43"},  // minus zero
        {real(Store::Mixed), "09 05 03 30 2E 45 30", "09 00"},
        {named, "03 02 04 A0", "03 02 05 A0"},
        {named.stored(Store::Linked), "03 02 04 A0", "03 02 05 A0"},
        {named.stored(Store::Linked), "23 80 03 02 00 A0 03 02 00 00 00 00", "03 02 05 A0"},
    };
    for (const auto& [type, first, second] : cases) {
        TestWorld world({type}, {.links = kBerLinks});
        void* values[2] = {};
        for (const int i : {0, 1}) {
            // This input is gone before the values are compared, so a decoded value can't rely on
            // it.
            std::vector<uint8_t> octets = hex(i ? second : first);
            DataBuffer input{octets.size(), octets.data()};
            int pdu = 1;
            ASSERT_EQ(zeqDecode(world, &pdu, &input, &values[i]), 0) << world.message();
        }
        EXPECT_EQ(zeqCmpValue(world, 1, values[0], values[1]), 0) << type.form() << ": " << first;
        for (void* value : values) world.release(type, value);
    }
}

// Whoever compares the traces of a sender and a receiver sees the same lines. (DER sorts the components of a
// SET only after they were written.)
TEST(Traces, AreTheSameInBothDirections) {
    const Type strings = sequence("Strings", {{"pieces", octets(Store::Linked)},
                                              {"long", octets()},
                                              {"bits", bits(Store::Linked)},
                                              {"wide", bmp()},
                                              {"utf8", chars(12, Store::Wide16)},
                                              {"date", iso_time(31)},
                                              {"letters", ia5(Store::Linked)},
                                              {"any", any(Store::Linked)},
                                              {"tagged", any().tagged(0)},
                                              {"inside", containing(integer())}})
                             .extensible();
    // 4000 digits make 2000 octets, enough for CER to cut the string into segments. The second
    // unknown encoding has an indefinite length, and its trace line counts all 6 octets, from A3
    // to the last 00.
    const std::string stringsValue = "{pieces '41'H '4243'H, long '" + std::string(4000, '4') +
                                     "'H, bits '10000000'B '1'B, wide \"more than a line\", utf8 "
                                     "\"\xC3\xA9\", date \"2024-01-31\", letters \"a\" \"b\", any '0201'H "
                                     "'05'H, tagged '0500'H, inside CONTAINING 5, unknown "
                                     "{bits '11'B, encodings {'820102'H, 'A38005000000'H}}}";
    TestWorld world({kRecord, strings}, {.links = kRecordLinks, .relaySafe = true});
    const struct {
        const Type& type;
        std::string value;
        const char* line;
    } cases[] = {{kRecord, kRecordValue, "\n  number INTEGER: tag = [APPLICATION 2]"},
                 {strings, stringsValue, "\n  tag = [3] constructed; length = 6\n    0xa38005000000\n"}};
    for (const auto& c : cases)
        for (const uint32_t rules : {ZEQ_BER, ZEQ_CER}) {
            world.use(rules);
            // The octets are made before DEBUGPDU is set, so that only the two calls below print a
            // trace.
            const std::string octets = world.encode(c.type, c.value);
            world->encodingFlags |= DEBUGPDU;
            world->decodingFlags |= DEBUGPDU;
            const std::string sent = printed(world, [&] { world.encode(c.type, c.value); });
            const std::string received = printed(world, [&] { world.decode(c.type, octets); });
            EXPECT_EQ(sent, received) << rules;
            // Two empty traces would be equal as well, so one known line has to appear.
            EXPECT_NE(sent.find(c.line), std::string::npos) << sent;
            // Tracing ends here; otherwise the next round's first encoding would print too.
            world->encodingFlags = world->decodingFlags = NOTRAPPING;
        }
}

TEST(Traces, NameADeferredValueAndComeWithALengthQuery) {
    const Type number = integer().named("Number");
    const Type rec = sequence("Rec", {{"later", fixed_open_type(number)}});
    TestWorld world({rec, number}, {.links = kRecordLinks});
    // DETERMINE_ENC_LENGTH turns the call into a length query, and the trace has to come all the
    // same. IGNORE_DEFER_DECODING goes with a value given as Number : 5 instead of as octets.
    world->encodingFlags |= DEBUGPDU | DEFINITE | IGNORE_DEFER_DECODING | DETERMINE_ENC_LENGTH;
    DataBuffer length{};
    void* const value = world.make(rec, "{later Number : 5}");
    EXPECT_EQ(printed(world, [&] { zeqEncode(world, 1, value, &length); }),
              "Rec SEQUENCE: tag = [UNIVERSAL 16] constructed; length = 3\n"
              "  later Number INTEGER: tag = [UNIVERSAL 2] primitive; length = 1\n"
              "    5\n");
}

}  // namespace
}  // namespace qorvun::test
