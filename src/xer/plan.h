// What both directions know of a type before they meet its values: above all the names of its elements, with
// their tags ready to be copied or compared in one piece.
#pragma once

#include <span>
#include <string_view>

#include "core/plans.h"
#include "model/value.h"

namespace qorvun::xer {

class ElementName {
public:
    // So many octets may be read from the start of a tag, however short it is.
    static constexpr size_t kBlock = 32;

    // A name that the control table lacks: it matches no tag, and can't be written.
    ElementName() = default;
    ElementName(World& world, const char* name);

    explicit operator bool() const { return tags_; }
    std::string_view text() const { return tags_ ? std::string_view(tags_ + 1, size_) : std::string_view(); }

    // Not of a name that is lacking.
    std::string_view start_tag() const { return {tags_, size_ + 2}; }
    std::string_view end_tag() const { return {tags_ + size_ + 2, size_ + 3}; }

private:
    const char* tags_ = nullptr;  // "<name></name>"
    size_t size_ = 0;
};

// How the items of a list stand between its tags (X.680 26.5).
enum class ItemForm : uint8_t {
    Element,  // each in an element of its own
    Null,     // each as an empty element that bears its type's name
    Bare,     // BOOLEAN, ENUMERATED, CHOICE: the value is an element already
};

struct Plan {
    TypeRef type;  // none: not worked out yet
    Family family = Family::Unused;
    bool hasUserFlags = false;  // functions of the application may write its values, or refer to them
    bool hasContent = false;    // every value, and there is nothing to check before it is written
    ElementName name;           // of a root element, or of the contents of an open type
    ElementName listedName;     // what item_name() gives

    // ---- strings of one-octet characters
    // A text of up to so many, in which each stands for itself, is a value of the type whatever the flags
    // say. 0: every text needs a closer look.
    uint64_t plainLimit = 0;
    uint32_t plainKind = 0;  // 1 << its kind, if it has such texts and no user flags

    // ---- SET, SEQUENCE, CHOICE
    const ElementName* fieldNames = nullptr;  // the holder has none
    const FieldRecord* holder = nullptr;
    unsigned secondRoot = 0;  // the index of the first root component behind the extension additions
    bool hasMandatory = false;
    bool hasDefaults = false;

    // The search begins at `first` and goes round. The number of fields when none has the name.
    unsigned find_field(std::string_view tag, unsigned first = 0) const {
        const auto count = static_cast<unsigned>(type->count);
        for (unsigned i = first; i < count; ++i)
            if (fieldNames[i].text() == tag) return i;
        for (unsigned i = 0; i < first; ++i)
            if (fieldNames[i].text() == tag) return i;
        return count;
    }

    // ---- SET OF, SEQUENCE OF
    ItemForm itemForm = ItemForm::Element;
    ElementName itemName;
    const FieldRecord* itemIdentifier = nullptr;  // where the name comes from, if not from the type
};

class Plans {
public:
    explicit Plans(World& world) : world_(world), plans_(plans_of<Plan>(world)) {}

    const Plan& operator[](unsigned typeIndex) {
        Plan& plan = plans_[typeIndex];
        if (!plan.type) [[unlikely]]
            plan = work_out(world_.type(typeIndex));
        return plan;
    }
    const Plan& of(const TypeRef& type) {
        return (*this)[static_cast<unsigned>(&type.record() - world_.schema.table->types)];
    }

private:
    Plan work_out(const TypeRef& type);

    World& world_;
    Plan* plans_;
};

// Whether a decoder takes this tag for a type that is called `name`. Three built-in names have a second
// spelling.
bool names_type(const World& world, std::string_view tag, const char* name, const TypeRef& type);

// The type itself, or what an open type with fixed contents holds; none when that is no PDU.
TypeRef seen_through(const World& world, TypeRef type);

}  // namespace qorvun::xer
