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

#include "ber/plan.h"
#include "ber/reader.h"
#include "codec/components.h"
#include "codec/decode_call.h"
#include "codec/element_sink.h"
#include "codec/string_sink.h"
#include "codec/text_checks.h"
#include "codec/trace.h"
#include "core/frame.h"
#include "model/utf8.h"
#include "model/value.h"

namespace qorvun::ber {

class Decoder : Reader {
public:
    Decoder(World& world, DecodeCall& call);
    // However decoding ends, the call learns how far it came.
    ~Decoder();

    // The value that the input begins with.
    void decode_PDU();

private:
    using Octets = std::span<const uint8_t>;

    // Where a value goes: the plan of its type, and the place that its parent keeps for it. Two words, which
    // stay in registers until a value needs more.
    struct Target {
        const DecodePlan* plan;
        uint8_t* place;
        const TypeRecord& type() const { return *plan->type; }
    };
    TypeRef type_of(Target target) const { return {schema_, target.plan->type}; }
    ValueSlot slot_of(Target target) const { return ValueSlot::in_parent(type_of(target), target.place); }
    Target target_of(unsigned type, uint8_t* place) { return {&plans_.known(type), place}; }
    Target outermost(const TypeRef& type, void** value);
    // Where the value itself begins, which may lie behind a pointer.
    uint8_t* new_place(Target target) {
        return behind_pointer(target.type()) ? new_value(world_, slot_of(target)).place : target.place;
    }
    ValueRef value_of(Target target, uint8_t* place) const {
        return {type_of(target), place, !behind_pointer(target.type())};
    }

    // The contents of a string in one piece.
    struct Joined {
        Octets contents;
        const uint8_t* behind;  // position behind the value
    };

    bool tag_tells_pdu() const;
    TypeRef find_type();
    Extent pdu_extent(const TypeRef& type, Extent extent);
    const uint8_t* decode_whole(Target target, const uint8_t* at, Extent extent);

    // A value whose first identifier, at `start`, has been read.
    const uint8_t* decode_value(Target target, const uint8_t* start, const uint8_t* at, Extent extent) {
        position_ = start;
        return type_of(target).tags().size() > 1 ? decode_tagged(target, 1, at, extent)
                                                 : decode_contents(target, at, extent);
    }
    const uint8_t* decode_tagged(Target target, size_t tag, const uint8_t* at, Extent extent);
    Header read_wrapped(const TypeRef& type, uint16_t tag, const uint8_t* at, const Extent& extent);
    const uint8_t* decode_contents(Target target, const uint8_t* at, Extent extent);

    // ---- usual values (ber/decode_usual.cpp)

    // The component or element that begins at `at`. Nothing is stored and NULL returned for one that needs a
    // second look, for whatever may be wrong, and for a value of another type.
    const uint8_t* decode_usual(Target target, const uint8_t* at, const uint8_t* limit);
    [[gnu::noinline]] uint8_t* place_behind_pointer(Target target);
    const uint8_t* decode_usual_number(Target target, const uint8_t* at, const uint8_t* end);
    const uint8_t* decode_usual_string(Target target, const uint8_t* at, const uint8_t* end);
    // Any other one, whose header can be read.
    [[gnu::noinline]] const uint8_t* decode_unusual(Target target, const uint8_t* at, const uint8_t* limit) {
        const Header header = read_header(at, limit);
        return decode_value(target, at, header.contents, header.extent);
    }
    // Any one whose header has been read.
    const uint8_t* decode_inner(Target target, const uint8_t* start, const Header& header) {
        const uint8_t* const behind = decode_usual(target, start, header.extent.end);
        return behind ? behind : decode_value(target, start, header.contents, header.extent);
    }

    // ---- levels

    void require_constructed(const Extent& extent) {
        if (extent.is(Encoding::Primitive)) fail(world_, Row::ConstructedExpected);
    }
    // Behind a constructed value that has no more contents. `level` counts from the value's first identifier.
    static constexpr size_t kInnermost = SIZE_MAX;
    const uint8_t* close_level(const uint8_t* at, const Extent& extent, size_t level = kInnermost) {
        if (!extent.is(Encoding::Indefinite)) return at;
        if (world_.mode.tracing) trace_end_of_contents(level);
        return at + 2;
    }
    // The same for a level that holds one value only, which has been read.
    const uint8_t* close_wrapper(const uint8_t* contents, const uint8_t* at, const Extent& extent,
                                 size_t level = 0);
    const uint8_t* close_open_type(const uint8_t* at, const Extent& extent);
    const uint8_t* skip_type(const uint8_t* at, const Extent& extent);
    const uint8_t* skip_unknown(const uint8_t* start, Header header, bool isKept = false);

