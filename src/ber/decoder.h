// The BER, DER and CER decoder: one pass over the input, guided by the types.
//
// A definite length narrows the limit up to which the contents are read, an indefinite one ends with its own
// end-of-contents octets; either way each level closes itself. In a SEQUENCE, the tag that was read is first
// compared with the next component's own, and components are looked up only when that fails.
//
// Every decoder of a value gets its first contents octet and their extent, and returns the position behind
// the value. Where reporting an error comes back, the call has failed already: its value will never be seen,
// so nothing needs to be stored, but reading goes on behind the fault.
#pragma once

#include <string_view>

#include "ber/reader.h"
#include "core/frame.h"
#include "core/value_slot.h"
#include "model/value.h"
#include "opentypes/decode_call.h"
#include "trace/trace.h"
#include "values/real_special.h"

namespace qorvun {

class RelayedExtensions;

class BerDecoder : BerReader {
public:
    BerDecoder(World& world, DecodeCall& call);
    // However decoding ends, the call learns how far it came.
    ~BerDecoder();

    // The value that the input begins with.
    void decode_PDU();

private:
    using Octets = std::span<const uint8_t>;

    static std::string_view as_text(Octets octets) {
        return {reinterpret_cast<const char*>(octets.data()), octets.size()};
    }

    bool tag_tells_pdu() const;
    TypeRef find_type();
    const uint8_t* decode_whole(const ValueSlot& slot, const uint8_t* start, const Header& header);

    // A value whose first identifier, at `start`, has been read.
    const uint8_t* decode_value(const ValueSlot& slot, const uint8_t* start, const uint8_t* at,
                                Extent extent);
    [[gnu::noinline]] const uint8_t* decode_tagged(const ValueSlot& slot, Frame& frame, size_t tag,
                                                   const uint8_t* at, Extent extent);
    const uint8_t* decode_contents(const ValueSlot& slot, Frame& frame, const uint8_t* at, Extent extent);

    // ---- levels

    void require_constructed(const Extent& extent) {
        if (extent.is(Form::Primitive)) fail(world_, Row::ConstructedExpected);
    }
    // Behind a constructed value that has no more contents. `level` counts from the value's first identifier.
    static constexpr size_t kInnermost = SIZE_MAX;
    const uint8_t* close_level(const uint8_t* at, const Extent& extent, size_t level = kInnermost) {
        if (!extent.is(Form::Indefinite)) return at;
        if (world_.mode.tracing) trace_end_of_contents(level);
        return at + 2;
    }
    // The same for a level that holds one value only, which has been read.
    const uint8_t* close_wrapper(const uint8_t* at, const Extent& extent, size_t level = 0);
    const uint8_t* close_open_type(const uint8_t* at, const Extent& extent);
    const uint8_t* skip_type(const uint8_t* at, const Extent& extent);
    const uint8_t* skip_unknown(const uint8_t* start, const Header& header);

    // ---- values without parts, from the contents octets of the primitive encoding

    template <auto Decode>
    const uint8_t* decode_simple(const ValueSlot& slot, const uint8_t* at, const Extent& extent);

    void decode_signed(const ValueSlot& slot, Octets contents);
    void decode_unsigned(const ValueSlot& slot, Octets contents);
    void decode_boolean(const ValueSlot& slot, Octets contents);
    void decode_null(const ValueSlot& slot, Octets contents);
    void decode_arcs(const ValueSlot& slot, Octets contents);
    void decode_time(const ValueSlot& slot, Octets contents);
    void decode_real(const ValueSlot& slot, Octets contents);
    void decode_octets(const ValueSlot& slot, Octets contents);
    void decode_characters(const ValueSlot& slot, Octets contents);
    void decode_wide_characters(const ValueSlot& slot, Octets contents);
    void decode_huge(const ValueSlot& slot, Octets contents);
    void decode_encoded_oid(const ValueSlot& slot, Octets contents);
    void decode_iso_time(const ValueSlot& slot, Octets contents);
    void decode_bits(const ValueSlot& slot, Octets contents);

    uint64_t left_aligned(Octets contents) const;
    Octets shortest_integer(Octets contents, bool isUnsigned);
    void store_real(const ValueSlot& slot, double number);
    void store_special(const ValueSlot& slot, RealSpecial special);
    void store_real_text(const ValueSlot& slot, std::string_view text);
    uint64_t count_utf8(Octets text) const;
    StringView bits_of(Octets contents);

