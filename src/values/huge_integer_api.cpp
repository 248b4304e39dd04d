// HUGE INTEGERs as applications see them: octets by length and address.
#include <cstring>

#include "core/call.h"
#include "model/constraints.h"
#include "model/fields.h"
#include "qorvun/values.h"
#include "values/huge_integer.h"

using namespace qorvun;

// Moves the pointer, not the octets: 00 00 05 comes back as length 1 with the address two further
// on. The caller's pointer may then no longer be the start of its block.
uint8_t* zeqToCanonicalHugeInt(uint32_t* length, uint8_t** octets, int isUnsigned) {
    const size_t trimmed = trim_huge({*octets, *length}, isUnsigned != 0).size();
    *octets += *length - trimmed;
    *length = static_cast<uint32_t>(trimmed);
    return *octets;
}

// Here the address stays and the octets move to its front; the return value is their new length.
uint32_t zeqHugeIntToCanonical(uint8_t* octets, uint32_t length, int isUnsigned) {
    const HugeInteger trimmed = trim_huge({octets, length}, isUnsigned != 0);
    // Source and destination can overlap, which memmove allows.
    if (trimmed.size() < length) memmove(octets, trimmed.data(), trimmed.size());
    return static_cast<uint32_t>(trimmed.size());
}

int zeqCmpHugeInt(uint32_t lengthA, const uint8_t* a, uint32_t lengthB, const uint8_t* b, int isUnsigned) {
    const std::strong_ordering order = order_huge({a, lengthA}, {b, lengthB}, isUnsigned != 0);
    // Turns the ordering into 1, 0 or -1.
    return (order > 0) - (order < 0);
}

// The low octet of the flags tells how the operands are read; any flag makes the sum unsigned.
uint8_t* zeqAddHugeInt(uint32_t lengthA, const uint8_t* a, uint32_t lengthB, const uint8_t* b,
                       uint32_t* length, uint8_t* buffer, int flags) {
    // The length comes in as the size of the buffer and goes out as that of the sum. The sum ends
    // where the buffer ends, so the returned address is usually not the buffer's own.
    uint8_t* const end = buffer + *length;
    // With flags of 0x100 the operands are signed but the sum is not: 7F + 01 gives 00 80, which
    // the second trimming cuts to 80.
    const HugeInteger sum = add_huge({a, lengthA}, {b, lengthB}, (flags & 0xFF) != 0, {buffer, end});
    *length = static_cast<uint32_t>(trim_huge(sum, flags != 0).size());
    return end - *length;
}

// Uses length and buffer as zeqAddHugeInt does. The difference is unsigned, so flags above the low
// octet change nothing.
uint8_t* zeqSubHugeInt(uint32_t lengthA, const uint8_t* a, uint32_t lengthB, const uint8_t* b,
                       uint32_t* length, uint8_t* buffer, int flags) {
    uint8_t* const end = buffer + *length;
    const bool isUnsigned = (flags & 0xFF) != 0;
    *length =
        static_cast<uint32_t>(subtract_huge({a, lengthA}, {b, lengthB}, isUnsigned, {buffer, end}).size());
    return end - *length;
}

char* zeqHugeToHexString(ZeqGlobal* record, uint32_t length, const uint8_t* octets, int isUnsigned) {
    World* const world = world_of(record);
    if (!world) return nullptr;
    // Two for "0x", one for a possible extra 0, two for each octet and one for the NUL. Widening
    // first keeps a large length from wrapping in 32 bits.
    const size_t room = size_t{length} * 2 + 4;
    // Outside a call nobody gives work memory back: the world's own chunk serves, for one text at a time.
    const bool inCall = world->in_call();
    if (!inCall && room > sizeof world->work.own) return nullptr;
    const auto take_room = [&] { return work_room(*world, room); };
    auto* const text = static_cast<char*>(inCall ? if_memory_allows(*world, take_room) : world->work.own);
    if (!text) return nullptr;
    TextRoom digits({text, room});
    write_huge_hex({octets, length}, isUnsigned != 0, digits);
    digits.add('\0');
    return text;
}

void zeqGetHugeIntBounds(ZeqGlobal* record, TypeRecord* type, uint32_t* lowerLength, uint8_t** lower,
                         uint32_t* upperLength, uint8_t** upper) {
    *lowerLength = *upperLength = 0;
    *lower = *upper = nullptr;
    const ConstraintRecord* const constraints = record->controlTable->constraints;
    if (!constraints) return;
    // A bound is held like a value of the type.
    const auto read = [&](const void* bound, uint32_t* length, uint8_t** octets) {
        // A missing bound keeps the length 0 and the null address set at the start. A present one
        // yields the address stored in it, so the caller gets the constraint's own octets and no
        // copy.
        if (!bound) return;
        *length = static_cast<uint32_t>(zeq_get_uint(bound, type->fieldWidth));
        *octets = load<uint8_t*>(static_cast<const uint8_t*>(bound) + type->dataOffset);
    };
    const ConstraintRecord& first = constraints[type->constraints];
    // The first constraint record of the type decides; with another kind there, no bounds are
    // reported.
    if (first.kind != ZEQ_CK_PER_RANGE && first.kind != ZEQ_CK_PER_LOWER_BOUND) return;
    const StoredBounds bounds = bounds_of(first, *type);
    read(bounds.lower, lowerLength, lower);
    read(bounds.upper, upperLength, upper);
}
