// What decoders and encoders of every rule must see to when they are through with the components of a SET or
// SEQUENCE.
#pragma once

#include <optional>

#include "codec/value_slot.h"
#include "core/frame.h"
#include "model/value.h"

namespace qorvun {

// A bit for each component of a SEQUENCE or SET.
class ComponentSet {
public:
    ComponentSet(World& world, uint64_t count)
        : words_(count <= 64 ? std::span(&few_, 1) : new_words(world, (count + 63) / 64)) {}
    ComponentSet(const ComponentSet&) = delete;
    ComponentSet& operator=(const ComponentSet&) = delete;

    bool has(size_t i) const { return words_[i / 64] >> i % 64 & 1; }
    void add(size_t i) { words_[i / 64] |= uint64_t{1} << i % 64; }
    void add_all_before(size_t end) {
        for (size_t i = 0; i < end; ++i) add(i);
    }
    std::span<uint64_t> words() const { return words_; }

private:
    static std::span<uint64_t> new_words(World& world, size_t count) {
        return {static_cast<uint64_t*>(allcWork(world, count * sizeof(uint64_t))), count};
    }

    uint64_t few_ = 0;
    std::span<uint64_t> words_;
};

// ---- DEFAULT values

// Puts DEFAULT values into absent components. Canonical PER refuses a component that was sent with its
// DEFAULT.
void zeq_setDEFAULT(World& world, const ValueRef& value);

// Whether a component holds its DEFAULT value.
bool equals_default(World& world, const Component& component);

// ---- missing components; each is reported by name

// Mandatory members of an addition group of which another member is there.
void check_groups(World& world, Frame& frame, const ValueRef& value);

// The same, and mandatory additions that are missing although a later one is there. `unknownAdditions`:
// additions beyond the known ones were met.
void check_additions(World& world, Frame& frame, const ValueRef& value, bool unknownAdditions = false);

// The first that check_additions() would report, for a rule whose messages name it in their own way.
struct MissingAddition {
    unsigned index;
    Row row;
};
std::optional<MissingAddition> first_missing_addition(const ValueRef& value);

// ---- the end of a decoded SET or SEQUENCE

// What a decoder has seen of the components, and what its rule demands of them.
struct Closing {
    // Which of the root came: of a SEQUENCE none from index `next` on, of a SET those in `came`. Neither: a
    // preamble has seen to all.
    unsigned next = ~0u;
    const ComponentSet* came = nullptr;

    enum Additions : uint8_t { Unchecked, Groups, All } additions = All;
    bool unknownAdditions = false;
};

// Judges what came in the message, and only then fills in DEFAULT values, which could pass for components
// that came. For the same reason RelayedExtensions::finish() comes afterwards.
void close_components(World& world, Frame& frame, const ValueRef& value, const Closing& closing = {});

// ---- extensions that this version doesn't know, kept as they came so that they can be relayed

// Every rule family keeps encodings of its own, in the component or alternative that relay_holder() finds.

// Collects the complete encodings that a SET or SEQUENCE brings, and stores them in its holder at the end.
class RelayedExtensions {
public:
    // `value` is the SET or SEQUENCE.
    RelayedExtensions(World& world, const ValueRef& value)
        : world_(world), value_(value), encodings_(world) {}

    uint8_t* add(uint64_t octets);  // room for one encoding, which the application gets

    // The holder also keeps a bit for each unknown addition. Without a map all of them are there.
    void finish() { finish(nullptr, encodings_.size()); }
    void finish(const uint8_t* map, uint64_t bits);

    // For encoding: what a present holder keeps, in the order in which it came; of a CHOICE, one encoding.
    static std::span<const DataBuffer> kept(World& world, const ValueRef& holder);
    // The bit that the holder of a SET or SEQUENCE keeps for each unknown addition. An application may have
    // left it at odds with the encodings.
    static StringView kept_map(const ValueRef& holder);

private:
    World& world_;
    ValueRef value_;
    WorkVec<DataBuffer> encodings_;
};

// Makes the holder the chosen alternative of a CHOICE, and gives the room for the encoding. `id` is the tag
// or index by which the rules tell alternatives apart; relayed_id() gives it back.
uint8_t* relay_alternative(World& world, const ValueRef& choice, uint64_t id, uint64_t octets);
uint64_t relayed_id(const ValueRef& holder);

}  // namespace qorvun
