// BER for exactly two types, written straight down by hand: the yardstick for the library, which learns every
// type from its table. Both check what they read and the room they write to, both hold a value alike, and
// both hand over an encoding in memory of its own.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "measure.h"
#include "qorvun/link.h"

namespace qorvun::test {
namespace {

// ---- values, in both layouts ------------------------------------------------------------------------------

template <class Count, class Element>
struct Counted {
    // For `char` this counts octets, with no terminator behind them. For other elements it is the
    // length of the array at `value`, which release() walks before it frees the array.
    Count count;
    Element* value;
};

// Text ends at its zero octet here, so its length has to be found again with strlen() before it is
// written. Octet strings still carry a count, as Item::data does in both forms.
struct TerminatedForms {
    using Number = int32_t;
    using Count = uint32_t;
    using Text = char*;
};
// Text is a count and octets, so the overloads for Counted<Count, char> serve text and octet
// strings alike. Numbers may take eight octets of contents instead of four.
struct CountedForms {
    using Number = int64_t;
    using Count = uint64_t;
    using Text = Counted<Count, char>;
};

template <class Forms>
struct Name {
    typename Forms::Text givenName, initial, familyName;
};
template <class Forms>
struct Child {
    Name<Forms> name;
    typename Forms::Text dateOfBirth;
};
template <class Forms>
struct Record {
    // Set by decode() from whether octets remain after the spouse's name. While it is false
    // `children` is left unset, so it must be tested before the list is encoded or released.
    bool hasChildren;
    Name<Forms> name;
    typename Forms::Number number;
    typename Forms::Text title, dateOfHire;
    Name<Forms> nameOfSpouse;
    Counted<typename Forms::Count, Child<Forms>> children;
};
template <class Forms>
struct Item {
    typename Forms::Number id;
    Counted<typename Forms::Count, char> data;
};
template <class Forms>
using List = Counted<typename Forms::Count, Item<Forms>>;

// ---- decoding ---------------------------------------------------------------------------------------------

// Enters a value with the given identifier; returns where it ends, or NULL.
const uint8_t* enter(const uint8_t*& at, const uint8_t* end, uint8_t identifier) {
    // The shortest header has two octets, so both are known to be there before they are read. `at`
    // moves past them even if the length is then refused, so a caller has to give up on NULL
    // rather than try another identifier.
    if (end - at < 2 || *at != identifier) return nullptr;
    size_t length = at[1];
    at += 2;
    // In the long form the low seven bits count the length octets that follow: 81 85 gives one
    // octet and a length of 133. A count of zero would be the indefinite form, which is refused,
    // and more than four octets are refused too.
    if (length >= 0x80) {
        size_t octets = length & 0x7F;
        if (octets == 0 || octets > 4 || octets > static_cast<size_t>(end - at)) return nullptr;
        for (length = 0; octets; --octets) length = length << 8 | *at++;
    }
    // Compares the length with what is left before adding it, so no pointer beyond the buffer is
    // formed.
    return length <= static_cast<size_t>(end - at) ? at + length : nullptr;
}

template <class T>
T* make(size_t count = 1) {
    // The memory is uninitialised; the readers fill the fields as they go. It belongs to malloc(),
    // so free() releases it.
    return static_cast<T*>(malloc(count * sizeof(T)));
}

template <std::integral Number>
bool read(const uint8_t*& at, const uint8_t* end, uint8_t identifier, Number& number) {
    const uint8_t* const stop = enter(at, end, identifier);
    // Empty contents are refused because the first octet is read unconditionally below. The limit
    // follows the type, four octets for int32_t and eight for int64_t, so the sum can't overflow.
    if (!stop || stop == at || static_cast<size_t>(stop - at) > sizeof number) return false;
    // Only the first octet carries the sign; the later ones are added as unsigned. 12 34 gives 18
    // * 256 + 52 = 4660, and FF 7F gives -1 * 256 + 127 = -129.
    number = static_cast<int8_t>(*at++);
    while (at < stop) number = number * 256 + *at++;
    return true;
}

bool read(const uint8_t*& at, const uint8_t* end, uint8_t identifier, char*& text) {
    const uint8_t* const stop = enter(at, end, identifier);
    if (!stop) return false;
    const auto size = static_cast<size_t>(stop - at);
    // The extra octet holds the terminator, so even empty text gets memory that strlen() can read.
    text = make<char>(size + 1);
    memcpy(text, at, size);
    text[size] = 0;
    at = stop;
    return true;
}

template <class Count>
bool read(const uint8_t*& at, const uint8_t* end, uint8_t identifier, Counted<Count, char>& octets) {
    const uint8_t* const stop = enter(at, end, identifier);
    if (!stop) return false;
    octets.count = static_cast<Count>(stop - at);
    octets.value = make<char>(octets.count);
    memcpy(octets.value, at, octets.count);
    at = stop;
    return true;
}

template <class Forms>
bool read(const uint8_t*& at, const uint8_t* end, uint8_t identifier, Name<Forms>& name) {
    // The parts are bounded by `stop`, not by `end`, so none can reach beyond the name. The last
    // test refuses octets left over after the third part.
    const uint8_t* const stop = enter(at, end, identifier);
    return stop && read(at, stop, 0x1A, name.givenName) && read(at, stop, 0x1A, name.initial) &&
           read(at, stop, 0x1A, name.familyName) && at == stop;
}

// A value with an explicit tag.
template <class Value>
bool read(const uint8_t*& at, const uint8_t* end, uint8_t outer, uint8_t identifier, Value& value) {
    // The outer header must enclose exactly one value: `at == stop` fails if anything follows it
    // inside the wrapper.
    const uint8_t* const stop = enter(at, end, outer);
    return stop && read(at, stop, identifier, value) && at == stop;
}

template <class Forms>
bool read(const uint8_t*& at, const uint8_t* end, uint8_t identifier, Child<Forms>& child) {
    const uint8_t* const stop = enter(at, end, identifier);
    return stop && read(at, stop, 0x61, child.name) && read(at, stop, 0xA0, 0x43, child.dateOfBirth) &&
           at == stop;
}

template <class Forms>
bool read(const uint8_t*& at, const uint8_t* end, uint8_t identifier, Item<Forms>& item) {
    const uint8_t* const stop = enter(at, end, identifier);
    return stop && read(at, stop, 0x02, item.id) && read(at, stop, 0x04, item.data) && at == stop;
}

template <class Count, class Element>
bool read_list(const uint8_t*& at, const uint8_t* end, uint8_t identifier, uint8_t ofElement,
               Counted<Count, Element>& list) {
    const uint8_t* const stop = enter(at, end, identifier);
    if (!stop) return false;
    // A first pass hops from header to header to count the elements, so the array can be allocated
    // once at its final size. It moves `next` and leaves `at` at the first element for the second
    // pass. An empty list gives a count of 0.
    list.count = 0;
    for (const uint8_t* next = at; next < stop; ++list.count)
        if (!(next = enter(next, stop, ofElement))) return false;
    list.value = make<Element>(list.count);
    // The first pass found that the elements fill the contents exactly, so after the last one `at`
    // stands at `stop`.
    for (Count i = 0; i < list.count; ++i)
        if (!read(at, stop, ofElement, list.value[i])) return false;
    return true;
}

template <class Forms>
bool decode(const uint8_t* at, const uint8_t* end, Record<Forms>& record) {
    // The components are taken in one fixed order, with the number before the title; the same
    // components in another order are refused. encode() writes this order too.
    const uint8_t* const stop = enter(at, end, 0x60);
    if (!stop || !read(at, stop, 0x61, record.name) || !read(at, stop, 0x42, record.number) ||
        !read(at, stop, 0xA0, 0x1A, record.title) || !read(at, stop, 0xA1, 0x43, record.dateOfHire) ||
        !read(at, stop, 0xA2, 0x61, record.nameOfSpouse))
        return false;
    record.hasChildren = at < stop;
    return !record.hasChildren || (read_list(at, stop, 0xA3, 0x31, record.children) && at == stop);
}

template <class Count, class Forms>
bool decode(const uint8_t* at, const uint8_t* end, Counted<Count, Item<Forms>>& list) {
    return read_list(at, end, 0x30, 0x30, list);
}

// ---- releasing --------------------------------------------------------------------------------------------

void release(char* text) {
    free(text);
}

template <class Count, class Element>
void release(const Counted<Count, Element>& list) {
    // A char has nothing of its own to release, and no release() would accept one, so the loop
    // must not even be compiled for it. For Child and Item the overloads stand further down and
    // are found through the namespace of the element type.
    if constexpr (!std::is_same_v<Element, char>)
        for (Count i = 0; i < list.count; ++i) release(list.value[i]);
    free(list.value);
}

template <class Forms>
void release(const Name<Forms>& name) {
    release(name.givenName);
    release(name.initial);
    release(name.familyName);
}

template <class Forms>
void release(const Child<Forms>& child) {
    release(child.name);
    release(child.dateOfBirth);
}

template <class Forms>
void release(const Item<Forms>& item) {
    release(item.data);
}

template <class Forms>
void release(const Record<Forms>& record) {
    release(record.name);
    release(record.title);
    release(record.dateOfHire);
    release(record.nameOfSpouse);
    if (record.hasChildren) release(record.children);
}

// ---- encoding, from the end towards the start -------------------------------------------------------------

class Writer {
public:
    uint8_t* end() const { return end_; }
    // Counts from the end of the buffer. grow() keeps the written octets at the end, so such a
    // count stays valid as a mark when the buffer moves, while a pointer kept from before would
    // not.
    size_t written(const uint8_t* at) const { return static_cast<size_t>(end_ - at); }

