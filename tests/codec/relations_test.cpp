/*
 * Checks how an open type finds the type of its contents: the value of another component, the
 * selector, is looked up as a key in an object set. Selectors are noted as the decoder passes
 * them, and an open type that comes before its selector waits until that is known. Many tests
 * decode BER messages given in hexadecimal and compare the notation that results, while two drive
 * open_type_pdu(), zeqNewReferenced(), RelationScope and Savepoint directly inside a run_call().
 * Others set bounds to the memory and allocations that long lists take.
 */
#include "codec/relations.h"

#include <gtest/gtest.h>

#include "core/frame.h"
#include "qorvun/link.h"
#include "support/test_world.h"
#include "support/xer_link.h"

namespace qorvun::test {
namespace {

struct RelationsTest : testing::Test {
    const Type number = integer().named("Number");
    const Type flag = boolean().named("Flag");
    const Type coded = object_class({{"code", integer(), unique}, {"type", type_field()}});
    const std::vector<std::string> objects = {"{code 1, type Number}", "{code 2, type Flag}"};
    // Built from the two members above, so it has to be declared after them. Key 1 selects Number
    // and key 2 selects Flag in the tests that use it.
    const std::shared_ptr<const ObjectSet> set = object_set(coded, objects);

    Type value(const std::string& selector = "code") const {
        return open_type().selected_by({set, "type", "code", selector});
    }
    static TestWorld& automatic(TestWorld& world) {
        world->decodingFlags |= AUTOMATIC_ENCDEC;
        return world;
    }
};

TEST_F(RelationsTest, AnAbsentSelectorHasItsDefault) {
    // Tag 0 keeps the open type apart from the absent `code`: without it 02 01 05 would itself be
    // read as the code. In `last` the default can't be applied before the end of the sequence
    // shows that no code comes.
    const Type first = sequence("First", {{"code", integer(), default_("1")}, {"value", value().tagged(0)}});
    const Type last = sequence("Last", {{"value", value().tagged(0)}, {"code", integer(), default_("1")}});
    TestWorld world({first, last, number, flag}, {.links = {zeqLinkBer}});
    automatic(world);
    EXPECT_EQ(world.decode(first, "30 05 A0 03 02 01 05"), "{value Number : 5}");
    EXPECT_EQ(world.decode(last, "30 05 A0 03 02 01 05"), "{value Number : 5}");
    EXPECT_EQ(world.decode(last, "30 08 A0 03 01 01 FF 02 01 02"), "{value Flag : TRUE, code 2}");
}

TEST_F(RelationsTest, ALaterValueOfTheSelectorsTypeHasNoSay) {
    const Type header = sequence("Header", {{"code", integer(), default_("1")}});
    // Header and trailer have the same type, so both offer a `code`. The header says 1, outright
    // or by its default where it is 30 00, and selects Number. If the trailer's 2 had a say, the
    // contents 02 01 05 would be taken for a Flag.
    const Type rec =
        sequence("Rec", {{"header", header}, {"value", value()}, {"trailer", header}}).flags(0x0100);
    for (const uint32_t flags : {0u, uint32_t{DONT_FREE_ENCODED}}) {
        TestWorld world({rec, number, flag}, {.links = {zeqLinkBer}});
        automatic(world)->decodingFlags |= flags;
        for (const char* encoding :
             {"30 0D 30 03 02 01 01 02 01 05 30 03 02 01 02", "30 0A 30 00 02 01 05 30 03 02 01 02"})
            EXPECT_TRUE(world.decode(rec, encoding).ends_with("Number : 5, trailer {code 2}}"))
                << world.message();
    }
}

TEST_F(RelationsTest, WhatWaitedUnderBerPassesTheHooksBy) {
    const Type rec = sequence("Rec", {{"value", value()}, {"code", integer()}});
    TestWorld world({rec, number, flag}, {.links = {zeqLinkBer}});
    static int errors;
    // Being static for the sake of the hook, which can't capture, the count would otherwise carry
    // over when the test is repeated.
    errors = 0;
    UserHookTable hooks{};
    hooks.error = [](ZeqGlobal*, int, const void*) { return ++errors; };
    automatic(world)->userHookTable = &hooks;
    EXPECT_EQ(world.decode(rec, "30 06 02 01 05 02 01 01"), "{value Number : 5, code 1}");
    // Code 2 selects Flag, but 02 is not the tag of a BOOLEAN. The hook has to hear of this once,
    // not once for the open type and again for the record around it.
    EXPECT_TRUE(world.decode(rec, "30 06 02 01 05 02 01 02")
                    .ends_with("of field 'value' (type: OpenType) PDU #1 'Rec'."))
        << world.message();
    EXPECT_EQ(errors, 1);
}

TEST_F(RelationsTest, WithoutAnObjectThatFits) {
    const Type closed = sequence("Closed", {{"code", integer()}, {"value", value()}});
    TestWorld world({closed, number, flag}, {.links = {zeqLinkBer}});
    // No object has key 3. The lookup then gives PDU number 0, which stands for none, and the
    // message reports that number.
    EXPECT_EQ(
        automatic(world).decode(closed, "30 06 02 01 03 02 01 05"),
        "D0003S: PDU number not in range for an open type: 0; check field 'value' (type: OpenType) PDU #1 "
        "'Closed'.");
    EXPECT_EQ(world.code(), 44);
}

TEST_F(RelationsTest, KeptEncodingsStandBesideTheValues) {
    const Type rec = sequence("Rec", {{"code", integer()}, {"value", value()}});
    TestWorld world({rec, number, flag}, {.links = {zeqLinkBer}});
    automatic(world)->decodingFlags |= DONT_FREE_ENCODED;
    std::vector<uint8_t> octets = hex("30 06 02 01 01 02 01 05");
    DataBuffer input{octets.size(), octets.data()};
    int pdu = 1;
    void* decoded = nullptr;
    ASSERT_EQ(zeqDecode(world, &pdu, &input, &decoded), 0);
    const FieldRecord& field = world.type(rec).fields()[1];
    const OpenTypeRef open({world.core().type(field.type), static_cast<uint8_t*>(decoded) + field.offset});
    EXPECT_EQ(to_hex({open.encoding(), open.length()}), "02 01 05");
    EXPECT_EQ(load<int32_t>(open.decoded()), 5);
    world.release(rec, decoded);
}

// Or an encoder would send it in place of the value. A decode hook gets a copy, which it may change: there
// the value refers to that.
TEST_F(RelationsTest, AnEncodingStaysOnlyWhileValuesReferToIt) {
    const Type text = sequence("Text", {{"x", any().flags(ZEQ_TYPE_REFERS_TO_INPUT)}});
    const std::shared_ptr<const ObjectSet> texts = object_set(coded, {"{code 1, type Text}"});
    const Type rec = sequence(
        "Rec", {{"value", open_type().selected_by({texts, "type", "code", "code"})}, {"code", integer()}});
    TestWorld world({rec, text}, {.links = {zeqLinkBer, link_xer}});
    automatic(world);
    UserHookTable watching{}, decoding{};
    decoding.decode = [](ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value) {
        // The table is taken away during the inner call, or zeqDecode() would call this hook again
        // without end. It is put back whether or not the decoding succeeds.
        UserHookTable* const table = std::exchange(record->userHookTable, nullptr);
        const int code = zeqDecode(record, pdunum, input, value);
        record->userHookTable = table;
        return code;
    };
    const std::string value = "Text : {x '0500'H}, code 1}", xml = "Text : {x '3C612F3E'H}, code 1}";
    for (UserHookTable* const hooks : {static_cast<UserHookTable*>(nullptr), &watching, &decoding}) {
        world->userHookTable = hooks;
        world.use(ZEQ_BER);
        EXPECT_EQ(world.decode(rec, "30 07 30 02 05 00 02 01 01"), "{value " + value);
        world.use(ZEQ_XER);
        // The long digits are the text <Text><x><a/></x></Text>. It stays with the value just
        // under the decoding hook, whose copy is what `x` refers to. Under BER, above, no encoding
        // stays even then, as what waited doesn't go through the hook.
        EXPECT_EQ(
            world.decode(rec, "<Rec><value><Text><x><a/></x></Text></value><code>1</code></Rec>"),
            (hooks == &decoding ? "{value '3C546578743E3C783E3C612F3E3C2F783E3C2F546578743E'H " : "{value ") +
                xml);
    }
}

// The encoding around an open type that waits is gone when its turn comes.
TEST_F(RelationsTest, OpenTypesInsideOneAnotherWait) {
    // Objects name their types by text, so the set can mention Inner before that type exists.
    // Inner in turn has an open type that selects from this same set.
    const std::shared_ptr<const ObjectSet> all =
        object_set(coded, {"{code 1, type Number}", "{code 2, type Inner}"});
    const auto record = [&](const char* name) {
        const Type open = open_type().selected_by({all, "type", "code", "code"});
        // Each record is a scope of its own: the inner code 1 selects Number for the inner `v`,
        // and the outer code 2 selects Inner for the outer one.
        return sequence(name, {{"v", open}, {"code", integer()}}).flags(ZEQ_TYPE_SCOPE);
    };
    const Type inner = record("Inner"), rec = record("Rec");
    TestWorld world({rec, number, inner}, {.links = {link_xer}});
    automatic(world);
    UserHookTable hooks{};
    hooks.nested = 1;
    world.use(ZEQ_XER);
    for (UserHookTable* const table : {static_cast<UserHookTable*>(nullptr), &hooks}) {
        world->userHookTable = table;
        EXPECT_EQ(world.decode(rec,
                               "<Rec><v><Inner><v><Number>5</Number></v><code>1</code></Inner></v>"
                               "<code>2</code></Rec>"),
                  "{v Inner : {v Number : 5, code 1}, code 2}");
    }
}

TEST_F(RelationsTest, AnOpenTypeThatWaitedReportsWhereItStood) {
    const Type element = sequence("Element", {{"value", value()}, {"code", integer()}});
    const Type list = sequence("List", {{"elements", sequence_of(element)}});
    TestWorld world({list, number, flag}, {.links = {zeqLinkBer}});
    // The second element holds 02 02 00 05, a 5 with a needless zero octet in front. The fault
    // shows when the open type is decoded after its code, yet the message must still give the
    // whole path, down to element #2.
    EXPECT_EQ(
        automatic(world).decode(list, "30 13 30 11 30 06 02 01 05 02 01 01 30 07 02 02 00 05 02 01 01"),
        "D0022E: Integer or enumerated value needlessly long; check PDU #2 (type: Number) of field "
        "'value' (type: OpenType) of element #2 (type: Element) of field 'elements' (type: SEQUENCE OF) "
        "PDU #1 'List'.");
}

// The same component of several values selects in its own one only. Where that begins depends on the
// at-notation: @inners.code, @.code, @..code
TEST_F(RelationsTest, EachValueHasItsOwnSelector) {
    constexpr uint16_t kScope = 0x0100, kSubScope = 0x0200, kLevel = 0x0300;
    const struct {
        uint16_t middleRole, innerRole;
        uint8_t rowKind;
    } kCases[] = {{kScope, kSubScope, 18}, {kSubScope, 0, 19}, {kLevel, kLevel, 24}};
    for (const auto& [middleRole, innerRole, rowKind] : kCases) {
        SCOPED_TRACE(rowKind);
        const Type open = value();
        const Type inner = sequence("Inner", {{"value", open}}).flags(innerRole);
        const Type middle =
            sequence("Middle", {{"inners", sequence_of(inner)}, {"code", integer()}}).flags(middleRole);
        const Type outer = sequence("Outer", {{"middles", sequence_of(middle)}}).flags(kScope);
        TestWorld world({outer, number, flag}, {.links = {zeqLinkBer}});

        // What a relation refers to: its first half tells the row, and that tells component and key.
        auto* const constraints = const_cast<ConstraintRecord*>(world.table()->constraints);
        // The lower 16 bits of the constraint's number are the index of the row. Changing the row
        // in place lets one set of types serve all three kinds of at-notation.
        ConstraintRecord& row =
            constraints[constraints[world.type(open)->constraints].operand.number & 0xFFFF];
        // Component and key are copied out of the number before the row is changed; the 1 is the
        // level to go up. The row keeps just the address, so the array has to live until the
        // decoding below is over.
        const uint16_t oneLevelUp[] = {static_cast<uint16_t>(row.operand.number),
                                       static_cast<uint16_t>(row.operand.number >> 16), 1};
        row.kind = rowKind;
        if (rowKind == 24) row.operand.address = oneLevelUp;

        // The first middle has the values 5 and 6 and then code 1, the second has 01 01 FF and
        // then code 2. In both the code follows the open types, so these wait, and each must be
        // given the code of its own middle and not the last one seen.
        EXPECT_EQ(automatic(world).decode(outer,
                                          "30 1F 30 1D"
                                          " 30 0F 30 0A 30 03 02 01 05 30 03 02 01 06 02 01 01"
                                          " 30 0A 30 05 30 03 01 01 FF 02 01 02"),
                  "{middles {{inners {{value Number : 5}, {value Number : 6}}, code 1}, "
                  "{inners {{value Flag : TRUE}}, code 2}}}");
    }
}

TEST_F(RelationsTest, AFailedTrialIsForgotten) {
    const Type rec = sequence("Rec", {{"code", integer()}, {"value", value()}});
    TestWorld world({rec, number, flag});
    const ValueRef made = world.ref(rec, world.make(rec, "{code 1, value '020105'H}"));
    const auto component = [&](unsigned i) {
        const FieldRecord& field = made.type.fields()[i];
        return ValueRef{world.core().type(field.type), made.place + field.offset, true};
    };
    const int code = run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World& w) {
        w.mode.callFlags = AUTOMATIC_ENCDEC;
        const Frame frame(w, nullptr);
        const RelationScope scope(w, made.type);
        const Savepoint before(w);
        // No selector is noted yet, so there is no type to be found. After zeqNewReferenced() the
        // same question gives Number, and after the rollback again nothing, so the entry made
        // since the savepoint is gone.
        EXPECT_EQ(open_type_pdu(w, component(1)), 0);
        zeqNewReferenced(w, made.type.fields()[0], component(0).place);
        EXPECT_EQ(open_type_pdu(w, component(1)), world.pdu(number));
        before.rollback();
        EXPECT_EQ(open_type_pdu(w, component(1)), 0);
        // One savepoint can be returned to more than once. This also takes back what the last
        // unanswered question left, or the next call would have an open type to decode in a world
        // without any links.
        before.rollback();
        zeqDecodeRestOfOpenType(w);  // finds nothing to do: no coder is linked
        return 0;
    });
    EXPECT_EQ(code, 0) << world.message();
}

