// Most values of a message are short numbers and strings, records and lists of them, and alternatives, with
// the identifiers that their type's plan expects. They are read without another look at the type.
#include "ber/decoder.h"
#include "codec/short_text.h"

namespace qorvun::ber {

// Memory of its own for a value behind a pointer. The frame is for the message that there is none left.
uint8_t* Decoder::place_behind_pointer(Target target) {
    const Frame frame(world_, target.plan->type);
    return new_place(target);
}

// Each check comes before anything is stored. For the contents 00 80, the first nine bits are
// 000000001, so the leading zero is needed, and the shift by 48 leaves 128.
const uint8_t* Decoder::decode_usual_number(Target target, const uint8_t* at, const uint8_t* end) {
    const DecodePlan& plan = *target.plan;
    const auto size = static_cast<size_t>(end - at);
    // For an empty value, size - 1 wraps round to the largest number, so one comparison refuses
    // both no octets and too many. It also keeps the shift below under 64.
    if (size - 1 >= plan.fieldWidth) return nullptr;
    const auto number = static_cast<int64_t>(left_aligned({at, size}));
    const int64_t firstNineBits = number >> 55;
    // With a single octet, the ninth bit isn't part of the value, hence the test of the size.
    if (size > 1 && (firstNineBits == 0 || firstNineBits == -1)) return nullptr;  // X.690 8.3.2
    if (number < 0 && plan.form == Form::Unsigned) return nullptr;
    uint8_t* const place = plan.behindPointer ? place_behind_pointer(target) : target.place;
    put_uint(place, plan.fieldWidth, static_cast<uint64_t>(number >> (64 - 8 * size)));
    return end;
}

const uint8_t* Decoder::decode_usual_string(Target target, const uint8_t* at, const uint8_t* end) {
    const DecodePlan& plan = *target.plan;
    const auto size = static_cast<size_t>(end - at);
    // While constraints are checked, a type with rules is left to the slower path.
    if (plan.isUtf8 || plan.hasRules)
        if (plan.hasRules ? checking_ : !zeqCheckUTF8String(at, size, 1)) return nullptr;
    const auto own_room = [&](size_t octets) {
        const Frame frame(world_, plan.type);
        return static_cast<uint8_t*>(decoded_room(world_, octets));
    };
    uint8_t* place = target.place;
    uint8_t* room;
    if (plan.form == Form::Terminated) {
        // The limit counts the closing NUL: with 10, at most 9 octets pass. A NUL among the
        // contents would end the stored string early.
        if (size >= plan.limit || holds_nul({at, size}, inputEnd_)) return nullptr;
        room = place;
        if (plan.behindPointer) store(place, room = own_room(size + 1));
        room[size] = 0;
    } else {
        const bool isInPlace = plan.form == Form::OctetsInPlace;
        // Here the limit is inclusive, and an empty string wraps round and is refused.
        if (size - 1 >= plan.limit || (plan.behindPointer && isInPlace)) return nullptr;
        if (plan.behindPointer) place = place_behind_pointer(target);
        room = place + plan.dataOffset;
        // The place holds a pointer at dataOffset unless the octets themselves lie there.
        if (!isInPlace) store(place + plan.dataOffset, room = own_room(size));
        put_uint(place, plan.fieldWidth, size);
    }
    copy_short(room, at, size);
    return end;
}

const uint8_t* Decoder::decode_usual(Target target, const uint8_t* at, const uint8_t* limit) {
    const DecodePlan& plan = *target.plan;
    if (plan.form < Form::Choice || limit - at < 2) return nullptr;
    auto size = static_cast<uint64_t>(static_cast<int8_t>(at[1]));  // huge for longer forms
    // 0x80 and above became negative and then huge, so indefinite and long lengths fail here too.
    if (size > static_cast<uint64_t>(limit - at - 2)) return nullptr;
    const uint8_t* const start = at;
    const uint8_t* const end = at + 2 + size;
    if (plan.form == Form::Choice) {
        // Zero means that this identifier selects no alternative here.
        const unsigned number = plan.alternatives[at[0]];
        return number ? decode_alternative(target, number, at, end) : nullptr;
    }
    if (at[0] != plan.firstIdentifier) return nullptr;
    if (plan.outerIdentifier) {
        // The inner value must fill the outer one: in A0 03 02 01 05, the inner length 1 is 3 - 2.
        // The size is tested first, as at[2] and at[3] may otherwise lie behind the limit.
        if (size < 2 || at[2] != plan.identifier || at[3] != size - 2) return nullptr;
        if (end == cutEnd_ && plan.endsWithCut) return nullptr;
        // From here on, at[0] and at[1] are the inner header, while `start` still points to the
        // outer one.
        at += 2;
    }
    position_ = start;

    if (plan.form >= Form::Octets) return decode_usual_string(target, at + 2, end);
    if (plan.form <= Form::Array) {
        const Extent extent(end, kShortIdentifiers[at[0]]);
        return plan.form == Form::Record ? decode_components(target, at + 2, extent)
                                         : decode_elements(target, at + 2, extent);
    }
    if (plan.form <= Form::Unsigned) return decode_usual_number(target, at + 2, end);
    const uint8_t length = plan.form == Form::Boolean ? 1 : 0;  // or it is NULL
    if (plan.behindPointer || at[1] != length) return nullptr;
    if (length) *target.place = at[2] != 0;
    return end;
}

}  // namespace qorvun::ber
