// What the application gets of a call besides the value, and how the call ends when the input is bad.
#include "ber/decode_cases.h"
#include "ber/personnel_record.h"
#include "support/codec_trials.h"

namespace qorvun::test {
namespace {

TEST(BerDecodeCall, RefusesEveryPrefix) {
    TestWorld world({kRecord}, {.links = kBerLinks});
    expect_prefixes_refused(world, kRecord, kRecordOctets);

    // Cuts fall into an explicit tag, a tagged CHOICE, an ANY and a string in segments. The first
    // encoding states its lengths; the second leaves those of all constructed levels open, so cuts
    // also fall between and inside end-of-contents octets.
    const Type wrapped = sequence("Wrapped", {{"i", integer().tagged(0)},
                                              {"c", choice("C", {{"n", null()}}).tagged(1)},
                                              {"a", any().tagged(2)},
                                              {"s", octets()}});
    TestWorld other({wrapped}, {.links = kBerLinks});
    expect_prefixes_refused(other, wrapped,
                            "30 16 A0 03 02 01 05 A1 02 05 00 A2 04 30 02 05 00 24 05 04 03 41 42 43");
    expect_prefixes_refused(
        other, wrapped,
        "30 80 A0 80 02 01 05 00 00 A1 80 05 00 00 00 A2 80 30 80 00 00 00 00 24 80 04 01 41 00 00 00 00");
}

// Only the memory count is asserted: a decode may succeed or fail but must leave nothing
// allocated. The good octet is put back after the inner loop, so one octet at a time differs from
// the record.
TEST(BerDecodeCall, SurvivesChangedOctets) {
    TestWorld world({kRecord}, {.links = kBerLinks});
    std::vector<uint8_t> octets = hex(kRecordOctets);
    const uint64_t live = CountingMemory::live();
    for (uint8_t& octet : octets) {
        const uint8_t good = octet;
        // As a length, 0x7F is the largest short form, 0x80 is indefinite and 0x84 announces four
        // more octets. In an identifier, good ^ 0x20 flips the constructed bit.
        for (const int changed : {0x00, 0x01, 0x7F, 0x80, 0x84, 0xFF, good ^ 0x20, good + 1}) {
            octet = static_cast<uint8_t>(changed);
            world.decode(kRecord, to_hex(octets));
            ASSERT_EQ(CountingMemory::live(), live) << to_hex(octets);
        }
        octet = good;
    }
}

// ---- hostile input

TEST(BerDecodeCall, BelievesNoLength) {
    const Type type = octets();
    TestWorld world({type}, {.links = kBerLinks});
    const uint64_t before = CountingMemory::allocations();
    // The length claims 4294967280 octets where one follows; the refusal may cost one allocation
    // at most.
    EXPECT_EQ(world.decode(type, "04 84 FF FF FF F0 41").substr(0, 6), "D0081S");
    EXPECT_EQ(world.code(), 4);
    EXPECT_LE(CountingMemory::allocations() - before, 1u);
}

TEST(BerDecodeCall, Nesting) {
    const Type node =
        sequence("Node", {{"next", ref("Node").pointer(), optional}, {"a", null(), addition, optional}})
            .extensible();
    TestWorld world({node}, {.links = kBerLinks});
    // Builds from the inside out: nested(2) is 30 80 30 80 00 00 00 00. The innermost node is
    // empty, which is valid as both components are optional. 64 levels are accepted, 65 end with
    // code 109.
    const auto nested = [](int levels) {
        std::string encoding;
        for (int i = 0; i < levels; ++i) encoding = "30 80 " + encoding + "00 00 ";
        return encoding;
    };
    EXPECT_EQ(world.decode(node, nested(64)).substr(0, 6), "{next ");
    world.decode(node, nested(65));
    EXPECT_EQ(world.code(), 109);

    // What is passed over may be as deep as it likes.
    std::vector<uint8_t> skipped = {0x30, 0x80, 0xBF, 0x21, 0x80};
    for (int i = 0; i < 100000; ++i) skipped.insert(skipped.end(), {0x30, 0x80});
    // The zeros that resize appends are end-of-contents octets: two for each of the 100000 inner
    // levels, two for the unknown [33] and two for the node itself.
    skipped.resize(skipped.size() + 200004);
    EXPECT_EQ(world.decode(node, to_hex(skipped)), "{}");
}

// ---- identifiers and lengths

TEST(BerDecodeCall, LongForms) {
    const Type far = integer().implicit(1000);
    const Type thirty = integer().implicit(30);
    // 87 68 is 7 * 128 + 104 = 1000. A leading 80 adds nothing to the number and passes in BER
    // with ZEQ_RELAXED, but not in DER with it. Tag 30 fits into one octet, so 9F 1E is refused;
    // 81 80 00 is 16384, more than 14 bits hold. The last two have a length of 2^32 and an
    // indefinite length on a primitive encoding.
    expect_decoded({
        {far, "9F 87 68 01 05", "5"},
        {far, "9F 87 68 84 00 00 00 01 05", "5"},
        {far, "9F 80 87 68 01 05", "D0018E"},
        {far, "9F 80 87 68 01 05", "5", ZEQ_BER, ZEQ_RELAXED},
        {far, "9F 80 87 68 01 05", "D0018E", ZEQ_DER, ZEQ_RELAXED},
        {thirty, "9F 1E 01 05", "D0018E"},
        {thirty, "9F 81 80 00 01 05", "D0019E"},
        {thirty, "9E 85 01 00 00 00 00", "D0026S"},
        {thirty, "9E 80 01 05 00 00", "D0051S"},
    });
}

// ---- the call

TEST(BerDecodeCall, IdentifiesThePdu) {
    const Type a = integer().named("A"), b = boolean().named("B");
    TestWorld plain({a, b}, {.links = kBerLinks});
    TestWorld identifying({a, b}, {.links = kBerLinks, .identifiesPdus = true});
    // pdu and octets are copies, so each call starts afresh, and the pair shows the number that
    // zeqDecode left in pdu. zeqFreePDU runs after refusals as well.
    const auto decode = [](TestWorld& world, int pdu, std::vector<uint8_t> octets) {
        DataBuffer input{octets.size(), octets.data()};
        void* value = nullptr;
        const int code = zeqDecode(world, &pdu, &input, &value);
        zeqFreePDU(world, pdu, value);
        return std::pair(code, pdu);
    };
    EXPECT_EQ(decode(plain, 0, {1, 1, 0}), std::pair(3, 0));
    EXPECT_EQ(plain.message(), "D0003S: PDU number not in range: 0.");
    EXPECT_EQ(decode(plain, 7, {1, 1, 0}).first, 3);
    EXPECT_EQ(decode(plain, 1, {1, 1, 0}).first, 9);
    // PDU numbers follow the order of the types: 01 is the tag of BOOLEAN, so 0 becomes 2, and 02
    // leads to 1.
    EXPECT_EQ(decode(identifying, 0, {1, 1, 0}), std::pair(0, 2));
    EXPECT_EQ(decode(identifying, 0, {2, 1, 0}), std::pair(0, 1));
    EXPECT_EQ(decode(identifying, 0, {5, 0}).first, 5);
    EXPECT_EQ(identifying.message(), "D0054S: PDU tag not recognized: [UNIVERSAL 5].");
    identifying->compatibilityFlags = 0x01000000;
    // With this flag the tag outweighs a number within range, so 1 becomes 2, but 7 is still
    // refused.
    EXPECT_EQ(decode(identifying, 1, {1, 1, 0}), std::pair(0, 2));
    EXPECT_EQ(decode(identifying, 7, {1, 1, 0}).first, 3);
}

TEST(BerDecodeCall, IgnoresThePduTagWhenAsked) {
    // The tag number is not compared, but for strings the constructed bit still counts: A2 makes
    // 04 01 41 a segment that holds 41, while 82 makes the same three octets the value. For an
    // INTEGER that bit does not matter either.
    expect_decoded({
        {integer().implicit(1), "A2 01 05", "5", ZEQ_BER, IGNORE_PDU_TAG},
        {octets().implicit(1), "A2 03 04 01 41", "'41'H", ZEQ_BER, IGNORE_PDU_TAG},
        {octets().implicit(1), "82 03 04 01 41", "'040141'H", ZEQ_BER, IGNORE_PDU_TAG},
        {containing(null()).implicit(1), "A2 04 04 02 05 00", "CONTAINING NULL", ZEQ_BER, IGNORE_PDU_TAG},
        {integer(Store::Huge).implicit(1), "A2 01 05", "5", ZEQ_BER, IGNORE_PDU_TAG},
    });
}

TEST(BerDecodeCall, AdvancesAlongTheInput) {
    const Type number = integer();
    TestWorld world({number}, {.links = kBerLinks});
    zeqSetPresetDecFlags(world, PRESET_ADVANCE_INPUT);
    std::vector<uint8_t> octets = hex("02 01 05 02 02 01 00");
    DataBuffer input{octets.size(), octets.data()};
    // input lives outside the loop because each call moves it past what it read, 3 octets and then
    // 4. The byte count checked afterwards is that of the last call, not the sum 7.
    for (const int64_t expected : {5, 256}) {
        int pdu = 1;
        void* value = nullptr;
        ASSERT_EQ(zeqDecode(world, &pdu, &input, &value), 0);
        EXPECT_EQ(world.text_of(number, value), std::to_string(expected));
        world.release(number, value);
    }
    EXPECT_EQ(input.length, 0u);
    EXPECT_EQ(zeqGetBytesReadByDecoder(world), 4u);
}

TEST(BerDecodeCall, FillsTheCallersBuffer) {
    const Type type = sequence_of(octets());
    TestWorld world({type}, {.links = kBerLinks});
    std::vector<uint8_t> octets = hex("30 06 04 01 41 04 01 42");
    alignas(8) uint8_t buffer[256];
    size_t needed = 0;
    // The room grows by 8 until the value fits, and code 1 is the only failure allowed on the way.
    // The length reported on success must equal room, the smallest multiple of 8 that suffices.
    for (size_t room = 8; !needed; room += 8) {
        DataBuffer input{octets.size(), octets.data()};
        zeqSetDecodingLength(world, room);
        int pdu = 1;
        void* value = buffer;
        const int code = zeqDecode(world, &pdu, &input, &value);
        if (code) {
            ASSERT_EQ(code, 1) << world.message();
            continue;
        }
        needed = zeqGetDecodingLength(world);
        EXPECT_EQ(value, buffer);
        EXPECT_EQ(needed, room);
        EXPECT_EQ(world.text_of(type, value), "{'41'H, '42'H}");
    }
}

// A growing list has moved inside the buffer when the room ends.
TEST(BerDecodeCall, GivesTheCallersBufferBack) {
    const Type type = sequence_of(octets(), Store::Inline);
    TestWorld world({type}, {.links = kBerLinks});
    std::vector<uint8_t> octets = {0x30, 0x80};
    for (int i = 0; i < 100; ++i) octets.insert(octets.end(), {4, 1, 5});
    octets.insert(octets.end(), {0, 0});
    DataBuffer input{octets.size(), octets.data()};
    alignas(8) uint8_t buffer[2048];
    zeqSetDecodingLength(world, sizeof buffer);
    int pdu = 1;
    void* value = buffer;
    EXPECT_EQ(zeqDecode(world, &pdu, &input, &value), 1);
    EXPECT_EQ(value, buffer);
}

// A decoder that prints its messages goes on after all but the severe ones, and returns the first.
TEST(BerDecodeCall, PrintsMessagesAndGoesOn) {
    const Type rec = sequence("Rec", {{"a", integer()}, {"b", boolean()}, {"c", sequence_of(bits())}});
    TestWorld world({rec}, {.links = kBerLinks});
    // Static because the callback is a plain function pointer, so its lambda can capture no
    // locals; cleared because it outlives a run of the test.
    static std::string printed;
    printed.clear();
    zeqSetUserVprint(world, nullptr, [](ZeqGlobal*, const char* format, va_list arguments) {
        char line[1000];
        vsnprintf(line, sizeof line, format, arguments);
        printed += line;
        return 0;
    });
    world->decodingFlags |= PRINT_ERRORS;
    // In order: 02 02 00 05 is needlessly long, 04 00 stands where b is due, 01 02 FF FF is a
    // BOOLEAN of two octets, 03 02 09 FF claims nine unused bits, 02 00 is no BIT STRING and 05 00
    // follows the last component. 03 02 04 F1 brings no message although an unused bit is set.
    world.decode(rec, "30 18 02 02 00 05 04 00 01 02 FF FF 30 0A 03 02 09 FF 02 00 03 02 04 F1 05 00");
    EXPECT_EQ(world.code(), 5);
    std::string rows;
    for (size_t at = printed.find("D0"); at != std::string::npos; at = printed.find("\nD0", at + 1))
        rows += printed.substr(at + (printed[at] == '\n'), 6) + " ";
    EXPECT_EQ(rows, "D0022E D0033E D0037E D0035E D0033E D0047E ");
}

}  // namespace
}  // namespace qorvun::test
