// A list of names takes neighbouring slots of the control table: a count, the address of the values, and the
// names in the order of the values. The bits of some BIT STRINGs have a bitmap in place of the values, in
// which a set bit marks a position without a name.
#include "model/named_numbers.h"

#include <bit>

#include "model/enumerators.h"

namespace qorvun {

namespace {

class NameList {
public:
    NameList(const Schema& schema, unsigned first) : slots_(&schema.slot(first)) {}

    unsigned count() const { return slots_[0].number & 0xFFFF; }

    const char* find(uint64_t number, unsigned width) const {
        const auto* value = static_cast<const uint8_t*>(slots_[1].address);
        for (unsigned i = 0; i < count(); ++i, value += width)
            if (zeq_get_uint(value, width) == zeq_get_uint(&number, width)) return name(i);
        return nullptr;
    }

    const char* find_bit(uint64_t position, unsigned width) const {
        const uint64_t mapSize = slots_[0].number >> 16 & 0xFFFF;
        if (mapSize == 0) return find(position, width);
        const auto* map = static_cast<const uint8_t*>(slots_[1].address);
        const uint64_t last = position / 8;
        const unsigned bit = position % 8;
        if (last >= mapSize || map[last] >> (7 - bit) & 1) return nullptr;
        int without = std::popcount(unsigned{map[last]} >> (8 - bit));
        for (uint64_t i = 0; i < last; ++i) without += std::popcount(map[i]);
        const uint64_t index = position - static_cast<uint64_t>(without);
        return index < count() ? name(index) : nullptr;
    }

private:
    const char* name(uint64_t i) const { return static_cast<const char*>(slots_[2 + i].address); }

    const Slot* slots_;
};

// The catch-all has a name too.
const char* name_of_enumerator(const TypeRef& type, uint32_t low) {
    const int64_t value = type.kind() == Kind::Enumerated ? int64_t{static_cast<int32_t>(low)} : int64_t{low};
    const Enumerators enumerators(type);
    for (const EnumeratorList& list : {enumerators.root(), enumerators.second_list()})
        if (const auto i = list.index_of(value)) return list.name(*i);
    return nullptr;
}

}  // namespace

const char* name_of_number(const TypeRef& type, uint64_t number) {
    const Family family = type.family();
    const bool canHaveNames =
        family == Family::Integer || family == Family::Enumerated || family == Family::BitString;
    if (!canHaveNames || !type.schema().has_names() || type->first == 0) return nullptr;

    if (family == Family::Enumerated) return name_of_enumerator(type, static_cast<uint32_t>(number));
    const NameList list(type.schema(), type->first);
    return family == Family::BitString ? list.find_bit(number, type->fieldWidth)
                                       : list.find(number, type->fieldWidth);
}

}  // namespace qorvun
