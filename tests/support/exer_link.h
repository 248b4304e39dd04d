// E-XER as generated code links it. A table that has this link gets a description too (exer_table.h).
#pragma once

#include <vector>

#include "qorvun/exer.h"

namespace qorvun::test {

// The indexes of names that the decoder gets. An index of one name has the method for that.
enum class Lookups { Sorted, Hashed, None };
inline constexpr Lookups kAllLookups[] = {Lookups::Sorted, Lookups::Hashed, Lookups::None};

struct Exer {
    uint32_t rootFlags = ZEQ_EXER_SCAN_FOR_ROOTS;  // without that one, roots have an index
    std::vector<ExerNamespace> namespaces = {};    // further rows
    const char* controlNamespace = nullptr;        // the URI of one of the rows
    std::vector<uint32_t> lackingKinds = {};       // whose slots stay empty
    std::vector<uint32_t> lackingVariants = {};
    Lookups lookups = Lookups::Sorted;

    void operator()(ZeqGlobal* record) const;
};

}  // namespace qorvun::test
