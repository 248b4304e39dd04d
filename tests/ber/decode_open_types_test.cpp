// Values that are kept as encodings, and those that are decoded all the same.
#include <sstream>

#include "ber/decode_cases.h"
#include "qorvun/variables.h"
#include "support/printed.h"

namespace qorvun::test {
namespace {

TEST(BerDecodeOpenTypes, AnyKeepsOneWholeEncoding) {
    // The tag [0] is taken off and the value inside is kept with its end-of-contents octets. A
    // second value inside the tag gives D0059E.
    const Type tagged = any().tagged(0);
    // a takes the constructed string 24 03 04 01 41 whole, so b is looked for at 01.
    const Type rec = sequence("Rec", {{"i", integer()}, {"a", any()}, {"b", boolean()}});
    expect_decoded({
        {any(), "02 01 05", "'020105'H"},
        {any(Store::Linked), "30 80 02 01 05 00 00", "'30800201050000'H"},
        {tagged, "A0 80 30 80 30 80 00 00 00 00 00 00", "'3080308000000000'H"},
        {tagged, "A0 06 02 01 05 02 01 06", "D0059E"},
        {tagged, "A0 04 02 02 05", "D0081S"},
        {rec, "30 0B 02 01 05 24 03 04 01 41 01 01 FF", "{i 5, a '2403040141'H, b TRUE}"},
    });
}

// The component value gets its type from the row of set whose code equals the code beside it: 1
// means Number, 2 means BOOLEAN. The records differ in where the selector stands and how it is
// stored. Members are initialised in the order of their declaration, so set must come before the
// records and world after them.
struct OpenTypes : testing::Test {
    const Type number = integer().named("Number");
    const std::shared_ptr<const ObjectSet> set =
        object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}),
                   {"{code 1, type Number}", "{code 2, type BOOLEAN}"}, true);
    Type value() const { return open_type().selected_by({set, "type", "code", "code"}); }

    const Type selectorFirst = sequence("First", {{"code", integer()}, {"value", value()}});
    const Type selectorLast = sequence("Last", {{"value", value()}, {"code", integer()}});
    const Type selectorBehindPointer =
        sequence("Pointer", {{"code", integer().pointer()}, {"value", value()}});
    const Type list = sequence_of(selectorLast);
    const Type tagged = sequence("Tagged", {{"code", integer()}, {"value", value().tagged(0)}});

    TestWorld world{{selectorFirst, selectorLast, selectorBehindPointer, list, tagged, number, boolean()},
                    {.links = kBerLinks}};
};

TEST_F(OpenTypes, AreDecodedWhenASelectorSaysSo) {
    EXPECT_EQ(world.decode(selectorFirst, "30 06 02 01 01 02 01 05"), "{code 1, value '020105'H}");
    world->decodingFlags |= AUTOMATIC_ENCDEC;
    EXPECT_EQ(world.decode(selectorFirst, "30 06 02 01 01 02 01 05"), "{code 1, value Number : 5}");
    // No row has code 3, so the value stays an encoding and the call still succeeds.
    EXPECT_EQ(world.decode(selectorFirst, "30 06 02 01 03 02 01 05"), "{code 3, value '020105'H}");
    // The value comes before its selector and can be decoded only once code 2 has been read.
    EXPECT_EQ(world.decode(selectorLast, "30 06 01 01 FF 02 01 02"), "{value BOOLEAN : TRUE, code 2}");
    EXPECT_EQ(world.decode(selectorBehindPointer, "30 06 02 01 01 02 01 05"), "{code 1, value Number : 5}");
    EXPECT_EQ(world.decode(tagged, "30 08 02 01 01 A0 03 02 01 05"), "{code 1, value Number : 5}");
    // The tag [0] must hold exactly one value: two give D0059E, none gives D0090E.
    EXPECT_EQ(world.decode(tagged, "30 0B 02 01 01 A0 06 02 01 05 02 01 05").substr(0, 6), "D0059E");
    EXPECT_EQ(world.decode(tagged, "30 05 02 01 01 A0 00").substr(0, 6), "D0090E");
    EXPECT_EQ(world.decode(selectorFirst, "30 06 02 01 01 01 01 05").substr(0, 6), "D0034E");
    // Number is the sixth type in the world's list and First the first. The message names the
    // inner PDU, then the field and the record around it.
    EXPECT_EQ(world.decode(selectorFirst, "30 07 02 01 01 02 02 00 05"),
              "D0022E: Integer or enumerated value needlessly long; check PDU #6 (type: Number) of field "
              "'value' (type: OpenType) PDU #1 'First'.");
}

