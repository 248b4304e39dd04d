// Rows and stem lie in one piece of memory.
#include "core/namespace_table.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "qorvun/exer.h"

namespace qorvun {

// `source` may be the world itself, so the old table and stem are read before the pointers to them
// are replaced.
bool copy_namespace_table(World& world, const World& source) {
    const ExerRootInfo& root = *source.exerRootInfo;
    const auto count = static_cast<size_t>(std::max(root.namespaceCount, 0));
    const char* const stem = prefix_stem(source);
    // With 3 rows and the stem "ns", 2 + 16 + 1 octets follow the rows. The stem comes last, as
    // characters need no alignment.
    auto* const rows = static_cast<ExerNamespace*>(
        world.internalMalloc(count * sizeof(ExerNamespace) + strlen(stem) + kStemGrowth + 1));
    // Nothing in the world has changed yet.
    if (!rows) return false;
    std::copy_n(source.namespaceTable ? source.namespaceTable : root.namespaces, count, rows);
    world.namespacePrefixCounter = strcpy(reinterpret_cast<char*>(rows + count), stem);
    world.namespaceTable = rows;
    return true;
}

void release_namespace_table(World& world) {
    // The stem lies behind the rows in the same piece, so it isn't freed by itself.
    world.namespacePrefixCounter = nullptr;
    if (void* const rows = std::exchange(world.namespaceTable, nullptr)) world.internalFree(rows);
}

const char* prefix_stem(const World& world) {
    if (world.namespacePrefixCounter) return world.namespacePrefixCounter;
    const char* const stem = world.exerRootInfo->prefixStem;
    return stem && *stem ? stem : "ns";
}

}  // namespace qorvun
