// Decoding BER, beside a straight-line decoder written by hand for exactly these two types.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <cstring>

#include "qorvun/link.h"
#include "support/test_world.h"

using namespace qorvun::test;

namespace {

// Every piece of a decoded value, allocated alike for both decoders, and released at once.
class Pieces {
public:
    // Static, because mallocFn is called with a size and nothing that could name an object. The
    // array takes 100,000 pieces between two calls of release_all(); the list by hand needs
    // 10,001, one for the items and one for the data of each.
    static void* allocate(uint64_t size) { return pieces_[count_++] = malloc(size); }
    // Leaves the count at 0, so the next round fills the array from its start. Pieces from a
    // decode that failed halfway are released as well.
    static void release_all() {
        while (count_) free(pieces_[--count_]);
    }

private:
    static inline void* pieces_[100000];
    static inline size_t count_ = 0;
};

void decode_with_library(benchmark::State& state, const Type& type, const std::vector<uint8_t>& octets) {
    TestWorld world({type}, {.links = {zeqLinkBer}});
    const auto allocate = std::exchange(world->mallocFn, Pieces::allocate);
    // Releasing does nothing during the measurement, because release_all() frees all recorded
    // pieces; one freed before that would be freed twice.
    const auto release = std::exchange(world->freeFn, [](void*) {});
    for (auto _ : state) {
        // The call gets the addresses of the buffer, the number and the result and may change
        // them, so they are set up afresh in each round.
        DataBuffer input{octets.size(), const_cast<uint8_t*>(octets.data())};
        int pdu = 1;
        void* value = nullptr;
        if (zeqDecode(world, &pdu, &input, &value) != 0) state.SkipWithError(world.message().c_str());
        Pieces::release_all();
    }
    // Put back before `world` is destroyed, since memory it got before the exchange belongs to the
    // first pair of functions.
    world->mallocFn = allocate;
    world->freeFn = release;
}

// `decode` returns only success or failure. Its result stays reachable through Pieces, which is
// released inside the timed loop just as for the library.
template <class Decode>
void decode_by_hand(benchmark::State& state, const std::vector<uint8_t>& octets, Decode decode) {
    for (auto _ : state) {
        if (!decode(octets.data(), octets.data() + octets.size())) state.SkipWithError("not decoded");
        Pieces::release_all();
    }
}

// ---- by hand ----------------------------------------------------------------------------------------------

// Enters a value with the given identifier; returns where it ends, or NULL.
const uint8_t* enter(const uint8_t*& at, const uint8_t* end, uint8_t identifier) {
    // NULL covers a header that is cut short, another identifier, and a length beyond `end`. On
    // success `at` stands at the first octet of the contents, and the contents may be empty.
    if (end - at < 2 || *at != identifier) return nullptr;
    size_t length = at[1];
    at += 2;
    if (length >= 0x80) {
        size_t octets = length & 0x7F;
        // An octet of 80 announces no length octets and is refused. The limit of four keeps
        // lengths below 2^32, which read_list() relies on when it stores one in 32 bits.
        if (octets == 0 || octets > 4 || octets > static_cast<size_t>(end - at)) return nullptr;
        for (length = 0; octets; --octets) length = length << 8 | *at++;
    }
    return length <= static_cast<size_t>(end - at) ? at + length : nullptr;
}

bool read_integer(const uint8_t*& at, const uint8_t* end, uint8_t identifier, int32_t& number) {
    const uint8_t* const stop = enter(at, end, identifier);
    // At least one octet is needed for the sign, and more than four wouldn't fit in `number`. On
    // success the loop below leaves `at` at `stop`.
    if (!stop || stop == at || stop - at > 4) return false;
    // The cast spreads the sign of the first octet: 33 gives 51, while FF would give -1.
    number = static_cast<int8_t>(*at++);
    while (at < stop) number = number * 256 + *at++;
    return true;
}

bool read_text(const uint8_t*& at, const uint8_t* end, uint8_t identifier, char*& text) {
    const uint8_t* const stop = enter(at, end, identifier);
    if (!stop) return false;
    const auto size = static_cast<size_t>(stop - at);
    // Recorded in Pieces, so a caller that fails later has nothing to clean up.
    text = static_cast<char*>(Pieces::allocate(size + 1));
    memcpy(text, at, size);
    text[size] = 0;
    at = stop;
    return true;
}

struct Name {
    char *given, *initial, *family;
};
struct Child {
    Name name;
    char* dateOfBirth;
};
struct Record {
    Name name;
    char* title;
    int32_t number;
    char* dateOfHire;
    Name nameOfSpouse;
    // The length of the array at `children`, counted before the array is allocated.
    uint32_t childCount;
    Child* children;
};

bool read_name(const uint8_t*& at, const uint8_t* end, Name& name) {
    const uint8_t* const stop = enter(at, end, 0x61);
    return stop && read_text(at, stop, 0x1A, name.given) && read_text(at, stop, 0x1A, name.initial) &&
           read_text(at, stop, 0x1A, name.family) && at == stop;
}

bool read_child(const uint8_t*& at, const uint8_t* end, Child& child) {
    const uint8_t* const stop = enter(at, end, 0x31);
    if (!stop || !read_name(at, stop, child.name)) return false;
    const uint8_t* const wrapper = enter(at, stop, 0xA0);
    // The wrapper around the date has to end with the date, and the child with the wrapper, so one
    // position is compared with both ends.
    return wrapper && read_text(at, wrapper, 0x43, child.dateOfBirth) && at == wrapper && at == stop;
}

bool read_record(const uint8_t* at, const uint8_t* end) {
    // Allocated before anything is checked. A refused encoding leaves it partly filled, but it is
    // never handed out and goes with the other pieces.
    auto& record = *static_cast<Record*>(Pieces::allocate(sizeof(Record)));
    const uint8_t* const stop = enter(at, end, 0x60);
    if (!stop || !read_name(at, stop, record.name)) return false;
    // The title comes before the number, which is the order of the octets in kRecord. No other
    // order of the components is accepted.
    const uint8_t* inner = enter(at, stop, 0xA0);
    if (!inner || !read_text(at, inner, 0x1A, record.title) || at != inner) return false;
    if (!read_integer(at, stop, 0x42, record.number)) return false;
    inner = enter(at, stop, 0xA1);
    if (!inner || !read_text(at, inner, 0x43, record.dateOfHire) || at != inner) return false;
    inner = enter(at, stop, 0xA2);
    if (!inner || !read_name(at, inner, record.nameOfSpouse) || at != inner) return false;
    inner = enter(at, stop, 0xA3);
    // The children must be present and must be the last component. An empty list is accepted and
    // gives a count of 0.
    if (!inner || inner != stop) return false;
    record.childCount = 0;
    // Walks over the headers only, on a copy of the position, to learn how many children to
    // allocate. The second loop then enters the same children again and reads them.
    for (const uint8_t* next = at; next < inner; ++record.childCount)
        if (!(next = enter(next, inner, 0x31))) return false;
    record.children = static_cast<Child*>(Pieces::allocate(record.childCount * sizeof(Child)));
    for (uint32_t i = 0; i < record.childCount; ++i)
        if (!read_child(at, inner, record.children[i])) return false;
    // Nothing reads the record afterwards; without this the compiler could leave out the work of
    // filling it.
    benchmark::DoNotOptimize(&record);
    return true;
}

struct Item {
    int32_t id;
    uint32_t length;
    uint8_t* data;
};

bool read_list(const uint8_t* at, const uint8_t* end) {
    const uint8_t* const stop = enter(at, end, 0x30);
    if (!stop) return false;
    size_t count = 0;
    // Counts the items first, so they can lie in one array. Since `next` must land exactly on
    // `stop`, a last item that is cut short is refused here, before the array is allocated.
    for (const uint8_t* next = at; next < stop; ++count)
        if (!(next = enter(next, stop, 0x30))) return false;
    auto* const items = static_cast<Item*>(Pieces::allocate(count * sizeof(Item)));
    for (Item* item = items; item < items + count; ++item) {
        const uint8_t* const inner = enter(at, stop, 0x30);
        if (!inner || !read_integer(at, inner, 0x02, item->id)) return false;
        const uint8_t* const octets = enter(at, inner, 0x04);
        // The data has to be the end of its item, so this one comparison also refuses further
        // components.
        if (!octets || octets != inner) return false;
        item->length = static_cast<uint32_t>(octets - at);
        item->data = static_cast<uint8_t*>(Pieces::allocate(item->length));
        memcpy(item->data, at, item->length);
        at = octets;
    }
    benchmark::DoNotOptimize(items);
    return true;
}

// ---- the record of X.690 Annex A --------------------------------------------------------------------------

Type name_type() {
    // The implicit tag replaces the SEQUENCE's own, so a name starts with 61: 40 for the
    // application class, 20 for constructed, and the number 1. read_name() expects that octet.
    const Type text = visible(Store::Terminated).pointer();
    return sequence("Name", {{"givenName", text}, {"initial", text}, {"familyName", text}})
        .implicit(1, TagClass::Application);
}

Type record_type() {
    // An implicit tag leaves a single header, 43 for a date, whereas tagged() puts a second one
    // around it. That is why the readers enter A0 or A1 before they read the text inside.
    const Type text = visible(Store::Terminated).pointer(), date = text.implicit(3, TagClass::Application);
    const Type child = set("ChildInformation", {{"name", name_type()}, {"dateOfBirth", date.tagged(0)}});
    return set("PersonnelRecord", {{"name", name_type()},
                                   {"title", text.tagged(0)},
                                   {"number", integer().implicit(2, TagClass::Application)},
                                   {"dateOfHire", date.tagged(1)},
                                   {"nameOfSpouse", name_type().tagged(2)},
                                   {"children", sequence_of(child).implicit(3), default_("{}")}})
        .implicit(0, TagClass::Application);
}

const std::vector<uint8_t> kRecord =
    hex("60 81 85 61 10 1A 04 4A 6F 68 6E 1A 01 50 1A 05 53 6D 69 74 68 A0 0A 1A 08 44 69 72 65 63 74 6F 72 "
        "42 01 "
        "33 A1 0A 43 08 31 39 37 31 30 39 31 37 A2 12 61 10 1A 04 4D 61 72 79 1A 01 54 1A 05 53 6D 69 74 68 "
        "A3 42 "
        "31 1F 61 11 1A 05 52 61 6C 70 68 1A 01 54 1A 05 53 6D 69 74 68 A0 0A 43 08 31 39 35 37 31 31 31 31 "
        "31 1F "
        "61 11 1A 05 53 75 73 61 6E 1A 01 42 1A 05 4A 6F 6E 65 73 A0 0A 43 08 31 39 35 39 30 37 31 37");

void decode_record(benchmark::State& state) {
    decode_with_library(state, record_type(), kRecord);
}
void decode_record_by_hand(benchmark::State& state) {
    decode_by_hand(state, kRecord, read_record);
}
BENCHMARK(decode_record);
BENCHMARK(decode_record_by_hand);

// ---- a list of 10,000 small SEQUENCEs ---------------------------------------------------------------------

const std::vector<uint8_t> kList = [] {
    const std::vector<uint8_t> item =
        hex("30 16 02 02 12 34 04 10 00 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F");
    // The outer header with three length octets still at zero, filled in once the items are there.
    std::vector<uint8_t> octets = {0x30, 0x83, 0, 0, 0};
    for (int i = 0; i < 10000; ++i) octets.insert(octets.end(), item.begin(), item.end());
    // Writes the length from its lowest octet backwards, leaving out the five octets of the
    // header. 10,000 items of 24 octets make 240,000, so the header becomes 30 83 03 A9 80.
    for (size_t i = 0, size = octets.size() - 5; i < 3; ++i)
        octets[4 - i] = static_cast<uint8_t>(size >> 8 * i);
    return octets;
}();

void decode_list(benchmark::State& state) {
    decode_with_library(state, sequence_of(sequence("Item", {{"id", integer()}, {"data", octets()}})), kList);
}
void decode_list_by_hand(benchmark::State& state) {
    decode_by_hand(state, kList, read_list);
}
BENCHMARK(decode_list);
BENCHMARK(decode_list_by_hand);

}  // namespace
