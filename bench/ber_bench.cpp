// BER in both directions: the record of X.690 Annex A, and a list of 10,000 small SEQUENCEs.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdlib>
#include <span>

#include "ber_by_hand.h"
#include "qorvun/variables.h"
#include "support/control_table.h"
#include "support/hex.h"

namespace qorvun::test {
namespace {

struct Message {
    ControlTable* table;
    std::vector<uint8_t> octets;
    void* (*decode_by_hand)(const uint8_t* at, const uint8_t* end, Allocate allocate);
    DataBuffer (*encode_by_hand)(const void* value);

    bool is(const DataBuffer& encoding) const {
        const auto* const start = static_cast<const uint8_t*>(encoding.value);
        return std::ranges::equal(octets, std::span(start, encoding.length));
    }
};

const Message& record() {
    static const Message message{
        &personnelTable,
        hex("60 81 85 61 10 1A 04 4A 6F 68 6E 1A 01 50 1A 05 53 6D 69 74 68 42 01 33 A0 0A 1A 08 44 69 72 65 "
            "63 74 6F 72 A1 0A 43 08 31 39 37 31 30 39 31 37 A2 12 61 10 1A 04 4D 61 72 79 1A 01 54 1A 05 53 "
            "6D 69 74 68 A3 42 31 1F 61 11 1A 05 52 61 6C 70 68 1A 01 54 1A 05 53 6D 69 74 68 A0 0A 43 08 31 "
            "39 35 37 31 31 31 31 31 1F 61 11 1A 05 53 75 73 61 6E 1A 01 42 1A 05 4A 6F 6E 65 73 A0 0A 43 08 "
            "31 39 35 39 30 37 31 37"),
        decode_record_by_hand, encode_record_by_hand};
    return message;
}

const Message& list() {
    static Table table({sequence_of(sequence("Item", {{"id", integer()}, {"data", octets()}})).flags(0x0008)},
                       {.links = {zeqLinkBer}});
    static const Message message = [] {
        constexpr int kItems = 10'000;
        const auto item = hex("30 16 02 02 12 34 04 10 00 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F");
        const size_t size = kItems * item.size();
        std::vector<uint8_t> octets = {0x30, 0x83, static_cast<uint8_t>(size >> 16),
                                       static_cast<uint8_t>(size >> 8), static_cast<uint8_t>(size)};
        for (int i = 0; i < kItems; ++i) octets.insert(octets.end(), item.begin(), item.end());
        return Message{table, octets, decode_list_by_hand, encode_list_by_hand};
    }();
    return message;
}

// Every piece of a decoded value, allocated alike for both decoders, and released at once.
class Pieces {
public:
    static void* allocate(uint64_t size) { return pieces_[count_++] = malloc(size); }
    static void release_all() {
        while (count_) free(pieces_[--count_]);
    }

private:
    static inline void* pieces_[100'000];
    static inline size_t count_ = 0;
};

class BenchWorld {
public:
    explicit BenchWorld(const Message& message) {
        mallocp = malloc;  // the worlds of other benchmarks count
        freep = free;
        if (zeqinit(&record_, message.table)) abort();
    }
    ~BenchWorld() { zeqterm(&record_); }
    operator ZeqGlobal*() { return &record_; }
    ZeqGlobal* operator->() { return &record_; }

private:
    ZeqGlobal record_{};
};

template <class Decode>
void measure_decoding(benchmark::State& state, const Message& message, Decode decode) {
    const auto decodes = [&] {
        const void* const value = decode();
        if (!value) return false;
        const DataBuffer again = message.encode_by_hand(value);
        const bool isSame = message.is(again);
        free(again.value);
        return isSame;
    };
    if (!decodes()) state.SkipWithError("not the value of the octets");
    Pieces::release_all();
    for (auto _ : state) {
        benchmark::DoNotOptimize(decode());
        Pieces::release_all();
    }
}

template <class Encode>
void measure_encoding(benchmark::State& state, const Message& message, Encode encode) {
    const uint8_t* const octets = message.octets.data();
    void* const value = message.decode_by_hand(octets, octets + message.octets.size(), Pieces::allocate);
    const DataBuffer first = encode(value);
    if (!message.is(first)) state.SkipWithError("not the octets of the value");
    free(first.value);
    for (auto _ : state) free(encode(value).value);
    Pieces::release_all();
}

void decode(benchmark::State& state, const Message& message) {
    BenchWorld world(message);
    world->mallocFn = Pieces::allocate;
    world->freeFn = [](void*) {};
    DataBuffer input{message.octets.size(), const_cast<uint8_t*>(message.octets.data())};
    measure_decoding(state, message, [&] {
        int pdu = 1;
        void* value = nullptr;
        zeqDecode(world, &pdu, &input, &value);
        return value;
    });
}

void decode_by_hand(benchmark::State& state, const Message& message) {
    const uint8_t* const octets = message.octets.data();
    measure_decoding(state, message, [&] {
        return message.decode_by_hand(octets, octets + message.octets.size(), Pieces::allocate);
    });
}

void encode(benchmark::State& state, const Message& message) {
    BenchWorld world(message);
    measure_encoding(state, message, [&](void* value) {
        DataBuffer encoding{};
        zeqEncode(world, 1, value, &encoding);
        return encoding;
    });
}

void encode_by_hand(benchmark::State& state, const Message& message) {
    measure_encoding(state, message, message.encode_by_hand);
}

BENCHMARK_CAPTURE(decode, record, record());
BENCHMARK_CAPTURE(decode_by_hand, record, record());
BENCHMARK_CAPTURE(decode, list, list());
BENCHMARK_CAPTURE(decode_by_hand, list, list());
BENCHMARK_CAPTURE(encode, record, record());
BENCHMARK_CAPTURE(encode_by_hand, record, record());
BENCHMARK_CAPTURE(encode, list, list());
BENCHMARK_CAPTURE(encode_by_hand, list, list());

}  // namespace
}  // namespace qorvun::test
