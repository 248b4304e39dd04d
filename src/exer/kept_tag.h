// The first tag of an element that a value keeps as text, read as a decoder will read it: under its own
// declarations, and under those of the document into which it is being written.
#pragma once

#include "exer/prefixes.h"
#include "xml/reader_items.h"

namespace qorvun::exer {

class KeptTag {
public:
    // `text` begins with the tag, and has passed the gate of stored texts. What it gives may lie in work
    // memory.
    KeptTag(World& world, const Description& description, const Prefixes& prefixes, std::string_view text);

    std::string_view written_name() const { return name_; }
    ExdQName name() const { return resolved(name_); }
    // Empty: no namespace.
    std::string_view uri() const { return uri_of(name_); }

    // Whether it is in a namespace only because the document has a default one.
    bool inherits_namespace() const {
        return prefixes_.has_default() && name_.find(':') == name_.npos && !declared("");
    }
    // It will be written with xmlns="".
    void leave_default_namespace() { leavesDefault_ = true; }

    // The name in its attribute xsi:type.
    std::optional<ExdQName> type_name() const;
    bool has_unqualified_attribute() const;

private:
    struct Attribute {
        std::string_view prefix;
        std::string_view local;
        std::string_view written;  // between the quotes
    };
    template <class Test>
    std::optional<Attribute> find_attribute(Test test) const;
    std::string_view value_of(const Attribute& attribute) const;

    std::optional<std::string_view> declared(std::string_view prefix) const;
    std::string_view uri_of(std::string_view name) const;
    ExdQName resolved(std::string_view name) const;

    World& world_;
    const Description& description_;
    const Prefixes& prefixes_;
    const std::string_view name_;
    const std::string_view rest_;
    bool leavesDefault_ = false;
};

// A name in the form in which a decoder compares it.
ExdQName as_decoded_name(const Description& description, std::string_view uri, std::string_view name);

}  // namespace qorvun::exer
