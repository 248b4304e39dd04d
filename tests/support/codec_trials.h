// What every codec must stand. Each trial names the case that fails.
#pragma once

#include "support/test_world.h"

namespace qorvun::test {

struct Codec {
    std::vector<Link> links;
    uint32_t rules = ZEQ_BER;
    KindTest lacks = nullptr;                      // the kinds that it has no handler for: is_segmented, ...
    std::function<void(TestWorld&)> prepare = {};  // sets flags, once the rules are in force
};

// In every stored form of its type the value gives this encoding, and comes back from it. `around` puts the
// type into another one: only there does a value lie in place.
void expect_same_in_every_form(
    const Codec& codec, const Type& type, const std::string& value, const std::string& encoding,
    const std::function<Type(const Type&)>& around = [](const Type& t) { return t; });

// A good encoding that breaks off anywhere is refused, and nothing stays allocated. The binary rules tell
// by their code that more must come.
void expect_prefixes_refused(TestWorld& world, const Type& type, const std::string& encoding);

// With any allocation failing, encoding and decoding return 8 or do all that they should, and nothing stays
// allocated.
void expect_lack_of_memory_survived(TestWorld& world, const Type& type, const std::string& value);

}  // namespace qorvun::test
