/*
 * Checks values that travel inside the OCTET STRING or BIT STRING of another value, with encoding
 * rules of their own. Most tests take text through encoder and decoder, nested up to three types
 * deep, and look at octets, messages, trace lines or memory use. The last one replaces the PER
 * decoder with decode_bits, so that it can set the length of the inner encoding freely. Across the
 * tests, a nested call has to leave the outer one able to go on: with its rules restored, its
 * messages complete and its scratch reused.
 */
#include "codec/contained.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>

#include "core/frame.h"
#include "qorvun/link.h"
#include "support/codec_trials.h"
#include "support/printed.h"

namespace qorvun::test {
namespace {

// A coder whose encodings are as long as the test wants: an INTEGER in as many bits as its value says.
int decode_bits(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value, uint32_t) {
    // The first octet of the input is the number of bits this coder claims to have read, and also
    // the value it delivers. For 9 it reports 2 octets with 7 bits of padding. For 0 it still
    // reports one octet, with all 8 bits as padding, as PER does for an empty encoding. 0xFF makes
    // it fail.
    World& world = *world_of(record);
    return run_call(world, {.operation = ZEQ_DECODING, .isNested = true}, [&](World&) {
        EXPECT_TRUE(world.mode.nestedCall && world.call.inputIsTemporary);
        const unsigned bits = *static_cast<uint8_t*>(input->value);
        if (bits == 0xFF) fail(world, Row::ValueMisencoded);
        const ValueSlot slot = ValueSlot::outermost(world, find_pdu(world, *pdunum, true), value);
        store<int32_t>(new_value(world, slot).place, static_cast<int32_t>(bits));
        record->bytesConsumed = std::max(1u, (bits + 7) / 8);
        world.padBits = static_cast<uint8_t>(8 * record->bytesConsumed - bits);
        return 0;
    });
}

const std::vector<Link> kBerLinks = {zeqLinkBer, zeqLinkDer, zeqLinkCer};

// The contained value of a contained value, each under rules of its own.
struct ContainedTest : testing::Test {
    // From the inside out: inner travels under CER in a BIT STRING, middle under DER in an OCTET
    // STRING, and outer under the rules of the world, which are BER unless a test changes them.
    const Type number = integer().named("Number");
    const Type inner = sequence("Inner", {{"a", integer()}, {"b", ia5().size(1, 3), optional}});
    const Type middle = sequence("Middle", {{"m", containing(inner, ZEQ_CER, bits())}});
    const Type outer = sequence("Outer", {{"x", integer()}, {"o", containing(middle, ZEQ_DER)}});
};

TEST_F(ContainedTest, TravelBothWays) {
    const std::string value = "{x 1, o CONTAINING {m CONTAINING {a 5, b \"abc\"}}}";
    // 04 11 holds the 17 octets of middle, and 03 0D the 13 of the bit string, whose leading 00
    // says that no bits are unused. Inside it the sequence stays indefinite, 30 80 to 00 00, as
    // CER demands, although DEFINITE is set for the outer call.
    const std::string encoding = "30 16 02 01 01 04 11 30 0F 03 0D 00 30 80 02 01 05 16 03 61 62 63 00 00";
    TestWorld world({outer}, {.links = kBerLinks});
    world->encodingFlags |= DEFINITE;
    EXPECT_EQ(world.encode(outer, value), encoding);
    EXPECT_EQ(world.decode(outer, encoding), value);
    // The length is worked out from the value alone and has to agree with what the encoder writes,
    // 24 octets.
    EXPECT_EQ(zeqDetermineEncodingLength(world, 1, world.make(outer, value)), hex(encoding).size());
    expect_prefixes_refused(world, outer, encoding);
    expect_lack_of_memory_survived(world, outer, value);
}

// Encodings inside and outside grow beyond their first room by turns.
TEST_F(ContainedTest, LongOnesTravelToo) {
    const Type rec = sequence("Rec", {{"a", containing(ia5())}, {"b", containing(ia5())}});
    TestWorld world({rec}, {.links = kBerLinks});
    // The text is long enough for the inner and the outer output to be enlarged several times
    // while both are under way.
    const std::string text = "CONTAINING \"" + std::string(3000, 'x') + "\"";
    const std::string value = "{a " + text + ", b " + text + "}";
    EXPECT_EQ(world.decode(rec, world.encode(rec, value)), value);
    expect_lack_of_memory_survived(world, rec, value);
}

TEST_F(ContainedTest, ManyOfThemShareTheirScratch) {
    const Type list = sequence_of(containing(number));
    TestWorld world({list, number}, {.links = kBerLinks});
    std::string text = "{CONTAINING 1";
    for (int i = 1; i < 10'000; ++i) text += ", CONTAINING 1";
    void* const value = world.make(list, text + "}");
    // The first call discards the peak left from building the value; the second gives the level
    // from which the encoding starts.
    CountingMemory::take_peak();
    const uint64_t before = CountingMemory::take_peak();
    DataBuffer output{};
    ASSERT_EQ(zeqEncode(world, 1, value, &output), 0);
    // Each element takes 5 octets, 04 03 02 01 01, so the limit is about 250,000 octets for 10,000
    // elements. Scratch kept for each element until the end would add up far beyond what one
    // shared piece needs.
    EXPECT_LT(CountingMemory::take_peak() - before, 5 * output.length);
    zeqFreeBuf(world, output.value);
}

TEST_F(ContainedTest, AnEmptyStringIsNoEncodingWhateverItsPointer) {
    const Type type = containing(number);
    TestWorld world({type, number}, {.links = kBerLinks});
    void* const value = world.make(type, "CONTAINING 5");
    uint8_t* const pointer = ContainedRef(world.ref(type, value)).string().data();
    // The string now has a non-null pointer but no octets. It must not be taken for a finished
    // encoding: the 5 octets counted are those of the decoded number, 04 03 02 01 05.
    store<const char*>(pointer, "");
    EXPECT_EQ(zeqDetermineEncodingLength(world, 1, value), 5u);
    // The literal did not come from the world's memory, so it is taken out before the value is
    // released.
    store<void*>(pointer, nullptr);
}

TEST_F(ContainedTest, CountAsLevelsOfNesting) {
    const Type twice = containing(containing(number));
    TestWorld world({twice}, {.links = kBerLinks});
    // The type holds a contained value in a contained value, which makes two levels. A limit of 1
    // stops the decoder with 109, and 2 is just enough.
    for (const uint32_t limit : {1, 2}) {
        world.core().seqSetLimit = limit;
        world.decode(twice, "04 05 04 03 02 01 05");
        EXPECT_EQ(world.code(), limit == 1 ? 109 : 0);
    }
}

TEST_F(ContainedTest, GoThroughTheHooksThatThereAre) {
    const Type type = containing(number, ZEQ_DER);
    TestWorld world({type, number}, {.links = kBerLinks});
    // Static because a lambda that serves as a plain function pointer cannot capture. It is set to
    // 0 here since it outlives one run of the test.
    static int traced;
    traced = 0;
    // A table whose entries are all null must not get in the way: decoding works as without it,
    // and errors inside are still found.
    UserHookTable hooks{};
    world->userHookTable = &hooks;
    EXPECT_EQ(world.decode(type, "04 03 02 01 05"), "CONTAINING 5");
    EXPECT_TRUE(world.decode(type, "04 02 02 00").starts_with("D0037E"));

    hooks.nested = 1;
    hooks.trace = [](ZeqGlobal*, int, uint64_t*) { ++traced; };
    for (const uint8_t traceOn : {0, 1}) {
        // The trace hook is installed in both rounds, but it may be called only with traceOn set,
        // and then twice per message.
        hooks.traceOn = traceOn;
        printed(world, [&] { world.decode(type, "04 03 02 01 05"); });
        EXPECT_EQ(traced, 2 * traceOn);
    }

    hooks.nested = 0;
    // The hook faults instead of decoding. TRAPPING turns the signal into a message, and the rules
    // must be back at BER afterwards although the contained type asked for DER.
    hooks.decode = [](ZeqGlobal*, int*, DataBuffer*, void**) { return raise(SIGSEGV); };
    world->decodingFlags = TRAPPING;
    EXPECT_TRUE(world.decode(type, "04 03 02 01 05").starts_with("D0014S")) << world.message();
    EXPECT_EQ(world->encodingRules, ZEQ_BER);
}

TEST_F(ContainedTest, AFailureInsideEndsTheCall) {
    TestWorld world({outer}, {.links = kBerLinks});
    // Four characters break the size of 1 to 3 in the innermost type. The message still ends with
    // the outermost PDU, because the failure ends the whole call.
    const std::string message = world.encode(outer, "{x 1, o CONTAINING {m CONTAINING {a 5, b \"abcd\"}}}");
    EXPECT_TRUE(message.starts_with("E0016S") && message.ends_with("PDU #1 'Outer'.")) << message;
    EXPECT_EQ(world.code(), 16);
    // The innermost INTEGER is 00 05, where 05 would do. The message leads from this field
    // outwards through each container to the PDU the application asked for.
    EXPECT_EQ(
        world.decode(outer, "30 10 02 01 01 04 0B 30 09 03 07 00 30 04 02 02 00 05"),
        "D0022E: Integer or enumerated value needlessly long; check field 'a' (type: INTEGER) of PDU #3 "
        "(type: Inner) of field 'm' (type: Contents Constraint) of PDU #2 (type: Middle) of field 'o' "
        "(type: Contents Constraint) PDU #1 'Outer'.");
    EXPECT_EQ(world.code(), 5);
    // The same world decodes a good message right after the failure, so no state of the broken
    // nested calls may remain.
    EXPECT_EQ(world.decode(outer, "30 0F 02 01 01 04 0A 30 08 03 06 00 30 03 02 01 05"),
              "{x 1, o CONTAINING {m CONTAINING {a 5}}}");
}

TEST_F(ContainedTest, ADecoderThatPrintsItsMessagesGoesOnBehindThem) {
    const Type rec = sequence("Rec", {{"c", containing(inner)}, {"x", integer()}});
    TestWorld world({rec}, {.links = kBerLinks});
    world->decodingFlags |= PRINT_ERRORS;
    // Both a inside and x behind it are encoded as 00 05. Two printed lines show that the decoder
    // went on after the first error, through the end of the contained value and into the rest of
    // the outer one.
    const std::string lines =
        printed(world, [&] { world.decode(rec, "30 0C 04 06 30 04 02 02 00 05 02 02 00 05"); });
    EXPECT_EQ(world.code(), 5);
    EXPECT_EQ(std::ranges::count(lines, '\n'), 2) << lines;
}

TEST_F(ContainedTest, TraceLinesStandDeeper) {
    TestWorld world({outer}, {.links = kBerLinks});
    world->encodingFlags |= DEBUGPDU;
    // The string's octets are printed before the lines of the value they contain, and those are
    // indented below the field. The lengths show the rules at work: indefinite for Outer, definite
    // under DER for Middle, indefinite again under CER for Inner.
    EXPECT_EQ(printed(world, [&] { world.encode(outer, "{x 1, o CONTAINING {m CONTAINING {a 5}}}"); }),
              R"(Outer SEQUENCE: tag = [UNIVERSAL 16] constructed; length = indef
  x INTEGER: tag = [UNIVERSAL 2] primitive; length = 1
    1
  o Contents Constraint: tag = [UNIVERSAL 4] primitive; length = 12
    0x300a03080030800201050000
    Middle SEQUENCE: tag = [UNIVERSAL 16] constructed; length = 10
      m Contents Constraint: tag = [UNIVERSAL 3] primitive; length = 8
        0x0030800201050000
        Inner SEQUENCE: tag = [UNIVERSAL 16] constructed; length = indef
          a INTEGER: tag = [UNIVERSAL 2] primitive; length = 1
            5
        EOC
EOC
)");
}

TEST_F(ContainedTest, StrictlyTheEncodingFillsTheString) {
    constexpr bool isBits = true;
    // count is in bits or in octets, depending on inBits. Under CUPER a bit string must be exactly
    // as long as the encoding, where an empty encoding counts as one bit. The other PER rows want
    // whole octets: 5 bits fill a string of 8 bits but not one of 5, and 9 bits fill two octets
    // where 7 fill one.
    struct {
        uint32_t rules;
        bool inBits;
        uint64_t count;  // of the string
        uint8_t bits;    // of the encoding
        int code;
    } const cases[] = {
        {ZEQ_CUPER, isBits, 7, 7, 0},          {ZEQ_CUPER, isBits, 7, 5, 5},
        {ZEQ_CUPER, isBits, 1, 0, 0},          {ZEQ_CUPER, isBits, 8, 0, 5},
        {ZEQ_PER_ALIGNED, isBits, 8, 5, 0},    {ZEQ_PER_ALIGNED, isBits, 5, 5, 5},
        {ZEQ_PER_ALIGNED, !isBits, 1, 0, 0},   {ZEQ_PER_ALIGNED, !isBits, 2, 9, 0},
        {ZEQ_PER_UNALIGNED, !isBits, 2, 7, 5},
    };
    for (const auto& c : cases) {
        const Type type = containing(number, c.rules, c.inBits ? bits() : octets());
        TestWorld world({type, number});
        // No coder is linked in this world; the one of this test is put in the place of PER.
        world.core().linked(Coder::Per).decode = decode_bits;
        const ValueRef value = world.ref(type, world.make(type, c.inBits ? "''B" : "''H"));
        // The first octet tells decode_bits which length to report. The second one is there for
        // the rows with a string of two octets.
        const uint8_t contents[] = {c.bits, 0};
        for (const bool strict : {true, false}) {
            const int code = run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World& w) {
                w.mode.callFlags = strict ? OLD_STRICT_ENCODING_DECODING_RULES : 0;
                const Frame frame(w, &value.type.record());
                zeqDecodeContainedType(w, value, {contents, c.count, static_cast<uint8_t>(c.inBits ? 0 : 1)});
                EXPECT_EQ(load<int32_t>(*ContainedRef(value).decoded_slot()), c.bits);
                // The string is there for the constraint check.
                EXPECT_EQ(ContainedRef(value).string().count_field(), c.count);
                zeqCloseDecodeContaining(w);
                EXPECT_EQ(ContainedRef(value).string().data_pointer(), nullptr);
                *ContainedRef(value).decoded_slot() = nullptr;
                drcovObj(w, 0);
                return 0;
            });
            // The mismatches count in strict mode alone; otherwise each row has to pass.
            EXPECT_EQ(code, strict ? c.code : 0) << c.rules << " " << c.count << " " << +c.bits;
        }
    }
}

}  // namespace
}  // namespace qorvun::test
