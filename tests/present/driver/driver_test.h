// The driver's settings outlive a call, and the environment can fix them: each test begins without both.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "present/driver/settings.h"
#include "qorvun/test_driver.h"

namespace qorvun::test {

class DriverTest : public testing::Test {
protected:
    void SetUp() override {
        unsetenv("ZEQ_TEST_RULES");
        testSettings = {};
    }

    static int keywords(std::string list) { return zeqParseString(list.data()); }
};

inline int occurrences(const std::string& log, const std::string& text) {
    int count = 0;
    for (size_t at = 0; (at = log.find(text, at)) != std::string::npos; at += text.size()) ++count;
    return count;
}

}  // namespace qorvun::test
