/*
 * Runs the tables of OER cases. expect_one_way does the work for one case in one direction, and
 * the other expect functions call it for each case, rule set or stored form. A whole personnel
 * record is also sent both ways, and then tried with its encoding cut short and with too little
 * memory.
 */
#include "oer/cases.h"

#include "ber/personnel_record.h"

namespace qorvun::test {

std::string OerWorld::relayed(const Type& type, const std::string& encoding) {
    std::vector<uint8_t> octets = hex(encoding);
    // An empty output makes the encoder provide the memory, which zeqFreeBuf gives back; the
    // decoded value is released separately.
    DataBuffer input{octets.size(), octets.data()}, output{};
    int number = pdu(type);
    void* value = nullptr;
    if (zeqDecode(*this, &number, &input, &value)) return message();
    const std::string result = zeqEncode(*this, number, value, &output) ? message() : to_hex(output);
    zeqFreeBuf(*this, output.value);
    release(type, value);
    return result;
}

namespace {

void expect_one_way(const Case& c, bool encodes) {
    SCOPED_TRACE(c.type.form() + ", rules " + std::to_string(c.rules) + ": " + c.from.substr(0, 200));
    // A sequence with a single mandatory component has no preamble, so the holder encodes to the
    // same octets as the component, and one expected result serves both.
    const Type holder = sequence("Holder", {{"a", c.type}});
    OerWorld world({c.type, holder}, c.rules, c.flags);
    const auto run = [&](const Type& type, const std::string& from) {
        return world.brief(encodes ? world.encode(type, from) : world.decode(type, from));
    };
    EXPECT_EQ(run(c.type, c.from), c.to);
    // Taken here, before later calls set a new code.
    const bool isRefused = world.code();
    if (encodes && !isRefused && c.rules == ZEQ_COER) {  // it may be signed
        zeqSetFlags(world, c.flags | kStrict);
        // A canonical encoding has to pass the strict decoder and come out unchanged.
        EXPECT_EQ(world.relayed(c.type, c.to), c.to);
        zeqSetFlags(world, c.flags);
    }
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(run(holder, encodes ? "{a " + c.from + "}" : c.from),
                  encodes || isRefused ? c.to : "{a " + c.to + "}");
}

}  // namespace

void expect_encoded(const std::vector<Case>& cases) {
    for (const Case& c : cases) expect_one_way(c, true);
}

void expect_decoded(const std::vector<Case>& cases) {
    for (const Case& c : cases) expect_one_way(c, false);
}

void expect_both_ways(const std::vector<Case>& cases) {
    for (const Case& c : cases)
        for (uint32_t rules = c.rules; rules <= ZEQ_COER; ++rules) {
            // A case that starts with ZEQ_OER runs under both rules, one that starts with ZEQ_COER
            // under that alone. For decoding, from and to change places.
            expect_one_way({c.type, c.from, c.to, rules, c.flags}, true);
            expect_one_way({c.type, c.to, c.from, rules, c.flags | kStrict}, false);
        }
}

void expect_in_every_form(const std::vector<Case>& cases) {
    for (const Case& c : cases)
        for (const Type& form : every_form(c.type, is_segmented))
            expect_both_ways({{form, c.from, c.to, c.rules, c.flags}});
}

TEST(OerCall, PersonnelRecordStandsTheTrials) {
    const std::string octets =  // X.696 Annex A.3
        "80 04 4A 6F 68 6E 01 50 05 53 6D 69 74 68 01 33 08 44 69 72 65 63 74 6F 72 08 31 39 37 31 30 39 31 "
        "37 04 4D 61 72 79 01 54 05 53 6D 69 74 68 01 02 05 52 61 6C 70 68 01 54 05 53 6D 69 74 68 08 31 39 "
        "35 37 31 31 31 31 05 53 75 73 61 6E 01 42 05 4A 6F 6E 65 73 08 31 39 35 39 30 37 31 37";
    expect_both_ways({{kRecord, kRecordValue, octets}});
    OerWorld world({kRecord}, ZEQ_COER);
    ASSERT_EQ(world.relayed(kRecord, octets), octets);
    expect_prefixes_refused(world, kRecord, octets);
    expect_lack_of_memory_survived(world, kRecord, kRecordValue);
}

}  // namespace qorvun::test
