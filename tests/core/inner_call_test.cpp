// Calls from functions of the application: every kind of call, in every kind of function.
#include <gtest/gtest.h>

#include <csignal>

#include "qorvun/constraints.h"
#include "qorvun/link.h"
#include "qorvun/older_calls.h"
#include "qorvun/present.h"
#include "qorvun/sax.h"
#include "qorvun/user_encoding.h"
#include "qorvun/values.h"
#include "support/json_link.h"
#include "support/per_link.h"
#include "support/printed.h"

namespace qorvun::test {
namespace {

// What every function below does first.
std::function<void()> meanwhile;
// Takes the function out of `meanwhile` while it runs, so hooks that the inner call sets off come
// through here without starting another. Afterwards it is put back for the next hook of the outer
// call. The 0 counts as success for the hooks that return it.
int enter() {
    if (auto call = std::exchange(meanwhile, nullptr)) {
        call();
        // Overwrites whatever the function itself put into `meanwhile`. If it throws or faults,
        // this is not reached and `meanwhile` stays as it was at that moment.
        meanwhile = call;
    }
    return 0;
}

int constraint(ZeqGlobal*, void*, void**) {
    return enter();
}
// Writes its one character before the inner call, so that a call which disturbed the outer one's
// memory would spoil the result.
int own_text(ZeqGlobal* world, void*, UserEncodingResult* result, UserEncodingAllocator allocate) {
    result->length = 1;
    *static_cast<char*>(allocate(world, result)) = '7';
    return enter();
}
// Enters before it prints, when the outer call is in the middle of its output; the text that
// follows must still go to the outer call.
void display(ZeqGlobal* world, char* text) {
    enter();
    zeqPrint(world, "<%s>", text);
}
// Functions of different signatures share one element type, hence the casts. Whoever takes one out
// has to cast it back to its own signature.
UserFunctionTable functions[] = {nullptr, reinterpret_cast<UserFunctionTable>(own_text),
                                 reinterpret_cast<UserFunctionTable>(display)};

// A memory hook must leave the settings as they were.
void enter_from_memory_hook(ZeqGlobal* world) {
    const uint32_t rules = zeqGetEncodingRules(world);
    // The two flag words are kept apart, since they may differ and zeqSetFlags, which inner calls
    // use, could not bring back two values.
    const uint64_t encodingFlags = zeqGetEncodingFlags(world), decodingFlags = zeqGetDecodingFlags(world);
    enter();
    zeqSetEncodingRules(world, rules);
    zeqSetEncodingFlags(world, encodingFlags), zeqSetDecodingFlags(world, decodingFlags);
}

std::string hookedText;
int print_hook(ZeqGlobal*, const char* format, va_list arguments) {
    if (!meanwhile) return 0;  // what the inner call prints
    // Runs before the arguments are read, so they have to outlast the inner call.
    enter();
    char text[1000];
    const int count = vsnprintf(text, sizeof text, format, arguments);
    hookedText += text;
    return count;
}

// Takes 0 to 9, so the tests use 10 as the value that breaks its constraint.
const Type kDigit = integer(0, 9).named("Digit");
const Type kOwnText = integer().named("\x10\x02\x01OwnText");
const Type kShown = integer().named("\x10\x40\x02Shown");
// The value comes before the code that tells its type, so a decoder has to keep its octets until
// it has read code 1, which selects Digit. Inner calls then fall into the time between.
const Type kWaiting = [] {
    const auto set = object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}),
                                {"{code 1, type Digit}"});
    return sequence("Waiting",
                    {{"value", open_type().selected_by({set, "type", "code", "code"})}, {"code", integer()}})
        .automatic_tags();
}();
// The user's constraint comes first, with a contained value and a digit after it, so the outer
// call still has work to do, and can still fail, once the inner one is over.
const Type kChecked = sequence("Checked", {{"user", boolean().where(is::constrained_by(constraint))},
                                           {"wrapped", containing(kDigit, kNone, octets().size(1, 3))},
                                           {"digit", kDigit}});
