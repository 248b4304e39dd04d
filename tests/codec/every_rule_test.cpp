// What the shared code promises, as each rule's decoder and encoder must keep it.
#include <gtest/gtest.h>
#include <sys/mman.h>

#include "core/memory/memory.h"
#include "qorvun/constraints.h"
#include "qorvun/link.h"
#include "qorvun/oer.h"
#include "qorvun/present.h"
#include "qorvun/values.h"
#include "qorvun/xer.h"
#include "support/codec_trials.h"
#include "support/json_link.h"
#include "support/oer_link.h"
#include "support/per_link.h"
#include "support/printed.h"
#include "support/xer_link.h"

namespace qorvun::test {
namespace {

// One row of the parameter table: the name becomes the test's suffix, the number is what start()
// hands to use(), and the links install the coders that the rule needs.
struct Rule {
    const char* name;
    uint32_t number;
    std::vector<Link> links;
};
// googletest finds this by the argument's type, and PrintToStringParamName builds the suffix of
// each test's name from it. The names must therefore be distinct and hold nothing but letters,
// digits and underscores.
void PrintTo(const Rule& rule, std::ostream* out) {
    *out << rule.name;
}

// Stands before kRules because both are built at run time in the order of their definition, and
// the rows for BER and DER copy it.
const std::vector<Link> kBer = {zeqLinkBerReal, zeqLinkDer};
const Rule kRules[] = {
    {"BER", ZEQ_BER, kBer},           {"DER", ZEQ_DER, kBer},         {"PER", ZEQ_PER_ALIGNED, {link_per}},
    {"CUPER", ZEQ_CUPER, {link_per}}, {"OER", ZEQ_OER, {link_oer}},   {"COER", ZEQ_COER, {link_oer}},
    {"XER", ZEQ_XER, {link_xer}},     {"CXER", ZEQ_CXER, {link_xer}}, {"EXER", ZEQ_EXER, {Exer{}}},
    {"JSON", ZEQ_JSON, {link_json}},
};

// The fixture holds one world at a time. A test calls start() first, since the helpers below go
// through world_, which is empty until then; they then work on whichever world was started last.
class UnderEveryRule : public testing::TestWithParam<Rule> {
protected:
    // A world under the rule, which also has BER and the checker.
    TestWorld& start(std::vector<Type> pdus, uint64_t flags = 0) {
        // A copy, since the parameter is shared by all tests of the rule. BER is there for
        // contained values that name it as their own rules, the other two for comparing values and
        // checking constraints.
        std::vector<Link> links = GetParam().links;
        links.insert(links.end(), {zeqLinkBer, zeqLinkCmpValue, zeqLinkConstraint});
        // The former world ends here, so a reference that an earlier start() returned must not be
        // used any more, nor a value that still belongs to that world.
        world_.reset();
        TestWorld& world = world_.emplace(std::move(pdus), TableOptions{.links = links});
        world.use(GetParam().number);
        zeqSetFlags(world, flags);
        return world;
    }

    // Gives the decoded text, or the message of whichever call failed. Since messages begin with E
    // for the encoder and D for the decoder, a test can tell from the first letter how far the
    // value came.
    std::string there_and_back(const Type& type, const std::string& value) {
        const std::string encoding = world_->encode(type, value);
        return world_->code() ? encoding : world_->decode(type, encoding);
    }

    // Encodes a value that lies in memory, where the world's own encode() starts from text, so a
    // test can damage the value first. The encoding is kept in encoding_ after a success; after a
    // failure that still holds the one before.
    int encode(const Type& type, void* value) {
        DataBuffer output{};
        const int code = zeqEncode(*world_, world_->pdu(type), value, &output);
        if (!code) encoding_ = world_->notation_of({static_cast<uint8_t*>(output.value), output.length});
        zeqFreeBuf(*world_, output.value);
        return code;
    }

    static bool is_one_of(std::initializer_list<uint32_t> rules) {
        return std::ranges::count(rules, GetParam().number);
    }

    // Where this holds, a test that needs a time with a difference of zero sends it as a visible
    // string instead of a counted time.
    static bool checks_counted_times() { return is_one_of({ZEQ_PER_ALIGNED, ZEQ_CUPER, ZEQ_OER, ZEQ_COER}); }

    const Type number = integer().named("Number"), flag = boolean().named("Flag");
    const Type text = octets().flags(ZEQ_TYPE_REFERS_TO_INPUT).named("Text");
    // The objects name their types as text, so a world with a type that uses this set must also be
    // given number, flag and text. Code 1 stands for Number, 2 for Flag and 3 for Text.
    const std::shared_ptr<const ObjectSet> objects =
        object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}),
                   {"{code 1, type Number}", "{code 2, type Flag}", "{code 3, type Text}"});
    // An open type whose actual type is looked up by a component named code, so the record around
    // it must have one. Where code follows the value, the decoder has to put the value aside until
    // it has read the code.
    Type selected() const { return open_type().selected_by({objects, "type", "code", "code"}); }

    // Into a buffer of so many octets.
    int decode_within(uint64_t size, std::vector<uint8_t> octets) {
        // Made of 64-bit units so that the buffer is aligned for any value. The size must be a
        // multiple of 8: 12 would give one unit, 8 octets, while the decoder is told 12.
        room_.assign(size / 8, 0);
        DataBuffer input{octets.size(), octets.data()};
        // The value is built inside room_, so it lasts until the next call of this method and is
        // not to be released through the world. The octets are gone when the call returns, so the
        // type should not be one that refers to its input.
        decoded_ = room_.data();
        int pdu = 1;
        zeqSetDecodingLength(*world_, size);
        return zeqDecode(*world_, &pdu, &input, &decoded_);
    }

    std::string encoding_;
    void* decoded_ = nullptr;

private:
    std::optional<TestWorld> world_;
    std::vector<uint64_t> room_;
};

TEST_P(UnderEveryRule, ADefaultThatWasFilledInBringsNoGroupAlong) {
    // x and y share an extension group, and y has a default. After {a 5} has been decoded, y is
    // present in memory although the sender wrote no group.
    const Type rec =
        sequence("Rec",
                 {{"a", integer()},
                  {"x", boolean().pointer(), addition, in_group(1)},
                  {"y", visible(Store::Terminated).pointer(), addition, in_group(1), default_("\"abc\"")},
                  {"z", null().pointer(), addition}})
            .automatic_tags();
    TestWorld& world = start({rec});
    const std::string encoding = world.encode(rec, "{a 5}");
    std::vector<uint8_t> octets = world.octets_of(encoding);
    DataBuffer input{octets.size(), octets.data()};
    int pdunum = 1;
    void *value = nullptr, *copy = nullptr;
    ASSERT_EQ(zeqDecode(world, &pdunum, &input, &value), 0) << encoding << ": " << world.message();
    EXPECT_EQ(world.text_of(rec, value), "{a 5, y \"abc\"}");
    ASSERT_EQ(zeqCpyValue(world, 1, value, &copy), 0);
    // Both values must give the very octets that came in. If the filled-in y counted as sent, the
    // group would be announced and the encoding would grow. The copy is tried too, as it has to
    // carry over whatever tells a default from a received value.
    for (void* again : {value, copy}) {
        EXPECT_EQ(encode(rec, again), 0) << world.message();
        EXPECT_EQ(encoding_, encoding);
        world.release(rec, again);
    }
}

