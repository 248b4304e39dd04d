// Copying values of every stored form, and what comparing has in common with it.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "core/call.h"
#include "qorvun/api.h"
#include "qorvun/flags.h"
#include "qorvun/link.h"
#include "qorvun/values.h"
#include "support/printed.h"
#include "support/test_world.h"
#include "values/copy.h"

namespace qorvun::test {
namespace {

// Both are needed, since expect_copied judges each copy with the comparer.
const TableOptions kLinked{.links = {zeqLinkCmpValue, zeqLinkCpyValue}};

// A value survives the release of the one that it was copied from, and another value of its type differs.
void expect_copied(const std::vector<Type>& pdus, const std::string& text, const std::string& other) {
    // The first type is the one under test and becomes PDU 1. Further ones are there for open
    // types to refer to by name.
    const Type& type = pdus.front();
    TestWorld world(pdus, kLinked);
    void* source = world.make(type, text);
    void* copy = nullptr;
    ASSERT_EQ(zeqCpyValue(world, 1, source, &copy), 0);
    EXPECT_EQ(zeqCmpValue(world, 1, source, copy), 0);
    // Without this a comparer that calls everything equal would pass the line above.
    EXPECT_EQ(zeqCmpValue(world, 1, world.make(type, other), copy), 1);
    // The source goes first, so that a copy still sharing memory with it would be read after its
    // release.
    world.release(type, source);
    EXPECT_EQ(world.text_of(type, copy), text);
    world.release(type, copy);
}

TEST(CopiedValue, HasMemoryOfItsOwnInEveryStoredForm) {
    const struct {
        Type type;
        const char* value;
        const char* other;
    } kCases[] = {
        {integer(0, 200), "200", "72"},
        {enumerated({{"red", 0}, {"green", 7}}), "green", "red"},
        {boolean(), "TRUE", "FALSE"},
        {real(), "-1.5", "1.5"},
        {bits(), "'10100'B", "'1010'B"},
        {bits().size(9), "'101000001'B", "'101000000'B"},
        {octets(), "'414243'H", "'4142'H"},
        {octets().size(3), "'414243'H", "'414244'H"},
        {ia5(), "\"abc\"", "\"abcd\""},
        {ia5().size(3), "\"abc\"", "\"abd\""},
        {utf8(), "\"\xE2\x82\xAC\"", "\"\xE2\x82\xAD\""},
        {any(), "'0500'H", "'0501'H"},
        {oid(), "{2 100 3}", "{2 100 3 1}"},
        {relative_oid(), "{8571 3 2}", "{8571 3}"},
        {utc_time(), "\"200101103015Z\"", "\"200101103016Z\""},
        {sequence_of(integer()), "{1, 2, 3}", "{1, 3, 2}"},
        {set_of(octets()), "{'01'H, ''H}", "{'01'H}"},
        {sequence_of(sequence("Rec", {{"a", octets().pointer()}})), "{{a '01'H}}", "{{a '02'H}}"},
    };
    // Each row runs once for every way of storing its type, so the texts have to be valid in all
    // of those forms.
    for (const auto& [asked, value, other] : kCases)
        for (const Type& form : every_form(asked)) {
            SCOPED_TRACE(form.form());
            // The neighbours show a copy that is too wide or too narrow: before has all its bits
            // set and after owns memory of its own.
            const Type record =
                sequence("Rec", {{"before", integer()}, {"value", form}, {"after", octets()}});
            const auto text = [](const char* v) {
                return "{before -1, value " + std::string(v) + ", after '00'H}";
            };
            expect_copied({record}, text(value), text(other));
            // The same form again as the PDU itself, where no structure around it supplies the
            // memory.
            expect_copied({form}, value, other);
        }
}

TEST(CopiedValue, HasMemoryOfItsOwnInStructures) {
    // The first pair differs in a alone, missing on one side and empty on the other. A null
    // pointer and a pointer to an empty string have to stay apart.
    expect_copied({sequence("Rec", {{"a", octets().pointer(), optional},
                                    {"b", octets(), optional},
                                    {"c", integer(), default_("7")},
                                    {"gone", octets(), Property{.flags = 0x04}}})},
                  "{b '41'H}", "{a ''H, b '41'H}");
    // 0x41 is 65, so both alternatives hold the same number and the choice between them has to
    // count.
    expect_copied({choice("Choice", {{"a", integer()}, {"b", octets().pointer()}})}, "b : '41'H", "a : 65");
    expect_copied({choice("Choice", {{"a", integer()}, {"b", octets()}}).pointer()}, "NONE", "a : 65");
    // Node refers to itself through a pointer and through a list, and the value makes the copier
    // follow both before it meets an empty list.
    expect_copied({sequence("Node", {{"next", ref("Node").pointer(), optional},
                                     {"children", sequence_of(ref("Node"))}})},
                  "{next {children {{children {}}}}, children {}}", "{next {children {}}, children {}}");

    const Type number = integer().named("Number"), text = octets().pointer().named("Text");
    for (const Type& open : {open_type(), open_type().packed()}) {
        // The encoding is that of the integer 5 and has nothing to do with Text. Both sides have
        // to be copied as they stand, without one being derived from the other.
        expect_copied({open, number, text}, "'020105'H Text : '41'H", "Text : '42'H");
        expect_copied({open, number, text}, "'020105'H", "'020106'H");
    }
    // 020105 is the encoding of 5, yet the two values count as different: one has just the encoded
    // side, the other just the decoded one, and comparing does not decode.
    expect_copied({fixed_open_type(number)}, "'020105'H", "Number : 5");
    // The contained type is stored in place, behind a pointer and as a linked list in turn. Each
    // is copied as a value alone and then together with an encoding.
    for (const Type& contents : {number, text, sequence_of(integer(), Store::Linked)}) {
        const char* value = contents.spec().kind == Kind::Integer         ? "CONTAINING 5"
                            : contents.spec().kind == Kind::OctetsPointer ? "CONTAINING '41'H"
                                                                          : "CONTAINING {1, 2}";
        expect_copied({containing(contents)}, value, "'020105'H");
        expect_copied({containing(contents)}, "'020105'H " + std::string(value), "'020106'H");
    }
}

TEST(CopiedValue, HasItsOwnTextOfAMixedReal) {
    const Type mixed = real(Store::Mixed);
    TestWorld world({mixed}, kLinked);
    void* const source = world.make(mixed, "\"1.50\"");
    void* copy = nullptr;
    ASSERT_EQ(zeqCpyValue(world, 1, source, &copy), 0);
    // Two reals that share one text would compare as equal, so the addresses have to be compared
    // as well.
    EXPECT_NE(world.ref(mixed, copy).data_pointer(), world.ref(mixed, source).data_pointer());
    world.release(mixed, source);
    // The digits are kept as written; going through a number would lose the last zero.
    EXPECT_EQ(world.text_of(mixed, copy), "1.50");
    world.release(mixed, copy);
}

TEST(CopiedValue, CanBeWalkedBackwards) {
    // Mirrors the two links at the start of a list element. The value behind them is not needed
    // here.
    struct Node {
        Node* next;
        Node* previous;
    };
    for (const Store store : {Store::DoublyLinked, Store::Listed}) {
        const Type list = sequence_of(integer(), store);
        TestWorld world({list}, kLinked);
        void* copy = nullptr;
        ASSERT_EQ(zeqCpyValue(world, 1, world.make(list, "{1, 2, 3}"), &copy), 0);
        // The copy is read as an array of pointers. For DoublyLinked just the first entry may be
        // used, the address of the first element; Listed has the last element in the second.
        Node* const* const ends = static_cast<Node**>(copy);  // a header has both
        const Node* before = nullptr;
        // For each node, before is still the node visited last, and the exchange then moves it on.
        // The first node must therefore point back to null, and before ends as the last node.
        for (const Node* node = ends[0]; node; node = node->next)
            EXPECT_EQ(node->previous, std::exchange(before, node));
        if (store == Store::Listed) {
            EXPECT_EQ(ends[1], before);
        }
        world.release(list, copy);
    }
}

// ---- open types

TEST(OpenTypes, AreComparedAndCopiedByTheSidesThatFlagsLeave) {
    // The values a and b agree in the decoded 5 but not in the encoding; a and c agree in the
    // encoding but not in the decoded value. Each pair thus shows which side was looked at.
    const Type open = open_type(), number = integer().named("Number");
    TestWorld world({open, number}, kLinked);
    auto* const a = static_cast<OpenTypeValue*>(world.make(open, "'020105'H Number : 5"));
    auto* const b = static_cast<OpenTypeValue*>(world.make(open, "'02020005'H Number : 5"));
    auto* const c = static_cast<OpenTypeValue*>(world.make(open, "'020105'H Number : 6"));
    const struct {
        uint64_t flags;
        // These are results of comparing, so 0 means the same. Without flags the decoded sides
        // decide and the differing encodings of a and b do not matter. With both flags nothing is
        // left to compare and everything is equal.
        int sameDecoded, sameEncoded;
        bool copiesDecoded, copiesEncoded;
    } kCases[] = {
        {0, 0, 1, true, true},
        {DONT_DO_DECODED, 1, 0, false, true},
        {DONT_DO_ENCODED, 0, 1, true, false},
        {DONT_DO_DECODED | DONT_DO_ENCODED, 0, 0, false, false},
    };
    for (const auto& [flags, sameDecoded, sameEncoded, copiesDecoded, copiesEncoded] : kCases) {
        SCOPED_TRACE(flags);
        zeqSetEncodingFlags(world, flags);
        EXPECT_EQ(zeqCmpOpenType(world, a, b), sameDecoded);
        EXPECT_EQ(zeqCmpValue(world, 1, a, c), sameEncoded);
        void* copy = nullptr;
        ASSERT_EQ(zeqCpyValue(world, 1, a, &copy), 0);
        EXPECT_EQ(static_cast<OpenTypeValue*>(copy)->decoded != nullptr, copiesDecoded);
        EXPECT_EQ(static_cast<OpenTypeValue*>(copy)->encoding != nullptr, copiesEncoded);
        world.release(open, copy);
    }
    // Copying under each set of flags has left both sides of the source in place.
    EXPECT_EQ(world.text_of(open, a), "'020105'H Number : 5");
}

TEST(OpenTypes, WithAValueOfNoPduAreNotCopied) {
    const Type open = open_type(), number = integer().named("Number");
    TestWorld world({open, number}, kLinked);
    auto* const value = static_cast<OpenTypeValue*>(world.make(open, "'020105'H Number : 5"));
    // The decoded value is still there, but no type belongs to the number 0, so the copier cannot
    // know its form. The call ends with 44 and hands out nothing.
    value->pduNumber = 0;
    void* copy = nullptr;
    EXPECT_EQ(zeqCpyValue(world, 1, value, &copy), 44);
    EXPECT_EQ(copy, nullptr);
}

// The hooks work on values of their own while the library's walk is under way.
TEST(OpenTypes, HaveAUserFieldThatTheApplicationCopiesAndCompares) {
    const Type open = open_type(), text = octets().named("Text");
    const Type list = sequence_of(open);
    TestWorld world({list, open, text}, kLinked);
    // Static, since the hooks are plain functions without captures. They outlive the world, which
    // is why copies is cleared at the end.
    static void* userValue;
    static std::vector<void*> copies;
    userValue = world.make(text, "'41'H");
    zeqSetUserFieldCpyCmp(
        world,
        [](ZeqGlobal* record, void* source, void* copy) {
            // The number of the PDU has to be in the copy before the hook runs, so that an
            // application can tell which type it deals with.
            EXPECT_EQ(static_cast<OpenTypeValue*>(source)->pduNumber,
                      static_cast<OpenTypeValue*>(copy)->pduNumber);
            EXPECT_NE(source, copy);
            // The new entry is null, which asks for fresh memory. Its address stays good during
            // the call because Text contains no open type, so this hook is not entered again and
            // the vector does not grow.
            return zeqCpyValue(record, 3, userValue, &copies.emplace_back());
        },
        [](ZeqGlobal* record, void*, void*) { return zeqCmpValue(record, 3, userValue, copies.back()); });

    void* const source = world.make(list, "{Text : '42'H, Text : '43'H}");
    void* copy = nullptr;
    ASSERT_EQ(zeqCpyValue(world, 1, source, &copy), 0);
    // One call for each of the two open types in the list.
    ASSERT_EQ(copies.size(), 2u);
    EXPECT_EQ(world.text_of(list, copy), "{Text : '42'H, Text : '43'H}");
    EXPECT_EQ(zeqCmpValue(world, 1, source, copy), 0);
    world.release(text, copies.back());
    // Both comparisons in the hook use the last entry, so changing this one from 41 to 44 makes it
    // report a difference.
    copies.back() = world.make(text, "'44'H");
    // A difference found by the hook gives 40, not the 1 of values that differ by themselves.
    EXPECT_EQ(zeqCmpValue(world, 1, source, copy), 40);
    world.release(text, copies.front());
    world.release(list, copy);
    copies.clear();
}

// ---- memory

TEST(CopiedValue, StaysInTheCallersBuffer) {
    const Type type = sequence_of(octets());
    TestWorld world({type}, kLinked);
    void* const source = world.make(type, "{'41'H, '4243'H}");
    // The copy holds lengths and pointers, so the buffer needs their alignment.
    alignas(8) uint8_t buffer[256];
    // A pointer that is not null names the place for the copy; a null one, as in the other tests,
    // asks for new memory. The size of the buffer travels separately, as the decoding length.
    void* copy = buffer;
    zeqSetDecodingLength(world, sizeof buffer);
    ASSERT_EQ(zeqCpyValue(world, 1, source, &copy), 0);
    EXPECT_EQ(copy, buffer);
    EXPECT_EQ(world.text_of(type, copy), "{'41'H, '4243'H}");
    // 56 octets are too few for the same value, and the call has to say so with 1 instead of
    // writing past the length it was given.
    zeqSetDecodingLength(world, 56);
    EXPECT_EQ(zeqCpyValue(world, 1, source, &copy), 1);
}

TEST(CopiedValue, PointsWhereAReleaseLeavesTheOctetsAlone) {
    const Type type = octets().flags(0x0002);
    TestWorld world({type}, kLinked);
    // These octets are on the stack. With the flag 0x0002 the copy points at them instead of
    // owning others, so the release below must free the structure and not what it points to.
    uint8_t input[] = {0x41};
    DataBuffer value{1, input};
    void* copy = nullptr;
    ASSERT_EQ(zeqCpyValue(world, 1, &value, &copy), 0);
    EXPECT_EQ(static_cast<DataBuffer*>(copy)->value, input);
    world.release(type, copy);
}

TEST(CopiedValue, HasRoomForItsCapacity) {
    // One octet is used of a capacity of 100. An application may later fill the rest in place, so
    // the memory of the copy must not stop after the first octet.
    const Type type = octets(Store::Inline).capacity(100).pointer();
    TestWorld world({type}, kLinked);
    void* copy = nullptr;
    ASSERT_EQ(zeqCpyValue(world, 1, world.make(type, "'41'H"), &copy), 0);
    // The copy is a pointer to the value, whose octets begin dataOffset behind its start.
    auto* const contents = *static_cast<uint8_t**>(copy) + world.type(type)->dataOffset;
    EXPECT_EQ(contents[0], 0x41);
    // Counting the zeros from 1 to 99 also reads the whole capacity, so memory that is too short
    // has a chance to show.
    EXPECT_EQ(std::count(contents + 1, contents + 100, 0), 99);
    world.release(type, copy);
}

TEST(CopiedValue, GoesWhereAParentHoldsIt) {
    const Type text = ia5(Store::Terminated).capacity(20), list = sequence_of(octets()).pointer();
    const Type record = sequence("Rec", {{"text", text}, {"list", list}});
    TestWorld world({record, text, list}, kLinked);
    void* const target = world.make(record, "{text \"\", list {}}");
    // Four octets for a type with a capacity of 20: the copier has to stop at the terminator,
    // since copying the capacity would read beyond the array.
    char source[] = "abc";  // a DEFAULT is no larger than its text
    const auto fields = world.type(record).fields();
    // exer_copy_it works on the World of a running call, so the test opens one with run_call and
    // does both copies between dopenOut and dclosOut.
    const int code = run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World& w) {
        dopenOut(w, nullptr, 0, 0);
        exer_copy_it(w, world.ref(text, source), static_cast<uint8_t*>(target) + fields[0].offset);
        exer_copy_it(w, world.ref(list, world.make(list, "{'41'H}")),
                     static_cast<uint8_t*>(target) + fields[1].offset);
        dclosOut(w);
        return 0;
    });
    EXPECT_EQ(code, 0);
    EXPECT_EQ(world.text_of(record, target), "{text \"abc\", list {'41'H}}");
    // The list copied into the record now belongs to it and goes with this release.
    world.release(record, target);
}

