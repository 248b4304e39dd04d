// Internal flags: the switches for generated code and tools that zeqSetInternalFlags sets.
#pragma once

#include <cstdint>

#include "qorvun/constraints.h"

namespace qorvun {

enum InternalFlag : uint64_t {
    kNegativeIsInner = 0x1,      // the printer takes a negative PDU number for a value inside another
    kByTypeIndex = 0x2,          // PDU numbers are type indexes, except for decoders
    kOwnObjects = 0x4,           // with that one: no value refers to its input
    kFreesEmptyEncodings = 0x8,  // a release frees the encoding of an open type whatever its length
    kErrorPath = ZEQ_ERROR_PATH,
    kKeepContained = 0x20,     // decoders leave the contents of strings encoded
    kFinalLineFeed = 0x200,    // behind an XML document
    kTimeStampStyle = 0x6000,  // a number: how the last time stamp that was converted was written
    kStarted = 0x8000,         // by zeqinit; nothing reads it
};

}  // namespace qorvun
