// Which child of a value an element or an attribute stands for.
//
// A plan lists the children of a type with their names. Names match by local part and by the address of the
// namespace's URI, which the reader makes that of the table. Where generated indexes don't answer, a search
// walks the children and looks into those that have no element of their own.
#pragma once

#include "codec/components.h"
#include "core/plans.h"
#include "exer/description.h"
#include "xml/reader_items.h"

namespace qorvun::exer {

struct ExdName {
    std::string_view local;  // empty: no document has it
    const char* uri = nullptr;
};

inline bool CMPTagName(const ExdQName& found, const ExdName& name) {
    return found.namespaceUri == name.uri && same_name(found.local, name.local);
}

// A component, an alternative, or the items of a list.
struct ExdChild {
    enum Form : uint8_t {
        Named,     // an element of that name
        Wildcard,  // ANY-ELEMENT
        Untagged,  // whatever its content begins with
        Attribute,
        Unnamed,  // nothing in a document names it: it is removed, or holds what no other takes
    };

    ExdName name;
    TypeRef type;
    const ExerTypeInfo* info;
    Form form;
};

struct DecodePlan {
    std::span<const ExdChild> children;
    ExdName itemTypeName;          // by which the items of a list of NULL may go, too
    uint16_t holder = kNotListed;  // of unknown extensions
    bool isReady = false;
};

// The children that may claim an element; kNotListed: none.
struct Candidates {
    unsigned first = kNotListed;
    unsigned second = kNotListed;
};

struct FieldSearch {
    unsigned from = 0;
    const ComponentSet* passed = nullptr;  // components that are out of the question
    bool wantsSecond = false;
    bool inAnyOrder = false;  // although the SEQUENCE itself has no USE-ORDER
    bool byNameOnly = false;  // wildcards and open types claim nothing
    unsigned depth = 0;       // of UNTAGGED types that were looked into
};

// Of a SEQUENCE in order.
inline std::optional<unsigned> stated_insertion_point(const TypeRef& type, const ExerTypeInfo& info) {
    const auto* const lookup = details_of<ExerComponentLookup>(info);
    if (!lookup || !lookup->positions.rows || !type->count || !extensible(type.record())) return std::nullopt;
    const unsigned point = lookup->positions.rows[0].insertionPoint & 0xFFFF;
    return point == ZEQ_EXER_NONE ? std::nullopt : std::optional(std::min<unsigned>(point, type->count));
}

// What the description says of the elements that may come at a component's position; may be NULL.
inline const ExerPositionRow* position_row(const TypeRef& type, const ExerTypeInfo& info, bool inAnyOrder,
                                           unsigned position) {
    const auto* const lookup = details_of<ExerComponentLookup>(info);
    if (!lookup) return nullptr;
    if (inAnyOrder) return &lookup->positions.row;
    const ExerPositionRow* const rows = lookup->positions.rows;
    const bool areUnfit =
        !rows || (rows[0].flags & ZEQ_EXER_ROWS_LACK_EXTENSIONS && stated_insertion_point(type, info));
    return areUnfit ? nullptr : &rows[position];
}

// An UNTAGGED list ends with so many items, and leaves further ones to what follows it.
inline uint64_t untagged_list_limit(const TypeRef& list) {
    return list->bound <= INT64_MAX && (list->bound || bounded(list.record())) ? list->bound : kNone;
}

class DecodePlans {
public:
    explicit DecodePlans(World& world)
        : world_(world), description_(world), plans_(plans_of<DecodePlan>(world)) {}

    const Description& description() const { return description_; }

    // Of a type with children.
    const DecodePlan& of(const TypeRef& type) {
        DecodePlan& plan = plans_[type.index()];
        if (!plan.isReady) [[unlikely]]
            plan = work_out(type);
        return plan;
    }

    // The name of a PDU's element.
    ExdName root_name(const TypeRef& type, const ExerTypeInfo& info) const;

    // Among the components or alternatives of a type.
    Candidates zeqGetFieldIndex(const TypeRef& type, const ExerTypeInfo& info, const ExdQName& element,
                                const FieldSearch& search = {});
    // The same as a decoder finds them: by a generated index, where there is one.
    Candidates find_component(const TypeRef& type, const ExerTypeInfo& info, const ExdQName& element,
                              FieldSearch search);
    Candidates find_alternative(const TypeRef& type, const ExerTypeInfo& info, const ExdQName& element,
                                unsigned from = 0, bool byNameOnly = false);
    // The alternative of USE-TYPE or USE-UNION that a type attribute names, or kNotListed.
    unsigned find_type(const TypeRef& type, const ExerTypeInfo& info, const ExdQName& name);

    // Whether a child, or an item of a list, may be or begin with this element.
    bool claims(const ExdChild& child, const ExdQName& element, const FieldSearch& search = {});
    bool begins_item(const TypeRef& list, const ExdQName& element, const FieldSearch& search = {});

    // The component that takes an attribute, be it that of ANY-ATTRIBUTES, or kNotListed.
    unsigned zeqFindAttrFieldIndex(const DecodePlan& plan, const ExerTypeInfo& info,
                                   const ExdQName& attribute) const;

private:
    DecodePlan work_out(const TypeRef& type);
    ExdChild child_of(const TypeRef& type, const char* name) const;
    ExdChild item_of(const TypeRef& list) const;

    bool begins_content(const ExdChild& child, const ExdQName& element, const FieldSearch& search);

    World& world_;
    const Description description_;
    DecodePlan* const plans_;
};

inline unsigned zeqFindFieldIndex(const QNameIndex& index, const ExdQName& name) {
    return find_field_index(index, {name.namespaceUri}, name.local);
}

// Whether the restriction of a wildcard admits a namespace, given as the reader has it.
bool zeqEXDecCheckAnyUri(const ExerTypeInfo& wildcard, const char* uri);

}  // namespace qorvun::exer