TEST_P(UnderEveryRule, NoLimitGivesAListMoreThanItsPlace) {
    // The second entry is the number 4 in the guise of a function pointer. It serves as the upper
    // limit for the list below and must not be called.
    UserFunctionTable limits[] = {nullptr, reinterpret_cast<UserFunctionTable>(uintptr_t{4})};
    const auto record_of = [](const Type& list) { return sequence("Rec", {{"list", list}, {"b", null()}}); };
    const char* const all = "{1, 2, 3, 4, 5}";
    const Type whole = record_of(sequence_of(integer()).named("List"));
    // Encoded from a type without any limit, so that five elements arrive where the receiver keeps
    // fewer. The encoding is text and outlives its world, which the loop replaces.
    const std::string encoding = start({whole}).encode(whole, "{list " + std::string(all) + ", b NULL}");
    // Five elements come, the table allows four and the capacity is two. The inline list has a
    // place for two, so the smaller number wins; the list behind a pointer isn't bound to that
    // place and keeps four.
    for (const auto& [store, kept] : {std::pair(Store::Inline, "{1, 2}"), {Store::Pointer, "{1, 2, 3, 4}"}}) {
        const Type rec = record_of(sequence_of(integer(), store).capacity(2).named("\x01\x01List"));
        TestWorld& world = start({rec}, NOCONSTRAIN);
        // Needed in each round, because start() has just made a new world that knows nothing of
        // the table.
        zeqInitUserFunctions(world, limits);
        const std::string decoded = world.decode(rec, encoding);
        // E-XER drops no elements, and PER holds the count against the place before it drops any.
        if (store == Store::Inline && is_one_of({ZEQ_EXER, ZEQ_PER_ALIGNED, ZEQ_CUPER}))
            EXPECT_EQ(world.code(), ZEQ_CONSTRAINT_VIOLATED) << decoded;
        else
            EXPECT_EQ(decoded, "{list " + std::string(is_one_of({ZEQ_EXER}) ? all : kept) + ", b NULL}");
    }
}

// ---- what messages name, in the first call and in later ones, for which there are plans

const Type kName = sequence("Name", {{"n", ia5()}});
// Reaches its contents in several ways: a pointer to a text, a counted string, a list and a
// pointer to a record. The record Name occurs before, within and behind the others, so a report
// that mixes up places of the same type would show.
const Type kHeld = sequence("Held", {{"before", kName},
                                     {"text", ia5(Store::Terminated).pointer().size(1, 9)},
                                     {"octets", octets(), default_("'07'H")},
                                     {"names", sequence_of(kName)},
                                     {"inner", kName.pointer()},
                                     {"last", boolean()}})
                       .automatic_tags();
// The octets differ from their default '07'H, so that the encoder has to write them and can't
// leave the component out.
constexpr auto kHeldValue =
    "{before {n \"a\"}, text \"b\", octets '01'H, names {{n \"c\"}, {n \"d\"}}, inner {n \"e\"}, last TRUE}";

TEST_P(UnderEveryRule, AMemoryFaultNamesThePartWithTheBadAddress) {
    TestWorld& world = start({kHeld}, TRAPPING);
    void* const value = world.make(kHeld, kHeldValue);
    const auto part = [&](const char* name) { return component_of(world.ref(kHeld, value), name); };
    // Each address is where a pointer is stored, not where it points. All are looked up before
    // anything is damaged, since finding the second name, for instance, means following the list's
    // own pointer.
    const struct {
        uint8_t* address;
        std::string path;
    } kCases[] = {
        {part("text").place, "field 'text'"},
        {part("octets").data(), "field 'octets'"},
        {part("names").data(), "field 'names'"},
        {component_of(Elements(part("names"))[1], "n").data(), "field 'n'"},
        {part("inner").place, "field 'inner'"},
    };
    // Five damaged calls and a good one, twice. The second round thus begins in a world that has
    // already encoded the value with success.
    for (int round = 0; round < 2; ++round) {
        for (const auto& [address, path] : kCases) {
            auto* const usual = load<uint8_t*>(address);
            // Address 8 lies in the lowest page, which is not mapped, so reading there traps. It
            // isn't null either, which could be taken for an absent component.
            store(address, reinterpret_cast<uint8_t*>(8));
            EXPECT_EQ(encode(kHeld, value), ZEQ_MEMORY_FAULT);
            // The text on both sides of the path is part of what is sought, so a longer path that
            // merely contains the expected one does not pass.
            EXPECT_TRUE(world.message().find("; check " + path + " (type: ") != std::string::npos)
                << world.message();
            // Without this the next case would stumble over the earlier address, and the undamaged
            // call after the loop would fail.
            store(address, usual);
        }
        EXPECT_EQ(encode(kHeld, value), 0) << world.message();
    }
}

