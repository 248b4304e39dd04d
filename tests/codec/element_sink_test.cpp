/*
 * Checks how the elements of a SEQUENCE OF are collected while their number may still be unknown.
 * Some tests drive an ElementSink by hand inside a decoding call: dopenOut comes first, then add
 * for each element, then finish and dclosOut. Others decode BER messages and look at the result,
 * the code or the peak of memory. Common to them is that storage may move and grow, yet must stay
 * bound to what has really arrived and to the limits that were set.
 */
#include "codec/element_sink.h"

#include <gtest/gtest.h>

#include "codec/limits.h"
#include "core/call.h"
#include "qorvun/link.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// Decodes 40 elements {n, the octet n} and remembers where the fourth one's number is, as open types do that
// wait for the end of the message.
TEST(ElementSink, KeepsElementsAndWhatIsNotedOfThemWhileItGrows) {
    constexpr uint8_t kCount = 40;
    struct Announced {
        uint64_t count, input;
        bool inParts = false;
    };
    const Type element =
        sequence("Element", {{"n", integer()}, {"octets", octets(Store::Inline).capacity(200)}});
    // Runs with the count unknown, with a count and ample input, with a count that the input does
    // not bear out, and with counts arriving in parts. Each form of storage has to give the same
    // value in all four.
    for (const Type& form : every_form(sequence_of(element).size(0, kCount)))
        for (const Announced announced :
             {Announced{kNone, 0}, {kCount, 1000}, {kCount, 0}, {kNone, 1000, true}}) {
            SCOPED_TRACE(form.form() + ", count " + std::to_string(announced.count) + ", input " +
                         std::to_string(announced.input) + (announced.inParts ? " in parts" : ""));
            // One octet with all bits set on either side of the list; an element written past its
            // place would show up here.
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
                ElementSink sink(w, ValueSlot::in_parent(list.type, list.place), announced.count,
                                 announced.input);
                for (uint8_t n = 0; n < kCount; ++n) {
                    constexpr uint8_t kPart = 8;
                    // Announces 8 elements at n = 0, 8, 16, 24 and 32. The second argument is true
                    // at 32, where 32 + 8 = 40 makes it the last part.
                    if (announced.inParts && n % kPart == 0)
                        sink.expect(kPart, n + kPart == kCount, announced.input);
                    const ValueSlot slot = sink.add();
                    const std::string text = "{n " + std::to_string(n) + ", octets '00'H}";
                    write_value(w, slot, text);
                    // follow notes a place that may still move. Its address has to be kept up to
                    // date while later elements make the storage grow.
                    if (n == 3) noted = follow(w, slot.place);
                }
                sink.finish();
                // Read after finish, when the elements have reached their final places, and copied
                // out while the call is still open.
                place = noted->address;
                dclosOut(w);
                return 0;
            });
            EXPECT_EQ(code, 0);

            std::string expected;
            for (int n = 0; n < kCount; ++n)
                expected += (n ? ", {n " : "{n ") + std::to_string(n) + ", octets '00'H}";
            EXPECT_EQ(world.text_of(record, value), "{before -1, list {" + expected + "}, after -1}");
            // Elements hides how the form stores its list, so one comparison with the fourth place
            // serves all forms.
            const Elements elements(list.follow());
            std::vector<uint8_t*> places(elements.count());
            elements.places(places.data());
            EXPECT_EQ(place, places[3]);
            EXPECT_EQ(zeqFreePDU(world, 1, value), 0);
        }
}

// A list can be walked in both directions by the application.
TEST(ElementSink, LinksNodesBothWays) {
    // These structs repeat the layout the two stores give to applications. The test casts the made
    // values to them, so the order and the types of the members matter.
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

    // Here the value is just a pointer to the first node, hence the extra level; the Listed store
    // below has the header itself as its value.
    const auto* first = *static_cast<Node**>(world.make(linked, "{1, 2, 3}"));
    EXPECT_EQ(first->previous, nullptr);
    EXPECT_EQ(first->next->next->previous, first->next);
    EXPECT_EQ(first->next->next->number, 3);

    const auto* header = static_cast<Header*>(world.make(listed, "{1, 2, 3}"));
    EXPECT_EQ(header->count, 3u);
    EXPECT_EQ(header->last->number, 3);
    EXPECT_EQ(header->last->previous->previous, header->first);
}

