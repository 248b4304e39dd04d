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
};

const std::vector<Sample>& samples();

std::vector<Sample> constrained_types();  // a part of them

}  // namespace qorvun::fuzz
