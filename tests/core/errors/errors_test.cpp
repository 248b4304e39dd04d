// Messages as applications see them: text, argument, the path to the value, the position in the input.
#include "core/errors/errors.h"

#include <gtest/gtest.h>

#include <functional>

#include "core/call.h"
#include "core/errors/positions.h"
#include "core/frame.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// Runs the steps as a coder's walk would and returns the message they leave.
std::string message_of(TestWorld& world, uint32_t operation, const std::function<void(World&)>& steps) {
    // The code is dropped, as these tests compare texts. A step that fails leaves the lambda
    // before its return.
    run_call(world.core(), {.operation = operation}, [&](World& w) {
        // Decides whether the text begins with D or E; the operation alone does not, as the traps'
        // tests get E0014S from a decoding plan.
        w.mode.isDecoder = operation == ZEQ_DECODING;
        // A number left from an earlier call would add a "check PDU" part to the message.
        w.record->pduNumber = 0;
        steps(w);
        return 0;
    });
    return world.message();
}

TEST(ErrorMessages, ShowTheirArgument) {
    TestWorld world({integer()});
    const std::string letters(200, 'x');
    const std::string forty(40, 'x');
    // The argument's C++ type matters as much as its value: int8_t{-1} keeps its sign and
    // UINT64_MAX is not shown as -1. The character 0x20AC is given as four octets, 0, 0, 0x20 = 32
    // and 0xAC = 172, and a string of 200 letters is cut to 40 with dots behind.
    const struct {
        std::function<void(World&)> raise;
        std::string message;
    } kCases[] = {
        {[](World& w) { fail(w, Row::PduNumberOutOfRange, 7); }, "D0003S: PDU number not in range: 7."},
        {[](World& w) { fail(w, Row::PduNumberOutOfRange, int8_t{-1}); },
         "D0003S: PDU number not in range: -1."},
        {[](World& w) { fail(w, Row::UnsignedIntegerTooLong, UINT64_MAX); },
         "D0023E: Integer or enumerated value too long: 18446744073709551615."},
        {[](World& w) { fail(w, Row::SingleValueReal, 0.5); },
         "D0061S: Single value constraint violated, value = 0.500000."},
        {[](World& w) {
             // The upper bits of 0x4001 give the class, APPLICATION, and the rest the number 1.
             // The 0 in second place means that there is no expected tag to show.
             fail(w, Row::PduTagNotRecognized, TagPair{0x4001, 0});
         },
         "D0054S: PDU tag not recognized: [APPLICATION 1]."},
        {[](World& w) {
             // Context tags are shown by their number alone, 0x8005 as [5], and the second one
             // follows as the expected tag.
             fail(w, Row::PduTagNotRecognized, TagPair{0x8005, 0x8003});
         },
         "D0054S: PDU tag not recognized: [5] (expected tag [3])."},
        {[](World& w) { fail(w, Row::AlphabetViolated, 'A'); },
         "D0064S: Permitted alphabet constraint violated, bad character: 'A'."},
        {[](World& w) { fail(w, Row::AlphabetViolated, 0x20AC); },
         "D0064S: Permitted alphabet constraint violated, bad character: {0,0,32,172}."},
        {[&](World& w) { fail(w, Row::SingleValueString, letters.c_str()); },
         "D0061S: Single value constraint violated, value = '" + forty + "...'."},
    };
    for (const auto& [raise, expected] : kCases) EXPECT_EQ(message_of(world, ZEQ_DECODING, raise), expected);
}

