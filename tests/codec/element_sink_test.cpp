#include "codec/element_sink.h"

#include <gtest/gtest.h>

#include "core/call.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// Decodes 40 elements {n, the octet n} and remembers where the fourth one's number is, as open types do that
// wait for the end of the message.
TEST(ElementSink, KeepsElementsAndWhatIsNotedOfThemWhileItGrows) {
    constexpr uint8_t kCount = 40;
    const Type element = sequence("Element", {{"n", integer()}, {"octets", octets()}});
    for (const Type& form : every_form(sequence_of(element).size(0, kCount)))
        for (const bool countIsKnown : {false, true}) {
            SCOPED_TRACE(form.form() + (countIsKnown ? ", count known" : ", count unknown"));
            const Type neighbour = integer().width(1);
            const Type record =
                sequence("Rec", {{"before", neighbour}, {"list", form}, {"after", neighbour}});
            TestWorld world({record});
            void* value = world.make(record, "{before -1, after -1}");
            const ValueRef list = component_of(world.ref(record, value), "list");
            const Follow* noted = nullptr;
            uint8_t* place = nullptr;

            const int code = run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World& w) {
                dopenOut(w, nullptr, 0, 0);
                ElementSink sink(w, ValueSlot::in_parent(list.type, list.place),
                                 countIsKnown ? kCount : kNone);
                for (uint8_t n = 0; n < kCount; ++n) {
                    const ValueSlot slot = sink.add();
                    const std::string text = "{n " + std::to_string(n) + ", octets '00'H}";
                    write_value(w, slot, text);
                    if (n == 3) noted = follow(w, slot.place);
                }
                sink.finish();
                place = noted->address;
                dclosOut(w);
                return 0;
            });
            EXPECT_EQ(code, 0);

            std::string expected;
            for (int n = 0; n < kCount; ++n)
                expected += (n ? ", {n " : "{n ") + std::to_string(n) + ", octets '00'H}";
            EXPECT_EQ(world.text_of(record, value), "{before -1, list {" + expected + "}, after -1}");
            const Elements elements(list.follow());
            std::vector<uint8_t*> places(elements.count());
            elements.places(places.data());
            EXPECT_EQ(place, places[3]);
            EXPECT_EQ(zeqFreePDU(world, 1, value), 0);
        }
}

// A list can be walked in both directions by the application.
TEST(ElementSink, LinksNodesBothWays) {
    struct Node {
        Node* next;
        Node* previous;
        int32_t number;
    };
    struct Header {
        Node* first;
        Node* last;
        uint32_t count;
    };
    const Type linked = sequence_of(integer(), Store::DoublyLinked);
    const Type listed = sequence_of(integer(), Store::Listed);
    TestWorld world({linked, listed});

    const auto* first = *static_cast<Node**>(world.make(linked, "{1, 2, 3}"));
    EXPECT_EQ(first->previous, nullptr);
    EXPECT_EQ(first->next->next->previous, first->next);
    EXPECT_EQ(first->next->next->number, 3);

    const auto* header = static_cast<Header*>(world.make(listed, "{1, 2, 3}"));
    EXPECT_EQ(header->count, 3u);
    EXPECT_EQ(header->last->number, 3);
    EXPECT_EQ(header->last->previous->previous, header->first);
}

}  // namespace
}  // namespace qorvun::test
