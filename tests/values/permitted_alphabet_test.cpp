/*
 * Checks zeqCharIsPermitted against a search tree of characters laid out flat in 32-bit words, in
 * two layouts and once with no characters at all.
 */
#include "values/permitted_alphabet.h"

#include <gtest/gtest.h>

#include <string_view>
#include <vector>

using namespace qorvun;
using namespace std::string_view_literals;

namespace {

constexpr uint32_t kRange = 1u << 30;
constexpr uint32_t kList = 2u << 30;
constexpr uint32_t kEmpty = 3u << 30;
constexpr uint32_t kLeft = 1u << 25;

// Holds '-', 'A' to 'Z', 'a' to 'z', U+4E00 and U+4E01, with and without the word that PER tables have before
// each entry.
std::vector<uint32_t> alphabet(bool indexed) {
    // The distance from the head of the root to that of its right child, past three entries: 3 + 3
    // + 2 words, or one more for each when indexed. The left child follows its parent at once.
    const uint32_t step = indexed ? 11 : 8;
    const std::vector<uint32_t> entries[] = {
        {kRange | kLeft | step, 'a', 'z'},
        {kRange | kLeft, 'A', 'Z'},
        {0, '-'},
        {kList | 4u << 26, 0x4E00, 0x4E01},
    };
    std::vector<uint32_t> table;
    if (!indexed) table.push_back(~0u);
    for (const auto& entry : entries) {
        if (indexed) table.push_back(0);
        table.insert(table.end(), entry.begin(), entry.end());
    }
    return table;
}

TEST(PermittedAlphabet, HoldsWhatItsTreeHolds) {
    for (const bool indexed : {false, true}) {
        const std::vector<uint32_t> table = alphabet(indexed);
        for (const char32_t character : U"-AQZaz\u4E00\u4E01"sv) {
            EXPECT_TRUE(zeqCharIsPermitted(table.data(), character)) << uint32_t{character};
        }
        // Several of these border on an entry, such as '[' after 'Z' and '{' after 'z'. The sv
        // suffix keeps the leading NUL from ending the text.
        for (const char32_t character : U"\0,0[{\u4DFF\u4E02"sv) {
            EXPECT_FALSE(zeqCharIsPermitted(table.data(), character)) << uint32_t{character};
        }
    }
    const uint32_t empty[] = {~0u, kEmpty | kLeft, 0};
    EXPECT_FALSE(zeqCharIsPermitted(empty, 'A'));
}

}  // namespace
