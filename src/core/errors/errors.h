// Raising errors.
//
// A failing step names a row of the message table and its argument. The error routine in force composes the
// message (a quiet service's does not) and says whether the call may go on; when it may not, one exception
// takes the row to the nearest catcher: the scaffold of the call, or a trial that a decoder makes.
#pragma once

#include <concepts>
#include <cstdint>

#include "core/errors/messages.h"

namespace qorvun {

struct World;

struct Raised {
    Row row;
    int code;
};

enum class Verdict : uint8_t { End, GoOn };

// Raises nothing itself, since a memory fault is reported through it, too.
using ErrorRoutine = Verdict (*)(World&, Row, const void* argument);

// Whether the call may go on after a row: a BER-family decoder that prints its messages does, unless the row
// is severe.
Verdict verdict_on(const World&, Row);

// The usual error routine, of encoders and decoders alike. Composes the message with its argument, the path
// to the value and the position, and keeps the first code.
Verdict zeqDenError(World&, Row, const void* argument);

// In place of a message: the PDU's number and those of the components and elements down to the value,
// "5.3.2".
void compose_numbered_path(World&);

// Of services that tell the code of what went wrong and no more.
inline Verdict raise_quietly(World&, Row, const void*) {
    return Verdict::End;
}

// Gives back the memory of a message that exceeds the record's buffer.
void free_ext_errMsg(World&);

// For API functions that run no walk: composes the message and returns the row's code. The record may be
// without a world.
int zeq_apiError(ZeqGlobal* record, Row row, char prefix, const char* argument = "");
int zeq_apiError(ZeqGlobal* record, Row row, char prefix, int64_t argument);

struct TagPair {
    uint16_t found;
    uint16_t expected;  // 0: none to name
};

namespace detail {
void raise(World&, Row, const void* argument);  // may come back
[[noreturn]] void raise_for_good(World&, Row, const void* argument);
}  // namespace detail

// `report` may come back: a BER-family decoder that prints its messages goes on after a row that isn't
// severe. What follows it must stand on safe, clamped values. `fail` always ends the call.
[[gnu::cold]] inline void report(World& world, Row row) {
    detail::raise(world, row, nullptr);
}
[[noreturn, gnu::cold]] inline void fail(World& world, Row row) {
    detail::raise_for_good(world, row, nullptr);
}

// Arguments travel by address at the width that the row prints; numbers are widened here, so no caller can
// pass a narrower one.
[[gnu::cold]] void report(World& world, Row row, std::integral auto number) {
    const uint64_t wide = static_cast<uint64_t>(static_cast<int64_t>(number));
    detail::raise(world, row, &wide);
}
[[noreturn, gnu::cold]] void fail(World& world, Row row, std::integral auto number) {
    const uint64_t wide = static_cast<uint64_t>(static_cast<int64_t>(number));
    detail::raise_for_good(world, row, &wide);
}
[[gnu::cold]] inline void report(World& world, Row row, TagPair tags) {
    detail::raise(world, row, &tags);
}
[[noreturn, gnu::cold]] inline void fail(World& world, Row row, TagPair tags) {
    detail::raise_for_good(world, row, &tags);
}
[[gnu::cold]] inline void report(World& world, Row row, const char* text) {
    detail::raise(world, row, text);
}
[[noreturn, gnu::cold]] inline void fail(World& world, Row row, const char* text) {
    detail::raise_for_good(world, row, text);
}
[[noreturn, gnu::cold]] inline void fail(World& world, Row row, double number) {
    detail::raise_for_good(world, row, &number);
}

}  // namespace qorvun
