// Types for the fuzz target, each with a value whose encodings are the seeds.
#pragma once

#include "qorvun/flags.h"
#include "support/types.h"

namespace qorvun::fuzz {

struct Sample {
    test::Type type;
    std::string value;
    bool relaySafe = false;  // the value has extensions that the type doesn't know
    bool holdsXml = false;   // as the encodings of its open types and extensions
    bool isNested = false;   // its open types hold values, and it has a seed for each of kNestedFlags
};

constexpr uint32_t kNestedFlags[] = {AUTOMATIC_ENCDEC, AUTOMATIC_ENCDEC | DEBUGPDU,
                                     AUTOMATIC_ENCDEC | DEBUGPDU | DONT_FREE_ENCODED, DEBUGPDU};

const std::vector<Sample>& samples();

// Parts of them.
std::vector<Sample> constrained_types();
std::vector<Sample> nested_types();

}  // namespace qorvun::fuzz
