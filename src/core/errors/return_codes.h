// The codes that API functions return without a message, where more than one of them does. A message brings
// the code of its own row.
#pragma once

namespace qorvun {

inline constexpr int kSuccess = 0;
inline constexpr int kBufferTooSmall = 1;  // the caller's
inline constexpr int kBadPduNumber = 3;
inline constexpr int kEndOfInput = 4;
inline constexpr int kBadInput = 5;
inline constexpr int kBadArgument = 6;
inline constexpr int kOutOfMemory = 8;
inline constexpr int kNullPointer = 11;
inline constexpr int kBadTime = 12;
inline constexpr int kInternalError = 18;
inline constexpr int kNoControlTable = 20;
inline constexpr int kNotSupported = 25;

}  // namespace qorvun