    // The position, with room for a header and `size` octets of contents in front of it.
    uint8_t* room(uint8_t* at, size_t size) {
        // An identifier, the octet that counts the length octets, and up to four of those, which
        // is enough for contents below 2^32 octets.
        constexpr size_t kLongestHeader = 6;
        return size + kLongestHeader <= static_cast<size_t>(at - begin_) ? at
                                                                         : grow(at, size + kLongestHeader);
    }

    uint8_t* write_header(uint8_t* at, uint8_t identifier, size_t length) {
        // Checks no room itself: the caller must have asked room() first. Going backwards, the
        // length comes before the identifier.
        if (length < 0x80) {
            *--at = static_cast<uint8_t>(length);
        } else {
            uint8_t octets = 0x80;
            // The lowest octet is written first and so ends up last, as the big-endian length
            // needs. For 133 one round writes 85 and raises `octets` to 81, giving identifier, 81,
            // 85.
            for (; length; length >>= 8, ++octets) *--at = static_cast<uint8_t>(length);
            *--at = octets;
        }
        *--at = identifier;
        return at;
    }

    // The header of contents that end at the mark `end`.
    uint8_t* close(uint8_t* at, uint8_t identifier, size_t end) {
        // The contents may have used up the room that was there, so the header asks for its own.
        // The length is taken from the returned `at`, since growing moves the position.
        at = room(at, 0);
        return write_header(at, identifier, written(at) - end);
    }

