// Where the parts of a value lie: the rules of C for the structures that generated code declares.
#pragma once

#include "support/type_set.h"

namespace qorvun::test {

struct Place {
    uint64_t size;
    uint64_t alignment;
};

struct Structure {
    unsigned width = 0;  // of the presence bits or the selector
    uint64_t dataOffset = 0;
    std::vector<uint64_t> offsets = {};
    std::vector<int16_t> presence = {};
    Place place{0, 1};
};

class ValueLayout {
public:
    explicit ValueLayout(const TypeSet& types) : types_(types) {}

    Place in_parent(const Type& type) const;
    Place value(const TypeSpec& spec) const;
    Structure structure(const TypeSpec& spec) const;
    // Of strings, lists and numbers with a field before their contents.
    uint64_t data_offset(const TypeSpec& spec) const;
    // Bits, octets, characters, arcs or elements that the place of a value has room for.
    uint64_t capacity(const TypeSpec& spec) const;

private:
    const TypeSet& types_;
};

constexpr uint64_t kLinkWidth = 8;
constexpr uint64_t kListCountOffset = 2 * kLinkWidth;

constexpr uint64_t round_up(uint64_t offset, uint64_t alignment) {
    return (offset + alignment - 1) / alignment * alignment;
}

}  // namespace qorvun::test
