/*
 * Checks the compression services from the outside: compressing and expanding buffers, reading the
 * prefix with the two lengths, opening compressed input for a decoder, and skipping padding. The
 * fixture's tests work with zlib and are skipped where it is not built in; the plain tests either
 * bring functions of their own or need none. A compressed encoding starts with the plain length
 * and the compressed length, and several tests rely on that layout. Buffers the services allocate
 * are given back with zeqFreeBuf.
 */
#include "codec/compression.h"

#include <gtest/gtest.h>

#include "core/memory/memory.h"
#include "qorvun/link.h"
#include "support/has_zlib.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

class Compression : public testing::Test {
protected:
    // A skip in SetUp keeps the test body from running, so the bodies can count on zlib being
    // there.
    void SetUp() override {
        if (!kHasZlib) GTEST_SKIP() << "built without zlib";
    }
    // The result refers to the vector's own memory and copies nothing. The vector must stay alive
    // and must not be resized while the buffer is in use.
    DataBuffer buffer(std::vector<uint8_t>& octets) { return {octets.size(), octets.data()}; }

    TestWorld world{{integer()}, {.links = {zeqLinkZlib}}};
};

TEST_F(Compression, BringsAnEncodingBack) {
    std::vector<uint8_t> plain(5000);
    // Fifty runs of 100 equal octets, so that the result is sure to be shorter than the input even
    // with its prefix.
    for (size_t i = 0; i < plain.size(); ++i) plain[i] = static_cast<uint8_t>(i / 100);
    DataBuffer input = buffer(plain);
    DataBuffer compressed{};
    ASSERT_EQ(zeqCompress(world, &input, &compressed, 0), 0);
    EXPECT_LT(compressed.length, plain.size());

    // Skipping the prefix moves the buffer it is given, so it works on a copy; compressed is
    // needed whole further down. What remains in rest must be exactly the announced compressed
    // length.
    DataBuffer rest = compressed;
    uint64_t plainLength, compressedLength;
    EXPECT_EQ(zeqSkipCompressionPrefix(world, &rest, &plainLength, &compressedLength), 0);
    EXPECT_EQ(plainLength, plain.size());
    EXPECT_EQ(compressedLength, rest.length);

    DataBuffer expanded{};
    ASSERT_EQ(zeqUnCompress(world, &compressed, &expanded, 0), 0);
    EXPECT_EQ(to_hex(expanded), to_hex(plain));
    zeqFreeBuf(world, expanded.value);

    // Into the caller's buffers: just large enough, and one octet too small.
    std::vector<uint8_t> room(compressed.length);
    // A buffer with a non-null value is the caller's and is filled in place, whereas the empty
    // ones above made the service allocate.
    DataBuffer target = buffer(room);
    EXPECT_EQ(zeqCompress(world, &input, &target, 0), 0);
    EXPECT_EQ(to_hex(room), to_hex(compressed));
    --target.length;
    EXPECT_EQ(zeqCompress(world, &input, &target, 0), 1);
    EXPECT_EQ(world.message(),
              "E0001S: Output buffer too small; total buffer size: " + std::to_string(room.size()) + ".");
    // One octet less than the 5000 that come out, hence the 4999 in the message.
    std::vector<uint8_t> small(plain.size() - 1);
    target = buffer(small);
    EXPECT_EQ(zeqUnCompress(world, &compressed, &target, 0), 1);
    EXPECT_EQ(world.message(), "D0001S: Output buffer too small; total buffer size: 4999.");
    zeqFreeBuf(world, compressed.value);
}

