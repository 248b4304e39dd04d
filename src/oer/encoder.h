// The OER and C-OER encoder: forwards, in one pass, each value written once.
//
// What stands in front of a value but depends on it is reserved and filled in on the way: the bits of a
// preamble, and the one octet of a length, which is widened in the rare case that it needs more. Each writer
// gets the position where its octets belong and returns the one behind them, so that stays in a register.
//
// Lengths and numbers have their shortest form under both rules. C-OER also leaves out what equals its
// DEFAULT, sorts a SET OF, fills named bits up to their least size and gives times in UTC (X.696 31).
#pragma once

#include "codec/output.h"
#include "oer/trace.h"
#include "oer/write_leaf.h"
#include "qorvun/oer.h"

namespace qorvun::oer {
class Encoder;
}

// What a type handler gets; it moves the position.
struct OerValueFrame {
    qorvun::oer::Encoder& encoder;
    const qorvun::ValueRef& value;  // no longer behind a pointer
    uint8_t* at;
};

namespace qorvun::oer {

class Encoder {
public:
    Encoder(World& world, Output& out)
        : world_(world),
          out_(out),
          schema_(world.schema),
          plans_(plans_for(world, Direction::Encoding)),
          trace_(world),
          canonical_(world.record->encodingRules == ZEQ_COER),
          checking_(!(world.mode.callFlags & NOCONSTRAIN)) {}

    World& world() const { return world_; }
    const Plan& plan_of(unsigned type) { return plan_in(plans_, world_, type, Direction::Encoding); }

    // The outermost value, with the end of its trace.
    uint8_t* encode_PDU(const ValueRef& value, uint8_t* at);

    // ---- the work of the handlers. These open their own frame...

    uint8_t* encode_components(const Plan& plan, uint8_t* place, uint8_t* at);
    uint8_t* encode_choice(const Plan& plan, uint8_t* place, uint8_t* at);
    uint8_t* encode_elements(const ValueRef& value, uint8_t* at);
    uint8_t* encode_open_type(const ValueRef& value, uint8_t* at);
    uint8_t* encode_contained(const ValueRef& value, uint8_t* at);

    // ... and these need one that is open.

    uint8_t* encode_null(const ValueRef& value, uint8_t* at);
    uint8_t* encode_boolean(const ValueRef& value, uint8_t* at);
    uint8_t* encode_integer(const ValueRef& value, uint8_t* at);
    uint8_t* encode_enumerated(const ValueRef& value, uint8_t* at);
    uint8_t* encode_huge(const ValueRef& value, uint8_t* at);
    uint8_t* encode_real(const ValueRef& value, uint8_t* at);
    uint8_t* encode_arcs(const ValueRef& value, uint8_t* at);
    uint8_t* encode_encoded_oid(const ValueRef& value, uint8_t* at);

    uint8_t* encode_bits(const ValueRef& value, uint8_t* at);
    uint8_t* encode_octets(const ValueRef& value, uint8_t* at);
    uint8_t* encode_characters(const ValueRef& value, uint8_t* at);
    uint8_t* encode_wide_characters(const ValueRef& value, uint8_t* at);

    uint8_t* encode_useful_time(const ValueRef& value, uint8_t* at);
    uint8_t* encode_time_fields(const ValueRef& value, uint8_t* at);
    uint8_t* encode_duration(const ValueRef& value, uint8_t* at);
    uint8_t* encode_time_text(const ValueRef& value, uint8_t* at);

private:
    using Octets = std::span<const uint8_t>;

    // Through the linked handler; the value is as its parent holds it.
    uint8_t* encode_value(const ValueRef& held, uint8_t* at);

    // A component, an alternative or an element.
    [[gnu::always_inline]] uint8_t* encode_inner(unsigned type, uint8_t* place, uint8_t* at) {
        uint8_t* const behind = write_leaf(plans_[type], place, at, end_of_room(at));
        return behind ? behind : encode_other(type, place, at);
    }

    // A record's head whose leaves are all usual and have room; for any other one NULL.
    uint8_t* encode_head(const Plan& plan, const uint8_t* place, uint8_t* at);
    uint8_t* encode_other(unsigned type, uint8_t* place, uint8_t* at);
    uint8_t* encode_unusual(unsigned type, uint8_t* place, uint8_t* at);

    // ---- octets, numbers, lengths

    const uint8_t* end_of_room(const uint8_t* at) const { return at + out_.room_left(at); }

    uint8_t* write_char(uint8_t* at, unsigned octet) {
        at = out_.room_behind(at, 1);
        *at = static_cast<uint8_t>(octet);
        return at + 1;
    }
    uint8_t* append(uint8_t* at, Octets octets) {
        return out_.write_behind(at, octets.data(), octets.size());
    }
    uint8_t* fill(uint8_t* at, uint64_t size, uint8_t octet) {
        return size == 1 ? write_char(at, octet) : std::fill_n(out_.room_behind(at, size), size, octet);
    }