// While an array grows its elements move; open types that wait are found at their last place.
TEST_F(OpenTypes, WaitInsideAGrowingArray) {
    world->decodingFlags |= AUTOMATIC_ENCDEC;
    std::string encoding = "30 80", value = "{";
    for (int i = 0; i < 40; ++i) {
        // In each element 02 01 05 is the value and 02 01 01 the code behind it, so all forty
        // values have to wait for their type.
        encoding += " 30 80 02 01 05 02 01 01 00 00";
        value += i ? ", {value Number : 5, code 1}" : "{value Number : 5, code 1}";
    }
    EXPECT_EQ(world.decode(list, encoding + " 00 00"), value + "}");
}

TEST(BerDecodeOpenTypes, FixedContents) {
    const Type number = integer().named("Number");
    const Type plain = sequence("Rec", {{"v", fixed_open_type(number)}, {"b", boolean()}});
    const Type mayMiss = sequence("Rec2", {{"v", fixed_open_type(number), optional}, {"b", boolean()}});
    const Type wrapped = sequence("Rec3", {{"v", fixed_open_type(number).tagged(1)}});
    const Type retagged = sequence("Rec4", {{"v", fixed_open_type(number).implicit(1)}});
    TestWorld world({plain, mayMiss, wrapped, retagged, number}, {.links = kBerLinks});
    EXPECT_EQ(world.decode(plain, "30 06 02 01 05 01 01 FF"), "{v '020105'H, b TRUE}");
    // Although v is kept as an encoding, its tag is checked: 01 means that the optional v is
    // absent, and 04 inside the wrapper is refused.
    EXPECT_EQ(world.decode(mayMiss, "30 03 01 01 FF"), "{b TRUE}");
    EXPECT_EQ(world.decode(wrapped, "30 05 A1 03 02 01 05"), "{v '020105'H}");
    EXPECT_EQ(world.decode(wrapped, "30 05 A1 03 04 01 05").substr(0, 6), "D0033E");
    // The implicit tag 81 replaces that of INTEGER on the wire; the kept encoding has 02 again, so
    // it is a complete Number.
    EXPECT_EQ(world.decode(retagged, "30 03 81 01 05"), "{v '020105'H}");
    world->decodingFlags |= IGNORE_DEFER_DECODING;
    EXPECT_EQ(world.decode(plain, "30 06 02 01 05 01 01 FF"), "{v Number : 5, b TRUE}");
    EXPECT_EQ(world.decode(wrapped, "30 05 A1 03 02 01 05"), "{v Number : 5}");
    EXPECT_EQ(world.decode(retagged, "30 03 81 01 05"), "{v Number : 5}");
}

TEST(BerDecodeOpenTypes, AKeptEncodingGetsTheFieldOfTheApplication) {
    const Type number = integer().named("Number"), copied = fixed_open_type(number, Kind::OpenTypeFixedExtra);
    for (const Type& type : {copied, copied.flags(ZEQ_TYPE_REFERS_TO_INPUT)}) {
        TestWorld world({type, number}, {.links = kBerLinks});
        zeqSetPresetDecFlags(world, PRESET_OPEN_TYPE_FIELD);
        world.core().openTypeUserField = 77;
        std::vector<uint8_t> octets = hex("02 01 05");
        DataBuffer input{octets.size(), octets.data()};
        int pdunum = 1;
        void* value = nullptr;
        ASSERT_EQ(zeqDecode(world, &pdunum, &input, &value), 0);
        const auto* const open = static_cast<OpenTypeValue*>(value);
        EXPECT_EQ(open->pduNumber, world.pdu(number));
        // The application's field lies directly behind the OpenTypeValue, so open + 1 is its
        // address.
        EXPECT_EQ(load<uint64_t>(open + 1), 77u);
        world.release(type, value);
    }
}

