// From zeqEncode and zeqDecode to a coder and back. The coder here notes what it is called with.
#include <gtest/gtest.h>

#include "core/rules.h"
#include "qorvun/link.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// A copy of what a coder saw at its call, since the dispatcher may put the record's flags back
// afterwards. `flags` is the coder's argument, `worldFlags` what the record itself held; `room`
// and `place` describe the buffer for the output or the decoded value.
struct Call {
    uint32_t rules = 0;
    uint32_t flags = 0;
    uint64_t worldFlags = 0;
    uint64_t room = 0;
    void* place = nullptr;
};
std::vector<Call> calls;
// What the coders answer next: 0 succeeds, a positive code is returned, and a negative one is
// thrown as an int.
int result;

int encode(ZeqGlobal* record, int, void*, DataBuffer* output, uint32_t flags) {
    // Noted before anything can be thrown, so failing calls are counted too.
    calls.push_back({record->encodingRules, flags, record->encodingFlags, output->length, output->value});
    if (result < 0) throw result;
    // An arbitrary length that TellsAnEncodingsLength looks for.
    if (flags & DETERMINE_ENC_LENGTH) output->length = 42;
    return result;
}

int decode(ZeqGlobal* record, int*, DataBuffer*, void** value, uint32_t flags) {
    calls.push_back({record->encodingRules, flags, record->decodingFlags, record->decodingLength, *value});
    if (result < 0) throw result;
    // Makes a value only on success and when the caller brought no buffer, as the tests that pass
    // a null pointer free what they get.
    if (!*value && result == 0) *value = zeqGetInitializedMemory(record, 4);
    return result;
}

// Every coder is linked, and every variant that the bitmap names.
class Dispatch : public testing::Test {
protected:
    // Fills the table for each coder alike, so a refusal in these tests comes from the
    // dispatcher's own checks and not from an empty entry, except where a test empties one.
    static void link(ZeqGlobal* record) {
        for (RuleEntries& entries : world_of(record)->entries) entries = {encode, decode};
    }

    Dispatch() {
        // These are globals and outlive a test, whereas the fixture is made anew for each.
        calls.clear();
        result = 0;
    }

    // Declared before world_, which is built from it; members are initialized in the order of
    // their declaration.
    Type number_ = integer();
    TestWorld world_{{number_}, {.links = {link}, .builtFor = 0}};
    // Two octets, the 5 and the literal's closing null. The coders here do not look at them.
    DataBuffer input_{2, const_cast<char*>("\5")};
    int pdu_ = 1;
    int32_t value_ = 5;
};

TEST_F(Dispatch, RefusesWithAMessage) {
    const auto encode_with = [&](uint32_t rules, void* value) {
        world_->encodingRules = rules;
        DataBuffer output{};
        return zeqEncode(world_, 1, value, &output);
    };
    const std::string unknown =
        "E0100S: Unknown encoding rules were requested, use BER/DER/CER/PER/XER/CXER/E-XER/OER/C-OER/JSON "
        "only.\n";
    const std::string notLinked = "E0103S: The requested encoding rules were not linked: ";
    // Code 22 is for rules that are not known at all and 23 for known ones that are not linked.
    // Filling the entries is not enough for the variants listed here; WorksOutTheFlags names them
    // first and can then use ZEQ_DER and ZEQ_CPER.
    const struct {
        uint32_t rules;
        int code;
        std::string message;
    } kCases[] = {
        {ZEQ_ECN, 22, unknown},
        {14, 22, unknown},
        {ZEQ_DER, 23, notLinked + "'DER'.\n"},
        {ZEQ_CER, 23, notLinked + "'CER'.\n"},
        {ZEQ_CXER, 23, notLinked + "'CXER'.\n"},
        {ZEQ_COER, 23, notLinked + "'C-OER'.\n"},
        {ZEQ_CPER, 23, notLinked + "'CPER'.\n"},
    };
    for (const auto& [rules, code, message] : kCases) {
        EXPECT_EQ(encode_with(rules, &value_), code);
        EXPECT_EQ(zeqGetErrMsg(world_), message);
    }
    EXPECT_EQ(encode_with(ZEQ_BER, nullptr), 6);
    EXPECT_STREQ(zeqGetErrMsg(world_), "E0006S: Unexpected NULL pointer as argument to encoder/decoder.\n");
    // Each refusal so far came before a coder was reached.
    EXPECT_TRUE(calls.empty());

    // Now the entry itself is empty, and plain BER is refused in the same way as an unnamed
    // variant.
    world_.core().linked(Coder::Ber) = {};
    EXPECT_EQ(encode_with(ZEQ_BER, &value_), 23);
    EXPECT_EQ(zeqGetErrMsg(world_), notLinked + "'BER'.\n");
}

