// Strings: segments, sizes, and what each stored form makes of them.
#include "ber/decode_cases.h"

namespace qorvun::test {
namespace {

// Decodes BER strings written as hex and compares the printed value, or the code that opens an
// error message, with a table. A row given to expect_decoded may add encoding rules and flags. Two
// tests use a TestWorld directly, because they look at what a printed value hides: how a linked
// string is cut into nodes, and how many allocations a value costs.
TEST(BerDecodeStrings, EveryFormHoldsTheSameValue) {
    // The contents 04 A1 3B announce 4 unused bits, so 16 - 4 = 12 bits remain, and the final
    // nibble B is dropped although it is not zero.
    const struct {
        Type type;
        const char* encoding;
        const char* value;
    } cases[] = {
        {bits().size(12), "03 03 04 A1 3B", "'101000010011'B"},
        {bits().size(0, 64), "03 03 04 A1 3B", "'101000010011'B"},
        {octets().size(5), "04 05 4A 6F 6E 65 73", "'4A6F6E6573'H"},
        {octets().size(0, 8), "04 05 4A 6F 6E 65 73", "'4A6F6E6573'H"},
        {visible().size(5), "1A 05 4A 6F 6E 65 73", "\"Jones\""},
        {visible().size(0, 8), "1A 05 4A 6F 6E 65 73", "\"Jones\""},
        {utf8().size(0, 8), "0C 04 4A C3 A9 21", "\"J\xC3\xA9!\""},
    };
    for (const auto& c : cases)
        for (const Type& form : every_form(c.type)) {
            expect_decoded({{form, c.encoding, c.value}});
            // In a record, what stands in place must leave its neighbour alone.
            const Type rec = sequence("Rec", {{"s", form}, {"after", integer()}});
            const std::string octets = std::string(c.encoding) + " 02 01 07";
            // One short-form length octet is written, so both fields together must stay below 128
            // octets. For "Jones" they take 7 + 3 = 10, which gives 0A.
            const std::string size = to_hex(std::vector{static_cast<uint8_t>(hex(octets).size())});
            const std::string value = "{s " + std::string(c.value) + ", after 7}";
            expect_decoded({{rec, ("30 " + size + " " + octets).c_str(), value.c_str()}});
        }
}

// X.690 8.6.4.2, 8.7.3.2, 8.21
TEST(BerDecodeStrings, Segments) {
    const Type text = visible(), eleven = octets();
    // In the first bit string, 16 bits and 32 - 4 = 28 bits join to 44; unused bits are accepted
    // there because they end the last segment. A bit string segment needs its unused-bits octet,
    // so 03 00 is refused here though it passes as a whole value in Contents. UTF-8 is judged
    // across segments: C3 and A9 join to one character, while C3 followed by 41 fails.
    expect_decoded({
        {octets(), "24 09 04 03 4A 6F 6E 04 02 65 73", "'4A6F6E6573'H"},
        {text, "3A 09 04 03 4A 6F 6E 04 02 65 73", "\"Jones\""},
        {bits(), "23 80 03 03 00 0A 3B 03 05 04 5F 29 1C D0 00 00",
         "'00001010001110110101111100101001000111001101'B"},
        {octets(), "24 80 24 80 04 01 41 00 00 24 03 04 01 42 00 00", "'4142'H"},
        {octets(), "24 00", "''H"},
        {octets(Store::Linked), "24 09 04 03 4A 6F 6E 04 02 65 73", "'4A6F6E6573'H"},
        {octets(Store::Linked), "24 80 24 06 04 01 4A 04 01 6F 04 01 6E 00 00", "'4A6F6E'H"},
        {bits(Store::DoublyLinkedInline), "23 80 03 03 00 0A 3B 03 02 04 50 00 00",
         "'00001010001110110101'B"},
        {bits(), "23 80 03 02 04 F0 03 02 00 0A 00 00", "D0036E"},  // unused bits in the middle
        {bits(Store::Linked), "23 80 03 02 04 F0 03 02 00 0A 00 00", "D0036E"},
        {bits(), "23 04 03 00 03 00", "D0031S"},
        {utf8(Store::Linked), "2C 06 04 01 C3 04 01 A9", "\"\xC3\xA9\""},
        {utf8(Store::Linked), "2C 06 04 01 C3 04 01 41", "D0120S"},
        {chars(35), "3F 23 04 04 02 2F 32", "D0053S"},
        {chars(35, Store::Linked), "3F 23 04 04 02 2F 32", "D0053S"},
        {octets(), "24 03 03 01 00",
         "D0033E: Tag mismatch or tag not expected: [UNIVERSAL 3] (expected tag [UNIVERSAL 4])"},
        {octets(), "24 80 04 01 41 04 05 00 00", "D0081S"},
        {octets(), "24 03 04 02 41", "D0122S"},
    });
    std::string nested = "04 01 41";
    // Ten constructed levels around a primitive segment still decode. The eleventh, added below,
    // gives D0184E for the default store and the linked one.
    for (int i = 0; i < 10; ++i) nested = "24 80 " + nested + " 00 00";
    expect_decoded({{octets(), nested.c_str(), "'41'H"}});
    nested = "24 80 " + nested + " 00 00";
    expect_decoded({{octets(), nested.c_str(), "D0184E"}, {octets(Store::Linked), nested.c_str(), "D0184E"}});
}

TEST(BerDecodeStrings, NodesHoldTheSegmentsAsTheyCame) {
    const Type type = octets(Store::DoublyLinkedInline);
    TestWorld world({type}, {.links = kBerLinks});
    const auto segments_of = [&](std::vector<uint8_t> encoding) {
        DataBuffer input{encoding.size(), encoding.data()};
        int pdu = 1;
        void* value = nullptr;
        // An ASSERT macro would not compile here, since it returns without a value and this lambda
        // returns a vector.
        EXPECT_EQ(zeqDecode(world, &pdu, &input, &value), 0) << world.message();
        std::vector<std::string> segments;
        for (const StringView segment : Segments(world.ref(type, value)))
            segments.push_back(to_hex({segment.octets(), segment.count}));
        world.release(type, value);
        return segments;
    };
    // The nodes follow the two outer segments: the one-octet segments 4A and 6F inside 24 06 share
    // a node.
    EXPECT_EQ(segments_of(hex("24 80 24 06 04 01 4A 04 01 6F 04 04 6E 65 73 21 00 00")),
              (std::vector<std::string>{"4A 6F", "6E 65 73 21"}));

    // No node exceeds the largest block.
    std::vector<uint8_t> encoding(202, 0x41);
    encoding[0] = 4;
    encoding[1] = 200;
    // The short form ends at 127, so 81 goes in front of the 200 and the header becomes 04 81 C8.
    encoding.insert(encoding.begin() + 1, 0x81);
    world->blockSize = 100;
    std::string joined;
    for (const std::string& segment : segments_of(encoding)) {
        // The limit covers what precedes the octets in a node too, hence the added dataOffset.
        EXPECT_LE(hex(segment).size() + world.type(type)->dataOffset, 100u);
        joined += segment + ' ';
    }
    EXPECT_EQ(hex(joined), std::vector<uint8_t>(200, 0x41));
}

// The application wants the address in the input, where a value stands there as its type holds it. Everything
// else is copied and released like other values.
TEST(BerDecodeStrings, StayInTheInput) {
    const Type number = integer().named("Number");
    const struct {
        Type type;
        const char* encoding;
        const char* value;
        // Allocations beyond the one for the record. The implicit tag costs one because 81 01 05
        // must become 02 01 05, and terminated text costs one because the encoding carries no
        // terminator. The last row is constructed, so its contents are not the bare octets of the
        // value, and it is refused with D0165S.
        uint64_t copies;
    } cases[] = {
        {octets(), "04 02 41 42", "'4142'H", 0},
        {bits(), "03 02 04 F0", "'1111'B", 0},
        {visible(), "1A 02 41 42", "\"AB\"", 0},
        {any(), "02 01 05", "'020105'H", 0},
        {open_type(), "02 01 05", "'020105'H", 0},
        {fixed_open_type(number), "02 01 05", "'020105'H", 0},
        {fixed_open_type(number).implicit(1), "81 01 05", "'020105'H", 1},
        {visible(Store::Terminated).pointer(), "1A 02 41 42", "\"AB\"", 1},
        {octets(Store::Linked), "04 02 41 42", "'4142'H", 2},
        {bmp(), "1E 04 00 41 00 42", "\"AB\"", 1},
        {iso_time(31).pointer(), "1F 1F 08 32 30 32 34 30 31 33 31", "\"2024-01-31\"", 1},
        {octets(), "24 04 04 02 41 42", "D0165S", 0},
    };
    for (const auto& c : cases) {
        const Type rec = sequence("Rec", {{"s", c.type.flags(0x0002)}});
        TestWorld world({rec, number}, {.links = kBerLinks});
        // Read once the world exists, so that its own allocations do not count.
        const uint64_t live = CountingMemory::live(), before = CountingMemory::allocations();
        const auto size = static_cast<uint8_t>(hex(c.encoding).size());
        const std::string result =
            world.decode(rec, to_hex(std::vector<uint8_t>{0x30, size}) + ' ' + c.encoding);
        EXPECT_EQ(world.code() ? result.substr(0, 6) : result,
                  world.code() ? c.value : "{s " + std::string(c.value) + '}');
        if (!world.code()) {
            EXPECT_EQ(CountingMemory::allocations() - before, 1 + c.copies) << c.type.form();
        }
        // Applies to the refused row as well: a failed decode must give back what it allocated.
        EXPECT_EQ(CountingMemory::live(), live) << c.type.form();
    }
}

TEST(BerDecodeStrings, Sizes) {
    const Type four = octets(Store::Inline).size(0, 4), named = bits({{"a", 0}, {"c", 2}}).size(4, 4);
    const auto in_place = [](const Type& type) {
        return sequence("Rec", {{"s", type}, {"after", integer()}});
    };
    // Inline storage has room for four octets, so NOCONSTRAIN cannot admit a fifth, whereas
    // octets().size(0, 4) then yields all five. The extensible type keeps the first four. For the
    // named bits, A0 with 5 unused bits gives 101, extended to 1010; A8 sets bit 4, which lies
    // beyond the size and cannot be trimmed.
    expect_decoded({
        {in_place(four), "30 0A 04 05 41 42 43 44 45 02 01 07",
         "D0063S: Size constraint violated, length of value = 5"},
        {in_place(four), "30 0A 04 05 41 42 43 44 45 02 01 07", "D0063S", ZEQ_BER, NOCONSTRAIN},
        {in_place(four.extensible()), "30 0A 04 05 41 42 43 44 45 02 01 07", "{s '41424344'H, after 7}"},
        {in_place(visible(Store::Terminated).size(0, 4)), "30 0A 1A 05 41 42 43 44 45 02 01 07", "D0063S"},
        {octets().size(0, 4), "04 05 41 42 43 44 45", "D0063S"},
        {octets().size(0, 4), "04 05 41 42 43 44 45", "'4142434445'H", ZEQ_BER, NOCONSTRAIN},
        {octets(Store::Fixed).size(4), "04 03 41 42 43",
         "D0063S: Size constraint violated, length of value = 3"},
        {visible(Store::Fixed).size(5), "1A 02 41 42", "\"AB   \""},
        {bits().size(0, 4), "03 02 03 F8", "D0063S: Size constraint violated, length of value = 5"},
        {named, "03 02 00 A0", "'1010'B"},  // zeros beyond the size mean nothing
        {named, "03 02 05 A0", "'1010'B"},  // and are added up to it
        {named, "03 02 00 A8", "D0063S"},
    });
}

TEST(BerDecodeStrings, Contents) {
    // An unused count of 4 needs an octet to apply to, and 8 is out of range. The lone 80
    // continues no UTF-8 character, yet NOCONSTRAIN lets it through where the text stays UTF-8.
    expect_decoded({
        {bits(), "03 01 00", "''B"},
        {bits(), "03 01 04", "D0035E"},
        {bits(), "03 02 08 FF", "D0035E"},
        {bits(), "03 00", "''B"},
        {bits(), "03 00", "D0037E", ZEQ_BER, OLD_STRICT_ENCODING_DECODING_RULES},
        {bmp(), "1E 04 00 41 20 AC", "\"A\xE2\x82\xAC\""},
        {bmp(), "1E 03 00 41 20", "D0136E"},
        {universal(), "1C 04 00 01 F6 00", "\"\xF0\x9F\x98\x80\""},
        {chars(12, Store::Wide16), "0C 02 C3 A9", "\"\xC3\xA9\""},
        {chars(12, Store::Wide16), "0C 01 C3", "D0120S"},
        {chars(12, Store::Wide16), "0C 04 F0 9F 98 80", "D0261E"},  // has no room in two octets
        {utf8(), "0C 02 41 80", "D0120S"},
        {utf8(), "0C 02 41 80", "\"A\x80\"", ZEQ_BER, NOCONSTRAIN},
        {visible(Store::Terminated), "1A 03 41 00 42", "D0046E"},
    });
}

TEST(BerDecodeStrings, WhereTwoRareThingsMeet) {
    const Type handle = octets().flags(0x0002);
    const Type named = bits({{"a", 0}, {"d", 3}}).stored(Store::Linked);
    const Type small = containing(integer(), ~uint64_t{0}, octets().size(0, 3));
    // The size of small counts the octets of the contained encoding: 02 02 01 05 is one too many,
    // and without the constraint reads as 256 + 5 = 261. The contained NULL is cut between tag and
    // length, so it spans two segments. For size(10, 12), 8 + 1 bits gain one zero. E0 83 A9 is an
    // overlong form of E9 that NOCONSTRAIN admits, but 41 A9 yields no character to store in
    // Wide16.
    expect_decoded({
        {handle, "24 03 04 01 41", "'41'H", ZEQ_BER, IGNORE_PDU_TAG},
        {containing(null(), ~uint64_t{0}, handle), "24 06 04 01 05 04 01 00", "CONTAINING NULL"},
        {small, "04 03 02 01 05", "CONTAINING 5"},
        {small, "04 04 02 02 01 05", "D0063S"},
        {small, "04 04 02 02 01 05", "CONTAINING 261", ZEQ_BER, NOCONSTRAIN},
        {bits(), "23 07 03 02 00 FF 03 01 04", "D0035E"},
        {named.size(0, 4), "03 02 00 80", "'1000'B"},
        {named.size(0, 4), "03 02 00 88", "D0063S"},
        {named.size(10, 12), "23 08 03 02 00 90 03 02 07 80", "'1001000010'B"},
        {utf8(Store::Wide16), "0C 03 E0 83 A9", "D0120S"},
        {utf8(Store::Wide16), "0C 03 E0 83 A9", "\"\xC3\xA9\"", ZEQ_BER, NOCONSTRAIN},
        {utf8(Store::Wide16), "0C 02 41 A9", "D0120S", ZEQ_BER, NOCONSTRAIN},
    });
}

}  // namespace
}  // namespace qorvun::test
