// Worlds and tables of cases for the tests of XER and CXER.
#pragma once

#include <gtest/gtest.h>

#include "qorvun/link.h"
#include "qorvun/xer.h"
#include "support/codec_trials.h"
#include "support/xer_link.h"

namespace qorvun::test {

// Documents have no declaration, and are compact unless a test asks for lines.
class XerWorld : public TestWorld {
public:
    explicit XerWorld(std::vector<Type> pdus, uint32_t rules = ZEQ_XER, bool relaySafe = false)
        : TestWorld(std::move(pdus), {.links = {link_xer, zeqLinkBer}, .relaySafe = relaySafe}) {
        use(rules);
        (*this)->encodingFlags |= _XML_DECLARATION | COMPACT_XER_ENCODING;
    }

    void indent() { (*this)->encodingFlags &= ~uint64_t{COMPACT_XER_ENCODING}; }
    void add_flags(uint32_t flags) {
        (*this)->encodingFlags |= flags;
        (*this)->decodingFlags |= flags;
    }

    void expect_both_ways(const Type& type, const std::string& value, const std::string& document) {
        EXPECT_EQ(encode(type, value), document);
        EXPECT_EQ(decode(type, document), value) << document;
    }
};

// A result is the expected one, or a message that begins so; "0174E" is short for the beginning of its
// messages.
inline testing::AssertionResult gives(TestWorld& world, const std::string& result, std::string expected) {
    if (expected.starts_with("0174E "))
        expected = "D0174E: Canonical XER restrictions violated: '" + expected.substr(6);
    if (world.code() ? result.starts_with(expected) && !expected.empty() : result == expected)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "gives " << result << "\n  not " << expected;
}

struct Case {
    Type type;
    std::string given;
    std::string expected;
};

inline void expect_decoded(const std::vector<Case>& cases, uint32_t rules = ZEQ_XER, uint32_t flags = 0) {
    for (const Case& c : cases) {
        XerWorld world({c.type}, rules);
        world.add_flags(flags);
        EXPECT_TRUE(gives(world, world.decode(c.type, c.given), c.expected)) << c.given;
    }
}

inline void expect_encoded(const std::vector<Case>& cases, uint32_t rules = ZEQ_XER, uint32_t flags = 0) {
    for (const Case& c : cases) {
        XerWorld world({c.type}, rules);
        world.add_flags(flags);
        EXPECT_TRUE(gives(world, world.encode(c.type, c.given), c.expected)) << c.given;
    }
}

// The same for simple values, whose documents are given as the content of an element named T.
inline void expect_content_decoded(std::vector<Case> cases, uint32_t rules = ZEQ_XER, uint32_t flags = 0) {
    for (Case& c : cases) c = {c.type.named("T"), "<T>" + c.given + "</T>", c.expected};
    expect_decoded(cases, rules, flags);
}

inline void expect_content_encoded(std::vector<Case> cases, uint32_t rules = ZEQ_XER, uint32_t flags = 0) {
    for (Case& c : cases) {
        const bool isMessage = c.expected.starts_with("E0");
        c = {c.type.named("T"), c.given, isMessage ? c.expected : "<T>" + c.expected + "</T>"};
    }
    expect_encoded(cases, rules, flags);
}

// The value notation of octets that are a text.
inline std::string octets_of_text(std::string_view text) {
    std::string digits = to_hex({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    std::erase(digits, ' ');
    return "'" + digits + "'H";
}

inline std::string repeated(const std::string& piece, size_t count, const std::string& between = "") {
    std::string text;
    for (size_t i = 0; i < count; ++i) text += (i ? between : "") + piece;
    return text;
}

}  // namespace qorvun::test