    uint8_t* write(uint8_t* at, uint8_t identifier, int64_t number) {
        at = room(at, sizeof number);
        // On a little-endian machine the swap puts the highest octet first. All eight are stored
        // in front of `at`, and only the last `size` of them are kept; the header then overwrites
        // part of the rest.
        const uint64_t octets = __builtin_bswap64(static_cast<uint64_t>(number));
        memcpy(at - sizeof octets, &octets, sizeof octets);
        // __builtin_clrsbll() counts the bits that merely repeat the sign, so this is the fewest
        // octets that still hold one sign bit. For 5 it is (64 - 60 + 7) / 8 = 1; for 128 it is
        // (64 - 55 + 7) / 8 = 2, because 80 alone would read as -128.
        const auto size = static_cast<size_t>(64 - __builtin_clrsbll(number) + 7) / 8;
        return write_header(at - size, identifier, size);
    }

    template <class Count>
    uint8_t* write(uint8_t* at, uint8_t identifier, Counted<Count, char> octets) {
        at = room(at, octets.count) - octets.count;
        memcpy(at, octets.value, octets.count);
        return write_header(at, identifier, octets.count);
    }

    uint8_t* write(uint8_t* at, uint8_t identifier, char* text) {
        return write(at, identifier, Counted<size_t, char>{strlen(text), text});
    }

    template <class Forms>
    uint8_t* write(uint8_t* at, uint8_t identifier, const Name<Forms>& name) {
        // The mark is taken before the parts, which are written last to first so that they read in
        // order. close() subtracts it to get the length of just this name.
        const size_t end = written(at);
        at = write(at, 0x1A, name.familyName);
        at = write(at, 0x1A, name.initial);
        at = write(at, 0x1A, name.givenName);
        return close(at, identifier, end);
    }

    // A value with an explicit tag.
    template <class Value>
    uint8_t* write(uint8_t* at, uint8_t outer, uint8_t identifier, const Value& value) {
        const size_t end = written(at);
        return close(write(at, identifier, value), outer, end);
    }

    // Ends the use of the writer: the octets are copied into memory of exactly their size, which
    // the caller frees. A buffer that grew is released here and nowhere else, as there is no
    // destructor.
    DataBuffer hand_over(const uint8_t* at) {
        const size_t size = written(at);
        const DataBuffer encoding{size, memcpy(malloc(size), at, size)};
        if (begin_ != first_) free(begin_);
        return encoding;
    }

private:
    // Kept out of line, so the usual case in room() stays a comparison. `at` is no longer valid
    // afterwards; callers go on from the returned position.
    __attribute__((noinline)) uint8_t* grow(const uint8_t* at, size_t size) {
        const size_t used = written(at);
        // At least doubling keeps the total copying proportional to the output. With 1000 of 1024
        // octets used and 54 wanted, 2048 are allocated and the old octets start at offset 1048.
        const size_t larger = std::max(used + size, 2 * static_cast<size_t>(end_ - begin_));
        auto* const run = static_cast<uint8_t*>(malloc(larger));
        uint8_t* const moved = run + larger - used;
        memcpy(moved, at, used);
        if (begin_ != first_) free(begin_);
        begin_ = run;
        end_ = run + larger;
        return moved;
    }

