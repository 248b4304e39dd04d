#include "core/savepoint.h"

#include <gtest/gtest.h>

#include "codec/element_sink.h"
#include "core/call.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// A decoder tries one alternative after the other; what a failed trial made is gone.
TEST(Savepoint, UndoesAFailedTrial) {
    const Type record = sequence("Rec", {{"a", octets()}, {"b", sequence_of(octets())}});
    TestWorld world({record});
    void* value = nullptr;
    uint64_t pieces = 0;

    const int code = run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World& w) {
        dopenOut(w, nullptr, 0, 0);
        const ValueRef whole = new_value(w, ValueSlot::outermost(w, world.type(record), &value));
        const ValueRef a = component_of(whole, "a");
        const ValueRef b = component_of(whole, "b");
        write_value(w, ValueSlot::in_parent(a.type, a.place), "'01'H");

        pieces = CountingMemory::live();
        const Savepoint beforeTrial(w);
        try {
            const NestingLevel level(w, b.type.kind());
            follow(w, b.place);
            allcWork(w, 100'000);
            write_value(w, ValueSlot::in_parent(b.type, b.place), "{'02'H, '03'H, '04'H}");
            fail(w, Row::EndOfInput);
        } catch (const Raised&) {
            beforeTrial.rollback();
        }
        EXPECT_EQ(CountingMemory::live(), pieces);
        EXPECT_EQ(w.call.follows, nullptr);
        EXPECT_EQ(w.call.seqSetDepth, 0u);

        write_value(w, ValueSlot::in_parent(b.type, b.place), "{'05'H}");
        dclosOut(w);
        return 0;
    });
    EXPECT_EQ(code, 0);
    EXPECT_EQ(world.text_of(record, value), "{a '01'H, b {'05'H}}");
    world.release(record, value);
}

// In the caller's buffer the trial's room is free again.
TEST(Savepoint, GivesRoomInTheCallersBufferBack) {
    const Type text = octets();
    TestWorld world({text});
    alignas(8) uint8_t buffer[64];
    run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World& w) {
        dopenOut(w, buffer, sizeof buffer, 0);
        void* value = nullptr;
        for (int trial = 0; trial < 100; ++trial) {
            const Savepoint beforeTrial(w);
            write_value(w, ValueSlot::outermost(w, world.type(text), &value), "'0102030405060708'H");
            EXPECT_EQ(value, buffer);
            if (trial < 99) beforeTrial.rollback();
        }
        EXPECT_EQ(dclosOut(w), 24u);
        return 0;
    });
}

}  // namespace
}  // namespace qorvun::test
