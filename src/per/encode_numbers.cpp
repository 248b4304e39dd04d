// BOOLEAN, NULL, INTEGER of any size, ENUMERATED, REAL and OBJECT IDENTIFIER.
#include "codec/contents_octets.h"
#include "core/process_wide.h"
#include "per/encoder.h"
#include "qorvun/variables.h"

namespace qorvun::per {

// Encodes simple values by checking them against the plan, writing an extension bit where the type
// has one, and then the value itself. Numbers with a lower bound travel as their distance from it,
// enumerated values as an index, and huge integers, REAL and identifiers as octets, mostly behind
// a length. Each method returns the position behind what it wrote. The quick way for small values
// hands over to encode_with_care when the value or the room is unusual, and the other methods open
// a Frame so that errors name the type.
Bit Encoder::encode_small_value(const Plan& plan, uint8_t* place, Bit at) {
    const uint64_t offset = plan.small.offset_of(place);
    // Nothing has been written yet, so the careful way can begin again at the same position and
    // report what is wrong.
    if (offset > plan.small.span || !has_room(at)) return encode_with_care(plan, place, at);
    return put_in_room(at, offset, plan.small.size_at(at));
}

Bit Encoder::encode_boolean(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    // Anything but zero is TRUE and is sent as the bit 1, whatever the octet holds: 0x40 and 0xFF
    // encode alike.
    const bool value = *place != 0;
    if (trace_) trace_.value({1, false}, value ? "TRUE" : "FALSE");
    return put(at, value, 1);
}

Bit Encoder::encode_null(const Plan& plan, Bit at) {
    const Frame frame(world_, plan.type);
    if (trace_) trace_.value({0, false}, "NULL");
    // NULL takes no bits, so the position does not move.
    return at;
}

// ---- INTEGER (X.691 13) and ENUMERATED (X.691 14) ---------------------------------------------------------

Bit Encoder::encode_integer(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const bool isSigned = type_of(plan).kind() == Kind::Integer;
    const unsigned width = plan.type->fieldWidth;
    const uint64_t number =
        isSigned ? static_cast<uint64_t>(zeq_get_int(place, width)) : zeq_get_uint(place, width);
    // Taken modulo 2^64, so that one comparison with the span finds numbers on both sides. For
    // -5..10 the span is 15: 3 gives 8 and fits, while -7 gives 2^64 - 2 and does not.
    const uint64_t offset = number - plan.lower;
    // Bounds alone do not settle it when the root has gaps; then in_root is asked about a number
    // between them.
    const bool isExtension =
        offset > plan.range.span || (!plan.rootIsRange && in_root(world_, plan, number) == false);
    if (isExtension && !plan.hasExtensionBit)
        fail(world_, isSigned ? Row::ValueRangeSigned : Row::ValueRangeUnsigned, number);

    at = put_extension_bit(plan, isExtension, at);
    // A number outside the root is sent as if the type had no bounds, since its distance from them
    // may not fit the field.
    const Bounds bounds = isExtension ? Bounds::None : plan.bounds;
    if (trace_) trace_.integer(plan, bounds, number);
    if (bounds == Bounds::Both) return put_offset(at, plan.range, offset);
    if (bounds == Bounds::Lower) return put_semi_constrained(at, offset);
    // Here the number itself is sent and not its offset, and its signedness decides how many
    // octets it needs.
    return put_number(at, number, unconstrained_octets(number, isSigned));
}

Bit Encoder::encode_enumerated(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const ValueRef value = value_of(plan, place);
    const Enumerators enumerators(value.type);
    const int64_t number = enumerated_value(value);
    // What travels is the place in the root, not the number. In a root of 2, 5 and 9, the number 5
    // is sent as index 1.
    if (const std::optional<unsigned> index = enumerators.root().index_of(number)) {
        if (trace_) trace_.value(TracedSize::of(plan.range, *index), trace_number(world_, number));
        return put_offset(put_extension_bit(plan, false, at), plan.range, *index);
    }

    // The same 64 bits can be two different numbers, so the search among the additions must know
    // how to read them.
    const bool isSigned = value.type.kind() == Kind::Enumerated;
    const std::optional<uint64_t> index =
        index_of_addition(enumerators, isSigned ? Number{number} : Number{static_cast<uint64_t>(number)});
    // An extension bit alone is not enough: a bounded type without additions refuses numbers
    // outside its root as well.
    const bool isClosed = !plan.hasExtensionBit || (bounded(*plan.type) && !has_additions(*plan.type));
    if (!index || isClosed) fail(world_, Row::NotEnumerated, number);
    if (trace_) trace_.value(TracedSize::normally_small(*index), trace_number(world_, number));
    // Additions have their own index, which starts at 0 again behind an extension bit of 1.
    return put_normally_small(put(at, 1, 1), *index);
}

// ---- HUGE INTEGER -----------------------------------------------------------------------------------------

Bit Encoder::put_huge_offset(const Plan& plan, HugeInteger offset, Bit at, TracedSize& size) {
    // Set again below when another form is chosen; the caller needs it for the trace.
    size = TracedSize::in_octets(offset.size());
    if (plan.bounds == Bounds::Lower) return put_contents(offset, at);
    // A range this small is sent like that of an ordinary integer. The offset has one or two
    // octets: 0x01 0x2C is put together as 300.
    if (plan.hugeBits <= 16) {
        size = {plan.range.bits, false};
        return put_offset(at, plan.range, offset.size() == 1 ? offset[0] : offset[0] << 8 | offset[1]);
    }
    // Sends the number of octets less one, then aligns, then the octets. An offset of three octets
    // sends 2 and then 24 bits.
    if (aligned_)
        return put_bits(align(put_offset(at, plan.range, offset.size() - 1)), offset.data(), size.bits);

    // Without alignment the field has exactly hugeBits, so zeros go in front. For 20 bits and the
    // offset 0x01 0x2C, `rest` is 8 and `first` is 1, which leaves 11 zeros. A single octet of 0
    // makes the whole field zeros.
    size = {plan.hugeBits, false};
    const uint64_t rest = 8 * (offset.size() - 1);
    const auto first = static_cast<unsigned>(std::bit_width(offset[0]));
    at = put_zeros(at, plan.hugeBits - rest - first);
    return put_bits(put(at, offset[0], first), offset.data() + 1, rest);
}

Bit Encoder::encode_huge(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const WorkMark scratch = world_.work.mark;
    const StringView stored = contents_of(plan, place);
    const HugeBounds bounds = huge_bounds(type_of(plan));
    const HugeInteger number = huge_contents(world_, *plan.type, {stored.octets(), stored.count});
    // The bounds are tried first; the look for gaps in the root matters only if there is an
    // extension bit to tell of it.
    const bool isExtension =
        !bounds.contain(number) ||
        (plan.hasExtensionBit && zeqHugeInExtensionRoot(world_, type_of(plan), number) == false);
    if (isExtension && !plan.hasExtensionBit)
        fail_out_of_range(world_, trim_huge(number, bounds.isUnsigned), bounds.isUnsigned);

    at = put_extension_bit(plan, isExtension, at);
    TracedSize size = TracedSize::in_octets(number.size());
    // As with ordinary integers, a number outside the root is sent whole, with a length and
    // without regard to the lower bound.
    if (isExtension || plan.bounds == Bounds::None) {
        at = put_contents(number, at);
    } else {
        // A difference can outgrow both operands: 127 - (-128) is 255, which no longer fits a
        // signed octet. Hence one octet more than the longer of them.
        const size_t room = std::max(number.size(), bounds.lower.size()) + 1;
        const HugeInteger offset = subtract_huge(number, bounds.lower, bounds.isUnsigned,
                                                 {static_cast<uint8_t*>(work_room(world_, room)), room});
        at = put_huge_offset(plan, offset, at, size);
    }
    // The scratch memory holds the offset, so it is given back only after the bits are written.
    if (trace_)
        trace_.value(size, trace_octets(world_, number));
    else
        release_work(world_, scratch);
    return at;
}

// ---- REAL (X.691 15) --------------------------------------------------------------------------------------

Bit Encoder::encode_real(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    if (!process_wide(zeqPerEncRealFp)) fail(world_, Row::RealNotLinked);
    // The contents may be a view of this local room, so they are traced and written before the
    // method returns.
    uint8_t room[kLongestBinaryReal];
    const DecimalText style =
        is_set(world_, kStoredDecimalText) ? DecimalText::Stored : DecimalText::Canonical;
    const Octets contents = real_contents(world_, value_of(plan, place), style, room);
    if (trace_) trace_.real(contents, false);
    return put_contents(contents, at);
}

// ---- OBJECT IDENTIFIER and RELATIVE-OID (X.691 24 and 25) -------------------------------------------------

Bit Encoder::encode_encoded_oid(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const StringView stored = contents_of(plan, place);
    // The bound here limits octets, whereas encode_arcs compares it with the number of arcs.
    if (stored.count > plan.type->bound) fail(world_, Row::OidTooLongToStore, stored.count);
    check_room(plan, place, stored.count, Row::OidTooLongToStore);
    const Octets contents(stored.octets(), stored.count);
    // Without this flag the stored octets are sent unexamined.
    if (world_.mode.callFlags & kCanonicalChecks) check_subidentifiers(world_, contents);
    if (trace_) trace_.oid(*plan.type, contents);
    return put_contents(contents, at);
}

Bit Encoder::encode_arcs(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const Arcs arcs(value_of(plan, place));
    const uint64_t count = arcs.count();
    if (bounded(*plan.type) && count > plan.type->bound) fail(world_, Row::SizeViolated, count);
    check_room(plan, place, count);
    // Measured before anything is written, because the work room and the length both need the
    // exact number of octets.
    const size_t size = checked_size_of_arcs(world_, arcs);
    auto* const contents = static_cast<uint8_t*>(work_room(world_, size));
    write_arcs(arcs, contents);
    if (trace_) trace_.arcs(value_of(plan, place), size);
    return put_contents({contents, size}, at);
}

}  // namespace qorvun::per
