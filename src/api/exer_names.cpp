// What an application may ask and say about the names in E-XER documents: prefixes, and outermost elements.
#include <algorithm>
#include <cstring>

#include "core/namespace_table.h"
#include "exer/description.h"
#include "qorvun/return_codes.h"
#include "xml/octet_classes.h"

using namespace qorvun;
using namespace qorvun::exer;

namespace {

World* exer_world(ZeqGlobal* record) {
    // A world without E-XER root information counts as no world, which the public functions report
    // as ZEQ_BAD_ARGUMENT.
    World* const world = world_of(record);
    return world && world->exerRootInfo ? world : nullptr;
}

// The row whose prefix an application may ask for and set.
std::optional<size_t> open_row(const World& world, std::string_view uri) {
    const auto rows = Description(world).namespaces();
    const auto row =
        std::ranges::find_if(rows, [&](const ExerNamespace& r) { return r.uri && r.uri == uri; });
    // A fixed row is treated like an absent one, so callers answer ZEQ_UNKNOWN_NAMESPACE for both.
    if (row == rows.end() || row->flags & ZEQ_NAMESPACE_FIXED) return std::nullopt;
    // An index fits both callers: one reads the row through the description, the other writes it
    // in the world's own table.
    return row - rows.begin();
}

// Namespaces in XML 1.0, 3, reserves two.
bool is_prefix(std::string_view text) {
    const auto mayFollow = [](char octet) { return is_of(kSimpleNameOctet, octet); };
    return !text.empty() && is_of(kLetterOctet, text[0]) && std::ranges::all_of(text, mayFollow) &&
           text != "xml" && text != "xmlns";
}

// Counts like an odometer: "nz", "oa", ..., "zz", "aaa".
void advance(char* stem) {
    const size_t length = strlen(stem);
    for (size_t i = length; i-- > 0;) {
        // Octets that aren't small letters are stepped over and the carry goes on to their left:
        // "n1z" becomes "o1a".
        if (stem[i] < 'a' || stem[i] > 'z') continue;
        if (stem[i]++ != 'z') return;
        stem[i] = 'a';
    }
    // Reached only when every letter wrapped round. "zz" is "aa" by now and becomes "aaa", so the
    // stem grows by one octet and its buffer needs room for that.
    strcpy(stem + length, "a");
}

int make_default(World& world, ExerNamespace& row) {
    const Description description(world);
    if (!description.allows_default_namespace()) return ZEQ_DEFAULT_NAMESPACE_NOT_ALLOWED;
    // Only a row that still has a prefix is checked against a chosen default. One without a prefix
    // may be that default itself, and asking for it again succeeds.
    if (row.prefix && std::ranges::any_of(description.namespaces(), is_chosen_default))
        return ZEQ_PREFIX_IN_USE;
    row.flags |= ZEQ_NAMESPACE_CHOSEN;
    row.prefix = nullptr;
    return ZEQ_SUCCESS;
}

int set_prefix(World& world, ExerNamespace& row, std::string_view prefix) {
    const auto rows = Description(world).namespaces();
    // The row's own prefix is among those compared, so setting the same prefix twice gives
    // ZEQ_PREFIX_IN_USE.
    if (std::ranges::any_of(rows, [&](const ExerNamespace& r) { return r.prefix && r.prefix == prefix; }))
        return ZEQ_PREFIX_IN_USE;
    if (!is_prefix(prefix)) return ZEQ_BAD_PREFIX;
    row.flags |= ZEQ_NAMESPACE_CHOSEN;
    // The pointer is kept, not a copy, so the application's text must outlive its use in the
    // table.
    row.prefix = prefix.data();

    char* const stem = world.namespacePrefixCounter;
    const auto beginsWithStem = [&](const ExerNamespace& r) {
        return r.prefix && std::string_view(r.prefix).starts_with(stem);
    };
    // No prefix in the table may begin with the stem once a new one has collided with it. With the
    // stem "n", setting "ns1" moves it to "o", and on to "p" if another row has "o1".
    if (beginsWithStem(row))
        while (std::ranges::any_of(rows, beginsWithStem)) advance(stem);
    return ZEQ_SUCCESS;
}

}  // namespace

// The result points at the table's own text, not at a copy, and is null for a row without a
// prefix.
int zeqGetNamespacePrefix(ZeqGlobal* record, const char* uri, char** prefix) {
    const World* const world = exer_world(record);
    if (!world || !uri || !prefix) return ZEQ_BAD_ARGUMENT;
    const std::optional<size_t> row = open_row(*world, uri);
    if (!row) return ZEQ_UNKNOWN_NAMESPACE;
    *prefix = const_cast<char*>(Description(*world).namespaces()[*row].prefix);
    return ZEQ_SUCCESS;
}

int zeqSetNamespacePrefix(ZeqGlobal* record, const char* uri, const char* prefix) {
    World* const world = exer_world(record);
    if (!world || !uri) return ZEQ_BAD_ARGUMENT;
    // The world needs a table of its own before a row can change. It is made before the lookup, so
    // it stays even when the URI turns out to be unknown.
    if (!world->namespaceTable && !copy_namespace_table(*world, *world)) return ZEQ_OUT_OF_MEMORY;
    const std::optional<size_t> row = open_row(*world, uri);
    if (!row) return ZEQ_UNKNOWN_NAMESPACE;
    ExerNamespace& own = world->namespaceTable[*row];
    // A null prefix asks for the namespace to become the default one.
    return prefix ? set_prefix(*world, own, prefix) : make_default(*world, own);
}

int zeqIdentifyPDUByEXERName(ZeqGlobal* record, const char* namespaceUri, const char* localName,
                             int* pdunum) {
    const World* const world = exer_world(record);
    if (!world || !localName || !*localName || !pdunum) return ZEQ_BAD_ARGUMENT;
    const SoughtNamespace space{namespaceUri, namespaceUri ? strlen(namespaceUri) : 0};
    *pdunum = Description(*world).find_PDU_by_exer_tag_name(space, localName);
    // PDU numbers begin at 1. The variable is written in either case, so after ZEQ_BAD_INPUT it
    // holds no usable number.
    return *pdunum >= 1 ? ZEQ_SUCCESS : ZEQ_BAD_INPUT;
}