// The caller has overstated its length. A message may name a position, which takes reading.
TEST_P(UnderEveryRule, AnInputThatEndsInForbiddenMemoryIsReported) {
    constexpr size_t kPage = 4096;
    TestWorld& world = start({kHeld}, TRAPPING);
    const std::vector<uint8_t> octets = world.octets_of(world.encode(kHeld, kHeldValue));
    ASSERT_LE(octets.size(), kPage);
    // Two pages in a row, of which the second becomes unreadable. An input that ends at the border
    // between them traps at the first octet read past its end.
    auto* const pages = static_cast<uint8_t*>(
        mmap(nullptr, 2 * kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    mprotect(pages + kPage, kPage, PROT_NONE);
    // Taken after the encoding was made, so that each round can show that a failed call gives back
    // all it had allocated and a released value leaves nothing behind.
    const uint64_t live = CountingMemory::live();
    for (size_t size = 0; size <= octets.size(); ++size) {
        // The length claims the whole encoding, but only the first size octets exist. With size 0
        // the input starts on the forbidden page itself; with the full size nothing is missing,
        // and that is the one round that must succeed.
        DataBuffer input{octets.size(), pages + kPage - size};
        std::copy_n(octets.data(), size, pages + kPage - size);
        void* value = nullptr;
        int pdu = 1;
        const int code = zeqDecode(world, &pdu, &input, &value);
        ASSERT_EQ(code, size < octets.size() ? ZEQ_MEMORY_FAULT : 0)
            << size << " octets: " << world.message();
        if (!code) world.release(kHeld, value);
        ASSERT_EQ(CountingMemory::live(), live) << size << " octets";
    }
    munmap(pages, 2 * kPage);
}

TEST_P(UnderEveryRule, AFullBufferIsToldAlikeInEachCall) {
    // Any text that isn't empty will do, as it serves to enter the loop. An empty message means
    // that the decoder had enough room, which ends the loop after that size has been checked too.
    std::string first = "?";
    for (uint64_t size = 8; !first.empty(); size += 8) {
        // A new world for each size, since only the first decoding in a world runs without plans
        // from an earlier one.
        TestWorld& world = start({kHeld});
        const std::vector<uint8_t> octets = world.octets_of(world.encode(kHeld, kHeldValue));
        const auto message = [&] { return decode_within(size, octets) ? world.message() : ""; };
        first = message();
        // A roomy call that gets through the whole type, so that the second try at the small size
        // meets the plans. The message must not depend on them.
        decode_within(1000, octets);
        EXPECT_EQ(message(), first);
    }
}

// Must not be inlined: its array has to lie where the frames of the next call will lie, and be
// gone by then. The volatile access keeps the writes, whose results nobody reads.
[[gnu::noinline]] void leave_traces_on_the_stack() {
    volatile char room[100'000];
    for (volatile char& octet : room) octet = 0x55;
}

// The report finds the path to the value whatever the compiler has made of the frames' order.
TEST_P(UnderEveryRule, AMemoryFaultInAListOfOpenTypesIsReported) {
    const Type list = sequence_of(open_type()).named("List");
    TestWorld& world = start({list, number}, TRAPPING | NOCONSTRAIN);
    void* const value = world.make(list, "{Number : 5}");
    // The place of the list's pointer to its elements. With that damaged, the encoder fails before
    // it can look at any open type.
    uint8_t* const address = world.ref(list, value).data();
    auto* const usual = load<uint8_t*>(address);
    store(address, reinterpret_cast<uint8_t*>(8));
    for (int round = 0; round < 2; ++round) {  // the first call also makes plans, deeper in the stack
        // Repeated before each call, because the call before has written over the stack with its
        // own frames, in which a correct path might have been left.
        leave_traces_on_the_stack();
        EXPECT_EQ(encode(list, value), ZEQ_MEMORY_FAULT);
        EXPECT_EQ(world.message().substr(0, 6), "E0014S");
    }
    store(address, usual);
}

// Empty octets take no room, but the NUL of an empty text does.
TEST_P(UnderEveryRule, AnEmptyTextWithoutRoomIsNoSuccess) {
    // Hides the fixture's member of the same name. The text ends with a NUL and lies behind a
    // pointer, so even an empty one needs an octet of room.
    const Type text = visible(Store::Terminated).pointer();
    const Type rec = sequence("Rec", {{"a", text}, {"b", octets()}, {"c", text, optional}}).automatic_tags();
    const std::string value = R"({a "", b ''H, c ""})";
    TestWorld& world = start({rec}, NOCONSTRAIN);
    expect_lack_of_memory_survived(world, rec, value);

    const std::vector<uint8_t> encoding = world.octets_of(world.encode(rec, value));
    // Grows the buffer by 8 octets until the decoder is content. The first size that it accepts
    // must then hold all three values: had a NUL not been counted, a size would be accepted in
    // which a or c is not there or not ended.
    uint64_t size = 8;
    while (decode_within(size, encoding)) size += 8;
    EXPECT_EQ(world.text_of(rec, decoded_), value) << "in " << size << " octets";
}

// A type that contains itself through levels of one kind only.
struct Recursive {
    // One such type together with the pieces of text from which a value of any depth is put
    // together.
    Type type;
    const char *opening, *innermost, *closing;

    // The number of levels starts at 1, which is the innermost value alone; 0 would wrap around in
    // the recursion. For the sequence, 3 levels give "{next {next {}}}", and for the choice, 2
    // levels give "next : end : NULL".
    std::string value(unsigned levels) const {
        return levels == 1 ? innermost : opening + value(levels - 1) + closing;
    }
};

std::vector<Recursive> recursive_types() {
    // A record or choice can't hold itself directly, as its size would have no end, so it goes
    // through a pointer. The two lists need none, since their elements lie outside them anyway.
    const Type next = ref("Deep").pointer();
    return {
        {sequence("Deep", {{"next", next, optional}}), "{next ", "{}", "}"},
        {set("Deep", {{"next", next, optional}}), "{next ", "{}", "}"},
        {choice("Deep", {{"next", next.tagged(0)}, {"end", null().implicit(1)}}), "next : ", "end : NULL",
         ""},
        {sequence_of(ref("Deep")).named("Deep"), "{", "{}", "}"},
        {set_of(ref("Deep"), Store::Linked).named("Deep"), "{", "{}", "}"},
    };
}

// The limit of a world for which no test has set another: 64 levels pass and 65 do not.
constexpr unsigned kUsualNestingLimit = 64;

// Nothing else keeps a sender from overflowing the stack.
TEST_P(UnderEveryRule, EveryKindOfLevelCounts) {
    for (const Recursive& deep : recursive_types()) {
        SCOPED_TRACE(deep.type.form());
        const bool isSetOf = traits_of(deep.type.spec().kind).family == Family::SetOf;
        if (isSetOf && is_one_of({ZEQ_CUPER})) continue;  // which has no encoder for it
        TestWorld& world = start({deep.type});
        // The limit itself is still allowed. One level more is refused by the decoder and not by
        // the encoder, as the D in the message shows: an encoder's refusal would have come back
        // first, with an E.
        EXPECT_EQ(there_and_back(deep.type, deep.value(kUsualNestingLimit)), deep.value(kUsualNestingLimit));
        EXPECT_EQ(there_and_back(deep.type, deep.value(kUsualNestingLimit + 1)).substr(0, 6), "D0185E");
        EXPECT_EQ(world.code(), ZEQ_VALUES_TOO_DEEP);
    }
}

TEST_P(UnderEveryRule, ContainedValuesCountAsLevels) {
    // The contained value follows the rules around it, or BER, or the rule under test named
    // outright. The decoder may go three ways for these, and each has to count.
    for (const uint64_t rules : {kNone, uint64_t{ZEQ_BER}, uint64_t{GetParam().number}})
        for (const uint64_t jsonFlags : {0u, JSON_ENC_CONTAINING_OBJECT}) {
            // Three containers around a number. The number adds no level of its own, so a limit of
            // 3 lets the value through and a limit of 2 stops it at the innermost container.
            const Type inner = containing(number, rules).named("Inner");
            const Type middle = containing(inner, rules).named("Middle");
            const Type outer = containing(middle, rules).named("Outer");
            TestWorld& world = start({outer, middle, inner, number});
            zeqSetJsonFlags(world, jsonFlags);
            const std::string value = "CONTAINING CONTAINING CONTAINING 5";
            const std::string encoding = world.encode(outer, value);
            // Lowered after the encoding has been made, so that just the decoder is put to the
            // test. The second limit applies to the very same octets.
            zeqSetSeqSetNestingLimit(world, 3);
            EXPECT_EQ(world.decode(outer, encoding), value);
            zeqSetSeqSetNestingLimit(world, 2);
            world.decode(outer, encoding);
            EXPECT_EQ(world.code(), ZEQ_VALUES_TOO_DEEP) << encoding;
        }
}

TEST_P(UnderEveryRule, AContainedValueMustFitTheSizeOfItsString) {
    for (const uint64_t rules : {kNone, uint64_t{ZEQ_BER}}) {
        const Type inner = octets().named("Inner");
        // The string may have 4 octets at most, while the contained value alone has 6 before any
        // tag or length is added. The encoder has to notice this, as the value in memory is well
        // formed in itself.
        const Type small = containing(inner, rules, octets().size(0, 4)).named("Small");
        start({small, inner});
        const std::string result = there_and_back(small, "CONTAINING '010203040506'H");
        EXPECT_EQ(result[0], 'E') << result;
    }
}

TEST_P(UnderEveryRule, ContainedValuesGiveTheirScratchBack) {
    const Type list = sequence_of(containing(number, ZEQ_BER)).named("List");
    TestWorld& world = start({list, number});
    std::string value = "{CONTAINING 5";
    for (int i = 1; i < 2000; ++i) value += ", CONTAINING 5";
    void* const made = world.make(list, value + "}");
    // Called twice: the first call drops the peak that was reached while the text and the value
    // were made, and the second reads the level from which the encoder starts.
    CountingMemory::take_peak();
    const uint64_t before = CountingMemory::take_peak();
    ASSERT_EQ(encode(list, made), 0) << world.message();
    // The bound grows with the encoding but leaves no room for scratch that piles up. Just 1 KB
    // kept for each of the 2000 elements would come to 2 MB.
    EXPECT_LT(CountingMemory::take_peak() - before, 4 * encoding_.size() + 64 * 1024);
}

// Outermost values have no frame around them, and only a decoder that prints its messages goes on after one.
TEST_P(UnderEveryRule, ATraceChangesNothingForADamagedMessage) {
    const Type tagged = integer().tagged(2).tagged(1).named("Tagged");
    // The value comes before its code, so the decoder has to set it aside and decode it later. A
    // damaged octet can thus show up at two different times.
    const Type rec =
        sequence("Rec", {{"value", selected().tagged(0)}, {"code", tagged}}).extensible().tagged(3);
    const std::pair<Type, const char*> cases[] = {
        {tagged, "5"},
        {rec, "{value Flag : TRUE, code 2}"},
        {choice("Either", {{"a", tagged}, {"b", null()}}).extensible().tagged(4), "a : 5"},
        {sequence_of(tagged).named("List").tagged(5), "{5}"},
        {containing(tagged).named("Same").tagged(6), "CONTAINING 5"},
        {containing(tagged, ZEQ_BER).named("Other"), "CONTAINING 5"}};
    for (const auto& [type, value] : cases) {
        TestWorld& world = start({type, tagged, number, flag, text}, AUTOMATIC_ENCDEC);
        const std::vector<uint8_t> good = world.octets_of(world.encode(type, value));
        ASSERT_EQ(world.code(), 0) << value << ": " << world.message();
        // Turns over each single bit of the encoding in turn. Bit 10, for example, is mask 4 in
        // octet 1.
        for (size_t bit = 0; bit < 8 * good.size(); ++bit) {
            std::vector<uint8_t> damaged = good;
            damaged[bit / 8] ^= 1 << bit % 8;
            // Gives the value's text or the message, whichever came of it. What the decoder prints
            // on the way is caught by printed() and does not count.
            const auto outcome = [&, &type = type](uint32_t flags) {
                std::string result;
                zeqSetFlags(world, AUTOMATIC_ENCDEC | flags);
                printed(world, [&] { result = world.decode(type, world.notation_of(damaged)); });
                return result;
            };
            // Nothing is said of whether the damaged octets are accepted, since some flips just
            // yield another value. What counts is that both calls come to the same end.
            EXPECT_EQ(outcome(DEBUGPDU), outcome(PRINT_ERRORS)) << world.notation_of(damaged);
        }
    }
}

// Lines may wait in work memory, of which the world has a little of its own: with that used up to one point
// after the other, each line in turn is the first to need an allocation.
TEST_P(UnderEveryRule, ATracedCallSurvivesALackOfMemory) {
    // Contained values under the rule itself, under the surrounding rules and under BER, one of
    // them inside another, so that lines are printed at several depths.
    const Type inner = containing(number, GetParam().number).named("Inner");
    const Type rec = sequence("Rec", {{"value", selected()},
                                      {"code", integer()},
                                      {"same", containing(number)},
                                      {"other", containing(inner, ZEQ_BER)},
                                      {"long", octets()}})
                         .automatic_tags();
    TestWorld& world = start({rec, inner, number, flag, text}, AUTOMATIC_ENCDEC | DEBUGPDU);
    // The 20,000 digits are 10,000 octets, which make one very long line of the trace.
    const std::string value =
        "{value Number : 5, code 1, same CONTAINING 6, other CONTAINING CONTAINING 7, long '" +
        std::string(20000, '4') + "'H}";
    world->lineWidth = 0;  // the long line can't be printed without another allocation
    WorkMemory& work = world.core().work;
    // Moves the mark by hand, so that the memory still free in the world's own block shrinks by
    // 256 octets from round to round. It is set anew each time, since the calls move it as well.
    for (size_t used = 0; used <= sizeof work.own; used += 256) {
        work.mark.next = work.own + used;
        printed(world, [&] { expect_lack_of_memory_survived(world, rec, value); });
    }
}

TEST_P(UnderEveryRule, HooksThatAreMissingAreNotCalled) {
    const Type rec =
        sequence("Rec", {{"value", selected()}, {"code", integer()}, {"in", containing(number, ZEQ_BER)}})
            .automatic_tags();
    const std::string value = "{value Number : 5, code 1, in CONTAINING 6}";
    TestWorld& world = start({rec, number, flag, text}, AUTOMATIC_ENCDEC);
    // Made before any table is set, so that the hooks concern just the decoder.
    const std::string encoding = world.encode(rec, value);
    for (const uint8_t nested : {0, 1}) {
        // A table that is there but whose hooks are all null. With nested set to 1 as well as 0,
        // the decoder must look at each hook itself and not conclude from the table or from nested
        // that there is one.
        UserHookTable hooks{};
        hooks.nested = nested;
        world->userHookTable = &hooks;
        EXPECT_EQ(world.decode(rec, encoding), value);
        // The table lives in the body of the loop, so the world must let go of it before it ends.
        world->userHookTable = nullptr;
    }
}

TEST_P(UnderEveryRule, AnOpenTypeGoesByItsOwnSelector) {
    const Type header = sequence("Header", {{"code", integer(), default_("1")}});
    // The header's code is left out and takes its default 1, which stands for Number. The
    // trailer's code is 2, which stands for Flag: a decoder that went by the latest code it had
    // seen would read the value as the wrong type.
    const Type rec =
        sequence("Rec", {{"header", header}, {"value", selected()}, {"trailer", header}}).flags(0x0100);
    for (const uint32_t flags : {0u, DONT_FREE_ENCODED}) {
        start({rec, number, flag, text}, AUTOMATIC_ENCDEC | NOCONSTRAIN | flags);
        const std::string result = there_and_back(rec, "{header {}, value Number : 5, trailer {code 2}}");
        // Compares just the end, because the header may be printed with its default or without it.
        EXPECT_TRUE(result.ends_with("Number : 5, trailer {code 2}}")) << result;
    }
}

TEST_P(UnderEveryRule, OpenTypesThatWaitInsideEachOtherHoldNoCopyForEachLevel) {
    const auto levels = object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}),
                                   {"{code 1, type Level}", "{code 2, type Filler}", "{code 3, type Small}"});
    // The value stands before the code that tells its type, so on each level the decoder has to
    // keep the value until it has passed it. The next level inside then waits in the same way.
    const Type level =
        sequence("Level",
                 {{"value", open_type().selected_by({levels, "type", "code", "code"})}, {"code", integer()}})
            .automatic_tags();
    const Type filler = ia5().named("Filler");
    const Type small = containing(ia5(), ZEQ_BER, octets().size(0, 9)).named("Small");
    TestWorld& world = start({level, filler, small}, AUTOMATIC_ENCDEC | COMPACT_XER_ENCODING);
    // Wraps a value from the inside out: two rounds around X give "{value Level : {value Level :
    // X, code 1}, code 1}".
    const auto nested = [](std::string value, int count) {
        while (count--) value = "{value Level : " + value + ", code 1}";
        return value;
    };
    // A copy of the 100,000 characters for each of the 50 levels would take 5 million octets, five
    // times what is allowed below.
    const std::string large = nested("{value Filler : \"" + std::string(100'000, 'a') + "\", code 2}", 50);
    const std::string encoding = world.encode(level, large);
    CountingMemory::take_peak();
    const uint64_t before = CountingMemory::take_peak();
    // Compared within EXPECT_TRUE so that a failure prints the message and not two texts of
    // 100,000 characters.
    EXPECT_TRUE(world.decode(level, encoding) == large) << world.message();
    EXPECT_LT(CountingMemory::take_peak() - before, 1'000'000u);

    // What has been released is neither read by the checker nor released again by a call that fails.
    const std::string contained = nested("{value Small : CONTAINING \"abc\", code 3}", 2);
    EXPECT_EQ(there_and_back(level, contained), contained);
    expect_lack_of_memory_survived(world, level, contained);
}

// The counted memory objects when the input is released, and when a copy is not. The source is gone before
// anybody looks at its copies.
TEST_P(UnderEveryRule, DecoderCopierBuilderAndReleaseAgreeOnWhatStaysInTheInput) {
    const Type inside = sequence("Inside", {{"value", selected()}, {"code", integer()}}).automatic_tags();
    // A second set with one object, whose type Inside has an open type of its own that waits. This
    // gives a value that waits inside another one, as in twice below.
    const auto outerObjects = object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}),
                                         {"{code 4, type Inside}"});
    const Type outer = open_type().selected_by({outerObjects, "type", "code", "code"});
    const auto waiting = [](const Type& open) {
        return sequence("Last", {{"value", open}, {"code", integer()}}).automatic_tags();
    };
    const char* const once = "{value Text : '4142'H, code 3}";
    const char* const twice = "{value Inside : {value Text : '4142'H, code 3}, code 4}";
    // The text lies in an open type that follows its code or waits for it, in a contained value,
    // or alone. The flag for referring to the input is on the text itself and, in two cases, on
    // the open type too.
    const std::pair<Type, std::string> cases[] = {
        {sequence("First", {{"code", integer()}, {"value", selected()}}).automatic_tags(),
         "{code 3, value Text : '4142'H}"},
        {waiting(selected()), once},
        {waiting(selected().flags(ZEQ_TYPE_REFERS_TO_INPUT)), once},
        {waiting(outer), twice},
        {waiting(outer.flags(ZEQ_TYPE_REFERS_TO_INPUT)), twice},
        {containing(text).named("Same"), "CONTAINING '4142'H"},
        {containing(text, ZEQ_BER).named("Other"), "CONTAINING '4142'H"},
        {containing(inside, ZEQ_BER).named("Other"), std::string("CONTAINING ") + once},
        {text.named("Alone"), "'4142'H"}};
    for (const auto& [type, value] : cases)
        for (const uint32_t flags : {0u, IGNORE_PDU_TAG, DONT_FREE_ENCODED, DONT_DO_ENCODED}) {
            SCOPED_TRACE(value + ", flags " + std::to_string(flags));
            // The builder is given the decoded value and makes a value of this container from it,
            // which is why the world needs both types as PDUs.
            const Type holder = containing(type);
            TestWorld& world = start({type, holder, inside, number, flag, text}, AUTOMATIC_ENCDEC | flags);
            std::vector<uint8_t> octets = world.octets_of(world.encode(type, value));
            DataBuffer input{octets.size(), octets.data()};
            int pdunum = 1;
            void *source = nullptr, *copy = nullptr;
            ASSERT_EQ(zeqDecode(world, &pdunum, &input, &source), 0) << world.message();
            ASSERT_EQ(zeqCpyValue(world, 1, source, &copy), 0);
            void* const built = zeq__CC_copy_decoded(world, source, 1);
            // Released before either copy is read, so a copy that shares memory with the source
            // would be noticed.
            world.release(type, source);
            EXPECT_NE(world.text_of(type, copy).rfind("'4142'H"), std::string::npos);
            world.release(type, copy);
            // The copy is looked at while the input still stands, the built value after the input
            // has been wiped. The built value must therefore hold its octets itself.
            std::ranges::fill(octets, 0);
            EXPECT_NE(world.text_of(holder, built).rfind("'4142'H"), std::string::npos);
            world.release(holder, built);
        }
}

