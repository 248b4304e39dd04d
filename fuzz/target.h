// What the fuzz targets have in common. An input is a header, which makes the target's choices, and the
// octets to be read. Whatever happens to it, nothing stays allocated, and no decoding takes memory out of
// proportion to it.
#pragma once

#include <cstdarg>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qorvun/records.h"

namespace qorvun::fuzz {

using Input = std::span<const uint8_t>;

// Each target defines these two.
void try_input(Input input);
std::vector<std::string> seeds();

// None when no octets would be left.
template <class Header>
std::optional<Header> take_header(Input& input) {
    Header header;
    if (input.size() <= sizeof header) return {};
    memcpy(&header, input.data(), sizeof header);
    input = input.subspan(sizeof header);
    return header;
}

// A seed. Padding in a header would differ from run to run.
template <class Header>
std::string with_header(const Header& header, std::string_view octets) {
    static_assert(std::has_unique_object_representations_v<Header>);
    return std::string(reinterpret_cast<const char*>(&header), sizeof header).append(octets);
}

// A header has a bit for each of the flags that its target knows.
uint32_t flags_of(unsigned bits, std::span<const uint32_t> known);
unsigned bits_of(uint32_t flags, std::span<const uint32_t> known);

// Lives while an input is decoded or parsed. It ends the program when the counted memory has passed a fixed
// allowance plus a multiple of the input meanwhile.
class MemoryWatch {
public:
    MemoryWatch(ZeqGlobal* world, std::string_view input);
    ~MemoryWatch();

private:
    ZeqGlobal* world_;
    std::string_view input_;
    uint64_t before_;
};

// zeqDecode under such a watch.
int decode_watched(ZeqGlobal* world, int& pdunum, DataBuffer input, void*& value);

// A decimal REAL of nearly the length that the JSON decoder or the value's place takes may be longer once it
// has its exponent.
inline bool outgrew_json(std::string_view message) {
    return message.starts_with("D0363S: Length of the item is too long: REAL") ||
           (message.starts_with("D0063S: Size constraint violated") &&
            message.find("(type: REAL)") != message.npos);
}

// A print hook: lines are made, so that a bad argument shows, and forgotten.
int print_nowhere(ZeqGlobal*, const char* format, va_list arguments);

}  // namespace qorvun::fuzz
