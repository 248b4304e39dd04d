// The lines of a PER trace; each is about the value of the innermost frame. Lengths are counted in bits.
#pragma once

#include "codec/trace_path.h"
#include "per/plan.h"

namespace qorvun::per {

// How a number was sent.
struct TracedSize {
    uint64_t bits;
    bool hasLength;

    static TracedSize of(const Range& range, uint64_t offset) {
        return range.isCounted ? in_octets(unsigned_octets(offset)) : TracedSize{range.bits, false};
    }
    static TracedSize in_octets(uint64_t octets) { return {8 * octets, true}; }
    static TracedSize normally_small(uint64_t number) {
        return number < 64 ? TracedSize{7, false} : in_octets(unsigned_octets(number));
    }
};

class Trace {
public:
    static constexpr uint32_t kWhole = ~0u;  // in place of the number of a fragment

    explicit Trace(World& world) : on(world.mode.tracing), world_(world) {}
    explicit operator bool() const { return on; }

    [[gnu::cold]] void value(TracedSize size, const char* text, uint32_t fragment = kWhole);
    [[gnu::cold]] void integer(const Plan& plan, Bounds bounds, uint64_t number);
    [[gnu::cold]] void real(std::span<const uint8_t> contents, bool isDecoded);
    [[gnu::cold]] void oid(const TypeRecord& type, std::span<const uint8_t> contents);
    [[gnu::cold]] void arcs(const ValueRef& stored, uint64_t octets);
    [[gnu::cold]] void octets(std::span<const uint8_t> octets);
    // Of a string: `count` units as they are held, which count for `unitBits` each.
    [[gnu::cold]] void piece(const Plan& plan, bool isExtension, const uint8_t* units, uint64_t count,
                             unsigned unitBits, uint32_t fragment);
    [[gnu::cold]] void field_count(uint64_t count);
    [[gnu::cold]] void index(uint64_t index);
    [[gnu::cold]] void count(uint64_t count, bool hasLength, uint32_t fragment = kWhole);
    [[gnu::cold]] void skipped_element();
    // A value of this type is about to be encoded. Should the call fail before the next line, the trace ends
    // with one for it.
    [[gnu::cold]] void begin(const TypeRecord& type);

    // Numbers the pieces of a value; `done` units came before this one.
    uint32_t next_fragment(bool isFragmented, uint64_t done) {
        fragment_ = done ? fragment_ + 1 : 1;
        return isFragmented ? fragment_ : kWhole;
    }

    bool on;

private:
    void print(TraceRecord::Category category, int64_t length, bool hasLength = false,
               const char* text = nullptr, uint32_t fragment = kWhole);

    World& world_;
    uint32_t fragment_ = 0;
};

// The lines of the encodings that the holder of unknown additions keeps stand under their count.
class TracedHolder {
public:
    TracedHolder(World& world, Trace& trace, Frame& parent, const FieldRecord& holder, uint64_t count);
    void add(std::span<const uint8_t> encoding);

private:
    World& world_;
    Trace& trace_;
    TypeRef list_;
    int64_t added_ = 0;
};

// The type of the encoding, or of the list of them, in a holder.
inline TypeRef kept_type(const World& world, const FieldRecord& holder) {
    return world.type(world.type(holder.type).fields()[1].type);
}

}  // namespace qorvun::per