TEST_P(UnderEveryRule, ACountWithoutContentsIsNotEncoded) {
    const bool isXml = is_one_of({ZEQ_XER, ZEQ_CXER, ZEQ_EXER});  // where a string or list is empty then
    // The last member tells whether a missing content can pass for an empty value. It can't for an
    // object identifier or a huge integer, which need at least one unit.
    for (const auto& [type, value, mayBeEmpty] : {std::tuple(oid(), "{1 2 3}", false),
                                                  {oid(Store::Pointer), "{1 2 3}", false},
                                                  {integer(Store::Huge), "5", false},
                                                  {octets(), "'01'H", true},
                                                  {bits(), "'01'B", true},
                                                  {utf8(), "\"a\"", true},
                                                  {bmp(), "\"a\"", true},
                                                  {sequence_of(integer()), "{1}", true}})
        for (const uint32_t flags : {0u, NOCONSTRAIN}) {
            const Type rec = sequence("Rec", {{"v", type}});
            TestWorld& world = start({rec}, flags);
            void* const made = world.make(rec, "{v " + std::string(value) + "}");
            // Takes away the pointer and leaves the count as it was, so the value now announces
            // contents that aren't there.
            store<void*>(component_of(world.ref(rec, made), "v").data(), nullptr);
            // An equality in both directions: the XML rules must accept the types that may be
            // empty, and everything else must be refused, with the constraint checker or without
            // it.
            EXPECT_EQ(encode(rec, made) == 0, isXml && mayBeEmpty) << type.form() << ": " << encoding_;
        }
}

