// Encoder output: one growing run of octets.
//
// A rule that writes lengths in front of contents fills it from the end towards the start, every other rule
// from the start. The write position is the writer's own: it is passed in and returned, so it stays in a
// register. Marks are distances from the end where writing began, so they survive growth. A length query is
// the same walk into a run that forgets what was written and only counts.
#pragma once

#include <span>

#include "core/memory/memory.h"

namespace qorvun {

class Output {
public:
    enum Direction : bool { Forwards, Backwards };

    // `target` is the caller's: its buffer and length, or none. Call flags decide whether to count only.
    Output(World& world, const DataBuffer& target, Direction direction, uint32_t callFlags)
        : world_(world), target_(target), direction_(direction), counting_(callFlags & DETERMINE_ENC_LENGTH) {
        const bool isInPlace = target.value && !counting_ && !compresses();
        begin_ = static_cast<uint8_t*>(isInPlace ? target.value : work_room(world, kFirstRun));
        end_ = begin_ + (isInPlace ? target.length : kFirstRun);
    }

    uint8_t* start() const { return direction_ == Backwards ? end_ : begin_; }

    // The position, after making sure that `size` octets can be written in front of it or behind it.
    uint8_t* room_before(uint8_t* at, size_t size) {
        return size <= static_cast<size_t>(at - begin_) ? at : grow(at, size);
    }
    uint8_t* room_behind(uint8_t* at, size_t size) {
        return size <= static_cast<size_t>(end_ - at) ? at : grow(at, size);
    }

    size_t room_left(const uint8_t* at) const { return static_cast<size_t>(end_ - at); }  // behind it
    bool has_room_before(const uint8_t* at, size_t size) const {
        return size <= static_cast<size_t>(at - begin_);
    }

    // A run of any length; in the finished encoding it stands as it is.
    uint8_t* write_before(uint8_t* at, const void* octets, size_t size) {
        if (size > static_cast<size_t>(at - begin_)) {
            if (counting_) return count(at, size);
            at = grow(at, size);
        }
        if (size) memcpy(at - size, octets, size);
        return at - size;
    }
    uint8_t* write_behind(uint8_t* at, const void* octets, size_t size) {
        if (size > static_cast<size_t>(end_ - at)) {
            if (counting_) return count(at, size);
            at = grow(at, size);
        }
        if (size) memcpy(at, octets, size);
        return at + size;
    }

    // Octets written so far: the mark of this position.
    uint64_t written(const uint8_t* at) const {
        return earlier_ + static_cast<uint64_t>(direction_ == Backwards ? end_ - at : at - begin_);
    }
    // The same for a writer that knows its run to be a backward one.
    uint64_t written_behind(const uint8_t* at) const { return earlier_ + static_cast<uint64_t>(end_ - at); }
    // The position of a mark; not while counting.
    uint8_t* at(uint64_t mark) const { return direction_ == Backwards ? end_ - mark : begin_ + mark; }

    bool counting() const { return counting_; }

    // Opens a gap of `size` octets at an earlier mark of a forward run, for a length that outgrew its place.
    uint8_t* insert(uint8_t* at, uint64_t mark, size_t size);

    // Hands over the encoding that ends at `at`: in the caller's buffer, at its start or its end, or in
    // memory of its own. Compresses it when the encoding flags ask for it. When only counting, the length
    // alone is set.
    void close(uint8_t* at, DataBuffer& result, bool atStart) {
        const std::span<const uint8_t> encoding = octets(at);
        const size_t size = encoding.size();
        if (counting_ || !size || !becomesBlock()) return close_in_any_way(at, result, atStart);
        if (grown_) [[unlikely]]
            return close_long(encoding, result);
        result = {size, memcpy(mallocCall(world_, size), encoding.data(), size)};
    }

    // The same for a value that is part of another one: in scratch that the next such value takes over.
    std::span<uint8_t> close_nested(uint8_t* at);

private:
    static constexpr size_t kFirstRun = 1024;

    bool compresses() const { return world_.record->encodingFlags & COMPRESS && !world_.mode.nestedCall; }
    // Whether the encoding goes to the application as it is written, in memory of its own.
    bool becomesBlock() const { return !target_.value && !compresses() && !world_.mode.nestedCall; }
    void close_long(std::span<const uint8_t> encoding, DataBuffer& result);
    void close_in_any_way(uint8_t* at, DataBuffer& result, bool atStart);
    uint8_t* grow(uint8_t* at, size_t size);
    uint8_t* count(const uint8_t* at, size_t size) {
        earlier_ = written(at) + size;
        return start();
    }
    std::span<const uint8_t> octets(const uint8_t* at) const {
        return direction_ == Backwards ? std::span(at, end_) : std::span<const uint8_t>(begin_, at);
    }

    World& world_;
    DataBuffer target_;
    uint8_t* begin_;
    uint8_t* end_;
    uint8_t* grown_ = nullptr;  // the run, when it isn't the first one
    uint64_t earlier_ = 0;      // counted and forgotten
    Direction direction_;
    bool counting_;
};

// Gives an encoding to the application: in its own buffer, at the start or the end, or in memory that it
// releases.
DataBuffer hand_over(World& world, std::span<const uint8_t> encoding, const DataBuffer& target, bool atStart);

// Puts finished encodings that lie one behind the other into ascending order: octet by octet, a shorter one
// before a longer one that it begins. `sizes` are theirs, first to last. For the components of a SET only the
// identifiers count, and their constructed bit doesn't.
enum class Order : bool { Octets, Identifiers };
void zeqSetSort(World& world, uint8_t* run, std::span<const uint64_t> sizes, Order order);

}  // namespace qorvun
