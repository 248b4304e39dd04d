// Strings of bits, octets and characters.
#include "per/per_cases.h"
#include "values/permitted_alphabet.h"

namespace qorvun::test {
namespace {

// Gives the value notation of the record that after_a_bit builds.
std::string pair(const std::string& value) {
    return "{a TRUE, b " + value + "}";
}

TEST(Strings, AreAlignedByTheirSize) {
    // An empty string must not cause padding: TRUE, length 00 and TRUE stay together as 1001, 90.
    const Type between = sequence("S", {{"a", boolean()}, {"b", octets().size(0, 3)}, {"c", boolean()}});
    // In ALIGNED a fixed size of at most 16 bits follows directly, and 17 bits start on an octet.
    // With a variable size, characters are padded as soon as the largest size reaches 16 bits: ia5
    // of up to one character is not, giving 1 1 01000001, D0 40, but bmp of up to one is, giving
    // C0 00 41.
    expect_both_ways({
        {after_a_bit(octets().size(2)), pair("'FFFF'H"), "FF FF 80"},
        {after_a_bit(octets().size(3)), pair("'FFFFFF'H"), "80 FF FF FF", "FF FF FF 80"},
        {after_a_bit(bits().size(16)), pair("'1111111111111111'B"), "FF FF 80"},
        {after_a_bit(bits().size(17)), pair("'11111111111111111'B"), "80 FF FF 80", "FF FF C0"},
        {after_a_bit(bits().size(0, 3)), pair("'1'B"), "A0 80", "B0"},
        {after_a_bit(ia5().size(1, 2)), pair(R"("AB")"), "C0 41 42", "E0 C2"},
        {after_a_bit(ia5().size(0, 1)), pair(R"("A")"), "D0 40", "E0 80"},
        {after_a_bit(bmp().size(1)), pair(R"("A")"), "80 20 80"},
        {after_a_bit(bmp().size(0, 1)), pair(R"("A")"), "C0 00 41", "C0 10 40"},
        {between, "{a TRUE, b ''H, c TRUE}", "90"},
    });
}

TEST(Strings, LongOnesTravelInFragments) {
    const Type type = octets();
    const auto filled = [](size_t count) { return repeated("5A", count); };
    // 16383 is the last size that fits a two-octet length. From 16384 on, C1 to C4 announce one to
    // four blocks of 16384, and a length below 16384 must close the string, even if it is 00. So
    // 100000 is split into 65536, 32768 and 1696, the last as 86 A0.
    const std::pair<size_t, std::string> rows[] = {
        {16383, "BF FF" + filled(16383)},
        {16384, "C1" + filled(16384) + "00"},
        {65536, "C4" + filled(65536) + "00"},
        {100000, "C4" + filled(65536) + "C2" + filled(32768) + "86 A0" + filled(1696)}};
    for (const auto& [size, octets] : rows) {
        // kStrict also proves that the encoder groups its own fragments as a strict decoder wants
        // them.
        PerWorld world(type, true, kStrict);
        const std::string value = "'" + filled(size) + "'H", encoding = to_hex(hex(octets));
        // Compared with EXPECT_TRUE, so that a failure prints the size and not the long strings.
        EXPECT_TRUE(world.encode(type, value) == encoding) << size;
        EXPECT_TRUE(world.decode(type, encoding) == value) << size;
    }
    // Two single blocks in a row where one header C2 would do: the content is complete, so only
    // kStrict refuses it.
    const std::string misgrouped = "C1" + filled(16384) + "C1" + filled(16384) + "00";
    expect_decodings({{type, misgrouped, "'" + filled(32768) + "'H"},
                      {type, misgrouped, "D0258E", kStrict},
                      {type, "C5", "D0037E"},
                      {type, "C4 00", "D0081S"}});
}

TEST(Strings, OfAnyUnitKeepTheirPlaceAcrossFragments) {
    std::string letters, digits;
    // The 13 units past the fragment leave a remainder that is no whole number of octets for bits.
    // The patterns repeat every 23 letters and every 3 digits, neither of which divides 16384, so
    // a block that is lost, doubled or shifted changes the text.
    for (size_t i = 0; i < 16384 + 13; ++i)
        letters += static_cast<char>('a' + i % 23), digits += i % 3 ? '0' : '1';
    const std::pair<Type, std::string> rows[] = {{visible(), '"' + letters + '"'},
                                                 {printable(), '"' + letters + '"'},
                                                 {bmp(), '"' + letters + '"'},
                                                 {utf8(Store::Wide32), '"' + letters + '"'},
                                                 {bits(), "'" + digits + "'B"}};
    for (const auto& [string, text] : rows)
        for (const bool aligned : {true, false}) {
            // The bit in front keeps the UNALIGNED content off the octet boundary, across the
            // fragment header too.
            const Type type = after_a_bit(string);
            PerWorld world(type, aligned, kStrict);
            const std::string encoding = world.encode(type, pair(text));
            EXPECT_TRUE(world.decode(type, encoding) == pair(text)) << string.form();
            world.expect_exact_room(type, pair(text), hex(encoding));
        }
}

TEST(Strings, OutsideOfTheRootHaveALengthOfTheirOwn) {
    // Outside the root a set bit is followed by a general length, but the characters keep their
    // packing: 123 in numeric is 2, 3, 4 in four bits each, 23 40. UTF-8 has no extension bit,
    // since its size counts characters and its length counts octets.
    expect_both_ways(
        {{octets().size(0, 3).extensible(), "'0102030405'H", "80 05 01 02 03 04 05", "82 80 81 01 82 02 80"},
         {octets(Store::Fixed).size(2).extensible(), "'0102'H", "00 81 00"},
         {numeric().size(2).extensible(), R"("123")", "80 03 23 40", "81 91 A0"},
         {ia5().extensible(), R"("A")", "00 01 41", "00 C1"},
         {utf8().size(1).extensible(), R"("AB")", "02 41 42"},
         {utf8(Store::Wide16).size(1).extensible(), R"("AB")", "02 41 42"}});
    // With 0x1000 the characters outside the root take eight bits each, in UNALIGNED as well.
    expect_both_ways({{numeric().size(2).extensible(), R"("123")", "80 03 31 32 33", "81 98 99 19 80"}},
                     {.compatibility = 0x1000});
    // A length of 1 belongs to the root, so its extension form is read by default but refused by
    // kStrict.
    expect_decodings({{octets().size(0, 3).extensible(), "80 01 01", "'01'H"},
                      {octets().size(0, 3).extensible(), "80 01 01", "D0063S", kStrict}});
}

TEST(Strings, NeverExceedTheirSizeOrPlace) {
    const std::string accents = "\"\xC3\xA9\xC3\xA9\"";
    // kUnchecked can't help the encoder here: two bits for 0..3 have no way to say 5, nor one bit
    // for 2..3 to say 1.
    expect_encodings({{octets().size(0, 3), "'0102030405'H", "E0063S", kUnchecked},
                      {octets().size(2, 3), "'01'H", "E0063S", kUnchecked},
                      {utf8().size(2), accents, "04 C3 A9 C3 A9"},
                      {utf8().size(1), accents, "E0063S"}});
    // Two bits can say 3 where the limit is 2. In UTF-8 the limit is on characters, so four octets
    // holding two characters fit size 2. Storage inside the record has a fixed room, and a longer
    // value must be refused even under kUnchecked, as the 100 characters for a capacity of 13
    // show.
    expect_decodings(
        {{octets().size(0, 2), "C0 01 02 03", "D0063S: Size constraint violated, length of value = 3"},
         {utf8().size(2), "04 C3 A9 C3 A9", accents},
         {utf8().size(1), "04 C3 A9 C3 A9", "D0063S"},
         {after_a_bit(utf8(Store::Inline).size(2)), "80 04 C3 A9 C3 A9", "D0063S"},
         {after_a_bit(octets(Store::Inline).size(0, 2).extensible()), "C0 03 01 02 03", "D0063S"},
         {after_a_bit(octets(Store::Fixed).size(2).extensible()), "C0 01 01", "D0063S"},
         {after_a_bit(any(Store::Inline).capacity(2)), "80 03 01 02 03", "D0027S"},
         {after_a_bit(utc_time(Store::Terminated).capacity(13)), "80 64" + repeated("31", 100), "D0063S",
          kUnchecked}});
}

// A value with memory of its own gets what came, unless the application wants exact sizes.
TEST(Sizes, MayExceedTheirBoundWithoutConstraints) {
    const Setting exact{.flags = NOCONSTRAIN, .compatibility = 0x100000};
    const Type pointed = octets().size(0, 2), array = octets(Store::Inline).size(0, 2);
    const Type list = sequence_of(boolean()).stored(Store::Inline).size(0, 2);
    // C0 gives length 3 against a bound of 2, and F8 is the same length followed by three TRUE
    // bits. A string or list behind a pointer can grow to hold them. The last two are part of the
    // record, have no room to grow and stay refused.
    expect_decodings({{pointed, "C0 01 02 03", "'010203'H", kUnchecked},
                      {array.pointer(), "C0 01 02 03", "'010203'H", kUnchecked},
                      {list.pointer(), "F8", "{TRUE, TRUE, TRUE}", kUnchecked},
                      {array.pointer(), "C0 01 02 03", "D0063S", exact},
                      {list.pointer(), "F8", "D0063S", exact},
                      {after_a_bit(array), "E0 01 02 03", "D0063S", kUnchecked},
                      {after_a_bit(list), "FC", "D0063S", kUnchecked}});
}

TEST(NamedBits, EndWithAOneOrAtTheLeastSize) {
    const Type flags = bits({{"a", 0}, {"b", 1}});
    // The allowed sizes are 1 to 3 and 7 to 9, though the length field spans 1 to 9 and takes four
    // bits.
    const Type gapped = flags.where(is::size(1, 10) & is::size(is::range(1, 3) | is::range(7, 9)));
    // Trailing zeros carry no meaning, so they are cut off and then added again up to the least
    // allowed size. In gapped, 00001 can't lose its last one and size 5 is not allowed, so it
    // grows to 7 bits; the length is sent as 7 - 1 = 6.
    expect_both_ways({{flags, "'11000'B", "02 C0", {}, "'11'B"},
                      {flags, "'000'B", "00", {}, "''B"},
                      {flags.size(4, 8), "'11'B", "00 C0", "18", "'1100'B"},
                      {flags.size(4, 8), "'1100000000'B", "00 C0", "18", "'1100'B"},
                      {gapped, "'00001'B", "60 08", "60 80", "'0000100'B"}});
    // With 0x20000 the trailing zeros are sent. A third bit that is one can't be cut, so 001 fails
    // a limit of two bits.
    expect_encodings(
        {{flags, "'11000'B", "05 C0", {.compatibility = 0x20000}}, {flags.size(1, 2), "'001'B", "E0063S"}});
    // Superfluous zeros, or a size from the gap such as the 5 in 40 08, are accepted unless
    // kShortest is set.
    expect_decodings({{flags, "03 C0", "'110'B"},
                      {flags, "03 C0", "D0037E", kShortest},
                      {gapped, "40 08", "D0037E", kShortest}});
}

TEST(Characters, TravelAsCodesOrIndexes) {
    const Type capitals = printable().alphabet("ABCDEFGHIJKLMNOPQRSTUVWXYZ").size(2);
    const Type cyrillic = bmp().where(is::from_plane(0x400, "\x10\x11\x12")).size(2);
    // These are 1 + 256 + 43 = 300 characters, which need nine bits in UNALIGNED and sixteen in
    // ALIGNED.
    const Type scattered =
        bmp().where(is::from_ranges({{0x41, 0x41}, {0x100, 0x1FF}, {0x400, 0x42A}})).size(2);
    // A character goes as its code if the code fits the bits chosen for the alphabet, else as its
    // index. The 26 capitals take eight bits in ALIGNED, enough for the codes 42 5A, but five in
    // UNALIGNED, where B and Z become 1 and 25. An alphabet of one character takes no bits, so xxx
    // is only its length.
    expect_both_ways(
        {{numeric().size(3), R"("123")", "23 40"},
         {capitals, R"("BZ")", "42 5A", "0E 40"},
         {ia5().alphabet("x").size(0, 3), R"("xxx")", "C0"},
         {visible().size(9), R"("~ ~ ~ ~ ~")", "7E 20 7E 20 7E 20 7E 20 7E", "FC 83 F2 0F C8 3F 20 FC"},
         {cyrillic, "\"\xD0\x92\xD0\x90\"", "80"},
         {scattered, "\"A\xD0\x80\"", "00 41 04 00", "00 40 40"},
         {universal().where(is::from_ranges({{0x41, 0x41}, {0x10FFFD, 0x10FFFD}})).size(1),
          "\"\xF4\x8F\xBF\xBD\"", "80"}});
    // A character without an index can't be sent at all, so the x fails even under kUnchecked. The
    // split literals keep the digits that follow from being read as part of the hex escape.
    expect_encodings({{numeric(), R"("12x")",
                       "E0064S: Permitted alphabet constraint violated, bad character: 'x'", kUnchecked},
                      {visible(), "\"1234567\x7F\"", "E0064S"},
                      {visible(),
                       "\"\x1F"
                       "2345678\"",
                       "E0064S",
                       {},
                       false},
                      {ia5(),
                       "\"1234\xC3\xA9"
                       "78\"",
                       "E0064S"},
                      {cyrillic, R"("AB")", "E0064S"},
                      {scattered, R"("AB")", "E0064S"}});
    // A field can hold more than its alphabet: numeric has 11 characters, and B0 asks for index
    // 11. In the last case each C4 announces 65536 characters that take no bits, so 1001 octets
    // would grow to over 65 million characters; this must end in an error.
    expect_decodings(
        {{numeric().size(1), "B0", "D0064S: Permitted alphabet constraint violated, bad character: '?'"},
         {capitals, "42 61", "D0064S: Permitted alphabet constraint violated, bad character: 'a'"},
         {visible(), "08 31 32 33 34 35 36 37 FF", "D0064S"},
         {visible(), "08 FF FF FF FF FF FF FF", "D0064S", {}, false},
         {cyrillic, "C0", "D0064S"},
         {scattered, "00 41 00 42", "D0064S"},
         {scattered, "FF FF C0", "D0064S", {}, false},
         {ia5().alphabet("x"), repeated("C4", 1000) + "00", "D0063S", {}, false}});
}

TEST(Characters, OfASmallWideAlphabetTravelAsOlderPeersExpect) {
    const Type low = bmp().where(is::from_plane(0, "\x01\x02\x03")).size(1);
    const Type high = bmp().where(is::from_plane(0x400, "\x01\x02\x03")).size(1);
    // Three characters take two bits. The codes 1 to 3 of low fit them and are sent as they are, 3
    // as 11. The codes of high don't, so U+0403 goes as index 2, which is 10.
    expect_both_ways({{low, "\"\x03\"", "C0"}, {high, "\"\xD0\x83\"", "80"}});
    // 0x01 makes low send the index as well, and 0x40 makes high send 11 in place of its index.
    expect_both_ways({{low, "\"\x03\"", "80"}}, {.compatibility = 0x01});
    expect_both_ways({{high, "\"\xD0\x83\"", "C0"}}, {.compatibility = 0x40});
}

TEST(Characters, FollowTheRulesOfTheirType) {
    // A zero octet inside would end a terminated string early. The four octets in the Wide16 case
    // are U+1F600, which doesn't fit one 16-bit unit.
    expect_decodings({{ia5(Store::Terminated).pointer(), "03 41 00 42", "D0046E"},
                      {utf8(), "01 C3", "D0120S"},
                      {utf8(Store::Wide16), "04 F0 9F 98 80", "D0261E"},
                      {chars(35), "02 2F 2F", "D0334E"},
                      {utc_time(Store::Pointer), "0B 32 34 30 35 30 36 30 37 30 38 5A", "D0013S"},
                      {utc_time(Store::Pointer), "C1" + repeated("31", 16384) + "00", "D0262S", kStrict}});
    expect_encodings({{utf8(), "\"\xC3\"", "E0120S"}, {utf8(), "\"\xC3\"", "01 C3", kUnchecked}});
}

TEST(CompiledAlphabets, AreFlattenedInOrder) {
    constexpr uint32_t kRange = 1u << 30, kList = 2u << 30, kLeft = 1u << 25;
    // 'a' to 'c'; to the left 'A', to the right a list of three.
    const uint32_t tree[] = {1, kRange | kLeft | 7, 'a', 'c', 0,     0, 'A',
                             4, kList | 5u << 26,   'x', 'y', 0x400, 0};
    EXPECT_EQ(zeqMaxChar(tree), 0x400u);
    // Index 6 is the last of seven characters, and 7 has to give zero.
    EXPECT_EQ(zeqCharByIndex(tree, 6), 0x400u);
    EXPECT_EQ(zeqIndexByChar(tree, 'y'), 5u);
    EXPECT_FALSE(zeqCharByIndex(tree, 7));

    uint32_t index = 0, words = 0;
    // This pass only measures; the buffer must have its final size before next points into it.
    zeqMultiPlaneAlphabetLength(tree, &index, &words);
    std::vector<uint32_t> flat(words);
    uint32_t* next = flat.data();
    // Both passes advance index, so it is set back to 0 before the tree is walked again. It ends
    // at 7, the number of characters.
    zeqMultiPlaneAlphabet(tree, &(index = 0), &next);
    EXPECT_EQ(flat, (std::vector<uint32_t>{'A', 'a', '.', '.', 'c', 'x', 0x400}));
    EXPECT_EQ(index, 7u);
}

}  // namespace
}  // namespace qorvun::test
