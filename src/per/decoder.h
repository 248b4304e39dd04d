// The PER decoder: one pass over the bits, guided by the plans of the types.
//
// Nothing in the input says what comes next, so every decoder of a value gets its plan, its place and the
// position, and returns the position behind the value. Any error ends the call.
#pragma once

#include "codec/decode_call.h"
#include "codec/value_slot.h"
#include "per/bit_reader.h"
#include "per/plan.h"
#include "per/trace.h"
#include "per/value_rules.h"

namespace qorvun::per {

class Decoder : BitReader {
public:
    Decoder(World& world, DecodeCall& call);
    // However decoding ends, the call learns how far it came.
    ~Decoder() { call_.consumed = (joinedAt_ == kNone ? position_ : joinedAt_) / 8; }

    // The value that the input begins with.
    void decode_PDU();

private:
    using Octets = std::span<const uint8_t>;

    TypeRef type_of(const Plan& plan) const { return {world_.schema, plan.type}; }
    ValueSlot slot_of(const Plan& plan, uint8_t* place) const {
        return {type_of(plan), place, plan.hasOwnMemory};
    }
    // Of a value of a fixed size: in its parent, or in new memory.
    uint8_t* own_place(const Plan& plan, uint8_t* place) {
        return plan.hasOwnMemory ? new_memory(plan, place) : place;
    }
    ValueRef new_place(const Plan& plan, uint8_t* place) {
        return {type_of(plan), own_place(plan, place), !plan.hasOwnMemory};
    }
    uint8_t* new_memory(const Plan& plan, uint8_t* place);

