// A document has the same value, or none, however the decoder looks its names up; and what the encoder makes
// of that value is read again.
//
// An input begins with a header, which chooses type and flags. Whatever happens, nothing stays allocated.
#include "qorvun.h"
#include "samples.h"
#include "support/test_world.h"
#include "target.h"

namespace qorvun::fuzz {
namespace {

using namespace test;

// XML that a value holds may be anything that has the right number of end tags.
Sample holding_xml(Type type, std::string value) {
    // send_back reads holdsXml. A sample marked this way may have its own re-encoded document
    // refused, while for other samples that refusal is a fault.
    return {.type = std::move(type), .value = std::move(value), .holdsXml = true};
}

// Header.sample picks an entry by position, and this list comes first in exer_samples, so an entry
// put in the middle gives kept inputs another type.
std::vector<Sample> instructed_types() {
    const Type texts = sequence_of(utf8());
    const Type number = integer().named("N").in_namespace("urn:n", "n");
    const Type colour = enumerated({{"red", 0}, {"green", 1}});
    // The text 1 fits i, an integer from 0 to 9, as well as s. The sample Union holds s : "1",
    // where the characters alone can't tell which alternative is meant.
    const Type member = choice("", {{"i", integer(0, 9).modified()},
                                    {"b", boolean().modified()},
                                    {"r", real().modified()},
                                    {"s", utf8().identified_by_type()}})
                            .use_union();
    const Type record = sequence("", {{"k", integer().attribute(), optional}, {"x", null(), optional}});
    const Type items = sequence_of(integer(), Store::Linked).element_named("i").untagged();
    // part and otherPart both begin with untagged i elements and differ behind that list, in z or
    // y. In Mixed both are optional, so the first i doesn't show whether p or q has come. The four
    // strings of t there go with three elements, two i and one y: one string before, one after and
    // two between them.
    const Type part = sequence("", {{"l", items.size(1, 3)}, {"z", boolean()}}).untagged();
    const Type otherPart = sequence("", {{"l", items.size_at_least(1)}, {"y", octets().base64()}}).untagged();
    // This is the type of o in Nil, whose value {b, a} puts b of c before a, although c declares a
    // first.
    const Type order = sequence_of(enumerated({{"a", 0}, {"b", 1}}));
    // In Open, v stands before code, so a decoder meets the value whose type depends on code 1
    // before it has read that code.
    const auto objects = object_set(object_class({{"code", integer(), test::unique}, {"type", type_field()}}),
                                    {"{code 1, type N}"}, true);
    const Type open = open_type().selected_by({objects, "type", "code", "code"});
    // x and y of T are both elements named a, and both may begin with another T, so it takes the
    // NULL at the end to tell them apart. In the sample the outer one is y and the inner one x,
    // which a look at the first child can't show.
    const auto ending = [](const char* name) {
        return sequence("", {{"T", ref("T").pointer(), optional}, {name, null()}}).name_as("a");
    };
    return {
        {number, "5"},
        {sequence("Union", {{"l", sequence_of(member).list().attribute()}, {"e", member}}),
         R"({l {i : 1, b : TRUE, r : 12.5, s : "x"}, e s : "1"})"},
        {sequence("Same",
                  {{"s", utf8().name_as("a"), optional}, {"r", record.name_as("a").pointer(), optional}}),
         "{r {k 1, x NULL}}"},
        {set("Bag", {{"s", ia5(Store::Inline).size(0, 4).name_as("a"), optional},
                     {"r", record.name_as("a"), optional},
                     {"n", number}}),
         R"({s "t", r {k 1}, n 2})"},
        {choice("T", {{"x", ending("x")}, {"y", ending("y")}}), "y : {T x : {x NULL}, y NULL}"},
        {sequence("Mixed", {{"t", texts}, {"p", part, optional}, {"q", otherPart, optional}}).embed_values(),
         R"({t {"a", "b", "c", "&"}, q {l {1, 2}, y '0102'H}})"},
        {sequence("Nil", {{"t", texts},
                          {"o", order},
                          {"k", qname().attribute(), optional},
                          {"c",
                           sequence("", {{"a", sequence("", {{"c", bmp(), optional}}).use_nil()},
                                         {"b", colour, optional}}),
                           optional}})
             .embed_values()
             .use_order()
             .use_nil(),
         R"({t {"x", "", "z"}, o {b, a}, k {uri "urn:q", name "q"}, c {a {}, b red}})"},
        {sequence_of(choice("", {{"r", record}, {"n", number}, {"u", member}}).use_type())
             .element_named("v")
             .named("Typed"),
         R"({r : {k 1}, n : 2, u : s : "3"})"},
        {sequence("Leaves",
                  {{"h", integer(Store::Huge)},
                   {"o", oid()},
                   {"t", generalized_time()},
                   {"d", real(Store::Text).decimal()},
                   {"f", bits({{"a", 0}, {"b", 9}}).text()},
                   {"x", octets(Store::Fixed).size(2)},
                   {"s", ia5(Store::Terminated).pointer().collapse_whitespace().default_for_empty(R"("d")")},
                   {"w", universal().base64()},
                   {"c", sequence_of(colour.use_number())}}),
         R"({h -128, o {1 2 840}, t "20200101103015Z", d "1.5", f '1'B, x '0102'H, s "a b", w "w", c {red, green}})"},
        holding_xml(
            sequence("Wild", {{"any", texts.any_attributes()},
                              {"e", sequence_of(utf8().any_element({{""}, true})).untagged()},
                              {"v", utf8().any_element().exer_flags(0, ZEQ_EXER_VERBATIM), optional}}),
            R"({any {"urn:a k='1'"}, e {"<p:e xmlns:p='urn:p'>t<f/></p:e>"}, v "<v k='&amp;'/>"})"),
        holding_xml(sequence("Open", {{"v", open},
                                      {"code", integer()},
                                      {"w", open.base64()},
                                      {"c", containing(number)},
                                      {"b", containing(number, ZEQ_BER)},
                                      {"e", containing(number, ZEQ_EXER)},
                                      {"f", fixed_open_type(number)}}),
                    "{v N : 1, code 1, w N : 2, c CONTAINING 3, b CONTAINING 4, e CONTAINING 5, f N : 6}"),
        holding_xml(sequence("Growing", {{"a", integer()},
                                         {"l", sequence_of(choice("", {{"n", null()}}).extensible())},
                                         {"b", integer(), addition, optional}}),
                    "{a 1, l {n : NULL}, b 2}"),
    };
}

const std::vector<Sample>& exer_samples() {
    // Built once and constant from then on, so that a number means the same sample in run,
    // world_for and seeds.
    static const std::vector<Sample> all = [] {
        std::vector<Sample> list = instructed_types();
        for (const Sample& sample : nested_types()) list.push_back(sample);
        return list;
    }();
    return all;
}

// They live as long as the program.
TestWorld& world_for(Lookups lookups) {
    // The worlds get the same types and links and differ in lookups alone, so a difference that
    // run finds between them points to the lookups.
    const auto start = [](Lookups its) {
        std::vector<Type> types;
        for (const Sample& sample : exer_samples()) types.push_back(sample.type);
        auto* const world = new TestWorld(
            types, {.links = {Exer{.lookups = its}, zeqLinkBer, zeqLinkCmpValue, zeqLinkConstraint},
                    .relaySafe = true});
        world->use(ZEQ_EXER);
        zeqSetUserVprint(*world, nullptr, print_nowhere);
        return world;
    };
    // The first call starts all three worlds. Their order must follow the numbers of the
    // enumerators, because that number is the index below.
    static TestWorld* const worlds[] = {start(Lookups::Sorted), start(Lookups::Hashed), start(Lookups::None)};
    return *worlds[static_cast<int>(lookups)];
}

struct Header {
    // Any octet will do, since run takes it modulo the number of samples.
    uint8_t sample;
    uint8_t flags;  // a bit for each of kFlags
};

// Seven entries leave one of the eight bits of Header.flags free. A new flag belongs at the end,
// as elsewhere it would shift the meaning of the bits in kept inputs.
constexpr uint32_t kFlags[] = {AUTOMATIC_ENCDEC, COMPACT_XER_ENCODING, ZEQ_SKIP_UNKNOWN_XML,
                               NOCONSTRAIN,      DONT_FREE_ENCODED,    OLD_STRICT_ENCODING_DECODING_RULES,
                               DEBUGPDU};

[[noreturn]] void fail(const std::string& fault) {
    fprintf(stderr, "%s\n", fault.c_str());
    abort();
}

// Refusal is no fault here: the callers see a null value and judge it themselves. A value that
// isn't null is theirs to release.
void* decode(TestWorld& world, int pdunum, DataBuffer input) {
    void* value = nullptr;
    if (decode_watched(world, pdunum, input, value) == 0 && !world.message().empty())
        fail("A message is left: " + world.message());
    return value;
}

void send_back(TestWorld& world, const Sample& sample, void* value) {
    const int pdunum = world.pdu(sample.type);
    DataBuffer document{};
    // A value that can be decoded but not encoded is no fault, and then there is no document to
    // check or free.
    if (zeqEncode(world, pdunum, value, &document)) return;
    void* const again = decode(world, pdunum, document);
    // What counts is that the document is accepted; the value read back isn't compared with the
    // first one. The buffer has to live until here, because the report prints it.
    if (!again && !sample.holdsXml)
        fail(world.message() + "\nin its own " +
             std::string(static_cast<char*>(document.value), document.length));
    if (again) world.release(sample.type, again);
    zeqFreeBuf(world, document.value);
}

void run(const Header& header, DataBuffer document) {
    const Sample& sample = exer_samples()[header.sample % exer_samples().size()];
    std::string first;
    for (const Lookups lookups : kAllLookups) {
        TestWorld& world = world_for(lookups);
        // Without the first, what has come as digits goes out as raw octets, which need not be XML.
        zeqSetFlags(world, ZEQ_CHECK_STORED_XML | flags_of(header.flags, kFlags));
        void* const value = decode(world, world.pdu(sample.type), document);
        // Refusal gets a text too, so that it takes part in the comparison: 5 from one lookup and
        // a refusal from the next end in "Two values: 5 and none".
        const std::string text = value ? world.text_of(sample.type, value) : "none";
        if (lookups == kAllLookups[0]) first = text;
        if (text != first) fail("Two values: " + first + " and " + text);
        // In the later turns the text has just been found equal to the first, so one round trip
        // serves for all. It must come before the release, as it encodes this value.
        if (value && lookups == kAllLookups[0]) send_back(world, sample, value);
        if (value) world.release(sample.type, value);
        // This comes last in the turn, because decode and send_back still read the world's message
        // for their reports.
        free_ext_errMsg(world.core());
    }
}

}  // namespace

void try_input(Input input) {
    if (const auto header = take_header<Header>(input))
        run(*header, {input.size(), const_cast<uint8_t*>(input.data())});
}

// An even i gives sample i / 2 with a prolog, an odd one the same sample in compact form without
// it: i = 5 is the compact form of sample 2.
std::vector<std::string> seeds() {
    TestWorld& world = world_for(Lookups::Sorted);
    std::vector<std::string> all;
    for (size_t i = 0; i < 2 * exer_samples().size(); ++i) {
        const Sample& sample = exer_samples()[i / 2];
        zeqSetFlags(world, AUTOMATIC_ENCDEC | _XML_DECLARATION | (i % 2 ? COMPACT_XER_ENCODING : 0));
        const std::string document = world.encode(sample.type, sample.value);
        // Decoding is left out after a failed encoding, so that the message reported is the
        // encoder's. A sample that fails either step ends the program.
        if (!world.code()) world.decode(sample.type, document);
        if (world.code()) fail(sample.value + ": " + world.message());
        // The entity reference and the CDATA section stand within a comment, where XML recognizes
        // neither, so the prolog leaves the value of the document as it is.
        const char* const prolog =
            i % 2 ? "" : "<!DOCTYPE d [<!ENTITY e '<a/>1'>]><!--&e;<![CDATA[&#49;]]>-->";
        const auto add = [&](uint32_t flags) {
            // i / 2 has to fit an octet, so exer_samples may hold at most 256 entries.
            const Header header{static_cast<uint8_t>(i / 2), static_cast<uint8_t>(bits_of(flags, kFlags))};
            all.push_back(with_header(header, prolog + document));
        };
        add(AUTOMATIC_ENCDEC | (i % 2 ? COMPACT_XER_ENCODING : ZEQ_SKIP_UNKNOWN_XML));
        // Nested samples get further seeds in the compact turn: the same document once for each
        // entry of kNestedFlags.
        if (sample.isNested && i % 2)
            for (const uint32_t flags : kNestedFlags) add(flags);
    }
    return all;
}

}  // namespace qorvun::fuzz
