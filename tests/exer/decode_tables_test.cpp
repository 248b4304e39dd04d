// Generated records that a compiler may write, and the tests' builder never does.
#include "exer/documents.h"

namespace qorvun::test {
namespace {

// Puts hand-written lookup tables in place of a type's own and checks what the EXER decoder then
// makes of a document. Each test describes a type, writes indexes that lead from element or
// attribute names to component numbers, and passes them to expect_cases, which installs them in a
// new world and decodes the cases one by one. The tables point to each other and to locals of the
// test, so these have to outlive that call.
constexpr uint16_t kNo = ZEQ_EXER_NONE;

// Of names without a namespace, which are given in ascending order.
struct PlainIndex {
    // The members point at one another, so a copy would still lead into the original. entries has
    // to be declared before list, which takes its size and address during initialization.
    PlainIndex(std::vector<NameIndexEntry> sorted, uint16_t forOtherNamespaces = kNo)
        : entries(std::move(sorted)),
          index{ZEQ_QNAME_ONE_NAMESPACE, &names, nullptr, forOtherNamespaces, kNo} {}

    const std::vector<NameIndexEntry> entries;
    const NameIndexList list{static_cast<uint16_t>(entries.size()), entries.data()};
    const NameIndex names{NAME_INDEX_SORTED, &list};
    const QNameIndex index;
};

struct Case {
    std::string document;
    std::string value;
};

// The pointer is untyped, so the caller must match it to the type: ExerComponentLookup for the
// sequences and the set here, ExerChoiceInfo for the choice.
void expect_cases(const Type& type, const void* details, const std::vector<Case>& cases,
                  bool relaySafe = false) {
    ExerWorld world({type}, {}, relaySafe);
    world.table().exer().info(type).details = details;
    for (const Case& expected : cases) expect_value(world, type, expected.document, expected.value);
}

TEST(ExerTables, OneIndexMayServeEveryPositionAndNameWhatCannotCome) {
    const Type record = sequence("R", {{"t", sequence_of(utf8())},
                                       {"a", null(), optional},
                                       {"gone", null(), obsolete},
                                       {"b", null(), optional}})
                            .embed_values();
    // The numbers are places in the type, not in this list: "gone" is component 2. The index even
    // names "t", which is filled from the text between elements, so an element <t/> has to be
    // refused although the lookup finds it.
    const PlainIndex all({{"a", 1}, {"b", 3}, {"gone", 2}, {"t", 0}});
    const std::vector<ExerPositionRow> rows(4, {0, &all.index, kNo});
    const ExerComponentLookup lookup{nullptr, {.rows = rows.data()}};
    expect_cases(record, &lookup,
                 {{"<R><b/></R>", R"({t {"", ""}, b NULL})"},
                  {"<R><a/><a/></R>", R"(0048E "a")"},
                  {"<R><gone/></R>", "0121E"},
                  {"<R><t/></R>", "0157E 't'"}});
}

TEST(ExerTables, IndexesLeadToWildcards) {
    const Wildcard others{{""}, true};
    const PlainIndex names({{"a", 0}}, 1);
    const Type either = choice("R", {{"a", null()}, {"any", utf8().any_element(others)}});
    const ExerChoiceInfo info{0, &names.index, kNo};
    expect_cases(
        either, &info,
        {{"<R><a xmlns='urn:x'/></R>", R"(any : "<a xmlns=""urn:x""/>")"}, {"<R><b/></R>", "0157E 'b'"}});

    const Type bag = set("R", {{"a", integer().attribute(), optional},
                               {"any", sequence_of(utf8()).any_attributes(others)},
                               {"e", utf8().any_element(), optional}})
                         .in_stated_order();
    const QNameNamespaceRow whole{nullptr, ZEQ_QNAME_ROW_RESULT, 2};
    const QNameNamespaceTable table{1, &whole, nullptr};
    // The only row is for names without a namespace and leads to component 2. So <z/> reaches "e",
    // while <z> in urn:x has no row and is refused, although the wildcard of "e" itself states no
    // restriction.
    const QNameIndex elements{ZEQ_QNAME_PER_NAMESPACE, &table, nullptr, kNo, kNo};
    const ExerComponentLookup lookup{&names.index, {.row = {0, &elements, kNo}}};
    expect_cases(bag, &lookup,
                 {{"<R xmlns:p='urn:x' p:a='1' a='2'/>", R"({a 2, any {"urn:x a=""1"""}})"},
                  {"<R><z/></R>", R"({any {}, e "<z/>"})"},
                  {"<R><z xmlns='urn:x'/></R>", "0157E 'z'"},
                  {"<R b=''/>", "0229S 'b'"}});
}

// The one row is there for its insertion point alone, which may be the holder's place or the one behind it.
TEST(ExerTables, RowsThatLackTheExtensionsAreNotUsed) {
    const Type record =
        sequence("R", {{"a", null(), optional}, {"b", null(), addition, optional}, {"z", null()}});
    // If this index were consulted, <x/> would lead to component 0, which is "a". The expected
    // values show it as unknown instead, dropped or kept depending on relaySafe.
    const PlainIndex misleading({{"x", 0}});
    for (const auto& [point, relaySafe] : {std::pair(2u, false), {2u, true}, {3u, true}}) {
        // With the upper half filled, a reader that took the whole word for the insertion point
        // would land far behind the three components.
        const ExerPositionRow row{ZEQ_EXER_ROWS_LACK_EXTENSIONS, &misleading.index, 0xABCD0000 | point};
        const ExerComponentLookup lookup{nullptr, {.rows = &row}};
        const std::string kept =
            "unknown {bits '11'B, encodings {" + repeated(octets_of("<x/>"), 2, ", ") + "}}, ";
        expect_cases(record, &lookup,
                     {{"<R><x/><x/><z/></R>", "{" + (relaySafe ? kept : "") + "z NULL}"},
                      {"<R><a/><z/><x/></R>", "0157E 'x'"}},
                     relaySafe);
    }
}

}  // namespace
}  // namespace qorvun::test
