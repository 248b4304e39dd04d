// The PER encoder: one pass over the value, from the first bit to the last, guided by the plans of the types.
//
// What stands in front of a value and depends on it is written as zeros and filled in afterwards: the bits of
// a preamble or a map, and the length of an open type. So nothing is looked at twice, and nothing is copied.
#pragma once

#include "codec/encode_call.h"
#include "per/bit_writer.h"
#include "per/plan.h"
#include "per/trace.h"
#include "per/value_rules.h"
#include "per/variant.h"

namespace qorvun::per {

class Encoder : BitWriter {
public:
    Encoder(World& world, Output& out);

    // Returns the end of the encoding.
    uint8_t* encode_PDU(const ValueRef& value);

private:
    using Octets = std::span<const uint8_t>;

    TypeRef type_of(const Plan& plan) const { return {world_.schema, plan.type}; }
    ValueRef value_of(const Plan& plan, uint8_t* place) const {
        return {type_of(plan), place, !plan.hasOwnMemory};
    }

    // The pointer that a value lies behind has been followed, and is not NULL.
    Bit encode_value(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_form(Form form, const Plan& plan, uint8_t* place, Bit at);
    [[gnu::noinline]] Bit encode_with_care(const Plan& plan, uint8_t* place, Bit at);
    // From the place that a parent has for it.
    Bit encode_held(const Plan& plan, bool behindPointer, uint8_t* place, Bit at) {
        if (behindPointer && !(place = load<uint8_t*>(place))) [[unlikely]]
            return encode_with_care(plan, place, at);
        return encode_value(plan, place, at);
    }

    // False when there is no such field, or the value is not of its root.
    bool encode_small(const SmallField& field, const uint8_t* place, Bit& at) {
        if (!field.width) return false;
        const uint64_t offset = field.offset_of(place);
        if (offset > field.span) [[unlikely]]
            return false;
        at = put(at, offset, field.size_at(at));
        return true;
    }
    Bit put_extension_bit(const Plan& plan, bool isExtension, Bit at) {
        return plan.hasExtensionBit ? put(at, isExtension, 1) : at;
    }

    // ---- numbers

    Bit encode_small_value(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_boolean(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_null(const Plan& plan, Bit at);
    Bit encode_integer(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_enumerated(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_huge(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_real(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_arcs(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_encoded_oid(const Plan& plan, uint8_t* place, Bit at);

    Bit put_huge_offset(const Plan& plan, HugeInteger offset, Bit at, TracedSize& size);

    // ---- sizes

    // Whether a size, which the type and the value's place must allow, is outside of the root.
    bool check_size(const Plan& plan, uint8_t* place, uint64_t count) {
        if (plan.sizes.is_usual(count)) return false;
        check_room(plan, place, count);
        return check_unusual_size(plan, count, count);
    }
    // `size` is what the type's bound counts.
    bool check_unusual_size(const Plan& plan, uint64_t count, uint64_t size);
    void check_room(const Plan& plan, uint8_t* place, uint64_t count, Row row = Row::SizeViolated);

    // Writes the size, and calls `write(at, done, count)` for each piece; that returns the position behind
    // it.
    template <class Write>
    Bit put_pieces(const Plan& plan, bool isExtension, uint64_t count, Bit at, Write write);
    // A length and octets.
    Bit put_contents(Octets contents, Bit at);

    // ---- strings

    template <Form kWay>
    Bit encode_short(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_string(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_characters(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_wide_characters(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_wide_utf8(const Plan& plan, uint8_t* place, Bit at);

    StringView contents_of(const Plan& plan, uint8_t* place) {
        const StringView string = string_of(value_of(plan, place));
        if (string.count && !string.octets()) fail(world_, Row::NullPointerInValue);
        return string;
    }
    Bit put_string(const Plan& plan, bool isExtension, const uint8_t* units, uint64_t count, Bit at);
    template <Form kWay>
    [[gnu::noinline]] Bit encode_short_view(const Plan& plan, uint8_t* place, Bit at);
    template <Form kWay>
    Bit put_short(const Plan& plan, uint8_t* place, const uint8_t* units, uint64_t count, Bit at);
    template <Form kWay>
    Bit put_word(const Plan& plan, const uint8_t* text, uint64_t count, Bit at);
    template <Form kWay>
    [[gnu::noinline]] Bit put_characters(const Plan& plan, const uint8_t* text, uint64_t count, Bit at);
    [[noreturn, gnu::cold]] void refuse_character(const Plan& plan, const uint8_t* text) const;
    bool is_as_sent(const Plan& plan, const uint8_t* units, uint64_t count) const;
    Bit put_named_bits(const Plan& plan, uint8_t* place, const StringView& bits, Bit at);
    [[gnu::cold]] void trace_piece(const Plan& plan, bool isExtension, uint64_t total, const uint8_t* piece,
                                   uint64_t done, uint64_t count, unsigned unitBits) {
        const bool isFragmented = total >= kFragment && (isExtension || !plan.sizes.isConstrained);
        trace_.piece(plan, isExtension, piece, count, unitBits, trace_.next_fragment(isFragmented, done));
    }
    bool check_text(const Plan& plan, uint8_t* place, Octets& text);

    // ---- times

    Bit encode_useful_time(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_iso_time(const Plan& plan, uint8_t* place, Bit at);

    // ---- components, alternatives, elements

    Bit encode_components(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_choice(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_elements(const Plan& plan, uint8_t* place, Bit at);

    bool sends(const Plan& plan, const Part& part, uint8_t* parent) {
        if (part.needsLook && (omitsDefaults_ || !part.presenceMask))
            return sends_after_look(plan, part, parent);
        return part.presenceMask ? parent[part.presenceOctet] & part.presenceMask
                                 : load<const void*>(parent + part.offset) != nullptr;
    }
    bool sends_after_look(const Plan& plan, const Part& part, uint8_t* parent);
    [[gnu::cold]] void trace_field_count(const Plan& plan, uint8_t* parent);
    Bit encode_part(const Part& part, uint8_t* parent, Frame& frame, Bit at);
    Bit encode_run(const Plan& plan, const Run& run, uint8_t* parent, Frame& frame, Bit flag, Bit at);
    Bit encode_additions(const Plan& plan, uint8_t* parent, Frame& frame, Bit extensionBit, Bit at);
    Bit encode_addition(const Plan& plan, const Run& addition, uint8_t* parent, Frame& frame, Bit at);
    Bit encode_later_alternative(const Plan& plan, uint64_t selector, uint8_t* choice, Frame& frame, Bit at);

    // It has a bit for each known addition, and those that the holder of the unknown ones keeps.
    struct AdditionMap {
        Bit extensionBit;
        uint64_t bits;
        Bit start = 0;                  // 0: not written yet
        const Part* missing = nullptr;  // the first mandatory addition that isn't there
    };
    Bit mark_present(AdditionMap& map, uint64_t index, Frame& frame, Bit at);
    ValueRef holder_in(const Plan& plan, uint8_t* parent) const {
        return {world_.type(plan.structure.holder->type), parent + plan.structure.holder->offset, true};
    }
    StringView kept_map_of(const ValueRef& holder);
    Octets kept_octets(const DataBuffer& kept);
    Bit put_kept_additions(const Plan& plan, uint8_t* parent, Frame& frame, AdditionMap map, Bit at);

    // ---- open types

    Bit encode_any(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_open_type(const Plan& plan, uint8_t* place, Bit at);
    Bit encode_contained(const Plan& plan, uint8_t* place, Bit at);

    // `held`: the one value in it; none for a group.
    Bit close_open_type(const Plan* held, Bit start, Bit at) {
        // X.691 11.1.3: an encoding of no bits is one octet.
        if (at == start && (!is_set(world_, kEmptyOpenTypes) || (held && held->form == Form::Null)))
            at = put(at, 0, 8);
        return end_open_type(start, at);
    }
    Bit put_encoding(Octets encoding, Bit at);

    World& world_;
    Plans plans_;
    Trace trace_;
    const bool aligned_;
    const bool omitsDefaults_;  // some, at least
};

template <class Write>
[[gnu::always_inline]] inline Bit Encoder::put_pieces(const Plan& plan, bool isExtension, uint64_t count,
                                                      Bit at, Write write) {
    at = put_extension_bit(plan, isExtension, at);
    const bool isConstrained = plan.sizes.isConstrained && !isExtension;
    for (uint64_t done = 0;;) {
        const uint64_t piece = isConstrained ? count : next_piece(count - done);
        if (!isConstrained) {
            at = put_length(at, piece);
        } else {
            if (plan.range.span) at = put_offset(at, plan.range, count - plan.lower);
            if (count && plan.sizes.alignsContents) at = align(at);
        }
        at = write(at, done, piece);
        if (isConstrained || piece < kFragment) return at;
        done += piece;
    }
}

}  // namespace qorvun::per