TEST(ErrorMessages, NameThePathToTheValue) {
    const Type rec = sequence("Rec", {{"a", integer()}, {"b", integer()}});
    const Type list = sequence_of(rec).named("List");
    TestWorld world({list, rec});
    const TypeRef recType = world.type(rec);
    const FieldRecord& b = recType.fields()[1];

    // Component b of the second element of a List, in PDU 1.
    const auto at_b = [&](World& w, const std::function<void()>& inside) {
        Frame call(w, nullptr, FrameKind::Root);
        call.number = w.record->pduNumber = 1;
        Frame elements(w, &world.type(list).record(), FrameKind::Elements);
        elements.number = 2;
        Frame components(w, &recType.record());
        components.enter(b, 2);
        inside();
    };

    EXPECT_EQ(message_of(world, ZEQ_ENCODING,
                         [](World& w) {
                             // No frame is open here, so the path has nothing but the record's PDU
                             // number.
                             w.record->pduNumber = 2;
                             fail(w, Row::NotImplemented);
                         }),
              "E0002S: Data type has not been implemented yet; check PDU #2.");
    // The argument 2 is a component's number and comes out as its name, "b". No frame is open for
    // the value of b, so the path begins at the element; the next case opens one and its path
    // begins at field 'b'.
    EXPECT_EQ(
        message_of(world, ZEQ_DECODING, [&](World& w) { at_b(w, [&] { fail(w, Row::FieldOmitted, 2); }); }),
        "D0049E: Field omitted: \"b\"; check element #2 (type: Rec) PDU #1 'List'.");
    EXPECT_EQ(message_of(world, ZEQ_DECODING,
                         [&](World& w) {
                             at_b(w, [&] {
                                 const Frame value(w, &w.schema.type(b.type).record());
                                 fail(w, Row::NotImplemented);
                             });
                         }),
              "D0002S: Data type has not been implemented yet; "
              "check field 'b' (type: INTEGER) of element #2 (type: Rec) PDU #1 'List'.");

    // A value inside another call's value: the path goes on to the outermost PDU.
    EXPECT_EQ(message_of(world, ZEQ_ENCODING,
                         [&](World& w) {
                             at_b(w, [&] {
                                 // Stands for the place in the outer value that holds the inner
                                 // one, and joins the two halves of the path.
                                 Frame contained(w, &w.schema.type(b.type).record(), FrameKind::Pdu);
                                 contained.number = 2;
                                 const int code = run_call(
                                     w, {.operation = ZEQ_ENCODING, .isNested = true}, [&](World& inner) {
                                         Frame call(inner, nullptr, FrameKind::Root);
                                         call.number = inner.record->pduNumber = 2;
                                         Frame value(inner, &recType.record());
                                         value.enter(b, 2);
                                         const Frame component(inner, &inner.schema.type(b.type).record());
                                         fail(inner, Row::NotImplemented);
                                         return 0;
                                     });
                                 // The inner failure is a mere code to the steps around it, which
                                 // go on and end with 0; the message is still there to be read.
                                 EXPECT_EQ(code, 25);
                             });
                         }),
              "E0002S: Data type has not been implemented yet; check field 'b' (type: INTEGER) of "
              "(type: Rec) of field 'b' (type: INTEGER) of element #2 (type: Rec) PDU #1 'List'.");
}

TEST(ErrorMessages, TellThePositionInTexts) {
    TestWorld world({integer()});
    const auto at = [&](uint32_t pdu, TextPosition position) {
        return message_of(world, ZEQ_DECODING, [=](World& w) {
            w.record->pduNumber = pdu;
            // A local type is enough, since PositionsFrom needs no more of a reader here than
            // error_position().
            struct {
                TextPosition at;
                TextPosition error_position() const { return at; }
            } reader{position};
            // Supplies positions for as long as it lives, so it has to be in place before the
            // failure.
            const PositionsFrom positions(w, reader);
            fail(w, Row::NotImplemented);
        });
    };
    const std::string text = "D0002S: Data type has not been implemented yet";
    EXPECT_EQ(at(1, {3, 14}), text + "; check PDU #1 at line 3 position 14.");
    EXPECT_EQ(at(0, {0, 31}), text + "; check PDU at position 31 (0x1f).");
    EXPECT_EQ(at(1, {}), text + "; check PDU #1.");  // nothing is left of the calls before
}

TEST(ErrorMessages, LongOnesComeBackWholeUntilTheNext) {
    const std::string name(600, 'n');
    const Type rec = sequence("Rec", {{name, integer()}});
    TestWorld world({rec});
    message_of(world, ZEQ_DECODING, [&](World& w) {
        Frame call(w, nullptr, FrameKind::Root);
        call.number = w.record->pduNumber = 1;
        Frame components(w, &world.type(rec).record());
        components.enter(world.type(rec).fields()[0], 1);
        const Frame value(w, &w.type(world.type(rec).fields()[0].type).record());
        fail(w, Row::NotImplemented);
    });
    // The text holds the 600 letters of the name in full, so it does not depend on the room in the
    // record's own buffer.
    EXPECT_EQ(zeqGetErrMsg(world), "D0002S: Data type has not been implemented yet; check field '" + name +
                                       "' (type: INTEGER) PDU #1 'Rec'.\n");
    // The buffer in the record must still end with a null inside its bounds, for applications that
    // read it directly.
    EXPECT_LT(strlen(world->messageBuffer), sizeof world->messageBuffer);

    message_of(world, ZEQ_DECODING, [](World& w) { fail(w, Row::NotImplemented); });
    // The long text belongs to one error and must not be returned for the next.
    EXPECT_STREQ(zeqGetErrMsg(world), "D0002S: Data type has not been implemented yet.\n");
}

