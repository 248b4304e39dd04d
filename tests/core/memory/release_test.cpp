#include <gtest/gtest.h>

#include "qorvun/variables.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// Pieces that stay allocated after a value was made and released.
uint64_t left_behind(TestWorld& world, const Type& type, std::string_view text) {
    const uint64_t before = CountingMemory::live();
    void* value = world.make(type, text);
    EXPECT_EQ(zeqFreePDU(world, world.pdu(type), value), 0);
    return CountingMemory::live() - before;
}

TEST(Release, TakesEveryPieceOfEveryStoredForm) {
    const Type inner = sequence("Inner", {{"s", octets()}, {"next", ref("Inner").pointer(), optional}});
    const struct {
        std::vector<Type> forms;
        std::string_view text;
    } cases[] = {
        {every_form(octets()), "'4142'H"},
        {every_form(octets().size(2)), "'4142'H"},
        {every_form(bits()), "'010111'B"},
        {every_form(ia5()), "\"abc\""},
        {every_form(bmp()), "\"abc\""},
        {every_form(universal()), "\"abc\""},
        {every_form(integer()), "5"},
        {every_form(real()), "1.5"},
        {{real(Store::Mixed)}, "\"1.5\""},
        {every_form(oid()), "{2 100 3}"},
        {{oid(Store::Pointer).flags(0x0002)}, "{2 100 3}"},
        {every_form(any()), "'0500'H"},
        {every_form(sequence_of(inner)), "{{s '41'H}, {s '42'H, next {s '43'H}}, {s ''H}}"},
        {every_form(choice("Choice", {{"a", null()}, {"b", inner.pointer()}})), "b : {s '41'H}"},
        {every_form(choice("Choice", {{"a", null()}, {"b", inner.pointer()}})), "NONE"},
        {every_form(containing(inner)), "CONTAINING {s '41'H}"},
        {{open_type(), open_type().packed()}, "Inner : {s '41'H}"},
    };
    for (const auto& [forms, text] : cases)
        for (const Type& form : forms) {
            SCOPED_TRACE(form.form());
            const Type parent = sequence("Parent", {{"part", form, optional}, {"last", octets()}});
            TestWorld world({form, parent, inner});
            EXPECT_EQ(left_behind(world, form, text), 0u);
            EXPECT_EQ(left_behind(world, parent, "{part " + std::string(text) + ", last '44'H}"), 0u);
        }
}

// The plans are too large for the reserve that the world begins with.
TEST(Release, NeedsNoMemoryItself) {
    const Type pair = sequence("Pair", {{"s", octets()}, {"t", ia5(), optional}});
    std::vector<Member> members;
    std::string components;
    for (int i = 0; i < 300; ++i) {
        members.push_back({"m" + std::to_string(i), pair});
        components += (i ? ", m" : "{m") + std::to_string(i) + " {s '41'H, t \"b\"}";
    }
    for (const auto& [type, text] : {std::pair(sequence("Large", members), components + "}"),
                                     {choice("Large", members), "m299 : {s '41'H, t \"b\"}"}}) {
        TestWorld world({type});
        const uint64_t before = CountingMemory::live();
        void* const value = world.make(type, text);
        const uint64_t allocations = CountingMemory::allocations();
        world.fail_allocation(1);
        EXPECT_EQ(zeqFreePDU(world, 1, value), 0);
        EXPECT_GT(CountingMemory::allocations(), allocations);
        EXPECT_EQ(CountingMemory::live(), before);
        EXPECT_EQ(world.message(), "");
    }
}

TEST(Release, LeavesWhatBelongsToTheControlTable) {
    const Type rec =
        sequence("Rec", {{"text", octets().pointer(), default_("'41'H")},
                         {"list", sequence_of(octets(), Store::Linked), default_("{'42'H, '43'H}")}});
    TestWorld world({rec});
    const uint64_t before = CountingMemory::live();
    void* value = world.make(rec, "{}");
    for (const auto& component : Components({world.type(rec), static_cast<uint8_t*>(value)})) {
        const ValueRef standard = default_of(world.core().schema, *component.field);
        memcpy(component.value.place, standard.place, sizeof(void*));
        if (component.field->presence >= 0)
            zeq_set_bit(value, static_cast<unsigned>(component.field->presence), world.type(rec)->fieldWidth);
    }
    EXPECT_EQ(world.text_of(rec, value), "{text '41'H, list {'42'H, '43'H}}");
    EXPECT_EQ(zeqFreePDU(world, world.pdu(rec), value), 0);
    EXPECT_EQ(CountingMemory::live(), before);
}

