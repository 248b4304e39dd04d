/*
 * Looks names up through three index methods, which must agree, and then uses an index as a
 * namespace restriction. Both tests share one sorted table, in which a null name stands for the
 * empty string.
 */
#include "model/name_index.h"

#include <gtest/gtest.h>

namespace qorvun {
namespace {

using namespace std::literals;

// Sorted by unsigned octets: the null name comes first as the empty one, and 0xC3 comes after the
// letters, where a signed comparison would put it first.
constexpr NameIndexEntry kSorted[] = {{nullptr, 10}, {"a", 11}, {"ab", 12}, {"b", 13}, {"\xC3\xA9", 14}};
constexpr NameIndexList kList = {5, kSorted};

TEST(NameIndex, EveryMethodFindsItsNamesAndNoOthers) {
    // With the seed 0 these hash to 0, 99, 168, 96 and 295.
    constexpr NameIndexHashEntry kChains[] = {
        {nullptr, 3, 10}, {"\xC3\xA9", kNotListed, 14}, {nullptr, kNotListed, kNotListed}, {"a", 4, 11},
        {"ab", 5, 12},    {"b", kNotListed, 13}};
    // Modulo 3 the first four hashes give 0 and 295 gives 1, so one chain runs through slots 0, 3,
    // 4 and 5, and slot 2 stays empty.
    const NameIndexHash hash = {kChains, 0, 3};
    EXPECT_EQ(name_hash(0, "ab"), 168u);

    for (const NameIndexEntry& entry : kSorted) {
        for (const NameIndex index :
             {NameIndex{NAME_INDEX_ONE, &entry}, {NAME_INDEX_SORTED, &kList}, {NAME_INDEX_HASH, &hash}}) {
            SCOPED_TRACE(index.method);
            EXPECT_EQ(zeqEXDFindResult(index, entry.name ? entry.name : ""), entry.index);
            for (const std::string_view other : {"A"sv, "aa"sv, "abc"sv, "a\0"sv, "\0"sv, "\xC3"sv, "\xFF"sv})
                EXPECT_EQ(zeqEXDFindResult(index, other), kNotListed) << other;
        }
    }
    EXPECT_EQ(zeqEXDFindResult({3, &kList}, "a"), kNotListed);
}

TEST(NamespaceRestriction, AdmitsOrExcludesWhatItLists) {
    const NamespaceRestriction from = {0, {NAME_INDEX_SORTED, &kList}};
    const NamespaceRestriction except = {NAMESPACES_EXCEPT, from.list};
    // The empty URI is found through the null name, so it counts as listed.
    for (const auto& [uri, isListed] : {std::pair{"", true}, {"ab", true}, {"c", false}}) {
        EXPECT_EQ(zeqEXCheckAnyUri(&from, uri), isListed) << uri;
        EXPECT_EQ(zeqEXCheckAnyUri(&except, uri), !isListed) << uri;
        EXPECT_TRUE(zeqEXCheckAnyUri(nullptr, uri));
    }
}

}  // namespace
}  // namespace qorvun
