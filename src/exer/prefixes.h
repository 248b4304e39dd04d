// The names of a document that is being written: which prefixes are in scope, and which attributes a tag has.
//
// Whoever writes a qualified name asks for its prefix here, and gets one that is declared or about to be. The
// outermost element declares the rows of the namespace table that were marked beforehand; any other namespace
// is declared on the tag that needs it, and forgotten at the end of that element.
#pragma once

#include "exer/description.h"
#include "xml/reader_memory.h"
#include "xml/xml_out.h"

namespace qorvun::exer {

class Prefixes {
public:
    Prefixes(World& world, XmlOut& out, const Description& description);

    // ---- before the outermost element

    // The namespace of the outermost value may become the default one.
    void choose_default(const ExerTypeInfo& pdu);
    // An element in the default namespace needs no prefix, an attribute does.
    void mark(unsigned row, bool isAttribute = true) {
        if (row < rows_.size() && !(rows_[row].state & (isAttribute ? kSettled : kSettled | kDefault))) {
            rows_[row].state |= kMarked;
            --unmarked_;
        }
    }
    bool all_marked() const { return unmarked_ == 0; }
    void mark_all();
    // The marked rows are in scope from now on; declare_new() will write them.
    void settle();

    // ---- in a start tag; an empty prefix is none

    // "p:" or nothing, to be copied as one block.
    struct Qualifier {
        char text[15];
        uint8_t size;

        std::string_view prefix() const { return {text, size ? size - 1u : 0u}; }
    };
    // NULL when the prefix is not in scope everywhere, or is too long.
    const Qualifier* qualifier(unsigned row, bool isAttribute) const {
        static constexpr Qualifier kNothing{};
        if (row >= rows_.size() || (!isAttribute && rows_[row].state & kDefault)) return &kNothing;
        return rows_[row].qualifier.size ? &rows_[row].qualifier : nullptr;
    }

    std::string_view of_element(unsigned row) {
        return row >= rows_.size() || rows_[row].state & kDefault ? std::string_view() : of_attribute(row);
    }
    std::string_view of_attribute(unsigned row) {
        if (row >= rows_.size()) return {};
        return rows_[row].state & kInScope ? prefix_of(row) : bind(table_[row].uri, table_[row].prefix);
    }
    // Of a URI that a value holds, which must outlive the element. Refuses one that can't be declared.
    std::string_view of_uri(std::string_view uri, bool mayBeInTable = true);

    // Writes the declarations of all prefixes that were not in scope when they were asked for.
    void declare_new() {
        if (hasNew_) write_declarations();
    }

    size_t height() const { return bindings_.size(); }
    void leave(size_t height) {
        if (height != bindings_.size()) unbind(height);
    }

    // ---- in content

    // None when the URI is not in scope.
    std::optional<std::string_view> find(std::string_view uri, bool mayBeInTable = true) const;
    // None when the prefix is not in scope. Without one: the default namespace, or an empty text.
    std::optional<std::string_view> uri_of(std::string_view prefix) const;
    bool has_default() const { return hasDefault_; }
    // None: there is no control namespace.
    std::optional<std::string_view> of_controls() const { return controlPrefix_; }

private:
    enum State : uint8_t {
        kMarked = 0x1,
        kNeverOnRoot = 0x2,
        kSettled = kMarked | kNeverOnRoot,
        kDefault = 0x4,
        kInScope = 0x8,  // everywhere, with the prefix that the table has
    };
    struct RowState {
        uint32_t prefixSize;
        uint8_t state;
        Qualifier qualifier = {};
    };
    struct Binding {
        std::string_view uri;
        std::string_view prefix;
    };

    std::string_view prefix_of(unsigned row) const { return {table_[row].prefix, rows_[row].prefixSize}; }
    void put_in_scope(unsigned row);
    void make_default(unsigned row);
    std::string_view bind(std::string_view uri, const char* prefix);
    void unbind(size_t height);
    void write_declarations();
    void write_declaration(std::string_view prefix, std::string_view uri);

    World& world_;
    XmlOut& out_;
    const Description& description_;
    std::span<const ExerNamespace> table_;
    std::span<RowState> rows_;
    size_t unmarked_ = 0;

    bool hasDefault_ = false;
    unsigned firstDefault_ = ZEQ_EXER_NONE;   // declared before all rows
    unsigned listedDefault_ = ZEQ_EXER_NONE;  // a row without a prefix, declared in its place
    std::optional<std::string_view> controlPrefix_;

    bool hasNew_ = false;
    bool rootIsNew_ = false;
    WorkVec<const Binding*> bindings_;  // the number of a generated prefix is its place here
    size_t declared_ = 0;
    TextIndex byUri_;
};

// The attributes of one start tag. Those of the specification are distinct, so they are looked at only on a
// tag that also gets attributes from the value.
class AttributeNames {
public:
    explicit AttributeNames(World& world) : world_(world) {}

    void watch() {
        if (!names_) names_.emplace(world_);
    }
    bool is_watching() const { return names_.has_value(); }
    // Refuses a name that the tag has already.
    void add(std::string_view uri, std::string_view name);
    void end_tag() { names_.reset(); }

private:
    World& world_;
    std::optional<TextIndex> names_;
};

// Ends the call with a row that quotes a text.
[[noreturn]] void fail_quoting(World& world, Row row, std::string_view text);

}  // namespace qorvun::exer
