/*
 * Registers a decoding and an encoding benchmark for a message under a rule. Each benchmark builds
 * a Specimen, which makes the value from its text in a world of its own and encodes it once; the
 * timed loop then decodes that encoding or encodes that value again. Before the timing, a round
 * trip has to give the same octets, or the benchmark is skipped with the reason. Messages are held
 * by shared pointers, as the registered functions run long after the calls that add them.
 */
#include "measure.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <utility>

namespace qorvun::test {

namespace {

// The message's own type comes first and so is PDU 1, the number that encode, decode and release
// pass.
std::vector<Type> pdus_of(const Message& message) {
    std::vector<Type> pdus = {message.type};
    pdus.insert(pdus.end(), message.otherPdus.begin(), message.otherPdus.end());
    return pdus;
}

// A value and its encoding, in a world that allocates as an application's does.
class Specimen {
public:
    Specimen(const Codec& codec, const Message& message) : world_(pdus_of(message), {.links = codec.links}) {
        world_.use(codec.rules);
        if (codec.prepare) codec.prepare(world_);
        value_ = world_.make(message.type, message.value);
        // Switched only after the value is made, so that what the timed steps allocate comes from
        // malloc and a plain free() fits it.
        world_->mallocFn = malloc;
        world_->freeFn = free;
        encoding_ = encode(value_);
    }
    ~Specimen() {
        free(encoding_.value);
        // The world is destroyed after this body, so it gets back the release function that goes
        // with its own memory.
        world_->freeFn = CountingMemory::release;
    }

    DataBuffer encode(void* value) {
        DataBuffer encoding{};
        zeqEncode(world_, 1, value, &encoding);
        return encoding;
    }
    DataBuffer encode() { return encode(value_); }

    void* decode() {
        // The decoder gets a copy, so encoding_ keeps its pointer and length for the next pass,
        // whatever the call does to its input.
        DataBuffer input = encoding_;
        int pdu = 1;
        void* value = nullptr;
        zeqDecode(world_, &pdu, &input, &value);
        return value;
    }
    void release(void* value) { zeqFreePDU(world_, 1, value); }

    // Empty when the encoding decodes to a value that has the same one.
    std::string fault() {
        void* const decoded = encoding_.value ? decode() : nullptr;
        if (!decoded) return "failed: " + world_.message();
        const DataBuffer again = encode(decoded);
        // The lengths are compared first, so memcmp never reads past the shorter encoding.
        const bool isSame =
            again.length == encoding_.length && !memcmp(again.value, encoding_.value, again.length);
        free(again.value);
        release(decoded);
        return isSame ? "" : "the decoded value is another one";
    }

private:
    TestWorld world_;
    void* value_;
    DataBuffer encoding_;
};

using SharedMessage = std::shared_ptr<const Message>;  // some are long

template <class Step>
void add(const std::string& name, const Codec& codec, const SharedMessage& message, Step step) {
    // Captures by value, since the codec, the pointer and the step must outlive this call. The
    // Specimen is built outside the loop and is not timed.
    benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
        Specimen specimen(codec, *message);
        if (const std::string fault = specimen.fault(); !fault.empty()) state.SkipWithError(fault.c_str());
        for (auto _ : state) step(specimen);
    });
}

void add_both(const std::string& rule, const Codec& codec, const SharedMessage& message) {
    add(rule + "/decode/" + message->name, codec, message, [](Specimen& s) { s.release(s.decode()); });
    add(rule + "/encode/" + message->name, codec, message, [](Specimen& s) { free(s.encode().value); });
}

}  // namespace

bool add_benchmarks(const std::string& rule, const Codec& codec, const Message& message) {
    add_both(rule, codec, std::make_shared<Message>(message));
    return true;
}

bool add_benchmarks(const std::string& rule, const Codec& codec) {
    // Built at the first call, which comes while the kAdded variables are initialised, and then
    // shared by all rules: five messages in two layouts give ten, and so twenty benchmarks a rule.
    static const std::vector<SharedMessage> messages = [] {
        std::vector<SharedMessage> all;
        for (const auto message : {personnel_record, personnel_records, item_list, long_string, mixed_record})
            for (const Layout layout : kLayouts) all.push_back(std::make_shared<Message>(message(layout)));
        return all;
    }();
    for (const SharedMessage& message : messages) add_both(rule, codec, message);
    return true;
}

}  // namespace qorvun::test
