// The message table that applications read too.
#include "core/errors/messages.h"

const MessageEntry zeqErrMsgs[325] = {
#define ROW(number, name, returnCode, flags, text) {text, returnCode, flags},
#include "core/errors/message_rows.inc"
#undef ROW
};

// Stops the build when a row's number differs from its position in the list, since message()
// indexes the table by Row.
#define ROW(number, name, returnCode, flags, text) \
    static_assert(static_cast<uint32_t>(qorvun::Row::name) == number);
#include "core/errors/message_rows.inc"
#undef ROW