// Or a search for a selector would pass all the items of a list that came before.
TEST_F(RelationsTest, AScopeKeepsTheNewestValueOfEachComponentAndFewOthers) {
    const Type rec = sequence("Rec", {{"code", integer()}, {"id", integer()}, {"value", value()}});
    TestWorld world({rec, number, flag});
    const Components one(world.ref(rec, world.make(rec, "{code 1, id 0, value '00'H}")));
    const Components two(world.ref(rec, world.make(rec, "{code 2, id 0, value '00'H}")));
    const int code = run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World& w) {
        // Plays a decoder: components are noted in their order until the open type comes, which
        // must find the code noted just before.
        const auto decode = [&](const Components& components) {
            for (const Component& component : components)
                if (component.value.type.kind() == Kind::OpenType)
                    return open_type_pdu(w, component.value);
                else
                    zeqNewReferenced(w, *component.field, component.value.place);
            return 0;
        };
        w.mode.callFlags = AUTOMATIC_ENCDEC;
        const RelationScope scope(w, world.type(rec));
        EXPECT_EQ(decode(one), world.pdu(number));
        const Savepoint before(w);
        // Keeping everything would leave 200 entries, a `code` and an `id` from each round. The
        // entries from before the savepoint can't be replaced, as a rollback needs them, so some
        // more than the newest of each component may remain.
        for (int i = 0; i < 100; ++i) EXPECT_EQ(decode(two), world.pdu(flag));
        size_t entries = 0;
        for (const ReferencedField* entry = w.call.referencedFields; entry; entry = entry->next) ++entries;
        EXPECT_LT(entries, 16u);

        before.rollback();
        // Code 1, noted before the savepoint, must be back in force although a hundred newer codes
        // came after it. The question needs no value, hence the null place.
        const FieldRecord& last = world.type(rec).fields().back();
        EXPECT_EQ(open_type_pdu(w, {w.type(last.type), nullptr}), world.pdu(number));
        return 0;
    });
    EXPECT_EQ(code, 0) << world.message();
}