TEST_P(UnderEveryRule, ACountAboveThePlaceIsNotEncoded) {
    for (const auto& [type, value] : {std::pair(oid(Store::Inline).capacity(3), "{1 2 3}"),
                                      {octets(Store::Inline).size(0, 2), "'01'H"},
                                      {bits(Store::Inline).size(0, 8), "'01'B"},
                                      {visible(Store::Inline).size(0, 2), "\"a\""},
                                      {sequence_of(integer(), Store::Inline).size(0, 2), "{1}"}})
        for (const uint32_t flags : {0u, NOCONSTRAIN}) {
            const Type rec = sequence("Rec", {{"v", type}});
            TestWorld& world = start({rec}, flags);
            void* const made = world.make(rec, "{v " + std::string(value) + "}");
            const ValueRef component = component_of(world.ref(rec, made), "v");
            // The count's width differs from type to type, so it is written by fieldWidth. 200 is
            // above each of the places, which hold 8 units or fewer, and still fits a count of one
            // octet. An encoder that believed it would read far behind the value.
            put_uint(component.place, component.type->fieldWidth, 200);
            EXPECT_NE(encode(rec, made), 0) << type.form() << ": " << encoding_;
        }
}

TEST_P(UnderEveryRule, ARealTextEndsWithItsPlace) {
    const Type rec = sequence("Rec", {{"v", real(Store::Text).capacity(8)}});
    TestWorld& world = start({rec});
    void* const made = world.make(rec, "{v \"1\"}");
    const ValueRef component = component_of(world.ref(rec, made), "v");
    // Fills the whole place with digits and leaves no NUL. The encoder has to stop at valueSize
    // and take what it has as a valid number.
    memset(component.follow().place, '1', component.type->valueSize);
    EXPECT_EQ(encode(rec, made), 0) << world.message();
}

