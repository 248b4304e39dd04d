// The world's own copy of the E-XER namespace table, in which its application has chosen prefixes.
#pragma once

#include "core/world.h"

namespace qorvun {

// The stem of generated prefixes grows by a letter only after it has run through all shorter ones.
inline constexpr size_t kStemGrowth = 16;

// Gives the world a copy of the table and the stem that `source` has in force, which may be the world itself.
// False: out of memory.
bool copy_namespace_table(World& world, const World& source);
void release_namespace_table(World& world);

// What generated prefixes begin with; no prefix of the table does.
const char* prefix_stem(const World& world);

}  // namespace qorvun
