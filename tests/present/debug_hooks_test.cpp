// What encode and decode calls print while debug flags are set, with a coder that only tells its flags.
#include <gtest/gtest.h>

#include "qorvun/api.h"
#include "qorvun/link.h"
#include "support/printed.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// The code that both coders below return. It is shared by the tests of this program, so the
// fixture resets it.
int result;

// A nonzero result needs its message in the world's buffer before the coder returns, because the
// error section is printed from there.
void trace(ZeqGlobal* world, uint32_t flags) {
    if (flags & DEBUGPDU) zeqPrint(world, "(trace)\n");
    if (result) strcpy(world->messageBuffer, "E0000X: Message.\n");
}

int encode(ZeqGlobal* world, int, void*, DataBuffer* output, uint32_t flags) {
    trace(world, flags);
    // Static, since the output still points here after the return, when the debug hook prints it.
    // The 4 leaves out the terminator; the octets are 3C 61 2F 3E.
    static char encoding[] = "<a/>";
    *output = {4, encoding};
    return result;
}

// Nothing is decoded: the value is the input itself, so its first octet, 1, is shown as a BOOLEAN
// that is TRUE. Nothing is allocated either, so the callers have nothing to free.
int decode(ZeqGlobal* world, int*, DataBuffer* input, void** value, uint32_t flags) {
    trace(world, flags);
    *value = input->value;
    return result;
}

// One pair of coders serves four sets of encoding rules, so a change of rules in a test alters how
// the output is shown and not what it is.
void link_coders(ZeqGlobal* world) {
    for (const Coder coder : {Coder::Ber, Coder::Xer, Coder::Exer, Coder::Json})
        world_of(world)->linked(coder) = {encode, decode};
}

class DebugFlags : public testing::Test {
protected:
    DebugFlags() { result = 0; }

    // Returns what was printed and drops the code of the call. The flags are set anew each time,
    // so calls with different flags can follow each other.
    std::string encoding(uint64_t flags) {
        zeqSetDebugFlags(world, flags);
        uint8_t value = 1;
        DataBuffer output{};
        return printed(world, [&] { zeqEncode(world, 1, &value, &output); });
    }
    std::string decoding(uint64_t flags) {
        zeqSetDebugFlags(world, flags);
        int pdu = 1;
        uint8_t octets[] = {1, 2};
        DataBuffer input{2, octets};
        void* value = nullptr;
        return printed(world, [&] { zeqDecode(world, &pdu, &input, &value); });
    }

    TestWorld world{{boolean()}, {.links = {link_coders}}};
};

// Turns on the sections of both directions but not the offsets, since dumps made with it have no
// frame.
constexpr uint64_t kAll = 0x7F;
const std::string kValue = "value <anonymous> ::= TRUE\n";

TEST_F(DebugFlags, ShowWhatGoesInAndOut) {
    EXPECT_EQ(encoding(kAll),
              "The input to the encoder:\n\n" + kValue +
                  "\nThe encoder trace messages:\n\n(trace)\n\nThe encoder output:\n\n3C612F3E \n");
    EXPECT_EQ(decoding(kAll),
              "The input to the decoder:\n\n0102\n\nThe decoder trace messages:\n\n(trace)\n"
              "\nThe decoder output:\n\n" +
                  kValue);
    EXPECT_EQ(encoding(ZEQ_DEBUG_ENCODER_OUTPUT), "The encoder output:\n\n3C612F3E \n");
    EXPECT_EQ(decoding(ZEQ_DEBUG_DECODER_OUTPUT), "The decoder output:\n\n" + kValue);
    EXPECT_EQ(encoding(0) + decoding(0), "");
    // The earlier calls with kAll asked the coders for a trace; setting the debug flags to 0 has
    // to withdraw that request from both flag words.
    EXPECT_FALSE((world->encodingFlags | world->decodingFlags) & DEBUGPDU);
}

// The hex column is 39 characters wide with a gap of 4, and "0102" takes up 4 of these 43, which
// leaves the 39 blanks. Octets 1 and 2 have no printable form and appear as dots.
TEST_F(DebugFlags, FrameHexDumpsWithOffsets) {
    const std::string line = "#   ======    =======================================    ================\n";
    EXPECT_EQ(decoding(ZEQ_DEBUG_DECODER_INPUT | ZEQ_DEBUG_OFFSETS),
              "The input to the decoder:\n\n"
              "#   Offset    Stream of Octets Written in Hexadecimal    Character Format\n" +
                  line + "#   000000:   0102" + std::string(39, ' ') + "..\n" + line);
}

