// JSON with what only JSON has: encoding instructions, options, and the conversion to DER. Whatever the
// encoder writes passes the strict grammar, is accepted again, and then stays the same text.
//
// An input begins with a header; behind it stands the text.
#include <optional>

#include "qorvun/link.h"
#include "samples.h"
#include "support/json_table.h"
#include "target.h"

namespace qorvun::fuzz {
namespace {

using namespace test;

struct Header {
    uint16_t sample;
    // world_for takes this modulo 4, so the upper six bits make no difference.
    uint8_t world;    // bit 0: relay-safe; bit 1: SEQUENCE and SET are arrays
    uint8_t options;  // of zeqSetJsonFlags
    uint8_t flags;    // a bit for each of kFlags
    // The fields above take five octets, and the alignment of sample rounds the size up to six.
    // This names the sixth, which would otherwise be padding without a defined value.
    uint8_t unused = 0;
};

constexpr uint32_t kFlags[] = {AUTOMATIC_ENCDEC, NOCONSTRAIN, DEBUGPDU, OLD_STRICT_ENCODING_DECODING_RULES,
                               DONT_FREE_ENCODED};

// Gives count + 3 alternatives: objects(2) has number, list, none, m0 and m1. The m alternatives
// all share a and o and differ in the integer named after them, so once start_world has unwrapped
// the choice, that name is what tells one object from another.
Type objects(int count) {
    std::vector<Member> alternatives = {
        {"number", real()}, {"list", sequence_of(boolean())}, {"none", null()}};
    for (int i = 0; i < count; ++i) {
        const std::string name = "m" + std::to_string(i);
        alternatives.emplace_back(name,
                                  sequence("", {{"a", any()}, {name, integer()}, {"o", null(), optional}}));
    }
    return choice("Objects", alternatives).automatic_tags();
}

// Members are initialized in the order of declaration, so colour must stay ahead of map, and all
// must stay behind the types it is made of.
struct Instructed {
    Type few = objects(2), many = objects(40), counted = objects(3).extensible();
    Type colour = enumerated({{"red", 0}, {"blue", -7}}, {{"black", 7}});
    Type map =
        set_of(sequence("Pair", {{"key", utf8()}, {"value", colour}}), Store::Inline).size(0, 2).extensible();
    Type all = sequence("All", {{"few", few}, {"many", many, optional}, {"counted", counted}, {"map", map}});
};

// start_world puts its instructions on the members of this one object, the same types that the
// samples of All are built from.
const Instructed& instructed() {
    static const Instructed types;
    return types;
}

const std::vector<Sample>& json_samples() {
    static const std::vector<Sample> all = [] {
        std::vector<Sample> list = samples();
        // m1 is the last alternative of few and exists in many and counted too, so the same text
        // serves for all three.
        const std::string object = "m1 : {a '5B7B2278223A2D312E3565337D5D'H, m1 2}";
        // Two pairs are the most that the size of map names, and one key is empty. The next sample
        // takes the other end: no pair, no many, and alternatives that aren't objects.
        list.push_back({instructed().all, "{few " + object + ", many " + object + ", counted " + object +
                                              ", map {{key \"k\", value blue}, {key \"\", value black}}}"});
        list.push_back({instructed().all, "{few number : 1.5, counted list : {TRUE}, map {}}"});
        return list;
    }();
    return all;
}

// The bits of number are those of Header.world: 3, for example, gives a relay-safe world with
// arrays.
TestWorld* start_world(unsigned number) {
    std::vector<Type> types;
    for (const Sample& sample : json_samples()) types.push_back(sample.type);
    auto* const world =
        new TestWorld(types, {.links = {link_json, zeqLinkBer, zeqLinkDer, zeqLinkBerReal, zeqLinkCmpValue},
                              .relaySafe = (number & 1) != 0});
    world->use(ZEQ_JSON);
    zeqSetUserVprint(*world, nullptr, print_nowhere);

    const Instructed& own = instructed();
    JsonTable& table = *new JsonTable(*world, static_cast<int>(number) - 1);
    // The pointers kept here keep the tables reachable, so that a leak checker doesn't report
    // them.
    static std::vector<JsonTable*> tables;  // they live as long as the program
    tables.push_back(&table);
    table.unwrap(own.few).unwrap(own.many).unwrap(own.counted, true).instruct(own.map, ZEQ_JSON_OBJECT);
    // The text for -7 contains quotation marks itself, so it has to be escaped in JSON: the pair
    // of key k and value blue becomes "k":"\"B\"".
    table.give_texts(own.colour, {{"R", 0}, {"\"B\"", -7}, {"K", 7}}).rename(own.map, "\xC3\xA9");
    if (number & 2) {
        table.instruct_all(Family::OctetString, ZEQ_JSON_BASE64);
        // This instructs the type of a sample itself; components inside it get no array
        // instruction from this loop.
        for (const Sample& sample : json_samples())
            if (world->type(sample.type).family() == Family::Components)
                table.instruct(sample.type, ZEQ_JSON_ARRAY);
    }
    return world;
}

TestWorld& world_for(const Header& header) {
    // The position must equal the number passed, as the header's value is the index.
    static TestWorld* const worlds[] = {start_world(0), start_world(1), start_world(2), start_world(3)};
    TestWorld& world = *worlds[header.world % std::size(worlds)];
    // The worlds are shared by all inputs, so both settings are made on each call; otherwise those
    // of the input before would still hold.
    zeqSetFlags(world, flags_of(header.flags, kFlags));
    zeqSetJsonFlags(world, header.options);
    return world;
}

// Prints the world's last message, so it has to be called before another library call can replace
// that message.
[[noreturn]] void fail(TestWorld& world, const char* fault, const std::string& text) {
    fprintf(stderr, "%s:\n%s\nLast message: %s\n", fault, text.c_str(), world.message().c_str());
    abort();
}

// Nothing when the text is refused, or its value is one that only a decoder accepts.
std::optional<std::string> written_again(TestWorld& world, int pdu, std::string_view text, bool isOwn) {
    // The copy has exactly the length of the text and no terminator, so a read beyond the end
    // leaves the allocation, where a memory checker can see it.
    const std::vector<char> exact(text.begin(), text.end());
    DataBuffer input{exact.size(), const_cast<char*>(exact.data())}, output{};
    void* value = nullptr;
    if (decode_watched(world, pdu, input, value)) {
        if (isOwn && !outgrew_json(world.message())) fail(world, "Refuses its own text", std::string(text));
        return {};
    }
    std::optional<std::string> written;
    // An encoder that refuses the value is no fault: written stays empty, and the value is still
    // released below.
    if (zeqEncode(world, pdu, value, &output) == 0) {
        written.emplace(static_cast<char*>(output.value), output.length);
        zeqFreeBuf(world, output.value);
        if (!is_strict_json(*written)) fail(world, "No JSON", *written);
        // The length computed in advance must equal that of the text just written, so value must
        // still be alive here.
        if (zeqDetermineEncodingLength(world, pdu, value) != written->size())
            fail(world, "Another length", *written);
    }
    if (zeqFreePDU(world, pdu, value)) fail(world, "Can't release a value", std::string(text));
    return written;
}

void run(const Header& header, std::string_view text) {
    TestWorld& world = world_for(header);
    const int pdu = world.pdu(json_samples()[header.sample % json_samples().size()].type);
    if (const std::optional<std::string> first = written_again(world, pdu, text, false)) {
        // The first writing may differ from the input, in white space for example. From then on
        // the text must stay the same, so this pass counts a refusal as a fault.
        const std::optional<std::string> second = written_again(world, pdu, *first, true);
        // An empty second differs from first as well, so a value that can't be encoded again is
        // also caught, unless outgrew_json accounts for it.
        if (second != first && !outgrew_json(world.message())) fail(world, "Another text comes back", *first);
        DataBuffer input{first->size(), const_cast<char*>(first->data())}, der{};
        // The conversion may fail without being a fault; its output is freed when it succeeds.
        if (zeqJSON2Binary(world, pdu, ZEQ_DER, &input, &der) == 0) zeqFreeBuf(world, der.value);
    }
    free_ext_errMsg(world.core());
}

}  // namespace

void try_input(Input input) {
    if (const auto header = take_header<Header>(input))
        run(*header, {reinterpret_cast<const char*>(input.data()), input.size()});
}

// The samples that hold encodings of another rule give none.
std::vector<std::string> seeds() {
    std::vector<std::string> all;
    // Counts skipped combinations too, so the options and flags of a seed depend on its place
    // alone: index 2 with variant 1 is number 9, which gives options 3 and, unless the sample is
    // nested, flags 1.
    unsigned number = 0;
    for (uint16_t index = 0; index < json_samples().size(); ++index)
        for (uint8_t variant = 0; variant < 4; ++variant, ++number) {
            const Sample& sample = json_samples()[index];
            const unsigned flags = sample.isNested ? bits_of(kNestedFlags[variant], kFlags) : number / 5;
            const Header header{index, variant, static_cast<uint8_t>(number / 3),
                                static_cast<uint8_t>(flags)};
            const bool hasParts = !sample.type.spec().components.empty() || !sample.type.spec().inner.empty();
            // A type without components or inner type gives one seed instead of four, unless it is
            // nested: sample 6 is kept with variant 2 alone.
            if (sample.relaySafe || (!hasParts && !sample.isNested && variant != index % 4)) continue;
            TestWorld& world = world_for(header);
            // A nested value is encoded with this flag alone, while the header keeps the flags
            // under which the seed will later run.
            if (sample.isNested) zeqSetFlags(world, AUTOMATIC_ENCDEC);
            const std::string text = world.encode(sample.type, sample.value);
            // Where the encoder fails, a general JSON text takes the place of the value, so the
            // combination still gives a seed.
            all.push_back(with_header(
                header, world.code() ? R"({"code":3,"value":{"n":5},"a":[1],"b":"\u00e9"})" : text));
        }
    return all;
}

}  // namespace qorvun::fuzz
