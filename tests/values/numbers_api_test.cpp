// What needs a world: texts in work memory, in the application's memory, and raised messages.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/call.h"
#include "qorvun/api.h"
#include "qorvun/values.h"
#include "values/oid/oid_iri.h"
#include "values/real/real_in_call.h"

using namespace qorvun;

namespace {

// Gives each test an initialized record and ends it afterwards. Tests that need the inside of the
// library go through world() and run_call; the others use the record as an application would.
class NumbersApi : public testing::Test {
protected:
    NumbersApi() {
        table_.initRoutine = [](ZeqGlobal*) {};
        table_.layoutVersion = 15;
        EXPECT_EQ(zeqinit(&record_, &table_), 0);
    }
    ~NumbersApi() override { zeqterm(&record_); }

    World& world() { return *world_of(&record_); }

    // Runs a body inside a call and returns the message that ends it.
    template <class Body>
    std::string message_of(Body body) {
        // A fault raised in the body ends the call here, and its text is still in the record
        // afterwards. A body that ends normally goes on to return 0.
        run_call(world(), {.operation = 0}, [&](World& world) {
            body(world);
            return 0;
        });
        return record_.messageBuffer;
    }

    // zeqinit is given the address of this table, so it has to live as long as the record.
    ControlTable table_{};
    ZeqGlobal record_;
};

TEST_F(NumbersApi, RealTextsAreComposedOrRefused) {
    run_call(world(), {.operation = 0}, [](World& world) {
        const DecimalReal real = checked_real(world, "12300");
        // The canonical form moves trailing zeros into the exponent: 12300 is 123 times 10^2.
        EXPECT_STREQ(composed_real(world, real, RealStyle::Canonical).data(), "123.E2");
        // A one and 999999 zeros are a million characters, which is still composed. The exponent
        // of two thousand million below is refused before such a text is built.
        EXPECT_EQ(composed_real(world, checked_real(world, "1E999999"), RealStyle::Positional).size(),
                  1000000u);
        return 0;
    });
    EXPECT_EQ(message_of([](World& world) {
                  composed_real(world, checked_real(world, "1E2000000000"), RealStyle::Positional);
              }),
              "E0021E: Exponent too long: 2000000000.\n");
    EXPECT_EQ(message_of([](World& world) { checked_real(world, "1E"); }),
              "E0039E: Expected digits in exponent.\n");
}

TEST_F(NumbersApi, IriFaultsAreRaisedWithTheArc) {
    // Below the first arc 1 the second can be at most 39. The message names the arc at fault, not
    // the whole text.
    EXPECT_EQ(message_of([](World& world) { _zeq_check_oid_iri(world, "/1/40/7", true); }),
              "E0335E: Invalid arc in the OID internationalized resource identifier value: '40'.\n");
}

TEST_F(NumbersApi, HugeIntegersHaveHexadecimalTextsInAndOutsideCalls) {
    const std::vector<uint8_t> octets(1000, 0xA5);
    std::string expected = "0x0";
    for (size_t i = 0; i < octets.size(); ++i) expected += "A5";
    EXPECT_EQ(zeqHugeToHexString(&record_, 1000, octets.data(), 1), expected);
    // The vector has just 1000 octets, so the length must be refused before any octet beyond them
    // is read.
    EXPECT_EQ(zeqHugeToHexString(&record_, 1'000'000, octets.data(), 1), nullptr);
    run_call(world(), {.operation = 0}, [&](World& world) {
        const char* const first = zeqHugeToHexString(world.record, 1000, octets.data(), 1);
        EXPECT_STREQ(zeqHugeToHexString(world.record, 1, octets.data(), 0), "0xA5");
        // The first text must survive the second call, so the two cannot share one buffer.
        EXPECT_EQ(first, expected);
        return 0;
    });
}

TEST(HugeIntegerType, HasTheBoundsOfItsFirstConstraint) {
    // Lays out a bound as the type below describes it: a length of fieldWidth octets, and the
    // address of the octets at dataOffset.
    struct Held {
        uint32_t length;
        const uint8_t* octets;
    };
    const uint8_t octets[] = {0x01, 0x02};
    const Held lower = {1, octets};
    const Held upper = {2, octets};
    const void* const range[] = {&lower, &upper};
    const void* const openRange[] = {nullptr, &upper};
    // In turn: a range with both bounds, a single lower bound, a range whose lower bound is null,
    // and a kind of constraint that gives no bounds.
    const ConstraintRecord constraints[] = {
        {0, 14, {range}}, {0, 15, {&lower}}, {0, 14, {openRange}}, {0, 1, {range}}};
    const struct { uint32_t lower, upper; } expected[] = {{1, 2}, {1, 0}, {0, 2}, {0, 0}};
    ControlTable table{};
    table.constraints = constraints;
    ZeqGlobal record{};
    record.controlTable = &table;
    TypeRecord type{};
    type.kind = 62;
    type.fieldWidth = sizeof(uint32_t);
    type.dataOffset = offsetof(Held, octets);
    for (uint16_t i = 0; i < std::size(constraints); ++i) {
        type.constraints = i;
        // The 9 is there to be overwritten: a missing bound has to be reported as length 0 and a
        // null address, not left alone.
        uint32_t lowerLength = 9, upperLength = 9;
        uint8_t *lowerOctets, *upperOctets;
        zeqGetHugeIntBounds(&record, &type, &lowerLength, &lowerOctets, &upperLength, &upperOctets);
        EXPECT_EQ(lowerLength, expected[i].lower) << i;
        EXPECT_EQ(upperLength, expected[i].upper) << i;
        EXPECT_EQ(lowerOctets, lowerLength ? octets : nullptr) << i;
        EXPECT_EQ(upperOctets, upperLength ? octets : nullptr) << i;
    }
    table.constraints = nullptr;  // no type has any
    uint32_t length;
    uint8_t* bound;
    zeqGetHugeIntBounds(&record, &type, &length, &bound, &length, &bound);
    EXPECT_EQ(bound, nullptr);
}

TEST_F(NumbersApi, OidTextsFillTheCallersBufferOrNewMemory) {
    // 2A is 42 = 40 * 1 + 2, the arcs 1 and 2. 86 48 is 6 * 128 + 72 = 840.
    uint8_t contents[] = {0x2A, 0x86, 0x48};
    EncodedOid oid = {3, contents};

    char small[] = "######";
    // Six characters hold five of the text and the terminator, so 1.2.840 is cut to 1.2.8 and the
    // call returns 1.
    DataBuffer text = {6, small};
    EXPECT_EQ(zeqEncodedOidToDotVal(&record_, &oid, &text), 1);
    EXPECT_STREQ(small, "1.2.8");
    EXPECT_EQ(text.length, 6u);

    char exact[8];
    text = {sizeof exact, exact};
    EXPECT_EQ(zeqEncodedOidToDotVal(&record_, &oid, &text), 0);
    EXPECT_STREQ(exact, "1.2.840");
    EXPECT_EQ(text.length, 8u);

    // Without a buffer the function allocates one, which the caller has to free with
    // zeqFreeMemory.
    text = {};
    EXPECT_EQ(zeqEncodedOidToAsnVal(&record_, &oid, &text), 0);
    EXPECT_STREQ(static_cast<char*>(text.value), "{ 1 2 840 }");
    zeqFreeMemory(&record_, text.value);

    text = {};
    // In a relative identifier the first octet is an arc like the others, so 42 is not split into
    // 1 and 2. The length of 11 includes the terminator.
    EXPECT_EQ(zeqEncodedRelOidToAsnVal(&record_, &oid, &text), 0);
    EXPECT_STREQ(static_cast<char*>(text.value), "{ 42 840 }");
    EXPECT_EQ(text.length, 11u);
    zeqFreeMemory(&record_, text.value);

    // Allocated texts end at 2047 characters.
    std::vector<uint8_t> many(3000, 0x01);
    oid = {3000, many.data()};
    text = {};
    // 3000 arcs of one digit and 2999 dots would be 5999 characters. The shortened text is still
    // allocated, so it has to be freed even though the call returns 1.
    EXPECT_EQ(zeqEncodedRelOidToDotVal(&record_, &oid, &text), 1);
    EXPECT_EQ(strlen(static_cast<char*>(text.value)), 2047u);
    EXPECT_EQ(text.length, 2048u);
    zeqFreeMemory(&record_, text.value);

    oid = {0, contents};
    text = {0, small};
    EXPECT_EQ(zeqEncodedOidToDotVal(&record_, &oid, &text), 5);
    // On this error the pointer is cleared, although it came in with the address of small.
    EXPECT_EQ(text.value, nullptr);
    EXPECT_EQ(zeqEncodedOidToDotVal(nullptr, &oid, &text), 6);
}

TEST_F(NumbersApi, OidContentsFillTheCallersBufferOrNewMemory) {
    uint8_t room[4] = {9, 9, 9, 9};
    EncodedOid oid = {4, room};
    EXPECT_EQ(zeqDotValToEncodedOid(&record_, "1.2.840", &oid), 0);
    EXPECT_EQ(oid.length, 3);
    // The octet behind the three used ones was 9 and is now 0.
    EXPECT_EQ(std::vector(room, room + 4), (std::vector<uint8_t>{0x2A, 0x86, 0x48, 0x00}));
    // The length is still 3 from the call before and now counts as the size of the buffer, so four
    // arcs of one octet each do not fit.
    EXPECT_EQ(zeqDotValToEncodedRelOid(&record_, "1.2.3.4", &oid), 1);

    oid = {};
    EXPECT_EQ(zeqAsnValToEncodedRelOid(&record_, "{ 840 1 }", &oid), 0);
    EXPECT_EQ(std::vector(oid.value, oid.value + oid.length), (std::vector<uint8_t>{0x86, 0x48, 0x01}));
    zeqFreeMemory(&record_, oid.value);

    oid = {0, room};
    EXPECT_EQ(zeqAsnValToEncodedOid(&record_, "{ 1 40 }", &oid), 33);
    EXPECT_EQ(oid.value, nullptr);

    record_.getMemory = [](ZeqGlobal*, uint64_t) -> void* { return nullptr; };
    // The failed call above has left value null, so this one asks for memory, gets none and
    // returns 8.
    EXPECT_EQ(zeqDotValToEncodedOid(&record_, "1.2", &oid), 8);
    EXPECT_EQ(oid.value, nullptr);
}

}  // namespace
