/*
 * Stores a decoded REAL in whichever form the slot's type asks for. Numbers, special values and
 * texts each have an entry, and these pass a value on to one another when the form or the value
 * calls for it: a number bound for the text form is formatted first, and a decimal text bound for
 * a binary form is converted first.
 */
#include "codec/real_sink.h"

#include <cmath>

#include "codec/string_sink.h"
#include "values/real/real_in_call.h"

namespace qorvun {

void store_real(World& world, const ValueSlot& slot, double number) {
    // Catches infinity as well as the largest finite double.
    if (std::abs(number) >= std::numeric_limits<double>::max()) return report(world, Row::RealTooLarge);
    // Minus zero compares equal to 0, so only the sign bit tells it apart. The call can't come
    // back here, as store_special() returns only plus zero to this function.
    if (number == 0 && std::signbit(number)) return store_special(world, slot, RealSpecial::MinusZero);
    const Kind kind = slot.type.kind();
    if (kind == Kind::RealText) {
        char room[kRealTextRoom];
        return store_real_text(world, slot, real_text(number, room));
    }
    const ValueRef value = new_value(world, slot);
    if (kind == Kind::RealMixed) return store(value.data(), number);
    if (slot.type->valueSize == sizeof(double)) return store(value.place, number);
    if (slot.type->valueSize != sizeof(float)) return report(world, Row::UnknownSize, slot.type->valueSize);
    constexpr auto kInfinity = std::numeric_limits<float>::max();
    // The first test also keeps the cast within float range. The second catches a double just
    // below the limit that rounds up to it, such as 3.40282346e38.
    if (std::abs(number) >= kInfinity || std::abs(static_cast<float>(number)) >= kInfinity)
        fail(world, Row::RealTooLarge);
    store(value.place, static_cast<float>(number));
}

void store_special(World& world, const ValueSlot& slot, RealSpecial special) {
    if (special == RealSpecial::PlusZero) return store_real(world, slot, 0);
    // Both the text form and the mixed form take this way.
    if (slot.type.kind() != Kind::Real)
        return store_real_text(world, slot,
                               zeq_get_float_special_kind_string(static_cast<uint32_t>(special), 1));
    uint8_t* const place = new_value(world, slot).place;
    if (slot.type->valueSize == sizeof(float))
        store(place, special_value<float>(special));
    else
        store(place, special_value<double>(special));
}

void store_real_text(World& world, const ValueSlot& slot, std::string_view text) {
    uint8_t* copy;
    if (slot.type.kind() == Kind::RealMixed) {
        const ValueRef value = new_value(world, slot);
        // Marks the mixed value as holding text; store_real() doesn't write this field when it
        // stores a double.
        zeq_set_uint(world, value.place, slot.type->fieldWidth, 1);
        copy = new_text(world, value.data(), text.size());
    } else {
        // Tested before the string is made, and for the text form alone: the mixed form has no
        // such limit here.
        if (text.size() > slot.limit(false)) return report(world, Row::SizeViolated, text.size());
        copy = new_string(world, slot, text.size());
    }
    std::ranges::copy(text, copy);
}

void store_decimal_real(World& world, const ValueSlot& slot, std::string_view text) {
    // Runs for every form, so a text that is stored unchanged has been checked, too.
    const DecimalReal real = checked_real(world, text);
    if (slot.type.kind() == Kind::Real)
        store_real(world, slot, to_double(real));
    else
        store_real_text(world, slot, text);
}

}  // namespace qorvun
