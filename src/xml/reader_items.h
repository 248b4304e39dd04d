// What the XML reader hands out, and what it tells a parser on the way.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "model/fields.h"
#include "xml/namespace_scope.h"

namespace qorvun {

enum class XmlItem : uint8_t {
    End,  // of an attribute's value, or of the document outside of every element
    Text,
    StartTag,
    EmptyTag,
    EndTag,
};

enum class WsMode : uint8_t {
    Preserve,
    Replace,   // each white-space character is a space
    Collapse,  // each stretch of them is one space, also at either end
    Remove,
};

// Most names are short, and are compared without a call.
inline bool same_name(std::string_view a, std::string_view b) {
    const size_t size = a.size();
    const auto same_ends = [&]<class Word>(Word) {
        const size_t last = size - sizeof(Word);
        return load<Word>(a.data()) == load<Word>(b.data()) &&
               load<Word>(a.data() + last) == load<Word>(b.data() + last);
    };
    if (size != b.size()) return false;
    if (size - 4 <= 4) return same_ends(uint32_t{});
    return size - 8 <= 8 ? same_ends(uint64_t{}) : a == b;
}

struct ExdQName {
    std::string_view name;  // as written
    std::string_view local;
    const char* namespaceUri;  // none: no namespace; equal URIs in scope are one pointer

    bool has_prefix() const { return local.size() != name.size(); }
    std::string_view prefix() const { return name.substr(0, name.size() - local.size() - has_prefix()); }
};

struct ExdAttribute {
    ExdQName qname;
    // As written between the quotes, with the texts of declared entities put in. Its other references are
    // known to be right.
    std::string_view value;
    bool isRepeated;  // an earlier one of the tag has the same namespace and local name
    bool isConsumed;  // XmlReader::consume
    size_t serial;    // counts the attributes that were ever read
};

// A start tag or an empty-element tag, until it is released.
struct ExdTag {
    ExdQName qname;
    std::string_view text;               // from '<' to '>'; the element's end tag lies in the same text
    std::span<ExdAttribute> attributes;  // in document order, without namespace declarations
    const ExdNamespace* bindings;        // in scope, innermost first
    ExdTag* parent;
    bool isEmpty;
    bool hasSimpleName;  // ASCII, no prefix, and beyond doubt a name
    size_t stackHeight;  // above all that belongs to it

    // Where those made on this tag end.
    const ExdNamespace* outer_bindings() const { return parent ? parent->bindings : nullptr; }
};

struct ExdEndTag {
    std::string_view name;
    std::string_view text;           // from '<' to '>'
    const ExdTag* closes = nullptr;  // where the reader has seen that it bears this tag's name
};

// An attribute's value as XML text again, between quotes that suit it. The copy returns its end.
size_t zeqEXDSmartGetLength(const ExdAttribute& attribute);
char* zeqEXDSmartCopy(const ExdAttribute& attribute, char* out);

// The value with its references replaced, which is no longer; white space stays as it is. Returns the end.
char* zeqEXDResolveCharrefs(const ExdAttribute& attribute, char* out);

struct ExternalId {
    std::optional<std::string_view> systemLiteral;
    std::optional<std::string_view> publicId;
};

// Texts last for the call only.
class ParserEventTable {
public:
    virtual void startPrefixMapping(const ExdNamespace& binding) = 0;
    virtual void startCDATA() = 0;
    virtual void endCDATA() = 0;
    virtual void startEntity(std::string_view name) = 0;
    virtual void endEntity(std::string_view name) = 0;
    // Whether the next two are wanted; only then must an instruction's data stand apart from its target.
    virtual bool wants_remarks() const = 0;
    virtual void comment(std::string_view text) = 0;
    virtual void processingInstruction(std::string_view target, std::string_view data) = 0;
    // Standalone is 1 for yes, 2 for no, else 0.
    virtual void xmlDecl(std::string_view version, std::optional<std::string_view> encoding,
                         int standalone) = 0;
    virtual void startDoctypeDecl(std::string_view name, const ExternalId& id, bool hasSubset) = 0;
    virtual void endDoctypeDecl(std::string_view name) = 0;
    virtual void unparsedEntityDecl(std::string_view name, const ExternalId& id,
                                    std::string_view notation) = 0;
    virtual void notationDecl(std::string_view name, const ExternalId& id) = 0;
    // A NUL follows each identifier.
    virtual void unexpEntityRef(std::string_view name, const ExternalId& id) = 0;

protected:
    ~ParserEventTable() = default;
};

}  // namespace qorvun
