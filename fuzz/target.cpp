#include "target.h"

#include <gtest/gtest.h>

#include "support/counting_memory.h"

using namespace qorvun::fuzz;
using qorvun::test::CountingMemory;

int qorvun::fuzz::print_nowhere(ZeqGlobal*, const char* format, va_list arguments) {
    char line[1000];
    return vsnprintf(line, sizeof line, format, arguments);
}

// With `--write-seeds FOLDER` a target does only that.
extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
    testing::FLAGS_gtest_break_on_failure = true;  // of what the test support checks
    if (*count == 3 && std::string_view((*arguments)[1]) == "--write-seeds") {
        write_seeds((*arguments)[2]);
        exit(0);
    }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    const auto leaves_memory = [&] {
        const uint64_t live = CountingMemory::live();
        try_input({octets, size});
        return CountingMemory::live() != live;
    };
    // A world keeps what it has found out about a type, but only once.
    if (leaves_memory() && leaves_memory()) {
        fprintf(stderr, "Not released:%s\n", CountingMemory::describe_live().c_str());
        abort();
    }
    return 0;
}