TEST(BrokenValues, EndTheCall) {
    const Type inPlace = sequence("Rec", {{"a", octets(Store::Inline).capacity(4)}});
    const Type text = octets();
    const Type elements = sequence("List", {{"a", sequence_of(integer(), Store::Inline).capacity(4)}});
    const Type arcs = sequence("Oid", {{"a", oid(Store::Inline).capacity(4)}});
    TestWorld world({inPlace, elements, text, arcs}, kLinked);
    // Code 16 stands for a count above the capacity of 4, 11 for a length of 5 on a string made
    // without octets, 3 for a number that is no PDU, and 6 for a null value.
    const struct {
        int pdu;
        void* value;
        int code;
    } kCases[] = {
        {1, world.make(inPlace, "{a '41'H}"), 16}, {2, world.make(elements, "{a {1}}"), 16},
        {3, world.make(text, "''H"), 11},          {0, world.make(text, "''H"), 3},
        {-1, world.make(text, "''H"), 3},          {1, nullptr, 6},
        {4, world.make(arcs, "{a {1 2}}"), 16},
    };
    for (const auto& [pdu, value, code] : kCases) {
        SCOPED_TRACE(pdu);
        // Each of these types begins with its 32-bit count, so 5 lands there. The rows with a
        // wrong PDU number are changed too, but they fail on the number.
        if (value) *static_cast<uint32_t*>(value) = 5;  // octets, elements or arcs
        void* copy = nullptr;
        EXPECT_EQ(zeqCpyValue(world, pdu, value, &copy), code);
        // Comparing a value with itself must still find the fault, so equal addresses are no
        // reason to skip the checks.
        EXPECT_EQ(zeqCmpValue(world, pdu, value, value), code);
    }
}

