// The messages the library raises, by readable name. Rows, names and texts come from one list,
// message_rows.inc.
#pragma once

#include <cstdint>

#include "qorvun/variables.h"

namespace qorvun {

enum class Row : uint32_t {
#define ROW(number, name, returnCode, flags, text) name,
#include "core/errors/message_rows.inc"
#undef ROW
};

// What follows the text; low four bits of a row's flags.
enum class ArgumentKind : uint32_t {
    None = 0,
    Name = 1,  // of the PDU or type being coded
    TagPair = 2,
    Signed = 3,
    Unsigned = 4,
    Double = 5,
    Quoted = 6,
    Character = 7,
    QuotedNumber = 8,  // a number that is held as text
    Plain = 9,
};

constexpr uint32_t kArgumentKindMask = 0x0f;
constexpr uint32_t kSevere = 0x20;     // a decoder that prints its messages and goes on stops here
constexpr uint32_t kNoContext = 0x40;  // neither the path to the value nor the position follows

inline const MessageEntry& message(Row row) {
    return zeqErrMsgs[static_cast<uint32_t>(row)];
}

inline ArgumentKind argument_kind(const MessageEntry& entry) {
    return static_cast<ArgumentKind>(entry.flags & kArgumentKindMask);
}

}  // namespace qorvun
