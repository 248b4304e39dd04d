// What the benchmarks of all rules share: the messages, the two layouts of their values, and the measuring.
//
//     const bool kAdded = add_benchmarks("oer", {.links = {zeqLinkDOer, zeqLinkEOer}, .rules = ZEQ_OER});
//
// gives oer/decode/record/terminated, oer/encode/list/counted and so on. Each is shown in multiples of
// by_hand/..., the hand-written BER code for the same value, where there is such and the filter lets it run:
// --benchmark_filter='^(oer|by_hand)/.*/record/'. Decoding includes the release, as a user pays for both.
#pragma once

#include "support/codec_trials.h"

namespace qorvun::test {

// The two ways in which generated code usually keeps values.
enum class Layout {
    Terminated,  // texts that end with NUL; numbers and counts of 4 octets
    Counted,     // texts as a count and a pointer; numbers and counts of 8 octets
};
inline constexpr Layout kLayouts[] = {Layout::Terminated, Layout::Counted};

struct Message {
    std::string name;  // with its layout: "record/counted"
    Type type;
    std::string value;
    std::vector<Type> otherPdus = {};
};

Message personnel_record(Layout layout);   // "record", of X.690 Annex A
Message personnel_records(Layout layout);  // "records": 10,000 of them
Message item_list(Layout layout);          // "list": 10,000 times a number and 16 octets
Message long_string(Layout layout);        // "string": 250,000 octets
Message mixed_record(Layout layout);       // "mixed": CHOICEs, OPTIONALs, ENUMERATEDs, BIT STRINGs, additions

// Adds RULE/decode/MESSAGE and RULE/encode/MESSAGE. They answer true, so that a variable can call them.
bool add_benchmarks(const std::string& rule, const Codec& codec, const Message& message);
// The same for the five messages above, in both layouts.
bool add_benchmarks(const std::string& rule, const Codec& codec);

}  // namespace qorvun::test