    // ---- values without parts, from the contents octets of the primitive encoding

    template <auto Decode>
    [[gnu::noinline]] const uint8_t* decode_simple(Target target, const uint8_t* at, Extent extent) {
        const Frame frame(world_, target.plan->type);
        if (extent.is(Encoding::Primitive) && !world_.mode.tracing) [[likely]] {
            (this->*Decode)(target, {at, extent.end});
            return extent.end;
        }
        const Joined string = traced_contents(target, at, extent);
        (this->*Decode)(target, string.contents);
        return string.behind;
    }

    void decode_signed(Target target, Octets contents);
    void decode_unsigned(Target target, Octets contents);
    void decode_boolean(Target target, Octets contents);
    void decode_null(Target target, Octets contents);
    void decode_arcs(Target target, Octets contents);
    void decode_time(Target target, Octets contents);
    void decode_real(Target target, Octets contents);
    void decode_octets(Target target, Octets contents);
    void decode_characters(Target target, Octets contents);
    void decode_wide_characters(Target target, Octets contents);
    void decode_huge(Target target, Octets contents);
    void decode_encoded_oid(Target target, Octets contents);
    void decode_iso_time(Target target, Octets contents);
    void decode_bits(Target target, Octets contents);

    // One to eight octets as a number whose highest octet is the first one.
    uint64_t left_aligned(Octets contents) const {
        if (inputEnd_ - contents.data() >= 8) [[likely]]
            return __builtin_bswap64(load<uint64_t>(contents.data()));
        uint64_t number = 0;
        for (const uint8_t octet : contents) number = number << 8 | octet;
        return number << (64 - 8 * contents.size());
    }
    Octets shortest_integer(Octets contents, bool isUnsigned);
    static Utf8Character wide_character(const TypeRef& type, Octets text);
    StringView bits_of(Octets contents);
    void store_bits(const ValueSlot& slot, StringView bits);

    // How many units a value may hold; `always`: even when constraints aren't checked.
    uint64_t limit_of(const ValueSlot& slot, bool always = false) const {
        return slot.limit(checking_ || always);
    }
    void store_octets(const ValueSlot& slot, Octets octets) {
        if (refer_to_input(slot, octets.size(), octets)) return;
        uint8_t* const place = new_string(world_, slot, octets.size());
        if (!octets.empty()) memcpy(place, octets.data(), octets.size());
    }
    bool stays_in_input(const TypeRef& type);
    bool refer_to_input(const ValueSlot& slot, uint64_t units, Octets octets) {
        return refers_to_input(slot.type.record()) && store_reference(slot, units, octets);
    }
    bool store_reference(const ValueSlot& slot, uint64_t units, Octets octets);

    // ---- strings in segments, strings with a contents constraint

    Joined traced_contents(Target target, const uint8_t* at, Extent extent);
    Joined join_string(const TypeRef& type, const uint8_t* at, const Extent& extent);
    Joined join_segments(const TypeRef& type, const uint8_t* at, Extent extent, size_t depth = 0);
    Header read_segment(const TypeRef& type, const uint8_t* at, const uint8_t* limit, size_t depth);

    const uint8_t* read_segments(const TypeRef& type, const uint8_t* at, Extent extent,
                                 WorkVec<StringView>& segments);
    void store_in_nodes(const ValueSlot& slot, std::span<const StringView> segments);
    const uint8_t* decode_segmented(Target target, const uint8_t* at, Extent extent);
    const uint8_t* decode_contained(Target target, const uint8_t* at, Extent extent);

    // ---- components, alternatives, elements