TEST_F(DebugFlags, ShowTextsAsTexts) {
    const std::string heading = "The encoder output:\n\n";
    for (const uint32_t rules : {ZEQ_XER, ZEQ_EXER, ZEQ_JSON}) {
        world->encodingRules = rules;
        EXPECT_EQ(encoding(ZEQ_DEBUG_ENCODER_OUTPUT), heading + "<a/>\n");
    }
    // The rules are still ZEQ_JSON from the last round of the loop. A compressed encoding is no
    // longer readable text, so it is dumped in hex again.
    world->encodingFlags |= COMPRESS;
    EXPECT_EQ(encoding(ZEQ_DEBUG_ENCODER_OUTPUT), heading + "3C612F3E \n");
    // COMPRESS stays set, and a trace requested alone then prints nothing, not even its heading.
    world->encodingRules = ZEQ_EXER;
    EXPECT_EQ(encoding(ZEQ_DEBUG_ENCODER_TRACE), "");
}

// On failure the message takes the place of the output section. It has a flag of its own: asking
// for just the output of a failed call prints nothing.
TEST_F(DebugFlags, ShowMessagesInPlaceOfResults) {
    result = 5;
    EXPECT_EQ(encoding(kAll & ~uint64_t{ZEQ_DEBUG_ENCODER_INPUT}),
              "The encoder trace messages:\n\n(trace)\n\nThe encoder error message:\n\nE0000X: Message.\n");
    EXPECT_EQ(decoding(ZEQ_DEBUG_ERRORS), "The decoder error message:\n\nE0000X: Message.\n");
    EXPECT_EQ(decoding(ZEQ_DEBUG_DECODER_OUTPUT), "");
}

// The flag suppresses the input and trace sections too, not just the output that such a call
// lacks.
TEST_F(DebugFlags, ShowNothingOfACallThatOnlyMeasures) {
    world->encodingFlags |= DETERMINE_ENC_LENGTH;
    EXPECT_EQ(encoding(kAll), "");
}

TEST(DebugFlagsOfTrappingCalls, PassOverWhatCantBeRead) {
    TestWorld world({octets()}, {.links = {zeqLinkBer}});
    zeqSetDebugFlags(world, ZEQ_DEBUG_ENCODER_INPUT | ZEQ_DEBUG_DECODER_INPUT);
    void* const nowhere = reinterpret_cast<void*>(8);
    // The same struct plays two parts: for the encoder it is the OCTET STRING value, for the
    // decoder the input buffer. Both times the five octets lie at an address that can't be read,
    // so printing stops where they should begin and the call returns 14.
    DataBuffer bad{5, nowhere}, output{};
    zeqSetEncodingFlags(world, TRAPPING);
    EXPECT_EQ(printed(world, [&] { EXPECT_EQ(zeqEncode(world, 1, &bad, &output), 14); }),
              "The input to the encoder:\n\nvalue <anonymous> ::= '");
    zeqSetEncodingFlags(world, 0);
    zeqSetDecodingFlags(world, TRAPPING);
    int pdu = 1;
    void* value = nullptr;
    EXPECT_EQ(printed(world, [&] { EXPECT_EQ(zeqDecode(world, &pdu, &bad, &value), 14); }),
              "The input to the decoder:\n\n");
}

// The contents of c are encoded on their own within the whole, yet each heading must appear once.
// BOOLEAN takes 3 octets (01 01 FF), the octet string around it 5, and so the sequence has length
// 5.
TEST(DebugFlagsOfNestedCalls, ShowThePartsOnceAmongTheWhole) {
    const Type rec = sequence("Rec", {{"c", containing(boolean())}});
    TestWorld world({rec}, {.links = {zeqLinkBer, zeqLinkDer}});
    world.use(ZEQ_DER);
    zeqSetDebugFlags(world, kAll);
    void* const value = world.make(rec, "{c CONTAINING TRUE}");
    DataBuffer output{};
    EXPECT_EQ(printed(world, [&] { EXPECT_EQ(zeqEncode(world, 1, value, &output), 0); }),
              "The input to the encoder:\n\n"
              "value Rec ::= \n{\n  c \n    CONTAINING\n    TRUE\n}\n"
              "\nThe encoder trace messages:\n\n"
              "Rec SEQUENCE: tag = [UNIVERSAL 16] constructed; length = 5\n"
              "  c Contents Constraint: tag = [UNIVERSAL 4] primitive; length = 3\n"
              "    0x0101ff\n"
              "    BOOLEAN: tag = [UNIVERSAL 1] primitive; length = 1\n"
              "      TRUE\n"
              "\nThe encoder output:\n\n30050403 0101FF\n");
    // Here a real encoder allocated the output, unlike the static text of the coders above, so it
    // has to be released.
    zeqFreeBuf(world, output.value);
}

}  // namespace
}  // namespace qorvun::test
