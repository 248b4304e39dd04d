// What both directions know of a type beyond the control table: its encoding instructions (X.697), which
// generated code hands over, and a plan of how it and its members are coded, which is worked out when the
// first value comes.
#pragma once

#include <optional>
#include <string_view>

#include "core/plans.h"
#include "model/constraints.h"
#include "qorvun/json.h"
#include "values/real/real_special.h"

namespace qorvun::json {

// Octets of a member's name, an enumerator, or any other text that isn't a value of a string type.
constexpr size_t kLongestName = 256;

// How the values of a type are coded in one direction.
struct JsonWay {
    const TypeRecord* type = nullptr;
    AnyHandler handler = nullptr;
    // Plain texts that are shorter than this need nothing of what the handler does; 0 for any other type.
    uint32_t usualText = 0;
    bool isCounted = false;  // such a text has its count and its address right in its place
};

// A component or an alternative.
struct JsonMember {
    std::string_view name;  // without an address when it has none
    // A plain name as it stands in an object, "name": with quotes and colon, and a block of zeros behind it.
    // Empty for any other name.
    std::string_view label;
    JsonWay way = {};
};

struct Plan {
    JsonWay way;
    const JsonMember* members = nullptr;  // one for each field; the holder has no name
    const FieldRecord* holder = nullptr;  // of relayed extensions
};

// What a direction brings to the plans.
struct JsonDirection {
    // The handler that was linked for a type, or one that stands around it or in its place.
    AnyHandler (*handler_for)(const World&, const TypeRecord&);
    AnyHandler textHandler;
};

class Description {
public:
    Description(World& world, const JsonDirection& direction)
        : world_(world),
          direction_(direction),
          types_(world.schema.table->types),
          table_(world.jsonTypeInfo),
          infos_(table_ ? table_->types : nullptr),
          plans_(plans_of<Plan>(world, world.mode.isDecoder | world.mode.tracing << 1)) {}

    bool has(const TypeRecord& type, unsigned instruction) const {
        return infos_ && infos_[&type - types_].flags & instruction;
    }
    const Plan& plan_of(const TypeRecord& type) const {
        Plan& plan = plans_[&type - types_];
        if (!plan.way.handler) [[unlikely]]
            plan = new_plan({world_.schema, &type});
        return plan;
    }

    // Whether null is a value of the type, so that it cannot mean a component that is absent.
    bool _is_null_possible(const TypeRecord& type) const;

    // The index of the component or alternative, or their count. Without a generated search they are compared
    // from `first` on, and round.
    size_t find_member(const TypeRecord& type, std::string_view name, size_t first = 0) const;

    // ---- ENUMERATED with texts

    const JsonEnumeration* enumeration_of(const TypeRecord& type) const;
    const char* text_of(const JsonEnumeration& enumeration, uint32_t value) const;  // NULL: none
    std::optional<uint32_t> value_of(const JsonEnumeration& enumeration, std::string_view text) const;

    // ---- UNWRAPPED CHOICE

    const JsonUnwrapped* unwrapped_of(const TypeRecord& type) const;
    const uint32_t* alternative_sets(unsigned index) const { return &table_->alternativeSets[index - 1]; }

    // What is listed for a name; 0: it isn't there.
    unsigned get_idx_using_search_decoder(unsigned search, std::string_view name) const;

private:
    unsigned entry_of(const TypeRecord& type) const { return infos_ ? infos_[&type - types_].entry : 0; }
    JsonWay way_of(const TypeRef& type) const;
    Plan new_plan(const TypeRef& type) const;

    World& world_;
    const JsonDirection& direction_;
    const TypeRecord* types_;
    const JsonInfoTable* table_;
    const JsonTypeInfo* infos_;
    Plan* plans_;
};

// ---- strings and REALs

// A BIT STRING of this kind is a plain string of digits, and an OCTET STRING must have its size.
inline bool has_fixed_size(const TypeRecord& type) {
    return type.flags & ZEQ_TYPE_FIXED_SIZE;
}
// One that is as long as its contents has no bound; its constraint tells the size.
inline uint64_t fixed_size(const TypeRef& type) {
    return type->bound == kNone ? least_size(type) : type->bound;
}

// The REAL values that are strings.
inline constexpr RealSpecial kSpecialReals[] = {RealSpecial::PlusInfinity, RealSpecial::MinusInfinity,
                                                RealSpecial::NotANumber, RealSpecial::MinusZero};
constexpr std::string_view text_of_special(RealSpecial special) {
    constexpr std::string_view kTexts[] = {"INF", "-INF", "NaN", "-0"};
    return kTexts[static_cast<int>(special) - static_cast<int>(RealSpecial::PlusInfinity)];
}

// What the constraints of a REAL leave of its forms.
class RealRestriction {
public:
    explicit RealRestriction(const TypeRecord& type) : bits_(type.count >> 24 & 0xF) {}

    bool forbids_specials() const { return bits_ & 8; }
    bool is_decimal() const { return bits_ & 4; }

    bool accepts_number() const { return accepts_object() || (bits_ & 3) == 2; }
    bool accepts_special() const { return accepts_number() && !forbids_specials(); }
    bool accepts_object() const { return (bits_ & 7) == 0; }

private:
    unsigned bits_;
};

}  // namespace qorvun::json