TEST(BrokenValues, AreReadNoFurtherThanTheirCapacityWhereverTheyLie) {
    // Each value fills its capacity of 3 exactly. That way the text printed after the count is
    // spoilt can be required to equal the one before.
    const struct {
        Type type;
        const char* value;
    } cases[] = {
        {octets(Store::Inline).size(0, 3), "'414243'H"},
        {sequence_of(integer(), Store::Inline).size(0, 3), "{1, 2, 3}"},
        {oid(Store::Inline).size(0, 3), "{1 2 3}"},
    };
    // Behind a pointer the value lies in memory of its own, and the limit has to hold there as
    // well.
    for (const auto& c : cases)
        for (const Type& type : {c.type, c.type.pointer()}) {
            SCOPED_TRACE(type.form());
            TestWorld world({type}, kLinked);
            void* const value = world.make(type, c.value);
            const auto text = [&] { return printed(world, [&] { zeqPrintPDU(world, 1, value); }); };
            const std::string whole = text();
            *world.ref(type, value).follow().place = 200;
            void* copy = nullptr;
            EXPECT_EQ(zeqCpyValue(world, 1, value, &copy), 16);
            EXPECT_EQ(zeqCmpValue(world, 1, value, value), 16);
            // Unlike copying and comparing, printing does not fail on the count of 200; it shows
            // the three that fit.
            EXPECT_EQ(text(), whole);
        }
}