// Octets that a decoder has left in the input are the application's, unless the rules or the call copied
// them.
TEST(Release, LeavesOctetsInTheInput) {
    const Type handle = octets().flags(0x0002);
    const Type rec = sequence("Rec", {{"s", handle}});
    const struct {
        uint32_t rules;
        uint64_t decodingFlags;
        const Type& type;
        bool staysInInput;
    } cases[] = {
        {ZEQ_BER, 0, rec, true},      {ZEQ_BER, COMPRESS, rec, false},
        {ZEQ_BER, 0, handle, true},   {ZEQ_BER, IGNORE_PDU_TAG, handle, false},
        {ZEQ_JSON, 0, handle, false}, {ZEQ_XER, 0, rec, false},
    };
    TestWorld world({rec, handle});
    for (const auto& [rules, flags, type, staysInInput] : cases) {
        world->encodingRules = rules;
        world->decodingFlags = flags;
        EXPECT_EQ(left_behind(world, type, &type == &rec ? "{s '4142'H}" : "'4142'H"), staysInInput)
            << "rules " << rules << ", flags " << flags;
    }
}

TEST(Release, ChangesNeitherTheValueNorTheWorld) {
    const Type rec =
        sequence("Rec", {{"a", integer(), optional}, {"s", octets(), optional}, {"o", open_type()}});
    TestWorld world({rec});
    world->decodingFlags = OBJECT_HANDLE | NOTRAPPING;  // pieces stay
    void* value = world.make(rec, "{s '41'H, o '0500'H}");
    const ZeqGlobal record = *static_cast<ZeqGlobal*>(world);
    const uint64_t live = CountingMemory::live();
    EXPECT_EQ(zeqFreePDU(world, world.pdu(rec), value), 0);
    EXPECT_EQ(CountingMemory::live(), live);
    EXPECT_EQ(world.text_of(rec, value), "{s '41'H, o '0500'H}");
    EXPECT_EQ(memcmp(&record, static_cast<ZeqGlobal*>(world), sizeof record), 0);
}

TEST(Release, PassesOverAbsentAndUnknownParts) {
    const Type rec = sequence("Rec", {{"s", octets(), optional}, {"o", open_type(), optional}});
    TestWorld world({rec});
    void* value = world.make(rec, "{}");
    const auto* s = world.type(rec).fields().data();
    memset(static_cast<uint8_t*>(value) + s->offset, 0xEE, 16);  // whatever was there before
    EXPECT_EQ(zeqFreePDU(world, world.pdu(rec), value), 0);

    zeqFreeOpenTypeEncoding = 0;
    EXPECT_EQ(left_behind(world, rec, "{o '0500'H}"), 1u);
    zeqFreeOpenTypeEncoding = 1;

    const Type either = choice("Either", {{"a", null()}, {"b", octets()}});
    TestWorld chosen({either});
    value = chosen.make(either, "a : NULL");
    put_uint(value, chosen.type(either)->fieldWidth, 3);
    EXPECT_EQ(zeqFreePDU(chosen, 1, value), 0);

    EXPECT_EQ(zeqFreePDU(nullptr, 1, nullptr), 6);
    EXPECT_EQ(zeqFreePDU(world, 0, nullptr), 33);
    EXPECT_EQ(zeqFreePDU(world, 1, nullptr), 0);

    TestWorld other({rec});
    value = other.make(rec, "{}");
    const_cast<TypeRecord&>(other.type(rec).record()).kind = 52;
    EXPECT_EQ(zeqFreePDU(other, 1, value), 18);
}

}  // namespace
}  // namespace qorvun::test