// A deferred CHOICE has no tag of its own: its alternatives tell it from its neighbours, and from a newer
// peer's additions. Whatever no type knows stays with the component that may have a new alternative.
TEST(BerDecodeOpenTypes, DeferredChoicesAreFoundByTheirAlternatives) {
    // either and other are closed and share no tag. newer has tag 0 in common with either but is
    // extensible, which is why the component w in deep may keep the unknown 89.
    const Type either = choice("Either", {{"n", integer().implicit(0)}, {"z", null().implicit(1)}});
    const Type other = choice("Other", {{"m", integer().implicit(2)}, {"y", null().implicit(3)}});
    const Type newer = choice("Newer", {{"n", integer().implicit(0)}}).extensible();
    const Type e = fixed_open_type(either), o = fixed_open_type(other);
    const Type inner = choice("", {{"o", o}, {"b", boolean().implicit(4)}});
    // 8A fits neither x nor an alternative of either, so it is skipped as an addition, and 81 then
    // finds e.
    const Type behind = sequence("Behind", {{"x", integer().implicit(5), addition}, {"e", e}});
    // The second 80 would fit e, but e already has its value, so it is passed over as an addition.
    const Type alone = sequence("Alone", {{"e", e}}).extensible();
    const Type one = choice("One", {{"e", e}, {"o", o}}), both = set("Both", {{"e", e}, {"o", o}});
    const Type unordered = set("Unordered", {{"e", e}, {"y", integer().implicit(5)}}).extensible();
    // 80 is no tag of o or b, so the optional i is left out and e takes it; 82 leads through inner
    // to o.
    const Type nested = sequence("Nested", {{"i", inner, optional}, {"e", e}});
    const Type deep =
        sequence("Deep", {{"i", choice("", {{"w", fixed_open_type(newer)}, {"b", boolean().implicit(4)}})}});
    TestWorld world({behind, alone, one, both, unordered, nested, deep, either, other, newer},
                    {.links = kBerLinks});
    struct Case {
        const Type& type;
        const char *encoding, *value;
    };
    for (const Case& c : {Case{behind, "30 08 85 01 05 8A 01 07 81 00", "{x 5, e '8100'H}"},
                          {alone, "30 06 80 01 05 80 01 07", "{e '800105'H}"},
                          {one, "82 01 05", "o : '820105'H"},
                          {both, "31 06 80 01 05 82 01 05", "{e '800105'H, o '820105'H}"},
                          {unordered, "31 08 8A 01 07 81 00 85 01 05", "{y 5, e '8100'H}"},
                          {nested, "30 03 80 01 05", "{e '800105'H}"},
                          {nested, "30 06 82 01 05 80 01 05", "{i o : '820105'H, e '800105'H}"},
                          {deep, "30 03 89 01 07", "{i w : '890107'H}"}}) {
        EXPECT_EQ(world.decode(c.type, c.encoding), c.value);
        // The second trip compares values and not octets, because skipped additions such as 8A 01
        // 07 are no longer in the value.
        EXPECT_EQ(world.decode(c.type, world.encode(c.type, c.value)), c.value);
    }
}

