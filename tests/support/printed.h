// What a call prints: EXPECT_EQ(printed(world, [&] { zeqPrintHex(world, octets, 3); }), "414243\n").
#pragma once

#include <cstdlib>
#include <string>
#include <utility>

#include "qorvun/records.h"

namespace qorvun::test {

template <class Call>
std::string printed(ZeqGlobal* world, Call call) {
    char* text = nullptr;
    size_t size = 0;
    FILE* const usual = std::exchange(world->traceStream, open_memstream(&text, &size));
    call();
    // The usual stream is back in place before the close. Only after fclose() may text and size be
    // read, as open_memstream() updates them on a flush or close.
    fclose(std::exchange(world->traceStream, usual));
    const std::string result(text, size);
    free(text);
    return result;
}

}  // namespace qorvun::test