// The sanitizers object to a look behind the last unit.
TEST_P(UnderEveryRule, AValueFromOerHasNoRoomToSpareAndNeedsNone) {
    const Type named = bits({{"a", 0}, {"z", 90}});
    // The last member is how many octets the contents take in memory, without count or padding:
    // two integers of 4 octets make 8, and three arcs of width 4 make 12.
    const struct {
        Type type;
        const char* value;
        uint64_t octets;
    } cases[] = {
        {octets(), "''H", 0},
        {octets(), "'414243'H", 3},
        {ia5(), "\"\"", 0},
        {ia5(), "\"abc\"", 3},
        {numeric(), "\"123456789\"", 9},
        {utf8(), "\"\xC3\xA9\"", 2},
        {generalized_time(), "\"20240131120015Z\"", 15},
        {bits(), "'101'B", 1},
        {named, "'1'B", 1},
        {sequence_of(boolean()), "{}", 0},
        {set_of(integer()), "{1, 2}", 8},
        {oid().width(4), "{1 2 3}", 12},
    };
    for (const auto& c : cases) {
        // The only entry with 15 octets is the time. It gets a capacity where the others get a
        // size, so the type has a place of 100 units in either case.
        const bool isTime = c.octets == 15;
        const Type form = c.type.stored(Store::Inline);
        const Type type = isTime ? form.capacity(100) : form.size(0, 100);
        const Type rec = sequence("Rec", {{"v", type.pointer()}});
        for (const auto& [pdu, text] :
             {std::pair<Type, std::string>(type, c.value), {rec, "{v " + std::string(c.value) + "}"}}) {
            SCOPED_TRACE(text);
            TestWorld& world = start({type, rec});
            // start() links just the rule under test, BER and the checkers, so OER has to be
            // added, whichever rule is running.
            link_oer(world);
            const std::string expected = world.encode(pdu, text);
            world.use(ZEQ_OER);
            std::vector<uint8_t> octets = hex(world.encode(pdu, text));
            DataBuffer input{octets.size(), octets.data()}, notation{};
            int pdunum = world.pdu(pdu);
            void *value = nullptr, *copy = nullptr;
            ASSERT_EQ(zeqDecode(world, &pdunum, &input, &value), 0) << world.message();
            // The value takes the offset of its contents plus the contents, rounded up to 8, and
            // not the room for 100 units. With an offset of 4, three octets would give 8. The
            // record is PDU 2 and adds one pointer.
            EXPECT_EQ(zeqGetDecodingLength(world),
                      align8(world.type(type)->dataOffset + c.octets) + (pdunum - 1) * sizeof(void*));

            // Back to the rule under test. From here on each function gets a value that ends right
            // behind its contents, and must go by the count and not by the declared place.
            world.use(GetParam().number);
            EXPECT_EQ(encode(pdu, value) ? world.message() : encoding_, expected);
            EXPECT_EQ(zeqCheckConstraints(world, pdunum, value), 0);
            EXPECT_EQ(zeqPrintPDUToBuffer(world, pdunum, value, &notation), 0);
            zeqFreeBuf(world, notation.value);
            ASSERT_EQ(zeqCpyValue(world, pdunum, value, &copy), 0);
            EXPECT_EQ(zeqCmpValue(world, pdunum, value, copy), 0);
            world.release(pdu, copy);
            world.release(pdu, value);
        }
    }
}

TEST_P(UnderEveryRule, AYearThatLeavesItsDigitsOnTheWayToUtcIsRefused) {
    // The rules whose encoders convert a time to UTC. The others write the difference as it
    // stands, so the same value comes back unchanged.
    const bool movesToUtc = is_one_of({ZEQ_DER, ZEQ_PER_ALIGNED, ZEQ_CUPER, ZEQ_COER, ZEQ_CXER});
    for (const Store store : {Store::Native, Store::Terminated})
        for (const uint32_t flags : {0u, NOCONSTRAIN})
            for (const char* const value : {R"("99991231235959-0100")", R"("00000101000001+0100")"}) {
                // In UTC the first time is an hour later, 00:59:59 on the first day of the year
                // 10000, which needs five digits. The second is an hour earlier, 23:00:01 on the
                // last day before the year 0.
                const Type time = generalized_time(store);
                start({time}, flags);
                const std::string result = there_and_back(time, value);
                EXPECT_TRUE(result.starts_with(movesToUtc ? "E0012S" : value))
                    << time.form() << ": " << result;
            }
}

TEST_P(UnderEveryRule, ADifferenceOfZeroIsUtcButNotCanonical) {
    for (const std::string zone : {"+0000", "-00"}) {
        // A visible string has the same contents as the time under PER and OER, which write no
        // universal tag for it. Both types are named T, since under XER the outermost element
        // bears that name.
        const Type sender =
            (checks_counted_times() ? visible() : generalized_time(Store::Pointer)).named("T");
        const Type received = generalized_time().named("T");
        const std::string encoding = start({sender}).encode(sender, '"' + ("20200101101112" + zone) + '"');
        TestWorld& world = start({received});
        const std::string result = world.decode(received, encoding);
        // The three rules here refuse the difference when it arrives. For the rest it means the
        // same as Z, and that is what the value must show.
        if (is_one_of({ZEQ_DER, ZEQ_COER, ZEQ_CXER}))
            EXPECT_NE(world.code(), 0) << result;
        else
            EXPECT_EQ(result, R"("20200101101112Z")");
    }
}

TEST_P(UnderEveryRule, ACountedTimeMayHaveALeapSecond) {
    const std::string leapSecond = R"("19981231235960Z")";
    for (const Store store : {Store::Pointer, Store::Inline, Store::Terminated}) {
        // An inline time needs a capacity. The text has 15 characters, so 20 leaves room, and a
        // refusal can't be due to the length.
        const Type time =
            store == Store::Inline ? generalized_time(store).capacity(20) : generalized_time(store);
        start({time});
        const std::string result = there_and_back(time, leapSecond);
        // The second 60 may be turned down at either end. A terminated time fails in the encoder
        // already; a counted one gets through it, and then PER refuses it in each form and OER
        // just in the inline one.
        const bool isRefusedOnArrival = is_one_of({ZEQ_PER_ALIGNED, ZEQ_CUPER}) ||
                                        (store == Store::Inline && is_one_of({ZEQ_OER, ZEQ_COER}));
        const std::string counted = isRefusedOnArrival ? "D0012S" : leapSecond;
        EXPECT_TRUE(result.starts_with(store == Store::Terminated ? "E0012S" : counted)) << result;
    }
}

