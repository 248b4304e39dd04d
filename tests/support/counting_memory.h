// Memory functions that remember every allocation, fail on request, and hand out memory that isn't clear.
#pragma once

#include <cstdint>
#include <string>

namespace qorvun::test {

class CountingMemory {
public:
    static void* allocate(uint64_t size);  // suits mallocp and ZeqGlobal::mallocFn
    static void release(void* address);

    // The k-th allocation from now on fails, and all that follow it; 0: none.
    static void fail_at(uint64_t k);
    // So many octets more can be live from now on.
    static void leave(uint64_t octets);
    static uint64_t allocations();             // since the start of the program
    static uint64_t live();                    // pieces that were not released
    static uint64_t take_peak();               // the most octets that were live since the last question
    static uint64_t number_of(void* address);  // of a live piece, counted from 1; 0: none
    // The live pieces, for failure output.
    static std::string describe_live();
};

}  // namespace qorvun::test
