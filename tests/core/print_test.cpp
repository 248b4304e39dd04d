// Text takes one way out, which the application may choose.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdarg>
#include <fstream>
#include <iterator>

#include "support/test_world.h"

namespace qorvun::test {
namespace {

std::string printed;

int print_to_text(const char* who, const char* format, va_list arguments) {
    char text[200];
    vsnprintf(text, sizeof text, format, arguments);
    printed += who + std::string(text);
    return 1;
}
int vprint_hook(ZeqGlobal*, const char* format, va_list arguments) {
    return print_to_text("vprint ", format, arguments);
}
int print_hook(ZeqGlobal*, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int count = print_to_text("print ", format, arguments);
    va_end(arguments);
    return count;
}
int print_function(FILE*, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int count = print_to_text("function ", format, arguments);
    va_end(arguments);
    return count;
}

TEST(Print, AsksTheApplicationsFunctionsInOrder) {
    TestWorld world({integer()});
    const auto print = [&] {
        printed.clear();
        zeqPrint(world, "%-3d|%.2f|%*s|%ld%% %g %c", 7, 2.5, 4, "ab", 1L << 40, 0.5, 'x');
        return printed;
    };
    const std::string text = "7  |2.50|  ab|1099511627776% 0.5 x";
    world->printFunction = print_function;
    EXPECT_EQ(print(), "function " + text);
    zeqSetUserPrint(world, nullptr, print_hook);
    EXPECT_EQ(print(), "print " + text);
    zeqSetUserVprint(world, nullptr, vprint_hook);
    EXPECT_EQ(print(), "vprint " + text);

    zeqSetUserPrint(world, nullptr, nullptr);
    zeqSetUserVprint(world, nullptr, nullptr);
    world->traceStream = nullptr;
    EXPECT_EQ(print(), "");
}

TEST(Print, GoesToTheTraceFileWhileThatIsOpen) {
    const std::string path = testing::TempDir() + "qorvun_trace_" + std::to_string(getpid());
    TestWorld world({integer()});
    FILE* const stream = world->traceStream;
    EXPECT_EQ(zeqCloseTraceFile(world), 0);
    EXPECT_EQ(zeqOpenTraceFile(world, "/no/such/folder/trace"), 27);
    EXPECT_EQ(world->traceStream, stream);
    EXPECT_EQ(zeqOpenTraceFile(world, path.c_str()), 0);
    EXPECT_EQ(zeqOpenTraceFile(world, path.c_str()), 28);
    zeqPrint(world, "traced %d", 1);

    // A stream that the application chooses meanwhile is its own, and stays.
    FILE* const other = tmpfile();
    zeqSetUserPrint(world, other, nullptr);
    EXPECT_EQ(zeqCloseTraceFile(world), 0);
    EXPECT_EQ(world->traceStream, other);
    EXPECT_EQ(fclose(other), 0);

    std::ifstream file(path);
    EXPECT_EQ(std::string(std::istreambuf_iterator(file), {}), "traced 1");
    remove(path.c_str());
}

}  // namespace
}  // namespace qorvun::test
