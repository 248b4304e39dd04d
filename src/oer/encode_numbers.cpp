// NULL, BOOLEAN, INTEGER, ENUMERATED, REAL and OBJECT IDENTIFIER.
#include <bit>
#include <cmath>
#include <utility>

#include "codec/contents_octets.h"
#include "oer/encoder.h"
#include "values/huge_integer.h"
#include "values/real/real_in_call.h"
#include "values/real/real_special.h"

namespace qorvun::oer {

// A NULL has no octets, so at comes back unchanged; encode_open_type adds one itself where it
// needs it.
uint8_t* Encoder::encode_null(const ValueRef&, uint8_t* at) {
    trace_.note(0, [] { return "NULL"; });
    return at;
}

uint8_t* Encoder::encode_boolean(const ValueRef& value, uint8_t* at) {
    trace_.note(1, [&] { return *value.place ? "TRUE" : "FALSE"; });
    // Whatever is not 0 in memory counts as true, so a stored 1 goes out as 0xFF.
    return write_char(at, *value.place ? 0xFF : 0);
}

// ---- INTEGER and ENUMERATED (X.696 10, 11) ----------------------------------------------------------------

uint8_t* Encoder::encode_integer(const ValueRef& value, uint8_t* at) {
    // Kinds other than Integer are read as unsigned. This decides the shortest length too: 200
    // takes one octet unsigned, but two with a sign.
    const bool isSigned = value.type.kind() == Kind::Integer;
    const int64_t withSign = zeq_get_int(value.place, value.type->fieldWidth);
    const uint64_t number = isSigned ? static_cast<uint64_t>(withSign) : value.count_field();
    const unsigned shortest = isSigned ? int_length(withSign) : uint_length(number);
    const unsigned fixed = fixed_octets(value.type.record());
    // The value is held in 64 bits, so a wider fixed size can't be served from here.
    if (fixed > sizeof number) fail(world_, Row::ValueMisencoded);
    // With one fixed octet, 300 needs two and is refused rather than cut off.
    if (fixed && shortest > fixed)
        fail(world_, isSigned ? Row::ValueRangeSigned : Row::ValueRangeUnsigned, number);
    const unsigned size = fixed ? fixed : shortest;
    trace_.note(size,
                [&] { return isSigned ? trace_number(world_, withSign) : trace_number(world_, number); });
    // A length goes in front just where the type fixes no size: a signed 300 is then 02 01 2C, and
    // in four fixed octets 00 00 01 2C.
    return write_int(at, number, size, !fixed);
}

uint8_t* Encoder::encode_enumerated(const ValueRef& value, uint8_t* at) {
    const bool isSigned = value.type.kind() == Kind::Enumerated;
    // An unsigned number too large for int64_t turns negative here, and the range check below then
    // refuses it.
    const int64_t number = isSigned ? zeq_get_int(value.place, value.type->fieldWidth)
                                    : static_cast<int64_t>(value.count_field());
    if (isSigned ? !std::in_range<int32_t>(number) : !std::in_range<uint32_t>(number))
        fail(world_, isSigned ? Row::IntegerTooLong : Row::UnsignedIntegerTooLong, number);
    // The length allows for a sign even when the stored number is unsigned, because the encoding
    // is signed: 200 takes two octets.
    const unsigned size = int_length(number);
    trace_.note(size, [&] { return trace_number(world_, number); });
    // Numbers from 0 to 127 are a single octet. Others have an octet in front with the high bit
    // set and the length below it: 128 becomes 82 00 80, and -1 becomes 81 FF.
    if (number < 0 || number >= 0x80) at = write_char(at, 0x80 | size);
    return write_int(at, static_cast<uint64_t>(number), size, false);
}

uint8_t* Encoder::encode_huge(const ValueRef& value, uint8_t* at) {
    const StringView stored = contents_of(value);
    if (stored.count == 0) fail(world_, Row::ValueMisencoded);
    const bool isUnsigned = is_unsigned_huge(value.type.record());
    // Needless leading octets are dropped before the length is compared, so a number stored with
    // padding still fits if its shortest form does.
    const Octets octets = trim_huge({stored.octets(), stored.count}, isUnsigned);
    const unsigned fixed = fixed_octets(value.type.record());
    if (octets.size() > (fixed ? fixed : kLongestHuge))
        fail(world_, Row::IntegerLengthTooLong, octets.size());
    trace_.note(fixed ? fixed : octets.size(), [&] { return trace_octets(world_, octets); });
    if (!fixed) return write_counted(at, octets);
    // Pads in front up to the fixed size, with the sign if there is one: 80 in four octets becomes
    // FF FF FF 80 when signed and 00 00 00 80 when unsigned. The check above keeps the subtraction
    // from wrapping.
    return append(fill(at, fixed - octets.size(), !isUnsigned && octets[0] & 0x80 ? 0xFF : 0), octets);
}

// ---- REAL (X.696 12) --------------------------------------------------------------------------------------

namespace {

// A stored word is told by its first letter and its length.
RealSpecial special_word(const StoredReal& real) {
    using enum RealSpecial;
    for (const RealSpecial special : {PlusInfinity, MinusInfinity, NotANumber}) {
        const std::string_view word = zeq_get_float_special_kind_string(static_cast<uint32_t>(special), 1);
        if (real.text.size() == word.size() && real.text[0] == word[0]) return special;
    }
    return None;
}

double number_of(World& world, const StoredReal& real) {
    if (!real.isText) return real.number;
    // Words must be sorted out before checked_real, which takes the text as a number.
    if (const RealSpecial special = special_word(real); special != RealSpecial::None)
        return special_value<double>(special);
    const double number = to_double(checked_real(world, real.text));
    // The largest double is refused along with infinity, so text gives an infinity only through
    // its word.
    if (std::abs(number) >= std::numeric_limits<double>::max()) fail(world, Row::RealTooLarge);
    return number;
}

}  // namespace

uint8_t* Encoder::encode_real(const ValueRef& value, uint8_t* at) {
    if (const unsigned fixed = fixed_octets(value.type.record())) return encode_ieee(value, fixed, at);
    const RealSpecial word = special_word(stored_real(world_, value));
    // The enumerator's value is itself the one contents octet of a special value, so those values
    // are part of the encoding. For an ordinary number, real_contents gets the whole room.
    uint8_t room[kLongestBinaryReal] = {static_cast<uint8_t>(word)};
    const Octets contents = word == RealSpecial::None
                                ? real_contents(world_, value, DecimalText::Canonical, room)
                                : Octets(room, 1);
    trace_.note(contents.size(), [&] { return trace_real_contents(world_, contents); });
    return write_counted(at, contents);
}

// The octets are the stored number. Only the largest double, an infinity, becomes that of IEEE 754 in four.
uint8_t* Encoder::encode_ieee(const ValueRef& value, unsigned size, uint8_t* at) {
    const double number = number_of(world_, stored_real(world_, value));
    auto bits = std::bit_cast<uint64_t>(number);
    // Covers a stored number that already has the size to be sent; its bits are taken from memory.
    if (value.type.kind() == Kind::Real && value.type->valueSize == size) {
        bits = zeq_get_uint(value.place, size);  // a conversion could change a NaN
    } else if (size == sizeof(float)) {
        const auto narrow = static_cast<float>(number);
        // An infinity that wasn't one before the conversion is an overflow: 1e39 fits a double but
        // not a float, and is refused.
        if (std::isinf(narrow) && classify(number) == RealSpecial::None) fail(world_, Row::RealTooLarge);
        bits = std::bit_cast<uint32_t>(narrow);
    } else if (size != sizeof(double)) {
        fail(world_, Row::UnknownSize, size);
    }
    trace_.note(size, [&] { return trace_ieee(world_, number); });
    return write_int(at, bits, size, false);
}

// ---- OBJECT IDENTIFIER and RELATIVE-OID (X.696 21, 22) ----------------------------------------------------

uint8_t* Encoder::encode_arcs(const ValueRef& value, uint8_t* at) {
    const Arcs arcs(value);
    check_size(value, arcs.count(), Row::SizeExceeded);
    // The size is needed before the arcs are written, for the length and for the room. As
    // write_arcs is given no end, it must write exactly that many octets.
    const size_t size = checked_size_of_arcs(world_, arcs, Row::BadOidValue);
    trace_.note(size, [&] { return trace_arcs(world_, Arcs(value)); });
    return write_arcs(arcs, out_.room_behind(write_length(at, size), size));
}

uint8_t* Encoder::encode_encoded_oid(const ValueRef& value, uint8_t* at) {
    const StringView stored = contents_of(value);
    // An identifier without octets has no arc, so it is refused before the size constraint is
    // looked at.
    if (stored.count == 0) fail(world_, Row::BadOidValue, 0);
    check_size(value, stored.count, Row::SizeExceeded);
    const Octets contents(stored.octets(), stored.count);
    trace_.note(contents.size(), [&] {
        return trace_encoded_oid(world_, contents, value.type.kind() == Kind::RelativeOidEncoded);
    });
    return write_counted(at, contents);
}

}  // namespace qorvun::oer
