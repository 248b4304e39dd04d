// The namespace bindings in force (Namespaces in XML 1.0, 6.1).
//
// Bindings never change, and each names the one before it; so one pointer stands for a whole scope, and an
// earlier scope can be entered again.
#pragma once

#include "xml/reader_memory.h"

namespace qorvun {

struct ExdNamespace {
    std::string_view prefix;  // a NUL follows it; empty: the default namespace
    const char* uri;          // none: there is no default namespace any more
    bool ownsUri;             // the first in scope with a URI that the reader's user doesn't know

    const ExdNamespace* next;      // the one made before it
    const ExdNamespace* shadowed;  // the one of the same prefix that was in force
    const char* defaultUri;        // from here on
    size_t number;                 // in its scope, from 1
};

inline size_t count_of(const ExdNamespace* scope) {
    return scope ? scope->number : 0;
}

class NamespaceScope {
public:
    explicit NamespaceScope(World& world) : prefixes_(world), uris_(world) {}

    const ExdNamespace* innermost() const { return innermost_; }
    const char* default_uri() const { return innermost_ ? innermost_->defaultUri : nullptr; }
    const ExdNamespace* find(std::string_view prefix) const {
        const bool isInnermost = innermost_ && std::ranges::equal(innermost_->prefix, prefix,
                                                                  [](char a, char b) { return a == b; });
        return isInnermost ? innermost_ : prefixes_.find<ExdNamespace>(prefix);
    }
    // The one copy of a URI that bindings in scope own, or none.
    const char* owned_uri(std::string_view uri) const { return uris_.find<char>(uri); }

    // Fills the record, which stays in place. The texts last as long as it does.
    void bind(ExdNamespace& record, std::string_view prefix, const char* uri, bool ownsUri);
    // To a scope around this one.
    void close_to(const ExdNamespace* scope) {
        while (innermost_ != scope) close_innermost();
    }
    // To any scope whose records are still there. Returns the octets of the bindings that came back.
    size_t return_to(const ExdNamespace* scope);

private:
    void close_innermost();

    const ExdNamespace* innermost_ = nullptr;
    TextIndex prefixes_;
    TextIndex uris_;
};

}  // namespace qorvun