    // Encodings that fit in here need no allocation until hand_over(). The two pointers below
    // refer into the object itself, so a Writer must not be copied.
    uint8_t first_[1024];
    uint8_t* begin_ = first_;
    uint8_t* end_ = first_ + sizeof first_;
};

template <class Forms>
DataBuffer encode(const Record<Forms>& record) {
    Writer writer;
    uint8_t* at = writer.end();
    if (record.hasChildren) {
        // Testing before the decrement lets the unsigned index run down to 0 and skips the loop
        // for an empty list.
        for (auto i = record.children.count; i-- > 0;) {
            const size_t end = writer.written(at);
            at = writer.write(at, 0xA0, 0x43, record.children.value[i].dateOfBirth);
            at = writer.write(at, 0x61, record.children.value[i].name);
            at = writer.close(at, 0x31, end);
        }
        // The mark is 0 because the children are the last component, so nothing was written before
        // them.
        at = writer.close(at, 0xA3, 0);
    }
    at = writer.write(at, 0xA2, 0x61, record.nameOfSpouse);
    at = writer.write(at, 0xA1, 0x43, record.dateOfHire);
    at = writer.write(at, 0xA0, 0x1A, record.title);
    at = writer.write(at, 0x42, record.number);
    at = writer.write(at, 0x61, record.name);
    return writer.hand_over(writer.close(at, 0x60, 0));
}

template <class Count, class Forms>
DataBuffer encode(const Counted<Count, Item<Forms>>& list) {
    Writer writer;
    uint8_t* at = writer.end();
    for (Count i = list.count; i-- > 0;) {
        const size_t end = writer.written(at);
        at = writer.write(at, 0x04, list.value[i].data);
        at = writer.write(at, 0x02, list.value[i].id);
        at = writer.close(at, 0x30, end);
    }
    return writer.hand_over(writer.close(at, 0x30, 0));
}

// ---- measuring --------------------------------------------------------------------------------------------

std::vector<uint8_t> octets_of(const Message& message) {
    TestWorld world({message.type}, {.links = {zeqLinkBer}});
    // enter() refuses indefinite lengths, so the library has to write definite ones for the
    // hand-written decoder to read.
    world->encodingFlags |= DEFINITE;
    return hex(world.encode(message.type, message.value));
}

template <class Value>
[[gnu::noinline]] Value* decoded(const std::vector<uint8_t>& octets) {
    auto* const value = make<Value>();
    // A refused encoding stops the program, since the time of a failed decode would mean nothing.
    // The value returned is released with release_whole().
    if (!decode(octets.data(), octets.data() + octets.size(), *value)) abort();
    return value;
}

template <class Value>
[[gnu::noinline]] void release_whole(Value* value) {
    release(*value);
    free(value);
}

template <class Value>
void measure_decoding(benchmark::State& state, const Message& message) {
    const std::vector<uint8_t> octets = octets_of(message);
    // One round is a decode and the release of its pieces. Both functions are kept out of line, so
    // the optimiser can't pair an allocation with its free() and drop the two.
    for (auto _ : state) release_whole(decoded<Value>(octets));
}

template <class Value>
void measure_encoding(benchmark::State& state, const Message& message) {
    const std::vector<uint8_t> octets = octets_of(message);
    Value* const value = decoded<Value>(octets);
    const DataBuffer first = encode(*value);
    // Compares one encoding with the library's octets before the clock starts, so a hand-written
    // encoder that differs reports an error and not a time.
    if (!std::ranges::equal(octets, std::span(static_cast<const uint8_t*>(first.value), first.length)))
        state.SkipWithError("not the octets of the value");
    free(first.value);
    for (auto _ : state) {
        void* encoding = encode(*value).value;
        benchmark::DoNotOptimize(encoding);
        free(encoding);
    }
    release_whole(value);
}

template <class Value>
bool add(const Message& message) {
    benchmark::RegisterBenchmark(("by_hand/decode/" + message.name).c_str(), measure_decoding<Value>,
                                 message);
    benchmark::RegisterBenchmark(("by_hand/encode/" + message.name).c_str(), measure_encoding<Value>,
                                 message);
    // Constant, so that the calls can be chained with && in the initialiser of kAdded, which runs
    // before main().
    return true;
}

const bool kAdded = add<Record<TerminatedForms>>(personnel_record(Layout::Terminated)) &&
                    add<Record<CountedForms>>(personnel_record(Layout::Counted)) &&
                    add<List<TerminatedForms>>(item_list(Layout::Terminated)) &&
                    add<List<CountedForms>>(item_list(Layout::Counted));

}  // namespace
}  // namespace qorvun::test
