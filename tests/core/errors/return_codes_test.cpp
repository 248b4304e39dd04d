/*
 * Checks that a return code is turned into its text, that a number without one gives a null
 * pointer, and that the text of code 9 depends on the operation running in the world.
 */
#include <gtest/gtest.h>

#include "qorvun/api.h"
#include "qorvun/flags.h"

namespace {

TEST(ReturnCodes, KnownCodesAreDescribedAndOthersAreNot) {
    EXPECT_STREQ(zeqDescribeReturnCode(nullptr, 0), "Success");
    EXPECT_STREQ(zeqDescribeReturnCode(nullptr, 65), "Error when opening iconv() tables");
    EXPECT_STREQ(zeqDescribeReturnCode(nullptr, 147),
                 "The ZEQ socket memory manager or API function were unable to write to the socket due to an "
                 "exceeded timeout");
    // Negative, beyond the end, and gaps between known codes, which must not borrow a neighbour's
    // text.
    for (const int code : {-1, 95, 116, 118, 119, 124, 129, 148, 1000}) {
        EXPECT_EQ(zeqDescribeReturnCode(nullptr, code), nullptr) << code;
    }
}

TEST(ReturnCodes, DescriptionDependsOnTheRunningOperation) {
    // Zeroed records will do, as runningOperation is set by hand; without a world both meanings
    // come in one text.
    ZeqGlobal decoding{}, checking{};
    decoding.runningOperation = ZEQ_DECODING;
    checking.runningOperation = ZEQ_CHECKING;

    EXPECT_STREQ(zeqDescribeReturnCode(&decoding, 9),
                 "The PDU number that you specified does not match the tag found in the encoded data");
    EXPECT_STREQ(zeqDescribeReturnCode(&checking, 9), "Choice selector is out of range");
    EXPECT_STREQ(zeqDescribeReturnCode(nullptr, 9),
                 "Encoder: Choice selector is out of range.  Decoder: The PDU number that you specified does "
                 "not match the tag found in the encoded data");
}

}  // namespace