TEST(DispatchWithoutAWorld, AnswersThatThereIsNoControlTable) {
    // Zeroed and never initialized, so it has no world behind it. That gives 20, a null record
    // gives 6, and the length query, which has no code to return, answers 0.
    ZeqGlobal record{};
    int pdu = 1;
    int32_t value = 5;
    void* decoded = nullptr;
    DataBuffer buffer{1, &value};
    EXPECT_EQ(zeqEncode(&record, 1, &value, &buffer), 20);
    EXPECT_STREQ(zeqGetErrMsg(&record), "E0073S: Attempt made to pass a NULL control table pointer.\n");
    EXPECT_EQ(zeqDecode(&record, &pdu, &buffer, &decoded), 20);
    EXPECT_EQ(zeqEncode(nullptr, 1, &value, &buffer), 6);
    EXPECT_EQ(zeqDecode(nullptr, &pdu, &buffer, &decoded), 6);
    EXPECT_EQ(zeqDetermineEncodingLength(&record, 1, &value), 0u);
}

// Coders see the flags of their rules; afterwards the world's own are what they were, whatever happened.
TEST_F(Dispatch, WorksOutTheFlags) {
    // Without this and derLinked the dispatcher would refuse the variants below with 23.
    zeqPrivateSetMoreFlags(world_, 16, reinterpret_cast<const uint8_t*>("\xFF\xFF\x01"));
    world_.core().derLinked = true;
    // The highest bit does not fit the 32-bit flags that a coder receives, so it shows whether the
    // record's 64-bit word comes back whole.
    const uint64_t own = ZEQ_RELAXED | NOTRAPPING | 0x100000000;
    // Under canonical PER these bits reach the coder and ZEQ_RELAXED does not. Under DER the
    // decoder alone loses ZEQ_RELAXED.
    constexpr uint32_t strict = 0x28008000;
    const struct {
        uint32_t rules;
        uint32_t encoding;
        uint32_t decoding;
    } kCases[] = {
        {ZEQ_BER, ZEQ_RELAXED | NOTRAPPING, ZEQ_RELAXED | NOTRAPPING},
        {ZEQ_DER, ZEQ_RELAXED | NOTRAPPING, NOTRAPPING},
        {ZEQ_CPER, strict | NOTRAPPING, strict | NOTRAPPING},
        {ZEQ_CUPER, strict | NOTRAPPING, strict | NOTRAPPING},
    };
    for (const auto& [rules, encoding, decoding] : kCases)
        for (const int outcome : {0, 17, -1}) {
            SCOPED_TRACE(testing::Message() << rules << " " << outcome);
            world_->encodingRules = rules;
            world_->encodingFlags = world_->decodingFlags = own;
            result = outcome;
            calls.clear();
            DataBuffer output{};
            void* decoded = nullptr;
            // The dispatcher lets the coder's exception through, but the flags must have been put
            // back on that way out as well.
            if (outcome < 0) {
                EXPECT_THROW(zeqEncode(world_, 1, &value_, &output), int);
                EXPECT_THROW(zeqDecode(world_, &pdu_, &input_, &decoded), int);
            } else {
                EXPECT_EQ(zeqEncode(world_, 1, &value_, &output), outcome);
                EXPECT_EQ(zeqDecode(world_, &pdu_, &input_, &decoded), outcome);
                zeqFreeMemory(world_, decoded);
            }
            ASSERT_EQ(calls.size(), 2u);
            EXPECT_EQ(calls[0].flags, encoding);
            EXPECT_EQ(calls[1].flags, decoding);
            EXPECT_EQ(world_->encodingFlags, own);
            EXPECT_EQ(world_->decodingFlags, own);
        }
}

