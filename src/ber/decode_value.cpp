// What every value has: tags, and contents that the decoder of its kind reads.
#include "ber/decoder.h"

namespace qorvun::ber {

// The slower half of decode_simple, for traces and constructed encodings. The position behind the
// value is returned separately, because the end of an indefinite extent is only a limit, not where
// the value ends.
Decoder::Joined Decoder::traced_contents(Target target, const uint8_t* at, Extent extent) {
    const TypeRef type = type_of(target);
    if (world_.mode.tracing) trace_value(type, at, extent, limit_of(slot_of(target)));
    return extent.is(Encoding::Primitive) ? Joined{{at, extent.end}, extent.end}
                                          : join_string(type, at, extent);
}

// Every case is a jump: this function needs no registers of its own.
const uint8_t* Decoder::decode_contents(Target target, const uint8_t* at, Extent extent) {
    const TypeRef type = type_of(target);
    const KindTraits& traits = type.traits();
    // Kinds that keep segments take decode_segmented whether the encoding is primitive or
    // constructed; the other strings are joined into one piece by decode_simple if need be.
    const bool isSegmented = traits.segment != Kind::Skipped;
    switch (traits.family) {
        case Family::Integer:
        case Family::Enumerated:
            // Both families are stored as plain integers, and the kind alone decides about the
            // sign.
            return is_unsigned(type.kind()) ? decode_simple<&Decoder::decode_unsigned>(target, at, extent)
                                            : decode_simple<&Decoder::decode_signed>(target, at, extent);
        case Family::Boolean:
            return decode_simple<&Decoder::decode_boolean>(target, at, extent);
        case Family::Null:
            return decode_simple<&Decoder::decode_null>(target, at, extent);
        case Family::Real:
            return decode_simple<&Decoder::decode_real>(target, at, extent);
        case Family::HugeInteger:
            return decode_simple<&Decoder::decode_huge>(target, at, extent);
        case Family::Arcs:
            return decode_simple<&Decoder::decode_arcs>(target, at, extent);
        case Family::EncodedOid:
            return decode_simple<&Decoder::decode_encoded_oid>(target, at, extent);
        case Family::UsefulTime:
            return decode_simple<&Decoder::decode_time>(target, at, extent);
        case Family::IsoTime:
            return decode_simple<&Decoder::decode_iso_time>(target, at, extent);

        case Family::BitString:
            if (isSegmented) return decode_segmented(target, at, extent);
            return decode_simple<&Decoder::decode_bits>(target, at, extent);
        case Family::OctetString:
            if (isSegmented) return decode_segmented(target, at, extent);
            return decode_simple<&Decoder::decode_octets>(target, at, extent);
        case Family::CharString:
            if (isSegmented) return decode_segmented(target, at, extent);
            return traits.unit > 1 ? decode_simple<&Decoder::decode_wide_characters>(target, at, extent)
                                   : decode_simple<&Decoder::decode_characters>(target, at, extent);

        case Family::Components:
            // From here on, the contents are not one run of octets, so these decoders get the
            // extent itself and find the end of the value on their own.
            return decode_components(target, at, extent);
        case Family::Choice:
            return decode_choice(target, at, extent);
        case Family::SetOf:
        case Family::SequenceOf:
            return decode_elements(target, at, extent);
        case Family::Any:
            if (traits.storage == Storage::Inline) break;  // no message is decoded into such a place
            return decode_any(target, at, extent);
        case Family::OpenType:
            return decode_open_type(target, at, extent);
        case Family::Contained:
            return decode_contained(target, at, extent);
        case Family::Unused:
            break;
    }
    // Reached only through the breaks above. There is no position to return, so this has to be a
    // failure that doesn't come back.
    fail(world_, Row::CannotHappen, 4);
}

// EXPLICIT tags: each but the innermost holds exactly one value, which begins with the next one. `tag` is the
// first that hasn't been read.
const uint8_t* Decoder::decode_tagged(Target target, size_t tag, const uint8_t* at, Extent extent) {
    const TypeRef type = type_of(target);
    std::span<const uint16_t> tags = type.tags();
    // For these types, only the first wrappers_of tags are levels to be opened here. The span may
    // thus become shorter than `tag`, which is why the test below is >= and not ==.
    if (is_fixed_open_type(type.kind())) tags = tags.first(std::min(tags.size(), wrappers_of(type)));
    // A level that the next one fills has nothing to close.
    Header inner;
    // With A1 05 A2 03 02 01 07 and those three tags, both inner headers end where the outer one
    // does, so the loop goes straight to the contents 07. A level that ends at cutEnd_ is
    // excluded, since close_wrapper has its own report for that.
    while (tag < tags.size() && extent.is(Encoding::Constructed) && extent.end != cutEnd_ &&
           read_usual_header(at, extent.end, inner) && inner.extent.tag() == tags[tag] &&
           inner.extent.end == extent.end) {
        at = inner.contents;
        extent = inner.extent;
        ++tag;
    }
    if (tag >= tags.size()) return decode_contents(target, at, extent);

    inner = read_wrapped(type, tags[tag], at, extent);
    // read_wrapped may come back after reporting a wrong tag, so the tag must be compared again
    // before the contents are taken for this type.
    const bool isExpected = inner.extent.tag() == tags[tag];
    // The recursion opens one level per call, and each call closes its own once the inner ones are
    // done.
    const uint8_t* const behind =
        isExpected ? decode_tagged(target, tag + 1, inner.contents, inner.extent) : nullptr;
    // This frame doesn't span the recursion, in which read_wrapped and decode_simple open frames
    // for the same type.
    const Frame frame(world_, target.plan->type);
    // An unexpected value is skipped from its first identifier, and the level around it is still
    // closed. That level belongs to the tag before this one: for tag 1 it is level 0.
    return close_wrapper(at, isExpected ? behind : skip_unknown(at, inner), extent, tag - 1);
}

Header Decoder::read_wrapped(const TypeRef& type, uint16_t tag, const uint8_t* at, const Extent& extent) {
    const Frame frame(world_, &type.record());
    // Must come before read_header, which would otherwise take the octets of a primitive value for
    // a header.
    require_constructed(extent);
    const Header inner = read_header(at, extent.end);
    if (inner.extent.tag() != tag) report(world_, Row::TagMismatch, TagPair{inner.extent.tag(), tag});
    return inner;
}

// `contents` is where the level's contents begin, and `at` is the position behind the one value in
// it.
const uint8_t* Decoder::close_wrapper(const uint8_t* contents, const uint8_t* at, const Extent& extent,
                                      size_t level) {
    if (!extent.is(Encoding::Indefinite)) {
        // However the input may go on, no second value belongs here.
        if (at != extent.end || contents == cutContents_) fail(world_, Row::InconsistentLengths);
        // Tested after the length, so that a wrong length is reported as such and not as missing
        // input.
        if (at == cutEnd_) too_short(at, 1);
        return at;
    }
    // An indefinite level needs two zero octets here. With none left, or a single zero, the input
    // is too short; these tests come first, or it would be reported as a missing end. A single
    // octet other than zero can't begin that end and fails below.
    if (at == extent.end) too_short(at, 1);
    if (at + 1 == extent.end && *at == 0) too_short(at, 2);
    if (!at_end_of_contents(at, extent.end)) fail(world_, Row::EocExpected);
    // Both octets are known to be there, so close_level can step over them without looking.
    return close_level(at, extent, level);
}

}  // namespace qorvun::ber
