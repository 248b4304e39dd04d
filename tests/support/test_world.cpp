#include "support/test_world.h"

#include <gtest/gtest.h>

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
    mallocp = CountingMemory::allocate;
    freep = CountingMemory::release;
    const int code = zeqinit(&record_, table_);
    EXPECT_EQ(code, 0) << "zeqinit";
}

TestWorld::~TestWorld() {
    CountingMemory::fail_at(0);
    for (const Piece& piece : made_)
        if (CountingMemory::number_of(piece.address) == piece.number) CountingMemory::release(piece.address);
    zeqterm(&record_);
    const bool isLast = --worlds == 0;
    EXPECT_TRUE(!isLast || CountingMemory::live() == 0) << "not released:" << CountingMemory::describe_live();
}

void* TestWorld::make(const Type& type, std::string_view text) {
    void* value = nullptr;
    const int code = run_call(core(), {.operation = ZEQ_DECODING}, [&](World& world) {
        dopenOut(world, nullptr, 0, 0);
        write_value(world, ValueSlot::outermost(world, this->type(type), &value), text);
        for (void* piece : std::span(world.decoded.pieces, world.decoded.count))
            made_.push_back({piece, CountingMemory::number_of(piece)});
        dclosOut(world);
        return 0;
    });
    EXPECT_EQ(code, 0) << text << ": " << message();
    return value;
}

std::string TestWorld::text_of(const Type& type, void* value) {
    return test::text_of(ValueRef{this->type(type), static_cast<uint8_t*>(value), false});
}

void TestWorld::release(const Type& type, void* value) {
    EXPECT_EQ(zeqFreePDU(&record_, pdu(type), value), 0);
}

std::string TestWorld::message() const {
    std::string text = record_.messageBuffer;
    while (text.ends_with('\n')) text.pop_back();
    return text;
}

}  // namespace qorvun::test