// Brings in the user's encoding twice, under the world's rules and in a value with JSON rules of
// its own, and then the display function.
const Type kTexts =
    sequence("Texts", {{"a", kOwnText}, {"b", containing(kOwnText, ZEQ_JSON)}, {"c", kShown}});
const Type kBits = containing(kDigit, ZEQ_PER_UNALIGNED, bits()).named("Bits");
const Type kWrapped = containing(kTexts, ZEQ_PER_UNALIGNED).named("Wrapped");
const Type kUserField = open_type().named("UserField");
const Type kOctets = octets().named("Octets");
const Type kLong = sequence("Long", {{"a", containing(kOctets)}, {"b", containing(kOctets)}});

// A world with the coders, user functions and hooks that the cases need. The cases add flags or
// replace hooks in it, so it is made anew for each run of the table.
struct Stage : TestWorld {
    Stage()
        : TestWorld(
              {kDigit, kWaiting, kChecked, kTexts, kOwnText, kUserField, kBits, kOctets, kLong, kWrapped},
              {.links = {zeqLinkBer, link_per, link_json, zeqLinkConstraint, zeqLinkCmpValue}}) {
        zeqInitUserFunctions(*this, functions);
        zeqSetFlags(*this, AUTOMATIC_ENCDEC);
        zeqSetUserVprint(*this, nullptr, print_hook);
        use(ZEQ_BER);
    }

    // Adds to the flags in force, as setting them outright would drop AUTOMATIC_ENCDEC.
    void add(uint64_t flags) { zeqSetFlags(*this, zeqGetFlags(*this) | flags); }
    std::string outcome(int code) { return std::to_string(code) + " " + message(); }

    std::string parse(std::string document, int (*characters)(void*, const char*, uint32_t)) {
        SaxHandlerTable handlers{};
        // May be null: the table of inner calls parses without a handler, since it must not depend
        // on `enter`.
        handlers.characters = characters;
        alignas(8) char block[512];
        StackMemory stack;
        zeqInitStackMem(&stack, block, sizeof block);
        DataBuffer input{document.size(), document.data()};
        const int code = zeqSAXParse(*this, &input, nullptr, &handlers, &stack, nullptr, nullptr, 0);
        zeqFreeStack(*this, &stack);
        // Read after the stack memory has been freed, so the message has to survive that too.
        return outcome(code);
    }
    std::string parse(std::string document) {
        return parse(document, [](void*, const char*, uint32_t) { return enter(); });
    }

    // Built together with the world, so that an inner call finds its values ready and does not
    // have to make them inside a hook.
    void* const waiting = make(kWaiting, "{value Digit : 5, code 1}");
    void* const tooLarge = make(kDigit, "10");
};

struct Act {
    const char* name;
    std::function<std::string(Stage&)> run;
};

// A sequence of 8 octets: A0 03 holds the integer 5 as the value, 81 01 01 is code 1. The next one
// has TRUE (01 01 FF), an octet string that contains the integer 1 (04 03 02 01 01) and the digit
// 9. Cases below change the last octet to 0A, which is 10 and breaks the digit's constraint.
constexpr auto kWaitingBer = "30 08 A0 03 02 01 05 81 01 01";
constexpr auto kCheckedBer = "30 0B 01 01 FF 04 03 02 01 01 02 01 09";
constexpr auto kTextsValue = "{a 7, b CONTAINING 7, c 1}";

