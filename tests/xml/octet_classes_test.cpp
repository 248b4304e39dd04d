// A look at a block of octets must tell the same as the table does.
#include "xml/octet_classes.h"

#include <gtest/gtest.h>

namespace qorvun::test {
namespace {

TEST(OctetClasses, BlocksEndWhereTheTableSays) {
    for (int code = 0; code < 256; ++code)
        for (const unsigned at : {0u, 7u, 15u}) {
            const auto octet = static_cast<char>(code);
            std::string block(kOctetBlock, 'a');
            block[at] = octet;
            const bool isPrintable = is_of(kPlainInContent, octet) && code >= ' ';
            EXPECT_EQ(simple_name_octets(block.data()), is_of(kSimpleNameOctet, octet) ? block.size() : at)
                << code;
            EXPECT_EQ(printable_octets(block.data()), isPrintable ? block.size() : at) << code;
        }
}

}  // namespace
}  // namespace qorvun::test
