// The E-XER description of a test's types, worked out as a compiler would.
//
//     const Type rec = sequence("R", {{"a", integer().attribute()}}).in_namespace("urn:d", "d");
//     TestWorld world({rec}, {.links = {Exer{}}});
//
// A table that has this link gives each PDU its number as its type index. The namespace table has the URIs in
// the order of the types, PDUs first, then Exer::namespaces, then that of the schema instance, "xsi".
#pragma once

#include <deque>
#include <functional>
#include <set>

#include "support/exer_link.h"
#include "support/type_set.h"

namespace qorvun::test {

class ExerTable {
public:
    ExerTable(const TypeSet& types, const Exer& options);

    // A test may change what was worked out, before it codes a value.
    ExerRootInfo& root() { return root_; }
    ExerTypeInfo& info(const Type& type) { return infos_[types_.index(type)]; }

    // The DEFAULT-FOR-EMPTY values, which the control table stores as it does its DEFAULTs.
    struct EmptyValue {
        unsigned type;
        std::string text;
        const void** slot;
    };
    const std::vector<EmptyValue>& empty_values() const { return emptyValues_; }

private:
    template <class T>
    T* keep(std::vector<T> items) {
        auto owned = std::make_shared<std::vector<T>>(std::move(items));
        kept_.push_back(owned);
        return owned->data();
    }
    template <class T>
    T* keep_one(const T& item) {
        return keep(std::vector<T>{item});
    }
    const char* keep_text(const std::string& text) { return texts_.emplace_back(text).c_str(); }

    void add_namespaces(const Exer& options);
    uint16_t row_of(const std::string& uri) const;
    NameIndex sorted_index(std::vector<NameIndexEntry> entries);

    void describe(const Type& type);
    void describe_components(const TypeSpec& spec, ExerTypeInfo& info, ExerTypeExtra& extra);
    void describe_alternatives(const TypeSpec& spec, ExerTypeInfo& info, ExerTypeExtra& extra);
    void describe_list(const TypeSpec& spec, ExerTypeInfo& info);
    const ExerNamedValues* named_values(const TypeSpec& spec);
    const NamespaceRestriction* restriction(const Wildcard& wildcard);
    const ExerOrderTable* order_table(const TypeSpec& spec);
    Type empty_value_type(const Type& type) const;

    // ---- for the decoder (exer_lookups.cpp)
    struct Claims {
        std::map<std::pair<std::string, std::string>, uint16_t> names;  // namespace and name, and whose it is
        bool isOpen = false;                                            // there are others
        bool isAmbiguous = false;
    };
    NameIndex name_index(std::vector<NameIndexEntry> entries);
    const QNameIndex* qname_index(const Claims& claims);
    void claim_name(Claims& claims, const std::string& identifier, const Type& type, size_t candidate) const;
    void claim(Claims& claims, const std::string& identifier, const Type& type, size_t candidate) const;
    void claim_content(Claims& claims, const Type& type, size_t candidate) const;
    std::vector<size_t> elements_from(const TypeSpec& spec, size_t first, bool inOrder) const;
    Claims claims_from(const TypeSpec& spec, size_t first, bool inOrder) const;
    bool may_be_empty(const Type& type) const;
    bool is_constrained(const Type& type, std::set<unsigned>& seen) const;
    bool comes_in_any_order(const Type& type) const;
    void add_lookups(const Type& type);
    const ExerComponentLookup* component_lookup(const Type& type);
    const ExerChoiceInfo* choice_info(const TypeSpec& spec);
    const ExerElementNames* element_names(const TypeSpec& spec);
    void add_root_index();

    static Family family_of(const TypeSpec& spec) { return traits_of(spec.kind).family; }
    static bool is_list(const TypeSpec& spec) {
        return family_of(spec) == Family::SetOf || family_of(spec) == Family::SequenceOf;
    }
    static size_t special_components(const TypeSpec& spec) {
        return size_t{(spec.exer.flags & ZEQ_EXER_EMBED_VALUES) != 0} +
               ((spec.exer.flags & ZEQ_EXER_USE_ORDER) != 0);
    }
    bool has(const Type& type, uint32_t instructions) const { return types_[type].exer.flags & instructions; }
    std::optional<size_t> content_of(const TypeSpec& spec) const;
    bool is_text(const Type& type) const;
    bool holds_qnames(const Type& type) const;

    const TypeSet& types_;
    const Lookups lookups_;
    ExerRootInfo root_{};
    std::vector<ExerTypeInfo> infos_;
    std::vector<ExerNamespace> namespaces_;
    std::vector<EmptyValue> emptyValues_;
    std::deque<std::string> texts_;
    std::vector<std::shared_ptr<void>> kept_;
};

}  // namespace qorvun::test
