/*
 * Exercises the helpers that complete a decoded value: filling in defaults, finding mandatory
 * additions that are missing, and keeping unknown extensions for relaying. Most values are written
 * as text and laid out in memory by a TestWorld. in_call then opens a decoding call on that world,
 * runs a helper on the value in place and hands back the code of the call. Two of the tests on
 * defaults go through the whole decoder instead, because they are about what a default does to a
 * complete message.
 */
#include "codec/components.h"

#include <gtest/gtest.h>

#include "core/call.h"
#include "qorvun/link.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// A part of a running call. Gives its code.
template <class Body>
int in_call(TestWorld& world, Body body) {
    // The 0 is reached when the body returns normally. A body that fails ends the call early, and
    // the caller sees the code of that failure instead.
    return run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World& w) {
        Frame frame(w, nullptr);
        body(w, frame);
        return 0;
    });
}

// Counts i from 0 in the order of the schema's fields and points into the memory of the value
// itself, so the result must not outlive it. Whether the component is present is not looked at.
ValueRef component_of(const ValueRef& value, unsigned i) {
    const FieldRecord& field = value.type.fields()[i];
    return {value.type.schema().type(field.type), value.place + field.offset, true};
}

TEST(DefaultValues, FillAbsentComponentsInEveryForm) {
    struct {
        Type type;
        const char* value;
    } const cases[] = {
        {integer(0, 100), "7"},
        {bits().size(12), "'010111110101'B"},
        {octets().size(3), "'414243'H"},
        {ia5().size(3), "\"abc\""},
        {oid(), "{1 2 840}"},
        {sequence_of(integer()).size(0, 4), "{1, 2, 3}"},
        {choice("Either", {{"a", null()}, {"b", integer()}}), "b : 5"},
    };
    for (const auto& [type, text] : cases)
        for (const Type& form : every_form(type)) {
            SCOPED_TRACE(form.form());
            // The field stands at index 1 and is left out of the value below, so what is found
            // there afterwards came from zeq_setDEFAULT. One text serves as the default and as the
            // expected result, so it has to be written exactly as text_of prints it.
            const Type holder = sequence(
                "Holder", {{"before", integer()}, {"field", form, default_(text)}, {"after", integer()}});
            TestWorld world({holder});
            const ValueRef value{world.type(holder),
                                 static_cast<uint8_t*>(world.make(holder, "{before 1, after 2}"))};
            EXPECT_EQ(in_call(world, [&](World& w, Frame&) { zeq_setDEFAULT(w, value); }), 0);
            EXPECT_EQ(text_of(component_of(value, 1)), text);
        }
}

TEST(DefaultValues, AnEmptySlotIsAStringWithoutSegments) {
    const Type holder = sequence("Holder", {{"field", octets(Store::Linked), default_("'41'H")}});
    TestWorld world({holder}, {.links = {zeqLinkBer}});
    // The default is found through the slot right behind that of the field's name. Its address is
    // taken away here, and 30 00, a sequence without components, then makes the decoder use that
    // default.
    const_cast<Slot&>(world.core().schema.slot(world.type(holder).fields()[0].name + 1)).address = nullptr;
    world.decode(holder, "30 00");
    EXPECT_EQ(world.code(), 0);
}

TEST(DefaultValues, CanonicalPerRefusesOneThatWasSent) {
    const Type holder = sequence("Holder", {{"field", integer(), default_("5")}});
    TestWorld world({holder});
    const auto code = [&](const char* text) {
        // Each call gets a fresh value, since zeq_setDEFAULT may write into the one it is given.
        void* const value = world.make(holder, text);
        return in_call(world, [&](World& w, Frame&) {
            zeq_setDEFAULT(w, {w.type(world.table().index(holder)), static_cast<uint8_t*>(value)});
        });
    };
    EXPECT_EQ(code("{field 5}"), 0);
    // Canonical PER leaves out a component that equals its default, so a present 5 is now refused.
    // The 5 expected from the call is a return code, not the value. A 4 differs from the default,
    // and {} has nothing to object to.
    world->encodingRules = ZEQ_CUPER;
    EXPECT_EQ(code("{field 5}"), 5);
    EXPECT_EQ(code("{field 4}"), 0);
    EXPECT_EQ(code("{}"), 0);
}

TEST(DefaultValues, DoNotMakeAnAbsentGroupPresent) {
    // Both x and y belong to group 1, and x has no default. The encoding carries a alone, yet the
    // decoded value also holds y. An encoder that took this y as a sign of the group would not
    // give the same octets back.
    const std::vector<Member> members = {
        {"a", integer()},
        {"x", boolean().pointer(), in_group(1)},
        {"y", visible(Store::Terminated).pointer(), in_group(1), default_("\"abc\"")}};
    for (const auto& [type, encoding] :
         {std::pair(sequence("Rec", members), "30 03 02 01 05"), {set("Rec", members), "31 03 02 01 05"}}) {
        TestWorld world({type}, {.links = {zeqLinkBer}});
        // Without this flag the encoder may choose the indefinite form, and its output could not
        // be compared with 30 03.
        world->encodingFlags |= DEFINITE;
        std::vector<uint8_t> octets = hex(encoding);
        DataBuffer input{octets.size(), octets.data()}, output{};
        int pdunum = 1;
        void* value = nullptr;
        ASSERT_EQ(zeqDecode(world, &pdunum, &input, &value), 0) << world.message();
        EXPECT_EQ(world.text_of(type, value), "{a 5, y \"abc\"}");
        ASSERT_EQ(zeqEncode(world, 1, value, &output), 0) << world.message();
        EXPECT_EQ(to_hex({static_cast<uint8_t*>(output.value), output.length}), encoding);
        zeqFreeBuf(world, output.value);
        world.release(type, value);
    }
}

