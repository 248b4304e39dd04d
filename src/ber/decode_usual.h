// Most values of a message are short numbers and strings, and records of them, with the identifiers that
// their type's plan expects. They are read where their parent's loop meets them.
#pragma once

#include "ber/decoder.h"
#include "codec/short_text.h"

namespace qorvun::ber {

// False means that nothing was stored and the value needs the slower path. For FF 7F, the first
// nine bits are 111111110, which is -2 and passes; the shift by 48 then leaves -129.
[[gnu::always_inline]] inline bool Decoder::store_usual_number(const Plan& plan, uint8_t* place,
                                                               Octets contents) {
    // An unsigned 128 comes as 00 80, so for a field of one octet it is refused here by its
    // length, although it would fit.
    if (contents.size() - 1 >= plan.fieldWidth) return false;
    const auto number = static_cast<int64_t>(left_aligned(contents));
    const int64_t firstNineBits = number >> 55;
    if (contents.size() > 1 && (firstNineBits == 0 || firstNineBits == -1)) return false;  // X.690 8.3.2
    if (number < 0 && plan.form == Plan::Form::Unsigned) return false;
    // The arithmetic shift extends the sign and drops octets behind the contents that left_aligned
    // may have loaded.
    put_uint(place, plan.fieldWidth, static_cast<uint64_t>(number >> (64 - 8 * contents.size())));
    return true;
}

[[gnu::always_inline]] inline bool Decoder::store_usual_string(const Plan& plan, unsigned type,
                                                               uint8_t* place, Octets contents) {
    const size_t size = contents.size();
    // This must precede own_room and the stores, since the caller takes false as a value not yet
    // touched.
    if (plan.isUtf8 && !zeqCheckUTF8String(contents.data(), size, 1)) return false;
    const auto own_room = [&](size_t octets) {
        const Frame frame(world_, schema_.table->types + type);
        return static_cast<uint8_t*>(decoded_room(world_, octets));
    };
    uint8_t* room;
    if (plan.form == Plan::Form::Terminated) {
        if (size >= plan.limit || holds_nul(contents, inputEnd_)) return false;
        room = place;
        // One octet more than the contents, for the NUL that the next line writes.
        if (plan.behindPointer) store(place, room = own_room(size + 1));
        room[size] = 0;
    } else {
        // A counted string behind a pointer is refused, so `place` is where the count and the
        // data, or the pointer to it, belong.
        if (size - 1 >= plan.limit || plan.behindPointer) return false;
        room = place + plan.dataOffset;
        if (plan.form == Plan::Form::Octets) store(place + plan.dataOffset, room = own_room(size));
        put_uint(place, plan.fieldWidth, size);
    }
    copy_short(room, contents.data(), size);
    return true;
}

[[gnu::always_inline]] inline const uint8_t* Decoder::decode_usual(unsigned type, uint8_t* place,
                                                                   const uint8_t* at, const uint8_t* limit) {
    using Form = Plan::Form;
    const Plan& plan = plans_[type];
    // Two octets must be there before the identifier and length are read; this also keeps limit -
    // at - 2 from going negative.
    if (plan.form <= Form::Other || limit - at < 2) return nullptr;
    auto size = static_cast<uint64_t>(static_cast<int8_t>(at[1]));  // huge for longer forms
    if (size > static_cast<uint64_t>(limit - at - 2)) return nullptr;
    const uint8_t* const start = at;
    const uint8_t* const end = at + 2 + size;
    if (plan.outerIdentifier) {
        // In A1 03 02 01 05, size is 3 and at[3] is 1, so the levels end together; size then
        // becomes 1 and the contents are just 05. The inner identifier is compared below, in the
        // same test as for a value with one tag.
        if (at[0] != plan.outerIdentifier || size < 2 || at[3] != size - 2) return nullptr;
        at += 2;
        size -= 2;
    }
    if (at[0] != plan.identifier) return nullptr;
    const Octets contents(at + 2, size);
    position_ = start;

    if (plan.form >= Form::Octets) return store_usual_string(plan, type, place, contents) ? end : nullptr;
    // Records come before the test of behindPointer: decode_components gets the place in the
    // parent, even if that is a pointer.
    if (plan.form == Form::Record)
        return decode_components({schema_.table->types + type, place}, contents.data(),
                                 Extent(end, kShortIdentifiers[at[0]]));
    if (plan.form == Form::Array || plan.behindPointer) return nullptr;
    if (plan.form <= Form::Unsigned) return store_usual_number(plan, place, contents) ? end : nullptr;
    // The comparison yields the length required: 1 for a Boolean, otherwise 0.
    if (size != (plan.form == Form::Boolean)) return nullptr;
    if (size) *place = contents[0] != 0;
    return end;
}

}  // namespace qorvun::ber
