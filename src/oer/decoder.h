// The OER and C-OER decoder: one pass over the input, guided by the types alone.
//
// Every length and count comes before its contents, so whatever is decoded lies at its final place at once;
// preambles and bitmaps are read where they are. Each decoder of a value gets the position of its first octet
// and returns the one behind its last. Every error ends the call.
#pragma once

#include "codec/short_text.h"
#include "codec/string_sink.h"
#include "oer/plan.h"
#include "oer/reader.h"
#include "oer/trace.h"
#include "qorvun/oer.h"

namespace qorvun::oer {
class Decoder;
}

// What a type handler gets; it moves the position.
struct OerDecodeFrame {
    qorvun::oer::Decoder& decoder;
    const qorvun::ValueSlot& slot;  // of a value that is passed over, the type only
    const uint8_t* at;
};

namespace qorvun::oer {

class Decoder : Reader {
public:
    Decoder(World& world, Octets input)
        : Reader(world, input),
          schema_(world.schema),
          plans_(plans_for(world, Direction::Decoding)),
          trace_(world),
          checking_(!(world.mode.callFlags & NOCONSTRAIN)) {}

    World& world() const { return world_; }
    const Plan& plan_of(unsigned type) { return plan_in(plans_, world_, type, Direction::Decoding); }

    // A value without a parent, whose address goes to `value`.
    const uint8_t* decode_PDU(const TypeRef& type, void** value, const uint8_t* at) {
        return decode_value(ValueSlot::outermost(world_, type, value), at);
    }

    // ---- the work of the handlers. These open their own frame...