// Tag 9 is an alternative or an addition of a newer peer.
TEST(BerDecodeOpenTypes, NewAlternativesAndAdditionsFindTheirPlace) {
    const Type either = choice("Either", {{"n", integer().implicit(0)}, {"z", null().implicit(1)}});
    const Type newer = choice("Newer", {{"m", integer().implicit(2)}}).extensible();
    const Type e = fixed_open_type(either), w = fixed_open_type(newer), b = boolean().implicit(4);
    // 89 goes to the component whose type is extensible, i or w. Where only the closed either is
    // deferred, a SEQUENCE skips 89 as an addition, before e or in its place. In the extensible
    // CHOICE e keeps the encoding, but with IGNORE_DEFER_DECODING the result is NONE. In the
    // record with a alone, the second INTEGER counts as an addition although its tag is that of a.
    const struct {
        Type type;
        const char *encoding, *value;
        uint32_t flags = 0;
    } cases[] = {
        {sequence("", {{"c", choice("", {{"i", newer}, {"b", b}})}}), "30 03 89 01 07", "{c i : NONE}"},
        {sequence("", {{"w", w, optional}, {"b", b}}), "30 06 89 01 07 84 01 FF", "{w '890107'H, b TRUE}"},
        {set("", {{"e", e}, {"w", w}}), "31 06 80 01 05 89 01 07", "{e '800105'H, w '890107'H}"},
        {sequence("", {{"b", b}, {"e", e, obsolete}}).extensible(), "30 06 84 01 FF 89 01 07", "{b TRUE}"},
        {sequence("", {{"b", b}, {"e", e}}).extensible(), "30 09 84 01 FF 89 01 07 80 01 05",
         "{b TRUE, e '800105'H}"},
        {sequence("", {{"a", integer()}}).extensible(), "30 06 02 01 05 02 01 07", "{a 5}"},
        {choice("", {{"e", e}}).extensible(), "89 01 07", "e : '890107'H"},
        {choice("", {{"e", e}}).extensible(), "89 01 07", "NONE", IGNORE_DEFER_DECODING},
    };
    for (const auto& c : cases) {
        TestWorld world({c.type, either, newer}, {.links = kBerLinks});
        world->decodingFlags |= c.flags;
        EXPECT_EQ(world.decode(c.type, c.encoding), c.value);
    }
}

// As an application that counts types and not PDUs, there and back.
std::string decode_by_index(TestWorld& world, const Type& type, const char* encoding) {
    // While this is set, the number passed to the calls is an index into the table, for encoding
    // and freeing as well. So it is reset only after zeqFreePDU, and it has to be reset because
    // callers go on to use the world with PDU numbers.
    zeqSetPresetDecFlags(world, PRESET_TYPES_BY_INDEX);
    std::vector<uint8_t> octets = hex(encoding);
    DataBuffer input{octets.size(), octets.data()}, output{};
    int pdu = static_cast<int>(world.table().index(type));
    void* value = nullptr;
    EXPECT_EQ(zeqDecode(world, &pdu, &input, &value), 0) << world.message();
    const std::string text = value ? world.text_of(type, value) : "";
    EXPECT_EQ(zeqEncode(world, pdu, value, &output), 0) << world.message();
    // Only encodings in the very form that the encoder writes can pass here, such as an outer 30
    // 80 with short lengths inside.
    EXPECT_EQ(to_hex(output), to_hex(octets));
    zeqFreeBuf(world, output.value);
    zeqFreePDU(world, pdu, value);
    zeqSetPresetDecFlags(world, 0);
    return text;
}

TEST(BerDecodeOpenTypes, DeferredComponentsNameATypeWhereTypesAreCounted) {
    const Type either = choice("Either", {{"n", integer().implicit(0)}, {"s", octets().implicit(1)}});
    const Type rec =
        sequence("Rec", {{"b", boolean()}, {"e", fixed_open_type(either), optional}, {"z", null()}});
    TestWorld world({either, rec}, {.links = kBerLinks});
    const ControlTable& table = *world->controlTable;  // that of such an application says so, too
    // Each deferred component is made to name its type by index. One index serves, as e is the
    // only such component in this table, and it is set before the world decodes anything.
    for (auto* type = const_cast<TypeRecord*>(table.types); type != table.types + table.typeCount; ++type)
        if (type->kind == ZEQ_KIND_OPEN_TYPE_FIXED)
            type->first = static_cast<uint16_t>(world.table().index(either));
    EXPECT_EQ(decode_by_index(world, rec, "30 80 01 01 FF 80 01 05 05 00 00 00"),
              "{b TRUE, e '800105'H, z NULL}");
}

// What the world keeps of its types was made for the other way to count.
TEST(BerDecodeOpenTypes, ACallThatCountsTypesLeavesOthersAlone) {
    const Type y = choice("Y", {{"m", integer().implicit(1)}});
    const Type x = choice("X", {{"r", sequence("R", {{"w", y}}).implicit(0)}});
    const Type either = choice("Either", {{"x", fixed_open_type(x)}, {"y", y}});
    const Type rec = sequence("Rec", {{"e", either, optional}, {"z", null()}});
    TestWorld world({x, y, either, rec}, {.links = kBerLinks});
    // The order matters: the call by index comes first, and the ordinary call on the same world
    // must then still find 81 as y through the untagged either.
    EXPECT_EQ(decode_by_index(world, rec, "30 80 05 00 00 00"), "{z NULL}");
    EXPECT_EQ(world.decode(rec, "30 05 81 01 05 05 00"), "{e y : m : 5, z NULL}");
}

