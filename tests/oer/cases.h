// Tables of values and encodings. The first value of a type goes to its handler and later ones may take a
// shorter way, so each case runs as a PDU and twice as a component.
#pragma once

#include <gtest/gtest.h>

#include "qorvun/link.h"
#include "support/oer_link.h"

namespace qorvun::test {

constexpr uint32_t kStrict = OLD_STRICT_ENCODING_DECODING_RULES;

class OerWorld : public TestWorld {
public:
    explicit OerWorld(std::vector<Type> pdus, uint32_t rules = ZEQ_OER, uint32_t flags = 0,
                      bool relaySafe = false)
        : TestWorld(std::move(pdus),
                    {.links = {link_oer, zeqLinkBer, zeqLinkCmpValue}, .relaySafe = relaySafe}) {
        use(rules);
        zeqSetFlags(*this, flags);
    }

    // Of a message, its number: "0037E".
    std::string brief(const std::string& result) const { return code() ? result.substr(1, 5) : result; }

    // What an encoding is written as after it has been decoded.
    std::string relayed(const Type& type, const std::string& encoding);
};

struct Case {
    Type type;
    std::string from;
    std::string to;  // or the number of a message
    uint32_t rules = ZEQ_OER;
    uint32_t flags = 0;
};

// From the value to the encoding and back, under strict flags. OER stands for both rules.
void expect_both_ways(const std::vector<Case>& cases);
// The same in every stored form.
void expect_in_every_form(const std::vector<Case>& cases);

void expect_encoded(const std::vector<Case>& cases);
void expect_decoded(const std::vector<Case>& cases);

inline std::string times(size_t count, const std::string& piece) {
    std::string text;
    while (count--) text += piece;
    return text;
}

}  // namespace qorvun::test
