/*
 * Puts a codec through round trips in every stored form, encodings cut short, and allocations that
 * fail. The round trips build a fresh TestWorld for each form; the other two trials use the
 * caller's world and check the CountingMemory balance after each call. The memory trial encodes
 * first, and its decoding half reads the buffer left by the one encoding that succeeded.
 */
#include "support/codec_trials.h"

#include <gtest/gtest.h>

namespace qorvun::test {

void expect_same_in_every_form(const Codec& codec, const Type& type, const std::string& value,
                               const std::string& encoding, const std::function<Type(const Type&)>& around) {
    for (const Type& form : every_form(type, codec.lacks)) {
        SCOPED_TRACE(form.form());
        const Type pdu = around(form);
        TestWorld world({pdu}, {.links = codec.links});
        world.use(codec.rules);
        if (codec.prepare) codec.prepare(world);
        EXPECT_EQ(world.encode(pdu, value), encoding);
        EXPECT_EQ(world.decode(pdu, encoding), value);
    }
}

void expect_prefixes_refused(TestWorld& world, const Type& type, const std::string& encoding) {
    const std::vector<uint8_t> octets = world.octets_of(encoding);
    const uint64_t live = CountingMemory::live();
    for (size_t size = 1; size < octets.size(); ++size) {
        const std::string prefix = world.notation_of(std::span(octets).first(size));
        const std::string result = world.decode(type, prefix);
        const bool isBinary = world.notation() == TestWorld::Notation::Hex;
        EXPECT_TRUE(isBinary ? world.code() == ZEQ_END_OF_INPUT : world.code() != 0)
            << prefix << " gives " << result;
        ASSERT_EQ(CountingMemory::live(), live) << "not released after " << prefix;
    }
}

void expect_lack_of_memory_survived(TestWorld& world, const Type& type, const std::string& value) {
    void* const made = world.make(type, value);
    const int pdu = world.pdu(type);
    const uint64_t live = CountingMemory::live();

    DataBuffer encoding{};
    int code = ZEQ_OUT_OF_MEMORY;
    // Fails the first allocation, then the second, and so on: if encoding takes three, k = 4
    // succeeds and leaves the complete encoding for the decoding below.
    for (uint64_t k = 1; code; ++k) {
        world.fail_allocation(k);
        encoding = {};
        code = zeqEncode(world, pdu, made, &encoding);
        world.fail_allocation(0);
        if (!code) break;
        ASSERT_EQ(code, ZEQ_OUT_OF_MEMORY) << "encoding, allocation " << k << ": " << world.message();
        ASSERT_EQ(CountingMemory::live(), live) << "not released after encoding, allocation " << k;
    }

    void* decoded;
    const auto decode = [&](uint64_t failing) {
        // The decoder works on copies, so whatever it changes in them doesn't reach the next try.
        DataBuffer input = encoding;
        int pdunum = pdu;
        decoded = nullptr;
        world.fail_allocation(failing);
        const int result = zeqDecode(world, &pdunum, &input, &decoded);
        world.fail_allocation(0);
        return result;
    };
    for (uint64_t k = 1; (code = decode(k)) != 0; ++k) {
        ASSERT_EQ(code, ZEQ_OUT_OF_MEMORY) << "decoding, allocation " << k << ": " << world.message();
        // The one extra block is the encoding, which is held until the end.
        ASSERT_EQ(CountingMemory::live(), live + 1) << "not released after decoding, allocation " << k;
    }
    // A decoder that swallowed a failed allocation would return 0 with fewer live blocks, so the
    // count is compared with a run where nothing fails. The first result must go before that run,
    // or both would count.
    const uint64_t taken = CountingMemory::live();
    world.release(type, decoded);
    ASSERT_EQ(decode(0), 0);
    EXPECT_EQ(taken, CountingMemory::live()) << "decoded without a part that got no memory";
    world.release(type, decoded);
    zeqFreeBuf(world, encoding.value);
}

}  // namespace qorvun::test
