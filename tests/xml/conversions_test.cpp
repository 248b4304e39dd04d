// What stays encoded in a value, on its way between XML and a binary rule.
#include "exer/documents.h"
#include "qorvun/xml.h"
#include "support/per_link.h"
#include "support/xer_link.h"

namespace qorvun::test {
namespace {

const Type kNumber = integer().pointer().named("N");
const Type kMarked = sequence("M", {{"s", octets().flags(ZEQ_TYPE_REFERS_TO_INPUT)}});
const Type kWithAny = sequence("A", {{"v", any()}});

// Code 1 selects N, 2 selects M and 3 selects A. A code with no row, such as the 9 used below,
// does not fail by itself: the value then stays as octets. The object set is static, so it is
// built once, on the first call.
Type selected() {
    static const auto objects =
        object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}),
                   {"{code 1, type N}", "{code 2, type M}", "{code 3, type A}"}, true);
    return open_type().selected_by({objects, "type", "code", "code"});
}
Type in(const Type& type) {
    return sequence("R", {{"v", type}});
}
const Type kFirst = sequence("R", {{"code", integer()}, {"v", selected()}});
// The code follows the value here, so a decoder meets the open type before it knows which row
// applies. kFirst is the easy order.
const Type kLast = sequence("R", {{"v", selected().tagged(0)}, {"code", integer()}});

// Both give the result, or the number of the message.
struct Converter : TestWorld {
    // The type under test comes first in the list, since the conversions ask for PDU number 1.
    // DEFINITE lengths let the BER results be compared with fixed digits.
    Converter(const Type& pdu, uint32_t xml, uint32_t rules = ZEQ_BER)
        : TestWorld({pdu, kNumber, kMarked, kWithAny},
                    {.links = {Exer{}, zeqLinkBer, link_per, link_xer}, .relaySafe = true}),
          binary(rules) {
        (*this)->encodingFlags |= _XML_DECLARATION | COMPACT_XER_ENCODING | DEFINITE;
        (*this)->decodingFlags |= DONT_FREE_ENCODED;
        zeqSetXMLEncodingRules(*this, xml);
    }

    // A message begins with a letter and its number, as in "D0174E: ...", so five characters from
    // the second on give "0174E". The output starts out null and is filled by the library, so the
    // text is copied before the buffer is freed.
    std::string to_xml(const std::string& digits) {
        std::vector<uint8_t> octets = hex(digits);
        DataBuffer input{octets.size(), octets.data()}, output{};
        if (zeqBinary2XML(*this, 1, binary, &input, &output)) return message().substr(1, 5);
        const std::string document(static_cast<char*>(output.value), output.length);
        zeqFreeBuf(*this, output.value);
        return document;
    }

    // The document is taken by value because the input buffer needs a pointer to characters that
    // are not const.
    std::string to_binary(std::string document) {
        DataBuffer input{document.size(), document.data()}, output{};
        if (zeqXML2Binary(*this, 1, binary, &input, &output)) return message().substr(1, 5);
        const std::string digits = to_hex(output);
        zeqFreeBuf(*this, output.value);
        return digits;
    }

    uint32_t binary;
};

struct Conversion {
    Type type;
    std::string binary, document;
    uint32_t rules = ZEQ_BER;

    // Both directions must meet the same pair, so the binary form has to be exactly what the
    // encoder writes, and not just something that the decoder accepts.
    void expect_both_ways(uint32_t xml) const {
        Converter world(type, xml, rules);
        EXPECT_EQ(world.to_xml(binary), document) << xml;
        EXPECT_EQ(world.to_binary(document), binary) << xml;
    }
};

TEST(XmlConversion, TakesTheValueThatLiesBesideItsEncoding) {
    // In the first row code 1 picks N, so 02 01 05 becomes 5. In the second A0 05 wraps an M with
    // the octet 41, and the code 2 behind it says so.
    const Conversion cases[] = {
        {kFirst, "30 06 02 01 01 02 01 05", "<R><code>1</code><v><N>5</N></v></R>"},
        {kLast, "30 0A A0 05 30 03 04 01 41 02 01 02", "<R><v><M><s>41</s></M></v><code>2</code></R>"},
    };
    for (const uint32_t xml : {ZEQ_XER, ZEQ_CXER, ZEQ_EXER})
        for (const Conversion& c : cases) c.expect_both_ways(xml);
}

TEST(XmlConversion, WhatStaysEncodedTravelsAsDigits) {
    const Conversion cases[] = {
        {kFirst, "30 06 02 01 09 02 01 05", "<R><code>9</code><v>020105</v></R>"},
        {kLast, "30 0A A0 05 30 03 02 01 05 02 01 03", "<R><v><A><v>020105</v></A></v><code>3</code></R>"},
        {in(any()), "30 06 30 80 05 00 00 00", "<R><v>308005000000</v></R>"},
        {in(containing(kWithAny)), "30 06 04 04 30 02 05 00", "<R><v><A><v>0500</v></A></v></R>"},
        // The octets spell <a/>.
        {in(open_type()), "04 3C 61 2F 3E", "<R><v>3C612F3E</v></R>", ZEQ_PER_ALIGNED},
    };
    // CXER gives an error where the other two rules write digits, so it is tried in one direction
    // only.
    for (const Conversion& c : cases) {
        c.expect_both_ways(ZEQ_XER);
        c.expect_both_ways(ZEQ_EXER);
        EXPECT_EQ(Converter(c.type, ZEQ_CXER, c.rules).to_xml(c.binary), "0037E");
    }
    // The octets 02 01 05 are AgEF in Base64, which takes the place of the digits 020105.
    for (const Type& type : {any().base64(), open_type().base64()})
        Conversion{in(type), "30 03 02 01 05", "<R><v>AgEF</v></R>"}.expect_both_ways(ZEQ_EXER);
    EXPECT_EQ(Converter(in(any().untagged()), ZEQ_EXER).to_xml("30 03 02 01 05"), "0037E");
}

