// NULL, BOOLEAN, INTEGER, ENUMERATED, REAL and OBJECT IDENTIFIER.
#include <bit>
#include <charconv>

#include "codec/contents_octets.h"
#include "codec/real_sink.h"
#include "oer/decoder.h"
#include "values/huge_integer.h"
#include "values/real/decimal_real.h"

namespace qorvun::oer {

const uint8_t* Decoder::decode_null(const ValueSlot& slot, const uint8_t* at) {
    new_value(world_, slot);
    trace_.note(0, [] { return "NULL"; });
    return at;
}

const uint8_t* Decoder::decode_boolean(const ValueSlot& slot, const uint8_t* at) {
    const uint8_t octet = read_char(at);
    if (canonical_ && octet != 0 && octet != 0xFF) fail(world_, Row::ValueMisencoded);
    *new_value(world_, slot).place = octet != 0;
    trace_.note(1, [&] { return octet ? "TRUE" : "FALSE"; });
    return at;
}

// ---- INTEGER and ENUMERATED (X.696 10, 11) ----------------------------------------------------------------

const uint8_t* Decoder::decode_integer(const ValueSlot& slot, const uint8_t* at) {
    const unsigned width = slot.type->fieldWidth, fixed = fixed_octets(slot.type.record());
    const uint64_t size = fixed ? fixed : read_length(at);
    if (size == 0 || size > width || size > sizeof(uint64_t)) fail(world_, Row::ValueMisencoded);
    const Octets octets = read_bytes(at, size);
    const bool isUnsigned = slot.type.kind() == Kind::UnsignedInteger;
    if (canonical_ && !fixed && trim_huge(octets, isUnsigned).size() != size)
        fail(world_, Row::IntegerNeedlesslyLong);

    uint8_t* const place = new_value(world_, slot).place;
    if (isUnsigned) {
        zeq_set_uint(world_, place, width, unsigned_of(octets), Row::UnsignedIntegerTooLong);
        trace_.note(size, [&] { return trace_number(world_, unsigned_of(octets)); });
    } else {
        zeq_set_int(world_, place, width, signed_of(octets), Row::IntegerTooLong);
        trace_.note(size, [&] { return trace_number(world_, signed_of(octets)); });
    }
    return at;
}

const uint8_t* Decoder::decode_enumerated(const ValueSlot& slot, const uint8_t* at) {
    const bool isUnsigned = slot.type.kind() == Kind::UnsignedEnumerated;
    Octets octets = read_bytes(at, 1);
    if (octets[0] & 0x80) {
        const size_t size = octets[0] & 0x7F;
        if (size == 0 || size > sizeof(int64_t) + isUnsigned) fail(world_, Row::ValueMisencoded);
        octets = read_bytes(at, size);
    }
    const Octets shortest = trim_huge(octets, false);
    if (shortest.size() > sizeof(int64_t)) fail(world_, Row::IntegerTooLong, shortest.size());
    const int64_t number = signed_of(shortest);
    if (isUnsigned ? !std::in_range<uint32_t>(number) : !std::in_range<int32_t>(number))
        fail(world_, Row::IntegerTooLong, number);
    if (canonical_ && shortest.size() != octets.size()) fail(world_, Row::IntegerNeedlesslyLong);

    uint8_t* const place = new_value(world_, slot).place;
    if (isUnsigned)
        zeq_set_uint(world_, place, slot.type->fieldWidth, static_cast<uint64_t>(number),
                     Row::IntegerTooLong);
    else
        zeq_set_int(world_, place, slot.type->fieldWidth, number, Row::IntegerTooLong);
    trace_.note(octets.size(), [&] { return trace_number(world_, number); });
    return at;
}

const uint8_t* Decoder::decode_huge(const ValueSlot& slot, const uint8_t* at) {
    const unsigned fixed = fixed_octets(slot.type.record());
    const uint64_t size = fixed ? fixed : read_length(at);
    if (size > kLongestHuge) fail(world_, Row::IntegerLengthTooLong, size);
    if (size == 0) fail(world_, Row::ValueMisencoded);
    const Octets octets = read_bytes(at, size);
    const Octets shortest = trim_huge(octets, is_unsigned_huge(slot.type.record()));
    if (canonical_ && !fixed && shortest.size() != size) fail(world_, Row::IntegerNeedlesslyLong);
    store_octets(slot, shortest);
    trace_.note(size, [&] { return trace_octets(world_, octets); });
    return at;
}

// ---- REAL (X.696 12) --------------------------------------------------------------------------------------

const uint8_t* Decoder::decode_real(const ValueSlot& slot, const uint8_t* at) {
    if (const unsigned fixed = fixed_octets(slot.type.record())) {
        if (fixed != sizeof(float) && fixed != sizeof(double)) fail(world_, Row::UnknownSize, fixed);
        decode_ieee(slot, read_bytes(at, fixed));
    } else {
        const Octets contents = read_counted(at);
        decode_real_contents(slot, contents);
        trace_.note(contents.size(), [&] { return trace_real_contents(world_, contents); });
    }
    return at;
}

namespace {

// The double with the fewest digits that is sent as this float: 0.1, not 0.10000000149011612.
double with_fewest_digits(float number) {
    char text[kRealTextRoom];
    double shortest = 0;
    std::from_chars(text, std::to_chars(text, std::end(text), number).ptr, shortest);
    return static_cast<float>(shortest) == number ? shortest : number;
}

}  // namespace

// A number is stored as it comes: an infinity of IEEE 754 stays one.
void Decoder::decode_ieee(const ValueSlot& slot, Octets octets) {
    const uint64_t bits = unsigned_of(octets);
    const bool isFloat = octets.size() == sizeof(float);
    const double number =
        isFloat ? std::bit_cast<float>(static_cast<uint32_t>(bits)) : std::bit_cast<double>(bits);
    trace_.note(octets.size(), [&] { return trace_ieee(world_, number); });
    const RealSpecial special = classify(number);
    if (slot.type.kind() == Kind::RealText) {
        if (special != RealSpecial::None) return store_special(world_, slot, special);
        return store_real(world_, slot, isFloat ? with_fewest_digits(static_cast<float>(number)) : number);
    }
    const ValueRef value = new_value(world_, slot);
    if (slot.type.kind() == Kind::RealMixed) return store(value.data(), number);
    if (slot.type->valueSize == octets.size())
        return put_uint(value.place, static_cast<unsigned>(octets.size()), bits);
    if (isFloat) return store(value.place, number);
    const auto narrow = static_cast<float>(number);
    if (std::isinf(narrow) && special == RealSpecial::None) fail(world_, Row::RealTooLarge);
    store(value.place, narrow);
}

// Under C-OER a number must come in base 2, a text in base 10, or it would not be sent on as it came.
void Decoder::decode_real_contents(const ValueSlot& slot, Octets contents) {
    if (contents.empty()) return store_real(world_, slot, 0);
    const Kind kind = slot.type.kind();
    const unsigned first = contents[0];
    if (first & 0x80) {
        if (canonical_ && kind == Kind::RealText) fail(world_, Row::ValueMisencoded);
        const BinaryReal real = read_canonical_binary_real(contents, world_.mode.relaxed);
        if (real.fault != Row::NoMessage) fail(world_, real.fault, real.argument);
        return store_real(world_, slot, real.value());
    }
    if (first & 0x40) {
        if (first > static_cast<unsigned>(RealSpecial::MinusZero) || contents.size() > 1)
            fail(world_, Row::ReservedReal);
        return store_special(world_, slot, static_cast<RealSpecial>(first));
    }
    if (kind == Kind::Real ? canonical_ || contents.size() < 2 : contents.size() < 3)
        fail(world_, Row::ValueMisencoded);
    if (first != static_cast<unsigned>(NrForm::Nr3)) fail(world_, Row::ReservedReal);
    store_decimal_real(world_, slot, as_text(contents.subspan(1)));
}

// ---- OBJECT IDENTIFIER and RELATIVE-OID (X.696 21, 22) ----------------------------------------------------

const uint8_t* Decoder::decode_arcs(const ValueSlot& slot, const uint8_t* at) {
    const Octets contents = read_counted(at);
    const uint64_t count = count_arcs(contents);
    if (count == 0) fail(world_, Row::ValueMisencoded);
    if (count > limit_of(slot)) fail(world_, Row::SizeViolated, count);
    store_arcs(world_, slot, contents, count, true);
    trace_.note(contents.size(), [&] { return trace_arcs(world_, Arcs(slot.value())); });
    return at;
}

const uint8_t* Decoder::decode_encoded_oid(const ValueSlot& slot, const uint8_t* at) {
    const uint64_t length = read_length(at);
    if (length == 0) fail(world_, Row::ValueMisencoded);
    if (length > limit_of(slot)) fail(world_, Row::SizeViolated, length);
    const Octets contents = read_bytes(at, length);
    store_octets(slot, contents);
    trace_.note(length, [&] {
        return trace_encoded_oid(world_, contents, slot.type.kind() == Kind::RelativeOidEncoded);
    });
    return at;
}

}  // namespace qorvun::oer
