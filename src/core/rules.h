// The encoding rules, as one table: their names, the coder that serves them, what must be linked.
#pragma once

#include "core/world.h"

namespace qorvun {

struct Rules {
    const char* name;
    Coder coder;
    // A rule counts as linked when the application was built for any of these.
    LinkedBit bits[4];
    uint8_t bitCount;
};

// None for ECN and for numbers that name no rules.
const Rules* find_rules(uint32_t encodingRules);

}  // namespace qorvun