TEST(OpenTypes, InThePackedLayoutAreShownToTheApplicationToo) {
    const Type open = open_type().packed();
    TestWorld world({open}, kLinked);
    zeqSetUserFieldCpyCmp(world, nullptr, [](ZeqGlobal*, void*, void*) { return 1; });
    void* const value = world.make(open, "'0500'H");
    // A value equals itself, so the 40 can come from nothing but the hook.
    EXPECT_EQ(zeqCmpValue(world, 1, value, value), 40);
}

TEST(BrokenValues, EndATrappedCallWithoutALeak) {
    const Type type = sequence_of(octets());
    TestWorld world({type}, kLinked);
    void* const value = world.make(type, "{'41'H, '42'H}");
    auto* const elements = static_cast<uint8_t*>(static_cast<DataBuffer*>(value)->value);
    // An element takes 16 octets, with its pointer 8 octets in, so 16 + 8 = 24 is the second
    // pointer. Address 8 cannot be read, and the fault comes after the first element has been
    // dealt with.
    store(elements + 24, uint64_t{8});  // the address of the second one's octets
    // With this flag the bad memory access ends the call with code 14 instead of ending the
    // process.
    zeqSetFlags(world, TRAPPING);
    void* copy = nullptr;
    EXPECT_EQ(zeqCpyValue(world, 1, value, &copy), 14);
    EXPECT_EQ(copy, nullptr);
    EXPECT_EQ(zeqCmpValue(world, 1, value, world.make(type, "{'41'H, '42'H}")), 14);
}

