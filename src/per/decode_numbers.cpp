// BOOLEAN, NULL, INTEGER of any size, ENUMERATED, REAL and OBJECT IDENTIFIER.
#include "codec/contents_octets.h"
#include "codec/real_sink.h"
#include "codec/string_sink.h"
#include "core/process_wide.h"
#include "per/decoder.h"
#include "qorvun/variables.h"
#include "values/real/real_in_call.h"

namespace qorvun::per {

// Decodes values that are a number or are built of numbers, from a single bit up to integers of
// any length. The methods open a frame for their type, read from the given position, store the
// result and return the position behind it. Bounded integers travel as an offset from the lower
// bound, unbounded ones as a length and octets; reals and object identifiers are contents octets
// that are taken apart or copied. Strict and canonical modes also refuse encodings that give a
// valid value in a form that isn't permitted. Small values take a short way first and fall back on
// decode_with_care from the same position.
Bit Decoder::decode_small_value(const Plan& plan, uint8_t* place, Bit at) {
    uint64_t number;
    if (!read_small(plan.small, at, number)) return decode_with_care(plan, place, at);
    const Frame frame(world_, plan.type);
    put_uint(own_place(plan, place), plan.small.width, number);
    return at;
}

Bit Decoder::decode_boolean(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const bool value = read_bit(at);
    *own_place(plan, place) = value;
    if (trace_) trace_.value({1, false}, value ? "TRUE" : "FALSE");
    return at;
}

// Its place may have no size, so nothing is written there.
Bit Decoder::decode_null(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    // Called for its effect on the place alone; the result is not used.
    own_place(plan, place);
    if (trace_) trace_.value({0, false}, "NULL");
    return at;
}

// ---- INTEGER (X.691 13) and ENUMERATED (X.691 14) ---------------------------------------------------------

Bit Decoder::decode_integer(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const bool isSigned = type_of(plan).kind() == Kind::Integer;
    const Row outOfRange = isSigned ? Row::ValueRangeSigned : Row::ValueRangeUnsigned;
    const bool isExtension = read_extension_bit(plan, at);
    // An extension value is sent as if the type had no bounds, so the plan's bounds must not be
    // applied to it.
    const Bounds bounds = isExtension ? Bounds::None : plan.bounds;

    uint64_t number;
    if (bounds == Bounds::None) {
        number = isSigned ? static_cast<uint64_t>(read_unconstrained(at)) : read_unconstrained_unsigned(at);
    } else {
        const uint64_t offset =
            bounds == Bounds::Both ? read_offset(at, plan.range) : read_semi_constrained(at);
        // Modular arithmetic makes one sum serve both signs: a lower bound of -5 is held as 2^64 -
        // 5, and an offset of 7 gives 2.
        number = plan.lower + offset;
        // The bits can hold offsets beyond the range: -5..4 has a span of 9 but takes 4 bits, so
        // 10 to 15 have to be refused here.
        if (offset > plan.range.span) fail(world_, outOfRange, number);
    }
    // The place is asked for once the number has passed the range; the setters then refuse what
    // doesn't fit the width of the field.
    place = own_place(plan, place);
    if (isSigned)
        zeq_set_int(world_, place, plan.type->fieldWidth, static_cast<int64_t>(number), Row::IntegerTooLong);
    else
        zeq_set_uint(world_, place, plan.type->fieldWidth, number, Row::UnsignedIntegerTooLong);

    // Catches both mistakes: a root value sent as an extension and a value outside the root sent
    // without the bit. With a root of 0..10, a 5 behind a set bit gives true == true and is
    // refused.
    if (strict_ && plan.hasExtensionBit && in_root(world_, plan, number) == isExtension)
        fail(world_, outOfRange, number);
    if (trace_) trace_.integer(plan, bounds, number);
    return at;
}

Bit Decoder::decode_enumerated(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const TypeRef type = type_of(plan);
    const Enumerators enumerators(type);
    const bool isExtension = read_extension_bit(plan, at);
    // What is sent is a position in the list of enumerators and not the number, which is looked up
    // below.
    const uint64_t index = isExtension ? read_normally_small(at) : read_offset(at, plan.range);
    // The range is rounded up to whole bits, so an index can pass the last enumerator of the root.
    if (!isExtension && index >= enumerators.root().size()) fail(world_, Row::NotEnumerated, index);
    const Number value = isExtension ? value_of_addition(enumerators, index)
                                     : Number{enumerators.root().value(static_cast<unsigned>(index))};

    const auto number = static_cast<int64_t>(value);
    const bool isSigned = type.kind() == Kind::Enumerated;
    // A round trip through 64 bits shows whether the value fits the sign of the type: -1 for an
    // unsigned type comes back as 2^64 - 1, differs and is refused.
    if (value != (isSigned ? Number{number} : Number{static_cast<uint64_t>(number)}))
        fail(world_, Row::UnsignedIntegerTooLong, index);
    place = own_place(plan, place);
    if (isSigned)
        zeq_set_int(world_, place, type->fieldWidth, number, Row::IntegerTooLong);
    else
        zeq_set_uint(world_, place, type->fieldWidth, static_cast<uint64_t>(number),
                     Row::UnsignedIntegerTooLong);
    if (trace_)
        trace_.value(isExtension ? TracedSize::normally_small(index) : TracedSize::of(plan.range, index),
                     trace_number(world_, number));
    return at;
}

// ---- HUGE INTEGER -----------------------------------------------------------------------------------------

// In work memory, behind an octet 00: so it is the same number with and without a sign.
HugeInteger Decoder::read_huge_offset(const Plan& plan, Bit& at, TracedSize& size) {
    // The number read is an offset, which the caller adds to the lower bound.
    const bool isRange = plan.bounds == Bounds::Both;
    // A length is sent if there is no upper bound, or if the range takes more than 16 bits in an
    // aligned variant. A range of 20 bits therefore has a length when aligned and is a plain field
    // of 20 bits when not.
    size = {plan.hugeBits, !isRange || (plan.hugeBits > 16 && alignMask_)};
    if (size.hasLength) {
        // With a range the count is itself constrained and sent less 1, so it can't be 0; a
        // general length can.
        const uint64_t octets = isRange ? read_offset(at, plan.range) + 1 : read_length(at).count;
        if (octets == 0) fail(world_, Row::ValueMisencoded);
        if (octets > kLongestHuge) fail(world_, Row::IntegerLengthTooLong, octets);
        // Has to be noted before align moves the position away from the end of the length.
        lengthEnd_ = at;
        align(at);
        size.bits = 8 * octets;
    } else if (plan.hugeBits <= 16 && plan.range.alignMask) {
        align(at);
        size.bits = plan.range.bits;
    }
    need(at, size.bits);
    // A field of 20 bits gives 2 whole octets: the 4 leading bits go to octets[0] and the other 16
    // behind it. For a multiple of 8, octets[0] becomes 00. Either way it holds at most 7 bits, so
    // the sign bit stays clear.
    const uint64_t whole = size.bits / 8;
    auto* const octets = static_cast<uint8_t*>(work_room(world_, whole + 1));
    octets[0] = static_cast<uint8_t>(read(at, size.bits % 8));
    copy_bits(at, octets + 1, 8 * whole);
    at += 8 * whole;
    // A first octet 00 could have been left out of the length, unless it is the only one and the
    // offset is 0.
    if (size.hasLength && whole > 1 && octets[1] == 0 && canonical_) fail(world_, Row::ValueMisencoded);
    return {octets, whole + 1};
}

// Two's complement; an unsigned number may lack the 00 in front of a set bit.
HugeInteger Decoder::read_whole_huge(const Plan& plan, Bit& at, TracedSize& size) {
    const bool isUnsigned = is_unsigned_huge(*plan.type);
    const Octets contents = read_contents(at);
    if (contents.empty()) fail(world_, Row::ValueMisencoded);
    // Trimming by the signed rule would cut FF 80 to 80, yet as an unsigned number it is 65408 and
    // needs both octets. So for unsigned types only a leading 00 counts as needless.
    const bool isNeedlesslyLong =
        trim_huge(contents, false).size() < contents.size() && !(isUnsigned && contents[0]);
    const bool isPlain = !plan.hasExtensionBit && !has_per_bounds(*plan.type);
    // Without PER bounds or an extension bit, the minimal form is demanded unless decoding is
    // relaxed; otherwise only canonical decoding insists on it.
    if (isNeedlesslyLong && isPlain && !relaxed_) fail(world_, Row::IntegerNeedlesslyLong);
    if (isNeedlesslyLong && !isPlain && canonical_) fail(world_, Row::ValueMisencoded);
    size = TracedSize::in_octets(contents.size());
    return trim_huge(contents, isUnsigned);
}

Bit Decoder::decode_huge(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    // All that is read and added up below lies in work memory behind this mark. It is released at
    // the end, after the copy, unless a trace is on.
    const WorkMark scratch = world_.work.mark;
    const HugeBounds bounds = huge_bounds(type_of(plan));
    const bool isExtension = read_extension_bit(plan, at);
    TracedSize size;
    HugeInteger number;
    if (isExtension || plan.bounds == Bounds::None) {
        number = read_whole_huge(plan, at, size);
    } else {
        const HugeInteger offset = read_huge_offset(plan, at, size);
        // A sum can be one octet longer than the longer operand: FF + 01 is 01 00.
        const size_t room = std::max(offset.size(), bounds.lower.size()) + 1;
        number = add_huge(bounds.lower, offset, bounds.isUnsigned,
                          {static_cast<uint8_t*>(work_room(world_, room)), room});
    }
    // Checked for the sum too, as adding the lower bound can lengthen a number that passed as an
    // offset.
    if (number.size() > kLongestHuge) fail(world_, Row::IntegerLengthTooLong, number.size());

    const bool isInside = bounds.contain(number);
    const bool isMisplaced = strict_ && plan.hasExtensionBit && isInside &&
                             zeqHugeInExtensionRoot(world_, type_of(plan), number) == isExtension;
    // Outside the bounds is allowed for an extension alone. In strict mode the extension bit must
    // also agree with where the number lies.
    if ((!isInside && !isExtension) || isMisplaced) fail_out_of_range(world_, number, bounds.isUnsigned);
    std::ranges::copy(number, new_string(world_, slot_of(plan, place), number.size()));
    if (trace_)
        trace_.value(size, trace_octets(world_, number));
    else
        release_work(world_, scratch);
    return at;
}

// ---- REAL (X.691 15) --------------------------------------------------------------------------------------

void Decoder::store_decimal(const ValueSlot& slot, Octets contents) {
    // The cast is sound because decode_real comes here only with a first octet of 1 to 3.
    const auto form = static_cast<NrForm>(contents[0]);
    if (form != NrForm::Nr3 && is_canonical(world_)) fail(world_, Row::ValueMisencoded);
    const std::string_view text = as_text(contents.subspan(1));
    // The value is kept either as a number or as its text. The parser gets no place for a number
    // in the second case, so zero is then judged by the parsed digits.
    const bool wantsNumber = slot.type.kind() == Kind::Real;
    double number = 0;
    RealProblems problems;
    const NrForm found = zeq_decimalReal(text, form, wantsNumber ? &number : nullptr, problems);
    const RealProblems::Problem first =
        problems.found().empty() ? RealProblems::Problem{Row::NoMessage, 0} : problems.found()[0];
    // The order decides which message is given: malformed text first, then missing digits of the
    // mantissa and of the exponent. What else was found waits until after the canonical check.
    if (first.row == Row::ValueMisencoded) fail(world_, first.row);
    if (found == NrForm::None) fail(world_, Row::MantissaDigitsExpected);
    if (first.row == Row::ExponentDigitsExpected) fail(world_, first.row);

    const DecimalReal real = parse_decimal_real(text);
    // The number is composed anew in the canonical style and must give the same text: 1.50E0 and
    // 15.E-1 are equal, but only the second passes.
    if (canonical_ && real.fault == RealFault::None &&
        (real.zero() || composed_real(world_, real, RealStyle::Canonical) != text))
        fail(world_, Row::ValueMisencoded);  // X.690 11.3.2
    if (first.row != Row::NoMessage) fail(world_, first.row, first.argument);
    // Zero is sent as empty contents, so a text that comes to zero is refused.
    if (wantsNumber ? number == 0 : real.zero()) fail(world_, Row::RealZeroWithContents);
    if (wantsNumber)
        store_real(world_, slot, number);
    else
        store_real_text(world_, slot, text);
}

Bit Decoder::decode_real(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    if (!process_wide(zeqPerDecRealFp)) fail(world_, Row::RealNotLinked);
    const ValueSlot slot = slot_of(plan, place);
    const Octets contents = read_contents(at);
    const unsigned first = contents.empty() ? 0 : contents[0];
    if (contents.empty()) {
        store_real(world_, slot, 0);
    } else if (contents.size() == 1) {
        // With the length of 1 handled here, the branches below can rely on a second octet.
        if (first < 0x40 || first > 0x43) fail(world_, Row::ValueMisencoded);
        store_special(world_, slot, static_cast<RealSpecial>(first));
    } else if (first & 0x80) {
        // Both low bits set mean that the next octet counts those of the exponent; 1 to 3 could
        // have been said by the low bits themselves.
        if ((first & 3) == 3 && contents[1] < 4) fail(world_, Row::ValueMisencoded);  // needs no count
        const BinaryReal real = read_canonical_binary_real(contents, relaxed_);
        if (real.fault != Row::NoMessage) fail(world_, real.fault, real.argument);
        store_real(world_, slot, real.value());
    } else if (first >= 1 && first <= 3) {
        store_decimal(slot, contents);
    } else {
        // Left are first octets that start none of the known forms, and the infinities followed by
        // octets that don't belong there.
        fail(world_, first == 0x40 || first == 0x41 ? Row::ValueMisencoded : Row::ReservedReal);
    }
    if (trace_) trace_.real(contents, true);
    return at;
}

// ---- OBJECT IDENTIFIER and RELATIVE-OID (X.691 24 and 25) -------------------------------------------------

Decoder::Octets Decoder::read_oid_contents(Bit& at) {
    constexpr uint64_t kLongestContents = 225;
    const uint64_t size = read_length(at).count;
    // Fragments start at 16384 octets, so this limit refuses them as well, and what follows can
    // treat the contents as one piece.
    if (size > kLongestContents) fail(world_, Row::TooManyArcs, size);
    if (size == 0 && !relaxed_) fail(world_, Row::ValueMisencoded);
    need(at, 8 * size);
    return join_pieces(at, {size, size, false}, 8);
}

Bit Decoder::decode_encoded_oid(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const Octets contents = read_oid_contents(at);
    // Room is checked before new_string takes memory of that size.
    check_room(plan, place, contents.size(), Row::OidTooLongToStore);
    if (canonical_) check_subidentifiers(world_, contents);
    std::ranges::copy(contents, new_string(world_, slot_of(plan, place), contents.size()));
    if (trace_) trace_.oid(*plan.type, contents);
    return at;
}

Bit Decoder::decode_arcs(const Plan& plan, uint8_t* place, Bit at) {
    constexpr uint64_t kMostInArray = 40;
    const Frame frame(world_, plan.type);
    const ValueSlot slot = slot_of(plan, place);
    const Octets contents = read_oid_contents(at);
    const uint64_t count = count_arcs(contents);
    // A count of 0 means broken contents unless there were none, which read_oid_contents lets
    // through in relaxed mode only.
    if (count == 0 && !contents.empty()) fail(world_, Row::ValueMisencoded);
    check_room(plan, place, count);
    const Storage storage = slot.type.traits().storage;
    // A value stored inline has a fixed number of places, so its bound holds even when the caller
    // has turned constraints off.
    const bool isBound = storage == Storage::Inline || !(world_.mode.callFlags & NOCONSTRAIN);
    if (isBound && bounded(*plan.type) && count > plan.type->bound) fail(world_, Row::SizeViolated, count);
    // Linked arcs are exempt, as they don't share one array.
    if (storage != Storage::Linked && count > kMostInArray) fail(world_, Row::TooManyArcs, kMostInArray + 1);
    if (count == 0 && storage != Storage::Inline)
        own_place(plan, place);
    else
        store_arcs(world_, slot, contents, count, !canonical_);
    if (trace_) trace_.arcs(slot.value(), contents.size());
    return at;
}

}  // namespace qorvun::per