TEST(BerDecodeOpenTypes, ContentsConstraint) {
    const Type rec = sequence("Rec", {{"a", integer()}});
    for (const Type& string : {octets(), bits()}) {
        const Type type = containing(rec, ZEQ_BER, string);
        const bool isBits = string.spec().kind == Kind::BitsPointer;
        TestWorld world({type, rec}, {.links = kBerLinks});
        const char* const whole = isBits ? "03 06 00 30 03 02 01 05" : "04 05 30 03 02 01 05";
        // The cut falls between the header 30 03 and its contents, so the record has to be read
        // across segments. Each BIT STRING segment starts with its own octet for the unused bits,
        // 00, which is not part of the contents.
        const char* const inSegments = isBits ? "23 80 03 03 00 30 03 03 04 00 02 01 05 00 00"
                                              : "24 80 04 02 30 03 04 03 02 01 05 00 00";
        for (const char* encoding : {whole, inSegments})
            EXPECT_EQ(world.decode(type, encoding), "CONTAINING {a 5}");
        // The string is complete, but the record inside stops after the tag 02. An empty string
        // holds no record at all and has an error of its own; for a BIT STRING, empty means the
        // lone octet 00.
        EXPECT_EQ(world.decode(type, isBits ? "03 04 00 30 01 02" : "04 03 30 01 02").substr(0, 6), "D0122S");
        EXPECT_EQ(world.decode(type, isBits ? "03 01 00" : "04 00").substr(0, 6), "D0260E");

        // The flag stays set in this world, so the checks that need the contents decoded come
        // first.
        world->internalFlags |= 0x20;  // leaves the string as it is
        for (const char* encoding : {whole, inSegments})
            EXPECT_EQ(world.decode(type, encoding),
                      isBits ? "'0011000000000011000000100000000100000101'B" : "'3003020105'H");
    }
}

TEST(BerDecodeOpenTypes, AHookCanDecodeThroughTheEntryForOpenTypes) {
    const Type type = containing(octets(), ZEQ_BER);
    TestWorld world({type}, {.links = kBerLinks});
    static uint64_t left;
    UserHookTable hooks{};
    // The entry takes the address and length by pointer and lowers left by what it reads, the four
    // octets 04 02 41 42. The FF behind them remains, so left ends as 1. left is static because
    // the lambda can capture nothing.
    hooks.decode = [](ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value) {
        auto* address = static_cast<uint8_t*>(input->value);
        left = input->length;
        return zeqBerDecodeOpenTypeFp(record, pdunum, &address, &left, value, 0);
    };
    world->userHookTable = &hooks;
    EXPECT_EQ(world.decode(type, "04 05 04 02 41 42 FF"), "CONTAINING '4142'H");
    EXPECT_EQ(left, 1u);
    world.decode(type, "04 03 04 02 41");
    EXPECT_EQ(world.code(), ZEQ_END_OF_INPUT);

    // The world has the address of hooks, so replacing the member is enough, and hooks must stay
    // alive while the world decodes. This hook hands over a PDU number that is out of range.
    hooks.decode = [](ZeqGlobal* record, int*, DataBuffer* input, void** value) {
        auto* address = static_cast<uint8_t*>(input->value);
        int none = 9;
        return zeqBerDecodeOpenTypeFp(record, &none, &address, &input->length, value, 0);
    };
    const std::string refusal = world.decode(type, "04 02 04 00");
    EXPECT_TRUE(refusal.starts_with("D0003S: PDU number not in range for an open type: 9")) << refusal;
    EXPECT_EQ(world.code(), ZEQ_OPEN_TYPE_FAILED);
}

