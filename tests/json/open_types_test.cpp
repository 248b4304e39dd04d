// Values that hold encodings, and conversions between rules.
#include "json/json_world.h"

namespace qorvun::test {
namespace {

constexpr unsigned kRefersToInput = 0x0002;

const Type kNumber = integer().named("Number");
const Type kRecord = sequence("Record", {{"t", octets().flags(kRefersToInput)}});
// The sibling "code" picks the type of the value: 1 stands for Number, 2 for Record. The tests use
// 3 as a code without an entry, and the value then stays undecoded.
const Type kOpen =
    open_type().selected_by({object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}),
                                        {"{code 1, type Number}", "{code 2, type Record}"}, true),
                             "type", "code", "code"});
const Type kFirst = sequence("First", {{"code", integer()}, {"value", kOpen}});
// Here the value stands before its selector, so a decoder meets it before it can know its type.
const Type kLast = sequence("Last", {{"value", kOpen.tagged(0)}, {"code", integer()}});

std::string as_octets(std::string_view text) {
    std::string digits = to_hex({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    // to_hex puts blanks between octets, which the '...'H strings built here leave out. A blank in
    // the text itself is not lost, as it has become 20 by now.
    std::erase(digits, ' ');
    return digits;
}

TEST(JsonStoredText, IsWrittenOnlyWhenItIsOneValue) {
    const Type type = any();
    JsonWorld world({type});
    for (const std::string text : {" 5 ", "-0.1e+2", R"([{"a" :[],"\ud800":{}}, null])", "\"\xEF\xBF\xBF\""})
        EXPECT_EQ(world.encode(type, "'" + as_octets(text) + "'H"), text);
    // The same half pair written as raw octets, ED A0 80, is refused, as is the overlong form C0
    // A2.
    for (const std::string text :
         {" ", "1 2", "01", "1.", "[1,]", "[1}", "{1}", R"({"a":1,})", R"("a":1)", "\"\n\"", R"("\x")",
          R"("\u12")", "\"\xC0\xA2\"", "\"\xED\xA0\x80\"", "\"a", "nul", "[", "]"})
        EXPECT_EQ(gist(world.encode(type, "'" + as_octets(text) + "'H")),
                  "E0364S: Invalid encoding of stored JSON text")
            << text;
    // No octets at all is an error of its own, while a single blank counts as bad text.
    EXPECT_EQ(gist(world.encode(type, "''H")), "E0089E: Length of encoded data of ANY is 0");
}

TEST(JsonOpenType, IsTextUnlessItsObjectSetTellsMore) {
    const Type fixed = sequence("Fixed", {{"f", fixed_open_type(kNumber)}, {"p", open_type().packed()}});
    JsonWorld world({kNumber, kRecord, kFirst, fixed});
    const std::string text = R"({"code":2,"value":{"t":"41"}})",
                      decoded = "{code 2, value Record : {t '41'H}}";
    // Without AUTOMATIC_ENCDEC the value is kept as the octets of its JSON text, although code 2
    // has an entry in the object set.
    world.expect_both_ways(kFirst, "{code 2, value '" + as_octets(R"({"t":"41"})") + "'H}", text);
    EXPECT_EQ(world.relay(fixed, R"({"f":5,"p":[ 1]})"), R"({"f":5,"p":[ 1]})");
    // A decoded value is refused as long as the flag below is not set.
    EXPECT_TRUE(world.encode(kFirst, decoded).starts_with("E0141E"));

    zeqSetFlags(world, AUTOMATIC_ENCDEC);
    world.expect_both_ways(kFirst, decoded, text);
    // The selector may follow the value even though First declares it in front.
    EXPECT_EQ(world.decode(kFirst, R"({"value":{"t":"41"},"code":2})"), decoded);
    // Code 3 selects nothing, so the value stays text: 35 is the character 5.
    EXPECT_EQ(world.decode(kFirst, R"({"code":3,"value":5})"), "{code 3, value '35'H}");
    // The message names both levels, with PDU numbers in the order of the types given to the
    // world: Record is 2 and First is 3. The 5 at fault has 23 characters before it.
    EXPECT_EQ(world.decode(kFirst, R"({"code":2,"value":{"t":5}})"),
              expecting("\"") +
                  "; check field 't' (type: OCTET STRING) of PDU #2 (type: Record) of field 'value' (type: "
                  "OpenType) PDU #3 'First' at line 1 position 23.");
    // With the value in front, a cut text can hold a whole value whose selector has not come yet.
    expect_prefixes_refused(world, kFirst, R"({"value":{"t":"41"},"code":2})");
    expect_lack_of_memory_survived(world, kFirst, decoded);
}

TEST(JsonOpenType, AKeptTextGetsTheFieldOfTheApplication) {
    const Type type = fixed_open_type(kNumber, Kind::OpenTypeFixedExtra);
    JsonWorld world({kNumber, type});
    zeqSetPresetDecFlags(world, PRESET_OPEN_TYPE_FIELD);
    world.core().openTypeUserField = 77;
    char text[] = "5";
    // The length is 1, so the terminating zero of the array is not part of the input.
    DataBuffer input{1, text};
    int pdunum = world.pdu(type);
    void* value = nullptr;
    ASSERT_EQ(zeqDecode(world, &pdunum, &input, &value), 0);
    const auto* const open = static_cast<OpenTypeValue*>(value);
    EXPECT_EQ(open->pduNumber, world.pdu(kNumber));
    // The field of the application lies directly behind the OpenTypeValue, hence the address open
    // + 1. It must hold the 77 set in the world before the call.
    EXPECT_EQ(load<uint64_t>(open + 1), 77u);
    world.release(type, value);
}

TEST(JsonOpenType, WithFixedContentsMayHoldNull) {
    const Type nothing = null().named("Nothing"),
               record =
                   sequence("Rec", {{"d", fixed_open_type(nothing), optional}, {"n", kNumber, optional}});
    JsonWorld world({nothing, record});
    // For "d" null is a value, because its contents are of type NULL. For the INTEGER "n" it means
    // absence, so "n" is gone when the value is written again.
    EXPECT_EQ(world.relay(record, R"({"d":null,"n":null})"), R"({"d":null})");
    zeqSetJsonFlags(world, JSON_COMPACT_ENCODING | JSON_ENC_ABSENT_COMPONENTS);
    // An absent "d" is left out even under this option: written as null it would come back as
    // present.
    EXPECT_EQ(world.encode(record, "{}"), R"({"n":null})");
}

TEST(JsonOpenType, WaitsForItsSelectorInAnArrayThatMoves) {
    const Type list = sequence_of(kLast);
    JsonWorld world({kNumber, kRecord, list});
    zeqSetFlags(world, AUTOMATIC_ENCDEC);
    std::string text, value;
    // Value n precedes its code in every element, so the decoder has to find the value again after
    // reading the code, for 10,000 elements of a growing list.
    for (int i = 0; i < 10'000; ++i) {
        text += (i ? "," : "[") + (R"({"value":)" + std::to_string(i)) + R"(,"code":1})";
        value += (i ? ", " : "{") + ("{value Number : " + std::to_string(i)) + ", code 1}";
    }
    // Comparing inside EXPECT_TRUE keeps a failure from printing both long texts.
    EXPECT_TRUE(world.decode(list, text + "]") == value + "}");
}

TEST(JsonContained, IsItsEncodingOrAnObject) {
    const Type inOctets = containing(kNumber), inBits = containing(kNumber, kNone, bits()),
               inDer = containing(kNumber, ZEQ_DER);
    JsonWorld world({kNumber, inOctets, inBits, inDer});
    // The contents are JSON text too: 12 is the characters 31 32, and these octets are written as
    // hexadecimal digits.
    world.expect_both_ways(inOctets, "CONTAINING 12", R"("3132")");
    // A BIT STRING also states its length in bits, here 2 octets of 8.
    world.expect_both_ways(inBits, "CONTAINING 12", R"({"value":"3132","length":16})");
    expect_lack_of_memory_survived(world, inBits, "CONTAINING 12");
    EXPECT_EQ(gist(world.encode(inOctets, "''H")),
              "E0260E: Length of encoded data of ContentsConstraint is 0");

    zeqSetJsonFlags(world, JSON_COMPACT_ENCODING | JSON_ENC_CONTAINING_OBJECT);
    world.expect_both_ways(inOctets, "CONTAINING 12", R"({"containing":12})");
    world.expect_both_ways(inBits, "CONTAINING 12", R"({"containing":12})");
    // Contents under DER are no JSON and so remain digits despite the option: 02 01 0C is an
    // INTEGER of one octet with the value 12.
    world.expect_both_ways(inDer, "CONTAINING 12", R"("02010C")");
    expect_decoded(world, inOctets, {{R"({"value":12})", "D0362S: Unknown member name: 'value'"}});

    // Under strict flags nothing but white space may follow it.
    EXPECT_EQ(world.decode(inOctets, R"("313278")"), "CONTAINING 12");
    zeqSetDecodingFlags(world, STRICT_ENCODING_DECODING_RULES);
    EXPECT_EQ(world.decode(inOctets, R"("3132200A")"), "CONTAINING 12");
    EXPECT_TRUE(world.decode(inOctets, R"("313278")").starts_with("D0355S"));
}

// Digits of a text that has digits itself would double with each level.
TEST(JsonContained, IsAnObjectInsideOfAnother) {
    const Type deep = sequence("Deep", {{"o", containing(ref("Deep")), optional},
                                        {"b", containing(ref("Deep"), kNone, bits()), optional}})
                          .automatic_tags();
    JsonWorld world({deep});
    const auto in_digits = [](const std::string& text) { return R"({"o":")" + as_octets(text) + R"("})"; };
    // The outermost contents become digits, and what lies inside them uses objects even though no
    // option asks for it.
    world.expect_both_ways(deep, "{o CONTAINING {b CONTAINING {o CONTAINING {}}}}",
                           in_digits(R"({"b":{"containing":{"o":{"containing":{}}}}})"));
    // Digits within digits are still accepted when decoding.
    EXPECT_EQ(world.decode(deep, in_digits(in_digits("{}"))), "{o CONTAINING {o CONTAINING {}}}");

    std::string value = "{}";
    // An inner level adds 21 characters, {"o":{"containing": and }}. The 29 inner levels and the
    // innermost {} make 611, which the outermost one doubles to 1222 digits, 1230 characters with
    // its own member. Doubling at each of 30 levels would exceed a billion.
    for (int level = 0; level < 30; ++level) value = "{o CONTAINING " + value + "}";
    void* const stored = world.make(deep, value);
    // Taking the peak here drops what building the value used, so that the next call tells about
    // the encoding alone.
    CountingMemory::take_peak();
    EXPECT_LT(world.text(deep, stored).size(), 2'000u);
    EXPECT_LT(CountingMemory::take_peak(), 100'000u);
}

TEST(JsonContained, IsAStringWhereAnObjectIsAnotherAlternative) {
    const Type either = choice("Either", {{"c", containing(kNumber)}, {"s", sequence("", {})}}),
               outer = containing(either);
    JsonWorld world({kNumber, either, outer});
    world.json.unwrap(either);
    // As an object, c would start with the same token as s, and an unwrapped CHOICE could not tell
    // them apart. So c stays the string "35", whose four characters 22 33 35 22 are the digits of
    // the outer one.
    world.expect_both_ways(outer, "CONTAINING c : CONTAINING 5", '"' + as_octets(R"("35")") + '"');
}

TEST(JsonContained, NestingIsLimited) {
    const Type self = containing(ref("Self")).named("Self");
    JsonWorld world({self});
    std::string text;
    for (int i = 0; i < 100'000; ++i) text += R"({"containing":)";
    world.decode(self, text);
    // The text is never closed, so this code also shows that the limit was met before the end of
    // the input.
    EXPECT_EQ(world.code(), 109);
}

// ---- conversions

// The result in the notation of its rules, or the message.
std::string converted(JsonWorld& world, const Type& type, const std::string& from) {
    const bool isJson = from.starts_with('{') || from.starts_with('"');
    std::vector<uint8_t> octets = isJson ? std::vector<uint8_t>(from.begin(), from.end()) : hex(from);
    DataBuffer input{octets.size(), octets.data()}, output{};
    // A conversion works with two sets of rules in one world and must leave that world's own rules
    // and flags as they were, also when it fails.
    const auto before = std::tuple(world->encodingRules, world->encodingFlags, world->decodingFlags);
    const int code =
        (isJson ? zeqJSON2Binary : zeqBinary2JSON)(world, world.pdu(type), ZEQ_DER, &input, &output);
    EXPECT_EQ(std::tuple(world->encodingRules, world->encodingFlags, world->decodingFlags), before);
    if (code) return gist(world.message());
    const std::string result =
        isJson ? to_hex(output) : std::string(static_cast<char*>(output.value), output.length);
    // The converter allocated the output, because it was passed in empty. It is freed only after
    // the result has been copied.
    zeqFreeBuf(world, output.value);
    return result;
}

TEST(JsonConversion, OpensOpenTypes) {
    JsonWorld world({kNumber, kRecord, kFirst, kLast});
    zeqSetDecodingFlags(world, DONT_FREE_ENCODED);
    const auto both_ways = [&](const Type& type, const std::string& der, const std::string& json) {
        EXPECT_EQ(converted(world, type, der), json);
        EXPECT_EQ(converted(world, type, json), der);
    };
    // In 30 06 the six octets are 02 01 01, the code 1, and 02 01 05, the value 5.
    both_ways(kFirst, "30 06 02 01 01 02 01 05", R"({"code":1,"value":5})");
    // The decoded value points into the encoding, which therefore stays beside it.
    both_ways(kLast, "30 0A A0 05 30 03 04 01 41 02 01 02", R"({"value":{"t":"41"},"code":2})");
}

TEST(JsonConversion, CopiesNoEncodingIntoAnother) {
    const Type withAny = sequence("WithAny", {{"a", any()}}),
               relaying = sequence("Relaying", {}).extensible();
    JsonWorld world({kNumber, kRecord, kFirst, withAny, relaying}, true);
    const std::string refused = "E0364S: Invalid encoding of stored encoding";
    // Code 3 leaves the value undecoded, and DER octets cannot stand in JSON text, nor JSON text
    // in DER. ANY and unknown members meet the same refusal below.
    EXPECT_EQ(converted(world, kFirst, "30 06 02 01 03 02 01 05"), refused);
    EXPECT_EQ(converted(world, kFirst, R"({"code":3,"value":5})"), refused);
    EXPECT_EQ(converted(world, withAny, R"({"a":5})"), refused);
    EXPECT_EQ(converted(world, relaying, R"({"x":5})"), refused);
    EXPECT_EQ(converted(world, withAny, "30 02 05 00"), refused);

    const uint32_t kinds[] = {10, 12};
    JsonEncodeHandler* const inHexadecimal[] = {_zeq_ej_unbnd_octet, _zeq_ej_seq};
    // The arrays are parallel, one handler for each kind. With them linked, the ANY refused just
    // above is written as digits: 05 00 gives "0500".
    zeqLinkEJson(world, 2, kinds, inHexadecimal);
    EXPECT_EQ(converted(world, withAny, "30 02 05 00"), R"({"a":"0500"})");
}

}  // namespace
}  // namespace qorvun::test
