// Values that travel as a length and a complete encoding (X.691 11.2): open types, ANY, and the strings that
// contain another value.
#include "codec/contained.h"
#include "codec/relations.h"
#include "codec/string_sink.h"
#include "per/decoder.h"

namespace qorvun::per {

// A value may lie across the end of a fragment, so the fragments are joined and read as an input of their
// own.
Bit Decoder::enter_fragments(Bit at, Extent extent, Outside& outside) {
    // At least 8 octets, so that size - 8 below can't wrap. Clearing the first 8 leaves zeros
    // behind short contents: with 3 octets, the places 3 to 7 are 0.
    const uint64_t size = std::max<uint64_t>(extent.count, 8);
    auto* const joined = static_cast<uint8_t*>(take_loose_piece(world_, size));
    store<uint64_t>(joined, 0);
    // The copy still reads through the old window, so it must run before window_ is replaced. Its
    // result is the position behind the last fragment, where leave_fragments goes on.
    outside = {window_, copy_pieces(at, extent, 8, joined), joinedAt_};
    // Nested open types keep the outermost position, the one that refers to the real input.
    if (joinedAt_ == kNone) joinedAt_ = at;
    window_ = {joined, size - 8, false};
    // Positions start again at 0 in the new window, so the old end of a length means nothing
    // there.
    lengthEnd_ = 0;
    return 0;
}

Bit Decoder::leave_fragments(const Outside& outside) {
    // Needs the joined window, so it comes before the old one is put back.
    release_loose_piece(world_, const_cast<uint8_t*>(window_.octets));
    window_ = outside.window;
    joinedAt_ = outside.joinedAt;
    return position_ = outside.behind;
}

// What is left behind the value: pad bits, or the one octet of an encoding of no bits (X.691 11.1.3).
void Decoder::check_rest(Bit at, uint64_t octets) const {
    const uint64_t rest = limit_ - at;
    if (rest >= 8 && octets != 1 && !relaxed_) fail(world_, Row::ValueMisencoded);
    // The number of bits that must be zero: a rest of 3 gives 3, a rest of 8 gives 8 and no rest
    // gives 0.
    const unsigned padding = rest % 8 || rest == 0 ? rest % 8 : 8;
    if (canonical_ && first_bits(peek(at), padding)) fail(world_, Row::PaddingNotZero);
}

Bit Decoder::skipOpenTypeValue(Bit at) {
    const Extent extent = read_octet_extent(at);
    if (extent.first == 0 && strict_) fail(world_, Row::ValueMisencoded);
    // The pieces are walked with nothing done to them, which also steps over the lengths between
    // fragments.
    return for_each_piece(at, extent, 8, [](Bit, uint64_t, uint64_t) {});
}

Bit Decoder::decode_any(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const Extent extent = read_octet_extent(at);
    if (extent.count == 0 && strict_) fail(world_, Row::AnyEmpty);
    check_room(plan, place, extent.count, Row::SizeTooLong);
    uint8_t* const encoding = new_string(world_, slot_of(plan, place), extent.count);
    at = copy_pieces(at, extent, 8, encoding);
    if (trace_) trace_.octets({encoding, extent.count});
    return at;
}

Bit Decoder::decode_open_type(const Plan& plan, uint8_t* place, Bit at) {
    Frame frame(world_, plan.type);
    const ValueRef value = new_place(plan, place);
    // With no PDU number for the value, its encoding is kept undecoded by the code below.
    if (const int pdunum = open_type_pdu(world_, value)) {
        const TypeRef type = find_pdu(world_, pdunum, true);
        frame.enter_pdu(pdunum);
        void* decoded = nullptr;
        at = in_open_type(at, Row::OpenTypeEmpty,
                          [&](Bit start) { return decode_outermost(type, &decoded, start); });
        // Linked to the value only after in_open_type has returned, so after the contents have
        // been read through.
        store_decoded(world_, value, pdunum, decoded);
        return at;
    }

    const Extent extent = read_octet_extent(at);
    if (extent.count == 0 && (strict_ || world_.mode.callFlags & AUTOMATIC_ENCDEC))
        fail(world_, Row::OpenTypeEmpty);
    // An empty encoding that is tolerated is stored as a null pointer with a count of 0.
    auto* const encoding = extent.count ? static_cast<uint8_t*>(decoded_room(world_, extent.count)) : nullptr;
    OpenTypeRef(value).set_encoding(encoding, extent.count);
    at = copy_pieces(at, extent, 8, encoding);
    if (trace_) trace_.octets({encoding, extent.count});
    return at;
}

Bit Decoder::decode_contained(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const ValueRef value = new_place(plan, place);
    const ContainedRef contained(value);
    const ValueRef string = contained.string();
    const Plan& stringPlan = plans_.known(string.type);
    if (stringPlan.form != Form::Bits && stringPlan.form != Form::Octets) fail(world_, Row::NotImplemented);
    // When the contents aren't wanted, or the element is being dropped, the string is stored like
    // any other.
    if (!decodes_contained(world_, contained) || dropping_) return store_string(stringPlan, string.place, at);

    const uint8_t unit = string.type.traits().unit;
    const unsigned unitBits = unit ? 8 : 1;
    const bool isExtension = read_extension_bit(stringPlan, at);
    const Extent extent = open_string(stringPlan, string.place, isExtension, unitBits, at);
    // join_pieces moves at, so the start is kept for the trace, which walks the same pieces again.
    const Bit start = at;
    // The inner decoder gets the contents as one stretch, even if they came in fragments.
    const uint8_t* const contents = join_pieces(at, extent, unitBits).data();
    if (trace_)
        for_each_piece(start, extent, unitBits, [&](Bit, uint64_t done, uint64_t count) {
            trace_piece(stringPlan, isExtension, extent, contents + done * unitBits / 8, done, count);
        });
    zeqDecodeContainedType(world_, value, {contents, extent.count, unit}, trace_level_of_parts(world_));
    return at;
}

}  // namespace qorvun::per
