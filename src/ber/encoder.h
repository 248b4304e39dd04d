// The BER, DER and CER encoder. We write from the end of the output towards its start, so every length is
// known when its turn comes and no value is measured before it is written. Components are visited last to
// first.
//
// Each writer gets the position in front of which its octets belong, and returns the one in front of which
// the next belong; so the position stays in a register. The three rules differ in a few decisions only:
//
//                                     BER                       DER              CER
//   length of constructed values      as flags and type ask     definite         indefinite
//   strings                           one piece                 one piece        1000-octet segments
//   DEFAULT values, named zero bits   kept                      left out         left out
//   SET, SET OF                       as stored                 sorted           SET OF sorted
#pragma once

#include <optional>

#include "ber/plan.h"
#include "ber/tags.h"
#include "codec/output.h"
#include "codec/trace.h"
#include "core/frame.h"
#include "model/value.h"

namespace qorvun::ber {

constexpr uint64_t kLongLength = 0x80;  // from here on a length takes more than one octet

// What a stored encoding begins with, as far as it can be read.
struct StoredHeader {
    TraceLevel level{};
    size_t identifierSize = 0;  // 0: there is none
    size_t size = 0;            // with the length octets; 0: they are at fault
    Row fault = Row::ValueMisencoded;
    uint64_t argument = 0;  // of the fault
};
StoredHeader header_of(std::span<const uint8_t> encoding);

// Whether there is an identifier, a length and contents, and nothing behind them (X.690 8.1).
bool is_one_value(std::span<const uint8_t> encoding);

class Encoder {
public:
    Encoder(World& world, Output& out, bool indefinite);

    // The complete encoding of a value: identifiers, lengths, contents.
    uint8_t* encode_type(const ValueRef& slot, uint8_t* at);

    // The same of the value of a call.
    uint8_t* encode_whole(const ValueRef& value, uint8_t* at);

private:
    // The same of a component, alternative or element.
    uint8_t* encode_inner(unsigned type, uint8_t* place, uint8_t* at);

    // Most values of a message are short numbers and strings, of which nothing needs a second look. Nothing
    // is written and NULL returned for all others, and for whatever may be wrong...
    uint8_t* encode_usual(unsigned type, uint8_t* place, uint8_t* at);
    // ... which come here, where records and arrays have a short way of their own.
    uint8_t* encode_further(unsigned type, uint8_t* place, uint8_t* at);
    [[gnu::noinline]] uint8_t* encode_other(unsigned type, uint8_t* place, uint8_t* at);
    uint8_t* encode_flat(const Plan& plan, unsigned type, uint8_t* place, uint8_t* at);
    uint8_t* encode_record(unsigned type, uint8_t* place, uint8_t* at);
    uint8_t* encode_array(unsigned type, const ValueRef& list, uint8_t* at);
    uint8_t* begin_constructed(const Plan& type, uint8_t* at, uint64_t end);
    uint8_t* encode_terminated(const Plan& type, const uint8_t* text, uint8_t* at);
    uint8_t* encode_utf8(const Plan& type, const uint8_t* text, uint64_t count, uint8_t* at);

    // ---- identifiers and lengths

    // An indefinite length ends with two zero octets for each constructed level, which come first here.
    uint8_t* end_levels(const TypeRef& type, uint8_t* at, bool constructed, bool keepsLength = false);

    // Lengths and identifiers of all the type's tags, around contents of the given length.
    uint8_t* begin_levels(const TypeRecord& type, uint8_t* at, uint64_t length, bool constructed) {
        const uint16_t* const tags = schema_.table->tagTable + type.tags;
        const size_t longest = size_t{4} * tags[0];  // with lengths of one octet
        if (length + longest >= kLongLength || !plain_)
            return begin_all_levels({schema_, &type}, at, length, constructed);
        at = out_.room_before(at, longest);
        const uint8_t* const end = at + length;
        for (unsigned i = tags[0]; i > 0; --i) {
            const auto size = static_cast<uint8_t>(end - at);
            *--at = size;
            at = encode_tag(at, tags[i], constructed);
            constructed = true;
        }
        return at;
    }
    // Where a tag replaces that of a stored encoding, the length octets of the encoding stay.
    uint8_t* begin_all_levels(const TypeRef& type, uint8_t* at, uint64_t length, bool constructed,
                              std::optional<int64_t> keptLength = {});