TEST(BerDecodeOpenTypes, RelaySafeTypesKeepWhatTheyDontKnow) {
    const Type rec = sequence("Rec", {{"a", integer()}}).extensible();
    const Type all = set("All", {{"a", integer()}}).extensible();
    const Type one = choice("One", {{"a", integer()}}).extensible();
    // Unknown additions are kept as whole encodings with one bit for each, in a SET also when they
    // come before a. In the CHOICE the tag 85 is shown as 32773 = 0x8000 + 5: the context class in
    // the top bits, the number 5 below.
    TestWorld world({rec, all, one}, {.links = kBerLinks, .relaySafe = true});
    EXPECT_EQ(world.decode(rec, "30 0A 02 01 05 80 01 00 30 80 00 00"),
              "{a 5, unknown {bits '11'B, encodings {'800100'H, '30800000'H}}}");
    EXPECT_EQ(world.decode(all, "31 06 80 01 00 02 01 05"),
              "{a 5, unknown {bits '1'B, encodings {'800100'H}}}");
    EXPECT_EQ(world.decode(one, "85 01 07"), "unknown : {tag 32773, encoding '850107'H}");
}

TEST(BerDecodeOpenTypes, StrictDecodingRelaysToo) {
    const Type rec = sequence("Rec", {{"a", integer()}}).extensible();
    TestWorld world({rec}, {.links = kBerLinks, .relaySafe = true});
    // In a world that is not relay safe, this flag can turn an unknown addition of a SEQUENCE into
    // the error D0047E; here the addition is kept.
    world->decodingFlags |= OLD_STRICT_ENCODING_DECODING_RULES;
    EXPECT_EQ(world.decode(rec, "30 05 02 01 05 85 00"), "{a 5, unknown {bits '1'B, encodings {'8500'H}}}");
}

TEST(BerDecodeOpenTypes, WhoseTagIsIgnoredHoldACopy) {
    const Type text = octets().flags(0x0002).named("Text");
    const auto set = object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}),
                                {"{code 1, type Text}"});
    const auto value = [&] { return open_type().selected_by({set, "type", "code", "code"}); };
    const Type first = sequence("First", {{"code", integer()}, {"value", value()}});
    const Type last = sequence("Last", {{"value", value()}, {"code", integer()}});
    const Type fixed = sequence("Fixed", {{"value", fixed_open_type(text)}});
    TestWorld world({first, last, fixed, text}, {.links = kBerLinks});
    // With tags ignored, 85 in front of 41 42 is accepted although Text is an OCTET STRING. That
    // must hold both when the selector is read first and when the value has to wait for it.
    world->decodingFlags |= AUTOMATIC_ENCDEC | IGNORE_PDU_TAG | IGNORE_DEFER_DECODING;
    EXPECT_EQ(world.decode(first, "30 07 02 01 01 85 02 41 42"), "{code 1, value Text : '4142'H}");
    EXPECT_EQ(world.decode(last, "30 07 85 02 41 42 02 01 01"), "{value Text : '4142'H, code 1}");
    EXPECT_EQ(world.decode(fixed, "30 04 04 02 41 42"), "{value Text : '4142'H}");
}

TEST_F(OpenTypes, PrintedErrorsDoNotKeepOthersFromBeingFound) {
    world->decodingFlags |= AUTOMATIC_ENCDEC | PRINT_ERRORS;
    // Returns the first seven characters of each printed line, the message number and its colon,
    // so the result shows the order of the messages too.
    const auto messages = [&](const Type& type, const char* encoding) {
        std::istringstream lines(printed(world, [&] { world.decode(type, encoding); }));
        std::string numbers;
        for (std::string line; getline(lines, line);) numbers += line.substr(0, 7);
        return numbers;
    };
    EXPECT_EQ(messages(tagged, "30 07 02 01 01 A0 00 05 00"), "D0090E:D0047E:");
    // The code comes second in the input but is reported first: the BOOLEAN of two octets waits
    // until code 2 gives its type.
    EXPECT_EQ(messages(selectorLast, "30 08 01 02 FF FF 02 02 00 02"), "D0022E:D0037E:");
    // The needlessly long integer is in the first element and the second element is good; reading
    // on may not replace the first message.
    messages(list, "30 11 30 07 02 02 00 05 02 01 01 30 06 02 01 05 02 01 01");
    EXPECT_TRUE(world.message().starts_with("D0022E")) << world.message();
}

}  // namespace
}  // namespace qorvun::test
