// What a decoder has kept as an encoding, sent on under another rule.
#include <gtest/gtest.h>

#include "qorvun.h"
#include "support/floating_point_traps.h"
#include "support/oer_link.h"
#include "support/per_link.h"
#include "support/test_world.h"
#include "support/xer_link.h"

namespace qorvun::test {
namespace {

const Type kRights = sequence("Rights", {{"n", integer()}});
// Under BER a TRUE of this type is 81 01 FF: context tag 1, length 1, contents FF. The messages
// below carry these octets where they mean something else, so that copying them bare into a BER
// encoding would make an `admin` of them.
const Type kAdmin = boolean().implicit(1);
const Type kEither = choice("Either", {{"n", integer().implicit(0)}, {"z", null().implicit(2)}});

struct Message {
    uint32_t rules;
    const char* octets;
};

// A stranger forges no component: what comes from each message is refused under the other rules, or arrives
// without `admin`.
void expect_no_admin(const Type& type, std::initializer_list<Message> messages,
                     std::initializer_list<uint32_t> others = {ZEQ_BER, ZEQ_DER}) {
    // kRights and kEither come along whichever type is tested, as some have fixed open types of
    // them. A fatal assertion below leaves just this function, so later calls in the same test
    // still run.
    TestWorld world({type, kRights, kEither},
                    {.links = {link_per, link_oer, link_xer, zeqLinkBer, zeqLinkDer}, .relaySafe = true});
    for (const Message& message : messages)
        for (const uint32_t rules : others) {
            world.use(message.rules);
            const std::string value = world.decode(type, message.octets);
            // The code is looked at before the text, since a failed decode() gives back a message,
            // and one that names a field could hold "admin" too.
            ASSERT_EQ(world.code(), 0) << value;
            ASSERT_EQ(value.find("admin"), value.npos) << value;
            world.use(rules);
            const std::string sent = world.encode(type, value);
            // A refusal passes. What does get encoded must decode again under the same rules, so
            // an encoding that can't be read fails the test as well.
            if (world.code()) continue;
            const std::string arrived = world.decode(type, sent);
            EXPECT_EQ(world.code(), 0) << value << "\n" << sent << "\n" << arrived;
            EXPECT_EQ(arrived.find("admin"), arrived.npos) << value << "\n" << sent << "\n" << arrived;
        }
}

TEST(Gateway, AnUnknownAdditionIsNoComponent) {
    // In the OER message 80 says that additions follow and `admin` is absent, 02 07 80 is a bitmap
    // with one bit in use and set, and 03 is the length of the unknown addition. Put bare into a
    // BER sequence, that addition would be `admin`.
    expect_no_admin(sequence("R", {{"admin", kAdmin, optional}}).extensible(),
                    {{ZEQ_PER_ALIGNED, "80 80 03 81 01 FF"}, {ZEQ_OER, "80 02 07 80 03 81 01 FF"}});
}

// Each rule tells alternatives apart in its own way: by a tag, its octets, or a number.
TEST(Gateway, AnUnknownAlternativeIsNoOther) {
    const Type plain = choice("R", {{"n", integer().implicit(0)}, {"admin", kAdmin}}).extensible();
    // Under PER the first bit of 80 marks an addition and the other seven give it number 0, though
    // R knows no additions. Under OER 82 is tag 2, which R lacks. Length 3 and the octets of an
    // `admin` follow in both.
    expect_no_admin(plain, {{ZEQ_PER_ALIGNED, "80 03 81 01 FF"}, {ZEQ_OER, "82 03 81 01 FF"}});
    const Type inner = choice("", {{"n", integer().implicit(0)}}).extensible();
    const Type outer = choice("R", {{"admin", kAdmin}, {"other", inner}});
    expect_no_admin(outer, {{ZEQ_PER_ALIGNED, "C0 00 03 81 01 FF"}});
    expect_no_admin(outer, {{ZEQ_PER_ALIGNED, "E0 01 81 01 FF"}}, {ZEQ_OER});
    // PER numbers the additions x, y and admin as 0, 1 and 2, while the BER message starts with
    // 02, the tag of an INTEGER, which no alternative has. That octet must not pass for the number
    // of `admin`.
    const Type later = choice("R", {{"n", integer().implicit(0)},
                                    {"x", null().implicit(2), addition},
                                    {"y", null().implicit(3), addition},
                                    {"admin", octets().implicit(1), addition}});
    expect_no_admin(later, {{ZEQ_BER, "02 01 FF"}}, {ZEQ_PER_ALIGNED});
}

TEST(Gateway, AnOpenTypeKeepsItsOctetsTogether) {
    // In both messages `v` holds five octets: 05 00, which is a NULL, and then 81 01 FF. Copied
    // into BER they would be two values, `v` and an `admin` behind it.
    for (const Type& open : {open_type(), any()})
        expect_no_admin(sequence("R", {{"v", open}, {"admin", kAdmin, optional}}),
                        {{ZEQ_XER, "<R><v>05008101FF</v></R>"}, {ZEQ_OER, "00 05 05 00 81 01 FF"}});
}

// Their tags alone tell deferred components.
TEST(Gateway, ADeferredComponentIsNoOther) {
    // The first octet, 80, marks `rights` as present and `admin` as absent. A BER decoder expects
    // 30 for a Rights; on 81 it would skip the optional component and find `admin`.
    expect_no_admin(
        sequence("R", {{"rights", fixed_open_type(kRights), optional}, {"admin", kAdmin, optional}}),
        {{ZEQ_OER, "80 03 81 01 FF"}});
    expect_no_admin(sequence("R", {{"admin", kAdmin, optional}, {"either", fixed_open_type(kEither)}}),
                    {{ZEQ_OER, "00 03 81 01 FF"}});
}

// Under BER a stored piece is one value that a decoder finds in the same place.
TEST(Gateway, BerSendsStoredPiecesOnlyWhereTheyAreFound) {
    // If `a` is absent, a `v` with tag 1 is the first thing a decoder meets and would be taken for
    // `a`. With `a` in front the same octets are read as `v`.
    const Type behind = sequence("Behind", {{"a", kAdmin, optional}, {"v", any()}});
    // An unknown piece 81 01 FF in first place would be read as `x`, which has tag 1; behind 89 01
    // 05 it comes back as a second unknown one. '8901058101FF' is two values in one piece, though
    // `bits` announces one.
    const Type newer = sequence("Newer", {{"x", kAdmin, optional, addition}});
    const Type number = integer().named("N");
    // The explicit tag goes around a whole Number, so the stored tag has to be 02, and 04 is
    // refused. The implicit tag of `replaced` takes the place of that 02 instead.
    const Type wrapped = sequence("Wrapped", {{"n", fixed_open_type(number).tagged(2)}});
    const Type replaced = sequence("Replaced", {{"n", fixed_open_type(number).implicit(2)}});
    TestWorld world({behind, newer, wrapped, replaced, number}, {.links = {zeqLinkBer}, .relaySafe = true});
    struct Case {
        const Type& type;
        const char* value;
        bool isSent;
    };
    for (const Case& c :
         {Case{behind, "{a TRUE, v '8101FF'H}", true},
          {behind, "{v '8101FF'H}", false},
          {newer, "{unknown {bits '1'B, encodings {'890105'H}}}", true},
          {newer, "{unknown {bits '1'B, encodings {'8901058101FF'H}}}", false},
          {newer, "{unknown {bits '1'B, encodings {'8101FF'H}}}", false},
          {newer, "{unknown {bits '11'B, encodings {'890105'H, '8101FF'H}}}", true},  // as it decodes, too
          {wrapped, "{n '020105'H}", true},
          {wrapped, "{n '040105'H}", false},
          {replaced, "{n '020105'H}", true},
          {replaced, "{n '0201058101FF'H}", false}}) {
        const std::string sent = world.encode(c.type, c.value);
        if (c.isSent)
            EXPECT_EQ(world.decode(c.type, sent), c.value) << sent;
        else
            EXPECT_EQ(sent.substr(0, 6), "E0037E") << c.value;
    }
}

// X.691 11.1.3: an encoding of no bits is one octet.
TEST(Gateway, AnEmptyAdditionArrivesUnderPer) {
    const Type type = sequence("R", {{"n", integer()}}).extensible();
    TestWorld world({type}, {.links = {link_per, link_oer}, .relaySafe = true});
    world.use(ZEQ_OER);
    // The last 00 is the length of an addition without octets. PER has no open type that short, so
    // the empty encoding becomes '00' on its way.
    const std::string value = world.decode(type, "80 01 05 02 07 80 00");  // a NULL
    world.use(ZEQ_PER_ALIGNED);
    EXPECT_EQ(world.decode(type, world.encode(type, value)), "{n 5, unknown {bits '1'B, encodings {'00'H}}}");
}

// OER stores the octets as they come, and whoever computes with a signalling NaN is trapped.
TEST(Gateway, ASignallingNaNIsANaNForEveryone) {
    const auto ieee = [](const Type& type, uint64_t octets) { return type.count(octets << 16); };
    for (const Type& type : {ieee(real().width(4), 4).where(is::value("NOT-A-NUMBER")), ieee(real(), 8),
                             ieee(real(Store::Mixed), 8)}) {
        TestWorld world({type}, {.links = {zeqLinkBer, zeqLinkBerReal, zeqLinkCmpValue, zeqLinkConstraint,
                                           link_oer, link_xer}});
        world.use(ZEQ_OER);
        // An exponent of all ones and a fraction that isn't zero make a NaN; the clear top bit of
        // the fraction makes it a signalling one, in four octets as in eight.
        std::vector<uint8_t> octets = hex(type.spec().width == 4 ? "7F 80 00 01" : "7F F0 00 00 00 00 00 01");
        DataBuffer input{octets.size(), octets.data()};
        int pdunum = 1;
        void* value = nullptr;
        const FloatingPointTraps traps;
        ASSERT_EQ(zeqDecode(world, &pdunum, &input, &value), 0) << world.message();
        // In floating-point arithmetic a NaN isn't equal even to itself, so a plain comparison of
        // the two numbers would not give 0.
        EXPECT_EQ(zeqCmpValue(world, 1, value, value), 0);
        EXPECT_EQ(zeqCheckConstraints(world, 1, value), 0);
        for (const auto& [rules, expected] :
             {std::pair(ZEQ_BER, "09 01 42"), {ZEQ_CXER, "<REAL><NOT-A-NUMBER/></REAL>"}}) {
            world.use(rules);
            DataBuffer output{};
            ASSERT_EQ(zeqEncode(world, 1, value, &output), 0) << world.message();
            EXPECT_EQ(world.notation_of({static_cast<uint8_t*>(output.value), output.length}), expected);
            zeqFreeBuf(world, output.value);
        }
        world.release(type, value);
    }
}

// As a blank between the tags it would be nothing.
TEST(Gateway, WhiteSpaceIsWrittenAsDigits) {
    const Type type = sequence("R", {{"v", open_type()}});
    TestWorld world({type}, {.links = {Exer{}, link_xer}});
    world->encodingFlags |= ZEQ_CHECK_STORED_XML;
    for (const uint32_t rules : {ZEQ_XER, ZEQ_EXER}) {
        world.use(rules);
        EXPECT_EQ(world.decode(type, world.encode(type, "{v '20'H}")), "{v '20'H}");
    }
}

// The encoding in which it came is gone by then, though its value still refers to the input.
TEST(Gateway, AnOpenTypeThatWaitedIsEncodedAnew) {
    const Type text = octets().flags(ZEQ_TYPE_REFERS_TO_INPUT).named("Text");
    const Type element = sequence("Element", {{"x", any().flags(ZEQ_TYPE_REFERS_TO_INPUT)}});
    const auto objects = object_set(object_class({{"code", integer(), unique}, {"type", type_field()}}),
                                    {"{code 1, type Text}", "{code 2, type Element}"});
    const Type type = sequence(
        "R", {{"v", open_type().selected_by({objects, "type", "code", "code"})}, {"code", integer()}});
    TestWorld world({type, text, element}, {.links = {link_per, link_oer, link_xer, zeqLinkBer}});
    world->encodingFlags |= AUTOMATIC_ENCDEC;
    world->decodingFlags |= AUTOMATIC_ENCDEC;

    struct Case {
        uint32_t rules;
        std::string message;
        const char* value;
    };
    // `code` comes last in both messages, so the type of `v` isn't known when `v` is read.
    // 3C712F3E is the text <q/>.
    for (const Case& c : {Case{ZEQ_BER,
                               {"\x30\x09\x04\x04\x01\x02\x03\x04\x02\x01\x01", 11},
                               "{v Text : '01020304'H, code 1}"},
                          Case{ZEQ_XER, "<R><v><Element><x><q/></x></Element></v><code>2</code></R>",
                               "{v Element : {x '3C712F3E'H}, code 2}"}})
        for (const uint32_t rules : {ZEQ_PER_ALIGNED, ZEQ_OER}) {
            world.use(c.rules);
            // The input points into c.message, which lasts for the whole loop. It has to outlive
            // the value, which may still refer to it while it is encoded below.
            DataBuffer input = {c.message.size(), const_cast<char*>(c.message.data())};
            int pdu = world.pdu(type);
            void* value = nullptr;
            ASSERT_EQ(zeqDecode(world, &pdu, &input, &value), 0) << world.message();
            world.use(rules);
            DataBuffer output = {};
            ASSERT_EQ(zeqEncode(world, pdu, value, &output), 0) << world.message();
            EXPECT_EQ(world.decode(type, to_hex({static_cast<uint8_t*>(output.value), output.length})),
                      c.value);
            zeqFreeBuf(world, output.value);
            world.use(c.rules);
            zeqFreePDU(world, pdu, value);
        }
}

}  // namespace
}  // namespace qorvun::test
