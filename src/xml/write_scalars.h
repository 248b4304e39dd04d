// The XML text of values that are no character strings and have no components.
//
// In the indented layout numbers, identifiers, bits and hexadecimal digits move to lines of their own when
// they and their end tag would pass the line. All other texts stay where they are.
#pragma once

#include <span>

#include "model/value.h"
#include "values/time/useful_time.h"
#include "xml/xml_out.h"

namespace qorvun {

// Where a text stands.
struct Surroundings {
    unsigned level = 0;     // of the element around it
    size_t endTagSize = 0;  // of that element; 0: the value has no element of its own
    bool maySpace = true;   // blanks and line breaks may be added, unless the document is compact
};

void write_integer(XmlOut& out, int64_t value, const Surroundings& around);
void write_integer(XmlOut& out, uint64_t value, const Surroundings& around);

// <name/>. Without an element around it, it begins the next line in place of taking one of its own.
void write_identifier(XmlOut& out, std::string_view name, const Surroundings& around);

// All of the bits, in groups of eight. Trailing zeros of named bits are the caller's to drop.
void write_bits(XmlOut& out, const uint8_t* octets, uint64_t bits, const Surroundings& around);

// Upper-case digits, in groups of four octets.
void write_hexadecimal(XmlOut& out, std::span<const uint8_t> octets, const Surroundings& around);

// These take a value that has been followed, in any stored form, and refuse what is wrong with it.
void write_huge_integer(XmlOut& out, const ValueRef& value);
void write_object_identifier(XmlOut& out, const ValueRef& value);  // or a RELATIVE-OID

// The text of a UTCTime or GeneralizedTime, in `room`. Canonical XER has it in UTC.
std::string_view _zeq_ex_format_time(World& world, const TimeStruct& time, TimeType type,
                                     std::span<char, kLongestTime> room);
// Of a value that is held as a TimeStruct.
void write_time(XmlOut& out, const ValueRef& value);

}  // namespace qorvun
