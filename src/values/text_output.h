// Handing a text to an application that passes a buffer of its own or asks for one.
#pragma once

#include "qorvun/api.h"

namespace qorvun {

// `put` writes at most `longest` characters from the address it is given and returns the end of them. False
// without memory.
template <class Put>
bool give_text(ZeqGlobal* world, char** output, size_t longest, Put put) {
    if (!*output) *output = static_cast<char*>(zeqMalloc(world, longest + 1));
    if (!*output) return false;
    *put(*output) = '\0';
    return true;
}

}  // namespace qorvun