TEST(LackOfMemory, EndsCopyingAndComparingWithoutALeak) {
    const Type text = octets().pointer().named("Text");
    const Type type = sequence("Rec", {{"list", set_of(octets(), Store::DoublyLinked)},
                                       {"bits", bits(Store::Linked)},
                                       {"open", open_type()},
                                       {"contained", containing(text)}});
    std::string elements, reversed;
    // Two hundred elements in opposite orders: a and b are equal as sets, but no comparison in
    // step will show it, so the comparer has to search.
    for (int i = 100; i < 300; ++i) {
        elements += (i == 100 ? "'0" : ", '0") + std::to_string(i) + "'H";
        reversed = "'0" + std::to_string(i) + "'H" + (i == 100 ? "" : ", ") + reversed;
    }
    const std::string rest = "}, bits '1'B '0'B, open Text : '41'H, contained CONTAINING '42'H}";
    TestWorld world({type, text}, kLinked);
    void* const a = world.make(type, "{list {" + elements + rest);
    void* const b = world.make(type, "{list {" + reversed + rest);
    // Taken after both values are made, so that what they hold is not counted as a leak.
    const uint64_t before = CountingMemory::live();

    // Lets the first allocation fail, then the second, and so on until a call gets through. Every
    // failed call has to report 8 and leave as much memory in use as before.
    const auto fails_until_it_works = [&](auto call) {
        int failures = 0;
        // Starting with 8 gets the loop going. The last, successful call is counted as well, so
        // failures above 1 means that at least one allocation was really refused.
        for (int code = 8; code; ++failures) {
            world.fail_allocation(static_cast<uint64_t>(failures) + 1);
            code = call();
            world.fail_allocation(0);
            if (code) {
                ASSERT_EQ(code, 8) << failures;
                ASSERT_EQ(CountingMemory::live(), before) << failures;
            }
        }
        EXPECT_GT(failures, 1);
    };
    // A failed call must leave this null, or the next one would take it for a buffer of the
    // caller.
    void* copy = nullptr;
    fails_until_it_works([&] { return zeqCpyValue(world, 1, a, &copy); });
    // The copy has to go before the next round, whose checks expect the memory in use to be back
    // at the first count.
    world.release(type, copy);
    fails_until_it_works([&] { return zeqCmpValue(world, 1, a, b); });
}

}  // namespace
}  // namespace qorvun::test
