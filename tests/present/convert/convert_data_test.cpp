/*
 * Converts buffers between plain octets, hexadecimal and Base64 and checks the result, the code
 * and the message, then checks how memory-management errors leave the library. The convert helper
 * lets the library allocate the output, copies it and gives it back, so the tables compare plain
 * strings. The error cases go through jump_code, which sets a jump target in the world and reports
 * the code that arrives there.
 */
#include <gtest/gtest.h>

#include <csetjmp>
#include <numeric>

#include "qorvun/present.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

enum Format : unsigned { kBinary = 1, kHex = 2, kBase64 = 4 };

// The buffer borrows the view's characters, so the text must outlive it; the cast is there because
// DataBuffer holds a pointer to mutable memory.
DataBuffer buffer(std::string_view text) {
    return {text.size(), const_cast<char*>(text.data())};
}

// The result, or the code and the message.
std::string convert(TestWorld& world, std::string_view text, unsigned from, unsigned to) {
    // An output of length 0 asks the call to allocate the result, which is why the success path
    // has to free it.
    DataBuffer input = buffer(text), output{};
    const int code = zeqConvertData(world, &input, from, &output, to);
    if (code != 0) return std::to_string(code) + " " + world.message();
    // Copied by length and before the release, since a binary result can hold zero octets.
    const std::string result(static_cast<char*>(output.value), output.length);
    zeqFreeMemory(world, output.value);
    return result;
}

// White space is skipped and a missing last hex digit counts as 0: "4 1 4 2 4" reads as 41 42 40,
// which is "AB@". In Base64 the padding ends the text, so "QQ==QUJD" gives just "A". With equal
// formats the text comes back untouched, blanks included.
TEST(ConvertData, BetweenAllFormats) {
    TestWorld world({integer()});
    const struct {
        std::string_view text;
        unsigned from, to;
        std::string_view result;
    } kCases[] = {
        {"ABC", kBinary, kHex, "414243"},
        {"ABC", kBinary, kBase64, "QUJD"},
        {"AB", kBinary, kBase64, "QUI="},
        {"A", kBinary, kBase64, "QQ=="},
        {"\xff\xfe\xfd", kBinary, kBase64, "//79"},
        {"f\xA0", kBinary, kBinary, "f\xA0"},
        {" 4\t1 4\n2 4 ", kHex, kBinary, "AB@"},
        {"a b c", kHex, kHex, "a b c"},
        {"41 4", kHex, kBase64, "QUA="},
        {"QUJD", kBase64, kBinary, "ABC"},
        {"Q\r\nU I =ignored", kBase64, kBinary, "AB"},
        {"QQ==QUJD", kBase64, kBinary, "A"},
        {"//79QUJD", kBase64, kHex, "FFFEFD414243"},
        {"Q", kBase64, kBase64, "Q"},
        {" \n", kHex, kBase64, ""},
        {"", 1, 3, ""},
    };
    for (const auto& c : kCases) EXPECT_EQ(convert(world, c.text, c.from, c.to), c.result) << c.text;
}

// Positions count from 1 and include skipped blanks: in "QUJD Q" the incomplete group is reported
// at 6. In "Q=Q=" the padding comes one character too early, hence 2.
TEST(ConvertData, RefusesBadInput) {
    TestWorld world({integer()});
    const std::string bad = "5 Invalid sequence of octets in the input buffer.  Input position ";
    const struct {
        std::string_view text;
        unsigned from;
        std::string message;
    } kCases[] = {
        {"0G", kHex, bad + "2."},
        {"QUJ", kBase64, bad + "3."},
        {"QUJD Q", kBase64, bad + "6."},
        {"QU,D", kBase64, bad + "3."},
        {"Q=Q=", kBase64, bad + "2."},
        {"QQ=Q", kBase64, bad + "4."},
        {"ABC", 3, "25 Unknown data format was requested."},
    };
    for (const auto& c : kCases) EXPECT_EQ(convert(world, c.text, c.from, kBinary), c.message);

    world.fail_allocation(1);
    EXPECT_EQ(convert(world, "ABC", kBinary, kHex), "8 Out of memory.  Input position 0.");
}

// Eleven sizes in a row cover each remainder modulo 3, so Base64 results end with no, one and two
// padding characters.
TEST(ConvertData, LongTextsGoThroughTheResultItself) {
    TestWorld world({integer()});
    std::string octets(1000, '\0');
    // The char wraps round, so the 1000 octets contain all 256 values.
    std::iota(octets.begin(), octets.end(), '\0');
    for (size_t size = 990; size <= octets.size(); ++size) {
        const std::string_view part(octets.data(), size);
        const std::string hex = convert(world, part, kBinary, kHex);
        const std::string base64 = convert(world, part, kBinary, kBase64);
        EXPECT_EQ(convert(world, hex, kHex, kBase64), base64);
        EXPECT_EQ(convert(world, base64, kBase64, kHex), hex);
        EXPECT_EQ(convert(world, base64, kBase64, kBinary), part);
    }
}

TEST(ConvertData, WritesIntoTheCallersBuffer) {
    TestWorld world({integer()});
    char room[10] = "#########";
    DataBuffer input = buffer("ABC"), output{5, room};
    EXPECT_EQ(zeqConvertData(world, &input, kBinary, &output, kHex), 1);
    EXPECT_EQ(world.message(), "Output buffer too small.  Input position 0.");
    EXPECT_EQ(output.length, 5u);
    // The length is the room on the way in and the count on the way out (10 becomes 6), so it has
    // to be set again before a further call.
    output.length = 10;
    EXPECT_EQ(zeqConvertData(world, &input, kBinary, &output, kHex), 0);
    EXPECT_EQ(output.length, 6u);
    EXPECT_STREQ(room, "414243###");
    output.length = 0;  // then it isn't one
    EXPECT_EQ(zeqConvertData(world, &input, kBinary, &output, kHex), 0);
    EXPECT_NE(output.value, room);
    zeqFreeMemory(world, output.value);
    EXPECT_EQ(zeqConvertData(nullptr, &input, kBinary, &output, kHex), 6);
}

// The code with which zeqCnvtError jumps; 0 when it comes back.
int jump_code(TestWorld& world, uint32_t row, void* argument) {
    jmp_buf target;
    world->jumpTarget = &target;
    const int code = setjmp(target);
    // A jump arrives at setjmp with a nonzero code, so the 0 branch runs once and a code of 0
    // means that zeqCnvtError returned.
    if (code == 0) zeqCnvtError(world, row, argument);
    return code;
}

TEST(ConvertData, MemoryManagersLeaveThroughTheJumpTarget) {
    TestWorld world({integer()});
    char file[] = "in.ber";
    int64_t number = -7;
    // What the argument points to depends on the row: a file name for 69 and 139, a 64-bit number
    // for 50.
    const struct {
        uint32_t row;
        void* argument;
        int code;
        std::string message;
    } kCases[] = {
        {45, nullptr, 4, "Unexpected end of input buffer reached at input position 12."},
        {49, nullptr, 18, "Unrecognized memory object."},
        {69, file, 86, "Can not open input file: in.ber."},
        {139, file, 85, "Unexpected end of input file detected: in.ber at input position 12."},
        {142, nullptr, 18, "Undefined memory-management error."},
        {50, &number, 18, "Undefined memory-management error -7."},
    };
    world->byteOffset = 12;
    for (const auto& c : kCases) {
        EXPECT_EQ(jump_code(world, c.row, c.argument), c.code);
        EXPECT_EQ(world.message(), c.message);
    }
}

}  // namespace
}  // namespace qorvun::test
