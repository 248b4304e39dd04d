#include "codec/string_sink.h"

#include <gtest/gtest.h>

#include "core/call.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// A decoder stores as much as size_limit() allows. Between two neighbours it shows whether that is too much.
TEST(StringSink, FillsThePlaceOfAValueAndNoMore) {
    const struct {
        Type type;
        uint64_t size;
        const char* full;
    } kCases[] = {
        {octets().size(0, 5), 5, "'7777777777'H"},    {octets().size(5), 5, "'7777777777'H"},
        {bits().size(0, 13), 13, "'0111011101110'B"}, {bits().size(13), 13, "'0111011101110'B"},
        {ia5().size(0, 5), 5, "\"wwwww\""},           {ia5().size(5), 5, "\"wwwww\""},
        {any().size(0, 5), 5, "'7777777777'H"},
    };
    for (const auto& c : kCases)
        for (const Type& form : every_form(c.type)) {
            SCOPED_TRACE(form.form());
            const Type neighbour = integer().width(1);
            const Type record =
                sequence("Rec", {{"before", neighbour}, {"value", form}, {"after", neighbour}});
            TestWorld world({record});
            void* value = world.make(record, "{before -1, after -1}");

            const int code = run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World& w) {
                const ValueRef place = component_of(world.ref(record, value), "value");
                const ValueSlot slot = ValueSlot::in_parent(place.type, place.place);
                EXPECT_EQ(size_limit({slot.type, slot.place, !slot.ownMemory}, true), c.size);
                dopenOut(w, nullptr, 0, 0);
                StringSink sink(w, slot);
                const uint8_t unit = slot.type.traits().unit;
                memset(sink.add(c.size), 0x77, unit ? c.size * unit : (c.size + 7) / 8);
                sink.finish();
                dclosOut(w);
                return 0;
            });
            EXPECT_EQ(code, 0);
            EXPECT_EQ(world.text_of(record, value),
                      "{before -1, value " + std::string(c.full) + ", after -1}");
            EXPECT_EQ(zeqFreePDU(world, 1, value), 0);
        }
}

}  // namespace
}  // namespace qorvun::test