// A BER decoder that prints its messages reports all it can; the first error is the call's result.
TEST(ErrorMessages, PrintingDecodersGoOnAfterErrorsThatAreNotSevere) {
    TestWorld world({integer()});
    static std::string printed;
    // Static because a hook without captures can reach nothing else, and so it has to be emptied
    // for a repeated run.
    printed.clear();
    zeqSetUserVprint(world, nullptr, [](ZeqGlobal*, const char* format, va_list arguments) {
        // The finished text comes as an argument and not as the format, so a percent sign in it
        // would do no harm.
        EXPECT_STREQ(format, "%s");
        printed += va_arg(arguments, const char*);
        return 0;
    });
    int reached = 0;
    // The first two reports return and the walk goes on; the third ends the call, so `reached`
    // stays at 2. The letter in the text does not decide this: D0009S lets the decoder go on and
    // D0002S does not.
    const auto decode = [&](World& w) {
        w.mode.isDecoder = w.mode.printErrors = true;
        report(w, Row::SelectorOutOfRange, 5);
        reached = 1;
        report(w, Row::FirstOctetNotZero);
        reached = 2;
        report(w, Row::NotImplemented);
        reached = 3;
        return 0;
    };
    // 9 belongs to the first report; the later ones are printed but do not replace it.
    EXPECT_EQ(run_call(world.core(), {.operation = ZEQ_DECODING}, decode), 9);
    EXPECT_EQ(reached, 2);
    EXPECT_EQ(printed,
              "D0009S: Out-of-range CHOICE selector: 5.\nD0036E: The first octet is not 0.\n"
              "D0002S: Data type has not been implemented yet.\n");

    // Also when the walk comes to its end.
    EXPECT_EQ(run_call(world.core(), {.operation = ZEQ_DECODING},
                       [](World& w) {
                           // The walk returns 0, but the code of the error it reported, 5, is what
                           // the call gives.
                           w.mode.isDecoder = w.mode.printErrors = true;
                           report(w, Row::FirstOctetNotZero);
                           return 0;
                       }),
              5);

    // Under PER the same decoder stops at its first error, before `reached` is set at all.
    world->encodingRules = ZEQ_PER_ALIGNED;
    reached = 0;
    EXPECT_EQ(run_call(world.core(), {.operation = ZEQ_DECODING}, decode), 9);
    EXPECT_EQ(reached, 0);
}

TEST(ErrorMessages, HooksHearOfErrorsFirstAndLast) {
    TestWorld world({integer()});
    static std::vector<int> heard;
    heard.clear();
    UserHookTable hooks{};
    // Called before the text is made, hence the empty buffer, with the row's number and a pointer
    // to the argument. The argument arrives widened to int64_t although an int was passed.
    hooks.error = [](ZeqGlobal* record, int row, const void* argument) {
        EXPECT_STREQ(record->messageBuffer, "");
        heard = {row, static_cast<int>(*static_cast<const int64_t*>(argument))};
        return 0;
    };
    world->userHookTable = &hooks;
    world->runtimeContext->errorHook = [](ZeqGlobal* record) {
        // Called once the text is there. It appends to what the first hook assigned, so the order
        // 3, 7, 'E' proves the order of the two.
        heard.push_back(record->messageBuffer[0]);
        return 0;
    };
    // Emptied beforehand, so that the first hook's check speaks of this error alone.
    world->messageBuffer[0] = 0;
    message_of(world, ZEQ_ENCODING, [](World& w) { fail(w, Row::PduNumberOutOfRange, 7); });
    EXPECT_EQ(heard, (std::vector<int>{3, 7, 'E'}));
}

}  // namespace
}  // namespace qorvun::test
