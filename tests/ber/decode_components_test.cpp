// SEQUENCE, SET, CHOICE, SET OF and SEQUENCE OF: which component a value belongs to, and where each level
// ends.
#include "ber/decode_cases.h"

namespace qorvun::test {
namespace {

TEST(BerDecodeComponents, Sequence) {
    const Type rec = sequence("Rec", {{"a", integer()}, {"b", integer(), optional}, {"c", boolean()}});
    // When both are omitted, a stays out of the text, while b, which is behind a pointer, comes
    // back with its default '41'H.
    const Type defaults = sequence(
        "Rec",
        {{"a", integer(), default_("7")}, {"b", octets().pointer(), default_("'41'H")}, {"c", boolean()}});
    const Type twoDue = sequence("Rec", {{"a", integer(), optional}, {"b", boolean()}, {"c", integer()}});
    // a and b have the same tag, so their order decides: the second 02 is b. 10 is the tag of
    // SEQUENCE without the constructed bit, and 31 is that of SET; they are refused with different
    // messages.
    expect_decoded({
        {rec, "30 06 02 01 05 01 01 FF", "{a 5, c TRUE}"},
        {rec, "30 80 02 01 05 02 01 06 01 01 FF 00 00", "{a 5, b 6, c TRUE}"},
        {rec, "30 03 02 01 05", "D0049E: Field omitted: \"c\""},
        {rec, "30 09 02 01 05 01 01 FF 02 01 05", "D0047E: Tag not recognized: [UNIVERSAL 2]"},
        {rec, "30 03 01 01 FF",
         "D0033E: Tag mismatch or tag not expected: [UNIVERSAL 1] (expected tag [UNIVERSAL 2]); check field "
         "'a' (type: INTEGER)"},
        {rec, "10 03 02 01 05", "D0052S"},
        {rec, "31 03 02 01 05",
         "D0034E: PDU number and input tags do not match: [UNIVERSAL 17] (expected tag [UNIVERSAL 16])"},
        {defaults, "30 03 01 01 FF", "{b '41'H, c TRUE}"},
        {twoDue, "30 06 01 01 FF 02 01 05", "{b TRUE, c 5}"},
    });
}

// A definite length ends exactly, an indefinite one with its own end-of-contents octets.
TEST(BerDecodeComponents, EachLevelClosesItself) {
    const Type inner = choice("C", {{"i", integer()}});
    // In 30 07 A0 05 the explicit tag claims five octets and the CHOICE uses three. The NULL left
    // over is still inside the tag and may not be taken for n.
    const Type explicitChoice = sequence("Rec", {{"a", inner.tagged(0)}, {"n", null(), optional}});
    // The inner 30 04 has a definite length, so the 00 00 behind its NULL closes nothing and is
    // refused with D0058E.
    const Type wrapped = sequence("Rec", {{"n", null()}}).tagged(1);
    const Type number = integer().tagged(1);
    // In 30 08 30 06 both integers lie in the inner level, so the second is an unknown tag there,
    // though b would take it outside. In the last case the inner level ends after 02 02 05, in the
    // middle of an integer of two octets.
    const Type nested =
        sequence("Rec", {{"a", sequence("In", {{"i", integer()}})}, {"b", integer(), optional}});
    expect_decoded({
        {explicitChoice, "30 05 A0 03 02 01 05", "{a i : 5}"},
        {explicitChoice, "30 05 80 03 02 01 05", "D0052S"},
        {explicitChoice, "30 07 A0 05 02 01 05 05 00", "D0031S"},
        {wrapped, "A1 80 30 04 05 00 00 00 00 00", "D0058E"},
        {number, "A1 80 02 01 05 00 00", "5"},
        {number, "A1 03 02 01 05", "5"},
        {number, "A1 04 02 01 05", "D0031S"},
        {number, "A1 80 02 01 05 02 01 05 00 00", "D0050S"},
        {number, "81 01 05", "D0052S"},
        {nested, "30 08 30 06 02 01 05 02 01 06", "D0047E"},
        {nested, "30 80 30 80 02 01 05 00 00 00 00", "{a {i 5}}"},
        {nested, "30 80 30 80 02 01 05 00 01 00 00", "D0028E"},
        {nested, "30 05 30 04 02 01 05",
         "D0122S: End of input reached before PDU was fully decoded; additional bytes expected: 3"},
        {nested, "30 07 30 04 02 01 05", "D0081S"},
        {nested, "30 08 30 03 02 02 05 06 02 01", "D0031S"},
    });
}

TEST(BerDecodeComponents, Extensions) {
    // Unknown encodings are passed over behind a but not before it. BF 2A 80 30 80 is skipped with
    // both of its end-of-contents pairs, so neither closes the record. With the strict flag the
    // unknown tag is refused.
    const Type open = sequence("Rec", {{"a", integer()},
                                       {"x", boolean(), addition, optional},
                                       {"y", octets(), addition, optional}})
                          .extensible();
    // The group may be missing as a whole, but x without y is refused, whether the record ends
    // there or z follows.
    const Type grouped = sequence("Rec", {{"a", integer()},
                                          {"x", integer(), in_group(1)},
                                          {"y", boolean(), in_group(1)},
                                          {"z", octets(), addition, optional}})
                             .extensible();
    // b belongs to the root and comes after the additions, so passing over the unknown 80 01 00
    // must not end the search for b.
    const Type withRoot =
        sequence("Rec", {{"a", integer(), optional}, {"x", octets(), addition, optional}, {"b", boolean()}})
            .extensible();
    const Type behindAny = sequence("Rec", {{"a", any()}}).extensible();
    expect_decoded({
        {open, "30 06 02 01 05 01 01 FF", "{a 5, x TRUE}"},
        {open, "30 0A 02 01 05 80 01 00 04 02 41 42", "{a 5, y '4142'H}"},
        {open, "30 80 02 01 05 BF 2A 80 30 80 00 00 00 00 04 01 41 00 00", "{a 5, y '41'H}"},
        {open, "30 08 80 01 00 02 01 05", "D0033E"},
        {open, "30 06 02 01 05 80 01 00", "D0047E", ZEQ_BER, OLD_STRICT_ENCODING_DECODING_RULES},
        {grouped, "30 03 02 01 05", "{a 5}"},
        {grouped, "30 06 02 01 05 02 01 06",
         "D0095E: Mandatory field is not present in extension group: \"y\""},
        {grouped, "30 09 02 01 05 02 01 06 04 01 41", "D0095E"},
        {withRoot, "30 09 02 01 05 80 01 00 01 01 FF", "{a 5, b TRUE}"},
        {behindAny, "30 06 02 01 05 80 01 00", "{a '020105'H}"},
    });
}

TEST(BerDecodeComponents, Sets) {
    // A c that is not sent stays out of the text. The text lists c, a, b by rising tag (1, 2, 4),
    // which is neither the stated nor the received order.
    const Type rec =
        set("Rec", {{"a", integer()}, {"b", octets(), optional}, {"c", boolean(), default_("TRUE")}});
    // Neither addition is optional, yet a alone is accepted, as an older peer would send it. Once
    // y or the unknown 85 shows that the peer is newer, the lack of x is an error.
    const Type open =
        set("Rec", {{"a", integer()}, {"x", boolean(), addition}, {"y", null(), addition}}).extensible();
    expect_decoded({
        {rec, "31 06 02 01 05 04 01 41", "{a 5, b '41'H}"},
        {rec, "31 09 01 01 00 04 01 41 02 01 05", "{c FALSE, a 5, b '41'H}"},
        {rec, "31 06 02 01 05 02 01 05", "D0048E: Field repeated: \"a\""},
        {rec, "31 03 04 01 41", "D0049E: Field omitted: \"a\""},
        {rec, "31 05 02 01 05 05 00", "D0047E"},
        {open, "31 05 02 01 05 05 00", "D0088E: Mandatory extension field is not present: \"x\""},
        {open, "31 05 02 01 05 85 00", "D0088E: Mandatory extension field is not present: \"x\""},
        {open, "31 03 02 01 05", "{a 5}"},
        {set("Rec", {{"a", integer()}}).extensible(), "31 05 02 01 05 85 00", "{a 5}", ZEQ_BER,
         OLD_STRICT_ENCODING_DECODING_RULES},
    });
}

TEST(BerDecodeComponents, Choices) {
    const Type open = choice("C", {{"z", null().implicit(0)}}).extensible();
    const Type holder = sequence("Rec", {{"i", integer()}, {"c", open}, {"b", boolean()}});
    // 01 is the tag of b, so c is absent. 81 belongs to nobody and is taken for a new alternative
    // of c, shown as NONE.
    const Type mayLack =
        sequence("Rec", {{"i", integer(), optional}, {"c", open, optional}, {"b", boolean()}});
    // The inner CHOICE has no tag of its own, so 05 is looked up among its alternatives and
    // selects in, then n.
    const Type closed =
        choice("C", {{"i", integer()}, {"in", choice("D", {{"b", boolean()}, {"n", null()}})}});
    expect_decoded({
        {closed, "05 00", "in : n : NULL"},
        {closed, "04 00", "D0047E: Tag not recognized: [UNIVERSAL 4]"},
        {holder, "30 08 02 01 05 80 00 01 01 FF", "{i 5, c z : NULL, b TRUE}"},
        {holder, "30 09 02 01 05 81 01 00 01 01 FF",
         "{i 5, c NONE, b TRUE}"},  // an alternative of a later version
        {mayLack, "30 03 01 01 FF", "{b TRUE}"},
        {mayLack, "30 06 81 01 00 01 01 FF", "{c NONE, b TRUE}"},
    });
}

// Large types are searched in another way; tags need no order.
TEST(BerDecodeComponents, ManyComponents) {
    constexpr int kMany = 30;
    std::vector<Member> members;
    // 7 and 30 have no common factor, so each tag from 0 to 29 occurs once, out of order: m1 gets
    // 7, m4 gets 28, m5 gets 5.
    const auto tag_of = [](int i) { return 7 * i % kMany; };
    for (int i = 0; i < kMany; ++i)
        members.emplace_back("m" + std::to_string(i), integer().implicit(tag_of(i)));
    // This has to come before the next two members are added: the length octet and the text of the
    // SET below count on exactly thirty components.
    const Type all = set("All", members).in_stated_order();
    members.emplace_back("in", choice("In", {{"b", boolean()}, {"n", null()}}));
    members.emplace_back("other", any());
    const Type one = choice("One", members);
    TestWorld world({all, one}, {.links = kBerLinks});

    std::vector<uint8_t> backwards = {0x31, 3 * kMany};
    std::string value = "}";
    // Counting down puts m29 first in the encoding, while adding to the front of value leaves the
    // text in stated order. Each pass also decodes the same three octets alone, as an alternative
    // of one.
    for (int i = kMany; i-- > 0;) {
        const uint8_t tag = 0x80 | tag_of(i), number = static_cast<uint8_t>(i);
        const std::string member = 'm' + std::to_string(i) + ' ';
        EXPECT_EQ(world.decode(one, to_hex(std::vector<uint8_t>{tag, 1, number})),
                  member + ": " + std::to_string(i));
        backwards.insert(backwards.end(), {tag, 1, number});
        value = (i ? ", " : "{") + member + std::to_string(i) + value;
    }
    EXPECT_EQ(world.decode(all, to_hex(backwards)), value);
    EXPECT_EQ(world.decode(one, "05 00"), "in : n : NULL");
    EXPECT_EQ(world.decode(one, "04 01 41"), "other : '040141'H");
}

TEST(BerDecodeComponents, ASetHasMoreComponentsThanAWordHasBits) {
    // From 31 on, a tag needs 9F and further octets; the highest here, 31 + 69 = 100, is below 128
    // and needs just one.
    constexpr uint8_t kMany = 70, kFirstTag = 31;
    std::vector<Member> members;
    std::string value, others;  // all but the last component, backwards
    const auto encoding_of = [](uint8_t i) {
        return ' ' + to_hex(std::vector<uint8_t>{0x9F, static_cast<uint8_t>(kFirstTag + i), 1, i});
    };
    for (uint8_t i = 0; i < kMany; ++i) {
        members.emplace_back("m" + std::to_string(i), integer().implicit(kFirstTag + i));
        value += (i ? ", " : "{") + members.back().name + ' ' + std::to_string(i);
        if (i != kMany - 1) others = encoding_of(i) + others;
    }
    const Type all = set("All", members);
    const std::string last = encoding_of(kMany - 1);
    // The indefinite length stays right whether m69 is absent, present or doubled.
    const auto with = [&](const std::string& more) { return "31 80" + more + others + " 00 00"; };
    // A mark kept modulo 64 would confuse m69 with m5, and neither its omission nor its repetition
    // would be told correctly. The temporaries behind c_str() live until the end of this
    // statement, which covers the whole call.
    expect_decoded({
        {all, with(last).c_str(), (value + "}").c_str()},
        {all, with("").c_str(), "D0049E: Field omitted: \"m69\""},
        {all, with(last + last).c_str(), "D0048E: Field repeated: \"m69\""},
    });
}

TEST(BerDecodeComponents, Elements) {
    const Type numbers = sequence_of(integer());
    for (const Type& form : every_form(numbers))
        expect_decoded({
            {form, "30 09 02 01 01 02 01 02 02 01 03", "{1, 2, 3}"},
            {form, "30 80 02 01 01 02 01 02 00 00", "{1, 2}"},
            {form, "30 00", "{}"},
            {form, "30 05 02 01 01 05 00", "D0033E"},
            {form, "30 05 02 01 01 02 84", "D0122S"},
            {form, "30 04 02 01 01 02", "D0122S"},
        });
    const Type few = sequence_of(octets()).size(1, 2),
               inPlace = sequence_of(octets(), Store::Inline).size(0, 2);
    // The component after shows whether a third element has spilled over the list in front of it.
    const auto in_place = [](const Type& type) {
        return sequence("Rec", {{"s", type}, {"after", integer()}});
    };
    const char* three = "30 09 04 01 01 04 01 02 04 01 03";
    // The allocated list takes three elements when its size is extensible or unchecked. The one
    // inside the record has room for two: NOCONSTRAIN does not help it, and the extensible form
    // drops '03'H but still reads 7 behind it.
    expect_decoded({
        {few, three, "D0063S: Size constraint violated, length of value = 3"},
        {few.extensible(), three, "{'01'H, '02'H, '03'H}"},
        {few, three, "{'01'H, '02'H, '03'H}", ZEQ_BER, NOCONSTRAIN},
        {in_place(inPlace), "30 0E 30 09 04 01 01 04 01 02 04 01 03 02 01 07", "D0063S", ZEQ_BER,
         NOCONSTRAIN},
        {in_place(inPlace.extensible()), "30 0E 30 09 04 01 01 04 01 02 04 01 03 02 01 07",
         "{s {'01'H, '02'H}, after 7}"},
    });
    // Arrays grow while an indefinite length hides how many elements there are.
    std::string many = "30 80", value = "{";
    for (int i = 0; i < 100; ++i) {
        many += " 30 80 02 01 05 00 00";
        value += i ? ", {a 5}" : "{a 5}";
    }
    many += " 00 00";
    value += "}";
    // Both ways of storing the list must give the same text.
    const Type records = sequence_of(sequence("Rec", {{"a", integer()}}));
    expect_decoded({{records, many.c_str(), value.c_str()},
                    {records.stored(Store::Inline), many.c_str(), value.c_str()}});
}

}  // namespace
}  // namespace qorvun::test