TEST_F(RelationsTest, AReferencedComponentTakesNoMoreMemoryAmongMany) {
    constexpr size_t kComponents = 16, kItems = 500;
    std::vector<Member> ids, values;
    for (size_t i = 0; i < kComponents; ++i) {
        ids.push_back({"id" + std::to_string(i), integer()});
        values.push_back({"value" + std::to_string(i), value(ids.back().name)});
    }
    values.insert(values.begin(), {{"code", integer()}, {"headers", sequence_of(sequence("Header", ids))}});
    values.push_back({"last", value()});
    const Type batch = sequence("Batch", values).flags(ZEQ_TYPE_SCOPE);
    const auto header = [&](const std::string& id) {
        // Sixteen integers of three octets each make 48, or 30 in hexadecimal.
        std::string encoding = " 30 30";
        for (size_t i = 0; i < kComponents; ++i) encoding += " 02 01 " + id;
        return encoding;
    };
    // The message opens with code 2, which `last` needs at the very end. Then 499 headers follow
    // with 2 for every id and one with 1, so that value0 to value15 are Numbers only if the newest
    // ids are used. 80 is the indefinite length, closed by 00 00.
    std::string encoding = "30 80 02 01 02 30 80";
    for (size_t i = 1; i < kItems; ++i) encoding += header("02");
    encoding += header("01") + " 00 00";
    for (size_t i = 0; i < kComponents; ++i) encoding += " 02 01 05";

    TestWorld world({batch, number, flag}, {.links = {zeqLinkBer}});
    CountingMemory::take_peak();
    EXPECT_TRUE(automatic(world)
                    .decode(batch, encoding + " 01 01 FF 00 00")
                    .ends_with("value15 Number : 5, last Flag : TRUE}"))
        << world.message();
    // This allows 960'000 octets in all, 120 for each of the 8000 ids, to which the decoded values
    // and their notation count as well.
    EXPECT_LT(CountingMemory::take_peak(), 120 * kComponents * kItems);
}

