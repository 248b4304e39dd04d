// The codes that API functions return without a message, where more than one of them does. A message brings
// the code of its own row.
#pragma once

#include "qorvun/return_codes.h"

namespace qorvun {

inline constexpr int kSuccess = ZEQ_SUCCESS;
inline constexpr int kBufferTooSmall = ZEQ_BUFFER_TOO_SMALL;  // the caller's
inline constexpr int kBadPduNumber = ZEQ_BAD_PDU_NUMBER;
inline constexpr int kEndOfInput = ZEQ_END_OF_INPUT;
inline constexpr int kBadInput = ZEQ_BAD_INPUT;
inline constexpr int kBadArgument = ZEQ_BAD_ARGUMENT;
inline constexpr int kOutOfMemory = ZEQ_OUT_OF_MEMORY;
inline constexpr int kNullPointer = ZEQ_NULL_POINTER;
inline constexpr int kBadTime = ZEQ_BAD_TIME;
inline constexpr int kInternalError = ZEQ_INTERNAL_ERROR;
inline constexpr int kNoControlTable = ZEQ_NO_CONTROL_TABLE;
inline constexpr int kNotSupported = ZEQ_NOT_SUPPORTED;

}  // namespace qorvun
