// The enumerators of an ENUMERATED type.
//
// A list takes neighbouring slots of the control table: a count, the address of the 32-bit values and, in a
// table with names, the names. The root comes first. A type with additions has a second list, which ends with
// an entry that stands for every value this version doesn't know.
#pragma once

#include <optional>
#include <string_view>

#include "model/value.h"

namespace qorvun {

// A value in a list of 32-bit ones, widened with or without its sign, as the type stores it: so it compares
// with a whole field.
inline int64_t widened(uint32_t value, bool isSigned) {
    return isSigned ? int64_t{static_cast<int32_t>(value)} : int64_t{value};
}

class EnumeratorList {
public:
    EnumeratorList() = default;
    EnumeratorList(const Slot* slots, bool hasNames, bool isSigned)
        : values_(static_cast<const uint32_t*>(slots[1].address)),
          names_(hasNames ? slots + 2 : nullptr),
          size_(slots[0].number & 0xFFFF),
          isSigned_(isSigned) {}

    unsigned size() const { return size_; }
    int64_t value(unsigned i) const { return widened(values_[i], isSigned_); }
    // NULL in a table without names.
    const char* name(unsigned i) const {
        return names_ ? static_cast<const char*>(names_[i].address) : nullptr;
    }

    std::optional<unsigned> index_of(int64_t number) const {
        // Most lists count from 0.
        if (static_cast<uint64_t>(number) < size_ && values_[number] == number)
            return static_cast<unsigned>(number);
        for (unsigned i = 0; i < size_; ++i)
            if (value(i) == number) return i;
        return std::nullopt;
    }
    std::optional<unsigned> index_of(std::string_view identifier) const {
        for (unsigned i = 0; names_ && i < size_; ++i)
            if (name(i) == identifier) return i;
        return std::nullopt;
    }

    EnumeratorList without_last() const {
        EnumeratorList shorter = *this;
        if (size_) --shorter.size_;
        return shorter;
    }

private:
    const uint32_t* values_ = nullptr;
    const Slot* names_ = nullptr;
    unsigned size_ = 0;
    bool isSigned_ = true;
};

struct Enumerator {
    int64_t value;
    const char* name;  // NULL in a table without names
};

class Enumerators {
public:
    Enumerators() = default;
    // Both lists are empty when the table has none for the type.
    explicit Enumerators(const TypeRef& type) {
        if (type->first == 0) return;
        const bool hasNames = type.schema().has_names();
        const bool isSigned = type.kind() == Kind::Enumerated;
        const Slot* const slots = &type.schema().slot(type->first);
        root_ = {slots, hasNames, isSigned};
        if (has_additions(type.record()))
            second_ = {slots + 2 + (hasNames ? root_.size() : 0), hasNames, isSigned};
    }

    const EnumeratorList& root() const { return root_; }
    EnumeratorList additions() const { return second_.without_last(); }
    // The additions and the catch-all behind them.
    const EnumeratorList& second_list() const { return second_; }
    std::optional<Enumerator> catch_all() const {
        return second_.size() ? std::optional(entry(second_, second_.size() - 1)) : std::nullopt;
    }

    // By value or by name, in the root and the additions; the catch-all is no enumerator.
    template <class Key>
    std::optional<Enumerator> find(const Key& key) const {
        if (const auto i = root_.index_of(key)) return entry(root_, *i);
        if (const auto i = additions().index_of(key)) return entry(second_, *i);
        return std::nullopt;
    }

private:
    static Enumerator entry(const EnumeratorList& list, unsigned i) { return {list.value(i), list.name(i)}; }

    EnumeratorList root_;
    EnumeratorList second_;
};

// What a stored ENUMERATED value holds.
inline int64_t enumerated_value(const ValueRef& value) {
    const unsigned width = value.type->fieldWidth;
    return value.type.kind() == Kind::Enumerated ? zeq_get_int(value.place, width)
                                                 : static_cast<int64_t>(zeq_get_uint(value.place, width));
}

}  // namespace qorvun