TEST(XmlConversion, RefusesWhatHasNoFormOnTheOtherSide) {
    // The first value has an unknown 05 00 behind its integer, the second is an alternative that
    // the choice does not list, and the third leaves its decoding to the caller. Each must fail in
    // both directions.
    const Type growing = in(integer()).extensible(), deferring = in(fixed_open_type(kNumber));
    const Type either = choice("R", {{"v", integer()}}).extensible();
    for (const uint32_t xml : {ZEQ_XER, ZEQ_CXER, ZEQ_EXER}) {
        for (const Conversion& c : {Conversion{growing, "30 05 02 01 01 05 00", "<R><v>1</v><x>5</x></R>"},
                                    Conversion{either, "05 00", "<R><x/></R>"},
                                    Conversion{deferring, "30 03 02 01 05", "<R><v>5</v></R>"}}) {
            Converter world(c.type, xml);
            EXPECT_EQ(world.to_xml(c.binary), "0037E") << c.document;
            EXPECT_EQ(world.to_binary(c.document), "0037E") << c.document;
        }
        // Under PER, where any octets would do.
        for (const auto& [type, document] : {std::pair{kFirst, "<R><code>9</code><v><N>5</N></v></R>"},
                                             {kLast, "<R><v><N>5</N></v><code>9</code></R>"},
                                             {kLast, "<R><v><A><v><a/></v></A></v><code>3</code></R>"},
                                             {in(any()), "<R><v><a/></v></R>"}})
            EXPECT_EQ(Converter(type, xml, ZEQ_PER_ALIGNED).to_binary(document), "0037E") << document;

        Converter keeping(in(containing(kNumber)), xml);
        keeping->internalFlags |= 0x20;  // contained values are not decoded
        EXPECT_EQ(keeping.to_binary("<R><v><N>5</N></v></R>"), "0037E");
        // The octet string 04 03 holds 02 01 05. As it was left undecoded, XER and EXER show these
        // octets as digits, and CXER refuses them.
        EXPECT_EQ(keeping.to_xml("30 05 04 03 02 01 05"), xml == ZEQ_CXER ? "0037E" : "<R><v>020105</v></R>");
    }
}

// Their values would lie behind a pointer.
TEST(XmlConversion, RefusesOpenTypesWithoutContents) {
    // A0 00 is a tag with nothing inside, so there is no value to convert. Which number comes
    // first differs by rule for the fixed open type.
    for (const uint32_t xml : {ZEQ_XER, ZEQ_CXER, ZEQ_EXER}) {
        EXPECT_EQ(Converter(kLast, xml).to_xml("30 05 A0 00 02 01 01"), "0090E");
        EXPECT_EQ(Converter(in(fixed_open_type(kNumber).tagged(0)), xml).to_xml("30 02 A0 00"),
                  xml == ZEQ_EXER ? "0090E" : "0143E");
    }
}

TEST(XmlConversion, DigitsBringNoComponentIntoBer) {
    Converter world(sequence("R", {{"v", any()}, {"admin", boolean(), optional}}), ZEQ_XER);
    // Digits must be one complete BER value. The first text is the integer 02 01 05 followed by 01
    // 01 FF, which a receiver would take for admin. The others lack their contents or their end,
    // have two octets too many, are a bare end mark, or give a primitive tag an indefinite length.
    for (const std::string digits : {"0201050101FF", "0403", "3080", "30800000 0000", "0000", "0480 0000"})
        EXPECT_EQ(world.to_binary("<R><v>" + digits + "</v></R>"), "0037E") << digits;
}

TEST(XmlConversion, ALongerBitmapAloneIsNoExtension) {
    // The first bit of 80 announces extensions and 01 01 is the integer 1. The last octet then
    // gives a bitmap of one bit, which is zero, so no addition is there and nothing is lost.
    EXPECT_EQ(Converter(in(integer()).extensible(), ZEQ_XER, ZEQ_PER_ALIGNED).to_xml("80 01 01 00"),
              "<R><v>1</v></R>");
}

TEST(XmlConversion, ContentsWithRulesOfTheirOwnKeepTheirText) {
    const std::string contents = "<A><v><a/></v></A>";
    // The contents have 18 octets, hence 04 12, and with these two octets in front the sequence
    // has 20, hence 30 14.
    const std::string ber =
        "30 14 04 12 " + to_hex({reinterpret_cast<const uint8_t*>(contents.data()), contents.size()});
    // Leaving out the first quote and taking two digits for each octet strips the value notation
    // down to bare digits.
    const std::string document = "<R><v>" + octets_of(contents).substr(1, 2 * contents.size()) + "</v></R>";
    for (const uint32_t xml : {ZEQ_XER, ZEQ_EXER})
        Conversion{in(containing(kWithAny, xml)), ber, document}.expect_both_ways(xml);
}

}  // namespace
}  // namespace qorvun::test