// Each gives all that an application can learn of its call.
const Act kFunctions[] = {
    {"SAX handler", [](Stage& w) { return w.parse("<a><b>x</b><b>y</b></a>"); }},
    {"SAX handler, before an error", [](Stage& w) { return w.parse("<a><b>x</b>\n<b>y</c></a>"); }},
    {"user encoding, traced",
     [](Stage& w) {
         // Rules and trace go on before encoding, so the function for OwnText is called while a
         // trace is being printed.
         w.use(ZEQ_JSON), w.add(DEBUGPDU);
         return w.encode(kTexts, kTextsValue);
     }},
    {"user encoding in a contained value", [](Stage& w) { return w.encode(kTexts, kTextsValue); }},
    {"user encoding in a length query",
     [](Stage& w) {
         w.use(ZEQ_JSON);
         return std::to_string(zeqDetermineEncodingLength(w, w.pdu(kTexts), w.make(kTexts, kTextsValue)));
     }},
    {"constraint, decoding",
     [](Stage& w) {
         const std::string value = w.decode(kChecked, kCheckedBer);
         // The decoding length belongs to the state that an application may ask for after its
         // call, so it is compared along with value and message.
         return value + w.message() + std::to_string(zeqGetDecodingLength(w));
     }},
    {"constraint, before a violation",
     [](Stage& w) { return w.decode(kChecked, "30 0B 01 01 FF 04 03 02 01 01 02 01 0A"); }},
    {"constraint, under canonical PER",
     [](Stage& w) {
         w.use(ZEQ_CUPER);
         const std::string value =
             w.decode(kChecked, w.encode(kChecked, "{user TRUE, wrapped CONTAINING 1, digit 9}"));
         // The number of pad bits is left behind by the last coder and would be the inner call's
         // if that were not undone.
         return value + std::to_string(zeqDetermineNumberOfPadBits(w));
     }},
    {"constraint, checking",
     [](Stage& w) {
         // Its user constraint passes and its digit of 10 does not, so the violation comes after
         // the inner call.
         void* const value = w.make(kChecked, "{user TRUE, wrapped CONTAINING 1, digit 10}");
         return std::to_string(zeqCheckConstraints(w, w.pdu(kChecked), value));
     }},
    {"display function",
     [](Stage& w) { return w.outcome(zeqPrintPDU(w, w.pdu(kTexts), w.make(kTexts, kTextsValue))); }},
    {"user field",
     [](Stage& w) {
         const UserFieldHook hook = [](ZeqGlobal*, void*, void*) { return enter(); };
         zeqSetUserFieldCpyCmp(w, hook, hook);
         // Copying and comparing both call the hook, so the inner call runs in each of them.
         void *const source = w.make(kUserField, "Digit : 5"), *copy = nullptr;
         const int code = zeqCpyValue(w, w.pdu(kUserField), source, &copy);
         const int differs = zeqCmpValue(w, w.pdu(kUserField), source, copy);
         w.release(kUserField, copy);
         return w.outcome(code) + std::to_string(differs);
     }},
    {"error hook",
     [](Stage& w) {
         w.core().errorHook = [](ZeqGlobal*) { return enter(); };
         // The contained value has a BOOLEAN's tag (01) where code 1 asks for the integer Digit,
         // so decoding fails and the hook runs during the report.
         return w.decode(kWaiting, "30 08 A0 03 01 01 05 81 01 01");
     }},
    {"print hook, in a trace and an error",
     [](Stage& w) {
         w.add(DEBUGPDU);
         // Here the contained value has the wrong tag, so the trace and then the error pass
         // through the print hook.
         return w.decode(kChecked, "30 0B 01 01 FF 04 03 01 01 01 02 01 09");
     }},
    {"print hook, under debug flags",
     [](Stage& w) {
         zeqSetDebugFlags(w, ZEQ_DEBUG_DECODER_INPUT | ZEQ_DEBUG_DECODER_TRACE | ZEQ_DEBUG_ERRORS);
         return w.decode(kDigit, "02 01 0A");
     }},
    {"print hook, for a wrong argument",
     [](Stage& w) {
         w.add(DEBUGPDU);
         // The null output is the wrong argument, so the hook runs for an error about the
         // arguments of the call.
         return w.outcome(zeqEncode(w, w.pdu(kDigit), w.tooLarge, nullptr));
     }},
    {"memory hook, behind the last bit",
     [](Stage& w) {
         const GetMemoryHook hook = [](ZeqGlobal* world, uint64_t size) {
             // The inner call runs before the memory is given out, while the outer encoder waits
             // for it.
             enter_from_memory_hook(world);
             return world->mallocFn(size);
         };
         zeqSetUserMallocFreeRealloc(w, hook, w->freeMemory, nullptr);
         return w.encode(kBits, "CONTAINING 3");
     }},
    {"memory hook, when scratch has gone back",
     [](Stage& w) {
         const FreeMemoryHook hook = [](ZeqGlobal* world, void* address) {
             // Frees first, so that the inner call may be given the very memory which the outer
             // one has just let go.
             world->freeFn(address);
             enter_from_memory_hook(world);
         };
         zeqSetUserMallocFreeRealloc(w, w->getMemory, hook, nullptr);
         w.use(ZEQ_PER_ALIGNED);
         // 40,000 hexadecimal digits are 20,000 octets, more than the 16,383 that a single PER
         // length can count, so each string is sent in fragments.
         const std::string octets = "CONTAINING '" + std::string(40'000, '5') + "'H";
         return w.decode(kLong, w.encode(kLong, "{a " + octets + ", b " + octets + "}"));
     }},
    {"decode hook, when it has delivered",
     [](Stage& w) {
         // Static, because the world keeps a pointer to it after this function has returned.
         static UserHookTable hooks;
         hooks.decode = [](ZeqGlobal* world, int* pdu, DataBuffer* input, void** value) {
             const int code = zeqDecode(world, pdu, input, value);
             // The value has been delivered by now, but the outer call has not yet taken it; the
             // inner call must leave it alone.
             return enter(), code;
         };
         w->userHookTable = &hooks;
         w.add(OLD_STRICT_ENCODING_DECODING_RULES);
         // Four bits are enough for 0 to 9 in unaligned PER: 3 is 0011, which gives the octet 30
         // with 04 unused bits.
         return w.decode(kBits, "03 02 04 30");
     }},
    {"hooks around a contained value",
     [](Stage& w) {
         static UserHookTable hooks;
         // An earlier run left the trace hooks set in this static table, and they would otherwise
         // take part in the first decoding below.
         hooks = {};
         hooks.decode = [](ZeqGlobal* world, int* pdu, DataBuffer* input, void** value) {
             const uint32_t rules = zeqGetEncodingRules(world);
             enter();
             // The inner call has chosen rules of its own, and zeqDecode on the next line goes by
             // the rules found in the world.
             zeqSetEncodingRules(world, rules);
             return zeqDecode(world, pdu, input, value);
         };
         w->userHookTable = &hooks;
         const std::string refused = w.decode(kChecked, "30 0B 01 01 FF 04 03 02 01 01 02 01 0A");
         hooks.trace = [](ZeqGlobal*, int, uint64_t*) { enter(); };
         hooks.nested = hooks.traceOn = 1;
         w.add(OLD_STRICT_ENCODING_DECODING_RULES);
         return refused + w.decode(kChecked, kCheckedBer);
     }},
    {"compression",
     [](Stage& w) {
         // Serves both directions: it copies the octets unchanged and reports the same length.
         const CompressFunction copy = [](ZeqGlobal* world, void* output, uint64_t* outputLength,
                                          const void* input, uint64_t length, void*) {
             // Taken off before the inner call, which must run without compression, like the
             // outermost call that its result is compared with.
             zeqSetFlags(world, zeqGetFlags(world) & ~uint64_t{COMPRESS});
             memcpy(output, input, *outputLength = length);
             return enter();
         };
         zeqSetCompressDecompressFunctions(w, copy, copy);
         w.add(COMPRESS);
         return w.decode(kWaiting, w.encode(kWaiting, "{value Digit : 5, code 1}"));
     }},
};

std::string encoded(Stage& w, uint32_t rules) {
    // Sets its rules itself, because it may start inside an outer call with quite different ones.
    zeqSetEncodingRules(w, rules);
    DataBuffer output{};
    const int code = zeqEncode(w, w.pdu(kWaiting), w.waiting, &output);
    // Copied before the buffer is released on the next line.
    const std::string octets(static_cast<char*>(output.value), output.length);
    zeqFreeBuf(w, output.value);
    return std::to_string(code) + octets + std::to_string(zeqDetermineNumberOfPadBits(w));
}

std::string decoded(Stage& w, const char* encoding, uint32_t rules = ZEQ_BER) {
    zeqSetEncodingRules(w, rules);
    std::vector<uint8_t> octets = hex(encoding);
    DataBuffer input{octets.size(), octets.data()};
    int pdu = w.pdu(kWaiting);
    void* value = nullptr;
    // Gives the code alone on failure. On success come the value's text, the octets read and the
    // code of releasing it, so each thing an application might ask for is compared.
    if (const int code = zeqDecode(w, &pdu, &input, &value)) return std::to_string(code);
    const std::string text = w.text_of(kWaiting, value) + std::to_string(zeqGetBytesReadByDecoder(w));
    return text + std::to_string(zeqFreePDU(w, pdu, value));
}

const Act kCalls[] = {
    {"decode", [](Stage& w) { return decoded(w, kWaitingBer); }},
    {"decode in vain", [](Stage& w) { return decoded(w, "30 08 A0 03 02 01 0A 81 01 01"); }},
    {"decode under PER", [](Stage& w) { return decoded(w, "01 50 01 01", ZEQ_PER_ALIGNED); }},
    {"encode", [](Stage& w) { return encoded(w, ZEQ_PER_UNALIGNED); }},
    {"encode, traced", [](Stage& w) { return w.add(DEBUGPDU), encoded(w, ZEQ_BER); }},
    {"encode in vain, the older way",
     [](Stage& w) {
         zeqSetEncodingRules(w, ZEQ_BER);
         DataBuffer output{};
         char message[512];
         // The older interface writes its message into the caller's buffer. The value 10 makes it
         // fail, so there is a message to return.
         encode(w, w.pdu(kDigit), w.tooLarge, &output.length, &output.value, w.table(), 0, message);
         return std::string(message);
     }},
    {"check", [](Stage& w) { return std::to_string(zeqCheckConstraints(w, w.pdu(kDigit), w.tooLarge)); }},
    {"copy, compare and release",
     [](Stage& w) {
         void* copy = nullptr;
         const int pdu = w.pdu(kWaiting), code = zeqCpyValue(w, pdu, w.waiting, &copy);
         const std::string codes =
             std::to_string(code) + std::to_string(zeqCmpValue(w, pdu, w.waiting, copy));
         return codes + std::to_string(zeqFreePDU(w, pdu, copy));
     }},
    {"print",
     [](Stage& w) { return std::to_string(zeqDeterminePDUBufferLength(w, w.pdu(kDigit), w.tooLarge)); }},
    {"print a value of another table",
     [](Stage& w) {
         // Static, so that the table is built once and is still there whenever this world looks at
         // it again. Printing under it must not leave the outer call with the wrong table.
         static Table flags({boolean()});
         uint8_t flag = 1;
         return std::to_string(printPDU(w, 1, &flag, flags));
     }},
    {"parse in vain", [](Stage& w) { return w.parse("<a>x</b>", nullptr).substr(0, 2); }},
    {"use stack memory in vain",
     [](Stage& w) {
         alignas(8) char block[64];
         StackMemory stack;
         zeqInitStackMem(&stack, block, sizeof block);
         // The address of the world lies in no block of this stack memory, and the two requests
         // after it are too large. The result is 1 only if both are refused.
         zeqFreeStackBlocks(w, &stack, &w);
         const bool isRefused = !zeqAddNewStackBlockN(w, &stack, UINT64_MAX);
         return std::to_string(isRefused && !zeqConsolidate(w, &stack, block, 5000));
     }},
    {"write a large number without memory",
     [](Stage& w) {
         static constexpr uint8_t kNumber[50'000] = {1};
         // Makes the allocation fail that the text needs, and is switched off before the outer
         // call goes on, which would otherwise run out of memory itself.
         w.fail_allocation(1);
         const char* const text = zeqHugeToHexString(w, sizeof kNumber, kNumber, 1);
         w.fail_allocation(0);
         return std::string(text ? text : "none");
     }},
};

// Pairs each inner call with each function. The inner one must give what it gives alone in a new
// world, and the outer one what it gives when its hooks do nothing.
TEST(InnerCall, IsACallOfItsOwnAndLeavesTheOuterOneAsItIs) {
    const auto outcome = [](const Act& act, std::function<void(Stage&)> inside) {
        Stage world;
        hookedText.clear();
        meanwhile = [&] { inside(world); };
        const std::string result = act.run(world);
        // Emptied before the world is taken down, because a memory hook still set in it could
        // otherwise run the inner call on a world that is going.
        meanwhile = nullptr;
        return result + hookedText;
    };
    for (const Act& call : kCalls) {
        const std::string outermost = [&] {
            Stage world;
            return call.run(world);
        }();
        for (const Act& function : kFunctions) {
            SCOPED_TRACE(std::string(call.name) + " in: " + function.name);
            // Goes through `enter` as well, but does nothing there, so the two outcomes differ at
            // most by the effect of the inner call.
            const std::string undisturbed = outcome(function, [](Stage&) {});
            int calls = 0;
            const std::string around = outcome(function, [&](Stage& world) {
                ++calls;
                EXPECT_EQ(call.run(world), outermost);
            });
            EXPECT_EQ(around, undisturbed);
            // Without this, a hook that is not reached would let the comparison succeed with
            // nothing tested.
            EXPECT_GT(calls, 0);
        }
    }
}

struct InnerCallTest : testing::Test {
    // The functions stored there refer to locals of the test and to `world`. A destructor's body
    // runs before the members go, so it is emptied in time.
    ~InnerCallTest() override { meanwhile = nullptr; }
    Stage world;
};

TEST_F(InnerCallTest, TellsWhyItHasFailed) {
    // Leaves an error behind, as the encoding stops after its length; the messages below must not
    // be mixed with it.
    world.decode(kDigit, "02 01");
    meanwhile = [&] {
        EXPECT_EQ(world.decode(kDigit, "02 01 05"), "5");
        EXPECT_EQ(world.message(), "");
        uint8_t tooLarge[] = {2, 1, 10};
        DataBuffer input{sizeof tooLarge, tooLarge}, output{};
        // Lets the decoder accept 10, so that the encoding half of the conversion finds the
        // violation. Hence the message begins with E, and with D once the flag is off again.
        zeqSetDecodingFlags(world, NOCONSTRAIN);
        EXPECT_EQ(zeqBinary2JSON(world, world.pdu(kDigit), ZEQ_BER, &input, &output),
                  ZEQ_CONSTRAINT_VIOLATED);
        EXPECT_TRUE(world.message().starts_with("E0062S")) << world.message();
        zeqSetDecodingFlags(world, 0);
        EXPECT_TRUE(world.decode(kDigit, "02 01 0A").starts_with("D0062S")) << world.message();
        EXPECT_EQ(world.decode(kDigit, "02 01 05"), "5");
        EXPECT_EQ(world.message(), "");
    };
    // The failures inside must not show in the outer call: its code is 0 and its message empty.
    EXPECT_EQ(world.parse("<a>x</a>"), "0 ");
}

// Around a value that has rules or flags of its own.
TEST_F(InnerCallTest, BeginsWithTheApplicationsSettings) {
    const GetMemoryHook memoryHook = [](ZeqGlobal* w, uint64_t size) { return enter(), w->mallocFn(size); };
    // Three calls that switch rules or flags for the contained value, which is in PER although the
    // world uses BER. The digit 5 encoded inside must still come out as BER, 02 01 05.
    const std::function<void(void*)> calls[] = {
        [&](void* value) { zeqDetermineEncodingLength(world, world.pdu(kWrapped), value); },
        [&](void* value) { zeqPrintPDU(world, world.pdu(kWrapped), value); },
        [&](void* value) {
            DataBuffer output{};
            zeqSetFlags(world, DEBUGPDU);
            zeqEncode(world, world.pdu(kWrapped), value, &output);
            zeqFreeBuf(world, output.value);
        }};
    // With the second hook the inner call also starts from allocations, which may fall while the
    // outer call has its own settings in place.
    for (const GetMemoryHook hook : {world->getMemory, memoryHook}) {
        zeqSetUserMallocFreeRealloc(world, hook, world->freeMemory, nullptr);
        for (const auto& call : calls) {
            int count = 0;
            // Made while `meanwhile` is still empty, since making it may allocate and would run
            // the inner call too early.
            void* const value = world.make(kWrapped, "CONTAINING {a 7, b CONTAINING 7, c 1}");
            meanwhile = [&] {
                ++count;
                EXPECT_EQ(world.encode(kDigit, "5"), "02 01 05");
            };
            call(value);
            meanwhile = nullptr;
            EXPECT_GT(count, 0);
        }
    }
}

TEST_F(InnerCallTest, GivesItsScratchBack) {
    std::string document = "<a>";
    for (int i = 0; i < 3000; ++i) document += "<b>x</b>";
    meanwhile = [&] {
        decoded(world, kWaitingBer), encoded(world, ZEQ_JSON);
        DataBuffer output{};
        encode(world, world.pdu(kDigit), world.tooLarge, &output.length, &output.value, world.table(), 0,
               nullptr);
    };
    // Asked twice: the first answer includes what went before the test, the second is the level
    // from which the growth is measured.
    CountingMemory::take_peak();
    const uint64_t before = CountingMemory::take_peak();
    EXPECT_EQ(world.parse(document + "</a>"), "0 ");
    // There are 3000 inner rounds, so the limit leaves fewer than 17 octets for each; scratch kept
    // until the end of the outer call would go far beyond it.
    EXPECT_LT(CountingMemory::take_peak() - before, 50'000u);
}

TEST_F(InnerCallTest, MayUseAnotherTableInADecodeHook) {
    static Table other({integer()}, {.links = {zeqLinkBer}});
    UserHookTable hooks{};
    hooks.decode = [](ZeqGlobal* w, int*, DataBuffer* input, void** value) {
        int pdu = 1;
        // Decodes the contained value with the older function, under a table in which PDU 1 is a
        // plain integer. The outer call must then go on with its own table and show the value as
        // its own type.
        return decode(w, &pdu, &input->value, &input->length, value, nullptr, other, 0, nullptr);
    };
    world->userHookTable = &hooks;
    EXPECT_EQ(world.decode(kChecked, kCheckedBer), "{user TRUE, wrapped CONTAINING 1, digit 9}");
}

TEST_F(InnerCallTest, UnderAnotherTableLeavesNoPlansBehind) {
    Table other({boolean()}, {.links = {zeqLinkBer}});
    meanwhile = [&] {
        uint8_t flag = 1;
        uint64_t length = 0;
        void* octets = nullptr;
        EXPECT_EQ(::encode(world, 1, &flag, &length, &octets, other, 0, nullptr), 0);
        zeqFreeBuf(world, octets);
    };
    const uint64_t before = CountingMemory::live();
    for (int i = 0; i < 200; ++i) ASSERT_TRUE(world.decode(kChecked, kCheckedBer).starts_with("{user TRUE"));
    // The amount may not grow with the 200 rounds, each of which uses the other table at least
    // once.
    EXPECT_LE(CountingMemory::live(), before + 1);
}

TEST_F(InnerCallTest, CountsOnFromTheOuterDepth) {
    zeqSetSeqSetNestingLimit(world, 2);
    UserHookTable hooks{};
    hooks.nested = hooks.traceOn = 1;
    // Called for a contained value, when the outer call has already counted levels of its own.
    // Under a limit of 2 the inner decoding then goes too deep, while the outer one ends with 0.
    hooks.trace = [](ZeqGlobal*, int, uint64_t*) { enter(); };
    world->userHookTable = &hooks;
    std::string inside;
    // Keeps the result of the first inner call, as the hook may be called more than once.
    meanwhile = [&] { inside = inside.empty() ? decoded(world, kWaitingBer) : inside; };
    world.decode(kChecked, kCheckedBer);
    EXPECT_EQ(world.code(), 0);
    EXPECT_EQ(inside, std::to_string(ZEQ_VALUES_TOO_DEEP));
}

TEST_F(InnerCallTest, EndsAloneAtAMemoryFaultThatTheOuterOneTraps) {
    const std::string value = world.decode(kChecked, kCheckedBer);
    world->decodingFlags = AUTOMATIC_ENCDEC | TRAPPING;
    meanwhile = [&] {
        zeqSetFlags(world, AUTOMATIC_ENCDEC | NOTRAPPING);
        // `enter` has emptied `meanwhile`, so this one is picked up by the constraint of the
        // decoding on the next line and faults inside that inner call.
        meanwhile = [] { raise(SIGSEGV); };
        // The inner call asked for no trapping, yet it ends with the error for a memory fault
        // because the outer one traps; the outer one then finishes with its usual value.
        EXPECT_TRUE(world.decode(kChecked, kCheckedBer).starts_with("D0014S")) << world.message();
    };
    EXPECT_EQ(world.decode(kChecked, kCheckedBer), value);
}

TEST_F(InnerCallTest, MayDuplicateAWorldThatPrintsIntoABuffer) {
    void* const value = world.make(kTexts, kTextsValue);
    // Measured first with nothing inside, to be compared with the length taken while a duplicate
    // prints.
    const uint64_t length = zeqDeterminePDUBufferLength(world, world.pdu(kTexts), value);
    meanwhile = [&] {
        ZeqGlobal duplicate;
        ASSERT_EQ(zeqDupWorld(world, &duplicate), 0);
        // Must go to the duplicate's own output; if it shared the buffer of the world that is
        // measuring, the length would grow.
        zeqPrint(&duplicate, "elsewhere");
        zeqterm(&duplicate);
    };
    EXPECT_EQ(zeqDeterminePDUBufferLength(world, world.pdu(kTexts), value), length);
}

// What it had set goes with it.
TEST_F(InnerCallTest, AFaultInAFunctionLeavesTheSettingsAsTheyWere) {
    const uint64_t flags = DEBUGPDU | TRAPPING;
    void* const value = world.make(kWrapped, "CONTAINING {a 7, b CONTAINING 7, c 1}");
    zeqSetFlags(world, flags);
    meanwhile = [&] {
        // Changed just before the fault, so the function has no chance to put the settings back
        // itself.
        zeqSetEncodingRules(world, ZEQ_JSON), zeqSetFlags(world, 0);
        raise(SIGSEGV);
    };
    DataBuffer output{};
    EXPECT_EQ(zeqEncode(world, world.pdu(kWrapped), value, &output), ZEQ_MEMORY_FAULT);
    // The rules must be neither the JSON set in the function nor the PER of the contained value,
    // but those from before the outermost call.
    EXPECT_EQ(zeqGetEncodingRules(world), ZEQ_BER);
    EXPECT_EQ(zeqGetFlags(world), flags);
    // The settings kept aside for the application must have been let go as well, or a later call
    // could take them for current.
    EXPECT_FALSE(world.core().applicationSettings);
}

}  // namespace
}  // namespace qorvun::test
