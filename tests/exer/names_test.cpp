// What an application may ask and say about names, and the searches behind it.
#include <gtest/gtest.h>

#include "exer/description.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

const Type kA = integer().named("A").in_namespace("urn:a", "a");
const Type kB = integer().named("B").in_namespace("urn:b", "b");
const Type kPlain = integer().named("A");

std::string prefix_of(ZeqGlobal* world, const char* uri) {
    char* prefix = nullptr;
    const int code = zeqGetNamespacePrefix(world, uri, &prefix);
    return code ? std::to_string(code) : prefix ? prefix : "default";
}

TEST(ExerPrefixes, AreSetOnlyWhereXmlAndTheTableAllow) {
    TestWorld world(
        {kA, kB},
        {.links = {Exer{.rootFlags = ZEQ_EXER_ALLOWS_DEFAULT_NAMESPACE | ZEQ_EXER_DEFAULT_ONLY_ON_REQUEST,
                        .namespaces = {{ZEQ_NAMESPACE_FIXED, "urn:fixed", "f"}}}}});
    const struct {
        const char *uri, *prefix;
        int code;
    } steps[] = {{nullptr, "p", 6},     {"urn:other", "p", 112}, {"urn:fixed", "p", 112},
                 {"urn:a", "b", 114},   {"urn:a", "9x", 113},    {"urn:a", "", 113},
                 {"urn:a", "x:y", 113}, {"urn:a", "xml", 113},   {"urn:a", "xmlns", 113},
                 {"urn:a", nullptr, 0}, {"urn:a", nullptr, 0},   {"urn:b", nullptr, 114},
                 {"urn:a", "x.9-_", 0}, {"urn:b", nullptr, 0}};
    for (const auto& step : steps)
        EXPECT_EQ(zeqSetNamespacePrefix(world, step.uri, step.prefix), step.code) << "step " << &step - steps;
    EXPECT_EQ(prefix_of(world, "urn:a"), "x.9-_");
    EXPECT_EQ(prefix_of(world, "urn:b"), "default");
    EXPECT_EQ(prefix_of(world, "urn:fixed"), "112");
    EXPECT_STREQ(world.table().exer().root().namespaces[0].prefix, "a");

    world.table().exer().root().flags |= 0x2;
    EXPECT_EQ(zeqSetNamespacePrefix(world, "urn:b", nullptr), 111);
}

TEST(ExerPrefixes, OfADuplicateAreItsOwn) {
    TestWorld world({kA, kB}, {.links = {Exer{}}});
    world.fail_allocation(1);
    EXPECT_EQ(zeqSetNamespacePrefix(world, "urn:a", "first"), 8);
    world.fail_allocation(0);
    ASSERT_EQ(zeqSetNamespacePrefix(world, "urn:a", "first"), 0);

    ZeqGlobal duplicate;
    world.fail_allocation(2);
    EXPECT_EQ(zeqDupWorld(world, &duplicate), 8);
    world.fail_allocation(0);
    ASSERT_EQ(zeqDupWorld(world, &duplicate), 0);
    EXPECT_EQ(zeqSetNamespacePrefix(&duplicate, "urn:b", "second"), 0);
    EXPECT_EQ(prefix_of(&duplicate, "urn:a"), "first");
    EXPECT_EQ(prefix_of(&duplicate, "urn:b"), "second");
    zeqterm(&duplicate);
    EXPECT_EQ(prefix_of(world, "urn:b"), "b");
}

// The PDU number, or the code below 0.
int identify(ZeqGlobal* world, const char* uri, const char* name) {
    const std::string copy = uri ? uri : "";
    int pdunum = 0;
    const int code = zeqIdentifyPDUByEXERName(world, uri ? copy.c_str() : nullptr, name, &pdunum);
    return code ? -code : pdunum;
}

TEST(ExerRootNames, AreFoundByAScan) {
    TestWorld world({kA, kB, kPlain}, {.links = {Exer{}}});
    EXPECT_EQ(identify(world, "urn:a", "A"), 1);
    EXPECT_EQ(identify(world, nullptr, "A"), 3);
    EXPECT_EQ(identify(world, "urn:a", "B"), -5);
    EXPECT_EQ(identify(world, "urn:a", ""), -6);
    EXPECT_EQ(zeqIdentifyPDUByEXERName(world, "urn:a", "A", nullptr), 6);

    const_cast<uint16_t*>(world.table()->pduMap)[0] = kNoType;
    world.table().exer().info(kB).name = nullptr;
    EXPECT_EQ(identify(world, nullptr, "A"), 3);
    world.table().exer().root().flags = 0;
    EXPECT_EQ(identify(world, nullptr, "A"), -5);
}

TEST(ExerRootNames, AreFoundByAnIndexOfEachMode) {
    TestWorld world({kA, kB}, {.links = {Exer{}}});
    ExerRootInfo& root = world.table().exer().root();
    const char* const uri = root.namespaces[1].uri;
    const NameIndexEntry pdu{"B", 2}, firstRow{"B", 0};
    const NameIndex names{NAME_INDEX_ONE, &pdu};
    const QNameNamespaceRow rows[] = {{nullptr, ZEQ_QNAME_ROW_NAMES, kNotListed},
                                      {uri, ZEQ_QNAME_ROW_NAMES, 0}};
    const QNameNamespaceTable perNamespace{2, rows, &names};
    const QNameResultRow result{uri, 2};
    const QNameResultTable nameFirst{{NAME_INDEX_ONE, &firstRow}, &result};
    for (const QNameIndex& index :
         {QNameIndex{ZEQ_QNAME_PER_NAMESPACE, &perNamespace, nullptr, kNotListed, 0},
          QNameIndex{ZEQ_QNAME_ONE_NAMESPACE, &names, uri, kNotListed, 0},
          QNameIndex{0, &nameFirst, nullptr, kNotListed, 0}}) {
        SCOPED_TRACE(index.flags);
        root.rootIndex = &index;
        EXPECT_EQ(identify(world, "urn:b", "B"), 2);
        EXPECT_EQ(identify(world, "urn:b", "A"), -5);
        EXPECT_EQ(identify(world, "urn:a", "B"), -5);
        EXPECT_EQ(identify(world, nullptr, "B"), -5);
    }
}

}  // namespace
}  // namespace qorvun::test
