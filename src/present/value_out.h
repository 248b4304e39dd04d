// Where the value printer's text goes, and the printers of each family of types.
#pragma once

#include "core/world.h"
#include "model/value.h"
#include "present/print_out.h"

namespace qorvun {

class ValueOut : public PrintOut {
public:
    explicit ValueOut(World& printing)
        : PrintOut(printing.record),
          world(printing),
          width(printing.record->lineWidth > 0 ? static_cast<uint64_t>(printing.record->lineWidth) : kNone) {}

    World& world;
    const uint64_t width;  // how much is shown of one value; each printer says what it counts
};

// The level of a line that begins now: that of the value being printed, less `adjust`.
int line_level(World& world, int adjust);
void new_line(ValueOut& out, int adjust);

void print_time(ValueOut& out, const TimeStruct& time, bool isUtcTime);

// Strings in one piece and in segments.
void print_bits(ValueOut& out, const ValueRef& value);
void print_octets(ValueOut& out, const ValueRef& value);
void print_characters(ValueOut& out, const ValueRef& value);

// OBJECT IDENTIFIERs and RELATIVE-OIDs, with the name that the control table has for the value.
void print_oid(ValueOut& out, const ValueRef& value);

}  // namespace qorvun
