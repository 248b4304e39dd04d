// The contents octets of X.690 that the packed and the octet rules take over: those of REAL, OBJECT
// IDENTIFIER and INTEGER. What surrounds them, and how large a value may be, is each rule's own.
#pragma once

#include <span>

#include "codec/number_texts.h"
#include "codec/value_slot.h"
#include "values/real/binary_real.h"

namespace qorvun {

// ---- REAL (X.690 8.5); decoders have values/real/binary_real.h and codec/real_sink.h

enum class DecimalText : bool { Stored, Canonical };  // as it is, or in the form of X.690 11.3.2

// Of any stored form: a number in base 2, a text in its decimal form. They stand in `room` or in work memory.
std::span<const uint8_t> real_contents(World& world, const ValueRef& value, DecimalText style,
                                       std::span<uint8_t, kLongestBinaryReal> room);

// What a trace shows of any contents, also of misencoded ones.
const char* trace_real_contents(World& world, std::span<const uint8_t> contents);

// ---- OBJECT IDENTIFIER held as numbers (X.690 8.19)

// Octets of the contents. Arcs that X.660 doesn't allow, or fewer than two, end the call.
size_t checked_size_of_arcs(World& world, const Arcs& arcs, Row refusal = Row::BadOid);

// Writes that many octets and returns the position behind them.
uint8_t* write_arcs(const Arcs& arcs, uint8_t* out);

// 0 when the contents are empty or end inside a subidentifier.
uint64_t count_arcs(std::span<const uint8_t> contents);

// `count` is theirs, and has been compared with size_limit(). `padded`: a subidentifier may begin with 80.
void store_arcs(World& world, const ValueSlot& slot, std::span<const uint8_t> contents, uint64_t count,
                bool padded);

// ---- HUGE INTEGER (X.690 8.3)

// The shortest two's complement of stored octets: an unsigned value whose first bit is set gets 00 in front,
// in work memory. No octets, or too many, end the call.
std::span<const uint8_t> huge_contents(World& world, const TypeRecord& type, std::span<const uint8_t> stored);

}  // namespace qorvun
