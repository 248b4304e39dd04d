// A world for tests, started on the types of the test.
//
//     const Type rec = sequence("Rec", {{"a", integer(0, 7)},
//                                       {"b", octets().size(0, 7), optional},
//                                       {"c", boolean(), default_("TRUE")}});
//     TestWorld world({rec}, {.links = {zeqLinkBer}});
//     world.use(ZEQ_DER);
//     EXPECT_EQ(world.encode(rec, "{a 5}"), "30 03 02 01 05");
//     EXPECT_EQ(world.decode(rec, "30 03 02 01 05"), "{a 5, c TRUE}");
//
//     void* value = world.make(rec, "{a 5, b '4142'H}");  // the address that a decoder would give
//     EXPECT_EQ(zeqEncode(world, world.pdu(rec), value, &output), 0);
//     EXPECT_EQ(world.text_of(rec, value), "{a 5, b '4142'H}");
//
// Types (support/types.h) say how their values are stored: octets(Store::Inline), integer().pointer(),
// sequence_of(rec, Store::Linked). every_form() gives a type in all its forms, to run one value through each.
// The types given to the world are PDU 1, 2, ...; inner types need no mention. Whoever asks the world about a
// type passes the same Type object, not an equal one.
//
// Values are written in a small value notation: support/value_text.h.
//
// Memory is counted. When the last world of a test ends, everything must have been released: values from
// make() are the world's own, what a decoder or an encoder handed out is the test's. fail_allocation() lets
// memory run out. What every codec must stand is ready in support/codec_trials.h: all stored forms, encodings
// that break off, no memory.
#pragma once

#include "support/control_table.h"
#include "support/counting_memory.h"
#include "support/hex.h"
#include "support/value_text.h"

namespace qorvun::test {

class TestWorld {
public:
    explicit TestWorld(std::vector<Type> pdus, TableOptions options = {});
    ~TestWorld();
    TestWorld(const TestWorld&) = delete;
    TestWorld& operator=(const TestWorld&) = delete;

    operator ZeqGlobal*() { return &record_; }
    ZeqGlobal* operator->() { return &record_; }
    World& core() { return *world_of(&record_); }
    Table& table() { return table_; }

    TypeRef type(const Type& type) { return core().type(table_.index(type)); }
    int pdu(const Type& type) const { return table_.pdu(type); }

    // The address that a decoder would give for this value. The world releases it, unless the test did.
    void* make(const Type& type, std::string_view text);
    std::string text_of(const Type& type, void* value) { return test::text_of(ref(type, value)); }
    ValueRef ref(const Type& type, void* value) {
        return {this->type(type), static_cast<uint8_t*>(value), false};
    }
    void release(const Type& type, void* value);  // one that a decoder has made

    // Puts encoding rules in force. Encodings under the XML rules and JSON are then given and compared as the
    // texts they are, all others in hexadecimal, unless the test says otherwise.
    enum class Notation : bool { Hex, Text };
    void use(uint32_t encodingRules, std::optional<Notation> notation = {});
    std::vector<uint8_t> octets_of(std::string_view encoding) const;
    Notation notation() const { return notation_; }
    std::string notation_of(std::span<const uint8_t> octets) const;
    // From value notation to an encoding and back. When the call fails, its message.
    std::string encode(const Type& type, std::string_view value);
    std::string decode(const Type& type, std::string_view encoding);
    int code() const { return code_; }  // of the last encode() or decode()

    // The last message, without the end of its line.
    std::string message() const;

    // The k-th allocation from now on fails, and all that follow it; 0: none.
    void fail_allocation(uint64_t k) { CountingMemory::fail_at(k); }

private:
    std::string failure() const;

    struct Piece {
        void* address;
        uint64_t number;
    };

    Table table_;
    ZeqGlobal record_{};
    std::vector<Piece> made_;
    int code_ = 0;
    Notation notation_ = Notation::Hex;
};

}  // namespace qorvun::test
