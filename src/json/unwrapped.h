// Which alternative of an UNWRAPPED CHOICE a text is a value of. The decoder asks to go on, the
// encoder to learn what a relayed text would be taken for.
#pragma once

#include "json/description.h"
#include "json/reader.h"

namespace qorvun::json {

struct UnwrappedSearch {
    World& world;
    const Description& description;
    JsonReader& in;              // has read the value's first token, and is left there
    WorkVec<uint64_t>& numbers;  // scratch
};

// The index of the alternative; none when it is not a known one.
std::optional<size_t> find_unwrapped(const UnwrappedSearch& state, const TypeRef& choice);
// The same of a text that stands alone.
std::optional<size_t> find_unwrapped(World& world, const Description& description, std::string_view text,
                                     const TypeRef& choice);

}  // namespace qorvun::json
