// XML character data into stored values, for the decoders of XER and E-XER. Each has its own way to get at
// the text of a value; once that is in one piece its size is known, and the rest is the same.
//
// What exceeds size_limit() ends the call, unless the type is extensible and keeps what fits.
#pragma once

#include <optional>
#include <string_view>

#include "codec/value_slot.h"
#include "values/oid/object_identifier.h"

namespace qorvun {

// The text is no value of this type.
[[noreturn]] void fail_value_expected(World& world, const TypeRecord& type);

// The control character that an empty element of this name stands for (X.680 12.15.5).
std::optional<uint8_t> control_character(std::string_view name);

// Characters as the type stores them: of one octet, UTF-8, or native wide ones. Also times that are held as
// text. While the call checks constraints, UTF-8, IRIs and times must be valid.
void store_characters(World& world, const ValueSlot& slot, const StringView& characters, bool checking);

// `digits` are nothing but hexadecimal digits; an odd number of them is refused.
void store_hexadecimal(World& world, const ValueSlot& slot, std::string_view digits, bool checking);

// `digits` are nothing but 0 and 1. Of named bits, zeros at the end are dropped or added as the size demands.
void store_bits(World& world, const ValueSlot& slot, std::string_view digits, bool checking);
// Fills one octet for each eight of such digits, and one for the rest.
void pack_bits(std::string_view digits, uint8_t* octets);

// Moves `at` past decimal digits, if there are any, and returns their value. More than 64 bits end the call.
uint64_t take_decimal(World& world, const char*& at, const char* end);

// The arcs of an OBJECT IDENTIFIER or RELATIVE-OID: 840, member-body, us(840). What stands between them is
// the caller's to read.
class ArcReader {
public:
    // `arcs` is scratch.
    ArcReader(World& world, const TypeRef& type, WorkVec<uint64_t>& arcs);

    // Moves `at` past one arc, or past the character at fault.
    void take(const char*& at, const char* end);

    void store(const ValueSlot& slot, bool checking);

private:
    // One arc, as a number or by its name; not a subidentifier of X.690.
    uint64_t zeqXGetSubId(const char*& at, const char* end);
    [[noreturn]] void refuse(const char*& at, const char* end) const;

    World& world_;
    TypeRef type_;
    ArcRules rules_;
    WorkVec<uint64_t>& arcs_;
};

}  // namespace qorvun