TEST(MissingComponents, AreReportedByName) {
    const Type type = sequence("Extended", {{"root", integer()},
                                            {"a", integer(), addition},
                                            {"b", integer(), addition, optional},
                                            {"c", integer(), in_group(1)},
                                            {"d", integer(), in_group(1), optional},
                                            {"e", integer(), addition}});
    constexpr const char* fine = "";
    // The texts stand without the leading E and the closing full stop, which are added in the
    // comparison. With b sent, the earlier a is missing. With d sent, group 1 is there, so both
    // checks name c. With e sent and nothing of the group, check_additions still wants c because a
    // later addition came, while check_groups has no group to look into.
    struct {
        const char* value;
        const char* additions;
        const char* groups;
    } const cases[] = {
        {"{root 1}", fine, fine},
        {"{root 1, a 1}", fine, fine},
        {"{root 1, a 1, c 1, e 1}", fine, fine},
        {"{root 1, b 1}", "0088E: Mandatory extension field is not present: \"a\"", fine},
        {"{root 1, a 1, d 1}", "0095E: Mandatory field is not present in extension group: \"c\"",
         "0095E: Mandatory field is not present in extension group: \"c\""},
        {"{root 1, a 1, e 1}", "0088E: Mandatory extension field is not present: \"c\"", fine},
    };
    TestWorld world({type});
    for (const auto& [text, additions, groups] : cases) {
        SCOPED_TRACE(text);
        const ValueRef value{world.type(type), static_cast<uint8_t*>(world.make(type, text))};
        // Emptied before each check, so that a message left by the one before is not taken for its
        // own.
        world->messageBuffer[0] = 0;
        in_call(world, [&](World& w, Frame& frame) { check_additions(w, frame, value); });
        EXPECT_EQ(world.message(), *additions ? "E" + std::string(additions) + "." : "");
        world->messageBuffer[0] = 0;
        in_call(world, [&](World& w, Frame& frame) { check_groups(w, frame, value); });
        EXPECT_EQ(world.message(), *groups ? "E" + std::string(groups) + "." : "");
    }
}

TEST(RelayedExtensions, ComeBackAsTheyWere) {
    const Type type = sequence("Extended", {{"a", integer()}, {"b", integer(), addition, optional}});
    const Type either = choice("Either", {{"a", integer()}, {"b", integer(), addition}});
    TestWorld world({type, either}, {.relaySafe = true});
    const auto write = [](uint8_t* room, std::string_view octets) {
        memcpy(room, octets.data(), octets.size());
    };
    const auto kept = [](World& w, const ValueRef& holder) {
        std::string all;
        for (const DataBuffer& encoding : RelayedExtensions::kept(w, holder)) all += to_hex(encoding) + "; ";
        return all;
    };

    const ValueRef value{world.type(type), static_cast<uint8_t*>(world.make(type, "{a 1}"))};
    const int code = in_call(world, [&](World& w, Frame&) {
        RelayedExtensions extensions(w, value);
        // Finishing with nothing added leaves the holder absent, and the same object still accepts
        // additions afterwards. The caller fills the room that add(n) returns with n octets. An
        // encoding of no octets keeps its place in the order, hence the gap in "61 62; ; 63; ".
        extensions.finish();
        EXPECT_FALSE(is_present(*relay_holder(value.type), value.place, value.type->fieldWidth));
        write(extensions.add(2), "ab");
        extensions.add(0);
        write(extensions.add(1), "c");
        extensions.finish();
        EXPECT_TRUE(is_present(*relay_holder(value.type), value.place, value.type->fieldWidth));
        // Index 2 lies behind the declared a and b: the kept encodings have a field of their own
        // in the type.
        EXPECT_EQ(kept(w, component_of(value, 2)), "61 62; ; 63; ");

        const ValueRef chosen{world.type(either), static_cast<uint8_t*>(world.make(either, "a : 1"))};
        // The value held alternative a until now. The selection has to be read after this call,
        // which makes the relay holder the chosen alternative and gives it the id and two octets
        // of room.
        write(relay_alternative(w, chosen, 0x8005, 2), "xy");
        const Alternative alternative = selected(chosen);
        EXPECT_EQ(alternative.field, relay_holder(chosen.type));
        EXPECT_EQ(relayed_id(alternative.value), 0x8005u);
        EXPECT_EQ(kept(w, alternative.value), "78 79; ");
        drcovObj(w, 0);
    });
    EXPECT_EQ(code, 0);
}

}  // namespace
}  // namespace qorvun::test
