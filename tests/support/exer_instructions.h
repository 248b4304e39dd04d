// The XER encoding instructions of a test's type (X.693, clauses 18 to 39), which its methods assign.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace qorvun::test {

// The FROM or EXCEPT list of a wildcard; "" is the absent namespace.
struct Wildcard {
    std::vector<std::string> uris = {};
    bool except = true;
};

// PI-OR-COMMENT.
struct Remarks {
    std::string beforeStartTag = {}, afterStartTag = {}, beforeEndTag = {}, afterEndTag = {};
};

struct Instructions {
    uint32_t flags = 0;
    uint32_t flags2 = 0;  // the table adds what follows from the rest
    std::string name;
    std::string uri, prefix;
    std::optional<std::string> emptyValue;
    std::optional<Wildcard> wildcard;
    Remarks remarks;
    std::vector<std::pair<std::string, std::string>> texts;  // an identifier, and what stands for it
    std::vector<uint16_t> alternativeOrder;
    std::optional<std::vector<uint16_t>> typedAlternatives;
};

}  // namespace qorvun::test