TEST_F(Dispatch, AlignsTheCallersBufferForAValue) {
    alignas(8) char buffer[100];
    // At offset 3 the next multiple of 8 is 5 octets on: 97 octets become 92 at offset 8, and 6
    // become 1. With 5 nothing would be left, so the call fails with 1 and leaves pointer and
    // length as they were.
    const struct {
        unsigned offset;
        uint64_t length;
        int code;
        unsigned place;
        uint64_t room;
    } kCases[] = {
        {0, 100, 0, 0, 100}, {3, 97, 0, 8, 92}, {3, 6, 0, 8, 1}, {3, 5, 1, 3, 5}, {0, 0, 1, 0, 0},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.offset << " " << c.length);
        calls.clear();
        zeqSetDecodingLength(world_, c.length);
        void* value = buffer + c.offset;
        EXPECT_EQ(zeqDecode(world_, &pdu_, &input_, &value), c.code);
        EXPECT_EQ(value, buffer + c.place);
        EXPECT_EQ(zeqGetDecodingLength(world_), c.room);
        EXPECT_EQ(calls.size(), c.code ? 0u : 1u);
        for (const Call& call : calls) EXPECT_TRUE(call.flags & BUFFER_PROVIDED);
    }
    EXPECT_STREQ(zeqGetErrMsg(world_), "D0001S: Output buffer too small; total buffer size: 0.\n");
}

TEST_F(Dispatch, TellsAnEncodingsLength) {
    zeqSetEncodingFlags(world_, DEBUGPDU);
    EXPECT_EQ(zeqDetermineEncodingLength(world_, 1, &value_), 42u);
    // The trace flag is held back from the coder during a length query, yet is still set in the
    // record afterwards.
    EXPECT_EQ(calls[0].flags, DETERMINE_ENC_LENGTH | NOTRAPPING);
    EXPECT_EQ(zeqGetEncodingFlags(world_), DEBUGPDU | NOTRAPPING);
    result = 3;
    // A coder's error shows as length 0, since the function returns no code.
    EXPECT_EQ(zeqDetermineEncodingLength(world_, 1, &value_), 0u);
}

TEST_F(Dispatch, ConvertsBetweenJsonAndOtherRules) {
    zeqPrivateSetMoreFlags(world_, 16, reinterpret_cast<const uint8_t*>("\xFF\xFF\x01"));
    world_->encodingRules = ZEQ_OER;
    DataBuffer output{};
    EXPECT_EQ(zeqJSON2Binary(world_, 1, ZEQ_PER_ALIGNED, &input_, &output), 0);
    EXPECT_EQ(zeqBinary2JSON(world_, 1, ZEQ_BER, &input_, &output), 0);
    EXPECT_EQ(zeqBinary2JSON(world_, 1, ZEQ_ECN, &input_, &output), 22);
    std::vector<uint32_t> rules;
    for (const Call& call : calls) {
        rules.push_back(call.rules);
        EXPECT_TRUE(call.flags & AUTOMATIC_ENCDEC);
    }
    // A conversion is a decode followed by an encode, so two of them make four calls. The one with
    // ZEQ_ECN is refused before its first coder and adds none.
    EXPECT_EQ(rules, (std::vector<uint32_t>{ZEQ_JSON, ZEQ_PER_ALIGNED, ZEQ_BER, ZEQ_JSON}));
    // The conversions switched the rules for their two halves; the world's own must be back.
    EXPECT_EQ(zeqGetEncodingRules(world_), static_cast<uint32_t>(ZEQ_OER));
    EXPECT_EQ(zeqGetFlags(world_), NOTRAPPING);
}

TEST(MessageLength, IsReadFromTheHeader) {
    // Header plus contents: 30 05 is 2 + 5 = 7; in 1F 81 01 02 the tag takes three octets, so 3 +
    // 1 + 2 = 6; 82 01 00 gives 256 in two octets, so 4 + 256 = 260. The answer is 0 for an
    // indefinite length (80), a total beyond 64 bits and a header that is cut short.
    const struct {
        const char* octets;
        uint64_t length;
    } kCases[] = {
        {"30 05", 7},
        {"1F 81 01 02", 6},
        {"30 82 01 00", 260},
        {"30 80", 0},
        {"30 88 FF FF FF FF FF FF FF FF", 0},
        {"30 89 01 01 01 01 01 01 01 01 01", 0},
        {"", 0},
        {"30", 0},
        {"1F 81", 0},
        {"1F 81 01", 0},
        {"30 82 01", 0},
    };
    for (const auto& [text, length] : kCases) {
        std::vector<uint8_t> octets = hex(text);
        DataBuffer input{octets.size(), octets.data()};
        EXPECT_EQ(zeqDetermineMessageLength(nullptr, &input), length) << text;
    }
}

}  // namespace
}  // namespace qorvun::test