TEST_F(RelationsTest, AKeyNeedNotBeStoredAsItsClassField) {
    // `other` stands first in the set and is what a careless comparison would take: 257 cut down
    // to one octet is 1, "abc" is the beginning of "abcdefghij", and {1 2} is the beginning of {1
    // 2 3}. Its type is Flag, so a wrong match can't give Number : 3.
    const struct {
        Type ofClass, ofComponent;
        std::string other, key;
    } keys[] = {
        {integer(), integer(Store::Unsigned).width(1), "257", "1"},
        {ia5(), ia5(Store::Terminated).size(1, 20), "\"abc\"", "\"abcdefghij\""},
        {ia5(Store::Terminated).size(1, 20), ia5(Store::Pointer), "\"abc\"", "\"abcdefghij\""},
        {oid(), oid(Store::Inline).capacity(4), "{1 2}", "{1 2 3}"},
    };
    for (const auto& k : keys) {
        const auto keyed =
            object_set(object_class({{"code", k.ofClass, unique}, {"type", type_field()}}),
                       {"{code " + k.other + ", type Flag}", "{code " + k.key + ", type Number}"});
        const auto contents = [&] { return open_type().selected_by({keyed, "type", "code", "code"}); };
        const Type first = sequence("First", {{"code", k.ofComponent}, {"value", contents()}});
        const Type last = sequence("Last", {{"value", contents()}, {"code", k.ofComponent}});
        TestWorld world({first, last, number, flag}, {.links = {zeqLinkBer}});
        zeqSetFlags(world, AUTOMATIC_ENCDEC);
        const std::string selected = "{code " + k.key + ", value Number : 3}";
        const std::string waiting = "{value Number : 3, code " + k.key + "}";
        EXPECT_EQ(world.decode(first, world.encode(first, selected)), selected);
        EXPECT_EQ(world.decode(last, world.encode(last, waiting)), waiting);
    }
}