    Bit decode_value(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_form(Form form, const Plan& plan, uint8_t* place, Bit at);
    Bit decode_outermost(const TypeRef& type, void** value, Bit at);
    [[gnu::noinline]] Bit decode_with_care(const Plan& plan, uint8_t* place, Bit at);

    // False, and nothing is read, when the bits are no value of the root.
    bool read_small(const SmallField& field, Bit& at, uint64_t& number) const {
        const unsigned size = field.size_at(at);
        const uint64_t offset = first_bits(peek(at), size);
        if (size > limit_ - at || offset > field.span) [[unlikely]]
            return false;
        number = static_cast<uint64_t>(field.lower) + offset;
        at += size;
        return true;
    }
    // False also when there is no such field.
    bool decode_small(const SmallField& field, uint8_t* place, Bit& at) const {
        uint64_t number;
        if (!field.width || !read_small(field, at, number)) return false;
        put_uint(place, field.width, number);
        return true;
    }
    bool read_extension_bit(const Plan& plan, Bit& at) const { return plan.hasExtensionBit && read_bit(at); }

    // ---- numbers

    Bit decode_small_value(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_boolean(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_null(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_integer(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_enumerated(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_huge(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_real(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_arcs(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_encoded_oid(const Plan& plan, uint8_t* place, Bit at);

    Octets read_contents(Bit& at) {
        const Extent extent = read_octet_extent(at);
        return join_pieces(at, extent, 8);
    }
    Octets read_oid_contents(Bit& at);
    HugeInteger read_huge_offset(const Plan& plan, Bit& at, TracedSize& size);
    HugeInteger read_whole_huge(const Plan& plan, Bit& at, TracedSize& size);
    void store_decimal(const ValueSlot& slot, Octets contents);

    // ---- sizes

    // Reads what stands before the first unit. Behind a size that is constrained, lengths are not looked at.
    Extent read_size(const Plan& plan, bool isExtension, unsigned unitBits, Bit& at) {
        if (!plan.sizes.isConstrained || isExtension) return read_extent(at, unitBits);
        const uint64_t count = read_constrained_size(plan, at);
        if (count && plan.sizes.alignsContents) align(at);
        return {count, count, false};
    }
    uint64_t read_constrained_size(const Plan& plan, Bit& at) {
        if (plan.range.span == 0) return plan.lower;
        const uint64_t offset = read_offset(at, plan.range);
        if (offset > plan.range.span && !(world_.mode.callFlags & NOCONSTRAIN))
            fail(world_, Row::SizeViolated, plan.lower + offset);
        lengthEnd_ = at;
        return plan.lower + offset;
    }
    // False, and nothing is read, when the size is not a short one or something is amiss.
    template <bool kMayAlign>
    bool read_short_size(const ShortSize& field, unsigned unitBits, Bit& at, uint64_t& count) const {
        const uint64_t word = peek(at);
        unsigned size = kMayAlign ? field.size_at(at) : field.bits;
        count = field.lower + first_bits(word, size);
        if (kMayAlign && field.contentsMask && count) {
            const unsigned padding = -(at + size) % 8;
            if (first_bits(word << size, padding)) return false;
            size += padding;
        }
        if (!field.holds(count) || size + count * unitBits > limit_ - at) return false;
        at += size;
        return true;
    }
    // The size of a string, which its type allows and the input has room for.
    [[gnu::always_inline]] Extent open_string(const Plan& plan, uint8_t* place, bool isExtension,
                                              unsigned unitBits, Bit& at) {
        const Extent extent = read_size(plan, isExtension, unitBits, at);
        if (isExtension || !plan.sizes.is_usual(extent.count)) [[unlikely]]
            check_string_size(plan, place, extent.count, isExtension);
        need(at, extent.first * unitBits);
        return extent;
    }
    void check_string_size(const Plan& plan, uint8_t* place, uint64_t count, bool isExtension);
    void check_room(const Plan& plan, uint8_t* place, uint64_t count, Row row = Row::SizeViolated);
    void check_capacity(const Plan& plan, uint64_t count, bool isExtension);
    void check_root_size(const Plan& plan, uint64_t count, bool isExtension);

    // ---- strings

    template <Form kWay>
    Bit decode_short(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_string(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_characters(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_wide_characters(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_wide_utf8(const Plan& plan, uint8_t* place, Bit at);

    [[gnu::noinline]] uint8_t* new_other_string(const Plan& plan, uint8_t* place, uint64_t count);
    [[gnu::noinline]] void finish_short(const Plan& plan, uint8_t* place, const uint8_t* units,
                                        uint64_t count);
    Bit store_string(const Plan& plan, uint8_t* place, Bit at);  // under the frame that is in force
    Bit read_string(const Plan& plan, bool isExtension, Extent extent, uint8_t* out, Bit at);
    template <Form kWay>
    void read_word(const Plan& plan, Bit at, uint8_t* out, uint64_t count) const;
    template <Form kWay>
    [[gnu::noinline]] void read_characters(const Plan& plan, Bit at, uint8_t* out, uint64_t count) const;
    [[noreturn, gnu::cold]] void refuse_character(const Plan& plan, Bit at) const;
    void check_named_bits(const Plan& plan, const uint8_t* bits, uint64_t count) const;
    void check_text(const Plan& plan, Octets text, bool isExtension, bool isFragmented);
    void trace_piece(const Plan& plan, bool isExtension, Extent extent, const uint8_t* piece, uint64_t done,
                     uint64_t count);

    // ---- times

    Bit decode_useful_time(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_iso_time(const Plan& plan, uint8_t* place, Bit at);

    // ---- components, alternatives, elements

    Bit decode_components(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_choice(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_elements(const Plan& plan, uint8_t* place, Bit at);

    void begin_components(const Plan& plan, uint8_t* parent, Bit preamble);
    Bit decode_part(const Part& part, uint8_t* parent, Frame& frame, Bit at);
    Bit decode_run(const Run& run, uint8_t* parent, Frame& frame, bool& lacksDefault, Bit at);
    Bit decode_additions(const Plan& plan, uint8_t* parent, Frame& frame, Bit at);
    Bit decode_addition(const Run& addition, uint8_t* parent, Frame& frame, Bit at);
    Bit keep_additions(const Plan& plan, uint8_t* parent, Frame& frame, Bit map, uint64_t bits, Bit at);
    Bit decode_later_alternative(const Plan& plan, const ValueRef& choice, Frame& frame, Bit at);
    uint64_t count_set(Bit at, uint64_t bits) const;
    Bit drop_element(const Plan& list, Bit at);
    void store_selector(const ValueRef& choice, uint64_t number) {
        const unsigned width = choice.type->fieldWidth;
        if (number < 256)
            put_uint(choice.place, width, number);
        else
            zeq_set_uint(world_, choice.place, width, number);
    }

    // ---- open types

    Bit decode_any(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_open_type(const Plan& plan, uint8_t* place, Bit at);
    Bit decode_contained(const Plan& plan, uint8_t* place, Bit at);

    // Calls `decode(at)` for the contents of an open type. `empty`: the message for none, if that is an
    // error.
    template <class Decode>
    Bit in_open_type(Bit at, Row empty, Decode decode);
    // What is put back behind an open type.
    struct Outside {
        Window window;
        Bit behind, joinedAt;
    };
    Bit enter_fragments(Bit at, Extent extent, Outside& outside);
    Bit leave_fragments(const Outside& outside);
    void check_rest(Bit at, uint64_t octets) const;
    Row empty_addition() const { return strict_ ? Row::ValueMisencoded : Row::NoMessage; }
    Bit skipOpenTypeValue(Bit at);

    DecodeCall& call_;
    Plans plans_;
    Trace trace_;
    Bit joinedAt_ = kNone;   // where the open type begins whose fragments are being read
    bool dropping_ = false;  // the value is an element that a truncated list doesn't keep
};

template <class Decode>
Bit Decoder::in_open_type(Bit at, Row empty, Decode decode) {
    const Extent extent = read_octet_extent(at);
    if (extent.count == 0 && empty != Row::NoMessage) fail(world_, empty);
    Outside outside;
    const Bit limit = limit_;
    if (extent.isFragmented) [[unlikely]]
        at = enter_fragments(at, extent, outside);
    const Bit end = limit_ = at + 8 * extent.count;
    ++openTypes_;
    at = decode(at);
    if (end - at >= 8 || canonical_) [[unlikely]]
        check_rest(at, extent.count);
    --openTypes_;
    limit_ = limit;
    return extent.isFragmented ? leave_fragments(outside) : end;
}

}  // namespace qorvun::per