TEST_P(UnderEveryRule, UnderStrictFlagsAnOpenTypeThatWaitedLeavesNothingUnread) {
    // A type without contents of its own under most rules, so that the strict check also meets an
    // open type in which there is little or nothing to read.
    const Type nothing = null().named("Nothing");
    const auto set = object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}),
                                {"{code 1, type Number}", "{code 2, type Nothing}"});
    const Type rec = sequence("Rec", {{"value", open_type().selected_by({set, "type", "code", "code"})},
                                      {"code", integer()}})
                         .automatic_tags();
    TestWorld& world = start({rec, number, nothing}, AUTOMATIC_ENCDEC | STRICT_ENCODING_DECODING_RULES);
    for (const char* const value : {"{value Number : 1, code 1}", "{value Nothing : NULL, code 2}"})
        EXPECT_EQ(there_and_back(rec, value), value);

    // Elsewhere the contents end where their own tags say.
    if (is_one_of({ZEQ_JSON})) {
        // Number reads the 1 and stops before the minus sign, so -2 is left over when the waiting
        // value is at last decoded as the type for code 1.
        EXPECT_EQ(world.decode(rec, R"({"value":1-2,"code":1})").substr(0, 6), "D0355S");
    } else if (is_one_of({ZEQ_PER_ALIGNED, ZEQ_CUPER, ZEQ_OER, ZEQ_COER})) {
        // The open type is 3 octets long: 01 01 is an integer of one octet with the value 1, and
        // 00 is left over. The 01 01 behind it is the code 1, which makes it a Number.
        EXPECT_EQ(world.decode(rec, "03 01 01 00 01 01").substr(0, 6), "D0037E");
    }
}

// As an application opens it that wants to see the value after all. Its element bears the component's name
// under E-XER, so that is the PDU's here.
TEST_P(UnderEveryRule, ADeferredComponentIsDecodedByTheNumberThatItBrings) {
    if (is_one_of({ZEQ_PER_ALIGNED, ZEQ_CUPER})) return;  // which defer nothing
    const Type rec = sequence("Rec", {{"Number", fixed_open_type(number, Kind::OpenTypeFixedExtra)}});
    // The flags serve for encoding the record from its text. They are cleared again before
    // decoding, so that the component is then left as it came.
    TestWorld& world = start({rec, number}, AUTOMATIC_ENCDEC | IGNORE_DEFER_DECODING);
    std::vector<uint8_t> octets = world.octets_of(world.encode(rec, "{Number Number : 5}"));
    zeqSetFlags(world, 0);
    zeqSetPresetDecFlags(world, PRESET_OPEN_TYPE_FIELD);
    world->runtimeContext->openTypeUserField = 77;
    DataBuffer input{octets.size(), octets.data()};
    int pdunum = 1;
    void* value = nullptr;
    ASSERT_EQ(zeqDecode(world, &pdunum, &input, &value), 0) << world.message();

    // The record has a single component, so a pointer to the record is also one to the open type.
    auto* const deferred = static_cast<OpenTypeValue*>(value);
    // The user field lies directly behind the open type's value, and the decoder has filled it
    // from the runtime context.
    EXPECT_EQ(load<uint64_t>(deferred + 1), 77u);
    EXPECT_EQ(deferred->pduNumber, 2);
    ASSERT_EQ(deferred->decoded, nullptr);
    DataBuffer inner{deferred->length, deferred->encoding};
    // The number that came with the value, 2 for the second PDU of this world, is enough to decode
    // it. The result is stored in the record's own field, so releasing the record covers it too.
    EXPECT_EQ(zeqDecode(world, &deferred->pduNumber, &inner, &deferred->decoded), 0) << world.message();
    EXPECT_EQ(world.text_of(number, deferred->decoded), "5");
    world.release(rec, value);
}

TEST_P(UnderEveryRule, LinkingAgainAndAgainTakesNoMoreMemory) {
    TestWorld& world = start({number});
    void* const value = world.make(number, "5");
    // Taken before the first encoding, so that whatever that sets up counts as well.
    const uint64_t before = CountingMemory::live();
    for (int i = 0; i < 500; ++i) {
        // Setting the table makes earlier plans invalid, even when it is null again. The encoding
        // that follows makes new ones, and 500 rounds would show if the old ones stayed behind.
        zeqInitUserFunctions(world, nullptr);
        ASSERT_EQ(encode(number, value), 0);
    }
    EXPECT_LE(CountingMemory::live(), before + 1);
}

INSTANTIATE_TEST_SUITE_P(, UnderEveryRule, testing::ValuesIn(kRules), testing::PrintToStringParamName());

// OER has no lengths to skip by, so it follows the type through an element that finds no room.
TEST(SkippedLevels, CountUnderOer) {
    for (const Recursive& deep : recursive_types()) {
        SCOPED_TRACE(deep.type.form());
        // The sender's list has no limit, while the receiver's has a place for one element. Its
        // size is extensible, so a second element is valid but finds no room and must be read
        // past.
        const Type all = sequence("All", {{"list", sequence_of(deep.type)}});
        const Type one =
            sequence("One", {{"list", sequence_of(deep.type, Store::Inline).size(0, 1).extensible()}});
        TestWorld world({all, one, deep.type}, {.links = {link_oer}});
        world.use(ZEQ_OER);
        // Left open at the end, so that it serves both as the start of what is sent and, once
        // closed, as what remains after the second element is dropped.
        const std::string first = "{list {" + deep.value(1);
        const auto with_second = [&](unsigned levels) {  // the record and the list are two of them
            // For 64 levels the second element has 62, to which the list and the record are added.
            // The element is dropped in the end, yet its levels must count like those of one that
            // is kept.
            return world.decode(one, world.encode(all, first + ", " + deep.value(levels - 2) + "}}"));
        };
        EXPECT_EQ(with_second(kUsualNestingLimit), first + "}}");
        EXPECT_EQ(with_second(kUsualNestingLimit + 1).substr(0, 6), "D0185E");
    }
}

TEST(LaterLink, MeetsNoPlanThatWasMadeBeforeIt) {
    // Its name record says that the table of functions tells where the second root begins.
    const Type rec = sequence("\x10\x20\x01S", {{"a", null()}, {"z", integer()}}).extensible();
    // The second entry is the number 1, not a function, and is not to be called.
    UserFunctionTable functions[] = {nullptr, reinterpret_cast<UserFunctionTable>(1)};
    const uint32_t kinds[] = {ZEQ_KIND_SEQUENCE};  // and no longer those of its components
    OerDecodeHandler* const oer[] = {_zeq_do_seq};
    JsonDecodeHandler* const json[] = {_zeq_dj_seq};
    // In each row the encoding is accepted at first, which makes a plan. The later link then
    // changes what the decoder may do, and the same encoding must meet the new state. For OER, 00
    // is the preamble, a takes nothing, and 01 02 is the integer 2.
    const struct {
        uint32_t rules;
        const char* encoding;
        Link later;
        const char* result;
    } cases[] = {
        {ZEQ_OER, "00 01 02", [&](ZeqGlobal* w) { zeqLinkDOer(w, 1, kinds, oer); }, "D0002S"},
        {ZEQ_JSON, R"({"a":null,"z":2})", [&](ZeqGlobal* w) { zeqLinkDJson(w, 1, kinds, json); }, "D0002S"},
        {ZEQ_XER, "<S><a/><z>2</z><x/></S>", [&](ZeqGlobal* w) { zeqInitUserFunctions(w, functions); },
         "D0157E"},
    };
    for (const auto& [rules, encoding, later, result] : cases) {
        TestWorld world({rec}, {.links = {link_oer, link_json, link_xer}});
        world.use(rules);
        EXPECT_EQ(world.decode(rec, encoding), "{a NULL, z 2}");
        later(world);
        EXPECT_EQ(world.decode(rec, encoding).substr(0, 6), result) << encoding;
    }
}