    uint8_t* write_int(uint8_t* at, uint64_t number, unsigned size, bool hasLength) {
        return put_int(out_.room_behind(at, kIntRoom), number, size, hasLength);
    }
    uint8_t* write_counted_uint(uint8_t* at, uint64_t number) {
        return write_int(at, number, uint_length(number), true);
    }

    // X.696 8.6
    uint8_t* write_length(uint8_t* at, uint64_t length) {
        if (length < kLongLength) return write_char(at, static_cast<unsigned>(length));
        const unsigned size = uint_length(length);
        return write_int(write_char(at, 0x80 | size), length, size, false);
    }
    uint8_t* write_counted(uint8_t* at, Octets octets) {
        return append(write_length(at, octets.size()), octets);
    }
    uint8_t* write_tag(uint8_t* at, uint16_t tag);

    // A length, then what `contents` writes: an extension, what an open type holds, a contained value.
    template <class Contents>
    uint8_t* wrapped(uint8_t* at, Contents&& contents) {
        at = write_char(at, 0);
        const uint64_t start = out_.written(at);
        return patch_length(start, contents(at));
    }
    uint8_t* patch_length(uint64_t start, uint8_t* at);

    // In a preamble or bitmap that was written as zeros from that mark on.
    void set_bit(uint64_t mark, uint64_t bit) {
        if (!out_.counting()) out_.at(mark)[bit / 8] |= static_cast<uint8_t>(0x80 >> bit % 8);
    }

    // ---- components and alternatives

    struct Record;
    bool sends(const Record& record, const FieldRecord& field);
    bool sends(Record& record, std::span<const FieldRecord> addition);
    template <bool kIsGroup>
    uint8_t* encode_fields(Record& record, std::span<const FieldRecord> fields, uint64_t preamble,
                           uint8_t* at);
    uint8_t* encode_additions(Record& record, uint64_t preamble, uint8_t* at);
    uint8_t* encode_addition(Record& record, std::span<const FieldRecord> addition, uint8_t* at);

    struct Relayed;
    Relayed relayed_additions(Record& record);
    uint8_t* write_relayed(uint8_t* at, const DataBuffer& encoding);

    Alternative chosen(const ValueRef& choice);
    struct SentTag {
        uint16_t tag;
        bool isRelayed;
    };
    SentTag tag_of(const ValueRef& choice, const Alternative& alternative);

    // ---- strings, numbers, times

    StringView contents_of(const ValueRef& value);
    void check_size(const ValueRef& value, uint64_t count, Row row) {
        if (count > size_limit(value, checking_)) fail(world_, row, count);
    }
    void check_fixed_size(const TypeRef& type, uint64_t count, Row row) {
        if (fixed_size(type) != kNone && count != fixed_size(type)) fail(world_, row, count);
    }
    uint8_t* write_string(const TypeRef& type, Octets octets, uint8_t* at);
    uint8_t* write_octets(const ValueRef& value, const StringView& string, uint8_t* at);
    uint8_t* write_bits(const ValueRef& value, const StringView& bits, uint8_t* at);
    Octets checked_characters(const ValueRef& value);
    uint8_t* encode_contained_value(Frame& frame, const ContainedRef& contained, uint8_t* at);

    uint8_t* encode_ieee(const ValueRef& value, unsigned size, uint8_t* at);

    uint8_t* encode_year(TimeShape shape, std::string_view& text, uint8_t* at);
    uint8_t* encode_difference(std::string_view& text, uint8_t* at);
    void note_time(const ValueRef& value, uint64_t octets);

    World& world_;
    Output& out_;
    const Schema& schema_;
    Plan* const plans_;
    Trace trace_;
    const bool canonical_;
    const bool checking_;  // constraints
};

inline uint8_t* Encoder::encode_other(unsigned type, uint8_t* place, uint8_t* at) {
    using enum Form;
    const Plan& plan = plans_[type];
    uint8_t* const own = plan.behindPointer ? load<uint8_t*>(place) : place;
    if (own && plan.form == Components) {
        uint8_t* const behind = plan.isFlat ? encode_head(plan, own, at) : nullptr;
        return behind ? behind : encode_components(plan, own, at);
    }
    if (own && plan.form == Choice) return encode_choice(plan, own, at);
    if (own && plan.form == Elements)
        return encode_elements({{schema_, plan.type}, own, !plan.behindPointer}, at);
    return encode_unusual(type, place, at);
}

}  // namespace qorvun::oer