// The array moves as it grows, and the open types that wait in it go along.
TEST_F(RelationsTest, ManyWaitingOpenTypesAreDecodedOnceEachAndTakeLittleMemory) {
    constexpr size_t kMany = 10'000;
    const Type list = sequence_of(sequence("Element", {{"value", value()}, {"code", integer()}}));
    TestWorld world({list, number, flag}, {.links = {zeqLinkBer}});
    std::vector<uint8_t> octets = {0x30, 0x80};
    // Each element is a value 5 followed by code 1, so all of them wait. With the indefinite
    // length in front, nothing tells the decoder how many elements will come.
    for (size_t i = 0; i < kMany; ++i) octets.insert(octets.end(), {0x30, 6, 2, 1, 5, 2, 1, 1});
    octets.insert(octets.end(), {0, 0});
    DataBuffer input{octets.size(), octets.data()};
    int pdu = 1;
    void* decoded = nullptr;
    const uint64_t before = CountingMemory::allocations();
    CountingMemory::take_peak();
    // Calling zeqDecode() directly keeps the making of notation out of both counts; the elements
    // are turned into text after these have been read.
    ASSERT_EQ(zeqDecode(automatic(world), &pdu, &input, &decoded), 0) << world.message();
    EXPECT_LT(CountingMemory::allocations() - before,
              2 * kMany + kMany / 10);  // an encoding and a value each
    EXPECT_LT(CountingMemory::take_peak(), 600 * kMany);
    for (const ValueRef element : Elements(world.ref(list, decoded)))
        ASSERT_EQ(text_of(element), "{value Number : 5, code 1}");
    world.release(list, decoded);
}

}  // namespace
}  // namespace qorvun::test