// Each list stays below the cap, and so does each contained value.
TEST(LaterLink, MayTakeAKindAway) {
    // Static, so that the lambdas can take its address without capturing anything.
    static constexpr uint32_t kInteger = ZEQ_KIND_INTEGER;
    const Link xer = [](ZeqGlobal* world) {
        XerEncodeHandler* const encoder = _zeq_ex_not_supported;
        XerDecodeHandler* const decoder = _zeq_dx_not_supported;
        zeqLinkEXer(world, 1, &kInteger, &encoder);
        zeqLinkDXer(world, 1, &kInteger, &decoder);
    };
    const Link exer = [](ZeqGlobal* world) {
        ExerRootInfo* const root = &Table::of(world).exer().root();
        ExerEncodeHandler* const encoder = _zeq_eex_not_supported;
        ExerDecodeHandler* const decoder = _zeq_dex_not_supported;
        zeqLink_EExer(world, root, 1, &kInteger, &encoder, 0, nullptr, nullptr);
        zeqLink_DExer(world, root, 1, &kInteger, &decoder, 0, nullptr, nullptr);
    };
    const Type number = integer();
    // The order counts: the complete links come first, and the two that follow replace what these
    // had set for the integer.
    TestWorld world({number}, {.links = {link_xer, Exer{}, xer, exer}});
    for (const uint32_t rules : {ZEQ_XER, ZEQ_EXER}) {
        world.use(rules);
        EXPECT_EQ(world.encode(number, "5").substr(0, 6), "E0002S");
        EXPECT_EQ(world.decode(number, "<INTEGER>5</INTEGER>").substr(0, 6), "D0002S");
    }
}

// A NULL takes no input under these rules, so a few octets can announce a huge number of elements.
// Such elements are counted over the whole call and not list by list.
TEST(InputlessUnits, AddUpOverListsAndContainedValues) {
    const Type nulls = sequence_of(null()).named("Nulls");
    const Type lists = sequence_of(nulls), strings = sequence_of(containing(nulls));
    TestWorld world({lists, strings, nulls}, {.links = {link_per, link_oer}});
    const auto row_of = [&](const Type& type, std::string encoding, const std::string& element, int count) {
        while (count--) encoding += element;
        return world.decode(type, encoding).substr(0, 6);
    };
    world.use(ZEQ_PER_ALIGNED);
    // 11 is the count 17, and C4 00 a fragment of 4 times 16384 elements and an end without any.
    // One list has 65,536 elements, and all 17 together 1,114,112.
    EXPECT_EQ(row_of(lists, "11", " C4 00", 17), "D0063S");
    EXPECT_EQ(row_of(strings, "11", " 02 C4 00", 17), "D0063S");
    world.use(ZEQ_OER);
    // 03 09 00 00 is a count of three octets, 589,824. One such list passes, as the last check
    // shows, and two of them, 1,179,648 elements, are too many.
    EXPECT_EQ(row_of(lists, "01 02", " 03 09 00 00", 2), "D0063S");
    EXPECT_EQ(row_of(strings, "01 02", " 04 03 09 00 00", 2), "D0063S");
    EXPECT_NE(row_of(nulls, "03 09 00 00", "", 0), "D0063S");  // each call counts anew
}

// Every level announces as many elements as there are octets behind the innermost one, and none comes.
TEST(OpenLists, ShareOneCredit) {
    // The count must stay below 16,384, since PER can write no more in the two-octet form used
    // here. With the 30 levels in front the lengths reach at most 12,468.
    constexpr size_t kCount = 0x3000;
    for (const uint32_t rules : {ZEQ_OER, ZEQ_PER_ALIGNED, ZEQ_PER_UNALIGNED})
        for (const auto& [element, hasLength] : {std::pair(ref("Tree"), false),
                                                 {open_type().holding(ref("Tree")), true},
                                                 {containing(ref("Tree")), true},
                                                 {containing(ref("Tree"), rules), true}}) {
            std::vector<uint8_t> octets(kCount, 0xFF);
            // Writes a number as two octets. OER wants an octet before them, 0x02 for a count and
            // 0x82 for a length; PER marks the two-octet form by the top bit instead.
            const auto put_in_front = [&](uint8_t oerForm, size_t number) {
                octets.insert(octets.begin(), {uint8_t(number >> 8), uint8_t(number)});
                if (rules == ZEQ_OER)
                    octets.insert(octets.begin(), oerForm);
                else
                    octets[0] |= 0x80;
            };
            // Builds from the inside out, as each step goes in front. A level is its count and,
            // where elements have one, the length of its first element, which is all that has been
            // built so far.
            for (int level = 0; level < 30; ++level) {
                if (hasLength) put_in_front(0x82, octets.size());
                put_in_front(0x02, kCount);
            }
            const Type tree = sequence_of(element).named("Tree");
            TestWorld world({tree}, {.links = {link_per, link_oer}});
            world.use(rules);
            zeqSetFlags(world, AUTOMATIC_ENCDEC);
            CountingMemory::take_peak();
            const std::string message = world.decode(tree, to_hex(octets));
            EXPECT_NE(world.code(), 0);
            // The message names the path, and each level adds its element to it. A shorter one
            // would mean that the decoder gave up before the bottom, and the memory would then
            // prove nothing.
            EXPECT_GT(message.size(), 30 * strlen("of element #1")) << message;  // it came to the innermost
            // If each list took room for what it announces, at 8 octets an element, 30 levels
            // would need 30 x 12,288 x 8, almost 3 million octets. The bound is about one million.
            EXPECT_LT(CountingMemory::take_peak(), 80 * octets.size()) << rules << ", " << element.form();
        }
}

// The outer list leaves credit for one inner list at a time, or for none: then those grow.
TEST(OpenLists, GiveTheirCreditBackAndDoWithoutIt) {
    std::vector<uint64_t> allocations;
    for (const uint64_t padding : {36'500u, 37'100u}) {
        // The octets in both records are optional and not sent. They make an element much larger
        // in memory than in the encoding, and their size in the row sets how much credit the outer
        // list uses up.
        const Type inner =
            sequence_of(sequence("Flag", {{"b", boolean()}, {"o", octets(Store::Fixed).size(14), optional}}));
        const Type rows = sequence_of(
            sequence("Row", {{"list", inner}, {"o", octets(Store::Fixed).size(padding), optional}}));
        TestWorld world({rows}, {.links = {link_oer}});
        world.use(ZEQ_OER);
        std::string row = "{list {{b TRUE}", value;
        for (int i = 1; i < 290; ++i) row += ", {b TRUE}";
        // The row is left open above, and the two braces close its list and the row itself. The
        // brace for the outer list follows in the call of encode().
        for (int i = 0; i < 10; ++i) value += (i ? ", " : "{") + row + "}}";
        const std::string encoding = world.encode(rows, value += "}");
        const uint64_t before = CountingMemory::allocations();
        EXPECT_EQ(world.decode(rows, encoding), value);
        allocations.push_back(CountingMemory::allocations() - before);
    }
    // With the smaller padding, the ten inner lists can each be allocated at once, as each gives
    // its credit back for the next. With the larger one no credit is left, so they grow step by
    // step and need more allocations, with the same result.
    EXPECT_LT(allocations[0], 20u);
    EXPECT_GT(allocations[1], 20u);
}

}  // namespace
}  // namespace qorvun::test
