// Values that the checker takes or refuses, as tables.
#pragma once

#include <gtest/gtest.h>

#include "constraints/checker.h"
#include "core/restore.h"
#include "qorvun.h"
#include "support/test_world.h"

namespace qorvun::test {

inline const std::vector<Link> kChecked = {zeqLinkBer, zeqLinkBerReal, zeqLinkConstraint,
                                           zeqLinkPatternConstraint};

struct Case {
    Type type;
    std::string value;
    int code;               // of zeqCheckConstraints
    std::string said = "";  // a part of an encoder's message
};

// Plans must not change what comes of a value.
inline std::string encode_with_and_without_plans(TestWorld& world, const Type& type, void* value) {
    const auto encode = [&] {
        DataBuffer encoding{};
        const int code = zeqEncode(world, world.pdu(type), value, &encoding);
        if (!code) zeqFreeBuf(world, encoding.value);
        return code ? world.message() : "";
    };
    const std::string planned = encode();
    const Restore linked(zeqConstrainFp);
    zeqConstrainFp = [](ZeqGlobal* record, int pdunum, void* checked, ControlTable*) {
        Checker(*world_of(record), {.thorough = true}).check_pdu(pdunum, checked);
        return 0;
    };
    EXPECT_EQ(encode(), planned);
    return planned;
}

inline void expect_case(TestWorld& world, const Case& c, void* value) {
    SCOPED_TRACE(c.type.form() + ": " + c.value.substr(0, 200));
    const std::string message = encode_with_and_without_plans(world, c.type, value);
    EXPECT_EQ(zeqCheckConstraints(world, world.pdu(c.type), value), c.code) << message;
    EXPECT_NE(message.find(c.said), message.npos) << message << "\nlacks " << c.said;
}

inline void expect_cases(const std::vector<Case>& cases, uint32_t flags = 0,
                         const std::vector<Type>& otherPdus = {}) {
    for (const Case& c : cases) {
        std::vector<Type> pdus = {c.type};
        pdus.insert(pdus.end(), otherPdus.begin(), otherPdus.end());
        TestWorld world(pdus, {.links = kChecked});
        zeqSetEncodingFlags(world, flags | AUTOMATIC_ENCDEC);
        expect_case(world, c, world.make(c.type, c.value));
    }
}

inline Type holder_of(const Type& type) {
    return sequence("Rec", {{"first", boolean(), optional}, {"x", type}});
}

inline std::string quoted(const std::string& text) {
    return '"' + text + '"';
}

inline std::string list_of(size_t count, const std::string& element, const std::string& last) {
    std::string list = "{";
    while (--count) list += element + ", ";
    return list + last + "}";
}

}  // namespace qorvun::test