    // How many units a value may hold; `always`: even when constraints aren't checked.
    uint64_t limit_of(const ValueSlot& slot, bool always = false) const {
        const TypeRecord& type = slot.type.record();
        const bool liesInPlace = !slot.ownMemory && slot.type.traits().storage != Storage::Pointer;
        if (!bounded(type) && !liesInPlace) [[likely]]
            return kNone;
        return size_limit({slot.type, slot.place, !slot.ownMemory}, checking_ || always);
    }
    void store_octets(const ValueSlot& slot, Octets octets);
    bool stays_in_input(const TypeRef& type);
    bool refer_to_input(const ValueSlot& slot, uint64_t units, Octets octets);

    // ---- strings in segments, strings with a contents constraint

    struct Joined {
        Octets contents;
        const uint8_t* behind;  // position behind the value
    };
    Joined join_string(const TypeRef& type, const uint8_t* at, const Extent& extent);
    Joined join_segments(const TypeRef& type, const uint8_t* at, Extent extent, size_t depth = 0);
    Header read_segment(const uint8_t* at, const uint8_t* limit, uint16_t tag, size_t depth);

    class SegmentNodes;
    void store_in_nodes(const ValueSlot& slot, Octets octets);
    const uint8_t* decode_segmented(const ValueSlot& slot, const uint8_t* at, const Extent& extent);
    const uint8_t* decode_contained(const ValueSlot& slot, const uint8_t* at, const Extent& extent);

    // ---- components, alternatives, elements

    const uint8_t* decode_seq(const ValueSlot& slot, Frame& frame, const uint8_t* at, Extent extent);
    const uint8_t* decode_set(const ValueSlot& slot, Frame& frame, const uint8_t* at, Extent extent);
    const uint8_t* decode_component(const ValueRef& parent, Frame& frame, size_t index, const uint8_t* start,
                                    const Header& header);
    const uint8_t* pass_unexpected(const TypeRef& type, Frame& frame, size_t next, const Header& header);
    const uint8_t* pass_extension(const ValueRef& value, RelayedExtensions*& kept, const uint8_t* start,
                                  const Header& header);

    const uint8_t* decode_choice(const ValueSlot& slot, Frame& frame, const uint8_t* at,
                                 const Extent& extent);
    const uint8_t* decode_alternative(const ValueRef& choice, Frame& frame, const uint8_t* start,
                                      const Header& header);
    const uint8_t* pass_unknown_alternative(const ValueRef& choice, const uint8_t* start,
                                            const Header& header);

    const uint8_t* decode_elements(const ValueSlot& slot, Frame& frame, const uint8_t* at, Extent extent);

    // ---- values that are kept as encodings

    const uint8_t* decode_any(const ValueSlot& slot, const uint8_t* at, const Extent& extent);
    const uint8_t* decode_open_type(const ValueSlot& slot, Frame& frame, const uint8_t* at,
                                    const Extent& extent);
    const uint8_t* decode_opened(const ValueRef& openType, int pdunum, Frame& frame, const uint8_t* at,
                                 const Extent& extent);
    const uint8_t* keep_closed(const ValueRef& openType, const uint8_t* at, const Extent& extent);
    Joined whole_encoding(const TypeRef& type, const uint8_t* at, const Extent& extent);
    Joined retagged_encoding(uint16_t tag, const uint8_t* at, const Extent& extent);

    // ---- traces

    // The line of a value, up to its contents.
    void trace(const TypeRef& type, const uint8_t* at, const Extent& extent) {
        if (world_.mode.tracing) [[unlikely]]
            trace_value(type, at, extent);
    }
    unsigned trace_level() const;  // of the lines of what the value holds
    void trace_value(const TypeRef& type, const uint8_t* at, const Extent& extent);
    void trace_encoding(const TypeRef& type, const uint8_t* at, Octets encoding);
    void trace_segment(const uint8_t* start, const Header& segment, size_t depth);
    void trace_skipped(const uint8_t* start);
    void trace_end_of_contents(size_t level);
    void output_value(const uint8_t* contents, const char* text, const uint8_t* held = nullptr);
    const char* text_of(const TypeRef& type, Octets contents);
    const char* real_text_of(Octets contents);

    DecodeCall& call_;
    const uint8_t* position_;                 // the first identifier of the value being decoded
    const TypeRecord* copiedType_ = nullptr;  // never refers to the input, whatever its flags say
    const bool checking_;                     // constraints
};

}  // namespace qorvun
