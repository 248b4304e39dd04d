// A world for tests, started on the types of the test.
//
//     const Type rec = sequence("Rec", {{"a", integer()}, {"b", octets(), optional}});
//     TestWorld world({rec}, {.links = {zeqLinkBer}});
//     void* value = world.make(rec, "{a 5, b '4142'H}");      // stored as a decoder stores it
//     EXPECT_EQ(world.text_of(rec, value), "{a 5, b '4142'H}");
//     EXPECT_EQ(world.encode(rec, "{a 5}"), "30 03 02 01 05");
//     EXPECT_EQ(world.decode(rec, "30 03 02 01 05"), "{a 5}");
//
// - Types: support/types.h. `octets(Store::Inline)`, `sequence_of(rec, Store::Linked)`: every stored form;
//   `every_form(type)` gives them all, to run one value through each.
// - Values as text: support/value_text.h.
// - The types given to the world are PDU 1, 2, ...; `world` itself goes wherever the library wants its
// record.
// - When the last world of a test ends, everything must have been released. Values from make() are the
//   world's own; what a decoder or an encoder allocated, the test releases.
// - What every codec must stand, support/codec_trials.h tries out: all stored forms, cut encodings, no
// memory.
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

    // The rules in force; those of the links are BER until then.
    void use(uint32_t encodingRules);
    // "{a 5}" to "30 03 02 01 05" and back; of a failure the message.
    std::string encode(const Type& type, std::string_view value);
    std::string decode(const Type& type, std::string_view encoding);
    int code() const { return code_; }  // of the last encode() or decode()

    // The last message, without the end of its line.
    std::string message() const;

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
};

}  // namespace qorvun::test