    // Frames a value whose contents a writer puts in front of the position it gets.
    template <class Contents>
    uint8_t* constructed(const TypeRef& type, uint8_t* at, Contents&& contents) {
        if (indefinite_) at = end_levels(type, at, true);
        const uint64_t end = out_.written_behind(at);
        const unsigned level = level_;
        if (!plain_) level_ += levels_of(type);
        at = contents(at);
        level_ = level;
        return begin_levels(type.record(), at, out_.written_behind(at) - end, true);
    }

    // ---- contents

    uint8_t* encode_contents(const ValueRef& value, uint8_t* at);
    uint8_t* encode_signed(const ValueRef& value, uint8_t* at);
    uint8_t* encode_unsigned(const ValueRef& value, uint8_t* at);
    uint8_t* encode_arcs(const ValueRef& value, uint8_t* at);
    uint8_t* encode_useful_time(const ValueRef& value, uint8_t* at);
    uint8_t* encode_iso_time(const ValueRef& value, uint8_t* at);
    uint8_t* encode_real(const ValueRef& value, uint8_t* at);

    uint8_t* encode_byt(const ValueRef& value, uint8_t* at);
    uint8_t* encode_bitt(const ValueRef& value, uint8_t* at);
    uint8_t* encode_segmented(const ValueRef& value, uint8_t* at);
    uint8_t* write_segment(const TypeRef& type, const StringView& segment, uint8_t* at);
    uint8_t* write_octets(const TypeRef& type, std::span<const uint8_t> octets, uint8_t* at);
    uint8_t* write_bits(const TypeRef& type, const uint8_t* octets, uint64_t bits, uint8_t* at);
    uint8_t* encode_bit(const uint8_t* octets, uint64_t bits, uint8_t* at);
    uint8_t* in_segments(const TypeRef& type, const StringView& whole, uint64_t each, uint8_t* at);
    std::span<const uint8_t> checked_octets(const ValueRef& value);
    std::span<const uint8_t> wide_octets(const ValueRef& value, const StringView& characters);
    void check_size(const ValueRef& value, uint64_t count);

    uint8_t* encode_components(Frame& frame, const ValueRef& value, uint8_t* at);
    template <class Done>
    uint8_t* each_component(Frame& frame, const TypeRecord& type, uint8_t* place, const FieldRecord* holder,
                            uint8_t* at, Done&& done);
    bool left_out(const FieldRecord& field, const TypeRecord& parent, uint8_t* place);
    uint8_t* encode_choice(Frame& frame, const ValueRef& value, uint8_t* at);
    uint8_t* encode_elements(Frame& frame, const ValueRef& value, uint8_t* at);

    std::span<const uint8_t> octets_of_any(const StringView& piece);
    uint8_t* encode_any(const ValueRef& value, uint8_t* at);
    uint8_t* encode_open_type(const ValueRef& value, uint8_t* at);
    uint8_t* encode_fixed_open_type(const ValueRef& value, uint8_t* at);
    uint8_t* encode_contained(const ValueRef& value, uint8_t* at);
    uint8_t* write_stored(std::span<const uint8_t> encoding, uint8_t* at);
    template <class Done>
    uint8_t* relay(const ValueRef& parent, uint8_t* place, uint8_t* at, Done&& done);
    void check_relayed(const ValueRef& parent, std::span<const DataBuffer> kept);
    [[gnu::noinline]] void check_found(const ValueRef& parent, const FieldRecord& field);
    size_t awaited_before(const ValueRef& parent, size_t index);
    // Whether the value that was written last begins with a stored encoding, without a tag of its type.
    bool begins_stored(const uint8_t* at) const {
        return stored_.mark != kNone && out_.written_behind(at) == stored_.mark;
    }

    // ---- traces

    static unsigned levels_of(const TypeRef& type) { return std::max<unsigned>(1, type.tags().size()); }
    void trace_value(const TypeRef& type, std::span<const TraceLevel> levels);
    void trace_end_of_contents(unsigned level);
    void note_octets(const TypeRef& type, std::span<const uint8_t> octets);
    void note_stored(std::span<const uint8_t> encoding);
    template <class Text>
    void note(Text&& text) {
        if (world_.mode.tracing) [[unlikely]]
            text_ = text();
    }

