// Decoded contents into the stored form of a string.
#pragma once

#include "core/value_slot.h"

namespace qorvun {

// add() says how many bits, octets or characters come, and returns where their octets go; length field,
// padding, terminator and memory are taken care of. Strings in one piece get one add(), with the whole
// length; segmented ones get one for each segment. Wide characters are stored natively. finish() comes after
// the octets are there. What exceeds size_limit() is the caller's to refuse or to cut, before.
class StringSink {
public:
    StringSink(World& world, const ValueSlot& slot);

    uint8_t* add(uint64_t units);
    void finish() {
        if (slot_.type.kind() == Kind::BitsInInteger) to_native_integer();
    }

private:
    uint8_t* add_segment(uint64_t units, uint64_t octets);
    void to_native_integer();

    World& world_;
    ValueSlot slot_;
    uint8_t* nextLink_ = nullptr;  // where the address of the next segment goes
    uint8_t* previous_ = nullptr;
};

}  // namespace qorvun