    const uint8_t* decode_components(Target target, const uint8_t* at, Extent extent);
    // What follows stays outside of that function, whose loop must keep its few variables in registers.
    [[gnu::noinline]] const FieldRecord* find_due(const TypeRecord& type, const FieldRecord* next,
                                                  const FieldRecord* end, uint8_t identifier,
                                                  unsigned& absent);
    [[gnu::noinline]] const uint8_t* decode_due(Target component, const uint8_t* at, const uint8_t* limit);
    struct Reached {
        const FieldRecord* next;
        const uint8_t* at;
        bool isComplete;  // up to there
    };
    [[gnu::noinline]] const uint8_t* decode_rest_of_seq(const ValueRef& value, Frame& frame,
                                                        const Extent& extent, const Reached& reached);
    [[gnu::noinline]] const uint8_t* decode_rest_of_set(const ValueRef& value, Frame& frame,
                                                        const Extent& extent, const Reached& reached);

    const uint8_t* decode_component(const ValueRef& parent, Frame& frame, const FieldRecord& field,
                                    const uint8_t* at, Header header);
    const uint8_t* pass_unexpected(const TypeRef& type, Frame& frame, size_t next, const uint8_t* start,
                                   Header header);
    const uint8_t* pass_extension(const ValueRef& value, RelayedExtensions*& kept, const uint8_t* start,
                                  Header header);

    const uint8_t* decode_choice(Target target, const uint8_t* at, Extent extent);
    Target select(Target choice, uint8_t* place, Frame& frame, unsigned number);
    const uint8_t* decode_alternative(Target choice, unsigned number, const uint8_t* at, const uint8_t* end);
    unsigned find_alternative(Target choice, uint8_t identifier, uint16_t tag);
    [[gnu::noinline]] const uint8_t* pass_alternative(const ValueRef& choice, Frame& frame,
                                                      const uint8_t* start, const Header& header);
    const uint8_t* pass_unknown_alternative(const ValueRef& choice, const uint8_t* start, Header header);

    const uint8_t* decode_elements(Target target, const uint8_t* at, Extent extent);
    struct Kept {
        uint64_t count;
        uint64_t limit;
    };
    [[gnu::noinline]] const uint8_t* decode_rest_of_elements(Frame& frame, ElementSink& elements, Kept kept,
                                                             const DecodePlan& element, const uint8_t* at,
                                                             const Extent& extent);

    // ---- values that are kept as encodings

    const uint8_t* decode_any(Target target, const uint8_t* at, Extent extent);
    const uint8_t* decode_open_type(Target target, const uint8_t* at, Extent extent);
    const uint8_t* decode_opened(const ValueRef& openType, int pdunum, Frame& frame, const uint8_t* at,
                                 const Extent& extent);
    const uint8_t* keep_closed(const ValueRef& openType, const uint8_t* at, const Extent& extent);
    Joined whole_encoding(const TypeRef& type, const uint8_t* at, const Extent& extent);
    Octets with_contained_tag(const TypeRef& type, Octets encoding);

    struct Held {
        const uint8_t* start;
        Header header;  // without contents: there is nothing
        bool isWrapped;
    };
    Held find_held(const TypeRef& type, const uint8_t* at, const Extent& extent);
    size_t wrappers_of(const TypeRef& type) const;

    // ---- traces

    // The line of a value, up to its contents.
    void trace(TypeRef type, const uint8_t* at, const Extent& extent) {
        if (world_.mode.tracing) [[unlikely]]
            trace_value(type, at, extent);
    }
    unsigned levels_of(const ContextFrame& frame) const;
    unsigned depth_of(const ContextFrame& frame) const;
    unsigned trace_level() const;  // of the lines of what the value holds
    void trace_value(TypeRef type, const uint8_t* at, const Extent& extent, uint64_t limit = kNone);
    void trace_encoding(const TypeRef& type, const uint8_t* at, Octets encoding, bool isWrapped);
    void trace_segment(const TypeRef& type, const uint8_t* start, const Header& segment, size_t depth);
    void trace_skipped(const uint8_t* start);
    void trace_kept(Octets encoding);
    void trace_end_of_contents(size_t level);
    void output_value(const uint8_t* contents, const char* text, const uint8_t* held = nullptr);
    const char* text_of(const TypeRef& type, Octets contents);
    const char* text_in_place(const TypeRef& type, Octets contents, uint64_t limit);
    const char* wide_text_of(const TypeRef& type, Octets contents);

    const Schema& schema_;
    DecodeCall& call_;
    const uint8_t* position_;          // the first identifier of the value being decoded
    const TypeRecord* pdu_ = nullptr;  // the innermost one
    const bool checking_;              // constraints
    Plans<DecodePlan> plans_;
};

}  // namespace qorvun::ber