std::string repeated(const std::string& piece, size_t count) {
    std::string text;
    while (count--) text += piece;
    return text;
}

TEST(ElementSink, TakesMemoryOnlyForElementsThatHaveCome) {
    const Type large = sequence_of(octets(Store::Inline).capacity(4096));
    TestWorld world({large}, {.links = {zeqLinkBer}});
    CountingMemory::take_peak();
    // The message announces 0xFF00 octets, room for 0x7F80 elements of two octets. At 4096 octets
    // of capacity each, reserving them at once would take over 130 million. The first element
    // already has the wrong tag, so almost nothing may have been allocated.
    EXPECT_TRUE(world.decode(large, "30 82 FF 00" + repeated(" 05 00", 0x7F80)).starts_with("D0033E"));
    EXPECT_LT(CountingMemory::take_peak(), 100'000u);

    // An element with an indefinite length hides the count.
    world->decodingFlags |= RESTRAIN;
    // Only about a dozen elements of this capacity fit into 50,000 octets, so the decoder has to
    // stop with code 1 long before the thousandth.
    zeqSetDecodingLength(world, 50'000);
    world.decode(large, "30 80 24 80 00 00" + repeated(" 04 00", 1000) + " 00 00");
    EXPECT_EQ(world.code(), 1);
    EXPECT_LT(CountingMemory::take_peak(), 200'000u);
}

TEST(ElementSink, AnArrayInMemoryOfItsOwnHasRoomForItsBound) {
    const Type list = sequence_of(sequence("E", {{"n", integer()}}), Store::Inline).size(0, 100);
    TestWorld world({list}, {.links = {zeqLinkBer}});
    for (const char* encoding : {"30 05 30 03 02 01 07", "30 07 30 80 02 01 07 00 00"})
        for (const bool exactly : {false, true}) {
            // With the flag, memory for the single element that came is counted; without it, the
            // room for all 100 of the bound. The second message, with an element of indefinite
            // length, must give the same numbers as the first.
            world->compatibilityFlags = exactly ? 0x100000 : 0;
            EXPECT_EQ(world.decode(list, encoding), "{{n 7}}");
            EXPECT_EQ(world->decodingLength, exactly ? 8u : 408u) << encoding;
        }
}

TEST(ElementLimit, IsTheApplicationsNumberUnlessThePlaceIsSmaller) {
    // The second entry is not a function but the number 4, stored as a pointer. The decoder takes
    // it as the limit for this list.
    UserFunctionTable table[] = {nullptr, reinterpret_cast<UserFunctionTable>(uintptr_t{4})};
    for (const auto& [store, kept] : {std::pair(Store::Inline, "{1, 2}"), {Store::Pointer, "{1, 2, 3, 4}"}}) {
        const Type list = sequence_of(integer(), store).capacity(2).named("\x01\x01List");
        const Type record = sequence("Rec", {{"list", list}, {"after", boolean(), optional}});
        TestWorld world({record}, {.links = {zeqLinkBer}});
        world.core().userFunctions = table;
        // Five elements are sent. The pointer form keeps 4 of them, the number in the table, and
        // the inline form 2, its capacity. The rest are passed over without an error.
        EXPECT_EQ(world.decode(record, "30 11 30 0F 02 01 01 02 01 02 02 01 03 02 01 04 02 01 05"),
                  "{list " + std::string(kept) + "}");
    }
}

TEST(InputlessUnits, AreCappedForTheWholeCall) {
    const auto code = [&](uint64_t second) {
        TestWorld world({null()});
        return run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World& w) {
            dopenOut(w, nullptr, 0, 0);
            const Savepoint savepoint(w);
            count_inputless(w, 1 << 19);
            // Rolling back does not give the counted units back. Otherwise input that is tried
            // again and again could produce any number of them.
            savepoint.rollback();
            count_inputless(w, second);
            return 0;
        });
    };
    // Together with the 2^19 counted before the rollback this is one more than 2^20, the most that
    // is let through; the next line meets the limit exactly.
    EXPECT_EQ(code((1 << 19) + 1), 17);
    EXPECT_EQ(code(1 << 19), 0);
    EXPECT_EQ(code(kNone), 17);
}

}  // namespace
}  // namespace qorvun::test
