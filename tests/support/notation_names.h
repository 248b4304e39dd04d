// The names that value notation uses for numbers, enumerators, bits, components and special REAL values.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "model/fields.h"
#include "model/names.h"
#include "values/real/real_special.h"

namespace qorvun::test {

// The two spellings of one special REAL value: name is written with hyphens, stored with
// underscores.
struct SpecialName {
    RealSpecial special;
    std::string_view name;
    const char* stored;  // in decimal text
};
inline constexpr SpecialName kSpecials[] = {
    {RealSpecial::PlusInfinity, "PLUS-INFINITY", "PLUS_INFINITY"},
    {RealSpecial::MinusInfinity, "MINUS-INFINITY", "MINUS_INFINITY"},
    {RealSpecial::NotANumber, "NOT-A-NUMBER", "NOT_A_NUMBER"},
};

// Names of the numbers, enumerators or bits of a type.
class NameList {
public:
    // Families other than these three, a type whose first slot is 0 and a schema without names
    // leave the list empty, so both lookups then return nullopt.
    explicit NameList(const TypeRef& type) : type_(type) {
        const Family family = type.family();
        isEnumerated_ = family == Family::Enumerated;
        const bool hasNames = isEnumerated_ || family == Family::Integer || family == Family::BitString;
        if (hasNames && type->first && type.schema().has_names()) read(type->first);
    }

    std::optional<int64_t> value(std::string_view name) const {
        for (const auto& [text, value] : names_)
            if (text == name) return value;
        return std::nullopt;
    }
    // Where several names share a number, the one listed first is returned; root names precede
    // additions.
    std::optional<std::string> name(int64_t value) const {
        for (const auto& [text, number] : names_)
            if (number == value) return text;
        return std::nullopt;
    }

private:
    // A block is a count in the low 16 bits of its first slot, the address of the packed numbers,
    // then one slot per name. With index 10 and count 3, the numbers are behind slot 11, the names
    // in slots 12 to 14, and the next block starts at 15.
    void read(unsigned index) {
        const Schema& schema = type_.schema();
        const unsigned width = isEnumerated_ ? 4 : type_->fieldWidth;
        const auto count = static_cast<unsigned>(schema.slot(index).number & 0xFFFF);
        const auto* values = static_cast<const uint8_t*>(schema.slot(index + 1).address);
        for (unsigned i = 0; i < count; ++i)
            names_.emplace_back(static_cast<const char*>(schema.slot(index + 2 + i).address),
                                zeq_get_int(values + i * width, width));
        // The additions of an enumeration follow directly as a second block. The test on index
        // stops the recursion there, since that block does not start at first.
        if (isEnumerated_ && has_additions(type_.record()) && index == type_->first) read(index + 2 + count);
    }

    TypeRef type_;
    bool isEnumerated_;
    std::vector<std::pair<std::string, int64_t>> names_;
};

inline std::string label(const Schema& schema, const FieldRecord& field, size_t number) {
    const char* name = component_name(schema, field);
    return name ? name : "#" + std::to_string(number);
}

}  // namespace qorvun::test
