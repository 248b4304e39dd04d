/*
 * Runs a library world on a control table built from the test's types, and takes values from
 * notation to an encoding and back. make() builds a value through the library's own decoding
 * memory and notes its pieces, so that the destructor can release those the test has left.
 * encode() and decode() keep the return code in code_ and give either the result or the failure as
 * text. Allocation goes through CountingMemory, whose state all worlds share; the leak check
 * therefore waits for the last world.
 */
#include "support/test_world.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>

#include "core/call.h"
#include "qorvun/variables.h"

namespace qorvun::test {

namespace {

std::atomic<int> worlds;

}  // namespace

TestWorld::TestWorld(std::vector<Type> pdus, TableOptions options)
    : table_(std::move(pdus), std::move(options)) {
    ++worlds;
    // The counting allocator must be in place before zeqinit(), so that what the world allocates
    // from its start on is counted too.
    mallocp = CountingMemory::allocate;
    freep = CountingMemory::release;
    const int code = zeqinit(&record_, table_);
    EXPECT_EQ(code, 0) << "zeqinit";
}

TestWorld::~TestWorld() {
    // Ends a shortage of memory that the test may have set up, before the world is shut down.
    CountingMemory::fail_at(0);
    // An address alone does not identify a piece: the test may have released it and the allocator
    // handed it out again. Only a matching allocation number shows that it is still the one from
    // make().
    for (const Piece& piece : made_)
        if (CountingMemory::number_of(piece.address) == piece.number) CountingMemory::release(piece.address);
    zeqterm(&record_);
    const bool isLast = --worlds == 0;
    EXPECT_TRUE(!isLast || CountingMemory::live() == 0) << "not released:" << CountingMemory::describe_live();
}

void* TestWorld::make(const Type& type, std::string_view text) {
    void* value = nullptr;
    const int code = run_call(core(), {.operation = ZEQ_DECODING, .isService = true}, [&](World& world) {
        dopenOut(world, nullptr, 0, 0);
        write_value(world, ValueSlot::outermost(world, this->type(type), &value), text);
        // The pieces are noted before dclosOut() ends the output they are listed in.
        for (void* piece : std::span(world.decoded.pieces, world.decoded.count))
            made_.push_back({piece, CountingMemory::number_of(piece)});
        dclosOut(world);
        return 0;
    });
    EXPECT_EQ(code, 0) << text << ": " << message();
    return value;
}

void TestWorld::release(const Type& type, void* value) {
    EXPECT_EQ(zeqFreePDU(&record_, pdu(type), value), 0);
}

void TestWorld::use(uint32_t encodingRules, std::optional<Notation> notation) {
    EXPECT_EQ(zeqSetEncodingRules(&record_, encodingRules), 0);
    // Without a stated notation, the three XML rules and JSON use plain text and the others
    // hexadecimal.
    const bool isText = encodingRules == ZEQ_XER || encodingRules == ZEQ_CXER || encodingRules == ZEQ_EXER ||
                        encodingRules == ZEQ_JSON;
    notation_ = notation.value_or(isText ? Notation::Text : Notation::Hex);
}

std::vector<uint8_t> TestWorld::octets_of(std::string_view encoding) const {
    return notation_ == Notation::Hex ? hex(encoding)
                                      : std::vector<uint8_t>(encoding.begin(), encoding.end());
}

std::string TestWorld::notation_of(std::span<const uint8_t> octets) const {
    return notation_ == Notation::Hex ? to_hex(octets) : std::string(octets.begin(), octets.end());
}

std::string TestWorld::encode(const Type& type, std::string_view text) {
    // The value stays in made_ and is released with the world, so the failure return needs no
    // cleanup.
    void* value = make(type, text);
    DataBuffer encoding{};
    code_ = zeqEncode(&record_, pdu(type), value, &encoding);
    if (code_) return failure();
    const std::string result = notation_of({static_cast<const uint8_t*>(encoding.value), encoding.length});
    zeqFreeBuf(&record_, encoding.value);
    return result;
}

std::string TestWorld::decode(const Type& type, std::string_view encoding) {
    const std::vector<uint8_t> octets = octets_of(encoding);
    // Memory of exactly this size lets the sanitizer see what is read behind it.
    const std::unique_ptr<uint8_t[]> copy(new uint8_t[octets.size()]);
    std::ranges::copy(octets, copy.get());
    DataBuffer input{octets.size(), copy.get()};
    // Passed by address, set to the PDU that is expected.
    int pdunum = pdu(type);
    void* value = nullptr;
    code_ = zeqDecode(&record_, &pdunum, &input, &value);
    if (code_) return failure();
    // The text must be taken first, as release() frees the value it is read from.
    const std::string result = text_of(type, value);
    release(type, value);
    return result;
}

// Falls back to the number, so a failed call without a message still gives a text such as "return
// code 5".
std::string TestWorld::failure() const {
    const std::string text = message();
    return text.empty() ? "return code " + std::to_string(code_) : text;
}

std::string TestWorld::message() const {
    std::string text = record_.messageBuffer;
    while (text.ends_with('\n')) text.pop_back();
    return text;
}

}  // namespace qorvun::test
