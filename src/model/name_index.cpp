/*
 * Looks a name up in a generated table, by binary search or along a hash chain as the table's
 * method says, and from that decides whether a namespace URI is admitted.
 */
#include "model/name_index.h"

namespace qorvun {

namespace {

uint16_t search_sorted(const NameIndexEntry* entries, unsigned count, std::string_view name) {
    for (unsigned low = 0, end = count; low < end;) {
        // Cannot wrap, since low < end makes end at least 1. Entries must ascend by unsigned
        // octets, a prefix before longer names.
        const unsigned middle = (low + end - 1) / 2;
        const int order = compare_listed_name(entries[middle].name, name);
        if (order == 0) return entries[middle].index;
        if (order < 0)
            low = middle + 1;
        else
            end = middle;
    }
    return kNotListed;
}

uint16_t search_hash(const NameIndexHash& table, std::string_view name) {
    if (!table.bucketCount) return kNotListed;
    // The hash picks the chain's first entry, and a next of 0xFFFF ends it: with seed 0 and 10
    // buckets, "ab" hashes to 168 and starts at entry 8.
    for (unsigned at = name_hash(table.seed, name) % table.bucketCount; at != kNotListed;
         at = table.entries[at].next) {
        if (compare_listed_name(table.entries[at].name, name) == 0) return table.entries[at].index;
    }
    return kNotListed;
}

}  // namespace

uint16_t zeqEXDFindResult(const NameIndex& index, std::string_view name) {
    switch (index.method) {
        case NAME_INDEX_ONE:
            return search_sorted(static_cast<const NameIndexEntry*>(index.table), 1, name);
        case NAME_INDEX_SORTED: {
            const auto& list = *static_cast<const NameIndexList*>(index.table);
            return search_sorted(list.entries, list.count, name);
        }
        case NAME_INDEX_HASH:
            return search_hash(*static_cast<const NameIndexHash*>(index.table), name);
        default:
            return kNotListed;
    }
}

bool zeqEXCheckAnyUri(const NamespaceRestriction* restriction, std::string_view uri) {
    if (!restriction) return true;
    const bool isListed = zeqEXDFindResult(restriction->list, uri) != kNotListed;
    // A table of unknown method lists nothing, so it admits every URI under NAMESPACES_EXCEPT and
    // none otherwise.
    return restriction->flags & NAMESPACES_EXCEPT ? !isListed : isListed;
}

}  // namespace qorvun
