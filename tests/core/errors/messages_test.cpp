#include "core/errors/messages.h"

#include <gtest/gtest.h>

#include <string>

namespace qorvun {
namespace {

// Applications match on texts, codes and row numbers, so a slip anywhere in the table is a fault.
TEST(Messages, TableIsThePublishedOne) {
    uint64_t fingerprint = 0xcbf29ce484222325;  // FNV-1a
    for (const MessageEntry& entry : zeqErrMsgs) {
        const std::string row = std::string(entry.text) + '|' + std::to_string(entry.returnCode) + '|' +
                                std::to_string(entry.flags) + '\n';
        for (const char octet : row) {
            fingerprint = (fingerprint ^ static_cast<uint8_t>(octet)) * 0x100000001b3;
        }
    }
    EXPECT_EQ(fingerprint, 0xdaedf207d4033c0e);
}

TEST(Messages, RowsAreFoundByName) {
    const MessageEntry& entry = message(Row::FieldOmitted);
    EXPECT_STREQ(entry.text, "0049E: Field omitted: ");
    EXPECT_EQ(entry.returnCode, 5u);
    EXPECT_EQ(argument_kind(entry), ArgumentKind::Name);
    EXPECT_EQ(&message(Row::LastMessage), &zeqErrMsgs[324]);
}

}  // namespace
}  // namespace qorvun