    const uint8_t* decode_components(const Plan& plan, uint8_t* place, const uint8_t* at);
    const uint8_t* decode_choice(const Plan& plan, uint8_t* place, const uint8_t* at);
    const uint8_t* decode_elements(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_open_type(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_contained(const ValueSlot& slot, const uint8_t* at);

    // ... and these need one that is open.

    const uint8_t* decode_null(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_boolean(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_integer(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_enumerated(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_huge(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_real(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_arcs(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_encoded_oid(const ValueSlot& slot, const uint8_t* at);

    const uint8_t* decode_bits(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_octets(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_characters(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_wide_characters(const ValueSlot& slot, const uint8_t* at);

    const uint8_t* decode_useful_time(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_time_fields(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_duration(const ValueSlot& slot, const uint8_t* at);
    const uint8_t* decode_time_text(const ValueSlot& slot, const uint8_t* at);

    // ---- passing over exactly what decoding would read

    const uint8_t* skip_type(const TypeRef& type, const uint8_t* at);
    const uint8_t* skip_length(const uint8_t* at) const;

private:
    // Through the linked handler.
    const uint8_t* decode_value(const ValueSlot& slot, const uint8_t* at);

    // An alternative or an element. Components do the same in a loop of their own; elsewhere a copy of it
    // would cost the processor's cache more than the call.
    const uint8_t* decode_inner(Part& part, uint8_t* place, const uint8_t* at);
    const uint8_t* decode_first(Part& part, uint8_t* place, const uint8_t* at);

    // A usual value without parts. For any other one nothing is stored and NULL returned.
    const uint8_t* decode_leaf(const Shape& leaf, uint8_t* place, const uint8_t* at);
    bool store_usual_number(const Shape& leaf, uint8_t* place, Octets octets);
    bool store_usual_string(const Shape& leaf, uint8_t* place, Octets octets);
    // The same of a record's head. What it has stored before it gives up is stored again by the long way.
    const uint8_t* decode_head(const Plan& plan, uint8_t* place, const uint8_t* at);
    const uint8_t* decode_other(Part& part, uint8_t* place, const uint8_t* at);
    const uint8_t* decode_unusual(unsigned type, uint8_t* place, const uint8_t* at);

    // ---- components, alternatives, elements

    bool decode_parts(Frame& frame, const Plan& plan, std::span<Part> parts, uint8_t* record,
                      const uint8_t* preamble, const uint8_t*& at);
    const uint8_t* decode_additions(Frame& frame, const Plan& plan, uint8_t* place, const uint8_t* at);
    const uint8_t* pass_unknown_additions(const ValueRef& record, const StringView& bitmap, uint64_t first,
                                          const uint8_t* at);
    void copy_identification(const ValueRef& record);

    const FieldRecord* find_alternative(const TypeRef& type, uint16_t tag, const uint8_t* at) const;
    const uint8_t* decode_rare_alternative(Frame& frame, const ValueRef& choice, const uint8_t* at);
    const uint8_t* decode_alternative(Frame& frame, const ValueRef& choice, Part& part, const uint8_t* at);
    const uint8_t* pass_unknown_alternative(Frame& frame, const ValueRef& choice, Octets tagOctets,
                                            uint16_t tag);

    void check_quantity(unsigned element, uint64_t count, const uint8_t* at);
    const uint8_t* skip_elements(Frame& frame, const TypeRef& element, uint64_t count, const uint8_t* at);
    const uint8_t* skip_components(const TypeRef& type, const uint8_t* at);
    const uint8_t* skip_choice(const TypeRef& type, const uint8_t* at);
    const uint8_t* skip_time(const TypeRef& type, const uint8_t* at) const;

    // ---- strings, numbers, times

    uint64_t limit_of(const ValueSlot& slot) const { return slot.limit(checking_); }
    void store_octets(const ValueSlot& slot, Octets octets) {
        std::ranges::copy(octets, new_string(world_, slot, octets.size()));
    }
    uint64_t read_length_of(const TypeRef& type, const uint8_t*& at) const;
    StringView read_string(const TypeRef& type, uint64_t limit, Row tooLong, const uint8_t*& at) const;
    uint64_t bits_to_keep(const ValueSlot& slot, const StringView& bits) const;
    void check_characters(const TypeRef& type, Octets text);

    void decode_ieee(const ValueSlot& slot, Octets octets);
    void decode_real_contents(const ValueSlot& slot, Octets contents);

    uint64_t read_time_number(const uint8_t*& at) const;
    char* decode_year(TimeShape shape, char* text, const uint8_t*& at) const;
    char* decode_difference(char* text, const uint8_t*& at) const;
    void store_time(const ValueSlot& slot, std::string_view text, uint64_t octets);

    const Schema& schema_;
    Plan* const plans_;
    Trace trace_;
    const bool checking_;  // constraints
};

[[gnu::always_inline]] inline bool Decoder::store_usual_number(const Shape& leaf, uint8_t* place,
                                                               Octets octets) {
    const bool isSigned = leaf.form == Form::Signed;
    const uint64_t number = isSigned ? static_cast<uint64_t>(signed_of(octets)) : unsigned_of(octets);
    if (canonical_ && leaf.hasLength &&
        octets.size() != (isSigned ? int_length(static_cast<int64_t>(number)) : uint_length(number)))
        return false;
    put_uint(place, leaf.fieldWidth, number);
    return true;
}

// A place is cleared, so it has the NUL of a text, and the NULL of no octets.
[[gnu::always_inline]] inline bool Decoder::store_usual_string(const Shape& leaf, uint8_t* place,
                                                               Octets octets) {
    const size_t size = octets.size();
    if (leaf.checksUtf8 && size && !zeqCheckUTF8String(octets.data(), size, 1)) return false;
    uint8_t* contents = place;
    if (leaf.form == Form::Terminated) {
        if (holds_nul(octets, inputEnd_)) return false;
        if (leaf.behindPointer) contents = new_text<decoded_room_quietly>(world_, place, size);
    } else if (leaf.form != Form::OctetsFixed) {
        put_uint(place, leaf.fieldWidth, size);
        contents += leaf.dataOffset;
        if (leaf.form == Form::Octets && size) {
            auto* const room = static_cast<uint8_t*>(decoded_room_quietly(world_, size));
            store(std::exchange(contents, room), room);
        }
    }
    if (!contents) return false;
    copy_short(contents, octets.data(), size);
    return true;
}

[[gnu::always_inline]] inline const uint8_t* Decoder::decode_leaf(const Shape& leaf, uint8_t* place,
                                                                  const uint8_t* at) {
    using enum Form;
    if (leaf.form >= Signed) {
        size_t size = leaf.most;
        if (leaf.hasLength) {
            if (!left(at) || *at > size || *at < leaf.least) return nullptr;
            size = *at++;
        }
        if (size > left(at)) return nullptr;
        const bool isStored = leaf.form >= OctetsFixed ? store_usual_string(leaf, place, {at, size})
                                                       : store_usual_number(leaf, place, {at, size});
        return isStored ? at + size : nullptr;
    }
    if (leaf.form == Null) return at;
    if (!leaf.is_leaf() || !left(at)) return nullptr;
    if (leaf.form == Enumerated ? *at >= 0x80 : *at != 0 && *at != 0xFF) return nullptr;
    if (leaf.form == Enumerated)
        put_uint(place, leaf.fieldWidth, *at);
    else
        store<uint8_t>(place, *at & 1);
    return at + 1;
}

inline const uint8_t* Decoder::decode_other(Part& part, uint8_t* place, const uint8_t* at) {
    using enum Form;
    if (part.form == Unknown) return decode_first(part, place, at);
    const Plan& plan = plans_[part.type];
    if (part.form == Elements) return decode_elements({{schema_, plan.type}, place, plan.behindPointer}, at);
    if (part.form != Components && part.form != Choice) return decode_unusual(part.type, place, at);
    if (plan.behindPointer) place = new_value(world_, {{schema_, plan.type}, place, true}).place;
    if (part.form == Choice) return decode_choice(plan, place, at);
    const uint8_t* const behind = plan.isFlat ? decode_head(plan, place, at) : nullptr;
    return behind ? behind : decode_components(plan, place, at);
}

}  // namespace qorvun::oer
