// Encodings and what they decode to: the value, or the message of their refusal.
#pragma once

#include <gtest/gtest.h>

#include "qorvun/link.h"
#include "support/test_world.h"

namespace qorvun::test {

inline const std::vector<Link> kBerLinks = {zeqLinkBer, zeqLinkDer, zeqLinkCer, zeqLinkBerReal};

struct DecodeCase {
    Type type;
    const char* encoding;
    const char* result;  // the beginning is enough for a message
    uint32_t rules = ZEQ_BER;
    uint32_t flags = 0;
};

inline void expect_decoded(const std::vector<DecodeCase>& cases) {
    for (const DecodeCase& c : cases) {
        TestWorld world({c.type}, {.links = kBerLinks});
        world.use(c.rules);
        world->decodingFlags |= c.flags;
        const std::string result = world.decode(c.type, c.encoding);
        EXPECT_EQ(world.code() ? result.substr(0, strlen(c.result)) : result, c.result)
            << c.type.form() << ": " << c.encoding;
    }
}

}  // namespace qorvun::test