    World& world_;
    Output& out_;
    const Schema& schema_;
    const bool indefinite_;
    const bool der_;
    const bool cer_;
    const bool canonical_;
    const bool checking_;  // constraints
    const bool plain_;     // neither indefinite lengths nor traces: the short way round
    Plans<Plan> plans_;
    struct {
        uint64_t mark = kNone;
        uint16_t tag = 0;
    } stored_;                        // where the last stored encoding begins, and with what
    unsigned level_ = 0;              // of trace lines
    const char* text_ = nullptr;      // of the value whose trace line comes next
    std::optional<TraceLevel> held_;  // and of the stored encoding that it holds
};

inline Encoder::Encoder(World& world, Output& out, bool indefinite)
    : world_(world),
      out_(out),
      schema_(world.schema),
      indefinite_(indefinite),
      der_(world.record->encodingRules == ZEQ_DER),
      cer_(world.record->encodingRules == ZEQ_CER),
      canonical_(der_ || cer_),
      checking_(!(world.mode.callFlags & NOCONSTRAIN)),
      plain_(!indefinite && !world.mode.tracing),
      plans_(world, world.mode.tracing ? Manner::Nothing
                    : indefinite       ? Manner::Primitives
                    : der_             ? Manner::Sorting
                                       : Manner::AsStored) {}

inline uint8_t* Encoder::encode_whole(const ValueRef& value, uint8_t* at) {
    const unsigned type = value.type.index();
    const Plan& plan = plans_.known(type);
    if (plan.form != Form::Record || !value.place) return encode_type(value, at);
    return plan.behindPointer ? encode_other(type, value.place, at) : encode_record(type, value.place, at);
}

// Eight octets are stored at once; the significant ones stand at their end.
inline uint8_t* write_signed(uint8_t* at, int64_t number) {
    store(at - 8, __builtin_bswap64(static_cast<uint64_t>(number)));
    const int significantBits = 64 - __builtin_clrsbll(number);
    return at - (significantBits + 7) / 8;
}

// Identifiers and lengths in front of contents of less than 128 octets, which begin at `at`.
inline uint8_t* begin_usual(const Plan& type, uint8_t* at, uint64_t length) {
    const uint8_t identifier = type.identifier, outer = type.outerIdentifier;
    *--at = static_cast<uint8_t>(length);
    *--at = identifier;
    if (outer) {
        *--at = static_cast<uint8_t>(length + 2);
        *--at = outer;
    }
    return at;
}

inline uint8_t* copy_usual(const Plan& type, const uint8_t* octets, uint64_t count, uint8_t* at) {
    copy_short(at - count, octets, count);
    return begin_usual(type, at - count, count);
}

[[gnu::always_inline]] inline uint8_t* Encoder::encode_usual(unsigned type, uint8_t* place, uint8_t* at) {
    constexpr size_t kRoom = kUsualLength + 8;  // two identifiers and lengths, and what write_signed() needs
    const Plan& plan = plans_[type];
    if (plan.form < Form::Integer || !out_.has_room_before(at, kRoom)) return nullptr;
    if (plan.behindPointer && !(place = load<uint8_t*>(place))) return nullptr;

    if (plan.form == Form::Terminated) return encode_terminated(plan, place, at);
    if (plan.form >= Form::Octets) {
        const uint64_t count = zeq_get_uint(place, plan.fieldWidth);
        const uint8_t* octets = place + plan.dataOffset;
        if (plan.form == Form::Octets) octets = load<const uint8_t*>(octets);
        if (count > plan.limit || !octets) return nullptr;
        return plan.isUtf8 ? encode_utf8(plan, octets, count, at) : copy_usual(plan, octets, count, at);
    }

    uint8_t* start = at;
    if (plan.form == Form::Integer) {
        start = write_signed(at, zeq_get_int(place, plan.fieldWidth));
    } else if (plan.form == Form::Unsigned) {
        const auto number = static_cast<int64_t>(zeq_get_uint(place, plan.fieldWidth));
        if (number < 0) return nullptr;
        start = write_signed(at, number);
    } else if (plan.form == Form::Boolean) {
        *--start = *place ? 0xFF : 0;
    }
    return begin_usual(plan, start, static_cast<uint64_t>(at - start));
}

}  // namespace qorvun::ber