TEST_F(Compression, LeavesNothingBehindWhenMemoryRunsOut) {
    std::vector<uint8_t> plain(20'000, 1);
    DataBuffer input = buffer(plain);
    DataBuffer output{};
    int code = -1;
    // Lets the k-th allocation fail, with k growing by one each round, until a round succeeds
    // because it needs fewer than k. A failed round must leave as many live blocks as before; the
    // successful one leaves exactly one more, the output.
    for (uint64_t k = 1; code != 0; ++k) {
        const uint64_t live = CountingMemory::live();
        world.fail_allocation(k);
        code = zeqCompress(world, &input, &output, 0);
        EXPECT_TRUE(code == 0 || code == 8 || code == 115) << code;
        EXPECT_EQ(CountingMemory::live(), live + (code == 0));
    }
    zeqFreeBuf(world, output.value);
}

TEST_F(Compression, RefusesWhatIsNotACompressedEncoding) {
    // Lengths are written in groups of seven bits, highest first, with the top bit set on all
    // octets but the last. So 88 09 is 8 * 128 + 9 = 1033, and 82 followed by nine more groups is
    // 2 * 2^63, which no longer fits 64 bits. In 05 03 01 02 03 both lengths are in order and the
    // contents are at fault, which gives 115 rather than 5.
    const struct {
        const char* octets;
        int code;
    } cases[] = {
        {"00 01 00", 5},
        {"05", 5},
        {"05 04 00 00 00", 5},                          // fewer octets than the compressed length
        {"82 80 80 80 80 80 80 80 80 00 01 00", 5},     // a length above 64 bits
        {"80 80 80 80 80 80 80 80 80 80 01 01 00", 5},  // a length of 11 octets
        {"81 80 80 80 80 80 80 80 80 00 01 00", 18},    // 2^63 octets
        {"05 03 01 02 03", 115},
        {"88 09 01 00", 5},  // 1033 octets out of one
    };
    for (const auto& [text, code] : cases) {
        std::vector<uint8_t> octets = hex(text);
        DataBuffer input = buffer(octets);
        DataBuffer output{};
        EXPECT_EQ(zeqUnCompress(world, &input, &output, 0), code) << text;
    }
}

TEST_F(Compression, IsConsumedWholeOrNotAtAll) {
    std::vector<uint8_t> plain = hex("30 03 02 01 05");
    DataBuffer input = buffer(plain);
    DataBuffer compressed{};
    ASSERT_EQ(zeqCompress(world, &input, &compressed, 0), 0);
    // The four extra octets stand for the start of whatever follows in the input; they must not be
    // counted as taken.
    std::vector<uint8_t> octets(compressed.length + 4);  // others follow
    memcpy(octets.data(), compressed.value, compressed.length);

    world->decodingFlags |= COMPRESS;
    // Marks the work memory before the input is opened. It is released to this mark only after the
    // last use of opened.
    const WorkMark mark = world.core().work.mark;
    const DecoderInput opened = dopenIn(world.core(), buffer(octets));
    EXPECT_EQ(to_hex(opened.octets), to_hex(plain));
    EXPECT_EQ(opened.taken(0), 0u);
    // Three of the five plain octets are enough to count the whole compressed encoding, since a
    // position inside it has no counterpart in the input. With none taken, nothing is counted.
    EXPECT_EQ(opened.taken(3), compressed.length);
    release_work(world.core(), mark);
    zeqFreeBuf(world, compressed.value);
}

TEST(CompressionServices, CheckTheirArguments) {
    TestWorld world({integer()});
    uint8_t octet = 1;
    DataBuffer input{1, &octet};
    DataBuffer output{};
    // Nothing was linked into this world, so a well-formed request ends with 115. Wrong arguments
    // get codes of their own.
    EXPECT_EQ(zeqCompress(world, &input, &output, 0), 115);
    EXPECT_EQ(world.message(), "E0254S: Compression/decompression code not linked or initialized.");
    EXPECT_EQ(zeqCompress(world, &input, nullptr, 0), 6);
    EXPECT_EQ(zeqCompress(world, &input, &output, -1), 6);
    EXPECT_EQ(zeqCompress(world, &input, &output, 1), 25);
    // An empty input succeeds even without a linked method, and no output is allocated.
    input.length = 0;
    EXPECT_EQ(zeqCompress(world, &input, &output, 0), 0);
    EXPECT_EQ(output.value, nullptr);
}

// The method of this application puts an octet, its `info`, in front of the encoding.
TEST(CompressionServices, CallTheFunctionsOfTheApplication) {
    const CompSizeEstimator estimate = [](const void*, uint64_t length, void*) -> int64_t {
        return length + 100;
    };
    // On entry *room is the capacity, here just what the estimator promised; on return it is the
    // length written, one more than the input for the octet from info.
    const CompressFunction compress = [](ZeqGlobal*, void* output, uint64_t* room, const void* input,
                                         uint64_t length, void* info) {
        EXPECT_EQ(*room, length + 100);
        memcpy(output, info, 1);
        memcpy(static_cast<char*>(output) + 1, input, length);
        *room = length + 1;
        return 0;
    };
    const CompressFunction expand = [](ZeqGlobal*, void* output, uint64_t* room, const void* input,
                                       uint64_t length, void* info) {
        // A first octet other than the mark is answered with -7, which the decoder reports as 115.
        if (memcmp(input, info, 1) != 0) return -7;
        EXPECT_EQ(*room, length - 1);
        memcpy(output, static_cast<const char*>(input) + 1, length - 1);
        return 0;
    };
    const Type number = integer();
    TestWorld world({number}, {.links = {zeqLinkBer}});
    uint8_t mark = 0xAA;
    EXPECT_EQ(zeqSetCompressDecompressFunctions(world, compress, expand), 0);
    EXPECT_EQ(zeqSetCompSizeEstimator(world, estimate), 0);
    EXPECT_EQ(zeqSetCompressDecompressInfo(world, &mark), 0);
    zeqSetFlags(world, COMPRESS);
    // 03 is the plain length, 04 the compressed length, AA the mark, and 02 01 05 the INTEGER 5
    // itself.
    EXPECT_EQ(world.encode(number, "5"), "03 04 AA 02 01 05");
    EXPECT_EQ(world.decode(number, "03 04 AA 02 01 05"), "5");
    world.decode(number, "03 04 AB 02 01 05");
    EXPECT_EQ(world.code(), 115);

    CompressFunction there = nullptr, back = nullptr;
    CompSizeEstimator estimator = nullptr;
    void* info = nullptr;
    // Either result pointer may be null, so one function can be asked for alone.
    EXPECT_EQ(zeqGetCompressDecompressFunctions(world, &there, nullptr), 0);
    EXPECT_EQ(zeqGetCompressDecompressFunctions(world, nullptr, &back), 0);
    EXPECT_EQ(zeqGetCompSizeEstimator(world, &estimator), 0);
    EXPECT_EQ(zeqGetCompressDecompressInfo(world, &info), 0);
    EXPECT_TRUE(there == compress && back == expand && estimator == estimate && info == &mark);
}

TEST(SkipPadBytes, StopsAtTheFirstOtherOctet) {
    // A pad of -1 stands for the octet FF. Input that is padding to its end gives 4 and an empty
    // buffer, while input without padding is left as it was.
    const struct {
        const char* octets;
        int pad;
        int code;
        const char* left;
    } cases[] = {
        {"00 00 30 03", 0, 0, "30 03"}, {"00 00 00", 0, 4, ""}, {"FF 01", -1, 0, "01"}, {"30", 0, 0, "30"}};
    TestWorld world({integer()});
    zeqSetFlags(world, TRAPPING | COMPRESS);  // the padding stands in front of what is compressed
    for (const auto& [text, pad, code, left] : cases) {
        std::vector<uint8_t> octets = hex(text);
        DataBuffer buffer{octets.size(), octets.data()};
        EXPECT_EQ(zeqSkipPadBytes(world, &buffer, pad), code) << text;
        EXPECT_EQ(to_hex(buffer), left);
    }
    // Address 8 is not readable. With TRAPPING set, the fault on reading it comes back as code 14;
    // a null pointer has a code of its own.
    DataBuffer nowhere{4, reinterpret_cast<void*>(8)};
    EXPECT_EQ(zeqSkipPadBytes(world, &nowhere, 0), 14);
    nowhere.value = nullptr;
    EXPECT_EQ(zeqSkipPadBytes(world, &nowhere, 0), 11);
}

}  // namespace
}  // namespace qorvun::test
