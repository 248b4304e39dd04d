// The encoding rules, as one table: their names, the coder that serves them, what must be linked.
#pragma once

#include "core/world.h"
#include "qorvun/link.h"

namespace qorvun {

struct Rules {
    const char* name;  // in messages
    Coder coder;
    uint32_t builtFor;  // ZEQ_BUILT_FOR_...: an application can use the rules when it has any of these
};

// None for ECN and for numbers that name no rules.
const Rules* find_rules(uint32_t encodingRules);

// The rules that allow one encoding of each value. Others do so for some types.
constexpr bool is_canonical(uint32_t encodingRules) {
    switch (encodingRules) {
        case ZEQ_DER:
        case ZEQ_CER:
        case ZEQ_CXER:
        case ZEQ_COER:
        case ZEQ_CPER:
        case ZEQ_CUPER:
            return true;
        default:
            return false;
    }
}

constexpr bool is_unaligned(uint64_t encodingRules) {
    return encodingRules == ZEQ_PER_UNALIGNED || encodingRules == ZEQ_CUPER;
}
constexpr bool is_per(uint64_t encodingRules) {
    return encodingRules == ZEQ_PER_ALIGNED || encodingRules == ZEQ_CPER || is_unaligned(encodingRules);
}

// What the application was built for: ZEQ_BUILT_FOR_...
uint32_t linked_rules(const World& world);

// Puts the rules in force that a new world begins with.
void choose_rules(World& world);

}  // namespace qorvun
